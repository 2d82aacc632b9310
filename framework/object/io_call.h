#pragma once

#include <span>
#include <string_view>

#include "framework/object/node.h"
#include "framework/object/root.h"
#include "framework/trace/method_trace.h"
#include "framework/transport/visa_provider.h"

// How every operation of the I/O manager runs.

namespace mervon {

template <class T>
int32_t Length(std::span<T> values) {
    return static_cast<int32_t>(values.size());
}

// Trace parameters, made only when the call is recorded.

template <class T>
auto In(std::string_view name, const T& value) {
    return [name, &value] { return TraceParamIn(name, value); };
}

template <class T>
auto Out(std::string_view name, T* variable) {
    return [name, variable] { return TraceParamOut(name, variable); };
}

template <class T>
auto InArray(std::string_view name, std::span<const T> values) {
    return [name, values] { return TraceParamInArray(name, values.data(), Length(values)); };
}

template <class T>
auto OutArray(std::string_view name, std::span<T> values) {
    return [name, values] { return TraceParamOut(name, values.data(), Length(values)); };
}

/// Records the call and hands `operation` the provider of the node's root.
template <class Operation, class... Records>
HRESULT Traced(CObjectModelNode& node, std::string_view method, const Operation& operation,
               const Records&... records) {
    const CMethodTrace trace(node.Trace(), "CDriverIOManager", method,
                             [&] { return TraceParamRecords{records()...}; });
    if (!node.IsAttached()) return node.Errors().ReportError(Message::NotInitialized);
    return operation(node.Root().Provider());
}

/// The same for a step that takes a time-out; see CDriverIOProvider::Run. Modes are set only within an
/// exchange: so a personality that is active inside this one still is when its command goes out.
template <class Step, class... Records>
HRESULT Transfer(CObjectModelNode& node, std::string_view method, int32_t timeout, bool poll,
                 const Step& step, const Records&... records) {
    const auto run = [&](CDriverIOProvider& io) {
        const ExchangeLock exchange(io.Session());
        if (const HRESULT hr = node.EnterMode(); FAILED(hr)) return hr;
        return io.Run(node.Errors(), timeout, poll, [&] { return step(io); });
    };
    return Traced(node, method, run, records...);
}

}  // namespace mervon
