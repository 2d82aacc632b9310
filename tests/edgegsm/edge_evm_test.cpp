/*
 * Checks the EDGE EVM interfaces against a bench analyzer, comparing the exact text of the
 * commands. A test builds a Bench for one analyzer family, obtains its interfaces from it and
 * wraps calls in Sent, which returns what the analyzer received since the log was last emptied,
 * joined by line breaks, followed by the error text if the call failed. Calls made outside Sent
 * stay in that log until Sent or TakeReceived empties it. Answers have to be queued under the
 * exact query text before the call that asks. With kSimulated the same interfaces work without
 * sending anything.
 */
#include "mervon/edgegsm.h"
#include "tests/bench.h"

namespace {

using Evm = IMervonEdgeGSMEdgeEVM;
using Average = IMervonEdgeGSMEdgeEVMAverage;
using Limits = IMervonEdgeGSMEdgeEVMLimits;
using Marker = IMervonEdgeGSMEdgeEVMMarker;
using Display = IMervonEdgeGSMEdgeEVMDisplay;
using WindowX = IMervonEdgeGSMEdgeEVMDisplayWindowX;
using WindowY = IMervonEdgeGSMEdgeEVMDisplayWindowY;

// Follows one measurement in the order a program would use: select, configure, set limits,
// initiate, fetch, search with a marker, read the verdict. The interfaces are reached through the
// getters of their parents, so this also covers that navigation, while the other tests jump to
// them with Select.
TEST(EdgeEVM, MeasuresFromSelectionToVerdict) {
    Bench bench(kTrb);
    ComPtr<IUnknown> selected;
    // The name goes out in capitals, and *OPC? follows, which by IEEE 488.2 is answered once
    // pending operations are complete.
    EXPECT_EQ(bench.Sent(bench.Host<IMervonPersonality>()->Select(Bstr("EdgeGSM").Get(), selected.Out())),
              "INST:SEL EDGEGSM\n*OPC?");
    const auto evm = Get(selected.As<IMervonEdgeGSM>(), &IMervonEdgeGSM::get_EdgeEVM);
    const auto average = Get(evm, &Evm::get_Average);
    const auto limits = Get(evm, &Evm::get_Limits);
    const auto traces = Get(evm, &Evm::get_Traces);
    const auto marker = Get(evm, &Evm::get_Marker);

    EXPECT_EQ(bench.Sent(evm->Configure()), "CONF:EEVM");
    EXPECT_EQ(bench.Sent(average->put_Count(10)), "SENS:EEVM:AVER:COUN 10");
    EXPECT_EQ(bench.Sent(average->put_Enabled(VARIANT_TRUE)), "SENS:EEVM:AVER:STAT 1");
    EXPECT_EQ(bench.Sent(evm->put_LimitTestType(MervonEdgeGSMEdgeEVMLimitTestNormal)),
              "CALC:EEVM:LIM:TYPE NORM");
    EXPECT_EQ(bench.Sent(limits->put_RMSEVMNormalBTS(7.5)), "CALC:EEVM:LIM:BTS:NORM:REVM 7.5");
    EXPECT_EQ(bench.Sent(evm->put_LimitTestEnabled(VARIANT_TRUE)), "CALC:EEVM:LIM:TEST 1");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:EEVM");

    // The name "Results" leads to trace number 1 in the query. The reply is a binary block, and
    // its values must come back in the same order and unscaled.
    bench.analyzer.Answer("FETC:EEVM1?", RealBlock({1.25, 8.5, 2.25}));
    const auto results = Get(traces, &IMervonEdgeGSMEdgeEVMTraces::get_Item, Bstr("Results").Get());
    EXPECT_EQ(Take<double>(Get(results, &IMervonEdgeGSMEdgeEVMTrace::Fetch)),
              (std::vector<double>{1.25, 8.5, 2.25}));

    EXPECT_EQ(marker->put_ActiveMarker(12), S_OK);
    // Drops the query that Fetch left in the log. Selecting a marker sends nothing by itself; its
    // number appears in the commands that follow, here as MARK12.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(marker->Search(MervonEdgeGSMMarkerSearchTypeHighest)), "CALC:EEVM:MARK12:MAX");
    // Query asks for amplitude and position separately, so both answers must be waiting. The
    // differing values 8.5 and 71 would reveal swapped outputs.
    bench.analyzer.Answer("CALC:EEVM:MARK12:Y?", "8.5");
    bench.analyzer.Answer("CALC:EEVM:MARK12:X?", "71");
    double position = 0, amplitude = 0;
    EXPECT_EQ(marker->Query(&position, &amplitude), S_OK);
    EXPECT_EQ(position, 71);
    EXPECT_EQ(amplitude, 8.5);

    // The verdict is asked for outside the EEVM branch, and the answer 1 means that a limit
    // failed.
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "1");
    EXPECT_TRUE(Get(evm, &Evm::get_LimitFail));
}

// Without an analyzer the driver answers from its own state: settings come back as written,
// untouched ones have fixed starting values, and measurements give zeros. The empty log at the end
// covers all calls of the test.
TEST(EdgeEVM, SimulatedKeepsWhatIsSet) {
    Bench bench(kTrb, kSimulated);
    const auto evm = bench.Select<Evm>("EdgeGSM");
    const auto average = bench.Select<Average>("EdgeGSM");
    const auto limits = bench.Select<Limits>("EdgeGSM");
    const auto marker = bench.Select<Marker>("EdgeGSM");
    const auto traces = bench.Select<IMervonEdgeGSMEdgeEVMTraces>("EdgeGSM");

    EXPECT_EQ(evm->Configure(), S_OK);
    EXPECT_EQ(average->put_Mode(MervonEdgeGSMAveragingModeRepeat), S_OK);
    EXPECT_EQ(Get(average, &Average::get_Mode), MervonEdgeGSMAveragingModeRepeat);
    // One limit of the analyzer under two names, but two of the simulation.
    EXPECT_EQ(limits->put_RMSEVMNormalBTS(7.5), S_OK);
    EXPECT_EQ(Get(limits, &Limits::get_RMSEVMNormalBTS), 7.5);
    // Still the starting value, although 7.5 was just set under the other name.
    EXPECT_EQ(Get(limits, &Limits::get_RMSEVMNormalBTS8PSK), 0);
    EXPECT_EQ(traces->Initiate(), S_OK);

    EXPECT_EQ(Get(marker, &Marker::get_Count), 12);
    // The simulated selection starts at 0. Against an analyzer, marker commands go to MARK1 when
    // nothing was selected.
    EXPECT_EQ(Get(marker, &Marker::get_ActiveMarker), 0);
    // One call sets two properties, which the two getters below read back separately.
    EXPECT_EQ(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMEdgeEVMTracePolar), S_OK);
    EXPECT_EQ(Get(marker, &Marker::get_Trace), MervonEdgeGSMEdgeEVMTracePolar);
    EXPECT_TRUE(Get(marker, &Marker::get_Enabled));
    // Starting from 1 makes the zeros below prove that Query wrote both outputs.
    double position = 1, amplitude = 1;
    EXPECT_EQ(marker->Query(&position, &amplitude), S_OK);
    EXPECT_EQ(position, 0);
    EXPECT_EQ(amplitude, 0);

    // A starting value of the simulation, as nothing here sets the scale.
    EXPECT_EQ(
        Get(bench.Select<WindowX>("EdgeGSM"), &WindowX::get_Scale, MervonEdgeGSMEdgeEVMDisplayWindowEVM), 10);
    EXPECT_FALSE(Get(evm, &Evm::get_LimitFail));
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

// Covers the wording of single settings, one block for each family with a bench of its own. Some
// commands start with a colon and others do not, and the comparison is exact, so a tidied spelling
// fails here.
TEST(EdgeEVM, SendsWhatTheAnalyzerUnderstands) {
    {
        Bench bench(kHvk);
        const auto evm = bench.Select<Evm>("EdgeGSM");
        EXPECT_EQ(bench.Sent(evm->put_BurstSyncSource(MervonEdgeGSMBurstSyncTrainingSequence)),
                  "SENS:EEVM:BSYN:SOUR TSEQ");
        EXPECT_EQ(bench.Sent(evm->put_DroopCompensation(1)), ":SENS:EEVM:DRO 1");
        EXPECT_EQ(bench.Sent(evm->put_ExtremeLimitsEnabled(VARIANT_TRUE)), ":SENS:EEVM:ELIM 1");
        EXPECT_EQ(bench.Sent(evm->put_FilterEnabled(VARIANT_FALSE)), ":SENS:EEVM:FILT 0");
        EXPECT_EQ(bench.Sent(evm->put_SymbolDotsEnabled(VARIANT_TRUE)), ":SENS:EEVM:SDOT 1");
        EXPECT_EQ(bench.Sent(evm->put_TriggerSource(MervonEdgeGSMTriggerSourceExternalRear)),
                  ":SENS:EEVM:TRIG:SOUR EXT2");
        // Large numbers go out in plain digits: 9e8 becomes 900000000, without an exponent.
        EXPECT_EQ(bench.Sent(bench.Select<IMervonEdgeGSMEdgeEVMTraces>("EdgeGSM")->InitiateSignal(9e8, -10)),
                  "INIT:EEVM 900000000, -10");
        // No marker is selected on this bench, so the commands below address MARK1.
        const auto marker = bench.Select<Marker>("EdgeGSM");
        EXPECT_EQ(bench.Sent(marker->put_Function(MervonEdgeGSMMarkerFunctionNoise)),
                  "CALC:EEVM:MARK1:FUNC NOIS");
        EXPECT_EQ(bench.Sent(marker->put_Position(0.000577)), "CALC:EEVM:MARK1:X 0.000577");
        // Switching all markers off carries no marker number.
        EXPECT_EQ(bench.Sent(marker->DisableAll()), "CALC:EEVM:MARK:AOFF");
    }
    {
        Bench bench(kTrb);
        const auto evm = bench.Select<Evm>("EdgeGSM");
        EXPECT_EQ(bench.Sent(evm->ConfigureNoPreset()), "CONF:EEVM:NDEF");
        EXPECT_EQ(
            bench.Sent(evm->put_FreqErrorToleranceRange(MervonEdgeGSMEdgeEVMFreqErrorToleranceRangeWide)),
            "SENS:EEVM:FERR:TRAN WIDE");
        EXPECT_EQ(bench.Sent(evm->put_IFGainAutoEnabled(VARIANT_TRUE)), "SENS:EEVM:IF:GAIN:AUTO:STAT 1");
        EXPECT_EQ(bench.Sent(bench.Select<IMervonEdgeGSMEdgeEVMTrigger>("EdgeGSM")->put_Source(
                      MervonEdgeGSMEdgeEVMTriggerSourceRFBurst)),
                  "TRIG:EEVM:SOUR RFB");
        const auto marker = bench.Select<Marker>("EdgeGSM");
        EXPECT_EQ(marker->put_ActiveMarker(2), S_OK);
        // The trace goes out before the state, so the marker is already on its trace when it is
        // switched on.
        EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMEdgeEVMTraceMError)),
                  "CALC:EEVM:MARK2:TRAC MERR\nCALC:EEVM:MARK2:STAT 1");
        EXPECT_EQ(bench.Sent(marker->put_DeltaReference(1)), ":CALCulate:EEVM:MARKer2:REFerence 1");
        // Coupling concerns the markers together, so the number 2 of the active one is left out.
        EXPECT_EQ(bench.Sent(marker->put_CoupleEnabled(VARIANT_TRUE)), "CALC:EEVM:MARK:COUP 1");
    }
}

// The parts of a member's name turn into parts of the command: EVMP95ExtremeMS becomes MS, EXTR
// and EVMP95. Some modulations add a keyword and an argument in front of the value, as NBQPSK does
// with HSR QPSK.
TEST(EdgeEVM, LimitsNameTheirModulation) {
    Bench bench(kTrb);
    const auto limits = bench.Select<Limits>("EdgeGSM");
    EXPECT_EQ(bench.Sent(limits->put_EVMP95ExtremeMS(0.1)), "CALC:EEVM:LIM:MS:EXTR:EVMP95 0.1");
    EXPECT_EQ(bench.Sent(limits->put_FreqErrorNormalPBTS(1e-7)), "CALC:EEVM:LIM:PBTS:NORM:FERR 1e-07");
    // Numbers carry at most 15 significant digits, as this third shows. Small ones such as 1e-7
    // above get an exponent of two digits.
    EXPECT_EQ(bench.Sent(limits->put_IQOffsetExtremeBTS(-1. / 3)),
              "CALC:EEVM:LIM:BTS:EXTR:IQOO -0.333333333333333");
    // No modulation appears here: the command is the one that put_RMSEVMNormalBTS sends.
    EXPECT_EQ(bench.Sent(limits->put_RMSEVMNormalBTS8PSK(9)), "CALC:EEVM:LIM:BTS:NORM:REVM 9");
    EXPECT_EQ(bench.Sent(limits->put_RMSEVMExtremeMSNBQPSK(2.5)), "CALC:EEVM:LIM:MS:EXTR:REVM:HSR QPSK, 2.5");
    EXPECT_EQ(bench.Sent(limits->put_PeakPhaseErrorExtremeMSGMSK(20)), "CALC:EEVM:LIM:MS:EXTR:PPER GMSK, 20");
    // In a query the modulation follows the question mark, separated by a blank. The answer is
    // found only under exactly this text.
    bench.analyzer.Answer("CALC:EEVM:LIM:BTS:NORM:REVM:NSR? AQPSK", "12.5");
    EXPECT_EQ(Get(limits, &Limits::get_RMSEVMNormalBTSAQPSK), 12.5);
}

TEST(EdgeEVM, DisplaySettings) {
    Bench bench(kTrb);
    const auto display = bench.Select<Display>("EdgeGSM");
    // A quote inside the title is doubled, as SCPI strings require. Otherwise it would end the
    // string after the 7.
    EXPECT_EQ(bench.Sent(display->put_Title(Bstr("7\" rack").Get())),
              ":DISP:EEVM:ANN:TITL:DATA \"7\"\" rack\"");
    // The caller names no window, so view and window are fixed in the command. In the scale below,
    // the window argument selects WIND2.
    EXPECT_EQ(bench.Sent(display->put_MinHoldTraceEnabled(VARIANT_TRUE)),
              "DISP:EEVM:VIEW2:WIND1:TRAC:MINH 1");
    EXPECT_EQ(bench.Sent(bench.Select<WindowY>("EdgeGSM")->put_Scale(
                  MervonEdgeGSMEdgeEVMDisplayWindowPhaseError, 0.5)),
              "DISP:EEVM:VIEW2:WIND2:TRAC:Y:PDIV 0.5");

    Bstr name;
    // The empty text shows that names come from the driver without a query. Index2 is checked: 3
    // has a name in view 2, while 4 is refused with the value and the parameter in the message.
    EXPECT_EQ(bench.Sent(display->Name(name.Out(), 2, 3)), "");
    EXPECT_EQ(name.Utf8(), "EVM");
    EXPECT_EQ(
        bench.Sent(display->Name(name.Out(), 2, 4)),
        "MervonEdgeGSM: Does not support this class-compliant feature:  (enumeration) value 4 passed as "
        "the value for parameter Index2 in method Name.");

    // The outer quotes are removed, and the comma within them does not split the answer.
    bench.analyzer.Answer("DISP:EEVM:ANN:TITL:DATA?", "\"Tower 3, sector 1\"");
    EXPECT_EQ(Get(display, &Display::get_Title), "Tower 3, sector 1");
}

TEST(EdgeEVM, ATitleEndsAtANul) {
    // The explicit length of 12 (6 characters, the NUL, the line break and 4 more) keeps the rest
    // of the literal, which would otherwise be cut here instead of in the driver. The line break
    // must not reach the analyzer, where it could end the command early.
    const Bstr title(std::string_view("Site 7\0\nrest", 12));
    Bench live(kTrb), simulated(kTrb, kSimulated);
    EXPECT_EQ(live.Sent(live.Select<Display>("EdgeGSM")->put_Title(title.Get())),
              ":DISP:EEVM:ANN:TITL:DATA \"Site 7\"");
    const auto display = simulated.Select<Display>("EdgeGSM");
    EXPECT_EQ(display->put_Title(title.Get()), S_OK);
    EXPECT_EQ(Get(display, &Display::get_Title), "Site 7");
}

// COM treats a null BSTR as an empty string, yet the simulation keeps the two apart. The title is
// not null at first and becomes null only after null was put.
TEST(EdgeEVM, ASimulatedTitleThatIsNullStaysNull) {
    Bench bench(kTrb, kSimulated);
    const auto display = bench.Select<Display>("EdgeGSM");
    Bstr title;
    EXPECT_EQ(display->get_Title(title.Out()), S_OK);
    EXPECT_NE(title.Get(), nullptr);
    EXPECT_EQ(display->put_Title(nullptr), S_OK);
    EXPECT_EQ(display->get_Title(title.Out()), S_OK);
    EXPECT_EQ(title.Get(), nullptr);
}

TEST(EdgeEVM, ReadsTheAnalyzersAnswers) {
    Bench bench(kTrb);
    const auto evm = bench.Select<Evm>("EdgeGSM");
    // Starts as true, so the false below shows that the getter overwrites its output even when it
    // fails.
    VARIANT_BOOL gain = VARIANT_TRUE;
    bench.analyzer.Answer("SENS:EEVM:IF:GAIN:STAT?", "ON");
    // The word ON is not accepted as a state. The query is in the log before the error, so the
    // refusal concerns the answer and not the request.
    EXPECT_EQ(bench.Sent(evm->get_IFGainEnabled(&gain)),
              "SENS:EEVM:IF:GAIN:STAT?\nMervonEdgeGSM: Unexpected response from instrument.");
    EXPECT_EQ(gain, VARIANT_FALSE);

    // A blank before the word is ignored, and a signed zero further down reads as false.
    bench.analyzer.Answer("CALC:EEVM:LIM:TYPE?", " NORM");
    EXPECT_EQ(Get(evm, &Evm::get_LimitTestType), MervonEdgeGSMEdgeEVMLimitTestNormal);
    bench.analyzer.Answer("CALC:EEVM:LIM:TEST?", "1");
    EXPECT_TRUE(Get(evm, &Evm::get_LimitTestEnabled));
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "+0");
    EXPECT_FALSE(Get(evm, &Evm::get_LimitFail));
}

// Where Sent returns nothing but an error text, the call was refused before any command went out.
// Which values are refused depends on the family: marker 12 works on the TRB bench, marker 5 fails
// here.
TEST(EdgeEVM, RefusesWhatTheAnalyzerLacks) {
    {
        Bench bench(kHvk);
        const auto marker = bench.Select<Marker>("EdgeGSM");
        EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(5)),
                  "MervonEdgeGSM: Invalid value (5) for method put_ActiveMarker, parameter val.");
        EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMEdgeEVMTracePolar)),
                  "MervonEdgeGSM: Invalid value (3) for method ConfigureEnabled, parameter Trace.");
        // Braces turn any integer into the enumeration type, as a COM caller could pass one. The
        // driver therefore has to check the number itself.
        EXPECT_EQ(bench.Sent(marker->Search(MervonEdgeGSMMarkerSearchTypeEnum{7})),
                  "MervonEdgeGSM: Invalid value (7) for method put_Search, parameter SearchType.");
        EXPECT_EQ(bench.Sent(marker->put_Type(MervonEdgeGSMMarkerTypeEnum{3})),
                  "MervonEdgeGSM: Invalid value (3) for method put_Type, parameter val.");
        // The TRB bench takes this same limit, so the refusal comes from the model and not from
        // the value.
        EXPECT_EQ(bench.Sent(bench.Select<Limits>("EdgeGSM")->put_RMSEVMNormalBTS8PSK(9)),
                  "MervonEdgeGSM: Instrument model does not support this feature: put_RMSEVMNormalBTS8PSK.");
    }
    {
        // These tell the source of the burst synchronisation, but do not let anyone change it.
        Bench bench(kJwn);
        const auto evm = bench.Select<Evm>("EdgeGSM");
        bench.analyzer.Answer("SENS:EEVM:BSYN:SOUR?", "NONE");
        EXPECT_EQ(Get(evm, &Evm::get_BurstSyncSource), MervonEdgeGSMBurstSyncNone);
        EXPECT_EQ(evm->put_BurstSyncSource(MervonEdgeGSMBurstSyncNone), HResult(0x80044216));
        // The log still holds the query from the getter above. No BSYN setting stands between it
        // and the new command, which proves that the refused put sent nothing.
        EXPECT_EQ(bench.Sent(evm->put_SymbolDotsEnabled(VARIANT_TRUE)),
                  "SENS:EEVM:BSYN:SOUR?\n:SENS:EEVM:SDOT 1");
    }
}

}  // namespace
