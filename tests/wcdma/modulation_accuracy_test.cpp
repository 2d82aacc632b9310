/*
 * Exercises the modulation accuracy measurement by calling its interfaces on a bench and comparing
 * the text that reaches the analyzer, or the error text where a call is refused before anything is
 * sent. Queries are answered from replies registered beforehand under the exact query string, so
 * the spelling of a header matters for reads as well as writes. Benches of the kinds kTrb, kHvk
 * and kZcu differ in headers, accepted values and members. A marker number set on an object
 * carries over into its later commands, so the order of calls within a test counts. Simulated
 * benches check default and stored values instead of traffic.
 */
#include "tests/wcdma/personality.h"

namespace {

using Accuracy = IMervonWCDMAModulationAccuracy;
using Display = IMervonWCDMAModulationAccuracyDisplay;
using Estimator = IMervonWCDMAModulationAccuracyMultiChannelEstimator;
using Filter = IMervonWCDMAModulationAccuracyFilter;
using Limits = IMervonWCDMAModulationAccuracyLimits;
using Marker = IMervonWCDMAModulationAccuracyMarker;
using MICH = IMervonWCDMAModulationAccuracyMICH;
using Polar = IMervonWCDMAModulationAccuracyDisplayPolar;
using Sync = IMervonWCDMAModulationAccuracySync;
using WindowX = IMervonWCDMAModulationAccuracyDisplayWindowX;
using WindowY = IMervonWCDMAModulationAccuracyDisplayWindowY;
using ChannelsBTS = IMervonWCDMAModulationAccuracySymbolBoundaryBTSCustomList;
using ChannelsMS = IMervonWCDMAModulationAccuracySymbolBoundaryMSCustomList;

TEST(ModulationAccuracy, MeasuresFromSelectionToTheMarker) {
    Bench bench(kTrb);
    const auto accuracy = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_ModulationAccuracy);
    const auto average = Get(accuracy, &Accuracy::get_Average);
    const auto limits = Get(accuracy, &Accuracy::get_Limits);
    const auto sync = Get(accuracy, &Accuracy::get_Sync);
    const auto traces = Get(accuracy, &Accuracy::get_Traces);
    const auto marker = Get(accuracy, &Accuracy::get_Marker);

    EXPECT_EQ(bench.Sent(accuracy->Configure()), "CONF:RHO");
    EXPECT_EQ(bench.Sent(average->put_Count(10)), "SENS:RHO:AVER:COUN 10");
    EXPECT_EQ(bench.Sent(limits->put_CPICHReference(-10.5)), "CALC:RHO:LIM:CPIC:BTS:POW -10.5");
    EXPECT_EQ(bench.Sent(limits->put_CPICHError(-30)), "CALC:RHO:LIM:CPIC:BTS -30");
    EXPECT_EQ(bench.Sent(sync->put_TypeUplink(MervonWCDMASyncUplinkTypePRACHMessage)),
              "SENS:RHO:SYNC:MS PMES");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:RHO");

    // Choosing a marker sends nothing. The driver keeps the number and puts it into the headers
    // that follow, which is why the commands below say MARK2.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(2)), "");
    // One call becomes two commands, the state before the trace, both for the marker chosen above.
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(kOn, MervonWCDMAModulationAccuracyTracePError)),
              "CALC:RHO:MARK2:STAT 1\nCALC:RHO:MARK2:TRAC PERR");
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeNextPeakRight)),
              "CALC:RHO:MARK2:MAX:RIGH");
    // Both replies must be in place before Query runs, since it asks for X and Y within one call.
    // The exponent form 1.28E+03 has to come out as 1280.
    bench.analyzer.Answer("CALC:RHO:MARK2:X?", "1.28E+03");
    bench.analyzer.Answer("CALC:RHO:MARK2:Y?", "4.5");
    double position = 0, amplitude = 0;
    EXPECT_EQ(bench.Sent(marker->Query(&position, &amplitude)), "CALC:RHO:MARK2:X?\nCALC:RHO:MARK2:Y?");
    EXPECT_EQ(std::tuple(position, amplitude), std::tuple(1280, 4.5));
}

TEST(ModulationAccuracy, SendsWhatEachFamilyUnderstands) {
    Bench trb(kTrb), hvk(kHvk);
    ExpectByFamily(
        trb, hvk,
        {
            {[](Bench& bench) {
                 // Both families take the interval as a share of a frame: a frame has 15 slots, so
                 // three slots are 3 / 15 = 0.2. The header is what differs.
                 return Select<Accuracy>(bench)->put_MeasurementInterval(MervonWCDMAMeasurementInterval3Slot);
             },
             "SENS:RHO:CAPT:TIME:FRAM 0.2", "SENS:RHO:CAPT:TIME 0.2"},
            {[](Bench& bench) {
                 return Select<Accuracy>(bench)->put_TriggerSource(MervonWCDMATriggerSourceExternal1);
             },
             ":TRIG:RHO:SEQ:SOUR EXT1", "SENS:RHO:TRIG:SOUR EXT"},
            {[](Bench& bench) {
                 // The first family has no text for this source, so the driver refuses it with the
                 // number of the enum value, and no command goes out. The second family accepts
                 // the same value.
                 return Select<Accuracy>(bench)->put_TriggerSource(MervonWCDMATriggerSourceIF);
             },
             "MervonWCDMA: Invalid value (7) for method put_TriggerSource, parameter val.",
             "SENS:RHO:TRIG:SOUR IF"},
            {[](Bench& bench) { return Select<Filter>(bench)->put_Alpha(0.22); },
             "SENS:RHO:FILT:RRC:ALPH 0.22", "SENS:RHO:ALPH 0.22"},
            {[](Bench& bench) {
                 return Select<Display>(bench)->put_View(MervonWCDMAModulationAccuracyViewCDError);
             },
             ":DISP:RHO:VIEW CDE", ":DISP:RHO:VIEW CDER"},
            // Code domain power refuses one of these on each family; here the analyzer judges.
            {[](Bench& bench) {
                 return Select<Accuracy>(bench)->put_SymbolBoundaryBTS(MervonWCDMASymbolBoundaryGated);
             },
             "SENS:RHO:SBO GAT", "SENS:RHO:SBO GAT"},
            {[](Bench& bench) {
                 return Select<Accuracy>(bench)->put_SymbolBoundaryBTS(MervonWCDMASymbolBoundaryCustom);
             },
             "SENS:RHO:SBO CUST", "SENS:RHO:SBO CUST"},
        });

    const auto accuracy = Select<Accuracy>(trb);
    EXPECT_EQ(trb.Sent(accuracy->put_ActiveThreshold(-20.5)), "CALC:RHO:ASET:THR -20.5");
    EXPECT_EQ(trb.Sent(accuracy->put_IQOffsetEnabled(1)), "CALC:RHO:IQOF:INCL 1");
    // For this value the driver has no text to send, but it does not refuse the call either: the
    // command goes out and ends after its space. The comparison is exact, so that trailing space
    // counts.
    EXPECT_EQ(trb.Sent(accuracy->put_SlotFormat(MervonWCDMASlotFormatEnum{7})), "SENS:RHO:SFOR:MS ");
    EXPECT_EQ(trb.Sent(accuracy->put_Transient(MervonWCDMAIncludeModeExclude)),
              "SENS:RHO:SWE:TIME:TRAN EXCL");
    EXPECT_EQ(trb.Sent(accuracy->put_PRACHSignature(15)), "SENS:RHO:PRAC:SIGN 15");
    // The estimator is reached through its parent here, while other tests select such an interface
    // directly. Its command goes to the same analyzer either way.
    EXPECT_EQ(trb.Sent(Get(accuracy, &Accuracy::get_MulticarrierEstimator)
                           ->put_TimingMode(MervonWCDMAMultiChannelEstimatorTimingModeGlobal)),
              "SENS:RHO:MCES:TIM GLOB");
    EXPECT_EQ(hvk.Sent(Select<Accuracy>(hvk)->put_SyncChannel(MervonWCDMAIncludeModeInclude)),
              "SENS:RHO:SWE:TIME:SCH INCL");
    // A range can be refused although the family has the property: the error names the value, 9,
    // and not a missing feature. Contrast this with the last test, where the whole member is
    // refused on the other family.
    EXPECT_EQ(hvk.Sent(Select<Accuracy>(hvk)->put_ADCRange(MervonWCDMAADCRangeP24)),
              "MervonWCDMA: Invalid value (9) for method put_ADCRange, parameter val.");
}

// ---- Replies

TEST(ModulationAccuracy, ReadsTheMeasurementIntervalInEveryForm) {
    // One family's query and its replies. The position of a reply in the list is the enum value
    // that it must be read as.
    struct Case {
        std::string_view model;
        const char* query;
        std::vector<std::string> replies;
    };
    // The replies stand for the same three intervals in different notations: three-digit
    // exponents, a leading plus sign, quotes around the number and a plain 1.0. The first is a
    // rounded figure, 0.067 for 1 / 15, so a reader that compared with the unrounded fraction
    // would miss it.
    const Case cases[] = {
        {kTrb, "SENSe:RHO:CAPTure:TIME:FRAMe?", {"6.700000000E-02", "2.000000000E-01", "1.000000000E+00"}},
        {kHvk, "SENSe:RHO:CAPTure:TIME?", {"+6.70000000E-002", "\"+2.00000000E-001\"", "1.0"}},
    };
    for (const Case& given : cases) {
        Bench bench(given.model);
        const auto accuracy = Select<Accuracy>(bench);
        // The counter serves as index and as expected enum value at once. With the replies 0.067,
        // 0.2 and 1.0 the results must be 0, 1 and 2, so the order of the replies above must not
        // change.
        for (int32_t interval = 0; interval < 3; ++interval) {
            bench.analyzer.Answer(given.query, given.replies[interval]);
            EXPECT_EQ(Get(accuracy, &Accuracy::get_MeasurementInterval), interval) << given.query;
        }
        // A number that matches none of the intervals is an error. It is not moved to the nearest
        // one, although 0.5 is a valid number.
        bench.analyzer.Answer(given.query, "0.5");
        MervonWCDMAMeasurementIntervalEnum interval{};
        EXPECT_EQ(accuracy->get_MeasurementInterval(&interval), kUnexpectedResponse);
    }
}

TEST(ModulationAccuracy, SomeSwitchesAreReadAsNumbers) {
    // All six queries get the same reply, +1, so any difference in the results comes from how the
    // driver reads each switch. The first three properties parse a number and see 1. The other
    // three do not accept the plus sign and report an unexpected response.
    Bench bench(kTrb);
    for (const char* query : {"SENS:RHO:FILT:RRC:STAT?", "SENS:RHO:SSL:STAT?", "CALC:RHO:MARK1:STAT?",
                              "SENS:RHO:MICH:STAT?", "SENS:RHO:MCES?", "CALC:RHO:DTXB?"})
        bench.analyzer.Answer(query, "+1");
    EXPECT_TRUE(Get(Select<Filter>(bench), &Filter::get_Enabled));
    EXPECT_TRUE(Get(Select<Sync>(bench), &Sync::get_SlotEnabled));
    EXPECT_TRUE(Get(Select<Marker>(bench), &Marker::get_Enabled));

    VARIANT_BOOL enabled = kOn;
    EXPECT_EQ(Select<MICH>(bench)->get_Enabled(&enabled), kUnexpectedResponse);
    EXPECT_EQ(Select<Estimator>(bench)->get_Enabled(&enabled), kUnexpectedResponse);
    EXPECT_EQ(Select<Accuracy>(bench)->get_DTXBurstDetectionEnabled(&enabled), kUnexpectedResponse);
}

TEST(ModulationAccuracy, SpreadRateIsANumber) {
    Bench bench(kTrb);
    const auto sync = Select<Sync>(bench);
    EXPECT_EQ(bench.Sent(sync->put_SpreadRate(MervonWCDMASymbolRate960000)),
              "SENS:RHO:SYNC:SYMB:SRAT 960000");
    // This rate is known to the enum but not to this property, and the refusal comes before
    // anything is sent. The lists of channels further down do accept it, so the set of valid rates
    // belongs to the member and not to the type.
    EXPECT_EQ(bench.Sent(sync->put_SpreadRate(MervonWCDMASymbolRate19200000)),
              NotSupported("MervonWCDMASymbolRate19200000", "SymbolRate", "SpreadRate"));
    // The reply holds more than the number: quotes, a plus sign and a second field after a comma.
    // Reading has to stop at the end of the first field and still arrive at 30000.
    bench.analyzer.Answer("SENS:RHO:SYNC:SYMB:SRAT?", "\"+30000\",4");
    EXPECT_EQ(Get(sync, &Sync::get_SpreadRate), MervonWCDMASymbolRate30000);
}

// ---- Markers

TEST(ModulationAccuracy, MarkersOfEachFamily) {
    // The two families count their markers differently, 12 against 4, and the count is also the
    // highest number that put_ActiveMarker takes in this measurement.
    Bench trb(kTrb), hvk(kHvk);
    const auto marker = Select<Marker>(trb);
    EXPECT_EQ(Get(marker, &Marker::get_Count), 12);
    EXPECT_EQ(trb.Sent(marker->put_ActiveMarker(12)), "");
    // Small numbers go out in exponent form with a two-digit exponent, so 1e-7 is written as
    // 1e-07.
    EXPECT_EQ(trb.Sent(marker->put_Position(1e-7)), "CALC:RHO:MARK12:X 1e-07");
    EXPECT_EQ(trb.Sent(marker->put_DeltaReference(2)), ":CALC:RHO:MARK12:REF 2");
    // The position on the polar plot goes out as a whole number of chips: 4.75 is rounded to 5.
    // Reading does not round, as the reply of 4.75 below shows, so a value written and then read
    // back may differ.
    EXPECT_EQ(trb.Sent(marker->put_PositionOnPolar(4.75)), ":CALC:RHO:MARK12:CHIP 5");
    // Coupling carries no marker number, although marker 12 is active. Adding the number here
    // would change the command.
    EXPECT_EQ(trb.Sent(marker->put_CoupleEnabled(kOn)), "CALC:RHO:MARK:COUP:STAT 1");
    EXPECT_EQ(trb.Sent(marker->put_Type(MervonWCDMAMarkerTypeEnum{3})), "CALC:RHO:MARK12:MODE ");
    trb.analyzer.Answer(":CALC:RHO:MARK12:CHIP?", "4.75");
    EXPECT_EQ(Get(marker, &Marker::get_PositionOnPolar), 4.75);

    const auto other = Select<Marker>(hvk);
    EXPECT_EQ(Get(other, &Marker::get_Count), 4);
    // The refused 5 leaves the former choice in force, so the next command still goes to marker 1.
    EXPECT_EQ(hvk.Sent(other->put_ActiveMarker(5)),
              "MervonWCDMA: Invalid value (5) for method put_ActiveMarker, parameter val.");
    EXPECT_EQ(hvk.Sent(other->put_Function(MervonWCDMAMarkerFunctionBandDensity)),
              "CALC:RHO:MARK1:FUNC BDEN");
}

// ---- Lists of channels

TEST(ModulationAccuracy, ChannelsGoOutAndComeBack) {
    // The list for base stations and the one for mobiles share their command forms but not their
    // valid values, which is why a rate or modulation is tried on both sides below.
    Bench bench(kHvk);
    const auto bts = Select<ChannelsBTS>(bench);
    const auto ms = Select<ChannelsMS>(bench);
    EXPECT_EQ(bench.Sent(bts->Preset(MervonWCDMASymbolBoundaryTM1D64)), "SENS:RHO:SBO:LIST:BTS:PRES TM1D64");
    // A code of -1 is passed on as it stands; the driver checks the two enum arguments here and
    // leaves the number to the analyzer.
    EXPECT_EQ(bench.Sent(bts->Initialize(MervonWCDMASymbolRate7500, -1, MervonWCDMAModulationTypeQAM16)),
              "SENSe:RHO:SBOundary:LIST:BTS:INIT 7500,-1,QAM16");
    EXPECT_EQ(bench.Sent(bts->Append(MervonWCDMASymbolRate30000, 5, MervonWCDMAModulationTypeQPSK)),
              "SENSe:RHO:SBOundary:LIST:BTS:APPend 30000,5,QPSK");
    // The first number is the position in the list that gets replaced, ahead of the rate, code and
    // branch of the new entry.
    EXPECT_EQ(bench.Sent(ms->Replace(2, MervonWCDMASymbolRate19200000, 0, MervonWCDMAModulationMSTypeQPH)),
              "SENSe:RHO:SBOundary:LIST:MS:REPLace 2,19200000,0,QPH");

    // The rate of 19200000 passes and the modulation is what gets refused, as the parameter name
    // in the message shows. Refused calls send nothing, so the list in the analyzer stays as it
    // was.
    EXPECT_EQ(bench.Sent(bts->Append(MervonWCDMASymbolRate19200000, 0, MervonWCDMAModulationTypeGated)),
              NotSupported("MervonWCDMAModulationTypeGated", "Modulation", "Append"));
    EXPECT_EQ(bench.Sent(bts->Preset(MervonWCDMASymbolBoundaryAuto)),
              NotSupported("MervonWCDMASymbolBoundaryAuto", "Parameter", "Preset"));
    // The rate of 7500 was fine for the other list above but is refused for this one.
    EXPECT_EQ(bench.Sent(ms->Initialize(MervonWCDMASymbolRate7500, 0, MervonWCDMAModulationMSTypeIPH)),
              NotSupported("MervonWCDMASymbolRate7500", "SymbolRate", "Initialize"));

    // These start at values other than the expected ones, so an output that the call forgets to
    // write makes the comparison fail: 7500 must become 15000, 0 must become 3 and IPH must become
    // QPH.
    auto rate = MervonWCDMASymbolRate7500;
    int32_t code = 0;
    auto branch = MervonWCDMAModulationMSTypeIPH;
    // The position is part of the query itself, after the question mark, so the reply is
    // registered for entry 2 alone.
    bench.analyzer.Answer(":SENSe:RHO:SBOundary:LIST:MS:CHANnel? 2", "+15000,+3,QPH");
    EXPECT_EQ(ms->Channel(2, &rate, &code, &branch), S_OK);
    EXPECT_EQ(std::tuple(rate, code, branch),
              std::tuple(MervonWCDMASymbolRate15000, 3, MervonWCDMAModulationMSTypeQPH));
    bench.analyzer.Answer("SENS:RHO:SBO:LIST:BTS:NCH?", "+2");
    EXPECT_EQ(Get(bts, &ChannelsBTS::get_NumberOfChannels), 2);
}

// ---- Display

TEST(ModulationAccuracy, WindowsHaveNames) {
    // Names come from the driver and not from the analyzer, so both modes must give the same text,
    // and the live bench must see no traffic.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench bench(kHvk, mode);
        const auto display = Select<Display>(bench);
        struct Case {
            int32_t view, window;
            const char* name;
        };
        // The pairs are a view and a window within it, both counted from 1. View 2 has three
        // windows, while view 3 is listed with just one, which the refusal below relies on.
        for (const Case& expected :
             {Case{2, 1, "EVM"}, Case{2, 2, "MagError"}, Case{2, 3, "PhaseError"}, Case{3, 1, "CDP"},
              Case{6, 1, "EVM2"}, Case{6, 2, "CDE"}, Case{6, 3, "FrequencyError"}}) {
            Bstr name;
            EXPECT_EQ(bench.Sent(display->Name(name.Out(), expected.view, expected.window)), "");
            EXPECT_EQ(name.Utf8(), expected.name);
        }
        // A refused call must leave the caller's string alone. The pointers are compared, not the
        // texts, since a new string with the same words would mean that the output had been
        // written. The string stays owned by before, so name must not be freed.
        const Bstr before("as before");
        BSTR name = before.Get();
        EXPECT_EQ(bench.Sent(display->Name(&name, 3, 2)), NotSupported("2", "Index2", "Name"));
        EXPECT_EQ(name, before.Get());
    }
}

TEST(ModulationAccuracy, DisplaySettings) {
    Bench bench(kTrb);
    const auto display = Select<Display>(bench);
    const auto polar = Get(display, &Display::get_Polar);
    // Inside a quoted argument a quote is written twice, so "burst" gets two quotes on either
    // side, and the closing one of the argument makes three at the end. The percent sign has to
    // pass through unchanged.
    EXPECT_EQ(bench.Sent(display->put_Title(Bstr("50 % \"burst\"").Get())),
              ":DISP:RHO:ANN:TITL:DATA \"50 % \"\"burst\"\"\"");
    EXPECT_EQ(bench.Sent(display->put_TimeOffsetUnit(MervonWCDMATimeOffsetUnitSecond)),
              "DISP:RHO:VIEW:WIND:TEXT:TFUN SEC");
    // The polar settings have no window parameter, as their headers name window 2 themselves.
    EXPECT_EQ(bench.Sent(polar->put_Offset(-3)), "DISP:RHO:VIEW:WIND2:TRAC:COFF -3");
    EXPECT_EQ(bench.Sent(polar->put_Trace(MervonWCDMADisplayPolarTraceConstellationOnly)),
              "DISP:RHO:VIEW:WIND2:TRAC:POL CONS");
    // The comma lies within the quotes, so it belongs to the title and must not end the reply as
    // it ends a field elsewhere.
    bench.analyzer.Answer(":DISP:RHO:ANN:TITL:DATA?", "\"Uplink, carrier 2\"");
    EXPECT_EQ(Get(display, &Display::get_Title), "Uplink, carrier 2");
}

TEST(ModulationAccuracy, ScalesOfTheWindows) {
    // Each constant stands for a view and a window together, and the driver splits it into the two
    // numbers of the header: kMagnitude gives VIEW2:WINDow2, kPeakError VIEW6:WINDow2 and kBars
    // VIEW3:WINDow1.
    constexpr auto kMagnitude = MervonWCDMAModulationAccuracyViewWindowIQErrorViewMagErrorWindow;
    constexpr auto kPeakError = MervonWCDMAModulationAccuracyViewWindowSlotCDEEVMViewPeakCDEWindow;
    constexpr auto kBars = MervonWCDMAModulationAccuracyViewWindowCDPowerViewPowerBarGraphWindow;
    Bench bench(kTrb);
    const auto x = Get(Select<Display>(bench), &Display::get_WindowX);
    const auto y = Get(Select<Display>(bench), &Display::get_WindowY);
    EXPECT_EQ(bench.Sent(x->put_Scale(kMagnitude, 0.5)), ":DISPlay:RHO:VIEW2:WINDow2:TRACe:X:PDIVision 0.5");
    EXPECT_EQ(bench.Sent(x->put_CodeStart(-1)), "DISP:RHO:CDOM:SPAN:STAR -1");
    EXPECT_EQ(bench.Sent(y->put_Reference(kBars, -10.5)), ":DISPlay:RHO:VIEW3:WINDow1:TRACe:Y:RLEVel -10.5");
    EXPECT_EQ(bench.Sent(y->put_ScaleAuto(kPeakError, 1)), ":DISPlay:RHO:VIEW6:WINDow2:TRACe:Y:COUPle 1");

    // Where the horizontal axis has no scale, it can be read all the same.
    EXPECT_EQ(bench.Sent(x->put_Reference(kBars, 1)),
              NotSupported("MervonWCDMAModulationAccuracyViewWindowCDPowerViewPowerBarGraphWindow",
                           "Parameter", "Reference"));
    EXPECT_EQ(bench.Sent(x->put_ScaleAuto(kPeakError, kOn)),
              NotSupported("MervonWCDMAModulationAccuracyViewWindowSlotCDEEVMViewPeakCDEWindow", "Parameter",
                           "ScaleAuto"));
    bench.analyzer.Answer(":DISPlay:RHO:VIEW3:WINDow1:TRACe:X:RLEVel?", "2.5");
    // A reply of 2 is accepted without an error but does not count as on; the marker switch of
    // power control treats the same number differently.
    bench.analyzer.Answer(":DISPlay:RHO:VIEW3:WINDow1:TRACe:X:COUPle?", "2");
    EXPECT_EQ(Get(x, &WindowX::get_Reference, kBars), 2.5);
    EXPECT_FALSE(Get(x, &WindowX::get_ScaleAuto, kBars));
}

// ---- Simulated values and refusals

TEST(ModulationAccuracy, SimulatedValues) {
    constexpr auto kSlotError = MervonWCDMAModulationAccuracyViewWindowSlotCDEEVMViewEVMWindow;
    constexpr auto kMagnitude = MervonWCDMAModulationAccuracyViewWindowIQErrorViewMagErrorWindow;
    Bench bench(kTrb, kSimulated);
    const auto x = Select<WindowX>(bench);
    // Without an analyzer a first read gives the driver's own default, and these differ even
    // between related properties: the horizontal scale starts at 10, the vertical one at 0 and the
    // active marker at 0.
    EXPECT_EQ(Get(Select<Display>(bench), &Display::get_Title), "Modulation Analysis");
    EXPECT_EQ(Get(x, &WindowX::get_Reference, kMagnitude), 10);
    EXPECT_EQ(Get(x, &WindowX::get_Scale, kMagnitude), 10);
    EXPECT_EQ(Get(Select<WindowY>(bench), &WindowY::get_Scale, kMagnitude), 0);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_ActiveMarker), 0);

    // All windows share one simulated value, also those that an analyzer refuses.
    EXPECT_EQ(x->put_Reference(kSlotError, 2.5), S_OK);
    EXPECT_EQ(Get(x, &WindowX::get_Reference, kMagnitude), 2.5);
}

TEST(ModulationAccuracy, MembersThatAFamilyDoesNotHave) {
    // The refusals must not depend on a connection, so each member is tried live and in
    // simulation. Otherwise a program that was tested in simulation could fail at the analyzer.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode), zcu(kZcu, mode);
        // Selecting an interface succeeds on each of these benches; it is the member called on it
        // that reports the missing feature. The argument {} is the zero value of the enum, enough
        // for a call that must fail because of the model.
        const HRESULT refused[] = {
            Select<Accuracy>(trb)->put_ADCRange(MervonWCDMAADCRangeAuto),
            Select<Accuracy>(trb)->put_SyncChannel(MervonWCDMAIncludeModeInclude),
            Select<Marker>(trb)->put_Function(MervonWCDMAMarkerFunctionOff),
            Select<Accuracy>(hvk)->ConfigureNoPreset(),
            Select<Accuracy>(hvk)->put_IFGain(kOn),
            Select<Marker>(hvk)->put_PositionOnPolar(1),
            Select<Display>(hvk)->put_ViewNSelect(1),
            Select<Polar>(hvk)->put_Points(1),
            Select<WindowY>(hvk)->put_Scale({}, 1),
            Select<Limits>(zcu)->put_Rho(1),
        };
        // The loop variable is a reference, so its address minus the start of the array is the
        // index of the entry. A failure then tells which call was not refused; with a copy the
        // subtraction would be meaningless.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
    }
}

}  // namespace
