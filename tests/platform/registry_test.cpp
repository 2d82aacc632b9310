/*
 * Checks how classes get from a module into the registry file and from there to a caller. The file
 * is changed in this process through ChangeRegistry, or in another one by the registration tool,
 * and then read back as bytes, as a Registry or through the lookups that create objects. The
 * fixture knows where the file is, so its tests can compare or damage it directly. The last tests
 * need no registry: they cover the state directory, which depends on environment variables, and
 * the threading model, which a thread chooses for itself.
 */
#include "platform/registry/registry.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "mervon/error.h"
#include "mervon/owned.h"
#include "platform/base/file.h"
#include "platform/base/state.h"
#include "platform/registry/module.h"
#include "tests/fresh_home.h"
#include "tests/platform/test_module.h"

using namespace mervon;

namespace {

class RegistryTest : public testing::Test {
protected:
    std::filesystem::path File() const { return home_.Path() / "registry"; }

    FreshHome home_;
};

/// Runs the tool as a user would and gives its exit status and everything it printed.
std::pair<int, std::string> RunTool(const std::string& arguments) {
    // The output is read to its end before pclose closes the pipe and waits for the exit status.
    // Standard error is joined in, so an empty text means that the tool was silent on both.
    FILE* output = popen((REGISTER_TOOL " " + arguments + " 2>&1").c_str(), "r");
    std::string text;
    for (int c; (c = fgetc(output)) != EOF;) text += static_cast<char>(c);
    return {WEXITSTATUS(pclose(output)), text};
}

std::vector<GUID> ClassesOf(const CATID& category, uint32_t batch) {
    ComPtr<ICatInformation> manager;
    EXPECT_EQ(CreateInstance(CLSID_StdComponentCategoriesMgr, manager), S_OK);
    ComPtr<IEnumGUID> list;
    EXPECT_EQ(manager->EnumClassesOfCategories(1, &category, 0, nullptr, list.Out()), S_OK);
    std::vector<GUID> classes, received(batch);
    HRESULT hr;
    // Next gives S_OK only for a full batch, so the loop ends at the first short one. Two classes
    // come as 1, 1, 0 for a batch of 1, as 2, 0 for 2 and as 2 for 64. The batch must not be 0,
    // which would count as full forever.
    do {
        uint32_t count = 0;
        hr = list->Next(batch, received.data(), &count);
        EXPECT_EQ(hr, count == batch ? S_OK : S_FALSE);
        classes.insert(classes.end(), received.begin(), received.begin() + count);
    } while (hr == S_OK);
    return classes;
}

std::string ModuleNameOf(const CLSID& clsid) {
    ComPtr<ITestObject> object;
    return SUCCEEDED(CreateInstance(clsid, object)) ? object->ModuleName() : "(none)";
}

}  // namespace

TEST_F(RegistryTest, ModulesAreFoundFromRegistrationToRemoval) {
    // This parent key is there beforehand, so the file after the removal can be compared byte for
    // byte with the file before the registration.
    ASSERT_EQ(ChangeRegistry([](Registry& registry) { registry.CreateKey("HKEY_CLASSES_ROOT\\CLSID"); }),
              S_OK);
    const std::string before = ReadFile(File());

    EXPECT_EQ(RunTool(TEST_MODULE_A " " TEST_MODULE_B), std::pair(0, std::string()));
    const std::string registered = ReadFile(File());
    EXPECT_EQ(RunTool(TEST_MODULE_A).first, 0);
    EXPECT_EQ(ReadFile(File()), registered);

    for (const uint32_t batch : {1u, 2u, 64u}) {
        const auto classes = ClassesOf(CATID_TestPersonality, batch);
        ASSERT_EQ(classes.size(), 2u);
        EXPECT_NE(std::find(classes.begin(), classes.end(), TestClass("ModuleA")), classes.end());
        EXPECT_NE(std::find(classes.begin(), classes.end(), TestClass("ModuleB")), classes.end());
    }
    EXPECT_TRUE(ClassesOf(GuidFromName("another category"), 64).empty());

    CLSID clsid;
    EXPECT_EQ(CLSIDFromProgID(u"ModuleA.ModuleA.1", &clsid), S_OK);
    EXPECT_EQ(clsid, TestClass("ModuleA"));
    Bstr progId;
    EXPECT_EQ(ProgIDFromCLSID(TestClass("ModuleB"), progId.Out()), S_OK);
    EXPECT_EQ(progId.Utf8(), "ModuleB.ModuleB.1");
    EXPECT_EQ(ModuleNameOf(TestClass("ModuleA")), "ModuleA");
    EXPECT_EQ(ModuleNameOf(TestClass("ModuleB")), "ModuleB");

    EXPECT_EQ(RunTool("-u " TEST_MODULE_A " " TEST_MODULE_B).first, 0);
    EXPECT_EQ(ReadFile(File()), before);
    EXPECT_EQ(CLSIDFromProgID(u"ModuleA.ModuleA.1", &clsid), REGDB_E_CLASSNOTREG);
    EXPECT_EQ(ProgIDFromCLSID(TestClass("ModuleB"), progId.Out()), REGDB_E_CLASSNOTREG);
    EXPECT_EQ(ModuleNameOf(TestClass("ModuleA")), "(none)");
}

TEST_F(RegistryTest, AModuleStartsOnceHoweverOftenItIsUsed) {
    Module module;
    ASSERT_EQ(module.Load(TEST_MODULE_A), S_OK);
    ASSERT_EQ(module.Register(), S_OK);
    for (int i = 0; i < 2; ++i) {
        ComPtr<ITestObject> object;
        ASSERT_EQ(CreateInstance(TestClass("ModuleA"), object), S_OK);
        EXPECT_EQ(object->Starts(), 1);
    }
}

TEST_F(RegistryTest, ASiteCanReplaceABuiltInClass) {
    const std::string key =
        "HKEY_CLASSES_ROOT\\CLSID\\" + GuidToText(CLSID_StdComponentCategoriesMgr) + "\\InprocServer32";
    ASSERT_EQ(ChangeRegistry([&](Registry& registry) { registry.SetValue(key, "", TEST_MODULE_A); }), S_OK);
    ComPtr<ICatInformation> manager;
    // The module named in the key does not have this class. Its refusal shows that the registry is
    // asked first and that the built-in class is no fallback.
    EXPECT_EQ(CreateInstance(CLSID_StdComponentCategoriesMgr, manager), CLASS_E_CLASSNOTAVAILABLE);
}

TEST_F(RegistryTest, FailingModulesAreNamed) {
    const std::string key = "HKEY_CLASSES_ROOT\\CLSID\\" + GuidToText(TestClass("gone")) + "\\InprocServer32";
    ASSERT_EQ(ChangeRegistry([&](Registry& registry) { registry.SetValue(key, "", "/gone/module.so"); }),
              S_OK);
    EXPECT_EQ(ModuleNameOf(TestClass("gone")), "(none)");
    EXPECT_NE(TakeErrorText().find("/gone/module.so"), std::string::npos);

    const auto [status, text] = RunTool("/gone/module.so");
    EXPECT_EQ(status, 1);
    EXPECT_NE(text.find("/gone/module.so: cannot open"), std::string::npos) << text;
    EXPECT_EQ(RunTool("").first, 2);
}

TEST_F(RegistryTest, FileIsReadableSortedAndComesBackWhole) {
    Registry registry;
    registry.SetValue("HKEY_LOCAL_MACHINE\\SOFTWARE\\IVI", "IviStandardRootDir", "/opt/ivi = 100% [new]\n");
    registry.SetValue("HKEY_CLASSES_ROOT\\A\\B", "", "");
    registry.SetValue("HKEY_CLASSES_ROOT\\A\\B", "x=[1]", " padded ");
    registry.CreateKey("HKEY_CLASSES_ROOT\\A.1");
    const std::string text = registry.ToText();
    // Missing parents get lines of their own. In a name, =, [ and ] are escaped because they
    // separate the parts of a line; in a value they stay, and only % and the line feed become %25
    // and %0A. The value starts right behind " = ", so the blanks of " padded " survive. A.1 comes
    // before A\B because a dot sorts before a backslash.
    EXPECT_EQ(text,
              "HKEY_CLASSES_ROOT\n"
              "HKEY_CLASSES_ROOT\\A\n"
              "HKEY_CLASSES_ROOT\\A.1\n"
              "HKEY_CLASSES_ROOT\\A\\B = \n"
              "HKEY_CLASSES_ROOT\\A\\B [x%3D%5B1%5D] =  padded \n"
              "HKEY_LOCAL_MACHINE\n"
              "HKEY_LOCAL_MACHINE\\SOFTWARE\n"
              "HKEY_LOCAL_MACHINE\\SOFTWARE\\IVI [IviStandardRootDir] = /opt/ivi = 100%25 [new]%0A\n");
    const Registry again = Registry::FromText(text);
    EXPECT_EQ(again.ToText(), text);
    EXPECT_EQ(again.Value("HKEY_LOCAL_MACHINE\\SOFTWARE\\IVI", "IviStandardRootDir"),
              "/opt/ivi = 100% [new]\n");
}

TEST_F(RegistryTest, DeletingAKeySparesItsNeighbours) {
    Registry registry;
    registry.CreateKey("HKEY_CLASSES_ROOT\\A\\B\\C");
    registry.CreateKey("HKEY_CLASSES_ROOT\\A.1\\B");
    EXPECT_EQ(registry.Subkeys("HKEY_CLASSES_ROOT"), (std::vector<std::string>{"A", "A.1"}));
    // A and its subkeys are no unbroken run in the sorted order, since A.1 falls between A and
    // A\B, and the plain prefix "A" would match A.1 as well.
    registry.DeleteKey("HKEY_CLASSES_ROOT\\A");
    EXPECT_EQ(registry.Subkeys("HKEY_CLASSES_ROOT"), std::vector<std::string>{"A.1"});
    EXPECT_TRUE(registry.HasKey("HKEY_CLASSES_ROOT\\A.1\\B"));
}

TEST_F(RegistryTest, DamagedFilesAreReportedByLineAndKept) {
    const std::string good = "HKEY_CLASSES_ROOT\\A = 1\n";
    // The length is given because the text holds a zero byte, at which a plain literal would end:
    // 19 characters, the zero and the line feed make 21.
    const std::string_view nul("HKEY_CLASSES_ROOT\\B\0\n", 21);
    for (const std::string_view bad :
         {std::string_view("HKEY_CLASSES_ROOT\\B = cut"), std::string_view("HKEY_USERS\\B = 1\n"),
          std::string_view("\n"), std::string_view("HKEY_CLASSES_ROOT\\A = 2\n"),
          std::string_view("HKEY_CLASSES_ROOT\\B = %4\n"), std::string_view("HKEY_CLASSES_ROOT\\B = %-1\n"),
          std::string_view("HKEY_CLASSES_ROOT\\B [ = 1\n"), std::string_view("HKEY_CLASSES_ROOT\\\\B\n"),
          nul}) {
        const std::string damaged = good + std::string(bad);
        std::ofstream(File(), std::ios::binary) << damaged;

        Registry registry;
        EXPECT_EQ(ReadRegistry(registry), E_FAIL) << bad;
        EXPECT_NE(TakeErrorText().find(File().string() + ", line 2 "), std::string::npos) << bad;
        EXPECT_EQ(ModuleNameOf(TestClass("ModuleA")), "(none)");
        EXPECT_EQ(ChangeRegistry([](Registry& r) { r.CreateKey("HKEY_CLASSES_ROOT\\C"); }), E_FAIL) << bad;
        EXPECT_EQ(ReadFile(File()), damaged);
    }
}

TEST_F(RegistryTest, AChangeThatFailsLeavesNothingBehind) {
    ASSERT_EQ(ChangeRegistry([](Registry& registry) { registry.CreateKey("HKEY_CLASSES_ROOT\\A"); }), S_OK);
    const std::string before = ReadFile(File());
    EXPECT_EQ(ChangeRegistry([](Registry& registry) {
                  registry.DeleteKey("HKEY_CLASSES_ROOT");
                  // B is under no known root, so this step fails after the deletion has gone
                  // through. The file must still hold what it had: a change is written whole or
                  // not at all.
                  registry.CreateKey("B");
              }),
              E_FAIL);
    EXPECT_NE(TakeErrorText().find("\"B\""), std::string::npos);
    EXPECT_EQ(ReadFile(File()), before);
}

TEST_F(RegistryTest, ProcessesAndThreadsRegisterAtOnce) {
    constexpr int kWriters = 4, kKeys = 20;
    const auto write = [](const std::string& writer) {
        bool good = true;
        for (int i = 0; i < kKeys; ++i)
            good &= ChangeRegistry([&](Registry& registry) {
                        registry.CreateKey("HKEY_CLASSES_ROOT\\" + writer + "-" + std::to_string(i));
                    }) == S_OK;
        return good;
    };
    std::vector<pid_t> processes;
    for (int i = 0; i < kWriters; ++i) {
        // The processes are forked before the first thread starts: a child gets only the thread
        // that forks, and a lock held by another one would stay locked in it. _exit leaves the
        // test framework's cleanup to the parent.
        const pid_t process = fork();
        if (process == 0) _exit(write("process" + std::to_string(i)) ? 0 : 1);
        processes.push_back(process);
    }
    std::vector<std::thread> threads;
    for (int i = 0; i < kWriters; ++i)
        threads.emplace_back([&, i] { EXPECT_TRUE(write("thread" + std::to_string(i))); });
    for (std::thread& thread : threads) thread.join();
    for (const pid_t process : processes) {
        int status = 0;
        waitpid(process, &status, 0);
        EXPECT_EQ(status, 0);
    }
    Registry registry;
    EXPECT_EQ(ReadRegistry(registry), S_OK);
    // 2 * 4 * 20 = 160 keys, all different. If two writers read the same file and then both wrote
    // it, the keys of one would be missing here.
    EXPECT_EQ(registry.Subkeys("HKEY_CLASSES_ROOT").size(), size_t{2 * kWriters * kKeys});
}

TEST(State, DirectoryFollowsTheEnvironment) {
    // Copied, because setenv may invalidate the text that getenv points to.
    const std::string home = std::getenv("HOME") ? std::getenv("HOME") : "";
    setenv("HOME", "/home/erika", 1);
    unsetenv("XDG_CONFIG_HOME");
    EXPECT_EQ(StateDirectory(), "/home/erika/.config/mervon");
    setenv("XDG_CONFIG_HOME", "/home/erika/settings", 1);
    EXPECT_EQ(StateDirectory(), "/home/erika/settings/mervon");
    // MERVON_HOME wins over XDG_CONFIG_HOME, which wins over HOME, and is used as it stands,
    // without a "mervon" below it.
    setenv("MERVON_HOME", "/srv/bench", 1);
    EXPECT_EQ(StateDirectory(), "/srv/bench");
    EXPECT_EQ(StateFile("registry"), "/srv/bench/registry");
    unsetenv("MERVON_HOME");
    unsetenv("XDG_CONFIG_HOME");
    unsetenv("HOME");
    EXPECT_EQ(StateDirectory(), "/etc/mervon");
    setenv("HOME", home.c_str(), 1);
}

TEST(Apartments, CountAndRefuseAMixedModel) {
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_FALSE);
    // The refused call does not count, so the two successful ones, S_FALSE included, need just the
    // two calls of CoUninitialize below. Only then may this thread choose the other model.
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED), RPC_E_CHANGED_MODE);
    std::thread([] { EXPECT_EQ(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED), S_OK); }).join();
    CoUninitialize();
    CoUninitialize();
    EXPECT_EQ(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED), S_OK);
    CoUninitialize();
}
