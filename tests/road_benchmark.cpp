/*
 * Runs the same exchange through the driver and over a bare socket, both against one server in
 * this process. QuickAnalyzer answers from prepared texts, with one thread for each of its two
 * clients. Ways holds both connections and checks every answer, and Beside lets the two take turns
 * and turns their times into counters. Memory is read from the system's figures for the process,
 * and the replaced operator new counts allocations for the benchmark in simulation.
 */
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <map>
#include <memory>
#include <new>
#include <numeric>
#include <thread>

#include "mervon.h"
#include "mervon/edgegsm.h"
#include "tests/bench.h"

// What the way of a call through the driver costs: a query and a trace beside the same exchange on a bare
// socket, the memory that a long trace takes, and a property in simulation, where nothing else takes time.
// "times_bare" compares the medians of exchanges that take turns, so that other work on the machine hits
// both.

namespace {

// Counts calls, not living blocks. Atomic because operator new runs on any thread, and
// constant-initialized, so allocations before main find it ready.
std::atomic<int64_t> allocations{0};

using Average = IMervonEdgeGSMEdgeEVMAverage;
using Traces = IMervonEdgeGSMEdgeEVMTraces;
using Clock = std::chrono::steady_clock;

constexpr char kQuery[] = "SENS:EEVM:AVER:COUN?\n";
constexpr char kFetch[] = ":FORM REAL,64;:FETC:EEVM2?\n";

void Require(bool success) {
    if (!success) std::abort();
}

class Socket {
public:
    // Takes over the number and closes it at the end. Without TCP_NODELAY a small query could be
    // held back until an earlier packet is acknowledged, which would hide what is measured.
    explicit Socket(int number = socket(AF_INET, SOCK_STREAM, 0)) : number(number) {
        const int on = 1;
        setsockopt(number, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    ~Socket() { close(number); }
    Socket(const Socket&) = delete;

    void Send(std::string_view bytes) const {
        Require(send(number, bytes.data(), bytes.size(), 0) == std::ssize(bytes));
    }
    void Receive(void* place, size_t count) const {
        Require(recv(number, place, count, MSG_WAITALL) == static_cast<ssize_t>(count));
    }
    /// Empty when the other side has gone.
    std::string ReceiveLine() const {
        std::string line;
        // TCP keeps no message borders, so pieces are joined until one ends with a line break. The
        // result can hold several lines.
        for (char piece[256]; !line.ends_with('\n');) {
            const ssize_t count = recv(number, piece, sizeof piece, 0);
            if (count <= 0) return "";
            line.append(piece, static_cast<size_t>(count));
        }
        return line;
    }

    const int number;
};

/// Answers at once from finished texts. The analyzer of the tests takes so long that it hides the driver.
class QuickAnalyzer {
public:
    explicit QuickAnalyzer(size_t points) {
        std::vector<double> trace(points);
        // Counts up from 1, so the last value equals the number of points; the checks of the
        // fetches rely on it.
        std::iota(trace.begin(), trace.end(), 1.0);
        answers_[kFetch] = RealBlock(trace).text + "\n";

        address_.sin_family = AF_INET;
        address_.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address_;
        Require(bind(listener_.number, Address(), size) == 0 && listen(listener_.number, 2) == 0 &&
                getsockname(listener_.number, Address(), &size) == 0);
        for (std::jthread& server : servers_) server = std::jthread([this] { Serve(); });
    }

    std::string Resource() const {
        return "TCPIP::127.0.0.1::" + std::to_string(ntohs(address_.sin_port)) + "::SOCKET";
    }
    void Connect(const Socket& client) { Require(connect(client.number, Address(), sizeof address_) == 0); }

private:
    sockaddr* Address() { return reinterpret_cast<sockaddr*>(&address_); }

    void Serve() const {
        const Socket client(accept(listener_.number, nullptr, nullptr));
        for (std::string lines; !(lines = client.ReceiveLine()).empty();) {
            // The search skips the final line break. In "*CLS\n*OPC?\n" the break before it is at
            // index 4, so last is 5; for a single line rfind gives npos, and npos + 1 is 0.
            const size_t last = lines.rfind('\n', lines.size() - 2) + 1;  // commands may come with a query
            const auto answer = answers_.find(lines.substr(last));
            if (answer != answers_.end()) client.Send(answer->second);
        }
    }

    std::map<std::string, std::string> answers_{
        {"*IDN?\n", "Tarvik Technologies,R6140W,MY00000001,A.01.02\n"},
        {"*OPT?\n", "B25\n"},
        {"*OPC?\n", "1\n"},
        {"INST:SEL?\n", "SA\n"},
        {"INST:CAT?\n", "\"SA 1,EDGEGSM 13\"\n"},
        {kQuery, "10\n"}};
    const Socket listener_;
    sockaddr_in address_{};
    // Declared last, so joined before the listener and the answers go. Each thread ends when its
    // client hangs up, so both clients must be closed by then.
    std::jthread servers_[2];  // for the driver and the bare socket
};

/// The ways to one analyzer. Each exchange says whether it got the right answer.
class Ways {
public:
    explicit Ways(int64_t points) : points_(static_cast<size_t>(points)), analyzer_(points_) {
        InstallDrivers();
        analyzer_.Connect(bare_);
        ComPtr<IUnknown> host, personality;
        Require(Mvr_init(analyzer_.Resource().c_str(), VI_TRUE, VI_FALSE, &vi_) == VI_SUCCESS &&
                Mvr_GetNativeIUnknownPtr(vi_, host.Out()) == VI_SUCCESS &&
                host.As<IMervonPersonality>()->Select(Bstr("EdgeGSM").Get(), personality.Out()) == S_OK);
        average_ = personality.As<Average>();
        trace_ = Get(personality.As<Traces>(), &Traces::get_Item, Bstr("EVMError").Get());
    }
    ~Ways() { Mvr_close(vi_); }

    bool BareQuery() {
        bare_.Send(kQuery);
        return std::stoi(bare_.ReceiveLine()) == 10;
    }
    bool Query() {
        int32_t count = 0;
        return average_->get_Count(&count) == S_OK && count == 10;
    }

    /// Receives into a new array, and turns the bytes.
    bool BareFetch() {
        bare_.Send(kFetch);
        // Room for the mark, the digit count and up to nine digits, with a zero left to end the
        // number. For 1000 points the header is #48000: 4 digits, 8000 bytes, 8000 / 8 = 1000
        // values.
        char header[12]{};
        bare_.Receive(header, 2);
        bare_.Receive(header + 2, static_cast<size_t>(header[1] - '0'));
        const size_t count = std::stoul(header + 2) / 8;
        const auto words = std::make_unique_for_overwrite<uint64_t[]>(count);
        bare_.Receive(words.get(), count * 8);
        // Takes the line break after the block, or it would be the first byte of the next answer.
        bare_.Receive(header, 1);
        for (size_t i = 0; i < count; ++i) words[i] = be64toh(words[i]);
        benchmark::DoNotOptimize(words.get());
        return words[count - 1] == std::bit_cast<uint64_t>(static_cast<double>(points_));
    }
    bool Fetch() {
        SAFEARRAY* array = nullptr;
        const HRESULT hr = trace_->Fetch(&array);
        const Variant owner(VT_R8, array);
        return hr == S_OK && IsTrace(Elements<double>(array));
    }
    bool FetchFromC() {
        buffer_.resize(points_);
        // The buffer keeps the last fetch, whose final value would pass the check if nothing were
        // written.
        buffer_.back() = 0;
        ViInt32 count = 0;
        return Mvr_EdgeGSM_EdgeEVMTraceFetch(vi_, "EVMError", static_cast<ViInt32>(points_), buffer_.data(),
                                             &count) == VI_SUCCESS &&
               IsTrace(buffer_);
    }

private:
    bool IsTrace(std::span<const double> values) const {
        return values.size() == points_ && values.back() == static_cast<double>(points_);
    }

    const size_t points_;
    QuickAnalyzer analyzer_;
    const Socket bare_;
    ViSession vi_ = VI_NULL;
    ComPtr<Average> average_;
    ComPtr<IMervonEdgeGSMEdgeEVMTrace> trace_;
    std::vector<double> buffer_;
};

// Sorts the caller's values in place and needs at least one. An even count gives the upper middle:
// index 2 of 4.
double Median(std::vector<double>& values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

template <bool (Ways::*Driver)(), bool (Ways::*Bare)()>
void Beside(benchmark::State& state) {
    Ways ways(state.range(0));
    const auto seconds = [&](bool (Ways::*exchange)()) {
        const auto start = Clock::now();
        if (!(ways.*exchange)()) state.SkipWithError("a wrong answer");
        return std::chrono::duration<double>(Clock::now() - start).count();
    };
    std::vector<double> driver, bare;
    for (auto _ : state) {
        // Both ways run in each iteration, but only the driver's time is reported as the
        // iteration's, hence UseManualTime where this is registered.
        bare.push_back(seconds(Bare));
        driver.push_back(seconds(Driver));
        state.SetIterationTime(driver.back());
    }
    state.counters["bare_us"] = Median(bare) * 1e6;
    state.counters["times_bare"] = Median(driver) / Median(bare);
}

/// A figure of /proc/self/status, in bytes.
double Memory(std::string_view name) {
    // The figures are in kB: a line with 2048 gives 2048 * 1024 = 2097152 bytes. The name must
    // include the colon, since stod reads on right behind it.
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(name)) return std::stod(line.substr(name.size())) * 1024;
    std::abort();
}

void PeakMemoryOfFetch(benchmark::State& state) {
    Ways ways(state.range(0));
    malloc_trim(0);  // or the trace could use what is free without showing
    // Writing 5 resets VmHWM to the present size; without it the peak could stem from the setup.
    if (!(std::ofstream("/proc/self/clear_refs") << "5" << std::flush))
        return state.SkipWithError("this system cannot forget the peak so far");
    const double before = Memory("VmRSS:");
    for (auto _ : state)
        if (!ways.Fetch()) state.SkipWithError("a wrong answer");
    // 8,000,000 points are 64,000,000 bytes, so a result of 2 means that memory rose by twice the
    // trace.
    state.counters["times_trace"] = (Memory("VmHWM:") - before) / static_cast<double>(state.range(0) * 8);
}

void SetAndGetInSimulation(benchmark::State& state) {
    Bench bench(kTrb, kSimulated);
    const auto average = bench.Select<Average>("EdgeGSM");
    int32_t count = 0, next = 0;
    const int64_t before = allocations;
    for (auto _ : state) {
        // Runs from 1 to 100 and around again, so each put_Count brings a value other than the
        // last.
        next = next % 100 + 1;
        average->put_Count(next);
        average->get_Count(&count);
    }
    state.counters["allocations"] = static_cast<double>(allocations - before);
    if (count != next) state.SkipWithError("the value was not kept");
}

void Lengths(benchmark::internal::Benchmark* row) {
    row->Arg(1000)->Arg(100'000)->Arg(1'000'000)->UseManualTime();
}

BENCHMARK(Beside<&Ways::Query, &Ways::BareQuery>)->Name("Query")->Arg(1)->UseManualTime();
BENCHMARK(Beside<&Ways::Fetch, &Ways::BareFetch>)->Name("Fetch")->Apply(Lengths);
BENCHMARK(Beside<&Ways::FetchFromC, &Ways::BareFetch>)->Name("FetchFromC")->Apply(Lengths);
BENCHMARK(PeakMemoryOfFetch)->Arg(8'000'000)->Iterations(3);
BENCHMARK(SetAndGetInSimulation);

}  // namespace

// Not inlined, or g++ takes malloc and delete for a mismatch.
#define COUNTED __attribute__((noinline))

// The default operator new[] calls this one, so arrays are counted too; blocks from malloc itself
// are not.
COUNTED void* operator new(size_t size) {
    ++allocations;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}

COUNTED void operator delete(void* memory) noexcept {
    std::free(memory);
}

COUNTED void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}

BENCHMARK_MAIN();
