#include <algorithm>

#include "framework/support/buffers.h"
#include "framework/transport/visa_provider.h"
#include "host/mervon.h"
#include "host/messages.h"
#include "records/host.h"

namespace mervon {

namespace {

constexpr int32_t kShortestTimeout = 100;

}  // namespace

/// Closing the connection first ends the wait of every thread that is still in a personality's member.
HRESULT Mervon::Close() {
    saSelection_.End();
    if (const ComPtr<IVisaSession> session = Provider().Session()) session->Close();
    return CPersonalityHost::Close();
}

HRESULT Mervon::CheckInstrumentOptions() {
    const bool needsOption = Model() == "R5372W";
    lxiOptionPresent_ = Family() == TRB;
    if (flags.Simulate || !(needsOption || lxiOptionPresent_)) return S_OK;

    std::string options;
    const HRESULT hr = IO().InstrQuery("*OPT?", &options, 256);
    options = UpperCase(options);
    const auto has = [&](std::string_view option) { return options.find(option) != std::string::npos; };
    lxiOptionPresent_ = lxiOptionPresent_ && has("QZT");
    if (needsOption && !has("W57") && !has("W58"))
        return Errors().ReportError(Message::IoGeneral,
                                    {"Missing option: R5372W requires option W57 or W58"});
    return hr;
}

/// Traces by their number; limit lines come last.
HRESULT Mervon::GetRepCapNames(const ItemClassRecord& itemClass, std::vector<ItemName>& names) {
    if (&itemClass != &IviSpecAnTraceClass) return S_OK;
    if (!IsCurrentModelInFamily(JWN | HVK)) names.push_back({"Trace4", 4});
    if (IsCurrentModelInFamily(TRB)) names.insert(names.end(), {{"Trace5", 5}, {"Trace6", 6}});
    names.insert(names.end(), {{"LimitLine1", 1}, {"LimitLine2", 2}});
    return S_OK;
}

// ---- For the C interface

IUnknown* Mervon::FindOwnInterface(const IID& iid) {
    return iid == IClearings::Iid ? &clearings_ : CPersonalityHost::FindOwnInterface(iid);
}

uint32_t Mervon::Clearings::TimesCleared(const IID& source) {
    return source == IIviLxiSyncEventLog::Iid ? static_cast<Mervon&>(node_).eventLogClearings_.load() : 0;
}

// ---- Personalities

HRESULT Mervon::CheckModelHas(std::string_view personality) {
    if (personality != "SA" || !IsCurrentModelInFamily(ZCU)) return S_OK;
    return Errors().ReportError(Message::ModelNotSupported, {"Personality_Select(\"SA\")"});
}

void Mervon::ForgetMode() {
    saSelection_.End();
    DeSelectAllPersonalities();
}

HRESULT Mervon::Personality_Select(BSTR name, IUnknown** personality) {
    const std::string wanted = ToUtf8(ClientText(name));
    const bool isSA = wanted == "SA";
    if (isSA && saSelection_.Holds()) {
        *personality = ComPtr(saPersonality_).Detach();
        return S_OK;
    }
    saSelection_.End();
    if (const HRESULT hr = CheckModelHas(wanted); FAILED(hr)) return hr;

    const CDriverIOManager::ExchangeScope exchange(IO());
    ComPtr<IUnknown> selected;
    if (const HRESULT hr = ActivatePersonality(wanted, selected.Out()); FAILED(hr)) return hr;
    const HRESULT hr = WaitAsClient(5000);
    if (FAILED(hr)) {
        DeSelectAllPersonalities();
        return hr;
    }
    if (isSA) {
        saPersonality_ = selected.Get();
        saSelection_.Begin(flags.Simulate);
    }
    *personality = selected.Detach();
    return hr;
}

HRESULT Mervon::Personality_GetPersonalityNames(SAFEARRAY** names) {
    *names = ArrayOfTexts(PersonalityNames()).Detach().parray;
    return S_OK;
}

// ---- Waiting and time-outs

HRESULT Mervon::WaitAsClient(int32_t maxTimeMilliseconds) {
    return AsClient<IMervonSystem>()->WaitForOperationComplete(maxTimeMilliseconds);
}

HRESULT Mervon::WaitForOperationComplete(int32_t maxTimeMilliseconds) {
    if (flags.Simulate) return S_OK;
    int32_t complete = 0;
    const int32_t timeout = std::max(maxTimeMilliseconds, kShortestTimeout);
    const CDriverIOManager::ExchangeScope exchange(IO());  // or the clear would hit the next thread's call
    const HRESULT hr = IO().InstrQuery("*OPC?", &complete, timeout, false);
    if (hr != E_MERVON_IO_TIMEOUT) return hr;
    IO().DeviceClear();
    return Errors().ReportError(kMaxTimeExceeded, {"WaitForOperationComplete"});
}

HRESULT Mervon::QueryTimeoutMilliseconds(int32_t* timeout) {
    return IO().GetIOTimeout(timeout);
}

HRESULT Mervon::ApplyTimeoutMilliseconds(int32_t timeout) {
    return IO().SetIOTimeout(std::max(timeout, kShortestTimeout));
}

HRESULT Mervon::get_DirectIO(IFormattedIO488** io) {
    if (flags.Simulate)
        return Errors().ReportError(Message::IoGeneral, {"Direct I/O not available while Simulating"});
    return Provider().GetFormattedIO(io);
}

}  // namespace mervon
