#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

namespace generator {

/// One constant of a body, as its struct declares it. framework/tables/constants.h tells of the kinds.
struct DeclaredConstant {
    enum class Kind { Flag, Number, Numbers, Text, EnumValue, Items, Properties, IndexedNames } kind;
    std::string name;
    bool required;
};

struct DeclaredBody {
    std::string type;  ///< of its constants; empty when it has none
    std::vector<DeclaredConstant> constants;
};

/// The functions that descriptions may name.
struct Declarations {
    std::map<std::string, DeclaredBody> bodies;
    std::set<std::string> operations;  ///< of the driver
};

Declarations ReadDeclarations(const std::vector<std::string>& headers);

}  // namespace generator
