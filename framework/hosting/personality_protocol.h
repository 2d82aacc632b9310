#pragma once

#include <cstddef>

#include "platform/registry/categories.h"

// What host and personalities agree on beside the names of their calls.

namespace mervon {

/// Every personality's root class is registered under it; the host finds them by it.
inline constexpr CATID CATID_Personality = GuidFromName("CATID_Personality");

/// The arguments of "InitializePersonality", by position. Reserved ones are sent and not read.
enum InitializePersonalityArgs : size_t {
    kHostObject,
    kHostDriverName,
    kPersonalityName,
    kIoLibraryName,  ///< always "visa32.dll": personalities that others write may test for it
    kReservedObject,
    kReservedLong1,
    kReservedLong2,
    kReservedUnsigned,
    kReservedText,
    kIoResourceDescriptor,
    kInstrumentModel,
    kConfigurationSession,
    kCache,
    kInterchangeCheck,
    kQueryInstrumentStatus,
    kRecordCoercions,
    kRangeCheck,
    kSimulate,
    kTracerState,  ///< the first of the seven that "SetTracerState" sends alone
    kInitializePersonalityCount = kTracerState + 7,
};

}  // namespace mervon
