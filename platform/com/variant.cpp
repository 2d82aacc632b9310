/*
 * Clears, copies and converts VARIANT values. Conversion between different types goes through a
 * double: ToNumber reads the source and StoreNumber writes the wanted type, each able to refuse.
 * Copying and converting build the result in a local variant and clear the target only afterwards,
 * so a reported failure leaves the target as it was, and source and target may be the same
 * variant.
 */
#include <cmath>
#include <limits>
#include <optional>

#include "mervon/com.h"
#include "mervon/error.h"
#include "mervon/owned.h"
#include "mervon/text.h"

using namespace mervon;

namespace {

/// Text that is a number or a truth value from its first character to its last.
std::optional<double> NumberIn(std::string_view text) {
    // VARIANT_TRUE is -1, so the text "true" becomes -1 when VT_I4 is asked for.
    if (EqualIgnoringCase(text, "true")) return VARIANT_TRUE;
    if (EqualIgnoringCase(text, "false")) return VARIANT_FALSE;
    return ParseRealAlone(text);
}

std::optional<double> ToNumber(const VARIANT& value) {
    switch (value.vt) {
        case VT_BSTR: return NumberIn(Trim(Utf8(value.bstrVal)));
        case VT_BOOL: return value.boolVal;
        case VT_UI1: return value.bVal;
        case VT_I2: return value.iVal;
        case VT_UI2: return value.uiVal;
        case VT_I4: return value.lVal;
        case VT_UI4: return value.ulVal;
        case VT_R4: return value.fltVal;
        case VT_R8: return value.dblVal;
        // Empty and null values, 64-bit integers, objects, and types with the array or
        // by-reference bit set end here.
        default: return std::nullopt;
    }
}

template <class Integer>
HRESULT StoreRounded(double number, Integer& place) {
    // In the default rounding mode halves go to the even neighbour: 2.5 gives 2 and 3.5 gives 4.
    const double rounded = std::nearbyint(number);
    const bool fits =
        rounded >= std::numeric_limits<Integer>::min() && rounded <= std::numeric_limits<Integer>::max();
    // For uint8_t, 255.4 is stored as 255, while 255.5 rounds to 256 and is refused. NaN fails the
    // comparison too, so it never reaches the cast.
    if (!fits) return DISP_E_OVERFLOW;
    place = static_cast<Integer>(rounded);
    return S_OK;
}

HRESULT StoreNumber(double number, VARTYPE type, VARIANT& value) {
    value.vt = type;
    switch (type) {
        case VT_BSTR: value.bstrVal = Bstr(NumberText(number)).Detach(); return S_OK;
        // Nothing is rounded here: 0.5 is not zero and gives VARIANT_TRUE.
        case VT_BOOL: value.boolVal = VariantBool(number != 0); return S_OK;
        case VT_UI1: return StoreRounded(number, value.bVal);
        case VT_I2: return StoreRounded(number, value.iVal);
        case VT_UI2: return StoreRounded(number, value.uiVal);
        case VT_I4: return StoreRounded(number, value.lVal);
        case VT_UI4: return StoreRounded(number, value.ulVal);
        case VT_R4: value.fltVal = static_cast<float>(number); return S_OK;
        case VT_R8: value.dblVal = number; return S_OK;
        default: return DISP_E_TYPEMISMATCH;
    }
}

}  // namespace

void VariantInit(VARIANT* value) {
    *value = VARIANT{};
}

HRESULT VariantClear(VARIANT* value) {
    if (!value) return E_INVALIDARG;
    // The variant is emptied first, so code that runs during Release finds it empty instead of
    // holding a pointer on its way out.
    const VARIANT old = std::exchange(*value, VARIANT{});
    // This test must come first: the bit can be combined with VT_ARRAY, and the array would then
    // be destroyed although it is not owned.
    if (old.vt & VT_BYREF) return S_OK;
    if (old.vt & VT_ARRAY) return SafeArrayDestroy(old.parray);
    if (old.vt == VT_BSTR) SysFreeString(old.bstrVal);
    if ((old.vt == VT_UNKNOWN || old.vt == VT_DISPATCH) && old.punkVal) old.punkVal->Release();
    return S_OK;
}

HRESULT VariantCopy(VARIANT* target, const VARIANT* source) {
    if (!target || !source) return E_INVALIDARG;
    if (target == source) return S_OK;
    VARIANT copy = *source;
    if (source->vt & VT_BYREF) {
        // What it refers to belongs to somebody else.
    } else if (source->vt & VT_ARRAY) {
        const HRESULT hr = SafeArrayCopy(source->parray, &copy.parray);
        if (FAILED(hr)) return hr;
    } else if (source->vt == VT_BSTR && source->bstrVal) {
        copy.bstrVal = SysAllocStringLen(source->bstrVal, SysStringLen(source->bstrVal));
        if (!copy.bstrVal) return E_OUTOFMEMORY;
    } else if ((source->vt == VT_UNKNOWN || source->vt == VT_DISPATCH) && source->punkVal) {
        source->punkVal->AddRef();
    }
    // The source may lie inside something the target owns, such as an element of its array, so
    // clearing has to wait until the copy is complete.
    VariantClear(target);
    *target = copy;
    return S_OK;
}

HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, uint16_t, VARTYPE type) {
    if (!target || !source) return E_INVALIDARG;
    if (source->vt == type) return VariantCopy(target, source);
    return Guarded([&] {
        const auto number = ToNumber(*source);
        if (!number) return DISP_E_TYPEMISMATCH;
        VARIANT changed;
        const HRESULT hr = StoreNumber(*number, type, changed);
        if (FAILED(hr)) return hr;
        VariantClear(target);
        *target = changed;
        return S_OK;
    });
}
