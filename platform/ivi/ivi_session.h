#pragma once

#include <string_view>

#include "mervon/com.h"
#include "platform/ivi/vi_types.h"

// The sessions of the C interface: a handle stands for one driver object, the last error and a lock for the
// caller's use. A closed handle is never given out again, so using one fails and reaches no other session.
// All functions may be called on any thread.

inline constexpr ViStatus VI_ERROR_INV_OBJECT = static_cast<ViStatus>(0xBFFF000E);
inline constexpr ViStatus VI_ERROR_ALLOC = static_cast<ViStatus>(0xBFFF003C);
inline constexpr ViStatus VI_ERROR_SESN_NLOCKED = static_cast<ViStatus>(0xBFFF009C);

ViStatus IviSession_New(ViSession* session);
/// Drops the session's reference to its driver and wakes whoever waits for the session's lock.
ViStatus IviSession_Dispose(ViSession session);

/// The session keeps a reference of its own.
ViStatus IviSession_SetDataPtr(ViSession session, IUnknown* driver);
/// Adds a reference for the caller before another thread can close the session. A session without a driver
/// gives null; a bad handle leaves `driver` alone.
ViStatus IviSession_GetDataPtr(ViSession session, IUnknown** driver);

// The last error stays until the next one or until it is cleared; reading does not clear it. VI_NULL stands
// for the calling thread: it holds the error of an open that failed.
ViStatus IviSession_SetError(ViSession session, ViStatus status, ViConstString description);
/// The result is that of CopyText.
ViStatus IviSession_GetError(ViSession session, ViInt32 bufferSize, ViStatus* status, ViChar* description);
ViStatus IviSession_ClearError(ViSession session);

/// Re-entrant on one thread. With `callerHasLock` the caller keeps count for itself: locking does nothing
/// while it is true, unlocking nothing while it is false, and both store the new state there. It may be null.
ViStatus IviSession_Lock(ViSession session, ViBoolean* callerHasLock);
ViStatus IviSession_Unlock(ViSession session, ViBoolean* callerHasLock);

namespace mervon {

/// How text leaves the C interface. The result is 0, or the size that the whole text needs when it does not
/// fit: then the characters that fit are copied, with a terminator. A null buffer or size 0 asks for the
/// size; a negative size stands for a buffer that is large enough.
ViStatus CopyText(std::string_view text, ViInt32 bufferSize, ViChar* buffer);

}  // namespace mervon
