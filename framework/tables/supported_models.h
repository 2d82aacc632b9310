#pragma once

#include "framework/tables/models.h"

namespace mervon {

/// The analyzers that all drivers know, in the order in which they are listed to clients.
inline constexpr SupportedModelEntry kSupportedModels[] = {
    {"K2351T", HVK}, {"K2319V", JWN}, {"K2318V", JWN}, {"K2307T", ZCU}, {"K2316V", JWN},
    {"R5372W", HVK}, {"K2359T", HVK}, {"K2315V", JWN}, {"K2358T", HVK}, {"K3616T", JWN},
    {"K2314V", JWN}, {"K2357T", HVK}, {"K3615T", JWN}, {"K2313V", JWN}, {"K2356T", HVK},
    {"K3614T", JWN}, {"K2312V", JWN}, {"R6120W", TRB}, {"K3613T", JWN}, {"K2322V", JWN},
    {"K2354T", HVK}, {"R6130W", TRB}, {"K3612T", JWN}, {"R6140W", TRB}, {"R6150W", TRB},
};

}  // namespace mervon
