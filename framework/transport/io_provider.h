#pragma once

#include <atomic>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <thread>

#include "framework/support/errors.h"
#include "mervon/error.h"
#include "mervon/owned.h"
#include "mervon/visa.h"

namespace mervon {

/// As a time-out argument: the session's own stays in force.
inline constexpr int32_t kKeepTimeout = -2;

/// What a transfer that timed out fails with, whatever the session calls it.
inline constexpr HRESULT E_IO_TIMEOUT = HResult(0x80040604);

/// Transfers with the instrument. The primitives, named Do..., pass one call on to the session. `Run` makes
/// an operation of one or more: it gives them a time-out of their own, asks for the instrument's status
/// afterwards when the client wants that, and turns a failure into the driver's I/O error.
class CDriverIOProvider {
public:
    explicit CDriverIOProvider(const std::atomic<bool>& queryInstrumentStatus)
        : queryInstrumentStatus_(queryInstrumentStatus) {}

    /// `errors` reports what goes wrong. Without `poll` the instrument's status is not asked for.
    template <class Step>
    HRESULT Run(CErrorManager& errors, int32_t timeout, bool poll, Step&& step) {
        const ExchangeLock exchange(Session());
        const TimeoutScope scope(*this, timeout);
        timedOut_ = false;
        return Finish(errors, poll, step);
    }
    /// For register access, which knows no time-out.
    template <class Step>
    HRESULT RunRegister(CErrorManager& errors, Step&& step) {
        const ExchangeLock exchange(Session());
        return Finish(errors, true, step);
    }

    /// Does nothing unless the client wants the instrument's status asked for.
    HRESULT PollInstrumentErrors(CErrorManager& errors);
    /// Whether the last failure was a time-out.
    bool IsTimeout() const { return timedOut_; }
    ComPtr<IVisaSession> Session() const { return Get(&Objects::session); }

    // ---- Steps: primitives with what commands, replies and buffers need around them
    void SetReadTerminator(std::string_view terminator) { readTerminator_ = terminator; }
    void SetWriteTerminator(std::string_view terminator) { writeTerminator_ = terminator; }
    /// Ends the command with the write terminator unless it has one.
    HRESULT WriteString(std::string_view command) const;
    HRESULT ReadString(int32_t count, bool removeTerminator, std::string& reply) const;
    HRESULT Query(std::string_view command, std::string& reply) const;
    /// A reply without a number reads as 0, or as NoNumber() for a real.
    HRESULT QueryNumber(std::string_view command, int32_t& result) const;
    HRESULT QueryNumber(std::string_view command, double& result) const;
    /// A count of -1 writes the whole array. The session sees only what it can write.
    HRESULT WriteSafeArray(SAFEARRAY* bytes, int32_t count, int32_t& written) const;
    HRESULT WriteBuffer(std::span<const uint8_t> buffer, int32_t* written) const;
    HRESULT ReadSafeArray(SAFEARRAY** bytes, int32_t count) const;
    HRESULT ReadBuffer(std::span<uint8_t> buffer, int32_t* actual) const;
    /// Up to the line feed that ends the reply; one inside a binary block does not.
    HRESULT ReadReply(SAFEARRAY** bytes) const;

    // ---- Primitives
    HRESULT DoRead(int32_t count, SAFEARRAY** bytes) const {
        return Call(&Objects::message, &IMessage::Read, count, bytes);
    }
    HRESULT DoReadString(int32_t count, std::string& reply) const;
    HRESULT DoWrite(SAFEARRAY* bytes, int32_t count, int32_t* written) const {
        return Call(&Objects::message, &IMessage::Write, bytes, count, written);
    }
    HRESULT DoWriteString(std::string_view text) const;
    /// Passes every exchange: it ends the wait of whoever is in one, and drops what was half sent or
    /// received.
    HRESULT DoDeviceClear() const;
    HRESULT DoReadSTB(int32_t* status) const;

    HRESULT DoSetIOTimeout(int32_t milliseconds) const {
        return Call(&Objects::session, &IVisaSession::put_Timeout, milliseconds);
    }
    HRESULT DoGetIOTimeout(int32_t* milliseconds) const {
        return Call(&Objects::session, &IVisaSession::get_Timeout, milliseconds);
    }
    HRESULT SetSendEndEnabled(bool enable) const {
        return Call(&Objects::message, &IMessage::put_SendEndEnabled, VariantBool(enable));
    }
    HRESULT GetSendEndEnabled(bool* enabled) const {
        return GetFlag(&Objects::message, &IMessage::get_SendEndEnabled, enabled);
    }
    HRESULT SetTerminationCharacter(uint8_t character) const {
        return Call(&Objects::message, &IMessage::put_TerminationCharacter, character);
    }
    HRESULT GetTerminationCharacter(uint8_t* character) const {
        return Call(&Objects::message, &IMessage::get_TerminationCharacter, character);
    }
    HRESULT SetTerminationCharacterEnabled(bool enable) const {
        return Call(&Objects::message, &IMessage::put_TerminationCharacterEnabled, VariantBool(enable));
    }
    HRESULT GetTerminationCharacterEnabled(bool* enabled) const {
        return GetFlag(&Objects::message, &IMessage::get_TerminationCharacterEnabled, enabled);
    }
    HRESULT SetInstrumentBigEndian(bool bigEndian) const {
        return Call(&Objects::formatted, &IFormattedIO488::put_InstrumentBigEndian, VariantBool(bigEndian));
    }
    HRESULT GetInstrumentBigEndian(bool* bigEndian) const {
        return GetFlag(&Objects::formatted, &IFormattedIO488::get_InstrumentBigEndian, bigEndian);
    }

    // Lists and blocks are written from one-dimensional arrays. `type` is the VARTYPE of the elements as they
    // are sent or read; VT_VARIANT leaves them as they are.
    HRESULT DoFormattedWriteString(std::string_view text, bool flushAndEnd) const;
    HRESULT DoFormattedWriteNumber(const VARIANT& value, VARTYPE type, bool flushAndEnd) const;
    HRESULT DoFormattedWriteList(const VARIANT& values, VARTYPE type, std::string_view separator,
                                 bool flushAndEnd) const;
    HRESULT DoFormattedWriteIEEEBlock(std::string_view command, const VARIANT& data, bool flushAndEnd) const;
    HRESULT DoFormattedReadString(std::string& reply) const;
    HRESULT DoFormattedReadNumber(VARTYPE type, bool flushToEnd, VARIANT* value) const;
    HRESULT DoFormattedReadList(VARTYPE type, std::string_view separator, VARIANT* values) const;
    HRESULT DoFormattedReadIEEEBlock(VARTYPE type, bool seekToBlock, bool flushToEnd, VARIANT* data) const;
    HRESULT DoFormattedFlushWrite(bool sendEnd) const {
        unfinishedBy_ = std::thread::id();
        return Call(&Objects::formatted, &IFormattedIO488::FlushWrite, VariantBool(sendEnd));
    }
    HRESULT DoFormattedFlushRead() const { return Call(&Objects::formatted, &IFormattedIO488::FlushRead); }
    HRESULT DoFormattedSetBufferSize(int32_t mask, int32_t size) const {
        const bool one = mask == VISA_BUFFER_READ || mask == VISA_BUFFER_WRITE;
        return Call(&Objects::formatted, &IFormattedIO488::SetBufferSize,
                    one ? static_cast<VisaBuffer>(mask) : VISA_BUFFER_BOTH, size);
    }
    /// `access` is one of the twelve functions of IRegister.
    template <class... P, class... A>
    HRESULT DoRegister(HRESULT (IRegister::*access)(P...), A... arguments) const {
        return Call(&Objects::registers, access, arguments...);
    }

protected:
    /// The last is released first.
    struct Objects {
        ComPtr<IRegister> registers;
        ComPtr<IMessage> message;
        ComPtr<IVisaSession> session;
        ComPtr<IFormattedIO488> formatted;
    };

    template <class Object>
    ComPtr<Object> Get(ComPtr<Object> Objects::*which) const {
        const std::lock_guard guard(lock_);
        return objects_.*which;
    }
    void Replace(Objects objects) {
        const std::lock_guard guard(lock_);
        std::swap(objects_, objects);
    }

private:
    class TimeoutScope {
    public:
        TimeoutScope(const CDriverIOProvider& io, int32_t timeout)
            : io_(io), changed_(timeout > kKeepTimeout && SUCCEEDED(io.DoGetIOTimeout(&previous_))) {
            if (changed_) io_.DoSetIOTimeout(timeout);
        }
        ~TimeoutScope() {
            if (changed_) io_.DoSetIOTimeout(previous_);
        }
        TimeoutScope(const TimeoutScope&) = delete;

    private:
        const CDriverIOProvider& io_;
        int32_t previous_ = 0;
        const bool changed_;
    };

    template <class Step>
    HRESULT Finish(CErrorManager& errors, bool poll, Step& step) {
        HRESULT hr;
        try {
            hr = step();
        } catch (...) {
            DoDeviceClear();
            throw;
        }
        if (FAILED(hr)) return MapIOError(errors, hr);
        return poll ? PollInstrumentErrors(errors) : hr;
    }
    HRESULT MapIOError(CErrorManager& errors, HRESULT failure);
    HRESULT CheckInstrumentStatus() const;
    void RemoveTerminator(std::string& reply) const;

    template <class Object, class Interface, class... P, class... A>
    HRESULT Call(ComPtr<Object> Objects::*which, HRESULT (Interface::*method)(P...), A... arguments) const {
        const ComPtr<Object> object = Get(which);
        return object ? OwnCode((object.Get()->*method)(arguments...)) : FailWithoutObject();
    }
    template <class... P, class... A>
    HRESULT WriteFormatted(HRESULT (IFormattedIO488::*write)(P...), bool flushAndEnd, A... arguments) const {
        unfinishedBy_ = flushAndEnd ? std::thread::id() : std::this_thread::get_id();
        return Call(&Objects::formatted, write, arguments..., VariantBool(flushAndEnd));
    }
    template <class Reply>
    HRESULT ReadWith(HRESULT (*read)(IMessage&, Reply&), Reply& reply) const {
        const ComPtr<IMessage> message = Get(&Objects::message);
        return message ? OwnCode(read(*message.Get(), reply)) : FailWithoutObject();
    }
    static HRESULT OwnCode(HRESULT hr) { return hr == VISA_E_TIMEOUT ? E_IO_TIMEOUT : hr; }
    template <class Object>
    HRESULT GetFlag(ComPtr<Object> Objects::*which, HRESULT (Object::*getter)(VARIANT_BOOL*),
                    bool* flag) const {
        if (!flag) return E_POINTER;
        VARIANT_BOOL value = VARIANT_FALSE;
        const HRESULT hr = Call(which, getter, &value);
        if (SUCCEEDED(hr)) *flag = value != VARIANT_FALSE;
        return hr;
    }
    HRESULT FailWithoutObject() const;

    const std::atomic<bool>& queryInstrumentStatus_;
    std::atomic<bool> timedOut_ = false;
    /// The thread that has left the beginning of a message with the formatted I/O.
    mutable std::atomic<std::thread::id> unfinishedBy_;
    std::string readTerminator_ = "\n", writeTerminator_ = "\n";

    // An item may wait for its data on one thread while another closes the session.
    mutable std::mutex lock_;
    Objects objects_;
};

}  // namespace mervon
