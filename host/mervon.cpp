#include "host/mervon.h"

#include "framework/deliverable.h"
#include "framework/supported_models.h"
#include "host/messages.h"
#include "records/host.h"

namespace mervon {

namespace {

constexpr ErrorMapEntry kMessages[] = {
    {kMaxTimeExceeded, 8, HResult(0x80044217), "Maximum time for operation to complete exceeded: %1"},
};

}  // namespace

const Deliverable& ThisDeliverable() {
    static const Deliverable deliverable{
        .name = "Mervon",
        .description = "IVI Driver for Tarvik Spectrum/Signal Analyzers",
        .revision = "1.2.20.0",
        .vendor = "Tarvik Technologies",
        .groupCapabilities =
            "IviSpecAnBase,IviSpecAnMultitrace,IviSpecAnMarker,IviSpecAnTrigger,"
            "IviSpecAnExternalTrigger,IviSpecAnSoftwareTrigger,IviSpecAnVideoTrigger,"
            "IviSpecAnDisplay,IviSpecAnMarkerType,IviSpecAnDeltaMarker,IviSpecAnExternalMixer,"
            "IviSpecAnPreselector,IviLxiSyncBase,IviLxiSyncTriggerAlarm,IviLxiSyncEvent,"
            "IviLxiSyncEventLog,IviLxiSyncSyncTime",
        .iviCPrefix = "Mvr",
        .defaultModel = "K2359T",
        .moduleFile = "Mervon.DLL",
        .softwareModules = {{"Mvr", {}}},
        .models = SupportedModelTable(kSupportedModels),
        .messages = kMessages,
        .firstIviMessage = 11,
        .interfaces = kMervonInterfaces,
        .itemClasses = kMervonItemClasses,
        .numbers = static_cast<size_t>(RootNumber::Count),
    };
    return deliverable;
}

CObjectModelRootNodeBase* CreateRoot(IUnknown* outer) {
    return new Mervon(outer);
}

}  // namespace mervon
