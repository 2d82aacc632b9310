#pragma once

#include "framework/road/bodies.h"

namespace mervon {

// What members of both personalities do beyond data. A description names the function and gives it its
// constants; the lines below show how. Properties are served from the cache while simulating and methods
// answer with the fixed values that are given here.

/// Sends a command that may leave the instrument in another mode, so that the next call sets the mode again.
///     method UserPresetAllModes  "SYST:PRES:USER:ALL"  body LeaveMode
HRESULT LeaveMode(Call& call);

// ---- Markers. The interface is `numbered by` a name of its own, such as EdgeEVMMarker; the root keeps the
// number.

struct MarkerConstants {
    int32_t markers = 0;  ///< how many the instrument has
};
/// The marker that the interface's other members work on, counted from 1. Without markers the setter does
/// nothing.
///     rw long ActiveMarker  selects  body ActiveMarker(markers 4 on HVK ZCU, markers 12 on TRB GLD)
HRESULT ActiveMarker(Call& call, const MarkerConstants& given);
///     ro long Count  nosim  body MarkerCount(markers 12)
HRESULT MarkerCount(Call& call, const MarkerConstants& given);

/// Reads the properties in their order. With `sim 0` a simulated marker stands at 0, whatever they say.
///     method Query(inout double pPosition, inout double pAmplitude)
///         sim 0  body QueryMarker(Amplitude, Position)
HRESULT QueryMarker(Call& call, const CallInTurnConstants& given);

struct ConfigureMarkerConstants {
    PropertySteps properties;
    int32_t pause = 0;  ///< milliseconds after each
};
/// Sets the properties in their order. The first failure is the result, and ends it unless there is a pause.
///     method ConfigureEnabled(bool Enabled, EdgeEVMTrace Trace)  body ConfigureMarker(Trace, Enabled)
HRESULT ConfigureMarker(Call& call, const ConfigureMarkerConstants& given);

// ---- Lists. The element type decides how a list is written and read: numbers, 1 and 0, or keywords.

struct WriteListConstants {
    std::optional<int32_t> most = {};  ///< elements that the instrument takes
    std::string_view refusal = {};     ///< what the error says of more
};
/// Sends the text and the elements of the array parameter, as one message.
///     method ConfigureFrequency(inout double[] Offset)  ":ACP:OFFS%d:LIST "  body WriteList
HRESULT WriteList(Call& call, const WriteListConstants& given);
/// The same for booleans that the instrument knows as YES and NO.
HRESULT WriteYesNoList(Call& call, const WriteListConstants& given);

struct ReadListConstants {
    int32_t simulated;      ///< elements of a simulated answer: reals are 0 there, and booleans true
    EnumConstant each = 0;  ///< of those, in a list of enum values
};
/// Asks for a list.
///     method QueryFrequency(out double[] val)  ":ACP:OFFS%d:LIST?"  body ReadList(simulated 3)
HRESULT ReadList(Call& call, const ReadListConstants& given);
HRESULT ReadYesNoList(Call& call, const ReadListConstants& given);

struct ReadValuesConstants {
    int32_t most;          ///< elements that a reply may have
    bool ordered = false;  ///< an unknown keyword leaves not only its parameter alone, but those after it too
};
/// Asks for a list whose elements go to one out parameter each; a shorter one is an unexpected response. (The
/// members that write such a list need no body: their text has a place for each value.)
///     method QueryTest(inout Test pOffsetA, inout Test pOffsetB, ...)
///         "MCP:OFFS%d:LIST:TEST?"  body ReadValues(most 4)
HRESULT ReadValues(Call& call, const ReadValuesConstants& given);

// ---- Traces. The interface is `numbered by item`.

struct ReadTraceConstants {
    int32_t simulated;                    ///< points of a simulated trace
    ItemPlaces except = {};               ///< the traces that do not have this method
    ItemPlaces only = {};                 ///< or those that have it
    bool seek = false;                    ///< text before the block is passed over
    bool checked = false;                 ///< as the option, but a trace without the method says that first
    bool ignoresMaxTime = false;          ///< the read takes the session's time-out, not the argument
    std::optional<int32_t> timeout = {};  ///< of the read, in place of either
};
/// Asks for a trace and reads the block of reals that answers.
///     method Peaks(double Threshold, double Excursion, TraceSort Sort, out double[] val)
///         ":FORM REAL,64;:CALC:DATA%d:PEAK? %.15g, %.15g, %s"
///         body ReadTrace(simulated 8, except RawIQ Results)
HRESULT ReadTrace(Call& call, const ReadTraceConstants& given);

// ---- Displays

struct WindowNameConstants {
    IndexedNames windows;
};
/// The name of the window that the index parameters stand for. Without `sim` a simulated window is named like
/// a real one.
///     method Name(inout string Name, long Index1, long Index2)
///         sim "Burst"  body WindowName(Burst 1 1, Rise 2 1, Fall 2 2, MultiSlot 3 1)
HRESULT WindowName(Call& call, const WindowNameConstants& given);

// ---- Booleans that the instrument knows by other words than 1 and 0:
//     rw bool DitherAuto  ":SENS:SPEC:ADC:DITH:STAT"  own
//         get body ReadSwitch(yes "AUTO")  put body WriteSwitch(yes "AUTO", no "OFF")

struct WriteSwitchConstants {
    std::string_view yes;
    std::string_view no;
};
HRESULT WriteSwitch(Call& call, const WriteSwitchConstants& given);

/// One of the two is given; every other reply means the opposite.
struct ReadSwitchConstants {
    std::optional<std::string_view> yes = {};
    std::optional<std::string_view> no = {};
};
HRESULT ReadSwitch(Call& call, const ReadSwitchConstants& given);

}  // namespace mervon
