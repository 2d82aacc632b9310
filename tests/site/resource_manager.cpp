// A site's own resource manager: it lets the drivers reach analyzers over GPIB, USB, a serial line and so on.
// To make yours, copy this file and call your adapter's library where it calls that of adapter.h. Build it as
// a shared library against the headers in mervon/ and libMervonPlatform.so, and register it:
//
//     mervon-register libSiteResourceManager.so
//
// Programs then open "GPIB0::18::INSTR" as they open a socket. mervon/visa.h says what a session must do.

#include <mutex>

#include "adapter.h"
#include "mervon/object.h"
#include "mervon/registration.h"
#include "mervon/visa.h"

using namespace mervon;

namespace {

/// Runs calls of the adapter's library. What they throw becomes a code, and a text for the driver's error.
template <class Calls>
HRESULT Try(Calls calls) {
    return Guarded([&] {
        try {
            calls();
            return S_OK;
        } catch (const adapter::Error& error) {
            if (error.cause == adapter::Error::kTimeout) return Fail(VISA_E_TIMEOUT, error.what());
            if (error.cause == adapter::Error::kNotSupported) return Fail(VISA_E_NOT_SUPPORTED, error.what());
            return Fail(E_FAIL, error.what());
        }
    });
}

// ---- Sessions ---------------------------------------------------------------------------------------

/// Messages to one instrument and its answers: all that the drivers need. `More` is what a bus has besides.
template <class... More>
class Session : public ComObject<IVisaSession, IMessage, More...> {
public:
    Session(std::shared_ptr<adapter::Device> device, VisaInterfaceType type)
        : device_(std::move(device)), type_(type) {}

    HRESULT Write(SAFEARRAY* bytes, int32_t count, int32_t* written) override {
        return Exchange([&] { *written = Send({Elements<char>(bytes).data(), static_cast<size_t>(count)}); });
    }
    HRESULT WriteString(BSTR text, int32_t* written) override {
        return Exchange([&] { *written = Send(Utf8(text)); });
    }
    HRESULT Read(int32_t count, SAFEARRAY** bytes) override {
        return Receive(count, [&](const std::string& received) {
            *bytes = NewArray(VT_UI1, received.size()).Detach().parray;
            received.copy(Elements<char>(*bytes).data(), received.size());
        });
    }
    HRESULT ReadString(int32_t count, BSTR* text) override {
        return Receive(count, [&](const std::string& received) { *text = Bstr(received).Detach(); });
    }
    HRESULT ReadSTB(int16_t* status) override {
        return Exchange([&] { *status = device_->SerialPoll(); });
    }

    // These two never wait for the lock: they end the wait of the thread that holds it. So Abort works.
    HRESULT Clear() override {
        return Try([&] { device_->Clear(); });
    }
    HRESULT Close() override {
        closed_ = true;
        // A clear would also drop commands that the instrument has not run yet: only when somebody waits.
        const std::unique_lock idle(exchange_, std::try_to_lock);
        return idle ? S_OK : Clear();
    }

    // With these the drivers keep other threads from getting between a query and its answer.
    HRESULT LockExchange() override {
        return Try([&] { exchange_.lock(); });
    }
    HRESULT UnlockExchange() override {
        return Try([&] { exchange_.unlock(); });
    }

    HRESULT get_HardwareInterfaceType(int16_t* type) override { return Copy(type_, *type); }
    HRESULT get_ResourceClass(BSTR* name) override {
        return Exchange([&] { *name = Bstr(device_->ResourceClass()).Detach(); });
    }
    HRESULT get_Timeout(int32_t* milliseconds) override { return Copy(timeout_, *milliseconds); }
    HRESULT put_Timeout(int32_t milliseconds) override { return Copy(milliseconds, timeout_); }
    HRESULT get_TerminationCharacter(uint8_t* character) override { return Copy(terminator_, *character); }
    HRESULT put_TerminationCharacter(uint8_t character) override { return Copy(character, terminator_); }
    HRESULT get_TerminationCharacterEnabled(VARIANT_BOOL* on) override { return Copy(terminatorOn_, *on); }
    HRESULT put_TerminationCharacterEnabled(VARIANT_BOOL on) override { return Copy(on, terminatorOn_); }
    HRESULT get_SendEndEnabled(VARIANT_BOOL* on) override { return Copy(sendEnd_, *on); }
    HRESULT put_SendEndEnabled(VARIANT_BOOL on) override { return Copy(on, sendEnd_); }

protected:
    /// Waits until no other thread is in an exchange with the instrument.
    template <class Calls>
    HRESULT Exchange(Calls calls) {
        const std::lock_guard lock(exchange_);
        return closed_ ? Fail(E_FAIL, "The instrument session is closed") : Try(calls);
    }

    const std::shared_ptr<adapter::Device> device_;

private:
    template <class T>
    HRESULT Copy(const T& from, T& to) {
        return Exchange([&] { to = from; });
    }
    int32_t Send(std::string_view bytes) {
        return static_cast<int32_t>(device_->Write(bytes, sendEnd_, timeout_));
    }
    template <class Deliver>
    HRESULT Receive(int32_t count, Deliver deliver) {
        adapter::Piece piece;
        const HRESULT hr = Exchange([&] {
            const auto last = terminatorOn_ ? std::optional<char>(terminator_) : std::nullopt;
            piece = device_->Read(count, last, timeout_);
            deliver(piece.bytes);
        });
        // Without S_FALSE the drivers would take a short piece for the end of the answer.
        return SUCCEEDED(hr) && piece.cutShort ? S_FALSE : hr;
    }

    const int16_t type_;
    std::recursive_mutex exchange_;
    std::atomic<bool> closed_ = false;

    // For a serial line or a socket the drivers set the last three themselves; other buses keep theirs.
    int32_t timeout_ = device_->GetSetup().timeout;
    uint8_t terminator_ = device_->GetSetup().terminator;
    VARIANT_BOOL terminatorOn_ = VariantBool(device_->GetSetup().terminatorOn);
    VARIANT_BOOL sendEnd_ = VariantBool(device_->GetSetup().sendEnd);
};

/// GPIB has the remote-enable line, with which the drivers lock the front panel.
class GpibSession final : public Session<IGpib> {
public:
    using Session::Session;

    HRESULT ControlREN(int32_t mode) override {
        return Exchange([&] { device_->RemoteEnable(mode); });
    }
};

/// An instrument in a frame has registers. No analyzer needs them: most sites leave this class out.
class RegisterSession final : public Session<IRegister> {
public:
    using Session::Session;

    HRESULT In8(int16_t space, int32_t at, uint8_t* value) override { return In(space, at, value, 1); }
    HRESULT In16(int16_t space, int32_t at, int16_t* value) override { return In(space, at, value, 1); }
    HRESULT In32(int16_t space, int32_t at, int32_t* value) override { return In(space, at, value, 1); }
    HRESULT Out8(int16_t space, int32_t at, uint8_t value) override { return Out(space, at, &value, 1); }
    HRESULT Out16(int16_t space, int32_t at, int16_t value) override { return Out(space, at, &value, 1); }
    HRESULT Out32(int16_t space, int32_t at, int32_t value) override { return Out(space, at, &value, 1); }

    HRESULT MoveIn8(int16_t space, int32_t at, int32_t count, SAFEARRAY** data) override {
        return MoveIn<uint8_t>(space, at, count, VT_UI1, data);
    }
    HRESULT MoveIn16(int16_t space, int32_t at, int32_t count, SAFEARRAY** data) override {
        return MoveIn<int16_t>(space, at, count, VT_I2, data);
    }
    HRESULT MoveIn32(int16_t space, int32_t at, int32_t count, SAFEARRAY** data) override {
        return MoveIn<int32_t>(space, at, count, VT_I4, data);
    }
    HRESULT MoveOut8(int16_t space, int32_t at, int32_t count, SAFEARRAY* data) override {
        return Out(space, at, Elements<uint8_t>(data).data(), count);
    }
    HRESULT MoveOut16(int16_t space, int32_t at, int32_t count, SAFEARRAY* data) override {
        return Out(space, at, Elements<int16_t>(data).data(), count);
    }
    HRESULT MoveOut32(int16_t space, int32_t at, int32_t count, SAFEARRAY* data) override {
        return Out(space, at, Elements<int32_t>(data).data(), count);
    }

private:
    template <class T>
    HRESULT In(int16_t space, int32_t at, T* values, size_t count) {
        const auto bytes = std::as_writable_bytes(std::span(values, count));
        return Exchange([&] { device_->Peek(space, at, sizeof(T), bytes); });
    }
    template <class T>
    HRESULT Out(int16_t space, int32_t at, const T* values, size_t count) {
        const auto bytes = std::as_bytes(std::span(values, count));
        return Exchange([&] { device_->Poke(space, at, sizeof(T), bytes); });
    }
    template <class T>
    HRESULT MoveIn(int16_t space, int32_t at, int32_t count, VARTYPE type, SAFEARRAY** data) {
        return Guarded([&] {
            Variant array = NewArray(type, count);
            const HRESULT hr = In(space, at, Elements<T>(array.Get().parray).data(), count);
            if (SUCCEEDED(hr)) *data = array.Detach().parray;
            return hr;
        });
    }
};

/// The caller gets the one reference.
IMessage* NewSession(const std::shared_ptr<adapter::Device>& device) {
    switch (device->OnBus()) {
        case adapter::Bus::Gpib: return new GpibSession(device, VISA_INTERFACE_GPIB);
        case adapter::Bus::Serial: return new Session<>(device, VISA_INTERFACE_SERIAL);
        case adapter::Bus::Lan: return new Session<>(device, VISA_INTERFACE_TCPIP);
        case adapter::Bus::Usb: return new Session<>(device, VISA_INTERFACE_USB);
        case adapter::Bus::Vxi: return new RegisterSession(device, VISA_INTERFACE_VXI);
        case adapter::Bus::GpibVxi: return new RegisterSession(device, VISA_INTERFACE_GPIB_VXI);
        case adapter::Bus::Pxi: return new RegisterSession(device, VISA_INTERFACE_PXI);
    }
    throw std::logic_error("The adapter has a bus that this module does not know");
}

// ---- The module -------------------------------------------------------------------------------------

class ResourceManager final : public ComObject<IResourceManager> {
public:
    HRESULT Open(BSTR resource, int32_t accessMode, int32_t openTimeout, BSTR options,
                 IVisaSession** session) override {
        *session = nullptr;
        HRESULT hr = Try([&] {
            if (const auto device = adapter::Open(Utf8(resource))) *session = NewSession(device);
        });
        if (FAILED(hr) || *session) return hr;

        // The drivers ask this manager alone, so it passes sockets on to the built-in one.
        ComPtr<IResourceManager> builtIn;
        hr = CreateInstance(CLSID_ResourceManager, builtIn);
        return FAILED(hr) ? hr : builtIn->Open(resource, accessMode, openTimeout, options, session);
    }
};

class Factory final : public ComObject<IClassFactory> {
public:
    HRESULT CreateInstance(IUnknown* outer, const IID& iid, void** object) override {
        return outer ? CLASS_E_NOAGGREGATION : CreateObject<ResourceManager>(iid, object);
    }
    HRESULT LockServer(int32_t) override { return S_OK; }  // a module is never unloaded
};

}  // namespace

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT HRESULT DllGetClassObject(const CLSID& clsid, const IID& iid, void** object) {
    if (clsid != CLSID_GlobalResourceManager) return CLASS_E_CLASSNOTAVAILABLE;
    return CreateObject<Factory>(iid, object);
}

EXPORT HRESULT DllRegisterServer() {
    return RegisterClass(CLSID_GlobalResourceManager);
}

EXPORT HRESULT DllUnregisterServer() {
    return UnregisterClass(CLSID_GlobalResourceManager);
}
