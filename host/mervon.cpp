#include "host/mervon.h"

#include "framework/tables/deliverable.h"
#include "framework/tables/supported_models.h"
#include "host/messages.h"
#include "records/host.h"

namespace mervon {

namespace {

constexpr ErrorMapEntry kMessages[] = {
    {kMaxTimeExceeded, 8, HResult(0x80044217), "Maximum time for operation to complete exceeded: %1"},
    {kIviClassNotSupported, 9, HResult(0x80044001), "IVI Instrument Class not supported by instrument."},
    {kEventMethodNotSupported, 10, HResult(0x80044002), "Method %1 not supported for this event."},
    {kSpecAnMeasureUncalibrated, 52, HResult(0x00042001), "Uncalibrated measurement."},
    {kSpecAnOverRange, 53, HResult(0x00042002), "Measurement overrange."},
    {kSpecAnMarkerNotEnabled, 54, HResult(0x80042001), "Marker Not Enabled."},
    {kSpecAnNotDeltaMarker, 55, HResult(0x80042002), "Not Delta Marker."},
    {kSpecAnMaxTimeExceeded, 56, HResult(0x80042003), "Max Time Exceeded."},
    {kLxiAlarmTimeInvalid, 57, HResult(0x80043001), "The alarm time is invalid."},
    {kLxiEventSourceExists, 58, HResult(0x80043002), "The event source already exists."},
    {kLxiOutOfEventResources, 59, HResult(0x80043003), "Out of event resources."},
    {kLxiEventSourceDoesNotExist, 60, HResult(0x80043004), "The specified event source does not exist."},
    {kLxiEventSourceNotSet, 61, HResult(0x80043005), "The event source has not been specified."},
    {kLxiInvalidEventSource, 62, HResult(0x80043006), "The specified event source is not valid."},
    {kLxiAlarmExists, 63, HResult(0x80043007), "The alarm is already a member of the collection."},
    {kLxiAlarmDoesNotExist, 64, HResult(0x80043008), "The specified alarm has not been defined."},
    {kLxiWiredOrModeInvalid, 65, HResult(0x80043009),
     "The event source cannot operate in driven mode while serving as the wired-OR bias."},
    {kLxiCantRemoveReservedRepeatedCapability, 66, HResult(0x80043010),
     "The reserved repeated capability cannot be removed from the collection."},
};

constexpr GUID IviCategory(uint32_t number) {
    return {number, 0xA398, 0x11D4, {0xBA, 0x58, 0x00, 0x00, 0x64, 0x65, 0x73, 0x74}};
}

/// IVI drivers are found by the public ones; the last is that of hosts for personalities.
constexpr GUID kCategories[] = {IviCategory(0x47ED5152), IviCategory(0x47ED5158), IviCategory(0x47ED515C),
                                GuidFromName("CATID_PersonalityHost")};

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
        .categories = kCategories,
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
