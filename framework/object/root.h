#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "framework/object/node.h"
#include "mervon/owned.h"

namespace mervon {

class CTracer;
class CVisaComIOProvider;

/// The flags of a driver session. They are read by items on their own threads.
struct InherentFlags {
    std::atomic<bool> Cache = true;
    std::atomic<bool> InterchangeCheck = false;
    std::atomic<bool> QueryInstrumentStatus = false;
    std::atomic<bool> RangeCheck = true;
    std::atomic<bool> RecordCoercions = false;
    std::atomic<bool> Simulate = false;

    InherentFlags& operator=(const InherentFlags& other);
};

/// Names and settings are found whatever case they are written in: every key is stored in upper case.
template <class Value>
class SettingMap {
public:
    void Set(std::string_view name, Value value) { values_[UpperCase(name)] = std::move(value); }
    const Value* Find(std::string_view name) const {
        const auto found = values_.find(UpperCase(name));
        return found == values_.end() ? nullptr : &found->second;
    }
    void Clear() { values_.clear(); }

private:
    std::unordered_map<std::string, Value> values_;
};

/// What every driver root has: the session's settings, the instrument connection, the repeated capabilities.
class CObjectModelRootNodeBase : public CObjectModelNode {
public:
    explicit CObjectModelRootNodeBase(IUnknown* outer);
    ~CObjectModelRootNodeBase() override;

    HRESULT QueryWholeObject(const IID& iid, void** object) override;
    uint32_t AddRef() override;
    uint32_t Release() override;
    CObjectModelRootNodeBase& Root() override { return *this; }
    /// The root's own identity when another object aggregates it.
    IUnknown* InnerUnknown();

    CVisaComIOProvider& Provider() { return *provider_; }
    /// A host's own; a personality's writes into the host's document.
    virtual CTracer& Tracer() = 0;

    // ---- Settings. What is not set answers with "" or false.
    std::string GetOptionValue(std::string_view name) const;
    std::string GetDriverSetupValue(std::string_view name) const;
    bool GetOptionBool(std::string_view name, bool& value) const;
    bool GetOptionDouble(std::string_view name, double& value) const;
    bool GetOptionLong(std::string_view name, int32_t& value) const;
    bool GetOptionString(std::string_view name, std::string& value) const;
    bool GetOptionVariant(std::string_view name, Variant& value) const;
    /// Virtual names of repeated capabilities, as the configuration store defines them; others come back
    /// unchanged.
    std::string GetPhysicalName(std::string_view virtualName) const;
    std::string GetVirtualName(std::string_view physicalName) const;
    const std::string& GetIoResourceDescriptor() const { return ioResourceDescriptor; }
    const std::string& GetHostProgramName() const { return hostProgramName; }
    static constexpr std::string_view GetIoLibraryName() { return "visa32.dll"; }

    // ---- The instrument
    const std::string& Model() const { return instrumentModel_; }
    void SetModel(std::string model);
    Families Family() const { return family_; }
    /// A personality answers whether the host has selected it, and asks the host to.
    virtual bool IsSelected() { return true; }
    virtual HRESULT Select() { return S_OK; }
    /// Not a personality whose selection was only simulated.
    virtual bool MaySend() { return true; }

    // ---- Numbers that go into commands, such as active markers: 1 until a client sets them and after every
    // reset.
    int32_t& Number(size_t index) { return numbers_[index]; }

    /// Tells the whole object model that the instrument was reset.
    void NotifyReset();
    /// Forgets the cached values of the root and of every item.
    void InvalidateAllCacheEntries() {
        Cache().InvalidateAllCacheEntries();
        for (const auto& [itemClass, items] : items_)
            for (CRepCap* item : items) item->Cache().InvalidateAllCacheEntries();
    }

    // ---- Repeated capabilities
    HRESULT InitializeNode();
    void ReleaseChildObjects();
    /// Names that depend on the connected model, after the class's own.
    virtual HRESULT GetRepCapNames(const ItemClassRecord&, std::vector<ItemName>&) { return S_OK; }
    /// In the order of the names; empty before Initialize.
    const std::vector<CRepCap*>& Items(const ItemClassRecord& itemClass) const;
    /// After the others. The caller holds the root's lock.
    void AddItem(const ItemClassRecord& itemClass, const ItemName& name);
    /// Those behind it move up; a client that holds it finds it cut off.
    void RemoveItem(const ItemClassRecord& itemClass, CRepCap* item);
    /// By virtual or physical name, without regard to case and surrounding blanks; null when there is none.
    CRepCap* FindItem(const ItemClassRecord& itemClass, std::string_view name) const;

    // ---- State that Initialize and the inherent properties write
    InherentFlags flags;
    InherentFlags initialFlags;  ///< as the last Initialize left them
    std::atomic<bool> initialized = false;
    bool identityRead = false;
    std::string logicalName, ioResourceDescriptor, driverSetup;
    std::string instrumentManufacturer, serialNumber, firmwareRevision, identificationReply;
    std::string hostProgramName;
    SettingMap<std::string> options, driverSetupOptions;
    SettingMap<Variant> initialSettings;
    SettingMap<std::string> virtualToPhysical, physicalToVirtual;

protected:
    /// Runs on every reset of the instrument, and when the object model is built.
    virtual void OnReset() {}

    // ---- The object's own references. Those to an object that aggregates it are counted there.
    virtual uint32_t CountUp() { return ++references_; }
    virtual uint32_t CountDown() { return --references_; }
    bool IsAggregated() const { return outer_ != nullptr; }

private:
    struct Inner;

    std::atomic<uint32_t> references_ = 1;
    IUnknown* const outer_;
    std::unique_ptr<Inner> inner_;
    std::unique_ptr<CVisaComIOProvider> provider_;
    std::string instrumentModel_;
    std::atomic<Families> family_ = 0;
    std::vector<int32_t> numbers_;
    std::map<const ItemClassRecord*, std::vector<CRepCap*>> items_;
};

}  // namespace mervon
