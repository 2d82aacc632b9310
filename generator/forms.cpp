#include "generator/forms.h"

#include <algorithm>

#include "generator/description.h"

namespace generator {

namespace {

Tokens::iterator Next(Tokens::iterator from, Tokens& tokens, const std::string& sign,
                      const std::string& path) {
    const auto found = std::find_if(from, tokens.end(), [&](const Token& token) { return token.Is(sign); });
    if (found == tokens.end()) throw Mistake{{path, from->line}, "the form has no " + sign};
    return found;
}

std::string Filled(std::string text, const std::vector<std::string>& places,
                   const std::vector<std::string>& texts) {
    for (size_t i = 0; i < places.size(); ++i) {
        const std::string place = "{" + places[i] + "}";
        for (size_t at = 0; (at = text.find(place, at)) != std::string::npos; at += texts[i].size())
            text.replace(at, place.size(), texts[i]);
    }
    return text;
}

}  // namespace

void TakeForms(const std::string& path, Tokens& tokens, Forms& forms) {
    for (auto word = tokens.begin(); word != tokens.end();) {
        if (!word->Is("form") || !word->firstOnLine || word->column != 0) {
            ++word;
            continue;
        }
        const auto name = word + 1;
        const auto body = Next(name, tokens, "{", path);
        const auto end = Next(body, tokens, "}", path);
        Form& form = forms[name->text];
        if (!form.members.empty()) throw Mistake{{path, name->line}, "there are two forms " + name->text};
        for (auto place = name + 1; place != body; ++place)
            if (place->kind == Token::Kind::Word) form.places.push_back(place->text);
        form.members.assign(body + 1, end);
        word = tokens.erase(word, end + 1);
    }
}

Tokens Fill(const Form& form, const std::vector<std::string>& texts, int line) {
    Tokens filled = form.members;
    for (Token& token : filled) {
        token.line = line;
        if (token.kind == Token::Kind::Text || token.kind == Token::Kind::Help) {
            token.text = Filled(std::move(token.text), form.places, texts);
        } else {
            const auto place = std::ranges::find(form.places, token.text);
            if (place != form.places.end()) token.text = texts[place - form.places.begin()];
        }
    }
    return filled;
}

}  // namespace generator
