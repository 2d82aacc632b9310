#include "tests/framework/test_driver.h"

#include "framework/deliverable.h"

namespace mervon {
namespace {

constexpr SupportedModelEntry kModels[] = {{"K2359T", TRB}, {"K2307T", TRB}, {"R5372W", HVK}};

constexpr ErrorMapEntry kMessages[] = {
    {Message::IoGeneral, 4, HResult(0x80044214), "E_MERVON_IO_GENERAL", "IO error: %1."},
    {Message::IoTimeout, 5, HResult(0x80044215), "E_MERVON_IO_TIMEOUT", "IO timeout error: %1."},
    {Message::CannotRecover, 17, HResult(0x80047000), "E_IVI_CANNOT_RECOVER", "Failure cannot recover."},
    {Message::InstrumentStatus, 18, HResult(0x80047001), "E_IVI_INSTRUMENT_STATUS",
     "Instrument error detected.  Use ErrorQuery() to determine the error(s)."},
    {Message::InvalidValue, 23, HResult(0x80047010), "E_IVI_INVALID_VALUE",
     "Invalid value (%1) for method %2, parameter %3."},
    {Message::MethodNotSupported, 24, HResult(0x80047011), "E_IVI_METHOD_NOT_SUPPORTED",
     "Does not support this class-compliant feature: method %1"},
    {Message::PropertyNotSupported, 25, HResult(0x80047012), "E_IVI_PROPERTY_NOT_SUPPORTED",
     "Does not support this class-compliant feature: property %1."},
    {Message::ValueNotSupported, 26, HResult(0x80047013), "E_IVI_VALUE_NOT_SUPPORTED",
     "Does not support this class-compliant feature:  (enumeration) value %1 passed as the value for "
     "parameter %2 in method %3."},
    {Message::NotInitialized, 27, HResult(0x8004701D), "E_IVI_NOT_INITIALIZED",
     "A connection to the instrument has not been established."},
    {Message::BadOptionValue, 34, HResult(0x8004704C), "E_IVI_BAD_OPTION_VALUE",
     "The %1 value in the option string is unknown."},
    {Message::NullPointer, 37, HResult(0x80047058), "E_IVI_NULL_POINTER",
     "Null pointer passed for method %1, parameter %2."},
    {Message::UnexpectedResponse, 38, HResult(0x80047059), "E_IVI_UNEXPECTED_RESPONSE",
     "Unexpected response from instrument."},
    {Message::IdQueryFailed, 42, HResult(0x8004705E), "E_IVI_ID_QUERY_FAILED", "Instrument ID query failed."},
    {Message::ResetFailed, 43, HResult(0x8004705F), "E_IVI_RESET_FAILED", "Instrument reset failed."},
    {Message::ResourceUnknown, 44, HResult(0x80047060), "E_IVI_RESOURCE_UNKNOWN", "Unknown resource."},
    {Message::AlreadyInitialized, 45, HResult(0x80047061), "E_IVI_ALREADY_INITIALIZED",
     "The driver is already initialized."},
    {Message::CannotChangeSimulationState, 46, HResult(0x80047062), "E_IVI_CANNOT_CHANGE_SIMULATION_STATE",
     "The simulation state cannot be changed."},
};

}  // namespace

const Deliverable& ThisDeliverable() {
    static const Deliverable deliverable{
        .name = "Mervon",
        .description = "A driver for tests",
        .revision = "1.2.20.0",
        .vendor = "Tarvik Technologies",
        .groupCapabilities = "IviSpecAnBase",
        .iviCPrefix = "Mvr",
        .defaultModel = "K2359T",
        .moduleFile = "Mervon.DLL",
        .models = SupportedModelTable(kModels),
        .messages = kMessages,
    };
    return deliverable;
}

}  // namespace mervon
