// The same walk from C. Each function and attribute of mervon.h is called on one analyzer, and its member on
// another that is the same; both have to receive the same, and both callers have to get the same back.
#include <cstring>
#include <fstream>
#include <map>
#include <set>

#include "tests/walk/c_program.h"

namespace mervon::walk {
namespace {

// Each entry gets a walk of its own. If one is left out, the functions that only it reaches fail
// the check of the header at the end.
const CDriver* const kDrivers[] = {&kMervonInC,      &kMervonEdgeGSMInC, &kMervonWCDMAInC, &kMervonSAInC,
                                   &kMervonBasicInC, &kMervonOFDMAInC,   &kMervonPNoiseInC};

// ---- The ways from C to the members

/// Those that are written by hand, with their arguments in the usual order.
const CFunction kByHand[] = {
    {"Mvr_error_query", "IIviDriverUtility::ErrorQuery",
     +[](ViSession vi, ViInt32* code, ViInt32, ViChar* text) { return Mvr_error_query(vi, code, text); }},
    {"Mvr_self_test", "IIviDriverUtility::SelfTest",
     +[](ViSession vi, ViInt32* result, ViInt32, ViChar* text) {
         // The function writes 16 bits, but the variable behind result is a ViInt32. Passing that
         // directly would leave half of it at its filler.
         ViInt16 narrow = 0;
         const ViStatus status = Mvr_self_test(vi, &narrow, text);
         *result = narrow;
         return status;
     }},
    {"Mvr_revision_query", "IIviComponentIdentity::get_Revision",
     +[](ViSession vi, ViInt32, ViChar* driver) { return Mvr_revision_query(vi, driver, driver + 256); }},
    {"Mvr_revision_query", "IIviDriverIdentity::get_InstrumentFirmwareRevision",
     +[](ViSession vi, ViInt32, ViChar* firmware) {
         // Only the text at the start of the buffer is read back, so here the firmware goes there
         // and the driver's revision 256 characters further on. The buffer's 1000 characters hold
         // both.
         return Mvr_revision_query(vi, firmware + 256, firmware);
     }},
    {"Mvr_GetInstrPersonalityNames", "IMervonCatalog::GetInstrPersonalityNames",
     Mvr_GetInstrPersonalityNames},
    {"Mvr_ReadYTrace", "IIviSpecAnTrace::ReadY",
     +[](ViSession vi, ViConstString trace, ViInt32 time, ViInt32 size, ViReal64* points, ViInt32* count) {
         // The walk passes an array as size, address, actual size; this function wants the actual
         // size before the address.
         return Mvr_ReadYTrace(vi, trace, time, size, count, points);
     }},
    {"Mvr_FetchYTrace", "IIviSpecAnTrace::FetchY",
     +[](ViSession vi, ViConstString trace, ViInt32 size, ViReal64* points, ViInt32* count) {
         return Mvr_FetchYTrace(vi, trace, size, count, points);
     }},
    {"Mvr_ConfigureConversionLossTable", "IIviSpecAnExternalMixerConversionLossTable::Configure",
     +[](ViSession vi, ViInt32 size, ViReal64* frequencies, ViInt32* count, ViInt32, ViReal64* losses,
         ViInt32* lossCount) {
         *count = *lossCount = size;
         // One size serves both arrays, and the function returns no actual sizes. Without the
         // counts set above, both arrays would read back as empty.
         return Mvr_ConfigureConversionLossTable(vi, size, frequencies, losses);
     }},
};

/// To C a short number and an enum are a ViInt32.
const CFunction& AttributeFunction(const Parameter& value) {
    // Static, because a CWay keeps a reference to its function. The member names stay empty, since
    // the attribute decides which member is meant.
    static const CFunction functions[][2] = {
        {{"Mvr_GetAttributeViInt32", "", Mvr_GetAttributeViInt32},
         {"Mvr_SetAttributeViInt32", "", Mvr_SetAttributeViInt32}},
        {{"Mvr_GetAttributeViBoolean", "", Mvr_GetAttributeViBoolean},
         {"Mvr_SetAttributeViBoolean", "", Mvr_SetAttributeViBoolean}},
        {{"Mvr_GetAttributeViReal64", "", Mvr_GetAttributeViReal64},
         {"Mvr_SetAttributeViReal64", "", Mvr_SetAttributeViReal64}},
        {{"Mvr_GetAttributeViString", "", Mvr_GetAttributeViString},
         {"Mvr_SetAttributeViString", "", Mvr_SetAttributeViString}},
    };
    const Type type = value.type;
    const size_t row = type == Type::Bool ? 1 : type == Type::Double ? 2 : type == Type::String ? 3 : 0;
    // The column is 0 to get and 1 to set: the value of a setter goes in, that of a getter comes
    // out.
    return functions[row][value.direction == Direction::In];
}

// Finds the ways to the members that this driver has. The handwritten functions are tried for
// every driver, and those whose member it lacks are skipped. A member may have several ways, say a
// function and an attribute.
std::map<const Member*, std::vector<CWay>> WaysTo(const CDriver& c) {
    std::map<const Member*, std::vector<CWay>> ways;
    for (const std::span<const CFunction> functions : {c.functions, std::span<const CFunction>(kByHand)})
        for (const CFunction& function : functions)
            if (const Member* member = FindMember(c.driver, function.member))
                ways[member].push_back({function});
    // Interface "IIviComponentIdentity" and property "Revision" give
    // "IIviComponentIdentity::get_Revision" and the same with put_. An accessor that is not found
    // adds no way, so a read-only attribute gets just its getter.
    for (const CAttribute& attribute : c.attributes)
        for (const char* accessor : {"::get_", "::put_"})
            if (const Member* member =
                    FindMember(c.driver, std::string(attribute.interface) + accessor + attribute.property))
                ways[member].push_back({AttributeFunction(member->parameters.back()), attribute.id});
    return ways;
}

// ---- What has to be the same

/// The parts of an outcome that C and COM have in common. C has no null text or array, and leaves its outputs
/// alone when it fails.
std::string Essence(Outcome outcome) {
    // A failure is compared by its error text, a success by its outputs; the other part is emptied
    // on both sides.
    if (FAILED(outcome.result))
        outcome.outputs.clear();
    else
        outcome.error.clear();
    std::ranges::replace(outcome.outputs, kNull, "");
    // Codes differ between C and COM, so three kinds remain: every failure is E_FAIL, S_OK is 0,
    // and any other success, such as S_FALSE, is 1.
    outcome.result = FAILED(outcome.result) ? E_FAIL : outcome.result != S_OK;
    return Describe(outcome);
}

/// A function selects its personality each time, and asks it for the item. A client of COM has done so
/// before.
void DropSelection(const Driver& driver, const Target& target, Outcome& outcome) {
    // Drops whole lines from the front as long as they select or wait: "INST:SEL SA", "*OPC?",
    // "INIT" leaves "INIT". Selections after the first other command stay and are compared.
    while (*driver.personality && Matches(outcome.sent, "@(INST:SEL|\\*OPC\\?)*"))
        outcome.sent.erase(0, outcome.sent.find('\n') + 1);
    // What follows concerns only drivers without a class ID, and members that belong to an item.
    if (driver.clsid || !*target.member.itemGetter) return;
    std::string asked = target.member.itemGetter + (" " + target.item);
    // The log of forwarded calls writes a dot where the member's name has "::".
    asked.replace(asked.find("::"), 2, ".");
    // The item must be asked for exactly once. Otherwise an entry is added that the outcome from
    // COM does not have, so that the comparison fails.
    if (std::erase(outcome.forwarded, asked) != 1) outcome.forwarded.push_back("never " + asked);
}

/// Those of COM, but for the bad arrays, which C cannot give. A short number is the low 16 bits of a ViInt32,
/// and keeps its sign.
std::vector<Trial> CTrialsOf(const Member& member) {
    std::vector<Trial> trials = TrialsOf(member);
    // One array that goes in, even if it also comes out, is enough to leave out the bad trials of
    // the whole member.
    if (std::ranges::none_of(member.parameters, [](const Parameter& one) {
            return one.array && one.direction != Direction::Out;
        }))
        std::ranges::copy(BadTrialsOf(member), std::back_inserter(trials));
    // 65538 is 65536 + 2, so its low 16 bits are 2, while -1 has to stay -1.
    if (member.parameters.size() == 1 && member.parameters[0].type == Type::Short)
        trials.insert(trials.end(), {{"-1"}, {"65538"}});
    return trials;
}

class EveryWayFromC : public testing::TestWithParam<const CDriver*> {};

// GoogleTest needs a distinct name for each driver, made of letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(To, EveryWayFromC, testing::ValuesIn(kDrivers),
                         [](const auto& info) { return NameOf(info.param->driver); });

TEST_P(EveryWayFromC, DoesWhatItsMemberDoes) {
    const Driver& driver = GetParam()->driver;
    // Not const: looking up a member that has no way from C adds an empty entry, which the check
    // at the end lets pass.
    auto ways = WaysTo(*GetParam());
    std::set<const Member*> called, reported;
    std::optional<CProgram> program;

    // Runs one trial through COM on the walk's stage and through C on the program's stage. The
    // program must exist by then.
    const auto compare = [&](Stage& stage, const Target& target, const CWay& way, const Trial& trial) {
        const Outcome member = stage.Try(target, trial);
        Outcome function = program->Try(way, target, trial);
        DropSelection(driver, target, function);
        // The two analyzers have different addresses. An output that is the address of the
        // program's analyzer is replaced by that of the other, or equal results would look
        // different.
        std::ranges::replace(function.outputs, program->stage.analyzer.Resource(), stage.analyzer.Resource());
        // Without a class ID a member counts as reached only once a trial of it succeeds, so that
        // failures on both sides do not pass for a test.
        if (driver.clsid || SUCCEEDED(member.result)) called.insert(&target.member);
        // Only the first difference of a member is reported; insert tells whether it is the first.
        // Equal outcomes do not use up that report.
        if (Essence(function) == Essence(member) || !reported.insert(&target.member).second) return;
        ADD_FAILURE() << way.function.name << " " << (way.attribute ? std::to_string(*way.attribute) : "")
                      << " is not " << target.member.name << Describe(stage, target, trial)
                      << "\n  C:   " << Describe(function) << "\n  COM: " << Describe(member);
    };
    const auto visit = [&](Stage& stage, const Target& target) {
        for (const CWay& way : ways[&target.member])
            for (const Trial& trial : CTrialsOf(target.member)) compare(stage, target, way, trial);
    };
    // For each new stage the old program closes its session, and another starts with the same
    // family of analyzer.
    Walk(driver, visit, [&](Stage& stage) { program.emplace(driver, stage.family); });

    // Equal outcomes prove nothing about a member that was never tried, so every member with a way
    // has to be in the set.
    for (const auto& [member, toIt] : ways)
        EXPECT_TRUE(toIt.empty() || called.contains(member)) << member->name << " was not reached";
}

/// Those who write a personality know its members by their places alone. A pointer to a virtual function
/// begins with the function's offset in the table.
TEST(OutsideMembers, StandInTheirSlots) {
    for (const CDriver* c : kDrivers)
        for (const Member& member : c->driver.clsid ? std::span<const Member>() : c->driver.members) {
            // The language has no cast from a member pointer to a number, so its first bytes are
            // copied.
            size_t offset = 0;
            std::memcpy(&offset, member.method, sizeof offset);
            // Where the ABI adds 1 to the offset to mark a virtual function, the division drops
            // it: with pointers of 8 bytes, slot 5 is stored as 41, and 41 / 8 is 5.
            EXPECT_EQ(offset / sizeof(void*), static_cast<size_t>(member.slot)) << member.name;
        }
}

// ---- The functions that stand for no member, or for one that opens or closes the session

const char* const kOfTheSession[] = {"Mvr_init",
                                     "Mvr_InitWithOptions",
                                     "Mvr_close",
                                     "Mvr_GetError",
                                     "Mvr_ClearError",
                                     "Mvr_error_message",
                                     "Mvr_LockSession",
                                     "Mvr_UnlockSession",
                                     "Mvr_GetNativeIUnknownPtr",
                                     "Mvr_SystemWrite",
                                     "Mvr_SystemRead",
                                     "Mvr_AttachToExistingCOMSession",
                                     "Mvr_GetAttributeViSession",
                                     "Mvr_SetAttributeViSession"};

TEST(ASessionFromC, SendsWhatOneOfComSends) {
    for (const Family& family : kFamilies) {
        SCOPED_TRACE(family.name);
        Stage com(kMervon, family);
        const std::string resource = com.analyzer.Resource();
        // The call stands in the argument, so it has finished before com.Sent runs.
        const auto sent = [&](int32_t result) { return com.Sent(result); };
        com.host->Close();
        // Both clients use this one analyzer in turn, so what it received before must not count as
        // part of the first opening.
        com.analyzer.TakeReceived();
        ViSession vi = VI_NULL;

        const std::string opening = sent(com.host->Initialize(Bstr(resource).Get(), kOn, kOn, nullptr));
        // The COM session is still open here; each of the two is closed, and compared, afterwards.
        EXPECT_EQ(sent(Mvr_init(resource.c_str(), VI_TRUE, VI_TRUE, &vi)), opening);
        const std::string closing = sent(com.host->Close());
        EXPECT_EQ(sent(Mvr_close(vi)), closing);

        const char* options = "QueryInstrStatus=true";
        const std::string polled =
            sent(com.host->Initialize(Bstr(resource).Get(), kOn, kOff, Bstr(options).Get()));
        EXPECT_EQ(sent(Mvr_InitWithOptions(resource.c_str(), VI_TRUE, VI_FALSE, options, &vi)), polled);
        // Reset and options differ from the first opening. Were the traffic the same, the
        // comparisons could not show that C passes them on.
        EXPECT_NE(polled, opening);

        ViBoolean locked = VI_FALSE;
        ViChar answer[256];
        ViInt32 size = 0;
        // Locking and unlocking concern only the driver: the analyzer must receive nothing.
        EXPECT_EQ(sent(Mvr_LockSession(vi, &locked)), "");
        EXPECT_EQ(sent(Mvr_SystemWrite(vi, "INST:SEL?")), "INST:SEL?");
        EXPECT_EQ(sent(Mvr_SystemRead(vi, sizeof answer, answer, &size)), "");
        // The text is cut by the size returned, so that has to be 3, with the line feed included.
        EXPECT_EQ(std::string(answer, static_cast<size_t>(size)), "SA\n");
        EXPECT_EQ(sent(Mvr_UnlockSession(vi, &locked)), "");

        ComPtr<IUnknown> driver;
        EXPECT_EQ(sent(Mvr_GetNativeIUnknownPtr(vi, driver.Out())), "");
        // The pointer must lead to the driver behind this very session, which its resource shows.
        EXPECT_EQ(Get(driver.As<IIviDriverOperation>(), &IIviDriverOperation::get_IoResourceDescriptor),
                  resource);

        ViSession none = VI_NULL;
        // This attribute does not hold a session, so reading and writing it as one must fail with
        // the same code.
        const ViStatus refusal = Mvr_GetAttributeViSession(vi, "", MVR_ATTR_SIMULATE, &none);
        EXPECT_LT(refusal, 0);
        EXPECT_EQ(Mvr_SetAttributeViSession(vi, "", MVR_ATTR_SIMULATE, none), refusal);

        // Needs a call that the driver refuses, to have a status whose text can be looked up.
        const ViStatus unsupported = Mvr_ResetInterchangeCheck(vi);
        EXPECT_EQ(Mvr_error_message(vi, unsupported, answer), VI_SUCCESS);
        EXPECT_TRUE(Matches(answer, "*Does not support*")) << answer;
        EXPECT_EQ(Mvr_close(vi), VI_SUCCESS);
    }
}

/// A function that is written by hand needs its line in this file.
TEST(TheHeader, HasNoFunctionThatTheWalkLacks) {
    // A set, since one function can serve many members: those for attributes appear again and
    // again but are declared once.
    std::set<std::string> walked(std::begin(kOfTheSession), std::end(kOfTheSession));
    for (const CDriver* c : kDrivers)
        for (const auto& [member, ways] : WaysTo(*c))
            for (const CWay& way : ways) walked.insert(way.function.name);

    std::ifstream header(C_HEADER);
    for (std::string line; std::getline(header, line);) {
        // Finds only declarations that have the return type and the name at the start of one line.
        if (!line.starts_with("ViStatus Mvr_")) continue;
        // "ViStatus Mvr_close(ViSession vi);" is cut at the parenthesis, then at the space, which
        // leaves "Mvr_close".
        const std::string name = Split(Split(line, '(')[0], ' ')[1];
        // Erasing gives 0 for a function that the walk lacks, and also for one that is declared a
        // second time.
        EXPECT_EQ(walked.erase(name), 1u) << name;
    }
    // Whatever is left was walked or listed above, but the header does not declare it.
    EXPECT_EQ(walked, std::set<std::string>());
}

}  // namespace
}  // namespace mervon::walk
