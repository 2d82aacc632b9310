#pragma once

#include "framework/messages.h"

namespace mervon {

// Messages that measurement personalities have beside those of every deliverable.
inline constexpr Message kTraceMethodNotSupported{static_cast<uint16_t>(Message::FirstOwn) + 0};
inline constexpr Message kNoDataToReturn{static_cast<uint16_t>(Message::FirstOwn) + 1};
/// A personality numbers further messages of its own from here.
inline constexpr uint16_t kFirstOwnMessage = static_cast<uint16_t>(Message::FirstOwn) + 2;

}  // namespace mervon
