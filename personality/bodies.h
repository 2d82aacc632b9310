#pragma once

#include "framework/bodies.h"

namespace mervon {

// What members of both personalities do beyond data. Descriptions name these functions and give them their
// constants.

}  // namespace mervon
