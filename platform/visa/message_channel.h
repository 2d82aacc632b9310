#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "platform/visa/tcp_socket.h"

namespace mervon {

/// Messages to an instrument and its answers over a socket, which knows only bytes: a line feed ends a
/// message.
///
/// No answer is ever taken for that to a later query. A new message gives up what was not read of the answer
/// before it, as IEEE 488.2 instruments do themselves. Where more of that answer may still be on its way, the
/// connection is given up with it and the message opens a new one. Where the instrument gave it up, as when
/// it was switched off, one transfer fails first: the client has to know.
class MessageChannel {
public:
    /// Connects at once.
    MessageChannel(std::string host, std::string port, int connectTimeout);

    /// Milliseconds of silence after which a transfer gives up; -1 waits for ever.
    int timeout = 2000;

    /// `end` completes the message: it gets a line feed unless it is text that has one.
    void Send(std::string message, bool end);
    /// Up to and including `terminator`, but at most `limit` bytes. Without a terminator exactly `limit`
    /// bytes.
    std::string Receive(size_t limit, std::optional<char> terminator);
    /// Drops what comes before the first of these characters.
    void SkipTo(std::string_view characters);

    /// Adds to a message that Flush sends as a whole.
    void Append(std::string_view part) { unsent_ += part; }
    void Flush(bool end) { Send(std::exchange(unsent_, {}), end); }
    void DropUnsent() { unsent_.clear(); }
    void DropAnswer();
    void Disconnect();

    /// Any thread may ask.
    uint32_t HangUps() const { return hangUps_; }

    /// See TcpSocket.
    void Interrupt() { socket_.Interrupt(); }
    bool TakeInterrupt() { return socket_.TakeInterrupt(); }

private:
    /// What the instrument may still send: nothing, the rest of a line, or nobody knows how much.
    enum class Pending { Nothing, Line, Unknown };

    /// Since the last connection was made: the instrument has not hung up, it has, or a transfer has said so.
    enum class HangUp { None, Untold, Told };

    void BeginMessage();
    void Reconnect();
    void NoteHangUp();
    [[noreturn]] void TellHangUp(const std::string& outlook = "the next command connects again");
    void ReceiveMore();
    std::string Take(size_t count, Pending rest);

    const std::string host_;
    const std::string port_;
    const int connectTimeout_;
    TcpSocket socket_;
    std::string unsent_;
    std::string received_;
    Pending pending_ = Pending::Nothing;
    bool midMessage_ = false;
    HangUp hangUp_ = HangUp::None;
    std::atomic<uint32_t> hangUps_ = 0;
};

}  // namespace mervon
