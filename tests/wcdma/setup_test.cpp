#include "tests/wcdma/personality.h"

// The settings that all W-CDMA measurements share.

namespace {

// ---- The way to the settings

/// The areas that the root refuses on the instrument at hand.
std::string ClosedAreas(const ComPtr<IMervonWCDMA>& root) {
    std::string closed;
    const auto open = [&]<class Area>(std::string_view name, HRESULT (IMervonWCDMA::*getter)(Area**)) {
        ComPtr<IUnknown> area;
        if ((root.Get()->*getter)(reinterpret_cast<Area**>(area.Out())) == kModelNotSupported)
            closed.append(closed.empty() ? "" : " ").append(name);
    };
    open("ACP", &IMervonWCDMA::get_ACP);
    open("ChannelPower", &IMervonWCDMA::get_ChannelPower);
    open("CodeDomainPower", &IMervonWCDMA::get_CodeDomainPower);
    open("EVMQPSK", &IMervonWCDMA::get_EVMQPSK);
    open("Frequency", &IMervonWCDMA::get_Frequency);
    open("Input", &IMervonWCDMA::get_Input);
    open("Intermod", &IMervonWCDMA::get_Intermod);
    open("ModulationAccuracy", &IMervonWCDMA::get_ModulationAccuracy);
    open("MultiCarrierPower", &IMervonWCDMA::get_MultiCarrierPower);
    open("OccupiedBandwidth", &IMervonWCDMA::get_OccupiedBandwidth);
    open("PowerStatistics", &IMervonWCDMA::get_PowerStatistics);
    open("Radio", &IMervonWCDMA::get_Radio);
    open("SEMask", &IMervonWCDMA::get_SEMask);
    open("Waveform", &IMervonWCDMA::get_Waveform);
    open("Spectrum", &IMervonWCDMA::get_Spectrum);
    open("Trigger", &IMervonWCDMA::get_Trigger);
    open("Level", &IMervonWCDMA::get_Level);
    open("Preselector", &IMervonWCDMA::get_Preselector);
    open("Display", &IMervonWCDMA::get_Display);
    open("System", &IMervonWCDMA::get_System);
    open("Gating", &IMervonWCDMA::get_Gating);
    open("Monitor", &IMervonWCDMA::get_Monitor);
    open("PowerControl", &IMervonWCDMA::get_PowerControl);
    open("PowerVsTime", &IMervonWCDMA::get_PowerVsTime);
    open("Spurious", &IMervonWCDMA::get_Spurious);
    return closed;
}

TEST(WcdmaRoot, OpensTheAreasOfTheFamily) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {kTrb, "Intermod MultiCarrierPower Spectrum PowerVsTime"},
        {kHvk, "Preselector System"},
        {kZcu,
         "CodeDomainPower EVMQPSK Intermod ModulationAccuracy MultiCarrierPower OccupiedBandwidth Radio "
         "SEMask Preselector System Gating Monitor PowerControl PowerVsTime Spurious"},
    };
    for (const auto& [model, closed] : cases) {
        Bench bench(model);
        const auto root = Select<IMervonWCDMA>(bench);
        EXPECT_EQ(ClosedAreas(root), closed) << model;
        EXPECT_EQ(bench.Sent(S_OK), "");
    }
}

TEST(WcdmaRoot, EveryAreaIsTheSameObject) {
    Bench bench(kZcu);
    const auto root = Select<IMervonWCDMA>(bench);
    const auto leadsHome = [&](const auto& area) {
        return area.template As<IUnknown>().Get() == root.template As<IUnknown>().Get();
    };
    const auto input = Get(root, &IMervonWCDMA::get_Input);
    EXPECT_TRUE(leadsHome(input));
    EXPECT_TRUE(leadsHome(Get(input, &IMervonWCDMAInput::get_IFAlignSignal)));
    EXPECT_TRUE(leadsHome(Get(input, &IMervonWCDMAInput::get_IQ)));
    EXPECT_TRUE(leadsHome(Get(input, &IMervonWCDMAInput::get_RF)));
    using Trigger = IMervonWCDMATrigger;
    const auto trigger = Get(root, &IMervonWCDMA::get_Trigger);
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_Auto)));
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_External1)));
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_External2)));
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_Frame)));
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_IF)));
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_RFBurst)));
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_Video)));
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_Line)));
    EXPECT_TRUE(leadsHome(Get(trigger, &Trigger::get_Holdoff)));
}

TEST(WcdmaRoot, OnlyTheWindowsNeedTheActivePersonality) {
    Bench bench(kHvk);
    const auto root = Select<IMervonWCDMA>(bench);
    bench.Select<IUnknown>("EdgeGSM");
    const auto display = Get(root, &IMervonWCDMA::get_Display);
    EXPECT_EQ(bench.Sent(S_OK), "");
    const auto windows = Get(display, &IMervonWCDMADisplay::get_Windows);
    EXPECT_EQ(bench.Sent(S_OK), "INST:SEL?\nINST:SEL WCDMA");
}

// ---- What reaches the analyzer

TEST(WcdmaSetup, Frequency) {
    Bench bench(kZcu);
    const auto frequency = Select<IMervonWCDMAFrequency>(bench);
    EXPECT_EQ(bench.Sent(frequency->put_Center(2.1124e9)), "SENS:FREQ:CENT 2112400000");
    EXPECT_EQ(bench.Sent(frequency->put_StepSize(0.1)), "SENS:FREQ:CENT:STEP:INCR 0.1");
    EXPECT_EQ(bench.Sent(frequency->put_StepSizeAuto(5)), "SENS:FREQ:CENT:STEP:AUTO 1");
}

TEST(WcdmaSetup, LevelPreselectorAndGating) {
    Bench bench(kTrb);
    const auto level = Select<IMervonWCDMALevel>(bench);
    EXPECT_EQ(bench.Sent(level->RangeOptimize()), "SENS:POW:RF:RANG:OPT IMM");
    EXPECT_EQ(bench.Sent(level->put_Attenuation(10)), "SENS:POW:RF:ATT 10");
    EXPECT_EQ(bench.Sent(level->put_AttenuationOptimize(MervonWCDMALevelAttenuationOptimizeElectrical)),
              "SENS:POW:RF:RANG:OPT:ATT ELEC");
    EXPECT_EQ(bench.Sent(level->put_AttenuationStepIncrement(MervonWCDMALevelAttenuationStepIncrement10dB)),
              "SENS:POW:RF:ATT:STEP:INCR 10");
    EXPECT_EQ(bench.Sent(level->put_ElectronicAttenuationEnabled(kOff)), "SENS:POW:RF:EATT:STAT 0");

    const auto preselector = Select<IMervonWCDMAPreselector>(bench);
    EXPECT_EQ(bench.Sent(preselector->PeakPreselector()), "SENS:POW:RF:PCEN");
    EXPECT_EQ(bench.Sent(preselector->put_Adjust(1.5e-7)), "SENS:POW:RF:PADJ 1.5e-07");

    const auto gating = Select<IMervonWCDMAGating>(bench);
    EXPECT_EQ(bench.Sent(gating->put_Length(0.0025)), "SENS:SWE:EGAT:LENG 0.0025");
    EXPECT_EQ(bench.Sent(gating->put_Source(MervonWCDMAGatingSourceRFBurst)), "SENS:SWE:EGAT:SOUR RFB");
    EXPECT_EQ(bench.Sent(gating->put_Type(MervonWCDMAGatingTypeLevel)), "SENS:SWE:EGAT:CONT LEV");
    EXPECT_EQ(bench.Sent(gating->put_Source(static_cast<MervonWCDMAGatingSourceEnum>(2))),
              "SENS:SWE:EGAT:SOUR ");
}

TEST(WcdmaSetup, Inputs) {
    Bench bench(kZcu);
    const auto signal = Select<IMervonWCDMAInputIFAlignSignal>(bench);
    EXPECT_EQ(bench.Sent(signal->put_Amplitude(5000)), "SENS:FEED:IFAL:AMPL 5000");
    EXPECT_EQ(bench.Sent(signal->put_Type(MervonWCDMAInputIFAlignSignalTypeComb)),
              "SENS:FEED:IFAL:TYPE COMB");
    const auto iq = Select<IMervonWCDMAInputIQ>(bench);
    EXPECT_EQ(bench.Sent(iq->put_Impedance(MervonWCDMAInputIQImpedanceB1M)), "INP:IMP:IQ B1M");
    EXPECT_EQ(bench.Sent(iq->put_ImpedanceReference(600)), "INP:IMP:REF 600");
    EXPECT_EQ(bench.Sent(iq->put_MaxVoltage(0.125)), "SENS:VOLT:IQ:RANG:UPP 0.125");
    const auto rf = Select<IMervonWCDMAInputRF>(bench);
    EXPECT_EQ(bench.Sent(rf->put_MaxPower(-10)), "SENS:POW:RF:RANG:UPP -10");
    EXPECT_EQ(bench.Sent(rf->put_CorrectionLossMobileStation(12.5)), "SENS:CORR:MS:RF:LOSS 12.5");
}

TEST(WcdmaSetup, SomeInputsAreMissingOnOneFamily) {
    const std::string refused =
        "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value "
        "MervonWCDMAInputPortIFAlign passed as the value for parameter val in method put_Port.";
    Bench trb(kTrb), hvk(kHvk);
    const auto input = Select<IMervonWCDMAInput>(trb);
    EXPECT_EQ(trb.Sent(input->put_Port(MervonWCDMAInputPortIFAlign)), refused);
    EXPECT_EQ(input->put_Port(MervonWCDMAInputPortIQ), HResult(0x80047013));
    EXPECT_EQ(trb.Sent(input->put_Port(MervonWCDMAInputPortAmplitudeReference)), "SENS:FEED AREF");
    EXPECT_EQ(hvk.Sent(Select<IMervonWCDMAInput>(hvk)->put_Port(MervonWCDMAInputPortIFAlign)),
              "SENS:FEED IFAL");

    Bench simulated(kTrb, kSimulated);
    const auto simulatedInput = Select<IMervonWCDMAInput>(simulated);
    EXPECT_EQ(simulatedInput->put_Port(MervonWCDMAInputPortIFAlign), S_OK);
    EXPECT_EQ(Get(simulatedInput, &IMervonWCDMAInput::get_Port), MervonWCDMAInputPortIFAlign);
}

TEST(WcdmaSetup, Radio) {
    Bench bench(kTrb);
    const auto radio = Select<IMervonWCDMARadio>(bench);
    EXPECT_EQ(bench.Sent(radio->put_Device(MervonWCDMARadioDeviceMS)), "SENS:RAD:DEV MS");
    EXPECT_EQ(bench.Sent(radio->put_HSDPAEnabled(kOn)), "SENS:RAD:CONF:HSDP:STAT 1");

    bench.analyzer.Answer("SENS:RAD:DEV?", "ms");
    MervonWCDMARadioDeviceEnum device = MervonWCDMARadioDeviceMS;
    EXPECT_EQ(radio->get_Device(&device), kUnexpectedResponse);
    EXPECT_EQ(device, MervonWCDMARadioDeviceBTS);
}

TEST(WcdmaSetup, FileNameStaysOneString) {
    Bench bench(kTrb);
    const auto system = Select<IMervonWCDMASystem>(bench);
    EXPECT_EQ(bench.Sent(system->PersistentPresetCurrentMode()), "INST:DEF");
    EXPECT_EQ(bench.Sent(system->ExportMeasurementResults(Bstr("results.csv").Get())),
              ":MMEM:STOR:RES \"results.csv\"");
    EXPECT_EQ(bench.Sent(system->ExportMeasurementResults(Bstr("a\"b").Get())), ":MMEM:STOR:RES \"a\"\"b\"");
    EXPECT_EQ(bench.Sent(system->UserPresetAllModes()), "SYST:PRES:USER:ALL");
}

// ---- Triggers

TEST(WcdmaTriggers, EachHasItsOwnSettings) {
    Bench bench(kTrb);
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMATrigger>(bench)->put_SweepModeContinuous(kOff)), "INIT:CONT 0");
    const auto external1 = Select<IMervonWCDMATriggerExternal1>(bench);
    EXPECT_EQ(bench.Sent(external1->put_Level(-1.25)), "TRIG:SEQ:EXT1:LEV -1.25");
    EXPECT_EQ(bench.Sent(external1->put_Slope(static_cast<MervonWCDMAPolarityEnum>(2))),
              "TRIG:SEQ:EXT1:SLOP ");
    const auto external2 = Select<IMervonWCDMATriggerExternal2>(bench);
    EXPECT_EQ(bench.Sent(external2->put_DelayState(kOn)), "TRIG:SEQ:EXT2:DEL:STAT 1");
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMATriggerIF>(bench)->put_Slope(MervonWCDMAPolarityNegative)),
              "TRIG:SEQ:IF:SLOP NEG");
    const auto burst = Select<IMervonWCDMATriggerRFBurst>(bench);
    EXPECT_EQ(bench.Sent(burst->put_LevelAbsolute(-20.5)), "TRIG:SEQ:RFB:LEV:ABS -20.5");
    EXPECT_EQ(bench.Sent(burst->put_LevelType(MervonWCDMAPositionAbsolute)), "TRIG:SEQ:RFB:LEV:TYPE ABS");
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMATriggerHoldoff>(bench)->put_Time(0.1)), "TRIG:SEQ:HOLD 0.1");
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMATriggerLine>(bench)->put_Delay(-1e-5)),
              "TRIG:SEQ:LINE:DEL -1e-05");
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMATriggerVideo>(bench)->put_Level(-25)), "TRIG:SEQ:VID:LEV -25");
}

TEST(WcdmaTriggers, AutomaticTriggerByFamily) {
    struct Case {
        std::string_view model;
        std::string enabled, time, getTime;
    };
    const Case cases[] = {
        {kTrb, "TRIG:SEQ:ATR:STAT 1", "TRIG:SEQ:ATR 0.5", "TRIG:SEQ:ATR?"},
        {kHvk, "TRIG:SEQ:AUTO:STAT 1", "TRIG:SEQ:AUTO:TIME 0.5", "TRIG:SEQ:AUTO:TIME?"},
        {kZcu, "TRIG:SEQ:AUTO:STAT 1", "TRIG:SEQ:AUTO:TIME 0.5", "TRIG:SEQ:AUTO:TIME?"},
    };
    using Auto = IMervonWCDMATriggerAuto;
    for (const Case& expected : cases) {
        Bench bench(expected.model);
        const auto automatic = Select<Auto>(bench);
        EXPECT_EQ(bench.Sent(automatic->put_Enabled(1)), expected.enabled);
        EXPECT_EQ(bench.Sent(automatic->put_Time(0.5)), expected.time);
        bench.analyzer.Answer(expected.getTime, "0.25");
        EXPECT_EQ(Get(automatic, &Auto::get_Time), 0.25);
    }
}

TEST(WcdmaTriggers, OutputsAreChosenByNumber) {
    Bench bench(kTrb);
    using Trigger = IMervonWCDMATrigger;
    const auto trigger = Select<Trigger>(bench);
    EXPECT_EQ(bench.Sent(trigger->SetOutput(1, MervonWCDMATriggerOutputGate)), "TRIG1:OUTP GATE");
    EXPECT_EQ(bench.Sent(trigger->SetOutput(1, static_cast<MervonWCDMATriggerOutputEnum>(8))), "TRIG1:OUTP ");
    EXPECT_EQ(bench.Sent(trigger->SetOutputPolarity(2, MervonWCDMAPolarityNegative)), ":TRIG2:OUTP:POL NEG");
    bench.analyzer.Answer("TRIG1:OUTP?", "MAIN");
    bench.analyzer.Answer(":TRIG2:OUTP:POL?", "neg");
    MervonWCDMATriggerOutputEnum output{};
    EXPECT_EQ(bench.Sent(trigger->GetOutput(1, &output)), "TRIG1:OUTP?");
    EXPECT_EQ(output, MervonWCDMATriggerOutputMain);
    MervonWCDMAPolarityEnum polarity{};
    EXPECT_EQ(trigger->GetOutputPolarity(2, &polarity), kUnexpectedResponse);

    Bench simulated(kTrb, kSimulated);
    const auto simulatedTrigger = Select<Trigger>(simulated);
    EXPECT_EQ(simulatedTrigger->SetOutput(1, MervonWCDMATriggerOutputGate), S_OK);
    EXPECT_EQ(simulatedTrigger->GetOutput(1, &output), S_OK);
    EXPECT_EQ(output, MervonWCDMATriggerOutputOFF);
}

TEST(WcdmaTriggers, FrameTimerTakesTheInputsOfItsFamily) {
    using Frame = IMervonWCDMATriggerFrame;
    constexpr auto external1 = MervonWCDMATriggerFrameSyncSourceExternal1;
    constexpr auto external2 = MervonWCDMATriggerFrameSyncSourceExternal2;
    constexpr auto burst = MervonWCDMATriggerFrameSyncSourceRFBurst;
    Bench trb(kTrb), hvk(kHvk), zcu(kZcu, kSimulated);
    const auto trbFrame = Select<Frame>(trb);
    const auto hvkFrame = Select<Frame>(hvk);
    EXPECT_EQ(trb.Sent(trbFrame->Adjust(0.001)), "TRIG:SEQ:FRAM:ADJ 0.001");
    EXPECT_EQ(trb.Sent(trbFrame->put_SyncSource(external1)), "TRIG:SEQ:FRAM:SYNC EXT1");
    EXPECT_EQ(trb.Sent(trbFrame->put_SyncSource(burst)), "TRIG:SEQ:FRAM:SYNC RFB");
    EXPECT_EQ(hvk.Sent(hvkFrame->put_SyncSource(external1)), "TRIG:SEQ:FRAM:SYNC EXTR");
    EXPECT_EQ(hvk.Sent(hvkFrame->put_SyncSource(external2)), "TRIG:SEQ:FRAM:SYNC EXTF");
    EXPECT_EQ(hvk.Sent(hvkFrame->put_SyncSource(burst)),
              "MervonWCDMA: Invalid value (3) for method put_SyncSource, parameter val.");
    EXPECT_EQ(zcu.Sent(Select<Frame>(zcu)->put_SyncSource(external1)),
              "MervonWCDMA: Invalid value (0) for method put_SyncSource, parameter val.");

    hvk.analyzer.Answer("TRIG:SEQ:FRAM:SYNC?", "EXTF");
    trb.analyzer.Answer("TRIG:SEQ:FRAM:SYNC?", "EXTF");
    EXPECT_EQ(Get(hvkFrame, &Frame::get_SyncSource), external2);
    MervonWCDMATriggerFrameSyncSourceEnum source{};
    EXPECT_EQ(trbFrame->get_SyncSource(&source), kUnexpectedResponse);
}

// ---- The display and its windows

TEST(WcdmaDisplay, LayoutIsPartOfTheHeader) {
    Bench trb(kTrb), hvk(kHvk);
    const auto display = Select<IMervonWCDMADisplay>(trb);
    EXPECT_EQ(trb.Sent(display->put_Layout(MervonWCDMADisplayLayoutSingle)), ":DISP:WIND:FORM:ZOOM");
    EXPECT_EQ(trb.Sent(display->put_Layout(static_cast<MervonWCDMADisplayLayoutEnum>(2))),
              ":DISP:WIND:FORM:");
    EXPECT_EQ(hvk.Sent(Select<IMervonWCDMADisplay>(hvk)->put_Layout(MervonWCDMADisplayLayoutTile)),
              ":DISP:FORM:TILE");
}

ComPtr<IMervonWCDMADisplayWindow> Window(Bench& bench, std::string_view name) {
    ComPtr<IMervonWCDMADisplayWindow> window;
    EXPECT_EQ(Select<IMervonWCDMADisplayWindows>(bench)->get_Item(Bstr(name).Get(), window.Out()), S_OK)
        << TakeErrorText();
    return window;
}

TEST(WcdmaDisplay, WindowsAreFoundByName) {
    Bench bench(kTrb);
    using Windows = IMervonWCDMADisplayWindows;
    const auto windows = Select<Windows>(bench);
    EXPECT_EQ(Get(windows, &Windows::get_Count), 7);
    EXPECT_EQ(Get(windows, &Windows::get_Name, 7), "7");
    EXPECT_EQ(Window(bench, " 3 ").Get(), Window(bench, "3").Get());
    EXPECT_EQ(bench.Sent(S_OK), "");

    Bstr name;
    EXPECT_EQ(bench.Sent(windows->get_Name(8, name.Out())),
              "MervonWCDMA: Invalid value (8) for method get_Name, parameter Index.");
    ComPtr<IMervonWCDMADisplayWindow> window;
    EXPECT_EQ(bench.Sent(windows->get_Item(Bstr("8").Get(), window.Out())),
              "MervonWCDMA: Unknown physical repeated capability selector.");
    EXPECT_EQ(bench.Sent(windows->put_FocusWindow(2)), "DISP:WIND:SEL 2");
    EXPECT_EQ(bench.Sent(Window(bench, "1")->put_XScale(1)),
              "MervonWCDMA: Instrument model does not support this feature: put_XScale.");
}

TEST(WcdmaDisplay, LateWindowsHaveOneScaleEach) {
    Bench bench(kHvk);
    const auto second = Window(bench, "2"), sixth = Window(bench, "6"), seventh = Window(bench, "7");
    EXPECT_EQ(bench.Sent(second->put_YReferenceLevel(-20.5)), "DISP:WIND2:TRAC:Y:SCAL:RLEV -20.5");
    EXPECT_EQ(bench.Sent(Window(bench, "5")->put_XScale(10)), "DISP:WIND5:TRAC:X:SCAL:PDIV 10");
    EXPECT_EQ(bench.Sent(sixth->put_XReferenceLevel(1)), "DISP:WIND6:TRAC:X:SCAL:RLEV 1");
    EXPECT_EQ(bench.Sent(seventh->put_YCouple(1)), "DISP:WIND7:TRAC:Y:SCAL:COUP 1");

    const std::string reason =
        "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value ";
    EXPECT_EQ(bench.Sent(sixth->put_XScale(1)),
              reason + "5,6,7 passed as the value for parameter RepCapIdentifier in method put_XScale.");
    EXPECT_EQ(
        bench.Sent(seventh->put_YReferenceLevel(1)),
        reason + "4,6,7 passed as the value for parameter RepCapIdentifier in method put_YReferenceLevel.");
    EXPECT_EQ(
        bench.Sent(sixth->put_YReferencePosition(1)),
        reason +
            "4,5,6 passed as the value for parameter RepCapIdentifier in method put_YReferencePosition.");
    EXPECT_EQ(bench.Sent(sixth->put_XCouple(kOn)),
              reason + "4,5,7 passed as the value for parameter RepCapIdentifier in method put_XCouple.");

    bench.analyzer.Answer("DISP:WIND6:TRAC:X:SCAL:PDIV?", "2.5");
    bench.analyzer.Answer("DISP:WIND6:TRAC:X:SCAL:COUP?", "2");
    EXPECT_EQ(Get(sixth, &IMervonWCDMADisplayWindow::get_XScale), 2.5);
    EXPECT_TRUE(Get(sixth, &IMervonWCDMADisplayWindow::get_XCouple));
}

TEST(WcdmaDisplay, SimulatedWindowsKeepTheirOwnScales) {
    Bench bench(kHvk, kSimulated);
    EXPECT_EQ(Window(bench, "7")->put_XScale(5), S_OK);
    EXPECT_EQ(Get(Window(bench, "7"), &IMervonWCDMADisplayWindow::get_XScale), 5);
    EXPECT_EQ(Get(Window(bench, "3"), &IMervonWCDMADisplayWindow::get_XScale), 0);
}

// ---- Replies, simulated values and refusals

TEST(WcdmaSetup, SwitchesAreReadAsWordsOrAsNumbers) {
    Bench bench(kTrb);
    bench.analyzer.Answer("SENS:RAD:CONF:HSDP:STAT?", "+1.0");
    bench.analyzer.Answer("TRIG:SEQ:EXT1:DEL:STAT?", "2");
    bench.analyzer.Answer("TRIG:SEQ:RFB:DEL:STAT?", "2");
    using External1 = IMervonWCDMATriggerExternal1;
    EXPECT_TRUE(Get(Select<IMervonWCDMARadio>(bench), &IMervonWCDMARadio::get_HSDPAEnabled));
    EXPECT_TRUE(Get(Select<External1>(bench), &External1::get_DelayState));
    VARIANT_BOOL applied = kOn;
    EXPECT_EQ(Select<IMervonWCDMATriggerRFBurst>(bench)->get_DelayState(&applied), kUnexpectedResponse);
    EXPECT_EQ(applied, kOff);
}

TEST(WcdmaSetup, SimulatedValuesThatAreNotZero) {
    Bench bench(kTrb, kSimulated);
    const auto radio = Select<IMervonWCDMARadio>(bench);
    EXPECT_EQ(Get(radio, &IMervonWCDMARadio::get_Device), MervonWCDMARadioDeviceBTS);
    EXPECT_EQ(radio->put_Device(MervonWCDMARadioDeviceMS), S_OK);
    EXPECT_EQ(Get(radio, &IMervonWCDMARadio::get_Device), MervonWCDMARadioDeviceMS);
    EXPECT_EQ(Get(Select<IMervonWCDMATriggerRFBurst>(bench), &IMervonWCDMATriggerRFBurst::get_LevelAbsolute),
              -20);
    EXPECT_EQ(Get(Select<IMervonWCDMATriggerHoldoff>(bench), &IMervonWCDMATriggerHoldoff::get_Time), 0.1);
    EXPECT_EQ(Get(Select<IMervonWCDMATriggerLine>(bench), &IMervonWCDMATriggerLine::get_Delay), 1e-6);
    EXPECT_EQ(Get(Select<IMervonWCDMATriggerVideo>(bench), &IMervonWCDMATriggerVideo::get_Delay), 1e-6);
}

TEST(WcdmaSetup, MembersThatAFamilyDoesNotHave) {
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode), zcu(kZcu, mode);
        const HRESULT refused[] = {
            Select<IMervonWCDMAInputRF>(trb)->put_MaxPower(1),
            Select<IMervonWCDMATriggerFrame>(trb)->put_SyncOffset(1),
            Select<IMervonWCDMATriggerRFBurst>(trb)->put_PeakLevel(1),
            Select<IMervonWCDMAInputIQ>(hvk)->put_QOffset(1),
            Select<IMervonWCDMAInputRF>(hvk)->put_PreAmpBand(MervonWCDMAInputPreAmpBandFull),
            Select<IMervonWCDMALevel>(hvk)->put_ElectronicAttenuation(1),
            Select<IMervonWCDMATriggerHoldoff>(hvk)->put_Enabled(kOn),
            Select<IMervonWCDMATriggerExternal2>(hvk)->put_DelayState(kOn),
            Select<IMervonWCDMARadio>(hvk)->put_HSDPAEnabled(kOn),
            Select<IMervonWCDMAGating>(hvk)->put_Delay(1),
            Select<IMervonWCDMARadio>(zcu)->put_Device(MervonWCDMARadioDeviceMS),
            Select<IMervonWCDMAInputRF>(zcu)->put_PreAmpEnabled(kOn),
            Select<IMervonWCDMASystem>(zcu)->ExportMeasurementResults(nullptr),
        };
        for (const HRESULT hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
        EXPECT_EQ(hvk.Sent(Select<IMervonWCDMATriggerHoldoff>(hvk)->put_Time(1)),
                  mode == kLive ? "TRIG:SEQ:HOLD 1" : "");
    }
}

}  // namespace
