/*
 * Scripts an analyzer's catalog answers and checks how selecting the WCDMA personality runs: the
 * catalog is read first, then the present selection, and then come the switch and *OPC?. The
 * helper returns the commands sent, followed by the error text if the call failed, so one string
 * shows how far the selection got.
 */
#include "tests/bench.h"

namespace {

/// What selecting the personality sends and reports.
std::string Select(Bench& bench) {
    ComPtr<IUnknown> personality;
    return bench.Sent(
        bench.Host<IMervonPersonality>()->Select(Bstr(std::string_view("WCDMA")).Get(), personality.Out()));
}

TEST(WCDMAMode, MustBeInTheInstrumentsCatalog) {
    // An entry counts if it is WCDMA or WCDMA 9, case included and spaces around it aside; WCDMA
    // 10 does not. Empty entries are passed over, but the blank one in "SA, ,WCDMA 9" keeps the
    // name after it from being found.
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

TEST(WCDMAMode, IsNotTakenForMissingWithoutAnAnswer) {
    Bench bench;
    EXPECT_EQ(bench.Host<IMervonSystem>()->put_TimeoutMilliseconds(500), S_OK);
    // One answer is used up per Select, so their order decides which outcome is checked when.
    bench.analyzer.AnswerInTurn("INST:CAT?", {Silence(), HangUp(), "WCDMA 9"});
    EXPECT_NE(Select(bench).find("MervonWCDMA: IO timeout error"), std::string::npos);
    EXPECT_EQ(bench.Host<IMervonSystem>()->put_TimeoutMilliseconds(kGenerousTimeout), S_OK);
    EXPECT_NE(Select(bench).find("may have lost its settings"), std::string::npos);
    EXPECT_EQ(Select(bench), "INST:CAT?\nINST:SEL?\nINST:SEL WCDMA\n*OPC?");
}

TEST(WCDMAMode, IsQuotedWhereTheInstrumentQuotesIts) {
    Bench bench;
    bench.analyzer.Answer("INST:SEL?", "\"SA\"");
    EXPECT_EQ(Select(bench), "INST:CAT?\nINST:SEL?\nINST:SEL \"WCDMA\"\n*OPC?");
}

}  // namespace
