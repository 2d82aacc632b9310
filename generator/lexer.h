#pragma once

#include <string>
#include <vector>

namespace generator {

struct Token {
    enum class Kind { Word, Number, Text, Sign, Help, End } kind = Kind::End;
    std::string text;
    int line = 0;
    int column = 0;
    bool firstOnLine = false;

    /// Whether it is this word or sign, and not a text that reads the same.
    bool Is(const std::string& word) const { return kind != Kind::Text && text == word; }
};

/// The last one is the end of the file.
using Tokens = std::vector<Token>;

Tokens ReadTokens(const std::string& path);

}  // namespace generator
