#pragma once

#include "capi/call.h"

// Programs in C reach a property by a number. The generator writes a row for each:
//
//     {1230008, kEdgeGSM, Int32<&IMervonEdgeGSMEdgeEVMAverage::get_Count,
//     &IMervonEdgeGSMEdgeEVMAverage::put_Count>},

namespace mervon::capi {

enum class AttributeType { Int32, Real64, Boolean, String };

/// Members of any type, called with a variant: truth values, enums and short numbers are in `lVal` too.
using Getter = HRESULT (*)(IUnknown* object, VARIANT* value);
using Setter = HRESULT (*)(IUnknown* object, const VARIANT& value);

struct Property {
    AttributeType type;
    Getter get = nullptr;       ///< null when it can only be written
    Setter put = nullptr;       ///< null when it can only be read
    const IID* iid = nullptr;   ///< of the interface, or of the collection that has the item
    ItemGetter item = nullptr;  ///< for a property of an item
};

enum class Access {
    Session,      ///< through a session
    Sessionless,  ///< also where there is none yet
    Count,        ///< the number of items, which the host reports for every owner
};

struct Attribute {
    ViAttr id;
    const Owner& owner;
    Property property;
    Access access = Access::Session;
};

/// A table for each module, each in the order of the numbers. Made by the generator.
extern const std::span<const std::span<const Attribute>> kAttributeTables;

// ---- Properties by the type that they have in C

template <class Interface, class Value>
HRESULT Read(IUnknown* object, HRESULT (Interface::*getter)(Value*), VARIANT* value) {
    Value read{};
    const HRESULT result = (static_cast<Interface*>(object)->*getter)(&read);
    if constexpr (std::is_same_v<Value, BSTR>) {
        value->vt = VT_BSTR;
        value->bstrVal = read;
    } else if constexpr (std::is_same_v<Value, double>) {
        value->dblVal = read;
    } else {
        value->lVal = read;
    }
    return result;
}

template <class Interface, class Value>
HRESULT Write(IUnknown* object, HRESULT (Interface::*setter)(Value), const VARIANT& value) {
    Interface* typed = static_cast<Interface*>(object);
    if constexpr (std::is_same_v<Value, BSTR>)
        return (typed->*setter)(value.bstrVal);
    else if constexpr (std::is_same_v<Value, double>)
        return (typed->*setter)(value.dblVal);
    else
        return (typed->*setter)(static_cast<Value>(value.lVal));
}

template <class Interface, class Value>
constexpr const IID* IidOf(HRESULT (Interface::*)(Value)) {
    return &Interface::Iid;
}

/// Either member may be null.
template <AttributeType type, auto getter, auto setter>
constexpr Property MakeProperty() {
    Property property{type};
    if constexpr (getter != nullptr) {
        property.get = [](IUnknown* object, VARIANT* value) { return Read(object, getter, value); };
        property.iid = IidOf(getter);
    }
    if constexpr (setter != nullptr) {
        property.put = [](IUnknown* object, const VARIANT& value) { return Write(object, setter, value); };
        property.iid = IidOf(setter);
    }
    return property;
}

template <auto getter, auto setter = nullptr>
constexpr Property Int32 = MakeProperty<AttributeType::Int32, getter, setter>();
template <auto getter, auto setter = nullptr>
constexpr Property Real64 = MakeProperty<AttributeType::Real64, getter, setter>();
template <auto getter, auto setter = nullptr>
constexpr Property Boolean = MakeProperty<AttributeType::Boolean, getter, setter>();
template <auto getter, auto setter = nullptr>
constexpr Property String = MakeProperty<AttributeType::String, getter, setter>();

/// The same property of the item that the selector names.
template <auto getItem, class Interface>
constexpr Property OfItem(Property property) {
    property.iid = &Collection<getItem>::Iid;
    property.item = &ItemOf<getItem, Interface>;
    return property;
}

}  // namespace mervon::capi
