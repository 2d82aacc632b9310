#include "platform/visa/reply_reader.h"

#include <algorithm>

#include "platform/visa/transfer_error.h"

namespace mervon {

namespace {

using Part = MessageScanner::Part;

constexpr size_t kLongestText = 16 << 20;
/// Data comes in pieces that are still in the processor's cache when their bytes are turned.
constexpr size_t kLongestPiece = 256 << 10;

}  // namespace

// ---- Texts ------------------------------------------------------------------------------------------

std::string ReplyReader::Text(size_t limit) {
    std::string text;
    while (text.size() < limit) {
        const auto next = Next(Want::Text);
        if (!next) break;
        text += next->value;
    }
    return text;
}

std::string ReplyReader::Field() {
    std::string field;
    while (const auto next = Next(Want::Text)) {
        field += next->value;
        if (next->part == Part::Text && (next->value == ',' || next->value == ';')) break;
    }
    return field;
}

std::optional<ReplyReader::Byte> ReplyReader::Next(Want want) {
    if (!ended_ && inbox_.unread.empty()) ReceiveText(want);
    if (ended_) return std::nullopt;
    Count(1);
    const char value = inbox_.unread.front();
    const Part part = inbox_.Take();
    // Who reads text believes no header: "Lot #42000" need not stand in quotes.
    const bool terminates = want == Want::Text ? value == inbox_.scanner.terminator : part == Part::End;
    ended_ = terminates && (inbox_.unread.empty() || !channel_.SignalsEnd());
    if (want == Want::Text || !inbox_.scanner.InBlock()) NoteEndSignal();
    return Byte{value, part};
}

void ReplyReader::Count(size_t bytes) {
    counted_ += bytes;
    if (counted_ > kLongestText) throw TransferError(E_FAIL, "The instrument's answer is longer than 16 MiB");
}

void ReplyReader::NoteEndSignal() {
    if (!inbox_.endSignalled || !inbox_.unread.empty()) return;
    inbox_.Clear();
    ended_ = true;
}

// ---- Blocks -----------------------------------------------------------------------------------------

std::string ReplyReader::Whole() {
    std::string reply;
    ReadToEnd(&reply);
    return reply;
}

void ReplyReader::SkipRest() {
    start_ = Clock::now();
    counted_ = 0;
    ReadToEnd(nullptr);
}

void ReplyReader::ReadToEnd(std::string* kept) {
    int blocks = 0;
    while (const auto next = Next(Want::Line)) {
        if (kept) *kept += next->value;
        // One block is as long as it says; a row of them might never end.
        if (next->part == Part::HeaderEnd && ++blocks > 1) Count(inbox_.scanner.DataLeft());
        while (inbox_.scanner.DataLeft() > 0) {
            const std::string_view data = TakeData(Inbox::kSize);
            if (kept) *kept += data;
        }
    }
}

std::string ReplyReader::Bytes(size_t count) {
    std::string bytes;
    while (bytes.size() < count) {
        if (inbox_.scanner.DataLeft() > 0) {
            bytes += TakeData(count - bytes.size());
            continue;
        }
        if (inbox_.unread.empty()) Store(ReceiveData(Room()));
        bytes += inbox_.unread.front();
        inbox_.Take();
    }
    return bytes;
}

size_t ReplyReader::BlockHeader(bool seek) {
    while (const auto next = Next(Want::Block)) {
        if (next->part == Part::HeaderEnd) return inbox_.scanner.DataLeft();
        if (next->part == Part::OpenBlock || (!seek && next->part != Part::Header)) break;
    }
    ++inbox_.awaited;  // that may have been a stray line, with the block still on its way
    throw TransferError(E_FAIL, "The instrument's answer is not a binary block of definite length");
}

size_t ReplyReader::BlockData(std::span<char> place) {
    // The last piece goes through the inbox, so that the end of the reply comes with it.
    const size_t left = inbox_.scanner.DataLeft();
    if (!inbox_.unread.empty() || left < Inbox::kSize)
        return TakeData(place.size()).copy(place.data(), place.size());
    const size_t count = ReceiveData(place.first(std::min({place.size(), left - 1, kLongestPiece}))).count;
    inbox_.scanner.SkipData(count);
    return count;
}

std::string_view ReplyReader::TakeData(size_t limit) {
    if (inbox_.unread.empty()) Store(ReceiveData(Room()));
    const std::string_view data = inbox_.unread.substr(0, std::min(limit, inbox_.scanner.DataLeft()));
    inbox_.unread.remove_prefix(data.size());
    inbox_.scanner.SkipData(data.size());
    if (!inbox_.scanner.InBlock()) NoteEndSignal();
    return data;
}

// ---- Receiving --------------------------------------------------------------------------------------

void ReplyReader::ReceiveText(Want want) {
    inbox_.awaited = std::max(inbox_.awaited, 1);
    const int timeout = counted_ > 0 ? channel_.Timeout() : -1;
    if (timeout < 0) return Store(channel_.Receive(Room(), want, std::nullopt));

    const auto used = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - start_).count();
    try {
        if (used <= timeout) return Store(channel_.Receive(Room(), want, timeout - static_cast<int>(used)));
    } catch (const TransferError& error) {
        if (error.Code() != VISA_E_TIMEOUT) throw;
    }
    throw TransferError(VISA_E_TIMEOUT,
                        "The instrument's answer did not end within " + std::to_string(timeout) + " ms");
}

Channel::Arrival ReplyReader::ReceiveData(std::span<char> room) {
    inbox_.awaited = std::max(inbox_.awaited, 1);
    const auto before = Clock::now();
    const Channel::Arrival arrival = channel_.Receive(room, Want::Block, std::nullopt);
    start_ += Clock::now() - before;
    return arrival;
}

void ReplyReader::Store(Channel::Arrival arrival) {
    inbox_.unread = {inbox_.room.get(), arrival.count};
    inbox_.endSignalled = arrival.endSignalled;
    NoteEndSignal();
}

}  // namespace mervon
