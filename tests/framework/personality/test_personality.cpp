// A personality that is built several times, under the name TEST_PERSONALITY.
#include "tests/framework/personality/test_personality.h"

#include "framework/hosting/personality_protocol.h"
#include "framework/tables/deliverable.h"
#include "personality/personality.h"
#include "records/test.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT mervon::PersonalityProbe probe;
mervon::PersonalityProbe probe;

namespace mervon {

namespace {

constexpr std::string_view kName = TEST_PERSONALITY;

std::string Describe(const VARIANT& value) {
    switch (value.vt) {
        case VT_BOOL: return value.boolVal ? "true" : "false";
        case VT_I4: return std::to_string(value.lVal);
        case VT_UI4: return std::to_string(value.ulVal) + "u";
        case VT_BSTR: return "'" + Utf8(value.bstrVal) + "'";
        case VT_UNKNOWN: return value.punkVal ? "object" : "null";
        default: return "?";
    }
}

/// Stands before the control channel and writes down what passes.
class Recorder final : public IDispatch {
public:
    explicit Recorder(IDispatch& control) : control_(control) {}

    HRESULT QueryInterface(const IID& iid, void** object) override {
        return control_.QueryInterface(iid, object);
    }
    uint32_t AddRef() override { return control_.AddRef(); }
    uint32_t Release() override { return control_.Release(); }
    HRESULT GetTypeInfoCount(uint32_t* count) override { return control_.GetTypeInfoCount(count); }
    HRESULT GetTypeInfo(uint32_t index, uint32_t locale, ITypeInfo** info) override {
        return control_.GetTypeInfo(index, locale, info);
    }
    HRESULT GetIDsOfNames(const IID& iid, char16_t** names, uint32_t count, uint32_t locale,
                          DISPID* ids) override {
        if (count == 1) name_ = ToUtf8(names[0]);
        return control_.GetIDsOfNames(iid, names, count, locale, ids);
    }
    HRESULT Invoke(DISPID id, const IID& iid, uint32_t locale, uint16_t flags, DISPPARAMS* arguments,
                   VARIANT* result, EXCEPINFO* exception, uint32_t* badArgument) override {
        std::string line = std::string(kName) + "." + name_;
        for (uint32_t i = 0; i < arguments->cArgs; ++i) line += " " + Describe(arguments->rgvarg[i]);
        if (probe.calls) probe.calls->push_back(line);
        if (name_ == probe.failing) return kProbeFailure;
        return control_.Invoke(id, iid, locale, flags, arguments, result, exception, badArgument);
    }

private:
    IDispatch& control_;
    static inline thread_local std::string name_;  ///< asked for right before each call
};

class TestPersonality final : public CPersonality {
public:
    explicit TestPersonality(IUnknown* outer)
        : CPersonality(outer),
          recorder_(static_cast<IDispatch&>(*CPersonality::FindOwnInterface(IDispatch::Iid))) {
        ++probe.alive;
    }
    ~TestPersonality() override { --probe.alive; }

private:
    IUnknown* FindOwnInterface(const IID& iid) override {
        return iid == IDispatch::Iid ? &recorder_ : CPersonality::FindOwnInterface(iid);
    }
    HRESULT GetSelectCommand(std::string& command) override {
        command = " INST:SEL " + std::string(kName) + " ";
        return S_OK;
    }
    HRESULT IsPersonalityInstalled(bool& installed) override {
        installed = probe.installed;
        return S_OK;
    }

    Recorder recorder_;
};

constexpr SupportedModelEntry kModels[] = {{"K2359T", TRB}};
constexpr GUID kCategories[] = {CATID_Personality};

/// A class without items that others find by its category.
constexpr GUID kEventCategories[] = {
    {0x47ED515C, 0xA398, 0x11D4, {0xBA, 0x58, 0x00, 0x00, 0x64, 0x65, 0x73, 0x74}}};
constexpr ItemClassRecord kEventClass{TEST_PERSONALITY "Event", {}, {}, kEventCategories};
constexpr const ItemClassRecord* kItemClasses[] = {&MervonTestTraceClass, &kEventClass};

}  // namespace

HRESULT RecordCoercion(Call& call) {
    static_cast<CPersonality&>(call.Root()).AddCoercionRecord(call.In<std::string>(0));
    return S_OK;
}

const Deliverable& ThisDeliverable() {
    static const Deliverable deliverable{
        .name = kName,
        .description = "A personality for tests",
        .revision = "1.0",
        .vendor = "Tarvik Technologies",
        .groupCapabilities = "",
        .iviCPrefix = "",
        .defaultModel = "K2359T",
        .moduleFile = TEST_PERSONALITY ".DLL",
        .categories = kCategories,
        .models = SupportedModelTable(kModels),
        .messages = {},
        .firstIviMessage = 10,
        .interfaces = kMervonTestInterfaces,
        .itemClasses = kItemClasses,
        .numbers = 0,
    };
    return deliverable;
}

CObjectModelRootNodeBase* CreateRoot(IUnknown* outer) {
    return new TestPersonality(outer);
}

}  // namespace mervon
