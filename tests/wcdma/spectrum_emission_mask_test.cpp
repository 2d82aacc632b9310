// The spectrum emission mask measurement, with its lists for offsets and regions.
#include "tests/wcdma/personality.h"

namespace {

using Mask = IMervonWCDMASEMask;
using Carrier = IMervonWCDMASEMaskCarrier;
using Display = IMervonWCDMASEMaskDisplay;
using Filter = IMervonWCDMASEMaskFilter;
using Frequency = IMervonWCDMASEMaskFrequency;
using Marker = IMervonWCDMASEMaskMarker;
using WindowY = IMervonWCDMASEMaskDisplayWindowY;

using Offsets = IMervonWCDMASEMaskOffsetLists;
using OffsetBandwidths = IMervonWCDMASEMaskOffsetListsBandwidth;
using OffsetFrequencies = IMervonWCDMASEMaskOffsetListsFrequency;
using OffsetLimits = IMervonWCDMASEMaskOffsetListsLimits;

using Regions = IMervonWCDMASEMaskRegion;
using RegionBandwidths = IMervonWCDMASEMaskRegionBandwidth;
using RegionFrequencies = IMervonWCDMASEMaskRegionFrequency;
using RegionLimits = IMervonWCDMASEMaskRegionLimits;

using Reals = std::vector<double>;
using States = std::vector<VARIANT_BOOL>;
using Numbers = std::vector<int32_t>;
using Tests = std::vector<MervonWCDMATestEnum>;

// Selects the mobile station and empties the analyzer's log, so that the next comparison with Sent
// does not also see the command for the device. From then on the number in the carrier, frequency,
// offset and region commands is 2 instead of 1.
void SelectMobileStation(Bench& bench) {
    EXPECT_EQ(Select<IMervonWCDMARadio>(bench)->put_Device(MervonWCDMARadioDeviceMS), S_OK);
    bench.analyzer.TakeReceived();
}

// Walks through one measurement in the order of a user: configure, set up, initiate, fetch, search
// with a marker, read the verdict. Sent gives the text that a call made the analyzer receive, so
// the expected strings fix each colon, digit and comma.
TEST(SEMask, MeasuresFromSelectionToVerdict) {
    Bench bench(kHvk);
    const auto mask = Get(Select<IMervonWCDMA>(bench), &IMervonWCDMA::get_SEMask);
    const auto offsets = Get(mask, &Mask::get_OffsetLists);
    const auto traces = Get(mask, &Mask::get_Traces);
    const auto marker = Get(mask, &Mask::get_Marker);

    EXPECT_EQ(bench.Sent(mask->Configure()), "CONF:SEM");
    EXPECT_EQ(bench.Sent(mask->put_Segment(MervonWCDMASEMaskSegmentOffset)), "SENS:SEM:SEGM OFFS");
    // No device has been chosen yet, hence BAND1. The real number 3.84e6 has to go out as 3840000,
    // without an exponent.
    EXPECT_EQ(bench.Sent(Get(mask, &Mask::get_Carrier)->put_Integration(3.84e6)), ":SEM:BAND1:INT 3840000");
    EXPECT_EQ(bench.Sent(Get(mask, &Mask::get_Average)->put_Count(10)), "SENS:SEM:AVER:COUN 10");
    EXPECT_EQ(bench.Sent(Give(Get(offsets, &Offsets::get_Frequency), &OffsetFrequencies::ConfigureStart,
                              Reals{2.515e6, 4e6})),
              "SEM:OFFS1:LIST:FREQ:STAR 2515000,4000000");
    EXPECT_EQ(bench.Sent(Give(Get(offsets, &Offsets::get_Limits), &OffsetLimits::ConfigureRelativeStart,
                              Reals{-35, -49.5})),
              "SEM:OFFS1:LIST:STAR:RCAR -35,-49.5");
    EXPECT_EQ(bench.Sent(traces->Initiate()), "INIT:SEM");

    const Reals powers{-10.25, -61.5};
    // The reply must be in place before Fetch asks for it. The trace named Results is number 1 in
    // the query, and the two doubles must come back unchanged from the block.
    bench.analyzer.Answer("FETC:SEM1?", RealBlock(powers));
    const auto results = Get(traces, &IMervonWCDMASEMaskTraces::get_Item, Bstr("Results").Get());
    EXPECT_EQ(Take<double>(Get(results, &IMervonWCDMASEMaskTrace::Fetch)), powers);

    // The chosen marker is remembered and becomes the 4 in each MARK4 below. The log is emptied
    // because the query of the fetch above would otherwise show up in the comparison for Search.
    EXPECT_EQ(marker->put_ActiveMarker(4), S_OK);
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(marker->Search(MervonWCDMAMarkerSearchTypeNextPeakRight)),
              "CALC:SEM:MARK4:MAX:RIGH");
    // One call to Query reads both coordinates, X before Y, so both replies are prepared first.
    // "-2.6E+6" shows that replies with an exponent are understood, although values are sent
    // without one.
    bench.analyzer.Answer("CALC:SEM:MARK4:X?", "-2.6E+6");
    bench.analyzer.Answer("CALC:SEM:MARK4:Y?", "-61.5");
    double position = 0, amplitude = 0;
    EXPECT_EQ(bench.Sent(marker->Query(&position, &amplitude)), "CALC:SEM:MARK4:X?\nCALC:SEM:MARK4:Y?");
    EXPECT_EQ(position, -2.6e6);
    EXPECT_EQ(amplitude, -61.5);

    // This query does not name the measurement; the spurious emissions read their verdict with the
    // same one. A reply of 1 means that the limit has failed, so true is the bad result.
    bench.analyzer.Answer("CALC:CLIM:FAIL?", "1");
    EXPECT_TRUE(Get(mask, &Mask::get_LimitFail));
}

// ---- Settings

TEST(SEMask, SendsWhatEachFamilyUnderstands) {
    // The same calls run on two families side by side, since both the command and the keyword may
    // differ: External1 is EXT1 under TRIG for one and EXT under SENS for the other.
    Bench trb(kTrb), hvk(kHvk);
    EXPECT_EQ(trb.Sent(Select<Mask>(trb)->put_TriggerSource(MervonWCDMATriggerSourceExternal1)),
              ":TRIG:SEM:SEQ:SOUR EXT1");
    EXPECT_EQ(hvk.Sent(Select<Mask>(hvk)->put_TriggerSource(MervonWCDMATriggerSourceExternal1)),
              "SENS:SEM:TRIG:SOUR EXT");
    // On kTrb the carrier has a detector command of its own, next to the one for the offsets
    // further down. On kHvk the command has no CARR part, and the average detector is called AAV
    // instead of AVER.
    EXPECT_EQ(trb.Sent(Select<Carrier>(trb)->put_DetectorType(MervonWCDMADetectorTypeAverage)),
              "SENS:SEM:DET:CARR:FUNC AVER");
    EXPECT_EQ(hvk.Sent(Select<Carrier>(hvk)->put_DetectorType(MervonWCDMADetectorTypeAverage)),
              "SENS:SEM:DET:FUNC AAV");

    const auto mask = Select<Mask>(trb);
    const auto display = Get(mask, &Mask::get_Display);
    EXPECT_EQ(trb.Sent(mask->ConfigureNoPreset()), "CONF:SEM:NDEF");
    EXPECT_EQ(trb.Sent(mask->put_MeasurementType(MervonWCDMAMeasurementTypeTotalPowerReference)),
              "SENS:SEM:TYPE TPR");
    EXPECT_EQ(trb.Sent(mask->put_SweepTime(0.001)), "SENS:SEM:SWE:TIME 0.001");
    EXPECT_EQ(trb.Sent(mask->put_OffsetDetectorType(MervonWCDMADetectorTypeAverage)),
              "SENS:SEM:DET:OFFS:FUNC AVER");
    EXPECT_EQ(trb.Sent(Get(mask, &Mask::get_Filter)->put_Alpha(0.22)), "SENS:SEM:FILT:RRC:ALPH 0.22");
    // A switch is sent as 0 or 1 whatever number the caller uses for true, so 5 becomes 1 here.
    EXPECT_EQ(trb.Sent(Select<Carrier>(trb)->put_ReferenceLevelAuto(5)), "SENS:SEM:CARR:AUTO:STAT 1");
    EXPECT_EQ(trb.Sent(display->put_LimitLine(kOn)), "CALC:SEM:LLIN:STAT 1");
    EXPECT_EQ(trb.Sent(display->put_ViewNSelect(2)), "DISP:SEM:VIEW:NSEL 2");
    EXPECT_EQ(trb.Sent(Get(display, &Display::get_WindowY)->put_Scale(5)),
              "DISP:SEM:VIEW:WIND:TRAC:Y:SCAL:PDIV 5");
}

// The number in the command follows the device that is selected when a call is made. The carrier
// and frequency objects are fetched before the switch to the mobile station and must still change
// from 1 to 2 after it.
TEST(SEMask, EachDeviceHasSettingsOfItsOwn) {
    Bench trb(kTrb), hvk(kHvk);
    const auto carrier = Select<Carrier>(trb);
    EXPECT_EQ(trb.Sent(carrier->put_SweepTime(0.25)), ":SEM:SWE1 0.25");
    SelectMobileStation(trb);
    EXPECT_EQ(trb.Sent(carrier->put_SweepTime(0.25)), ":SEM:SWE2 0.25");
    EXPECT_EQ(trb.Sent(carrier->put_ResolutionAuto(1)), ":SEM:BAND2:AUTO 1");
    // Queries have to use the number of the device too. With BAND1? in place of BAND2? this reply
    // would not be found.
    trb.analyzer.Answer(":SEM:BAND2?", "3.0E+4");
    EXPECT_EQ(Get(carrier, &Carrier::get_Resolution), 30000);
    // The two replies are used up in order, one for each call. Only the first counts as on: this
    // switch takes 2 for off, unlike the marker switch of the same family, which takes 2 for on.
    trb.analyzer.AnswerInTurn(":SEM:SWE2:AUTO?", {"1", "2"});
    EXPECT_TRUE(Get(carrier, &Carrier::get_SweepTimeAuto));
    EXPECT_FALSE(Get(carrier, &Carrier::get_SweepTimeAuto));

    const auto frequency = Select<Frequency>(hvk);
    EXPECT_EQ(hvk.Sent(frequency->put_Span(5e6)), "SEM:FREQ1:SPAN 5000000");
    SelectMobileStation(hvk);
    EXPECT_EQ(hvk.Sent(frequency->put_StepAuto(kOn)), "SEM:FREQ2:STEP:AUTO 1");
}

// A refused value must be caught before anything is sent. Sent appends the error text to the
// commands received, so an expected string that holds the message alone also proves that no
// command went out.
TEST(SEMask, RefusesValuesThatTheAnalyzerDoesNotHave) {
    Bench trb(kTrb), hvk(kHvk);
    EXPECT_EQ(trb.Sent(Select<Mask>(trb)->put_OffsetDetectorType(MervonWCDMADetectorTypeOff)),
              NotSupported("MervonWCDMADetectorTypeOff", "val", "OffsetDetectorType"));
    // The text gives the number of the enumeration value, here 7, while the message for the
    // detector above gives its name.
    EXPECT_EQ(trb.Sent(Select<Mask>(trb)->put_TriggerSource(MervonWCDMATriggerSourceIF)),
              "MervonWCDMA: Invalid value (7) for method put_TriggerSource, parameter val.");
    EXPECT_EQ(hvk.Sent(Select<Carrier>(hvk)->put_DetectorType(MervonWCDMADetectorTypeNormal)),
              "MervonWCDMA: Invalid value (0) for method put_DetectorType, parameter val.");
}

// Covers the number of markers and what each family can do with them. Choosing a marker only
// changes the driver's state, and the number then appears in the commands that follow.
TEST(SEMask, MarkersOfEachFamily) {
    Bench trb(kTrb), hvk(kHvk);
    const auto marker = Select<Marker>(trb);
    EXPECT_EQ(Get(marker, &Marker::get_Count), 12);
    EXPECT_EQ(trb.Sent(marker->put_ActiveMarker(12)), "");
    EXPECT_EQ(trb.Sent(marker->put_Type(MervonWCDMAMarkerTypeDelta)), "CALC:SEM:MARK12:MODE DELT");
    // Only the other family's markers can change the trace; the first half has been done by then.
    EXPECT_EQ(
        trb.Sent(marker->ConfigureEnabled(kOn, MervonWCDMASEMaskTraceSpectrum)),
        "CALC:SEM:MARK12:STAT 1\nMervonWCDMA: Instrument model does not support this feature: put_Trace.");
    // For this switch a reply of 2 counts as on.
    trb.analyzer.Answer("CALC:SEM:MARK12:STAT?", "2");
    EXPECT_TRUE(Get(marker, &Marker::get_Enabled));

    const auto other = Select<Marker>(hvk);
    EXPECT_EQ(Get(other, &Marker::get_Count), 4);
    // The highest marker is 4 here, so 5 is refused. The commands below go to MARK1, which shows
    // that the refused number has not replaced the earlier choice.
    EXPECT_EQ(hvk.Sent(other->put_ActiveMarker(5)),
              "MervonWCDMA: Invalid value (5) for method put_ActiveMarker, parameter val.");
    // This family understands both halves of the call, so the switch and the trace arrive as two
    // commands in that order.
    EXPECT_EQ(hvk.Sent(other->ConfigureEnabled(kOn, MervonWCDMASEMaskTraceSpectrum)),
              "CALC:SEM:MARK1:STAT 1\nCALC:SEM:MARK1:TRAC SPEC");
    EXPECT_EQ(hvk.Sent(other->put_Function(MervonWCDMAMarkerFunctionNoise)), "CALC:SEM:MARK1:FUNC NOIS");
}

// ---- Offsets

TEST(SEMask, SendsAListForEachColumnOfTheOffsetTable) {
    // Each column of the table travels as one list, with one entry for each offset. The expected
    // strings also pin the spacing: keywords follow two spaces and are parted by a comma and a
    // space, while numbers have a single space in front and bare commas.
    Bench bench(kTrb);
    const auto offsets = Select<Offsets>(bench);
    const auto bandwidths = Get(offsets, &Offsets::get_Bandwidth);
    const auto limits = Get(offsets, &Offsets::get_Limits);
    const Numbers tests{MervonWCDMATestAbsolute, MervonWCDMATestRelative, MervonWCDMATestOR};
    EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureTest, tests)),
              ":SEM:OFFS1:LIST:TEST  ABS, REL, OR");
    // One bad entry refuses the whole list. The 0 is acceptable, but nothing is sent for it
    // because 7 is not.
    EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureSide, Numbers{0, 7})),
              "MervonWCDMA: Invalid value (7) for method ConfigureSide, parameter Offset.");
    // Each entry is reduced to 0 or 1 by itself, so 1 and 5 both arrive as 1, just as kOn does.
    EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureEnabled, States{kOn, kOff, 1, kOff, 5})),
              ":SEM:OFFS1:LIST:STAT 1,0,1,0,1");
    // A list with a single entry must not get a comma.
    EXPECT_EQ(bench.Sent(Give(offsets, &Offsets::ConfigureSweepTime, Reals{0.001})),
              ":SEM:OFFS1:LIST:SWE 0.001");
    EXPECT_EQ(bench.Sent(Give(bandwidths, &OffsetBandwidths::ConfigureMultiplier, Numbers{1, 33})),
              "SEM:OFFS1:LIST:BAND:IMUL 1,33");
    EXPECT_EQ(bench.Sent(Give(bandwidths, &OffsetBandwidths::ConfigureVideoRatio, Reals{0.1, 1})),
              ":SEM:OFFS1:LIST:BAND:VID:RAT 0.1,1");

    // The objects obtained above stay in use after the change of device. Their commands must turn
    // from OFFS1 to OFFS2 without the objects being fetched again.
    SelectMobileStation(bench);
    EXPECT_EQ(
        bench.Sent(Give(offsets, &Offsets::ConfigureSide,
                        Numbers{MervonWCDMAOffsetListsSidePositive, MervonWCDMAOffsetListsSideNegative})),
        ":SEM:OFFS2:LIST:SIDE  POS, NEG");
    EXPECT_EQ(bench.Sent(Give(bandwidths, &OffsetBandwidths::ConfigureResolutionAuto, States{kOn, kOff})),
              ":SEM:OFFS2:LIST:BAND:AUTO 1,0");
    EXPECT_EQ(bench.Sent(Give(limits, &OffsetLimits::ConfigureAbsoluteStopCouple, States{kOff})),
              "SEM:OFFS2:LIST:STOP:ABS:COUP 0");
}

// Reads back the columns and fixes how odd replies are taken: NONE becomes 0, a keyword in the
// wrong case is an error, and a switch is on only for 1.
TEST(SEMask, ReadsAListForEachColumnOfTheOffsetTable) {
    Bench bench(kTrb);
    const auto offsets = Select<Offsets>(bench);
    const auto bandwidths = Select<OffsetBandwidths>(bench);
    // The first reply becomes 0, 3, 0, 2, so NONE cannot be told from ABS in the result. The
    // second fails on its lower-case "abs", although its first entry is good.
    bench.analyzer.AnswerInTurn(":SEM:OFFS1:LIST:TEST?", {"ABS,REL,NONE,OR", "ABS,abs"});
    EXPECT_EQ(Take<int32_t>(Get(offsets, &Offsets::QueryTest)), (Numbers{0, 3, 0, 2}));
    // Starts out null, so the check after the failed call shows that no partly filled array is
    // handed to the caller, who would have to free it.
    SAFEARRAY* tests = nullptr;
    EXPECT_EQ(offsets->QueryTest(&tests), kUnexpectedResponse);
    EXPECT_EQ(tests, nullptr);
    bench.analyzer.Answer(":SEM:OFFS1:LIST:SIDE?", "NONE,NEG");
    EXPECT_EQ(Take<int32_t>(Get(offsets, &Offsets::QuerySide)), (Numbers{0, 1}));
    // The 2 is read as off, although any non-zero entry is sent as 1 when the same column is
    // configured.
    bench.analyzer.Answer(":SEM:OFFS1:LIST:STAT?", "1,0,2");
    EXPECT_EQ(Take<VARIANT_BOOL>(Get(offsets, &Offsets::QueryEnabled)), (States{kOn, kOff, kOff}));
    bench.analyzer.Answer("SEM:OFFS1:LIST:BAND:IMUL?", "1,33");
    EXPECT_EQ(Take<int32_t>(Get(bandwidths, &OffsetBandwidths::QueryMultiplier)), (Numbers{1, 33}));
    bench.analyzer.Answer("SEM:OFFS1:LIST:STOP:RCAR?", "-35,-4.95E+1");
    EXPECT_EQ(Take<double>(Get(Select<OffsetLimits>(bench), &OffsetLimits::QueryRelativeStop)),
              (Reals{-35, -49.5}));
}

// ---- Regions

/// Calls a query for the five regions, whose values may be something already.
template <class Object, class Interface, class T>
HRESULT Read(const ComPtr<Object>& object, HRESULT (Interface::*query)(T*, T*, T*, T*, T*),
             std::vector<T>& values) {
    // The five outputs go straight into the vector, which must therefore hold at least five
    // elements. The result is returned unchecked so that tests can look at failed calls and at
    // what these left in the values. Object and Interface are separate parameters because the
    // member pointer may belong to a base of the object's type.
    return (object.Get()->*query)(&values[0], &values[1], &values[2], &values[3], &values[4]);
}

// Regions are passed as five separate arguments instead of an array, yet still leave as one list
// in the order of the arguments.
TEST(SEMask, SendsOneValueForEachRegion) {
    Bench bench(kHvk);
    const auto regions = Get(Select<Mask>(bench), &Mask::get_Region);
    EXPECT_EQ(bench.Sent(regions->ConfigureRelativeAttenuation(-40, -12.5, 0, -0.1, -3)),
              "SEM:REG1:LIST:RATT -40,-12.5,0,-0.1,-3");
    EXPECT_EQ(bench.Sent(Get(regions, &Regions::get_Bandwidth)->Configure(300, 1000, 3e4, 1e5, 1e6)),
              "SEM:REG1:LIST:BAND 300,1000,30000,100000,1000000");
    EXPECT_EQ(bench.Sent(Get(regions, &Regions::get_Limits)->ConfigureAbsoluteStopCouple(kOn, kOff, 1, 0, 5)),
              "SEM:REG1:LIST:STOP:ABS:COUP 1,0,1,0,1");
    SelectMobileStation(bench);
    // The 7 has no keyword and leaves an empty place between AND and REL, so the entries after it
    // keep their positions. A list of offset sides is refused for such a number instead.
    EXPECT_EQ(
        bench.Sent(regions->ConfigureTest(MervonWCDMATestAbsolute, MervonWCDMATestAND, MervonWCDMATestEnum{7},
                                          MervonWCDMATestRelative, MervonWCDMATestOR)),
        "SEM:REG2:LIST:TEST ABS,AND,,REL,OR");
    EXPECT_EQ(bench.Sent(Get(regions, &Regions::get_Frequency)->ConfigureStop(5e5, 1e6, 2.5e6, 3.5e6, 4e6)),
              "SEM:REG2:LIST:FREQ:STOP 500000,1000000,2500000,3500000,4000000");
}

// Fixes how many entries a reply may have for five regions, and what the outputs hold after a
// failure. Real numbers and switches differ in the latter.
TEST(SEMask, ReadsOneValueForEachRegion) {
    Bench bench(kHvk);
    // Six entries are accepted and the last is dropped; seven are an error.
    bench.analyzer.AnswerInTurn("SEM:REG1:LIST:FREQ:STEP?", {"1,2,3,4,5,6", "1,2,3,4,5,6,7"});
    // The nines make it visible which elements a call has written. After the failure all five are
    // 0, neither the nines nor the values of the first call.
    Reals steps(5, 9);
    EXPECT_EQ(Read(Select<RegionFrequencies>(bench), &RegionFrequencies::QueryStep, steps), S_OK);
    EXPECT_EQ(steps, (Reals{1, 2, 3, 4, 5}));
    EXPECT_EQ(Read(Select<RegionFrequencies>(bench), &RegionFrequencies::QueryStep, steps), E_FAIL);
    EXPECT_EQ(steps, Reals(5));

    // Here 2 and -1 count as on, unlike in the lists of offsets. When the second reply fails, the
    // switches keep what the first call stored, whereas the real numbers above were set to 0.
    bench.analyzer.AnswerInTurn("SEM:REG1:LIST:BAND:AUTO?", {"1,0,2,0,-1", "1,2,3,4,5,6,7"});
    States automatic(5);
    EXPECT_EQ(Read(Select<RegionBandwidths>(bench), &RegionBandwidths::QueryAuto, automatic), S_OK);
    EXPECT_EQ(automatic, (States{kOn, kOff, kOn, kOff, kOn}));
    EXPECT_EQ(Read(Select<RegionBandwidths>(bench), &RegionBandwidths::QueryAuto, automatic), E_FAIL);
    EXPECT_EQ(automatic, (States{kOn, kOff, kOn, kOff, kOn}));
}

TEST(SEMask, ReadsRegionsUpToAnUnknownKeyword) {
    Bench bench(kHvk);
    bench.analyzer.Answer("SEM:REG1:LIST:TEST?", "REL,OR,XYZ,OR,OR");
    // AND does not occur in the reply, so it marks the places that were not written. REL and OR
    // are stored, XYZ ends the reading, and the two valid entries after it are ignored.
    Tests tests(5, MervonWCDMATestAND);
    EXPECT_EQ(Read(Select<Regions>(bench), &Regions::QueryTest, tests), kUnexpectedResponse);
    EXPECT_EQ(tests, (Tests{MervonWCDMATestRelative, MervonWCDMATestOR, MervonWCDMATestAND,
                            MervonWCDMATestAND, MervonWCDMATestAND}));
}

// ---- Simulation and refusals

TEST(SEMask, SimulatedValues) {
    // In simulation the results are fixed for each member. The lengths of the lists are part of
    // that: 20 sides but 3 multipliers, all of them 0.
    Bench trb(kTrb, kSimulated), hvk(kHvk, kSimulated);
    EXPECT_TRUE(Get(Select<Carrier>(trb), &Carrier::get_ReferenceLevelAuto));
    EXPECT_EQ(Get(Select<Display>(trb), &Display::get_Title), "Modulation Analysis");
    EXPECT_EQ(Get(Select<Display>(trb), &Display::get_ViewNSelect), 1);
    EXPECT_EQ(Get(Select<WindowY>(trb), &WindowY::get_Reference), 10);
    EXPECT_EQ(Get(Select<Marker>(trb), &Marker::get_ActiveMarker), 0);
    EXPECT_EQ(Take<int32_t>(Get(Select<Offsets>(trb), &Offsets::QuerySide)), Numbers(20));
    EXPECT_EQ(Take<int32_t>(Get(Select<OffsetBandwidths>(trb), &OffsetBandwidths::QueryMultiplier)),
              Numbers(3));

    const auto limits = Select<RegionLimits>(hvk);
    // The coupling is switched off and yet reads as on below, so the simulated query does not
    // return what was configured.
    EXPECT_EQ(limits->ConfigureRelativeStopCouple(kOff, kOff, kOff, kOff, kOff), S_OK);
    // The switches start as off and the tests further down as OR, values that the simulated
    // answers do not contain. Outputs left untouched would thus be noticed.
    States coupled(5);
    EXPECT_EQ(Read(limits, &RegionLimits::QueryRelativeStopCouple, coupled), S_OK);
    EXPECT_EQ(coupled, States(5, kOn));
    Tests tests(5, MervonWCDMATestOR);
    EXPECT_EQ(Read(Select<Regions>(hvk), &Regions::QueryTest, tests), S_OK);
    EXPECT_EQ(tests, Tests(5));
}

TEST(SEMask, MembersThatAFamilyDoesNotHave) {
    // What a family lacks is refused in simulation too, so a program tried without an analyzer
    // meets the same error as with one.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode), zcu(kZcu, mode);
        ComPtr<WindowY> window;
        ComPtr<RegionLimits> limits;
        // The calls run in the order written and only their results are kept, which lets one loop
        // check them all. The objects themselves can be selected on any of these families; it is
        // their members that refuse.
        const HRESULT refused[] = {
            Select<Mask>(trb)->put_Segment(MervonWCDMASEMaskSegmentRegion),
            Select<Frequency>(trb)->put_Step(1000),
            Select<Marker>(trb)->Search(MervonWCDMAMarkerSearchTypeHighest),
            Give(Select<OffsetFrequencies>(trb), &OffsetFrequencies::ConfigureStep, Reals{1000}),
            Select<Regions>(trb)->get_Limits(limits.Out()),
            Select<Mask>(hvk)->ConfigureNoPreset(),
            Select<Carrier>(hvk)->put_CPSD(-50),
            Select<Display>(hvk)->get_WindowY(window.Out()),
            Give(Select<Offsets>(hvk), &Offsets::ConfigureEnabled, States{kOn}),
            Give(Select<OffsetBandwidths>(hvk), &OffsetBandwidths::ConfigureVideo, Reals{1000}),
            Select<Mask>(zcu)->Configure(),
        };
        // The loop variable has to be a reference: its distance from the start of the array is the
        // index printed on failure. Index 0 is the call to put_Segment and 10 the last one, on
        // kZcu.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kModelNotSupported) << &hr - refused;
    }
}

}  // namespace
