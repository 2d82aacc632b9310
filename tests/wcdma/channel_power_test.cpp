// Channel power and multi-carrier power.
#include "tests/wcdma/personality.h"

namespace {

using ChannelPower = IMervonWCDMAChannelPower;
using Display = IMervonWCDMAChannelPowerDisplay;
using Filter = IMervonWCDMAChannelPowerFilter;
using Marker = IMervonWCDMAChannelPowerMarker;
using Sweep = IMervonWCDMAChannelPowerSweepCoupling;
using MultiCarrier = IMervonWCDMAMultiCarrierPower;
using Offsets = IMervonWCDMAMultiCarrierPowerOffsetLists;

using Reals = std::vector<double>;

// ---- Channel power

TEST(ChannelPower, MeasuresFromSelectionToResults) {
    // Follows one measurement from the configuration to a marker's reading, with each object taken
    // from the one above it as a client would do.
    Bench bench(kTrb);
    const auto power = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_ChannelPower);
    const auto traces = Get(power, &ChannelPower::get_Traces);
    const auto marker = Get(power, &ChannelPower::get_Marker);

    EXPECT_EQ(bench.Sent(power->Configure()), "CONF:CHP");
    EXPECT_EQ(bench.Sent(power->put_IntegrationBandwidth(3.84e6)), "SENS:CHP:BAND:INT 3840000");
    // The averaging mode goes out under TCON, with REP for repeating.
    EXPECT_EQ(bench.Sent(Get(power, &ChannelPower::get_Average)->put_Mode(MervonWCDMAAveragingModeRepeat)),
              "SENS:CHP:AVER:TCON REP");
    EXPECT_EQ(bench.Sent(Get(power, &ChannelPower::get_Filter)->put_Bandwidth(3.84e6)),
              "SENS:CHP:FILT:RRC:BAND 3840000");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:CHP");

    const Reals powers{-10.25, -76.1};
    // Has to be set before Fetch, which reads the powers as a binary block and so loses no digits.
    bench.analyzer.Answer("FETC:CHP1?", RealBlock(powers));
    const auto results = Get(traces, &IMervonWCDMAChannelPowerTraces::get_Item, Bstr("Results").Get());
    EXPECT_EQ(Take<double>(Get(results, &IMervonWCDMAChannelPowerTrace::Fetch)), powers);

    // The text is not that of put_ActiveMarker, which sends nothing. It is what Fetch left in the
    // record: the number format and the question joined in one message. Checking it here also
    // clears the way for the next line.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(12)), "FORM REAL,64;:FETC:CHP1?");
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeHighest)), "CALC:CHP:MARK12:MAX");
    bench.analyzer.Answer(":CALC:CHP:MARK12:X?", "2.1124E+9");
    bench.analyzer.Answer(":CALC:CHP:MARK12:Y?", "-12.5");
    double position = 0, amplitude = 0;
    // Two questions in two messages, each with the marker's number, and the position comes first.
    EXPECT_EQ(bench.Sent(marker->Query(&position, &amplitude)), ":CALC:CHP:MARK12:X?\n:CALC:CHP:MARK12:Y?");
    EXPECT_EQ(position, 2.1124e9);
    EXPECT_EQ(amplitude, -12.5);
}

// Most settings are checked on kTrb; kZcu adds those that it has alone or words differently.
TEST(ChannelPower, SendsWhatTheAnalyzerUnderstands) {
    Bench trb(kTrb), zcu(kZcu);
    const auto power = Select<ChannelPower>(trb);
    EXPECT_EQ(trb.Sent(power->ConfigureNoPreset()), "CONF:CHP:NDEF");
    EXPECT_EQ(trb.Sent(power->put_DetectorType(MervonWCDMADetectorTypeAverage)), "SENS:CHP:DET:FUNC AVER");
    // The 5 goes out as 1, as does any truth value that is not zero.
    EXPECT_EQ(trb.Sent(power->put_IFGainAuto(5)), "SENS:CHP:IF:GAIN:AUTO:STAT 1");
    // EXT1 with the header beginning at TRIG. The other family below gets EXT for the same enum
    // value, under SENS.
    EXPECT_EQ(trb.Sent(power->put_TriggerSource(MervonWCDMATriggerSourceExternal1)),
              "TRIG:CHP:SEQ:SOUR EXT1");
    // Quotes in the title are doubled inside the outer pair.
    EXPECT_EQ(trb.Sent(Select<Display>(trb)->put_Title(Bstr("Cell \"5\"").Get())),
              ":DISP:CHP:ANN:TITL:DATA \"Cell \"\"5\"\"\"");
    EXPECT_EQ(trb.Sent(Select<IMervonWCDMAChannelPowerDisplayWindowY>(trb)->put_ScaleAuto(kOff)),
              "DISP:CHP:VIEW:WIND:TRAC:Y:SCAL:COUP 0");
    EXPECT_EQ(trb.Sent(Select<Sweep>(trb)->put_SweepTimeAutoRule(MervonWCDMASweepTimeAutoRuleAccuracy)),
              "SENS:CHP:SWE:TIME:AUTO:RUL ACC");

    // Only for kZcu in this test, because kTrb refuses this member.
    EXPECT_EQ(zcu.Sent(Select<ChannelPower>(zcu)->put_DataPoints(100)), "SENS:CHP:POIN 100");
    EXPECT_EQ(zcu.Sent(Select<ChannelPower>(zcu)->put_TriggerSource(MervonWCDMATriggerSourceExternal1)),
              ":SENS:CHP:TRIG:SOUR EXT");
    EXPECT_EQ(zcu.Sent(Select<Sweep>(zcu)->put_SweepTime(0.00473)), "SENS:CHP:SWE:TIME 0.00473");
}

// Answers need not look like what the driver sends, and these are the differences it must bear.
TEST(ChannelPower, ReadsTheAnalyzersAnswers) {
    Bench trb(kTrb), hvk(kHvk);
    // A whole number may arrive with an exponent: "6.4E+1" is 64.
    hvk.analyzer.Answer("SENS:CHP:POIN?", "6.4E+1");
    EXPECT_EQ(Get(Select<ChannelPower>(hvk), &ChannelPower::get_DataPoints), 64);

    // The blank in front is ignored, and AAV is understood as the average although this family is
    // sent AVER.
    trb.analyzer.Answer("SENS:CHP:DET:FUNC?", " AAV");
    // State and mode are separate questions: "2" reads as not enabled, and the marker still
    // reports its type as delta.
    trb.analyzer.Answer(":CALC:CHP:MARK1:STAT?", "2");
    trb.analyzer.Answer(":CALC:CHP:MARK1:MODE?", "DELT");
    EXPECT_EQ(Get(Select<ChannelPower>(trb), &ChannelPower::get_DetectorType),
              MervonWCDMADetectorTypeAverage);
    EXPECT_FALSE(Get(Select<Marker>(trb), &Marker::get_Enabled));
    EXPECT_EQ(Get(Select<Marker>(trb), &Marker::get_Type), MervonWCDMAMarkerTypeDelta);
}

// Of the search types, the live driver takes the highest peak. Others fail in two ways: a named
// value is reported as unsupported, a number outside of the enum as invalid.
TEST(ChannelPower, SearchesForTheHighestPeakOnly) {
    Bench bench(kTrb), simulated(kTrb, kSimulated);
    const auto marker = Select<Marker>(bench);
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeMinimum)),
              "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value "
              "MervonWCDMAMarkerSearchTypeMinimum passed as the value for parameter SearchType in method "
              "Search.");
    // Stricter than the search in the ACP tests, where the same 6 is sent with an empty keyword.
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeEnum{6})),
              "MervonWCDMA: Invalid value (6) for method Search, parameter SearchType.");
    // The simulation accepts both of the values that were just refused.
    for (const auto type : {MervonWCDMAMarkerSearchTypeMinimum, MervonWCDMAMarkerSearchTypeEnum{6}})
        EXPECT_EQ(Select<Marker>(simulated)->Search(type), S_OK);
}

// Reads the defaults of the simulation on a fresh bench, before any setting could replace them.
TEST(ChannelPower, SimulatedValuesThatAreNotZero) {
    Bench bench(kTrb, kSimulated);
    const auto sweep = Select<Sweep>(bench);
    EXPECT_TRUE(Get(Select<Display>(bench), &Display::get_BarGraphEnabled));
    // This is the title the simulation gives for channel power, so a client should not tell
    // measurements apart by it.
    EXPECT_EQ(Get(Select<Display>(bench), &Display::get_Title), "Occupied BW");
    EXPECT_EQ(Get(Select<IMervonWCDMAChannelPowerDisplayWindowY>(bench),
                  &IMervonWCDMAChannelPowerDisplayWindowY::get_Reference),
              10);
    // Not the 3.84e6 that a client would set for a carrier, as the first test does.
    EXPECT_EQ(Get(Select<Filter>(bench), &Filter::get_Bandwidth), 1e7);
    EXPECT_EQ(Get(Select<Filter>(bench), &Filter::get_Alpha), 0.22);
    EXPECT_EQ(Get(sweep, &Sweep::get_ResolutionBandwidth), 180000);
    EXPECT_EQ(Get(sweep, &Sweep::get_VideoBandwidth), 5e6);
    EXPECT_EQ(Get(sweep, &Sweep::get_SweepPoints), 1001);
    EXPECT_EQ(Get(sweep, &Sweep::get_SweepTime), 0.00473);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_ActiveMarker), 1);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_Count), 12);
}

// ---- Multi-carrier power

TEST(MultiCarrierPower, SendsWhatTheAnalyzerUnderstands) {
    // Uses kHvk because kTrb refuses get_MultiCarrierPower.
    Bench bench(kHvk);
    const auto power = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_MultiCarrierPower);
    const auto filter = Get(power, &MultiCarrier::get_Filter);
    EXPECT_EQ(bench.Sent(power->Configure()), "CONF:MCP");
    // The sign is kept and the exponent is written out: -1e7 becomes -10000000.
    EXPECT_EQ(bench.Sent(power->put_FrequencyDelta(-1e7)), "SENS:MCP:FREQ:BASE:DELT -10000000");
    // A number without a keyword is sent all the same, with nothing after the blank.
    EXPECT_EQ(bench.Sent(power->put_OffsetSelect(MervonWCDMAMultiCarrierPowerOffsetSelectEnum{3})),
              "SENS:MCP:OFFS:SEL ");
    EXPECT_EQ(bench.Sent(power->put_Reference(MervonWCDMAReferenceUpper)), "SENS:MCP:REF UPP");
    EXPECT_EQ(bench.Sent(Get(power, &MultiCarrier::get_Average)->put_Count(10)), "SENS:MCP:AVER:COUN 10");
    EXPECT_EQ(bench.Sent(filter->put_Enabled(kOn)), "SENS:MCP:FILT:RRC:STAT 1");
    EXPECT_EQ(bench.Sent(Get(power, &MultiCarrier::get_Traces)->Initiate()), "INIT:MCP");
}

// Here the four limits are separate arguments and not an array, so both directions must deal with
// exactly four values. The device number stands after OFFS and changes with the radio, even for an
// object fetched before.
TEST(MultiCarrierPower, EachDeviceHasOffsetsOfItsOwn) {
    Bench bench(kHvk);
    const auto offsets = Select<Offsets>(bench);
    EXPECT_EQ(bench.Sent(offsets->ConfigureRelativeLimitCarrier(-20, -25.5, -30, 0.001)),
              "MCP:OFFS1:LIST:RCAR -20,-25.5,-30,0.001");
    EXPECT_EQ(Select<IMervonWCDMARadio>(bench)->put_Device(MervonWCDMARadioDeviceMS), S_OK);
    // Clears what put_Device has sent before the next command is checked.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(offsets->ConfigureAbsoluteLimit(-10, -20, -30, -40)),
              "MCP:OFFS2:LIST:ABS -10,-20,-30,-40");
    // The 7 has no keyword and leaves an empty place between two commas, so the tests after it
    // keep their positions: "ABS,,OR,REL".
    EXPECT_EQ(bench.Sent(offsets->ConfigureTest(MervonWCDMATestAbsolute, MervonWCDMATestEnum{7},
                                                MervonWCDMATestOR, MervonWCDMATestRelative)),
              "MCP:OFFS2:LIST:TEST ABS,,OR,REL");

    // The first query gets the four good values, the second gets five.
    bench.analyzer.AnswerInTurn("MCP:OFFS2:LIST:ABS?", {"-50,-45.5,-4.0E+1,-35", "1,2,3,4,5"});
    // Four elements must exist from the start, since the query writes through their addresses.
    Reals limits(4);
    EXPECT_EQ(offsets->QueryAbsoluteLimit(&limits[0], &limits[1], &limits[2], &limits[3]), S_OK);
    EXPECT_EQ(limits, (Reals{-50, -45.5, -40, -35}));
    // One value too many fails the call, with an error text that names the limit of four.
    EXPECT_EQ(offsets->QueryAbsoluteLimit(&limits[0], &limits[1], &limits[2], &limits[3]), E_FAIL);
    EXPECT_EQ(TakeErrorText(), "The instrument's answer has more than 4 values");
    // The failed query has set all four outputs to zero, so the values of the first query do not
    // linger.
    EXPECT_EQ(limits, Reals(4));

    // The second answer is too short. Two keywords for four outputs are an unexpected response,
    // not the E_FAIL that the long list of numbers gave.
    bench.analyzer.AnswerInTurn("MCP:OFFS2:LIST:TEST?", {"REL,OR,AND,ABS", "REL,OR"});
    std::vector<MervonWCDMATestEnum> tests(4);
    EXPECT_EQ(offsets->QueryTest(&tests[0], &tests[1], &tests[2], &tests[3]), S_OK);
    EXPECT_EQ(tests, (std::vector{MervonWCDMATestRelative, MervonWCDMATestOR, MervonWCDMATestAND,
                                  MervonWCDMATestAbsolute}));
    EXPECT_EQ(offsets->QueryTest(&tests[0], &tests[1], &tests[2], &tests[3]), kUnexpectedResponse);
}

// ---- Both

TEST(ChannelPower, MembersThatAFamilyDoesNotHave) {
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode), zcu(kZcu, mode);
        ComPtr<Marker> marker;
        ComPtr<MultiCarrier> multiCarrier;
        // The objects themselves can be selected, even Offsets on kZcu; it is the call on them
        // that is refused. The two getters need an output to write to, hence the pointers above.
        const HRESULT refused[] = {
            Select<ChannelPower>(trb)->put_DataPoints(64),
            Select<ChannelPower>(hvk)->ConfigureNoPreset(),
            Select<ChannelPower>(hvk)->get_Marker(marker.Out()),
            Select<ChannelPower>(zcu)->put_IFGain(kOn),
            Select<Sweep>(zcu)->put_SweepPoints(1),
            Select<IMervonWCDMA>(trb)->get_MultiCarrierPower(multiCarrier.Out()),
            Select<Offsets>(zcu)->ConfigureAbsoluteLimit(0, 0, 0, 0),
        };
        // The number printed is the place in the list, counted from 0: 2 is get_Marker on kHvk.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
    }
}

}  // namespace
