#pragma once

#include "framework/tables/messages.h"

namespace mervon {

// Messages that only the host has.
inline constexpr Message kMaxTimeExceeded = OwnMessage(0);
inline constexpr Message kIviClassNotSupported = OwnMessage(1);
inline constexpr Message kEventMethodNotSupported = OwnMessage(2);
inline constexpr Message kSpecAnMeasureUncalibrated = OwnMessage(3);
inline constexpr Message kSpecAnOverRange = OwnMessage(4);
inline constexpr Message kSpecAnMarkerNotEnabled = OwnMessage(5);
inline constexpr Message kSpecAnNotDeltaMarker = OwnMessage(6);
inline constexpr Message kSpecAnMaxTimeExceeded = OwnMessage(7);
inline constexpr Message kLxiAlarmTimeInvalid = OwnMessage(8);
inline constexpr Message kLxiEventSourceExists = OwnMessage(9);
inline constexpr Message kLxiOutOfEventResources = OwnMessage(10);
inline constexpr Message kLxiEventSourceDoesNotExist = OwnMessage(11);
inline constexpr Message kLxiEventSourceNotSet = OwnMessage(12);
inline constexpr Message kLxiInvalidEventSource = OwnMessage(13);
inline constexpr Message kLxiAlarmExists = OwnMessage(14);
inline constexpr Message kLxiAlarmDoesNotExist = OwnMessage(15);
inline constexpr Message kLxiWiredOrModeInvalid = OwnMessage(16);
inline constexpr Message kLxiCantRemoveReservedRepeatedCapability = OwnMessage(17);

}  // namespace mervon
