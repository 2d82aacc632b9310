#include "tests/bench.h"

namespace {

TEST(PersonalitySelection, SwitchesTheInstrumentsMode) {
    Bench bench;
    const auto selector = bench.Host<IMervonPersonality>();
    ComPtr<IUnknown> edgeGsm;
    EXPECT_EQ(bench.Sent(selector->Select(Bstr("EdgeGSM").Get(), edgeGsm.Out())), "INST:SEL EDGEGSM\n*OPC?");
    EXPECT_TRUE(edgeGsm);
}

}  // namespace
