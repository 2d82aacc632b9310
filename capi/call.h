#pragma once

#include "capi/values.h"

// The road of every C function that calls a member:
//
//     return Call(Vi, kEdgeGSM, &IMervonEdgeGSMEdgeEVMMarker::Query, InOut(Position), InOut(Amplitude));
//
// It finds the object, calls the member with the arguments, translates the result and copies the outputs. All
// but the types of the arguments is done by code that exists once.

namespace mervon::capi {

/// The status of a call that is under way.
class MemberCall {
public:
    MemberCall(ViSession session, const Owner& statuses) : session_(session), statuses_(statuses) {}

    /// Takes the result of a step. What came before no longer counts.
    bool Succeeded(HRESULT result) {
        status_ = MapStatus(statuses_, session_, result);
        return !FAILED(result);
    }
    /// An output's problem counts only when all was well before it.
    void Merge(ViStatus output) {
        if (status_ == VI_SUCCESS) Replace(output);
    }
    /// Where the output alone tells how the call went: a warning of the member is dropped.
    void Replace(ViStatus output) {
        status_ = output < 0 ? Refuse(session_, output, "An output argument is a null pointer.") : output;
    }
    ViStatus Status() const { return status_; }

private:
    ViSession session_;
    const Owner& statuses_;
    ViStatus status_ = VI_SUCCESS;
};

/// Calls a collection's getter of the item with this name.
using ItemGetter = HRESULT (*)(IUnknown* collection, BSTR name, IUnknown** item);

/// Where the object is that has the member.
struct Target {
    const Owner& owner;
    const IID& iid;             ///< of the member's interface, or of the collection that holds the item
    ItemGetter item = nullptr;  ///< for members of an item
    ViConstString selector = nullptr;
    bool hostStatuses =
        false;  ///< names and counts of a personality's items are reported in the host's numbers
    bool sessionless = false;  ///< a driver without an instrument answers where there is no session
    bool aborts = false;  ///< the member waits neither for a measurement nor for the read of another thread
};

/// What is done with the object: a reference to a function object, without its type.
class Work {
public:
    template <class Body>
    Work(const Body& body)
        : body_(&body), run_([](const void* typed, MemberCall& call, IUnknown* object) {
              (*static_cast<const Body*>(typed))(call, object);
          }) {}
    void operator()(MemberCall& call, IUnknown* object) const { run_(body_, call, object); }

private:
    const void* body_;
    void (*run_)(const void*, MemberCall&, IUnknown*);
};

ViStatus Run(ViSession session, const Target& target, Work work) noexcept;

template <class Parameter, class Argument>
Parameter Pass(Argument& argument) {
    if constexpr (std::is_same_v<Argument, ViBoolean>)
        return ToVariantBool(argument);
    else
        return static_cast<Parameter>(argument);
}

template <class Argument>
ViStatus CopyOut(const Argument& argument) {
    if constexpr (std::is_class_v<Argument> && requires { argument.CopyOut(); })
        return argument.CopyOut();
    else
        return VI_SUCCESS;
}

/// Interfaces do not matter any more here, so that members with the same parameters share this code.
template <class... Parameters, class... Arguments>
ViStatus CallOn(ViSession session, const Target& target, HRESULT (IUnknown::*member)(Parameters...),
                Arguments&... arguments) {
    return Run(session, target, [&](MemberCall& call, IUnknown* object) {
        if (call.Succeeded((object->*member)(Pass<Parameters>(arguments)...)))
            (call.Merge(CopyOut(arguments)), ...);
    });
}

template <class Interface, class... Parameters, class... Arguments>
ViStatus Call(ViSession session, const Owner& owner, HRESULT (Interface::*member)(Parameters...),
              Arguments... arguments) {
    return CallOn(session, {owner, Interface::Iid}, static_cast<HRESULT (IUnknown::*)(Parameters...)>(member),
                  arguments...);
}

template <class Interface>
ViStatus CallAbort(ViSession session, const Owner& owner, HRESULT (Interface::*member)()) {
    return CallOn(session, {.owner = owner, .iid = Interface::Iid, .aborts = true},
                  static_cast<HRESULT (IUnknown::*)()>(member));
}

// ---- Members of items

template <class Collection, class Item>
Collection CollectionOf(HRESULT (Collection::*)(BSTR, Item**));

template <auto Getter>
using Collection = decltype(CollectionOf(Getter));

template <class Interface, class Collection, class Item>
HRESULT GetItem(IUnknown* collection, HRESULT (Collection::*getter)(BSTR, Item**), BSTR name,
                IUnknown** item) {
    ComPtr<Item> found;
    const HRESULT result = (static_cast<Collection*>(collection)->*getter)(name, found.Out());
    if (FAILED(result)) return result;
    if (!found) return E_POINTER;
    if constexpr (!std::is_same_v<Item, Interface>)
        return found->QueryInterface(Interface::Iid, reinterpret_cast<void**>(item));
    *item = found.Detach();
    return S_OK;
}

/// An item is used as the collection gives it, unless it gives an object that answers several interfaces.
template <auto Getter, class Interface>
HRESULT ItemOf(IUnknown* collection, BSTR name, IUnknown** item) {
    return GetItem<Interface>(collection, Getter, name, item);
}

/// `Getter` gives the item that the selector names, on which the member is called.
template <auto Getter, class Interface, class... Parameters, class... Arguments>
ViStatus CallItem(ViSession session, const Owner& owner, ViConstString selector,
                  HRESULT (Interface::*member)(Parameters...), Arguments... arguments) {
    const Target target{owner, Collection<Getter>::Iid, &ItemOf<Getter, Interface>, selector};
    return CallOn(session, target, static_cast<HRESULT (IUnknown::*)(Parameters...)>(member), arguments...);
}

/// The name of an item by its position, from 1.
template <class Collection>
ViStatus GetItemName(ViSession session, const Owner& owner, HRESULT (Collection::*getName)(int32_t, BSTR*),
                     ViInt32 index, OutText name) {
    const Target target{.owner = owner, .iid = Collection::Iid, .hostStatuses = true};
    return Run(session, target, [&](MemberCall& call, IUnknown* collection) {
        if (call.Succeeded((static_cast<Collection*>(collection)->*getName)(index, name)))
            call.Replace(name.CopyOut());
    });
}

// ---- Texts that a member gives only once

using NextText = HRESULT (IUnknown::*)(BSTR*);
ViStatus CallOnce(ViSession session, const IID& iid, NextText next, ViInt32 bufferSize, ViChar* buffer);

/// The text stays with the session until a buffer takes all of it, so that asking for its size loses nothing.
/// It goes when any client of the driver clears what it came from.
template <class Interface>
ViStatus CallOnce(ViSession session, HRESULT (Interface::*next)(BSTR*), ViInt32 bufferSize, ViChar* buffer) {
    return CallOnce(session, Interface::Iid, static_cast<NextText>(next), bufferSize, buffer);
}

}  // namespace mervon::capi
