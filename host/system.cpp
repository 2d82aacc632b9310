#include <array>

#include "framework/support/buffers.h"
#include "framework/transport/visa_provider.h"
#include "host/mervon.h"

namespace mervon {

namespace {

/// What the client left in an array that goes in and out is freed.
void Clear(SAFEARRAY** array) {
    SafeArrayDestroy(std::exchange(*array, nullptr));
}

void RemoveQuotes(BSTR& text) {
    std::u16string rest(TextOf(text));
    std::erase(rest, u'"');
    SysFreeString(std::exchange(text, Bstr(rest).Detach()));
}

// Modes of the GPIB remote-enable line
constexpr int32_t kDeassertAndGoToLocal = 2, kAssert = 1, kAssertAndLockOut = 4;

/// A bus without the line has nobody to lock out.
HRESULT ControlRemoteEnable(IGpib& gpib, int32_t mode) {
    const HRESULT hr = gpib.ControlREN(mode);
    if (FAILED(hr)) SetErrorInfo(0, nullptr);  // the bus's own text is never reported
    return hr == VISA_E_NOT_SUPPORTED ? S_OK : hr;
}

/// Most instruments give an image of their screen only by way of a file of their own.
struct ScreenFile {
    std::string_view store, read, remove;
};
constexpr ScreenFile kPngFile{"MMEM:STOR:SCR 'D:\\SCREEN.PNG'", "MMEM:DATA? 'D:\\SCREEN.PNG'",
                              "MMEM:DEL 'D:\\SCREEN.PNG'"};
constexpr ScreenFile kGifFile{"MMEM:STOR:SCR 'C:\\SCREEN.GIF'", "MMEM:DATA? 'C:\\SCREEN.GIF'",
                              "MMEM:DEL 'C:\\SCREEN.GIF'"};

}  // namespace

// ---- Front panel

HRESULT Mervon::FindGpib(std::string_view refusal, ComPtr<IGpib>& gpib) {
    const ComPtr<IVisaSession> session = Provider().Session();
    if (!session) return Errors().ReportError(Message::NotInitialized);
    gpib = session.As<IGpib>();
    return gpib ? S_OK : Errors().ReportError(Message::MethodNotSupported, {refusal});
}

HRESULT Mervon::DisableLocalControls() {
    if (flags.Simulate) return S_OK;
    ComPtr<IGpib> gpib;
    HRESULT hr = FindGpib("DisableLocalControls, Interface not supported, GPIB only", gpib);
    if (FAILED(hr)) return hr;
    hr = ControlRemoteEnable(*gpib.Get(), kAssertAndLockOut);
    // The lockout takes effect on an instrument that is spoken to.
    if (SUCCEEDED(hr)) hr = IO().InstrWriteNoPoll("\n");
    return FAILED(hr) ? Errors().ReportError(Message::UnexpectedResponse) : hr;
}

HRESULT Mervon::EnableLocalControls() {
    if (flags.Simulate) return S_OK;
    ComPtr<IGpib> gpib;
    HRESULT hr = FindGpib("EnableLocalControls, Interface not supported, GPIB only", gpib);
    if (FAILED(hr)) return hr;
    ControlRemoteEnable(*gpib.Get(), kDeassertAndGoToLocal);
    hr = ControlRemoteEnable(*gpib.Get(), kAssert);
    return FAILED(hr) ? Errors().ReportError(Message::UnexpectedResponse) : hr;
}

// ---- Screen image

HRESULT Mervon::GetScreenImage(SAFEARRAY** image) {
    if (flags.Simulate) return S_OK;
    Clear(image);
    if (Family() == ZCU) return ReadScreenImage("HCOP:SDUM:DATA? GIF", image);

    const ScreenFile& file = Family() == TRB ? kPngFile : kGifFile;
    HRESULT hr = IO().InstrWrite(file.store);
    if (SUCCEEDED(hr)) hr = WaitAsClient(35000);
    if (FAILED(hr)) return hr;
    hr = ReadScreenImage(file.read, image);
    if (SUCCEEDED(hr)) return IO().InstrWriteNoPoll(file.remove);
    const PendingErrorScope whyUnread;
    IO().InstrWriteNoPoll(file.remove);
    return hr;
}

HRESULT Mervon::ReadScreenImage(std::string_view query, SAFEARRAY** image) {
    const CDriverIOManager::ExchangeScope exchange(IO());
    HRESULT hr = IO().InstrWriteNoPoll(query);
    if (SUCCEEDED(hr)) hr = AsClient<IMervonSystem>()->put_TimeoutMilliseconds(50000);
    return SUCCEEDED(hr) ? IO().FormattedReadIEEEBlock(VT_UI1, image, true, true) : hr;
}

// ---- Instrument state

HRESULT Mervon::GetState(SAFEARRAY** state) {
    if (flags.Simulate) return S_OK;
    Clear(state);
    {
        const CDriverIOManager::ExchangeScope exchange(IO());
        HRESULT hr = IO().InstrWriteNoPoll("*LRN?");
        if (FAILED(hr)) return hr;
        if (Family() == JWN) return IO().FormattedReadIEEEBlock(VT_UI1, state, true, true);
        hr = IO().InstrReadReply(state, 50000);
        if (FAILED(hr)) return hr;
    }
    return WaitAsClient(35000);
}

HRESULT Mervon::PutState(SAFEARRAY** state) {
    if (flags.Simulate) return S_OK;
    const CDriverIOManager::ExchangeScope exchange(IO());
    ForgetMode();
    const HRESULT hr = IO().InstrWriteNoPoll(state ? *state : nullptr, -1);
    return SUCCEEDED(hr) ? WaitAsClient(35000) : hr;
}

HRESULT Mervon::QuerySerialNumber(BSTR* number) {
    *number = Bstr(serialNumber).Detach();
    return S_OK;
}

// ---- Mode catalog

HRESULT Mervon::GetInstrPersonalityNames(SAFEARRAY** names) {
    if (flags.Simulate) {
        const std::array<std::string, 4> simulated{"SA 1", "PNOISE 14", "BASIC 8", "WCDMA 9"};
        *names = ArrayOfTexts(simulated).Detach().parray;
        return S_OK;
    }
    const CDriverIOManager::ExchangeScope exchange(IO());
    HRESULT hr = IO().InstrPrintCommandNoPoll();
    if (SUCCEEDED(hr)) hr = IO().FormattedReadList(VT_BSTR, ",", names);
    if (FAILED(hr)) return hr;

    // The instrument puts its quotes around the whole list.
    const std::span<BSTR> entries = Elements<BSTR>(*names);
    if (entries.empty()) return hr;
    RemoveQuotes(entries.front());
    RemoveQuotes(entries.back());
    if (entries.size() > 1 || SysStringLen(entries.front()) > 0) return hr;
    Clear(names);
    *names = ArrayOfTexts({}).Detach().parray;
    return hr;
}

}  // namespace mervon
