#pragma once

#include <functional>

#include "mervon/wcdma.h"
#include "tests/bench.h"

// What the tests of W-CDMA members have in common.

inline constexpr HRESULT kModelNotSupported = HResult(0x80044216);
inline constexpr HRESULT kUnexpectedResponse = HResult(0x80047059);

template <class Interface>
ComPtr<Interface> Select(Bench& bench) {
    return bench.Select<Interface>("WCDMA");
}

inline std::string NoSuchFeature(const std::string& member) {
    return "MervonWCDMA: Instrument model does not support this feature: " + member + ".";
}

inline std::string InvalidValue(int value, const std::string& member, const std::string& parameter = "val") {
    return "MervonWCDMA: Invalid value (" + std::to_string(value) + ") for method " + member +
           ", parameter " + parameter + ".";
}

/// What a call says that was given an enum value which the analyzer does not know.
inline std::string NotSupported(const std::string& value, const std::string& parameter,
                                const std::string& method) {
    return "MervonWCDMA: Does not support this class-compliant feature:  (enumeration) value " + value +
           " passed as the value for parameter " + parameter + " in method " + method + ".";
}

/// A call, and what comes of it on an analyzer of either kind.
struct FamilyCase {
    std::function<HRESULT(Bench&)> call;
    std::string trb, hvk;
};

inline void ExpectByFamily(Bench& trb, Bench& hvk, const std::vector<FamilyCase>& cases) {
    for (const FamilyCase& expected : cases) {
        EXPECT_EQ(trb.Sent(expected.call(trb)), expected.trb);
        EXPECT_EQ(hvk.Sent(expected.call(hvk)), expected.hvk);
    }
}
