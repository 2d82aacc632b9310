/*
 * Converts a GUID to its braced, hyphenated text and back; reading checks each character against
 * one fixed pattern.
 */
#include "mervon/guid.h"

#include <charconv>

#include "mervon/text.h"

namespace mervon {

namespace {

constexpr std::string_view kForm = "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}";

// Bytes come in the order in which the text shows them, highest first: 12 34 56 78 gives Data1
// 0x12345678.
GUID FromBytes(const std::array<uint8_t, 16>& bytes) {
    GUID guid;
    for (int i = 0; i < 4; ++i) guid.Data1 = guid.Data1 << 8 | bytes[i];
    guid.Data2 = static_cast<uint16_t>(bytes[4] << 8 | bytes[5]);
    guid.Data3 = static_cast<uint16_t>(bytes[6] << 8 | bytes[7]);
    for (int i = 0; i < 8; ++i) guid.Data4[i] = bytes[8 + i];
    return guid;
}

}  // namespace

std::string GuidToText(const GUID& guid) {
    std::string last;
    for (const uint8_t byte : guid.Data4) last += HexText(byte, 2);
    // The first two bytes of Data4 form the fourth group, so the hyphen goes in after their four
    // digits.
    return "{" + HexText(guid.Data1, 8) + "-" + HexText(guid.Data2, 4) + "-" + HexText(guid.Data3, 4) + "-" +
           last.insert(4, "-") + "}";
}

bool GuidFromText(std::string_view text, GUID& guid) {
    if (text.size() != kForm.size()) return false;
    std::array<uint8_t, 16> bytes{};
    size_t digit = 0;
    for (size_t i = 0; i < kForm.size(); ++i) {
        if (kForm[i] != 'X') {
            if (text[i] != kForm[i]) return false;
            continue;
        }
        uint8_t value = 0;
        // Parsing one character at a time makes a sign or a space an error; both letter cases
        // pass.
        if (std::from_chars(&text[i], &text[i] + 1, value, 16).ec != std::errc()) return false;
        bytes[digit / 2] = static_cast<uint8_t>(bytes[digit / 2] << 4 | value);
        ++digit;
    }
    guid = FromBytes(bytes);
    return true;
}

}  // namespace mervon
