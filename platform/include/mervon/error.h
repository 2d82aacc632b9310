#pragma once

#include <exception>
#include <new>
#include <string>
#include <string_view>

#include "mervon/owned.h"

namespace mervon {

/// Makes `description` the calling thread's pending error object and returns `code`. The drivers put the text
/// into a sentence of their own: write it without a final full stop.
HRESULT Fail(HRESULT code, std::string_view description) noexcept;

/// Takes the pending error object off the calling thread and gives its description; empty when there is none.
std::string TakeErrorText();

/// Keeps the error object that a call leaves for its client from being replaced by what is done on the side.
class PendingErrorScope {
public:
    PendingErrorScope() { GetErrorInfo(0, pending_.Out()); }
    ~PendingErrorScope() { SetErrorInfo(0, pending_.Get()); }
    PendingErrorScope(const PendingErrorScope&) = delete;

private:
    ComPtr<IErrorInfo> pending_;
};

/// Runs the body of a member that a client calls: no exception leaves it.
template <class Body>
HRESULT Guarded(Body&& body) noexcept {
    try {
        return body();
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (const std::exception& error) {
        return Fail(E_FAIL, error.what());
    }
}

}  // namespace mervon
