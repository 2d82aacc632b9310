#pragma once

#include <chrono>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/visa/channel.h"
#include "platform/visa/transfer_error.h"

namespace mervon {

/// One read of a reply, or of what is left of one.
///
/// Nothing is read without end. Text has to end within the channel's time-out, counted from the first wait
/// for it, and within 16 MiB. The data of a block may take longer, as long as it flows.
class ReplyReader {
public:
    explicit ReplyReader(Channel& channel) : channel_(channel), inbox_(channel.inbox) {}

    /// For a client that may read again. When `read` fails in the middle of a reply, all that it has taken is
    /// put back, or the next read would pass the tail off as a reply.
    template <class Read>
    auto AllOrNothing(Read read) {
        try {
            return read(*this);
        } catch (const TransferError& error) {
            if (!ended_ && error.Code() != VISA_E_CONNECTION_LOST) PutBack();
            throw;
        }
    }

    /// Up to and including the terminator, but at most `limit` bytes.
    std::string Text(size_t limit = std::string::npos);
    /// The same, but a comma or semicolon outside of quotes ends it too.
    std::string Field();
    /// Up to and including the terminator that stands in no block.
    std::string Whole();
    /// Drops the same, in a time-out of its own.
    void SkipRest();
    /// So many bytes, whatever they are. They count as data.
    std::string Bytes(size_t count);

    /// The length of the block that comes next, or with `seek` of the first one in the reply.
    size_t BlockHeader(bool seek);
    /// Fills the beginning of `place` with what comes next of that block's data, and says with how much.
    size_t BlockData(std::span<char> place);
    /// The reader keeps no copy of that data: whoever fails hands back what it got.
    void ReturnBlockData(std::span<const char> data) { taken_.insert(headerEnd_, data.data(), data.size()); }

private:
    using Clock = std::chrono::steady_clock;
    using Want = Channel::Want;
    struct Byte {
        char value;
        MessageScanner::Part part;
    };

    /// Nothing behind the end of the reply.
    std::optional<Byte> Next(Want want);
    void ReadToEnd();
    void PutBack();
    std::string_view TakeData(size_t limit);
    void Count(size_t bytes);
    void NoteEndSignal();

    void ReceiveText(Want want);
    Channel::Arrival ReceiveData(std::span<char> room);
    std::span<char> Room() const { return {inbox_.room.get(), Inbox::kSize}; }
    void Store(Channel::Arrival arrival);

    Channel& channel_;
    Inbox& inbox_;
    const MessageScanner scannerBefore_ = inbox_.scanner;
    const int awaitedBefore_ = inbox_.awaited;
    /// From the inbox, but for what BlockData gave, which belongs at `headerEnd_`.
    std::string taken_;
    size_t headerEnd_ = 0;
    /// Moves on by the time that data takes.
    std::optional<Clock::time_point> start_;
    size_t counted_ = 0;
    bool ended_ = false;
};

}  // namespace mervon
