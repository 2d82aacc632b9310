/*
 * Checks the commands and replies of two burst power measurements with parallel sets of
 * interfaces: one sends PVT commands, the other EPVT. Many tests put the two side by side to pin
 * down where they differ, as in spelling, reading of replies and support by model, and that the
 * active marker of one does not move the other's. Texts are compared through Sent; lists of mask
 * values go through Configured, which packs them into an array first. Queries stay among the
 * received messages, so TakeReceived has to run before a later Sent that expects a command alone.
 */
#include <algorithm>

#include "framework/support/buffers.h"
#include "mervon/edgegsm.h"
#include "tests/bench.h"

namespace {

using Gsm = IMervonEdgeGSMPowerVsTime;
using GsmMarker = IMervonEdgeGSMPowerVsTimeMarker;
using GsmMask = IMervonEdgeGSMPowerVsTimeMask;
using GsmTraces = IMervonEdgeGSMPowerVsTimeTraces;
using GsmDisplay = IMervonEdgeGSMPowerVsTimeDisplay;
using GsmWindowX = IMervonEdgeGSMPowerVsTimeDisplayWindowX;
using GsmWindowY = IMervonEdgeGSMPowerVsTimeDisplayWindowY;
using Edge = IMervonEdgeGSMEdgePowerVsTime;
using EdgeMarker = IMervonEdgeGSMEdgePowerVsTimeMarker;
using EdgeMask = IMervonEdgeGSMEdgePowerVsTimeMask;
using EdgeRefPower = IMervonEdgeGSMEdgePowerVsTimeRefPower;
using EdgeTraces = IMervonEdgeGSMEdgePowerVsTimeTraces;
using EdgeDisplay = IMervonEdgeGSMEdgePowerVsTimeDisplay;
using EdgeWindowX = IMervonEdgeGSMEdgePowerVsTimeDisplayWindowX;

using Reals = std::vector<double>;

/// What comes of writing one of a mask's lists.
template <class Mask>
std::string Configured(Bench& bench, HRESULT (Mask::*configure)(MervonEdgeGSMMaskTypeEnum, SAFEARRAY**),
                       MervonEdgeGSMMaskTypeEnum type, const Reals& values) {
    // The method takes the address of an array pointer, so list is a local copy of the one inside
    // array. The elements still belong to array, which has to stay in scope until the call
    // returns.
    const Variant array = mervon::ArrayOf(VT_R8, std::span(values));
    SAFEARRAY* list = array.Get().parray;
    // Mask is deduced from the member pointer, so passing &GsmMask::ConfigureTime also decides
    // which interface is selected. The result is the command, or the error message if the type or
    // the list is refused.
    return bench.Sent((bench.Select<Mask>("EdgeGSM").Get()->*configure)(type, &list));
}

// Follows a measurement in working order: configure, adjust settings, initiate, fetch a trace,
// read the verdict, abort.
TEST(PowerVsTime, MeasuresABurstAgainstItsMask) {
    Bench bench(kTrb);
    const auto gsm = Get(bench.Select<IMervonEdgeGSM>("EdgeGSM"), &IMervonEdgeGSM::get_PowerVsTime);
    const auto average = Get(gsm, &Gsm::get_Average);
    EXPECT_EQ(bench.Sent(gsm->Configure()), "CONF:PVT");
    EXPECT_EQ(bench.Sent(gsm->put_Bandwidth(5e5)), "SENS:PVT:BAND:RES 500000");
    EXPECT_EQ(bench.Sent(gsm->put_BandwidthShape(MervonEdgeGSMBandwidthShapeGaussian)),
              ":SENS:PVT:BAND:RES:TYPE GAUS");
    EXPECT_EQ(bench.Sent(gsm->put_SweepTime(3)), ":SENS:PVT:SWE:TIME 3");
    EXPECT_EQ(bench.Sent(gsm->put_SlotLength(MervonEdgeGSMPowerVsTimeSlotLengthInteger)),
              "SENS:PVT:BSYN:SLEN INT");
    EXPECT_EQ(bench.Sent(gsm->put_MaskSelect(MervonEdgeGSMMaskSelectStandard)), "SENS:PVT:MASK:SEL STAN");
    EXPECT_EQ(bench.Sent(average->put_Enabled(VARIANT_TRUE)), ":SENS:PVT:AVER:STAT 1");
    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMPowerVsTimeAverageTypeMaxMin)),
              "SENS:PVT:AVER:TYPE MXM");
    EXPECT_EQ(bench.Sent(Get(gsm, &Gsm::get_Trigger)->put_Source(MervonEdgeGSMPowerVsTimeTriggerSourceFrame)),
              "TRIG:PVT:SOUR FRAM");
    EXPECT_EQ(bench.Sent(gsm->put_LimitTestEnabled(VARIANT_TRUE)), "CALC:PVT:LIM:TEST 1");

    const auto traces = Get(gsm, &Gsm::get_Traces);
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:PVT");
    // "RFEnvelope" is trace 2 of this measurement, so the reply must be in place for FETC:PVT2?
    // before Fetch asks.
    bench.analyzer.Answer("FETC:PVT2?", RealBlock({-20.5, 0.25}));
    const auto envelope = Get(traces, &GsmTraces::get_Item, Bstr("RFEnvelope").Get());
    EXPECT_EQ(Take<double>(Get(envelope, &IMervonEdgeGSMPowerVsTimeTrace::Fetch)), (Reals{-20.5, 0.25}));
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "1");
    EXPECT_TRUE(Get(gsm, &Gsm::get_LimitFail));
    // Clears the queries for the trace and the verdict, so that ABOR stands alone in the next
    // result.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(traces->Abort()), "ABOR");
}

// The EDGE commands are not simply the GSM ones with EPVT for PVT: switching on averaging, for
// one, starts with a colon there and without one here.
TEST(PowerVsTime, EdgeBurstsHaveCommandsOfTheirOwn) {
    {
        Bench bench(kTrb);
        const auto edge = Get(bench.Select<IMervonEdgeGSM>("EdgeGSM"), &IMervonEdgeGSM::get_EdgePowerVsTime);
        const auto average = Get(edge, &Edge::get_Average);
        const auto reference = Get(edge, &Edge::get_RefPower);
        const auto mask = Get(edge, &Edge::get_Mask);
        EXPECT_EQ(bench.Sent(edge->ConfigureNoPreset()), "CONF:EPVT:NDEF");
        EXPECT_EQ(bench.Sent(edge->put_SweepTime(8)), ":SENS:EPVT:SWE:TIME 8");
        EXPECT_EQ(bench.Sent(edge->put_IFGainAutoEnabled(VARIANT_FALSE)), "SENS:EPVT:IF:GAIN:AUTO:STAT 0");
        EXPECT_EQ(bench.Sent(average->put_Enabled(VARIANT_TRUE)), "SENS:EPVT:AVER:STAT 1");
        EXPECT_EQ(bench.Sent(reference->put_Type(MervonEdgeGSMEdgePowerVsTimeRefPowerTypeMidamble)),
                  "SENS:EPVT:MASK:RPOW:TYPE MAMB");
        // The two spaces before the value are part of the expected text.
        EXPECT_EQ(bench.Sent(reference->put_Amplitude(-12.5)), "SENS:EPVT:MASK:RPOW  -12.5");
        // The modulation is an argument of the command, sent ahead of the limit. In a query it
        // follows the question mark instead, as in HSR? QAM32 below.
        EXPECT_EQ(bench.Sent(mask->put_UsefulPartLowerNB16QAM(-200)),
                  "SENS:EPVT:MASK:UPAR:LOW:NORM QAM16, -200");
        EXPECT_EQ(bench.Sent(Get(edge, &Edge::get_Traces)->Initiate()), "INIT:EPVT");

        bench.analyzer.Answer("SENS:EPVT:MASK:RPOW?", "-12.5");
        EXPECT_EQ(Get(reference, &EdgeRefPower::get_Amplitude), -12.5);
        // Replies may carry a signed exponent: "-1.5E+1" is read as -15.
        bench.analyzer.Answer("SENS:EPVT:MASK:UPAR:LOW:HSR? QAM32", "-1.5E+1");
        EXPECT_EQ(Get(mask, &EdgeMask::get_UsefulPartLowerHSR32QAM), -15);
    }
    {
        Bench bench(kHvk);
        EXPECT_EQ(bench.Sent(bench.Select<Edge>("EdgeGSM")->put_DisplayLimitLineEnabled(VARIANT_TRUE)),
                  ":DISP:EPVT:LIM:MASK 1");
        // Given the same two numbers, this measurement appends them to INIT, while the EDGE one
        // below sends INIT:EPVT without them.
        EXPECT_EQ(bench.Sent(bench.Select<GsmTraces>("EdgeGSM")->InitiateSignal(1.5, -10.5)),
                  "INIT:PVT 1.5,-10.5");
        EXPECT_EQ(bench.Sent(bench.Select<EdgeTraces>("EdgeGSM")->InitiateSignal(1.5, -10.5)), "INIT:EPVT");
    }
}

TEST(PowerVsTime, MasksAreLists) {
    Bench bench(kHvk);
    const auto upper = MervonEdgeGSMMaskTypeUpper, lower = MervonEdgeGSMMaskTypeLower;
    // Values are joined by commas without spaces, and a small one gets an exponent of two digits:
    // -2.8e-5 becomes -2.8e-05.
    EXPECT_EQ(Configured(bench, &GsmMask::ConfigureTime, lower, {-2.8e-5, 0.1}),
              ":SENS:PVT:MASK:LIST:LOW:TIME -2.8e-05,0.1");
    EXPECT_EQ(Configured(bench, &GsmMask::ConfigureAbsolute, upper, {-36}),
              ":SENS:PVT:MASK:LIST:UPP:ABS -36");
    EXPECT_EQ(Configured(bench, &EdgeMask::ConfigureRelative, upper, {4, -6, -30}),
              ":SENS:EPVT:MASK:LIST:UPP:REL 4,-6,-30");

    const auto mask = bench.Select<EdgeMask>("EdgeGSM");
    // The reply is split at its commas, and a part may have a sign or an exponent: "-1E-3,+2.5,3"
    // gives -0.001, 2.5 and 3.
    bench.analyzer.Answer("SENS:EPVT:MASK:LIST:LOW:TIME?", "-1E-3,+2.5,3");
    EXPECT_EQ(Take<double>(Get(mask, &EdgeMask::QueryTime, lower)), (Reals{-0.001, 2.5, 3}));
    bench.analyzer.Answer("SENS:EPVT:MASK:LIST:UPP:POIN?", "3");
    EXPECT_EQ(Get(mask, &EdgeMask::get_Points, upper), 3);
}

TEST(PowerVsTime, RefusesMasksThatTheAnalyzerCannotHold) {
    Bench bench(kTrb);
    const auto lower = MervonEdgeGSMMaskTypeLower;
    const MervonEdgeGSMMaskTypeEnum unknown{5};
    // Reals(25) is 25 zeros, the longest list that is accepted. Joined, they have 24 commas
    // between them and the command adds none, so the count shows that the whole list was sent. The
    // text is printed if the count is off.
    const std::string longest = Configured(bench, &GsmMask::ConfigureRelative, lower, Reals(25));
    EXPECT_EQ(std::ranges::count(longest, ','), 24) << longest;
    // With one element more the list is refused, and the message gives the reason where the
    // offending value would otherwise stand.
    EXPECT_EQ(
        Configured(bench, &GsmMask::ConfigureTime, lower, Reals(26)),
        "MervonEdgeGSM: Invalid value (Invalid number of elements.) for method ConfigureTime, parameter "
        "Times.");
    // The list is a valid single element here, so that only the type can be the cause of the
    // refusal.
    EXPECT_EQ(Configured(bench, &EdgeMask::ConfigureAbsolute, unknown, {1}),
              "MervonEdgeGSM: Invalid value (5) for method ConfigureAbsolute, parameter Type.");
    const auto mask = bench.Select<EdgeMask>("EdgeGSM");
    // The address of the array pointer is itself null here. Configured cannot produce that, so the
    // method is called directly.
    EXPECT_EQ(bench.Sent(mask->ConfigureTime(lower, nullptr)),
              "MervonEdgeGSM: Null pointer passed for method ConfigureTime, parameter Times.");
    int32_t points = 0;
    EXPECT_EQ(bench.Sent(mask->get_Points(unknown, &points)),
              "MervonEdgeGSM: Invalid value (5) for method get_Points, parameter Type.");
}

// Analyzers of one family have a single external input, at the rear, that they call "EXT".
TEST(PowerVsTime, TriggerSourceNamesTheExternalInputsOfTheFamily) {
    // One trigger source tried on one model, with the outcome expected of it.
    struct Case {
        std::string_view model;
        MervonEdgeGSMTriggerSourceEnum source;
        // Either a whole command or the start of an error message, up to its closing parenthesis.
        std::string_view sent;
    };
    // The common end of the refusals, kept out of the table and appended in the loop.
    constexpr std::string_view refused = " for method put_TriggerSource, parameter val.";
    // The same source can have different outcomes: the rear input is EXT2 on one model and EXT on
    // the other, which refuses the front one. A refused value shows as a number or as a name, and
    // that name differs from the enumerator used here.
    const Case cases[] = {
        {kHvk, MervonEdgeGSMTriggerSourceExternalFront, ":SENS:PVT:TRIG:SOUR EXT"},
        {kHvk, MervonEdgeGSMTriggerSourceExternalRear, ":SENS:PVT:TRIG:SOUR EXT2"},
        {kHvk, MervonEdgeGSMTriggerSourceIF, ":SENS:PVT:TRIG:SOUR IF"},
        {kHvk, MervonEdgeGSMTriggerSourceEnum{7}, "MervonEdgeGSM: Invalid value (7)"},
        {kJwn, MervonEdgeGSMTriggerSourceExternalFront, "MervonEdgeGSM: Invalid value (0)"},
        {kJwn, MervonEdgeGSMTriggerSourceExternalRear, ":SENS:PVT:TRIG:SOUR EXT"},
        {kJwn, MervonEdgeGSMTriggerSourceIF,
         "MervonEdgeGSM: Invalid value (TarvikSaAppEdgeGsmTriggerSourceIF)"},
        {kJwn, MervonEdgeGSMTriggerSourceLine,
         "MervonEdgeGSM: Invalid value (TarvikSaAppEdgeGsmTriggerSourceLine)"},
        {kJwn, MervonEdgeGSMTriggerSourceImmediate,
         "MervonEdgeGSM: Invalid value (TarvikSaAppEdgeGsmTriggerSourceImmediate)"},
        {kJwn, MervonEdgeGSMTriggerSourceRFBurst, ":SENS:PVT:TRIG:SOUR RFB"},
    };
    for (const std::string_view model : {kHvk, kJwn}) {
        Bench bench(model);
        const auto gsm = bench.Select<Gsm>("EdgeGSM");
        for (const Case& each : cases) {
            if (each.model != model) continue;
            // No command in the table ends in a parenthesis, which tells the two kinds apart:
            // "Invalid value (7)" gets the common ending, ":SENS:PVT:TRIG:SOUR IF" stays as it is.
            const std::string expected =
                std::string(each.sent).append(each.sent.ends_with(')') ? refused : "");
            EXPECT_EQ(bench.Sent(gsm->put_TriggerSource(each.source)), expected);
        }
        // Two reads get two replies. "EXT" is the rear input for kJwn but the front one for kHvk;
        // "EXT2" is read as the rear input on both, although kJwn sends "EXT" for it.
        bench.analyzer.AnswerInTurn("SENS:PVT:TRIG:SOUR?", {"EXT", "EXT2"});
        EXPECT_EQ(Get(gsm, &Gsm::get_TriggerSource), model == kJwn ? MervonEdgeGSMTriggerSourceExternalRear
                                                                   : MervonEdgeGSMTriggerSourceExternalFront);
        EXPECT_EQ(Get(gsm, &Gsm::get_TriggerSource), MervonEdgeGSMTriggerSourceExternalRear);
    }
}

TEST(PowerVsTime, MarkersOfBothMeasurementsAreApart) {
    Bench bench(kTrb);
    const auto gsm = bench.Select<GsmMarker>("EdgeGSM");
    const auto edge = bench.Select<EdgeMarker>("EdgeGSM");
    // Only the EDGE side moves to marker 3; the GSM side stays at 1, as the numbers in the
    // commands below show. Choosing a marker sends nothing, or it would appear in the next result.
    EXPECT_EQ(edge->put_ActiveMarker(3), S_OK);
    EXPECT_EQ(bench.Sent(gsm->Search(MervonEdgeGSMMarkerSearchTypeMin)), "CALC:PVT:MARK1:MIN");
    EXPECT_EQ(bench.Sent(edge->Search(MervonEdgeGSMMarkerSearchTypeHighest)), "CALC:EPVT:MARK3:MAX");
    EXPECT_EQ(bench.Sent(gsm->put_Position(0.00015)), "CALC:PVT:MARK1:X 0.00015");
    EXPECT_EQ(bench.Sent(edge->put_Position(0.000577)), "CALC:EPVT:MARK3:X 0.000577");
    // The active marker is part of the keyword and its reference is the argument, so the EDGE line
    // below refers marker 3 to marker 1.
    EXPECT_EQ(bench.Sent(gsm->put_DeltaReference(2)), ":CALCulate:PVTime:MARKer1:REFerence 2");
    EXPECT_EQ(bench.Sent(edge->put_DeltaReference(1)), ":CALCulate:EPVTime:MARKer3:REFerence 1");
    EXPECT_EQ(bench.Sent(gsm->DisableAll()), "CALC:PVT:MARK:AOFF");
    // The trace is set first and the marker switched on second; the refusal below depends on that
    // order.
    EXPECT_EQ(bench.Sent(edge->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMPowerVsTimeTraceUMask)),
              "CALC:EPVT:MARK3:TRAC UMAS\nCALC:EPVT:MARK3:STAT 1");
    // A marker that could not be put on its trace is not shown either.
    EXPECT_EQ(bench.Sent(edge->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMPowerVsTimeTraceEnum{3})),
              "MervonEdgeGSM: Invalid value (3) for method put_Trace, parameter val.");
}

TEST(PowerVsTime, OneFamilyHasFewerSettings) {
    Bench bench(kJwn);
    const auto gsm = bench.Select<Gsm>("EdgeGSM");
    const auto edge = bench.Select<Edge>("EdgeGSM");
    // Both sweep times can be read on this model, yet setting the GSM one is refused below.
    bench.analyzer.Answer("SENS:PVT:SWE:TIME?", "2");
    EXPECT_EQ(Get(gsm, &Gsm::get_SweepTime), 2);
    bench.analyzer.Answer("SENS:EPVT:SWE:TIME?", "4");
    EXPECT_EQ(Get(edge, &Edge::get_SweepTime), 4);
    // Drops the two sweep time queries, so that later results hold only what follows.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(gsm->put_SweepTime(2)),
              "MervonEdgeGSM: Instrument model does not support this feature: put_SweepTime.");
    EXPECT_EQ(bench.Sent(gsm->put_DisplayLimitLineEnabled(VARIANT_TRUE)),
              "MervonEdgeGSM: Instrument model does not support this feature: put_DisplayLimitLineEnabled.");
    EXPECT_EQ(bench.Sent(edge->put_PowerControlLevel(-5)), "SENS:EPVT:PCL -5");
    const auto average = Get(gsm, &Gsm::get_Average);
    // The model also limits the average types: Power is accepted, while Log is refused and appears
    // in the message as 0.
    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMPowerVsTimeAverageTypePower)),
              "SENS:PVT:AVER:TYPE POW");
    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMPowerVsTimeAverageTypeLog)),
              "MervonEdgeGSM: Invalid value (0) for method put_Type, parameter val.");

    // It has markers, but neither counts them nor tells where those of EDGE bursts are.
    const auto marker = bench.Select<EdgeMarker>("EdgeGSM");
    EXPECT_EQ(Get(marker, &EdgeMarker::get_Count), 0);
    bench.analyzer.Answer("CALC:EPVT:MARK1:Y?", "-3.5");
    // Both start at 1, so that a 0 in position proves that Query wrote it. The only query sent is
    // the one for Y, and its reply fills amplitude.
    double position = 1, amplitude = 1;
    EXPECT_EQ(bench.Sent(marker->Query(&position, &amplitude)), "CALC:EPVT:MARK1:Y?");
    EXPECT_EQ(position, 0);
    EXPECT_EQ(amplitude, -3.5);
}

TEST(PowerVsTime, DisplayWindowsStandInViews) {
    Bench bench(kTrb);
    const auto gsmX = bench.Select<GsmWindowX>("EdgeGSM");
    const auto gsmY = bench.Select<GsmWindowY>("EdgeGSM");
    const auto edgeX = bench.Select<EdgeWindowX>("EdgeGSM");
    // An enumerator stands for a view and a window together. Fall is window 2 of view 2 and
    // MultiSlot window 1 of view 3; in the EDGE enumeration, Rise is window 1 of view 2 and Burst
    // window 1 of view 1.
    EXPECT_EQ(bench.Sent(gsmY->put_Reference(MervonEdgeGSMPowerVsTimeDisplayViewWindowFall, -12.5)),
              ":DISPlay:PVT:VIEW2:WINDow2:TRACe:Y:RLEVel -12.5");
    EXPECT_EQ(bench.Sent(gsmX->put_Scale(MervonEdgeGSMPowerVsTimeDisplayViewWindowMultiSlot, 0.1)),
              ":DISPlay:PVT:VIEW3:WINDow1:TRACe:X:PDIVision 0.1");
    EXPECT_EQ(
        bench.Sent(edgeX->put_ScaleAuto(MervonEdgeGSMEdgePowerVsTimeDisplayViewWindowRise, VARIANT_TRUE)),
        ":DISPlay:EPVT:VIEW2:WIND1:TRACe:X:SCALe:COUPle 1");
    // The value 4 stands for no such pair. The message calls the parameter View, although it picks
    // the window as well.
    EXPECT_EQ(bench.Sent(edgeX->put_Scale(MervonEdgeGSMEdgePowerVsTimeDisplayViewWindowEnum{4}, 1)),
              "MervonEdgeGSM: Invalid value (4) for method put_Scale, parameter View.");
    // An exponent may have three digits: "-1.00000000E+001" is read as -10.
    bench.analyzer.Answer("DISPlay:EPVT:VIEW1:WINDow1:TRACe:X:RLEVel?", "-1.00000000E+001");
    EXPECT_EQ(Get(edgeX, &EdgeWindowX::get_Reference, MervonEdgeGSMEdgePowerVsTimeDisplayViewWindowBurst),
              -10);
}

TEST(PowerVsTime, DisplaySettings) {
    Bench bench(kTrb);
    const auto gsm = bench.Select<GsmDisplay>("EdgeGSM");
    const auto edge = bench.Select<EdgeDisplay>("EdgeGSM");
    EXPECT_EQ(bench.Sent(gsm->put_Title(Bstr("Slot 3").Get())), ":DISP:PVTime:ANN:TITL:DATA \"Slot 3\"");
    // A null title is not refused but sent as an empty quoted string.
    EXPECT_EQ(bench.Sent(edge->put_Title(nullptr)), ":DISP:EPVTime:ANN:TITL:DATA \"\"");
    EXPECT_EQ(bench.Sent(gsm->put_ViewSelection(MervonEdgeGSMPowerVsTimeDisplayViewSelectionMSlot)),
              "DISP:PVT:VIEW:SEL MSL");
    EXPECT_EQ(bench.Sent(edge->put_MaxHoldTraceEnabled(VARIANT_TRUE)), "DISP:EPVT:VIEW:WIND:TRAC:MAXH 1");

    Bstr name;
    // The indexes match the view and window numbers in the commands: 2 and 2 give "Fall", 3 and 1
    // give "MultiSlot".
    EXPECT_EQ(gsm->Name(name.Out(), 2, 2), S_OK);
    EXPECT_EQ(name.Utf8(), "Fall");
    EXPECT_EQ(edge->Name(name.Out(), 3, 1), S_OK);
    EXPECT_EQ(name.Utf8(), "MultiSlot");

    // A truth value is read as any number for the one measurement, as "1" or "0" alone for the other.
    bench.analyzer.Answer("DISP:EPVT:VIEW:WIND:TRAC:MINH?", "+1.0");
    EXPECT_TRUE(Get(edge, &EdgeDisplay::get_MinHoldTraceEnabled));
    bench.analyzer.Answer("DISP:PVT:VIEW:WIND:TRAC:MINH?", "+1.0");
    // The getter is called directly so that its HRESULT can be compared: "+1.0" is not "1", so the
    // read has to fail.
    VARIANT_BOOL held = VARIANT_TRUE;
    EXPECT_EQ(gsm->get_MinHoldTraceEnabled(&held), HResult(0x80047059));
}

TEST(PowerVsTime, SimulatedKeepsWhatIsSet) {
    // No replies are scripted in this test; the getters answer from defaults or from what was set.
    Bench bench(kTrb, kSimulated);
    const auto lower = MervonEdgeGSMMaskTypeLower;
    const auto fall = MervonEdgeGSMPowerVsTimeDisplayViewWindowFall;
    const auto burst = MervonEdgeGSMPowerVsTimeDisplayViewWindowBurst;
    const auto gsm = bench.Select<Gsm>("EdgeGSM");
    // Each measurement has a value of its own: IF gain switched on for GSM bursts is still off for
    // EDGE bursts.
    EXPECT_EQ(gsm->put_IFGainEnabled(VARIANT_TRUE), S_OK);
    EXPECT_TRUE(Get(gsm, &Gsm::get_IFGainEnabled));
    EXPECT_FALSE(Get(bench.Select<Edge>("EdgeGSM"), &Edge::get_IFGainEnabled));

    const auto windowX = bench.Select<GsmWindowX>("EdgeGSM");
    // Before anything is set, the getters give defaults that depend on the axis: the reference is
    // 0 for X and 10 for Y.
    EXPECT_EQ(Get(windowX, &GsmWindowX::get_Reference, fall), 0);
    EXPECT_EQ(Get(windowX, &GsmWindowX::get_Scale, fall), 10);
    EXPECT_EQ(Get(bench.Select<GsmWindowY>("EdgeGSM"), &GsmWindowY::get_Reference, fall), 10);
    // The window does not separate what is kept: a reference of 5 set for Fall is read back for
    // Burst too.
    EXPECT_EQ(windowX->put_Reference(fall, 5), S_OK);
    EXPECT_EQ(Get(windowX, &GsmWindowX::get_Reference, burst), 5);

    // Masks are not kept.
    const auto mask = bench.Select<GsmMask>("EdgeGSM");
    // Three values are accepted and nothing is sent, yet the list reads back as two zeros and the
    // count as 2. Neither follows from what was written.
    EXPECT_EQ(Configured(bench, &GsmMask::ConfigureTime, lower, {1, 2, 3}), "");
    EXPECT_EQ(Take<double>(Get(mask, &GsmMask::QueryTime, lower)), Reals(2));
    EXPECT_EQ(Get(mask, &GsmMask::get_Points, lower), 2);
    // The type is checked in simulation as well. The pointer only gives QueryTime a place for its
    // result.
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(bench.Sent(mask->QueryTime(MervonEdgeGSMMaskTypeEnum{5}, &none)),
              "MervonEdgeGSM: Invalid value (5) for method QueryTime, parameter Type.");
    // After all these calls no message is waiting at the analyzer, as simulation should not talk
    // to it.
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

}  // namespace
