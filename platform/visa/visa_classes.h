/*
 * Lets callers create VISA objects by interface without seeing their classes.
 */
#pragma once

#include "mervon/com.h"

namespace mervon {

HRESULT CreateResourceManager(const IID& iid, void** object);
HRESULT CreateFormattedIO488(const IID& iid, void** object);

}  // namespace mervon
