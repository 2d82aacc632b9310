#pragma once

#include <span>
#include <string_view>

#include "framework/object/root.h"
#include "mervon/error.h"
#include "mervon/owned.h"

// Host and personalities live in libraries of their own and call each other by name. On both sides rgvarg[0]
// is the first argument, the reverse of the usual order. Results travel as the HRESULT alone.

namespace mervon {

/// Calls a method of an object by its name.
HRESULT InvokeByName(IUnknown* object, std::string_view name, std::span<const Variant> arguments = {});
/// Sets a property of an object by its name.
HRESULT PutByName(IUnknown* object, std::string_view name, const Variant& value);

/// Stands for the type of an argument that is read as it is, whatever its type says.
inline constexpr VARTYPE kAnyType = VT_VARIANT;

/// An operation that the other side may call. Its DISPID is its place in the table, counted from 1.
template <class Target>
struct NamedOperation {
    std::string_view name;
    std::span<const VARTYPE> types;  ///< one for each argument
    HRESULT (*run)(Target& target, const VARIANT* arguments);
};

/// S_OK when the arguments are exactly as many as the types, and of these types.
HRESULT CheckArguments(const DISPPARAMS* arguments, std::span<const VARTYPE> types);

/// The calls that a driver's root takes by name. It is part of the root object, takes no lock, and has no
/// type information.
template <class Target>
class NamedDispatch : public IDispatch {
public:
    NamedDispatch(Target& target, std::span<const NamedOperation<Target>> operations)
        : target_(target), operations_(operations) {}
    NamedDispatch(const NamedDispatch&) = delete;

    HRESULT QueryInterface(const IID& iid, void** object) override {
        // The other side asks for IDispatch before each call. An object that aggregates the root may have
        // none, or one of its own.
        if (iid == IDispatch::Iid) return target_.QueryInterface(iid, object);
        return target_.QueryWholeObject(iid, object);
    }
    uint32_t AddRef() override { return target_.AddRef(); }
    uint32_t Release() override { return target_.Release(); }

    HRESULT GetTypeInfoCount(uint32_t* count) override {
        if (!count) return E_POINTER;
        *count = 0;
        return S_OK;
    }
    HRESULT GetTypeInfo(uint32_t, uint32_t, ITypeInfo** info) override {
        if (!info) return E_POINTER;
        *info = nullptr;
        return DISP_E_BADINDEX;
    }
    HRESULT GetIDsOfNames(const IID&, char16_t** names, uint32_t count, uint32_t, DISPID* ids) override {
        if (!ids) return E_POINTER;
        if (count != 1) return E_UNEXPECTED;
        if (!names || !names[0]) return E_POINTER;
        return Guarded([&] {
            ids[0] = FindId(ToUtf8(names[0]));
            return ids[0] == DISPID_UNKNOWN ? DISP_E_MEMBERNOTFOUND : S_OK;
        });
    }
    HRESULT Invoke(DISPID id, const IID& iid, uint32_t, uint16_t, DISPPARAMS* arguments, VARIANT*, EXCEPINFO*,
                   uint32_t*) override {
        if (iid != GUID_NULL) return DISP_E_UNKNOWNINTERFACE;
        if (id < 1 || static_cast<size_t>(id) > operations_.size()) return DISP_E_MEMBERNOTFOUND;
        const NamedOperation<Target>& operation = operations_[static_cast<size_t>(id) - 1];
        const HRESULT hr = CheckArguments(arguments, operation.types);
        if (FAILED(hr)) return hr;
        return Guarded([&] { return operation.run(target_, arguments->rgvarg); });
    }

private:
    DISPID FindId(std::string_view name) const {
        for (size_t i = 0; i < operations_.size(); ++i)
            if (operations_[i].name == name) return static_cast<DISPID>(i + 1);
        return DISPID_UNKNOWN;
    }

    Target& target_;
    const std::span<const NamedOperation<Target>> operations_;
};

}  // namespace mervon
