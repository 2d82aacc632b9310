#pragma once

#include "framework/road/bodies.h"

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

/// Several settings with one command, or with one call each while simulating.
HRESULT ConfigureItem(Call& call, const CallInTurnConstants& given);
HRESULT QueryStatusEventEnabled(Call& call);

struct QueryDateTimeConstants {
    std::string_view simulatedDate;
    std::string_view simulatedTime;
};
HRESULT QueryDateTime(Call& call, const QueryDateTimeConstants& given);

/// Texts in place of the member's own, for trigger sources that are no events of the network.
struct SourceTexts {
    std::string_view wired;  ///< for a line of the wired trigger bus
    std::optional<std::string_view> alarm = {};
};
HRESULT QueryBySource(Call& call, const SourceTexts& given);
HRESULT WriteBySource(Call& call, const SourceTexts& given);

// ---- Event log, clock and trigger

HRESULT ClearEventLog(Call& call);

struct ClockQueries {
    std::string_view seconds;
    std::string_view fraction;
};
HRESULT QuerySystemTime(Call& call, const ClockQueries& given);
HRESULT QueryMeasurementTime(Call& call);
HRESULT QuerySynchronized(Call& call);

struct TriggerSourceTexts {
    std::string_view event;
    std::string_view alarm;
};
HRESULT SelectTriggerSource(Call& call, const TriggerSourceTexts& given);

}  // namespace mervon
