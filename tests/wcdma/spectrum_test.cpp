// The measurements that take any signal: spectrum, waveform and monitor spectrum.
#include "tests/wcdma/personality.h"

namespace {

using Spectrum = IMervonWCDMASpectrum;
using SpectrumADC = IMervonWCDMASpectrumADC;
using SpectrumMarker = IMervonWCDMASpectrumMarker;
using Waveform = IMervonWCDMAWaveform;
using WaveformADC = IMervonWCDMAWaveformADC;
using WaveformMarker = IMervonWCDMAWaveformMarker;
using WaveformDisplay = IMervonWCDMAWaveformDisplay;
using WaveformWindowX = IMervonWCDMAWaveformDisplayWindowX;
using WaveformWindowY = IMervonWCDMAWaveformDisplayWindowY;
using Monitor = IMervonWCDMAMonitor;
using MonitorAcquisition = IMervonWCDMAMonitorAcquisition;
using MonitorDisplay = IMervonWCDMAMonitorDisplay;
using MonitorFrequency = IMervonWCDMAMonitorFrequency;
using MonitorMarker = IMervonWCDMAMonitorMarker;
using MonitorSweep = IMervonWCDMAMonitorSweepCoupling;
using MonitorTrace = IMervonWCDMAMonitorTrace;
using MonitorTraces = IMervonWCDMAMonitorTraces;

// ---- Spectrum

TEST(Spectrum, MeasuresFromSetupToMarker) {
    // Follows one spectrum measurement on a kZcu analyzer from setup to marker. The mask and its
    // offsets have no counterpart in this family, but the spectrum does.
    Bench bench(kZcu);
    const auto spectrum = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_Spectrum);
    const auto average = Get(spectrum, &Spectrum::get_Average);
    const auto bandwidth = Get(spectrum, &Spectrum::get_Bandwidth);
    const auto fft = Get(spectrum, &Spectrum::get_FFT);
    const auto marker = Get(spectrum, &Spectrum::get_Marker);

    EXPECT_EQ(bench.Sent(spectrum->Configure()), "CONF:SPEC");
    EXPECT_EQ(bench.Sent(spectrum->put_AcquisitionPacking(MervonWCDMAAcquisitionPackingShort)),
              "SENS:SPEC:ACQ:PACK SHOR");
    EXPECT_EQ(bench.Sent(spectrum->put_FrequencySpan(1e6)), "SENS:SPEC:FREQ:SPAN 1000000");
    // The command ends in VALUE here, while the waveform's sweep time stops at TIME. The strings
    // are compared exactly, so the two must not be merged.
    EXPECT_EQ(bench.Sent(spectrum->put_SweepTime(0.0125)), "SENS:SPEC:SWE:TIME:VALUE 0.0125");
    // The IF trigger is valid for this measurement, although the emission mask and the spurious
    // emissions refuse it on kTrb.
    EXPECT_EQ(bench.Sent(spectrum->put_TriggerSource(MervonWCDMATriggerSourceIF)), "SENS:SPEC:TRIG:SOUR IF");
    EXPECT_EQ(bench.Sent(average->Clear()), "SENS:SPEC:AVER:CLE");
    EXPECT_EQ(bench.Sent(average->put_Type(MervonWCDMAAverageTypeScalar)), "SENS:SPEC:AVER:TYPE SCAL");
    EXPECT_EQ(bench.Sent(bandwidth->put_Acquisition(1e7)), "SENS:SPEC:BAND:PFFT:SIZE 10000000");
    EXPECT_EQ(bench.Sent(bandwidth->put_AcquisitionAuto(kOn)), "SENS:SPEC:BAND:IF:AUTO 1");
    EXPECT_EQ(bench.Sent(fft->put_Window(MervonWCDMAFFTWindowTypeKB110)), "SENS:SPEC:FFT:WIND:TYPE KB110");
    EXPECT_EQ(bench.Sent(fft->put_WindowDelay(-0.5)), "SENS:SPEC:FFT:WIND:DEL -0.5");
    EXPECT_EQ(bench.Sent(Get(spectrum, &Spectrum::get_Traces)->Initiate()), "INIT:SPEC");

    // Choosing a marker sends nothing; the 4 shows only in the next commands.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(4)), "");
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypePeakToPeak)), "CALC:SPEC:MARK4:PTP");
    // One call, two commands: the marker is switched on first and then put on its trace.
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(kOn, MervonWCDMASpectrumTraceASpectrum)),
              "CALC:SPEC:MARK4:STAT 1\nCALC:SPEC:MARK4:TRAC ASP");
    // One more than the count checked below, so this is the first number past the end. The message
    // is the whole result, as nothing may reach the analyzer.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(5)), InvalidValue(5, "put_ActiveMarker"));
    EXPECT_EQ(Get(marker, &SpectrumMarker::get_Count), 4);
}

// Two properties of the driver share a single setting of the analyzer, which knows the three words
// AUTO, ON and OFF. Setting one property therefore overwrites the other.
TEST(Spectrum, TwoSwitchesForOneDither) {
    Bench bench(kHvk);
    const auto adc = Select<SpectrumADC>(bench);
    EXPECT_EQ(bench.Sent(adc->put_DitherAuto(1)), ":SENS:SPEC:ADC:DITH:STAT AUTO");
    // Leaving automatic mode sends OFF, not ON, so the dither is then disabled altogether. A
    // caller who wants it on must set DitherEnabled afterwards.
    EXPECT_EQ(bench.Sent(adc->put_DitherAuto(kOff)), ":SENS:SPEC:ADC:DITH:STAT OFF");
    EXPECT_EQ(bench.Sent(adc->put_DitherEnabled(1)), ":SENS:SPEC:ADC:DITH:STAT ON");
    // Each reply with the value that either property must have. AUTO counts as enabled as well, so
    // only OFF makes DitherEnabled false.
    struct {
        std::string reply;
        bool automatic, enabled;
    } const states[] = {{"AUTO", true, true}, {"ON", false, true}, {"OFF", false, false}};
    for (const auto& [reply, automatic, enabled] : states) {
        // One prepared reply serves both queries below. It is asked for without the leading colon
        // that the command has when it is sent.
        bench.analyzer.Answer("SENS:SPEC:ADC:DITH:STAT?", reply);
        EXPECT_EQ(Get(adc, &SpectrumADC::get_DitherAuto), automatic) << reply;
        EXPECT_EQ(Get(adc, &SpectrumADC::get_DitherEnabled), enabled) << reply;
    }
}

// The same enumeration serves both families, but not all its values are valid for each. P24 has
// the number 9 and M6 the number 4, and these are the numbers that the messages show when kHvk
// refuses them.
TEST(Spectrum, RangesOfTheADCDependOnTheFamily) {
    Bench hvk(kHvk), zcu(kZcu);
    EXPECT_EQ(hvk.Sent(Select<SpectrumADC>(hvk)->put_Range(MervonWCDMAADCRangeP24)),
              InvalidValue(9, "put_Range"));
    EXPECT_EQ(zcu.Sent(Select<SpectrumADC>(zcu)->put_Range(MervonWCDMAADCRangeP24)),
              "SENS:SPEC:ADC:RANG P24");
    EXPECT_EQ(hvk.Sent(Select<WaveformADC>(hvk)->put_Range(MervonWCDMAADCRangeM6)),
              InvalidValue(4, "put_Range"));
    EXPECT_EQ(zcu.Sent(Select<WaveformADC>(zcu)->put_Range(MervonWCDMAADCRangeM6)), "SENS:WAV:ADC:RANG M6");
}

// ---- Waveform

TEST(Waveform, SendsWhatEachFamilyUnderstands) {
    // Both benches live through the whole table, so what one case sets is still in force for the
    // later ones.
    Bench trb(kTrb), hvk(kHvk);
    // One call and what it must lead to on each family. The expected text is either the command or
    // the error message, and it is empty when a call succeeds without sending anything.
    struct Case {
        std::function<HRESULT(Bench&)> put;
        std::string trb, hvk;
    };
    // The order of the cases matters near the end. Choosing marker 5 works on kTrb and is refused
    // on kHvk, so the later cases expect MARK5 on the one and MARK1 on the other. As every case
    // selects its object afresh, the choice must be kept outside that object.
    const Case cases[] = {
        {[](Bench& bench) { return Select<Waveform>(bench)->ConfigureNoPreset(); }, "CONF:WAV:NDEF",
         NoSuchFeature("ConfigureNoPreset")},
        {[](Bench& bench) { return Select<Waveform>(bench)->put_SweepTime(0.001); },
         "SENS:WAV:SWE:TIME 0.001", "SENS:WAV:SWE:TIME 0.001"},
        {[](Bench& bench) { return Select<Waveform>(bench)->put_Decimate(4); }, NoSuchFeature("put_Decimate"),
         "SENS:WAV:DEC:FACT 4"},
        {[](Bench& bench) {
             // The value is the same for both families, but the command has another root and the
             // keyword loses its digit on kHvk.
             return Select<Waveform>(bench)->put_TriggerSource(MervonWCDMATriggerSourceExternal1);
         },
         ":TRIG:WAV:SEQ:SOUR EXT1", "SENS:WAV:TRIG:SOUR EXT"},
        {[](Bench& bench) { return Select<Waveform>(bench)->put_IFGain(MervonWCDMAIFGainAutoRange); },
         "SENS:WAV:IF:GAIN:STAT AUTO", NoSuchFeature("put_IFGain")},
        {[](Bench& bench) { return Select<WaveformADC>(bench)->put_DitherAuto(kOn); },
         "SENS:WAV:ADC:DITH:AUTO 1", NoSuchFeature("put_DitherAuto")},
        {[](Bench& bench) { return Select<WaveformADC>(bench)->put_DitherEnabled(kOn); },
         ":SENS:WAV:ADC:DITH:STAT 1", ":SENS:WAV:ADC:DITH:STAT 1"},
        {[](Bench& bench) {
             // The window for the IQ waveform is number 2 in both families. It stands behind VIEW
             // on kTrb and directly behind WAV on kHvk.
             return Select<WaveformWindowY>(bench)->put_Scale(MervonWCDMAWaveformViewWindowIQWaveform, 10);
         },
         "DISP:WAV:VIEW2:WIND1:TRAC:Y:SCAL:PDIV 10", ":DISP:WAV2:WIND1:TRAC:Y:SCAL:PDIV 10"},
        {[](Bench& bench) {
             // The polar window has the value 2 in the enumeration but goes out as window 4, so
             // the number in the command has to be looked up and cannot be the value itself. On
             // kTrb there is no such window, and the message calls the argument Parameter1.
             return Select<WaveformWindowY>(bench)->put_Reference(MervonWCDMAWaveformViewWindowIQPolar, -5);
         },
         InvalidValue(2, "put_Reference", "Parameter1"), ":DISP:WAV4:WIND1:TRAC:Y:SCAL:RLEV -5"},
        {[](Bench& bench) { return Select<WaveformMarker>(bench)->put_ActiveMarker(5); }, "",
         InvalidValue(5, "put_ActiveMarker")},
        {[](Bench& bench) { return Select<WaveformMarker>(bench)->put_FunctionBandRight(0.0025); },
         ":CALC:WAV:MARK5:FUNC:BAND:RIGH 0.0025", NoSuchFeature("put_FunctionBandRight")},
        {[](Bench& bench) { return Select<WaveformMarker>(bench)->put_Type(MervonWCDMAMarkerTypeDelta); },
         "CALC:WAV:MARK5:MODE DELT", "CALC:WAV:MARK1:MODE DELT"},
    };
    for (const Case& expected : cases) {
        // The call runs anew for each family, and a failed call counts as a normal outcome here,
        // since Sent turns it into text.
        EXPECT_EQ(trb.Sent(expected.put(trb)), expected.trb);
        EXPECT_EQ(hvk.Sent(expected.put(hvk)), expected.hvk);
    }
    // The counts explain the marker cases above: 5 lies within 12 but beyond 4.
    EXPECT_EQ(Get(Select<WaveformMarker>(trb), &WaveformMarker::get_Count), 12);
    EXPECT_EQ(Get(Select<WaveformMarker>(hvk), &WaveformMarker::get_Count), 4);
}

TEST(Waveform, ShowsTitleAndViews) {
    Bench bench(kTrb);
    const auto display = Get(Select<Waveform>(bench), &Waveform::get_Display);
    // The driver adds the quotation marks, so callers pass the bare title.
    EXPECT_EQ(bench.Sent(display->put_Title(Bstr("Sweep A").Get())), ":DISP:WAV:ANN:TITL:DATA \"Sweep A\"");
    // The comma is inside the quotation marks and must not split the reply. The marks themselves
    // are removed, which leaves a,b.
    bench.analyzer.Answer("DISP:WAV:ANN:TITL:DATA?", "\"a,b\"");
    EXPECT_EQ(Get(display, &WaveformDisplay::get_Title), "a,b");
    // Reading the title has left a query in the log, which would otherwise be taken for part of
    // the next command.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(display->put_View(MervonWCDMAWaveformViewIQWaveform)), "DISP:WAV:VIEW:SEL IQ");
    EXPECT_EQ(bench.Sent(display->put_ViewNSelect(2)), "DISP:WAV:VIEW:NSEL 2");
    // The RF envelope is window 1, and the switch is sent as the coupling of the scale.
    EXPECT_EQ(bench.Sent(Get(display, &WaveformDisplay::get_WindowX)
                             ->put_ScaleAuto(MervonWCDMAWaveformViewWindowRFEnvelope, kOn)),
              "DISP:WAV:VIEW1:WIND1:TRAC:X:SCAL:COUP 1");
    Bstr name;
    // The name of a view comes from the driver's own table, so the analyzer is not asked. Index 2
    // gives IQ, the same word that selects this view above.
    EXPECT_EQ(bench.Sent(display->Name(2, name.Out())), "");
    EXPECT_EQ(name.Utf8(), "IQ");
}

TEST(Waveform, ZcuAnalyzersHaveTheVerticalAxisOnly) {
    Bench bench(kZcu);
    const auto display = Get(Select<Waveform>(bench), &Waveform::get_Display);
    // A valid pointer is all that is checked here; the vertical axis is the only one that this
    // family offers.
    EXPECT_TRUE(Get(display, &WaveformDisplay::get_WindowY));
    ComPtr<WaveformWindowX> x;
    // The refusal comes from the getter itself, so a caller never obtains an object for the
    // horizontal axis whose members would then fail one by one.
    EXPECT_EQ(bench.Sent(display->get_WindowX(x.Out())), NoSuchFeature("get_WindowX"));
}

// ---- Monitor spectrum

TEST(Monitor, SendsWhatTheAnalyzerUnderstands) {
    // Goes through the parts of the monitor measurement on kTrb, each of which adds its own
    // section to the command after MON.
    Bench bench(kTrb);
    const auto monitor = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_Monitor);
    const auto acquisition = Get(monitor, &Monitor::get_Acquisition);
    const auto frequency = Get(monitor, &Monitor::get_Frequency);
    const auto sweep = Get(monitor, &Monitor::get_SweepCoupling);
    const auto marker = Get(monitor, &Monitor::get_Marker);
    const auto window = Get(Get(monitor, &Monitor::get_Display), &MonitorDisplay::get_WindowY);

    EXPECT_EQ(bench.Sent(monitor->ConfigureNoPreset()), "CONF:MON:NDEF");
    EXPECT_EQ(bench.Sent(monitor->put_TriggerSource(MervonWCDMATriggerSourceExternal1)),
              "TRIG:MON:SEQ:SOUR EXT1");
    // The detector belongs to the trace in this measurement, hence DET:TRAC, where the emission
    // mask has DET:CARR and DET:OFFS.
    EXPECT_EQ(bench.Sent(acquisition->put_DetectorType(MervonWCDMADetectorTypeAverage)),
              "SENS:MON:DET:TRAC AVER");
    // Off is a member of the shared enumeration but no choice for this detector. The text, with
    // its two spaces, is written out in full here, so a change in its wording shows up at this
    // place.
    EXPECT_EQ(bench.Sent(acquisition->put_DetectorType(MervonWCDMADetectorTypeOff)),
              "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value "
              "MervonWCDMADetectorTypeOff passed as the value for parameter val in method DetectorType.");
    // Takes no argument, and the command carries none either.
    EXPECT_EQ(bench.Sent(frequency->FullSpan()), "SENS:MON:FREQ:SPAN:FULL");
    EXPECT_EQ(bench.Sent(frequency->put_SpanRBWRatio(106)), "SENS:MON:FREQ:SPAN:BAND:RES:RAT 106");
    EXPECT_EQ(bench.Sent(sweep->put_VideoBandwidthRatio(0.3)), "SENS:MON:BAND:VID:RAT 0.3");
    EXPECT_EQ(bench.Sent(window->put_Reference(-10)), "DISP:MON:VIEW:WIND:TRAC:Y:SCAL:RLEV -10");

    // The highest marker of this family. Nothing is sent, but the commands below all have to say
    // MARK12.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(12)), "");
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeNextPeak)), "CALC:MON:MARK12:MAX:NEXT");
    EXPECT_EQ(bench.Sent(marker->put_Function(MervonWCDMAMarkerFunctionNoise)), "CALC:MON:MARK12:FUNC NOIS");
    EXPECT_EQ(bench.Sent(marker->put_FunctionBandSpan(1e6)), ":CALC:MON:MARK12:FUNC:BAND:SPAN 1000000");
    EXPECT_EQ(bench.Sent(marker->put_Position(0.1)), ":CALC:MON:MARK12:X 0.1");
    // Unlike those of other measurements, this switch is on at exactly 1.
    bench.analyzer.AnswerInTurn("CALC:MON:MARK12:STAT?", {"1.000", "2"});
    // The reply is read as a number and not compared as text, or else "1.000" would not be taken
    // for 1.
    EXPECT_TRUE(Get(marker, &MonitorMarker::get_Enabled));
    EXPECT_FALSE(Get(marker, &MonitorMarker::get_Enabled));
}

// The number in the name of a trace selects the target of the command, so Trace2 becomes TRAC2. In
// simulation each trace needs a state of its own as well.
TEST(Monitor, EachTraceHasSettingsOfItsOwn) {
    Bench live(kTrb), simulated(kTrb, kSimulated);
    // Fetches the trace again on every call. What the simulation returns below must therefore be
    // kept by the driver, and not just by one trace object.
    const auto trace = [](Bench& bench, const char* name) {
        const auto traces = Get(Select<Monitor>(bench), &Monitor::get_Traces);
        return Get(traces, &MonitorTraces::get_Item, Bstr(name).Get());
    };
    EXPECT_EQ(live.Sent(trace(live, "Trace2")->put_Display(1)), "TRAC2:MON:DISP:STAT 1");
    EXPECT_EQ(live.Sent(trace(live, "Trace3")->put_Type(MervonWCDMATraceTypeMinHold)), "TRAC3:MON:TYPE MINH");
    live.analyzer.Answer("TRAC1:MON:UPD:STAT?", "1");
    EXPECT_TRUE(Get(trace(live, "Trace1"), &MonitorTrace::get_Update));

    // Trace1 is switched on and reads as on, while Trace2 still reads as off. A single flag shared
    // by the traces would fail the last check.
    EXPECT_EQ(trace(simulated, "Trace1")->put_Display(kOn), S_OK);
    EXPECT_TRUE(Get(trace(simulated, "Trace1"), &MonitorTrace::get_Display));
    EXPECT_FALSE(Get(trace(simulated, "Trace2"), &MonitorTrace::get_Display));
}

// ---- Simulation

TEST(Monitor, SimulatedValuesThatAreNotZero) {
    // Lists the members whose simulated value is something other than 0, since a value forgotten
    // in the driver would most likely come out as 0 or false.
    Bench bench(kTrb, kSimulated);
    const auto sweep = Select<MonitorSweep>(bench);
    EXPECT_TRUE(Get(Select<MonitorAcquisition>(bench), &MonitorAcquisition::get_DetectorTypeAuto));
    EXPECT_EQ(Get(Select<IMervonWCDMAMonitorAverage>(bench), &IMervonWCDMAMonitorAverage::get_Count), 200);
    EXPECT_EQ(Get(Select<MonitorDisplay>(bench), &MonitorDisplay::get_Title), "Monitor");
    // The real numbers are compared exactly, so the simulation must return these very constants
    // and not results that were rounded on the way.
    EXPECT_EQ(Get(Select<MonitorFrequency>(bench), &MonitorFrequency::get_Span), 50e6);
    EXPECT_EQ(Get(Select<MonitorFrequency>(bench), &MonitorFrequency::get_SpanRBWRatio), 106);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_VideoBandwidthRatio), 1);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_ResolutionBandwidth), 180e3);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_SweepPoints), 1001);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_SweepTime), 0.00473);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_VideoBandwidth), 5e6);
    EXPECT_EQ(Get(Select<MonitorMarker>(bench), &MonitorMarker::get_ActiveMarker), 1);
    // Simulated reads must not touch the connection, so the log is still empty after all of them.
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

TEST(Waveform, SimulatedValuesThatAreNotZero) {
    // Only these two waveform members are checked. The scale is asked for one window, which Get
    // passes on ahead of the output.
    Bench bench(kTrb, kSimulated);
    EXPECT_EQ(Get(Select<WaveformDisplay>(bench), &WaveformDisplay::get_ViewNSelect), 1);
    EXPECT_TRUE(Get(Select<WaveformWindowX>(bench), &WaveformWindowX::get_ScaleAuto,
                    MervonWCDMAWaveformViewWindowRFEnvelope));
    // As for the monitor, nothing may have been sent by now.
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

}  // namespace
