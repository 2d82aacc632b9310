#pragma once

#include <span>
#include <type_traits>
#include <utility>
#include <variant>

#include "mervon/com.h"

// What the generator tells the walk: which members there are, and how each is called.

namespace mervon::walk {

enum class Type { Bool, Byte, Short, Long, Enum, Double, String, Interface };
enum class Direction { In, Out, InOut };

struct Enum {
    std::span<const int32_t> values;
    /// For an analyzer to answer with, so that a query succeeds. Which value each stands for is not told.
    std::span<const char* const> keywords;
};

struct Parameter {
    const char* name;
    Type type;
    bool array;
    Direction direction;
    const Enum* enumeration = nullptr;
};

/// An argument as a function takes it.
using Word = std::variant<int16_t, uint16_t, int32_t, uint32_t, double, void*>;

struct Member {
    const char* name;  ///< "IMervonStatus::Clear"
    const IID& iid;
    std::span<const IID* const>
        tables;              ///< the interfaces whose tables have it: its own, or those that extend it
    const char* itemGetter;  ///< the member that gives the objects with this one; empty for the driver's own
    std::span<const Parameter> parameters;
    const void* method;  ///< a Method, for `call`
    HRESULT (*call)(const void* method, IUnknown* object, const Word* arguments);
    int slot = 0;  ///< of a personality that others write
};

struct Driver {
    const char* personality;  ///< empty for the host
    const CLSID* clsid;       ///< null for a personality that others write
    std::span<const Member> members;
};

extern const Driver kMervon, kMervonEdgeGSM, kMervonWCDMA;
extern const Driver kMervonSA, kMervonBasic, kMervonOFDMA, kMervonPNoise;

// ---- Calling. Members with the same parameters share this code, which keeps the lists quick to compile.

template <class... Parameters>
using Method = HRESULT (IUnknown::*)(Parameters...);

/// Throws when the word is of another type.
template <class T>
T As(const Word& word) {
    if constexpr (std::is_pointer_v<T>)
        return static_cast<T>(std::get<void*>(word));
    else if constexpr (std::is_enum_v<T>)
        return static_cast<T>(std::get<int32_t>(word));
    else
        return std::get<T>(word);
}

template <class... Parameters>
HRESULT CallMethod(const void* method, IUnknown* object, const Word* arguments) {
    return [&]<size_t... i>(std::index_sequence<i...>) {
        return (object->**static_cast<const Method<Parameters...>*>(method))(As<Parameters>(arguments[i])...);
    }
    (std::index_sequence_for<Parameters...>());
}

}  // namespace mervon::walk
