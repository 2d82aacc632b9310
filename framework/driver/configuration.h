#pragma once

#include <string_view>
#include <type_traits>

#include "framework/object/root.h"
#include "mervon/owned.h"
#include "platform/store/store.h"

namespace mervon {

/// The store of this process or else of this machine. Without a store file it fails with
/// IVI_E_STORE_NOT_FOUND; a file with a fault is described by the pending error object.
HRESULT CreateConfigStore(ComPtr<IIviConfigStore>& store);

/// The file that it is read from.
std::string ConfigStoreLocation();

/// By logical name or by the session's own name. An unknown name is no failure and gives no session.
HRESULT FindDriverSession(IIviConfigStore& store, std::string_view name, ComPtr<IIviDriverSession>& session);

/// The same in a store of its own.
HRESULT LookupDriverSession(std::string_view name, ComPtr<IIviDriverSession>& session);

/// Null when the store does not list the module.
ComPtr<IIviSoftwareModule> FindSoftwareModule(IIviConfigStore& store, std::string_view name);

/// Gives the root the names under which the session's users know its repeated capabilities.
HRESULT ReadConfigStoreNames(CObjectModelRootNodeBase& root, IIviDriverSession& session);

// ---- Reading the store without looking at every result code:
//
//     return ReadingStore([&] {
//         ForEachItem(session, &IIviDriverSession::get_VirtualNames, [&](IIviVirtualName& entry) {
//             names.push_back(StoreValue(entry, &IIviVirtualName::get_Name));
//         });
//         return S_OK;
//     });

/// A call on the store has failed. Only ReadingStore sees it.
struct StoreFailure {
    HRESULT result;
};

/// The result of `read`, or that of the store's call that ended it.
template <class Read>
HRESULT ReadingStore(Read&& read) {
    try {
        return read();
    } catch (const StoreFailure& failure) {
        return failure.result;
    }
}

/// A property: text as std::string, an object as ComPtr.
template <class Object, class Value>
auto StoreValue(std::type_identity_t<Object>& object, HRESULT (Object::*get)(Value*)) {
    const auto read = [&](auto* out) {
        if (const HRESULT hr = (object.*get)(out); FAILED(hr)) throw StoreFailure{hr};
    };
    if constexpr (std::is_same_v<Value, BSTR>) {
        Bstr text;
        read(text.Out());
        return text.Utf8();
    } else if constexpr (std::is_pointer_v<Value>) {
        ComPtr<std::remove_pointer_t<Value>> found;
        read(found.Out());
        return found;
    } else {
        Value value{};
        read(&value);
        return value;
    }
}

/// An item of a collection by its name or its 1-based index.
template <class Item>
ComPtr<Item> StoreItem(IIviCollection<Item>& items, const Variant& nameOrIndex) {
    ComPtr<Item> item;
    if (const HRESULT hr = items.get_Item(nameOrIndex.Get(), item.Out()); FAILED(hr)) throw StoreFailure{hr};
    return item;
}

/// Calls `visit` with every item of a property that is a collection, in its order.
template <class Object, class Collection, class Visit>
void ForEachItem(std::type_identity_t<Object>& object, HRESULT (Object::*get)(Collection**), Visit&& visit) {
    const ComPtr<Collection> items = StoreValue(object, get);
    const int32_t count = StoreValue(*items.Get(), &Collection::get_Count);
    for (int32_t i = 1; i <= count; ++i) visit(*StoreItem(*items.Get(), Variant(i)).Get());
}

/// Null when the collection has no item of that name.
template <class Item, class Object, class Collection>
ComPtr<Item> FindStoreItem(std::type_identity_t<Object>& object, HRESULT (Object::*get)(Collection**),
                           std::string_view name) {
    ComPtr<Item> item;
    const HRESULT hr = ReadingStore([&] {
        item = StoreItem(*StoreValue(object, get).Get(), Variant(name));
        return S_OK;
    });
    if (FAILED(hr)) SetErrorInfo(0, nullptr);
    return item;
}

}  // namespace mervon
