#pragma once

#if __cplusplus <= 201703L
#error "The headers in mervon/ need C++20: compile with -std=c++20, or use mervon.h."
#endif

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Text and number forms that never follow the process's locale.

namespace mervon {

/// Bytes that are not UTF-8 are carried as U+DC80 to U+DCFF and come back unchanged from ToUtf8, because an
/// instrument's reply may hold any byte.
std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view text);

/// A real as instrument commands write it: up to 15 significant digits, "1000000", "1.5e+20", never "1,5".
std::string NumberText(double value);

/// The lowest digits of a number in hexadecimal form.
std::string HexText(uint32_t value, int digits);

/// Reads a leading number after blanks and an optional plus sign. Words such as "inf" and "nan" are not
/// numbers.
std::optional<double> ParseReal(std::string_view text);
/// The same where nothing but blanks may follow the number.
std::optional<double> ParseRealAlone(std::string_view text);
/// A whole number in a reply, which may be written as a real: "+1.9E+01" and "19.7" are 19. One that is too
/// large reads as the largest there is.
std::optional<int64_t> ParseWhole(std::string_view text);
/// Leading digits with their sign, for texts that never hold a real: an option, a port, a block's length.
/// Too many digits give the nearest number there is.
std::optional<int64_t> ParseInteger(std::string_view text);

/// What a real reads as when the instrument's reply holds no number: a quiet NaN.
double NoNumber();

// ASCII only: names and keywords are ASCII.
std::string UpperCase(std::string_view text);
bool EqualIgnoringCase(std::string_view left, std::string_view right);
std::string_view Trim(std::string_view text);

/// The parts between the separators; none for an empty text.
std::vector<std::string_view> Cut(std::string_view text, std::string_view separator);

}  // namespace mervon
