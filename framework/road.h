#pragma once

#include <cstdint>

#include "framework/member.h"
#include "platform/com.h"

namespace mervon {

class CObjectModelNode;

/// One argument of a member as the client gave it: a value, or a pointer to the client's variable. Arrays
/// always come as the latter.
union Argument {
    int32_t number;
    double real;
    VARIANT_BOOL boolean;
    BSTR text;
    void* out;

    Argument(int32_t value) : number(value) {}
    Argument(double value) : real(value) {}
    Argument(VARIANT_BOOL value) : boolean(value) {}
    Argument(BSTR value) : text(value) {}
    Argument(SAFEARRAY* value) = delete;
    template <class T>
    Argument(T* value) : out(value) {}
};

/// The road that every interface member takes, from the client's call to the member's body and back.
HRESULT RunMember(CObjectModelNode& node, const MemberRecord& member, const Argument* arguments) noexcept;

}  // namespace mervon
