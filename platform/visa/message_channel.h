#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/visa/channel.h"
#include "platform/visa/tcp_socket.h"

namespace mervon {

/// Messages to an instrument and its answers over a socket, which knows only bytes: a line feed ends a
/// message.
///
/// No answer is ever taken for that to a later query. A new message gives up what was not read of the answer
/// before it, as IEEE 488.2 instruments do themselves. Where more of that answer may still be on its way, or
/// bytes come unasked, the connection is given up with it and the message opens a new one. Where the
/// instrument gave it up, as when it was switched off, one transfer fails first: the client has to know.
class MessageChannel final : public Channel {
public:
    /// Connects at once.
    MessageChannel(std::string host, std::string port, int connectTimeout);

    int timeout = 2000;

    Arrival Receive(std::span<char> room, Want want, std::optional<int> timeLeft) override;
    void DropAnswer() override;
    int Timeout() const override { return timeout; }
    bool SignalsEnd() const override { return false; }

    /// Gives up the answer, and a message of which only a part is sent.
    void Clear();
    void Disconnect();

    /// Any thread may ask.
    uint32_t HangUps() const { return hangUps_; }

    /// See TcpSocket.
    void Interrupt() { socket_.Interrupt(); }
    bool TakeInterrupt() { return socket_.TakeInterrupt(); }

private:
    /// Since the last connection was made: the instrument has not hung up, it has, or a transfer has said so.
    enum class HangUp { None, Untold, Told };

    void BeginMessage() override;
    void Transmit(std::string_view bytes, bool end) override;
    void Reconnect();
    void NoteHangUp();
    [[noreturn]] void TellHangUp(const std::string& outlook = "the next command connects again");

    const std::string host_;
    const std::string port_;
    const int connectTimeout_;
    TcpSocket socket_;
    HangUp hangUp_ = HangUp::None;
    std::atomic<uint32_t> hangUps_ = 0;
};

}  // namespace mervon
