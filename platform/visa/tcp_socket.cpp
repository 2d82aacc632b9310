/*
 * Moves bytes over one non-blocking TCP connection and lets another thread break into its waits.
 * Connect tries the addresses of a host in turn; Send and Receive make the system call and fall
 * back on WaitFor when it would block. WaitFor polls the socket together with an eventfd that
 * Interrupt makes readable. That eventfd stays readable until TakeInterrupt drains it, so waits in
 * between throw Interruption at once.
 */
#include "platform/visa/tcp_socket.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <memory>
#include <system_error>

#include "mervon/visa.h"

namespace mervon {

namespace {

using Clock = std::chrono::steady_clock;

std::string ErrorText(int error) {
    return std::generic_category().message(error);
}

int MillisecondsUntil(Clock::time_point end) {
    // Rounded up, so that 0.4 ms left become 1 and the wait does not end early. A moment already
    // past gives 0, which makes poll return at once.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
    return static_cast<int>(std::max<decltype(left)>(left, 0));
}

using Addresses = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

Addresses Resolve(const std::string& host, const std::string& port) {
    addrinfo wanted{};
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    const int error = getaddrinfo(host.c_str(), port.c_str(), &wanted, &found);
    if (error) throw TransferError(E_FAIL, "Cannot find the host " + host + ": " + gai_strerror(error));
    return {found, freeaddrinfo};
}

}  // namespace

// EFD_NONBLOCK keeps a read of the empty counter from blocking.
TcpSocket::TcpSocket() : wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (wake_ < 0) throw TransferError(E_FAIL, "Cannot open a session: " + ErrorText(errno));
}

TcpSocket::~TcpSocket() {
    Close();
    close(wake_);
}

void TcpSocket::Connect(const std::string& host, const std::string& port, int timeout) {
    const Addresses addresses = Resolve(host, port);
    // A successful look-up has at least one address, and the loop ends by return or throw. Each
    // address gets the full `timeout`: two silent ones at 2000 ms take about 4000 ms.
    for (const addrinfo* address = addresses.get();; address = address->ai_next) {
        try {
            return ConnectTo(*address, timeout);
        } catch (const Interruption&) {
            // An interruption stops the whole attempt instead of going on to the next address. Its
            // handler has to stand first, as Interruption is a TransferError too.
            Close();
            throw;
        } catch (const TransferError& error) {
            Close();
            if (address->ai_next) continue;
            // Keeps the code of the last address's failure, so a time-out still reads as
            // VISA_E_TIMEOUT.
            throw TransferError(error.Code(),
                                "Cannot connect to " + host + ", port " + port + ": " + error.what());
        }
    }
}

void TcpSocket::ConnectTo(const addrinfo& address, int timeout) {
    Close();
    socket_ = socket(address.ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (socket_ < 0) throw TransferError(E_FAIL, ErrorText(errno));
    const int on = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (connect(socket_, address.ai_addr, address.ai_addrlen) == 0) return;
    if (errno != EINPROGRESS) throw TransferError(E_FAIL, ErrorText(errno));
    WaitFor(POLLOUT, timeout);
    int error = 0;
    socklen_t size = sizeof error;
    // The socket also becomes writable when connecting has failed; SO_ERROR tells the two apart.
    getsockopt(socket_, SOL_SOCKET, SO_ERROR, &error, &size);
    if (error) throw TransferError(E_FAIL, ErrorText(error));
}

bool TcpSocket::HasEnded() const {
    return Has(POLLRDHUP);
}

bool TcpSocket::HasNews() const {
    return Has(POLLIN);
}

bool TcpSocket::Has(short event) const {
    // poll reports POLLERR and POLLHUP without being asked, so a broken connection counts as well.
    // It skips a negative descriptor, so a closed socket has nothing.
    pollfd state{socket_, event, 0};
    int ready;
    do ready = poll(&state, 1, 0);
    while (ready < 0 && errno == EINTR);
    return ready > 0;
}

void TcpSocket::Close() {
    if (socket_ >= 0) close(socket_);
    socket_ = -1;
}

bool TcpSocket::Send(std::string_view bytes, int timeout) {
    while (!bytes.empty()) {
        // One call may take only a part, hence the loop, and each wait in it has the full
        // `timeout`. MSG_NOSIGNAL turns a lost connection into an error here instead of a SIGPIPE
        // for the process.
        const ssize_t sent = send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (sent >= 0)
            bytes.remove_prefix(static_cast<size_t>(sent));
        else if (errno == EAGAIN)
            WaitFor(POLLOUT, timeout);
        else if (errno != EINTR)
            return false;
    }
    return true;
}

size_t TcpSocket::Receive(std::span<char> room, int timeout, bool flowing) {
    // A steady flow might never need to wait, and only WaitFor throws Interruption. That is why a
    // pending interrupt overrules `flowing`.
    if (!flowing || interrupted_) WaitFor(POLLIN, timeout);
    for (;;) {
        const ssize_t count = recv(socket_, room.data(), room.size(), 0);
        // Zero means that the other side has closed, so `room` must not be empty, or the two would
        // look alike.
        if (count >= 0) return static_cast<size_t>(count);
        if (errno == EAGAIN)
            WaitFor(POLLIN, timeout);
        else if (errno != EINTR)
            return 0;
    }
}

void TcpSocket::WaitFor(short event, int timeout) {
    // Fixed before the loop, so that signals which break off the poll do not lengthen the wait.
    const auto end = Clock::now() + std::chrono::milliseconds(timeout);
    pollfd events[] = {{socket_, event, 0}, {wake_, POLLIN, 0}};
    int ready;
    do ready = poll(events, 2, timeout < 0 ? -1 : MillisecondsUntil(end));
    while (ready < 0 && errno == EINTR);
    if (ready < 0) throw TransferError(E_FAIL, ErrorText(errno));
    if (ready == 0)
        throw TransferError(VISA_E_TIMEOUT,
                            "The instrument did not respond within " + std::to_string(timeout) + " ms");
    // The interrupt wins even if the socket is ready too. The counter is not read here, so later
    // waits fail as well until TakeInterrupt.
    if (events[1].revents) throw Interruption();
}

void TcpSocket::Interrupt() {
    // Without the lock, TakeInterrupt could clear the flag and drain the counter between these two
    // steps. `wake_` would then stay readable with the flag down, and later waits would fail with
    // nobody to reset it.
    const std::lock_guard lock(interruptLock_);
    interrupted_ = true;
    eventfd_write(wake_, 1);
}

bool TcpSocket::TakeInterrupt() {
    if (!interrupted_) return false;
    const std::lock_guard lock(interruptLock_);
    interrupted_ = false;
    eventfd_t count;
    // One read sets the counter back to zero, so several interrupts are taken as one.
    eventfd_read(wake_, &count);
    return true;
}

}  // namespace mervon
