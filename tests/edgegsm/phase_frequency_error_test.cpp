/*
 * Checks the text that phase and frequency error calls send to a scripted analyzer, and what they
 * make of its replies. Each test builds a Bench for a model, gets interfaces from it and wraps
 * calls in Sent, which yields the commands sent or, for a refused call, the error message. The
 * call has already run when Sent starts, so queries left over from earlier reads would turn up in
 * its result; TakeReceived clears them first. Replies are set with Answer before the getter that
 * needs them. Texts are compared exactly, down to a leading colon.
 */
#include "mervon/edgegsm.h"
#include "tests/bench.h"

namespace {

using Error = IMervonEdgeGSMPhaseFrequencyError;
using Limits = IMervonEdgeGSMPhaseFrequencyErrorLimits;
using Marker = IMervonEdgeGSMPhaseFrequencyErrorMarker;
using Traces = IMervonEdgeGSMPhaseFrequencyErrorTraces;
using Display = IMervonEdgeGSMPhaseFrequencyErrorDisplay;
using Polar = IMervonEdgeGSMPhaseFrequencyErrorDisplayPolar;
using WindowX = IMervonEdgeGSMPhaseFrequencyErrorDisplayWindowX;
using WindowY = IMervonEdgeGSMPhaseFrequencyErrorDisplayWindowY;

// Reaches the nested interfaces through the getters of their parent, while the other tests ask the
// bench for them directly.
TEST(PhaseFrequencyError, MeasuresFromSelectionToVerdict) {
    Bench bench(kTrb);
    const auto error = Get(bench.Select<IMervonEdgeGSM>("EdgeGSM"), &IMervonEdgeGSM::get_PhaseFrequencyError);
    const auto average = Get(error, &Error::get_Average);
    const auto limits = Get(error, &Error::get_Limits);
    const auto traces = Get(error, &Error::get_Traces);
    const auto marker = Get(error, &Error::get_Marker);
    EXPECT_EQ(bench.Sent(error->ConfigureNoPreset()), "CONF:PFER:NDEF");
    EXPECT_EQ(bench.Sent(error->put_BurstSyncSource(MervonEdgeGSMBurstSyncTrainingSequence)),
              "SENS:PFER:BSYN:SOUR TSEQ");
    EXPECT_EQ(bench.Sent(error->put_IFGainEnabled(VARIANT_TRUE)), "SENS:PFER:IF:GAIN:STAT 1");
    EXPECT_EQ(
        bench.Sent(
            Get(error, &Error::get_Trigger)->put_Source(MervonEdgeGSMPhaseFrequencyErrorTriggerSourceVideo)),
        "TRIG:PFER:SOUR VID");
    EXPECT_EQ(bench.Sent(average->put_Enabled(VARIANT_TRUE)), ":SENS:PFER:AVER:STAT 1");
    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMPhaseFrequencyErrorAverageTypeMax)),
              "SENS:PFER:AVER:TYPE MAX");
    EXPECT_EQ(bench.Sent(limits->put_FreqErrorMBTS(0.1)), "CALC:PFER:LIM:MBTS:FERR 0.1");
    EXPECT_EQ(bench.Sent(limits->put_PeakPhaseMS(20)), "CALC:PFER:LIM:MS:PPH 20");
    // A third goes out with 15 significant digits, whereas 0.1 and 20 above are not padded.
    EXPECT_EQ(bench.Sent(limits->put_RMSPhaseBTS(1. / 3)), "CALC:PFER:LIM:BTS:RPH 0.333333333333333");
    EXPECT_EQ(bench.Sent(error->put_LimitTestEnabled(VARIANT_TRUE)), "CALC:PFER:LIM:TEST 1");

    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:PFER");
    // The item name picks the number in the query: "FrequencyPhaseError" is trace 3, hence
    // FETC:PFER3?. Fetch has to return both values in the order of the reply.
    bench.analyzer.Answer("FETC:PFER3?", RealBlock({0.5, -1.5}));
    const auto phase = Get(traces, &Traces::get_Item, Bstr("FrequencyPhaseError").Get());
    EXPECT_EQ(Take<double>(Get(phase, &IMervonEdgeGSMPhaseFrequencyErrorTrace::Fetch)),
              (std::vector<double>{0.5, -1.5}));
    // Fetch has left its query among the received messages; without this, the next Sent would
    // return it ahead of the marker commands.
    bench.analyzer.TakeReceived();
    // One call makes two commands: the marker is assigned to its trace before it is switched on.
    // Marker 1 is addressed because no other was made active.
    EXPECT_EQ(
        bench.Sent(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMPhaseFrequencyErrorTracePFError)),
        "CALC:PFER:MARK1:TRAC PFER\nCALC:PFER:MARK1:STAT 1");
    EXPECT_EQ(bench.Sent(marker->put_DeltaReference(2)), ":CALCulate:PFERror:MARKer1:REFerence 2");
    EXPECT_EQ(bench.Sent(marker->DisableAll()), "CALC:PFER:MARK:AOFF");

    // The query for the verdict does not name the measurement, and the power tests script the same
    // text. A reply of "0" means that the limits did not fail.
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "0");
    EXPECT_FALSE(Get(error, &Error::get_LimitFail));
}

TEST(PhaseFrequencyError, FamiliesDiffer) {
    {
        Bench bench(kHvk);
        EXPECT_EQ(bench.Sent(bench.Select<Error>("EdgeGSM")->put_IQOffsetEnabled(VARIANT_FALSE)),
                  "SENS:PFER:IQOF:STAT 0");
        EXPECT_EQ(bench.Sent(bench.Select<Traces>("EdgeGSM")->put_Enabled(VARIANT_TRUE)),
                  "SENS:PFER:TRAC:STAT 1");
        EXPECT_EQ(bench.Sent(bench.Select<Marker>("EdgeGSM")->put_Function(MervonEdgeGSMMarkerFunctionNoise)),
                  "CALC:PFER:MARK1:FUNC NOIS");
    }
    {
        Bench bench(kJwn);
        const auto error = bench.Select<Error>("EdgeGSM");
        // Both arguments follow the command, split by a comma, and 9e8 is written out as 900000000
        // without an exponent.
        EXPECT_EQ(bench.Sent(bench.Select<Traces>("EdgeGSM")->InitiateSignal(9e8, -10)),
                  "INIT:PFER 900000000,-10");
        // The rear input is EXT2 for this measurement, while the power tests expect EXT for the
        // same model and source. The front input is refused, and the message shows its value as a
        // plain 0.
        EXPECT_EQ(bench.Sent(error->put_TriggerSource(MervonEdgeGSMTriggerSourceExternalRear)),
                  "SENS:PFER:TRIG:SOUR EXT2");
        EXPECT_EQ(bench.Sent(error->put_TriggerSource(MervonEdgeGSMTriggerSourceExternalFront)),
                  "MervonEdgeGSM: Invalid value (0) for method put_TriggerSource, parameter val.");
        // It takes the number of a marker, though it has none.
        const auto marker = bench.Select<Marker>("EdgeGSM");
        EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(7)), "");
        // The 7 passed above is not stored; the getter goes on giving 1.
        EXPECT_EQ(Get(marker, &Marker::get_ActiveMarker), 1);
        // This marker refuses to be counted, whereas the EDGE burst marker of the same model gives
        // a count of 0.
        int32_t count = 0;
        EXPECT_EQ(bench.Sent(marker->get_Count(&count)),
                  "MervonEdgeGSM: Instrument model does not support this feature: get_Count.");
    }
}

TEST(PhaseFrequencyError, NeedsBurstsToSynchroniseTo) {
    Bench bench(kTrb);
    EXPECT_EQ(bench.Sent(bench.Select<Error>("EdgeGSM")->put_BurstSyncSource(MervonEdgeGSMBurstSyncNone)),
              "MervonEdgeGSM: Invalid value (MervonEdgeGSMBurstSyncNone) for method put_BurstSyncSource, "
              "parameter val.");
    // Simulation takes the source that is refused above, and the getter reads it back from what
    // was set.
    Bench simulated(kTrb, kSimulated);
    const auto error = simulated.Select<Error>("EdgeGSM");
    EXPECT_EQ(error->put_BurstSyncSource(MervonEdgeGSMBurstSyncNone), S_OK);
    EXPECT_EQ(Get(error, &Error::get_BurstSyncSource), MervonEdgeGSMBurstSyncNone);
}

TEST(PhaseFrequencyError, DisplaySettings) {
    Bench bench(kTrb);
    const auto display = bench.Select<Display>("EdgeGSM");
    const auto polar = bench.Select<Polar>("EdgeGSM");
    const auto windowX = bench.Select<WindowX>("EdgeGSM");
    const auto windowY = bench.Select<WindowY>("EdgeGSM");
    EXPECT_EQ(bench.Sent(display->put_BitDotsEnabled(VARIANT_TRUE)), "DISP:PFER:BDOT 1");
    EXPECT_EQ(bench.Sent(display->put_Title(Bstr("Unit 7").Get())), ":DISP:PFER:ANN:TITL:DATA \"Unit 7\"");
    EXPECT_EQ(bench.Sent(polar->put_Trace(MervonEdgeGSMPhaseFrequencyErrorDisplayPolarTraceConstln)),
              "DISP:PFER:VIEW:WIND2:TRAC:POL CONS");
    // The window argument becomes the number after WIND: the RF envelope is window 2 and the phase
    // error window 1. The axis comes from the interface instead.
    EXPECT_EQ(
        bench.Sent(windowX->put_Reference(MervonEdgeGSMPhaseFrequencyErrorDisplayWindowRFEnvelope, -12.5)),
        "DISP:PFER:VIEW:WIND2:TRAC:X:RLEV -12.5");
    EXPECT_EQ(bench.Sent(windowY->put_ScaleAuto(MervonEdgeGSMPhaseFrequencyErrorDisplayWindowPhaseError,
                                                VARIANT_TRUE)),
              "DISP:PFER:VIEW:WIND1:TRAC:Y:COUP 1");
    // The values of the windows leave out 2.
    EXPECT_EQ(bench.Sent(windowY->put_Scale(MervonEdgeGSMPhaseFrequencyErrorDisplayWindowEnum{2}, 0.5)),
              "MervonEdgeGSM: Invalid value (2) for method put_Scale, parameter Window.");
    // Two indexes choose a name: 2 and 2 give "PhaseError2". With 1 and 1 it is the first index
    // that is refused, as the message tells by naming Index1.
    Bstr name;
    EXPECT_EQ(display->Name(name.Out(), 2, 2), S_OK);
    EXPECT_EQ(name.Utf8(), "PhaseError2");
    EXPECT_EQ(
        bench.Sent(display->Name(name.Out(), 1, 1)),
        "MervonEdgeGSM: Does not support this class-compliant feature:  (enumeration) value 1 passed as "
        "the value for parameter Index1 in method Name.");
}

}  // namespace
