#pragma once

#include "personality/bodies.h"

namespace mervon {

// What EDGE/GSM members do beyond data and beyond what they share with W-CDMA.

/// Moves the active marker to the peak or the minimum. The keywords of the search types are in their enum.
///     method Search(MarkerSearchType SearchType)  "CALC:EEVM:MARK%d:%s"  body SearchMarker
HRESULT SearchMarker(Call& call);

/// Whether a limit test failed. A reply that is not the number 0 or 1 is an unexpected response, and leaves
/// "failed".
///     ro bool LimitFail  "CALC:CLIM:FAIL"  own  body QueryVerdict
HRESULT QueryVerdict(Call& call);

struct CorrectionLossConstants {
    std::string_view gain;
    std::string_view loss;
};
/// The loss ahead of the input. JWN instruments keep it in two settings, which the constants name.
///     rw double CorrectionLossBaseStation  ":SENS:CORR:BTS:RF:LOSS"  own
///         body CorrectionLoss(gain ":SENS:CORR:BTS:GAIN", loss ":SENS:CORR:BTS:LOSS")
HRESULT CorrectionLoss(Call& call, const CorrectionLossConstants& given);

/// Sends the value, but no more than 24. A clipped call succeeds and leaves the reason as the thread's error
/// object.
///     rw double ElectronicAttenuation  get "SENS:POW:EATT?"
///         put ":SENSe:POWer:EATTenuation %.15g"  own  body WriteAttenuation
HRESULT WriteAttenuation(Call& call);
/// Sends the brightness of the screen, but no more than 100.
///     rw double BacklightIntensity  ":DISPlay:BACKlight:INTensity"  own  put body WriteIntensity
HRESULT WriteIntensity(Call& call);

}  // namespace mervon
