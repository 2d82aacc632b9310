#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "mervon/com.h"

namespace mervon {

/// What can be reported, by name. Each deliverable's message table gives a name its number, its result code
/// and its text, because the numbers differ between the deliverables.
enum class Message : uint16_t {
    None,
    PersonalityNotActive,
    PersonalityNotInstalled,
    IoGeneral,
    IoTimeout,
    ModelNotSupported,
    WrappedDriverError,
    Success,
    IdQueryNotSupported,
    ResetNotSupported,
    SelfTestNotSupported,
    ErrorQueryNotSupported,
    RevisionQueryNotSupported,
    CannotRecover,
    InstrumentStatus,
    CannotOpenFile,
    ReadingFile,
    WritingFile,
    InvalidPathname,
    InvalidValue,
    MethodNotSupported,
    PropertyNotSupported,
    ValueNotSupported,
    NotInitialized,
    UnknownChannelName,
    TooManyOpenFiles,
    ChannelNameRequired,
    MissingOptionName,
    MissingOptionValue,
    BadOptionName,
    BadOptionValue,
    OutOfMemory,
    OperationPending,
    NullPointer,
    UnexpectedResponse,
    FileNotFound,
    InvalidFileFormat,
    StatusNotAvailable,
    IdQueryFailed,
    ResetFailed,
    ResourceUnknown,
    AlreadyInitialized,
    CannotChangeSimulationState,
    InvalidNumberOfLevelsInSelector,
    InvalidRangeInSelector,
    UnknownNameInSelector,
    BadlyFormedSelector,
    UnknownPhysicalIdentifier,
    FirstOwn,
};

/// A message that only some deliverables have. They number theirs from 0.
constexpr Message OwnMessage(int number) {
    return static_cast<Message>(static_cast<int>(Message::FirstOwn) + number);
}

/// What a client sees of a message: its result code and its text.
struct ErrorMapEntry {
    Message message;
    uint32_t id;
    HRESULT result;
    std::string_view text;  ///< without the deliverable's name; %1 to %3 take the inserts
};

using CErrorMap = std::span<const ErrorMapEntry>;

}  // namespace mervon
