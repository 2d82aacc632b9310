#pragma once

#include <map>
#include <string>
#include <vector>

#include "generator/lexer.h"

namespace generator {

/// Members that several interfaces have alike: form NAME(PLACE, PLACE...) { members }. A place stands in the
/// members as a word, and within their texts as {PLACE}.
struct Form {
    std::vector<std::string> places;
    Tokens members;
};

using Forms = std::map<std::string, Form>;

/// Moves the forms of a file from its tokens to `forms`.
void TakeForms(Tokens& tokens, Forms& forms);
/// A form may be like others, but not in a circle.
void CheckNesting(const Forms& forms);

/// The form's members with these texts in its places, as if they stood on that line.
Tokens Fill(const Form& form, const std::vector<std::string>& texts, int line);

}  // namespace generator
