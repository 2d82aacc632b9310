/*
 * Calls the transmit power and band spurious interfaces and compares, letter by letter, the
 * commands that reach a scripted analyzer. Each call's result goes through Sent, which yields the
 * messages received since the last look, one per line, followed by the error text if the call
 * failed. Replies have to be registered before the getter that needs them, and queries left over
 * from a Get must be cleared with TakeReceived before the next exact comparison. The model given
 * to the bench decides which keywords and features are expected. Simulated benches keep settings
 * themselves and send nothing.
 */
#include <chrono>

#include "tests/edgegsm/personality.h"

// Transmit power, and transmit band spurious of GSM and of EDGE signals.

namespace {

using Power = IMervonEdgeGSMTransmitPower;
using PowerAverage = IMervonEdgeGSMTransmitPowerAverage;
using PowerMarker = IMervonEdgeGSMTransmitPowerMarker;
using PowerDisplay = IMervonEdgeGSMTransmitPowerDisplay;
using PowerWindowX = IMervonEdgeGSMTransmitPowerDisplayWindowX;
using PowerWindowY = IMervonEdgeGSMTransmitPowerDisplayWindowY;
using Gsm = IMervonEdgeGSMTransmitBandSpurious;
using GsmDisplay = IMervonEdgeGSMTransmitBandSpuriousDisplay;
using GsmWindowY = IMervonEdgeGSMTransmitBandSpuriousDisplayWindowY;
using Edge = IMervonEdgeGSMEdgeTransmitBandSpurious;
using EdgeAverage = IMervonEdgeGSMEdgeTransmitBandSpuriousAverage;
using EdgeDisplay = IMervonEdgeGSMEdgeTransmitBandSpuriousDisplay;
using EdgeWindowY = IMervonEdgeGSMEdgeTransmitBandSpuriousDisplayWindowY;

// Follows one measurement in the order a client would use it: configure, set up, initiate, fetch,
// then evaluate with markers. Leading colons and long or short keywords differ from command to
// command, and the comparison holds each to its exact spelling.
TEST(TransmitPower, MeasuresFromSetupToMarker) {
    Bench bench(kTrb);
    // Takes the way a client does, from the root down through the getters, where most other tests
    // here select the interface they need directly.
    const auto power = Get(Select<IMervonEdgeGSM>(bench), &IMervonEdgeGSM::get_TransmitPower);
    const auto average = Get(power, &Power::get_Average);
    const auto traces = Get(power, &Power::get_Traces);
    const auto marker = Get(power, &Power::get_Marker);
    const auto trigger = Get(power, &Power::get_Trigger);

    EXPECT_EQ(bench.Sent(power->Configure()), "CONF:TXP");
    EXPECT_EQ(bench.Sent(power->ConfigureNoPreset()), "CONF:TXP:NDEF");
    EXPECT_EQ(bench.Sent(power->put_Bandwidth(30000)), "SENS:TXP:BAND:RES 30000");
    EXPECT_EQ(bench.Sent(power->put_BandwidthShape(MervonEdgeGSMBandwidthShapeGaussian)),
              ":SENS:TXP:BAND:RES:TYPE GAUS");
    EXPECT_EQ(bench.Sent(power->put_SweepTime(20)), ":SENS:TXP:SWE:TIME 20");
    EXPECT_EQ(bench.Sent(power->put_Threshold(-20.5)), "SENS:TXP:THR -20.5");
    EXPECT_EQ(bench.Sent(power->put_ThresholdType(MervonEdgeGSMTransmitPowerThresholdTypeRelative)),
              ":SENS:TXP:THR:TYPE REL");
    EXPECT_EQ(bench.Sent(power->put_IFGainEnabled(VARIANT_TRUE)), "SENS:TXP:IF:GAIN:STAT 1");
    EXPECT_EQ(bench.Sent(average->put_Count(50)), "SENS:TXP:AVER:COUN 50");
    // The 2 arrives as 1, so the number is reduced to a switch before it is sent. VARIANT_TRUE,
    // which is -1, likewise goes out as 1.
    EXPECT_EQ(bench.Sent(average->put_Enabled(2)), ":SENS:TXP:AVER:STAT 1");
    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMTransmitPowerAverageTypeRms)),
              ":SENS:TXP:AVER:TYPE RMS");
    EXPECT_EQ(bench.Sent(trigger->put_Source(MervonEdgeGSMTransmitPowerTriggerSourceVideo)),
              "TRIG:TXP:SOUR VID");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:TXP");

    // RFEnvelope asks under number 2, so the reply must be in place under exactly this query
    // before Fetch is called.
    bench.analyzer.Answer("FETC:TXP2?", RealBlock({-10.5, -10.25}));
    const auto envelope = Get(traces, &IMervonEdgeGSMTransmitPowerTraces::get_Item, Bstr("RFEnvelope").Get());
    EXPECT_EQ(Take<double>(Get(envelope, &IMervonEdgeGSMTransmitPowerTrace::Fetch)),
              (std::vector<double>{-10.5, -10.25}));
    // Fetching left its query in the record. Unless it is cleared, the next comparison would see
    // that query instead of the expected empty text.
    bench.analyzer.TakeReceived();

    // Choosing a marker sends nothing. The driver remembers the 12 and writes it into the marker
    // commands that follow, as in MARK12.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(12)), "");
    EXPECT_EQ(bench.Sent(marker->Search(MervonEdgeGSMMarkerSearchTypeMin)), "CALC:TXP:MARK12:MIN");
    EXPECT_EQ(bench.Sent(marker->put_Type(MervonEdgeGSMMarkerTypeDelta)), "CALC:TXPower:MARK12:MODE DELT");
    EXPECT_EQ(bench.Sent(marker->put_DeltaReference(1)), ":CALCulate:TXPower:MARKer12:REFerence 1");
    // Coupling and switching off apply to the markers as a group, so these two commands carry no
    // number although marker 12 is active.
    EXPECT_EQ(bench.Sent(marker->put_CoupleEnabled(VARIANT_TRUE)), "CALC:TXP:MARK:COUP 1");
    EXPECT_EQ(bench.Sent(marker->DisableAll()), "CALC:TXP:MARK:AOFF");
    EXPECT_EQ(bench.Sent(traces->Abort()), "ABOR");
}

// Pins down a partial effect: on this model ConfigureEnabled switches the marker on first and sets
// the trace second, so a refused trace leaves the marker enabled.
TEST(TransmitPower, AMarkerIsEnabledThoughItsTraceIsRefused) {
    Bench bench(kTrb);
    const auto marker = Select<PowerMarker>(bench);
    // A steady clock is needed to measure a duration, since the wall clock may be adjusted in the
    // middle of it.
    const auto start = std::chrono::steady_clock::now();
    // Trace 4 is outside what this model takes. The message names put_Trace although the client
    // called ConfigureEnabled, which shows that the second step goes through that setter.
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMTransmitPowerTraceEnum{4})),
              "CALC:TXP:MARK1:STAT 1\n"
              "MervonEdgeGSM: Invalid value (4) for method put_Trace, parameter val.");
    // The call must take at least six seconds, which makes this test slow by design. Shortening
    // the wait inside the call would fail here.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds(6));
}

// The same setting is written with different keywords on different models, and reading must undo
// exactly the translation of the model at hand.
TEST(TransmitPower, SomeAnalyzersHaveOtherWords) {
    struct Case {
        std::string_view model;
        MervonEdgeGSMTriggerSourceEnum source;
        const char* keyword;
    };
    // The rows overlap on purpose. EXT means the rear input on kJwn but the front one on kHvk,
    // where the rear is EXT2, so a keyword cannot be translated back without knowing the model.
    for (const auto& [model, source, keyword] :
         {Case{kJwn, MervonEdgeGSMTriggerSourceExternalRear, "EXT"},
          Case{kJwn, MervonEdgeGSMTriggerSourceFrame, "FRAM"},
          Case{kHvk, MervonEdgeGSMTriggerSourceExternalFront, "EXT"},
          Case{kHvk, MervonEdgeGSMTriggerSourceExternalRear, "EXT2"}}) {
        // The model is fixed when the bench is built, so each row gets its own.
        Bench bench(model);
        const auto power = Select<Power>(bench);
        EXPECT_EQ(bench.Sent(power->put_TriggerSource(source)),
                  ":SENS:TXP:TRIG:SOUR " + std::string(keyword));
        // The setter's command begins with a colon, the query does not, so the reply is registered
        // without one.
        bench.analyzer.Answer("SENS:TXP:TRIG:SOUR?", keyword);
        EXPECT_EQ(Get(power, &Power::get_TriggerSource), source);
    }

    Bench bench(kJwn);
    const auto power = Select<Power>(bench);
    const auto average = Select<PowerAverage>(bench);
    // This model has no front input. The refused source is printed as the bare number 0 here,
    // while the next two refusals give the name of the enumerator; clients see both forms, so both
    // are fixed.
    EXPECT_EQ(bench.Sent(power->put_TriggerSource(MervonEdgeGSMTriggerSourceExternalFront)),
              "MervonEdgeGSM: Invalid value (0) for method put_TriggerSource, parameter val.");
    EXPECT_EQ(bench.Sent(power->put_TriggerSource(MervonEdgeGSMTriggerSourceIF)),
              "MervonEdgeGSM: Invalid value (MervonEdgeGSMTriggerSourceIF) for method put_TriggerSource, "
              "parameter val.");
    EXPECT_EQ(bench.Sent(power->put_TriggerSource(MervonEdgeGSMTriggerSourceLine)),
              "MervonEdgeGSM: Invalid value (MervonEdgeGSMTriggerSourceLine) for method put_TriggerSource, "
              "parameter val.");

    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMTransmitPowerAverageTypeLog)),
              ":SENS:TXP:AVER:TYPE LPOW");
    // Rms is written POW on this model, where kTrb expects RMS for the same enumerator.
    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMTransmitPowerAverageTypeRms)),
              ":SENS:TXP:AVER:TYPE POW");
    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMTransmitPowerAverageTypeScaler)),
              ":SENS:TXP:AVER:TYPE SCAL");
    // Feeds back the word that was sent for Rms, to show that reading uses the same table as
    // writing.
    bench.analyzer.Answer("SENS:TXP:AVER:TYPE?", "POW");
    EXPECT_EQ(Get(average, &PowerAverage::get_Type), MervonEdgeGSMTransmitPowerAverageTypeRms);
}

TEST(TransmitPower, Display) {
    Bench bench(kTrb);
    const auto display = Select<PowerDisplay>(bench);
    EXPECT_EQ(bench.Sent(display->put_BarGraphEnabled(VARIANT_TRUE)), "DISP:TXP:BARG 1");
    // A null title is not an error: it is sent as an empty quoted string.
    EXPECT_EQ(bench.Sent(display->put_Title(nullptr)), ":DISP:TXPower:ANN:TITL:DATA \"\"");
    EXPECT_EQ(bench.Sent(display->put_MaxHoldTraceEnabled(VARIANT_TRUE)), "DISP:TXP:VIEW:WIND:TRAC:MAXH 1");
    EXPECT_EQ(bench.Sent(Get(display, &PowerDisplay::get_WindowX)->put_Reference(-12.5)),
              "DISP:TXP:VIEW:WIND:TRAC:X:RLEV -12.5");
    // Automatic scaling is expressed by the coupling command of the Y axis, and VARIANT_FALSE
    // becomes 0.
    EXPECT_EQ(bench.Sent(Get(display, &PowerDisplay::get_WindowY)->put_ScaleAuto(VARIANT_FALSE)),
              "DISP:TXP:VIEW:WIND:TRAC:Y:COUP 0");
}

// Puts the GSM and the EDGE measurement side by side on one bench. Their commands mostly differ by
// TSP and ETSP, but colons and long forms do not follow one pattern, so neither set can be derived
// from the other by replacing the keyword.
TEST(TransmitBandSpurious, SendsWhatTheAnalyzerUnderstands) {
    Bench bench(kTrb);
    const auto gsm = Select<Gsm>(bench);
    const auto edge = Select<Edge>(bench);
    const auto gsmMarker = Get(gsm, &Gsm::get_Marker);
    const auto edgeMarker = Get(edge, &Edge::get_Marker);

    EXPECT_EQ(bench.Sent(gsm->Configure()), "CONF:TSP");
    EXPECT_EQ(bench.Sent(gsm->put_LimitLevel(-30)), ":CALC:TSP:LIM:UPP:DATA -30");
    EXPECT_EQ(bench.Sent(gsm->put_LimitTest(MervonEdgeGSMTransmitBandSpuriousLimitTestRelative)),
              ":CALC:TSP:LIM:TEST REL");
    EXPECT_EQ(bench.Sent(gsm->put_Type(MervonEdgeGSMTransmitBandSpuriousTypeFull)), "SENS:TSP:TYPE FULL");
    EXPECT_EQ(bench.Sent(Get(gsm, &Gsm::get_Average)->put_Mode(MervonEdgeGSMAveragingModeRepeat)),
              "SENS:TSP:AVER:TCON REP");
    EXPECT_EQ(bench.Sent(Get(gsm, &Gsm::get_Traces)->Initiate()), "INIT:TSP");

    EXPECT_EQ(bench.Sent(edge->Configure()), "CONF:ETSP");
    // The point in -1. makes this a floating division; with integers the result would be 0. The
    // endless fraction shows how numbers are written: 15 significant digits, here 15 threes.
    EXPECT_EQ(bench.Sent(edge->put_LimitLevel(-1. / 3)), ":CALC:ETSP:LIM:UPP:DATA -0.333333333333333");
    EXPECT_EQ(bench.Sent(edge->put_Type(MervonEdgeGSMTransmitBandSpuriousTypeExamine)),
              ":SENS:ETSP:TYPE EXAM");
    EXPECT_EQ(bench.Sent(edge->put_IFGainAutoEnabled(VARIANT_TRUE)), "SENS:ETSP:IF:GAIN:AUTO:STAT 1");
    // A negative count is passed on as it stands. The driver makes no range check here and leaves
    // the judgement to the analyzer.
    EXPECT_EQ(bench.Sent(Get(edge, &Edge::get_Average)->put_Count(-5)), ":SENS:ETSP:AVER:COUN -5");
    EXPECT_EQ(bench.Sent(Get(edge, &Edge::get_Traces)->Initiate()), "INIT:ETSP");

    // Each measurement has an active marker of its own.
    EXPECT_EQ(bench.Sent(gsmMarker->put_ActiveMarker(3)), "");
    EXPECT_EQ(bench.Sent(gsmMarker->put_Type(MervonEdgeGSMMarkerTypeDelta)), "CALC:TSPur:MARK3:MODE DELT");
    EXPECT_EQ(bench.Sent(gsmMarker->put_DeltaReference(5)), ":CALCulate:TSPur:MARKer3:REFerence 5");
    // The EDGE marker still goes out as MARK1, its initial choice, although marker 3 was made
    // active for GSM a few lines above.
    EXPECT_EQ(bench.Sent(edgeMarker->put_Type(MervonEdgeGSMMarkerTypeDelta)), "CALC:ETSP:MARK1:MODE DELT");
    EXPECT_EQ(bench.Sent(edgeMarker->put_DeltaReference(5)), ":CALCulate:ETSPur:MARKer1:REFerence 5");
    // Here the trace is set first and the marker enabled second, the reverse of the transmit power
    // marker on the same model.
    EXPECT_EQ(
        bench.Sent(edgeMarker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMTransmitBandSpuriousTraceULimit)),
        "CALC:ETSP:MARK1:TRAC ULIM\nCALC:ETSP:MARK1:STAT 1");

    // The driver adds the quotation marks around the title; the client passes the bare text.
    EXPECT_EQ(bench.Sent(Select<GsmDisplay>(bench)->put_Title(Bstr("Site 7").Get())),
              ":DISP:TSPur:ANN:TITL:DATA \"Site 7\"");
    // Scale is sent as the value per division, PDIV, and Reference as the level RLEV.
    EXPECT_EQ(bench.Sent(Select<GsmWindowY>(bench)->put_Scale(0.1)), "DISP:TSP:VIEW:WIND:TRAC:Y:PDIV 0.1");
    EXPECT_EQ(bench.Sent(Select<EdgeDisplay>(bench)->put_Title(Bstr("Site 7").Get())),
              ":DISP:ETSPur:ANN:TITL:DATA \"Site 7\"");
    EXPECT_EQ(bench.Sent(Select<EdgeWindowY>(bench)->put_Reference(-20)),
              "DISP:ETSP:VIEW:WIND:TRAC:Y:RLEV -20");
}

TEST(TransmitBandSpurious, ReadsTheAnalyzersAnswers) {
    Bench bench(kZcu);
    const auto gsm = Select<Gsm>(bench);
    const auto edge = Select<Edge>(bench);
    const auto average = Select<EdgeAverage>(bench);

    // Of the two, only the GSM measurement insists on a verdict of 1 or 0.
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "+1");
    EXPECT_TRUE(Get(edge, &Edge::get_LimitFail));
    // Starts out true so that the false found after the failing call proves the getter wrote to
    // it.
    VARIANT_BOOL fail = VARIANT_TRUE;
    // The pending reply is still "+1", the one the EDGE getter has just read as a failed limit.
    EXPECT_EQ(gsm->get_LimitFail(&fail), HResult(0x80047059));
    EXPECT_EQ(fail, VARIANT_FALSE);

    // Blanks around a keyword are trimmed before it is looked up, so " FULL " reads as FULL.
    bench.analyzer.Answer("SENS:TSP:TYPE?", " FULL ");
    EXPECT_EQ(Get(gsm, &Gsm::get_Type), MervonEdgeGSMTransmitBandSpuriousTypeFull);
    bench.analyzer.Answer("SENS:ETSP:AVER:TYPE?", "RMS");
    // Clears the queries of the getters above, since the next line compares the record of a single
    // call.
    bench.analyzer.TakeReceived();
    MervonEdgeGSMTransmitBandSpuriousAverageTypeEnum type{};
    EXPECT_EQ(bench.Sent(average->get_Type(&type)), "SENS:ETSP:AVER:TYPE?");
    EXPECT_EQ(type, MervonEdgeGSMTransmitBandSpuriousAverageTypeRms);
    // Writes back the value just read, which shows that RMS is the word in both directions on this
    // model.
    EXPECT_EQ(bench.Sent(average->put_Type(type)), ":SENS:ETSP:AVER:TYPE RMS");
    // The expected keyword is REL. Written in lower case it is not recognised, and the getter
    // reports an unexpected response after having sent its query.
    bench.analyzer.Answer("CALC:ETSP:LIM:TEST?", "rel");
    MervonEdgeGSMTransmitBandSpuriousLimitTestEnum test{};
    EXPECT_EQ(bench.Sent(edge->get_LimitTest(&test)),
              ":CALC:ETSP:LIM:TEST?\nMervonEdgeGSM: Unexpected response from instrument.");
}

// Frequency and level are appended to the command that starts the measurement, separated by a
// comma and a blank. The frequency 935e6 has to appear as 935000000, written out and without an
// exponent.
TEST(Transmit, SignalsAreMeasuredWhereTheyAreExpected) {
    Bench bench(kHvk);
    const auto power = Select<IMervonEdgeGSMTransmitPowerTraces>(bench);
    const auto gsm = Select<IMervonEdgeGSMTransmitBandSpuriousTraces>(bench);
    const auto edge = Select<IMervonEdgeGSMEdgeTransmitBandSpuriousTraces>(bench);
    EXPECT_EQ(bench.Sent(power->InitiateSignal(935e6, -10)), "INIT:TXP 935000000, -10");
    EXPECT_EQ(bench.Sent(gsm->InitiateSignal(935e6, -10)), "INIT:TSP 935000000, -10");
    EXPECT_EQ(bench.Sent(edge->InitiateSignal(935e6, -10)), "INIT:ETSP 935000000, -10");
}

// A refusal must come before anything is sent, so each expected text below consists of the message
// alone.
TEST(Transmit, RefusesWhatTheAnalyzerLacks) {
    {
        Bench bench(kJwn);
        const auto gsm = Select<Gsm>(bench);
        const auto edge = Select<Edge>(bench);
        EXPECT_EQ(bench.Sent(edge->Configure()),
                  "MervonEdgeGSM: Instrument model does not support this feature: Configure.");
        // Only the choice of the limit test is missing for GSM on this model. The limit level two
        // lines further on is accepted, so support is decided per method and not per interface.
        EXPECT_EQ(bench.Sent(gsm->put_LimitTest(MervonEdgeGSMTransmitBandSpuriousLimitTestAbsolute)),
                  "MervonEdgeGSM: Instrument model does not support this feature: put_LimitTest.");
        EXPECT_EQ(bench.Sent(gsm->put_LimitLevel(-36)), ":CALC:TSP:LIM:UPP:DATA -36");
    }
    {
        Bench bench(kHvk);
        const auto marker = Select<PowerMarker>(bench);
        const auto display = Select<GsmDisplay>(bench);
        const auto edge = Select<Edge>(bench);
        // Compare the six-second case on kTrb: here the trace is checked up front under the name
        // ConfigureEnabled, and the marker is not switched on.
        EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMTransmitPowerTraceMaxHold)),
                  "MervonEdgeGSM: Invalid value (2) for method ConfigureEnabled, parameter Trace.");
        ComPtr<GsmWindowY> window;
        // The window is withheld by its getter, so a client on this model learns of the gap before
        // it holds any window to call.
        EXPECT_EQ(bench.Sent(display->get_WindowY(window.Out())),
                  "MervonEdgeGSM: Instrument model does not support this feature: get_WindowY.");
        // The complaint is about the value 5, not about the feature, so this model does support
        // the EDGE limit test.
        EXPECT_EQ(bench.Sent(edge->put_LimitTest(MervonEdgeGSMTransmitBandSpuriousLimitTestEnum{5})),
                  "MervonEdgeGSM: Invalid value (5) for method put_LimitTest, parameter val.");
    }
}

// In simulation, settings are stored and handed back, and getters that were never set return fixed
// starting values. The test ends by checking that none of it reached the analyzer.
TEST(Transmit, SimulatedKeepsWhatIsSet) {
    Bench bench(kTrb, kSimulated);
    const auto traces = Select<IMervonEdgeGSMEdgeTransmitBandSpuriousTraces>(bench);
    EXPECT_EQ(traces->Initiate(), S_OK);
    EXPECT_EQ(Get(traces, &IMervonEdgeGSMEdgeTransmitBandSpuriousTraces::get_Count), 13);
    // Positions count from 1. The string is the name as clients must spell it when they look the
    // trace up.
    EXPECT_EQ(Get(traces, &IMervonEdgeGSMEdgeTransmitBandSpuriousTraces::get_Name, 9), "UpAdjSepctrum");
    // Twelve markers, which makes the 12 used in the live test above the highest one.
    EXPECT_EQ(Get(Select<PowerMarker>(bench), &PowerMarker::get_Count), 12);

    EXPECT_EQ(Select<PowerWindowX>(bench)->put_Scale(2), S_OK);
    // Selects the window afresh instead of reusing the pointer, to show that the value 2 is held
    // by the driver and not by one interface pointer.
    EXPECT_EQ(Get(Select<PowerWindowX>(bench), &PowerWindowX::get_Scale), 2);
    // The Y axis keeps its starting value of 10 although the X scale was set to 2, so the two axes
    // are stored apart.
    EXPECT_EQ(Get(Select<PowerWindowY>(bench), &PowerWindowY::get_Scale), 10);
    EXPECT_EQ(Get(Select<GsmWindowY>(bench), &GsmWindowY::get_Reference), 10);
    EXPECT_EQ(Get(Select<EdgeWindowY>(bench), &EdgeWindowY::get_Reference), 10);
    EXPECT_FALSE(Get(Select<Gsm>(bench), &Gsm::get_LimitFail));
    // Looks at the record once, at the end, and so covers all the calls above, including Initiate.
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

}  // namespace
