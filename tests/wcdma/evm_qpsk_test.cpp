// The QPSK EVM measurement, and intermodulation, which has much the same members.
#include "tests/wcdma/personality.h"

namespace {

using Evm = IMervonWCDMAEVMQPSK;
using Bandwidth = IMervonWCDMAEVMQPSKBandwidth;
using Display = IMervonWCDMAEVMQPSKDisplay;
using Filter = IMervonWCDMAEVMQPSKFilter;
using Limits = IMervonWCDMAEVMQPSKLimits;
using Marker = IMervonWCDMAEVMQPSKMarker;
using Polar = IMervonWCDMAEVMQPSKDisplayPolar;
using WindowX = IMervonWCDMAEVMQPSKDisplayWindowX;
using WindowY = IMervonWCDMAEVMQPSKDisplayWindowY;

using Intermod = IMervonWCDMAIntermod;
using IntermodMarker = IMervonWCDMAIntermodMarker;

// ---- QPSK EVM

TEST(EVMQPSK, MeasuresFromSelectionToTheTrace) {
    // The settings are made through child objects of the one evm object, and each child adds its
    // own part to the path, such as AVER, BAND or LIM.
    Bench bench(kTrb);
    const auto evm = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_EVMQPSK);
    const auto traces = Get(evm, &Evm::get_Traces);
    EXPECT_EQ(bench.Sent(evm->ConfigureNoPreset()), "CONF:EVMQ:NDEF");
    // Large values are written out in full, so 3.84e6 becomes 3840000 with no exponent or decimal
    // point.
    EXPECT_EQ(bench.Sent(evm->put_ChipRate(3.84e6)), "SENS:EVMQ:CRAT 3840000");
    EXPECT_EQ(bench.Sent(evm->put_SweepPoints(64)), "SENS:EVMQ:SWE:POIN 64");
    EXPECT_EQ(bench.Sent(evm->put_IQOffsetEnabled(1)), "CALC:EVMQ:IQOF:INCL 1");
    EXPECT_EQ(bench.Sent(Get(evm, &Evm::get_Average)->put_Mode(MervonWCDMAAveragingModeRepeat)),
              "SENS:EVMQ:AVER:TCON REP");
    EXPECT_EQ(bench.Sent(Get(evm, &Evm::get_Bandwidth)->put_Shape(MervonWCDMABandwidthShapeFlattop)),
              "SENS:EVMQ:BAND:SHAP FLAT");
    EXPECT_EQ(bench.Sent(Get(evm, &Evm::get_Limits)->put_RMSEVM(12.5)), "CALC:EVMQ:LIM:RMS 12.5");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:EVMQ");

    const std::vector<double> errors{4.5, 0.25};
    // The name "Results" has to resolve to trace 1, the number in this query. The reply must be
    // scripted before Fetch asks for it.
    bench.analyzer.Answer("FETC:EVMQ1?", RealBlock(errors));
    const auto results = Get(traces, &IMervonWCDMAEVMQPSKTraces::get_Item, Bstr("Results").Get());
    EXPECT_EQ(Take<double>(Get(results, &IMervonWCDMAEVMQPSKTrace::Fetch)), errors);
}

TEST(EVMQPSK, SendsWhatEachFamilyUnderstands) {
    // In each row the first text belongs to trb and the second to hvk. For the filter the path
    // itself differs, since trb puts FILT:RRC in front of ALPH.
    Bench trb(kTrb), hvk(kHvk);
    ExpectByFamily(
        trb, hvk,
        {
            {[](Bench& bench) {
                 return Select<Evm>(bench)->put_TriggerSource(MervonWCDMATriggerSourceExternal1);
             },
             "TRIG:EVMQ:SEQ:SOUR EXT1", ":SENS:EVMQ:TRIG:SOUR EXT"},
            {[](Bench& bench) { return Select<Filter>(bench)->put_Alpha(0.22); },
             "SENS:EVMQ:FILT:RRC:ALPH 0.22", "SENS:EVMQ:ALPH 0.22"},
            {[](Bench& bench) { return Select<Display>(bench)->put_View(MervonWCDMAEVMQPSKViewIQError); },
             "DISP:EVMQ:VIEW:SEL ERR", "DISP:EVMQ:VIEW ERR"},
        });

    // These members are tried on hvk; trb refuses put_ChipPoints altogether, as the last test
    // shows.
    const auto evm = Select<Evm>(hvk);
    EXPECT_EQ(hvk.Sent(evm->put_ChipPoints(-1)), "SENS:EVMQ:TRAC:PPCH -1");
    EXPECT_EQ(hvk.Sent(evm->put_PredefinedConstellation(MervonWCDMAEVMQPSKPredefinedConstellationRMC122)),
              "SENS:EVMQ:CONS RMC122");
    // This value is refused by number, with nothing sent to the analyzer.
    EXPECT_EQ(hvk.Sent(evm->put_ADCRange(MervonWCDMAADCRangeM6)),
              "MervonWCDMA: Invalid value (4) for method put_ADCRange, parameter val.");
}

TEST(EVMQPSK, MarkersOfEachFamily) {
    Bench trb(kTrb), hvk(kHvk);
    const auto marker = Select<Marker>(trb);
    EXPECT_EQ(Get(marker, &Marker::get_Count), 12);
    // Nothing is sent when a marker is chosen, but the commands below carry its number.
    EXPECT_EQ(trb.Sent(marker->put_ActiveMarker(3)), "");
    EXPECT_EQ(trb.Sent(marker->ConfigureEnabled(kOn, MervonWCDMAEVMQPSKTracePError)),
              "CALC:EVMQ:MARK3:STAT 1\nCALC:EVMQ:MARK3:TRAC PERR");
    EXPECT_EQ(trb.Sent(marker->put_DeltaReference(2)), ":CALC:EVMQ:MARK3:REF 2");
    // The position on the polar display is counted in chips for this measurement, hence CHIP,
    // where code domain power sends SYMB.
    EXPECT_EQ(trb.Sent(marker->put_PositionOnPolar(7)), ":CALC:EVMQ:MARK3:CHIP 7");
    // Switching off all markers concerns no single one, so the active number 3 is left out.
    EXPECT_EQ(trb.Sent(marker->DisableAll()), "CALC:EVMQ:MARK:AOFF");

    const auto other = Select<Marker>(hvk);
    EXPECT_EQ(Get(other, &Marker::get_Count), 4);
    // 5 exceeds the four markers of hvk. The refused call leaves the choice as it was, and the
    // queries below still go to MARK1.
    EXPECT_EQ(hvk.Sent(other->put_ActiveMarker(5)),
              "MervonWCDMA: Invalid value (5) for method put_ActiveMarker, parameter val.");
    // A reply of 2 counts as on here, unlike the automatic scaling switch of the code domain
    // windows, which reads 2 as off.
    hvk.analyzer.Answer("CALC:EVMQ:MARK1:STAT?", "2");
    EXPECT_TRUE(Get(other, &Marker::get_Enabled));
    hvk.analyzer.Answer("CALC:EVMQ:MARK1:FUNC:RES?", "-1.25E+01");
    EXPECT_EQ(Get(other, &Marker::get_FunctionResult), -12.5);
}

TEST(EVMQPSK, Display) {
    Bench bench(kTrb);
    const auto display = Select<Display>(bench);
    const auto x = Get(display, &Display::get_WindowX);
    const auto y = Get(display, &Display::get_WindowY);
    Bstr name;
    // Names are looked up without asking the analyzer. The two refusals below show that each index
    // is checked and that the message says which one was wrong: first index 1, then 4 as the
    // second index.
    EXPECT_EQ(bench.Sent(display->Name(name.Out(), 2, 3)), "");
    EXPECT_EQ(name.Utf8(), "EVM");
    EXPECT_EQ(bench.Sent(display->Name(name.Out(), 1, 1)), NotSupported("1", "Index1", "Name"));
    EXPECT_EQ(bench.Sent(display->Name(name.Out(), 2, 4)), NotSupported("4", "Index2", "Name"));
    // A null title is accepted and goes out as an empty quoted string.
    EXPECT_EQ(bench.Sent(display->put_Title(nullptr)), ":DISP:EVMQ:ANN:TITL:DATA \"\"");
    EXPECT_EQ(bench.Sent(Get(display, &Display::get_Polar)->put_InterpolationEnabled(kOn)),
              "DISP:EVMQ:VIEW:WIND2:TRAC:INTP:STAT 1");

    // The window constant picks the WIND number inside VIEW2: magnitude error is 1, phase error 2
    // and EVM 3.
    EXPECT_EQ(bench.Sent(x->put_Scale(MervonWCDMAEVMQPSKDisplayWindowPhaseError, 0.5)),
              "DISP:EVMQ:VIEW2:WIND2:TRAC:X:PDIV 0.5");
    EXPECT_EQ(bench.Sent(x->put_ScaleAuto(MervonWCDMAEVMQPSKDisplayWindowMagnitudeError, 1)),
              "DISP:EVMQ:VIEW2:WIND1:TRAC:X:COUP 1");
    // The numeric value 3 is not one of the windows, although EVM is sent as WIND3: enum values
    // and window numbers are not the same thing.
    EXPECT_EQ(bench.Sent(x->put_Scale(MervonWCDMAEVMQPSKDisplayWindowEnum{3}, 1)),
              "MervonWCDMA: Invalid value (3) for method put_Scale, parameter Parameter1.");
    bench.analyzer.Answer("DISP:EVMQ:VIEW2:WIND3:TRAC:Y:RLEV?", "2.5");
    EXPECT_EQ(Get(y, &WindowY::get_Reference, MervonWCDMAEVMQPSKDisplayWindowEVM), 2.5);
}

TEST(EVMQPSK, SimulatedValues) {
    Bench bench(kTrb, kSimulated);
    EXPECT_EQ(Get(Select<Bandwidth>(bench), &Bandwidth::get_Resolution), 1e7);
    EXPECT_EQ(Get(Select<Display>(bench), &Display::get_Title), "Modulation Analysis");
    // The simulated X scale is 0 here but 10 for code domain power, so the defaults cannot be
    // shared between the measurements.
    EXPECT_EQ(Get(Select<WindowX>(bench), &WindowX::get_Scale, MervonWCDMAEVMQPSKDisplayWindowEVM), 0);
}

// ---- Intermodulation

TEST(Intermod, MeasuresFromSelectionToTheMarker) {
    // This test needs hvk, because trb refuses intermodulation, down to Configure.
    Bench bench(kHvk);
    const auto intermod = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_Intermod);
    const auto bandwidth = Get(intermod, &Intermod::get_Bandwidth);
    const auto frequency = Get(intermod, &Intermod::get_Frequency);
    const auto marker = Get(intermod, &Intermod::get_Marker);
    EXPECT_EQ(bench.Sent(intermod->Configure()), "CONF:IM");
    EXPECT_EQ(bench.Sent(intermod->put_MeasurementMode(MervonWCDMAIntermodMeasurementModeTwoTone)),
              "SENS:IM:MODE TWOT");
    EXPECT_EQ(bench.Sent(intermod->put_Reference(MervonWCDMAReferenceLower)), "SENS:IM:REF LOW");
    // Integration is sent under BWID and resolution under BAND, although both belong to the same
    // bandwidth object.
    EXPECT_EQ(bench.Sent(bandwidth->put_Integration(3.84e6)), "SENS:IM:BWID:INT 3840000");
    EXPECT_EQ(bench.Sent(bandwidth->put_Resolution(3e4)), "SENS:IM:BAND:RES 30000");
    // The delta is signed, and the minus must survive the conversion to text.
    EXPECT_EQ(bench.Sent(frequency->put_Delta(-1e6)), "SENS:IM:FREQ:BASE:DELT -1000000");
    EXPECT_EQ(bench.Sent(Get(intermod, &Intermod::get_Traces)->Initiate()), "INIT:IM");

    EXPECT_EQ(Get(marker, &IntermodMarker::get_Count), 4);
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(5)),
              "MervonWCDMA: Invalid value (5) for method put_ActiveMarker, parameter val.");
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(2)), "");
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(kOn, MervonWCDMAIntermodTraceSpectrum)),
              "CALC:IM:MARK2:STAT 1\nCALC:IM:MARK2:TRAC SPEC");
    // A peak-to-peak search has a command of its own, PTP, directly under the active marker.
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypePeakToPeak)), "CALC:IM:MARK2:PTP");
    // Letter case counts when replies are matched: lower-case "upp" is an unexpected response. The
    // getter is called directly to see that result.
    bench.analyzer.Answer("SENS:IM:REF?", "upp");
    MervonWCDMAReferenceEnum reference{};
    EXPECT_EQ(intermod->get_Reference(&reference), kUnexpectedResponse);
}

// ---- Refusals

TEST(EVMQPSK, MembersThatAFamilyDoesNotHave) {
    // The refusals are the same in both modes, so simulation cannot hide a member that the model
    // lacks.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode), zcu(kZcu, mode);
        const HRESULT refused[] = {
            Select<Evm>(trb)->put_ChipPoints(1),
            Select<Marker>(trb)->put_Function(MervonWCDMAMarkerFunctionOff),
            Select<Intermod>(trb)->Configure(),
            Select<IntermodMarker>(trb)->put_Position(1),
            Select<Evm>(hvk)->ConfigureNoPreset(),
            Select<Bandwidth>(hvk)->put_Resolution(1e6),
            Select<Polar>(hvk)->put_Points(1),
            Select<WindowX>(hvk)->put_Scale({}, 1),
            Select<Limits>(zcu)->put_FrequencyError(1),
        };
        // Going by reference lets the address difference give the index of a failing entry; for
        // put_Resolution on hvk it prints 5.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
    }
}

}  // namespace
