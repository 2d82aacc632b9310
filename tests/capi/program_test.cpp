/*
 * Runs the measurement that is written in C, once with an imitated analyzer and once in
 * simulation, and expects that none of its checks fails.
 */
#include "tests/bench.h"
#include "tests/capi/measure.h"

namespace {

TEST(CProgram, MeasuresWithTheAnalyzer) {
    InstallDrivers();
    Analyzer analyzer;
    MakeModel(analyzer, kHvk);
    analyzer.Answer("READ:EEVM1?", RealBlock({1.25, 8.5, 2.25}));
    analyzer.Answer("READ:ACP2?", RealBlock({-20.5, -47.5}));
    analyzer.Answer("SENS:EEVM:AVER:TCON?", "REP");
    analyzer.Answer("SENS:FREQ:CENT?", "9.352E+8");
    analyzer.Answer("SENS:EEVM:AVER:STAT?", "1");
    analyzer.Answer("SYST:DATE?", "2026,2,3");
    EXPECT_EQ(MeasureInC(analyzer.Resource().c_str(), "", 0), 0);

    const Messages received = analyzer.Received();
    // Each setting must arrive exactly once and in this form: the centre frequency, answered as
    // 9.352E+8, is sent as 935200000.
    for (const char* sent : {"CONF:EEVM", "CONF:ACP", "SENS:EEVM:AVER:TCON REP", "SENS:FREQ:CENT 935200000",
                             "SENS:EEVM:AVER:STAT 1", "SYST:DATE 2026,2,3"})
        EXPECT_EQ(std::count(received.begin(), received.end(), sent), 1) << sent;
}

TEST(CProgram, MeasuresInSimulation) {
    InstallDrivers();
    EXPECT_EQ(MeasureInC("", "Simulate=true, DriverSetup=Model=K2359T", 1), 0);
}

}  // namespace
