/*
 * Cuts the text of a description into tokens in one pass. Run alternates between SkipBlanks, which
 * moves to the next token, and Next, which reads it; both advance the same position. The End token
 * that Run adds lets later searches stop without testing for the end of the list.
 */
#include "generator/lexer.h"

#include <cctype>

#include "platform/base/file.h"

namespace generator {

namespace {

class Lexer {
public:
    Lexer(std::string path, const std::string& text) : path_(std::move(path)), text_(text) {}

    std::vector<Token> Run() {
        std::vector<Token> tokens;
        while (SkipBlanks()) {
            Token token = Next();
            // No token goes past its line, so comparing with the line of the token before is
            // enough.
            token.firstOnLine = tokens.empty() || tokens.back().line != token.line;
            token.written = {path_, token.line};
            tokens.push_back(std::move(token));
        }
        tokens.push_back({Token::Kind::End, "the end of the file", line_, 0, true, {path_, line_}});
        return tokens;
    }

private:
    bool SkipBlanks() {
        while (at_ < text_.size()) {
            const char c = text_[at_];
            if (c == '\n') {
                ++line_;
                lineStart_ = at_ + 1;
            } else if (c == '#' && text_.compare(at_, 2, "##") != 0) {
                // A single # is a comment, while ## is left for Next as help. The line break is
                // not skipped here, so that the next round counts the line.
                at_ = std::min(text_.find('\n', at_), text_.size());
                continue;
            } else if (c != ' ' && c != '\t' && c != '\r') {
                return true;
            }
            ++at_;
        }
        return false;
    }

    Token Next() {
        Token token{Token::Kind::Sign, "", line_, static_cast<int>(at_ - lineStart_), false};
        const char c = text_[at_];
        if (c == '#') {
            const size_t end = std::min(text_.find('\n', at_), text_.size());
            // A bare ## gives an empty help text: the search stops at the line break, or its npos
            // is cut back to `end`.
            const size_t start = std::min(text_.find_first_not_of(' ', at_ + 2), end);
            token.kind = Token::Kind::Help;
            token.text = text_.substr(start, end - start);
            at_ = end;
        } else if (c == '"' || c == '\'') {
            token.kind = Token::Kind::Text;
            token.text = QuotedText(c);
        } else if (std::isalpha(static_cast<unsigned char>(c)) || c == '_') {
            token.kind = Token::Kind::Word;
            token.text =
                While([](char d) { return std::isalnum(static_cast<unsigned char>(d)) || d == '_'; });
        } else if (std::isdigit(static_cast<unsigned char>(c)) || c == '-' || c == '+' || c == '.') {
            token.kind = Token::Kind::Number;
            // Letters and signs inside belong to the number too, so 1e-3 and 0x1F are one token,
            // and so is 2-5.
            token.text = While([](char d) {
                return std::isalnum(static_cast<unsigned char>(d)) || d == '.' || d == '-' || d == '+';
            });
        } else {
            token.text = text_.substr(at_++, 1);
        }
        return token;
    }

    std::string QuotedText(char quote) {
        std::string value;
        for (++at_; at_ < text_.size() && text_[at_] != quote; ++at_) {
            if (text_[at_] == '\n') break;
            // The backslash is dropped and the next character taken as it is: \" gives a quote,
            // and \n gives the letter n.
            if (text_[at_] == '\\' && at_ + 1 < text_.size()) ++at_;
            value += text_[at_];
        }
        if (at_ >= text_.size() || text_[at_] != quote)
            throw Mistake{{path_, line_}, "the text has no closing quote"};
        ++at_;
        return value;
    }

    template <class Test>
    std::string While(Test test) {
        const size_t start = at_;
        while (at_ < text_.size() && test(text_[at_])) ++at_;
        return text_.substr(start, at_ - start);
    }

    const std::string path_;
    const std::string& text_;
    size_t at_ = 0, lineStart_ = 0;
    int line_ = 1;
};

}  // namespace

Tokens ReadTokens(const std::string& path) {
    // The lexer holds only a reference to the text, so Run has to finish within this expression,
    // while the text still lives.
    return Lexer(path, mervon::ReadFile(path)).Run();
}

}  // namespace generator
