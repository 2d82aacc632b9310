/*
 * Sets up measurements, starts them, fetches a trace and places markers, checking the command text
 * and how scripted replies are read. Interfaces come either by property from the root or directly
 * through Select. The number chosen with put_ActiveMarker stays in the driver and shapes marker
 * commands that follow, so the order within a test counts. The analyzer family given to Bench
 * decides the spelling of commands and whether a feature is refused. Queries made by getters
 * remain in the log until Sent or TakeReceived drains it.
 */
#include "tests/edgegsm/personality.h"

// The measurements that take any signal: spectrum, waveform and monitor spectrum.

namespace {

using Spectrum = IMervonEdgeGSMSpectrum;
using SpectrumADC = IMervonEdgeGSMSpectrumADC;
using Waveform = IMervonEdgeGSMWaveform;
using WaveformADC = IMervonEdgeGSMWaveformADC;
using WaveformMarker = IMervonEdgeGSMWaveformMarker;
using WaveformDisplay = IMervonEdgeGSMWaveformDisplay;
using WaveformWindowX = IMervonEdgeGSMWaveformDisplayWindowX;
using Monitor = IMervonEdgeGSMMonitor;
using MonitorAcquisition = IMervonEdgeGSMMonitorAcquisition;
using MonitorDisplay = IMervonEdgeGSMMonitorDisplay;
using MonitorFrequency = IMervonEdgeGSMMonitorFrequency;
using MonitorMarker = IMervonEdgeGSMMonitorMarker;
using MonitorSweep = IMervonEdgeGSMMonitorSweepCoupling;
using MonitorTraces = IMervonEdgeGSMMonitorTraces;
using MonitorTrigger = IMervonEdgeGSMMonitorTrigger;

TEST(Spectrum, MeasuresFromSetupToMarker) {
    Bench bench(kHvk);
    // Goes from the root through the properties instead of selecting each interface, so the links
    // between the areas are tested along the way.
    const auto spectrum = Get(Select<IMervonEdgeGSM>(bench), &IMervonEdgeGSM::get_Spectrum);
    const auto average = Get(spectrum, &Spectrum::get_Average);
    const auto bandwidth = Get(spectrum, &Spectrum::get_Bandwidth);
    const auto fft = Get(spectrum, &Spectrum::get_FFT);
    const auto marker = Get(spectrum, &Spectrum::get_Marker);
    const auto traces = Get(spectrum, &Spectrum::get_Traces);

    EXPECT_EQ(bench.Sent(spectrum->Configure()), "CONF:SPEC");
    EXPECT_EQ(bench.Sent(spectrum->put_AcquisitionPacking(MervonEdgeGSMSpectrumAcquisitionPackingMedium)),
              ":SENS:SPEC:ACQ:PACK MED");
    // A negative factor is passed on unchanged; the driver sets no lower bound here.
    EXPECT_EQ(bench.Sent(spectrum->put_Decimate(-3)), ":SENS:SPEC:DEC:FACT -3");
    EXPECT_EQ(bench.Sent(spectrum->put_SweepTime(0.0125)), ":SENS:SPEC:SWE:TIME:VALUE 0.0125");
    EXPECT_EQ(bench.Sent(spectrum->put_TriggerSource(MervonEdgeGSMTriggerSourceRFBurst)),
              ":SENS:SPEC:TRIG:SOUR RFB");
    EXPECT_EQ(bench.Sent(average->Clear()), "SENS:SPEC:AVER:CLE");
    EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMSpectrumAverageTypeRMS)), ":SENS:SPEC:AVER:TYPE RMS");
    EXPECT_EQ(bench.Sent(bandwidth->put_AcquisitionFilter(1)), ":SENS:SPEC:BAND:PADC 1");
    // The shape is an enum value that becomes the mnemonic GAUS, while the filter switch above is
    // sent as the number 1.
    EXPECT_EQ(
        bench.Sent(bandwidth->put_AcquisitionShape(MervonEdgeGSMSpectrumBandwidthAcquisitionShapeGaussian)),
        ":SENS:SPEC:BAND:PFFT:TYPE GAUS");
    EXPECT_EQ(bench.Sent(fft->put_Window(MervonEdgeGSMSpectrumFFTWindowTypeKB110)),
              ":SENS:SPEC:FFT:WIND:TYPE KB110");
    EXPECT_EQ(bench.Sent(fft->put_RBWPoints(1.3)), ":SENS:SPEC:FFT:RBWP 1.3");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:SPEC");
    // The overload with signal values starts the same measurement but appends its three arguments
    // in the order given, each separated by a comma and a blank.
    EXPECT_EQ(bench.Sent(traces->InitiateSignal(2.5, -20, 0.125)), "INIT:SPEC 2.5, -20, 0.125");

    // The numbers of the traces leave gaps.
    bench.analyzer.Answer("FETC:SPEC7?", RealBlock({-71.5}));
    // The collection is searched by name, and the trace found knows its own number:
    // AverageSpectrum is fetched with FETC:SPEC7.
    const auto averaged = Get(traces, &IMervonEdgeGSMSpectrumTraces::get_Item, Bstr("AverageSpectrum").Get());
    // The braces build a vector with the single element -71.5, which has to come back from the
    // binary block unchanged.
    EXPECT_EQ(Take<double>(Get(averaged, &IMervonEdgeGSMSpectrumTrace::Fetch)), std::vector{-71.5});
    // Throws away the fetch query. Left in the log, it would turn up in the next check, which
    // expects that nothing was sent.
    bench.analyzer.TakeReceived();

    // Choosing a marker is a matter for the driver alone and sends nothing. The 4 appears in the
    // two commands of the next call.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(4)), "");
    // One call yields two commands: the marker is first tied to its trace and then switched on, so
    // it does not appear on the wrong trace in between.
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMSpectrumTraceASpectrum)),
              "CALC:SPEC:MARK4:TRAC ASP\nCALC:SPEC:MARK4:STAT 1");
    // 4 was accepted and 5 is refused, so the highest marker number of this measurement is 4. The
    // waveform and monitor tests go up to 12.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(5)),
              "MervonEdgeGSM: Invalid value (5) for method put_ActiveMarker, parameter val.");
    // The enum contains this search type, yet the spectrum marker on this family does not take it,
    // so no search command goes out.
    EXPECT_EQ(bench.Sent(marker->Search(MervonEdgeGSMMarkerSearchTypeHighest)),
              "MervonEdgeGSM: Invalid value (2) for method Search, parameter SearchType.");
}

TEST(Spectrum, TwoSwitchesForOneDither) {
    Bench bench(kZcu);
    const auto adc = Select<SpectrumADC>(bench);
    // Both properties write to the same node, which knows AUTO, ON and OFF. The last one written
    // therefore wins.
    EXPECT_EQ(bench.Sent(adc->put_DitherAutoEnabled(VARIANT_TRUE)), ":SENS:SPEC:ADC:DITH:STAT AUTO");
    // Leaving the automatic mode sends OFF, so dither itself is switched off as well. To keep it
    // on, a caller has to set DitherEnabled afterwards.
    EXPECT_EQ(bench.Sent(adc->put_DitherAutoEnabled(VARIANT_FALSE)), ":SENS:SPEC:ADC:DITH:STAT OFF");
    EXPECT_EQ(bench.Sent(adc->put_DitherEnabled(VARIANT_TRUE)), ":SENS:SPEC:ADC:DITH:STAT ON");
    EXPECT_EQ(bench.Sent(adc->put_Range(MervonEdgeGSMADCRangeGround)), ":SENS:SPEC:ADC:RANG GRO");

    // The same query gets two different replies. AUTO alone counts as automatic; ON means a fixed
    // setting and reads as false.
    bench.analyzer.AnswerInTurn("SENS:SPEC:ADC:DITH:STAT?", {"AUTO", "ON"});
    EXPECT_TRUE(Get(adc, &SpectrumADC::get_DitherAutoEnabled));
    EXPECT_FALSE(Get(adc, &SpectrumADC::get_DitherAutoEnabled));
    // Removes the two queries, so that the next check sees nothing but the outcome of its own
    // call.
    bench.analyzer.TakeReceived();
    VARIANT_BOOL enabled = VARIANT_FALSE;
    // DitherEnabled can be written on this family but not read, so the getter reports a missing
    // feature and asks the analyzer nothing.
    EXPECT_EQ(bench.Sent(adc->get_DitherEnabled(&enabled)),
              "MervonEdgeGSM: Does not support this class-compliant feature: property get_DitherEnabled.");
}

TEST(Waveform, SendsWhatTheAnalyzerUnderstands) {
    {
        // This block and the next put the same interfaces in front of two families, since some of
        // their properties are sent under different nodes.
        Bench bench(kHvk);
        const auto waveform = Select<Waveform>(bench);
        const auto adc = Select<WaveformADC>(bench);
        const auto average = Get(waveform, &Waveform::get_Average);
        const auto traces = Get(waveform, &Waveform::get_Traces);
        EXPECT_EQ(bench.Sent(waveform->Configure()), "CONF:WAV");
        EXPECT_EQ(bench.Sent(waveform->put_DecimateEnabled(VARIANT_TRUE)), ":SENS:WAV:DEC:STAT 1");
        EXPECT_EQ(bench.Sent(average->put_Type(MervonEdgeGSMWaveformAverageTypeScalar)),
                  ":SENS:WAV:AVER:TYPE SCAL");
        // The waveform takes two signal values where the spectrum takes three.
        EXPECT_EQ(bench.Sent(traces->InitiateSignal(2.5, -25)), "INIT:WAV 2.5, -25");
        // Aborting names no measurement: ABOR stops whatever is running.
        EXPECT_EQ(bench.Sent(traces->Abort()), "ABOR");
        // Only this command has a truth value of -1.
        EXPECT_EQ(bench.Sent(adc->put_DitherAuto(VARIANT_TRUE)), ":SENSe:WAVeform:ADC:DITHer:STATe -1");
        // False is 0 in both notations, so this line alone could not tell the two apart.
        EXPECT_EQ(bench.Sent(adc->put_DitherAuto(VARIANT_FALSE)), ":SENSe:WAVeform:ADC:DITHer:STATe 0");
        // The same VARIANT_TRUE becomes 1 here, although it is stored as -1. A shared formatter
        // for all switches would break one of the two commands.
        EXPECT_EQ(bench.Sent(adc->put_FilterEnabled(VARIANT_TRUE)), ":SENS:WAV:ADC:FILT:STAT 1");
    }
    {
        Bench bench(kTrb);
        const auto waveform = Select<Waveform>(bench);
        const auto adc = Select<WaveformADC>(bench);
        const auto marker = Select<WaveformMarker>(bench);
        const auto trigger = Get(waveform, &Waveform::get_Trigger);
        // NDEF replaces the plain CONF:WAV, which is how the measurement is chosen without its
        // settings being preset.
        EXPECT_EQ(bench.Sent(waveform->ConfigureNoPreset()), "CONF:WAV:NDEF");
        // Automatic gain can be requested in two ways: as the value AUTO of the gain node here, or
        // through the separate AUTO switch in the next check.
        EXPECT_EQ(bench.Sent(waveform->put_IFGain(MervonEdgeGSMWaveformIFGainAutoRange)),
                  ":SENSe:WAVeform:IF:GAIN AUTO");
        EXPECT_EQ(bench.Sent(waveform->put_IFGainAutoEnabled(VARIANT_TRUE)), "SENS:WAV:IF:GAIN:AUTO 1");
        // For kHvk this property wrote to the STATe node with -1. This family has a node of its
        // own for the automatic mode and gets 1.
        EXPECT_EQ(bench.Sent(adc->put_DitherAuto(VARIANT_TRUE)), "SENS:WAV:ADC:DITH:AUTO:STAT 1");
        EXPECT_EQ(bench.Sent(trigger->put_Source(MervonEdgeGSMWaveformTriggerSourceRFBurst)),
                  "TRIG:WAVEFORM:SOUR RFB");

        EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(12)), "");
        // The stored marker number goes into the keyword, giving MARKer12, and 1e-3 is written as
        // 0.001.
        EXPECT_EQ(bench.Sent(marker->put_FunctionBandRight(1e-3)),
                  ":CALCulate:WAVeform:MARKer12:FUNCtion:BAND:RIGHT 0.001");
        EXPECT_EQ(bench.Sent(marker->put_FunctionBandSpan(1e-3)), "CALC:WAV:MARK:FUNC:BAND:SPAN 0.001");
        EXPECT_EQ(bench.Sent(marker->put_PositionTrace(7)), "CALC:WAV:MARK12:X:POS 7");
    }
}

TEST(Waveform, ReadsTheAnalyzersAnswers) {
    {
        Bench bench(kHvk);
        // -1 must be read as true, since it is the value that this family is sent for on.
        bench.analyzer.Answer("SENSe:WAVeform:ADC:DITHer:STATe?", "-1");
        EXPECT_TRUE(Get(Select<WaveformADC>(bench), &WaveformADC::get_DitherAuto));
        // The exponent has three digits and the number a plus sign; both have to be accepted to
        // arrive at 2.5e-7.
        bench.analyzer.Answer("SENS:WAV:APER?", "+2.50000000E-007");
        EXPECT_EQ(Get(Select<Waveform>(bench), &Waveform::get_Aperture), 2.5e-7);
    }
    Bench bench(kTrb);
    // The counterpart for the other family: a different query, and 1 as the value for on.
    bench.analyzer.Answer("SENS:WAV:ADC:DITH:AUTO:STAT?", "1");
    EXPECT_TRUE(Get(Select<WaveformADC>(bench), &WaveformADC::get_DitherAuto));
    bench.analyzer.Answer("SENSe:WAVeform:IF:GAIN?", "LOW");
    EXPECT_EQ(Get(Select<Waveform>(bench), &Waveform::get_IFGain), MervonEdgeGSMWaveformIFGainLow);
}

TEST(Waveform, ViewsAreWindowsOfTheirOwn) {
    Bench bench(kTrb);
    const auto display = Select<WaveformDisplay>(bench);
    const auto x = Get(display, &WaveformDisplay::get_WindowX);
    const auto y = Get(display, &WaveformDisplay::get_WindowY);
    // The view to show is chosen by its plain number, here 2.
    EXPECT_EQ(bench.Sent(display->put_View(2)), "DISP:WAV:VIEW:NSEL 2");
    // The view argument selects the window through the number in VIEW1. View 2 was chosen just
    // before, so the target does not depend on the view being shown.
    EXPECT_EQ(bench.Sent(x->put_ScaleAuto(MervonEdgeGSMWaveformDisplayViewRFEnvelope, VARIANT_TRUE)),
              "DISP:WAV:VIEW1:WIND:TRAC:X:COUP 1");
    EXPECT_EQ(bench.Sent(y->put_Scale(MervonEdgeGSMWaveformDisplayViewIQWaveform, 2.5)),
              "DISP:WAV:VIEW2:WIND:TRAC:Y:PDIV 2.5");
    EXPECT_EQ(bench.Sent(y->put_RefPosition(MervonEdgeGSMWaveformDisplayViewRFEnvelope,
                                            MervonEdgeGSMWaveformDisplayWindowYRefPostionCenter)),
              "DISP:WAV:VIEW1:WIND:TRAC:Y:SCAL:RPOS CENT");
    // 7 is no view, so no VIEW7 is formed. The message blames the parameter View and not the value
    // behind it.
    EXPECT_EQ(bench.Sent(x->put_Reference(MervonEdgeGSMWaveformDisplayViewEnum{7}, 1)),
              "MervonEdgeGSM: Invalid value (7) for method put_Reference, parameter View.");

    Bstr name;
    // Names of views come from the driver without a query; index 2 gives IQ.
    EXPECT_EQ(bench.Sent(display->Name(2, name.Out())), "");
    EXPECT_EQ(name.Utf8(), "IQ");
    EXPECT_EQ(
        bench.Sent(display->Name(3, name.Out())),
        "MervonEdgeGSM: Does not support this class-compliant feature:  (enumeration) value 3 passed as "
        "the value for parameter Index in method Name.");
}

TEST(Monitor, SendsWhatTheAnalyzerUnderstands) {
    Bench bench(kTrb);
    const auto monitor = Get(Select<IMervonEdgeGSM>(bench), &IMervonEdgeGSM::get_Monitor);
    const auto acquisition = Get(monitor, &Monitor::get_Acquisition);
    const auto frequency = Get(monitor, &Monitor::get_Frequency);
    const auto sweep = Get(monitor, &Monitor::get_SweepCoupling);
    const auto marker = Get(monitor, &Monitor::get_Marker);
    const auto traces = Get(monitor, &Monitor::get_Traces);
    const auto window = Get(Get(monitor, &Monitor::get_Display), &MonitorDisplay::get_WindowY);

    EXPECT_EQ(bench.Sent(monitor->Configure()), "CONF:MON");
    // Peak is sent as POS, because the analyzer's name for this detector is the positive peak.
    EXPECT_EQ(bench.Sent(acquisition->put_DetectorType(MervonEdgeGSMMonitorAcquistionDetectorTypePeak)),
              "SENS:MON:DET:TRAC POS");
    EXPECT_EQ(bench.Sent(frequency->FullSpan()), "SENS:MON:FREQ:SPAN:FULL");
    // LastSpan goes out as PREV, the analyzer's word for returning to the span set before.
    EXPECT_EQ(bench.Sent(frequency->LastSpan()), "SENS:MON:FREQ:SPAN:PREV");
    EXPECT_EQ(bench.Sent(frequency->put_SpanRBWRatio(106)), "SENS:MON:FREQ:SPAN:BAND:RES:RAT 106");
    EXPECT_EQ(bench.Sent(sweep->put_BandwidthShape(MervonEdgeGSMMonitorBandwidthShapeFlatTop)),
              "SENS:MON:BAND:SHAP FLAT");
    EXPECT_EQ(bench.Sent(sweep->put_VideoBandwidthRatioAutoEnabled(VARIANT_TRUE)),
              "SENS:MON:BAND:VID:RAT:AUTO 1");
    EXPECT_EQ(bench.Sent(Select<MonitorTrigger>(bench)->put_Source(MervonEdgeGSMMonitorTriggerSourceFrame)),
              "TRIG:MON:SEQ:SOUR FRAM");
    EXPECT_EQ(bench.Sent(window->put_RefPosition(MervonEdgeGSMMonitorDisplayWindowYRefPostionBottom)),
              "DISP:MON:VIEW:WIND:TRAC:Y:SCAL:RPOS BOTT");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:MON");
    EXPECT_EQ(bench.Sent(traces->Clear(MervonEdgeGSMTraceNameTrace2)), "TRAC:MON:CLE");
    EXPECT_EQ(bench.Sent(traces->ClearAll()), "TRAC:MON:CLE:ALL");

    // No marker was chosen before this, so MARK1 shows that the active marker starts at 1.
    EXPECT_EQ(bench.Sent(marker->Search(MervonEdgeGSMMonitorMarkerSearchTypeHighest)), "CALC:MON:MARK1:MAX");
    // 1 is an integer of the enum's type but no search type that the monitor accepts, so nothing
    // is sent for it.
    EXPECT_EQ(bench.Sent(marker->Search(MervonEdgeGSMMonitorMarkerSearchTypeEnum{1})),
              "MervonEdgeGSM: Invalid value (1) for method put_Search, parameter SearchType.");
    EXPECT_EQ(bench.Sent(marker->put_CoupleEnabled(VARIANT_TRUE)), "CALC:MON:MARK:COUP:STAT 1");
    // 9.1e8 has to be written as 910000000, with all nine digits and no exponent.
    EXPECT_EQ(bench.Sent(marker->put_FunctionBandRight(9.1e8)),
              ":CALCulate:MON:MARKer1:FUNCtion:BAND:RIGH 910000000");
    EXPECT_EQ(bench.Sent(marker->put_FunctionBandSpan(2e5)),
              ":CALCulate:MONitor:MARKer1:FUNCtion:BAND:SPAN 200000");
    // Trace 3 is named by its number, where the spectrum marker used a mnemonic such as ASP. The
    // order is the same: first the trace, then the switch.
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMMonitorTrace3)),
              "CALC:MON:MARK1:TRAC 3\nCALC:MON:MARK1:STAT 1");
}

TEST(Monitor, SimulatedStartsLikeARealOne) {
    Bench bench(kTrb, kSimulated);
    const auto sweep = Select<MonitorSweep>(bench);
    // Nothing has been written yet, so these reads return the starting values of the simulation.
    EXPECT_TRUE(Get(Select<MonitorAcquisition>(bench), &MonitorAcquisition::get_DetectorTypeAuto));
    EXPECT_EQ(Get(Select<IMervonEdgeGSMMonitorAverage>(bench), &IMervonEdgeGSMMonitorAverage::get_Count),
              200);
    EXPECT_EQ(Get(Select<MonitorDisplay>(bench), &MonitorDisplay::get_Title), "Monitor");
    EXPECT_EQ(Get(Select<MonitorFrequency>(bench), &MonitorFrequency::get_Span), 50e6);
    EXPECT_EQ(Get(Select<MonitorFrequency>(bench), &MonitorFrequency::get_SpanRBWRatio), 106);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_ResolutionBandwidth), 180e3);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_SweepPoints), 1001);
    // Compared without a tolerance. This works because the value is stored as given and is not
    // computed.
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_SweepTime), 0.00473);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_VideoBandwidth), 5e6);
    EXPECT_EQ(Get(sweep, &MonitorSweep::get_VideoBandwidthRatio), 1);
    EXPECT_EQ(Get(Select<MonitorTrigger>(bench), &MonitorTrigger::get_Source),
              MervonEdgeGSMMonitorTriggerSourceImmediate);
    EXPECT_EQ(Get(Select<MonitorMarker>(bench), &MonitorMarker::get_ActiveMarker), 1);
    // Agrees with the tests above and below, where marker 12 is accepted.
    EXPECT_EQ(Get(Select<MonitorMarker>(bench), &MonitorMarker::get_Count), 12);
    // The scale is kept per view, so the view goes through Get as an additional argument ahead of
    // the result.
    EXPECT_EQ(Get(Select<WaveformWindowX>(bench), &WaveformWindowX::get_Scale,
                  MervonEdgeGSMWaveformDisplayViewIQWaveform),
              10);
    // Confirms that none of the reads above reached the analyzer.
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

TEST(Monitor, RefusesAnalyzersWithoutIt) {
    Bench bench(kHvk);
    // Obtaining the interface succeeds even on a family without the monitor. The refusal comes
    // when a member needs the analyzer.
    const auto monitor = Select<Monitor>(bench);
    const auto marker = Select<MonitorMarker>(bench);
    ComPtr<MonitorTraces> traces;
    // Even handing out the traces object is refused, so a caller learns of the missing feature
    // before trying to start a measurement.
    EXPECT_EQ(bench.Sent(monitor->get_Traces(traces.Out())),
              "MervonEdgeGSM: Instrument model does not support this feature: get_Traces.");
    EXPECT_EQ(bench.Sent(monitor->Configure()),
              "MervonEdgeGSM: Instrument model does not support this feature: Configure.");
    // The number of the active marker is the driver's own.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(12)), "");
    // The number can be read back as well, since storing and returning it takes no command.
    EXPECT_EQ(Get(marker, &MonitorMarker::get_ActiveMarker), 12);
}

}  // namespace
