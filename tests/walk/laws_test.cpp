// What holds for every member of every driver, on each family and each item. A new member is walked as soon
// as it is described. Those that break a law for a reason stand in exceptions.cpp.
#include <set>

#include "tests/walk/verdict.h"

namespace mervon::walk {
namespace {

// Checks each law as one test per driver, by calling the driver's members and judging what comes
// back. A test makes a Verdict, and WalkTrials leads its visitor through every family, object and
// trial; the visitor calls through the Stage and hands a breach to the Verdict, so the walk goes
// on after the first one. What the analyzer answers is laid down before a call, either by Try from
// the trial or by a prepare function for the whole stage. The last test checks the list of
// exceptions itself.
class EveryMember : public testing::TestWithParam<const Driver*> {
protected:
    const Driver& driver = *GetParam();
};

// NameOf supplies the end of each test's name, as in
// Of/EveryMember.RefusesANullOutputBeforeItSends/Host. The host's own personality is an empty
// text, which googletest would not take as a name.
INSTANTIATE_TEST_SUITE_P(Of, EveryMember, testing::Values(&kMervon, &kMervonEdgeGSM, &kMervonWCDMA),
                         [](const auto& info) { return NameOf(*info.param); });

/// Visits each member of the driver with each of its trials.
void WalkTrials(const Driver& driver, std::vector<Trial> (*trialsOf)(const Member&),
                const std::function<void(Stage&, const Target&, const Trial&)>& visit,
                const std::function<void(Stage&)>& prepare = {}) {
    const auto visitAll = [&](Stage& stage, const Target& target) {
        for (const Trial& trial : trialsOf(target.member)) visit(stage, target, trial);
    };
    Walk(driver, visitAll, prepare);
}

// The front is there even for a member without parameters, because TrialsOf puts the first trial
// at the head of its list; that trial is then empty.
std::vector<Trial> OneTrialOf(const Member& member) {
    return {TrialsOf(member).front()};
}

// Runs as a prepare function, after Walk has collected its targets, so the items fetched while the
// session was open are still called once it is closed. A failed ASSERT leaves only this function:
// the test fails, but the walk continues.
void Close(Stage& stage) {
    ASSERT_EQ(stage.host->Close(), S_OK);
}

/// With the connection open, so that a member could send.
void Simulate(Stage& stage) {
    ASSERT_EQ(stage.Host<IIviDriverOperation>()->put_Simulate(kOn), S_OK);
}

// ---- Live

/// No conversion is left unfilled, and no message, command or argument is empty.
bool IsWhole(const std::string& sent) {
    if (sent.empty()) return true;
    // The added newline lets the first message be checked like those after it: "\n;" then also
    // finds a message that begins with an empty command.
    std::string text = "\n" + sent;
    // Without blanks a gap has one spelling: "A 1, ,2" becomes "A1,,2" and is found by ",,".
    std::erase(text, ' ');
    for (const char* gap : {"%", "\n\n", "\n;", ";;", ";\n", ",,", ",;", ",\n", "::", ":\n"})
        if (text.find(gap) != text.npos) return false;
    // These need the text with its blanks. "BAND \n" lacks its argument, but once the blank is
    // erased it looks like the whole command "BAND\n".
    return sent.ends_with('\n') && sent.find(" \n") == sent.npos && sent.find(" ,") == sent.npos;
}

TEST_P(EveryMember, IsRefusedOrSendsWholeMessagesAndWorksOnSomeFamily) {
    Verdict whole(Law::WholeMessages, driver), works(Law::Works, driver);
    std::set<const Member*> succeeded;
    // Holds the first refusal of each member, since emplace leaves an existing entry alone. A
    // member that was never called has none, and the lookup below then yields an empty text.
    std::map<const Member*, std::string> refusals;
    WalkTrials(driver, TrialsOf, [&](Stage& stage, const Target& target, const Trial& trial) {
        const Outcome outcome = stage.Try(target, trial);
        // This has to follow every call, even one that sent nothing, because it also keeps count
        // of the connections.
        if (!stage.HasReadAllAnswers(outcome))
            whole.Broken(stage, target, trial, "left an answer unread: " + Describe(outcome));
        // A refusal without a text counts against this law too, even when nothing was sent.
        if (!IsWhole(outcome.sent) || (FAILED(outcome.result) && outcome.error.empty()))
            whole.Broken(stage, target, trial, Describe(outcome));
        if (SUCCEEDED(outcome.result))
            succeeded.insert(&target.member);
        else
            refusals.emplace(&target.member, Describe(outcome));
    });
    // Of a member that is only ever refused, the laws would say nothing.
    for (const Member& member : driver.members)
        if (!succeeded.contains(&member)) works.Broken(member, "", " never succeeds: " + refusals[&member]);
}

// ---- Properties

/// Sets the property and reads it. Nothing when the value comes back, or was not accepted.
std::optional<std::string> Misread(Stage& stage, const Target& setter, const Trial& trial) {
    const Member* getter = GetterOf(stage.driver, setter.member);
    if (!getter) return {};
    const Outcome set = stage.Try(setter, trial);
    if (FAILED(set.result)) return {};
    // Has to come between the two calls: it replaces the answers that Try laid down with what the
    // setter really sent.
    stage.Echo(set);
    // Call and not Try, which would let the analyzer answer with the trial's own value, so that
    // the getter would seem right whatever the setter had sent. The setter's object serves, as
    // both members belong to the same interface.
    const Outcome got = stage.Call({*getter, setter.object}, trial);
    // The property's value is the last parameter of both; parameters before it, such as an index,
    // are passed alike to each.
    if (SUCCEEDED(got.result) && got.outputs.back() == trial.back()) return {};
    return Describe(set) + "; then the getter: " + Describe(got);
}

TEST_P(EveryMember, ReadsBackWhatItHasSentToTheAnalyzer) {
    Verdict verdict(Law::ReadsBack, driver);
    WalkTrials(driver, TrialsOf, [&](Stage& stage, const Target& target, const Trial& trial) {
        if (const auto misread = Misread(stage, target, trial))
            verdict.Broken(stage, target, trial, *misread);
    });
}

TEST_P(EveryMember, SendsNothingAndKeepsItsValueWhileSimulating) {
    Verdict verdict(Law::Simulation, driver);
    const auto visit = [&](Stage& stage, const Target& target, const Trial& trial) {
        // This first call is for every member, while Misread calls again only where there is a
        // getter. If the setter sends nothing, the analyzer has no setting to echo and the value
        // has to come from the driver.
        const Outcome outcome = stage.Try(target, trial);
        if (!outcome.sent.empty()) verdict.Broken(stage, target, trial, Describe(outcome));
        if (const auto misread = Misread(stage, target, trial))
            verdict.Broken(stage, target, trial, *misread);
    };
    WalkTrials(driver, TrialsOf, visit, Simulate);
}

// ---- Refusals

TEST_P(EveryMember, RefusesANullOutputBeforeItSends) {
    Verdict verdict(Law::NullOutput, driver);
    WalkTrials(driver, NullTrialsOf, [&](Stage& stage, const Target& target, const Trial& trial) {
        // No answers are laid down for this call, as the null has to be noticed before there is
        // any query. A member without outputs gets no null trial and is not called.
        const Outcome outcome = stage.Call(target, trial);
        if (outcome.result != E_IVI_NULL_POINTER || !outcome.sent.empty() || !outcome.forwarded.empty())
            verdict.Broken(stage, target, trial, Describe(outcome));
    });
}

/// A client finds its way through the interfaces without a connection.
bool GivesObject(const Member& member) {
    return !member.parameters.empty() && member.parameters.back().type == Type::Interface;
}

TEST_P(EveryMember, SaysThatItNeedsAConnection) {
    Verdict verdict(Law::Closed, driver);
    InstallDrivers();
    ComPtr<IUnknown> neverOpened;
    // A second instance beside the stage's own, which has been opened and closed again. It needs a
    // class ID, so a driver without one cannot be added to the instantiation above.
    ASSERT_EQ(CreateInstance(*driver.clsid, neverOpened), S_OK);
    const auto visit = [&](Stage& stage, const Target& closed, const Trial& trial) {
        Target unopened{closed.member, nullptr};
        // The result can be ignored: where the interface belongs to an item and not to the
        // driver's own object, the pointer stays null and the loop skips it.
        neverOpened->QueryInterface(closed.member.iid, unopened.object.OutVoid());
        for (const Target& target : {closed, unopened}) {
            if (!target.object) continue;  // a driver that was never opened has no items
            const Outcome outcome = stage.Try(target, trial);
            // Giving an object excuses a member from the error code only; it still must not send
            // anything.
            const bool saysSo = outcome.result == E_IVI_NOT_INITIALIZED || GivesObject(target.member);
            if (!saysSo || !outcome.sent.empty()) verdict.Broken(stage, target, trial, Describe(outcome));
        }
    };
    WalkTrials(driver, OneTrialOf, visit, Close);
}

// ---- Failures

TEST_P(EveryMember, LeavesErrorInformationWhenItFails) {
    Verdict verdict(Law::ErrorInformation, driver);
    const auto call = [&](Stage& stage, const Target& target, const Trial& trial) {
        // Nothing here depends on what was sent, so the slower look at the arrivals is left out.
        const Outcome outcome = Stage::CallUnseen(target, trial);
        if (SUCCEEDED(outcome.result)) return;
        // The expected interface is the member's own, even when the call went through the table of
        // one that extends it.
        if (outcome.error.empty())
            verdict.Broken(stage, target, trial, "has no text: " + Describe(outcome));
        else if (outcome.errorIid != target.member.iid)
            verdict.Broken(stage, target, trial, "names another interface: " + Describe(outcome));
    };
    const auto answerNonsense = [](Stage& stage) { stage.AnswerAlways("Nonsense"); };
    const auto answerTooMuch = [](Stage& stage) { stage.AnswerAlways(Join(Values(20, "1"))); };
    const auto hangUp = [](Stage& stage) {
        stage.AnswerAlways(HangUp());
        stage.analyzer.Answer("*OPC?", HangUp());
    };
    // The driver has to be told to query the status, or *ESR? would never be asked. The other
    // queries get a readable 1.
    const auto reportErrors = [](Stage& stage) {
        stage.Host<IIviDriverOperation>()->put_QueryInstrumentStatus(kOn);
        stage.analyzer.Answer("*ESR?", "32");
        stage.AnswerAlways("1");
    };
    WalkTrials(driver, TrialsOf, call, answerNonsense);
    WalkTrials(driver, BadTrialsOf, call, answerNonsense);
    // Without a prepare function the stage keeps the answers it was built with. Each of these
    // walks builds its stages anew, so no answers carry over from one to the next.
    WalkTrials(driver, NullTrialsOf, call);
    WalkTrials(driver, OneTrialOf, call, answerTooMuch);
    WalkTrials(driver, OneTrialOf, call, hangUp);
    WalkTrials(driver, OneTrialOf, call, reportErrors);
    WalkTrials(driver, OneTrialOf, call, Close);
}

TEST(Exceptions, NameMembersThatThereAre) {
    for (const Exception& exception : kExceptions) {
        bool found = false;
        for (const Driver* driver : {&kMervon, &kMervonEdgeGSM, &kMervonWCDMA})
            for (const Member& member : driver->members) found |= Matches(member.name, exception.members);
        EXPECT_TRUE(found) << exception.members;
    }
}

}  // namespace
}  // namespace mervon::walk
