#pragma once

#include "framework/bodies.h"
#include "framework/personality_host.h"

namespace mervon {

/// The analyzer driver. Its operations stand behind the members that are more than data.
class Mervon final : public CPersonalityHost {
public:
    using CPersonalityHost::CPersonalityHost;

    // ---- IMervonPersonality
    HRESULT Personality_Select(BSTR name, IUnknown** personality);
    HRESULT Personality_GetPersonalityNames(SAFEARRAY** names);

protected:
    int32_t GetDisableTimeout() const override { return 20000; }
    int32_t GetResetTimeout() const override { return 20000; }
    int32_t GetSelfTestTimeout() const override { return 60000; }
};

}  // namespace mervon
