#include "platform/visa/visa_session.h"

#include <chrono>

#include "mervon/owned.h"
#include "mervon/text.h"
#include "platform/visa/reply_reader.h"
#include "platform/visa/transfer_error.h"
#include "platform/visa/visa_format.h"

namespace mervon {

namespace {

constexpr char kClosed[] = "The instrument session is closed";

std::string_view Bytes(SAFEARRAY* array) {
    VARTYPE type = VT_EMPTY;
    if (FAILED(SafeArrayGetVartype(array, &type)) || type != VT_UI1 || SafeArrayGetDim(array) != 1)
        throw TransferError(E_INVALIDARG, "The data is not a one-dimensional array of bytes");
    const auto elements = Elements<char>(array);
    return {elements.data(), elements.size()};
}

}  // namespace

template <class Body>
HRESULT SocketSession::Exchange(Body body) {
    return RunTransfer([&] {
        const std::lock_guard lock(exchange_);
        Settle();
        try {
            if (!closed_) return body();
        } catch (const TransferError&) {
            if (!closed_) throw;  // otherwise it was the closing that ended the transfer
        }
        throw TransferError(E_FAIL, kClosed);
    });
}

/// Does what a Clear or Close left to the thread that held the exchange.
void SocketSession::Settle() {
    if (!channel_.TakeInterrupt()) return;
    channel_.Clear();
    if (closed_) channel_.Disconnect();
}

/// Wakes the thread that waits for the instrument, without waiting for that thread. A message that it is
/// still putting together stays, or its second half would go out alone.
void SocketSession::Interrupt() {
    channel_.Interrupt();
    const std::unique_lock lock(exchange_, std::try_to_lock);
    if (!lock) return;
    channel_.unsent.clear();
    Settle();
}

HRESULT SocketSession::Clear() {
    if (closed_) return Fail(E_FAIL, kClosed);
    Interrupt();
    return S_OK;
}

HRESULT SocketSession::Close() {
    closed_ = true;
    Interrupt();
    return S_OK;
}

HRESULT SocketSession::LockExchange() {
    exchange_.lock();
    for (int ahead; locks_ == 0 && (ahead = seizers_) > 0;) {
        exchange_.unlock();
        seizers_.wait(ahead);
        exchange_.lock();
    }
    ++locks_;
    return S_OK;
}

/// A holder that was between two transfers, or that goes on with another, has to be woken again.
HRESULT SocketSession::SeizeExchange() {
    constexpr std::chrono::milliseconds kPatience(100);
    ++seizers_;
    do channel_.Interrupt();
    while (!exchange_.try_lock_until(std::chrono::system_clock::now() + kPatience));
    --seizers_;
    seizers_.notify_all();
    ++locks_;
    return S_OK;
}

HRESULT SocketSession::UnlockExchange() {
    --locks_;
    exchange_.unlock();
    return S_OK;
}

HRESULT SocketSession::get_HangUps(uint32_t* count) {
    return RunTransfer([&] { Place(count) = channel_.HangUps(); });
}

// ---- Settings ---------------------------------------------------------------------------------------

HRESULT SocketSession::get_Timeout(int32_t* milliseconds) {
    return Exchange([&] { Place(milliseconds) = channel_.timeout; });
}

HRESULT SocketSession::put_Timeout(int32_t milliseconds) {
    return Exchange([&] {
        if (milliseconds < -1)
            throw TransferError(E_INVALIDARG,
                                "A time-out is a number of milliseconds, or -1 to wait for ever");
        channel_.timeout = milliseconds;
    });
}

HRESULT SocketSession::get_HardwareInterfaceType(int16_t* type) {
    return Exchange([&] { Place(type) = VISA_INTERFACE_TCPIP; });
}

HRESULT SocketSession::get_ResourceClass(BSTR* name) {
    return Exchange([&] { Place(name) = Bstr(u"SOCKET").Detach(); });
}

HRESULT SocketSession::get_TerminationCharacter(uint8_t* character) {
    return Exchange([&] { Place(character) = static_cast<uint8_t>(channel_.inbox.scanner.terminator); });
}

HRESULT SocketSession::put_TerminationCharacter(uint8_t character) {
    return Exchange([&] { channel_.inbox.scanner.terminator = static_cast<char>(character); });
}

HRESULT SocketSession::get_TerminationCharacterEnabled(VARIANT_BOOL* enabled) {
    return Exchange([&] { Place(enabled) = VariantBool(terminatorEnabled_); });
}

HRESULT SocketSession::put_TerminationCharacterEnabled(VARIANT_BOOL enabled) {
    return Exchange([&] { terminatorEnabled_ = enabled; });
}

HRESULT SocketSession::get_SendEndEnabled(VARIANT_BOOL* enabled) {
    return Exchange([&] { Place(enabled) = VariantBool(sendEnd_); });
}

HRESULT SocketSession::put_SendEndEnabled(VARIANT_BOOL enabled) {
    return Exchange([&] { sendEnd_ = enabled; });
}

// ---- Transfers --------------------------------------------------------------------------------------

std::string SocketSession::Receive(int32_t count) {
    if (count < 0) throw TransferError(E_INVALIDARG, "The number of bytes to read is negative");
    const auto limit = static_cast<size_t>(count);
    return ReplyReader(channel_).AllOrNothing(
        [&](ReplyReader& reader) { return terminatorEnabled_ ? reader.Text(limit) : reader.Bytes(limit); });
}

HRESULT SocketSession::Read(int32_t count, SAFEARRAY** bytes) {
    return Exchange([&] {
        SAFEARRAY*& place = Place(bytes);
        place = ByteArray(Receive(count));
    });
}

HRESULT SocketSession::ReadString(int32_t count, BSTR* text) {
    return Exchange([&] {
        BSTR& place = Place(text);
        place = Bstr(Receive(count)).Detach();
    });
}

HRESULT SocketSession::Write(SAFEARRAY* bytes, int32_t count, int32_t* written) {
    return Exchange([&] {
        int32_t& place = Place(written);
        const std::string_view all = Bytes(bytes);
        if (count < 0 || static_cast<size_t>(count) > all.size())
            throw TransferError(E_INVALIDARG, "More bytes are to be written than the data holds");
        channel_.Send(std::string(all.substr(0, static_cast<size_t>(count))), sendEnd_);
        place = count;
    });
}

HRESULT SocketSession::WriteString(BSTR text, int32_t* written) {
    return Exchange([&] {
        int32_t& place = Place(written);
        const std::string bytes = Utf8(text);
        channel_.Send(bytes, sendEnd_);
        place = static_cast<int32_t>(bytes.size());
    });
}

/// A socket has no serial poll; the common query gives the same byte.
HRESULT SocketSession::ReadSTB(int16_t* status) {
    return Exchange([&] {
        int16_t& place = Place(status);
        channel_.Send("*STB?", true);
        const auto value = ParseWhole(ReplyReader(channel_).Text());
        if (!value) throw TransferError(E_FAIL, "The instrument's answer to *STB? is not a number");
        place = static_cast<int16_t>(*value);
    });
}

HRESULT SocketSession::Use(const std::function<void(Channel&)>& body) {
    return Exchange([&] { body(channel_); });
}

}  // namespace mervon
