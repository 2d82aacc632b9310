#include <thread>

#include "mervon/edgegsm.h"
#include "tests/bench.h"

namespace {

using namespace std::chrono_literals;
using Reals = std::vector<double>;
using Trace = ComPtr<IMervonEdgeGSMEdgeEVMTrace>;

Trace FindTrace(Bench& bench, std::string_view name) {
    Trace trace;
    EXPECT_EQ(bench.Select<IMervonEdgeGSMEdgeEVMTraces>("EdgeGSM")->get_Item(Bstr(name).Get(), trace.Out()),
              S_OK)
        << TakeErrorText();
    return trace;
}

/// The data that a call returns.
template <class Read>
Reals Data(const Read& read) {
    SAFEARRAY* array = nullptr;
    EXPECT_EQ(read(&array), S_OK) << TakeErrorText();
    const Variant owner(VT_R8, array);
    const std::span<double> elements = Elements<double>(array);
    return {elements.begin(), elements.end()};
}

TEST(Traces, AskByTheirNumbersAndReadReals) {
    Bench bench(kHvk);
    const Trace trace = FindTrace(bench, "PayLoadSubA");
    const Reals reals{-1.5, 0, 2.25};
    const std::pair<std::string, std::function<HRESULT(SAFEARRAY**)>> calls[] = {
        {":FORM REAL,64;:READ:EEVM20? 900, -10",
         [&](SAFEARRAY** val) { return trace->ReadSignal(2000, 900, -10, val); }},
        {":FORM REAL,64;:READ:EEVM20?", [&](SAFEARRAY** val) { return trace->Read(2000, val); }},
        {":FORM REAL,64;:FETC:EEVM20?", [&](SAFEARRAY** val) { return trace->Fetch(val); }},
        {":FORM REAL,64;:CALC:DATA20:PEAK? -30, 0.5, FREQ",
         [&](SAFEARRAY** val) { return trace->Peaks(-30, 0.5, MervonEdgeGSMTraceSortFrequency, val); }},
        {":FORM REAL,64;:CALC:DATA20:COMP? DME, 0.000577, 0.0005, 0.004615, 8",
         [&](SAFEARRAY** val) {
             return trace->Compress(MervonEdgeGSMTraceCompressMethodDMean, 0.000577, 0.0005, 0.004615, 8,
                                    val);
         }},
    };
    for (const auto& [message, call] : calls) {
        bench.analyzer.Answer(message.substr(message.find(';') + 1), RealBlock(reals));
        EXPECT_EQ(Data(call), reals);
        EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{message});
    }
}

}  // namespace
