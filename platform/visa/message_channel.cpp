#include "platform/visa/message_channel.h"

#include "mervon/visa.h"
#include "platform/visa/transfer_error.h"

namespace mervon {

namespace {

/// Whether a message asks for an answer; question marks in quotes and in block data do not count.
bool IsQuery(std::string_view message) {
    char quote = 0;
    for (const char c : message.substr(0, message.find('#'))) {
        if (c == quote)
            quote = 0;
        else if (quote == 0 && (c == '"' || c == '\''))
            quote = c;
        else if (quote == 0 && c == '?')
            return true;
    }
    return false;
}

/// The last byte of a block may be a line feed that is data, so that a message with a block needs its own.
bool HasEnd(std::string_view message) {
    return message.ends_with('\n') && message.find('#') == std::string_view::npos;
}

}  // namespace

MessageChannel::MessageChannel(std::string host, std::string port, int connectTimeout)
    : host_(std::move(host)), port_(std::move(port)), connectTimeout_(connectTimeout) {
    socket_.Connect(host_, port_, connectTimeout_);
}

void MessageChannel::Send(std::string message, bool end) {
    if (end && !HasEnd(message)) message += '\n';
    if (!midMessage_) BeginMessage();
    try {
        if (!socket_.Send(message, timeout)) TellHangUp();
    } catch (const TransferError&) {
        Disconnect();
        throw;
    }
    if (IsQuery(message)) pending_ = Pending::Unknown;
    midMessage_ = !end;
}

void MessageChannel::BeginMessage() {
    if (socket_.IsOpen() && !socket_.ReceiveArrived(received_)) TellHangUp();
    const bool allArrived =
        pending_ == Pending::Nothing || (pending_ == Pending::Line && received_.ends_with('\n'));
    if (!allArrived) Disconnect();
    received_.clear();
    pending_ = Pending::Nothing;
    if (!socket_.IsOpen()) Reconnect();
}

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

std::string MessageChannel::Receive(size_t limit, std::optional<char> terminator) {
    size_t searched = 0;
    for (;;) {
        const size_t end = terminator ? received_.find(*terminator, searched) : std::string::npos;
        if (end < limit)
            return Take(end + 1, end + 1 == received_.size() ? Pending::Nothing : Pending::Unknown);
        if (received_.size() >= limit) return Take(limit, terminator ? Pending::Line : Pending::Unknown);
        searched = received_.size();
        ReceiveMore();
    }
}

void MessageChannel::SkipTo(std::string_view characters) {
    size_t found;
    while ((found = received_.find_first_of(characters)) == std::string::npos) {
        received_.clear();
        ReceiveMore();
    }
    received_.erase(0, found);
}

void MessageChannel::ReceiveMore() {
    if (hangUp_ == HangUp::Untold) TellHangUp();
    if (!socket_.IsOpen())
        throw TransferError(
            E_FAIL, "No answer can come: a device clear or an earlier failure has closed the connection");
    pending_ = Pending::Unknown;
    if (!socket_.Receive(received_, timeout)) TellHangUp();
}

std::string MessageChannel::Take(size_t count, Pending rest) {
    std::string taken = received_.substr(0, count);
    received_.erase(0, count);
    pending_ = rest;
    return taken;
}

void MessageChannel::DropAnswer() {
    if (pending_ != Pending::Nothing || midMessage_) Disconnect();
    received_.clear();
}

void MessageChannel::Disconnect() {
    if (socket_.IsOpen() && socket_.HasEnded()) NoteHangUp();
    socket_.Close();
    received_.clear();
    pending_ = Pending::Nothing;
    midMessage_ = false;
}

}  // namespace mervon
