#pragma once

#include "framework/bodies.h"

namespace mervon {

// What EDGE/GSM members do beyond data and beyond what they share with W-CDMA.

}  // namespace mervon
