#include "framework/buffers.h"
#include "host/mervon.h"

namespace mervon {

HRESULT Mervon::Personality_Select(BSTR name, IUnknown** personality) {
    return ActivatePersonality(Utf8(name), personality);
}

HRESULT Mervon::Personality_GetPersonalityNames(SAFEARRAY** names) {
    *names = ArrayOfTexts(PersonalityNames()).Detach().parray;
    return S_OK;
}

}  // namespace mervon
