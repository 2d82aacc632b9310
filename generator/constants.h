#pragma once

#include <string>
#include <vector>

#include "generator/module.h"

namespace generator {

/// The value of one constant in C++.
struct ConstantValue {
    std::string name;
    std::string elementType;            ///< of a list; empty for a single value
    std::vector<std::string> elements;  ///< a single value is the only one

    bool operator==(const ConstantValue&) const = default;
};

/// All that a body is given on some families; without families, on the others.
struct ConstantRow {
    std::vector<std::string> families;
    std::vector<ConstantValue> values;  ///< in the order of the body's struct
};

/// Holds what the description gives to what the body declares. The last row is that for all other families.
std::vector<ConstantRow> ResolveConstants(const Resolved& module, const Interface& interface,
                                          const Signature& signature);

}  // namespace generator
