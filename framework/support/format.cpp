#include "framework/support/format.h"

#include "framework/support/conversion.h"

namespace mervon {

std::string Format(std::string_view format, std::span<const FormatValue> values) {
    std::string out;
    size_t copied = 0, next = 0;
    while (const std::optional<Conversion> conversion = FindConversion(format, copied)) {
        out += format.substr(copied, conversion->begin - copied);
        if (next < values.size()) out += values[next++].Text();
        copied = conversion->end;
    }
    return out += format.substr(copied);
}

}  // namespace mervon
