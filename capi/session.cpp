/*
 * Implements the C entry points that open, attach, lock, query and close a driver session. Opening
 * creates a driver object, initializes it and stores the CSession that holds it as the data
 * pointer of a new IVI session handle. Later calls get from the handle back to that CSession
 * through GetSession. Closing has a fixed order: close the driver, dispose of the handle, record
 * the outcome, then end COM.
 */
#include "capi/session.h"

#include "capi/functions.h"
#include "capi/values.h"
#include "framework/object/module.h"
#include "framework/tables/deliverable.h"
#include "mervon/host.h"
#include "platform/ivi/ivi_session.h"

namespace mervon::capi {

namespace {

// On success the handle has the session as its data pointer. If storing the pointer fails, the
// half-made handle is disposed of and *handle is VI_NULL again, so the caller gets no handle
// without data.
ViStatus NewSessionForDriver(const ComPtr<CSession>& session, ViSession* handle) {
    ViStatus status = IviSession_New(handle);
    if (status != VI_SUCCESS) return SessionStatus(VI_NULL, status);
    status = IviSession_SetDataPtr(*handle, session.Get());
    if (status != VI_SUCCESS) IviSession_Dispose(std::exchange(*handle, VI_NULL));
    return SessionStatus(VI_NULL, status);
}

ViStatus OpenCSession(ViRsrc resource, ViBoolean idQuery, ViBoolean reset, ViConstString options,
                      ViSession* handle) {
    if (!handle) return RefuseNull(VI_NULL, "Vi");
    *handle = VI_NULL;
    const auto session = MakeComObject<CSession>();
    if (!session->StartCom()) return Refuse(VI_NULL, kFailure, "COM cannot be started on this thread.");
    HRESULT result = CreateDriverObject(session->driver);
    if (FAILED(result)) return MapStatus(kHost, VI_NULL, result);

    const auto driver = session->driver.As<IIviDriver>();
    result = driver->Initialize(ToBstr(resource).Get(), ToVariantBool(idQuery), ToVariantBool(reset),
                                ToBstr(options).Get());
    if (FAILED(result)) return MapStatus(kHost, VI_NULL, result);
    const ViStatus opened = NewSessionForDriver(session, handle);
    // The handle exists only now, so a text that Initialize left along with a success can be
    // recorded with the new session.
    if (opened == VI_SUCCESS) return MapStatus(kHost, *handle, result);
    // Initialize has already succeeded here, so the driver has to be closed before the session
    // that holds it is dropped.
    driver->Close();
    return opened;
}

ViStatus CloseCSession(ViSession handle) {
    // This reference keeps the CSession alive past IviSession_Dispose, as EndCom is still called
    // on it afterwards.
    ComPtr<CSession> session;
    ViStatus status = GetSession(handle, session);
    if (status != VI_SUCCESS) return status;
    ComPtr<IIviDriver> driver;
    const HRESULT result = session->driver->QueryInterface(IIviDriver::Iid, driver.OutVoid());
    if (FAILED(result)) return MapStatus(kHost, handle, result);

    const HRESULT closed = driver->Close();
    const ViStatus disposed = IviSession_Dispose(handle);
    status = MapStatus(kHost, handle, closed);  // only now, so that an error does not go with the session
    session->EndCom();
    // A failure or warning from Close wins. The outcome of the disposal counts only when Close
    // gave VI_SUCCESS.
    return status != VI_SUCCESS ? status : SessionStatus(handle, disposed);
}

}  // namespace

bool CSession::StartCom() {
    // CoInitializeEx refuses a thread that is already in the other apartment model, hence the
    // second try. S_FALSE, for COM that was already started, is a success and needs its
    // CoUninitialize just the same.
    if (FAILED(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED)) &&
        FAILED(CoInitializeEx(nullptr, COINIT_MULTITHREADED)))
        return false;
    comThread_ = std::this_thread::get_id();
    return true;
}

void CSession::EndCom() {
    std::thread::id here = std::this_thread::get_id();
    // The exchange succeeds only on the thread that StartCom recorded, and leaves the empty id
    // behind. So Mvr_close and the destructor can both come here, and CoUninitialize still runs
    // once.
    if (comThread_.compare_exchange_strong(here, {})) CoUninitialize();
}

ViStatus GetSession(ViSession handle, ComPtr<CSession>& session) {
    ComPtr<IUnknown> data;
    const ViStatus status = IviSession_GetDataPtr(handle, data.Out());
    if (status != VI_SUCCESS) return SessionStatus(handle, status);
    if (!data) return SessionStatus(handle, VI_ERROR_INV_OBJECT);
    // The cast is unchecked: the data pointer of a handle must be a CSession, as
    // NewSessionForDriver stores it.
    session = static_cast<CSession*>(data.Get());
    return VI_SUCCESS;
}

ViStatus GetSessionDriver(ViSession handle, ComPtr<IUnknown>& driver) {
    ComPtr<CSession> session;
    const ViStatus status = GetSession(handle, session);
    if (status == VI_SUCCESS) driver = session->driver;
    return status;
}

HRESULT CreateDriverObject(ComPtr<IUnknown>& driver) {
    ComPtr<IClassFactory> factory;
    const HRESULT result =
        theModule.GetClassObject(ThisDeliverable().ClassId(), IClassFactory::Iid, factory.OutVoid());
    return FAILED(result) ? result : factory->CreateInstance(nullptr, IUnknown::Iid, driver.OutVoid());
}

}  // namespace mervon::capi

using namespace mervon;
using namespace mervon::capi;

ViStatus Mvr_init(ViRsrc resourceName, ViBoolean idQuery, ViBoolean reset, ViSession* vi) {
    return Mvr_InitWithOptions(resourceName, idQuery, reset, "", vi);
}

ViStatus Mvr_InitWithOptions(ViRsrc resourceName, ViBoolean idQuery, ViBoolean reset,
                             ViConstString optionString, ViSession* vi) {
    return GuardedCall(VI_NULL, [&] { return OpenCSession(resourceName, idQuery, reset, optionString, vi); });
}

ViStatus Mvr_close(ViSession vi) {
    return GuardedCall(vi, [&] { return CloseCSession(vi); });
}

ViStatus Mvr_GetNativeIUnknownPtr(ViSession vi, IUnknown** driver) {
    if (!driver) return RefuseNull(vi, "Driver");
    ComPtr<IUnknown> found;
    // On failure found stays empty, and *driver becomes null. On success Detach passes the
    // reference on to the caller, who has to release it.
    const ViStatus status = GetSessionDriver(vi, found);
    *driver = found.Detach();
    return status;
}

// Neither StartCom nor Initialize runs here: the driver is taken as it is, and EndCom later finds
// no recorded thread. Mvr_close does close the driver, though.
ViStatus Mvr_AttachToExistingCOMSession(IUnknown* existingDriver, ViSession* vi) {
    if (!existingDriver) return RefuseNull(VI_NULL, "ExistingDriver");
    if (!vi) return RefuseNull(VI_NULL, "Vi");
    return GuardedCall(VI_NULL, [&] {
        *vi = VI_NULL;
        const auto session = MakeComObject<CSession>();
        session->driver = existingDriver;
        return NewSessionForDriver(session, vi);
    });
}

ViStatus Mvr_GetError(ViSession vi, ViStatus* errorCode, ViInt32 bufferSize, ViChar description[]) {
    // The status goes back as it came; SessionStatus could record a failure of its own over the
    // error being asked for.
    return IviSession_GetError(vi, bufferSize, errorCode, description);
}

ViStatus Mvr_ClearError(ViSession vi) {
    return SessionStatus(vi, IviSession_ClearError(vi));
}

ViStatus Mvr_LockSession(ViSession vi, ViBoolean* callerHasLock) {
    return SessionStatus(vi, IviSession_Lock(vi, callerHasLock));
}

ViStatus Mvr_UnlockSession(ViSession vi, ViBoolean* callerHasLock) {
    return SessionStatus(vi, IviSession_Unlock(vi, callerHasLock));
}
