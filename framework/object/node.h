#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "framework/object/module.h"
#include "framework/support/cache.h"
#include "framework/support/call_context.h"
#include "framework/support/errors.h"
#include "framework/tables/member.h"

namespace mervon {

class CDriverIOManager;
class CObjectModelRootNodeBase;
class CTraceManager;

/// One COM object of the object model: the driver's root, or an item of a repeated capability. It answers
/// every interface of its class through a small facet object, and gives the members behind them what they
/// work with.
class CObjectModelNode {
public:
    CObjectModelNode(std::string_view className, std::span<const FacetEntry* const> facets);
    virtual ~CObjectModelNode();
    CObjectModelNode(const CObjectModelNode&) = delete;

    // ---- The COM object
    /// Answers from the node's own interfaces. Bodies ask here: an object that aggregates the root need not
    /// pass on what they use.
    HRESULT QueryInterface(const IID& iid, void** object);
    /// What a client gets who asks one of the node's interfaces for another.
    virtual HRESULT QueryWholeObject(const IID& iid, void** object) { return QueryInterface(iid, object); }
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

    /// Held by every member for the whole call. It is re-entrant: bodies call members of their own object.
    std::recursive_timed_mutex& ObjectLock() { return lock_; }

    // ---- What the members work with
    std::string_view ClassName() const { return className_; }
    CErrorManager& Errors() { return errors_; }
    CCacheManager& Cache() { return cache_; }
    CDriverIOManager& IO() { return *io_; }
    CTraceManager& Trace() { return *trace_; }
    CCallContextManager Context();

    /// The driver's root: the node itself, or the root that an item belongs to.
    virtual CObjectModelRootNodeBase& Root() = 0;
    /// Whether the root still knows the node. An item that it does not know has no instrument any more.
    virtual bool IsAttached() const { return true; }
    /// Which item the node is, as its client calls it: "IviSpecAnTrace[Trace1]". Empty for a root.
    virtual std::string GetRepCapPath() { return {}; }

    // ---- State that decides what a member may do
    bool IsInitialized();
    bool IsPersonalityActive();
    /// Has the host select the personality unless it is active, and reports a failure.
    HRESULT MakePersonalityActive();
    /// The same before a transfer, which fails where another thread has just switched simulation on.
    HRESULT EnterMode();
    bool GetSimulate();
    std::string GetInstrumentModel();
    /// The family of the connected model; 0 before Initialize and for a model that is not in the table.
    Families CurrentFamily();
    bool IsCurrentModelInFamily(Families families) { return (CurrentFamily() & families) != 0; }

protected:
    /// Interfaces that no description lists, such as the late-bound control channel.
    virtual IUnknown* FindOwnInterface(const IID&) { return nullptr; }
    /// Whether one of them leaves error objects, as all described interfaces do.
    virtual bool OwnInterfaceSupportsErrorInfo(const IID&) { return false; }

private:
    struct FacetStorage;
    class ErrorInfo;

    IUnknown* FindInterface(const IID& iid);

    const ModuleLock moduleLock_;
    const std::string_view className_;
    const std::span<const FacetEntry* const> entries_;
    std::unique_ptr<ErrorInfo> errorInfo_;
    std::unique_ptr<FacetStorage[]> facets_;
    std::recursive_timed_mutex lock_;
    CErrorManager errors_;
    CCacheManager cache_;
    std::unique_ptr<CDriverIOManager> io_;
    std::unique_ptr<CTraceManager> trace_;
};

/// An item of a repeated capability: a trace, a display window, an event. The root makes all of them when it
/// is initialized and lets go of them when it closes; an item that a client still holds then answers every
/// member with the connection error.
///
/// Clients that hold an item keep its root alive, so that a member in progress can rely on it. Nobody waits
/// for such a member to let go of the item: it may itself be waiting for the root, which is closing.
class CRepCap final : public CObjectModelNode {
public:
    CRepCap(CObjectModelRootNodeBase& root, const ItemClassRecord& itemClass, const ItemName& name,
            int32_t position);

    uint32_t AddRef() override;
    uint32_t Release() override;
    CObjectModelRootNodeBase& Root() override { return root_; }
    bool IsAttached() const override { return attached_; }
    std::string GetRepCapPath() override;

    const std::string& GetRepCapInstanceName() const { return name_; }
    /// 0-based, in the order of the class's names.
    int32_t Position() const { return position_; }
    void MoveUp() { --position_; }
    /// The number that the instrument knows the item by.
    int32_t InstrumentNumber() const { return number_; }

    /// The root lets go of the item, which ends with the last client's reference.
    void Detach();

private:
    const std::string name_;
    std::atomic<int32_t> position_;
    const int32_t number_;
    std::string path_;  ///< empty until it is asked for

    CObjectModelRootNodeBase& root_;
    std::mutex countLock_;
    uint32_t clients_ = 0;
    std::atomic<bool> attached_ = true;
};

}  // namespace mervon
