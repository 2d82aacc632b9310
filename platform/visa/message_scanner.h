#pragma once

#include <cstddef>

namespace mervon {

/// Follows IEEE 488.2 messages, to an instrument or from one, byte by byte, and tells what each byte is.
///
///     TITLE "Lot #42, ""B""";*ESE #H10;DATA #14a;?"
///           ~~~~~~~~~~~~~~~~                ^^^====    ~ quoted   ^ header   = data
///
/// Only a block of definite length can hold the terminator: it also ends a quote that nobody closed.
class MessageScanner {
public:
    enum class Part {
        Text,
        Quoted,
        Header,     ///< of a block, unless text follows: "#H10" is a number
        HeaderEnd,  ///< DataLeft is the block's length
        Data,
        OpenBlock,  ///< "#0" has no length: all up to the terminator is data
        End,
    };

    char terminator = '\n';

    Part Take(char byte);
    /// Passes at most DataLeft bytes without looking at them.
    void SkipData(size_t count);
    /// The next byte begins a message.
    void Reset() { state_ = State::Start; }

    size_t DataLeft() const { return state_ == State::Data ? length_ : 0; }
    bool InMessage() const { return state_ != State::Start; }
    /// In a header, or in the data that one has announced.
    bool InBlock() const { return state_ == State::Sign || state_ == State::Length || state_ == State::Data; }

private:
    enum class State { Start, BetweenWords, Word, Quoted, Sign, Length, Data, OpenBlock };

    Part TakeText(char byte);
    Part TakeHeaderDigit(size_t digit);

    State state_ = State::Start;
    char quote_ = 0;
    size_t digitsLeft_ = 0;
    size_t length_ = 0;
};

}  // namespace mervon
