#pragma once

#include <new>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "mervon/com.h"
#include "mervon/text.h"

namespace mervon {

/// Owns one reference to a COM object.
template <class T>
class ComPtr {
public:
    ComPtr() = default;
    ComPtr(std::nullptr_t) {}
    ComPtr(T* object) : object_(object) {
        if (object_) object_->AddRef();
    }
    ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
    ComPtr(ComPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ~ComPtr() { Reset(); }
    ComPtr& operator=(ComPtr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    /// Takes over a reference that the caller already holds.
    static ComPtr Attach(T* object) {
        ComPtr owner;
        owner.object_ = object;
        return owner;
    }
    T* Detach() { return std::exchange(object_, nullptr); }
    void Reset() {
        if (T* old = std::exchange(object_, nullptr)) old->Release();
    }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }

    /// For out parameters: drops what is held and offers the empty place.
    T** Out() {
        Reset();
        return &object_;
    }
    void** OutVoid() { return reinterpret_cast<void**>(Out()); }

    /// The same object under another interface; empty when it has none.
    template <class U>
    ComPtr<U> As() const {
        ComPtr<U> other;
        if (object_) object_->QueryInterface(U::Iid, other.OutVoid());
        return other;
    }

private:
    T* object_ = nullptr;
};

/// Creates an object of the class, under the interface that `object` is for.
template <class T>
HRESULT CreateInstance(const CLSID& clsid, ComPtr<T>& object) {
    return CoCreateInstance(clsid, nullptr, CLSCTX_ALL, T::Iid, object.OutVoid());
}

/// The text of a BSTR that somebody else owns; null reads as empty.
inline std::u16string_view TextOf(BSTR text) {
    return {text ? text : u"", SysStringLen(text)};
}
inline std::string Utf8(BSTR text) {
    return ToUtf8(TextOf(text));
}

/// Owns a BSTR.
class Bstr {
public:
    Bstr() = default;
    explicit Bstr(std::u16string_view text)
        : text_(SysAllocStringLen(text.data(), static_cast<uint32_t>(text.size()))) {
        if (!text_) throw std::bad_alloc();  // null would pass for an empty text
    }
    explicit Bstr(std::string_view utf8) : Bstr(std::u16string_view(ToUtf16(utf8))) {}
    Bstr(Bstr&& other) noexcept : text_(std::exchange(other.text_, nullptr)) {}
    ~Bstr() { SysFreeString(text_); }
    Bstr& operator=(Bstr&& other) noexcept {
        std::swap(text_, other.text_);
        return *this;
    }

    BSTR Get() const { return text_; }
    BSTR Detach() { return std::exchange(text_, nullptr); }
    BSTR* Out() {
        SysFreeString(std::exchange(text_, nullptr));
        return &text_;
    }
    std::u16string_view View() const { return TextOf(text_); }
    std::string Utf8() const { return ToUtf8(View()); }

private:
    BSTR text_ = nullptr;
};

/// Owns a VARIANT and what it holds.
class Variant {
public:
    Variant() = default;
    explicit Variant(int32_t number) {
        value_.vt = VT_I4;
        value_.lVal = number;
    }
    explicit Variant(uint32_t number) {
        value_.vt = VT_UI4;
        value_.ulVal = number;
    }
    explicit Variant(double number) {
        value_.vt = VT_R8;
        value_.dblVal = number;
    }
    explicit Variant(bool truth) {
        value_.vt = VT_BOOL;
        value_.boolVal = VariantBool(truth);
    }
    explicit Variant(std::string_view utf8) {
        value_.vt = VT_BSTR;
        value_.bstrVal = Bstr(utf8).Detach();
    }
    /// Without this one a literal would become a truth value.
    explicit Variant(const char* utf8) : Variant(std::string_view(utf8)) {}
    explicit Variant(IUnknown* object) {
        value_.vt = VT_UNKNOWN;
        value_.punkVal = object;
        if (object) object->AddRef();
    }
    /// Takes over the array.
    Variant(VARTYPE element, SAFEARRAY* array) {
        value_.vt = static_cast<VARTYPE>(VT_ARRAY | element);
        value_.parray = array;
    }
    Variant(const Variant& other) { VariantCopy(&value_, &other.value_); }
    Variant(Variant&& other) noexcept : value_(std::exchange(other.value_, VARIANT{})) {}
    ~Variant() { VariantClear(&value_); }
    Variant& operator=(Variant other) noexcept {
        std::swap(value_, other.value_);
        return *this;
    }

    /// Takes over what the value holds.
    static Variant Attach(const VARIANT& value) {
        Variant owner;
        owner.value_ = value;
        return owner;
    }

    const VARIANT& Get() const { return value_; }
    VARIANT* operator&() { return &value_; }
    VARIANT* Out() {
        VariantClear(&value_);
        return &value_;
    }
    VARIANT Detach() { return std::exchange(value_, VARIANT{}); }

private:
    VARIANT value_;
};

/// Whether it has one dimension and elements of this type. Ask before you take the elements of another's
/// array.
inline bool IsArrayOf(VARTYPE type, SAFEARRAY* array) {
    VARTYPE actual = VT_EMPTY;
    return SafeArrayGetDim(array) == 1 && SUCCEEDED(SafeArrayGetVartype(array, &actual)) && actual == type;
}

/// The elements of a one-dimensional array as a span; empty for a null array.
template <class T>
std::span<T> Elements(SAFEARRAY* array) {
    void* data = nullptr;
    int32_t lower = 0, upper = -1;
    if (!array || FAILED(SafeArrayGetLBound(array, 1, &lower)) ||
        FAILED(SafeArrayGetUBound(array, 1, &upper)) || FAILED(SafeArrayAccessData(array, &data)))
        return {};
    SafeArrayUnaccessData(array);
    return {static_cast<T*>(data), static_cast<size_t>(int64_t{upper} - lower + 1)};
}

/// A new one-dimensional array. Throws when there is no memory for it.
inline Variant NewArray(VARTYPE type, size_t count) {
    SAFEARRAY* array = SafeArrayCreateVector(type, 0, static_cast<uint32_t>(count));
    if (!array) throw std::bad_alloc();
    return {type, array};
}

/// A copy of one element of a one-dimensional array; nothing when the array does not have the index.
inline std::optional<Variant> ElementAt(SAFEARRAY* array, int32_t index) {
    VARIANT element;
    SafeArrayGetVartype(array, &element.vt);
    void* place = &element.llVal;
    if (element.vt == VT_VARIANT) place = &element;
    if (FAILED(SafeArrayGetElement(array, &index, place))) return std::nullopt;
    return Variant::Attach(element);
}

}  // namespace mervon
