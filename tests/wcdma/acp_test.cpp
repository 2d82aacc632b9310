// Adjacent channel power, from the configuration to the results.
#include "tests/wcdma/personality.h"

namespace {

using Acp = IMervonWCDMAACP;
using Carrier = IMervonWCDMAACPCarrier;
using CarrierLists = IMervonWCDMAACPCarrierCarrierLists;
using Offsets = IMervonWCDMAACPOffsetList;
using Bandwidths = IMervonWCDMAACPOffsetListBandwidth;
using Marker = IMervonWCDMAACPMarker;
using Sweep = IMervonWCDMAACPSweepCoupling;

using Reals = std::vector<double>;
using States = std::vector<VARIANT_BOOL>;
using Numbers = std::vector<int32_t>;

// Walks through one whole measurement on objects that all come from the same Acp: settings first,
// then the start, the results, a marker and the limit test. The argument of Sent is a call that
// has already run when Sent compares its messages, so each check sees what that call has added.
TEST(Acp, MeasuresFromSelectionToVerdict) {
    Bench bench(kTrb);
    const auto acp = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_ACP);
    const auto carrier = Get(acp, &Acp::get_Carrier);
    const auto offsets = Get(acp, &Acp::get_OffsetList);
    const auto traces = Get(acp, &Acp::get_Traces);
    const auto marker = Get(acp, &Acp::get_Marker);

    EXPECT_EQ(bench.Sent(acp->Configure()), "CONF:ACP");
    // The 1 in CARR1 and OFFS1 is the number of the radio device, which begins as the base
    // station.
    EXPECT_EQ(bench.Sent(carrier->put_Count(2)), ":ACP:CARR1:COUN 2");
    // Numbers go out without an exponent: 3.84e6 becomes 3840000.
    EXPECT_EQ(bench.Sent(Give(Get(carrier, &Carrier::get_CarrierLists),
                              &CarrierLists::ConfigureIntegrationBandwidth, Reals{3.84e6, 3.84e6})),
              ":ACP:CARR1:LIST:BAND 3840000,3840000");
    EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureFrequency, Reals{5e6, 10e6})),
              ":ACP:OFFS1:LIST 5000000,10000000");
    EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureRelativeLimitCarrier, Reals{-44.2, -49.2})),
              ":ACP:OFFS1:LIST:RCAR -44.2,-49.2");
    EXPECT_EQ(bench.Sent(Get(acp, &Acp::get_Average)->put_Count(10)), "SENS:ACP:AVER:COUN 10");
    EXPECT_EQ(bench.Sent(acp->put_LimitTestEnabled(kOn)), "CALC:ACP:LIM:STAT 1");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:ACP");

    const Reals powers{-10.25, -55.5, -55.75, -60, -60.5};
    // The answer has to be in place before Fetch asks for it. It is a binary block of doubles, so
    // the powers come back exactly and can be compared with ==.
    bench.analyzer.Answer("FETC:ACP1?", RealBlock(powers));
    const auto results = Get(traces, &IMervonWCDMAACPTraces::get_Item, Bstr("Results").Get());
    EXPECT_EQ(Take<double>(Get(results, &IMervonWCDMAACPTrace::Fetch)), powers);

    EXPECT_EQ(marker->put_ActiveMarker(12), S_OK);
    // Choosing a marker sends nothing. What is thrown away here is left from Fetch and would
    // otherwise stand in front of the search command.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeNextPeakRight)),
              "CALC:ACP:MARK12:MAX:RIGH");
    bench.analyzer.Answer(":CALC:ACP:MARK12:X?", "2.1124E+9");
    bench.analyzer.Answer(":CALC:ACP:MARK12:Y?", "-55.5");
    double position = 0, amplitude = 0;
    // One Query makes two messages, position before amplitude, and both carry the active marker's
    // number, 12.
    EXPECT_EQ(bench.Sent(marker->Query(&position, &amplitude)), ":CALC:ACP:MARK12:X?\n:CALC:ACP:MARK12:Y?");
    EXPECT_EQ(position, 2.1124e9);
    EXPECT_EQ(amplitude, -55.5);

    // The verdict is asked for under a header without ACP in it, and "1" means that the limit test
    // failed.
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "1");
    EXPECT_TRUE(Get(acp, &Acp::get_LimitFail));
}

// An object keeps working after another personality has been selected. Settings do not switch the
// analyzer back, while getting the traces does.
TEST(Acp, OnlyTheTracesNeedTheActivePersonality) {
    Bench bench(kHvk);
    const auto acp = Select<Acp>(bench);
    bench.Select<IUnknown>("EdgeGSM");
    Get(acp, &Acp::get_OffsetFilter);
    // Sent with a plain S_OK makes no call of its own. It only shows what the lines before have
    // sent, here nothing, and must stand before get_Traces to tell the two getters apart.
    EXPECT_EQ(bench.Sent(S_OK), "");
    Get(acp, &Acp::get_Traces);
    // The driver first asks which personality is active and selects WCDMA only after that answer.
    EXPECT_EQ(bench.Sent(S_OK), "INST:SEL?\nINST:SEL WCDMA");
}

// ---- Settings

TEST(Acp, SomeSettingsAreSentDifferentlyToEachFamily) {
    // Three families side by side, since the same property can differ in its header, its keyword
    // or both.
    Bench trb(kTrb), hvk(kHvk), zcu(kZcu);
    struct Case {
        // Takes the bench as a parameter, so that one case can run on two analyzers, each with
        // objects of its own.
        std::function<HRESULT(Bench&)> put;
        std::string trb, hvk;
    };
    // The average detector shows both differences: AVER on the first family, AAV under a longer
    // header on the second. External1 is EXT1 on one and EXT on the other. The 5 given as a truth
    // value goes out as 1, for whatever is not zero counts as true.
    const Case cases[] = {
        {[](Bench& bench) { return Select<Acp>(bench)->put_DetectorType(MervonWCDMADetectorTypeAverage); },
         "SENS:ACP:DET:FUNC AVER", ":SENS:ACP:SWE:DET:FUNC AAV"},
        {[](Bench& bench) {
             return Select<Acp>(bench)->put_TriggerSource(MervonWCDMATriggerSourceExternal1);
         },
         "TRIG:ACP:SEQ:SOUR EXT1", ":SENS:ACP:TRIG:SOUR EXT"},
        {[](Bench& bench) { return Select<Sweep>(bench)->put_ResolutionBandwidth(3000); },
         "SENS:ACP:BAND:RES 3000", ":SENS:ACP:SWE:BAND:RES 3000"},
        {[](Bench& bench) { return Select<Sweep>(bench)->put_ResolutionBandwidthAuto(5); },
         "SENS:ACP:BAND:RES:AUTO 1", ":SENS:ACP:SWE:BAND:RES:AUTO 1"},
        {[](Bench& bench) { return Select<Sweep>(bench)->put_Detector(MervonWCDMADetectorTypePeak); },
         "SENS:ACPR:SWE:DET:FUNC POS", "SENS:ACP:SWE:DET:FUNC POS"},
    };
    for (const Case& expected : cases) {
        EXPECT_EQ(trb.Sent(expected.put(trb)), expected.trb);
        EXPECT_EQ(hvk.Sent(expected.put(hvk)), expected.hvk);
    }
    // The IF trigger exists on this family, whereas kTrb refuses the same value in
    // ValuesThatTheAnalyzerLacksAreRefused.
    EXPECT_EQ(zcu.Sent(Select<Acp>(zcu)->put_TriggerSource(MervonWCDMATriggerSourceIF)),
              ":SENS:ACP:TRIG:SOUR IF");

    // Reading accepts more than writing sends: EXT is understood as External1, although this
    // family is sent EXT1.
    trb.analyzer.Answer("TRIG:ACP:SEQ:SOUR?", "EXT");
    trb.analyzer.Answer("SENS:ACP:DET:FUNC?", "AVER");
    EXPECT_EQ(Get(Select<Acp>(trb), &Acp::get_TriggerSource), MervonWCDMATriggerSourceExternal1);
    EXPECT_EQ(Get(Select<Acp>(trb), &Acp::get_DetectorType), MervonWCDMADetectorTypeAverage);
    // This family is sent AAV for the average, and AVER is no answer it can give. The getter is
    // called directly here because its error code is what counts.
    hvk.analyzer.Answer(":SENS:ACP:SWE:DET:FUNC?", "AVER");
    MervonWCDMADetectorTypeEnum detector{};
    EXPECT_EQ(Select<Acp>(hvk)->get_DetectorType(&detector), kUnexpectedResponse);
}

// One family only, for settings whose text is worth pinning: keywords that do not follow from the
// enum's name, number formats and quoting.
TEST(Acp, SendsWhatTheAnalyzerUnderstands) {
    Bench bench(kTrb);
    const auto acp = Select<Acp>(bench);
    EXPECT_EQ(bench.Sent(acp->ConfigureNoPreset()), "CONF:ACP:NDEF");
    EXPECT_EQ(bench.Sent(acp->put_MeasurementType(MervonWCDMAMeasurementTypeTotalPowerReference)),
              "SENS:ACP:TYPE TPR");
    // The keyword ends in R: IBWR here, while the method list of the carriers uses IBW and RRC.
    EXPECT_EQ(bench.Sent(acp->put_MeasurementMethod(MervonWCDMAACPMeasurementMethodFilteredIBW)),
              "SENS:ACP:METH IBWR");
    EXPECT_EQ(bench.Sent(acp->put_NoiseCorrectionEnabled(kOn)), "SENS:ACP:CORR:NOISE:AUTO 1");
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMAACPFrequency>(bench)->put_Span(1.5e6)),
              "SENS:ACP:FREQ:SPAN 1500000");
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMAACPOffsetFilter>(bench)->put_Alpha(0.22)),
              "SENS:ACP:FILT:RRC:ALPH 0.22");
    EXPECT_EQ(bench.Sent(Select<Sweep>(bench)->put_SweepTimeAutoRule(MervonWCDMASweepTimeAutoRuleAccuracy)),
              "SENS:ACP:SWE:TIME:AUTO:RUL ACC");
    // A number outside of the enum has no keyword. The call still succeeds, and the message ends
    // with the blank after the header.
    EXPECT_EQ(bench.Sent(Select<Sweep>(bench)->put_BandwidthShape(MervonWCDMABandwidthShapeEnum{7})),
              "SENS:ACP:BAND:SHAP ");
    // Quotes within a title are doubled and the whole is put in quotes, so Run "5" travels as "Run
    // ""5""".
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMAACPDisplay>(bench)->put_Title(Bstr("Run \"5\"").Get())),
              ":DISP:ACP:ANN:TITL:DATA \"Run \"\"5\"\"\"");
    EXPECT_EQ(bench.Sent(Select<IMervonWCDMAACPDisplayWindowY>(bench)->put_Reference(-20)),
              "DISP:ACP:VIEW:WIND:TRAC:Y:SCAL:RLEV -20");
}

// The number of the active marker is kept in the driver and goes into the commands that concern
// one marker. Those for all markers, such as COUP and AOFF, carry none.
TEST(Acp, MarkersShareTheActiveNumber) {
    Bench bench(kTrb);
    const auto marker = Select<Marker>(bench);
    EXPECT_EQ(bench.Sent(marker->put_Type(MervonWCDMAMarkerTypeDelta)), ":CALC:ACP:MARK1:MODE DELT");
    // Sends nothing, but turns MARK1 into MARK3 in the commands that follow.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(3)), "");
    EXPECT_EQ(bench.Sent(marker->put_DeltaReference(2)), ":CALC:ACP:MARK3:REF 2");
    EXPECT_EQ(bench.Sent(marker->put_CoupleEnabled(kOn)), "CALC:ACP:MARK:COUP:STAT 1");
    EXPECT_EQ(bench.Sent(marker->DisableAll()), "CALC:ACP:MARK:AOFF");
    // The number 6 is no search type. The command goes out and ends at the colon where the keyword
    // would stand.
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeEnum{6})), "CALC:ACP:MARK3:");
    // Only reading is strict about truth: "2" gives false, whereas a client's 5 is sent as 1.
    bench.analyzer.Answer(":CALC:ACP:MARK3:STAT?", "2");
    bench.analyzer.Answer(":CALC:ACP:MARK3:MODE?", "OFF");
    EXPECT_FALSE(Get(marker, &Marker::get_Enabled));
    EXPECT_EQ(Get(marker, &Marker::get_Type), MervonWCDMAMarkerTypeOff);
}

// ---- Lists, and what else base stations and mobile stations have of their own

TEST(Acp, ListsGoOutAndComeBackForBothDevices) {
    // Sends each kind of list and reads it back, once as base station and once as mobile station.
    // The three objects are fetched before the loop and serve both rounds, so the device number
    // must be looked up at each call and not when an object is made.
    Bench bench(kTrb);
    const auto carriers = Select<CarrierLists>(bench);
    const auto offsets = Select<Offsets>(bench);
    const auto bandwidths = Select<Bandwidths>(bench);
    // The text n is both the number expected in the commands and what chooses the device: 1 for
    // the base station, 2 for the mobile station.
    for (const std::string n : {"1", "2"}) {
        const auto device = n == "1" ? MervonWCDMARadioDeviceBTS : MervonWCDMARadioDeviceMS;
        EXPECT_EQ(Select<IMervonWCDMARadio>(bench)->put_Device(device), S_OK);
        // Drops what the change of device has sent, so that the next check begins with an empty
        // record.
        bench.analyzer.TakeReceived();

        EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureRelativeLimitPSD, Reals{-44.2, 1e6})),
                  ":ACP:OFFS" + n + ":LIST:RPSD -44.2,1000000");
        // The last state, 5, is neither kOn nor kOff and goes out as 1.
        EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureEnabled, States{kOn, kOff, 5})),
                  ":ACP:OFFS" + n + ":LIST:STAT 1,0,1");
        // Each keyword brings its own leading blank. After the header that makes two blanks, and
        // one follows each comma: 0 and 3 become "  ABS, REL". Lists of numbers have no such
        // blanks.
        EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureTest, Numbers{0, 3})),
                  ":ACP:OFFS" + n + ":LIST:TEST  ABS, REL");
        EXPECT_EQ(bench.Sent(Give(bandwidths, &Bandwidths::ConfigureShape, Numbers{1, 0})),
                  ":ACP:OFFS" + n + ":LIST:BAND:SHAP  FLAT, GAUS");
        EXPECT_EQ(bench.Sent(Give(bandwidths, &Bandwidths::ConfigureType, Numbers{1})),
                  ":ACP:OFFS" + n + ":LIST:BAND:TYPE  DB6");
        EXPECT_EQ(bench.Sent(Give(carriers, &CarrierLists::ConfigureMethod, Numbers{0, 1, 0})),
                  ":ACP:CARR" + n + ":LIST:METH  IBW, RRC, IBW");
        // Here 0 stands for YES and 1 for NO, the reverse of a truth value.
        EXPECT_EQ(bench.Sent(Give(carriers, &CarrierLists::ConfigurePresent, Numbers{0, 1})),
                  ":ACP:CARR" + n + ":LIST:PPR  YES, NO");

        // Answers come in the analyzer's own format, with signs and exponents: "-4.42E+1" must
        // read as -44.2.
        bench.analyzer.Answer(":ACP:OFFS" + n + ":LIST:RPSD?", "-4.42E+1,+1.0E+6");
        bench.analyzer.Answer(":ACP:OFFS" + n + ":LIST:STAT?", "1,0,2");
        // NONE is a valid answer and reads as 0, the same number as the first keyword.
        // "ABS,NONE,OR" therefore gives 0, 0, 2, and what was NONE can't be told from ABS
        // afterwards.
        bench.analyzer.Answer(":ACP:OFFS" + n + ":LIST:TEST?", "ABS,NONE,OR");
        bench.analyzer.Answer(":ACP:OFFS" + n + ":LIST:BAND:SHAP?", "FLAT,NONE");
        bench.analyzer.Answer(":ACP:OFFS" + n + ":LIST:BAND:TYPE?", "DB6,NONE");
        bench.analyzer.Answer(":ACP:CARR" + n + ":LIST:METH?", "IBW,RRC,NONE");
        bench.analyzer.Answer(":ACP:CARR" + n + ":LIST:PPR?", "NONE,NO");
        EXPECT_EQ(Take<double>(Get(offsets, &Offsets::QueryRelativeLimitPSD)), (Reals{-44.2, 1e6}));
        // The "2" in the answer reads as off, as it does for single values.
        EXPECT_EQ(Take<VARIANT_BOOL>(Get(offsets, &Offsets::QueryEnabled)), (States{kOn, kOff, kOff}));
        EXPECT_EQ(Take<int32_t>(Get(offsets, &Offsets::QueryTest)), (Numbers{0, 0, 2}));
        EXPECT_EQ(Take<int32_t>(Get(bandwidths, &Bandwidths::QueryShape)), (Numbers{1, 0}));
        EXPECT_EQ(Take<int32_t>(Get(bandwidths, &Bandwidths::QueryType)), (Numbers{1, 0}));
        EXPECT_EQ(Take<int32_t>(Get(carriers, &CarrierLists::QueryMethod)), (Numbers{0, 1, 0}));
        EXPECT_EQ(Take<int32_t>(Get(carriers, &CarrierLists::QueryPresent)), (Numbers{0, 1}));
    }
}

// Covers both directions: lists that fail before anything is sent, and an answer with a word that
// no keyword matches.
TEST(Acp, ListsThatCannotBeSentOrUnderstoodAreRefused) {
    Bench bench(kTrb);
    const auto offsets = Select<Offsets>(bench);
    const auto carriers = Select<CarrierLists>(bench);
    // Serves first as an array that is missing, then as the output of a query, which has to leave
    // it null.
    SAFEARRAY* none = nullptr;
    // There are two ways to pass nothing: a pointer to a null array, as here, and a null pointer
    // in its place, as in the next check. Both get the same message, and Sent shows the error text
    // of a refused call.
    EXPECT_EQ(bench.Sent(offsets->ConfigureAbsoluteLimit(&none)),
              "MervonWCDMA: Null pointer passed for method ConfigureAbsoluteLimit, parameter Offset.");
    EXPECT_EQ(bench.Sent(carriers->ConfigureAuto(nullptr)),
              "MervonWCDMA: Null pointer passed for method ConfigureAuto, parameter Parameter1.");
    // An empty list is refused, and so is one whose elements have the wrong type, such as integers
    // for frequencies.
    EXPECT_EQ(Give(offsets, &Offsets::ConfigureTest, Numbers{}), E_INVALIDARG);
    EXPECT_EQ(Give(offsets, &Offsets::ConfigureFrequency, Numbers{5}), E_INVALIDARG);
    // Confirms that neither refused list has left a partial command behind.
    EXPECT_EQ(bench.Sent(S_OK), "");

    // One unknown word spoils the whole answer. The YES before it is not handed out, and the
    // output stays null, so the client has nothing to free.
    bench.analyzer.Answer(":ACP:CARR1:LIST:PPR?", "YES,MAYBE");
    EXPECT_EQ(carriers->QueryPresent(&none), kUnexpectedResponse);
    EXPECT_EQ(none, nullptr);
}

// The simulation does not keep lists. Queries give the same arrays whatever was configured, and
// the check for null that the live driver makes is left out.
TEST(Acp, SimulatedListsAreFixed) {
    Bench bench(kTrb, kSimulated);
    const auto offsets = Select<Offsets>(bench);
    const auto carriers = Select<CarrierLists>(bench);
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(offsets->ConfigureTest(&none), S_OK);
    EXPECT_EQ(Give(offsets, &Offsets::ConfigureFrequency, Reals{5e6}), S_OK);
    // Three zeros, in parentheses a length and not a value, although one frequency was configured
    // just before. Numbers(20) below is likewise twenty zeros.
    EXPECT_EQ(Take<double>(Get(offsets, &Offsets::QueryFrequency)), Reals(3));
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(carriers, &CarrierLists::QueryAuto)), (States{kOn, kOn, kOn}));
    EXPECT_EQ(Take<int32_t>(Get(offsets, &Offsets::QueryTest)), Numbers(20));
}

// The device number is state of the driver that Radio changes and Reset sets back. It shows in the
// command as CARR1 or CARR2.
TEST(Acp, DeviceNumberBeginsAndResetsToTheBaseStation) {
    Bench bench(kTrb);
    const auto carrier = Select<Carrier>(bench);
    EXPECT_EQ(bench.Sent(carrier->put_ReferenceLevel(-10.25)), ":ACP:CARR1 -10.25");
    EXPECT_EQ(Select<IMervonWCDMARadio>(bench)->put_Device(MervonWCDMARadioDeviceMS), S_OK);
    bench.analyzer.TakeReceived();
    // The same carrier object now sends the new number, with no need to fetch it again.
    EXPECT_EQ(bench.Sent(carrier->put_ReferenceLevelAuto(kOff)), ":ACP:CARR2:AUTO 0");
    bench.analyzer.Answer(":ACP:CARR2:RCAR:AUTO?", "2");
    EXPECT_FALSE(Get(carrier, &Carrier::get_ReferenceNumberAuto));

    // Reset waits for the answer to *OPC?, so it must be ready before the call.
    bench.analyzer.Answer("*RST;*OPC?", "1");
    EXPECT_EQ(bench.Host<IIviDriverUtility>()->Reset(), S_OK);
    const auto again = Select<Carrier>(bench);
    // Back to 1 without a call to put_Device, which shows that Reset restored the base station.
    EXPECT_EQ(bench.Sent(again->put_CPSD(-70)), ":ACP:CARR1:CPSD -70");

    Bench hvk(kHvk);
    EXPECT_EQ(Select<IMervonWCDMARadio>(hvk)->put_Device(MervonWCDMARadioDeviceMS), S_OK);
    hvk.analyzer.TakeReceived();
    // On this family the number follows BAND instead of CARR or OFFS.
    EXPECT_EQ(hvk.Sent(Select<Acp>(hvk)->put_IntegrationBandwidth(3.84e6)), "ACP:BAND2:INT 3840000");
}

// ---- Simulated values and refusals

TEST(Acp, SimulatedValuesThatAreNotZero) {
    // Reads the values that a simulated driver begins with. They have to be read before anything
    // is set, because single settings, unlike lists, keep what the client puts.
    Bench bench(kTrb, kSimulated);
    const auto acp = Select<Acp>(bench);
    const auto sweep = Select<Sweep>(bench);
    EXPECT_EQ(Get(acp, &Acp::get_DetectorType), MervonWCDMADetectorTypeAverage);
    EXPECT_EQ(Get(acp, &Acp::get_TriggerSource), MervonWCDMATriggerSourceImmediate);
    EXPECT_EQ(Get(Select<IMervonWCDMAACPFrequency>(bench), &IMervonWCDMAACPFrequency::get_Span), 5e7);
    EXPECT_EQ(Get(Select<IMervonWCDMAACPOffsetFilter>(bench), &IMervonWCDMAACPOffsetFilter::get_Alpha), 0.22);
    EXPECT_EQ(Get(Select<Carrier>(bench), &Carrier::get_Count), 1);
    EXPECT_TRUE(Get(Select<Carrier>(bench), &Carrier::get_ReferenceLevelAuto));
    EXPECT_EQ(Get(Select<IMervonWCDMAACPDisplay>(bench), &IMervonWCDMAACPDisplay::get_Title), "ACP");
    EXPECT_TRUE(Get(Select<IMervonWCDMAACPDisplay>(bench), &IMervonWCDMAACPDisplay::get_BarGraphEnabled));
    EXPECT_EQ(Get(Select<IMervonWCDMAACPDisplayWindowY>(bench), &IMervonWCDMAACPDisplayWindowY::get_Scale),
              10);
    // These defaults belong to this measurement: channel power begins with 180000 here, though its
    // sweep time and number of points are the same.
    EXPECT_EQ(Get(sweep, &Sweep::get_ResolutionBandwidth), 470000);
    EXPECT_EQ(Get(sweep, &Sweep::get_VideoBandwidth), 5e6);
    EXPECT_EQ(Get(sweep, &Sweep::get_SweepPoints), 1001);
    EXPECT_EQ(Get(sweep, &Sweep::get_SweepTime), 0.00473);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_ActiveMarker), 1);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_Count), 12);
}

// Two kinds of refusal have different texts. A value known to the interface but not to the
// analyzer is named as unsupported; one outside of the accepted range is reported by its number.
TEST(Acp, ValuesThatTheAnalyzerLacksAreRefused) {
    // The two blanks before "(enumeration)" are part of the message. What follows names the value,
    // the parameter and the method.
    const std::string notSupported =
        "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value ";
    Bench bench(kTrb);
    const auto acp = Select<Acp>(bench);
    const auto marker = Select<Marker>(bench);
    // This text calls the method DetectorType, while the one for invalid values has put_ in front,
    // as in put_ActiveMarker.
    EXPECT_EQ(bench.Sent(acp->put_DetectorType(MervonWCDMADetectorTypeOff)),
              notSupported +
                  "MervonWCDMADetectorTypeOff passed as the value for parameter val in method "
                  "DetectorType.");
    EXPECT_EQ(bench.Sent(Select<Sweep>(bench)->put_Detector(MervonWCDMADetectorTypeOff)),
              notSupported +
                  "MervonWCDMADetectorTypeOff passed as the value for parameter val in method Detector.");
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypePeakToPeak)),
              notSupported +
                  "MervonWCDMAMarkerSearchTypePeakToPeak passed as the value for parameter "
                  "SearchType in method Search.");
    // The first number past the end, as there are 12 markers.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(13)),
              "MervonWCDMA: Invalid value (13) for method put_ActiveMarker, parameter val.");
    EXPECT_EQ(bench.Sent(acp->put_TriggerSource(MervonWCDMATriggerSourceIF)),
              "MervonWCDMA: Invalid value (7) for method put_TriggerSource, parameter val.");

    // The simulation knows only what the whole family lacks.
    Bench simulated(kTrb, kSimulated), hvk(kHvk, kSimulated);
    // Live, this same value was refused above. Here it is accepted and, as the next line shows,
    // kept.
    EXPECT_EQ(Select<Acp>(simulated)->put_DetectorType(MervonWCDMADetectorTypeOff), S_OK);
    EXPECT_EQ(Get(Select<Acp>(simulated), &Acp::get_DetectorType), MervonWCDMADetectorTypeOff);
    EXPECT_EQ(Select<Marker>(simulated)->Search(MervonWCDMAMarkerSearchTypePeakToPeak), S_OK);
    // Being simulated does not help here, as this family has no normal detector at all.
    EXPECT_EQ(hvk.Sent(Select<Acp>(hvk)->put_DetectorType(MervonWCDMADetectorTypeNormal)),
              "MervonWCDMA: Invalid value (0) for method put_DetectorType, parameter val.");
}

// A member that a family lacks is refused alike in both modes, unlike the single values above,
// which the simulation may let through.
TEST(Acp, MembersThatAFamilyDoesNotHave) {
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode), zcu(kZcu, mode);
        // Only places for the getters below to write to; what they hold afterwards is not looked
        // at.
        ComPtr<Carrier> carrier;
        ComPtr<IMervonWCDMAACPOffsetFilter> filter;
        ComPtr<Bandwidths> bandwidths;
        // The calls run in the order of the list, so a position in it identifies a call.
        const HRESULT refused[] = {
            Select<Acp>(trb)->put_IntegrationBandwidth(1),
            Select<Acp>(trb)->put_View(MervonWCDMAACPViewSpectrum),
            Select<Sweep>(trb)->put_Type(MervonWCDMAACPSweepTypeFast),
            Select<Acp>(hvk)->get_Carrier(carrier.Out()),
            Select<Acp>(hvk)->ConfigureNoPreset(),
            Select<Sweep>(hvk)->put_SweepPoints(1),
            Give(Select<Bandwidths>(hvk), &Bandwidths::ConfigureResolution, Reals{1}),
            Select<Acp>(zcu)->get_OffsetFilter(filter.Out()),
            Select<Offsets>(zcu)->get_Bandwidth(bandwidths.Out()),
            Select<Acp>(zcu)->put_LimitTestEnabled(kOn),
            Select<IMervonWCDMAACPFrequency>(zcu)->put_Span(1),
        };
        // Prints the position of a call that was not refused: 3 is get_Carrier on kHvk. The loop
        // needs the reference, since a copy would have an address outside of the array.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
    }
}

}  // namespace
