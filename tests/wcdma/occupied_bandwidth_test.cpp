// Occupied bandwidth and power statistics.
#include "tests/wcdma/personality.h"

namespace {

using Occupied = IMervonWCDMAOccupiedBandwidth;
using OccupiedDisplay = IMervonWCDMAOccupiedBandwidthDisplay;
using OccupiedMarker = IMervonWCDMAOccupiedBandwidthMarker;
using OccupiedWindowY = IMervonWCDMAOccupiedBandwidthDisplayWindowY;
using Sweep = IMervonWCDMAOccupiedBandwidthSweepCoupling;

using Statistics = IMervonWCDMAPowerStatistics;
using StatisticsDisplay = IMervonWCDMAPowerStatisticsDisplay;
using StatisticsMarker = IMervonWCDMAPowerStatisticsMarker;
using StatisticsWindowX = IMervonWCDMAPowerStatisticsDisplayWindowX;

// ---- Occupied bandwidth

TEST(OccupiedBandwidth, MeasuresFromSelectionToVerdict) {
    // The objects below all come from one personality and share the bench, so the test follows a
    // measurement in its natural order: configure, set limits, start, fetch, then place a marker
    // and ask for the verdict.
    Bench bench(kTrb);
    const auto occupied = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_OccupiedBandwidth);
    const auto traces = Get(occupied, &Occupied::get_Traces);
    const auto marker = Get(occupied, &Occupied::get_Marker);
    EXPECT_EQ(bench.Sent(occupied->Configure()), "CONF:OBW");
    // Numbers go out in their shortest form: 99.5 keeps its fraction, while 5e6 in the next
    // command is written out as 5000000 and not as an exponent.
    EXPECT_EQ(bench.Sent(occupied->put_PercentPower(99.5)), "SENS:OBW:PERC 99.5");
    EXPECT_EQ(bench.Sent(occupied->put_LimitBandwidth(5e6)), "CALC:OBW:LIM:FBL 5000000");
    EXPECT_EQ(bench.Sent(occupied->put_LimitTestEnabled(kOn)), "CALC:OBW:LIM:TEST 1");
    EXPECT_EQ(bench.Sent(Get(occupied, &Occupied::get_Average)->put_Mode(MervonWCDMAAveragingModeRepeat)),
              "SENS:OBW:AVER:TCON REP");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:OBW");

    // The reply is a binary block of reals and not text, so RealBlock packs the values and Fetch
    // must return the same two numbers in the same order.
    const std::vector<double> bandwidths{4.15e6, 4.7e6};
    bench.analyzer.Answer("FETC:OBW1?", RealBlock(bandwidths));
    // A trace is looked up by name, and the name decides the number in the query: Results reads
    // FETC:OBW1?.
    const auto results = Get(traces, &IMervonWCDMAOccupiedBandwidthTraces::get_Item, Bstr("Results").Get());
    EXPECT_EQ(Take<double>(Get(results, &IMervonWCDMAOccupiedBandwidthTrace::Fetch)), bandwidths);

    EXPECT_EQ(marker->put_ActiveMarker(2), S_OK);
    // Fetching the trace has sent a query of its own. Taking the received messages here empties
    // the record, so the next comparison sees the marker command alone.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeNextPeakRight)),
              "CALC:OBW:MARK2:MAX:RIGH");
    EXPECT_EQ(bench.Sent(marker->put_DeltaReference(1)), ":CALC:OBW:MARK2:REF 1");
    // The state is read as a number, and -1 counts as on just as 1 would.
    bench.analyzer.Answer("CALC:OBW:MARK2:STAT?", "-1");
    EXPECT_TRUE(Get(marker, &OccupiedMarker::get_Enabled));
    // The verdict is asked for with a query that names no measurement and is used by power vs time
    // as well, so a reply registered under an OBW header would not be found.
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "0");
    EXPECT_FALSE(Get(occupied, &Occupied::get_LimitFail));
}

TEST(OccupiedBandwidth, SendsWhatEachFamilyUnderstands) {
    Bench trb(kTrb), hvk(kHvk);
    const auto occupied = Select<Occupied>(trb);
    EXPECT_EQ(trb.Sent(occupied->ConfigureNoPreset()), "CONF:OBW:NDEF");
    // This header has no leading colon, although the same property of the modulation accuracy and
    // power statistics measurements sends one. The text is compared exactly, so the forms cannot
    // be merged without changing these expectations.
    EXPECT_EQ(trb.Sent(occupied->put_TriggerSource(MervonWCDMATriggerSourceExternal1)),
              "TRIG:OBW:SEQ:SOUR EXT1");
    EXPECT_EQ(trb.Sent(occupied->put_DetectorType(MervonWCDMADetectorTypeAverage)), "SENS:OBW:DET:FUNC AVER");
    // A detector type that the enum has but this measurement lacks is refused by name, and nothing
    // is sent. The message gives the parameter as val and the property without its put_ prefix.
    EXPECT_EQ(trb.Sent(occupied->put_DetectorType(MervonWCDMADetectorTypeOff)),
              NotSupported("MervonWCDMADetectorTypeOff", "val", "DetectorType"));
    EXPECT_EQ(trb.Sent(occupied->put_MaxHoldEnabled(1)), "SENS:OBW:MAXH 1");
    EXPECT_EQ(trb.Sent(occupied->put_XdB(-26)), "SENS:OBW:XDB -26");
    // This value has no text, so the command ends after its space instead of being refused.
    EXPECT_EQ(trb.Sent(Select<Sweep>(trb)->put_BandwidthShape(MervonWCDMABandwidthShapeEnum{7})),
              "SENS:OBW:BAND:SHAP ");
    // Quotes in the title are doubled and the whole is put in quotes, so the text Cell "5" ends in
    // three of them.
    EXPECT_EQ(trb.Sent(Select<OccupiedDisplay>(trb)->put_Title(Bstr("Cell \"5\"").Get())),
              ":DISP:OBW:ANN:TITL:DATA \"Cell \"\"5\"\"\"");

    // The second family has its trigger under SENS and accepts the IF source.
    EXPECT_EQ(hvk.Sent(Select<Occupied>(hvk)->put_TriggerSource(MervonWCDMATriggerSourceIF)),
              ":SENS:OBW:TRIG:SOUR IF");
    EXPECT_EQ(hvk.Sent(Select<Occupied>(hvk)->put_FFTWindow(MervonWCDMAFFTWindowTypeKB110)),
              "SENS:OBW:FFT:WIND:TYPE KB110");
    EXPECT_EQ(hvk.Sent(Select<Sweep>(hvk)->put_ResolutionBandwidth(30000)), "SENS:OBW:BAND:RES 30000");
}

TEST(OccupiedBandwidth, SimulatedValuesThatAreNotZero) {
    // Simulation starts from fixed defaults. They are compared exactly and without a tolerance,
    // since no measurement or conversion lies between the stored number and the result.
    Bench bench(kTrb, kSimulated);
    const auto sweep = Select<Sweep>(bench);
    EXPECT_EQ(Get(Select<Occupied>(bench), &Occupied::get_PercentPower), 99);
    EXPECT_EQ(Get(Select<OccupiedDisplay>(bench), &OccupiedDisplay::get_Title), "OBWidth");
    EXPECT_EQ(Get(Select<OccupiedWindowY>(bench), &OccupiedWindowY::get_Reference), 10);
    EXPECT_EQ(Get(sweep, &Sweep::get_ResolutionBandwidth), 180000);
    EXPECT_EQ(Get(sweep, &Sweep::get_SweepPoints), 1001);
    EXPECT_EQ(Get(sweep, &Sweep::get_SweepTime), 0.00473);
    EXPECT_EQ(Get(sweep, &Sweep::get_VideoBandwidth), 5e6);
    // The first marker is active from the start here, while the power statistics measurement
    // starts at 0 in simulation. The two defaults are separate and must be changed separately.
    EXPECT_EQ(Get(Select<OccupiedMarker>(bench), &OccupiedMarker::get_ActiveMarker), 1);
    EXPECT_EQ(Get(Select<OccupiedMarker>(bench), &OccupiedMarker::get_Count), 12);
}

// ---- Power statistics

TEST(PowerStatistics, MeasuresFromSelectionToTheMarker) {
    // This kind of analyzer has power statistics but refuses occupied bandwidth, as the last test
    // shows, so support is decided per measurement and not for the personality as a whole.
    Bench bench(kZcu);
    const auto statistics = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_PowerStatistics);
    const auto traces = Get(statistics, &Statistics::get_Traces);
    const auto marker = Get(statistics, &Statistics::get_Marker);
    EXPECT_EQ(bench.Sent(statistics->Configure()), "CONF:PST");
    EXPECT_EQ(bench.Sent(statistics->put_Bandwidth(5e6)), "SENS:PST:BAND 5000000");
    EXPECT_EQ(bench.Sent(statistics->put_Counts(1000000)), "SENS:PST:COUN 1000000");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:PST");

    const std::vector<double> probabilities{100, 36.5, 0.25};
    // The measured curve is the second result of this measurement, so the name Measured must lead
    // to FETC:PST2?.
    bench.analyzer.Answer("FETC:PST2?", RealBlock(probabilities));
    const auto measured = Get(traces, &IMervonWCDMAPowerStatisticsTraces::get_Item, Bstr("Measured").Get());
    EXPECT_EQ(Take<double>(Get(measured, &IMervonWCDMAPowerStatisticsTrace::Fetch)), probabilities);

    EXPECT_EQ(Get(marker, &StatisticsMarker::get_Count), 4);
    // Four is the highest marker that this analyzer counts, and the commands below must carry that
    // number.
    EXPECT_EQ(marker->put_ActiveMarker(4), S_OK);
    // Drops the query that Fetch sent, so that it does not turn up in the next comparison.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(kOn, MervonWCDMAPowerStatisticsTraceGaussian)),
              "CALC:PST:MARK4:STAT 1\nCALC:PST:MARK4:TRAC GAUS");
    // Searching for the highest peak adds nothing after MAX, while the search to the right adds a
    // further keyword, as in MAX:RIGH above.
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeHighest)), "CALC:PST:MARK4:MAX");
    bench.analyzer.Answer("CALC:PST:MARK4:FUNC?", "BPOW");
    EXPECT_EQ(Get(marker, &StatisticsMarker::get_Function), MervonWCDMAMarkerFunctionBandPower);
}

TEST(PowerStatistics, SendsWhatEachFamilyUnderstands) {
    Bench trb(kTrb), hvk(kHvk);
    // A call and the text expected from each family. The call takes the bench as an argument so
    // that the same code can run on both analyzers.
    struct Case {
        std::function<HRESULT(Bench&)> call;
        std::string trb, hvk;
    };
    // The differences go beyond the header. Storing the reference needs ON at the end for the
    // second family, and the two lines are switched there as display traces: the Gaussian one is
    // trace 3 and the reference is trace 4.
    const Case cases[] = {
        {[](Bench& bench) {
             return Select<Statistics>(bench)->put_TriggerSource(MervonWCDMATriggerSourceExternal1);
         },
         ":TRIG:PST:SEQ:SOUR EXT1", "SENS:PST:TRIG:SOUR EXT"},
        {[](Bench& bench) { return Select<StatisticsDisplay>(bench)->StoreReferenceTrace(); },
         "CALC:PST:STOR:REF", "CALC:PST:STOR:REF ON"},
        {[](Bench& bench) { return Select<StatisticsDisplay>(bench)->put_GaussianLine(kOn); },
         "SENS:PST:GAUS:STAT 1", "DISP:TRAC3:STAT 1"},
        {[](Bench& bench) { return Select<StatisticsDisplay>(bench)->put_ReferenceTrace(0); },
         "SENS:PST:RTR:STAT 0", "DISP:TRAC4:STAT 0"},
    };
    for (const Case& expected : cases) {
        EXPECT_EQ(trb.Sent(expected.call(trb)), expected.trb);
        EXPECT_EQ(hvk.Sent(expected.call(hvk)), expected.hvk);
    }
    // The word ON is not accepted as a reply for this switch, although the driver itself sends ON
    // when it stores the reference. Reading fails with an unexpected response instead of returning
    // off.
    hvk.analyzer.Answer("DISP:TRAC4:STAT?", "ON");
    VARIANT_BOOL shown = kOn;
    EXPECT_EQ(Select<StatisticsDisplay>(hvk)->get_ReferenceTrace(&shown), kUnexpectedResponse);

    EXPECT_EQ(trb.Sent(Select<Statistics>(trb)->put_IFGain(kOn)), "SENS:PST:IF:GAIN:STAT 1");
    // A third has no finite decimal form and is sent with 15 significant digits:
    // 0.333333333333333.
    EXPECT_EQ(trb.Sent(Select<StatisticsWindowX>(trb)->put_Scale(1.0 / 3)),
              "DISP:PST:VIEW:WIND2:TRAC:X:SCAL:PDIV 0.333333333333333");
    EXPECT_EQ(trb.Sent(Select<StatisticsMarker>(trb)->put_CoupleEnabled(kOn)), "CALC:PST:MARK:COUP:STAT 1");
    // A reference of 0 passes the check and is sent as it stands.
    EXPECT_EQ(trb.Sent(Select<StatisticsMarker>(trb)->put_DeltaReference(0)), ":CALC:PST:MARK1:REF 0");
}

TEST(PowerStatistics, SimulatedValues) {
    Bench bench(kTrb, kSimulated);
    EXPECT_EQ(Get(Select<StatisticsDisplay>(bench), &StatisticsDisplay::get_Title), "Modulation Analysis");
    EXPECT_EQ(Get(Select<StatisticsWindowX>(bench), &StatisticsWindowX::get_Scale), 10);
    // Nothing is chosen at first in simulation: the active marker is 0, although the count is 12.
    EXPECT_EQ(Get(Select<StatisticsMarker>(bench), &StatisticsMarker::get_ActiveMarker), 0);
    EXPECT_EQ(Get(Select<StatisticsMarker>(bench), &StatisticsMarker::get_Count), 12);
}

// ---- Both

TEST(OccupiedBandwidth, MembersThatAFamilyDoesNotHave) {
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode), zcu(kZcu, mode);
        // These two receive the objects asked for in the list below, where the getter itself is
        // expected to refuse. The check is on its result and not on the pointer.
        ComPtr<OccupiedMarker> marker;
        ComPtr<StatisticsWindowX> window;
        // Some members are missing on one family alone and others with the whole measurement. The
        // second and third bench differ too: the marker getter is refused on hvk, while
        // configuring occupied bandwidth already fails on zcu.
        const HRESULT refused[] = {
            Select<Occupied>(trb)->put_FFTWindow(MervonWCDMAFFTWindowTypeUniform),
            Select<StatisticsMarker>(trb)->Search(MervonWCDMAMarkerSearchTypeHighest),
            Select<StatisticsMarker>(trb)->put_Function(MervonWCDMAMarkerFunctionOff),
            Select<Occupied>(hvk)->put_XdB(-26),
            Select<Occupied>(hvk)->get_Marker(marker.Out()),
            Select<Sweep>(hvk)->put_SweepTime(1),
            Select<Occupied>(zcu)->Configure(),
            Select<Statistics>(zcu)->put_IFGainAuto(kOn),
            Select<StatisticsDisplay>(zcu)->put_GaussianLine(kOn),
            Select<StatisticsDisplay>(zcu)->get_WindowX(window.Out()),
        };
        // The offset from the start of the array identifies the call that was not refused, and it
        // needs the reference to hold.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
    }
}

}  // namespace
