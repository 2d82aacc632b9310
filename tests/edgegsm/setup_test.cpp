/*
 * Compares, character by character, the commands sent by the settings interfaces with the expected
 * text. A test builds a Bench for one analyzer family, fetches an interface with Select and passes
 * the HRESULT of a call to Sent, which yields what went out since the last look or, after a
 * refusal, the error text. Reading runs the other way: a reply is laid down under its query, and
 * the getter has to turn it into a value. With kSimulated the driver answers from its own values
 * and sends nothing. Calls within a test share one Bench, so their order matters.
 */
#include <chrono>

#include "tests/edgegsm/personality.h"

// The settings that all EDGE/GSM measurements share.

namespace {

// ---- The way to the settings

TEST(EdgeGsmRoot, EveryAreaIsTheSameObject) {
    Bench bench(kTrb);
    const auto root = Select<IMervonEdgeGSM>(bench);
    const auto identity = root.As<IUnknown>();
    // COM promises one fixed pointer per object only for IUnknown. Pointers to two other
    // interfaces may differ although the object is the same, so both sides are first converted to
    // IUnknown and then compared.
    const auto leadsHome = [&](const auto& area) {
        return area.template As<IUnknown>().Get() == identity.Get();
    };

    // These four are kept in variables because further areas hang below them; the areas without
    // children are fetched inside the check itself.
    const auto frequency = Get(root, &IMervonEdgeGSM::get_Frequency);
    const auto input = Get(root, &IMervonEdgeGSM::get_Input);
    const auto radio = Get(root, &IMervonEdgeGSM::get_Radio);
    const auto display = Get(root, &IMervonEdgeGSM::get_Display);
    EXPECT_TRUE(leadsHome(frequency));
    EXPECT_TRUE(leadsHome(Get(frequency, &IMervonEdgeGSMFrequency::get_CarrierSetup)));
    EXPECT_TRUE(leadsHome(Get(frequency, &IMervonEdgeGSMFrequency::get_CarrierLists)));
    EXPECT_TRUE(leadsHome(input));
    EXPECT_TRUE(leadsHome(Get(input, &IMervonEdgeGSMInput::get_IFAlignSignal)));
    EXPECT_TRUE(leadsHome(Get(input, &IMervonEdgeGSMInput::get_IQ)));
    EXPECT_TRUE(leadsHome(Get(input, &IMervonEdgeGSMInput::get_RF)));
    EXPECT_TRUE(leadsHome(radio));
    EXPECT_TRUE(leadsHome(Get(radio, &IMervonEdgeGSMRadio::get_ModulationScheme)));
    EXPECT_TRUE(leadsHome(Get(root, &IMervonEdgeGSM::get_Trigger)));
    EXPECT_TRUE(leadsHome(Get(root, &IMervonEdgeGSM::get_Level)));
    EXPECT_TRUE(leadsHome(Get(root, &IMervonEdgeGSM::get_PreSelector)));
    EXPECT_TRUE(leadsHome(display));
    EXPECT_TRUE(leadsHome(Get(display, &IMervonEdgeGSMDisplay::get_Annotation)));
    EXPECT_TRUE(leadsHome(Get(root, &IMervonEdgeGSM::get_System)));
    EXPECT_TRUE(leadsHome(Get(root, &IMervonEdgeGSM::get_Gating)));
    // S_OK stands in for a call here, so that Sent just hands over the log. Its emptiness shows
    // that walking through the areas costs no traffic.
    EXPECT_EQ(bench.Sent(S_OK), "");
}

TEST(EdgeGsmRoot, AreasStayReachableWhileAnotherPersonalityIsActive) {
    Bench bench(kTrb);
    const auto root = Select<IMervonEdgeGSM>(bench);
    // Makes another personality the active one after root was obtained, so the later calls start
    // from an interface whose personality is no longer selected.
    bench.Select<IUnknown>("WCDMA");
    const auto frequency = Get(root, &IMervonEdgeGSM::get_Frequency);
    EXPECT_EQ(bench.Sent(S_OK), "");
    // Reaching the area did not switch the analyzer back. The first real setting does: INST:SEL
    // goes out ahead of it within the same call, since the channel command is meant for the
    // EDGE/GSM personality.
    EXPECT_EQ(bench.Sent(frequency->put_ARFCN(1)), "INST:SEL EDGEGSM\nSENS:CHAN:ARFC 1");
    // A null output pointer ends in an error text with the method and the parameter, not in a
    // crash.
    EXPECT_EQ(bench.Sent(root->get_Frequency(nullptr)),
              "MervonEdgeGSM: Null pointer passed for method get_Frequency, parameter val.");
}

// ---- What reaches the analyzer

TEST(EdgeGsmSetup, FrequencyAndCarriers) {
    Bench bench(kTrb);
    const auto frequency = Select<IMervonEdgeGSMFrequency>(bench);
    // The leading colon here and its absence in the next two lines are part of the expected text.
    // Making the spelling uniform on one side alone breaks the comparison.
    EXPECT_EQ(bench.Sent(frequency->Top()), ":SENS:CHAN:ARFC:TOP");
    EXPECT_EQ(bench.Sent(frequency->Middle()), "SENS:CHAN:ARFC:MIDD");
    EXPECT_EQ(bench.Sent(frequency->Bottom()), "SENS:CHAN:ARFC:BOTT");
    EXPECT_EQ(bench.Sent(frequency->put_BurstType(MervonEdgeGSMFrequencyBurstTypeHSRate)),
              "SENS:CHAN:BURS HSR");
    // Large values are written out in full: 1.8e9 becomes 1800000000, without an exponent.
    EXPECT_EQ(bench.Sent(frequency->put_Center(1.8e9)), "SENS:FREQ:CENT 1800000000");
    EXPECT_EQ(bench.Sent(frequency->put_TimeSlot(7)), "SENS:CHAN:SLOT 7");
    EXPECT_EQ(bench.Sent(frequency->put_TrainingSequenceCodeAuto(1)), "SENS:CHAN:TSC:AUTO 1");

    const auto setup = Select<IMervonEdgeGSMFrequencyCarrierSetup>(bench);
    // The driver applies no lower limit of its own here: -1 travels on unchanged, and judging it
    // is left to the analyzer.
    EXPECT_EQ(bench.Sent(setup->put_NumberofCarriers(-1)), "SENS:CHAN:CARR:COUN -1");
    EXPECT_EQ(bench.Sent(setup->put_RefCarrier(2.5)), "SENS:CHAN:CARR:RCAR 2.5");
    EXPECT_EQ(
        bench.Sent(setup->put_MulticarrierBTSClass(MervonEdgeGSMFrequencyCarrierSetUpMulticarrierBTSClassC2)),
        "SENS:CHAN:CARR:BASE:CLAS C2");
}

TEST(EdgeGsmSetup, Radio) {
    Bench bench(kTrb);
    const auto radio = Select<IMervonEdgeGSMRadio>(bench);
    EXPECT_EQ(bench.Sent(radio->put_Band(MervonEdgeGSMRadioBandGSM700)), "SENS:RAD:STAN:BAND GSM700");
    EXPECT_EQ(bench.Sent(radio->put_BTSType(MervonEdgeGSMRadioBTSTypePico1)), "SENS:RAD:DEV:BASE:TYPE PICO1");
    EXPECT_EQ(bench.Sent(radio->put_BurstSearchThreshold(-20.5)), "SENS:SYNC:BURS:STHR -20.5");
    EXPECT_EQ(bench.Sent(radio->put_Device(MervonEdgeGSMRadioDeviceMobile)), "SENS:RAD:DEV MS");
    EXPECT_EQ(bench.Sent(radio->put_ManualSyncMethod(MervonEdgeGSMRadioManualSyncMethodTypeDiscard)),
              "SENS:SYNC:CONF:METH DISC");
    EXPECT_EQ(bench.Sent(radio->put_CarrierNumber(MervonEdgeGSMRadioCarrierNumberMultiple)),
              "SENS:RAD:CARR:NUMB MULT");
    // Writes the AUTO node below the one that put_CarrierNumber sets, and as a number: kOff
    // becomes 0.
    EXPECT_EQ(bench.Sent(radio->put_CarrierBPFEnabled(kOff)), "SENS:RAD:CARR:NUMB:AUTO 0");
    // A third has no finite decimal form, so this pins the precision: 15 significant digits are
    // sent, fewer than the 17 that a double may need to be restored exactly.
    EXPECT_EQ(bench.Sent(radio->put_AQPSKAlphaArctan(1.0 / 3)),
              "SENS:SYNC:NORM:MOD:AQPS:ALPH:ARCT 0.333333333333333");

    const auto scheme = Select<IMervonEdgeGSMRadioModulationScheme>(bench);
    // Normal bursts and HSR bursts have an enum and a command node each. Both enums contain QAM16,
    // so using the same mnemonic twice shows that the node differs.
    EXPECT_EQ(bench.Sent(scheme->put_NBType(MervonEdgeGSMRadioModulationSchemeNBTypeQAM16)),
              "SENS:SYNC:NORM:MOD QAM16");
    EXPECT_EQ(bench.Sent(scheme->put_HSRType(MervonEdgeGSMRadioModulationSchemeHSRTypeQAM16)),
              "SENS:SYNC:HSR:MOD QAM16");
}

TEST(EdgeGsmSetup, LevelGatingAndDisplay) {
    Bench bench(kTrb);
    const auto level = Select<IMervonEdgeGSMLevel>(bench);
    EXPECT_EQ(bench.Sent(level->RangeOptimize(MervonEdgeGSMRangeOptimizeImmediate)), "SENS:POW:RANG:OPT IMM");
    // Long and short keywords are mixed among the level commands, and the comparison respects
    // case, so each expected string has to follow the driver's own spelling.
    EXPECT_EQ(bench.Sent(level->put_AttenuationStepIncrement(2)), "SENSe:POWer:ATTenuation:STEP 2");
    EXPECT_EQ(bench.Sent(level->put_Attenuation(10)), "SENS:POW:ATT 10");
    EXPECT_EQ(bench.Sent(level->put_AttenuationOptimize(MervonEdgeGSMAttenuationOptimizeCombined)),
              ":SENSe:POWer:RANGe:OPTimize:ATTenuation COMB");
    EXPECT_EQ(bench.Sent(level->put_ElectronicAttenuationState(kOn)), "SENS:POW:EATT:STAT 1");

    const auto preSelector = Select<IMervonEdgeGSMPreSelector>(bench);
    EXPECT_EQ(bench.Sent(preSelector->PeakPreselector()), "SENS:POW:PCEN");
    // The argument of the action is formatted like a property value: 2.5e6 goes out as 2500000.
    EXPECT_EQ(bench.Sent(preSelector->Adjust(2.5e6)), "SENS:POW:PADJ 2500000");

    const auto gating = Select<IMervonEdgeGSMGating>(bench);
    EXPECT_EQ(bench.Sent(gating->put_Delay(0.001)), "SENS:SWE:EGAT:DEL 0.001");
    EXPECT_EQ(bench.Sent(gating->put_Source(MervonEdgeGSMGatingSourceFrame)), "SENS:SWE:EGAT:SOUR FRAM");
    EXPECT_EQ(bench.Sent(gating->put_Type(MervonEdgeGSMGatingTypeLevel)), "SENS:SWE:EGAT:CONT LEV");

    const auto display = Select<IMervonEdgeGSMDisplay>(bench);
    // Backlight takes an on/off enum and sends the word ON, whereas the VARIANT_BOOL switches of
    // the annotation below send 1 or 0.
    EXPECT_EQ(bench.Sent(display->put_Backlight(MervonEdgeGSMOnOffTypeOn)), "DISP:BACK ON");
    const auto annotation = Select<IMervonEdgeGSMDisplayAnnotation>(bench);
    EXPECT_EQ(bench.Sent(annotation->put_ActiveFunction(kOn)), "DISP:ACT 1");
    EXPECT_EQ(bench.Sent(annotation->put_TraceEnabled(kOff)), "DISP:ANN:TRAC:STAT 0");
}

TEST(EdgeGsmSetup, ValuesAboveTheLimitAreClipped) {
    Bench bench(kTrb);
    const auto level = Select<IMervonEdgeGSMLevel>(bench);
    // The limit itself is still allowed: 24 goes out as it is and leaves no message behind.
    EXPECT_EQ(bench.Sent(level->put_ElectronicAttenuation(24)), ":SENSe:POWer:EATTenuation 24");
    EXPECT_EQ(TakeErrorText(), "");
    // 30 is cut to 24 and the call still succeeds, so Sent returns the command. The note about the
    // clipping has to be fetched separately with TakeErrorText.
    EXPECT_EQ(bench.Sent(level->put_ElectronicAttenuation(30)), ":SENSe:POWer:EATTenuation 24");
    EXPECT_EQ(TakeErrorText(),
              "MervonEdgeGSM: The entered value clipped to the maximum allowed value of 24.");

    const auto display = Select<IMervonEdgeGSMDisplay>(bench);
    // This limit works silently: 150 becomes 100 without any text.
    EXPECT_EQ(bench.Sent(display->put_BacklightIntensity(150)), ":DISPlay:BACKlight:INTensity 100");
    EXPECT_EQ(TakeErrorText(), "");
    // Clipping works at the upper end alone. -5 lies below zero and is nevertheless sent
    // unchanged.
    EXPECT_EQ(bench.Sent(display->put_BacklightIntensity(-5)), ":DISPlay:BACKlight:INTensity -5");
}

TEST(EdgeGsmSetup, InputsByFamily) {
    {
        Bench bench(kTrb);
        const auto rf = Select<IMervonEdgeGSMInputRF>(bench);
        EXPECT_EQ(bench.Sent(rf->put_AutoRange(1)), "SENS:POW:RF:RANG:AUTO 1");
        EXPECT_EQ(bench.Sent(rf->put_CorrectionLossMobileStation(2.5)), ":SENS:CORR:MS:RF:LOSS 2.5");
        // On this family a negative gain is sent with its sign in a single command. The kJwn block
        // below shows a family where the sign is handled differently.
        EXPECT_EQ(bench.Sent(rf->put_CorrectionGainBaseStation(-3)), "SENS:CORR:BTS:RF:GAIN -3");
        EXPECT_EQ(bench.Sent(rf->put_PreAmpBand(MervonEdgeGSMInputRFPreAmpBandFull)),
                  "SENS:POWer:GAIN:BAND FULL");
    }
    {
        Bench bench(kHvk);
        EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMInput>(bench)->put_Port(MervonEdgeGSMInputPortIFAlign)),
                  "SENS:FEED IFAL");
        const auto signal = Select<IMervonEdgeGSMInputIFAlignSignal>(bench);
        EXPECT_EQ(bench.Sent(signal->put_Rate(-3)), ":SENS:FEED:IFAL:RATE -3");
        EXPECT_EQ(bench.Sent(signal->put_Type(MervonEdgeGSMInputIFAlignSignalTypePulse)),
                  ":SENS:FEED:IFAL:TYPE PULS");
        EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMInputRF>(bench)->put_MaxPower(30)),
                  ":SENS:POW:RF:RANG:UPP 30");
    }
    {
        Bench bench(kJwn);
        const auto rf = Select<IMervonEdgeGSMInputRF>(bench);
        // This family gets the signed loss as two amounts without a sign. A loss of -3 is a gain
        // of 3, so LOSS is set to 0 and GAIN to 3. The amount that does not apply is zeroed first,
        // so an older value of it cannot add to the new one.
        EXPECT_EQ(bench.Sent(rf->put_CorrectionLossBaseStation(-3)),
                  ":SENS:CORR:BTS:LOSS 0\n:SENS:CORR:BTS:GAIN 3");
        // The positive case swaps the roles: 2.5 clears GAIN and is then sent as LOSS.
        EXPECT_EQ(bench.Sent(rf->put_CorrectionLossMobileStation(2.5)),
                  ":SENS:CORR:MS:GAIN 0\n:SENS:CORR:MS:LOSS 2.5");
        // Reading joins the two amounts again as loss minus gain: 1.5 - 4 = -2.5. Both replies are
        // nonzero so that ignoring either of them would give a wrong result.
        bench.analyzer.Answer(":SENS:CORR:MS:GAIN?", "4");
        bench.analyzer.Answer(":SENS:CORR:MS:LOSS?", "1.5");
        EXPECT_EQ(Get(rf, &IMervonEdgeGSMInputRF::get_CorrectionLossMobileStation), -2.5);
        // Get leaves its queries in the log, so this line can check that both were asked, gain
        // before loss.
        EXPECT_EQ(bench.Sent(S_OK), ":SENS:CORR:MS:GAIN?\n:SENS:CORR:MS:LOSS?");
        EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMRadio>(bench)->put_FrequencyHoppingRepetitionFactor(4)),
                  "SENS:CHAN:SFHR 4");
    }
}

// ---- Lists

using States = std::vector<VARIANT_BOOL>;
using Reals = std::vector<double>;

TEST(EdgeGsmCarrierLists, GoOutAsOneMessage) {
    Bench bench(kTrb);
    using Lists = IMervonEdgeGSMFrequencyCarrierLists;
    const auto lists = Select<Lists>(bench);
    // VARIANT_TRUE is -1, so the plain 1 at the end tests that another nonzero value also counts
    // as on.
    const States states{kOn, kOff, 1};
    // The same three states appear as YES and NO here but as 1 and 0 for the coupling. The two
    // blanks after COUP belong to the expected text.
    EXPECT_EQ(bench.Sent(Give(lists, &Lists::SetPowerPresent, states)), "SENS:CHAN:CARR:LIST:PPR YES,NO,YES");
    EXPECT_EQ(bench.Sent(Give(lists, &Lists::SetCouplingEnabled, states)), "SENS:CHAN:CARR:LIST:COUP  1,0,1");
    EXPECT_EQ(bench.Sent(Give(lists, &Lists::SetInterval, Reals{600e3, 0.5})),
              "SENS:CHAN:CARR:LIST:INT 600000,0.5");
}

TEST(EdgeGsmCarrierLists, AreRead) {
    Bench bench(kTrb);
    const auto lists = Select<IMervonEdgeGSMFrequencyCarrierLists>(bench);
    // The third entry of both lists is nearly right on purpose. Lower-case yes does not match YES,
    // and 2 is not 1, so both are read as off. Reading is thus stricter than writing, where a
    // nonzero value is on.
    bench.analyzer.Answer("SENS:CHAN:CARR:LIST:PPR?", "YES,NO,yes");
    bench.analyzer.Answer("SENS:CHAN:CARR:LIST:COUP?", "1,0,2");
    bench.analyzer.Answer("SENS:CHAN:CARR:LIST:INT?", "6.0E+5,-1");
    using Lists = IMervonEdgeGSMFrequencyCarrierLists;
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(lists, &Lists::GetPowerPresent)), (States{kOn, kOff, kOff}));
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(lists, &Lists::GetCouplingEnabled)), (States{kOn, kOff, kOff}));
    EXPECT_EQ(Take<double>(Get(lists, &Lists::GetInterval)), (Reals{600e3, -1}));
}

TEST(EdgeGsmCarrierLists, Simulated) {
    Bench bench(kTrb, kSimulated);
    const auto lists = Select<IMervonEdgeGSMFrequencyCarrierLists>(bench);
    using Lists = IMervonEdgeGSMFrequencyCarrierLists;
    // Round brackets matter here: States(3, kOn) has three entries that are on, and Reals(15) has
    // fifteen zeros. With braces, Reals{15} would be one entry of value 15.
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(lists, &Lists::GetPowerPresent)), States(3, kOn));
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(lists, &Lists::GetCouplingEnabled)), States(3, kOn));
    EXPECT_EQ(Take<double>(Get(lists, &Lists::GetInterval)), Reals(15));
}

// ---- Replies

TEST(EdgeGsmSetup, RepliesAreRead) {
    Bench bench(kTrb);
    const auto frequency = Select<IMervonEdgeGSMFrequency>(bench);
    // The integer property has to accept exponent notation: 1.2E+2 becomes 120. The blanks around
    // MIX in the next reply must not prevent the match.
    bench.analyzer.Answer("SENS:CHAN:ARFC?", "1.2E+2");
    bench.analyzer.Answer("SENS:CHAN:BURS?", " MIX ");
    bench.analyzer.Answer("SENS:CHAN:SLOT:AUTO?", "ON");
    EXPECT_EQ(Get(frequency, &IMervonEdgeGSMFrequency::get_ARFCN), 120);
    EXPECT_EQ(Get(frequency, &IMervonEdgeGSMFrequency::get_BurstType), MervonEdgeGSMFrequencyBurstTypeMixed);
    // Starts as on so that the check after the failing call can tell that the driver has written
    // off into it.
    VARIANT_BOOL automatic = kOn;
    // The reply ON is no valid answer for this switch. The getter is called directly because its
    // failure code is what the test is after.
    EXPECT_EQ(frequency->get_TimeSlotAuto(&automatic), HResult(0x80047059));
    EXPECT_EQ(TakeErrorText(), "MervonEdgeGSM: Unexpected response from instrument.");
    EXPECT_EQ(automatic, kOff);

    // Some switches are read as numbers.
    const auto gating = Select<IMervonEdgeGSMGating>(bench);
    // A comparison with the text 1 would miss this reply; read as a number, +1.0 is on.
    bench.analyzer.Answer("SENS:SWE:EGAT:STAT?", "+1.0");
    EXPECT_TRUE(Get(gating, &IMervonEdgeGSMGating::get_Enabled));
    bench.analyzer.Answer("SENS:POWer:GAIN:BAND?", "FULL");
    EXPECT_EQ(Get(Select<IMervonEdgeGSMInputRF>(bench), &IMervonEdgeGSMInputRF::get_PreAmpBand),
              MervonEdgeGSMInputRFPreAmpBandFull);
}

// ---- Simulation

TEST(EdgeGsmSetup, SimulatedSettingsKeepWhatWasSet) {
    Bench bench(kTrb, kSimulated);
    const auto gating = Select<IMervonEdgeGSMGating>(bench);
    EXPECT_EQ(Get(gating, &IMervonEdgeGSMGating::get_MinFast), 0.0005);
    EXPECT_FALSE(Get(gating, &IMervonEdgeGSMGating::get_View));
    const auto level = Select<IMervonEdgeGSMLevel>(bench);
    // Simulation stores 30 as given and returns it. The live driver in the clipping test above
    // sends 24 for the same input.
    EXPECT_EQ(level->put_ElectronicAttenuation(30), S_OK);
    EXPECT_EQ(Get(level, &IMervonEdgeGSMLevel::get_ElectronicAttenuation), 30);
    // The preset comes after the reads, so this test says nothing about its effect on the stored
    // values.
    EXPECT_EQ(Select<IMervonEdgeGSMSystem>(bench)->UserPresetAllModes(), S_OK);
    EXPECT_EQ(bench.Sent(S_OK), "");
}

TEST(EdgeGsmSetup, IqInputExistsInSimulationAlone) {
    using Iq = IMervonEdgeGSMInputIQ;
    Bench simulated(kZcu, kSimulated);
    const auto iq = Select<Iq>(simulated);
    EXPECT_EQ(iq->put_IOffset(0.25), S_OK);
    EXPECT_EQ(iq->put_Impedance(MervonEdgeGSMInputIQImpedance600), S_OK);
    EXPECT_EQ(Get(iq, &Iq::get_IOffset), 0.25);
    EXPECT_EQ(Get(iq, &Iq::get_Impedance), MervonEdgeGSMInputIQImpedance600);
    EXPECT_EQ(Get(iq, &Iq::get_QOffset), 0);
}

TEST(EdgeGsmSetup, IqInputIsNotSupportedByInstruments) {
    Bench bench(kZcu);
    // Begins at 1 so that the 0 expected after the failure must have been written by the call.
    double value = 1;
    const auto iq = Select<IMervonEdgeGSMInputIQ>(bench);
    EXPECT_EQ(iq->get_MaxVoltage(&value), HResult(0x80047012));
    EXPECT_EQ(value, 0);
    EXPECT_EQ(bench.Sent(iq->put_Align(kOn)),
              "MervonEdgeGSM: Does not support this class-compliant feature: property put_Align.");
}

// ---- Refusals

TEST(EdgeGsmSetup, ValuesThatAFamilyDoesNotHave) {
    // Runs in both modes because simulation must refuse the same values as a real analyzer of this
    // family.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench hvk(kHvk, mode);
        // HSRate is valid on kTrb, where it is sent as HSR. Here the family rules it out, and the
        // message gives the enum value as the number 3.
        EXPECT_EQ(hvk.Sent(Select<IMervonEdgeGSMFrequency>(hvk)->put_BurstType(
                      MervonEdgeGSMFrequencyBurstTypeHSRate)),
                  "MervonEdgeGSM: Invalid value (3) for method put_BurstType, parameter val.");
        EXPECT_EQ(hvk.Sent(Select<IMervonEdgeGSMRadio>(hvk)->put_BTSType(MervonEdgeGSMRadioBTSTypeMicro1)),
                  "MervonEdgeGSM: Invalid value (3) for method put_BTSType, parameter val.");
        // In this case the whole property is absent on the family, so the text speaks of the model
        // and does not mention the value 5.
        EXPECT_EQ(hvk.Sent(Select<IMervonEdgeGSMRadio>(hvk)->put_PCL(5)),
                  "MervonEdgeGSM: Instrument model does not support this feature: put_PCL.");
    }
}

TEST(EdgeGsmSetup, ValuesOutsideTheirEnum) {
    Bench bench(kTrb);
    // A COM caller can put any integer into an enum parameter, so the casts imitate that. The
    // number has to be refused before a command is built from it.
    EXPECT_EQ(
        bench.Sent(Select<IMervonEdgeGSMInput>(bench)->put_Port(static_cast<MervonEdgeGSMInputPortEnum>(7))),
        "MervonEdgeGSM: Invalid value (7) for method put_Port, parameter val.");
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMDisplay>(bench)->put_Backlight(
                  static_cast<MervonEdgeGSMOnOffTypeEnum>(2))),
              "MervonEdgeGSM: Invalid value (2) for method put_Backlight, parameter val.");
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMLevel>(bench)->put_AttenuationOptimize(
                  static_cast<MervonEdgeGSMAttenuationOptimizeEnum>(3))),
              "MervonEdgeGSM: Invalid value (3) for method put_AttenuationOptimize, parameter val.");
}

// ---- System

TEST(EdgeGsmSystem, FileNameStaysOneString) {
    Bench bench(kTrb);
    const auto system = Select<IMervonEdgeGSMSystem>(bench);
    EXPECT_EQ(bench.Sent(system->PersistentPresetCurrentMode()), "INST:DEF");
    // The C++ literal holds one backslash, which is sent unchanged between the quotes. The
    // temporary Bstr lives until the end of the full expression, so its pointer stays valid during
    // the call.
    EXPECT_EQ(bench.Sent(system->ExportMeasurementResults(Bstr("C:\\r.csv").Get())),
              ":MMEM:STOR:RESults \"C:\\r.csv\"");
    // A quote inside the name is doubled, as SCPI strings require. Otherwise the string would end
    // after the a.
    EXPECT_EQ(bench.Sent(system->ExportMeasurementResults(Bstr("a\"b").Get())),
              ":MMEM:STOR:RESults \"a\"\"b\"");
    // By COM convention a null BSTR is an empty string, so it is sent as such and not refused like
    // a null output pointer.
    EXPECT_EQ(bench.Sent(system->ExportMeasurementResults(nullptr)), ":MMEM:STOR:RESults \"\"");
}

TEST(EdgeGsmSystem, PresetOfAllModesMayTakeLonger) {
    Bench bench(kTrb);
    // With the status query on, the driver sends *ESR? after a command and waits for the reply.
    // Without it there would be no wait for the timeout to act on.
    EXPECT_EQ(bench.Host<IIviDriverOperation>()->put_QueryInstrumentStatus(kOn), S_OK);
    const auto system = Select<IMervonEdgeGSMSystem>(bench);
    EXPECT_EQ(bench.Host<IMervonSystem>()->put_TimeoutMilliseconds(100), S_OK) << TakeErrorText();
    // The reply takes 300 ms against a timeout of 100 ms, so a call bound to the normal limit
    // cannot succeed.
    bench.analyzer.Answer("*ESR?", Late(std::chrono::milliseconds(300), "0"));
    EXPECT_EQ(bench.Sent(system->UserPresetAllModes()), "SYST:PRES:USER:ALL\n*ESR?");
    // The preset of one mode keeps the 100 ms limit and fails. The longer wait therefore belongs
    // to the preset of all modes and has not stayed behind as a changed timeout.
    EXPECT_TRUE(FAILED(system->PersistentPresetCurrentMode()));
}

}  // namespace
