#pragma once

#include <initializer_list>

#include "framework/road/bodies.h"
#include "mervon/sa.h"

// The members of the IviSpecAn class. The personality named "SA" does their work, in simulation too.

namespace mervon {

/// The personality under one of its interfaces. What is in the way is reported, and the result ends the body.
HRESULT FindSA(Call& call, const IID& iid, void** object);
template <class Interface>
HRESULT FindSA(Call& call, ComPtr<Interface>& object) {
    return FindSA(call, Interface::Iid, object.OutVoid());
}

namespace specan_detail {

/// A member of the personality, for arguments whose types are known to fit.
template <auto member>
struct PersonalityMember;

template <class Interface, class... Parameters, HRESULT (Interface::*member)(Parameters...)>
struct PersonalityMember<member> {
    static constexpr const IID& kIid = Interface::Iid;

    static HRESULT Run(IUnknown* object, const Argument* arguments) {
        return Run(object, arguments, std::index_sequence_for<Parameters...>());
    }

private:
    template <size_t... i>
    static HRESULT Run(IUnknown* object, [[maybe_unused]] const Argument* arguments,
                       std::index_sequence<i...>) {
        return (static_cast<Interface*>(object)->*member)(ArgumentAs<Parameters>(arguments[i])...);
    }
};

struct Target {
    const IID& iid;
    HRESULT (*run)(IUnknown* object, const Argument* arguments);
    std::initializer_list<int32_t> first;  ///< arguments ahead of those of the host's member
    bool optional;                         ///< any failure means that the model lacks the feature
};

HRESULT Forward(Call& call, const Target& target);

}  // namespace specan_detail

/// Calls this member of the personality with the arguments of the host's member. Enum values become the
/// personality's numbers, which stand as their keywords.
template <auto member, int32_t... first>
HRESULT Forward(Call& call) {
    using Member = specan_detail::PersonalityMember<member>;
    return specan_detail::Forward(call, {Member::kIid, &Member::Run, {first...}, false});
}
template <auto member>
HRESULT ForwardOptional(Call& call) {
    using Member = specan_detail::PersonalityMember<member>;
    return specan_detail::Forward(call, {Member::kIid, &Member::Run, {}, true});
}

/// The input has 50 ohms and nothing to set.
HRESULT CheckInputImpedance(Call& call);
/// Sets the properties of a trigger in their order. A model that refuses the first does not have the trigger.
HRESULT ConfigureTrigger(Call& call, const CallInTurnConstants& given);

// Markers and traces have names here and numbers in the personality.
HRESULT GetMarkerName(Call& call);
HRESULT GetActiveMarker(Call& call);
HRESULT PutActiveMarker(Call& call);
HRESULT ConfigureMarker(Call& call);
HRESULT GetMarkerTrace(Call& call);
HRESULT PutMarkerTrace(Call& call);

}  // namespace mervon
