#pragma once

#include "framework/messages.h"

namespace mervon {

// Messages that only the host has.
inline constexpr Message kMaxTimeExceeded{static_cast<uint16_t>(Message::FirstOwn) + 0};
inline constexpr Message kIviClassNotSupported{static_cast<uint16_t>(Message::FirstOwn) + 1};
inline constexpr Message kEventMethodNotSupported{static_cast<uint16_t>(Message::FirstOwn) + 2};
inline constexpr Message kSpecAnMeasureUncalibrated{static_cast<uint16_t>(Message::FirstOwn) + 3};
inline constexpr Message kSpecAnOverRange{static_cast<uint16_t>(Message::FirstOwn) + 4};
inline constexpr Message kSpecAnMarkerNotEnabled{static_cast<uint16_t>(Message::FirstOwn) + 5};
inline constexpr Message kSpecAnNotDeltaMarker{static_cast<uint16_t>(Message::FirstOwn) + 6};
inline constexpr Message kSpecAnMaxTimeExceeded{static_cast<uint16_t>(Message::FirstOwn) + 7};
inline constexpr Message kLxiAlarmTimeInvalid{static_cast<uint16_t>(Message::FirstOwn) + 8};
inline constexpr Message kLxiEventSourceExists{static_cast<uint16_t>(Message::FirstOwn) + 9};
inline constexpr Message kLxiOutOfEventResources{static_cast<uint16_t>(Message::FirstOwn) + 10};
inline constexpr Message kLxiEventSourceDoesNotExist{static_cast<uint16_t>(Message::FirstOwn) + 11};
inline constexpr Message kLxiEventSourceNotSet{static_cast<uint16_t>(Message::FirstOwn) + 12};
inline constexpr Message kLxiInvalidEventSource{static_cast<uint16_t>(Message::FirstOwn) + 13};
inline constexpr Message kLxiAlarmExists{static_cast<uint16_t>(Message::FirstOwn) + 14};
inline constexpr Message kLxiAlarmDoesNotExist{static_cast<uint16_t>(Message::FirstOwn) + 15};
inline constexpr Message kLxiWiredOrModeInvalid{static_cast<uint16_t>(Message::FirstOwn) + 16};
inline constexpr Message kLxiCantRemoveReservedRepeatedCapability{static_cast<uint16_t>(Message::FirstOwn) +
                                                                  17};

}  // namespace mervon
