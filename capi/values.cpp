/*
 * Converts strings and arrays between C types and COM types. For arrays, From builds a SAFEARRAY
 * out of the caller's elements, a member may fill or replace it, and To and GetCount bring
 * elements and size back.
 */
#include "capi/values.h"

#include <algorithm>

#include "platform/ivi/ivi_session.h"

namespace mervon::capi {

namespace {

template <class T>
struct Element {
    using Type = T;
};
// VARIANT_TRUE is -1 and VI_TRUE is 1, so booleans are converted one by one, while the other types
// are copied.
template <>
struct Element<ViBoolean> {
    using Type = VARIANT_BOOL;
};

// VT_R8 is the fallback, so a further element type needs a branch of its own.
template <class T>
constexpr VARTYPE kElementType = std::is_same_v<T, ViBoolean> ? VT_BOOL
                                 : std::is_same_v<T, ViChar>  ? VT_UI1
                                 : std::is_same_v<T, ViInt32> ? VT_I4
                                                              : VT_R8;

}  // namespace

Bstr ToBstr(ViConstString text) {
    return text ? Bstr(std::string_view(text)) : Bstr();
}

ViStatus CopyBstrToViChar(const Bstr& text, ViInt32 bufferSize, ViChar* buffer) {
    return CopyText(text.Utf8().c_str(), bufferSize, buffer);
}

template <class T>
void CSafeArrayHolder::From(const T* values, ViInt32 count) {
    if (count < 0) return;
    if (count > 0 && !values) throw MissingArray();
    // A count of 0 makes an empty array, not a null one, and values may then be null.
    array_ = SafeArrayCreateVector(kElementType<T>, 0, static_cast<uint32_t>(count));
    if (!array_) throw std::bad_alloc();
    const auto elements = Elements<typename Element<T>::Type>(array_);
    if constexpr (std::is_same_v<T, ViBoolean>)
        std::transform(values, values + count, elements.begin(), ToVariantBool);
    else
        std::copy_n(values, count, elements.begin());
}

template <class T>
ViStatus CSafeArrayHolder::To(T* values, ViInt32 arraySize) const {
    if (array_ && !IsArrayOf(kElementType<T>, array_)) throw WrongArray();
    if (!values) return kFailure;
    const auto elements = Elements<typename Element<T>::Type>(array_);
    // A negative arraySize counts as 0; cast directly, -1 would become a huge size. With 5
    // elements and room for 3, 3 are copied and GetCount still reports 5.
    const size_t count = std::min(elements.size(), static_cast<size_t>(std::max(arraySize, 0)));
    if constexpr (std::is_same_v<T, ViBoolean>)
        std::transform(elements.begin(), elements.begin() + count, values, ToViBoolean);
    else
        std::copy_n(elements.begin(), count, values);
    return VI_SUCCESS;
}

ViStatus CSafeArrayHolder::GetCount(ViInt32* count) const {
    // These bounds give 0 when there is no array. Bounds of 1 and 4 give 4.
    int32_t lower = 0, upper = -1;
    if (array_) {
        SafeArrayGetLBound(array_, 1, &lower);
        SafeArrayGetUBound(array_, 1, &upper);
    }
    return CopyOutValue(upper - lower + 1, count);
}

// The templates are defined in this file only, so other files can link to just the element types
// listed here.
template void CSafeArrayHolder::From(const ViBoolean*, ViInt32);
template void CSafeArrayHolder::From(const ViChar*, ViInt32);
template void CSafeArrayHolder::From(const ViInt32*, ViInt32);
template void CSafeArrayHolder::From(const ViReal64*, ViInt32);
template ViStatus CSafeArrayHolder::To(ViBoolean*, ViInt32) const;
template ViStatus CSafeArrayHolder::To(ViChar*, ViInt32) const;
template ViStatus CSafeArrayHolder::To(ViInt32*, ViInt32) const;
template ViStatus CSafeArrayHolder::To(ViReal64*, ViInt32) const;

}  // namespace mervon::capi
