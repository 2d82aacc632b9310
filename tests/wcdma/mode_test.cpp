#include "tests/bench.h"

namespace {

/// What selecting the personality sends and reports.
std::string Select(Bench& bench) {
    ComPtr<IUnknown> personality;
    return bench.Sent(
        bench.Host<IMervonPersonality>()->Select(Bstr(std::string_view("WCDMA")).Get(), personality.Out()));
}

TEST(WCDMAMode, MustBeInTheInstrumentsCatalog) {
    const std::pair<const char*, bool> catalogs[] = {
        {"\"SA 1,BASIC 8,WCDMA 9\"", true},    {"\"SA 1\",\"WCDMA 9\"", true}, {",, WCDMA ,SA", true},
        {"SA,wcdma,W-CDMA 9,WCDMA 10", false}, {"SA, ,WCDMA 9", false},        {"", false},
    };
    for (const auto& [catalog, installed] : catalogs) {
        Bench bench;
        bench.analyzer.Answer("INST:CAT?", catalog);
        EXPECT_EQ(Select(bench), installed ? "INST:CAT?\nINST:SEL?\nINST:SEL WCDMA\n*OPC?"
                                           : "INST:CAT?\nMervonWCDMA: Personality is not installed.")
            << catalog;
    }
}

TEST(WCDMAMode, IsQuotedWhereTheInstrumentQuotesIts) {
    Bench bench;
    bench.analyzer.Answer("INST:SEL?", "\"SA\"");
    EXPECT_EQ(Select(bench), "INST:CAT?\nINST:SEL?\nINST:SEL \"WCDMA\"\n*OPC?");
}

}  // namespace
