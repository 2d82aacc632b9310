#pragma once

#include <stdexcept>
#include <string>

#include "mervon/error.h"

namespace mervon {

/// A transfer that failed, with the text that its error object will carry.
class TransferError : public std::runtime_error {
public:
    TransferError(HRESULT code, const std::string& description)
        : std::runtime_error(description), code_(code) {}

    HRESULT Code() const { return code_; }

private:
    HRESULT code_;
};

/// What an argument of a member points to.
template <class T>
T& Place(T* pointer) {
    if (!pointer) throw TransferError(E_POINTER, "An argument is a null pointer");
    return *pointer;
}

/// Runs a member's body; a failure in it becomes the member's result and error object.
template <class Body>
HRESULT RunTransfer(Body&& body) {
    return Guarded([&] {
        try {
            body();
            return S_OK;
        } catch (const TransferError& error) {
            return Fail(error.Code(), error.what());
        } catch (const std::bad_alloc&) {
            return Fail(E_OUTOFMEMORY, "There is not enough memory for the transfer");
        }
    });
}

}  // namespace mervon
