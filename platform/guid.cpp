/*
 * Writes a GUID as braced, hyphenated hex text and reads it back. Both directions walk the pattern
 * kForm: an X stands for one hex digit, and other characters are written or must match exactly.
 * Between text and fields lies an array of 16 bytes in text order, so digit n belongs to byte n /
 * 2.
 */
#include "platform/guid.h"

#include <charconv>

namespace {

constexpr std::string_view kForm = "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}";

std::array<uint8_t, 16> ToBytes(const GUID& guid) {
    std::array<uint8_t, 16> bytes;
    // Shifts of 24, 16, 8 and 0 turn 0x12345678 into 12 34 56 78, whatever the machine's byte
    // order.
    for (int i = 0; i < 4; ++i) bytes[i] = static_cast<uint8_t>(guid.Data1 >> (24 - 8 * i));
    for (int i = 0; i < 2; ++i) bytes[4 + i] = static_cast<uint8_t>(guid.Data2 >> (8 - 8 * i));
    for (int i = 0; i < 2; ++i) bytes[6 + i] = static_cast<uint8_t>(guid.Data3 >> (8 - 8 * i));
    for (int i = 0; i < 8; ++i) bytes[8 + i] = guid.Data4[i];
    return bytes;
}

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
    constexpr std::string_view digits = "0123456789ABCDEF";
    const auto bytes = ToBytes(guid);
    std::string text;
    size_t digit = 0;
    for (const char c : kForm) {
        if (c != 'X') {
            text += c;
            continue;
        }
        // An even digit takes the high half of its byte: 0x3A gives "3", then "A".
        text += digits[bytes[digit / 2] >> (digit % 2 ? 0 : 4) & 0xF];
        ++digit;
    }
    return text;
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
        // Lower-case digits are accepted too, though GuidToText writes capitals.
        if (std::from_chars(&text[i], &text[i] + 1, value, 16).ec != std::errc()) return false;
        bytes[digit / 2] = static_cast<uint8_t>(bytes[digit / 2] << 4 | value);
        ++digit;
    }
    // The caller's value is set only once the whole text has matched.
    guid = FromBytes(bytes);
    return true;
}
