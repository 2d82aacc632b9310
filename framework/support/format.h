#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>

#include "mervon/text.h"

namespace mervon {

/// A value that goes into a command text. Its own type decides how it is written, not the conversion's
/// letter.
class FormatValue {
public:
    FormatValue(int32_t number) : text_(std::to_string(number)) {}
    FormatValue(uint32_t number) : text_(std::to_string(number)) {}
    FormatValue(double number) : text_(NumberText(number)) {}
    FormatValue(bool) = delete;
    FormatValue(std::string text) : text_(std::move(text)) {}
    FormatValue(std::string_view text) : text_(text) {}
    FormatValue(const char* text) : text_(text) {}

    const std::string& Text() const { return text_; }

private:
    std::string text_;
};

/// Fills the conversions of a command text ("%d", "%s", "%.15g") with the values in order, whatever the
/// process's locale. A conversion without a value stays empty.
std::string Format(std::string_view format, std::span<const FormatValue> values);

template <class... Values>
std::string Format(std::string_view format, const Values&... values) {
    const std::initializer_list<FormatValue> list{FormatValue(values)...};
    return Format(format, std::span(list.begin(), list.size()));
}

}  // namespace mervon
