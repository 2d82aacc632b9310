#pragma once

#include "framework/bodies.h"

namespace mervon {

// What W-CDMA members do beyond data and beyond what they share with EDGE/GSM.

}  // namespace mervon
