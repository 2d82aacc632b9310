#pragma once

#include <array>
#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "mervon/owned.h"
#include "platform/xml/xml.h"

namespace mervon {

class CObjectModelNode;

/// Local time in one of strftime's forms.
std::string LocalTimeText(int64_t time, const char* form);

enum class TraceState : int32_t {
    Active,     ///< calls are recorded
    Suspended,  ///< not started, or switched off while the driver runs
    Full,       ///< the file has outgrown its limit: nothing more is recorded in this session
};

/// Decides whether calls are recorded, and knows the place in the document where the next record goes. Items
/// and personalities record on threads of their own, so every operation may be called on any thread.
class CTracer {
public:
    virtual ~CTracer() = default;

    // ---- Settings, by the names that DriverSetup has for them
    std::atomic<int32_t> TraceSizeMax = 1000000;  ///< bytes; a negative limit is none
    std::atomic<bool> TraceArray = false;         ///< elements are recorded, not only the dimensions
    std::atomic<int32_t> TraceArraySizeMax = 10;  ///< most elements recorded of an array
    std::atomic<int32_t> TraceSaveInterval = 1;   ///< minutes

    bool get_Trace() const { return trace_; }
    virtual HRESULT SetTraceState(bool on) = 0;

    bool IsTracing() const { return state_ == TraceState::Active; }
    TraceState GetState() const { return state_; }
    void SetState(TraceState state) { state_ = state; }

    ComPtr<IXMLDOMDocument2> GetTraceDocument() const;
    void SetTraceDocument(ComPtr<IXMLDOMDocument2> document);

    /// Where a call that starts now on this thread is recorded; null when nothing is to be recorded.
    virtual ComPtr<IXMLDOMElement> GetCurrentTraceElement() = 0;
    virtual void SetCurrentTraceElement(IXMLDOMElement* element) = 0;
    /// Saves the file when it is time to.
    virtual HRESULT CommitTraceData() = 0;

    /// What a host tells its personalities, in the order of the protocol: document, state, Trace,
    /// TraceSizeMax, TraceArray, TraceArraySizeMax, TraceSaveInterval.
    using Values = std::array<Variant, 7>;
    Values GetValues() const;
    /// `values` are seven, of the types that GetValues gives them.
    void SetValues(const VARIANT* values);

    /// Unix time in whole seconds.
    virtual int64_t Now() const;

protected:
    std::atomic<bool> trace_ = false;
    mutable std::recursive_mutex lock_;

private:
    std::atomic<TraceState> state_ = TraceState::Suspended;
    ComPtr<IXMLDOMDocument2> document_;
};

/// The tracer of a driver that opens instruments: it owns the document and its file.
class CTraceOwner : public CTracer {
public:
    std::string TraceName;       ///< of the file; without one the name is made from driver and time
    std::string TraceTransform;  ///< the stylesheet that the file names

    /// Switching on takes effect with the next OpenTraceFile.
    HRESULT SetTraceState(bool on) override;

    /// Initialize starts a file when Trace is on; Close and a failed Initialize end it.
    HRESULT OpenTraceFile();
    void CloseTraceFile();

    /// The switch for a running driver: what was suspended goes on in the same file.
    HRESULT SetTracerState(bool on);

    ComPtr<IXMLDOMElement> GetCurrentTraceElement() override;
    void SetCurrentTraceElement(IXMLDOMElement* element) override;
    HRESULT CommitTraceData() override;

private:
    HRESULT StartTraceFile(const std::filesystem::path& path, bool continued);
    HRESULT SaveTraceFile();

    bool fileOpen_ = false;
    std::filesystem::path currentFile_;
    int64_t lastSave_ = 0;
    ComPtr<IXMLDOMElement> documentElement_;
    /// The innermost recorded call of each thread that is in one.
    std::map<std::thread::id, ComPtr<IXMLDOMElement>> currentElements_;
};

/// How a personality reaches the trace of its host.
class PersonalityHostCallbacks {
public:
    virtual ComPtr<IXMLDOMElement> GetCurrentTraceElement() = 0;
    virtual void SetCurrentTraceElement(IXMLDOMElement* element) = 0;
    virtual HRESULT CommitTraceData() = 0;

protected:
    ~PersonalityHostCallbacks() = default;
};

/// The tracer of a personality: it holds a copy of the host's settings and records into the host's document.
class CTraceUser final : public CTracer {
public:
    explicit CTraceUser(PersonalityHostCallbacks& host) : host_(host) {}

    HRESULT SetTraceState(bool on) override;
    ComPtr<IXMLDOMElement> GetCurrentTraceElement() override { return host_.GetCurrentTraceElement(); }
    void SetCurrentTraceElement(IXMLDOMElement* element) override { host_.SetCurrentTraceElement(element); }
    HRESULT CommitTraceData() override { return host_.CommitTraceData(); }

private:
    PersonalityHostCallbacks& host_;
};

/// The way from a node to its root's tracer.
class CTraceManager {
public:
    explicit CTraceManager(CObjectModelNode& node) : node_(node) {}

    CTracer& GetTracer() const;

private:
    CObjectModelNode& node_;
};

}  // namespace mervon
