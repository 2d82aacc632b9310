#pragma once

#include <atomic>
#include <type_traits>
#include <utility>

#include "mervon/com.h"
#include "mervon/error.h"
#include "mervon/owned.h"

namespace mervon {

/// Reference count and interface lookup of a COM object:
///
///     class Session final : public ComObject<IMessage, IVisaSession> { ... };
///     ComPtr<Session> session = MakeComObject<Session>(socket);
///
/// Name every interface that the object answers, bases included: a base that another interface of the list
/// brings along adds an answer, not a second copy of itself.
template <class... Interfaces>
class ComObject;

namespace object_detail {

template <class Interface>
struct BroughtByAnother {};

template <class Interface, class... All>
using Branch =
    std::conditional_t<((std::is_base_of_v<Interface, All> && !std::is_same_v<Interface, All>) || ...),
                       BroughtByAnother<Interface>, Interface>;

/// `object` as the wanted interface, through the first one that leads there without ambiguity.
template <class Wanted, class First, class... More, class Object>
Wanted* Find(Object* object) {
    if constexpr (std::is_convertible_v<Object*, First*> && std::is_convertible_v<First*, Wanted*>)
        return static_cast<First*>(object);
    else
        return Find<Wanted, More...>(object);
}

}  // namespace object_detail

template <class... Interfaces>
class ComObject : public object_detail::Branch<Interfaces, Interfaces...>... {
public:
    ComObject(const ComObject&) = delete;
    ComObject& operator=(const ComObject&) = delete;

    HRESULT QueryInterface(const IID& iid, void** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        const bool found = Answer<IUnknown>(iid, object) || (Answer<Interfaces>(iid, object) || ...);
        if (!found) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return ++references_; }
    uint32_t Release() override {
        const uint32_t left = --references_;
        if (left == 0) delete this;
        return left;
    }

protected:
    ComObject() = default;
    virtual ~ComObject() = default;

private:
    template <class Interface>
    bool Answer(const IID& iid, void** object) {
        if (iid != Interface::Iid) return false;
        *object = object_detail::Find<Interface, Interfaces...>(this);
        return true;
    }

    std::atomic<uint32_t> references_ = 1;
};

template <class Object, class... Arguments>
ComPtr<Object> MakeComObject(Arguments&&... arguments) {
    return ComPtr<Object>::Attach(new Object(std::forward<Arguments>(arguments)...));
}

/// A new object under the interface that is asked for: `return CreateObject<ResourceManager>(iid, object);`
template <class Object>
HRESULT CreateObject(const IID& iid, void** object) {
    return Guarded([&] { return MakeComObject<Object>()->QueryInterface(iid, object); });
}

}  // namespace mervon
