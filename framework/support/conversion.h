#pragma once

#include <optional>
#include <string_view>

namespace mervon {

/// The place for a value in a command's text: "%d", "%s", "%.15g", or "%2$s" for the second argument.
struct Conversion {
    size_t begin, end;
    char letter;
    std::optional<size_t> argument;  ///< counted from 0, where the conversion names one
    char before;                     ///< a blank at the start of the text

    /// As in "MARK%d:X": a whole number that is a part of the command's header, and no parameter of it.
    constexpr bool IsHeaderNumber() const {
        return letter == 'd' && !argument && before != ' ' && before != ',';
    }
};

/// The first conversion at `from` or behind it.
constexpr std::optional<Conversion> FindConversion(std::string_view text, size_t from = 0) {
    const size_t begin = text.find('%', from);
    const size_t letter = text.find_first_of("dsgf", begin);
    if (letter == std::string_view::npos) return std::nullopt;
    Conversion found{begin, letter + 1, text[letter], std::nullopt, begin > 0 ? text[begin - 1] : ' '};
    if (letter > begin + 2 && text[begin + 2] == '$') found.argument = text[begin + 1] - '1';
    return found;
}

}  // namespace mervon
