#pragma once

#include <string_view>

#include "framework/transport/io_provider.h"

namespace mervon {

/// The session could not be opened: nothing answers under the resource name.
inline constexpr HRESULT E_IVI_RESOURCE_UNKNOWN = HResult(0x80047060);

/// The connection to the instrument. A host opens it and hands its objects to every personality, so that all
/// of them talk through one session and share its settings.
class CVisaComIOProvider : public CDriverIOProvider {
public:
    using CDriverIOProvider::CDriverIOProvider;

    /// Closes what was open, then opens the resource. A failure leaves nothing open.
    HRESULT Initialize(std::string_view resource);
    HRESULT AdoptVisaComObjects(IVisaSession* session, IMessage* message, IFormattedIO488* formatted);
    /// Lets go of the session; it ends when the last driver has.
    HRESULT Close();

    /// The kind of provider in the protocol between host and personality.
    static constexpr int32_t GetIOProviderType() { return 3; }
    /// 1 GPIB, 2 VXI, 3 GPIB-VXI, 4 serial, 6 TCP/IP instrument, 7 TCP/IP socket, 8 USB, 0 any other.
    HRESULT GetVisaInterfaceType(int32_t* type) const;

    /// How often the instrument has hung up; 0 on a session that does not tell.
    uint32_t HangUps() const {
        uint32_t count = 0;
        if (const auto session = Session().As<IReconnecting>()) session->get_HangUps(&count);
        return count;
    }

    // ---- For the hand-over: each adds a reference, and gives null when nothing is open
    HRESULT GetVisaSession(IVisaSession** session) const { return HandOut(&Objects::session, session); }
    HRESULT GetMessage(IMessage** message) const { return HandOut(&Objects::message, message); }
    HRESULT GetRegister(IRegister** registers) const { return HandOut(&Objects::registers, registers); }
    /// S_FALSE when nothing is open.
    HRESULT GetFormattedIO(IFormattedIO488** formatted) const {
        const HRESULT hr = HandOut(&Objects::formatted, formatted);
        return hr == S_OK && !*formatted ? S_FALSE : hr;
    }

private:
    template <class Object>
    HRESULT HandOut(ComPtr<Object> Objects::*which, Object** out) const {
        if (!out) return E_POINTER;
        *out = Get(which).Detach();
        return S_OK;
    }
};

}  // namespace mervon
