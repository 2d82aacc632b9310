/*
 * Gives small faulty descriptions to the generator and compares the mistake it throws with the
 * expected file, line and reason. MistakeIn writes a row's text to a file beside a fixed common
 * description and a fixed header of C++ bodies, then runs parsing, resolving, writing and the
 * forwarding check in that order. The first Mistake thrown in any of these steps ends the run and
 * becomes the returned text, and a run without one returns an empty text. The tests differ in what
 * surrounds the row: a whole file, one member of an interface, or a class whose interface names an
 * item.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "generator/writer.h"
#include "tests/fresh_home.h"

namespace {

using namespace generator;

// Read is built to have one constant without a default, simulated, which a description therefore
// has to give, and four with defaults, which it may leave out. The semicolons in the comment after
// each must not be taken for the end of a declaration: a row below expects exactly the five names
// simulated, each, except, seek and named.
constexpr char kBodies[] = R"(
struct ReadConstants {
    int32_t simulated;
    EnumConstant each = 0;  ///< not; a constant;
    ItemPlaces except = {};
    bool seek = false;
    std::optional<std::string_view> named = {};
};
HRESULT Read(Call& call, const ReadConstants& given);
struct InTurnConstants {
    PropertySteps properties;
};
HRESULT InTurn(Call& call, const InTurnConstants& given);
HRESULT Plain(Call& call);
HRESULT Reset();
)";

constexpr char kCommon[] = R"(
enum Limit { Both = 0 "BOTH" }
form Marker(NAME) {
    ro double Amplitude "{NAME}:Y"
    rw bool Enabled "{NAME}:STAT"
}
form Slipped {
    ro bool Fail "FAIL" read nonzreo
}
interface IMervonTrace { }
class MervonTrace : IMervonTrace { RawIQ Results }
)";

/// What the generator says of a description that stands beside the common one: "faulty:2: the reason".
std::string MistakeIn(const std::string& description) {
    const FreshHome folder;
    const auto file = [&](const char* name, const std::string& text) {
        // The stream is a temporary and closes at the end of this statement, so the text is on
        // disk before the parser opens the file.
        std::ofstream(folder.Path() / name) << text;
        return (folder.Path() / name).string();
    };
    try {
        std::list<Resolved> modules;
        // The common file goes first, so a name that both describe, such as the enum Limit, is
        // reported in the faulty file as the second one.
        const Resolved& module = modules.emplace_back(
            Module{"Mervon", false,
                   ParseFiles({file("common", kCommon), file("faulty", description)}, "Mervon")},
            ReadDeclarations({file("bodies.h", kBodies)}));
        for (const File& one : module.Get().files) WriteSource(module, one, {});
        CheckForwardingOutside(modules);
        return "";
    } catch (const Mistake& mistake) {
        // The folder belongs to this call alone, so its path is cut off and the file's name is
        // compared.
        return std::filesystem::path(mistake.place.file).filename().string() + ":" +
               std::to_string(mistake.place.line) + ": " + mistake.reason;
    }
}

// The text is the description to be tried and the mistake is what MistakeIn has to return for it.
struct Row {
    std::string text, mistake;
};

TEST(Mistakes, InTheFormOfAFile) {
    const std::string readings = "nonzero, number, one, unquoted";
    const Row rows[] = {
        {"\nintreface I { }", "faulty:2: expected enum, interface or class, not intreface"},
        {"class A : IMervonTrace {\n    One Two\n", "faulty:1: A has no closing }"},
        {"class A : IMervonTrace {\n    One\nenum B { }", "faulty:1: A has no closing }"},
        {"class A : IMervonTarce { }", "faulty:1: there is no interface IMervonTarce"},
        {"enum A {\n    One = 1\n", "faulty:1: MervonAEnum has no closing }"},
        {"enum A {\n    One = 1\n    One = 2\n}", "faulty:3: One is described twice"},
        {"enum A {\n    One = 1 on TRB HKV\n}", "faulty:2: expected a family or a text, not HKV"},
        {"enum Limit { }", "faulty:1: MervonLimitEnum is described twice"},
        {"interface I {\n    ## Help.\n", "faulty:1: I has no closing }"},
        {"interface I on TBR { }", "faulty:1: expected a family, not TBR"},
        {"interface I : IBase { }", "faulty:1: there is no interface IBase"},
        {"interface I forwards IOther { }", "faulty:1: there is no interface IOther"},
        {"interface I forwards IMervonTrace {\n    method Go\n}", "faulty:2: I.Go: IMervonTrace has no Go"},
        {"form A {\n    method Go \"GO\"\ninterface I { }", "faulty:1: the form has no }"},
        {"form A {\n    like A\n}", "faulty:2: the form A is like itself"},
        {"form A {\n    like B\n}\nform B {\n    like A\n}", "faulty:5: the form A is like itself"},
        {"form A(NAME) {\n    method Go \"{NAEM}\"\n}\ninterface I { like A(\"GO\") }",
         "faulty:2: the form has no place {NAEM}"},
        {"interface I { like Slipped }", "common:8: expected one of " + readings + ", not nonzreo"},
    };
    for (const auto& [text, mistake] : rows) EXPECT_EQ(MistakeIn(text), mistake) << text;
}

TEST(Mistakes, InAMember) {
    // The first two rows are right and expect no mistake. They show that the surroundings and both
    // bodies work, so that a row below fails for its own slip.
    const Row rows[] = {
        {R"(method Go(out Limit[] val) "GO?" body Read(simulated 8, each Both, seek on TRB))", ""},
        {R"(method Go(inout double pAmplitude) body InTurn(Amplitude))", ""},
        {R"(like Marekr("X"))", "there is no form Marekr"},
        {R"(like Marker)", "the form has 1 places"},
        {R"(Amplitud sim 1)", "expected rw, ro, wo, method, child, count, item or name, not Amplitud"},
        {R"(method Go "GO)", "the text has no closing quote"},
        {R"(method Go "GO" nopol)", "there is no option nopol"},
        {R"(method Go TRB HKV "GO")", "expected a family or a text, not HKV"},
        {R"(method Go)", "I.Go: it has neither a command nor a body"},
        {R"(method Go(long A) "GO %d,%d")", "I.Go: its command has more conversions than it has arguments"},
        {R"(method Go(Limt A) "GO %s")", "I.Go: there is no type Limt"},
        {R"(method Go "GO%d" numbered by Devcie)", "I.Go: no member selects the number Devcie"},
        {R"(method Go "GO%d" numbered by item)",
         "I.Go: it is numbered by an item, but no class has its interface"},
        {R"(method Go driver Rest)", "I.Go: the driver has no operation Rest"},
        {R"(method Go "GO" needs Plian)", "I.Go: there is no body Plian"},
        {R"(count MervonTarce)", "I.get_Count: there is no class MervonTarce"},
        {R"(ro Limit A "A" sim Bothh)", "I.get_A: its type has no value Bothh"},
        {R"(wo Limit A "A" unsupported Bothh)", "I.put_A: its type has no value Bothh"},
        {R"(ro bool A "A" own)",
         "I.get_A: it sends its text itself, so `read` has to say which replies are true"},
        {R"(method Go body Raed)", "I.Go: there is no body Raed"},
        {R"(method Go body Read)", "I.Go: Read needs its simulated"},
        {R"(method Go body Read(simulated 8 on TRB))", "I.Go: Read needs its simulated"},
        {R"(method Go body Read(8))", "expected a constant's name, not 8"},
        {R"(method Go body Read(simulatd 8))",
         "I.Go: Read has no constant simulatd; it has simulated, each, except, seek, named"},
        {R"(method Go body Plain(seek))", "I.Go: Plain has no constant seek"},
        {R"(method Go body Read(simulated "8"))", "I.Go: simulated takes a number"},
        {R"(method Go body Read(simulated 8x))", "expected a number, not 8x"},
        {R"(method Go body Read(simulated 8, seek on TRB HKV))", "expected ), not HKV"},
        {R"(method Go body Read(simulated 8, seek 1))", "I.Go: seek takes no value"},
        {R"(method Go body Read(simulated 8, simulated 3))", "I.Go: simulated is given twice"},
        {R"(method Go(out Limit[] val) body Read(simulated 8, each Bothh))",
         "I.Go: its type has no value Bothh"},
        {R"(method Go body Read(simulated 8, except RawIQ))", "I.Go: except is for members of items"},
        {R"(method Go(inout double pAmplitude) body InTurn(Amplitud))",
         "I.Go: the interface has no get_Amplitud"},
        {R"(method Go(long Enabled) body InTurn(Enabled))",
         "I.Go: put_Enabled does not take the parameter Enabled"},
        {R"(method Go body InTurn(Enabled))", "I.Go: it has no parameter for Enabled"},
    };
    for (const auto& [text, mistake] : rows)
        EXPECT_EQ(MistakeIn("interface I {\n    like Marker(\"M\")\n    " + text + "\n}"),
                  mistake.empty() ? "" : "faulty:3: " + mistake)
            << text;
}

TEST(Mistakes, InTheNamesOfItems) {
    EXPECT_EQ(MistakeIn("class A : IA { RawIQ }\ninterface IA {\n    method Go\n"
                        "        body Read(simulated 8, except RawIq)\n}"),
              "faulty:4: IA.Go: A has no item RawIq");
}

}  // namespace
