#pragma once

#include <cstddef>
#include <span>

#include "mervon/com.h"

namespace mervon {

/// Makes a one-dimensional array of numbers longer, and gives all its bytes. The new ones are left as they
/// are, so that they cost nothing before the caller fills them. Throws when there is no memory.
std::span<char> GrowArray(SAFEARRAY& array, uint32_t count);

}  // namespace mervon
