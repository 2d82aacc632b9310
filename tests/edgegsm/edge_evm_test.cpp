#include "mervon/edgegsm.h"
#include "tests/bench.h"

namespace {

TEST(EdgeEVM, MeasuresFromConfigureToTheLimitVerdict) {
    Bench bench(kTrb);
    const auto evm = bench.Select<IMervonEdgeGSMEdgeEVM>("EdgeGSM");
    const auto average = Get(evm, &IMervonEdgeGSMEdgeEVM::get_Average);
    const auto traces = Get(evm, &IMervonEdgeGSMEdgeEVM::get_Traces);
    const auto marker = Get(evm, &IMervonEdgeGSMEdgeEVM::get_Marker);

    EXPECT_EQ(bench.Sent(evm->Configure()), "CONF:EEVM");
    EXPECT_EQ(bench.Sent(average->put_Count(10)), "SENS:EEVM:AVER:COUN 10");
    EXPECT_EQ(bench.Sent(average->put_Mode(MervonEdgeGSMAveragingModeRepeat)), "SENS:EEVM:AVER:TCON REP");
    EXPECT_EQ(bench.Sent(evm->put_LimitTestEnabled(VARIANT_TRUE)), "CALC:EEVM:LIM:TEST 1");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:EEVM");

    ComPtr<IMervonEdgeGSMEdgeEVMTrace> results;
    ASSERT_EQ(traces->get_Item(Bstr("Results").Get(), results.Out()), S_OK);
    bench.analyzer.Answer("FETC:EEVM1?", RealBlock({1.25, 3.5, 2.25}));
    SAFEARRAY* values = nullptr;
    EXPECT_EQ(bench.Sent(results->Fetch(&values)), ":FORM REAL,64;:FETC:EEVM1?");
    SafeArrayDestroy(values);

    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(12)), "");
    EXPECT_EQ(bench.Sent(marker->Search(MervonEdgeGSMMarkerSearchTypeHighest)), "CALC:EEVM:MARK12:MAX");
    bench.analyzer.Answer("CALC:EEVM:MARK12:Y?", "3.5");
    bench.analyzer.Answer("CALC:EEVM:MARK12:X?", "71");
    double position = 0, amplitude = 0;
    EXPECT_EQ(bench.Sent(marker->Query(&position, &amplitude)), "CALC:EEVM:MARK12:Y?\nCALC:EEVM:MARK12:X?");
    EXPECT_EQ(position, 71);
    EXPECT_EQ(amplitude, 3.5);

    bench.analyzer.Answer("CALC:CLIM:FAIL?", "1");
    EXPECT_TRUE(Get(evm, &IMervonEdgeGSMEdgeEVM::get_LimitFail));
}

}  // namespace
