#include "framework/support/format.h"

namespace mervon {

std::string Format(std::string_view format, std::span<const FormatValue> values) {
    constexpr std::string_view conversions = "dsgf";
    std::string out;
    size_t next = 0;
    for (size_t percent; (percent = format.find('%')) != std::string_view::npos;) {
        out += format.substr(0, percent);
        const size_t letter = format.find_first_of(conversions, percent);
        if (letter == std::string_view::npos) return out += format.substr(percent);
        if (next < values.size()) out += values[next++].Text();
        format.remove_prefix(letter + 1);
    }
    return out += format;
}

}  // namespace mervon
