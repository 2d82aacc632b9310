#pragma once

#include "framework/messages.h"

namespace mervon {

// Messages that only the host has.
inline constexpr Message kMaxTimeExceeded{static_cast<uint16_t>(Message::FirstOwn) + 0};

}  // namespace mervon
