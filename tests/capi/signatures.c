/*
 * Pins the C interface of the library at compile time. Every pointer below has its parameter list
 * written out by hand and is initialised with a library function, so a changed declaration in the
 * header no longer fits its initialiser. Nothing is called, and no pointer depends on another, so
 * their order is free. A constant at file scope still has external linkage in C, so the object
 * also refers to the functions by name, and a program linked from it needs them to exist. The
 * assertion at the end does the same for the numeric values of constants.
 */
#include "mervon.h"

/* Programs are compiled against these: one function of each shape, and those that make an exception. The
 * compiler refuses one whose parameters differ. */

ViStatus (*const edgeEVMTraceCompress)(ViSession, ViConstString, ViInt32, ViReal64, ViReal64, ViReal64,
                                       ViInt32, ViInt32, ViReal64[],
                                       ViInt32*) = Mvr_EdgeGSM_EdgeEVMTraceCompress;
/* Differs from the shape above by the missing ViInt32 after the string and by one ViReal64 fewer. */
ViStatus (*const edgeEVMTracePeaks)(ViSession, ViConstString, ViReal64, ViReal64, ViInt32, ViInt32,
                                    ViReal64[], ViInt32*) = Mvr_EdgeGSM_EdgeEVMTracePeaks;
ViStatus (*const spectrumTraceReadSignal)(ViSession, ViConstString, ViInt32, ViReal64, ViReal64, ViReal64,
                                          ViInt32, ViReal64[],
                                          ViInt32*) = Mvr_EdgeGSM_SpectrumTraceReadSignal;
ViStatus (*const acpTraceRead)(ViSession, ViConstString, ViInt32, ViInt32, ViReal64[],
                               ViInt32*) = Mvr_WCDMA_ACPTraceRead;
/* One ViInt32 fewer than the read function above, so the two are not interchangeable. */
ViStatus (*const spuriousTraceFetch)(ViSession, ViConstString, ViInt32, ViReal64[],
                                     ViInt32*) = Mvr_WCDMA_SpuriousTraceFetch;

ViStatus (*const getDisplayWindowName)(ViSession, ViInt32, ViInt32,
                                       ViChar[]) = Mvr_WCDMA_GetDisplayWindowName;
ViStatus (*const getTransmitBandSpuriousTraceName)(ViSession, ViInt32, ViInt32,
                                                   ViChar[]) = Mvr_EdgeGSM_GetTransmitBandSpuriousTraceName;
/* Here the text buffer stands between the integers. The other name functions take it last, after
   both of them. */
ViStatus (*const edgeEVMDisplayName)(ViSession, ViInt32, ViChar[], ViInt32,
                                     ViInt32) = Mvr_EdgeGSM_EdgeEVMDisplayName;
ViStatus (*const waveformDisplayName)(ViSession, ViInt32, ViInt32,
                                      ViChar[]) = Mvr_EdgeGSM_WaveformDisplayName;

/* An array parameter is a pointer in C, so const applies to the elements. Dropping it in the
   header would make the types incompatible, although calls would still compile. */
ViStatus (*const levelOffsets)(ViSession, ViInt32, const ViReal64[]) =
    Mvr_EdgeGSM_EdgeOutputRFSpectrumOffsetListsModulationConfigureLevelOffsetAbsolute;
/* Unlike the level offsets, the elements are writable and the last ViInt32 goes through a pointer. */
ViStatus (*const acpOffsetFrequencies)(ViSession, ViInt32, ViReal64[],
                                       ViInt32*) = Mvr_WCDMA_ACPOffsetListConfigureFrequency;
ViStatus (*const offsetTests)(ViSession, ViInt32, ViInt32, ViInt32,
                              ViInt32) = Mvr_WCDMA_MultiCarrierPowerOffsetListsConfigureTest;
/* The last parameter is a pointer here and a plain value in the setter below. */
ViStatus (*const triggerGetOutput)(ViSession, ViInt32, ViInt32*) = Mvr_WCDMA_TriggerGetOutput;
ViStatus (*const triggerSetOutputPolarity)(ViSession, ViInt32,
                                           ViInt32) = Mvr_EdgeGSM_TriggerSetOutputPolarity;
/* The integer comes before the ViBoolean here, and after it in the marker function that follows. */
ViStatus (*const edgeEVMDisplayWindowYSetScaleAuto)(ViSession, ViInt32, ViBoolean) =
    Mvr_EdgeGSM_EdgeEVMDisplayWindowYSetScaleAuto;
ViStatus (*const edgeEVMMarkerConfigureEnabled)(ViSession, ViBoolean,
                                                ViInt32) = Mvr_EdgeGSM_EdgeEVMMarkerConfigureEnabled;
ViStatus (*const systemExportMeasurementResults)(ViSession,
                                                 ViConstString) = Mvr_EdgeGSM_SystemExportMeasurementResults;

/* Of the measurement applications of others */
ViStatus (*const offsetListEnabled)(ViSession, ViConstString, ViInt32, ViBoolean[],
                                    ViInt32*) = Mvr_SA_SEMaskOffsetListConfigureEnabled;
/* The same shape as the EdgeGSM function for reading a signal, under another prefix. */
ViStatus (*const traceReadSignal)(ViSession, ViConstString, ViInt32, ViReal64, ViReal64, ViReal64, ViInt32,
                                  ViReal64[], ViInt32*) = Mvr_SA_TraceReadSignal;
/* All five integers are pointers, whereas the WCDMA function that configures such a test takes its
   four by value. */
ViStatus (*const queryTest)(ViSession, ViInt32*, ViInt32*, ViInt32*, ViInt32*,
                            ViInt32*) = Mvr_Basic_ACPOffsetListsQueryTest;
/* Three pairs, a ViBoolean followed by a ViReal64 in each. */
ViStatus (*const sweepCoupling)(ViSession, ViBoolean, ViReal64, ViBoolean, ViReal64, ViBoolean,
                                ViReal64) = Mvr_PNoise_MonitorSweepCouplingConfigure;
ViStatus (*const windowScaleAuto)(ViSession, ViInt32,
                                  ViBoolean*) = Mvr_OFDMA_ModulationAnalysisDisplayWindowXGetScaleAuto;
ViStatus (*const displayName)(ViSession, ViInt32, ViInt32, ViChar[]) = Mvr_OFDMA_WaveformDisplayName;

ViStatus (*const systemGetState)(ViSession, ViInt32, ViChar[], ViInt32*) = Mvr_SystemGetState;
/* The text is const here but writable in the getter, which also has a ViInt32 pointer at its end. */
ViStatus (*const systemPutState)(ViSession, ViInt32, const ViChar[]) = Mvr_SystemPutState;
ViStatus (*const statusSetRegister)(ViSession, ViInt32, ViInt32, ViInt32) = Mvr_StatusSetRegister;
ViStatus (*const calibrate)(ViSession) = Mvr_Calibrate;
ViStatus (*const print)(ViSession) = Mvr_Print;
/* The lower-case name is part of the interface, as C distinguishes case. */
ViStatus (*const reset)(ViSession) = Mvr_reset;

ViStatus (*const configureEvent)(ViSession, ViConstString, ViInt32, ViConstString, ViConstString,
                                 ViInt32) = Mvr_IviLxiSync_ConfigureEvent;
ViStatus (*const getNextEventLogEntry)(ViSession, ViInt32, ViChar[]) = Mvr_IviLxiSync_GetNextEventLogEntry;
ViStatus (*const eventLogGetEntry)(ViSession, ViInt32, ViInt32, ViChar[]) = Mvr_EventLogGetEntry;
/* The state is a ViReal64, not a ViBoolean. A plain call would convert a number silently, but a
   pointer to another type would not fit. */
ViStatus (*const getStatusEventEnabled)(ViSession, ViConstString, ViInt32,
                                        ViReal64*) = Mvr_Get_EventGetStatusEventEnabled;
ViStatus (*const setStatusEventEnabled)(ViSession, ViConstString, ViInt32,
                                        ViReal64) = Mvr_Set_EventSetStatusEventEnabled;
/* Two pairs of a ViInt32 and a text buffer follow the string. */
ViStatus (*const triggerAlarmGetDateTime)(ViSession, ViConstString, ViInt32, ViChar[], ViInt32,
                                          ViChar[]) = Mvr_TriggerAlarmGetDateTime;
ViStatus (*const getStateTriggerName)(ViSession, ViInt32, ViInt32, ViChar[]) = Mvr_GetStateTriggerName;

/* Values that are not spelled by the rule */
_Static_assert(MVR_VAL_WCDMA_INPUT_IQ_IMPEDANCE50 == 0 && MVR_VAL_WCDMA_INPUT_IQ_IMPEDANCE600 == 1 &&
                   MVR_VAL_WCDMA_INPUT_IQ_IMPEDANCE_U1M == 2 && MVR_VAL_WCDMA_INPUT_IQ_IMPEDANCE_B1M == 3 &&
                   MVR_VAL_WCDMA_TRIGGER_OUTPUT_MEAS == 1,
               "programs are compiled against these");
