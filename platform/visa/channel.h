#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "mervon/owned.h"
#include "mervon/visa.h"
#include "platform/visa/message_scanner.h"

namespace mervon {

/// What has come from the instrument and is not read yet.
struct Inbox {
    static constexpr size_t kSize = 65536;

    /// Reads the first of the unread bytes.
    MessageScanner::Part Take();
    void Clear();

    const std::unique_ptr<char[]> room = std::make_unique_for_overwrite<char[]>(kSize);
    /// What a failed read has put back. Until the room is filled again, the unread bytes lie here.
    std::string putBack;
    std::string_view unread;
    /// The bus has signalled END with the last of them.
    bool endSignalled = false;
    /// Stands before the first of them.
    MessageScanner scanner;
    /// Replies that were asked for and are not read to their end.
    int awaited = 0;
};

/// The way of messages to an instrument and of its replies back, with the buffers of both. ReplyReader reads
/// from it. What fails throws a TransferError.
class Channel {
public:
    /// What a reader is after: a line of text, a line of bytes, or the next bytes of a block.
    enum class Want { Text, Line, Block };
    struct Arrival {
        size_t count;
        bool endSignalled = false;
    };

    /// `end` completes the message: it gets a line feed unless it has one of its own.
    void Send(std::string message, bool end);
    /// Waits for bytes: for `timeLeft` milliseconds, or without that for the whole time-out.
    virtual Arrival Receive(std::span<char> room, Want want, std::optional<int> timeLeft) = 0;
    /// Gives up what is not read, so that it is never taken for the answer to a later query.
    virtual void DropAnswer() = 0;
    /// In milliseconds; -1 waits for ever.
    virtual int Timeout() const = 0;
    /// Whether the bus signals END; on the others the terminator stands for it.
    virtual bool SignalsEnd() const = 0;

    /// A message that the formatted I/O is still putting together.
    std::string unsent;
    Inbox inbox;

protected:
    ~Channel() = default;

    virtual void BeginMessage() = 0;
    virtual void Transmit(std::string_view bytes, bool end) = 0;
    /// A part of a message is sent, and its end is not.
    bool MidMessage() const { return sent_.InMessage(); }
    void ForgetMessage();

private:
    void Follow(std::string_view bytes);

    MessageScanner sent_;
    bool asks_ = false;
};

/// Between the parts of this library only. The socket session has a channel of its own.
struct IChannelOwner : IUnknown {
    static constexpr GUID Iid = GuidFromName("IChannelOwner");

    /// Runs `body` as one exchange; a failure in it becomes the result and the error object.
    virtual HRESULT Use(const std::function<void(Channel&)>& body) = 0;
};

}  // namespace mervon
