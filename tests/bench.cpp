#include "tests/bench.h"

#include "platform/registry/module.h"
#include "tests/fresh_home.h"

void InstallDrivers() {
    static const FreshHome home;
    static const bool installed = [] {
        for (const char* driver : {DRIVERS}) {
            Module module;
            if (FAILED(module.Load(driver)) || FAILED(module.Register())) return false;
        }
        return true;
    }();
    EXPECT_TRUE(installed) << TakeErrorText();
}

void MakeModel(Analyzer& analyzer, std::string_view model) {
    analyzer.Answer("*IDN?", "Tarvik Technologies," + std::string(model) + ",MY00000001,A.01.02");
    analyzer.Answer("*OPT?", model == kTrb ? "B25,QZT" : "B25");
    analyzer.Answer("INST:SEL?", "SA");
    analyzer.Answer("INST:CAT?", "\"SA 1,BASIC 8,WCDMA 9,EDGEGSM 13\"");
}

Bench::Bench(std::string_view model, Mode mode, std::string_view setup) {
    InstallDrivers();
    MakeModel(analyzer, model);
    EXPECT_EQ(CoCreateInstance(CLSID_Mervon, nullptr, CLSCTX_ALL, IMervon::Iid, host.OutVoid()), S_OK)
        << TakeErrorText();

    std::string options = mode == kSimulated ? "Simulate=true," : "";
    options.append("DriverSetup=Model=").append(model).append(",").append(setup);
    EXPECT_EQ(
        host->Initialize(Bstr(analyzer.Resource()).Get(), VARIANT_TRUE, VARIANT_FALSE, Bstr(options).Get()),
        S_OK)
        << TakeErrorText();
    if (mode == kLive) Host<IMervonSystem>()->put_TimeoutMilliseconds(kGenerousTimeout);
    analyzer.TakeReceived();
}

Bench::~Bench() {
    if (Get(host, &IMervon::get_Initialized)) host->Close();
}

std::string Bench::Sent(HRESULT result) {
    Messages lines = analyzer.TakeReceived();
    if (FAILED(result)) lines.push_back(TakeErrorText());
    std::string text;
    for (const std::string& line : lines) text += (text.empty() ? "" : "\n") + line;
    return text;
}

ComPtr<IUnknown> Bench::SelectPersonality(std::string_view name) {
    ComPtr<IUnknown> personality;
    EXPECT_EQ(Host<IMervonPersonality>()->Select(Bstr(name).Get(), personality.Out()), S_OK)
        << TakeErrorText();
    analyzer.TakeReceived();
    return personality;
}
