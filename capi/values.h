#pragma once

#include <optional>
#include <type_traits>

#include "capi/status.h"
#include "mervon/owned.h"

// How values cross between C and a member. Numbers go as they are. Each class here stands for one parameter
// of a member: it converts to what the member takes, and its CopyOut brings the result to the caller.

namespace mervon::capi {

constexpr VARIANT_BOOL ToVariantBool(ViBoolean value) {
    return value ? VARIANT_TRUE : VARIANT_FALSE;
}
constexpr ViBoolean ToViBoolean(VARIANT_BOOL value) {
    return value ? VI_TRUE : VI_FALSE;
}

/// A null string stays null.
Bstr ToBstr(ViConstString text);
/// The text up to a NUL that it may hold, by the rule of CopyText.
ViStatus CopyBstrToViChar(const Bstr& text, ViInt32 bufferSize, ViChar* buffer);

template <class T>
ViStatus CopyOutValue(T value, T* out) {
    if (!out) return kFailure;
    *out = value;
    return VI_SUCCESS;
}

class InText {
public:
    explicit InText(ViConstString text) : text_(text) {}
    operator BSTR() {
        copy_ = ToBstr(text_);
        return copy_.Get();
    }

private:
    ViConstString text_;
    Bstr copy_;
};

class OutText {
public:
    OutText(ViInt32 bufferSize, ViChar* buffer) : bufferSize_(bufferSize), buffer_(buffer) {}
    operator BSTR*() { return text_.Out(); }
    ViStatus CopyOut() const { return CopyBstrToViChar(text_, bufferSize_, buffer_); }

private:
    ViInt32 bufferSize_;
    ViChar* buffer_;
    Bstr text_;
};

/// The member writes a variable of its own type, never the caller's.
template <class T>
class OutValue {
    using Value = std::conditional_t<std::is_same_v<T, ViBoolean>, VARIANT_BOOL, T>;

public:
    OutValue(T* out, T start) : out_(out) {
        if constexpr (std::is_same_v<T, ViBoolean>)
            value_ = ToVariantBool(start);
        else
            value_ = start;
    }
    /// An enum is a number to C.
    template <class Parameter>
    operator Parameter*() {
        static_assert(sizeof(Parameter) == sizeof(Value));
        return reinterpret_cast<Parameter*>(&value_);
    }
    ViStatus CopyOut() const {
        if constexpr (std::is_same_v<T, ViBoolean>)
            return CopyOutValue(ToViBoolean(value_), out_);
        else
            return CopyOutValue(value_, out_);
    }

private:
    T* out_;
    Value value_;
};

template <class T>
OutValue<T> Out(T* out) {
    return {out, T{}};
}
/// For a member that reads the variable first.
template <class T>
OutValue<T> InOut(T* value) {
    return {value, value ? *value : T{}};
}

/// An array that is a null pointer although it should have elements.
struct MissingArray {};
/// An array from a member that has other elements than it should, or more than one dimension.
struct WrongArray {};

/// An array on its way to a member or from one; a member may replace it. Elements are ViBoolean, ViChar for
/// bytes, ViInt32 or ViReal64.
class CSafeArrayHolder {
public:
    CSafeArrayHolder() = default;
    ~CSafeArrayHolder() { SafeArrayDestroy(array_); }
    CSafeArrayHolder(const CSafeArrayHolder&) = delete;
    CSafeArrayHolder& operator=(const CSafeArrayHolder&) = delete;

    /// A negative count gives no array.
    template <class T>
    void From(const T* values, ViInt32 count);
    /// As many as there is room for.
    template <class T>
    ViStatus To(T* values, ViInt32 arraySize) const;
    ViStatus GetCount(ViInt32* count) const;
    SAFEARRAY** Place() { return &array_; }

private:
    SAFEARRAY* array_ = nullptr;
};

template <class T>
class InArray {
public:
    InArray(ViInt32 count, const T* values) : count_(count), values_(values) {}
    operator SAFEARRAY**() {
        array_.From(values_, count_);
        return array_.Place();
    }

private:
    ViInt32 count_;
    const T* values_;
    CSafeArrayHolder array_;
};

template <class T>
class OutArray {
public:
    OutArray(ViInt32 arraySize, T* values, ViInt32* actualSize)
        : arraySize_(arraySize), values_(values), actualSize_(actualSize) {}
    operator SAFEARRAY**() { return array_.Place(); }
    ViStatus CopyOut() const {
        const ViStatus copied = array_.To(values_, arraySize_);
        const ViStatus counted = array_.GetCount(actualSize_);
        return copied != VI_SUCCESS ? copied : counted;
    }

protected:
    ViInt32 arraySize_;
    T* values_;
    ViInt32* actualSize_;
    CSafeArrayHolder array_;
};

/// For a member that reads the array first.
template <class T>
class InOutArray : public OutArray<T> {
public:
    InOutArray(ViInt32 arraySize, T* values, ViInt32* actualSize)
        : OutArray<T>(arraySize, values, actualSize) {}
    operator SAFEARRAY**() {
        this->array_.From(this->values_, this->arraySize_);
        return this->array_.Place();
    }
};

}  // namespace mervon::capi
