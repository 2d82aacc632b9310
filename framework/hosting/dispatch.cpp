/*
 * Calls methods and sets properties on objects that are known only as IUnknown, by asking them for
 * IDispatch and looking the name up, and checks the arguments of calls that come in the other way.
 * Both outgoing functions meet in one helper, which returns the first failure of lookup or call.
 * The arguments are borrowed from the caller's Variants, which must stay alive until the call
 * returns.
 */
#include "framework/hosting/dispatch.h"

#include <vector>

namespace mervon {

namespace {

constexpr uint32_t kUserLocale = 0x400;

/// One call by name: looked up every time, because the other side may be any object.
HRESULT CallByName(IUnknown* object, std::string_view name, uint16_t flags, DISPPARAMS arguments) {
    if (!object) return E_POINTER;
    ComPtr<IDispatch> dispatch;
    HRESULT hr = object->QueryInterface(IDispatch::Iid, dispatch.OutVoid());
    if (FAILED(hr)) return hr;
    std::u16string wideName = ToUtf16(name);
    char16_t* names[] = {wideName.data()};
    DISPID id = DISPID_UNKNOWN;
    hr = dispatch->GetIDsOfNames(GUID_NULL, names, 1, kUserLocale, &id);
    if (FAILED(hr)) return hr;
    return dispatch->Invoke(id, GUID_NULL, kUserLocale, flags, &arguments, nullptr, nullptr, nullptr);
}

}  // namespace

HRESULT InvokeByName(IUnknown* object, std::string_view name, std::span<const Variant> arguments) {
    // The callee only reads the copies, so they own nothing.
    std::vector<VARIANT> values;
    for (const Variant& argument : arguments) values.push_back(argument.Get());
    return CallByName(object, name, DISPATCH_METHOD,
                      {.rgvarg = values.data(), .cArgs = static_cast<uint32_t>(values.size())});
}

HRESULT PutByName(IUnknown* object, std::string_view name, const Variant& value) {
    VARIANT copy = value.Get();
    DISPID put = DISPID_PROPERTYPUT;
    const DISPPARAMS arguments{.rgvarg = &copy, .rgdispidNamedArgs = &put, .cArgs = 1, .cNamedArgs = 1};
    // Objects, arrays and by-reference values are offered by reference first. If that is refused,
    // its error is dropped and the plain put decides the result.
    const bool isReference =
        copy.vt == VT_UNKNOWN || copy.vt == VT_DISPATCH || copy.vt & (VT_ARRAY | VT_BYREF);
    if (isReference && SUCCEEDED(CallByName(object, name, DISPATCH_PROPERTYPUTREF, arguments))) return S_OK;
    return CallByName(object, name, DISPATCH_PROPERTYPUT, arguments);
}

HRESULT CheckArguments(const DISPPARAMS* arguments, std::span<const VARTYPE> types) {
    if (!arguments || arguments->cArgs != types.size()) return DISP_E_BADPARAMCOUNT;
    // An empty argument list may come with a null pointer, so the pointer matters only when
    // something is to be read.
    if (!types.empty() && !arguments->rgvarg) return E_POINTER;
    // Nothing is converted: a VT_I4 where VT_BSTR is listed is a mismatch.
    for (size_t i = 0; i < types.size(); ++i)
        if (types[i] != kAnyType && arguments->rgvarg[i].vt != types[i]) return DISP_E_TYPEMISMATCH;
    return S_OK;
}

}  // namespace mervon
