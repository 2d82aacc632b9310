#pragma once

#include "mervon/com.h"

namespace mervon {

/// The C interface's way to a personality's Abort. Select would wait for a read on another thread, and then
/// for the very measurement that is to be stopped.
struct IInterruption : IUnknown {
    static constexpr GUID Iid = GuidFromName("IInterruption");

    /// Only a personality that has yet to be created is selected, past all reads; the member of any other
    /// selects for itself. Null without a session.
    virtual HRESULT get_Personality(BSTR name, IUnknown** personality) = 0;
};

}  // namespace mervon
