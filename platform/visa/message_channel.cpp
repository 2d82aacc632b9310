#include "platform/visa/message_channel.h"

#include "mervon/text.h"
#include "mervon/visa.h"
#include "platform/visa/transfer_error.h"

namespace mervon {

MessageChannel::MessageChannel(std::string host, std::string port, int connectTimeout)
    : host_(std::move(host)), port_(std::move(port)), connectTimeout_(connectTimeout) {
    socket_.Connect(host_, port_, connectTimeout_);
}

void MessageChannel::BeginMessage() {
    DropAnswer();
    if (socket_.IsOpen() && socket_.HasNews()) Disconnect();
    if (!socket_.IsOpen()) Reconnect();
}

void MessageChannel::Transmit(std::string_view bytes, bool) {
    try {
        if (!socket_.Send(bytes, timeout)) TellHangUp();
    } catch (const TransferError&) {
        Disconnect();
        throw;
    }
}

Channel::Arrival MessageChannel::Receive(std::span<char> room, Want, std::optional<int> timeLeft) {
    if (hangUp_ == HangUp::Untold) TellHangUp();
    if (!socket_.IsOpen())
        throw TransferError(
            E_FAIL, "No answer can come: a device clear or an earlier failure has closed the connection");
    const size_t count = socket_.Receive(room, timeLeft.value_or(timeout), inbox.scanner.DataLeft() > 0);
    if (count == 0) TellHangUp();
    return {count};
}

void MessageChannel::DropAnswer() {
    if (MidMessage()) return;  // its beginning has done so
    while (inbox.scanner.InMessage() && !inbox.unread.empty()) inbox.Take();
    if (inbox.awaited > 0 || inbox.scanner.InMessage() || !Trim(inbox.unread).empty()) Disconnect();
    inbox.Clear();
}

void MessageChannel::Clear() {
    if (MidMessage()) Disconnect();
    DropAnswer();
}

void MessageChannel::Disconnect() {
    if (socket_.IsOpen() && socket_.HasEnded()) NoteHangUp();
    socket_.Close();
    inbox.Clear();
    ForgetMessage();
}

// ---- Hang-ups ---------------------------------------------------------------------------------------

void MessageChannel::Reconnect() {
    if (hangUp_ == HangUp::Untold) TellHangUp();
    try {
        socket_.Connect(host_, port_, connectTimeout_);
    } catch (const Interruption&) {
        throw;
    } catch (const TransferError& error) {
        if (hangUp_ == HangUp::Told) throw;
        TellHangUp(error.what());  // it went away while there was no connection to end
    }
    hangUp_ = HangUp::None;
}

void MessageChannel::NoteHangUp() {
    socket_.Close();
    if (hangUp_ != HangUp::None) return;
    hangUp_ = HangUp::Untold;
    ++hangUps_;
}

void MessageChannel::TellHangUp(const std::string& outlook) {
    NoteHangUp();
    Disconnect();
    hangUp_ = HangUp::Told;
    throw TransferError(
        VISA_E_CONNECTION_LOST,
        "The instrument has closed the connection and may have lost its settings; " + outlook);
}

}  // namespace mervon
