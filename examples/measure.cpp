#include <iostream>
#include <optional>
#include <string>

#include "platform/error.h"
#include "platform/owned.h"
#include "platform/visa.h"
#include "tests/analyzer/analyzer.h"

namespace {

constexpr int32_t kOpenTimeout = 2000;

int Report(const std::string& what) {
    std::cerr << what << ": " << TakeErrorText() << "\n";
    return 1;
}

}  // namespace

/// Opens a session to the analyzer that the argument names, else to one of its own, and tells what it is.
int main(int count, char** arguments) {
    std::optional<Analyzer> builtIn;
    if (count < 2) builtIn.emplace();
    const std::string resource = builtIn ? builtIn->Resource() : arguments[1];

    ComPtr<IResourceManager> manager;
    ComPtr<IVisaSession> session;
    if (FAILED(CoCreateInstance(CLSID_ResourceManager, nullptr, CLSCTX_ALL, IResourceManager::Iid,
                                manager.OutVoid())) ||
        FAILED(manager->Open(Bstr(resource).Get(), 0, kOpenTimeout, Bstr("").Get(), session.Out())))
        return Report("Cannot open " + resource);

    const auto message = session.As<IMessage>();
    int32_t written = 0;
    Bstr identity;
    if (FAILED(message->WriteString(Bstr("*IDN?\n").Get(), &written)) ||
        FAILED(message->ReadString(256, identity.Out())))
        return Report("No answer from " + resource);
    std::cout << "Resource  " << resource << "\nAnalyzer  " << Trim(identity.Utf8()) << "\n";
    return 0;
}
