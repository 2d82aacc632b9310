#pragma once

#include "personality/bodies.h"

namespace mervon {

// What W-CDMA members do beyond data and beyond what they share with EDGE/GSM.

/// Selects base station or mobile station. Many settings exist once for each: their interfaces are `numbered
/// by Device` like that of this member, and the number follows here.
///     interface IMervonWCDMARadio  on TRB HVK  numbered by Device {
///         rw RadioDevice Device  "SENS:RAD:DEV"  selects  put body SetDevice
HRESULT SetDevice(Call& call);

struct ReadChannelConstants {
    EnumConstant simulated;  ///< the modulation of a simulated channel
};
/// One channel of a symbol-boundary list: its rate, code and modulation. What the reply lacks keeps its
/// value.
///     method Channel(long Index, inout SymbolRate SymbolRate, inout long CodeNumber,
///                    inout ModulationType Modulation)
///         ":SENSe:CDPower:SBOundary:LIST:BTS:CHANnel? %d"  read number  body ReadChannel(simulated QPSK)
HRESULT ReadChannel(Call& call, const ReadChannelConstants& given);

/// Asks for a truth value, which is false when the query fails.
HRESULT QueryOrFalse(Call& call);

struct WriteWindowConstants {
    Numbers exceptPlaces;  ///< of the windows that do not have this scale, counted from 0
};
/// Sets a scale of a display window.
HRESULT WriteWindow(Call& call, const WriteWindowConstants& given);

}  // namespace mervon
