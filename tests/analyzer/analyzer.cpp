#include "tests/analyzer/analyzer.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <condition_variable>
#include <deque>
#include <list>
#include <map>
#include <mutex>
#include <system_error>
#include <thread>

using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

// ---- Replies ----------------------------------------------------------------------------------------

Reply Silence() {
    Reply reply("");
    reply.silent = true;
    return reply;
}

Reply Late(milliseconds delay, Reply reply) {
    reply.delay = delay;
    return reply;
}

Reply InPieces(Reply reply, size_t pieceSize) {
    reply.pieceSize = pieceSize;
    return reply;
}

Reply HangUp(std::string beginning) {
    Reply reply(std::move(beginning));
    reply.hangUp = true;
    return reply;
}

Reply Endless(std::string beginning, std::string repeated, milliseconds pause) {
    Reply reply(std::move(beginning));
    reply.repeated = std::move(repeated);
    reply.pause = pause;
    return reply;
}

Reply Block(std::string_view bytes) {
    const std::string length = std::to_string(bytes.size());
    return "#" + std::to_string(length.size()) + length + std::string(bytes);
}

Reply RealBlock(std::span<const double> values) {
    std::string bytes;
    for (const double value : values)
        for (int shift = 56; shift >= 0; shift -= 8)
            bytes += static_cast<char>(std::bit_cast<uint64_t>(value) >> shift);
    return Block(bytes);
}

Reply RealBlock(std::initializer_list<double> values) {
    return RealBlock(std::span(values.begin(), values.size()));
}

// ---- Messages ---------------------------------------------------------------------------------------

namespace {

/// Length of the block at the start of `text`, of which the end may still be missing; 1 when there is none.
size_t BlockLength(std::string_view text) {
    if (text.size() < 2 || text[1] < '1' || text[1] > '9') return 1;
    const size_t header = 2 + static_cast<size_t>(text[1] - '0');
    size_t length = 0;
    for (const char digit : text.substr(2, header - 2)) {
        if (digit < '0' || digit > '9') return 1;
        length = length * 10 + static_cast<size_t>(digit - '0');
    }
    return header + length;
}

/// Takes the first message off `input`, without its line feed; false while it is incomplete. Line feeds
/// inside a block do not end it. This is not the drivers' scanner, so that it does not share its faults.
bool TakeMessage(std::string& input, std::string& message) {
    size_t at = 0;
    for (char quote = 0; at < input.size() && input[at] != '\n';) {
        const char c = input[at];
        if (quote ? c == quote : c == '"' || c == '\'') quote = quote ? 0 : c;
        at += c == '#' && !quote ? BlockLength(std::string_view(input).substr(at)) : 1;
    }
    if (at >= input.size()) return false;
    message = input.substr(0, at);
    input.erase(0, at + 1);
    return true;
}

/// Cuts a compound message at the semicolons outside of quotes.
Messages Parts(std::string_view message) {
    Messages parts(1);
    char quote = 0;
    for (const char c : message) {
        if (quote == 0 && c == ';') {
            parts.emplace_back();
            continue;
        }
        if (c == quote)
            quote = 0;
        else if (quote == 0 && (c == '"' || c == '\''))
            quote = c;
        parts.back() += c;
    }
    return parts;
}

std::string WithoutColon(std::string query) {
    return query.starts_with(':') ? query.substr(1) : query;
}

void Check(bool success, const char* what) {
    if (!success) throw std::system_error(errno, std::generic_category(), what);
}

/// Something to send once `delay` has passed since the output before it.
struct Output {
    milliseconds delay{0};
    std::string bytes;
    bool hangUp = false;
    bool endless = false;
    size_t sent = 0;
};

struct Record {
    Messages messages;
    std::string bytes;
    int connections = 0;
};

struct Client {
    int socket;
    std::string input{};
    std::deque<Output> output{};
    Clock::time_point lastSent{};

    Clock::time_point Due() const { return lastSent + output.front().delay; }
};

}  // namespace

// ---- The listener and its thread --------------------------------------------------------------------

class Analyzer::Server {
public:
    explicit Server(uint16_t port);
    ~Server();

    uint16_t Port() const;
    void SetAnswer(std::string query, std::function<Reply()> answer);
    void SetOtherAnswers(std::function<Reply(const std::string&)> answer);
    void Say(const std::string& bytes);
    /// Waits until all that has been sent to the analyzer is received, then reads or changes the record.
    template <class Use>
    auto WithRecord(Use use);
    bool WaitFor(std::string_view message);
    void HangUpAll();

private:
    void Wake() { eventfd_write(wake_, 1); }
    void Run();
    /// Waits for the next event and handles it; false when nothing has arrived.
    bool Serve(bool wait);
    int TimeToNextOutput() const;
    void Accept();
    /// False when the client has gone.
    bool Receive(Client& client);
    bool Send(Client& client);
    void Handle(Client& client, const std::string& message);
    /// Of a compound message the queries answer, in one line.
    Reply AnswerTo(const std::string& message);
    std::function<Reply()> FindAnswer(const std::string& query);
    Reply OtherAnswerTo(const std::string& message);

    int listener_;
    int wake_;
    std::list<Client> clients_;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<std::string, std::function<Reply()>> answers_;
    std::function<Reply(const std::string&)> otherAnswers_;
    std::string unasked_;
    Record record_;
    uint64_t asked_ = 0;
    uint64_t caughtUp_ = 0;
    bool hangUp_ = false;
    bool stop_ = false;

    std::thread thread_;
};

Analyzer::Server::Server(uint16_t port)
    : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      wake_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    Check(listener_ >= 0 && wake_ >= 0, "analyzer: socket");
    const int on = 1;
    setsockopt(listener_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    Check(bind(listener_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "analyzer: port");
    Check(listen(listener_, SOMAXCONN) == 0, "analyzer: listen");
    thread_ = std::thread([this] { Run(); });
}

Analyzer::Server::~Server() {
    {
        const std::lock_guard lock(mutex_);
        stop_ = true;
    }
    Wake();
    thread_.join();
    for (const Client& client : clients_) close(client.socket);
    close(listener_);
    close(wake_);
}

uint16_t Analyzer::Server::Port() const {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
}

void Analyzer::Server::SetAnswer(std::string query, std::function<Reply()> answer) {
    const std::lock_guard lock(mutex_);
    answers_[WithoutColon(std::move(query))] = std::move(answer);
}

void Analyzer::Server::SetOtherAnswers(std::function<Reply(const std::string&)> answer) {
    const std::lock_guard lock(mutex_);
    otherAnswers_ = std::move(answer);
}

void Analyzer::Server::Say(const std::string& bytes) {
    const std::lock_guard lock(mutex_);
    unasked_ += bytes;
    Wake();
}

template <class Use>
auto Analyzer::Server::WithRecord(Use use) {
    std::unique_lock lock(mutex_);
    const uint64_t mine = ++asked_;
    Wake();
    changed_.wait(lock, [&] { return caughtUp_ >= mine; });
    return use(record_);
}

bool Analyzer::Server::WaitFor(std::string_view message) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(5), [&] {
        return std::find(record_.messages.begin(), record_.messages.end(), message) != record_.messages.end();
    });
}

void Analyzer::Server::HangUpAll() {
    std::unique_lock lock(mutex_);
    hangUp_ = true;
    Wake();
    changed_.wait(lock, [&] { return !hangUp_; });
}

void Analyzer::Server::Run() {
    std::unique_lock lock(mutex_);
    while (!stop_) {
        const uint64_t asked = asked_;
        const bool somebodyWaits = asked != caughtUp_;
        lock.unlock();
        const bool arrived = Serve(!somebodyWaits);
        lock.lock();
        if (hangUp_) {
            for (const Client& client : clients_) close(client.socket);
            clients_.clear();
            hangUp_ = false;
        }
        if (!unasked_.empty()) {
            for (Client& client : clients_) client.output.push_back({.bytes = unasked_});
            unasked_.clear();
        }
        if (!arrived) caughtUp_ = asked;
        changed_.notify_all();
    }
}

bool Analyzer::Server::Serve(bool wait) {
    std::vector<pollfd> events{{wake_, POLLIN, 0}, {listener_, POLLIN, 0}};
    for (const Client& client : clients_) {
        const bool due = !client.output.empty() && client.Due() <= Clock::now();
        events.push_back({client.socket, static_cast<short>(due ? POLLIN | POLLOUT : POLLIN), 0});
    }
    poll(events.data(), events.size(), wait ? TimeToNextOutput() : 0);

    eventfd_t ignored;
    eventfd_read(wake_, &ignored);
    bool arrived = false;
    auto event = events.begin() + 2;
    for (auto client = clients_.begin(); client != clients_.end(); ++event) {
        const bool readable = event->revents & ~POLLOUT;
        const bool alive = (!readable || Receive(*client)) && (!(event->revents & POLLOUT) || Send(*client));
        arrived |= readable;
        if (!alive) close(client->socket);
        client = alive ? std::next(client) : clients_.erase(client);
    }
    if (events[1].revents) Accept();
    return arrived || events[1].revents;
}

int Analyzer::Server::TimeToNextOutput() const {
    auto next = Clock::time_point::max();
    for (const Client& client : clients_)
        if (!client.output.empty()) next = std::min(next, client.Due());
    if (next == Clock::time_point::max()) return -1;
    const auto left = std::chrono::ceil<milliseconds>(next - Clock::now());
    return static_cast<int>(std::max(left, milliseconds(0)).count());
}

void Analyzer::Server::Accept() {
    const int socket = accept4(listener_, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
    if (socket < 0) return;
    const int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    clients_.push_back({socket});
    const std::lock_guard lock(mutex_);
    ++record_.connections;
}

bool Analyzer::Server::Receive(Client& client) {
    char buffer[65536];
    const ssize_t count = recv(client.socket, buffer, sizeof buffer, 0);
    if (count <= 0) return count < 0 && errno == EAGAIN;
    const std::string_view bytes(buffer, static_cast<size_t>(count));
    {
        const std::lock_guard lock(mutex_);
        record_.bytes += bytes;
    }
    client.input += bytes;
    std::string message;
    while (TakeMessage(client.input, message))
        if (!message.empty()) Handle(client, message);
    return true;
}

bool Analyzer::Server::Send(Client& client) {
    Output& output = client.output.front();
    const std::string_view rest = std::string_view(output.bytes).substr(output.sent);
    const ssize_t count = send(client.socket, rest.data(), rest.size(), MSG_NOSIGNAL);
    if (count < 0) return errno == EAGAIN;
    output.sent += static_cast<size_t>(count);
    if (output.sent < output.bytes.size()) return true;
    if (output.hangUp) return false;
    output.sent = 0;
    if (!output.endless) client.output.pop_front();
    client.lastSent = Clock::now();
    return true;
}

void Analyzer::Server::Handle(Client& client, const std::string& message) {
    {
        const std::lock_guard lock(mutex_);
        record_.messages.push_back(message);
    }
    const Reply reply = AnswerTo(message);
    if (reply.silent) return;
    if (client.output.empty()) client.lastSent = Clock::now();
    const bool endless = !reply.repeated.empty();
    const std::string text = reply.hangUp || endless ? reply.text : reply.text + "\n";
    const size_t pieceSize = reply.pieceSize ? reply.pieceSize : text.size() + 1;
    milliseconds delay = reply.delay;
    for (size_t at = 0; at < text.size(); at += pieceSize) {
        client.output.push_back({delay, text.substr(at, pieceSize)});
        delay = milliseconds(1);
    }
    if (reply.hangUp) client.output.push_back({delay, "", true});
    if (endless) client.output.push_back({.delay = reply.pause, .bytes = reply.repeated, .endless = true});
}

Reply Analyzer::Server::AnswerTo(const std::string& message) {
    if (const auto answer = FindAnswer(message)) return answer();
    Reply all = Silence();
    for (const std::string& part : Parts(message)) {
        const auto answer = FindAnswer(part);
        Reply reply = answer ? answer() : Silence();
        if (reply.silent) continue;
        if (!all.silent) reply.text = all.text + ";" + reply.text;
        all = std::move(reply);
    }
    return all.silent ? OtherAnswerTo(message) : all;
}

Reply Analyzer::Server::OtherAnswerTo(const std::string& message) {
    std::unique_lock lock(mutex_);
    const auto answer = otherAnswers_;
    lock.unlock();
    return answer ? answer(message) : Silence();
}

std::function<Reply()> Analyzer::Server::FindAnswer(const std::string& query) {
    const std::lock_guard lock(mutex_);
    const auto found = answers_.find(WithoutColon(query));
    return found == answers_.end() ? nullptr : found->second;
}

// ---- The analyzer -----------------------------------------------------------------------------------

Analyzer::Analyzer(uint16_t port) : server_(std::make_unique<Server>(port)) {
    Answer("*IDN?", "Tarvik Technologies,K2359T,MY00000001,1.0");
    Answer("*OPT?", "");
    Answer("*OPC?", "1");
    Answer("*ESR?", "0");
    Answer("*STB?", "0");
}

Analyzer::~Analyzer() = default;

std::string Analyzer::Resource() const {
    return "TCPIP::127.0.0.1::" + std::to_string(server_->Port()) + "::SOCKET";
}

void Analyzer::Answer(std::string query, Reply reply) {
    server_->SetAnswer(std::move(query), [reply = std::move(reply)] { return reply; });
}

void Analyzer::Answer(std::string query, std::function<Reply()> compute) {
    server_->SetAnswer(std::move(query), std::move(compute));
}

void Analyzer::AnswerInTurn(std::string query, std::vector<Reply> replies) {
    auto next = std::make_shared<std::deque<Reply>>(replies.begin(), replies.end());
    server_->SetAnswer(std::move(query), [next] {
        Reply reply = next->front();
        if (next->size() > 1) next->pop_front();
        return reply;
    });
}

void Analyzer::AnswerOthers(std::function<Reply(const std::string& message)> compute) {
    server_->SetOtherAnswers(std::move(compute));
}

void Analyzer::SayPart(const std::string& bytes) {
    server_->Say(bytes);
}

Messages Analyzer::Received() {
    return server_->WithRecord([](const Record& record) { return record.messages; });
}

Messages Analyzer::TakeReceived() {
    return server_->WithRecord([](Record& record) { return std::exchange(record.messages, {}); });
}

std::string Analyzer::ReceivedBytes() {
    return server_->WithRecord([](const Record& record) { return record.bytes; });
}

std::string Analyzer::TakeReceivedBytes() {
    return server_->WithRecord([](Record& record) { return std::exchange(record.bytes, {}); });
}

int Analyzer::Connections() {
    return server_->WithRecord([](const Record& record) { return record.connections; });
}

bool Analyzer::WaitFor(std::string_view message) {
    return server_->WaitFor(message);
}

void Analyzer::HangUpAll() {
    server_->HangUpAll();
}
