#include "platform/visa/channel.h"

#include <algorithm>
#include <utility>

namespace mervon {

using Part = MessageScanner::Part;

Part Inbox::Take() {
    const Part part = scanner.Take(unread.front());
    unread.remove_prefix(1);
    if (part == Part::End && awaited > 0) --awaited;
    // The next line feed may be data: more may follow it.
    if (part == Part::OpenBlock) awaited = std::max(awaited, 2);
    return part;
}

void Inbox::Clear() {
    unread = {};
    std::string().swap(putBack);  // with its memory
    endSignalled = false;
    scanner.Reset();
    awaited = 0;
}

void Channel::Send(std::string message, bool end) {
    if (!MidMessage()) BeginMessage();
    Follow(message);
    // A line feed that is the last byte of a block is data. One that breaks a block off was meant as the end.
    const bool hasEnd = message.ends_with('\n') && (!MidMessage() || sent_.DataLeft() > 0);
    if (end && !hasEnd) message += '\n';
    if (end) {
        inbox.awaited += asks_;
        ForgetMessage();
    }
    Transmit(message, end);
}

/// Each message with a query in it gets one reply.
void Channel::Follow(std::string_view bytes) {
    for (size_t at = 0; at < bytes.size();) {
        if (const size_t data = std::min(sent_.DataLeft(), bytes.size() - at)) {
            sent_.SkipData(data);
            at += data;
            continue;
        }
        const char byte = bytes[at++];
        const Part part = sent_.Take(byte);
        if (part == Part::Text && byte == '?') asks_ = true;
        if (part == Part::End) inbox.awaited += std::exchange(asks_, false);
    }
}

void Channel::ForgetMessage() {
    sent_.Reset();
    asks_ = false;
}

}  // namespace mervon
