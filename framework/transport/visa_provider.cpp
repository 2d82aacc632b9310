#include "framework/transport/visa_provider.h"

#include "framework/support/format.h"

namespace mervon {

namespace {

constexpr int32_t kOpenTimeout = 2000;
constexpr uint8_t kLineFeed = 10;

constexpr int32_t kSerial = 4, kTcpipInstrument = 6, kTcpipSocket = 7, kUsb = 8;

/// The installation is at fault: the client learns which class to look after.
HRESULT FailWithoutClass(HRESULT hr, const CLSID& clsid, const IID& iid, std::string_view name) {
    constexpr std::string_view text =
        "Could not create instance of %s Component. Make sure it is installed properly.";
    SetPendingError(clsid, iid, Format(text, name));
    return hr;
}

/// A site may have registered a resource manager of its own for instruments that the built-in one cannot
/// reach. Where that one cannot be created the second class stands in, and no error is left to report.
HRESULT CreateResourceManager(ComPtr<IResourceManager>& manager) {
    if (SUCCEEDED(CreateInstance(CLSID_GlobalResourceManager, manager))) return S_OK;
    SetErrorInfo(0, nullptr);
    const HRESULT hr = CreateInstance(CLSID_ResourceManager, manager);
    if (SUCCEEDED(hr)) return hr;
    return FailWithoutClass(hr, CLSID_GlobalResourceManager, IResourceManager::Iid,
                            "VISA-COM Global Resource Manager");
}

HRESULT CreateFormattedIO(IMessage* message, ComPtr<IFormattedIO488>& formatted) {
    const HRESULT hr = CreateInstance(CLSID_FormattedIO488, formatted);
    if (SUCCEEDED(hr)) return formatted->putref_IO(message);
    return FailWithoutClass(hr, CLSID_FormattedIO488, IFormattedIO488::Iid, "VISA-COM FormattedIO488");
}

HRESULT InterfaceTypeOf(IVisaSession& session, int32_t& type) {
    int16_t hardware = 0;
    HRESULT hr = session.get_HardwareInterfaceType(&hardware);
    if (FAILED(hr)) return hr;
    if (hardware == VISA_INTERFACE_USB) type = kUsb;
    if (hardware >= VISA_INTERFACE_GPIB && hardware <= VISA_INTERFACE_SERIAL) type = hardware;
    if (hardware != VISA_INTERFACE_TCPIP) return hr;
    Bstr resourceClass;
    hr = session.get_ResourceClass(resourceClass.Out());
    if (SUCCEEDED(hr)) type = UpperCase(resourceClass.Utf8()) == "INSTR" ? kTcpipInstrument : kTcpipSocket;
    return hr;
}

/// Serial lines and sockets have no end-of-message signal of their own: a line feed stands for it.
HRESULT EndMessagesWithLineFeed(IMessage& message) {
    HRESULT hr = message.put_TerminationCharacter(kLineFeed);
    if (SUCCEEDED(hr)) hr = message.put_TerminationCharacterEnabled(VARIANT_TRUE);
    return SUCCEEDED(hr) ? message.put_SendEndEnabled(VARIANT_TRUE) : hr;
}

HRESULT PrepareMessages(IVisaSession& session, IMessage& message, std::string_view resource) {
    int32_t type = 0;
    const HRESULT hr = InterfaceTypeOf(session, type);
    if (FAILED(hr)) return hr;
    const bool namedSocket =
        type == kTcpipInstrument && UpperCase(resource).find("::SOCKET") != std::string::npos;
    return type == kSerial || type == kTcpipSocket || namedSocket ? EndMessagesWithLineFeed(message) : hr;
}

}  // namespace

HRESULT CVisaComIOProvider::Initialize(std::string_view resource) {
    Close();
    ComPtr<IResourceManager> manager;
    HRESULT hr = CreateResourceManager(manager);
    if (FAILED(hr)) return hr;

    Objects opened;
    hr = manager->Open(Bstr(resource).Get(), 0, kOpenTimeout, Bstr(u"").Get(), opened.session.Out());
    if (FAILED(hr)) return E_IVI_RESOURCE_UNKNOWN;
    hr = opened.session->QueryInterface(IMessage::Iid, opened.message.OutVoid());
    if (SUCCEEDED(hr)) hr = CreateFormattedIO(opened.message.Get(), opened.formatted);
    if (SUCCEEDED(hr)) hr = PrepareMessages(*opened.session.Get(), *opened.message.Get(), resource);
    if (FAILED(hr)) return hr == VISA_E_TIMEOUT ? E_IO_TIMEOUT : hr;
    opened.registers = opened.session.As<IRegister>();
    Replace(std::move(opened));
    return S_OK;
}

HRESULT CVisaComIOProvider::AdoptVisaComObjects(IVisaSession* session, IMessage* message,
                                                IFormattedIO488* formatted) {
    if (!session || !message || !formatted) return E_INVALIDARG;
    Replace({ComPtr(session).As<IRegister>(), message, session, formatted});
    return S_OK;
}

HRESULT CVisaComIOProvider::Close() {
    Replace({});
    return S_OK;
}

HRESULT CVisaComIOProvider::GetVisaInterfaceType(int32_t* type) const {
    if (!type) return E_POINTER;
    *type = 0;
    const ComPtr<IVisaSession> session = Session();
    return session ? InterfaceTypeOf(*session.Get(), *type) : E_FAIL;
}

}  // namespace mervon
