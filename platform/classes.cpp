#include "platform/classes.h"

#include "platform/registry.h"
#include "platform/visa.h"

ClassCreator FindBuiltInClass(const CLSID& clsid) {
    static constexpr struct {
        CLSID clsid;
        ClassCreator create;
    } classes[] = {
        {CLSID_StdComponentCategoriesMgr, CreateCategoryManager},
        {CLSID_GlobalResourceManager, CreateResourceManager},
        {CLSID_ResourceManager, CreateResourceManager},
        {CLSID_FormattedIO488, CreateFormattedIO488},
    };
    for (const auto& known : classes)
        if (known.clsid == clsid) return known.create;
    return nullptr;
}
