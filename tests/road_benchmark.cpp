#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "mervon/edgegsm.h"
#include "tests/bench.h"

// What the way of a call through the driver costs: a query beside the same exchange on a bare socket, and the
// same property in simulation, where nothing else takes time.

namespace {

std::atomic<int64_t> allocations{0};

constexpr char kQuery[] = "SENS:EEVM:AVER:COUN?";

/// A connection to the analyzer with nothing between it and the program.
class BareSocket {
public:
    explicit BareSocket(uint16_t port) : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(port);
        if (connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) std::abort();
        const int on = 1;
        setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    ~BareSocket() { close(socket_); }
    BareSocket(const BareSocket&) = delete;
    BareSocket& operator=(const BareSocket&) = delete;

    int Ask(std::string_view message) {
        char reply[64]{};
        if (send(socket_, message.data(), message.size(), 0) < 0) std::abort();
        for (ssize_t length = 0; length == 0 || reply[length - 1] != '\n';)
            length += recv(socket_, reply + length, sizeof reply - static_cast<size_t>(length), 0);
        return std::atoi(reply);
    }

private:
    const int socket_;
};

struct Session {
    explicit Session(Mode mode) : bench(kTrb, mode) { bench.analyzer.Answer(kQuery, "10"); }

    Bench bench;
    const ComPtr<IMervonEdgeGSMEdgeEVMAverage> average =
        bench.Select<IMervonEdgeGSMEdgeEVMAverage>("EdgeGSM");
};

void QueryOnBareSocket(benchmark::State& state) {
    Analyzer analyzer;
    analyzer.Answer(kQuery, "10");
    const std::string resource = analyzer.Resource();
    BareSocket socket(static_cast<uint16_t>(std::stoi(resource.substr(resource.find("1::") + 3))));
    const std::string message = std::string(kQuery) + "\n";
    for (auto _ : state) benchmark::DoNotOptimize(socket.Ask(message));
}

void Query(benchmark::State& state) {
    const Session session(kLive);
    int32_t count = 0;
    for (auto _ : state)
        if (FAILED(session.average->get_Count(&count))) state.SkipWithError("the query failed");
    if (count != 10) state.SkipWithError("a wrong answer");
}

void SetAndGetInSimulation(benchmark::State& state) {
    const Session session(kSimulated);
    int32_t count = 0, next = 0;
    const int64_t before = allocations;
    for (auto _ : state) {
        next = next % 100 + 1;
        session.average->put_Count(next);
        session.average->get_Count(&count);
    }
    state.counters["allocations"] = static_cast<double>(allocations - before);
    if (count != next) state.SkipWithError("the value was not kept");
}

BENCHMARK(QueryOnBareSocket)->UseRealTime();
BENCHMARK(Query)->UseRealTime();
BENCHMARK(SetAndGetInSimulation);

}  // namespace

// Not inlined, or g++ takes malloc and delete for a mismatch.
#define COUNTED __attribute__((noinline))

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
