#pragma once

#include "mervon/com.h"

namespace mervon {

/// Tells the C interface whether a text that it keeps has been cleared since, by whichever client.
struct IClearings : IUnknown {
    static constexpr GUID Iid = GuidFromName("IClearings");

    /// How often the texts that this interface gives have been cleared.
    virtual uint32_t TimesCleared(const IID& source) = 0;
};

}  // namespace mervon
