#pragma once

/* Mervon, the driver for Tarvik spectrum and signal analyzers, for programs in C. A whole measurement:
 *
 *     #include <stdio.h>
 *     #include "mervon.h"
 *
 *     int main(void) {
 *         ViSession vi;
 *         ViReal64 errors[500];
 *         ViInt32 count = 0;
 *         ViChar reason[256] = "";
 *         ViStatus status = Mvr_init("TCPIP::192.168.0.20::5025::SOCKET", VI_TRUE, VI_FALSE, &vi);
 *         if (status >= 0) status = Mvr_EdgeGSM_EdgeEVMConfigure(vi);
 *         if (status >= 0)
 *             status = Mvr_SetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_COUNT, 10);
 *         if (status >= 0) status = Mvr_EdgeGSM_EdgeEVMTraceRead(vi, "EVMError", 10000, 500, errors, &count);
 *         if (status >= 0) printf("%d symbols, the first is %g %% off\n", (int)count, errors[0]);
 *         if (status < 0) {
 *             Mvr_GetError(vi, NULL, sizeof reason, reason);
 *             puts(reason);
 *         }
 *         if (vi != VI_NULL) Mvr_close(vi);
 *         return status < 0;
 *     }
 *
 * Names say where things belong: Mvr_, the measurement application, the measurement, and what is done.
 * Settings and single results are attributes, MVR_ATTR_..., and their values MVR_VAL_...
 *
 * Every function returns a status: 0 when all went well, a negative number for an error, a positive one for a
 * warning. Mvr_GetError tells what the last error was about.
 *
 * Text is UTF-8. A function that fills a text buffer takes the buffer's size in bytes before it. When the
 * text does not fit, the function cuts it and returns the size that the whole text needs; a null buffer or
 * size 0 asks for that size. A function that fills an array takes the number of elements that there is room
 * for, and gives the number that there are, which may be more.
 *
 * A function that sends an array, such as Mvr_WCDMA_ACPOffsetListConfigureAbsoluteLimit, sends as many
 * elements as its ArraySize says: give the number of values there, not the room. Its ActualSize is an output
 * alone, and what it held before limits nothing.
 *
 * Traces, windows and other things of which there are several have names. A function or an attribute that is
 * about one of them takes its name as the selector: "EVMError" above. The names stand below, as Selectors; a
 * function such as Mvr_EdgeGSM_GetEdgeEVMTraceName gives those of the analyzer at hand, counted from 1. All
 * other attributes ignore the selector.
 */

#include "platform/ivi/vi_types.h"

struct IUnknown; /* a driver object, for programs that are partly in C++ */

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Sessions */

/* Opens a session with the instrument at an address, or under a logical name of the configuration store.
 * IdQuery refuses a model that the driver does not know, Reset resets the instrument. When it fails,
 * Mvr_GetError with VI_NULL tells why. */
ViStatus Mvr_init(ViRsrc ResourceName, ViBoolean IdQuery, ViBoolean Reset, ViSession* Vi);
/* The same with options such as "Simulate=true, DriverSetup=Model=K2359T". They can also set Cache,
 * InterchangeCheck, QueryInstrStatus, RangeCheck and RecordCoercions. */
ViStatus Mvr_InitWithOptions(ViRsrc ResourceName, ViBoolean IdQuery, ViBoolean Reset,
                             ViConstString OptionString, ViSession* Vi);
/* Ends the session, for the personalities too. Calls that wait for the instrument on other threads fail,
 * after a second at most. */
ViStatus Mvr_close(ViSession Vi);

/* The status and the text of the last error. Reading leaves it there. With VI_NULL it gives this thread's
 * last error that no open session could keep, such as that of Mvr_init or Mvr_close. */
ViStatus Mvr_GetError(ViSession Vi, ViStatus* ErrorCode, ViInt32 BufferSize, ViChar Description[]);
/* Forgets the last error. */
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

/* The versions of the driver and of the instrument's firmware. */
ViStatus Mvr_revision_query(ViSession Vi, ViChar DriverRev[256], ViChar InstrRev[256]);
/* Reads one entry of the instrument's error queue. ErrorCode is 0 when there is none. */
ViStatus Mvr_error_query(ViSession Vi, ViInt32* ErrorCode, ViChar ErrorMessage[256]);
/* Runs the instrument's self-test and waits up to 60 seconds for it. TestResult is 0 if it passed; a test
 * that did not pass is no failure of the call. */
ViStatus Mvr_self_test(ViSession Vi, ViInt16* TestResult, ViChar TestMessage[256]);
/* The measurement modes that are installed, each with its number, such as "SA 1", separated by commas. */
ViStatus Mvr_GetInstrPersonalityNames(ViSession Vi, ViInt32 BufferSize, ViChar Names[]);

/* Sends a command that the driver does not have, exactly as it is written. */
ViStatus Mvr_SystemWrite(ViSession Vi, ViConstString Command);
/* Reads an answer. What the buffer has no room for comes with the next call: when ActualSize is Size - 1,
 * there may be more. After a time-out the next call begins with what had come until then. */
ViStatus Mvr_SystemRead(ViSession Vi, ViInt32 Size, ViChar Buffer[], ViInt32* ActualSize);

/* ---- The spectrum analyzer's traces and conversion loss table. The section IviSpecAn has all else of it. */

/* Measures and gives the amplitudes of a trace. MaxTimeMilliseconds is the longest wait: 0 for none, -1 for
 * no limit. */
ViStatus Mvr_ReadYTrace(ViSession Vi, ViConstString Selector, ViInt32 MaxTimeMilliseconds,
                        ViInt32 AmplitudeArraySize, ViInt32* AmplitudeActualSize, ViReal64 Amplitude[]);
/* Gives the amplitudes of a trace as they are, without a new acquisition. */
ViStatus Mvr_FetchYTrace(ViSession Vi, ViConstString Selector, ViInt32 AmplitudeArraySize,
                         ViInt32* AmplitudeActualSize, ViReal64 Amplitude[]);
/* Sets what an external mixer loses at each of the frequencies. Both arrays have Count elements. */
ViStatus Mvr_ConfigureConversionLossTable(ViSession Vi, ViInt32 Count, ViReal64 Frequency[],
                                          ViReal64 ConversionLoss[]);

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
