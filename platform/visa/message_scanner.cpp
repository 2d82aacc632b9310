#include "platform/visa/message_scanner.h"

namespace mervon {

namespace {

/// All beyond ASCII counts as a letter.
bool IsLetterOrDigit(unsigned char byte) {
    return (byte >= 'A' && byte <= 'Z') || (byte >= 'a' && byte <= 'z') || (byte >= '0' && byte <= '9') ||
           byte >= 0x80;
}

}  // namespace

MessageScanner::Part MessageScanner::Take(char byte) {
    if (state_ == State::Data) {
        SkipData(1);
        return Part::Data;
    }
    if (byte == terminator) {
        Reset();
        return Part::End;
    }
    switch (state_) {
        case State::OpenBlock: return Part::OpenBlock;
        case State::Quoted:
            if (byte == quote_) state_ = State::BetweenWords;  // a doubled quote opens the text again
            return Part::Quoted;
        case State::Sign:
        case State::Length:
            if (byte >= '0' && byte <= '9') return TakeHeaderDigit(static_cast<size_t>(byte - '0'));
            state_ = State::Word;
            TakeText(byte);
            return Part::Text;
        default: return TakeText(byte);
    }
}

MessageScanner::Part MessageScanner::TakeText(char byte) {
    if (byte == '#') {
        state_ = State::Sign;
        return Part::Header;
    }
    // Within a word these are an apostrophe and inches.
    if ((byte == '\'' || byte == '"') && state_ != State::Word) {
        state_ = State::Quoted;
        quote_ = byte;
        return Part::Quoted;
    }
    state_ = IsLetterOrDigit(byte) ? State::Word : State::BetweenWords;
    return Part::Text;
}

MessageScanner::Part MessageScanner::TakeHeaderDigit(size_t digit) {
    if (state_ == State::Sign) {
        state_ = digit == 0 ? State::OpenBlock : State::Length;
        digitsLeft_ = digit;
        length_ = 0;
        return digit == 0 ? Part::OpenBlock : Part::Header;
    }
    length_ = length_ * 10 + digit;
    if (--digitsLeft_ > 0) return Part::Header;
    state_ = length_ > 0 ? State::Data : State::BetweenWords;
    return Part::HeaderEnd;
}

void MessageScanner::SkipData(size_t count) {
    length_ -= count;
    if (length_ == 0) state_ = State::BetweenWords;
}

}  // namespace mervon
