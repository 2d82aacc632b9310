/*
 * Keeps arrays of automation values in one block of memory, described by an element type and a
 * list of bounds. Creation checks the bounds and works out the byte size; copying and destroying
 * then rely on that size. Elements that own a string, an object or a variant go through
 * CopyElement and ClearElement one by one, while arrays of plain numbers are copied as raw bytes.
 * SafeArrayAccessData hands out the block itself, which GrowArray may move.
 */
#include "platform/com/safearray.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <limits>
#include <memory>
#include <new>
#include <vector>

using namespace mervon;

struct SAFEARRAY {
    VARTYPE type = VT_EMPTY;
    size_t elementSize = 0;
    std::vector<SAFEARRAYBOUND> bounds;
    // In bytes: elementSize times the element counts of all dimensions, so one empty dimension
    // makes it 0.
    size_t size = 0;
    /// From calloc, because realloc can make it longer without a copy.
    std::unique_ptr<char[], decltype(&std::free)> data;
};

size_t mervon::ElementSize(VARTYPE type) {
    switch (type) {
        case VT_I1:
        case VT_UI1: return 1;
        case VT_I2:
        case VT_UI2:
        case VT_BOOL: return 2;
        case VT_I4:
        case VT_UI4:
        case VT_INT:
        case VT_UINT:
        case VT_ERROR:
        case VT_R4: return 4;
        case VT_I8:
        case VT_UI8:
        case VT_R8: return 8;
        case VT_BSTR:
        case VT_UNKNOWN:
        case VT_DISPATCH: return sizeof(void*);
        case VT_VARIANT: return sizeof(VARIANT);
        // SafeArrayCreate refuses a type of size 0, so the loops that step by elementSize always
        // advance.
        default: return 0;
    }
}

namespace {

// A type whose elements hold a pointer must be listed here and handled in ClearElement and
// CopyElement, or copies would share what they point to.
bool OwnsElements(VARTYPE type) {
    return type == VT_BSTR || type == VT_UNKNOWN || type == VT_DISPATCH || type == VT_VARIANT;
}

void ClearElement(VARTYPE type, void* element) {
    if (type == VT_BSTR) SysFreeString(*static_cast<BSTR*>(element));
    if (type == VT_VARIANT) VariantClear(static_cast<VARIANT*>(element));
    if (type == VT_UNKNOWN || type == VT_DISPATCH)
        if (auto* object = *static_cast<IUnknown**>(element)) object->Release();
}

// For VT_VARIANT the target must already be a valid VARIANT, because VariantCopy clears it first.
// Other types overwrite the target without freeing what it held.
HRESULT CopyElement(VARTYPE type, size_t size, const void* source, void* target) {
    if (type == VT_VARIANT)
        return VariantCopy(static_cast<VARIANT*>(target), static_cast<const VARIANT*>(source));
    if (type == VT_BSTR) {
        const BSTR text = *static_cast<const BSTR*>(source);
        // The length is passed along so that text with zero characters inside is copied whole. A
        // null string stays null and counts as success.
        const BSTR copy = text ? SysAllocStringLen(text, SysStringLen(text)) : nullptr;
        *static_cast<BSTR*>(target) = copy;
        return text && !copy ? E_OUTOFMEMORY : S_OK;
    }
    std::memcpy(target, source, size);
    if (type == VT_UNKNOWN || type == VT_DISPATCH)
        if (auto* object = *static_cast<IUnknown* const*>(source)) object->AddRef();
    return S_OK;
}

int64_t UpperBound(const SAFEARRAYBOUND& bound) {
    // The sum is done in 64 bits. Lower bound 1 with 3 elements gives 3; an empty dimension gives
    // one less than its lower bound.
    return int64_t{bound.lLbound} + bound.cElements - 1;
}

/// False when an upper bound does not fit its type or the whole does not fit the memory.
bool DataSize(uint32_t dimensions, const SAFEARRAYBOUND* bounds, size_t elementSize, size_t& size) {
    size = elementSize;
    for (uint32_t i = 0; i < dimensions; ++i) {
        const int64_t upper = UpperBound(bounds[i]);
        // Lower bound 2147483647 with 2 elements gives 2147483648, which SafeArrayGetUBound could
        // not return in 32 bits.
        if (upper < std::numeric_limits<int32_t>::min() || upper > std::numeric_limits<int32_t>::max())
            return false;
        if (__builtin_mul_overflow(size, size_t{bounds[i].cElements}, &size)) return false;
    }
    return size <= static_cast<size_t>(std::numeric_limits<ptrdiff_t>::max());
}

}  // namespace

SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds) {
    const size_t elementSize = ElementSize(type);
    size_t size = 0;
    if (elementSize == 0 || dimensions == 0 || !bounds) return nullptr;
    if (!DataSize(dimensions, bounds, elementSize, size)) return nullptr;
    // Zeroed bytes read as null pointers and VT_EMPTY variants, so an array can be destroyed
    // before it is filled. At least one byte is requested, since calloc may return null for 0
    // bytes, which would look like a failure.
    decltype(SAFEARRAY::data) data(static_cast<char*>(std::calloc(std::max<size_t>(size, 1), 1)), std::free);
    if (!data) return nullptr;
    try {
        return new SAFEARRAY{type, elementSize, {bounds, bounds + dimensions}, size, std::move(data)};
    } catch (const std::exception&) {
        return nullptr;
    }
}

SAFEARRAY* SafeArrayCreateVector(VARTYPE type, int32_t lowerBound, uint32_t count) {
    const SAFEARRAYBOUND bound{count, lowerBound};
    return SafeArrayCreate(type, 1, &bound);
}

std::span<char> mervon::GrowArray(SAFEARRAY& array, uint32_t count) {
    const size_t size = count * array.elementSize;
    char* const data = array.data.release();
    auto* const grown = static_cast<char*>(std::realloc(data, size));
    // A failed realloc leaves the old block valid, so it goes back to its owner and the array is
    // unchanged. After success, pointers handed out earlier must not be used.
    array.data.reset(grown ? grown : data);
    if (!grown) throw std::bad_alloc();
    array.size = size;
    array.bounds.front().cElements = count;
    return {grown, size};
}

HRESULT SafeArrayDestroy(SAFEARRAY* array) {
    if (!array) return S_OK;
    // Deleting the array frees only the block, so whatever the elements own has to be released
    // first.
    if (OwnsElements(array->type))
        for (size_t at = 0; at < array->size; at += array->elementSize)
            ClearElement(array->type, &array->data[at]);
    delete array;
    return S_OK;
}

HRESULT SafeArrayCopy(SAFEARRAY* source, SAFEARRAY** copy) {
    if (!copy) return E_POINTER;
    *copy = nullptr;
    if (!source) return S_OK;
    SAFEARRAY* made =
        SafeArrayCreate(source->type, static_cast<uint32_t>(source->bounds.size()), source->bounds.data());
    if (!made) return E_OUTOFMEMORY;
    if (!OwnsElements(source->type)) {
        std::memcpy(made->data.get(), source->data.get(), source->size);
    } else {
        for (size_t at = 0; at < source->size; at += source->elementSize) {
            const HRESULT hr =
                CopyElement(source->type, source->elementSize, &source->data[at], &made->data[at]);
            if (FAILED(hr)) {
                // Elements not yet reached are still zero, so SafeArrayDestroy can release a
                // half-made copy.
                SafeArrayDestroy(made);
                return hr;
            }
        }
    }
    *copy = made;
    return S_OK;
}

uint32_t SafeArrayGetDim(SAFEARRAY* array) {
    return array ? static_cast<uint32_t>(array->bounds.size()) : 0;
}

HRESULT SafeArrayGetVartype(SAFEARRAY* array, VARTYPE* type) {
    if (!array || !type) return E_INVALIDARG;
    *type = array->type;
    return S_OK;
}

HRESULT SafeArrayGetLBound(SAFEARRAY* array, uint32_t dimension, int32_t* bound) {
    if (!array || !bound) return E_INVALIDARG;
    if (dimension < 1 || dimension > array->bounds.size()) return DISP_E_BADINDEX;
    *bound = array->bounds[dimension - 1].lLbound;
    return S_OK;
}

HRESULT SafeArrayGetUBound(SAFEARRAY* array, uint32_t dimension, int32_t* bound) {
    if (!array || !bound) return E_INVALIDARG;
    if (dimension < 1 || dimension > array->bounds.size()) return DISP_E_BADINDEX;
    *bound = static_cast<int32_t>(UpperBound(array->bounds[dimension - 1]));
    return S_OK;
}

HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data) {
    if (!array || !data) return E_INVALIDARG;
    *data = array->data.get();
    return S_OK;
}

// There is nothing to undo, as SafeArrayAccessData takes no lock.
HRESULT SafeArrayUnaccessData(SAFEARRAY* array) {
    return array ? S_OK : E_INVALIDARG;
}

HRESULT SafeArrayGetElement(SAFEARRAY* array, const int32_t* indices, void* element) {
    if (!array || !indices || !element) return E_INVALIDARG;
    size_t position = 0;
    // The first index varies fastest. With 2 and 3 elements counted from 0, indices {1, 2} give 2,
    // then 2 * 2 + 1 = 5, the last of six.
    for (size_t i = array->bounds.size(); i-- > 0;) {
        const SAFEARRAYBOUND& bound = array->bounds[i];
        if (indices[i] < bound.lLbound || indices[i] > UpperBound(bound)) return DISP_E_BADINDEX;
        position = position * bound.cElements + static_cast<size_t>(int64_t{indices[i]} - bound.lLbound);
    }
    return CopyElement(array->type, array->elementSize, &array->data[position * array->elementSize], element);
}
