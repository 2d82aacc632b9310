#include "platform/ivi/ivi_session.h"

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <string>
#include <thread>

#include "mervon/owned.h"
#include "platform/base/per_thread.h"

using namespace mervon;

namespace {

struct Error {
    ViStatus status = VI_SUCCESS;
    std::string description;
};

struct Session {
    ComPtr<IUnknown> driver;
    Error error;
    std::thread::id lockOwner;
    int lockDepth = 0;
    bool closed = false;
};

/// Guards all sessions; nobody keeps it for longer than it takes to copy a text.
std::mutex guard;
/// Never destroyed, like the sessions: a program may use them while it exits.
std::condition_variable& lockChanged = *new std::condition_variable;

/// Handles count up, so that a closed one does not soon mean another session.
std::map<ViSession, std::shared_ptr<Session>>& Sessions() {
    static auto& sessions = *new std::map<ViSession, std::shared_ptr<Session>>;
    return sessions;
}

std::shared_ptr<Session> Find(ViSession handle) {
    const auto found = Sessions().find(handle);
    return found == Sessions().end() ? nullptr : found->second;
}

/// Whether a byte of UTF-8 goes on with the character before it.
bool IsContinuation(char byte) {
    return (byte & 0xC0) == 0x80;
}

/// Runs `use` on the error record that the handle stands for.
template <class Use>
ViStatus WithError(ViSession handle, Use&& use) {
    if (handle == VI_NULL) return use(OfThisThread<Error>());
    const std::lock_guard lock(guard);
    const auto session = Find(handle);
    return session ? use(session->error) : VI_ERROR_INV_OBJECT;
}

}  // namespace

ViStatus IviSession_New(ViSession* session) {
    static ViSession last = VI_NULL;
    const std::lock_guard lock(guard);
    try {
        do ++last;
        while (last == VI_NULL || Find(last));
        Sessions().emplace(last, std::make_shared<Session>());
    } catch (const std::bad_alloc&) {
        return VI_ERROR_ALLOC;
    }
    *session = last;
    return VI_SUCCESS;
}

ViStatus IviSession_Dispose(ViSession session) {
    ComPtr<IUnknown> driver;  // outlives the guard: its end may use sessions itself
    const std::lock_guard lock(guard);
    const auto old = Find(session);
    if (!old) return VI_ERROR_INV_OBJECT;
    driver = std::move(old->driver);
    old->closed = true;
    Sessions().erase(session);
    lockChanged.notify_all();
    return VI_SUCCESS;
}

ViStatus IviSession_SetDataPtr(ViSession session, IUnknown* driver) {
    ComPtr<IUnknown> other = driver;  // as above, for the driver that it replaces
    const std::lock_guard lock(guard);
    const auto found = Find(session);
    if (!found) return VI_ERROR_INV_OBJECT;
    std::swap(found->driver, other);
    return VI_SUCCESS;
}

ViStatus IviSession_GetDataPtr(ViSession session, IUnknown** driver) {
    const std::lock_guard lock(guard);
    const auto found = Find(session);
    if (!found) return VI_ERROR_INV_OBJECT;
    *driver = ComPtr(found->driver).Detach();
    return VI_SUCCESS;
}

ViStatus IviSession_SetError(ViSession session, ViStatus status, ViConstString description) {
    return WithError(session, [&](Error& error) {
        error.status = status;
        try {
            error.description = description ? description : "";
        } catch (const std::bad_alloc&) {
            error.description.clear();
            return VI_ERROR_ALLOC;
        }
        return ViStatus{VI_SUCCESS};
    });
}

ViStatus IviSession_GetError(ViSession session, ViInt32 bufferSize, ViStatus* status, ViChar* description) {
    return WithError(session, [&](const Error& error) {
        if (status) *status = error.status;
        return CopyText(error.description, bufferSize, description);
    });
}

ViStatus IviSession_ClearError(ViSession session) {
    return IviSession_SetError(session, VI_SUCCESS, nullptr);
}

ViStatus IviSession_Lock(ViSession session, ViBoolean* callerHasLock) {
    std::unique_lock lock(guard);
    const auto found = Find(session);
    if (!found) return VI_ERROR_INV_OBJECT;
    if (callerHasLock && *callerHasLock) return VI_SUCCESS;
    const auto caller = std::this_thread::get_id();
    lockChanged.wait(lock,
                     [&] { return found->closed || found->lockDepth == 0 || found->lockOwner == caller; });
    if (found->closed) return VI_ERROR_INV_OBJECT;
    found->lockOwner = caller;
    ++found->lockDepth;
    if (callerHasLock) *callerHasLock = VI_TRUE;
    return VI_SUCCESS;
}

ViStatus IviSession_Unlock(ViSession session, ViBoolean* callerHasLock) {
    const std::lock_guard lock(guard);
    const auto found = Find(session);
    if (!found) return VI_ERROR_INV_OBJECT;
    if (callerHasLock && !*callerHasLock) return VI_SUCCESS;
    if (found->lockDepth == 0 || found->lockOwner != std::this_thread::get_id()) return VI_ERROR_SESN_NLOCKED;
    --found->lockDepth;
    if (callerHasLock) *callerHasLock = VI_FALSE;
    lockChanged.notify_all();
    return VI_SUCCESS;
}

ViStatus mervon::CopyText(std::string_view text, ViInt32 bufferSize, ViChar* buffer) {
    const auto needed = static_cast<ViInt32>(text.size() + 1);
    if (!buffer || bufferSize == 0) return needed;
    const bool fits = bufferSize < 0 || bufferSize >= needed;
    size_t copied = fits ? text.size() : static_cast<size_t>(bufferSize - 1);
    while (!fits && copied > 0 && IsContinuation(text[copied])) --copied;
    text.copy(buffer, copied);
    buffer[copied] = '\0';
    return fits ? VI_SUCCESS : needed;
}
