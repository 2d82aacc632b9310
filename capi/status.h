#pragma once

#include <new>
#include <span>
#include <string_view>

#include "mervon/com.h"
#include "platform/ivi/vi_types.h"

// The C layer answers with statuses of its own numbering. Every result of a member is translated right after
// the call, because its error text waits on the thread until then.
//
// Every failure is recorded for Mvr_GetError by one of the functions below: with its session, or with the
// thread where that session is not open.

namespace mervon::capi {

constexpr ViStatus Status(uint32_t code) {
    return static_cast<ViStatus>(code);
}

/// A failure that no table holds, and an output that has no place to go to.
inline constexpr ViStatus kFailure = Status(0x80000000);
inline constexpr ViStatus kOutOfMemory = Status(0xBFFA0056);
inline constexpr ViStatus kNullPointer = Status(0xBFFA0058);

struct StatusPair {
    uint32_t result;
    uint32_t status;
};

using CIviCErrorMap = std::span<const StatusPair>;

/// Whose members a C function calls: the host's own, or those of a personality, which the host selects first.
struct Owner {
    const char* personality;  ///< the name to select it by; null for the host
    CIviCErrorMap statuses;   ///< for results of its own, beside those that all have in common
};

extern const Owner kHost, kSA, kBasic, kWCDMA, kOFDMA, kPNoise, kEdgeGSM;

/// The status of a member's result. The error text that the member left, if any, moves to the session.
ViStatus MapStatus(const Owner& owner, ViSession session, HRESULT result);

/// Records an error of the C layer itself, and returns its status.
ViStatus Refuse(ViSession session, ViStatus status, const char* text);
ViStatus RefuseNull(ViSession session, std::string_view parameter) noexcept;

/// Hands on the status of an IviSession_ function, which has no text for its failures.
ViStatus SessionStatus(ViSession session, ViStatus status);

/// Runs the body of a C function: no exception leaves it.
template <class Body>
ViStatus GuardedCall(ViSession session, const Body& body) noexcept {
    try {
        return body();
    } catch (const std::bad_alloc&) {
        return Refuse(session, kOutOfMemory, "Out of memory.");
    } catch (const std::exception& error) {
        return Refuse(session, kFailure, error.what());
    } catch (...) {
        return Refuse(session, kFailure, "The call ended with an exception.");
    }
}

}  // namespace mervon::capi
