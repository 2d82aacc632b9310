#include "framework/tables/messages.h"

#include "framework/tables/deliverable.h"

namespace mervon {

namespace {

/// The framework's own conditions have the same numbers everywhere.
constexpr ErrorMapEntry kFrameworkMessages[] = {
    {Message::PersonalityNotActive, 1, HResult(0x80044211), "Personality is not active."},
    {Message::PersonalityNotInstalled, 2, HResult(0x80044212), "Personality is not installed."},
    {Message::IoGeneral, 4, HResult(0x80044214), "IO error: %1."},
    {Message::IoTimeout, 5, HResult(0x80044215), "IO timeout error: %1."},
    {Message::ModelNotSupported, 6, HResult(0x80044216),
     "Instrument model does not support this feature: %1."},
    {Message::WrappedDriverError, 7, HResult(0x80044218), "Error in call to wrapped driver: ViStatus = %1."},
};

/// The conditions that IVI defines follow a deliverable's own, in this order.
constexpr ErrorMapEntry kIviMessages[] = {
    {Message::Success, 0, HResult(0x00000000), "Success."},
    {Message::IdQueryNotSupported, 1, HResult(0x00047065), "ID Query is not supported by this instrument."},
    {Message::ResetNotSupported, 2, HResult(0x00047066), "Reset is not supported by this instrument."},
    {Message::SelfTestNotSupported, 3, HResult(0x00047067), "Self test is not supported by this instrument."},
    {Message::ErrorQueryNotSupported, 4, HResult(0x00047068),
     "Error query is not supported by this instrument."},
    {Message::RevisionQueryNotSupported, 5, HResult(0x00047069),
     "Firmware revision query is not supported by this instrument."},
    {Message::CannotRecover, 6, HResult(0x80047000), "Failure cannot recover."},
    {Message::InstrumentStatus, 7, HResult(0x80047001),
     "Instrument error detected.  Use ErrorQuery() to determine the error(s)."},
    {Message::CannotOpenFile, 8, HResult(0x80047002), "Cannot open file."},
    {Message::ReadingFile, 9, HResult(0x80047003), "Error reading file."},
    {Message::WritingFile, 10, HResult(0x80047004), "Error writing file."},
    {Message::InvalidPathname, 11, HResult(0x8004700B), "The pathname is invalid."},
    {Message::InvalidValue, 12, HResult(0x80047010), "Invalid value (%1) for method %2, parameter %3."},
    {Message::MethodNotSupported, 13, HResult(0x80047011),
     "Does not support this class-compliant feature: method %1"},
    {Message::PropertyNotSupported, 14, HResult(0x80047012),
     "Does not support this class-compliant feature: property %1."},
    {Message::ValueNotSupported, 15, HResult(0x80047013),
     "Does not support this class-compliant feature:  (enumeration) value %1 passed as the value for "
     "parameter %2 in method %3."},
    {Message::NotInitialized, 16, HResult(0x8004701D),
     "A connection to the instrument has not been established."},
    {Message::UnknownChannelName, 17, HResult(0x80047020), "Unknown channel name."},
    {Message::TooManyOpenFiles, 18, HResult(0x80047023), "Too many files are open."},
    {Message::ChannelNameRequired, 19, HResult(0x80047044), "A channel name is required."},
    {Message::MissingOptionName, 20, HResult(0x80047049), "The option string is missing an option name."},
    {Message::MissingOptionValue, 21, HResult(0x8004704A), "The option string is missing an option value."},
    {Message::BadOptionName, 22, HResult(0x8004704B), "The %1 name in the option string is unknown."},
    {Message::BadOptionValue, 23, HResult(0x8004704C), "The %1 value in the option string is unknown."},
    {Message::OutOfMemory, 24, HResult(0x80047056), "Could not allocate necessary memory."},
    {Message::OperationPending, 25, HResult(0x80047057), "Operation in progress."},
    {Message::NullPointer, 26, HResult(0x80047058), "Null pointer passed for method %1, parameter %2."},
    {Message::UnexpectedResponse, 27, HResult(0x80047059), "Unexpected response from instrument."},
    {Message::FileNotFound, 28, HResult(0x8004705B), "File not found."},
    {Message::InvalidFileFormat, 29, HResult(0x8004705C), "Invalid file format."},
    {Message::StatusNotAvailable, 30, HResult(0x8004705D), "The instrument status is not available."},
    {Message::IdQueryFailed, 31, HResult(0x8004705E), "Instrument ID query failed."},
    {Message::ResetFailed, 32, HResult(0x8004705F), "Instrument reset failed."},
    {Message::ResourceUnknown, 33, HResult(0x80047060), "Unknown resource."},
    {Message::AlreadyInitialized, 34, HResult(0x80047061), "The driver is already initialized."},
    {Message::CannotChangeSimulationState, 35, HResult(0x80047062),
     "The simulation state cannot be changed."},
    {Message::InvalidNumberOfLevelsInSelector, 36, HResult(0x80047063),
     "The number of levels in the selector is not valid for the %1 repeated capability."},
    {Message::InvalidRangeInSelector, 37, HResult(0x80047064),
     "The range %1 is not valid for the repeated capability %2."},
    {Message::UnknownNameInSelector, 38, HResult(0x80047065), "Unknown name in selector."},
    {Message::BadlyFormedSelector, 39, HResult(0x80047066),
     "The repeated capability selector is badly-formed."},
    {Message::UnknownPhysicalIdentifier, 40, HResult(0x80047067),
     "Unknown physical repeated capability selector."},
};

template <class Test>
std::optional<ErrorMapEntry> Find(Test isWanted) {
    const Deliverable& deliverable = ThisDeliverable();
    for (const CErrorMap table :
         {CErrorMap(kFrameworkMessages), deliverable.messages, CErrorMap(kIviMessages)})
        for (ErrorMapEntry entry : table) {
            if (!isWanted(entry)) continue;
            if (table.data() == kIviMessages) entry.id += deliverable.firstIviMessage;
            return entry;
        }
    return std::nullopt;
}

}  // namespace

std::optional<ErrorMapEntry> FindMessage(Message message) {
    return Find([=](const ErrorMapEntry& entry) { return entry.message == message; });
}

std::string_view MessageText(HRESULT result) {
    const auto found = Find([=](const ErrorMapEntry& entry) { return entry.result == result; });
    return found ? found->text : std::string_view();
}

}  // namespace mervon
