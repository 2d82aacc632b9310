/*
 * Answers IProvideClassInfo2 for a driver's root object. GetClassInfo builds a TypeInfo from the
 * deliverable, and a client walks its interfaces by index: GetRefTypeOfImplType gives a reference,
 * and GetRefTypeInfo turns that into a new TypeInfo for the one interface. Both levels share one
 * class; TKIND_COCLASS or TKIND_INTERFACE in the attributes tells them apart.
 */
#include "framework/object/class_info.h"

#include <vector>

#include "framework/tables/deliverable.h"
#include "mervon/error.h"
#include "mervon/object.h"

namespace mervon {

namespace {

class TypeInfo final : public ComObject<ITypeInfo> {
public:
    /// An interface.
    explicit TypeInfo(const InterfaceRecord& interface)
        : name_(interface.name), attributes_{interface.iid, TKIND_INTERFACE, 0} {}
    /// The deliverable's class.
    explicit TypeInfo(const Deliverable& deliverable) : name_(deliverable.name) {
        // Follows each facet's interface up through its bases, so a facet for B derived from A
        // adds B, then A. The position in this list is the index and the reference that clients
        // use later.
        for (const FacetEntry* facet : deliverable.interfaces)
            for (const InterfaceRecord* interface = facet->interface; interface; interface = interface->base)
                interfaces_.push_back(interface);
        // The count is right only once the list is complete: two facets with two interfaces in
        // each chain give 4.
        attributes_ = {deliverable.ClassId(), TKIND_COCLASS, static_cast<uint16_t>(interfaces_.size())};
    }

    HRESULT GetTypeAttr(TYPEATTR** attributes) override {
        if (!attributes) return E_POINTER;
        *attributes = &attributes_;
        return S_OK;
    }
    // Nothing to free: GetTypeAttr lends a pointer to the member attributes_, valid while this
    // object lives.
    void ReleaseTypeAttr(TYPEATTR*) override {}

    HRESULT GetRefTypeOfImplType(uint32_t index, uint32_t* reference) override {
        if (!reference) return E_POINTER;
        // The TypeInfo of a single interface has an empty list, so it refuses even index 0.
        if (index >= interfaces_.size()) return TYPE_E_ELEMENTNOTFOUND;
        *reference = index;
        return S_OK;
    }
    HRESULT GetRefTypeInfo(uint32_t reference, ITypeInfo** info) override {
        if (!info) return E_POINTER;
        *info = nullptr;
        if (reference >= interfaces_.size()) return TYPE_E_ELEMENTNOTFOUND;
        return Guarded([&] {
            *info = new TypeInfo(*interfaces_[reference]);
            return S_OK;
        });
    }
    HRESULT GetDocumentation(int32_t member, BSTR* name, BSTR* text, uint32_t* helpContext,
                             BSTR* helpFile) override {
        if (member != MEMBERID_NIL) return TYPE_E_ELEMENTNOTFOUND;
        if (text) *text = nullptr;
        if (helpContext) *helpContext = 0;
        if (helpFile) *helpFile = nullptr;
        return Guarded([&] {
            if (name) *name = Bstr(name_).Detach();
            return S_OK;
        });
    }

private:
    const ModuleLock moduleLock_;
    const std::string_view name_;
    std::vector<const InterfaceRecord*> interfaces_;
    TYPEATTR attributes_;
};

}  // namespace

HRESULT ClassInfo::GetClassInfo(ITypeInfo** info) {
    if (!info) return E_POINTER;
    *info = nullptr;
    return Guarded([&] {
        *info = new TypeInfo(ThisDeliverable());
        return S_OK;
    });
}

HRESULT ClassInfo::GetGUID(uint32_t, GUID* guid) {
    if (!guid) return E_POINTER;
    *guid = GUID_NULL;
    return E_UNEXPECTED;
}

}  // namespace mervon
