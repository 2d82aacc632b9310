#pragma once

#if __cplusplus <= 201703L
#error "The headers in mervon/ need C++20: compile with -std=c++20, or use mervon.h."
#endif

#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

struct GUID {
    uint32_t Data1 = 0;
    uint16_t Data2 = 0;
    uint16_t Data3 = 0;
    std::array<uint8_t, 8> Data4{};

    friend constexpr auto operator<=>(const GUID&, const GUID&) = default;
};

using IID = GUID;
using CLSID = GUID;

inline constexpr GUID GUID_NULL{};

namespace mervon {

namespace guid_detail {

constexpr uint32_t RotateLeft(uint32_t value, int bits) {
    return (value << bits) | (value >> (32 - bits));
}

/// SHA-1 of a short text, at compile time: name-based GUIDs are defined by it.
constexpr std::array<uint32_t, 5> Sha1(std::string_view prefix, std::string_view text) {
    std::array<uint32_t, 5> hash{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
    const size_t length = prefix.size() + text.size();
    const size_t blocks = (length + 8) / 64 + 1;
    const auto byteAt = [&](size_t i) -> uint32_t {
        if (i < prefix.size()) return static_cast<uint8_t>(prefix[i]);
        if (i < length) return static_cast<uint8_t>(text[i - prefix.size()]);
        if (i == length) return 0x80;
        const size_t fromEnd = blocks * 64 - 1 - i;
        return fromEnd < 8 ? static_cast<uint32_t>((uint64_t{length} * 8 >> (fromEnd * 8)) & 0xFF) : 0;
    };
    for (size_t block = 0; block < blocks; ++block) {
        std::array<uint32_t, 80> w{};
        for (size_t i = 0; i < 16; ++i) {
            const size_t at = block * 64 + i * 4;
            w[i] = byteAt(at) << 24 | byteAt(at + 1) << 16 | byteAt(at + 2) << 8 | byteAt(at + 3);
        }
        for (size_t i = 16; i < 80; ++i) w[i] = RotateLeft(w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);
        auto [a, b, c, d, e] = hash;
        for (size_t i = 0; i < 80; ++i) {
            const uint32_t f = i < 20   ? ((b & c) | (~b & d)) + 0x5A827999
                               : i < 40 ? (b ^ c ^ d) + 0x6ED9EBA1
                               : i < 60 ? ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC
                                        : (b ^ c ^ d) + 0xCA62C1D6;
            const uint32_t next = RotateLeft(a, 5) + f + e + w[i];
            e = d;
            d = c;
            c = RotateLeft(b, 30);
            b = a;
            a = next;
        }
        hash[0] += a;
        hash[1] += b;
        hash[2] += c;
        hash[3] += d;
        hash[4] += e;
    }
    return hash;
}

}  // namespace guid_detail

/// The GUID of an interface, a class or a type library: made from its name (RFC 4122, version 5) in one
/// fixed namespace, so that it never changes and no list of numbers has to be kept.
constexpr GUID GuidFromName(std::string_view name) {
    constexpr std::string_view space{"\x6d\x1c\x0b\x52\x3f\x0e\x4b\x7a\x9d\x21\x7e\x44\x0a\x5c\x93\xe8", 16};
    const auto hash = guid_detail::Sha1(space, name);
    GUID guid;
    guid.Data1 = hash[0];
    guid.Data2 = static_cast<uint16_t>(hash[1] >> 16);
    guid.Data3 = static_cast<uint16_t>((hash[1] & 0x0FFF) | 0x5000);
    for (size_t i = 0; i < 4; ++i) {
        guid.Data4[i] = static_cast<uint8_t>(hash[2] >> (24 - 8 * i));
        guid.Data4[i + 4] = static_cast<uint8_t>(hash[3] >> (24 - 8 * i));
    }
    guid.Data4[0] = static_cast<uint8_t>((guid.Data4[0] & 0x3F) | 0x80);
    return guid;
}

/// "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}", as the registry holds it.
std::string GuidToText(const GUID& guid);

/// Reads the form above; anything else gives false and leaves `guid` alone.
bool GuidFromText(std::string_view text, GUID& guid);

}  // namespace mervon
