#pragma once

#include <array>
#include <cstddef>

#include "platform/owned.h"
#include "platform/registry.h"

// What host and personalities agree on beside the names of their calls.

namespace mervon {

class CTracer;

/// Every personality's root class is registered under it; the host finds them by it.
inline constexpr CATID CATID_Personality = GuidFromName("CATID_Personality");

/// The arguments of "InitializePersonality", by position. Reserved ones are sent and not read.
enum InitializePersonalityArgs : size_t {
    kHostObject,
    kHostDriverName,
    kPersonalityName,
    kIoLibraryName,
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
    kTracerState,
    kInitializePersonalityCount = kTracerState + 7,
};

/// The arguments of "SetTracerState", which also end those of "InitializePersonality": the document, then how
/// the host's tracer is set.
std::array<Variant, 7> TracerStateOf(CTracer& tracer);
void ApplyTracerState(CTracer& tracer, const VARIANT* state);

}  // namespace mervon
