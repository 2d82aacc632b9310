#pragma once

#include <stdexcept>
#include <string>
#include <tuple>
#include <type_traits>
#include <vector>

#include "mervon/error.h"
#include "mervon/host.h"
#include "mervon/owned.h"

// The drivers' interfaces as a C++ program likes them: results are returned, failures are exceptions with the
// driver's text.

using mervon::Bstr;
using mervon::ComPtr;

inline void Check(HRESULT hr) {
    if (FAILED(hr)) throw std::runtime_error(mervon::TakeErrorText());
}

/// What a getter or a reading method gives: text as std::string, a truth value as bool, an interface as
/// ComPtr, an array as std::vector<double>. Arguments before the result follow the member.
template <class Object, class Interface, class... Parameters, class... Arguments>
auto Get(const ComPtr<Object>& object, HRESULT (Interface::*member)(Parameters...), Arguments... arguments) {
    using Value =
        std::remove_pointer_t<std::tuple_element_t<sizeof...(Arguments), std::tuple<Parameters...>>>;
    Value value{};
    Check((object.Get()->*member)(arguments..., &value));
    if constexpr (std::is_same_v<Value, BSTR>) {
        const std::string text = mervon::Utf8(value);
        SysFreeString(value);
        return text;
    } else if constexpr (std::is_same_v<Value, VARIANT_BOOL>) {
        return value != VARIANT_FALSE;
    } else if constexpr (std::is_same_v<Value, SAFEARRAY*>) {
        const mervon::Variant owner(VT_R8, value);
        const auto elements = mervon::Elements<double>(value);
        return std::vector<double>(elements.begin(), elements.end());
    } else if constexpr (std::is_pointer_v<Value>) {
        return ComPtr<std::remove_pointer_t<Value>>::Attach(value);
    } else {
        return value;
    }
}

/// A measurement application of the analyzer, such as "EdgeGSM".
template <class Interface>
ComPtr<Interface> Select(const ComPtr<IMervon>& host, const char* personality) {
    return Get(host.As<IMervonPersonality>(), &IMervonPersonality::Select, Bstr(personality).Get())
        .template As<Interface>();
}
