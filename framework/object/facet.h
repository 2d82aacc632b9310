#pragma once

#include <new>

#include "framework/object/node.h"

namespace mervon {

/// Answers one interface of a node. An object with many interfaces has many members of equal name and
/// signature; one class for all of them could give them but one body. Facets hold nothing but the way back to
/// their node.
template <class Interface>
class Facet : public Interface {
public:
    explicit Facet(CObjectModelNode& node) : node_(node) {}

    HRESULT QueryInterface(const IID& iid, void** object) override {
        return node_.QueryWholeObject(iid, object);
    }
    uint32_t AddRef() override { return node_.AddRef(); }
    uint32_t Release() override { return node_.Release(); }

protected:
    CObjectModelNode& node_;
};

template <class FacetClass>
IUnknown* MakeFacet(void* storage, CObjectModelNode& node) {
    static_assert(sizeof(FacetClass) == 2 * sizeof(void*), "a facet holds only its node");
    return new (storage) FacetClass(node);
}

}  // namespace mervon
