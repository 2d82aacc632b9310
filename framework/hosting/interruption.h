#pragma once

#include <functional>

#include "mervon/com.h"

namespace mervon {

/// The C interface's way past a host whose members all wait for a read on another thread.
struct IInterruption : IUnknown {
    static constexpr GUID Iid = GuidFromName("IInterruption");

    /// Without selecting it or taking a lock; null before its first use.
    virtual HRESULT get_Personality(BSTR name, IUnknown** personality) = 0;
    /// Ends the reads that `step`, a call of the host, would wait for, and runs it.
    virtual HRESULT Overtake(const std::function<HRESULT()>& step) = 0;
};

}  // namespace mervon
