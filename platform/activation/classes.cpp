#include "platform/activation/classes.h"

#include "mervon/visa.h"
#include "platform/registry/categories.h"
#include "platform/store/store.h"
#include "platform/visa/visa_classes.h"
#include "platform/xml/xml.h"

namespace mervon {

ClassCreator FindBuiltInClass(const CLSID& clsid) {
    static constexpr struct {
        CLSID clsid;
        ClassCreator create;
    } classes[] = {
        {CLSID_StdComponentCategoriesMgr, CreateCategoryManager},
        {CLSID_GlobalResourceManager, CreateResourceManager},
        {CLSID_ResourceManager, CreateResourceManager},
        {CLSID_FormattedIO488, CreateFormattedIO488},
        {CLSID_IviConfigStore, CreateConfigStore},
        {CLSID_DOMDocument40, CreateXmlDocument},
    };
    for (const auto& known : classes)
        if (known.clsid == clsid) return known.create;
    return nullptr;
}

}  // namespace mervon
