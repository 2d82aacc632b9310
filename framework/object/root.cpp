#include "framework/object/root.h"

#include <algorithm>
#include <filesystem>

#include "framework/tables/deliverable.h"
#include "framework/transport/visa_provider.h"

namespace mervon {

InherentFlags& InherentFlags::operator=(const InherentFlags& other) {
    Cache = other.Cache.load();
    InterchangeCheck = other.InterchangeCheck.load();
    QueryInstrumentStatus = other.QueryInstrumentStatus.load();
    RangeCheck = other.RangeCheck.load();
    RecordCoercions = other.RecordCoercions.load();
    Simulate = other.Simulate.load();
    return *this;
}

/// An aggregated root answers its owner through this object alone; all its other interfaces belong to the
/// owner.
struct CObjectModelRootNodeBase::Inner final : IUnknown {
    explicit Inner(CObjectModelRootNodeBase& root) : root(root) {}

    HRESULT QueryInterface(const IID& iid, void** object) override {
        if (iid != IUnknown::Iid) return root.QueryInterface(iid, object);
        if (!object) return E_POINTER;
        *object = this;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return root.CountUp(); }
    uint32_t Release() override {
        const uint32_t left = root.CountDown();
        if (left == 0) delete &root;
        return left;
    }

    CObjectModelRootNodeBase& root;
};

CObjectModelRootNodeBase::CObjectModelRootNodeBase(IUnknown* outer)
    : CObjectModelNode(ThisDeliverable().name, ThisDeliverable().interfaces),
      outer_(outer),
      inner_(std::make_unique<Inner>(*this)),
      provider_(std::make_unique<CVisaComIOProvider>(flags.QueryInstrumentStatus)),
      numbers_(ThisDeliverable().numbers, 1) {
    std::error_code unreadable;
    const auto program = std::filesystem::read_symlink("/proc/self/exe", unreadable);
    hostProgramName = unreadable ? "Unknown.exe" : program.filename().string();
}

CObjectModelRootNodeBase::~CObjectModelRootNodeBase() {
    ReleaseChildObjects();
}

HRESULT CObjectModelRootNodeBase::QueryWholeObject(const IID& iid, void** object) {
    return outer_ ? outer_->QueryInterface(iid, object) : QueryInterface(iid, object);
}

uint32_t CObjectModelRootNodeBase::AddRef() {
    return outer_ ? outer_->AddRef() : inner_->AddRef();
}

uint32_t CObjectModelRootNodeBase::Release() {
    return outer_ ? outer_->Release() : inner_->Release();
}

IUnknown* CObjectModelRootNodeBase::InnerUnknown() {
    return inner_.get();
}

std::string CObjectModelRootNodeBase::GetOptionValue(std::string_view name) const {
    const std::string* value = options.Find(name);
    return value ? *value : std::string();
}

std::string CObjectModelRootNodeBase::GetDriverSetupValue(std::string_view name) const {
    const std::string* value = driverSetupOptions.Find(name);
    return value ? *value : std::string();
}

bool CObjectModelRootNodeBase::GetOptionVariant(std::string_view name, Variant& value) const {
    const Variant* setting = initialSettings.Find(name);
    if (setting) value = *setting;
    return setting != nullptr;
}

namespace {

/// The setting as another type; empty when there is none or it does not convert.
Variant Converted(const CObjectModelRootNodeBase& root, std::string_view name, VARTYPE type) {
    Variant setting, converted;
    if (root.GetOptionVariant(name, setting)) VariantChangeType(converted.Out(), &setting.Get(), 0, type);
    return converted;
}

}  // namespace

bool CObjectModelRootNodeBase::GetOptionBool(std::string_view name, bool& value) const {
    const Variant setting = Converted(*this, name, VT_BOOL);
    if (setting.Get().vt != VT_BOOL) return false;
    value = setting.Get().boolVal != VARIANT_FALSE;
    return true;
}

bool CObjectModelRootNodeBase::GetOptionDouble(std::string_view name, double& value) const {
    const Variant setting = Converted(*this, name, VT_R8);
    if (setting.Get().vt != VT_R8) return false;
    value = setting.Get().dblVal;
    return true;
}

bool CObjectModelRootNodeBase::GetOptionLong(std::string_view name, int32_t& value) const {
    const Variant setting = Converted(*this, name, VT_I4);
    if (setting.Get().vt != VT_I4) return false;
    value = setting.Get().lVal;
    return true;
}

bool CObjectModelRootNodeBase::GetOptionString(std::string_view name, std::string& value) const {
    const Variant* setting = initialSettings.Find(name);
    if (!setting || setting->Get().vt != VT_BSTR) return false;
    value = Utf8(setting->Get().bstrVal);
    return true;
}

std::string CObjectModelRootNodeBase::GetPhysicalName(std::string_view virtualName) const {
    const std::string* physical = virtualToPhysical.Find(virtualName);
    return physical ? *physical : std::string(virtualName);
}

std::string CObjectModelRootNodeBase::GetVirtualName(std::string_view physicalName) const {
    const std::string* virtualName = physicalToVirtual.Find(physicalName);
    return virtualName ? *virtualName : std::string(physicalName);
}

void CObjectModelRootNodeBase::SetModel(std::string model) {
    instrumentModel_ = std::move(model);
    family_ = ThisDeliverable().models.FamilyOf(instrumentModel_);
}

void CObjectModelRootNodeBase::NotifyReset() {
    numbers_.assign(numbers_.size(), 1);
    OnReset();
}

HRESULT CObjectModelRootNodeBase::InitializeNode() {
    NotifyReset();
    for (const ItemClassRecord* itemClass : ThisDeliverable().itemClasses) {
        std::vector<ItemName> names(itemClass->names.begin(), itemClass->names.end());
        if (const HRESULT hr = GetRepCapNames(*itemClass, names); FAILED(hr)) return hr;
        items_[itemClass];  // a class may have no items
        for (const ItemName& name : names) AddItem(*itemClass, name);
    }
    return S_OK;
}

void CObjectModelRootNodeBase::AddItem(const ItemClassRecord& itemClass, const ItemName& name) {
    std::vector<CRepCap*>& items = items_[&itemClass];
    items.reserve(items.size() + 1);  // so that nothing fails once the item is there
    items.push_back(new CRepCap(*this, itemClass, name, static_cast<int32_t>(items.size())));
}

void CObjectModelRootNodeBase::RemoveItem(const ItemClassRecord& itemClass, CRepCap* item) {
    std::vector<CRepCap*>& items = items_[&itemClass];
    for (auto next = items.erase(std::ranges::find(items, item)); next != items.end(); ++next)
        (*next)->MoveUp();
    item->Detach();
}

void CObjectModelRootNodeBase::ReleaseChildObjects() {
    for (const auto& [itemClass, items] : std::exchange(items_, {}))
        for (CRepCap* item : items) item->Detach();
}

const std::vector<CRepCap*>& CObjectModelRootNodeBase::Items(const ItemClassRecord& itemClass) const {
    static const std::vector<CRepCap*> none;
    const auto found = items_.find(&itemClass);
    return found == items_.end() ? none : found->second;
}

CRepCap* CObjectModelRootNodeBase::FindItem(const ItemClassRecord& itemClass, std::string_view name) const {
    const std::vector<CRepCap*>& items = Items(itemClass);
    const std::string_view trimmed = Trim(name);
    if (trimmed.empty() && items.size() == 1) return items[0];
    const std::string physical = GetPhysicalName(trimmed);
    for (CRepCap* item : items)
        if (EqualIgnoringCase(item->GetRepCapInstanceName(), physical)) return item;
    return nullptr;
}

}  // namespace mervon
