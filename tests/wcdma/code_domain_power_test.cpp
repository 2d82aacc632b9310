/*
 * Drives the code domain power measurement through its interfaces and compares the exact text that
 * reaches a scripted analyzer. A Bench stands for one instrument model, live or simulated; Select
 * and Get reach the objects on it, and Sent yields either the commands a call sent or the message
 * of its refusal. Replies are scripted on bench.analyzer before the getter that reads them, so the
 * order of statements matters. Marker objects carry state between calls, because the marker chosen
 * by put_ActiveMarker is written into later commands. The tests set model families side by side,
 * since commands, limits and available members differ.
 */
#include "tests/wcdma/personality.h"

namespace {

using CodeDomain = IMervonWCDMACodeDomainPower;
using Display = IMervonWCDMACodeDomainPowerDisplay;
using Marker = IMervonWCDMACodeDomainPowerMarker;
using Sync = IMervonWCDMACodeDomainPowerSync;
using WindowX = IMervonWCDMACodeDomainPowerDisplayWindowX;
using WindowY = IMervonWCDMACodeDomainPowerDisplayWindowY;
using ChannelsBTS = IMervonWCDMACodeDomainPowerSymbolBoundaryBTSCustomList;
using ChannelsMS = IMervonWCDMACodeDomainPowerSymbolBoundaryMSCustomList;

using Reals = std::vector<double>;

// Follows one session in the order a user would work: configure, adjust, initiate, fetch, then
// place a marker. Sync, traces and marker are all taken from the same power object.
TEST(CodeDomainPower, MeasuresFromSelectionToTheChannel) {
    Bench bench(kTrb);
    const auto power = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_CodeDomainPower);
    const auto sync = Get(power, &CodeDomain::get_Sync);
    const auto traces = Get(power, &CodeDomain::get_Traces);
    const auto marker = Get(power, &CodeDomain::get_Marker);

    EXPECT_EQ(bench.Sent(power->Configure()), "CONF:CDP");
    EXPECT_EQ(bench.Sent(sync->put_Type(MervonWCDMASyncTypeSyncChannel)), "SENS:CDP:SYNC SCH");
    EXPECT_EQ(bench.Sent(sync->put_ScrambleCodeDownlink(511)), "SENS:CDP:SYNC:SCR:BTS 511");
    EXPECT_EQ(bench.Sent(power->put_ActiveThreshold(-40)), "CALC:CDP:ASET:THR -40");
    EXPECT_EQ(bench.Sent(power->put_MeasurementInterval(1)), "CALC:CDP:SWE:TIME 1");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:CDP");

    // Both values are exact in binary floating point, so the fetched numbers can be compared for
    // equality without a tolerance.
    const Reals powers{-1.5, -30.25};
    bench.analyzer.Answer("FETC:CDP2?", RealBlock(powers));
    // The trace is asked for by name but queried by number: "CodeDomainPower" has to lead to the 2
    // in FETC:CDP2?, or the scripted reply is not found.
    const auto codes =
        Get(traces, &IMervonWCDMACodeDomainPowerTraces::get_Item, Bstr("CodeDomainPower").Get());
    EXPECT_EQ(Take<double>(Get(codes, &IMervonWCDMACodeDomainPowerTrace::Fetch)), powers);

    // Choosing marker 3 gives the commands below their MARK3.
    EXPECT_EQ(marker->put_ActiveMarker(3), S_OK);
    // The fetch above has sent a query that no Sent call collected. Taking it here keeps it out of
    // the next comparison.
    bench.analyzer.TakeReceived();
    // One call sends two commands, state first and trace second, and Sent shows them separated by
    // a newline.
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(kOn, MervonWCDMACDPowerTraceCDPower)),
              "CALC:CDP:MARK3:STAT 1\nCALC:CDP:MARK3:TRAC CDP");
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeNextPeak)), "CALC:CDP:MARK3:MAX:NEXT");
    EXPECT_EQ(bench.Sent(marker->SetInstrumentFromMarker()), ":CALC:CDP:MARK3:SET:DESP");
}

// Each row holds a call, the text expected from trb and the text expected from hvk; a refusal
// message may stand in place of a command. Refusals come in two forms: NotSupported names the enum
// constant, while "Invalid value" gives the bare number, as for the long demod view, which is 5 on
// hvk.
TEST(CodeDomainPower, SendsWhatEachFamilyUnderstands) {
    Bench trb(kTrb), hvk(kHvk);
    ExpectByFamily(
        trb, hvk,
        {
            {[](Bench& bench) {
                 return Select<CodeDomain>(bench)->put_DataBitFormat(MervonWCDMABitFormatTristate);
             },
             "DISP:CDP:TEXT:BFOR TRI", "CALC:CDP:DBIT:FORMAT TRI"},
            {[](Bench& bench) {
                 return Select<CodeDomain>(bench)->put_TriggerSource(MervonWCDMATriggerSourceExternal1);
             },
             ":TRIG:CDP:SEQ:SOUR EXT1", "SENS:CDP:TRIG:SOUR EXT"},
            {[](Bench& bench) { return Select<Display>(bench)->put_View(MervonWCDMACDPowerViewDemodBits); },
             ":DISP:CDP:VIEW:SEL DBIT", ":DISP:CDP:VIEW DBIT"},
            {[](Bench& bench) {
                 // Gated and Custom are mirror images: trb refuses the first and sends the second,
                 // hvk does the reverse. The refusal names the method as put_SymbolBoundary,
                 // without the BTS of the call.
                 return Select<CodeDomain>(bench)->put_SymbolBoundaryBTS(MervonWCDMASymbolBoundaryGated);
             },
             NotSupported("MervonWCDMASymbolBoundaryGated", "val", "put_SymbolBoundary"), "SENS:CDP:SBO GAT"},
            {[](Bench& bench) {
                 return Select<CodeDomain>(bench)->put_SymbolBoundaryBTS(MervonWCDMASymbolBoundaryCustom);
             },
             "SENS:CDP:SBO CUST",
             NotSupported("MervonWCDMASymbolBoundaryCustom", "val", "put_SymbolBoundary")},
            {[](Bench& bench) { return Select<Display>(bench)->put_View(MervonWCDMACDPowerViewLongDemod); },
             ":DISP:CDP:VIEW:SEL LDEM", "MervonWCDMA: Invalid value (5) for method put_View, parameter val."},
        });

    const auto power = Select<CodeDomain>(trb);
    EXPECT_EQ(trb.Sent(power->put_PRACHSignature(15)), "SENS:CDP:PRAC:SIGN 15");
    // The argument 2 goes out as 1, so the flag is reduced to on or off and not sent as given.
    EXPECT_EQ(trb.Sent(power->put_SCHSuppression(2)), "CALC:CDP:SSUP:STAT 1");
    EXPECT_EQ(trb.Sent(power->put_SlotFormat(MervonWCDMASlotFormatAuto)), "SENS:CDP:SFOR:MS AUTO");
    // Support is decided per value and not only per member: trb took Tristate from this same
    // setter above but refuses Hex.
    EXPECT_EQ(trb.Sent(power->put_DataBitFormat(MervonWCDMABitFormatHex)),
              NotSupported("MervonWCDMABitFormatHex", "val", "put_DataBitFormat"));
    EXPECT_EQ(trb.Sent(Select<IMervonWCDMACodeDomainPowerMICH>(trb)->put_SpreadCode(12)),
              "SENS:CDP:MICH:SPR 12");
    EXPECT_EQ(hvk.Sent(Select<CodeDomain>(hvk)->put_ADCRange(MervonWCDMAADCRangeP18)),
              "SENS:CDP:ADC:RANG P18");
    // Both ADC ranges go to the same model, yet M6 is turned down by its number, 4, before a
    // command is sent.
    EXPECT_EQ(hvk.Sent(Select<CodeDomain>(hvk)->put_ADCRange(MervonWCDMAADCRangeM6)),
              "MervonWCDMA: Invalid value (4) for method put_ADCRange, parameter val.");
}

// ---- Rates and angles: enums whose values the analyzer knows as numbers

TEST(CodeDomainPower, RatesAndAnglesGoOutAsNumbers) {
    Bench bench(kTrb);
    const auto power = Select<CodeDomain>(bench);
    // The number sent is the rate itself and not the position of the constant in its enum. The
    // same holds for angles, where the N in N45 becomes a minus sign.
    EXPECT_EQ(bench.Sent(power->put_SymbolRate(MervonWCDMASymbolRate7500)), "CALC:CDP:SRAT 7500");
    EXPECT_EQ(bench.Sent(Select<Display>(bench)->put_SymbolRate(MervonWCDMASymbolRate120000)),
              ":CALC:CDP:SBO:SRAT 120000");
    EXPECT_EQ(bench.Sent(Select<Sync>(bench)->put_SpreadRate(MervonWCDMASymbolRate960000)),
              ":SENS:CDP:SYNC:SYMB:SRAT 960000");
    EXPECT_EQ(bench.Sent(power->put_TxDiversityIQRotation(MervonWCDMAIQRotationN45)),
              ":CALCulate:CDPower:IQPHase:ROTation -45");

    // The fastest rate is a known constant that these two setters do not take, so it is refused by
    // name. The message then uses the property name, SymbolRate or SpreadRate, without the put_
    // prefix.
    const std::string fastest = "MervonWCDMASymbolRate19200000";
    EXPECT_EQ(bench.Sent(power->put_SymbolRate(MervonWCDMASymbolRate19200000)),
              NotSupported(fastest, "SymbolRate", "SymbolRate"));
    EXPECT_EQ(bench.Sent(Select<Sync>(bench)->put_SpreadRate(MervonWCDMASymbolRate19200000)),
              NotSupported(fastest, "SymbolRate", "SpreadRate"));
    // Values outside the enum get the other message, with the bare number and the full method
    // name.
    EXPECT_EQ(bench.Sent(power->put_SymbolRate(MervonWCDMASymbolRateEnum{9})),
              "MervonWCDMA: Invalid value (9) for method put_SymbolRate, parameter val.");
    EXPECT_EQ(bench.Sent(power->put_TxDiversityIQRotation(MervonWCDMAIQRotationEnum{8})),
              "MervonWCDMA: Invalid value (8) for method put_TxDiversityIQRotation, parameter val.");
}

TEST(CodeDomainPower, RatesAndAnglesAreReadInEveryForm) {
    for (const std::string_view model : {kTrb, kHvk}) {
        Bench bench(model);
        const auto power = Select<CodeDomain>(bench);
        // Replies are used up in order. The first three are the same rate written plainly, with a
        // sign, and in quotes followed by a further field. The fourth is one off a known rate and
        // must fail, not be rounded to 30000.
        bench.analyzer.AnswerInTurn("CALC:CDP:SRAT?", {"30000", "+30000", "\"30000\",0", "30001"});
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(Get(power, &CodeDomain::get_SymbolRate), MervonWCDMASymbolRate30000);
        // The getter is called directly because its failing result is what the test compares.
        MervonWCDMASymbolRateEnum rate{};
        EXPECT_EQ(power->get_SymbolRate(&rate), kUnexpectedResponse);

        // Two-digit and three-digit exponents must both be read: -9.0 times ten to the first is
        // -90, hence N90.
        bench.analyzer.AnswerInTurn(":CALCulate:CDPower:IQPHase:ROTation?",
                                    {"-9.000000000E+01", "-9.00000000E+001"});
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(Get(power, &CodeDomain::get_TxDiversityIQRotation), MervonWCDMAIQRotationN90);
    }
}

TEST(CodeDomainPower, SomeSwitchesAreReadAsNumbers) {
    Bench bench(kTrb);
    const auto power = Select<CodeDomain>(bench);
    // No marker has been chosen on this bench, so the marker query carries the number 1.
    for (const char* query : {"CALC:CDP:DTXB?", "CALC:CDP:SSUP:STAT?", "SENS:CDP:PRAC:SIGN:AUTO?",
                              "DISP:CDP:CPOW:STAT?", "SENS:CDP:SSL:STAT?", "CALC:CDP:MARK1:STAT?"})
        bench.analyzer.Answer(query, "+1");
    EXPECT_TRUE(Get(power, &CodeDomain::get_DTXBurstDetectionEnabled));
    EXPECT_TRUE(Get(power, &CodeDomain::get_SCHSuppression));
    EXPECT_TRUE(Get(power, &CodeDomain::get_PRACHSignatureAuto));
    EXPECT_TRUE(Get(Select<Display>(bench), &Display::get_ChipPowerEnabled));
    EXPECT_TRUE(Get(Select<Sync>(bench), &Sync::get_SlotEnabled));
    EXPECT_TRUE(Get(Select<Marker>(bench), &Marker::get_Enabled));

    // The same "+1" that the six switches above accept is an unexpected response for this one.
    // Moving all switches to one shared parser would change one side or the other.
    bench.analyzer.Answer("CALC:CDP:TDPC:AUTO?", "+1");
    VARIANT_BOOL automatic = kOn;
    EXPECT_EQ(power->get_TDPCHAuto(&automatic), kUnexpectedResponse);
}

// ---- Markers

TEST(CodeDomainPower, MarkersOfEachFamily) {
    // The families differ in how many markers they have, 12 on trb and 4 on hvk, and that count is
    // also the limit which hvk applies to put_ActiveMarker.
    Bench trb(kTrb), hvk(kHvk);
    const auto marker = Select<Marker>(trb);
    // Choosing a marker sends nothing; the number is only remembered and turns up as MARK12 in the
    // commands that follow.
    EXPECT_EQ(trb.Sent(marker->put_ActiveMarker(12)), "");
    EXPECT_EQ(trb.Sent(marker->put_Position(1.5)), "CALC:CDP:MARK12:X 1.5");
    EXPECT_EQ(trb.Sent(marker->put_DeltaReference(2)), ":CALC:CDP:MARK12:REF 2");
    EXPECT_EQ(trb.Sent(marker->put_PositionOnPolar(2.5)), ":CALC:CDP:MARK12:SYMB 2.5");
    // Coupling is not tied to one marker, so its command has no number although marker 12 is
    // active.
    EXPECT_EQ(trb.Sent(marker->put_CoupleEnabled(kOn)), "CALC:CDP:MARK:COUP:STAT 1");
    EXPECT_EQ(trb.Sent(marker->put_Trace(MervonWCDMACDPowerTraceEnum{6})), "CALC:CDP:MARK12:TRAC ");
    EXPECT_EQ(Get(marker, &Marker::get_Count), 12);

    const auto other = Select<Marker>(hvk);
    // 5 is one past the last marker and is refused, while 4 is accepted below and then appears in
    // the MARK4 query.
    EXPECT_EQ(hvk.Sent(other->put_ActiveMarker(5)),
              "MervonWCDMA: Invalid value (5) for method put_ActiveMarker, parameter val.");
    EXPECT_EQ(Get(other, &Marker::get_Count), 4);
    EXPECT_EQ(hvk.Sent(other->put_ActiveMarker(4)), "");
    hvk.analyzer.Answer("CALC:CDP:MARK4:FUNC?", "BDEN");
    EXPECT_EQ(Get(other, &Marker::get_Function), MervonWCDMAMarkerFunctionBandDensity);
}

// ---- Lists of channels

TEST(CodeDomainPower, ChannelsGoOutAndComeBack) {
    Bench bench(kTrb);
    const auto bts = Select<ChannelsBTS>(bench);
    const auto ms = Select<ChannelsMS>(bench);
    // Preset uses short mnemonics and the other BTS list commands long ones. The comparison is on
    // exact text, so the spelling of each must be kept.
    EXPECT_EQ(bench.Sent(bts->Preset(MervonWCDMASymbolBoundaryTM1D64)), "SENS:CDP:SBO:LIST:BTS:PRES TM1D64");
    EXPECT_EQ(bench.Sent(bts->Initialize(MervonWCDMASymbolRate7500, 0, MervonWCDMAModulationTypeQPSK)),
              "SENSe:CDPower:SBOundary:LIST:BTS:INIT 7500,0,QPSK");
    // The arguments go out in the order index, rate, code, modulation; Append and Initialize leave
    // out the index.
    EXPECT_EQ(bench.Sent(bts->Replace(4, MervonWCDMASymbolRate960000, 255, MervonWCDMAModulationTypeQAM16)),
              "SENSe:CDPower:SBOundary:LIST:BTS:REPLace 4,960000,255,QAM16");
    EXPECT_EQ(bench.Sent(bts->Append(MervonWCDMASymbolRate15000, 3, MervonWCDMAModulationTypeEnum{4})),
              "SENSe:CDPower:SBOundary:LIST:BTS:APPend 15000,3,");
    // The MS list takes the fastest rate, which the BTS list refuses in the next test.
    EXPECT_EQ(bench.Sent(ms->Append(MervonWCDMASymbolRate19200000, 5, MervonWCDMAModulationMSTypeQPH)),
              "SENSe:CDPower:SBOundary:LIST:MS:APPend 19200000,5,QPH");

    // The starting values differ from those the first reply should produce, so an output left
    // untouched would show.
    auto rate = MervonWCDMASymbolRate7500;
    int32_t code = 0;
    auto modulation = MervonWCDMAModulationTypeAuto;
    // The first reply has all three fields, with quotes and a sign to strip. The second has the
    // rate alone.
    bench.analyzer.AnswerInTurn(":SENSe:CDPower:SBOundary:LIST:BTS:CHANnel? 2",
                                {"\"+30000\",12,\"QAM16\"", "15000"});
    EXPECT_EQ(bts->Channel(2, &rate, &code, &modulation), S_OK);
    EXPECT_EQ(std::tuple(rate, code, modulation),
              std::tuple(MervonWCDMASymbolRate30000, 12, MervonWCDMAModulationTypeQAM16));
    // With only a rate in the reply, the code falls from 12 to 0, while the modulation keeps the
    // QAM16 that the previous call left in the variable.
    EXPECT_EQ(bts->Channel(2, &rate, &code, &modulation), S_OK);
    EXPECT_EQ(std::tuple(rate, code, modulation),
              std::tuple(MervonWCDMASymbolRate15000, 0, MervonWCDMAModulationTypeQAM16));
    bench.analyzer.Answer("SENS:CDP:SBO:LIST:MS:NCH?", "3");
    EXPECT_EQ(Get(ms, &ChannelsMS::get_NumberOfChannels), 3);
}

TEST(CodeDomainPower, ChannelsThatAListCannotHold) {
    Bench bench(kHvk), simulated(kHvk, kSimulated);
    const auto bts = Select<ChannelsBTS>(bench);
    const auto ms = Select<ChannelsMS>(bench);
    EXPECT_EQ(bench.Sent(bts->Preset(MervonWCDMASymbolBoundaryCustom)),
              NotSupported("MervonWCDMASymbolBoundaryCustom", "Parameter", "Preset"));
    // Both the rate and the modulation are unacceptable here, and the message names the
    // modulation, so that is checked first. The Append below has a good modulation and therefore
    // gets as far as the rate.
    EXPECT_EQ(bench.Sent(bts->Replace(1, MervonWCDMASymbolRate19200000, 0, MervonWCDMAModulationTypeGated)),
              NotSupported("MervonWCDMAModulationTypeGated", "Modulation", "Replace"));
    EXPECT_EQ(bench.Sent(bts->Append(MervonWCDMASymbolRate19200000, 0, MervonWCDMAModulationTypeQPSK)),
              NotSupported("MervonWCDMASymbolRate19200000", "SymbolRate", "Append"));
    // Here it is the slowest rate that is refused: each list has its own set of rates.
    EXPECT_EQ(bench.Sent(ms->Initialize(MervonWCDMASymbolRate7500, 0, MervonWCDMAModulationMSTypeIPH)),
              NotSupported("MervonWCDMASymbolRate7500", "SymbolRate", "Initialize"));
    EXPECT_EQ(bench.Sent(ms->Append(MervonWCDMASymbolRateEnum{9}, 0, MervonWCDMAModulationMSTypeIPH)),
              "MervonWCDMA: Invalid value (9) for method Append, parameter SymbolRate.");

    // The code starts at 7 so that the 0 read back is known to have been written by Channel.
    auto rate = MervonWCDMASymbolRate7500;
    int32_t code = 7;
    auto modulation = MervonWCDMAModulationTypeAuto;
    const auto list = Select<ChannelsBTS>(simulated);
    // A simulated bench accepts the rate and modulation without complaint, but Channel then
    // returns fixed values, 15000, 0 and QPSK, and not what was appended.
    EXPECT_EQ(list->Append(MervonWCDMASymbolRate19200000, 0, MervonWCDMAModulationTypeAuto), S_OK);
    EXPECT_EQ(list->Channel(1, &rate, &code, &modulation), S_OK);
    EXPECT_EQ(std::tuple(rate, code, modulation),
              std::tuple(MervonWCDMASymbolRate15000, 0, MervonWCDMAModulationTypeQPSK));
}

// ---- Display

TEST(CodeDomainPower, WindowsHaveNames) {
    for (const Mode mode : {kLive, kSimulated}) {
        Bench bench(kHvk, mode);
        Bstr name;
        // The name comes from the driver itself: nothing is sent, in live or simulated mode.
        EXPECT_EQ(bench.Sent(Select<Display>(bench)->Name(name.Out(), 4, 2)), "");
        EXPECT_EQ(name.Utf8(), "SymbolPowerWithSymbolEVM");
        // Index2 is judged in the light of Index1: 2 is good for view 4 but refused for view 6.
        EXPECT_EQ(bench.Sent(Select<Display>(bench)->Name(name.Out(), 6, 2)),
                  NotSupported("2", "Index2", "Name"));
    }
}

TEST(CodeDomainPower, ScalesOfTheWindows) {
    constexpr auto kSymbolPower = MervonWCDMACDPowerViewWindowCodeDomainViewSymbPowerWindow;
    constexpr auto kPowerGraph = MervonWCDMACDPowerViewWindowPowerGraphViewCodeDomainPowerWindow;
    const std::string powerGraph = "MervonWCDMACDPowerViewWindowPowerGraphViewCodeDomainPowerWindow";
    Bench bench(kTrb);
    const auto x = Get(Select<Display>(bench), &Display::get_WindowX);
    const auto y = Get(Select<Display>(bench), &Display::get_WindowY);
    // One window constant supplies two numbers in the command, the view and the window within it:
    // the symbol power window of the code domain view becomes VIEW4:WIND2.
    EXPECT_EQ(bench.Sent(x->put_ScaleAuto(kSymbolPower, 1)),
              ":DISPlay:CDPower:VIEW4:WIND2:TRACe:X:SCALe:COUPle 1");
    EXPECT_EQ(bench.Sent(x->put_Scale(MervonWCDMACDPowerViewWindowDemodBitViewSymbPowerWindow, 5)),
              ":DISPlay:CDPower:VIEW5:WIND2:TRACe:X:SCALe:PDIVision 5");
    EXPECT_EQ(bench.Sent(y->put_Reference(kPowerGraph, -20.5)),
              ":DISPlay:CDPower:VIEW1:WIND1:TRACe:Y:SCALe:RLEVel -20.5");
    // The code span belongs to no single window, so this setter takes no window constant and its
    // path has no view number.
    EXPECT_EQ(bench.Sent(x->put_CodeStop(511)), "DISP:CDP:CDOM:SPAN:STOP 511");

    // Which windows are allowed depends on the axis and the property. The power graph takes a
    // reference on Y but not on X, and the symbol power window takes automatic scaling on X but
    // not on Y.
    EXPECT_EQ(bench.Sent(x->put_Reference(kPowerGraph, 0)),
              NotSupported(powerGraph, "Parameter", "Reference"));
    EXPECT_EQ(
        bench.Sent(y->put_ScaleAuto(kSymbolPower, kOn)),
        NotSupported("MervonWCDMACDPowerViewWindowCodeDomainViewSymbPowerWindow", "Parameter", "ScaleAuto"));
    EXPECT_EQ(bench.Sent(y->put_Scale(MervonWCDMACDPowerViewWindowEnum{11}, 1)),
              "MervonWCDMA: Invalid value (11) for method put_Scale, parameter Parameter.");

    // Reading is less strict than writing: the X reference of the power graph, refused by the
    // setter above, can still be queried.
    bench.analyzer.Answer(":DISPlay:CDPower:VIEW1:WIND1:TRACe:X:SCALe:RLEVel?", "2.5");
    // A reply of 2 reads as off for this switch.
    bench.analyzer.Answer(":DISPlay:CDPower:VIEW1:WIND1:TRACe:X:SCALe:COUPle?", "2");
    EXPECT_EQ(Get(x, &WindowX::get_Reference, kPowerGraph), 2.5);
    EXPECT_FALSE(Get(x, &WindowX::get_ScaleAuto, kPowerGraph));
}

// ---- Simulated values and refusals

TEST(CodeDomainPower, SimulatedValues) {
    constexpr auto kAnyWindow = MervonWCDMACDPowerViewWindowIQErrorViewEVMWindow;
    Bench bench(kTrb, kSimulated);
    const auto display = Select<Display>(bench);
    const auto x = Select<WindowX>(bench);
    EXPECT_EQ(Get(display, &Display::get_Title), "Modulation Analysis");
    // The simulated defaults differ by axis: the scale is 10 on X and 0 on Y.
    EXPECT_EQ(Get(x, &WindowX::get_Reference, kAnyWindow), 10);
    EXPECT_EQ(Get(x, &WindowX::get_Scale, kAnyWindow), 10);
    EXPECT_EQ(Get(Select<WindowY>(bench), &WindowY::get_Scale, kAnyWindow), 0);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_ActiveMarker), 0);
    // Here the simulation does store what it is given, including the fastest rate, and the getter
    // returns it.
    EXPECT_EQ(display->put_SymbolRate(MervonWCDMASymbolRate19200000), S_OK);
    EXPECT_EQ(Get(display, &Display::get_SymbolRate), MervonWCDMASymbolRate19200000);
}

TEST(CodeDomainPower, MembersThatAFamilyDoesNotHave) {
    // Refusal by model must not depend on the mode, so a simulated bench has to give the same
    // result as a live one.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode), zcu(kZcu, mode);
        const auto power = Select<CodeDomain>(trb);
        const HRESULT refused[] = {
            power->put_ADCRange(MervonWCDMAADCRangeAuto),
            power->put_DataBitTristateThreshold(1),
            power->put_CompressedModeMethod(MervonWCDMACompressedModeNone),
            Select<Marker>(trb)->put_Function(MervonWCDMAMarkerFunctionOff),
            Select<CodeDomain>(hvk)->put_THSDPCCH(1),
            Select<CodeDomain>(hvk)->put_ModulationScheme(MervonWCDMAModulationTypeAuto),
            Select<Marker>(hvk)->SetInstrumentFromMarker(),
            Select<Display>(hvk)->put_ViewNSelect(1),
            Select<WindowX>(hvk)->put_CodeStart(1),
            Select<Sync>(zcu)->put_Slot(1),
        };
        // The loop variable must be a reference: its address minus the start of the array is the
        // index printed on failure. A failing put_CompressedModeMethod, for example, prints 2.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
    }
}

}  // namespace
