#include "platform/visa/message_channel.h"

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
        socket_.Send(message, timeout);
    } catch (const TransferError&) {
        Disconnect();
        throw;
    }
    if (IsQuery(message)) pending_ = Pending::Unknown;
    midMessage_ = !end;
}

void MessageChannel::BeginMessage() {
    if (socket_.IsOpen() && !socket_.ReceiveArrived(received_)) {
        Disconnect();
        throw TransferError(E_FAIL,
                            "The instrument has closed the connection and may have lost its settings; the "
                            "next command connects again");
    }
    const bool allArrived =
        pending_ == Pending::Nothing || (pending_ == Pending::Line && received_.ends_with('\n'));
    if (!allArrived) Disconnect();
    received_.clear();
    pending_ = Pending::Nothing;
    if (!socket_.IsOpen()) socket_.Connect(host_, port_, connectTimeout_);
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
    if (!socket_.IsOpen())
        throw TransferError(
            E_FAIL, "No answer can come: a device clear or an earlier failure has closed the connection");
    pending_ = Pending::Unknown;
    socket_.Receive(received_, timeout);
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
    socket_.Close();
    received_.clear();
    pending_ = Pending::Nothing;
    midMessage_ = false;
}

}  // namespace mervon
