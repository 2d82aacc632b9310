/*
 * Numbers the driver's own messages from 2 to 6; no two may share a number, as it is all that
 * OwnMessage gets to tell them apart.
 */
#pragma once

#include "personality/messages.h"

namespace mervon {

inline constexpr Message kMinValueClipped = OwnMessage(2);
inline constexpr Message kMaxValueClipped = OwnMessage(3);
inline constexpr Message kAttenuationClipped = OwnMessage(4);
inline constexpr Message kBacklightClipped = OwnMessage(5);
inline constexpr Message kEnumValueNotSupported = OwnMessage(6);

}  // namespace mervon
