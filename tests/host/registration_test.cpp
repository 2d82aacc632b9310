/*
 * Checks what an installed driver leaves for others to find: its classes under their component
 * categories, and a type library entry that leads to the description of its interfaces. Each test
 * first sets up a simulated bench and then looks from outside, through the system's category
 * manager or the registry.
 */
#include <algorithm>
#include <array>

#include "platform/base/file.h"
#include "platform/registry/categories.h"
#include "platform/registry/registry.h"
#include "tests/bench.h"

namespace {

TEST(HostRegistration, IsFoundByItsCategories) {
    const Bench installed(kHvk, kSimulated);
    ComPtr<ICatInformation> categories;
    ASSERT_EQ(CoCreateInstance(CLSID_StdComponentCategoriesMgr, nullptr, CLSCTX_ALL, ICatInformation::Iid,
                               categories.OutVoid()),
              S_OK);
    for (const char* text :
         {"{47ED5152-A398-11D4-BA58-000064657374}", "{47ED5158-A398-11D4-BA58-000064657374}",
          "{47ED515C-A398-11D4-BA58-000064657374}"}) {
        CATID category;
        ASSERT_TRUE(GuidFromText(text, category));
        ComPtr<IEnumGUID> classes;
        std::array<CLSID, 8> found;
        ASSERT_EQ(categories->EnumClassesOfCategories(1, &category, 0, nullptr, classes.Out()), S_OK);
        classes->Next(found.size(), found.data(), nullptr);
        EXPECT_NE(std::ranges::find(found, CLSID_Mervon), found.end()) << text;
        const bool hasItems = std::ranges::find(found, GuidFromName("MervonEvent")) != found.end();
        // Only the last of the three categories may list MervonEvent as well; in the other two its
        // presence is an error.
        EXPECT_EQ(hasItems, std::string_view(text).starts_with("{47ED515C")) << text;
    }
}

TEST(HostRegistration, NamesTheDescriptionOfItsInterfaces) {
    const Bench installed(kHvk, kSimulated);
    Registry registry;
    ASSERT_EQ(ReadRegistry(registry), S_OK);
    const auto library =
        registry.Value("HKEY_CLASSES_ROOT\\CLSID\\" + GuidToText(CLSID_Mervon) + "\\TypeLib");
    ASSERT_TRUE(library);
    // The class's TypeLib value is the key of a second entry, whose own value is the file to read.
    const auto file = registry.Value("HKEY_CLASSES_ROOT\\TypeLib\\" + *library);
    ASSERT_TRUE(file);
    EXPECT_NE(ReadFile(*file).find("interface IMervonPersonality"), std::string::npos);
}

}  // namespace
