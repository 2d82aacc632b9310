/*
 * Checks what the generator makes of interface descriptions for C, and what it refuses. Described
 * writes a small description to a temporary file, parses and resolves it and turns it into a
 * CModule; Refusal then runs CheckUnique over the modules and gives the mistake as text.
 */
#include "generator/c_api.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

using namespace mervon;

namespace {

using namespace generator;

/// Modules with one interface each, that has these members.
class Described {
public:
    void Add(const std::string& module, const std::string& members) {
        const auto path = std::filesystem::temp_directory_path() / (module + "_c_api_test.iface");
        std::ofstream(path) << "interface I" << module << "Level forwards IMervonSALevel {\n"
                            << members << "\n}\n";
        // Held by pointer, so a resolved module keeps its address when the vector grows.
        modules_.push_back(std::make_unique<Resolved>(
            Module{module, false, ParseFiles({path.string()}, module)}, Declarations()));
        std::filesystem::remove(path);
        made.push_back(MakeCModule(*modules_.back()));
    }

    std::vector<CModule> made;

private:
    std::vector<std::unique_ptr<Resolved>> modules_;
};

// Empty when the modules are accepted, otherwise the line and the reason.
std::string Refusal(const std::vector<CModule>& modules) {
    try {
        CheckUnique(modules);
        return "";
    } catch (const Mistake& mistake) {
        return std::to_string(mistake.place.line) + ": " + mistake.reason;
    }
}

TEST(CInterface, RefusesWhatIsTaken) {
    Described different, sameId, sameName;
    different.Add("Mervon", "rw long Range attr 1 RANGE");
    different.Add("MervonWCDMA", "rw long Range attr 2 WCDMA_RANGE");
    EXPECT_EQ(Refusal(different.made), "");

    sameId.Add("Mervon", "rw long Range attr 1 RANGE");
    sameId.Add("MervonWCDMA", "\nrw long Range attr 1 WCDMA_RANGE");
    const std::string refusal = Refusal(sameId.made);
    // The path that follows depends on the temporary directory, so only the start and the end are
    // compared.
    EXPECT_EQ(refusal.substr(0, 27), "3: attribute 1 is taken by ");
    EXPECT_TRUE(refusal.ends_with("Mervon_c_api_test.iface:2")) << refusal;

    sameName.Add("Mervon", "method Reset c reset\nmethod Restart c reset");
    EXPECT_EQ(Refusal(sameName.made).substr(0, 23), "3: Mvr_reset is taken b");
}

TEST(CInterface, HasNumbersWithoutNames) {
    Described described;
    described.Add("Mervon", "rw long attr 1\nro bool attr 2\nrw double Range attr 3 RANGE");
    EXPECT_EQ(Refusal(described.made), "");
    const CInterface& made = described.made[0].interfaces.at(0);
    // With no name given, the accessors are named after the number: attribute 1 gives
    // get_Attribute1.
    EXPECT_EQ(made.attributes.at(0).row,
              "{1, kHost, Int32<&IMervonLevel::get_Attribute1, &IMervonLevel::put_Attribute1>}");
}

TEST(CInterface, HasNoFunctionForWhatCCannotPass) {
    Described described;
    EXPECT_THROW(described.Add("Mervon", "method Select(out IUnknown val)"), Mistake);
    // "c none" gives up the C function, which leaves the interface with nothing for C, so it is
    // left out.
    described.Add("Mervon", "method Select(out IUnknown val) c none");
    EXPECT_TRUE(described.made.back().interfaces.empty());
}

}  // namespace
