#pragma once

#include <stdexcept>
#include <string>

#include "platform/com.h"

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
