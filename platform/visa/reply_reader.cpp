#include "platform/visa/reply_reader.h"

#include <algorithm>

namespace mervon {

namespace {

using Part = MessageScanner::Part;

constexpr size_t kLongestText = 16 << 20;
/// Data comes in pieces that are still in the processor's cache when their bytes are turned.
constexpr size_t kLongestPiece = 256 << 10;

}  // namespace

// ---- Texts ------------------------------------------------------------------------------------------

std::string ReplyReader::Text(size_t limit) {
    while (taken_.size() < limit)
        if (!Next(Want::Text)) break;
    return std::move(taken_);
}

std::string ReplyReader::Field() {
    while (const auto next = Next(Want::Text))
        if (next->part == Part::Text && (next->value == ',' || next->value == ';')) break;
    return std::move(taken_);
}

std::optional<ReplyReader::Byte> ReplyReader::Next(Want want) {
    if (!ended_ && inbox_.unread.empty()) ReceiveText(want);
    if (ended_) return std::nullopt;
    Count(1);
    const char value = inbox_.unread.front();
    taken_ += value;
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

void ReplyReader::PutBack() {
    if (taken_.empty()) return;
    taken_ += inbox_.unread;
    inbox_.putBack = std::move(taken_);
    inbox_.unread = inbox_.putBack;
    inbox_.scanner = scannerBefore_;
    inbox_.awaited = std::max(inbox_.awaited, awaitedBefore_);
}

// ---- Blocks -----------------------------------------------------------------------------------------

std::string ReplyReader::Whole() {
    ReadToEnd();
    return std::move(taken_);
}

void ReplyReader::SkipRest() {
    start_.reset();
    counted_ = 0;
    ReadToEnd();
}

void ReplyReader::ReadToEnd() {
    int blocks = 0;
    while (const auto next = Next(Want::Line)) {
        // One block is as long as it says; a row of them might never end.
        if (next->part == Part::HeaderEnd && ++blocks > 1) Count(inbox_.scanner.DataLeft());
        while (inbox_.scanner.DataLeft() > 0) taken_ += TakeData(Inbox::kSize);
    }
}

std::string ReplyReader::Bytes(size_t count) {
    while (taken_.size() < count) {
        if (inbox_.scanner.DataLeft() > 0) {
            taken_ += TakeData(count - taken_.size());
            continue;
        }
        if (inbox_.unread.empty()) Store(ReceiveData(Room()));
        taken_ += inbox_.unread.front();
        inbox_.Take();
    }
    return std::move(taken_);
}

size_t ReplyReader::BlockHeader(bool seek) {
    while (const auto next = Next(Want::Block)) {
        headerEnd_ = taken_.size();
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
    if (!start_) start_ = Clock::now();
    const int timeout = counted_ > 0 ? channel_.Timeout() : -1;
    if (timeout < 0) return Store(channel_.Receive(Room(), want, std::nullopt));

    const auto used = std::chrono::floor<std::chrono::milliseconds>(Clock::now() - *start_).count();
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
    if (start_) *start_ += Clock::now() - before;
    return arrival;
}

void ReplyReader::Store(Channel::Arrival arrival) {
    inbox_.unread = {inbox_.room.get(), arrival.count};
    inbox_.putBack.clear();
    inbox_.endSignalled = arrival.endSignalled;
    NoteEndSignal();
}

}  // namespace mervon
