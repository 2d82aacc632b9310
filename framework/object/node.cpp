#include "framework/object/node.h"

#include "framework/object/facet.h"
#include "framework/object/io_manager.h"
#include "framework/object/root.h"
#include "framework/tables/deliverable.h"
#include "framework/trace/tracer.h"

namespace mervon {

/// Room for any facet: its table of functions and the way back to its node.
struct CObjectModelNode::FacetStorage {
    void* words[2];
    IUnknown* Object() { return reinterpret_cast<IUnknown*>(words); }
};

/// Errors of every interface carry an error object.
class CObjectModelNode::ErrorInfo final : public Facet<ISupportErrorInfo> {
public:
    using Facet::Facet;

    HRESULT InterfaceSupportsErrorInfo(const IID& iid) override {
        for (const FacetEntry* entry : node_.entries_)
            if (entry->interface->Answers(iid)) return S_OK;
        return node_.OwnInterfaceSupportsErrorInfo(iid) ? S_OK : S_FALSE;
    }
};

CObjectModelNode::CObjectModelNode(std::string_view className, std::span<const FacetEntry* const> facets)
    : className_(className),
      entries_(facets),
      errorInfo_(std::make_unique<ErrorInfo>(*this)),
      facets_(std::make_unique<FacetStorage[]>(facets.size())),
      io_(std::make_unique<CDriverIOManager>(*this)),
      trace_(std::make_unique<CTraceManager>(*this)) {
    for (size_t i = 0; i < facets.size(); ++i) facets[i]->make(&facets_[i], *this);
}

CObjectModelNode::~CObjectModelNode() = default;

HRESULT CObjectModelNode::QueryInterface(const IID& iid, void** object) {
    if (!object) return E_POINTER;
    IUnknown* found = FindInterface(iid);
    *object = found;
    if (!found) return E_NOINTERFACE;
    found->AddRef();
    return S_OK;
}

/// One object has one identity: whichever interface is asked, IUnknown is always the same pointer. That is
/// the node's IDispatch, where it has one.
IUnknown* CObjectModelNode::FindInterface(const IID& iid) {
    if (iid == IUnknown::Iid) {
        IUnknown* dispatch = FindOwnInterface(IDispatch::Iid);
        return dispatch ? dispatch : errorInfo_.get();
    }
    if (iid == ISupportErrorInfo::Iid) return errorInfo_.get();
    if (IUnknown* own = FindOwnInterface(iid)) return own;
    for (size_t i = 0; i < entries_.size(); ++i)
        if (entries_[i]->interface->Answers(iid)) return facets_[i].Object();
    return nullptr;
}

CCallContextManager CObjectModelNode::Context() {
    return CCallContextManager(Root());
}

bool CObjectModelNode::IsInitialized() {
    return IsAttached() && Root().initialized;
}

bool CObjectModelNode::IsPersonalityActive() {
    return Root().IsSelected();
}

HRESULT CObjectModelNode::MakePersonalityActive() {
    if (IsPersonalityActive()) return S_OK;
    const HRESULT hr = Root().Select();
    if (SUCCEEDED(hr)) return S_OK;
    // Only Abort from C gets hold of a personality that Select refuses, and it fails like any other function.
    if (hr == FindMessage(Message::PersonalityNotInstalled)->result) return hr;
    return IsIOError(hr) ? Errors().ReportErrorWithDetail(Message::PersonalityNotActive, TakeErrorText())
                         : Errors().ReportError(Message::PersonalityNotActive);
}

HRESULT CObjectModelNode::EnterMode() {
    if (Root().MaySend()) return S_OK;
    const HRESULT hr = MakePersonalityActive();
    return FAILED(hr) || Root().MaySend() ? hr : Errors().ReportError(Message::PersonalityNotActive);
}

bool CObjectModelNode::GetSimulate() {
    return Root().flags.Simulate;
}

std::string CObjectModelNode::GetInstrumentModel() {
    return IsInitialized() ? Root().Model() : std::string();
}

Families CObjectModelNode::CurrentFamily() {
    return IsInitialized() ? Root().Family() : 0;
}

CTracer& CTraceManager::GetTracer() const {
    return node_.Root().Tracer();
}

CRepCap::CRepCap(CObjectModelRootNodeBase& root, const ItemClassRecord& itemClass, const ItemName& name,
                 int32_t position)
    : CObjectModelNode(itemClass.name, itemClass.facets),
      name_(name.name),
      position_(position),
      number_(name.number),
      root_(root) {}

uint32_t CRepCap::AddRef() {
    const std::lock_guard guard(countLock_);
    if (clients_ == 0) root_.AddRef();
    return ++clients_;
}

uint32_t CRepCap::Release() {
    CObjectModelRootNodeBase& root = root_;
    std::unique_lock guard(countLock_);
    const uint32_t left = --clients_;
    const bool ended = left == 0 && !attached_;
    guard.unlock();
    if (ended) delete this;
    if (left == 0) root.Release();  // may destroy the root, and with it this item
    return left;
}

std::string CRepCap::GetRepCapPath() {
    const std::lock_guard guard(ObjectLock());
    if (path_.empty()) path_ = std::string(ClassName()) + "[" + root_.GetVirtualName(name_) + "]";
    return path_;
}

void CRepCap::Detach() {
    std::unique_lock guard(countLock_);
    attached_ = false;
    const bool ended = clients_ == 0;
    guard.unlock();
    if (ended) delete this;
}

}  // namespace mervon
