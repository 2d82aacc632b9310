#pragma once

#include "framework/tables/messages.h"

namespace mervon {

// Messages that measurement personalities have beside those of every deliverable. A personality numbers its
// own from 2.
inline constexpr Message kTraceMethodNotSupported = OwnMessage(0);
inline constexpr Message kNoDataToReturn = OwnMessage(1);

}  // namespace mervon
