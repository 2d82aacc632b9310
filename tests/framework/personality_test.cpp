// A host with two personalities, each in a library of its own, against a real listener.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "framework/hosting/personality_host.h"
#include "framework/hosting/personality_protocol.h"
#include "framework/transport/visa_provider.h"
#include "mervon/test.h"
#include "platform/base/file.h"
#include "platform/registry/module.h"
#include "platform/registry/registry.h"
#include "tests/analyzer/analyzer.h"
#include "tests/framework/personality/test_personality.h"
#include "tests/fresh_home.h"

namespace mervon {

namespace {

using Calls = std::vector<std::string>;

constexpr HRESULT kNotInstalled = HResult(0x80044212);
constexpr HRESULT kNotConnected = HResult(0x8004701D);

class TestHost final : public CPersonalityHost {
public:
    TestHost() : CPersonalityHost(nullptr) {}

    HRESULT Open(std::string_view resource, std::string_view options = "") {
        const HRESULT hr =
            Initialize(Bstr(resource).Get(), VARIANT_FALSE, VARIANT_FALSE, Bstr(options).Get());
        if (const auto session = Provider().Session()) session->put_Timeout(kGenerousTimeout);
        return hr;
    }
    ComPtr<IMervonTest> Select(std::string_view name) {
        ComPtr<IUnknown> personality;
        EXPECT_EQ(ActivatePersonality(name, personality.Out()), S_OK);
        return personality.As<IMervonTest>();
    }
    using CPersonalityHost::Select;
};

/// One of the two libraries.
class Library {
public:
    explicit Library(const char* path) : handle_(dlopen(path, RTLD_NOW | RTLD_LOCAL)) {
        EXPECT_EQ(module_.Load(path), S_OK);
        probe = PersonalityProbe{};
    }
    HRESULT Register() const { return module_.Register(); }
    HRESULT Unregister() const { return module_.Unregister(); }
    HRESULT GetFactory(const char* className, ComPtr<IClassFactory>& factory) const {
        return module_.GetClassObject(GuidFromName(className), IClassFactory::Iid, factory.OutVoid());
    }
    bool InUse() const { return Find<HRESULT()>("DllCanUnloadNow")() == S_FALSE; }

private:
    template <class Symbol>
    Symbol* Find(const char* name) const {
        return reinterpret_cast<Symbol*>(dlsym(handle_, name));
    }

    Module module_;
    void* const handle_;

public:
    PersonalityProbe& probe = *Find<PersonalityProbe>("probe");
};

std::vector<SoftwareModuleEntry> Entries(const char* hosts = "Mervon") {
    return {{"Mvr", {}},
            {"MervonAlpha",
             {{"PersonalityID", "1"}, {"PersonalityName", "Alpha"}, {"SupportedPersonalityHosts", hosts}}},
            {"MervonBeta",
             {{"PersonalityID", "2"}, {"PersonalityName", "Beta"}, {"SupportedPersonalityHosts", hosts}}}};
}

class PersonalityTest : public testing::Test {
protected:
    PersonalityTest() {
        for (Library* library : {&alpha, &beta}) {
            library->probe.calls = &calls;
            EXPECT_EQ(library->Register(), S_OK);
        }
    }
    ~PersonalityTest() override {
        if (host->IsInitialized()) host->Close();
    }

    Calls TakeCalls() { return std::exchange(calls, {}); }

    const FreshHome home;
    Analyzer analyzer;
    Calls calls;
    Library alpha{ALPHA_MODULE}, beta{BETA_MODULE};
    ComPtr<TestHost> host = ComPtr<TestHost>::Attach(new TestHost);
};

class InstalledPersonalityTest : public PersonalityTest {
protected:
    InstalledPersonalityTest() { EXPECT_EQ(AddSoftwareModules(Entries()), S_OK); }
};

// ---- Life

TEST_F(InstalledPersonalityTest, IsCreatedOnFirstUseWithTheHostsSettingsAndSession) {
    ASSERT_EQ(host->Open(analyzer.Resource(), "RecordCoercions=true,RangeCheck=false"), S_OK);
    EXPECT_EQ(TakeCalls(), Calls{});
    analyzer.TakeReceived();

    const auto personality = host->Select("Alpha");
    EXPECT_EQ(
        TakeCalls(),
        (Calls{"MervonAlpha.InitializePersonality object 'Mervon' 'Alpha' 'visa32.dll' null 0 0 0u '' '" +
                   analyzer.Resource() +
                   "' 'K2359T' null true false false true false false null 1 false 1000000 false 10 1",
               "MervonAlpha.InitializePersonalityVisaComIOProvider object object object",
               "MervonAlpha.FinalInitializePersonality 0u ''", "MervonAlpha.SelectPersonality"}));

    analyzer.Answer("READ:POW?", "-12.5");
    double power = 0;
    EXPECT_EQ(personality->get_Power(&power), S_OK);
    EXPECT_EQ(power, -12.5);
    EXPECT_EQ(analyzer.TakeReceived(), (Messages{"INST:SEL MervonAlpha", "READ:POW?"}));
}

TEST_F(InstalledPersonalityTest, MemberOfAnotherPersonalitySelectsItsOwn) {
    ASSERT_EQ(host->Open(analyzer.Resource()), S_OK);
    const auto first = host->Select("Alpha");
    const auto second = host->Select("Beta");
    TakeCalls();
    analyzer.TakeReceived();

    EXPECT_EQ(first->put_Level(-10), S_OK);
    EXPECT_EQ(first->put_Level(-20), S_OK);
    EXPECT_EQ(TakeCalls(), (Calls{"MervonAlpha.SelectPersonality", "MervonBeta.DeSelectPersonality"}));
    EXPECT_EQ(analyzer.TakeReceived(), (Messages{"INST:SEL MervonAlpha", "POW:LEV -10", "POW:LEV -20"}));

    beta.probe.failing = "SelectPersonality";
    EXPECT_EQ(second->put_Level(-30), HResult(0x80044211));
    EXPECT_EQ(TakeErrorText(), "MervonBeta: Personality is not active.");
    EXPECT_EQ(analyzer.TakeReceived(), Messages{});
}

TEST_F(InstalledPersonalityTest, SharesCoercionRecordsAndTraceWithItsHost) {
    const std::string file = home.Path() / "trace.xml";
    ASSERT_EQ(
        host->Open(analyzer.Resource(), "RecordCoercions=true,DriverSetup=Trace=true,TraceName=" + file),
        S_OK);
    const auto personality = host->Select("Alpha");
    EXPECT_EQ(personality->Coerce(Bstr("Level: 3 to 2.5").Get()), S_OK);
    Bstr record;
    EXPECT_EQ(host->GetNextCoercionRecord(record.Out()), S_OK);
    EXPECT_EQ(record.Utf8(), "Level: 3 to 2.5");

    EXPECT_EQ(host->Close(), S_OK);
    EXPECT_NE(ReadFile(file).find(R"(Name="Coerce" Interface="IMervonTest")"), std::string::npos);
}

TEST_F(InstalledPersonalityTest, ClosesWithItsHostAndIsCreatedAgain) {
    for (int session = 0; session < 2; ++session) {
        ASSERT_EQ(host->Open(analyzer.Resource()), S_OK);
        auto personality = host->Select("Alpha");
        ComPtr<IMervonTestTraces> traces;
        ComPtr<IMervonTestTrace> trace;
        ASSERT_EQ(personality->get_Traces(traces.Out()), S_OK);
        ASSERT_EQ(traces->get_Item(Bstr("Second").Get(), trace.Out()), S_OK);
        EXPECT_EQ(host->Close(), S_OK);
        host->AddRef();
        EXPECT_EQ(host->Release(), 1u) << "a closed personality lets go of its host";

        double value = 0;
        EXPECT_EQ(personality->get_Power(&value), kNotConnected);
        EXPECT_EQ(trace->get_Peak(&value), kNotConnected);
        ComPtr<IMervonTestTrace> gone;
        EXPECT_EQ(traces->get_Item(Bstr("Second").Get(), gone.Out()), E_UNEXPECTED);
        EXPECT_TRUE(alpha.InUse());
        personality.Reset();
        traces.Reset();
        trace.Reset();
        EXPECT_EQ(alpha.probe.alive, 0);
        EXPECT_FALSE(alpha.InUse());
    }
}

TEST_F(InstalledPersonalityTest, EndsWithItsHostWhenNobodyCloses) {
    auto forgotten = ComPtr<TestHost>::Attach(new TestHost);
    ASSERT_EQ(forgotten->Open(analyzer.Resource()), S_OK);
    forgotten->Select("Alpha");
    auto used = forgotten->Select("Beta");
    forgotten->Select("Alpha");
    forgotten.Reset();
    analyzer.TakeReceived();
    EXPECT_EQ(used->put_Level(-10), S_OK) << "who uses a personality keeps its host";
    EXPECT_EQ(analyzer.TakeReceived(), (Messages{"INST:SEL MervonBeta", "POW:LEV -10"}));
    used.Reset();
    EXPECT_EQ(alpha.probe.alive + beta.probe.alive, 0);
}

TEST_F(InstalledPersonalityTest, CloseGoesOnWithThePersonalityThatFailed) {
    ASSERT_EQ(host->Open(analyzer.Resource()), S_OK);
    host->Select("Alpha");
    host->Select("Beta");
    TakeCalls();
    beta.probe.failing = "Close";
    EXPECT_EQ(host->Close(), kProbeFailure);
    EXPECT_TRUE(host->IsInitialized());
    EXPECT_EQ(TakeCalls(), (Calls{"MervonAlpha.Close", "MervonBeta.Close"}));

    beta.probe.failing.clear();
    EXPECT_EQ(host->Close(), S_OK);
    EXPECT_EQ(TakeCalls(), Calls{"MervonBeta.Close"});
    EXPECT_EQ(alpha.probe.alive + beta.probe.alive, 0);
}

TEST_F(InstalledPersonalityTest, GetsTheSessionWhenSimulationEnds) {
    ASSERT_EQ(host->Open(analyzer.Resource()), S_OK);
    EXPECT_EQ(host->put_Simulate(VARIANT_TRUE), S_OK);
    analyzer.TakeReceived();
    const auto personality = host->Select("Alpha");
    double level = -1;
    EXPECT_EQ(personality->put_Level(-10), S_OK);
    EXPECT_EQ(personality->get_Level(&level), S_OK);
    EXPECT_EQ(level, -10);
    EXPECT_EQ(host->Reset(), S_OK);
    EXPECT_EQ(personality->get_Level(&level), S_OK);
    EXPECT_EQ(level, 0);
    EXPECT_EQ(analyzer.TakeReceived(), Messages{});
    TakeCalls();

    EXPECT_EQ(host->put_Simulate(VARIANT_FALSE), S_OK);
    EXPECT_EQ(host->put_Simulate(VARIANT_TRUE), S_OK);
    EXPECT_EQ(host->put_Simulate(VARIANT_FALSE), S_OK);
    EXPECT_EQ(TakeCalls(), (Calls{"MervonAlpha.InitializePersonalityVisaComIOProvider object object object",
                                  "MervonAlpha.Simulate false", "MervonAlpha.Simulate true",
                                  "MervonAlpha.Simulate false"}));
    EXPECT_EQ(personality->put_Level(-20), S_OK);
    EXPECT_EQ(analyzer.TakeReceived(), (Messages{"INST:SEL MervonAlpha", "POW:LEV -20"}));
}

TEST_F(InstalledPersonalityTest, ThreadsMayUseDifferentPersonalities) {
    // Waiting for the status makes the threads take turns, however few processors there are.
    ASSERT_EQ(host->Open(analyzer.Resource(), "QueryInstrStatus=true"), S_OK);
    alpha.probe.calls = beta.probe.calls = nullptr;  // their list is for one thread
    std::latch start(2);
    const auto work = [&](const ComPtr<IMervonTest>& personality, double level) {
        start.arrive_and_wait();
        for (int i = 0; i < 200; ++i) EXPECT_EQ(personality->put_Level(level), S_OK);
    };
    std::thread first(work, host->Select("Alpha"), 1), second(work, host->Select("Beta"), 2);
    for (int i = 0; i < 50; ++i) EXPECT_EQ(host->InvalidateAllAttributes(), S_OK);
    first.join();
    second.join();

    std::map<std::string, int> arrived;
    std::string mode;
    for (const std::string& message : analyzer.TakeReceived()) {
        if (message.starts_with("INST:SEL")) mode = message;
        if (message.starts_with("POW:LEV")) ++arrived[mode + ";" + message];
    }
    EXPECT_EQ(arrived, (std::map<std::string, int>{{"INST:SEL MervonAlpha;POW:LEV 1", 200},
                                                   {"INST:SEL MervonBeta;POW:LEV 2", 200}}));
}

// ---- Failures on the way

TEST_F(InstalledPersonalityTest, StartsAfreshAfterAFailedCreation) {
    ASSERT_EQ(host->Open(analyzer.Resource()), S_OK);
    for (const char* step : {"InitializePersonality", "FinalInitializePersonality"}) {
        alpha.probe.failing = step;
        EXPECT_EQ(host->ActivatePersonality("Alpha"), kProbeFailure) << step;
        EXPECT_EQ(alpha.probe.alive, 0) << step;
    }
    alpha.probe.failing = "SelectPersonality";
    EXPECT_EQ(host->ActivatePersonality("Alpha"), kProbeFailure);
    TakeCalls();
    alpha.probe.failing.clear();
    EXPECT_EQ(host->ActivatePersonality("Alpha"), S_OK);
    EXPECT_EQ(TakeCalls(), Calls{"MervonAlpha.SelectPersonality"});
}

TEST_F(InstalledPersonalityTest, IsRefusedWhenSomethingIsNotInstalled) {
    ASSERT_EQ(host->Open(analyzer.Resource()), S_OK);
    EXPECT_EQ(host->ActivatePersonality("alpha"), kNotInstalled);
    EXPECT_EQ(TakeErrorText(), "Mervon: Personality is not installed.");

    alpha.probe.installed = false;
    EXPECT_EQ(host->ActivatePersonality("Alpha"), kNotInstalled);
    EXPECT_EQ(TakeErrorText(), "MervonAlpha: Personality is not installed.");

    EXPECT_EQ(beta.Unregister(), S_OK);
    EXPECT_EQ(host->ActivatePersonality("Beta"), REGDB_E_CLASSNOTREG);
}

TEST_F(PersonalityTest, IsDiscoveredThroughTheConfigurationStore) {
    const auto activate = [&] {
        EXPECT_EQ(host->Open("", "Simulate=true"), S_OK);
        const HRESULT hr = host->ActivatePersonality("Alpha");
        EXPECT_EQ(host->Close(), S_OK);
        return hr;
    };
    EXPECT_EQ(activate(), kNotInstalled) << "without a store";

    const std::pair<const char*, HRESULT> cases[] = {
        {"Mervon", S_OK},          {"Other,Mervon", S_OK},     {"Other, Mervon", kNotInstalled},
        {"mervon", kNotInstalled}, {"Mervon2", kNotInstalled}, {"", kNotInstalled}};
    for (const auto& [hosts, result] : cases) {
        std::filesystem::remove(home.Path() / "IviConfigurationStore.xml");
        ASSERT_EQ(AddSoftwareModules(Entries(hosts)), S_OK);
        EXPECT_EQ(activate(), result) << hosts;
    }
}

TEST_F(InstalledPersonalityTest, ASearchThatFailsLeavesNothingOpen) {
    const std::filesystem::path store = home.Path() / "IviConfigurationStore.xml";
    const std::string whole = ReadFile(store);
    ReplaceFile(store, whole.substr(0, whole.size() / 2));
    EXPECT_EQ(host->Open(analyzer.Resource()), E_FAIL);
    EXPECT_NE(TakeErrorText().find("IviConfigurationStore.xml"), std::string::npos);
    EXPECT_FALSE(host->IsInitialized());

    ReplaceFile(store, whole);
    EXPECT_EQ(host->Open(analyzer.Resource()), S_OK);
    EXPECT_EQ(host->ActivatePersonality("Alpha"), S_OK);
}

// ---- In step with the host

TEST_F(InstalledPersonalityTest, LearnsWhatHappensToItsHost) {
    struct Case {
        std::function<HRESULT(TestHost&)> step;
        HRESULT result;
        Calls calls;
    };
    const HRESULT notSupported = HResult(0x80047011);
    const Case cases[] = {
        {[](TestHost& host) { return host.Disable(); }, S_OK, {"MervonAlpha.Disable", "MervonBeta.Disable"}},
        {[](TestHost& host) { return host.Reset(); }, S_OK, {"MervonAlpha.Reset", "MervonBeta.Reset"}},
        {[](TestHost& host) { return host.put_Cache(VARIANT_FALSE); },
         S_OK,
         {"MervonAlpha.InvalidateAllAttributes", "MervonBeta.InvalidateAllAttributes",
          "MervonAlpha.Cache false", "MervonBeta.Cache false"}},
        {[](TestHost& host) { return host.put_QueryInstrumentStatus(VARIANT_FALSE); },
         S_OK,
         {"MervonAlpha.QueryInstrumentStatus false", "MervonBeta.QueryInstrumentStatus false"}},
        {[](TestHost& host) { return host.put_InterchangeCheck(VARIANT_TRUE); }, HResult(0x80047013), {}},
        {[](TestHost& host) { return host.LockObject(); }, notSupported, {}},
        {[](TestHost& host) { return host.ResetInterchangeCheck(); }, notSupported, {}},
        {[](TestHost& host) { return host.SetTracerState(VARIANT_FALSE); },
         S_OK,
         {"MervonAlpha.SetTracerState null 1 false 1000000 false 10 1",
          "MervonBeta.SetTracerState null 1 false 1000000 false 10 1"}},
        {[](TestHost& host) { return host.ResetWithDefaults(); },
         S_OK,
         {"MervonAlpha.Cache true", "MervonBeta.Cache true", "MervonAlpha.InterchangeCheck false",
          "MervonBeta.InterchangeCheck false", "MervonAlpha.QueryInstrumentStatus false",
          "MervonBeta.QueryInstrumentStatus false", "MervonAlpha.RangeCheck true",
          "MervonBeta.RangeCheck true", "MervonAlpha.RecordCoercions false",
          "MervonBeta.RecordCoercions false", "MervonAlpha.Simulate false", "MervonBeta.Simulate false",
          "MervonAlpha.ResetWithDefaults", "MervonBeta.ResetWithDefaults"}},
    };
    ASSERT_EQ(host->Open(analyzer.Resource()), S_OK);
    host->Select("Alpha");
    host->Select("Beta");
    TakeCalls();
    for (const Case& test : cases) {
        EXPECT_EQ(test.step(*host.Get()), test.result);
        EXPECT_EQ(TakeCalls(), test.calls);
    }
    alpha.probe.failing = "Reset";
    EXPECT_EQ(host->Reset(), kProbeFailure);
    EXPECT_EQ(TakeCalls(), Calls{"MervonAlpha.Reset"});
}

// ---- The protocol

/// What an object answers to one call by number.
HRESULT Invoke(IDispatch& object, DISPID id, std::vector<VARIANT> arguments, const IID& iid = GUID_NULL) {
    DISPPARAMS parameters{.rgvarg = arguments.data(), .cArgs = static_cast<uint32_t>(arguments.size())};
    return object.Invoke(id, iid, 0x400, DISPATCH_METHOD, &parameters, nullptr, nullptr, nullptr);
}

void ExpectNames(IDispatch& object, std::initializer_list<const char16_t*> names) {
    DISPID expected = 0, id = 0;
    for (const char16_t* name : names) {
        auto* text = const_cast<char16_t*>(name);
        EXPECT_EQ(object.GetIDsOfNames(GUID_NULL, &text, 1, 0x400, &id), S_OK);
        EXPECT_EQ(id, ++expected);
    }
    char16_t unknown[] = u"close";
    char16_t* twoNames[] = {unknown, unknown};
    EXPECT_EQ(object.GetIDsOfNames(GUID_NULL, twoNames, 1, 0x400, &id), DISP_E_MEMBERNOTFOUND);
    EXPECT_EQ(id, DISPID_UNKNOWN);
    EXPECT_EQ(object.GetIDsOfNames(GUID_NULL, twoNames, 2, 0x400, &id), E_UNEXPECTED);
    EXPECT_EQ(Invoke(object, 0, {}), DISP_E_MEMBERNOTFOUND);
    EXPECT_EQ(Invoke(object, expected + 1, {}), DISP_E_MEMBERNOTFOUND);
    EXPECT_EQ(Invoke(object, 1, {}, IDispatch::Iid), DISP_E_UNKNOWNINTERFACE);

    uint32_t descriptions = 1;
    EXPECT_EQ(object.GetTypeInfoCount(&descriptions), S_OK);
    EXPECT_EQ(descriptions, 0u);
    ComPtr<ITypeInfo> description;
    EXPECT_EQ(object.GetTypeInfo(0, 0x400, description.Out()), DISP_E_BADINDEX);
    EXPECT_EQ(object.GetTypeInfo(0, 0x400, nullptr), E_POINTER);
}

TEST_F(PersonalityTest, ControlChannelChecksItsCalls) {
    ComPtr<IDispatch> control;
    ASSERT_EQ(CreateInstance(GuidFromName("MervonAlpha"), control), S_OK);
    ExpectNames(*control.Get(), {u"InitializePersonality",
                                 u"InitializePersonalityVisaComIOProvider",
                                 u"InitializePersonalityVisaIOProvider",
                                 u"InitializePersonalityNullIOProvider",
                                 u"InitializePersonalityCustomIOProvider",
                                 u"FinalInitializePersonality",
                                 u"SelectPersonality",
                                 u"DeSelectPersonality",
                                 u"Close",
                                 u"Disable",
                                 u"LockObject",
                                 u"Reset",
                                 u"ResetWithDefaults",
                                 u"UnlockObject",
                                 u"Cache",
                                 u"InterchangeCheck",
                                 u"QueryInstrumentStatus",
                                 u"RecordCoercions",
                                 u"RangeCheck",
                                 u"Simulate",
                                 u"InvalidateAllAttributes",
                                 u"ResetInterchangeCheck",
                                 u"SetTracerState"});
    const VARIANT number{.vt = VT_I4, .lVal = 1}, truth{.vt = VT_BOOL, .boolVal = 1};
    const VARIANT nothing{.vt = VT_UNKNOWN, .punkVal = nullptr}, text{.vt = VT_BSTR, .bstrVal = nullptr};
    EXPECT_EQ(Invoke(*control.Get(), 1, std::vector<VARIANT>(24, number)), DISP_E_BADPARAMCOUNT);
    EXPECT_EQ(Invoke(*control.Get(), 1, std::vector<VARIANT>(25, nothing)), DISP_E_TYPEMISMATCH) << "texts";
    EXPECT_EQ(Invoke(*control.Get(), 1, std::vector<VARIANT>(25, text)), DISP_E_TYPEMISMATCH) << "objects";
    EXPECT_EQ(Invoke(*control.Get(), 2, {nothing, nothing, nothing}), E_INVALIDARG);
    EXPECT_EQ(Invoke(*control.Get(), 3, {number, number}), E_FAIL);
    EXPECT_EQ(Invoke(*control.Get(), 11, {}), E_NOTIMPL);
    EXPECT_EQ(Invoke(*control.Get(), 15, {number}), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(Invoke(*control.Get(), 15, {truth}), S_OK);
    EXPECT_EQ(Invoke(*control.Get(), 23, std::vector<VARIANT>(7, number)), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(Invoke(*control.Get(), 23, {nothing, number, number, number, number, number, number}), S_OK);
    EXPECT_EQ(Invoke(*control.Get(), 9, {}), kNotConnected);
    EXPECT_EQ(TakeErrorText(), "MervonAlpha: A connection to the instrument has not been established.");
    EXPECT_EQ(Invoke(*control.Get(), 22, {}), HResult(0x80047011));
    EXPECT_EQ(TakeErrorText(),
              "MervonAlpha: Does not support this class-compliant feature: method ResetInterchangeCheck");
}

TEST_F(PersonalityTest, HostCallbacksCheckTheirCalls) {
    ComPtr<IDispatch> callbacks;
    ASSERT_EQ(host->QueryInterface(IDispatch::Iid, callbacks.OutVoid()), S_OK);
    ExpectNames(*callbacks.Get(), {u"AddCoercionRecord", u"GetCurrentTraceElement", u"SetCurrentTraceElement",
                                   u"CommitTraceData", u"ActivatePersonality"});
    IUnknown* element = host->InnerUnknown();
    BSTR text = nullptr;
    EXPECT_EQ(Invoke(*callbacks.Get(), 1, {{.vt = VT_BYREF | VT_BSTR, .pbstrVal = &text}}),
              DISP_E_TYPEMISMATCH);
    EXPECT_EQ(Invoke(*callbacks.Get(), 2, {{.vt = VT_BYREF | VT_UNKNOWN, .ppunkVal = &element}}), S_OK);
    EXPECT_EQ(element, nullptr);
    EXPECT_EQ(Invoke(*callbacks.Get(), 4, {{}}), DISP_E_BADPARAMCOUNT);
    EXPECT_EQ(Invoke(*callbacks.Get(), 5, {{.vt = VT_BSTR, .bstrVal = nullptr}}), S_OK) << "not connected";
}

// ---- Registration

TEST_F(PersonalityTest, ItsFactoryKeepsItsLibraryInUseWhileItIsHeldOrLocked) {
    ComPtr<IClassFactory> factory;
    EXPECT_EQ(alpha.GetFactory("MervonAlphaEvent", factory), CLASS_E_CLASSNOTAVAILABLE);
    EXPECT_FALSE(alpha.InUse());
    for (const bool locked : {true, false}) {
        ASSERT_EQ(alpha.GetFactory("MervonAlpha", factory), S_OK);
        EXPECT_EQ(factory->LockServer(locked), S_OK);
        EXPECT_TRUE(alpha.InUse());
        factory.Reset();
        EXPECT_EQ(alpha.InUse(), locked);
    }
}

TEST_F(PersonalityTest, RegistersAndLeavesNothingBehind) {
    const std::string clsid = GuidToText(GuidFromName("MervonAlpha"));
    const std::string classKey = "HKEY_CLASSES_ROOT\\CLSID\\" + clsid;
    Registry registry;
    ASSERT_EQ(alpha.Register(), S_OK);
    ASSERT_EQ(ReadRegistry(registry), S_OK);
    const struct {
        std::string key, name, text;
    } values[] = {
        {"HKEY_CLASSES_ROOT\\MervonAlpha.MervonAlpha.1", "", "MervonAlpha Object"},
        {"HKEY_CLASSES_ROOT\\MervonAlpha.MervonAlpha.1\\CLSID", "", clsid},
        {"HKEY_CLASSES_ROOT\\MervonAlpha.MervonAlpha", "", "MervonAlpha Object"},
        {"HKEY_CLASSES_ROOT\\MervonAlpha.MervonAlpha\\CLSID", "", clsid},
        {"HKEY_CLASSES_ROOT\\MervonAlpha.MervonAlpha\\CurVer", "", "MervonAlpha.MervonAlpha.1"},
        {classKey, "", "MervonAlpha Object"},
        {classKey + "\\ProgID", "", "MervonAlpha.MervonAlpha.1"},
        {classKey + "\\VersionIndependentProgID", "", "MervonAlpha.MervonAlpha"},
        {classKey + "\\InprocServer32", "", ALPHA_MODULE},
        {classKey + "\\InprocServer32", "ThreadingModel", "both"},
    };
    for (const auto& [key, name, text] : values) EXPECT_EQ(registry.Value(key, name), text) << key;
    const auto appId = registry.Value("HKEY_CLASSES_ROOT\\AppID\\MervonAlpha.DLL", "AppID");
    ASSERT_TRUE(appId);
    EXPECT_EQ(registry.Value(classKey, "AppID"), appId);
    EXPECT_EQ(registry.Value("HKEY_CLASSES_ROOT\\AppID\\" + *appId), "MervonAlpha");
    EXPECT_TRUE(registry.HasKey(classKey + "\\Programmable"));
    EXPECT_TRUE(registry.HasKey("HKEY_CLASSES_ROOT\\CLSID\\" + GuidToText(GuidFromName("MervonAlphaEvent")) +
                                "\\Implemented Categories\\{47ED515C-A398-11D4-BA58-000064657374}"));

    EXPECT_EQ(alpha.Unregister(), S_OK);
    EXPECT_EQ(beta.Unregister(), S_OK);
    ASSERT_EQ(ReadRegistry(registry), S_OK);
    EXPECT_EQ(registry.ToText(),
              "HKEY_CLASSES_ROOT\nHKEY_CLASSES_ROOT\\AppID\nHKEY_CLASSES_ROOT\\CLSID\nHKEY_CLASSES_"
              "ROOT\\TypeLib\n");
}

}  // namespace

}  // namespace mervon
