#include "mervon/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

namespace mervon {

namespace {

constexpr char16_t kRawByte = 0xDC00;
constexpr std::string_view kBlanks = " \t\r\n\v\f";

struct CodePoint {
    char32_t value;
    size_t length;
};

/// The code point at the start of `text`; length 0 when the bytes there are not UTF-8.
CodePoint Decode(std::string_view text) {
    const auto lead = static_cast<uint8_t>(text[0]);
    if (lead < 0x80) return {lead, 1};
    const size_t length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
    if (lead < 0xC2 || lead > 0xF4 || text.size() < length) return {0, 0};
    char32_t value = lead & (0xFF >> (length + 1));
    for (size_t i = 1; i < length; ++i) {
        const auto next = static_cast<uint8_t>(text[i]);
        if ((next & 0xC0) != 0x80) return {0, 0};
        value = value << 6 | (next & 0x3F);
    }
    constexpr char32_t smallest[] = {0, 0, 0x80, 0x800, 0x10000};
    const bool surrogate = value >= 0xD800 && value < 0xE000;
    if (value < smallest[length] || value > 0x10FFFF || surrogate) return {0, 0};
    return {value, length};
}

void AppendUtf8(std::string& out, char32_t value) {
    if (value < 0x80) {
        out += static_cast<char>(value);
        return;
    }
    const int more = value < 0x800 ? 1 : value < 0x10000 ? 2 : 3;
    constexpr uint8_t lead[] = {0, 0xC0, 0xE0, 0xF0};
    out += static_cast<char>(lead[more] | value >> (6 * more));
    for (int i = more - 1; i >= 0; --i) out += static_cast<char>(0x80 | ((value >> (6 * i)) & 0x3F));
}

std::string_view SkipBlanksAndPlus(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
    return text;
}

/// Leaves what follows the number in `text`.
std::optional<double> TakeReal(std::string_view& text) {
    text = SkipBlanksAndPlus(text);
    double value = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
    if (result.ec != std::errc() || !std::isfinite(value)) return std::nullopt;
    text.remove_prefix(static_cast<size_t>(result.ptr - text.data()));
    return value;
}

}  // namespace

std::u16string ToUtf16(std::string_view utf8) {
    std::u16string out;
    out.reserve(utf8.size());
    while (!utf8.empty()) {
        const auto [value, length] = Decode(utf8);
        if (length == 0) {
            out += static_cast<char16_t>(kRawByte | static_cast<uint8_t>(utf8[0]));
        } else if (value < 0x10000) {
            out += static_cast<char16_t>(value);
        } else {
            out += static_cast<char16_t>(0xD7C0 + (value >> 10));
            out += static_cast<char16_t>(0xDC00 | (value & 0x3FF));
        }
        utf8.remove_prefix(length ? length : 1);
    }
    return out;
}

std::string ToUtf8(std::u16string_view text) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        const bool pair =
            (unit & 0xFC00) == 0xD800 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
        if (pair) {
            AppendUtf8(out, 0x10000 + ((unit & 0x3FFu) << 10) + (text[++i] & 0x3FFu));
        } else if (unit >= 0xDC80 && unit <= 0xDCFF) {
            out += static_cast<char>(unit & 0xFF);
        } else {
            AppendUtf8(out, (unit & 0xF800) == 0xD800 ? 0xFFFD : unit);
        }
    }
    return out;
}

std::string NumberText(double value) {
    char buffer[40];
    char* end = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::general, 15).ptr;
    return {buffer, end};
}

std::string HexText(uint32_t value, int digits) {
    std::string text;
    while (digits-- > 0) text += "0123456789ABCDEF"[value >> (4 * digits) & 0xF];
    return text;
}

std::optional<double> ParseReal(std::string_view text) {
    return TakeReal(text);
}

std::optional<double> ParseRealAlone(std::string_view text) {
    const std::optional<double> number = TakeReal(text);
    return Trim(text).empty() ? number : std::nullopt;
}

std::optional<int64_t> ParseWhole(std::string_view text) {
    constexpr int64_t largest = std::numeric_limits<int64_t>::max();
    const std::optional<double> number = ParseReal(text);
    if (!number) return std::nullopt;
    if (std::abs(*number) >= static_cast<double>(largest)) return *number < 0 ? -largest : largest;
    return static_cast<int64_t>(*number);
}

std::optional<int64_t> ParseInteger(std::string_view text) {
    text = SkipBlanksAndPlus(text);
    int64_t value = 0;
    const std::errc failure = std::from_chars(text.data(), text.data() + text.size(), value).ec;
    if (failure == std::errc::result_out_of_range) return text.starts_with('-') ? INT64_MIN : INT64_MAX;
    if (failure != std::errc()) return std::nullopt;
    return value;
}

double NoNumber() {
    return std::numeric_limits<double>::quiet_NaN();
}

std::string UpperCase(std::string_view text) {
    std::string upper(text);
    for (char& c : upper)
        if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 32);
    return upper;
}

bool EqualIgnoringCase(std::string_view left, std::string_view right) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    if (left.size() != right.size()) return false;
    for (size_t i = 0; i < left.size(); ++i)
        if (lower(left[i]) != lower(right[i])) return false;
    return true;
}

std::string_view Trim(std::string_view text) {
    const size_t first = text.find_first_not_of(kBlanks);
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

std::vector<std::string_view> Cut(std::string_view text, std::string_view separator) {
    std::vector<std::string_view> items;
    if (text.empty()) return items;
    size_t end = 0;
    while (!separator.empty() && (end = text.find(separator)) != std::string_view::npos) {
        items.push_back(text.substr(0, end));
        text.remove_prefix(end + separator.size());
    }
    items.push_back(text);
    return items;
}

}  // namespace mervon
