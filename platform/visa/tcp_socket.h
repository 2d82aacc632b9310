#pragma once

#include <string>
#include <string_view>

struct addrinfo;

namespace mervon {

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
    void Close();

    void Send(std::string_view bytes, int timeout);
    /// Waits for bytes and appends them.
    void Receive(std::string& buffer, int timeout);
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
