/*
 * Makes up the arguments with which members are called, as texts, one for each parameter. Values
 * come from the table of fitting ones or else from the parameter's type and place, and the first
 * of each make up a member's first trial. The other trials differ from it in one parameter, be it
 * another good value, a bad one or a null. For an output the text is what the analyzer is to
 * answer, and the getter's result can be compared with it.
 */
#include "tests/walk/trials.h"

#include <fnmatch.h>

namespace mervon::walk {

namespace {

/// Where not any number or text will do
const struct {
    const char* parameter;  ///< "Interface::Member.Parameter"
    Values values;
} kFitting[] = {
    {"*.MaxTime*", {"30000"}},
    {"*::put_TimeoutMilliseconds.val", {"30000"}},
    {"*::get_Item.Name", {kItemName}},
    {"*.Index", {"1"}},
    {"*.Index1", {"2"}},
    {"*.Index2", {"1"}},
    {"IMervonPersonality::Select.PersonalityName", {"EdgeGSM", "WCDMA", "SA"}},
    {"IMervonSystem::*State.Identifier", {"7"}},
    {"IMervonSystem::PutState.Data", {"42,67,76,83"}},  // *CLS
    {"*::Remove.SourceName", {kAddedSource}},
    {"*Trigger::put_TriggerSource.val", {"LAN1", "ALARM0"}},
    {"IIviLxiSyncEvent::get_DriveMode.val", {"NORM", "OFF", "WOR"}},
    {"IIviLxiSyncEvent::get_Slope.val", {"POS", "NEG"}},
    {"IIviLxiSyncTriggerSource::get_Detection.val", {"RISE", "FALL"}},
    {"IIviSpecAnLevel::@(put_InputImpedance.val|Configure.InputImpedance)", {"50"}},
    {"IIviSpecAnMarker::put_ActiveMarker.val", {"2"}},
    {"IIviSpecAnMarker::@(put_Trace.val|ConfigureEnabled.MarkerTraceName)", {"Trace2"}},
};

/// No two parameters have the same number or text, so that it shows when they change places.
Values ScalarsFor(const Parameter& parameter, size_t place) {
    // Counts from 2, so the parameter in place 0 gets "2" and a double in place 1 gets
    // "3.0123456789" and "-3.5".
    const std::string number = std::to_string(place + 2);
    Values values;
    switch (parameter.type) {
        case Type::Bool: return {"false", "true"};
        case Type::Double: return {number + ".0123456789", "-" + number + ".5"};
        case Type::String: return {"Site " + number};
        case Type::Enum:
            for (const int32_t value : parameter.enumeration->values) values.push_back(std::to_string(value));
            return values;
        default: return {number};
    }
}

Values ValuesFor(const Member& member, size_t place) {
    const Parameter& parameter = member.parameters[place];
    // The first pattern that fits decides, so a narrow one has to stand before a wider one. The
    // values are taken as they are, and for an array each is already a whole list.
    for (const auto& fitting : kFitting)
        if (Matches(std::string(member.name) + "." + parameter.name, fitting.parameter))
            return fitting.values;

    Values values = ScalarsFor(parameter, place);
    // An enumeration that the client passes in needs its number; one that is only read needs the
    // keyword that the analyzer would answer with.
    const bool written =
        parameter.direction == Direction::In || (parameter.direction == Direction::InOut && parameter.array);
    if (parameter.enumeration && !written && !parameter.enumeration->keywords.empty())
        values.assign(parameter.enumeration->keywords.begin(), parameter.enumeration->keywords.end());
    if (!parameter.array) return values;

    Values lists;
    // Each value leads one list of three and its successor ends it: a bool gives false, false,
    // true and then true, true, false. A single value is repeated three times.
    for (size_t i = 0; i < values.size(); ++i)
        lists.push_back(Join({values[i], values[i], values[(i + 1) % values.size()]}));
    return lists;
}

Trial FirstTrialOf(const Member& member) {
    Trial trial;
    for (size_t i = 0; i < member.parameters.size(); ++i) trial.push_back(ValuesFor(member, i).front());
    return trial;
}

/// The first trial with one parameter changed, for each value that `others` gives for its place.
template <class Others>
std::vector<Trial> Vary(const Member& member, Others others) {
    // Changing one parameter at a time keeps the number of trials near the sum of the values, not
    // their product. For a bool and a double, the first trial is (false; 3.0123456789), followed
    // by (true; 3.0123456789) and (false; -3.5).
    const Trial first = FirstTrialOf(member);
    std::vector<Trial> trials;
    for (size_t i = 0; i < first.size(); ++i)
        for (const std::string& value : others(i))
            if (value != first[i]) trials.emplace_back(first)[i] = value;
    return trials;
}

}  // namespace

std::vector<Trial> TrialsOf(const Member& member) {
    std::vector<Trial> trials = Vary(member, [&](size_t i) { return ValuesFor(member, i); });
    // Vary leaves out the unchanged trial, so it is added here. It has to be at the front, where
    // OneTrialOf takes it.
    trials.insert(trials.begin(), FirstTrialOf(member));
    return trials;
}

std::vector<Trial> BadTrialsOf(const Member& member) {
    // Outputs that are not lists have no bad value here, as NullTrialsOf deals with them, and
    // neither do inputs such as bools and doubles. A member with none of the listed kinds gets no
    // trials at all.
    return Vary(member, [&](size_t i) -> Values {
        const Parameter& parameter = member.parameters[i];
        if (parameter.array && parameter.direction != Direction::Out) return {"", "99,99", kNull};
        if (parameter.direction != Direction::In) return {};
        if (parameter.type == Type::String) return {"No\tname", kNull};
        return parameter.type == Type::Long || parameter.type == Type::Enum ? Values{"9999"} : Values{};
    });
}

std::vector<Trial> NullTrialsOf(const Member& member) {
    return Vary(member, [&](size_t i) {
        return member.parameters[i].direction == Direction::In ? Values{} : Values{kNull};
    });
}

bool Matches(const std::string& name, const char* pattern) {
    // FNM_EXTMATCH is a GNU extension that allows the @(a|b) groups. No path flag is set, so *
    // also runs across "::" and the dot before a parameter. Zero means a match, and the whole name
    // has to fit.
    return fnmatch(pattern, name.c_str(), FNM_EXTMATCH) == 0;
}

}  // namespace mervon::walk
