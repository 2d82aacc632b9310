/*
 * Keeps the trace document and its file, and tells each thread below which element its next record
 * goes. Opening creates a document or loads an existing one, and only then does the state become
 * Active. Commits save the whole document when the interval has passed, and each save compares the
 * file's size with the limit, beyond which an active trace becomes Full. Closing saves once more
 * and leaves the state Suspended, but the document stays until tracing is switched off. The
 * members that CTraceOwner shares between threads are guarded by lock_.
 */
#include "framework/trace/tracer.h"

#include <cerrno>
#include <cstdio>
#include <ctime>

#include "framework/tables/deliverable.h"
#include "mervon/error.h"
#include "platform/registry/registry.h"

namespace mervon {

namespace fs = std::filesystem;

namespace {

/// What is relative is so at this moment: the program may change its directory while the trace goes on.
fs::path InCurrentDirectory(const fs::path& path) {
    // An absolute path replaces the directory when the two are joined, so it comes back unchanged.
    // Without a readable directory the path stays relative.
    std::error_code unreadable;
    const fs::path directory = fs::current_path(unreadable);
    return unreadable ? path : directory / path;
}

// Whatever follows the last dot counts as an extension: "run" becomes "run.xml", but "run.1"
// stays.
fs::path WithExtension(fs::path path, std::string_view extension) {
    if (!path.has_extension()) path += extension;
    return path;
}

/// Drivers of any process may start in the same second, and each rewrites its whole file. So a name belongs
/// to the one that creates the file, empty at first; the next one tries "_2" behind it.
fs::path MakeDefaultTraceFileName(std::string_view prefix, int64_t time) {
    const std::string stem = std::string(prefix) + "_" + LocalTimeText(time, "%Y-%m-%d_%H-%M-%S");
    for (int turn = 1;; ++turn) {
        const fs::path path =
            InCurrentDirectory(stem + (turn > 1 ? "_" + std::to_string(turn) : "") + ".xml");
        // The "x" makes the call fail if the file exists, so looking and creating are one step and
        // two processes cannot get the same name.
        std::FILE* created = std::fopen(path.c_str(), "wxe");
        if (created) std::fclose(created);
        if (created || errno != EEXIST) return path;  // the first save tells what else is wrong
    }
}

fs::path ResolveTraceFileName(std::string_view name) {
    return InCurrentDirectory(WithExtension(name, ".xml"));
}

// Empty when the registry has no such value; the components directory is then relative, and
// LocateStylesheet puts it below the current one.
std::string GetIviStandardRootDir() {
    Registry registry;
    ReadRegistry(registry);
    return registry.Value(R"(HKEY_LOCAL_MACHINE\SOFTWARE\IVI)", "IviStandardRootDir").value_or("");
}

// The vendor's own directory wins if it exists. The fallback is not checked; a stylesheet that is
// missing there is simply not linked.
fs::path GetComponentsDirectory() {
    const fs::path components = fs::path(GetIviStandardRootDir()) / "Components";
    const fs::path own = components / ThisDeliverable().vendor;
    std::error_code ignored;
    return fs::is_directory(own, ignored) ? own : components / "Stellwand";
}

// A bare name such as "mine" is looked for among the components as "mine.xslt". A name with a
// directory, such as "sub/mine", is taken literally, without an added extension.
fs::path LocateStylesheet(const fs::path& name) {
    const fs::path path = name.empty() ? "trace.xslt" : name;
    const fs::path located =
        path.has_parent_path() ? path : GetComponentsDirectory() / WithExtension(path, ".xslt");
    return InCurrentDirectory(located);
}

std::string FileUrl(const fs::path& path) {
    constexpr std::string_view plain = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._~/";
    std::string url = "file://";
    for (const char c : path.native())
        url += plain.find(c) != plain.npos ? std::string(1, c) : "%" + HexText(static_cast<uint8_t>(c), 2);
    return url;
}

Bstr PathText(const fs::path& path) {
    return Bstr(std::string_view(path.native()));
}

// Each step runs only if those before it succeeded. The stylesheet link has to stand before the
// root element. Saving at once shows a path that cannot be written before any call is recorded.
HRESULT CreateTraceDocument(IXMLDOMDocument2& document, const fs::path& path, const fs::path& stylesheet) {
    HRESULT hr = document.appendProcessingInstruction(Bstr(u"xml").Get(), Bstr(uR"(version="1.0")").Get());
    std::error_code ignored;
    if (SUCCEEDED(hr) && fs::is_regular_file(stylesheet, ignored)) {
        const std::string link = R"(type="text/xsl" href=")" + FileUrl(stylesheet) + '"';
        hr = document.appendProcessingInstruction(Bstr(u"xml-stylesheet").Get(), Bstr(link).Get());
    }
    ComPtr<IXMLDOMElement> records;
    if (SUCCEEDED(hr)) hr = document.createElement(Bstr(u"TraceRecords").Get(), records.Out());
    if (SUCCEEDED(hr)) hr = document.putref_documentElement(records.Get());
    return SUCCEEDED(hr) ? document.save(PathText(path).Get()) : hr;
}

}  // namespace

// The text with its terminator must fit into 32 bytes, or strftime returns 0 and the result is
// empty. localtime_r fills a local tm, so threads do not share one.
std::string LocalTimeText(int64_t time, const char* form) {
    const time_t seconds = time;
    tm local{};
    localtime_r(&seconds, &local);
    char text[32];
    return {text, std::strftime(text, sizeof text, form, &local)};
}

// ---- CTracer

int64_t CTracer::Now() const {
    return std::time(nullptr);
}

// The caller gets a reference of its own, so the document survives if another thread replaces it
// meanwhile.
ComPtr<IXMLDOMDocument2> CTracer::GetTraceDocument() const {
    const std::lock_guard lock(lock_);
    return document_;
}

void CTracer::SetTraceDocument(ComPtr<IXMLDOMDocument2> document) {
    const std::lock_guard lock(lock_);
    document_ = std::move(document);
}

// The order is a contract with SetValues, which reads the same seven places by index; a change
// here needs the same change there.
CTracer::Values CTracer::GetValues() const {
    return {Variant(GetTraceDocument().Get()),
            Variant(static_cast<int32_t>(GetState())),
            Variant(get_Trace()),
            Variant(TraceSizeMax.load()),
            Variant(TraceArray.load()),
            Variant(TraceArraySizeMax.load()),
            Variant(TraceSaveInterval.load())};
}

// The types of the values are not checked, so each place must hold the type that GetValues puts
// there.
void CTracer::SetValues(const VARIANT* values) {
    SetTraceDocument(ComPtr(values[0].punkVal).As<IXMLDOMDocument2>());
    SetState(static_cast<TraceState>(values[1].lVal));
    SetTraceState(values[2].boolVal != VARIANT_FALSE);
    TraceSizeMax = values[3].lVal;
    TraceArray = values[4].boolVal != VARIANT_FALSE;
    TraceArraySizeMax = values[5].lVal;
    TraceSaveInterval = values[6].lVal;
}

// ---- CTraceOwner

HRESULT CTraceOwner::SetTraceState(bool on) {
    if (!on) {
        // The file is closed first because its last save still needs the document. Switching on
        // only sets the flag; OpenTraceFile does the rest.
        CloseTraceFile();
        SetTraceDocument(nullptr);
    }
    trace_ = on;
    return S_OK;
}

HRESULT CTraceOwner::OpenTraceFile() {
    const std::lock_guard lock(lock_);
    // Having nothing to open counts as success, whereas opening a trace that is already running is
    // an error.
    if (!get_Trace() || GetState() == TraceState::Full) return S_OK;
    if (IsTracing()) return E_UNEXPECTED;
    return Guarded([&] {
        // The default name comes with a new, empty file that could not be loaded as XML, so the
        // document is created. A file that the client names is continued if it exists.
        if (TraceName.empty())
            return StartTraceFile(MakeDefaultTraceFileName(ThisDeliverable().name, Now()), false);
        const fs::path path = ResolveTraceFileName(TraceName);
        return StartTraceFile(path, fs::exists(path));
    });
}

HRESULT CTraceOwner::StartTraceFile(const fs::path& path, bool continued) {
    ComPtr<IXMLDOMDocument2> document;
    ComPtr<IXMLDOMElement> records;
    HRESULT hr = CreateInstance(CLSID_DOMDocument40, document);
    if (FAILED(hr)) return hr;
    hr = continued ? document->load(PathText(path).Get())
                   : CreateTraceDocument(*document.Get(), path, LocateStylesheet(TraceTransform));
    if (SUCCEEDED(hr)) hr = document->get_documentElement(records.Out());
    if (FAILED(hr)) return hr;

    // The members change only after everything that can fail has succeeded. The threads' elements
    // are dropped because they belong to an earlier document, and the state goes last, so that
    // whoever sees it Active finds the rest in place.
    SetTraceDocument(document);
    documentElement_ = records;
    currentElements_.clear();
    currentFile_ = path;
    lastSave_ = Now();
    fileOpen_ = true;
    SetState(TraceState::Active);
    return S_OK;
}

void CTraceOwner::CloseTraceFile() {
    const std::lock_guard lock(lock_);
    // A second close does nothing.
    if (!fileOpen_) return;
    Guarded([&] { return SaveTraceFile(); });  // a destructor calls this
    fileOpen_ = false;
    SetState(TraceState::Suspended);
}

// Pauses and resumes without closing the file. A Full trace stays Full either way.
HRESULT CTraceOwner::SetTracerState(bool on) {
    const std::lock_guard lock(lock_);
    if (!on) {
        if (IsTracing()) SetState(TraceState::Suspended);
        return S_OK;
    }
    // Set before opening, since OpenTraceFile does nothing without it. That call takes lock_ again
    // on the same thread, so the mutex has to be recursive.
    trace_ = true;
    if (!fileOpen_) return OpenTraceFile();
    if (GetState() == TraceState::Suspended) SetState(TraceState::Active);
    return S_OK;
}

// A thread without a running call has no entry and gets the root element. Null means that nothing
// is to be recorded.
ComPtr<IXMLDOMElement> CTraceOwner::GetCurrentTraceElement() {
    const std::lock_guard lock(lock_);
    if (!IsTracing()) return nullptr;
    const auto current = currentElements_.find(std::this_thread::get_id());
    return current == currentElements_.end() ? documentElement_ : current->second;
}

void CTraceOwner::SetCurrentTraceElement(IXMLDOMElement* element) {
    const std::lock_guard lock(lock_);
    // The outermost call hands back the root element, which removes the entry, so finished threads
    // do not pile up in the map.
    if (!element || element == documentElement_.Get())
        currentElements_.erase(std::this_thread::get_id());
    else
        currentElements_[std::this_thread::get_id()] = element;
}

// Tracing may have been switched off while a call was running; then there is nothing left to save.
// The interval counts whole minutes: with 1, a commit after 59 seconds does not save and one after
// 60 does. With 0 every commit saves.
HRESULT CTraceOwner::CommitTraceData() {
    const std::lock_guard lock(lock_);
    if (!GetTraceDocument()) return S_OK;
    // The call that closes the driver ends after its file was closed, and its end belongs into it.
    const bool due = !fileOpen_ || (Now() - lastSave_) / 60 >= TraceSaveInterval;
    return due ? SaveTraceFile() : S_OK;
}

// The caller holds lock_ and has made sure that there is a document. A failed save leaves
// lastSave_ alone, so the next commit tries again.
HRESULT CTraceOwner::SaveTraceFile() {
    const HRESULT hr = GetTraceDocument()->save(PathText(currentFile_).Get());
    if (FAILED(hr)) return hr;
    lastSave_ = Now();

    std::error_code failure;
    const uintmax_t size = fs::file_size(currentFile_, failure);
    if (failure) return Fail(E_FAIL, "The trace file's size cannot be read: " + failure.message());
    // A negative limit means none, and testing that first keeps the cast from turning it into a
    // huge number. With a limit of 1000, a file of 1000 bytes goes on and one of 1001 is full. The
    // size is known only after saving, so the file may exceed the limit.
    if (TraceSizeMax < 0 || size <= static_cast<uintmax_t>(TraceSizeMax)) return S_OK;
    // A suspended trace keeps its state, and only the result tells that the file is too large.
    if (GetState() == TraceState::Suspended) return E_UNEXPECTED;
    SetState(TraceState::Full);
    return S_OK;
}

// ---- CTraceUser

HRESULT CTraceUser::SetTraceState(bool on) {
    trace_ = on;
    return S_OK;
}

}  // namespace mervon
