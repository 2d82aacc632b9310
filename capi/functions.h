#ifndef MERVON_FUNCTIONS_H
#define MERVON_FUNCTIONS_H

#include "platform/vi_types.h"

/* Mervon, the driver for Tarvik spectrum and signal analyzers, for programs in C.
 *
 *     ViSession vi;
 *     ViInt32 count;
 *     if (Mvr_init("TCPIP::192.168.1.5::5025::SOCKET", VI_TRUE, VI_FALSE, &vi) < 0) ...
 *     Mvr_EdgeGSM_EdgeEVMConfigure(vi);
 *     Mvr_SetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_COUNT, 10);
 *     Mvr_EdgeGSM_EdgeEVMTraceRead(vi, "Results", 10000, 50, results, &count);
 *     Mvr_close(vi);
 *
 * Every function returns a status: 0 when all went well, a negative number for an error, a positive one for a
 * warning. Mvr_GetError tells what the last error was about.
 *
 * Text is UTF-8. A function that fills a text buffer takes the buffer's size in bytes before it and returns
 * the size that the whole text needs when it does not fit; a null buffer or size 0 asks for that size. A
 * function that fills an array fills as much of it as there is room for, and gives the number of elements
 * that there are.
 *
 * A function that works on one trace or another item of several takes its name as a selector; so do the
 * attributes of such items. All other attributes ignore it.
 */

struct IUnknown;

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Sessions */

/* Opens a session with the instrument at an address, or under a logical name of the configuration store. When
 * it fails, Mvr_GetError with VI_NULL tells why. */
ViStatus Mvr_init(ViRsrc ResourceName, ViBoolean IdQuery, ViBoolean Reset, ViSession* Vi);
/* The same with options such as "Simulate=true, DriverSetup=Model=K2359T". */
ViStatus Mvr_InitWithOptions(ViRsrc ResourceName, ViBoolean IdQuery, ViBoolean Reset,
                             ViConstString OptionString, ViSession* Vi);
ViStatus Mvr_close(ViSession Vi);

/* The status and the text of the last error. Reading leaves it there. */
ViStatus Mvr_GetError(ViSession Vi, ViStatus* ErrorCode, ViInt32 BufferSize, ViChar Description[]);
ViStatus Mvr_ClearError(ViSession Vi);
/* What a status means in general. */
ViStatus Mvr_error_message(ViSession Vi, ViStatus ErrorCode, ViChar ErrorMessage[256]);

/* Keeps other threads that lock the session too out of it until it is unlocked. A caller that gives a
 * variable may lock and unlock without counting: it holds the state. */
ViStatus Mvr_LockSession(ViSession Vi, ViBoolean* CallerHasLock);
ViStatus Mvr_UnlockSession(ViSession Vi, ViBoolean* CallerHasLock);

/* The driver object behind the session, which the caller releases. */
ViStatus Mvr_GetNativeIUnknownPtr(ViSession Vi, struct IUnknown** Driver);
/* A session for a driver object that is open already. */
ViStatus Mvr_AttachToExistingCOMSession(struct IUnknown* ExistingDriver, ViSession* Vi);

/* ---- The instrument */

ViStatus Mvr_revision_query(ViSession Vi, ViChar DriverRev[256], ViChar InstrRev[256]);
/* Reads one entry of the instrument's error queue. */
ViStatus Mvr_error_query(ViSession Vi, ViInt32* ErrorCode, ViChar ErrorMessage[256]);
ViStatus Mvr_self_test(ViSession Vi, ViInt16* TestResult, ViChar TestMessage[256]);
/* The names of the measurement modes that are installed, separated by commas. */
ViStatus Mvr_GetInstrPersonalityNames(ViSession Vi, ViInt32 BufferSize, ViChar Names[]);

/* Sends a command that the driver does not have, exactly as it is written. */
ViStatus Mvr_SystemWrite(ViSession Vi, ViConstString Command);
/* Reads an answer. What the buffer has no room for comes with the next call: when ActualSize is Size - 1,
 * there may be more. */
ViStatus Mvr_SystemRead(ViSession Vi, ViInt32 Size, ViChar Buffer[], ViInt32* ActualSize);

/* ---- Attributes: each is read and written with the functions of its type. Some have only a number. */

/* The prefix of all functions. */
#define MVR_ATTR_SPECIFIC_DRIVER_PREFIX 1050302 /* ViString, read only */

ViStatus Mvr_GetAttributeViInt32(ViSession Vi, ViConstString Selector, ViAttr AttributeID, ViInt32* Value);
ViStatus Mvr_SetAttributeViInt32(ViSession Vi, ViConstString Selector, ViAttr AttributeID, ViInt32 Value);
ViStatus Mvr_GetAttributeViReal64(ViSession Vi, ViConstString Selector, ViAttr AttributeID, ViReal64* Value);
ViStatus Mvr_SetAttributeViReal64(ViSession Vi, ViConstString Selector, ViAttr AttributeID, ViReal64 Value);
ViStatus Mvr_GetAttributeViBoolean(ViSession Vi, ViConstString Selector, ViAttr AttributeID,
                                   ViBoolean* Value);
ViStatus Mvr_SetAttributeViBoolean(ViSession Vi, ViConstString Selector, ViAttr AttributeID, ViBoolean Value);
ViStatus Mvr_GetAttributeViString(ViSession Vi, ViConstString Selector, ViAttr AttributeID,
                                  ViInt32 BufferSize, ViChar Value[]);
ViStatus Mvr_SetAttributeViString(ViSession Vi, ViConstString Selector, ViAttr AttributeID,
                                  ViConstString Value);
/* No attribute has this type. */
ViStatus Mvr_GetAttributeViSession(ViSession Vi, ViConstString Selector, ViAttr AttributeID,
                                   ViSession* Value);
ViStatus Mvr_SetAttributeViSession(ViSession Vi, ViConstString Selector, ViAttr AttributeID, ViSession Value);

#ifdef __cplusplus
}
#endif

#endif
