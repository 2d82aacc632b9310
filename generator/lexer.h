#pragma once

#include <string>
#include <vector>

#include "generator/description.h"

namespace generator {

struct Token {
    enum class Kind { Word, Number, Text, Sign, Help, End } kind = Kind::End;
    std::string text;
    int line = 0;
    int column = 0;
    bool firstOnLine = false;
    Place written = {};  ///< a form's tokens take the `line` of whoever is like it, but were written here

    /// Whether it is this word or sign, and not a text that reads the same.
    bool Is(const std::string& word) const { return kind != Kind::Text && text == word; }
    /// What was opened before such a token has to be closed by then.
    bool BeginsAnother() const {
        return kind == Kind::End ||
               (column == 0 && (Is("enum") || Is("interface") || Is("class") || Is("form")));
    }
};

/// The last one is the end of the file.
using Tokens = std::vector<Token>;

Tokens ReadTokens(const std::string& path);

}  // namespace generator
