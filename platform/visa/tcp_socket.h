#pragma once

#include <string>
#include <string_view>

#include "platform/visa/transfer_error.h"

struct addrinfo;

namespace mervon {

/// See TcpSocket::Interrupt.
struct Interruption : TransferError {
    Interruption() : TransferError(E_FAIL, "The transfer was interrupted by a device clear") {}
};

/// A TCP connection. Time-outs are milliseconds in which nothing moves; a negative one waits for ever. One
/// thread uses it at a time, but any thread can interrupt the one that waits.
class TcpSocket {
public:
    TcpSocket();
    ~TcpSocket();
    TcpSocket(const TcpSocket&) = delete;
    TcpSocket& operator=(const TcpSocket&) = delete;

    void Connect(const std::string& host, const std::string& port, int timeout);
    bool IsOpen() const { return socket_ >= 0; }
    /// Whether the other side has closed the connection, even behind bytes that are not received yet.
    bool HasEnded() const;
    void Close();

    /// False when the other side has closed the connection.
    [[nodiscard]] bool Send(std::string_view bytes, int timeout);
    /// Waits for bytes and appends them. False when the other side has closed the connection.
    [[nodiscard]] bool Receive(std::string& buffer, int timeout);
    /// Appends what has arrived already. False when the other side has closed the connection.
    bool ReceiveArrived(std::string& buffer);

    /// Makes the waiting transfer fail, or else the next one that waits, until TakeInterrupt.
    void Interrupt();
    /// Whether somebody has interrupted since the last call.
    bool TakeInterrupt();

private:
    enum class Arrival { Bytes, Nothing, End };

    void ConnectTo(const addrinfo& address, int timeout);
    void WaitFor(short event, int timeout);
    Arrival TryReceive(std::string& buffer);

    int socket_ = -1;
    int wake_;
};

}  // namespace mervon
