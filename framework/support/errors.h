#pragma once

#include <atomic>
#include <initializer_list>
#include <string>
#include <string_view>

#include "framework/tables/messages.h"
#include "mervon/com.h"

namespace mervon {

/// Turns a named condition into the result code and the error object that a client sees. Every node has one.
class CErrorManager {
public:
    using Inserts = std::initializer_list<std::string_view>;

    HRESULT ReportError(Message message, Inserts inserts = {});
    /// The detail stands on a line of its own below the message.
    HRESULT ReportErrorWithDetail(Message message, std::string_view detail, Inserts inserts = {});

    HRESULT ReportInvalidValueError(std::string_view member, std::string_view parameter, int32_t value);
    HRESULT ReportInvalidValueError(std::string_view member, std::string_view parameter, double value);
    HRESULT ReportInvalidValueError(std::string_view member, std::string_view parameter,
                                    std::string_view value);

    /// These two pass on what the instrument session said: the thread's pending error object is taken.
    HRESULT ReportIOError();
    HRESULT ReportIOTimeoutError();

    /// An error that `Fail` has left is only a text. It gets this driver's name and the current interface.
    void AdoptPendingError();

    /// The interface that errors are reported under; the previous one comes back.
    const GUID& SwapErrorIid(const GUID& iid) { return *iid_.exchange(&iid); }

private:
    HRESULT Report(Message message, Inserts inserts, std::string_view below);

    /// The host activates a personality without waiting for a member that another thread is in.
    std::atomic<const GUID*> iid_ = &GUID_NULL;
};

/// Errors carry the interface of the innermost member in progress.
class ErrorIidScope {
public:
    ErrorIidScope(CErrorManager& errors, const GUID& iid)
        : errors_(errors), previous_(errors.SwapErrorIid(iid)) {}
    ~ErrorIidScope() { errors_.SwapErrorIid(previous_); }
    ErrorIidScope(const ErrorIidScope&) = delete;

private:
    CErrorManager& errors_;
    const GUID& previous_;
};

/// Whether the connection has failed, as when the instrument has hung up; a time-out is no such failure.
/// Whoever passes over other failures of a call has to hand this one on: the client may not be told of it
/// again.
bool IsIOError(HRESULT result);

/// Leaves an error object for the client. Its source is the name under which the registry holds the class.
void SetPendingError(const CLSID& source, const IID& iid, std::string_view description);

/// The number under which this deliverable's message table holds a message; 0 when it holds none.
uint32_t MapErrorCodeToMessageId(Message message);

}  // namespace mervon
