/*
 * Tests the output RF spectrum interfaces in both variants, mostly by the exact command text.
 * Select fetches an interface from a bench, Give passes a vector to a method as an array, Take
 * turns a returned array into a vector, and Sent returns the commands logged so far with any error
 * text. Templates run the same calls over several interfaces, so the expected strings show where
 * variants and families differ. The log of a bench lasts for the whole test, hence the
 * TakeReceived calls before some checks. Answers must be queued before the query that needs them.
 */
#include "tests/edgegsm/personality.h"

// The measurement exists for GSM and for EDGE signals. Both have the same members, yet their commands differ
// in more than one word.

namespace {

using Gsm = IMervonEdgeGSMOutputRFSpectrum;
using GsmAverage = IMervonEdgeGSMOutputRFSpectrumAverage;
using GsmBandwidth = IMervonEdgeGSMOutputRFSpectrumBandwidth;
using GsmDisplay = IMervonEdgeGSMOutputRFSpectrumDisplay;
using GsmLists = IMervonEdgeGSMOutputRFSpectrumOffsetLists;
using GsmMarker = IMervonEdgeGSMOutputRFSpectrumMarker;
using GsmModulation = IMervonEdgeGSMOutputRFSpectrumOffsetListsModulation;
using GsmRefPower = IMervonEdgeGSMOutputRFSpectrumRefPower;
using GsmSwitching = IMervonEdgeGSMOutputRFSpectrumOffsetListsSwitching;
using GsmTraces = IMervonEdgeGSMOutputRFSpectrumTraces;
using GsmWindowY = IMervonEdgeGSMOutputRFSpectrumDisplayWindowY;

using Edge = IMervonEdgeGSMEdgeOutputRFSpectrum;
using EdgeAverage = IMervonEdgeGSMEdgeOutputRFSpectrumAverage;
using EdgeBandwidth = IMervonEdgeGSMEdgeOutputRFSpectrumBandwidth;
using EdgeDetector = IMervonEdgeGSMEdgeOutputRFSpectrumDetector;
using EdgeDisplay = IMervonEdgeGSMEdgeOutputRFSpectrumDisplay;
using EdgeLists = IMervonEdgeGSMEdgeOutputRFSpectrumOffsetLists;
using EdgeMarker = IMervonEdgeGSMEdgeOutputRFSpectrumMarker;
using EdgeModulation = IMervonEdgeGSMEdgeOutputRFSpectrumOffsetListsModulation;
using EdgeRefPower = IMervonEdgeGSMEdgeOutputRFSpectrumRefPower;
using EdgeSwitching = IMervonEdgeGSMEdgeOutputRFSpectrumOffsetListsSwitching;
using EdgeTraces = IMervonEdgeGSMEdgeOutputRFSpectrumTraces;
using EdgeWindowX = IMervonEdgeGSMEdgeOutputRFSpectrumDisplayWindowX;

using Reals = std::vector<double>;
using Numbers = std::vector<int32_t>;
using States = std::vector<VARIANT_BOOL>;

// Returned when an answer cannot be interpreted. The literal does not fit a signed 32-bit HRESULT,
// so it needs the cast.
constexpr HRESULT kUnexpectedResponse = static_cast<HRESULT>(0x80047059);

// Runs the GSM variant through a whole measurement, from setup over offsets, trace and marker to
// the verdict, with interfaces reached from their parents.
TEST(OutputRFSpectrum, MeasuresFromSetupToVerdict) {
    Bench bench(kTrb);
    const auto spectrum = Get(Select<IMervonEdgeGSM>(bench), &IMervonEdgeGSM::get_OutputRFSpectrum);
    const auto lists = Get(spectrum, &Gsm::get_OffsetLists);
    const auto modulation = Get(lists, &GsmLists::get_Modulation);
    const auto traces = Get(spectrum, &Gsm::get_Traces);
    const auto marker = Get(spectrum, &Gsm::get_Marker);

    EXPECT_EQ(bench.Sent(spectrum->Configure()), "CONF:ORFS");
    EXPECT_EQ(bench.Sent(Get(spectrum, &Gsm::get_Average)->put_Count(20)), "SENS:ORFS:AVER:COUN 20");
    // The custom list is selected before its frequencies are sent, as a program with its own
    // offsets would do.
    EXPECT_EQ(bench.Sent(lists->put_Select(MervonEdgeGSMOutputRFSpectrumOffsetListsSelectCustom)),
              "SENS:ORFS:LIST:SEL CUST");
    // The whole array becomes one command, joined by commas without blanks, and 200e3 is written
    // as 200000.
    EXPECT_EQ(bench.Sent(Give(modulation, &GsmModulation::ConfigureFrequency, Reals{0, 200e3, 250e3})),
              ":SENS:ORFS:LIST:MOD:FREQ 0,200000,250000");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:ORFS");

    // The trace name is translated into the number 4 of the query. Both values must arrive
    // unchanged and in order.
    bench.analyzer.Answer("FETC:ORFS4?", RealBlock({-35.5, -71.25}));
    const auto trace = Get(traces, &GsmTraces::get_Item, Bstr("SpectrumModulation").Get());
    EXPECT_EQ(Take<double>(Get(trace, &IMervonEdgeGSMOutputRFSpectrumTrace::Fetch)), (Reals{-35.5, -71.25}));

    // Sets the number that the two marker queries below must contain.
    EXPECT_EQ(marker->put_ActiveMarker(3), S_OK);
    bench.analyzer.Answer("CALC:ORFS:MARK3:Y?", "-71.25");
    bench.analyzer.Answer("CALC:ORFS:MARK3:X?", "250000");
    // Amplitude is read from the Y query and position from the X query, whichever order the
    // parameters have.
    double position = 0, amplitude = 0;
    EXPECT_EQ(marker->Query(&position, &amplitude), S_OK);
    EXPECT_EQ(position, 250e3);
    EXPECT_EQ(amplitude, -71.25);

    bench.analyzer.Answer("CALC:CLIM:FAIL?", "1");
    EXPECT_TRUE(Get(spectrum, &Gsm::get_LimitFail));
}

// Takes single settings from both variants and checks their text. Leading colons, doubled blanks
// and mixed abbreviations are part of the expectation, so a command builder shared by the variants
// has to reproduce them.
TEST(OutputRFSpectrum, SendsWhatTheAnalyzerUnderstands) {
    Bench bench(kTrb);
    EXPECT_EQ(bench.Sent(Select<Edge>(bench)->ConfigureNoPreset()), "CONF:EORF:NDEF");
    EXPECT_EQ(bench.Sent(Select<Edge>(bench)->put_DirectTimeBreakFrequency(0.1)), ":SENS:EORF:BFR 0.1");
    EXPECT_EQ(bench.Sent(Select<Gsm>(bench)->put_OffsetFrequency(2.5e6)), "SENS:ORFS:OFR 2500000");
    EXPECT_EQ(bench.Sent(Select<Edge>(bench)->put_Measure(MervonEdgeGSMOutputRFSpectrumMeasureSwept)),
              "SENS:EORF:MEAS SWEP");
    EXPECT_EQ(bench.Sent(Select<Gsm>(bench)->put_Measure(MervonEdgeGSMOutputRFSpectrumMeasureEnum{7})),
              "SENS:ORFS:MEAS ");
    EXPECT_EQ(bench.Sent(Select<Gsm>(bench)->put_ModulationMethod(
                  MervonEdgeGSMOutputRFSpectrumModulationMethodSweep)),
              ":SENS:ORFS:TYPE:MOD:METH SWE");
    // Measuring both spectra has a word of its own, MSW, not a combination of two.
    EXPECT_EQ(bench.Sent(Select<Edge>(bench)->put_Type(MervonEdgeGSMOutputRFSpectrumTypeBoth)),
              "SENS:EORF:TYPE MSW");
    EXPECT_EQ(bench.Sent(Select<Gsm>(bench)->put_RefCarrierType(
                  MervonEdgeGSMOutputRFSpectrumRefCarrierTypeMaxPwrCarrier)),
              "SENS:ORFS:CARR:PREF:TYPE MAX");
    // Any nonzero state counts as on: the 5 goes out as 1, not as 5.
    EXPECT_EQ(bench.Sent(Select<Edge>(bench)->put_WidebandNoiseEnabled(5)), "SENS:EORF:WBN 1");
    // The same setting starts with a colon for EDGE and without one for GSM, as the next line
    // shows.
    EXPECT_EQ(bench.Sent(Select<EdgeAverage>(bench)->put_Enabled(kOn)), ":SENS:EORF:AVER:STAT 1");
    EXPECT_EQ(bench.Sent(Select<GsmAverage>(bench)->put_Enabled(kOn)), "SENS:ORFS:AVER:STAT 1");
    EXPECT_EQ(bench.Sent(
                  Select<GsmAverage>(bench)->put_ModulationType(MervonEdgeGSMOutputRFSpectrumAverageTypeRms)),
              ":SENS:ORFS:AVER:MOD:TYPE RMS");
    // This bandwidth lies one level deeper, below IM, unlike the close and far offsets tested
    // further down.
    EXPECT_EQ(bench.Sent(Select<EdgeBandwidth>(bench)->put_ModulationFar2(0.5)),
              "SENS:EORF:BAND:RES:MOD:OFFS:IM:FAR2 0.5");
    EXPECT_EQ(bench.Sent(Select<EdgeDetector>(bench)->put_Type(
                  MervonEdgeGSMEdgeOutputRFSpectrumDetectorTypePositive)),
              "SENS:EORF:DET:FUNC POS");
    // Two blanks stand before the value here. The switching power below has one.
    EXPECT_EQ(bench.Sent(Select<EdgeRefPower>(bench)->put_Modulation(-10.5)), "SENS:EORF:MOD:RPOW  -10.5");
    EXPECT_EQ(bench.Sent(Select<GsmRefPower>(bench)->put_ModulationAutoEnabled(kOn)),
              "SENS:ORFS:MOD:RPOW:AUTO  1");
    EXPECT_EQ(bench.Sent(Select<GsmRefPower>(bench)->put_Switching(0)), "SENS:ORFS:SWIT:RPOW 0");
    // The count is passed on as given, the sign included.
    EXPECT_EQ(
        bench.Sent(Select<IMervonEdgeGSMEdgeOutputRFSpectrumSingleOffsetRefAverage>(bench)->put_Count(-1)),
        "SENS:EORF:REF:AVER:COUN -1");
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMEdgeOutputRFSpectrumTrigger>(bench)->put_Source(
                  MervonEdgeGSMEdgeOutputRFSpectrumTriggerSourceVideo)),
              "TRIG:EORF:SOUR VID");
    EXPECT_EQ(bench.Sent(Select<EdgeLists>(bench)->put_Select(
                  MervonEdgeGSMOutputRFSpectrumOffsetListsSelectIntermod)),
              ":SENS:EORF:LIST:SEL INT");
}

// Three families side by side. The bandwidth node is BWID on TRB and HVK but BAND on JWN, for EDGE
// and GSM alike. The marker and signal checks then show spellings that depend on the family or the
// variant.
TEST(OutputRFSpectrum, FamiliesKnowSomeCommandsByOtherWords) {
    Bench trb(kTrb), hvk(kHvk), jwn(kJwn);
    EXPECT_EQ(trb.Sent(Select<EdgeBandwidth>(trb)->put_ModulationClose(30e3)),
              ":SENS:EORF:BWID:RES:MOD:OFFS:CLOS 30000");
    EXPECT_EQ(jwn.Sent(Select<EdgeBandwidth>(jwn)->put_ModulationClose(30e3)),
              ":SENS:EORF:BAND:RES:MOD:OFFS:CLOS 30000");
    EXPECT_EQ(hvk.Sent(Select<GsmBandwidth>(hvk)->put_SwitchingFar(30e3)),
              ":SENS:ORFS:BWID:RES:SWIT:OFFS:FAR 30000");
    EXPECT_EQ(jwn.Sent(Select<GsmBandwidth>(jwn)->put_SwitchingFar(30e3)),
              ":SENS:ORFS:BAND:RES:SWIT:OFFS:FAR 30000");

    // Runs the same marker calls on any bench. Only the last one is wrapped in Sent, which
    // therefore returns the commands of all of them. Selecting marker 4 adds no line,
    // ConfigureEnabled adds two.
    const auto markers = [](Bench& bench) {
        const auto marker = Select<EdgeMarker>(bench);
        EXPECT_EQ(marker->put_ActiveMarker(4), S_OK);
        EXPECT_EQ(marker->put_Position(0.1), S_OK);
        EXPECT_EQ(marker->put_Type(MervonEdgeGSMMarkerTypeDelta), S_OK);
        EXPECT_EQ(marker->Search(MervonEdgeGSMMarkerSearchTypeMin), S_OK);
        EXPECT_EQ(marker->ConfigureEnabled(kOn, MervonEdgeGSMOutputRFSpectrumTraceSSMod), S_OK);
        return bench.Sent(marker->DisableAll());
    };
    // TRB uses the long node EORFspectr for position, mode, search and switching off, but the
    // short EORF for trace and state.
    EXPECT_EQ(markers(trb),
              "CALC:EORFspectr:MARK4:X 0.1\nCALC:EORFspectr:MARK4:MODE DELT\nCALC:EORFspectr:MARK4:MIN\n"
              "CALC:EORF:MARK4:TRAC SPEM\nCALC:EORF:MARK4:STAT 1\nCALC:EORFspectr:MARK:AOFF");
    // HVK keeps the long node for the search alone.
    EXPECT_EQ(markers(hvk),
              "CALC:EORF:MARK4:X 0.1\nCALC:EORF:MARK4:MODE DELT\nCALC:EORFspectr:MARK4:MIN\n"
              "CALC:EORF:MARK4:TRAC SPEM\nCALC:EORF:MARK4:STAT 1\nCALC:EORF:MARK:AOFF");

    // EDGE puts a blank after the comma, GSM does not.
    EXPECT_EQ(hvk.Sent(Select<EdgeTraces>(hvk)->InitiateSignal(0.1, -10)), "INIT:EORF 0.1, -10");
    EXPECT_EQ(hvk.Sent(Select<GsmTraces>(hvk)->InitiateSignal(0.1, -10)), "INIT:ORFS 0.1,-10");
}

// Works for both variants, as they share the member name and the enumeration. The result is the
// command, or the error text if the source is refused.
template <class Spectrum>
std::string PutTriggerSource(Bench& bench, MervonEdgeGSMTriggerSourceEnum source) {
    return bench.Sent(Select<Spectrum>(bench)->put_TriggerSource(source));
}

// JWN analyzers have one external input. It counts as the rear one.
TEST(OutputRFSpectrum, TriggerSources) {
    Bench hvk(kHvk), jwn(kJwn);
    // The rear input is EXT2 where there are two inputs and plain EXT where there is one.
    EXPECT_EQ(PutTriggerSource<Gsm>(hvk, MervonEdgeGSMTriggerSourceExternalRear),
              ":SENS:ORFS:TRIG:SOUR EXT2");
    EXPECT_EQ(PutTriggerSource<Gsm>(jwn, MervonEdgeGSMTriggerSourceExternalRear), ":SENS:ORFS:TRIG:SOUR EXT");
    EXPECT_EQ(PutTriggerSource<Edge>(hvk, MervonEdgeGSMTriggerSourceExternalRear),
              ":SENS:EORFspectr:TRIG:SOUR EXT2");
    EXPECT_EQ(PutTriggerSource<Edge>(jwn, MervonEdgeGSMTriggerSourceExternalRear),
              ":SENS:EORFspectr:TRIG:SOUR EXT");
    // On the same analyzer the IF source is accepted for EDGE and refused for GSM.
    EXPECT_EQ(PutTriggerSource<Edge>(jwn, MervonEdgeGSMTriggerSourceIF), ":SENS:EORFspectr:TRIG:SOUR IF");
    // The GSM variant reports the enumerator by its name, whereas the EDGE refusal below reports
    // the number 0.
    EXPECT_EQ(PutTriggerSource<Gsm>(jwn, MervonEdgeGSMTriggerSourceIF),
              "MervonEdgeGSM: Invalid value (MervonEdgeGSMTriggerSourceIF) for method put_TriggerSource, "
              "parameter val.");
    EXPECT_EQ(PutTriggerSource<Edge>(jwn, MervonEdgeGSMTriggerSourceExternalFront),
              "MervonEdgeGSM: Invalid value (0) for method put_TriggerSource, parameter val.");
    // The same answer EXT means the rear input on JWN and the front one on HVK, so reading has to
    // reverse the family's own mapping. The first element spells out std::pair to give the list
    // its type, which the second then takes over.
    for (const auto& [bench, input] : {std::pair(&jwn, MervonEdgeGSMTriggerSourceExternalRear),
                                       {&hvk, MervonEdgeGSMTriggerSourceExternalFront}}) {
        bench->analyzer.Answer("SENS:ORFS:TRIG:SOUR?", "EXT");
        // The query uses the short node EORF without a colon, although the setting is sent with
        // the long one. An answer queued under the setting's spelling would not be found.
        bench->analyzer.Answer("SENS:EORF:TRIG:SOUR?", "EXT");
        EXPECT_EQ(Get(Select<Gsm>(*bench), &Gsm::get_TriggerSource), input);
        EXPECT_EQ(Get(Select<Edge>(*bench), &Edge::get_TriggerSource), input);
    }
}

// ---- Offset lists

template <class Lists>
std::string ConfigureAll(Bench& bench) {
    // Pushes one list of every kind through an interface and returns the log of the whole run. The
    // order of these calls is the order of the lines expected by the tests, so moving one changes
    // all of them.
    const auto lists = Select<Lists>(bench);
    EXPECT_EQ(Give(lists, &Lists::ConfigureLevelOffset, Reals{0, -30.5}), S_OK);
    EXPECT_EQ(Give(lists, &Lists::ConfigureFrequency, Reals{0, 2e5}), S_OK);
    EXPECT_EQ(Give(lists, &Lists::ConfigureBandwidth, Reals{3e4, 1e5}), S_OK);
    EXPECT_EQ(Give(lists, &Lists::ConfigureLevelOffsetAbsolute, Reals{-36}), S_OK);
    // The numbers stand for words: 0 is REL, 2 is ABS and 1 is BOTH. The order 0, 2, 1 would
    // expose a mapping that takes ABS for 1.
    EXPECT_EQ(Give(lists, &Lists::ConfigureApply, Numbers{0, 2, 1}), S_OK);
    // One bad value in the middle refuses the whole list: no second APPL line appears in the
    // expected text. Failure codes are negative, hence the comparison with 0.
    EXPECT_LT(Give(lists, &Lists::ConfigureApply, Numbers{0, 7, 2}), 0);
    // The message names the offending element, 7, and not its position.
    EXPECT_EQ(TakeErrorText(),
              "MervonEdgeGSM: Invalid value (7) for method ConfigureApply, parameter LimitLevelType.");
    // The state 5 is written as 1, like any other nonzero value. Sent returns this command
    // together with those of all accepted lists before it.
    return bench.Sent(Give(lists, &Lists::ConfigureOnOffState, States{kOn, kOff, 5}));
}

// Compares the full output of ConfigureAll for the four list interfaces. The lists share their
// structure but not their spelling: a doubled blank after APPL occurs in three of them, and level
// offsets have long forms of their own.
TEST(OutputRFSpectrum, OffsetListsGoOutWhole) {
    Bench trb(kTrb), hvk(kHvk);
    EXPECT_EQ(ConfigureAll<GsmModulation>(trb),
              ":SENS:ORFS:LIST:MOD:LOFF 0,-30.5\n"
              ":SENS:ORFS:LIST:MOD:FREQ 0,200000\n"
              ":SENS:ORFS:LIST:MOD:BWID 30000,100000\n"
              "SENS:ORFS:LIST:MOD:LOFF:ABS -36\n"
              "SENS:ORFS:LIST:MOD:APPL REL, ABS, BOTH\n"
              "SENS:ORFS:LIST:MOD:STAT 1,0,1");
    EXPECT_EQ(ConfigureAll<GsmSwitching>(trb),
              ":SENS:ORFS:LIST:SWIT:LOFF 0,-30.5\n"
              ":SENS:ORFS:LIST:SWIT:FREQ 0,200000\n"
              ":SENS:ORFS:LIST:SWIT:BWID 30000,100000\n"
              "SENS:ORFS:LIST:SWIT:LOFF:ABS -36\n"
              "SENS:ORFS:LIST:SWIT:APPL  REL, ABS, BOTH\n"
              "SENS:ORFS:LIST:SWIT:STAT 1,0,1");
    // Here the APPL command is written in its long form, while its neighbours stay short.
    EXPECT_EQ(ConfigureAll<EdgeModulation>(trb),
              ":SENS:EORF:LIST:MOD:LOFF 0,-30.5\n"
              ":SENS:EORF:LIST:MOD:FREQ 0,200000\n"
              ":SENS:EORF:LIST:MOD:BWID 30000,100000\n"
              "SENS:EORF:LIST:MOD:LOFF:ABS -36\n"
              "SENSe:EORFspectr:LIST:MODulation:APPLy  REL, ABS, BOTH\n"
              "SENS:EORF:LIST:MOD:STAT 1,0,1");
    // The lines that TRB and HVK have in common for EDGE switching. They differ in the level
    // offsets alone, which each expectation below puts in front.
    const std::string switching =
        ":SENS:EORFspectr:LIST:SWIT:FREQ 0,200000\n"
        ":SENS:EORFspectr:LIST:SWIT:BWID 30000,100000\n"
        "SENS:EORF:LIST:SWIT:LOFF:ABS -36\n"
        "SENS:EORF:LIST:SWIT:APPL  REL, ABS, BOTH\n"
        "SENS:EORF:LIST:SWIT:STAT 1,0,1";
    EXPECT_EQ(ConfigureAll<EdgeSwitching>(trb),
              ":SENSe:EORFspectr:LIST:SWITching:LOFFset 0,-30.5\n" + switching);
    EXPECT_EQ(ConfigureAll<EdgeSwitching>(hvk), ":SENS:EORFspectr:LIST:SWIT:LOFF 0,-30.5\n" + switching);
}

// Queues a reply, runs the query and returns the array as a vector. Lists follows from the member
// pointer, but T appears only in the result and must be given. Sent(S_OK) makes no new call: it
// empties the log and shows that exactly one query went out, with the expected text.
template <class T, class Lists>
std::vector<T> Ask(Bench& bench, HRESULT (Lists::*query)(SAFEARRAY**), std::string command,
                   std::string reply) {
    bench.analyzer.Answer(command, reply);
    const auto list = Take<T>(Get(Select<Lists>(bench), query));
    EXPECT_EQ(bench.Sent(S_OK), command);
    return list;
}

// Reads lists back through Ask. The query strings repeat the spelling of the matching settings,
// family differences included, as the two forms of the EDGE switching level offset show.
TEST(OutputRFSpectrum, OffsetListsComeBackAsArrays) {
    Bench trb(kTrb), hvk(kHvk);
    const Reals levels{0, -30.5};
    EXPECT_EQ(Ask<double>(trb, &GsmModulation::QueryLevelOffset, ":SENS:ORFS:LIST:MOD:LOFF?", "0,-30.5"),
              levels);
    EXPECT_EQ(Ask<double>(trb, &GsmSwitching::QueryBandwidth, ":SENS:ORFS:LIST:SWIT:BWID?", "0,-30.5"),
              levels);
    EXPECT_EQ(Ask<double>(trb, &EdgeModulation::QueryFrequency, ":SENS:EORF:LIST:MOD:FREQ?", "0,-30.5"),
              levels);
    EXPECT_EQ(Ask<double>(trb, &EdgeModulation::QueryLevelOffsetAbsolute, "SENS:EORF:LIST:MOD:LOFF:ABS?",
                          "0,-30.5"),
              levels);
    EXPECT_EQ(Ask<double>(trb, &EdgeSwitching::QueryLevelOffset, ":SENSe:EORFspectr:LIST:SWITching:LOFFset?",
                          "0,-30.5"),
              levels);
    EXPECT_EQ(
        Ask<double>(hvk, &EdgeSwitching::QueryLevelOffset, ":SENS:EORFspectr:LIST:SWIT:LOFF?", "0,-30.5"),
        levels);
    // The reverse of the mapping used for writing: REL, BOTH and ABS become 0, 1 and 2.
    EXPECT_EQ(Ask<int32_t>(trb, &EdgeSwitching::QueryApply, "SENS:EORF:LIST:SWIT:APPL?", "REL,BOTH,ABS"),
              (Numbers{0, 1, 2}));
    // Reading is stricter than writing: an answer of 2 gives off, while a state of 5 is sent as
    // on.
    EXPECT_EQ(Ask<VARIANT_BOOL>(trb, &GsmSwitching::QueryOnOffState, "SENS:ORFS:LIST:SWIT:STAT?", "1,0,2"),
              (States{kOn, kOff, kOff}));

    // Words are compared with their case, so the second entry is unknown although the first is
    // fine. The query then fails as a whole and hands out no partial array.
    trb.analyzer.Answer("SENS:ORFS:LIST:MOD:APPL?", "REL,rel");
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(Select<GsmModulation>(trb)->QueryApply(&none), kUnexpectedResponse);
    EXPECT_EQ(none, nullptr);
}

// Status checking normally appends *ESR? to a command. The frequency list serves as the comparison
// that shows checking is on, and the bandwidth list is the one sent without it.
TEST(OutputRFSpectrum, OneListIsNotFollowedByAStatusQuery) {
    Bench bench(kTrb);
    const auto lists = Select<EdgeModulation>(bench);
    EXPECT_EQ(bench.Host<IIviDriverOperation>()->put_QueryInstrumentStatus(kOn), S_OK);
    // Drops whatever switching the option on may have sent, so that the next check sees the list
    // command and its status query alone.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(Give(lists, &EdgeModulation::ConfigureFrequency, Reals{0})),
              ":SENS:EORF:LIST:MOD:FREQ 0\n*ESR?");
    EXPECT_EQ(bench.Sent(Give(lists, &EdgeModulation::ConfigureBandwidth, Reals{3e4})),
              ":SENS:EORF:LIST:MOD:BWID 30000");
}

// ---- Display

TEST(OutputRFSpectrum, DisplaySettings) {
    // Display commands mix the nodes as well: the title uses EORFspectr, the view EORF.
    Bench bench(kTrb);
    const auto display = Select<EdgeDisplay>(bench);
    EXPECT_EQ(bench.Sent(display->put_Title(Bstr("7\" rack").Get())),
              ":DISP:EORFspectr:ANN:TITL:DATA \"7\"\" rack\"");
    // A view can be chosen by word through SEL or by number through NSEL, as the next check does.
    EXPECT_EQ(bench.Sent(display->put_ViewSelect(MervonEdgeGSMOutputRFSpectrumDisplayViewTypeCInfo)),
              "DISP:EORF:VIEW:SEL CINF");
    EXPECT_EQ(bench.Sent(Select<GsmDisplay>(bench)->put_View(-1)), "DISP:ORFS:VIEW:NSEL -1");
    bench.analyzer.Answer("DISP:EORF:VIEW:NSEL?", "70000");  // more than a view's 16 bits hold
    int16_t view = 0;
    EXPECT_EQ(bench.Sent(display->get_View(&view)), "DISP:EORF:VIEW:NSEL?");
    // Just the low 16 bits remain: 70000 - 65536 = 4464. The call reports no error, as the text
    // returned by Sent shows.
    EXPECT_EQ(view, 4464);

    // The window value selects both a view and a window in the command. The RF envelope is VIEW1
    // with WINDow1, and the GSM spectrum below is VIEW2 with WIND1.
    EXPECT_EQ(bench.Sent(Select<EdgeWindowX>(bench)->put_Reference(
                  MervonEdgeGSMEdgeOutputRFSpectrumDisplayViewWindowRFEnvelope, -20.5)),
              ":DISPlay:EORFspectr:VIEW1:WINDow1:TRACe:X:RLEVel -20.5");
    const auto window = Select<GsmWindowY>(bench);
    EXPECT_EQ(bench.Sent(window->put_ScaleAuto(MervonEdgeGSMOutputRFSpectrumDisplayViewWindowSpectrum, kOn)),
              ":DISPlay:ORFS:VIEW2:WIND1:TRACe:Y:SCALe:COUPle 1");
    // A window without an enumerator is refused before a command is formed.
    EXPECT_EQ(bench.Sent(window->put_Scale(MervonEdgeGSMOutputRFSpectrumDisplayViewWindowEnum{2}, 1)),
              "MervonEdgeGSM: Invalid value (2) for method put_Scale, parameter Window.");

    Bstr name;
    // View 2 with window 1 is named without asking the analyzer. An unknown view is reported as
    // Index1, the first of the two numbers.
    EXPECT_EQ(bench.Sent(display->Name(name.Out(), 2, 1)), "");
    EXPECT_EQ(name.Utf8(), "Spectrum");
    EXPECT_EQ(
        bench.Sent(display->Name(name.Out(), 3, 1)),
        "MervonEdgeGSM: Does not support this class-compliant feature:  (enumeration) value 3 passed as "
        "the value for parameter Index1 in method Name.");
}

// ---- Answers, refusals, simulation

TEST(OutputRFSpectrum, ReadsTheAnalyzersAnswers) {
    Bench bench(kTrb);
    // This type is handed to the caller as the text of the answer and not as an enumerator.
    bench.analyzer.Answer("SENS:ORFS:AVER:SWIT:TYPE?", "MAXP");
    EXPECT_EQ(Get(Select<GsmAverage>(bench), &GsmAverage::get_SwitchingType), "MAXP");
    // The blank after the question mark belongs to the query, and without it the queued answer
    // would not match.
    bench.analyzer.Answer("SENS:EORF:MOD:RPOW:AUTO? ", "1");
    EXPECT_TRUE(Get(Select<EdgeRefPower>(bench), &EdgeRefPower::get_ModulationAutoEnabled));

    // Both variants get the same word, but only GSM knows it. EDGE calls this trace SPEM when it
    // configures a marker, so SSM is an unexpected answer there.
    bench.analyzer.Answer("CALC:ORFS:MARK1:TRAC?", "SSM");
    bench.analyzer.Answer("CALC:EORF:MARK1:TRAC?", "SSM");
    EXPECT_EQ(Get(Select<GsmMarker>(bench), &GsmMarker::get_Trace), MervonEdgeGSMOutputRFSpectrumTraceSSMod);
    MervonEdgeGSMOutputRFSpectrumTraceEnum trace{};
    EXPECT_EQ(Select<EdgeMarker>(bench)->get_Trace(&trace), kUnexpectedResponse);
}

TEST(OutputRFSpectrum, RefusesWhatTheAnalyzerLacks) {
    Bench hvk(kHvk), jwn(kJwn);
    // Parentheses make a vector of 16 zeros, where braces would make one element of value 16. The
    // count is checked before anything is sent.
    EXPECT_EQ(
        hvk.Sent(Give(Select<GsmSwitching>(hvk), &GsmSwitching::ConfigureFrequency, Reals(16))),
        "MervonEdgeGSM: Invalid value (Too many offsets) for method ConfigureFrequency, parameter Offsets.");
    // The analyzer itself counts the absolute limits.
    EXPECT_EQ(Give(Select<GsmSwitching>(hvk), &GsmSwitching::ConfigureLevelOffsetAbsolute, Reals(16)), S_OK);
    // Removes the accepted absolute limits from the log, so that the checks below see nothing but
    // refusals.
    hvk.analyzer.TakeReceived();
    // The pointer passed is valid but the array behind it is null, and this is refused as a null
    // pointer as well.
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(hvk.Sent(Select<EdgeModulation>(hvk)->ConfigureApply(&none)),
              "MervonEdgeGSM: Null pointer passed for method ConfigureApply, parameter LimitLevelType.");
    // The same selection is accepted for EDGE on the TRB bench.
    EXPECT_EQ(
        hvk.Sent(Select<GsmLists>(hvk)->put_Select(MervonEdgeGSMOutputRFSpectrumOffsetListsSelectIntermod)),
        "MervonEdgeGSM: Invalid value (3) for method put_Select, parameter val.");
    // TRB accepts this setting, so the refusal is due to the model.
    EXPECT_EQ(hvk.Sent(Select<Edge>(hvk)->put_WidebandNoiseEnabled(kOn)),
              "MervonEdgeGSM: Instrument model does not support this feature: put_WidebandNoiseEnabled.");

    // The traces of the GSM measurement need a family that has them; those of the EDGE one are always there.
    ComPtr<IMervonEdgeGSMOutputRFSpectrumTrace> trace;
    // The refusal comes when the trace is requested, before there is an object to fetch from.
    EXPECT_EQ(jwn.Sent(Select<GsmTraces>(jwn)->get_Item(Bstr("Results").Get(), trace.Out())),
              "MervonEdgeGSM: Instrument model does not support this feature: get_Item.");
    EXPECT_TRUE(Get(Select<EdgeTraces>(jwn), &EdgeTraces::get_Item, Bstr("Results").Get()));
    // The count does not depend on the family: it stays 9 even where get_Item refuses to give out
    // a trace.
    EXPECT_EQ(Get(Select<GsmTraces>(jwn), &GsmTraces::get_Count), 9);
}

// Single settings survive in the simulation, separately for each variant, but lists are answered
// with fixed arrays. The empty log at the end shows that none of it reached the analyzer.
TEST(OutputRFSpectrum, SimulatedKeepsWhatIsSet) {
    Bench bench(kTrb, kSimulated);
    EXPECT_EQ(Select<Edge>(bench)->put_Type(MervonEdgeGSMOutputRFSpectrumTypeFullFrame), S_OK);
    EXPECT_EQ(Get(Select<Edge>(bench), &Edge::get_Type), MervonEdgeGSMOutputRFSpectrumTypeFullFrame);
    // Setting the EDGE type leaves the GSM type at its starting value, so the two variants do not
    // share state.
    EXPECT_EQ(Get(Select<Gsm>(bench), &Gsm::get_Type), MervonEdgeGSMOutputRFSpectrumTypeModulation);
    EXPECT_EQ(Get(Select<EdgeAverage>(bench), &EdgeAverage::get_SwitchingType), "MAXP");
    EXPECT_EQ(Get(Select<EdgeWindowX>(bench), &EdgeWindowX::get_Scale,
                  MervonEdgeGSMEdgeOutputRFSpectrumDisplayViewWindowSpectrum),
              10);

    const auto lists = Select<GsmModulation>(bench);
    EXPECT_EQ(Give(lists, &GsmModulation::ConfigureFrequency, Reals{0, 2e5}), S_OK);
    // The two frequencies just configured do not come back. The query gives 15 zeros, a fixed
    // length that callers of the simulation can meet.
    EXPECT_EQ(Take<double>(Get(lists, &GsmModulation::QueryFrequency)), Reals(15));
    // The first argument is the length and the second the value: eight entries of 1, the number
    // for BOTH. The states below are three entries, all on.
    EXPECT_EQ(Take<int32_t>(Get(lists, &GsmModulation::QueryApply)), Numbers(8, 1));
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(lists, &GsmModulation::QueryOnOffState)), States(3, kOn));
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

}  // namespace
