#include "tests/bench.h"

#include "platform/module.h"

namespace {

void Install(const char* driver) {
    Module module;
    EXPECT_EQ(module.Load(driver), S_OK) << TakeErrorText();
    EXPECT_EQ(module.Register(), S_OK) << TakeErrorText();
}

}  // namespace

Bench::Bench(std::string_view model, Mode mode, std::string_view setup) {
    for (const char* driver : {DRIVERS}) Install(driver);
    analyzer.Answer("*IDN?", "Tarvik Technologies," + std::string(model) + ",MY00000001,A.01.02");
    EXPECT_EQ(CoCreateInstance(CLSID_Mervon, nullptr, CLSCTX_ALL, IMervon::Iid, host.OutVoid()), S_OK)
        << TakeErrorText();

    std::string options = mode == kSimulated ? "Simulate=true," : "";
    options.append("DriverSetup=Model=").append(model).append(",").append(setup);
    EXPECT_EQ(
        host->Initialize(Bstr(analyzer.Resource()).Get(), VARIANT_TRUE, VARIANT_FALSE, Bstr(options).Get()),
        S_OK)
        << TakeErrorText();
    analyzer.TakeReceived();
}

Bench::~Bench() {
    if (Get(host, &IMervon::get_Initialized)) host->Close();
}

std::string Bench::Sent(HRESULT result) {
    std::string sent;
    for (const std::string& message : analyzer.TakeReceived())
        sent += sent.empty() ? message : "\n" + message;
    return FAILED(result) ? TakeErrorText() : sent;
}

ComPtr<IUnknown> Bench::SelectPersonality(std::string_view name) {
    ComPtr<IUnknown> personality;
    EXPECT_EQ(Host<IMervonPersonality>()->Select(Bstr(name).Get(), personality.Out()), S_OK)
        << TakeErrorText();
    analyzer.TakeReceived();
    return personality;
}
