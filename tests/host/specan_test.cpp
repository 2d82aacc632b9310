// The IviSpecAn class: what reaches the personality that does its work, and what comes back.
#include <cstring>
#include <thread>

#include "mervon/sa.h"
#include "platform/base/file.h"
#include "platform/base/state.h"
#include "tests/outside/install.h"

namespace {

using Calls = std::vector<std::string>;

// Given to the imitation as its result, so that a test can see the same code come back unchanged.
constexpr HRESULT kFailure = HResult(0x80041234);

class SpecAn : public testing::Test {
protected:
    /// What came of a call, which stands in the argument: the calls to the personality without the common
    /// start of their names, each on a line of its own, then the error's text when it failed.
    std::string Asked(HRESULT result) {
        // The call in the argument has already run and left its records here. Taking them out
        // leaves the list empty, so the next Asked shows only what came after.
        Calls lines = std::exchange(sa.calls, {});
        // Cuts the first nine characters: "IMervonSAFrequency.put_Offset -0.5" becomes
        // "Frequency.put_Offset -0.5".
        for (std::string& line : lines) line.erase(0, std::string("IMervonSA").size());
        if (FAILED(result)) lines.push_back(TakeErrorText());
        std::string text;
        for (const std::string& line : lines) text += (text.empty() ? "" : "\n") + line;
        return text;
    }

    template <class Interface, class Value>
    void ExpectNumbers(HRESULT (Interface::*put)(Value), HRESULT (Interface::*get)(Value*),
                       const std::string& interface, const std::string& property,
                       const std::vector<int32_t>& numbers, const std::string& ofUnknownNumber = "");

    // Installed while the fixture is constructed, so it is in place before a test makes its bench.
    // Tests prepare replies in its answers and find the recorded calls in its calls.
    Imitation& sa = InstallImitation(SA_PERSONALITY);
};

/// The place in the interface's table of functions: the compiler keeps it in the pointer to the member.
template <class Interface, class... Parameters>
size_t SlotOf(HRESULT (Interface::*member)(Parameters...)) {
    // Under the Itanium C++ ABI the first word of a pointer to a virtual member holds the byte
    // offset in the table, on x86-64 with 1 added. Slot 6 is then 6 * 8 + 1 = 49, and 49 / 8 drops
    // the remainder and gives 6 again.
    size_t place = 0;
    std::memcpy(&place, &member, sizeof place);
    return place / sizeof(void*);
}

TEST_F(SpecAn, MembersOfThePersonalityStandWhereItHasThem) {
    // Slots count from 0 and include the three of IUnknown, which is why Peak, the preselector's
    // first member, stands at 3. Calls go by slot, so adding, removing or swapping an earlier
    // member would make a later name reach the wrong function.
    EXPECT_EQ(SlotOf(&IMervonSAFrequency::ConfigureCenterSpan), 6);
    EXPECT_EQ(SlotOf(&IMervonSAFrequency::put_Stop), 21);
    EXPECT_EQ(SlotOf(&IMervonSASweepCoupling::get_ResolutionBandwidth), 4);
    EXPECT_EQ(SlotOf(&IMervonSASweepCoupling::put_VideoBandwidthAuto), 15);
    EXPECT_EQ(SlotOf(&IMervonSALevel::get_InputImpedance), 14);
    EXPECT_EQ(SlotOf(&IMervonSALevel::put_ReferenceOffset), 18);
    EXPECT_EQ(SlotOf(&IMervonSAAcquisition::put_VerticalScale), 18);
    EXPECT_EQ(SlotOf(&IMervonSADisplay::put_UnitsPerDivision), 10);
    EXPECT_EQ(SlotOf(&IMervonSATrigger::put_Source), 22);
    EXPECT_EQ(SlotOf(&IMervonSATriggerExternal::put_Slope), 8);
    EXPECT_EQ(SlotOf(&IMervonSATriggerVideo::put_Slope), 8);
    EXPECT_EQ(SlotOf(&IMervonSATraces::get_Item), 10);
    EXPECT_EQ(SlotOf(&IMervonSATrace::put_Type), 19);
    EXPECT_EQ(SlotOf(&IMervonSATracesMath::Add), 6);
    EXPECT_EQ(SlotOf(&IMervonSAMarker::get_Amplitude), 13);
    EXPECT_EQ(SlotOf(&IMervonSAMarker::get_Type), 38);
    EXPECT_EQ(SlotOf(&IMervonSAMarkerFrequencyCounter::put_Resolution), 11);
    EXPECT_EQ(SlotOf(&IMervonSAPreselector::Peak), 3);
    EXPECT_EQ(SlotOf(&IMervonSAExternalMixer::get_NumberOfPorts), 11);
    EXPECT_EQ(SlotOf(&IMervonSAExternalMixerBias::put_Limit), 9);
    EXPECT_EQ(SlotOf(&IMervonSAConversionLossTable::put_Enabled), 5);
}

// ---- Forwarding

TEST_F(SpecAn, HandsCallsToThePersonality) {
    Bench bench;
    const auto frequency = bench.Host<IIviSpecAnFrequency>();
    const auto marker = bench.Host<IIviSpecAnMarker>();
    const auto traces = bench.Host<IIviSpecAnTraces>();
    const auto math = bench.Host<IIviSpecAnTracesMath>();
    const Bstr one(u"Trace1"), two(u"Trace2"), three(u"Trace3");

    EXPECT_EQ(Asked(frequency->ConfigureCenterSpan(1e9, 2e6)),
              "Frequency.ConfigureCenterSpan 1000000000 2000000");
    // The first forwarded call also selects the personality. Asked shows only calls to the
    // personality, so the commands to the instrument have to be looked at separately.
    EXPECT_EQ(bench.Sent(S_OK), "INST:SEL SA\n*OPC?");
    EXPECT_EQ(Asked(frequency->put_Offset(-0.5)), "Frequency.put_Offset -0.5");
    EXPECT_EQ(bench.Sent(S_OK), "") << "It is selected once.";

    // A truth value stays the number that it is.
    EXPECT_EQ(Asked(marker->MakeDelta(1)), "Marker.MakeDelta 1");
    EXPECT_EQ(Asked(marker->DisableAll()), "Marker.DisableAll");
    EXPECT_EQ(Asked(traces->Initiate()), "Traces.Initiate");
    EXPECT_EQ(Asked(traces->SendSoftwareTrigger()), "Traces.SendSoftwareTrigger");
    // The names go through as given, and the null third argument is passed on instead of being
    // refused.
    EXPECT_EQ(Asked(math->Subtract(three.Get(), one.Get(), nullptr)),
              "TracesMath.Subtract Trace3 Trace1 null");
    EXPECT_EQ(Asked(math->Copy(two.Get(), one.Get())), "TracesMath.Copy Trace2 Trace1");
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnPreselector>()->Peak()), "Preselector.Peak");
    // The personality's member takes one argument more than the class's: a 1 is put before the
    // truth value, and VARIANT_TRUE arrives as -1.
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnExternalMixerConversionLossTable>()->put_Enabled(VARIANT_TRUE)),
              "ConversionLossTable.put_Enabled 1 -1");

    // Prepared numbers are doubles, whatever the property's type; the count of 12 below has to
    // arrive as an integer.
    sa.answers["IMervonSASweepCoupling.get_SweepTime"] = {.number = 0.25};
    EXPECT_EQ(Get(bench.Host<IIviSpecAnSweepCoupling>(), &IIviSpecAnSweepCoupling::get_SweepTime), 0.25);
    sa.answers["IMervonSAMarker.get_Count"] = {.number = 12};
    EXPECT_EQ(Get(marker, &IIviSpecAnMarker::get_Count), 12);
    EXPECT_EQ(Get(bench.Host<IIviSpecAnDisplay>(), &IIviSpecAnDisplay::get_NumberOfDivisions), 10);
}

TEST_F(SpecAn, GivesBackWhatThePersonalitySaysOfAFailure) {
    Bench bench;
    const auto frequency = bench.Host<IIviSpecAnFrequency>();
    sa.answers["IMervonSAFrequency.get_Start"] = {.text = "No start today", .result = kFailure};
    // Starts at 7 so that the 0 expected after the failure shows the output was cleared and not
    // just left alone.
    double start = 7;
    EXPECT_EQ(frequency->get_Start(&start), kFailure);
    EXPECT_EQ(TakeErrorText(), "No start today");
    EXPECT_EQ(start, 0);
}

/// `numbers` are the personality's for the values from 1 on.
template <class Interface, class Value>
void SpecAn::ExpectNumbers(HRESULT (Interface::*put)(Value), HRESULT (Interface::*get)(Value*),
                           const std::string& interface, const std::string& property,
                           const std::vector<int32_t>& numbers, const std::string& ofUnknownNumber) {
    // Every property runs through the same lines, so a failure has to say which one it was about.
    SCOPED_TRACE(interface + "." + property);
    const Bench bench;
    const auto object = bench.Host<Interface>();
    auto& answer = sa.answers["IMervonSA" + interface + ".get_" + property];
    // Each value is written and then read back from the number it was written as. For the detector
    // types {2, 0, 3, 1, 4, 5}, value 2 must be sent as 0, and an answer of 0 must be read as 2.
    for (size_t i = 0; i < numbers.size(); ++i) {
        const auto value = static_cast<Value>(i + 1);
        EXPECT_EQ(Asked((object.Get()->*put)(value)),
                  interface + ".put_" + property + " " + std::to_string(numbers[i]));
        answer.number = numbers[i];
        // Zero is outside the tested values, which start at 1, so a getter that writes nothing is
        // noticed.
        Value read{};
        EXPECT_EQ(Asked((object.Get()->*get)(&read)), interface + ".get_" + property);
        EXPECT_EQ(read, value);
    }
    // None of the tables has a 17. It is refused before the personality is called, which is why no
    // call stands before the error.
    EXPECT_EQ(Asked((object.Get()->*put)(Value{17})),
              "Mervon: Invalid value (17) for method put_" + property + ", parameter val.");
    // A number that no value stands for is read as the first value, 1. Whether this is also
    // reported as an error depends on the property: of those below, only the trigger source does
    // so.
    answer.number = 17;
    Value read{};
    EXPECT_EQ(Asked((object.Get()->*get)(&read)), interface + ".get_" + property + ofUnknownNumber);
    EXPECT_EQ(read, Value{1});
}

TEST_F(SpecAn, TranslatesEnumValues) {
    ExpectNumbers(&IIviSpecAnLevel::put_AmplitudeUnits, &IIviSpecAnLevel::get_AmplitudeUnits, "Level",
                  "AmplitudeUnits", {0, 1, 2, 3, 4});
    // Unlike the amplitude units, which are only shifted by one, these need a real table: the
    // first value is 2, the second 0, the fourth 1.
    ExpectNumbers(&IIviSpecAnAcquisition::put_DetectorType, &IIviSpecAnAcquisition::get_DetectorType,
                  "Acquisition", "DetectorType", {2, 0, 3, 1, 4, 5});
    ExpectNumbers(&IIviSpecAnAcquisition::put_VerticalScale, &IIviSpecAnAcquisition::get_VerticalScale,
                  "Acquisition", "VerticalScale", {0, 1});
    ExpectNumbers(&IIviSpecAnTrigger::put_Source, &IIviSpecAnTrigger::get_Source, "Trigger", "Source",
                  {3, 0, 9, 2, 1}, "\nMervon: Unexpected response from instrument.");
    // Both slopes run against the class's order: its value 1, positive, is the personality's 1,
    // and its value 2, negative, is 0.
    ExpectNumbers(&IIviSpecAnTriggerExternal::put_Slope, &IIviSpecAnTriggerExternal::get_Slope,
                  "TriggerExternal", "Slope", {1, 0});
    ExpectNumbers(&IIviSpecAnTriggerVideo::put_Slope, &IIviSpecAnTriggerVideo::get_Slope, "TriggerVideo",
                  "Slope", {1, 0});
}

TEST_F(SpecAn, TranslatesWhatOnlyGoesOneWay) {
    Bench bench;
    const auto marker = bench.Host<IIviSpecAnMarker>();
    const auto set = [&](IviSpecAnInstrumentSettingEnum setting) {
        return Asked(marker->SetInstrumentFromMarker(setting));
    };
    // The five settings go to 0, 4, 5, 7 and 3, which no shift could produce, so each one is
    // checked by itself.
    EXPECT_EQ(set(IviSpecAnInstrumentSettingFrequencyCenter), "Marker.SetInstrumentFromMarker 0");
    EXPECT_EQ(set(IviSpecAnInstrumentSettingFrequencySpan), "Marker.SetInstrumentFromMarker 4");
    EXPECT_EQ(set(IviSpecAnInstrumentSettingFrequencyStart), "Marker.SetInstrumentFromMarker 5");
    EXPECT_EQ(set(IviSpecAnInstrumentSettingFrequencyStop), "Marker.SetInstrumentFromMarker 7");
    EXPECT_EQ(set(IviSpecAnInstrumentSettingReferenceLevel), "Marker.SetInstrumentFromMarker 3");
    EXPECT_EQ(Asked(marker->Search(IviSpecAnMarkerSearchNextPeakLeft)), "Marker.Search 4");
    // One past the last accepted value is refused without a call, and the error names the
    // parameter SearchType.
    EXPECT_EQ(Asked(marker->Search(IviSpecAnMarkerSearchEnum{6})),
              "Mervon: Invalid value (6) for method Search, parameter SearchType.");

    // Prepares the answer, calls the getter and returns its result together with the value.
    // Starting from -7 shows whether the getter wrote anything.
    const auto read = [&](const char* member, int32_t number, auto&& get) {
        sa.answers[member] = {.number = static_cast<double>(number)};
        int32_t value = -7;
        const HRESULT hr = get(&value);
        return std::pair(hr, value);
    };
    const auto type = [&](int32_t number) {
        return read("IMervonSAMarker.get_Type", number, [&](int32_t* value) {
            // The cast lets plain numbers be compared. It relies on the enum being as wide as an
            // int32_t.
            return marker->get_Type(reinterpret_cast<IviSpecAnMarkerTypeEnum*>(value));
        });
    };
    // Several numbers may share one value: 0 and 4 both read as 1, while 1 reads as 2. An unknown
    // 2 fails and still leaves 1 in the output.
    EXPECT_EQ(type(0), std::pair(S_OK, 1));
    EXPECT_EQ(type(1), std::pair(S_OK, 2));
    EXPECT_EQ(type(4), std::pair(S_OK, 1));
    EXPECT_EQ(type(2), std::pair(HResult(0x80047059), 1));
    EXPECT_EQ(TakeErrorText(), "Mervon: Unexpected response from instrument.");
    const auto status = [&](int32_t number) {
        return read("IMervonSATraces.AcquisitionStatus", number, [&](int32_t* value) {
            return bench.Host<IIviSpecAnTraces>()->AcquisitionStatus(
                reinterpret_cast<IviSpecAnAcquisitionStatusEnum*>(value));
        });
    };
    EXPECT_EQ(status(0), std::pair(S_OK, 0));
    EXPECT_EQ(status(1), std::pair(S_OK, 1));
    // An unknown status fails like an unknown marker type, but the value left behind is 0 here and
    // not 1.
    EXPECT_EQ(status(2), std::pair(HResult(0x80047059), 0));
}

// ---- Members made of others

TEST_F(SpecAn, ConfiguresInOrderUpToTheFirstFailure) {
    Bench bench;
    const auto level = bench.Host<IIviSpecAnLevel>();
    const auto configure = [&](double impedance) {
        return Asked(level->Configure(IviSpecAnAmplitudeUnitsWatt, impedance, -10, 2, VARIANT_FALSE, 20));
    };
    // An impedance of 50 passes without a call of its own, so the list goes straight from the
    // units to the reference level.
    EXPECT_EQ(configure(50),
              "Level.put_AmplitudeUnits 4\nLevel.put_Reference -10\nLevel.put_ReferenceOffset 2\n"
              "Level.put_AttenuationAuto 0\nLevel.put_Attenuation 20");
    // Any other impedance, such as 75, stops the sequence. The units were set before that and stay
    // set, as nothing is rolled back.
    EXPECT_EQ(configure(75),
              "Level.put_AmplitudeUnits 4\n"
              "Mervon: Does not support this class-compliant feature: property put_InputImpedance.");

    // Each automatic setting goes out before its value, and the value is sent even when the
    // automatic setting is -1, which is true.
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnSweepCoupling>()->Configure(-1, 1, 0, 2, -1, 3)),
              "SweepCoupling.put_ResolutionBandwidthAuto -1\nSweepCoupling.put_ResolutionBandwidth 1\n"
              "SweepCoupling.put_VideoBandwidthAuto 0\nSweepCoupling.put_VideoBandwidth 2\n"
              "SweepCoupling.put_SweepTimeAuto -1\nSweepCoupling.put_SweepTime 3");
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnAcquisition>()->Configure(-1, 5, -1, IviSpecAnDetectorTypeMaxPeak,
                                                                   IviSpecAnVerticalScaleLogarithmic)),
              "Acquisition.put_SweepModeContinuous -1\nAcquisition.put_NumberOfSweeps 5\n"
              "Acquisition.put_DetectorTypeAuto -1\nAcquisition.put_DetectorType 3\n"
              "Acquisition.put_VerticalScale 1");
    // Only the harmonic reaches the personality; the second argument, 30, leads to no call and no
    // error.
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnExternalMixer>()->Configure(4, 30)), "ExternalMixer.put_Harmonic 4");
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnExternalMixerBias>()->Configure(0.25, 0.5)),
              "ExternalMixerBias.put_Level 0.25\nExternalMixerBias.put_Limit 0.5");

    // With put_Start failing, put_Stop must not be called at all.
    sa.answers["IMervonSAFrequency.put_Start"] = {.text = "Too low", .result = kFailure};
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnFrequency>()->ConfigureStartStop(1, 2)),
              "Frequency.put_Start 1\nToo low");
}

TEST_F(SpecAn, QueriesAMarkerWithBothItsValues) {
    Bench bench;
    const auto marker = bench.Host<IIviSpecAnMarker>();
    sa.answers["IMervonSAMarker.get_Position"] = {.number = 1e9};
    sa.answers["IMervonSAMarker.get_Amplitude"] = {.number = -20};
    double position = 7, amplitude = 7;
    EXPECT_EQ(marker->Query(&position, &amplitude), S_OK);
    EXPECT_EQ(std::pair(position, amplitude), std::pair(1e9, -20.0));

    sa.answers["IMervonSAMarker.get_ReferencePosition"] = {.result = kFailure};
    // The first of the two reads fails, and both outputs must become 0 instead of keeping 1e9 and
    // -20 from the query before.
    EXPECT_EQ(marker->QueryReference(&position, &amplitude), kFailure);
    EXPECT_EQ(std::pair(position, amplitude), std::pair(0.0, 0.0));
}

TEST_F(SpecAn, SaysWhichTriggerFeatureTheModelLacks) {
    Bench bench;
    const auto external = bench.Host<IIviSpecAnTriggerExternal>();
    const auto video = bench.Host<IIviSpecAnTriggerVideo>();
    // The external trigger sets its level first and its slope second; the video trigger below does
    // it the other way round.
    EXPECT_EQ(Asked(external->Configure(1.5, IviSpecAnExternalTriggerSlopeNegative)),
              "TriggerExternal.put_Level 1.5\nTriggerExternal.put_Slope 0");
    EXPECT_EQ(Asked(video->Configure(-30, IviSpecAnVideoTriggerSlopePositive)),
              "TriggerVideo.put_Slope 1\nTriggerVideo.put_Level -30");

    // All four setters now fail with the same text, so any difference in the errors below comes
    // from the member that was called.
    for (const char* member : {"TriggerExternal.put_Level", "TriggerExternal.put_Slope",
                               "TriggerVideo.put_Level", "TriggerVideo.put_Slope"})
        sa.answers["IMervonSA" + std::string(member)] = {.text = "No", .result = kFailure};
    // Only the external level replaces the personality's text with one about the model. The
    // external slope and the video level hand on "No" as it is.
    EXPECT_EQ(Asked(external->put_Level(1)),
              "TriggerExternal.put_Level 1\n"
              "Mervon: Instrument model does not support this feature: put_Level.");
    EXPECT_EQ(Asked(external->put_Slope(IviSpecAnExternalTriggerSlopePositive)),
              "TriggerExternal.put_Slope 1\nNo");
    EXPECT_EQ(Asked(video->put_Level(1)), "TriggerVideo.put_Level 1\nNo");
    // Configure stops at the slope, which it sets first, and reports itself as the missing feature
    // instead of giving the text "No".
    EXPECT_EQ(Asked(video->Configure(1, IviSpecAnVideoTriggerSlopeNegative)),
              "TriggerVideo.put_Slope 0\n"
              "Mervon: Does not support this class-compliant feature: method Configure");
}

// ---- Names and numbers

TEST_F(SpecAn, KnowsMarkersByName) {
    Bench bench;
    const auto marker = bench.Host<IIviSpecAnMarker>();
    const auto activate = [&](std::string_view name) {
        return Asked(marker->put_ActiveMarker(Bstr(name).Get()));
    };
    // The name is read as a leading number: blanks before it are skipped, text after it is
    // ignored, a sign is kept, and no digits at all give 0.
    EXPECT_EQ(activate("2"), "Marker.put_ActiveMarker 2");
    EXPECT_EQ(activate(" 3"), "Marker.put_ActiveMarker 3");
    EXPECT_EQ(activate("4x"), "Marker.put_ActiveMarker 4");
    EXPECT_EQ(activate("-1"), "Marker.put_ActiveMarker -1");
    EXPECT_EQ(activate("M1"), "Marker.put_ActiveMarker 0");
    // These are 2^32 + 2, -2^32 + 2 and 2^64 + 2. Cut to 32 bits, each would become 2 and quietly
    // choose the wrong marker, so they must be refused.
    for (const std::string name : {"4294967298", "-4294967294", "18446744073709551618"})
        EXPECT_EQ(activate(name),
                  "Mervon: Invalid value (" + name + ") for method put_ActiveMarker, parameter val.");
    EXPECT_EQ(Asked(marker->put_ActiveMarker(nullptr)), "Marker.put_ActiveMarker 0");

    sa.answers["IMervonSAMarker.get_ActiveMarker"] = {.number = 3};
    EXPECT_EQ(Get(marker, &IIviSpecAnMarker::get_ActiveMarker), "3");
    sa.answers["IMervonSAMarker.get_ActiveMarker"] = {.number = 0};
    // The read before this went past Asked, so its call is still in the list and would appear in
    // the next result.
    sa.calls.clear();
    Bstr name;
    // The number is turned into a name by the same rule as get_Name, which is why the error speaks
    // of that method and its Index. Number 0 has no name.
    EXPECT_EQ(Asked(marker->get_ActiveMarker(name.Out())),
              "Marker.get_ActiveMarker\nMervon: Invalid value (0) for method get_Name, parameter Index.");
    EXPECT_EQ(Get(marker, &IIviSpecAnMarker::get_Name, 4), "4");
    // Names exist for 1 to 4 only, so 5 is the first index past the end.
    EXPECT_EQ(marker->get_Name(5, name.Out()), HResult(0x80047010));
}

TEST_F(SpecAn, NumbersTheTracesOfMarkersByFamily) {
    const auto put = [&](const Bench& bench, std::string_view name) {
        return Asked(bench.Host<IIviSpecAnMarker>()->put_Trace(Bstr(name).Get()));
    };
    {
        const Bench bench(kTrb);
        // Limit lines are numbered after the family's traces. With six traces the first one is 7;
        // the three traces of kJwn make it 4 further down.
        EXPECT_EQ(put(bench, "LimitLine1"), "Marker.put_Trace 7");
        const std::string unexpected = "\nMervon: Unexpected response from instrument.";
        // The eight names take the numbers 1 to 8, so 0 and 9 lie just outside: both give an error
        // and an empty name.
        for (const auto& [number, name, error] :
             {std::tuple(8, "LimitLine2", std::string()), {0, "", unexpected}, {9, "", unexpected}}) {
            sa.answers["IMervonSAMarker.get_Trace"] = {.number = static_cast<double>(number)};
            Bstr trace;
            EXPECT_EQ(Asked(bench.Host<IIviSpecAnMarker>()->get_Trace(trace.Out())),
                      "Marker.get_Trace" + error);
            EXPECT_EQ(trace.Utf8(), name);
        }
    }
    Bench bench(kJwn);
    const auto marker = bench.Host<IIviSpecAnMarker>();
    EXPECT_EQ(put(bench, "LimitLine1"), "Marker.put_Trace 4");
    // This family ends at Trace3, so the name is refused and is not taken for number 4, which
    // belongs to LimitLine1.
    EXPECT_EQ(put(bench, "Trace4"), "Mervon: Invalid value (Trace4) for method put_Trace, parameter val.");
    EXPECT_EQ(Asked(marker->ConfigureEnabled(VARIANT_TRUE, Bstr(u"trace2").Get())),
              "Marker.ConfigureEnabled -1 2");
    // The trace name is checked even when the marker is being switched off.
    EXPECT_EQ(Asked(marker->ConfigureEnabled(VARIANT_FALSE, Bstr(u"Trace6").Get())),
              "Mervon: Invalid value (Trace6) for method ConfigureEnabled, parameter MarkerTraceName.");
}

// ---- Traces

TEST_F(SpecAn, HasTheTracesOfTheFamily) {
    // The order counts as well as the names, because a name's place in the list is its index,
    // starting from 1.
    const std::pair<std::string_view, Calls> families[] = {
        {kTrb, {"Trace1", "Trace2", "Trace3", "Trace4", "Trace5", "Trace6", "LimitLine1", "LimitLine2"}},
        {kHvk, {"Trace1", "Trace2", "Trace3", "LimitLine1", "LimitLine2"}},
        {kJwn, {"Trace1", "Trace2", "Trace3", "LimitLine1", "LimitLine2"}},
        {kZcu, {"Trace1", "Trace2", "Trace3", "Trace4", "LimitLine1", "LimitLine2"}}};
    for (const auto& [model, names] : families) {
        Bench bench(model, kSimulated);
        const auto traces = bench.Host<IIviSpecAnTraces>();
        Calls found;
        for (int32_t i = 1; i <= Get(traces, &IIviSpecAnTraces::get_Count); ++i)
            found.push_back(Get(traces, &IIviSpecAnTraces::get_Name, i));
        EXPECT_EQ(found, names) << model;
    }
}

TEST_F(SpecAn, ReadsTracesByTheirNames) {
    Bench bench;
    const auto traces = bench.Host<IIviSpecAnTraces>();
    // Blanks around the name and its case do not matter: the calls below show it as LimitLine2.
    // Getting the trace makes no call to the personality yet.
    const auto trace = Get(traces, &IIviSpecAnTraces::get_Item, Bstr(u" limitline2 ").Get());
    sa.answers["IMervonSATrace.ReadY"] = {.points = {1.5, -2}};
    SAFEARRAY* amplitude = nullptr;
    EXPECT_EQ(Asked(trace->ReadY(IviSpecAnMaxTimeInfinite, &amplitude)),
              "Traces.get_Item LimitLine2\nTrace.ReadY -1 null");
    EXPECT_EQ(Take<double>(amplitude), (std::vector<double>{1.5, -2}));
    // A trace keeps its name and looks the personality's trace up again for each call, so get_Item
    // comes first here too.
    EXPECT_EQ(Asked(trace->put_Type(IviSpecAnTraceTypeVideoAverage)),
              "Traces.get_Item LimitLine2\nTrace.put_Type 3");
    // The null pointer is found before the lookup, so not even get_Item is called.
    EXPECT_EQ(Asked(trace->FetchY(nullptr)),
              "Mervon: Null pointer passed for method FetchY, parameter Amplitude.");

    // Because of the repeated lookup, a trace obtained earlier fails as soon as the personality no
    // longer knows its name.
    sa.answers["IMervonSATraces.get_Item"] = {.text = "Unknown trace", .result = kFailure};
    int32_t size = 0;
    EXPECT_EQ(Asked(trace->get_Size(&size)), "Traces.get_Item LimitLine2\nUnknown trace");

    EXPECT_EQ(bench.host->Close(), S_OK);
    // The trace outlives the session and has to answer with an error instead of reaching for a
    // personality that is gone.
    EXPECT_EQ(trace->get_Size(&size), HResult(0x8004701D));
    ComPtr<IIviSpecAnTrace> none;
    EXPECT_EQ(traces->get_Item(Bstr(u"Trace1").Get(), none.Out()), E_UNEXPECTED);
}

TEST_F(SpecAn, ClosesWhileTracesAreRead) {
    Bench bench(kTrb, kSimulated);
    const auto traces = bench.Host<IIviSpecAnTraces>();
    std::vector<std::thread> readers;
    // Counts the readers that have come through their first read; Close waits until it is 3, so it
    // meets threads that are already at work.
    std::atomic<int> reading = 0;
    for (const char16_t* name : {u"Trace1", u"Trace2", u"Trace3"})
        readers.emplace_back([&, trace = Get(traces, &IIviSpecAnTraces::get_Item, Bstr(name).Get())] {
            HRESULT hr = S_OK;
            // Reads until a call fails, which must happen once the host is closed; a reader that
            // never failed would block the join below.
            for (int i = 0; SUCCEEDED(hr); ++i) {
                // Begins as null in each round, so a failed read leaves nothing to free, and
                // SafeArrayDestroy accepts null.
                SAFEARRAY* amplitude = nullptr;
                hr = trace->ReadY(0, &amplitude);
                SafeArrayDestroy(amplitude);
                if (i == 0) ++reading;
            }
            // The error's text is taken in the reader itself, since COM keeps error information
            // for each thread.
            EXPECT_EQ(hr, HResult(0x8004701D)) << TakeErrorText();
        });
    while (reading < 3) std::this_thread::yield();
    EXPECT_EQ(bench.host->Close(), S_OK);
    for (std::thread& reader : readers) reader.join();
}

// ---- Simulation and refusals

TEST_F(SpecAn, SimulatesPropertiesAndForwardsMethods) {
    Bench bench(kHvk, kSimulated);
    const auto coupling = bench.Host<IIviSpecAnSweepCoupling>();
    const auto frequency = bench.Host<IIviSpecAnFrequency>();
    const auto level = bench.Host<IIviSpecAnLevel>();
    const auto counter = bench.Host<IIviSpecAnMarkerFrequencyCounter>();
    const auto mixer = bench.Host<IIviSpecAnExternalMixer>();
    EXPECT_EQ(Get(coupling, &IIviSpecAnSweepCoupling::get_VideoBandwidth), 3e6);
    EXPECT_EQ(Get(coupling, &IIviSpecAnSweepCoupling::get_SweepTime), 0.01);
    EXPECT_EQ(Get(counter, &IIviSpecAnMarkerFrequencyCounter::get_Resolution), 1);
    EXPECT_EQ(Get(level, &IIviSpecAnLevel::get_AmplitudeUnits), IviSpecAnAmplitudeUnitsDBM);
    EXPECT_EQ(Get(bench.Host<IIviSpecAnMarker>(), &IIviSpecAnMarker::get_Trace), "");

    // Though a method by name, it is made of put_Start and put_Stop, and simulated properties stay
    // away from the personality. The new stop can be read back.
    EXPECT_EQ(Asked(frequency->ConfigureStartStop(1e9, 2e9)), "");
    EXPECT_EQ(Get(frequency, &IIviSpecAnFrequency::get_Stop), 2e9);
    // Simulation stores an impedance that a live session refuses, as the Configure test above
    // shows. The same goes for the number of ports.
    EXPECT_EQ(Asked(level->put_InputImpedance(75)), "");
    EXPECT_EQ(Get(level, &IIviSpecAnLevel::get_InputImpedance), 75);
    EXPECT_EQ(Asked(mixer->put_NumberOfPorts(2)), "");
    EXPECT_EQ(Get(mixer, &IIviSpecAnExternalMixer::get_NumberOfPorts), 2);

    // This one is forwarded even in simulation, and it does not touch the simulated properties:
    // the stop stays 2e9 instead of moving to 5.5.
    EXPECT_EQ(Asked(frequency->ConfigureCenterSpan(5, 1)), "Frequency.ConfigureCenterSpan 5 1");
    EXPECT_EQ(Get(frequency, &IIviSpecAnFrequency::get_Stop), 2e9);
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnPreselector>()->Peak()), "Preselector.Peak");
}

TEST_F(SpecAn, SimulatesTracesOneByOne) {
    for (const auto& [model, size] : {std::pair(kTrb, 1001), {kJwn, 401}, {kHvk, 601}, {kZcu, 601}}) {
        Bench bench(model, kSimulated);
        const auto traces = bench.Host<IIviSpecAnTraces>();
        const auto first = Get(traces, &IIviSpecAnTraces::get_Item, Bstr(u"Trace1").Get());
        const auto second = Get(traces, &IIviSpecAnTraces::get_Item, Bstr(u"Trace2").Get());
        EXPECT_EQ(Get(first, &IIviSpecAnTrace::get_Size), size) << model;
        // The simulated type is stored unchecked, so 9 comes back although it is no named type. It
        // belongs to the first trace only; the second keeps its default.
        EXPECT_EQ(first->put_Type(IviSpecAnTraceTypeEnum{9}), S_OK);
        EXPECT_EQ(Get(first, &IIviSpecAnTrace::get_Type), 9);
        EXPECT_EQ(Get(second, &IIviSpecAnTrace::get_Type), IviSpecAnTraceTypeClearWrite);
    }
}

TEST_F(SpecAn, RefusesWhatTheInstrumentsLack) {
    {
        Bench bench;
        const auto mixer = bench.Host<IIviSpecAnExternalMixer>();
        double loss = 7;
        EXPECT_EQ(
            Asked(mixer->get_AverageConversionLoss(&loss)),
            "Mervon: Does not support this class-compliant feature: property get_AverageConversionLoss.");
        // The same call succeeds in simulation; only a live session refuses it.
        EXPECT_EQ(Asked(mixer->put_NumberOfPorts(2)),
                  "Mervon: Does not support this class-compliant feature: property put_NumberOfPorts.");
    }
    {
        Bench bench(kTrb, kSimulated);
        ComPtr<IIviSpecAnExternalMixer> mixer;
        // What the model lacks is refused in simulation too. The bias interface below can be had
        // from the host directly, so its members have to refuse for themselves.
        EXPECT_EQ(Asked(bench.Host<IIviSpecAn>()->get_ExternalMixer(mixer.Out())),
                  "Mervon: Instrument model does not support this feature: get_ExternalMixer.");
        EXPECT_EQ(Asked(bench.Host<IIviSpecAnExternalMixerBias>()->put_Level(1)),
                  "Mervon: Instrument model does not support this feature: put_Level.");
    }
    Bench bench(kZcu);
    // The outer message says that the class cannot be used, and the line after it gives the
    // reason. No call reaches the personality.
    EXPECT_EQ(Asked(bench.Host<IIviSpecAnPreselector>()->Peak()),
              "Mervon: IVI Instrument Class not supported by instrument.\r\n"
              "Mervon: Instrument model does not support this feature: Personality_Select(\"SA\").");
}

TEST_F(SpecAn, TracesTheMembersThatAMemberCalls) {
    const auto file = StateFile("trace.xml");
    {
        // The bench is gone at the end of this block, before the trace file is read.
        Bench bench(kHvk, kSimulated, "Trace=true,TraceName=" + file.string());
        EXPECT_EQ(bench.Host<IIviSpecAnFrequency>()->ConfigureStartStop(1, 2), S_OK);
    }
    const std::string trace = ReadFile(file);
    size_t at = 0;
    for (const char* member : {"ConfigureStartStop", "put_Start", "put_Stop"}) {
        // Each search starts where the last one ended, so the members must appear in the order of
        // the calls: ConfigureStartStop first, then the two setters it uses.
        at = trace.find("Name=\"" + std::string(member) + "\" Interface=\"IIviSpecAnFrequency\"", at);
        ASSERT_NE(at, std::string::npos) << member;
    }
}

}  // namespace
