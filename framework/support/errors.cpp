#include "framework/support/errors.h"

#include <map>
#include <mutex>
#include <string>

#include "framework/tables/deliverable.h"
#include "mervon/error.h"
#include "mervon/text.h"

namespace mervon {

namespace {

/// Replaces %1 to %3 once, from left to right: an insert that holds a percent sign stays as it is.
std::string FillInserts(std::string_view text, CErrorManager::Inserts inserts) {
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        const size_t insert =
            text[i] == '%' && i + 1 < text.size() ? static_cast<size_t>(text[i + 1] - '1') : 9;
        if (insert >= 9) {
            out += text[i];
            continue;
        }
        if (insert < inserts.size()) out += inserts.begin()[insert];
        ++i;
    }
    return out;
}

/// The registry is a file, too slow to read for every error: a name that it has given is kept. Null for a
/// class that is not registered.
BSTR ProgIdOf(const CLSID& clsid) {
    static std::mutex lock;
    static auto& known = *new std::map<CLSID, Bstr>;  // a client's exit handlers may still cause errors
    const std::lock_guard guard(lock);
    Bstr& name = known[clsid];
    if (!name.Get()) ProgIDFromCLSID(clsid, name.Out());
    return name.Get();
}

}  // namespace

bool IsIOError(HRESULT result) {
    return result == FindMessage(Message::IoGeneral)->result;
}

void SetPendingError(const CLSID& source, const IID& iid, std::string_view description) {
    ComPtr<ICreateErrorInfo> info;
    if (FAILED(CreateErrorInfo(info.Out()))) return;
    if (const BSTR name = ProgIdOf(source)) info->SetSource(name);
    info->SetGUID(iid);
    info->SetDescription(Bstr(description).Get());
    SetErrorInfo(0, info.As<IErrorInfo>().Get());
}

uint32_t MapErrorCodeToMessageId(Message message) {
    const std::optional<ErrorMapEntry> entry = FindMessage(message);
    return entry ? entry->id : 0;
}

HRESULT CErrorManager::ReportError(Message message, Inserts inserts) {
    return Report(message, inserts, {});
}

HRESULT CErrorManager::ReportErrorWithDetail(Message message, std::string_view detail, Inserts inserts) {
    return Report(message, inserts, "\r\n" + std::string(detail));
}

HRESULT CErrorManager::Report(Message message, Inserts inserts, std::string_view below) {
    const std::optional<ErrorMapEntry> entry = FindMessage(message);
    if (!entry) {
        SetPendingError(ThisDeliverable().ClassId(), GUID_NULL,
                        "Internal Error: Unable to retrieve and format error message from message table.\n"
                        "Resource ID = 0\nLanguage ID = 0\nReason = 'message not found'");
        return DISP_E_EXCEPTION;
    }
    std::string description(ThisDeliverable().name);
    description += ": ";
    description += Trim(FillInserts(entry->text, inserts));
    description += below;
    SetPendingError(ThisDeliverable().ClassId(), *iid_, description);
    return entry->result == S_OK ? DISP_E_EXCEPTION : entry->result;
}

HRESULT CErrorManager::ReportInvalidValueError(std::string_view member, std::string_view parameter,
                                               int32_t value) {
    return ReportInvalidValueError(member, parameter, std::string_view(std::to_string(value)));
}

HRESULT CErrorManager::ReportInvalidValueError(std::string_view member, std::string_view parameter,
                                               double value) {
    return ReportInvalidValueError(member, parameter, std::string_view(NumberText(value)));
}

HRESULT CErrorManager::ReportInvalidValueError(std::string_view member, std::string_view parameter,
                                               std::string_view value) {
    return ReportError(Message::InvalidValue, {value, member, parameter});
}

void CErrorManager::AdoptPendingError() {
    ComPtr<IErrorInfo> error;
    if (GetErrorInfo(0, error.Out()) != S_OK) return;
    Bstr source, description;
    error->GetSource(source.Out());
    error->GetDescription(description.Out());
    if (source.View().empty())
        SetPendingError(ThisDeliverable().ClassId(), *iid_, description.Utf8());
    else
        SetErrorInfo(0, error.Get());
}

HRESULT CErrorManager::ReportIOError() {
    return ReportError(Message::IoGeneral, {TakeErrorText()});
}

HRESULT CErrorManager::ReportIOTimeoutError() {
    return ReportError(Message::IoTimeout, {TakeErrorText()});
}

}  // namespace mervon
