#pragma once

#include <string_view>

#include "framework/call.h"

namespace mervon {

/// How an instrument writes the elements of a list of booleans.
struct BooleanWords {
    std::string_view yes = "1", no = "0";
};

/// WriteList and ReadList with other words for booleans.
HRESULT WriteListWith(const BooleanWords& words, Call& call);
HRESULT ReadListWith(const BooleanWords& words, Call& call);

}  // namespace mervon
