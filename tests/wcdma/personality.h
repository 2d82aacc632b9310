#pragma once

#include "mervon/wcdma.h"
#include "tests/bench.h"

// What the tests of W-CDMA members have in common.

inline constexpr VARIANT_BOOL kOn = VARIANT_TRUE;
inline constexpr VARIANT_BOOL kOff = VARIANT_FALSE;
inline constexpr HRESULT kModelNotSupported = HResult(0x80044216);
inline constexpr HRESULT kUnexpectedResponse = HResult(0x80047059);

template <class Interface>
ComPtr<Interface> Select(Bench& bench) {
    return bench.Select<Interface>("WCDMA");
}

/// What a call says that was given an enum value which the analyzer does not know.
inline std::string NotSupported(const std::string& value, const std::string& parameter,
                                const std::string& method) {
    return "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value " + value +
           " passed as the value for parameter " + parameter + " in method " + method + ".";
}
