#pragma once

#include "framework/road/call.h"

namespace mervon {

// What the LXI members do beyond data.

// ---- What a member may need

/// The instrument has the option.
HRESULT LxiOption(Call& call);
/// Events of the instrument's own status have neither source nor destination.
HRESULT ConfigurableEvent(Call& call);
/// Lines of the wired trigger bus are no sources of the collection.
HRESULT NetworkSource(Call& call);

// ---- Collections that clients can add to. An added item has the name that its event bears on the network.

HRESULT AddItem(Call& call);
HRESULT RemoveItem(Call& call);
HRESULT RemoveAddedItems(Call& call);
/// The instrument's alarms, and what each item knows of its own.
HRESULT DisableAllAlarms(Call& call);

// ---- Items

/// Several settings with one command, or with one call each while simulating. Constants: the setters of the
/// arguments.
HRESULT ConfigureItem(Call& call);
HRESULT QueryStatusEventEnabled(Call& call);
/// Constants: the date and the time of a simulated alarm.
HRESULT QueryDateTime(Call& call);
/// Constants: the text for a line of the wired trigger bus, and for an alarm where that differs.
HRESULT QueryBySource(Call& call);
HRESULT WriteBySource(Call& call);

// ---- Event log, clock and trigger

/// Constants: the queries for the seconds and for the fraction.
HRESULT QuerySystemTime(Call& call);
HRESULT QueryMeasurementTime(Call& call);
HRESULT QuerySynchronized(Call& call);
/// Constants: the texts for an event and for an alarm.
HRESULT SelectTriggerSource(Call& call);

}  // namespace mervon
