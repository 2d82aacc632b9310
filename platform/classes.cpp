#include "platform/classes.h"

#include "platform/registry.h"

ClassCreator FindBuiltInClass(const CLSID& clsid) {
    static constexpr struct {
        CLSID clsid;
        ClassCreator create;
    } classes[] = {
        {CLSID_StdComponentCategoriesMgr, CreateCategoryManager},
    };
    for (const auto& known : classes)
        if (known.clsid == clsid) return known.create;
    return nullptr;
}
