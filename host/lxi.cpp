#include "host/lxi.h"

#include <algorithm>
#include <array>

#include "framework/support/reply.h"
#include "host/mervon.h"
#include "host/messages.h"

namespace mervon {

namespace {

constexpr std::string_view kNoWiredBus = "not supported for LXI0-7";

// ---- Collections

/// LAN0 to LAN7 are there from the start; LXI0 to LXI7 are the lines of the wired trigger bus.
bool IsReserved(std::string_view name) {
    const bool named = name.size() == 4 && name[3] >= '0' && name[3] <= '7';
    return named &&
           (EqualIgnoringCase(name.substr(0, 3), "LAN") || EqualIgnoringCase(name.substr(0, 3), "LXI"));
}

std::vector<CRepCap*> AddedItems(const Call& call) {
    const std::vector<CRepCap*>& items = call.Root().Items(*call.member.items);
    return {items.begin() + static_cast<ptrdiff_t>(call.member.items->names.size()), items.end()};
}

CRepCap* FindAdded(const Call& call, std::string_view name) {
    for (CRepCap* item : AddedItems(call))
        if (EqualIgnoringCase(item->GetRepCapInstanceName(), name)) return item;
    return nullptr;
}

// ---- Trigger sources

bool IsOnWiredBus(std::string_view name) {
    return name.size() == 4 && name.starts_with("LXI");
}

/// By the kind of source that the item's name stands for.
void ChooseText(Call& call, const SourceTexts& given) {
    const std::string& name = call.Item().GetRepCapInstanceName();
    const bool isAlarm = name.size() == 6 && name.starts_with("ALARM");
    if (IsOnWiredBus(name)) call.SetCommand(call.Fill(given.wired));
    if (isAlarm && given.alarm) call.SetCommand(call.Fill(*given.alarm));
}

}  // namespace

// ---- What a member may need

HRESULT LxiOption(Call& call) {
    if (static_cast<Mervon&>(call.Root()).LxiOptionPresent()) return S_OK;
    return call.Errors().ReportError(Message::ModelNotSupported,
                                     {"Option QZT required for LXI functionality"});
}

HRESULT ConfigurableEvent(Call& call) {
    if (const HRESULT hr = LxiOption(call); FAILED(hr)) return hr;
    if (call.Item().GetRepCapInstanceName().starts_with("LAN")) return S_OK;
    const bool isMethod = call.member.kind == Kind::Method;
    return call.Errors().ReportError(kEventMethodNotSupported,
                                     {isMethod ? call.member.name : call.member.name.substr(4)});
}

HRESULT NetworkSource(Call& call) {
    if (const HRESULT hr = LxiOption(call); FAILED(hr)) return hr;
    const std::string name = call.In<std::string>(0);
    if (!IsOnWiredBus(name)) return S_OK;
    return call.Errors().ReportInvalidValueError(call.member.name, kNoWiredBus, name);
}

// ---- Collections

HRESULT AddItem(Call& call) {
    const std::string name = call.In<std::string>(0);
    call.QuotedText(0, name);  // ends the call for a name that no command may hold, while simulating too
    if (IsReserved(name) || FindAdded(call, name)) return call.Errors().ReportError(kLxiEventSourceExists);
    const HRESULT hr = SendCommand(call);
    if (SUCCEEDED(hr)) call.Root().AddItem(*call.member.items, {name, 0});
    return hr;
}

HRESULT RemoveItem(Call& call) {
    const std::string name = call.Root().GetPhysicalName(call.In<std::string>(0));
    if (IsReserved(name)) return call.Errors().ReportError(kLxiCantRemoveReservedRepeatedCapability);
    if (!call.Simulating()) {
        // The instrument knows no virtual names.
        call.SetCommand(Format(*call.member.command.FindModelEntry(call.Family()), call.QuotedText(0, name)));
        if (const HRESULT hr = call.Send(); FAILED(hr)) return hr;
    }
    CRepCap* item = FindAdded(call, name);
    if (!item) return call.Errors().ReportError(kLxiEventSourceDoesNotExist);
    call.Root().RemoveItem(*call.member.items, item);
    return S_OK;
}

HRESULT RemoveAddedItems(Call& call) {
    const HRESULT hr = SendCommand(call);
    if (SUCCEEDED(hr))
        for (CRepCap* item : AddedItems(call)) call.Root().RemoveItem(*call.member.items, item);
    return hr;
}

HRESULT DisableAllAlarms(Call& call) {
    HRESULT hr = SendCommand(call);
    if (FAILED(hr)) return hr;
    for (CRepCap* item : call.Root().Items(*call.member.items)) {
        ComPtr<IMervonTriggerAlarm> alarm;
        item->QueryInterface(IMervonTriggerAlarm::Iid, alarm.OutVoid());
        hr = alarm->put_Enabled(VARIANT_FALSE);
    }
    return hr;
}

// ---- Items

HRESULT ConfigureItem(Call& call, const CallInTurnConstants& given) {
    return call.Simulating() ? CallInTurn(call, given) : call.Send();
}

HRESULT QueryStatusEventEnabled(Call& call) {
    std::string reply;
    const HRESULT hr = call.IO().InstrQuery(call.Command(), &reply, 32);
    call.Out<double>(1) = ParseReal(Fields(Unquoted(reply), 1)[0]).value_or(0);
    return hr;
}

HRESULT QueryDateTime(Call& call, const QueryDateTimeConstants& given) {
    if (call.Simulating()) {
        call.Answer(0, {given.simulatedDate});
        call.Answer(1, {given.simulatedTime});
        return S_OK;
    }
    std::string reply;
    const HRESULT hr = call.IO().InstrQuery(call.Command(), &reply, 255);
    const std::vector<std::string> fields = Fields(Unquoted(reply), 2, " ");
    for (size_t i : {0, 1}) call.Answer(i, {fields[i]});
    return hr;
}

HRESULT QueryBySource(Call& call, const SourceTexts& given) {
    ChooseText(call, given);
    return QueryValue(call);
}

HRESULT WriteBySource(Call& call, const SourceTexts& given) {
    ChooseText(call, given);
    return WriteValue(call);
}

// ---- Event log, clock and trigger

HRESULT ClearEventLog(Call& call) {
    const HRESULT hr = SendCommand(call);
    if (SUCCEEDED(hr)) static_cast<Mervon&>(call.Root()).NoteEventLogCleared();
    return hr;
}

HRESULT QuerySystemTime(Call& call, const ClockQueries& given) {
    double &seconds = call.Out<double>(0), &fraction = call.Out<double>(1);
    if (call.Simulating()) {
        seconds = fraction = 0;
        return S_OK;
    }
    const HRESULT hr = call.IO().InstrQuery(given.seconds, &seconds);
    return SUCCEEDED(hr) ? call.IO().InstrQuery(given.fraction, &fraction) : hr;
}

HRESULT QueryMeasurementTime(Call& call) {
    std::array<double, 5> times{};
    if (!call.Simulating()) {
        int32_t count = 0;
        const CDriverIOManager::ExchangeScope exchange(call.IO());
        HRESULT hr = call.SendQuery();
        if (SUCCEEDED(hr)) hr = call.IO().FormattedReadList(std::span<double>(times), &count, ",");
        if (FAILED(hr)) return hr;
        if (count < std::ssize(times)) return call.Errors().ReportError(Message::UnexpectedResponse);
    }
    for (size_t i = 0; i < times.size(); ++i) call.Out<double>(i) = times[i];
    return S_OK;
}

/// As the clock's master or as its slave.
HRESULT QuerySynchronized(Call& call) {
    std::string state;
    const HRESULT hr = call.IO().InstrQuery(call.Command(), &state, 16);
    state = UpperCase(state);
    call.Out<VARIANT_BOOL>(0) = VariantBool(state == "MAST" || state == "SLAV");
    return hr;
}

HRESULT SelectTriggerSource(Call& call, const TriggerSourceTexts& given) {
    const std::string source = call.QuotedText(0, UpperCase(Trim(call.In<std::string>(0))));
    if (source.starts_with("LXI"))
        return call.Errors().ReportInvalidValueError(call.member.name, kNoWiredBus, call.In<std::string>(0));
    return call.Send(Format(source.starts_with("ALARM") ? given.alarm : given.event, source));
}

}  // namespace mervon
