/*
 * Names status codes as constants, casting unsigned hexadecimal values to signed ViStatus.
 */
#pragma once

#include "mervon.h"

constexpr ViStatus Status(uint32_t code) {
    return static_cast<ViStatus>(code);
}
inline constexpr ViStatus kFailure = Status(0x80000000);
inline constexpr ViStatus kNullPointer = Status(0xBFFA0058);
