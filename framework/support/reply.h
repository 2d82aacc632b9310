#pragma once

#include <string>
#include <string_view>
#include <vector>

// The texts in an instrument's reply. Its numbers are read by the functions of mervon/text.h.

namespace mervon {

/// What stands between the commas, also inside quotes; commas at the start or in a row part no empty fields.
/// A reply with fewer than `least` fields is filled up with empty ones.
std::vector<std::string> Fields(std::string_view reply, size_t least = 0, std::string_view separator = ",");

/// The whole reply without its quotes. Where it begins with one, a doubled quote inside a text is one quote.
std::string Unquoted(std::string_view reply);

/// The text that a reply begins with, as it was set: it ends at its closing quote. Of a reply that begins
/// otherwise it is the first field, without any quotes.
std::string FirstField(std::string_view reply);

}  // namespace mervon
