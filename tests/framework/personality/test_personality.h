#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "framework/road/call.h"

namespace mervon {

/// The hand on a test personality from outside. Each of the libraries exports one as `probe`.
struct PersonalityProbe {
    std::vector<std::string>* calls = nullptr;  ///< takes a line for every call of the host
    std::string failing;                        ///< the host's call of this name fails
    bool installed = true;                      ///< the instrument has the personality's mode
    int alive = 0;                              ///< objects
};

/// How a call fails that the probe makes fail.
inline constexpr HRESULT kProbeFailure = HResult(0x80041234);

HRESULT RecordCoercion(Call& call);

}  // namespace mervon
