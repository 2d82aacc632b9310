#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>
#include <type_traits>
#include <vector>

#include "mervon/error.h"
#include "mervon/host.h"
#include "mervon/owned.h"
#include "tests/analyzer/analyzer.h"

using namespace mervon;

// One model of each family
inline constexpr std::string_view kHvk = "K2359T";
inline constexpr std::string_view kJwn = "K2319V";
inline constexpr std::string_view kZcu = "K2307T";
inline constexpr std::string_view kTrb = "R6140W";  // with the LXI option

/// Once for the whole program, in a state directory of its own.
void InstallDrivers();
/// Lets the analyzer answer as one of this model does.
void MakeModel(Analyzer& analyzer, std::string_view model);

inline constexpr VARIANT_BOOL kOn = VARIANT_TRUE;
inline constexpr VARIANT_BOOL kOff = VARIANT_FALSE;

enum Mode { kLive, kSimulated };

/// An analyzer, the three drivers installed, and an open session between them: all that a test of a member
/// needs.
///
///     Bench bench(kTrb);
///     const auto evm = bench.Select<IMervonEdgeGSMEdgeEVMAverage>("EdgeGSM");
///     EXPECT_EQ(bench.Sent(evm->put_Count(10)), "SENS:EEVM:AVER:COUN 10");
///     bench.analyzer.Answer("SENS:EEVM:AVER:COUN?", "10");
///     EXPECT_EQ(Get(evm, &IMervonEdgeGSMEdgeEVMAverage::get_Count), 10);
class Bench {
public:
    /// `setup` holds further keys of the driver setup, such as "Trace=true".
    explicit Bench(std::string_view model = kHvk, Mode mode = kLive, std::string_view setup = "");
    /// Closes the session; a test may have done so before.
    ~Bench();

    /// The host under any of its interfaces.
    template <class Interface>
    ComPtr<Interface> Host() const {
        return host.As<Interface>();
    }
    /// Selects the personality and answers it under any of its interfaces.
    template <class Interface>
    ComPtr<Interface> Select(std::string_view name) {
        return SelectPersonality(name).As<Interface>();
    }

    /// What came of a call, which stands in the argument: the messages that it sent, each on a line of its
    /// own, then the error's text when it failed.
    std::string Sent(HRESULT result);

    Analyzer analyzer;
    ComPtr<IMervon> host;

private:
    ComPtr<IUnknown> SelectPersonality(std::string_view name);
};

/// What a getter gives: text as std::string, a truth value as bool, an interface as ComPtr. Selectors of the
/// property follow the getter.
template <class Object, class Interface, class... Parameters, class... Selectors>
auto Get(const ComPtr<Object>& object, HRESULT (Interface::*getter)(Parameters...), Selectors... selectors) {
    using Value =
        std::remove_pointer_t<std::tuple_element_t<sizeof...(Selectors), std::tuple<Parameters...>>>;
    const auto read = [&](Value* value) {
        const HRESULT hr = (object.Get()->*getter)(selectors..., value);
        EXPECT_EQ(hr, S_OK) << TakeErrorText();
    };
    if constexpr (std::is_same_v<Value, BSTR>) {
        Bstr text;
        read(text.Out());
        return text.Utf8();
    } else if constexpr (std::is_same_v<Value, VARIANT_BOOL>) {
        VARIANT_BOOL value = VARIANT_FALSE;
        read(&value);
        return value != VARIANT_FALSE;
    } else if constexpr (std::is_pointer_v<Value> && !std::is_same_v<Value, SAFEARRAY*>) {
        ComPtr<std::remove_pointer_t<Value>> other;
        read(other.Out());
        return other;
    } else {
        Value value{};
        read(&value);
        return value;
    }
}

/// The elements of an array that a call gave, which is freed: Take<double>(Get(trace, &ITrace::Fetch)). Texts
/// are taken as std::string.
template <class T>
std::vector<T> Take(SAFEARRAY* array) {
    constexpr bool texts = std::is_same_v<T, std::string>;
    std::vector<T> taken;
    for (const auto& element : Elements<std::conditional_t<texts, BSTR, T>>(array))
        if constexpr (texts)
            taken.push_back(Utf8(element));
        else
            taken.push_back(element);
    SafeArrayDestroy(array);
    return taken;
}

/// Hands a new array to a member that takes one, and frees it:
/// Give(lists, &ILists::ConfigureFrequency, std::vector{5e6, 10e6}).
template <class Object, class Interface, class T>
HRESULT Give(const ComPtr<Object>& object, HRESULT (Interface::*member)(SAFEARRAY**),
             const std::vector<T>& elements) {
    constexpr VARTYPE type = std::is_same_v<T, double>         ? VT_R8
                             : std::is_same_v<T, VARIANT_BOOL> ? VT_BOOL
                                                               : VT_I4;
    SAFEARRAY* array = SafeArrayCreateVector(type, 0, static_cast<uint32_t>(elements.size()));
    const Variant owner(type, array);
    std::ranges::copy(elements, Elements<T>(array).begin());
    return (object.Get()->*member)(&array);
}
