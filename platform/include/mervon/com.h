#pragma once

#include <cstdint>

#include "mervon/guid.h"

// The part of the component model that the drivers are written against: interfaces, class factories,
// late-bound calls, error objects, strings, variants and arrays. Sizes are part of the binary interface
// between modules: a long has 32 bits, a character 16, a boolean 16.

using HRESULT = int32_t;
using BSTR = char16_t*;
using VARIANT_BOOL = int16_t;
using VARTYPE = uint16_t;
using DISPID = int32_t;

inline constexpr VARIANT_BOOL VARIANT_TRUE = -1;
inline constexpr VARIANT_BOOL VARIANT_FALSE = 0;

namespace mervon {

constexpr VARIANT_BOOL VariantBool(bool value) {
    return value ? VARIANT_TRUE : VARIANT_FALSE;
}
constexpr HRESULT HResult(uint32_t code) {
    return static_cast<HRESULT>(code);
}
/// Bytes that a value of this type takes; 0 when arrays cannot hold it.
size_t ElementSize(VARTYPE type);

}  // namespace mervon

constexpr bool SUCCEEDED(HRESULT hr) {
    return hr >= 0;
}
constexpr bool FAILED(HRESULT hr) {
    return hr < 0;
}

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_NOTIMPL = mervon::HResult(0x80004001);
inline constexpr HRESULT E_NOINTERFACE = mervon::HResult(0x80004002);
inline constexpr HRESULT E_POINTER = mervon::HResult(0x80004003);
inline constexpr HRESULT E_FAIL = mervon::HResult(0x80004005);
inline constexpr HRESULT E_UNEXPECTED = mervon::HResult(0x8000FFFF);
inline constexpr HRESULT E_OUTOFMEMORY = mervon::HResult(0x8007000E);
inline constexpr HRESULT E_INVALIDARG = mervon::HResult(0x80070057);
inline constexpr HRESULT CLASS_E_NOAGGREGATION = mervon::HResult(0x80040110);
inline constexpr HRESULT CLASS_E_CLASSNOTAVAILABLE = mervon::HResult(0x80040111);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = mervon::HResult(0x80040154);
inline constexpr HRESULT RPC_E_CHANGED_MODE = mervon::HResult(0x80010106);
inline constexpr HRESULT DISP_E_UNKNOWNINTERFACE = mervon::HResult(0x80020001);
inline constexpr HRESULT DISP_E_MEMBERNOTFOUND = mervon::HResult(0x80020003);
inline constexpr HRESULT DISP_E_TYPEMISMATCH = mervon::HResult(0x80020005);
inline constexpr HRESULT DISP_E_UNKNOWNNAME = mervon::HResult(0x80020006);
inline constexpr HRESULT DISP_E_EXCEPTION = mervon::HResult(0x80020009);
inline constexpr HRESULT DISP_E_OVERFLOW = mervon::HResult(0x8002000A);
inline constexpr HRESULT DISP_E_BADINDEX = mervon::HResult(0x8002000B);
inline constexpr HRESULT DISP_E_BADPARAMCOUNT = mervon::HResult(0x8002000E);
inline constexpr HRESULT TYPE_E_ELEMENTNOTFOUND = mervon::HResult(0x8002802B);

// ---- Interfaces -------------------------------------------------------------------------------------
// An interface carries its own identifier as `Iid`. It has no virtual destructor and no overloads: foreign
// modules call by position in the table.

struct IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IUnknown");

    virtual HRESULT QueryInterface(const IID& iid, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

protected:
    ~IUnknown() = default;
};

struct IClassFactory : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IClassFactory");

    virtual HRESULT CreateInstance(IUnknown* outer, const IID& iid, void** object) = 0;
    virtual HRESULT LockServer(int32_t lock) = 0;
};

struct VARIANT;
struct SAFEARRAY;
struct EXCEPINFO;

struct DISPPARAMS {
    VARIANT* rgvarg = nullptr;
    DISPID* rgdispidNamedArgs = nullptr;
    uint32_t cArgs = 0;
    uint32_t cNamedArgs = 0;
};

inline constexpr DISPID DISPID_UNKNOWN = -1;
inline constexpr DISPID DISPID_PROPERTYPUT = -3;
inline constexpr uint16_t DISPATCH_METHOD = 1;
inline constexpr uint16_t DISPATCH_PROPERTYPUT = 4;
inline constexpr uint16_t DISPATCH_PROPERTYPUTREF = 8;

enum TYPEKIND : int32_t { TKIND_INTERFACE = 3, TKIND_COCLASS = 5 };

struct TYPEATTR {
    GUID guid;
    TYPEKIND typekind;
    uint16_t cImplTypes;  ///< how many interfaces a class has
};

inline constexpr int32_t MEMBERID_NIL = -1;

/// Describes a class by its name, its identifier and its interfaces, and an interface by the first two.
struct ITypeInfo : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("ITypeInfo");

    virtual HRESULT GetTypeAttr(TYPEATTR** attributes) = 0;
    virtual void ReleaseTypeAttr(TYPEATTR* attributes) = 0;
    /// The reference leads to the interface's own description.
    virtual HRESULT GetRefTypeOfImplType(uint32_t index, uint32_t* reference) = 0;
    virtual HRESULT GetRefTypeInfo(uint32_t reference, ITypeInfo** info) = 0;
    /// The name belongs to `MEMBERID_NIL`, the type itself. Any pointer may be null.
    virtual HRESULT GetDocumentation(int32_t member, BSTR* name, BSTR* text, uint32_t* helpContext,
                                     BSTR* helpFile) = 0;
};

struct IProvideClassInfo : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IProvideClassInfo");

    virtual HRESULT GetClassInfo(ITypeInfo** info) = 0;
};

struct IProvideClassInfo2 : IProvideClassInfo {
    static constexpr GUID Iid = mervon::GuidFromName("IProvideClassInfo2");

    /// The interface through which the object raises events.
    virtual HRESULT GetGUID(uint32_t kind, GUID* guid) = 0;
};

struct IDispatch : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IDispatch");

    virtual HRESULT GetTypeInfoCount(uint32_t* count) = 0;
    virtual HRESULT GetTypeInfo(uint32_t index, uint32_t locale, ITypeInfo** info) = 0;
    virtual HRESULT GetIDsOfNames(const IID& iid, char16_t** names, uint32_t count, uint32_t locale,
                                  DISPID* ids) = 0;
    virtual HRESULT Invoke(DISPID id, const IID& iid, uint32_t locale, uint16_t flags, DISPPARAMS* arguments,
                           VARIANT* result, EXCEPINFO* exception, uint32_t* badArgument) = 0;
};

struct ISupportErrorInfo : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("ISupportErrorInfo");

    virtual HRESULT InterfaceSupportsErrorInfo(const IID& iid) = 0;
};

struct IErrorInfo : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IErrorInfo");

    virtual HRESULT GetGUID(GUID* guid) = 0;
    virtual HRESULT GetSource(BSTR* source) = 0;
    virtual HRESULT GetDescription(BSTR* description) = 0;
    virtual HRESULT GetHelpFile(BSTR* helpFile) = 0;
    virtual HRESULT GetHelpContext(uint32_t* helpContext) = 0;
};

struct ICreateErrorInfo : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("ICreateErrorInfo");

    virtual HRESULT SetGUID(const GUID& guid) = 0;
    virtual HRESULT SetSource(const char16_t* source) = 0;
    virtual HRESULT SetDescription(const char16_t* description) = 0;
    virtual HRESULT SetHelpFile(const char16_t* helpFile) = 0;
    virtual HRESULT SetHelpContext(uint32_t helpContext) = 0;
};

/// The new object also answers IErrorInfo.
HRESULT CreateErrorInfo(ICreateErrorInfo** info);
/// Makes `info` the calling thread's pending error object; null clears it.
HRESULT SetErrorInfo(uint32_t reserved, IErrorInfo* info);
/// Takes the pending error object off the thread; S_FALSE and null when there is none.
HRESULT GetErrorInfo(uint32_t reserved, IErrorInfo** info);

// ---- Creating objects -------------------------------------------------------------------------------

inline constexpr uint32_t CLSCTX_INPROC_SERVER = 0x1;
inline constexpr uint32_t CLSCTX_ALL = 0x17;
inline constexpr uint32_t COINIT_MULTITHREADED = 0;
inline constexpr uint32_t COINIT_APARTMENTTHREADED = 2;

/// Loads the module that the registry names for the class, once for the life of the process.
HRESULT CoCreateInstance(const CLSID& clsid, IUnknown* outer, uint32_t context, const IID& iid,
                         void** object);
HRESULT CLSIDFromProgID(const char16_t* progId, CLSID* clsid);
/// The caller frees the text with SysFreeString.
HRESULT ProgIDFromCLSID(const CLSID& clsid, BSTR* progId);
HRESULT CoInitializeEx(void* reserved, uint32_t threading);
void CoUninitialize();

// ---- Strings, variants, arrays ----------------------------------------------------------------------

BSTR SysAllocString(const char16_t* text);
BSTR SysAllocStringLen(const char16_t* text, uint32_t length);
void SysFreeString(BSTR text);
/// Length in 16-bit units; a null string is empty.
uint32_t SysStringLen(BSTR text);

enum : VARTYPE {
    VT_EMPTY = 0,
    VT_NULL = 1,
    VT_I2 = 2,
    VT_I4 = 3,
    VT_R4 = 4,
    VT_R8 = 5,
    VT_BSTR = 8,
    VT_DISPATCH = 9,
    VT_ERROR = 10,
    VT_BOOL = 11,
    VT_VARIANT = 12,
    VT_UNKNOWN = 13,
    VT_I1 = 16,
    VT_UI1 = 17,
    VT_UI2 = 18,
    VT_UI4 = 19,
    VT_I8 = 20,
    VT_UI8 = 21,
    VT_INT = 22,
    VT_UINT = 23,
    VT_ARRAY = 0x2000,
    VT_BYREF = 0x4000,
};

struct VARIANT {
    VARTYPE vt = VT_EMPTY;
    union {
        int64_t llVal = 0;
        uint64_t ullVal;
        int8_t cVal;
        uint8_t bVal;
        int16_t iVal;
        uint16_t uiVal;
        int32_t lVal;
        uint32_t ulVal;
        int32_t scode;
        float fltVal;
        double dblVal;
        VARIANT_BOOL boolVal;
        BSTR bstrVal;
        IUnknown* punkVal;
        IDispatch* pdispVal;
        SAFEARRAY* parray;
        void* byref;
        int16_t* piVal;
        int32_t* plVal;
        double* pdblVal;
        VARIANT_BOOL* pboolVal;
        BSTR* pbstrVal;
        IUnknown** ppunkVal;
        SAFEARRAY** pparray;
    };
};

void VariantInit(VARIANT* value);
HRESULT VariantClear(VARIANT* value);
HRESULT VariantCopy(VARIANT* target, const VARIANT* source);
/// Between text, integers, reals and booleans; DISP_E_TYPEMISMATCH for what does not convert.
HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, uint16_t flags, VARTYPE type);

struct SAFEARRAYBOUND {
    uint32_t cElements = 0;
    int32_t lLbound = 0;
};

SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds);
SAFEARRAY* SafeArrayCreateVector(VARTYPE type, int32_t lowerBound, uint32_t count);
HRESULT SafeArrayDestroy(SAFEARRAY* array);
HRESULT SafeArrayCopy(SAFEARRAY* source, SAFEARRAY** copy);
uint32_t SafeArrayGetDim(SAFEARRAY* array);
HRESULT SafeArrayGetVartype(SAFEARRAY* array, VARTYPE* type);
/// Dimensions count from 1.
HRESULT SafeArrayGetLBound(SAFEARRAY* array, uint32_t dimension, int32_t* bound);
HRESULT SafeArrayGetUBound(SAFEARRAY* array, uint32_t dimension, int32_t* bound);
HRESULT SafeArrayAccessData(SAFEARRAY* array, void** data);
HRESULT SafeArrayUnaccessData(SAFEARRAY* array);
/// Copies one element out: text and objects become the caller's own.
HRESULT SafeArrayGetElement(SAFEARRAY* array, const int32_t* indices, void* element);
