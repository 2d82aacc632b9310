#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mervon {

struct Option {
    std::string name;
    std::string value;
};

/// Cuts "RangeCheck=false, Simulate=true" into its pairs, in the order in which they are applied. What is no
/// pair is skipped.
std::vector<Option> ParseOptionString(std::string_view text);

/// "true", "VI_TRUE", "1" and their opposites, in any case; anything else is no truth value.
std::optional<bool> ParseTruth(std::string_view word);

}  // namespace mervon
