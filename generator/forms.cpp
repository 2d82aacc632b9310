/*
 * Lifts the forms out of a file's tokens and stamps out copies of their members with texts in the
 * places. TakeForms fills the map that CheckNesting then searches for circles, and Fill works on
 * one form from it. Tokens keep the place where they were written throughout, so mistakes point
 * into the form itself.
 */
#include "generator/forms.h"

#include <algorithm>
#include <regex>

namespace generator {

namespace {

Tokens::iterator Next(Tokens::iterator from, Tokens& tokens, const std::string& sign) {
    // Stopping at the next top-level word as well keeps an unclosed form from swallowing what
    // follows it. The End token stops the search too, so `found` can be read.
    const auto found = std::find_if(
        from, tokens.end(), [&](const Token& token) { return token.Is(sign) || token.BeginsAnother(); });
    if (!found->Is(sign)) throw Mistake{from->written, "the form has no " + sign};
    return found;
}

/// `outer` are the forms that are being filled in when this one is.
void CheckNesting(const Forms& forms, const Form& form, std::vector<const Form*> outer) {
    // `outer` is a copy, so it holds one path alone: if A is like B and C, and both are like D,
    // that is no circle.
    outer.push_back(&form);
    for (size_t i = 1; i < form.members.size(); ++i) {
        const Token& name = form.members[i];
        const auto inner = forms.find(name.text);
        if (!form.members[i - 1].Is("like") || inner == forms.end()) continue;
        if (std::ranges::count(outer, &inner->second))
            throw Mistake{name.written, "the form " + name.text + " is like itself"};
        CheckNesting(forms, inner->second, outer);
    }
}

std::string Filled(std::string text, const std::vector<std::string>& places,
                   const std::vector<std::string>& texts) {
    for (size_t i = 0; i < places.size(); ++i) {
        const std::string place = "{" + places[i] + "}";
        // Going on behind the inserted text keeps a text that contains its own place from being
        // replaced without end.
        for (size_t at = 0; (at = text.find(place, at)) != std::string::npos; at += texts[i].size())
            text.replace(at, place.size(), texts[i]);
    }
    return text;
}

}  // namespace

void TakeForms(Tokens& tokens, Forms& forms) {
    for (auto word = tokens.begin(); word != tokens.end();) {
        if (!word->Is("form") || !word->firstOnLine || word->column != 0) {
            ++word;
            continue;
        }
        const auto name = word + 1;
        const auto body = Next(name, tokens, "{");
        const auto end = Next(body, tokens, "}");
        Form& form = forms[name->text];
        if (!form.members.empty()) throw Mistake{name->written, "there are two forms " + name->text};
        for (auto place = name + 1; place != body; ++place)
            if (place->kind == Token::Kind::Word) form.places.push_back(place->text);
        form.members.assign(body + 1, end);
        // The members are copied by now, since erasing makes `body` and `end` invalid.
        word = tokens.erase(word, end + 1);
    }
}

void CheckNesting(const Forms& forms) {
    for (const auto& [name, form] : forms) CheckNesting(forms, form, {});
}

Tokens Fill(const Form& form, const std::vector<std::string>& texts, int line) {
    static const std::regex unknownPlace(R"(\{[A-Z]+\})");
    Tokens filled = form.members;
    for (size_t i = 0; i < filled.size(); ++i) {
        Token& token = filled[i];
        token.line = line;
        if (token.kind == Token::Kind::Text || token.kind == Token::Kind::Help) {
            token.text = Filled(std::move(token.text), form.places, texts);
            if (std::smatch place; std::regex_search(token.text, place, unknownPlace))
                throw Mistake{token.written, "the form has no place " + place.str()};
        } else if (i == 0 || !filled[i - 1].Is("like")) {
            // A word behind `like` names a form and does not get here, even if a place reads the
            // same.
            const auto place = std::ranges::find(form.places, token.text);
            if (place != form.places.end()) token.text = texts[place - form.places.begin()];
        }
    }
    return filled;
}

}  // namespace generator
