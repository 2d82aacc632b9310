#pragma once

#include "mervon.h"
#include "tests/walk/members.h"

// What the generator tells the walk of the C interface: which member each function and attribute stands for.

namespace mervon::walk {

/// A function as mervon.h declares it. Functions with the same parameters share the code that calls them.
class CFunction {
public:
    template <class... Parameters>
    CFunction(const char* name, const char* member, ViStatus (*function)(Parameters...))
        : name(name),
          member(member),
          function_(reinterpret_cast<void (*)()>(function)),
          call_(Call<Parameters...>) {}

    /// Throws when the function takes other arguments.
    ViStatus operator()(std::span<const Word> arguments) const { return call_(function_, arguments); }

    const char* name;
    const char* member;

private:
    template <class... Parameters>
    static ViStatus Call(void (*function)(), std::span<const Word> arguments) {
        if (arguments.size() != sizeof...(Parameters)) throw std::bad_variant_access();
        return [&]<size_t... i>(std::index_sequence<i...>) {
            return reinterpret_cast<ViStatus (*)(Parameters...)>(function)(As<Parameters>(arguments[i])...);
        }
        (std::index_sequence_for<Parameters...>());
    }

    void (*function_)();
    ViStatus (*call_)(void (*)(), std::span<const Word>);
};

struct CAttribute {
    ViAttr id;
    const char* interface;
    const char* property;
};

struct CDriver {
    const Driver& driver;
    std::span<const CFunction> functions;
    std::span<const CAttribute> attributes;
};

extern const CDriver kMervonInC, kMervonEdgeGSMInC, kMervonWCDMAInC;
extern const CDriver kMervonSAInC, kMervonBasicInC, kMervonOFDMAInC, kMervonPNoiseInC;

}  // namespace mervon::walk
