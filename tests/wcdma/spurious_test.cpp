// Spurious emissions and the table of ranges that they are searched in.
#include "tests/wcdma/personality.h"

namespace {

using Spurious = IMervonWCDMASpurious;
using Average = IMervonWCDMASpuriousAverage;
using Display = IMervonWCDMASpuriousDisplay;
using Marker = IMervonWCDMASpuriousMarker;
using Ranges = IMervonWCDMASpuriousRangeTable;
using Bandwidths = IMervonWCDMASpuriousRangeTableBandwidth;
using WindowY = IMervonWCDMASpuriousDisplayWindowY;

using Reals = std::vector<double>;
using States = std::vector<VARIANT_BOOL>;
using Numbers = std::vector<int32_t>;

// Takes the spurious emissions from setup to verdict. The ranges are filled in column by column
// before the measurement starts, and the fetched trace must then return the very numbers in the
// block.
TEST(Spurious, MeasuresFromSelectionToVerdict) {
    Bench bench(kTrb);
    const auto spurious = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_Spurious);
    const auto ranges = Get(spurious, &Spurious::get_RangeTable);
    const auto traces = Get(spurious, &Spurious::get_Traces);
    const auto marker = Get(spurious, &Spurious::get_Marker);
    EXPECT_EQ(bench.Sent(spurious->Configure()), "CONF:SPUR");
    EXPECT_EQ(bench.Sent(spurious->put_MeasurementType(MervonWCDMASpuriousMeasurementTypeFull)),
              "SENS:SPUR:TYPE FULL");
    EXPECT_EQ(bench.Sent(Give(ranges, &Ranges::ConfigureFrequencyStart, Reals{9e3, 1.5e5})),
              "SENS:SPUR:RANG:LIST:FREQ:STAR 9000,150000");
    // The limits belong to the CALC part of the commands, while the other columns of the same
    // table are under SENS.
    EXPECT_EQ(bench.Sent(Give(ranges, &Ranges::ConfigureAbsoluteStartLimit, Reals{-13, -36.5})),
              "CALC:SPUR:RANG:LIST:LIM:ABS:UPP:DATA:STAR -13,-36.5");
    EXPECT_EQ(bench.Sent(Get(spurious, &Spurious::get_Average)->put_Count(10)), "SENS:SPUR:AVER:COUN 10");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:SPUR");

    const Reals spurs{1, 2.1124e9, -40.25};
    // The trace named Results is read as number 1. All three numbers travel in one block, with
    // nothing to say which is which.
    bench.analyzer.Answer("FETC:SPUR1?", RealBlock(spurs));
    const auto results = Get(traces, &IMervonWCDMASpuriousTraces::get_Item, Bstr("Results").Get());
    EXPECT_EQ(Take<double>(Get(results, &IMervonWCDMASpuriousTrace::Fetch)), spurs);

    // The marker is only remembered. Emptying the log afterwards removes the query of the fetch,
    // so that Search is compared alone.
    EXPECT_EQ(marker->put_ActiveMarker(12), S_OK);
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeHighest)), "CALC:SPUR:MARK12:MAX");
    // Any non-zero number means on, so 5 is sent as 1.
    EXPECT_EQ(bench.Sent(marker->put_ContinuousPeakEnabled(5)), ":CALC:SPUR:MARK12:CPE 1");
    // Reading is stricter than writing: 2 does not count as on. The marker of the emission mask on
    // the same family takes it for on, so the two cannot share one rule.
    bench.analyzer.Answer(":CALC:SPUR:MARK12:STAT?", "2");
    EXPECT_FALSE(Get(marker, &Marker::get_Enabled));
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "1");
    EXPECT_TRUE(Get(spurious, &Spurious::get_LimitFail));
}

// Covers the settings outside the usual course, among them keywords that do not follow from the
// name, such as LIMT for AboveLimit.
TEST(Spurious, SendsWhatTheAnalyzerUnderstands) {
    Bench bench(kTrb);
    const auto spurious = Select<Spurious>(bench);
    EXPECT_EQ(bench.Sent(spurious->put_ReportMode(MervonWCDMAReportModeAboveLimit)),
              "SENS:SPUR:REPT:MODE LIMT");
    EXPECT_EQ(bench.Sent(spurious->put_SpurSelect(3)), "SENS:SPUR:SPUR 3");
    EXPECT_EQ(bench.Sent(spurious->put_TriggerSource(MervonWCDMATriggerSourceExternal1)),
              "TRIG:SPUR:SEQ:SOUR EXT1");
    // Refused before anything is sent, since the message is all that Sent returns.
    EXPECT_EQ(bench.Sent(spurious->put_TriggerSource(MervonWCDMATriggerSourceIF)),
              "MervonWCDMA: Invalid value (7) for method put_TriggerSource, parameter val.");
    EXPECT_EQ(bench.Sent(Give(spurious, &Spurious::ConfigureIFGainAuto, States{kOn, kOff})),
              ":SPUR:IF:GAIN:AUTO 1,0");
    EXPECT_EQ(bench.Sent(Select<WindowY>(bench)->put_ScaleAuto(1)), "DISP:SPUR:VIEW:WIND:TRAC:Y:SCAL:COUP 1");
    // A single keyword has two spaces in front of it here, as the lists of keywords do. The query
    // below has none.
    EXPECT_EQ(bench.Sent(Select<Ranges>(bench)->put_SweepTimeAutoRule(MervonWCDMASweepTimeAutoRuleAccuracy)),
              "SENS:SPUR:RANG:LIST:SWE:TIME:AUTO:RUL  ACC");
    bench.analyzer.Answer("SENS:SPUR:RANG:LIST:SWE:TIME:AUTO:RUL?", "ACC");
    EXPECT_EQ(Get(Select<Ranges>(bench), &Ranges::get_SweepTimeAutoRule),
              MervonWCDMASweepTimeAutoRuleAccuracy);
}

// ---- The table of ranges

TEST(Spurious, SendsAListForEachColumnOfTheRangeTable) {
    // Each column of the table is a list with one entry per range, and the lists need not have the
    // same length for the driver to send them.
    Bench bench(kTrb);
    const auto ranges = Select<Ranges>(bench);
    const auto bandwidths = Get(ranges, &Ranges::get_Bandwidth);
    EXPECT_EQ(bench.Sent(Give(ranges, &Ranges::ConfigureEnabled, States{kOn, kOff, 7})),
              "SENS:SPUR:RANG:LIST:STAT 1,0,1");
    // The points are passed as real numbers but must arrive as whole ones, with neither a fraction
    // nor an exponent.
    EXPECT_EQ(bench.Sent(Give(ranges, &Ranges::ConfigureSweepPoints, Reals{1001, 20001})),
              "SENS:SPUR:RANG:LIST:SWE:POIN 1001,20001");
    // The peak detector is called POS by the analyzer, and the normal one NORM.
    EXPECT_EQ(bench.Sent(Give(ranges, &Ranges::ConfigureDetector1,
                              Numbers{MervonWCDMADetectorTypeNormal, MervonWCDMADetectorTypePeak})),
              "SENS:SPUR:RANG:LIST:DET1:FUNC  NORM, POS");
    EXPECT_EQ(bench.Sent(Give(bandwidths, &Bandwidths::ConfigureShape, Numbers{0, 1, 0})),
              "SENS:SPUR:RANG:LIST:BAND:SHAP  GAUS, FLAT, GAUS");
}

TEST(Spurious, ReadsAListForEachColumnOfTheRangeTable) {
    Bench bench(kTrb);
    bench.analyzer.Answer("SENS:SPUR:RANG:LIST:PEAK:THR?", "-90,-8.05E+1");
    EXPECT_EQ(Take<double>(Get(Select<Ranges>(bench), &Ranges::QueryPeakThreshold)), (Reals{-90, -80.5}));
    // Only 1 is read as on, so the 2 becomes off.
    bench.analyzer.Answer("SENS:SPUR:RANG:LIST:ATT:AUTO?", "1,0,2");
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(Select<Ranges>(bench), &Ranges::QueryAttenuationMode)),
              (States{kOn, kOff, kOff}));
    // NONE is read as 0, which is also the value for GAUS. The second reply is refused because
    // keywords must match in upper and lower case.
    bench.analyzer.AnswerInTurn("SENS:SPUR:RANG:LIST:BAND:SHAP?", {"FLAT,NONE", "Flat"});
    EXPECT_EQ(Take<int32_t>(Get(Select<Bandwidths>(bench), &Bandwidths::QueryShape)), (Numbers{1, 0}));
    // Has to stay null when the query fails, so that the caller has nothing to free.
    SAFEARRAY* shapes = nullptr;
    EXPECT_EQ(Select<Bandwidths>(bench)->QueryShape(&shapes), kUnexpectedResponse);
    EXPECT_EQ(shapes, nullptr);
}

// Compares the two detectors of a range, which share one enumeration but not its valid values.
// Both get the same list, average and off.
TEST(Spurious, OnlyTheSecondDetectorCanBeOff) {
    Bench bench(kTrb), simulated(kTrb, kSimulated);
    const auto ranges = Select<Ranges>(bench);
    const Numbers detectors{MervonWCDMADetectorTypeAverage, MervonWCDMADetectorTypeOff};
    // The average would be valid, but the second entry makes the driver refuse the list as a
    // whole.
    EXPECT_EQ(bench.Sent(Give(ranges, &Ranges::ConfigureDetector1, detectors)),
              NotSupported("MervonWCDMADetectorTypeOff", "DetectorTypes", "ConfigureDetector1"));
    EXPECT_EQ(bench.Sent(Give(ranges, &Ranges::ConfigureDetector2, detectors)),
              "SENS:SPUR:RANG:LIST:DET2:FUNC  AVER, OFF");
    // The same list that the live driver refuses succeeds here: simulation does not check these
    // values, although it does refuse members that a family lacks.
    EXPECT_EQ(Give(Select<Ranges>(simulated), &Ranges::ConfigureDetector1, detectors), S_OK);

    // The replies name the average AAV for the first detector and AVER for the second, and both
    // give 1. NONE gives 0 for the first but 5 for the second, which can be off.
    bench.analyzer.Answer("SENS:SPUR:RANG:LIST:DET1:FUNC?", "AAV,NONE");
    bench.analyzer.Answer("SENS:SPUR:RANG:LIST:DET2:FUNC?", "AVER,NONE");
    EXPECT_EQ(Take<int32_t>(Get(ranges, &Ranges::QueryDetector1)), (Numbers{1, 0}));
    EXPECT_EQ(Take<int32_t>(Get(ranges, &Ranges::QueryDetector2)), (Numbers{1, 5}));
}

// ---- Simulation and refusals

TEST(Spurious, SimulatedValues) {
    // The simulated lists have a fixed length for each member, 3 or 20, whatever has been
    // configured. The gains are on and the other lists are 0.
    Bench bench(kTrb, kSimulated);
    EXPECT_EQ(Get(Select<Display>(bench), &Display::get_Title), "");
    EXPECT_EQ(Get(Select<WindowY>(bench), &WindowY::get_Scale), 0);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_ActiveMarker), 1);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_Count), 12);
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(Select<Spurious>(bench), &Spurious::QueryIFGain)), States(3, kOn));
    EXPECT_EQ(Take<double>(Get(Select<Ranges>(bench), &Ranges::QuerySweepPoints)), Reals(3));
    EXPECT_EQ(Take<int32_t>(Get(Select<Ranges>(bench), &Ranges::QueryDetector2)), Numbers(20));
}

TEST(Spurious, MembersThatAFamilyDoesNotHave) {
    // Live or simulated, this family has no spurious emissions.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench hvk(kHvk, mode);
        // The object and its averaging part can be obtained all the same. Code that only checks
        // for a valid pointer learns of the refusal when it calls a member.
        const auto spurious = Get(Select<IMervonWCDMA>(hvk), &IMervonWCDMA::get_Spurious);
        const auto average = Get(spurious, &Spurious::get_Average);
        ComPtr<Ranges> ranges;
        const HRESULT refused[] = {
            spurious->Configure(),
            spurious->get_RangeTable(ranges.Out()),
            average->put_Count(10),
            Select<Marker>(hvk)->put_Position(1),
            Give(Select<Ranges>(hvk), &Ranges::ConfigureEnabled, States{kOn}),
        };
        // The reference keeps the address of the array element, from which the index of the
        // failing call is worked out; 0 is Configure and 4 ConfigureEnabled.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
    }
}

}  // namespace
