#include <cstdio>
#include <functional>
#include <iostream>
#include <map>
#include <optional>

#include "examples/client.h"
#include "examples/measurements.h"

namespace {

const std::map<std::string, std::function<void(const ComPtr<IMervon>&)>> kMeasurements{
    {"evm", MeasureEdgeEvm}, {"acp", MeasureAdjacentChannelPower}};

ComPtr<IMervon> Open(const std::string& resource) {
    ComPtr<IMervon> host;
    Check(CoCreateInstance(CLSID_Mervon, nullptr, CLSCTX_ALL, IMervon::Iid, host.OutVoid()));
    Check(host->Initialize(Bstr(resource).Get(), VARIANT_TRUE, VARIANT_FALSE, nullptr));
    return host;
}

void PrintIdentity(const ComPtr<IMervon>& host, const std::string& resource) {
    const auto identity = Get(host, &IMervon::get_Identity);
    std::printf("%s %s, firmware %s, at %s\n\n",
                Get(identity, &IIviDriverIdentity::get_InstrumentManufacturer).c_str(),
                Get(identity, &IIviDriverIdentity::get_InstrumentModel).c_str(),
                Get(identity, &IIviDriverIdentity::get_InstrumentFirmwareRevision).c_str(), resource.c_str());
}

}  // namespace

/// measure [evm|acp] [VISA resource]
int main(int count, char** arguments) {
    int next = 1;
    auto measurement = kMeasurements.find("evm");
    if (next < count && kMeasurements.count(arguments[next]))
        measurement = kMeasurements.find(arguments[next++]);

    std::optional<Analyzer> builtIn;
    if (next == count) ConnectSignals(builtIn.emplace());
    const std::string resource = builtIn ? builtIn->Resource() : arguments[next];
    try {
        const ComPtr<IMervon> host = Open(resource);
        PrintIdentity(host, resource);
        measurement->second(host);
        Check(host->Close());
        return 0;
    } catch (const std::exception& failure) {
        std::cerr << resource << ": " << failure.what() << "\n";
        return 1;
    }
}
