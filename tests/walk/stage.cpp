/*
 * Builds the bench on which members are called, finds the objects that have each member, and makes
 * the calls. Walk creates a Stage per family and group of members, collects the targets, prepares
 * the stage, and then visits target by target. A call turns the texts of a trial into arguments
 * and comes back as an Outcome; the bytes and forwarded calls in it are whatever arrived since
 * they were last taken, so setup has to end with Forget. Answers are functions left with the
 * analyzer, and AnswerAs, AnswerAlways and Echo each replace the one before.
 */
#include "tests/walk/stage.h"

#include <filesystem>
#include <list>
#include <map>

#include "mervon/visa.h"
#include "tests/outside/install.h"

/// Some members give the analyzer seconds to settle. This one needs none.
extern "C" __attribute__((visibility("default"))) int nanosleep(const timespec*, timespec*) {
    // Zero means that the whole time has passed, so a caller that repeats interrupted sleeps stops
    // at once. The default visibility lets libraries loaded by the test find this function in
    // place of the system's.
    return 0;
}

namespace mervon::walk {

namespace {

/// Each of these has a stage of its own.
constexpr char kChangeTheSession[] =
    "@(IIviDriver?(Operation|Utility)::*|IMervonPersonality::*|IMervonSystem2::*|*::@(Add|Remove)*|"
    "*::UserPresetAllModes)";

Imitation& ImitationFor(const Driver& driver) {
    // A driver with a class ID gets the imitated SA, from libMervonSAImitation.so; one without is
    // itself imitated under its own name.
    const std::string personality = driver.clsid ? "SA" : driver.personality;
    return InstallImitation((LIBRARIES "/libMervon" + personality + "Imitation.so").c_str());
}

/// "IMervonEvents::get_Count" beside "IMervonEvents::get_Item"
const Member* FindSibling(const Driver& driver, const Member& member, std::string_view name) {
    const std::string_view own = member.name;
    return FindMember(driver, std::string(own.substr(0, own.rfind(':') + 1)).append(name));
}

// A member is called through a slot in the interface's table, so the pointer has to be of exactly
// this interface; with another one the call would land in some other function. That is why a
// missing interface throws instead of giving null.
ComPtr<IUnknown> Under(const IID& iid, const ComPtr<IUnknown>& object) {
    ComPtr<IUnknown> interface;
    if (FAILED(object->QueryInterface(iid, interface.OutVoid())))
        throw std::runtime_error("An object lacks an interface that is described for it");
    return interface;
}

bool IsQuery(std::string_view message) {
    // A question mark anywhere makes the whole message a query: "INIT;*OPC?" is one.
    return Split(message, '?').size() > 1;
}

/// One command or query of a message
struct Command {
    explicit Command(std::string_view text) {
        // Without a blank, find gives npos; the minimum turns that into the length, so that the
        // header is the whole text and the arguments are empty.
        const size_t blank = std::min(text.find(' '), text.size());
        header = text.substr(0, blank);
        std::erase(header, '?');
        // The bool serves as a count, which erases one colon or nothing. With the question mark
        // gone as well, ":FREQ:CENT?" and "FREQ:CENT 5" have the same header.
        header.erase(0, header.starts_with(':'));
        arguments = Split(Trim(text.substr(blank)));
    }
    std::string header;
    Values arguments;
};

/// What was set under the query's header, or else last. Arguments that the query has too only say whose value
/// it is.
std::string EchoOf(const std::vector<Command>& settings, const Command& query) {
    if (settings.empty()) return "";
    const auto same = std::ranges::find(settings, query.header, &Command::header);
    const Values& arguments = (same == settings.end() ? settings.back() : *same).arguments;
    // For a setting "MARK 2,5" and the query "MARK? 2" one argument is a selector, and the answer
    // is "5". The minimum keeps the iterator within the list when the query has more arguments
    // than the setting.
    const size_t selectors = std::min(query.arguments.size(), arguments.size());
    return std::string(Trim(Join({arguments.begin() + static_cast<ptrdiff_t>(selectors), arguments.end()})));
}

}  // namespace

std::string NameOf(const Driver& driver) {
    return *driver.personality ? driver.personality : "Host";
}

const Member* FindMember(const Driver& driver, std::string_view name) {
    // Built once per driver and kept for the whole run. The keys are views of the members' own
    // names, so a driver's list has to stay where it is.
    static std::map<const Driver*, std::map<std::string_view, const Member*>> indexes;
    auto& index = indexes[&driver];
    if (index.empty())
        for (const Member& member : driver.members) index[member.name] = &member;
    // An empty name is not found either, and TargetsOf relies on that for members of the driver's
    // own object.
    const auto found = index.find(name);
    return found == index.end() ? nullptr : found->second;
}

const Member* GetterOf(const Driver& driver, const Member& setter) {
    std::string name = setter.name;
    const size_t put = name.find("::put_");
    // Both texts have six characters: "IMervonCalibration::put_Auto" becomes
    // "IMervonCalibration::get_Auto".
    return put == name.npos ? nullptr : FindMember(driver, name.replace(put, 6, "::get_"));
}

std::string Describe(const Outcome& outcome) {
    char result[16];
    std::snprintf(result, sizeof result, "0x%08X", static_cast<uint32_t>(outcome.result));
    std::string text = result;
    // PrintToString escapes line ends, which keeps the description on one line.
    if (!outcome.error.empty()) text += " " + testing::PrintToString(outcome.error);
    if (!outcome.sent.empty()) text += ", sent " + testing::PrintToString(outcome.sent);
    if (!outcome.forwarded.empty()) text += ", called " + Join(outcome.forwarded, "; ");
    if (!outcome.outputs.empty()) text += ", gave " + Join(outcome.outputs, "; ");
    return text;
}

std::string Describe(const Stage& stage, const Target& target, const Trial& trial) {
    const std::string item = target.item.empty() ? "" : " of " + target.item;
    return "(" + Join(trial, "; ") + ")" + item + " on " + stage.family.name;
}

// ---- The objects

/// The host looks for personalities when it opens the session, so the imitation comes before the bench.
Stage::Stage(const Driver& driver, const Family& family, Mode mode)
    : Stage(driver, family, mode, ImitationFor(driver)) {}

Stage::Stage(const Driver& driver, const Family& family, Mode mode, Imitation& imitation)
    : Bench(family.model, mode), driver(driver), family(family), imitation(imitation) {
    std::filesystem::current_path(std::getenv("MERVON_HOME"));  // for the files of traces
    analyzer.Answer("SYST:ERR?", "-113,\"Undefined header\"");
    // The trials of Remove name this source, so it has to exist before they run.
    Host<IMervonStateTriggers>()->Add(Bstr(kAddedSource).Get());
    Host<IMervonTriggerSources>()->Add(Bstr(kAddedSource).Get());
    // Where the family lacks the personality, Select leaves root_ null and TargetsOf then gives
    // nothing; the result is therefore not checked.
    if (*driver.personality)
        Host<IMervonPersonality>()->Select(Bstr(driver.personality).Get(), root_.Out());
    else
        root_ = host.Get();
    // Drops what opening and selecting have sent, or the first outcome would include it.
    Forget();
}

std::vector<Target> Stage::ItemGetters(const Member& itemGetter) {
    const ComPtr<IUnknown> collection = Under(itemGetter.iid, root_);
    std::vector<Target> getters;
    const Member* getName = driver.clsid ? FindSibling(driver, itemGetter, "get_Name") : nullptr;
    // Asks for names from index 1 until one is refused. With three items, the call with 4 fails
    // and ends the loop.
    while (getName) {
        const Outcome name = CallUnseen({*getName, collection}, {std::to_string(getters.size() + 1), ""});
        if (FAILED(name.result)) break;
        getters.push_back({itemGetter, collection, name.outputs[0]});
    }
    // Keeps one target when no names are to be had, so that get_Item is still called.
    if (getters.empty()) getters.push_back({itemGetter, collection, "Any"});
    return getters;
}

std::vector<Target> Stage::TargetsOf(const Member& member) {
    if (!root_) return {};  // this family lacks the personality
    // get_Item is called on the collection once per name, not on the items that it gives.
    if (std::string_view(member.name).ends_with("::get_Item")) return ItemGetters(member);

    std::vector<Target> targets;
    const auto add = [&](const ComPtr<IUnknown>& object, const std::string& item) {
        // One target for each interface that has the member, so that an inherited member is also
        // tried through the tables that extend its own.
        for (const IID* table : member.tables) targets.push_back({member, Under(*table, object), item});
    };
    if (const Member* itemGetter = FindMember(driver, member.itemGetter)) {
        // CallUnseen replaces kItemName with the getter's item. An item that this family does not
        // give has no object and is left out.
        for (const Target& getter : ItemGetters(*itemGetter))
            if (const auto item = CallUnseen(getter, {kItemName, ""}).object) add(item, getter.item);
    } else {
        add(root_, "");
    }
    return targets;
}

// ---- Calls

Outcome Stage::Try(const Target& target, const Trial& trial) {
    AnswerAs(target.member, trial);
    return Call(target, trial);
}

Outcome Stage::Call(const Target& target, const Trial& trial) {
    Outcome outcome = CallUnseen(target, trial);
    TakeArrivals(outcome);
    return outcome;
}

Outcome Stage::CallUnseen(const Target& target, const Trial& trial) {
    const Member& member = target.member;
    // A list, because arguments hold pointers into the variables and the values are read back from
    // there after the call. A vector would move them as it grows.
    std::list<Variable> variables;
    std::vector<Word> arguments;
    for (size_t i = 0; i < trial.size(); ++i) {
        variables.emplace_back(member.parameters[i], trial[i] == kItemName ? target.item : trial[i]);
        arguments.push_back(variables.back().Argument());
    }

    Outcome outcome;
    // Clears what an earlier call may have left, so that the error information found below belongs
    // to this one.
    SetErrorInfo(0, nullptr);
    outcome.result = member.call(member.method, target.object.Get(), arguments.data());
    if (ComPtr<IErrorInfo> error; GetErrorInfo(0, error.Out()) == S_OK) {
        Bstr text;
        error->GetDescription(text.Out());
        error->GetGUID(&outcome.errorIid);
        outcome.error = text.Utf8();
    }
    auto parameter = member.parameters.begin();
    for (const Variable& variable : variables) {
        // The iterator moves on in the condition, for inputs too, and so stays level with the
        // variables.
        if (parameter++->direction != Direction::In) outcome.outputs.push_back(variable.Value());
        if (variable.Object()) outcome.object = variable.Object();
    }
    return outcome;
}

void Stage::TakeArrivals(Outcome& outcome) {
    outcome.sent = analyzer.TakeReceivedBytes();
    // The exchange empties the list, so a forwarded call is reported once.
    outcome.forwarded = std::exchange(imitation.calls, {});
}

void Stage::Forget() {
    Outcome unseen;
    TakeArrivals(unseen);
}

/// With its next message the driver drops what is left of an answer, and connects anew to be sure. So nothing
/// is sent here: a line from the analyzer has to be the next that there is to read.
bool Stage::HasReadAllAnswers(const Outcome& outcome) {
    // Updated before the early return: otherwise a connection made during a call without a query
    // would be counted against the next call.
    const int before = std::exchange(connections_, analyzer.Connections());
    if (!IsQuery(outcome.sent)) return true;
    const auto io = Get(Host<IMervonSystem>(), &IMervonSystem::get_DirectIO);
    analyzer.Say("End");
    Bstr line;
    Get(io, &IFormattedIO488::get_IO)->ReadString(1000, line.Out());
    // The line alone would not do: a driver that connected anew during the call has dropped its
    // unread answer and would still read "End".
    return line.Utf8() == "End\n" && connections_ == before;
}

// ---- Answers

void Stage::AnswerAs(const Member& member, const Trial& trial) {
    Values fields;
    bool bytes = false;
    imitation.otherwise = {};
    for (size_t i = 0; i < trial.size(); ++i) {
        const Parameter& parameter = member.parameters[i];
        if (parameter.direction == Direction::In) continue;
        if (parameter.array && !fields.empty()) break;  // one list is the whole answer
        bytes |= parameter.type == Type::Byte;
        if (parameter.type == Type::String) imitation.otherwise.text = trial[i];
        for (const std::string& value : Split(trial[i])) {
            // Trials spell a bool as a word, and the analyzer answers with a digit.
            fields.push_back(value == "true" ? "1" : value == "false" ? "0" : value);
            imitation.otherwise.points.push_back(parameter.type == Type::String ? 1 : NumberOf(value));
        }
    }
    const Reply plain = bytes ? Block(Join(fields)) : Join(fields);
    const Reply reals = RealBlock(imitation.otherwise.points);
    // Copies what it needs, because it runs when a message arrives, long after these locals are
    // gone. Commands must get silence, or an answer nobody asked for would be left to read. A
    // message that mentions REAL,64 gets the same numbers as a binary block.
    analyzer.AnswerOthers([=](const std::string& message) {
        return !IsQuery(message) ? Silence() : message.find("REAL,64") == message.npos ? plain : reals;
    });
}

void Stage::AnswerAlways(const Reply& reply) {
    analyzer.AnswerOthers([=](const std::string& message) { return IsQuery(message) ? reply : Silence(); });
}

void Stage::Echo(const Outcome& set) {
    std::vector<Command> settings;
    for (const std::string& message : Split(set.sent, '\n'))
        for (const std::string& command : Split(message, ';'))
            if (!IsQuery(command)) settings.emplace_back(command);
    analyzer.AnswerOthers([=](const std::string& message) {
        // Only the last command of a message is looked up, so "INIT;FREQ?" is answered as "FREQ?".
        return IsQuery(message) ? EchoOf(settings, Command(Split(message, ';').back())) : Silence();
    });
    const std::string last = set.forwarded.empty() ? "" : Split(set.forwarded.back(), ' ').back();
    imitation.otherwise = {.number = NumberOf(last), .text = last};
}

// ---- The walk

void Walk(const Driver& driver, const std::function<void(Stage&, const Target&)>& visit,
          const std::function<void(Stage&)>& prepare, Mode mode) {
    // The first group shares one stage per family; each member that kChangeTheSession fits is
    // given a group to itself, so that its effects end with its stage.
    std::vector<std::vector<const Member*>> stages(1);
    for (const Member& member : driver.members)
        (Matches(member.name, kChangeTheSession) ? stages.emplace_back() : stages.front()).push_back(&member);

    for (const Family& family : kFamilies)
        for (const std::vector<const Member*>& members : stages) {
            Stage stage(driver, family, mode);
            std::list<Target> targets;
            // All targets are collected before the stage is prepared, since items can be fetched
            // only while the session is open and prepare may close it.
            for (const Member* member : members)
                for (const Target& target : stage.TargetsOf(*member)) targets.push_back(target);
            if (prepare) prepare(stage);
            // Fetching items and preparing may have sent messages, which must not be put down to
            // the first visit.
            stage.Forget();
            for (const Target& target : targets) visit(stage, target);
        }
}

}  // namespace mervon::walk
