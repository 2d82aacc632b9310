#pragma once

#include "framework/object/facet.h"

namespace mervon {

/// Tells a client that meets the root object at run time which class it is of and which interfaces that has.
class ClassInfo final : public Facet<IProvideClassInfo2> {
public:
    using Facet::Facet;

    HRESULT GetClassInfo(ITypeInfo** info) override;
    /// No class of a driver raises events.
    HRESULT GetGUID(uint32_t kind, GUID* guid) override;
};

}  // namespace mervon
