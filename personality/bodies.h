#pragma once

#include "framework/road/bodies.h"

namespace mervon {

// What members of both personalities do beyond data. A description names the function and gives it its
// constants; the lines below show how. Properties are served from the cache while simulating and methods
// answer with the fixed values that are given here.

// ---- Markers. The interface is `numbered by` a name of its own, such as EdgeEVMMarker; the root keeps the
// number.

/// The marker that the interface's other members work on, from 1 to the constant. A family without a constant
/// has no markers: there a setter does nothing.
///     rw long ActiveMarker  sim 1  body ActiveMarker(HVK ZCU 4 TRB GLD 12)
HRESULT ActiveMarker(Call& call);
/// How many markers there are; a family without a constant leaves the value as it is.
///     ro long Count  nosim  body MarkerCount(HVK ZCU 4 TRB GLD 12)
HRESULT MarkerCount(Call& call);
/// Reads the properties that the constants name, in their order, into the parameters named after them; the
/// first failure ends it. With `sim 0` a simulated marker stands at 0, whatever its properties say.
///     method Query(inout double pPosition, inout double pAmplitude)
///         sim 0  body QueryMarker(Amplitude, Position)
HRESULT QueryMarker(Call& call);
/// Sets the properties that the constants name, in their order; the first failure ends it.
///     method ConfigureEnabled(bool Enabled, EdgeEVMTrace Trace)  body ConfigureMarker(Trace, Enabled)
/// A third constant is a pause in milliseconds after each step. Then both are set in any case, and the first
/// failure is the result.
///     method ConfigureEnabled(bool Enabled, TransmitPowerTrace Trace)
///         body ConfigureMarker(Trace, Enabled, 3000)
HRESULT ConfigureMarker(Call& call);

// ---- Lists. The element type decides how a list is written and read: numbers, 1 and 0, or keywords.

/// Sends the text and the elements of the array parameter, as one message.
///     method ConfigureFrequency(inout double[] Offset)  ":ACP:OFFS%d:LIST "  body WriteList
/// The constants are the most elements that the instrument takes, and what the error says of a longer list.
///     method ConfigureTime(MaskType Type, double[] Times)
///         ":SENS:PVT:MASK:LIST:%s:TIME "  checked  body WriteList(25, "Invalid number of elements.")
HRESULT WriteList(Call& call);
/// Asks for a list. The constants are the length of a simulated answer and the value of its elements; without
/// a value booleans are true and all else is 0.
///     method QueryFrequency(out double[] val)  ":ACP:OFFS%d:LIST?"  body ReadList(3)
///     method QueryApply(out LimitType[] val)   "SENS:ORFS:LIST:MOD:APPL?"  body ReadList(8, Both)
HRESULT ReadList(Call& call);
/// The same for booleans that the instrument knows as YES and NO.
///     method SetPowerPresent(inout bool[] State)  "SENS:CHAN:CARR:LIST:PPR "  body WriteYesNoList
///     method GetPowerPresent(out bool[] val)      "SENS:CHAN:CARR:LIST:PPR?"  body ReadYesNoList(3)
HRESULT WriteYesNoList(Call& call);
HRESULT ReadYesNoList(Call& call);
/// Asks for a list whose elements go to one out parameter each. The constant is the longest reply that is
/// accepted. (The members that write such a list need no body: their text has a place for each value.)
///     method QueryTest(inout Test pOffsetA, inout Test pOffsetB, ...)
///         "MCP:OFFS%d:LIST:TEST?"  body ReadValues(4)
/// A keyword that is unknown leaves its parameter alone; with a second constant, those after it too.
///     method QueryTest(inout Test pOffsetA, ...)  "SEM:REG%d:LIST:TEST?"  body ReadValues(6, "in order")
HRESULT ReadValues(Call& call);

// ---- Traces. The interface is `numbered by item`.

/// Asks for a trace and reads the block of reals that answers. The constants are the length of a simulated
/// trace; the names of the items that do not have this method, in one text, or after "only" the names of
/// those that do; and the time-out of the read where it is not the argument marked `timeout`: -2 is the
/// session's own.
///     method Fetch(out double[] val)  ":FORM REAL,64;:FETC:EEVM%d?"  body ReadTrace(8)
///     method Peaks(double Threshold, double Excursion, TraceSort Sort, out double[] val)
///         ":FORM REAL,64;:CALC:DATA%d:PEAK? %.15g, %.15g, %s"  body ReadTrace(8, "RawIQ Results")
///     method Read(timeout long MaxTime, out double[] val)
///         ":FORM REAL,64;:READ:EEVM%d?"  body ReadTrace(8, "", TRB GLD -2)
HRESULT ReadTrace(Call& call);

// ---- Displays

/// The name of a window. Each constant holds the values of the index parameters and the name for them.
///     method Name(inout string Name, long Index1, long Index2)
///         sim "Burst"  body WindowName("1,1 Burst", "2,1 Rise", "2,2 Fall", "3,1 MultiSlot")
/// Without `sim` a simulated window is named like a real one.
HRESULT WindowName(Call& call);

// ---- Booleans that the instrument knows by other words than 1 and 0

/// Sends the member's text with the first constant for true, the second for false.
///     rw bool DitherAuto  ":SENS:SPEC:ADC:DITH:STAT"  own
///         get body ReadSwitch("AUTO")  put body WriteSwitch("AUTO", "OFF")
HRESULT WriteSwitch(Call& call);
/// True for the first constant alone; with a second one, for every reply but that.
///     rw bool DitherEnabled  ":SENS:SPEC:ADC:DITH:STAT"  own
///         get body ReadSwitch("ON", "OFF")  put body WriteSwitch("ON", "OFF")
HRESULT ReadSwitch(Call& call);

}  // namespace mervon
