#pragma once

#include "personality/messages.h"

namespace mervon {

inline constexpr Message kMinValueClipped{kFirstOwnMessage + 0};
inline constexpr Message kMaxValueClipped{kFirstOwnMessage + 1};
inline constexpr Message kAttenuationClipped{kFirstOwnMessage + 2};
inline constexpr Message kBacklightClipped{kFirstOwnMessage + 3};
inline constexpr Message kEnumValueNotSupported{kFirstOwnMessage + 4};

}  // namespace mervon
