/*
 * Plays both an instrument and the adapter's library, so that the drivers can be tested without a
 * real bus. A test sets answers and failures; the drivers get the same object through Open and use
 * it as a Device. Each transfer first passes Begin, which locks, notes the event and throws a
 * planned failure. Write collects bytes until a message is whole and looks up its answer, which
 * Read then hands out. The unread part is a view into said_, so it must be set anew whenever said_
 * changes.
 */
#include "tests/site/instrument.h"

#include <algorithm>
#include <utility>

using adapter::Error;
using std::to_string;

namespace {

std::map<std::string, std::shared_ptr<adapter::Device>> connected;

std::string RegisterEvent(const std::string& what, int space, int offset, size_t width, size_t bytes) {
    return "<" + what + " " + to_string(bytes / width) + "x" + to_string(8 * width) + " at " +
           to_string(space) + ":" + to_string(offset) + ">";
}

}  // namespace

std::shared_ptr<adapter::Device> adapter::Open(const std::string& resource) {
    const auto found = connected.find(resource);
    return found == connected.end() ? nullptr : found->second;
}

// ---- What a test does -------------------------------------------------------------------------------

Instrument::Instrument(std::string resource, adapter::Bus bus, std::string resourceClass)
    : resource_(std::move(resource)), bus_(bus), resourceClass_(std::move(resourceClass)) {
    // The empty deleter leaves ownership with the test; the shared pointer serves only to find the
    // object and to count its sessions.
    connected[resource_] = {this, [](Device*) {}};
    Answer("*OPC?", "1\n");
    Answer("*ESR?", "0\n");
}

Instrument::~Instrument() {
    connected.erase(resource_);
}

void Instrument::Answer(std::string message, std::string reply) {
    const std::lock_guard lock(mutex_);
    // Write looks messages up with their line feed, so the key needs it too.
    answers_[std::move(message) + "\n"] = std::move(reply);
}

void Instrument::Say(std::string reply) {
    const std::lock_guard lock(mutex_);
    said_ = std::move(reply);
    output_ = said_;
}

void Instrument::FailNext(Error::Cause cause, int spared) {
    const std::lock_guard lock(mutex_);
    failure_ = cause;
    spared_ = spared;
}

std::string Instrument::TakeEvents() {
    const std::lock_guard lock(mutex_);
    return std::exchange(events_, {});
}

bool Instrument::WaitForReader() {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(5), [&] { return readerWaits_; });
}

long Instrument::Sessions() const {
    return connected.at(resource_).use_count() - 1;
}

// ---- What the adapter's library does ----------------------------------------------------------------

std::unique_lock<std::mutex> Instrument::Begin(const std::string& event) {
    std::unique_lock lock(mutex_);
    events_ += event;
    // With spared_ at 1 the first call lowers it to 0 and passes; the second throws and forgets
    // the failure, so what the caller does next works.
    if (failure_ && spared_-- == 0) throw Error(*std::exchange(failure_, std::nullopt), "The bus fails");
    return lock;
}

size_t Instrument::Write(std::string_view bytes, bool end, int) {
    const auto lock = Begin("");
    const std::string_view taken = bytes.substr(0, takesAtMost);
    // When takesAtMost cuts the message, END waits for the call that takes the last byte.
    end = end && HasEnd() && !taken.empty() && taken.size() == bytes.size();
    events_.append(taken).append(end ? "<END>" : "");
    input_ += taken;
    if (end && !input_.ends_with('\n')) input_ += '\n';
    if (input_.ends_with('\n')) {
        const auto answer = answers_.find(std::exchange(input_, {}));
        output_ = said_ = answer == answers_.end() ? "" : answer->second;
    }
    return taken.size();
}

adapter::Piece Instrument::Read(size_t count, std::optional<char> last, int timeout) {
    auto lock = Begin("");
    mostAskedFor = std::max(mostAskedFor, count);
    size_t length = count;
    // Take an output of A;B and a line feed, and a count of 10. With ; as the last byte the read
    // is 2 bytes long. Without one, END shortens it to the 4 there are, while a serial line goes
    // on wanting 10 and times out, with the output untouched.
    if (const size_t at = last ? output_.find(*last) : output_.npos; at < length) length = at + 1;
    if (HasEnd() && !output_.empty()) length = std::min(length, output_.size());
    if (length <= output_.size()) {
        const adapter::Piece piece{std::string(output_.substr(0, std::min(length, givesAtMost))),
                                   length > givesAtMost};
        output_.remove_prefix(piece.bytes.size());
        return piece;
    }
    // Nothing more will come, so a time-out need not be waited for.
    if (timeout != -1) throw Error(Error::kTimeout, "The instrument does not answer");
    readerWaits_ = true;
    changed_.notify_all();
    // Only Clear ends this wait, which frees the lock meanwhile.
    changed_.wait(lock, [&] { return !readerWaits_; });
    throw Error(Error::kOther, "The read was ended");
}

void Instrument::Clear() {
    const auto lock = Begin("<clear>");
    input_.clear();
    output_ = {};
    readerWaits_ = false;
    changed_.notify_all();
}

uint8_t Instrument::SerialPoll() {
    const auto lock = Begin("<serial poll>");
    return statusByte;
}

void Instrument::RemoteEnable(int mode) {
    Begin("<REN " + to_string(mode) + ">");
}

void Instrument::Peek(int space, int offset, size_t width, std::span<std::byte> buffer) {
    // A transfer that fails leaves rubbish.
    std::ranges::fill(buffer, std::byte{0xEE});
    const auto lock = Begin(RegisterEvent("in", space, offset, width, buffer.size()));
    // The map goes by single bytes whatever the width, and a register not yet written reads as 0.
    for (std::byte& byte : buffer) byte = registers_[{space, offset++}];
}

void Instrument::Poke(int space, int offset, size_t width, std::span<const std::byte> buffer) {
    const auto lock = Begin(RegisterEvent("out", space, offset, width, buffer.size()));
    for (const std::byte byte : buffer) registers_[{space, offset++}] = byte;
}
