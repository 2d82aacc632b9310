#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "framework/tables/member.h"
#include "framework/trace/tracer.h"
#include "mervon/owned.h"

namespace mervon {

/// One parameter of a recorded call. What goes in is copied. What comes out is read when the call ends, so
/// the variable must outlive the CMethodTrace.
struct TraceParamRecord {
    std::string_view name;
    Direction direction;
    Variant value;       ///< by reference when it comes out
    int32_t count = -1;  ///< of elements, when `value` refers to a plain array
    /// Takes the place of `value` for variables that no VARIANT can refer to.
    std::function<Variant()> read = nullptr;
    bool starred = false;  ///< the file shows the name as "*name", as for a list of values that goes in
};

using TraceParamRecords = std::vector<TraceParamRecord>;

/// The VARIANT type of a variable.
template <class T>
constexpr VARTYPE TraceTypeOf() {
    if constexpr (std::is_same_v<T, uint8_t>) return VT_UI1;
    if constexpr (std::is_same_v<T, int16_t>) return VT_I2;
    if constexpr (std::is_same_v<T, uint16_t>) return VT_UI2;
    if constexpr (std::is_same_v<T, int32_t> || std::is_enum_v<T>) return VT_I4;
    if constexpr (std::is_same_v<T, uint32_t>) return VT_UI4;
    if constexpr (std::is_same_v<T, float>) return VT_R4;
    if constexpr (std::is_same_v<T, double>) return VT_R8;
    if constexpr (std::is_same_v<T, BSTR>) return VT_BSTR;
    if constexpr (std::is_same_v<T, SAFEARRAY*>) return VT_ARRAY;
    if constexpr (std::is_same_v<T, VARIANT>) return VT_VARIANT;
    if constexpr (std::is_convertible_v<T, IUnknown*>) return VT_UNKNOWN;
    return VT_EMPTY;
}

/// The value that a variable of this type holds now. One that cannot be copied is recorded as "(unknown)".
Variant TraceCopy(VARTYPE type, const void* variable);
Variant TraceReference(VARTYPE type, const void* variable);

/// Numbers, texts, a bool, BSTR, VARIANT or SAFEARRAY*. A VARIANT_BOOL is a number here: -1 or 0.
template <class T>
TraceParamRecord TraceParamIn(std::string_view name, const T& value) {
    if constexpr (std::is_convertible_v<T, std::string_view>) {
        return {name, Direction::In, Variant(std::string_view(value))};
    } else if constexpr (std::is_same_v<T, bool>) {
        return {name, Direction::In, Variant(value)};
    } else {
        static_assert(TraceTypeOf<T>() != VT_EMPTY);
        return {name, Direction::In, TraceCopy(TraceTypeOf<T>(), &value)};
    }
}

template <class T>
TraceParamRecord TraceParamInArray(std::string_view name, const T* elements, int32_t count) {
    static_assert(TraceTypeOf<T>() != VT_EMPTY);
    return {name, Direction::In, TraceReference(TraceTypeOf<T>(), elements), count};
}

/// A variable, or an array when it has a count. Also takes the C++ forms of a reply: bool* and std::string*.
template <class T>
TraceParamRecord TraceParamOut(std::string_view name, const T* variable, int32_t count = -1) {
    if constexpr (std::is_same_v<T, std::string>) {
        return {name, Direction::Out, {}, -1, [variable] { return Variant(std::string_view(*variable)); }};
    } else if constexpr (std::is_same_v<T, bool>) {
        return {name, Direction::Out, {}, -1, [variable] { return Variant(*variable); }};
    } else {
        static_assert(TraceTypeOf<T>() != VT_EMPTY);
        return {name, Direction::Out, TraceReference(TraceTypeOf<T>(), variable), count};
    }
}

/// Recorded twice: as the call found the variable, and as it left it.
template <class T>
TraceParamRecord TraceParamInOut(std::string_view name, const T* variable) {
    static_assert(TraceTypeOf<T>() != VT_EMPTY);
    return {name, Direction::InOut, TraceReference(TraceTypeOf<T>(), variable)};
}

/// A parameter as its description and the client's argument give it.
TraceParamRecord ParameterRecord(const Parameter& parameter, const Argument& argument);

/// Records one call in the trace document for as long as it runs:
///
///     const CMethodTrace trace(node.Trace(), "CDriverIOManager", "InstrQuery", [&] {
///         return TraceParamRecords{TraceParamIn("strCommand", command), TraceParamOut("plResult", result)};
///     });
///
/// Calls made meanwhile on the same thread are nested in it. The function runs only while tracing is on.
/// Whatever fails here stays here: neither the call nor its error object notices.
class CMethodTrace {
public:
    template <class MakeRecords>
    CMethodTrace(const CTraceManager& owner, std::string_view interface, std::string_view method,
                 const MakeRecords& makeRecords)
        : CMethodTrace(owner.GetTracer(), interface, method, makeRecords) {}
    template <class MakeRecords>
    CMethodTrace(CTracer& tracer, std::string_view interface, std::string_view method,
                 const MakeRecords& makeRecords) {
        if (tracer.IsTracing()) WriteStartRecord(tracer, interface, method, std::cref(makeRecords));
    }
    ~CMethodTrace() {
        if (tracer_) WriteEndRecord();
    }
    CMethodTrace(const CMethodTrace&) = delete;

private:
    void WriteStartRecord(CTracer& tracer, std::string_view interface, std::string_view method,
                          const std::function<TraceParamRecords()>& makeRecords) noexcept;
    void WriteEndRecord() noexcept;

    CTracer* tracer_ = nullptr;  ///< set once the call stands in the document
    ComPtr<IXMLDOMElement> parent_, element_;
    TraceParamRecords records_;
    int64_t startTime_ = 0;
};

}  // namespace mervon
