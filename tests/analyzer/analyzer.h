#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// In milliseconds, for tests that are not about time-outs: a busy machine can keep the analyzer waiting.
inline constexpr int32_t kGenerousTimeout = 30'000;

/// What the analyzer sends back for a query. A text is an answer as it stands; the functions below make the
/// others.
struct Reply {
    Reply(const char* text) : text(text) {}
    Reply(std::string text) : text(std::move(text)) {}

    std::string text;
    std::chrono::milliseconds delay{0};
    /// Bytes that leave at a time; 0 sends all at once.
    size_t pieceSize = 0;
    bool silent = false;
    bool hangUp = false;
    /// Follows the text again and again, in place of its line feed.
    std::string repeated;
    std::chrono::milliseconds pause{0};
};

Reply Silence();
Reply Late(std::chrono::milliseconds delay, Reply reply);
Reply InPieces(Reply reply, size_t pieceSize = 1);
/// Closes the connection where the answer should come, or in the middle of it.
Reply HangUp(std::string beginning = "");
/// An answer that goes on until the client closes the connection.
Reply Endless(std::string beginning, std::string repeated, std::chrono::milliseconds pause = {});
/// The bytes as a definite-length block.
Reply Block(std::string_view bytes);
/// 64-bit reals as a block, the way "FORM REAL,64" gives them: the most significant byte first.
Reply RealBlock(std::span<const double> values);
Reply RealBlock(std::initializer_list<double> values);

/// An analyzer to test against: a real listener on 127.0.0.1 that speaks SCPI.
///
///     Analyzer analyzer;
///     analyzer.Answer("FREQ:CENT?", "1.5E+9");
///     analyzer.Answer("READ:SPEC?", RealBlock({-20.5, -21}));
///     ... open a session to analyzer.Resource(), measure ...
///     EXPECT_EQ(analyzer.TakeReceived(), (Messages{"*IDN?", "FREQ:CENT?"}));
///
/// A query that nobody set an answer for stays unanswered. "*IDN?", "*OPT?", "*OPC?", "*ESR?" and "*STB?"
/// have one from the start.
class Analyzer {
public:
    using Messages = std::vector<std::string>;

    /// Port 0 takes any free one.
    explicit Analyzer(uint16_t port = 0);
    ~Analyzer();

    /// The resource name that opens a session to it.
    std::string Resource() const;

    /// Answers the query so from now on. A query is a whole message with its parameters or one part of a
    /// compound message; a colon in front makes no difference.
    void Answer(std::string query, Reply reply);
    /// Computes each answer, on the analyzer's own thread.
    void Answer(std::string query, std::function<Reply()> compute);
    /// Gives one answer after the other and stays with the last.
    void AnswerInTurn(std::string query, std::vector<Reply> replies);
    /// Computes the answer to each message that would get none, on the analyzer's own thread.
    void AnswerOthers(std::function<Reply(const std::string& message)> compute);
    /// Sends a line that nobody has asked for, behind the answers so far.
    void Say(const std::string& line) { SayPart(line + "\n"); }
    /// The same without a line feed.
    void SayPart(const std::string& bytes);

    /// The messages received, without their line feeds. All that a client sent before this call is among
    /// them.
    Messages Received();
    /// The same, and forgets them.
    Messages TakeReceived();
    /// Every byte received, line feeds included.
    std::string ReceivedBytes();
    /// The same, and forgets them.
    std::string TakeReceivedBytes();
    /// How often clients have connected.
    int Connections();
    /// Waits until the message has come, five seconds at most.
    bool WaitFor(std::string_view message);

    /// Closes all connections; clients can connect again.
    void HangUpAll();

private:
    class Server;
    std::unique_ptr<Server> server_;
};

using Messages = Analyzer::Messages;
