#pragma once

#include <atomic>
#include <mutex>
#include <span>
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
    /// Whether that has happened or bytes have come.
    bool HasNews() const;
    void Close();

    /// False when the other side has closed the connection.
    [[nodiscard]] bool Send(std::string_view bytes, int timeout);
    /// Waits for bytes and says how many came: none when the other side has closed the connection. `flowing`
    /// says that some are probably there, which saves asking.
    size_t Receive(std::span<char> room, int timeout, bool flowing);

    /// Makes the transfer that waits or receives fail, or else the next one that does, until TakeInterrupt.
    void Interrupt();
    /// Whether somebody has interrupted since the last call.
    bool TakeInterrupt();

private:
    void ConnectTo(const addrinfo& address, int timeout);
    void WaitFor(short event, int timeout);
    bool Has(short event) const;

    int socket_ = -1;
    int wake_;
    /// Says what `wake_` says, without a system call. Both change under the lock.
    std::atomic<bool> interrupted_ = false;
    std::mutex interruptLock_;
};

}  // namespace mervon
