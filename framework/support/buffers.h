#pragma once

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "mervon/error.h"
#include "mervon/owned.h"

namespace mervon {

/// A text that a client passes ends at its first NUL, as it does in C, whatever length the BSTR has.
inline std::u16string_view ClientText(BSTR text) {
    return text ? text : u"";
}

/// A new one-dimensional array with the buffer's elements.
template <class T>
Variant ArrayOf(VARTYPE type, std::span<const T> buffer) {
    Variant array = NewArray(type, buffer.size());
    std::ranges::copy(buffer, Elements<T>(array.Get().parray).begin());
    return array;
}

/// The same of texts.
inline Variant ArrayOfTexts(std::span<const std::string> texts) {
    Variant array = NewArray(VT_BSTR, texts.size());
    std::ranges::transform(texts, Elements<BSTR>(array.Get().parray).begin(),
                           [](const std::string& text) { return Bstr(text).Detach(); });
    return array;
}

/// Moves an array's elements into the buffer: texts change hands. `count`, which may be null, gets the
/// array's length, also when the buffer is too small for it; then nothing is moved.
template <class T>
HRESULT MoveElements(VARTYPE type, const VARIANT& array, std::span<T> buffer, int32_t* count) {
    if (!(array.vt & VT_ARRAY) || !array.parray) return E_POINTER;
    if (!IsArrayOf(type, array.parray)) return E_FAIL;
    const std::span<T> elements = Elements<T>(array.parray);
    if (count) *count = static_cast<int32_t>(elements.size());
    if (elements.size() > buffer.size())
        return Fail(E_FAIL, "The instrument's answer has " + std::to_string(elements.size()) +
                                " values, where at most " + std::to_string(buffer.size()) + " are expected");
    for (size_t i = 0; i < elements.size(); ++i) buffer[i] = std::exchange(elements[i], T{});
    return S_OK;
}

}  // namespace mervon
