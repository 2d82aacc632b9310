// What the drivers do when memory runs out.
#include <cstdlib>
#include <cstring>
#include <functional>
#include <new>

#include "mervon/edgegsm.h"
#include "tests/bench.h"

namespace {

/// How many allocations of this thread still succeed; after them none does. Negative while all do.
thread_local long allocationsLeft = -1;
// Set when an allocation is turned down, and cleared by Starve before each call. It tells a
// failure for want of memory from any other, and ends the loop once a call gets by without a
// refusal.
thread_local bool refused = false;

/// Makes the call with memory that runs out at its first allocation, then at its second, and so on in growing
/// steps, until it has enough. `after` is told how each ended.
void Starve(const std::function<HRESULT()>& call, const std::function<void(HRESULT)>& after) {
    long allowed = 0;
    do {
        refused = false;
        allocationsLeft = allowed;
        const HRESULT hr = call();
        // Lifted at once, because the checks and `after` need memory themselves.
        allocationsLeft = -1;
        // A call may succeed in spite of a refusal, but it may fail only after one, and only with
        // E_OUTOFMEMORY.
        EXPECT_TRUE(hr == S_OK || (refused && hr == E_OUTOFMEMORY))
            << "with " << allowed << " allocations: " << HexText(hr, 8) << " " << TakeErrorText();
        after(hr);
        // Steps of one up to 8, then wider: 8, 10, 12, 14, 16, 19. Early allocations are each
        // tried, and long calls still finish soon.
        allowed += 1 + allowed / 8;
    } while (refused);
    // A call that never allocates leaves the loop with 1, having tested nothing.
    EXPECT_GT(allowed, 1);
}

using Average = IMervonEdgeGSMEdgeEVMAverage;
using Traces = IMervonEdgeGSMEdgeEVMTraces;
constexpr char kFetch[] = ":FORM REAL,64;:FETC:EEVM2?";

TEST(Memory, ThatRunsOutFailsAMemberAndNotTheNext) {
    Bench bench;
    const auto average = bench.Select<Average>("EdgeGSM");
    const auto trace = Get(average.As<Traces>(), &Traces::get_Item, Bstr("EVMError").Get());
    bench.analyzer.Answer("SENS:EEVM:AVER:COUN?", "10");
    bench.analyzer.Answer(kFetch, RealBlock({1, 2}));
    int32_t count = 0;
    SAFEARRAY* points = nullptr;
    const auto nextCallWorks = [&](HRESULT) {
        // The exchange leaves null behind, so that no array is destroyed twice.
        SafeArrayDestroy(std::exchange(points, nullptr));
        EXPECT_EQ(Get(average, &Average::get_Count), 10);
    };
    Starve([&] { return average->put_Count(5); }, nextCallWorks);
    Starve([&] { return average->get_Count(&count); }, nextCallWorks);
    Starve([&] { return trace->Fetch(&points); }, nextCallWorks);
}

TEST(Memory, ThatRunsOutLosesNoTextWithSuccess) {
    Bench bench;
    const auto system = bench.Host<IMervonSystem>();
    const auto display = bench.Host<IMervonDisplay>();
    bench.analyzer.Answer("SYST:TIME?", "11,59,30");
    Bstr time;
    Starve([&] { return system->get_Time(time.Out()); },
           [&](HRESULT hr) { EXPECT_EQ(time.Utf8(), hr == S_OK ? "11,59,30" : ""); });
    bench.analyzer.TakeReceived();
    // Sent(S_OK) makes no call of its own; it collects what the starved one sent. A failed put
    // must have sent nothing.
    Starve([&] { return display->put_Enabled(kOn); },
           [&](HRESULT hr) { EXPECT_EQ(bench.Sent(S_OK), hr == S_OK ? "DISP:ENAB 1" : ""); });
}

TEST(Memory, ThatRunsOutWhileATracedDriverOpensIsReported) {
    Bench bench;
    // The bench comes with its driver open, and Initialize needs a closed one.
    bench.host->Close();
    const Bstr resource(bench.analyzer.Resource());
    const Bstr options("DriverSetup=Trace=true,TraceName=" + std::string(std::getenv("MERVON_HOME")) +
                       "/run");
    Starve([&] { return bench.host->Initialize(resource.Get(), kOn, kOff, options.Get()); },
           [&](HRESULT hr) {
               // A failed opening must not leave the driver half open, or the next pass would
               // start from there.
               EXPECT_EQ(Get(bench.host, &IMervon::get_Initialized), SUCCEEDED(hr));
               if (SUCCEEDED(hr)) bench.host->Close();
           });
}

TEST(Memory, ThatRunsOutWhileADriverClosesIsReported) {
    std::optional<Bench> bench;
    // Every pass needs an open driver to close, so a new bench replaces the last. The first is
    // opened by hand, as Starve calls this only after a pass.
    const auto open = [&](HRESULT) { bench.emplace().Select<Average>("EdgeGSM"); };
    open(S_OK);
    Starve([&] { return bench->host->Close(); }, open);
}

}  // namespace

// Not inlined, or g++ takes malloc and delete for a mismatch.
#define RATIONED __attribute__((noinline))

// The other allocators here come through this one and so share one count. With 2 left, two succeed
// and the third is refused.
RATIONED void* operator new(size_t size, const std::nothrow_t&) noexcept {
    if (allocationsLeft > 0) return --allocationsLeft, std::malloc(size);
    if (allocationsLeft < 0) return std::malloc(size);
    refused = true;
    return nullptr;
}

RATIONED void* operator new(size_t size) {
    if (void* memory = operator new(size, std::nothrow)) return memory;
    throw std::bad_alloc();
}

/// Texts and arrays come from here.
extern "C" RATIONED void* calloc(size_t count, size_t size) noexcept {
    void* const memory = operator new(count* size, std::nothrow);
    // malloc does not clear what it returns, but callers of calloc rely on zeros.
    return memory ? std::memset(memory, 0, count * size) : nullptr;
}

// Has to be free, since the memory came from malloc.
RATIONED void operator delete(void* memory) noexcept {
    std::free(memory);
}

RATIONED void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}
