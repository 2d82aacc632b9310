/*
 * Keeps component categories as registry keys and answers which classes implement them. A class
 * belongs to a category when the key that CategoryKey builds exists; no value is read or written.
 * Registering and unregistering go through ChangeRegistry, so a list of categories takes effect as
 * a whole or not at all. A search reads the registry once and gives its result to a ClassList,
 * which later changes do not reach.
 */
#include "platform/registry/categories.h"

#include <algorithm>

#include "mervon/object.h"
#include "platform/registry/registry.h"

namespace mervon {

namespace {

std::string CategoryKey(const CLSID& clsid, const CATID& category) {
    return ClassKey(clsid) + "\\Implemented Categories\\" + GuidToText(category);
}

class ClassList final : public ComObject<IEnumGUID> {
public:
    explicit ClassList(std::vector<GUID> classes) : classes_(std::move(classes)) {}

    HRESULT Next(uint32_t count, GUID* guids, uint32_t* fetched) override {
        if (!guids) return E_POINTER;
        // With 3 classes left and a count of 5, the batch is 3 and the answer S_FALSE; the next
        // call copies nothing and answers S_FALSE again.
        const size_t batch = std::min<size_t>(count, classes_.size() - next_);
        std::copy_n(classes_.begin() + static_cast<ptrdiff_t>(next_), batch, guids);
        next_ += batch;
        if (fetched) *fetched = static_cast<uint32_t>(batch);
        return batch == count ? S_OK : S_FALSE;
    }

private:
    const std::vector<GUID> classes_;
    size_t next_ = 0;
};

class CategoryManager final : public ComObject<ICatRegister, ICatInformation> {
public:
    HRESULT RegisterClassImplCategories(const CLSID& clsid, uint32_t count,
                                        const CATID* categories) override {
        if (count && !categories) return E_POINTER;
        return ChangeRegistry([&](Registry& registry) {
            // CreateKey adds missing parents too, so a class can get its key here before its
            // module is registered.
            for (uint32_t i = 0; i < count; ++i) registry.CreateKey(CategoryKey(clsid, categories[i]));
        });
    }

    HRESULT UnRegisterClassImplCategories(const CLSID& clsid, uint32_t count,
                                          const CATID* categories) override {
        if (count && !categories) return E_POINTER;
        return ChangeRegistry([&](Registry& registry) {
            // A key that is not there is passed over, so unregistering twice succeeds.
            for (uint32_t i = 0; i < count; ++i) registry.DeleteKey(CategoryKey(clsid, categories[i]));
        });
    }

    HRESULT EnumClassesOfCategories(uint32_t implementedCount, const CATID* implemented, uint32_t,
                                    const CATID*, IEnumGUID** classes) override {
        if (!classes || (implementedCount && !implemented)) return E_POINTER;
        *classes = nullptr;
        return Guarded([&] {
            Registry registry;
            const HRESULT hr = ReadRegistry(registry);
            if (FAILED(hr)) return hr;
            std::vector<GUID> found;
            for (const std::string& name : registry.Subkeys(kClassesKey)) {
                CLSID clsid;
                const auto hasKey = [&](const CATID& category) {
                    return registry.HasKey(CategoryKey(clsid, category));
                };
                // Names that are no GUID are skipped. A class in several of the categories is
                // listed once, and with no categories given the list is empty.
                if (GuidFromText(name, clsid) &&
                    std::any_of(implemented, implemented + implementedCount, hasKey))
                    found.push_back(clsid);
            }
            *classes = MakeComObject<ClassList>(std::move(found)).Detach();
            return S_OK;
        });
    }
};

}  // namespace

HRESULT CreateCategoryManager(const IID& iid, void** object) {
    return CreateObject<CategoryManager>(iid, object);
}

}  // namespace mervon
