#include "generator/layout.h"

#include <algorithm>
#include <cstring>
#include <sstream>
#include <vector>

namespace generator {

namespace {

constexpr size_t kWidth = 110;
constexpr size_t kFarthestIndent = 44;

using Columns = std::vector<size_t>;

/// Where a line of code ends, and the columns of the brackets that are open there.
struct Break {
    size_t at = 0;
    Columns brackets;
};

/// The last comma that still fits; those of outer brackets come first, so that what stands in inner ones
/// stays together. Where the rest would stand too far in, the line ends behind its first bracket.
Break FindBreak(const std::string& line, Columns brackets) {
    Break found, behindBracket;
    bool inText = false;
    for (size_t at = 0; at < kWidth; ++at) {
        const char sign = line[at];
        if (sign == '\\') {
            ++at;
        } else if (sign == '"') {
            inText = !inText;
        } else if (inText) {
            continue;
        } else if (std::strchr("({[<", sign)) {
            if (brackets.empty()) behindBracket = {at + 1, {line.find_first_not_of(' ') + 3}};
            brackets.push_back(at);
        } else if (std::strchr(")}]>", sign) && !brackets.empty()) {
            brackets.pop_back();
        } else if (line.compare(at, 2, ", ") == 0 && !brackets.empty() &&
                   (found.at == 0 || brackets.size() <= found.brackets.size())) {
            found = {at + 1, brackets};
        }
    }
    const bool isTooFarIn = found.at == 0 || found.brackets.back() >= kFarthestIndent;
    return isTooFarIn && behindBracket.at > 0 ? behindBracket : found;
}

std::string FitCode(std::string line) {
    std::string fitted;
    Columns brackets;
    while (line.size() > kWidth) {
        const Break end = FindBreak(line, brackets);
        if (end.at == 0) break;
        fitted += line.substr(0, end.at) + "\n";
        brackets = end.brackets;
        line = std::string(brackets.back() + 1, ' ') + line.substr(line.find_first_not_of(' ', end.at));
    }
    return fitted + line;
}

std::string FitComment(std::string line) {
    const size_t start = line.find('/');
    const std::string lead = std::string(start, ' ') + (line[start + 1] == '*' ? " * " : "/// ");
    std::string fitted;
    while (line.size() > kWidth) {
        const size_t end = line.rfind(' ', std::min(kWidth, line.size() - 4));  // "*/" never stands alone
        if (end < lead.size()) break;
        fitted += line.substr(0, end) + "\n";
        line = lead + line.substr(end + 1);
    }
    return fitted + line;
}

}  // namespace

std::string FitLines(const std::string& code) {
    std::istringstream lines(code);
    std::string fitted;
    for (std::string line; std::getline(lines, line);) {
        const char first = line[std::min(line.find_first_not_of(' '), line.size())];
        fitted += (first == '#' ? line : first == '/' ? FitComment(line) : FitCode(line)) + "\n";
    }
    return fitted;
}

}  // namespace generator
