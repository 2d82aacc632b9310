// Power control and power vs time.
#include "tests/wcdma/personality.h"

namespace {

using PowerControl = IMervonWCDMAPowerControl;
using Sync = IMervonWCDMAPowerControlSync;
using Filter = IMervonWCDMAPowerControlFilter;
using Slot = IMervonWCDMAPowerControlSlot;
using PRACH = IMervonWCDMAPowerControlPRACHPower;
using Channels = IMervonWCDMAPowerControlSymbolBoundaryMSCustomList;
using Display = IMervonWCDMAPowerControlDisplay;
using WindowX = IMervonWCDMAPowerControlDisplayWindowX;
using WindowY = IMervonWCDMAPowerControlDisplayWindowY;
using Marker = IMervonWCDMAPowerControlMarker;
using PowerVsTime = IMervonWCDMAPowerVsTime;
using Mask = IMervonWCDMAPowerVsTimeMask;
using Regions = IMervonWCDMAPowerVsTimeMaskRegions;
using BurstMarker = IMervonWCDMAPowerVsTimeMarker;

using Reals = std::vector<double>;
using Tests = std::vector<MervonWCDMATestEnum>;

// What a list member returns when the array handed to it is null, as the mask regions check below.
constexpr HRESULT kNullPointer = HResult(0x80047058);

// ---- Power control

TEST(PowerControl, MeasuresFromSelectionToMarker) {
    // This test walks through a measurement on one bench. The slot, sync, trace and marker objects
    // are children of the same measurement, and their commands arrive in the order of the calls.
    Bench bench(kTrb);
    const auto power = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_PowerControl);
    const auto slot = Get(power, &PowerControl::get_Slot);
    const auto sync = Get(power, &PowerControl::get_Sync);
    const auto traces = Get(power, &PowerControl::get_Traces);
    const auto marker = Get(power, &PowerControl::get_Marker);

    EXPECT_EQ(bench.Sent(power->Configure()), "CONF:PCON");
    // The enum name is longer than the keyword that goes out: SPhase is sent as SPH, and the chip
    // power method below as CPOW. A wrong mapping would show here and not in the compiler.
    EXPECT_EQ(bench.Sent(power->put_MeasurementType(MervonWCDMAPControlMeasurementTypeSPhase)),
              "SENS:PCON:TYPE SPH");
    EXPECT_EQ(bench.Sent(power->put_MeasurementMethod(MervonWCDMAPControlMeasurementMethodChipPower)),
              "SENS:PCON:METH CPOW");
    EXPECT_EQ(bench.Sent(power->put_ChipRate(3.84e6)), "SENS:PCON:CRAT 3840000");
    EXPECT_EQ(bench.Sent(power->put_CaptureInterval(2)), "SENS:PCON:CAPT:TIME 2");
    // This is 2 to the power of 24 less 1, and it must arrive with all its digits and without an
    // exponent.
    EXPECT_EQ(bench.Sent(power->put_ScrambleCode(16777215)), "SENS:PCON:SYNC:SCR 16777215");
    // The delay is a small fraction but still goes out as a plain decimal, 0.000125, whereas the
    // interval in the next line is a whole number without a decimal point.
    EXPECT_EQ(bench.Sent(slot->put_Delay(0.000125)), "CALC:PCON:SLOT:DEL 0.000125");
    EXPECT_EQ(bench.Sent(slot->put_Interval(2560)), "CALC:PCON:SLOT:INT 2560");
    EXPECT_EQ(bench.Sent(slot->put_Format(MervonWCDMASlotFormatAuto)), "SENS:PCON:SLOT:FORM AUTO");
    EXPECT_EQ(bench.Sent(sync->put_SlotEnabled(1)), "SENS:PCON:SSL:STAT 1");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:PCON");

    const Reals powers{-20.5, -21.5};
    // The trace named SlotAbsolutePower is the third result, so its data is asked for under
    // FETC:PCON3?. The reply is a binary block, and both negative powers must come back unchanged.
    bench.analyzer.Answer("FETC:PCON3?", RealBlock(powers));
    const auto slots =
        Get(traces, &IMervonWCDMAPowerControlTraces::get_Item, Bstr("SlotAbsolutePower").Get());
    EXPECT_EQ(Take<double>(Get(slots, &IMervonWCDMAPowerControlTrace::Fetch)), powers);
    // Fetching has sent its query already; the record is emptied so that choosing the marker can
    // be seen to send nothing.
    bench.analyzer.TakeReceived();

    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(2)), "");
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeNextPeakRight)),
              ":CALC:PCON:MARK2:MAX:RIGH");
    // Enabling a marker on a trace sets the state first and the trace second, in two commands.
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(1, MervonWCDMAPControlTraceCPhase)),
              "CALC:PCON:MARK2:STAT 1\nCALC:PCON:MARK2:TRAC CPH");
    EXPECT_EQ(bench.Sent(marker->put_DeltaReference(3)), ":CALC:PCON:MARK2:REF 3");
    // Coupling and switching all markers off concern the whole set, so neither header has a marker
    // number, although marker 2 is active.
    EXPECT_EQ(bench.Sent(marker->put_CoupleEnabled(kOn)), "CALC:PCON:MARK:COUP:STAT 1");
    EXPECT_EQ(bench.Sent(marker->DisableAll()), "CALC:PCON:MARK:AOFF");
}

TEST(PowerControl, SendsWhatEachFamilyUnderstands) {
    Bench trb(kTrb), hvk(kHvk);
    // Each entry holds the text for the first and the second family. Where a call is refused, the
    // error takes the place of the command, which also proves that nothing was sent before the
    // refusal.
    ExpectByFamily(
        trb, hvk,
        {
            {[](Bench& bench) {
                 return Select<PowerControl>(bench)->put_TriggerSource(MervonWCDMATriggerSourceExternal1);
             },
             ":TRIG:PCON:SEQ:SOUR EXT1", "SENS:PCON:TRIG:SOUR EXT"},
            {[](Bench& bench) {
                 return Select<PowerControl>(bench)->put_TriggerSource(MervonWCDMATriggerSourceIF);
             },
             "MervonWCDMA: Invalid value (7) for method put_TriggerSource, parameter val.",
             "SENS:PCON:TRIG:SOUR IF"},
            {[](Bench& bench) { return Select<PowerControl>(bench)->put_IFGain(kOn); },
             "SENS:PCON:IF:GAIN:STAT 1", NoSuchFeature("put_IFGain")},
            {[](Bench& bench) { return Select<Display>(bench)->put_View(MervonWCDMADisplayViewPhase); },
             "DISP:PCON:VIEW:SEL PHAS", "DISP:PCON:VIEW PHAS"},
            {[](Bench& bench) {
                 // The first family addresses the phase view by its number, VIEW2. The second has
                 // no view number in its scale header, so the driver selects the phase view first
                 // and then sets the scale, both in one message. The order matters: the other way
                 // round the scale would go to whichever view was selected before. Setting a scale
                 // there also changes the view that is selected.
                 return Select<WindowX>(bench)->put_Scale(MervonWCDMAPControlViewPhase, 2.5);
             },
             ":DISPlay:PCONtrol:VIEW2:WINDow:TRACe:X:PDIVision 2.5",
             ":DISPlay:PCONtrol:VIEW PHAS;:DISPlay:WINDow:TRACe:X:SCALe:PDIVision 2.5"},
            {[](Bench& bench) {
                 return Select<WindowY>(bench)->put_ScaleAuto(MervonWCDMAPControlViewPower, kOff);
             },
             ":DISPlay:PCONtrol:VIEW1:WINDow:TRACe:Y:COUPle 0",
             ":DISPlay:PCONtrol:VIEW POW;:DISPlay:WINDow:TRACe:Y:SCALe:COUPle 0"},
            {[](Bench& bench) {
                 // A view outside the two known ones is refused by both families before sending.
                 // The parameter is called View here, since the value is the one that comes first,
                 // and not the reference level.
                 return Select<WindowY>(bench)->put_Reference(MervonWCDMAPControlViewEnum{2}, -20);
             },
             "MervonWCDMA: Invalid value (2) for method put_Reference, parameter View.",
             "MervonWCDMA: Invalid value (2) for method put_Reference, parameter View."},
            {[](Bench& bench) {
                 // The function of a marker exists on the second family alone. The marker has not
                 // been chosen, so the command goes to number 1.
                 return Select<Marker>(bench)->put_Function(MervonWCDMAMarkerFunctionBandDensity);
             },
             NoSuchFeature("put_Function"), "CALC:PCON:MARK1:FUNC BDEN"},
        });

    const auto display = Select<Display>(trb);
    EXPECT_EQ(trb.Sent(display->put_SlotNumber(MervonWCDMAPositionAbsolute)), "DISP:PCON:WIND:TEXT:SNUM ABS");
    EXPECT_EQ(trb.Sent(display->put_PhaseTraceEnabled(kOn)), "DISP:PCON:VIEW:WIND:TRAC:CPH:STAT 1");
    EXPECT_EQ(trb.Sent(display->put_ViewNSelect(2)), ":DISP:PCON:VIEW:NSEL 2");
    EXPECT_EQ(trb.Sent(Select<Filter>(trb)->put_Alpha(0.7)), ":SENS:PCON:FILT:RRC:ALPH 0.7");
    EXPECT_EQ(trb.Sent(Select<PRACH>(trb)->put_MessageLength(0.01)), "CALC:PCON:PRAC:MLEN 0.01");
    EXPECT_EQ(trb.Sent(Select<PRACH>(trb)->put_SignatureAuto(1)), "SENS:PCON:PRAC:SIGN:AUTO 1");
    // No text exists for this value, so nothing follows the space.
    EXPECT_EQ(trb.Sent(Select<PowerControl>(trb)->put_BandwidthShape(MervonWCDMABandwidthShapeEnum{7})),
              "SENS:PCON:BAND:RES:TYPE ");
}

TEST(PowerControl, ReadsTheAnalyzersAnswers) {
    Bench trb(kTrb), hvk(kHvk);
    // These two switches are read as numbers, the others as text.
    for (const char* query : {"SENS:PCON:SSL:STAT?", "SENS:PCON:FILT:RRC:STAT?", "SENS:PCON:IF:GAIN:STAT?"})
        trb.analyzer.Answer(query, "+1");
    EXPECT_TRUE(Get(Select<Sync>(trb), &Sync::get_SlotEnabled));
    EXPECT_TRUE(Get(Select<Filter>(trb), &Filter::get_Enabled));
    VARIANT_BOOL high = kOn;
    EXPECT_EQ(Select<PowerControl>(trb)->get_IFGain(&high), kUnexpectedResponse);

    // The reply is a real number in exponent form, but the property must give plain 2.
    trb.analyzer.Answer("SENS:PCON:CAPT:TIME?", "+2.00000000E+000");
    EXPECT_EQ(Get(Select<PowerControl>(trb), &PowerControl::get_CaptureInterval), 2);
    // The query has no leading colon, unlike the command that sets the same property. The reply
    // has to be registered in that form, or the read gets no answer.
    trb.analyzer.Answer("DISPlay:PCONtrol:VIEW2:WINDow:TRACe:X:COUPle?", "1");
    EXPECT_TRUE(Get(Select<WindowX>(trb), &WindowX::get_ScaleAuto, MervonWCDMAPControlViewPhase));
    // A number other than 1 counts as off for automatic scaling, and it is not reported as an
    // error.
    trb.analyzer.Answer("DISPlay:PCONtrol:VIEW1:WINDow:TRACe:Y:COUPle?", "2");
    EXPECT_FALSE(Get(Select<WindowY>(trb), &WindowY::get_ScaleAuto, MervonWCDMAPControlViewPower));

    trb.Host<IMervonSystem>()->put_TimeoutMilliseconds(50);  // these two get no answer
    // Both start as on, so the check below proves that the failing calls wrote off into them. The
    // views are swapped against the two reads above, which is why no reply is registered for them.
    VARIANT_BOOL x = kOn, y = kOn;
    EXPECT_TRUE(FAILED(Select<WindowX>(trb)->get_ScaleAuto(MervonWCDMAPControlViewPower, &x)));
    EXPECT_TRUE(FAILED(Select<WindowY>(trb)->get_ScaleAuto(MervonWCDMAPControlViewPhase, &y)));
    EXPECT_EQ(std::pair(x, y), std::pair(kOff, kOff));

    hvk.analyzer.Answer("DISP:PCON:VIEW?", "PHAS");
    EXPECT_EQ(Get(Select<Display>(hvk), &Display::get_View), MervonWCDMADisplayViewPhase);
    // For the marker a reply of 2 means on, while automatic scaling above takes it as off. Code
    // that shares one reader between the two would break one of these checks.
    hvk.analyzer.Answer("CALC:PCON:MARK1:STAT?", "2");
    EXPECT_TRUE(Get(Select<Marker>(hvk), &Marker::get_Enabled));
}

TEST(PowerControl, MarkerCountsAsOnWithoutAnAnswer) {
    Bench bench(kHvk);
    // Each output starts at the opposite of what is expected, so a call that left it untouched
    // would fail the check.
    VARIANT_BOOL slot = kOn, marker = kOff;
    bench.analyzer.Answer("SENS:PCON:SSL:STAT?", HangUp());
    // The connection breaks off during the query. The call fails and the slot switch is set to
    // off.
    EXPECT_TRUE(FAILED(Select<Sync>(bench)->get_SlotEnabled(&slot)));
    EXPECT_EQ(slot, kOff);
    bench.analyzer.Answer("CALC:PCON:MARK1:STAT?", HangUp());
    // The marker fails in the same way but reports on. A caller must therefore look at the result
    // before it uses the output.
    EXPECT_TRUE(FAILED(Select<Marker>(bench)->get_Enabled(&marker)));
    EXPECT_EQ(marker, kOn);
}

TEST(PowerControl, ChannelsGoOutAndComeBack) {
    Bench bench(kTrb);
    const auto channels = Select<Channels>(bench);
    // The highest rate, 19200000, is valid in this list and is written out in full. The code and
    // the branch follow it, separated by commas without spaces.
    EXPECT_EQ(
        bench.Sent(channels->Initialize(MervonWCDMASymbolRate19200000, 0, MervonWCDMAModulationMSTypeIPH)),
        "SENSe:PCONtrol:SBOundary:LIST:MS:INIT 19200000,0,IPH");
    EXPECT_EQ(bench.Sent(channels->Append(MervonWCDMASymbolRate30000, 4, MervonWCDMAModulationMSTypeQPH)),
              "SENSe:PCONtrol:SBOundary:LIST:MS:APPend 30000,4,QPH");
    EXPECT_EQ(bench.Sent(channels->Replace(2, MervonWCDMASymbolRate30000, 4, MervonWCDMAModulationMSTypeQPH)),
              "SENSe:PCONtrol:SBOundary:LIST:MS:REPLace 2,30000,4,QPH");
    // The mobile's list refuses the rate of 7500. The message names the enum value and the
    // parameter SymbolRate, and no command goes out, so the list keeps its entries.
    EXPECT_EQ(bench.Sent(channels->Append(MervonWCDMASymbolRate7500, 4, MervonWCDMAModulationMSTypeIPH)),
              "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value "
              "MervonWCDMASymbolRate7500 passed as the value for parameter SymbolRate in method Append.");

    // Two of the three fields come in quotes and one does not, and the rate has a plus sign as
    // well. Reading must strip both before it looks up 15000 and QPH.
    bench.analyzer.Answer(":SENSe:PCONtrol:SBOundary:LIST:MS:CHANnel? 2", "\"+15000\",3,\"QPH\"");
    // The three outputs start at zero values, and each must be replaced from its own field of the
    // reply.
    MervonWCDMASymbolRateEnum rate{};
    int32_t code = 0;
    MervonWCDMAModulationMSTypeEnum modulation{};
    EXPECT_EQ(channels->Channel(2, &rate, &code, &modulation), S_OK);
    EXPECT_EQ(rate, MervonWCDMASymbolRate15000);
    EXPECT_EQ(code, 3);
    EXPECT_EQ(modulation, MervonWCDMAModulationMSTypeQPH);
    bench.analyzer.Answer("SENS:PCON:SBO:LIST:MS:NCH?", "5");
    EXPECT_EQ(Get(channels, &Channels::get_NumberOfChannels), 5);
}

TEST(PowerControl, NamesItsWindows) {
    Bench bench(kTrb);
    const auto display = Select<Display>(bench);
    Bstr name;
    EXPECT_EQ(bench.Sent(display->Name(name.Out(), 2, 1)), "");
    EXPECT_EQ(name.Utf8(), "Phase");
    // There are two views, so the first index is the one refused, as Index1 in the message shows.
    // Like the successful call above, this sends nothing.
    EXPECT_EQ(bench.Sent(display->Name(name.Out(), 3, 1)),
              "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value 3 passed as "
              "the value for parameter Index1 in method Name.");
}

TEST(PowerControl, TakesMoreMarkerNumbersThanItCounts) {
    Bench trb(kTrb), hvk(kHvk);
    EXPECT_EQ(Get(Select<Marker>(trb), &Marker::get_Count), 12);
    // This family counts 4 markers, but the check on the active marker here goes up to 12, unlike
    // modulation accuracy, which refuses 5 on the same family. Count is therefore no upper bound
    // for put_ActiveMarker in this measurement.
    const auto marker = Select<Marker>(hvk);
    EXPECT_EQ(Get(marker, &Marker::get_Count), 4);
    EXPECT_EQ(hvk.Sent(marker->put_ActiveMarker(12)), "");
    EXPECT_EQ(hvk.Sent(marker->put_Position(2.5)), "CALC:PCON:MARK12:X 2.5");
    // The number after the last valid one is refused, and marker 12, chosen before, stays active.
    EXPECT_EQ(hvk.Sent(marker->put_ActiveMarker(13)),
              "MervonWCDMA: Invalid value (13) for method put_ActiveMarker, parameter val.");
    EXPECT_EQ(Get(marker, &Marker::get_ActiveMarker), 12);
}

// ---- Power vs time

TEST(PowerVsTime, SendsWhatTheAnalyzerUnderstands) {
    // Power vs time is tested on the second family, since the first one refuses it. The parts are
    // fetched up front, so the commands below can be compared one at a time.
    Bench bench(kHvk);
    const auto power = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_PowerVsTime);
    const auto average = Get(power, &PowerVsTime::get_Average);
    const auto bandwidth = Get(power, &PowerVsTime::get_Bandwidth);
    const auto filter = Get(power, &PowerVsTime::get_Filter);
    const auto mask = Get(power, &PowerVsTime::get_Mask);
    const auto marker = Get(power, &PowerVsTime::get_Marker);

    EXPECT_EQ(bench.Sent(power->Configure()), "CONF:PVT");
    EXPECT_EQ(bench.Sent(power->put_View(MervonWCDMAPowerVsTimeViewA)), "DISP:PVT:VIEW A");
    // The test against the mask and its display are separate switches under different headers, so
    // one can be on while the other is off.
    EXPECT_EQ(bench.Sent(power->put_LimitTest(kOn)), "SENS:PVT:LIM:MASK 1");
    EXPECT_EQ(bench.Sent(power->put_DisplayLimitMask(kOff)), "DISP:PVT:LIM:MASK 0");
    EXPECT_EQ(bench.Sent(power->put_TriggerSource(MervonWCDMATriggerSourceExternal1)),
              ":SENS:PVT:TRIG:SOUR EXT");
    EXPECT_EQ(bench.Sent(power->put_BurstSearchThreshold(-25.5)), "SENS:PVT:BURS:STHR -25.5");
    // This command has two spaces before its argument, unlike the others here. The comparison is
    // exact, so the spacing is part of what is checked.
    EXPECT_EQ(bench.Sent(average->put_Enabled(kOn)), "SENS:PVT:AVER:STAT  1");
    EXPECT_EQ(bench.Sent(average->put_Type(MervonWCDMAAverageTypeLog)), "SENS:PVT:AVER:TYPE LOG");
    EXPECT_EQ(bench.Sent(bandwidth->put_Shape(MervonWCDMABandwidthShapeFlattop)), "SENS:PVT:BAND:TYPE FLAT");
    EXPECT_EQ(bench.Sent(filter->put_Enabled(1)), "SENS:PVT:FILT:RRC:STAT 1");
    // The reference and the point it applies to are distinct settings: the first goes to the list
    // of the mask, the second to the mask itself.
    EXPECT_EQ(bench.Sent(mask->put_PowerReference(MervonWCDMAPowerReferenceE)), "SENS:PVT:MASK:LIST:PREF E");
    EXPECT_EQ(bench.Sent(mask->put_ReferencePoint(MervonWCDMAReferencePointCenter)),
              "SENS:PVT:MASK:REF CENT");
    EXPECT_EQ(bench.Sent(Get(power, &PowerVsTime::get_Traces)->Initiate()), "INIT:PVT");
    // Marker 12 is accepted although Count gives 4, as in power control.
    EXPECT_EQ(bench.Sent(marker->put_ActiveMarker(12)), "");
    EXPECT_EQ(bench.Sent(marker->ConfigureEnabled(kOn, MervonWCDMAPowerVsTimeMarkerTraceUpperMask)),
              "CALC:PVT:MARK12:STAT 1\nCALC:PVT:MARK12:TRAC UMAS");
    EXPECT_EQ(Get(marker, &BurstMarker::get_Count), 4);

    // A reply of 1 means that the limit was exceeded, so the property is true on failure and not
    // on success.
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "1");
    EXPECT_TRUE(Get(power, &PowerVsTime::get_LimitFail));
}

TEST(PowerVsTime, RegionsOfTheMaskGoOutAndComeBack) {
    Bench bench(kHvk);
    const auto regions = Get(Select<Mask>(bench), &Mask::get_Regions);
    // The whole list goes out in one command with commas between the numbers and no spaces. Each
    // element is written in plain form, so 1e-3 becomes 0.001.
    EXPECT_EQ(bench.Sent(Give(regions, &Regions::ConfigureTime, Reals{0, 1e-3, 2e-3})),
              ":SENSe:PVTime:MASK:LIST:SWEep:TIME 0,0.001,0.002");
    EXPECT_EQ(bench.Sent(Give(regions, &Regions::ConfigureRelativeLowerLimit, Reals{-33.5})),
              "SENSe:PVTime:MASK:LIST:LOWer:RELative -33.5");
    // Lists of tests are joined with a comma and a space, and two spaces stand before the first
    // word. This differs from the lists of numbers above, so the two cannot share one way of
    // joining.
    EXPECT_EQ(bench.Sent(Give(regions, &Regions::ConfigureUpperTest,
                              Tests{MervonWCDMATestRelative, MervonWCDMATestAbsolute})),
              ":SENSe:PVTime:MASK:LIST:UPPer:TEST  REL, ABS");
    EXPECT_EQ(bench.Sent(Give(regions, &Regions::ConfigureLowerTest,
                              Tests{MervonWCDMATestAbsolute, MervonWCDMATestOR})),
              "SENSe:PVTime:MASK:LIST:LOWer:TEST  ABS, OR");
    // The pointer passed below is valid, but the array that it points to is null. The call must
    // notice this and return an error instead of reading the array.
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(regions->ConfigureUpperTest(&none), kNullPointer);

    // The list comes back as text and not as a binary block. The second number, +1.5E-003, must be
    // read as 0.0015.
    bench.analyzer.Answer("SENSe:PVTime:MASK:LIST:SWEep:TIME?", "0,+1.5E-003");
    EXPECT_EQ(Take<double>(Get(regions, &Regions::QueryTime)), (Reals{0, 0.0015}));
    // The replies are used up in order, one per query. In the first, ABS and NONE both read as 0
    // and REL as 3. The second holds a word that is not known, so the query below fails as a
    // whole.
    bench.analyzer.AnswerInTurn("SENSe:PVTime:MASK:LIST:LOWer:TEST?", {"ABS,NONE,REL", "ABS,XYZ"});
    EXPECT_EQ(Take<int32_t>(Get(regions, &Regions::QueryLowerTest)), (std::vector<int32_t>{0, 0, 3}));
    EXPECT_EQ(regions->QueryLowerTest(&none), kUnexpectedResponse);
    // On failure no array is handed out, not even one with the part that could be read, so the
    // caller has nothing to free.
    EXPECT_EQ(none, nullptr);
}

TEST(PowerVsTime, RefusesAnalyzersWithoutIt) {
    Bench bench(kTrb);
    EXPECT_EQ(bench.Sent(Select<PowerVsTime>(bench)->Configure()), NoSuchFeature("Configure"));
    // The refusal names put_Enabled, not the method that was called, since switching the marker on
    // is the first of its two steps. The second step is not reached, so there is just one message.
    EXPECT_EQ(bench.Sent(Select<BurstMarker>(bench)->ConfigureEnabled(
                  kOn, MervonWCDMAPowerVsTimeMarkerTraceUpperMask)),
              NoSuchFeature("put_Enabled"));
}

// ---- Simulation

TEST(PowerControl, SimulatedValuesThatAreNotZero) {
    // Simulation answers from defaults kept in the driver. Those checked here are the ones where a
    // zero would be wrong, along with the horizontal reference, which does start at 0.
    Bench bench(kTrb, kSimulated);
    const auto y = Select<WindowY>(bench);
    EXPECT_EQ(Get(Select<PowerControl>(bench), &PowerControl::get_Bandwidth), 25e6);
    EXPECT_EQ(Get(Select<Display>(bench), &Display::get_Title), "PowerStatistics");
    EXPECT_EQ(Get(Select<WindowX>(bench), &WindowX::get_Scale, MervonWCDMAPControlViewPhase), 10);
    EXPECT_EQ(Get(Select<WindowX>(bench), &WindowX::get_Reference, MervonWCDMAPControlViewPhase), 0);
    EXPECT_EQ(Get(y, &WindowY::get_Reference, MervonWCDMAPControlViewPower), 10);
    EXPECT_EQ(Get(Select<Marker>(bench), &Marker::get_ActiveMarker), 1);
    // Both views share one value.
    EXPECT_EQ(y->put_Reference(MervonWCDMAPControlViewPower, -20), S_OK);
    EXPECT_EQ(Get(y, &WindowY::get_Reference, MervonWCDMAPControlViewPhase), -20);
    // Proves that none of the calls above, the write included, reached the analyzer.
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

TEST(PowerVsTime, SimulatedValuesThatAreNotZero) {
    Bench bench(kHvk, kSimulated);
    const auto regions = Select<Regions>(bench);
    EXPECT_EQ(Get(Select<IMervonWCDMAPowerVsTimeAverage>(bench), &IMervonWCDMAPowerVsTimeAverage::get_Count),
              200);
    EXPECT_EQ(Get(Select<IMervonWCDMAPowerVsTimeBandwidth>(bench),
                  &IMervonWCDMAPowerVsTimeBandwidth::get_Resolution),
              1e7);
    EXPECT_EQ(Get(Select<Mask>(bench), &Mask::get_PowerReference), MervonWCDMAPowerReferenceD);
    EXPECT_EQ(Get(Select<BurstMarker>(bench), &BurstMarker::get_ActiveMarker), 1);
    // In simulation the write succeeds but does not change what is read afterwards: one region of
    // 1 goes in, and three zeros come out.
    EXPECT_EQ(Give(regions, &Regions::ConfigureTime, Reals{1}), S_OK);
    // The parentheses matter: Reals(3) is a vector of three zeros, whereas braces would make it a
    // single element of value 3. The list of tests below is 20 zeros in the same way.
    EXPECT_EQ(Take<double>(Get(regions, &Regions::QueryTime)), Reals(3));
    EXPECT_EQ(Take<int32_t>(Get(regions, &Regions::QueryUpperTest)), std::vector<int32_t>(20));
    // The regions and the other defaults must come without traffic, even on a family that supports
    // the measurement.
    EXPECT_EQ(bench.analyzer.TakeReceived(), Messages{});
}

}  // namespace
