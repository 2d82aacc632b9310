#pragma once

#include "mervon/com.h"

namespace mervon {

/// The C interface's way past a host whose members all wait for a read on another thread. It takes no lock.
struct IInterruption : IUnknown {
    static constexpr GUID Iid = GuidFromName("IInterruption");

    /// Without selecting it; null before its first use.
    virtual HRESULT get_Personality(BSTR name, IUnknown** personality) = 0;
    /// A device clear, unless the host simulates.
    virtual HRESULT EndWaiting() = 0;
};

}  // namespace mervon
