#include "framework/driver/configuration.h"
#include "framework/driver/driver.h"
#include "framework/road/road.h"
#include "framework/support/buffers.h"
#include "framework/support/format.h"
#include "framework/tables/deliverable.h"
#include "framework/trace/tracer.h"
#include "framework/transport/visa_provider.h"
#include "mervon/error.h"

namespace mervon {
namespace {

const MemberRecord* FindMember(std::string_view interface, std::string_view name) {
    for (const FacetEntry* facet : ThisDeliverable().interfaces)
        if (facet->interface->name == interface) return facet->interface->Find(name);
    return nullptr;
}

}  // namespace

CDriver::CDriver(IUnknown* outer) : IIviDriverImpl(outer), tracer_(std::make_unique<CTraceOwner>()) {}

CDriver::~CDriver() = default;

HRESULT CDriver::Initialize(BSTR resourceName, VARIANT_BOOL idQuery, VARIANT_BOOL reset, BSTR optionString) {
    if (!resourceName) return Errors().ReportInvalidValueError("Initialize", "bstrResourceDescriptor", 0);
    if (initialized) return Errors().ReportError(Message::AlreadyInitialized);

    struct UnfinishedSession {
        CDriver* driver;
        ~UnfinishedSession() {
            const PendingErrorScope reason;
            if (driver) driver->EndSession();
        }
    } session{this};

    HRESULT hr = S_OK;
    ForgetSettings();
    if (FAILED(hr = EstablishSettings(ToUtf8(ClientText(resourceName)), ToUtf8(ClientText(optionString)))))
        return hr;
    if (FAILED(hr = tracer_->OpenTraceFile())) return hr;
    if (FAILED(hr = OpenInstrumentSession())) return hr;
    // From here on the driver's own members work.
    initialized = true;
    // The model decides which options and repeated capabilities there are.
    if (FAILED(hr = ReadInstrumentIdentity())) return hr;
    if (FAILED(hr = InitializeNode())) return hr;
    if (FAILED(hr = CheckInstrumentOptions())) return hr;
    if (idQuery && FAILED(hr = CheckModel())) return hr;
    if (reset && FAILED(hr = ResetThroughMember())) return hr;
    if (FAILED(hr = CheckInterchange())) return hr;
    if (FAILED(hr = FinishInitialize())) return hr;

    session.driver = nullptr;
    return hr;
}

HRESULT CDriver::Close() {
    if (!initialized) return Errors().ReportError(Message::NotInitialized);
    EndSession();
    return S_OK;
}

void CDriver::EndSession() {
    tracer_->CloseTraceFile();
    Provider().Close();
    Cache().RemoveAllCacheEntries();
    initialized = false;
    ReleaseChildObjects();
}

void CDriver::ForgetSettings() {
    for (std::string* text :
         {&logicalName, &ioResourceDescriptor, &driverSetup, &hostProgramName, &storeFault_})
        text->clear();
    options.Clear();
    driverSetupOptions.Clear();
    initialSettings.Clear();
    virtualToPhysical.Clear();
    physicalToVirtual.Clear();
    identityRead = false;
    flags.Simulate = false;  // the other flags last; this one would pass stand-ins off as results
}

HRESULT CDriver::EstablishSettings(const std::string& resource, const std::string& optionString) {
    HRESULT hr = LoadConfiguration(resource);
    if (SUCCEEDED(hr)) hr = ProcessOptionString(optionString);
    if (flags.Simulate && Model().empty()) SetModel(std::string(ThisDeliverable().defaultModel));
    initialFlags = flags;
    return hr;
}

HRESULT CDriver::OpenInstrumentSession() {
    if (flags.Simulate) return S_OK;
    const HRESULT hr = Provider().Initialize(ioResourceDescriptor);
    if (hr != E_IVI_RESOURCE_UNKNOWN) return hr;
    // A name that the store should have explained was taken for an address.
    std::string cause = storeFault_.empty() ? TakeErrorText() : storeFault_;
    if (storeFault_.empty() && logicalName.empty() && ioResourceDescriptor.find("::") == std::string::npos)
        cause += Format("%sThe configuration store %s has no logical name \"%s\".",
                        cause.empty() ? "" : "\r\n", ConfigStoreLocation(), ioResourceDescriptor);
    return cause.empty() ? Errors().ReportError(Message::ResourceUnknown)
                         : Errors().ReportErrorWithDetail(Message::ResourceUnknown, cause);
}

HRESULT CDriver::CheckModel() {
    if (ThisDeliverable().models.IsKnownModel(Model())) return S_OK;
    return Errors().ReportErrorWithDetail(Message::IdQueryFailed, Format("Unrecognized model: %s.", Model()));
}

/// As a client would do it, so that the trace shows it.
HRESULT CDriver::ResetThroughMember() {
    const MemberRecord* member = FindMember("IIviDriverUtility", "Reset");
    const HRESULT hr = member ? RunMember(*this, *member, nullptr) : Reset();
    return FAILED(hr) ? Errors().ReportError(Message::ResetFailed) : hr;
}

HRESULT CDriver::CheckInterchange() {
    if (!flags.InterchangeCheck) return S_OK;
    return Errors().ReportErrorWithDetail(Message::BadOptionValue,
                                          "Interchange check is not supported by the driver.", {"true"});
}

HRESULT CDriver::GetTracerState(VARIANT_BOOL* on) {
    *on = VariantBool(tracer_->IsTracing());
    return S_OK;
}

HRESULT CDriver::SetTracerState(VARIANT_BOOL on) {
    return tracer_->SetTracerState(on != VARIANT_FALSE);
}

CTracer& CDriver::Tracer() {
    return *tracer_;
}

}  // namespace mervon
