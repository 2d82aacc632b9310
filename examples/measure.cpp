/*
 * Runs one measurement from the command line, evm unless another is named. Without a resource
 * argument it starts the built-in analyzer, loads its signals and uses its address; otherwise it
 * opens the given instrument. The exit code is 0 for success, 1 when the driver or the measurement
 * throws and 2 for wrong usage.
 */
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
    // The two flags ask for an identity query but no reset, and the null option string stands for
    // no options.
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

int main(int count, char** arguments) {
    const auto measurement = kMeasurements.find(count > 1 ? arguments[1] : "evm");
    if (measurement == kMeasurements.end() || count > 3) {
        std::cerr << "usage: measure [evm|acp [VISA resource or logical name]]\n";
        return 2;
    }

    // Declared outside the try block so that the analyzer outlives the host connected to it.
    std::optional<Analyzer> builtIn;
    // The count includes the program's name, so below 3 there is no resource argument to read.
    if (count < 3) ConnectSignals(builtIn.emplace());
    const std::string resource = builtIn ? builtIn->Resource() : arguments[2];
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
