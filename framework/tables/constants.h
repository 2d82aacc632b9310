#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

// A body that needs constants declares them as a struct, and a description gives them by the same names:
//
//     struct ReadValuesConstants {
//         int32_t most;
//         bool ordered = false;
//     };
//     HRESULT ReadValues(Call& call, const ReadValuesConstants& given);
//
//     body ReadValues(most 6, ordered)
//
// The generator reads the struct and holds the descriptions to it. A constant without an initial value has to
// be given. It is a bool, an int32_t or a std::string_view, possibly std::optional, or has one of the types
// below.

namespace mervon {

/// A value of the member's enum, given by its name.
using EnumConstant = int32_t;

using Numbers = std::span<const int32_t>;

/// Items of the member's class, given by their names: their places, counted from 0.
using ItemPlaces = std::span<const int32_t>;

// A body has at most one of the following lists. Its entries stand without the list's name.

/// A property of the member's interface, and the argument that goes into it or comes out of it.
struct PropertyStep {
    size_t accessor;  ///< among the interface's members
    size_t argument;
};
/// Given by their names: `Enabled, Trace`.
using PropertySteps = std::span<const PropertyStep>;

struct IndexedName {
    std::string_view name;
    std::array<int32_t, 2> indexes;
};
/// Each name is given with a number for each of the member's index parameters: `Rise 2 1, Fall 2 2`.
using IndexedNames = std::span<const IndexedName>;

}  // namespace mervon
