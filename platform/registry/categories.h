#pragma once

#include "mervon/com.h"

// Component categories: what a class is good for, so that others find it without knowing its name. The
// registry holds them.

using CATID = GUID;

inline constexpr CLSID CLSID_StdComponentCategoriesMgr = mervon::GuidFromName("StdComponentCategoriesMgr");

struct IEnumGUID : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IEnumGUID");

    /// S_FALSE when fewer than `count` were left.
    virtual HRESULT Next(uint32_t count, GUID* guids, uint32_t* fetched) = 0;
};

struct ICatRegister : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("ICatRegister");

    virtual HRESULT RegisterClassImplCategories(const CLSID& clsid, uint32_t count,
                                                const CATID* categories) = 0;
    virtual HRESULT UnRegisterClassImplCategories(const CLSID& clsid, uint32_t count,
                                                  const CATID* categories) = 0;
};

struct ICatInformation : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("ICatInformation");

    /// The classes that implement any of the categories. No class here requires a category of its client, so
    /// those that the client offers rule out none.
    virtual HRESULT EnumClassesOfCategories(uint32_t implementedCount, const CATID* implemented,
                                            uint32_t requiredCount, const CATID* required,
                                            IEnumGUID** classes) = 0;
};

namespace mervon {

HRESULT CreateCategoryManager(const IID& iid, void** object);

}  // namespace mervon
