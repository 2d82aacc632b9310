// The members that break a law. Each member that a pattern fits has to break it.
#include "tests/walk/verdict.h"

namespace mervon::walk {

using enum Law;

// Excuses named members from one law each, for the tests that walk the drivers. A row holds the
// law, a shell pattern for member names, the reason and, in some rows, the name of one family from
// kFamilies. A pattern has to fit the whole name: @(a|b) takes one of the alternatives, ?(a) takes
// it or nothing, and !(a|b) takes whatever is neither. So
// IMervonEdgeGSM@(?(Edge)PowerVsTime|PhaseFrequencyError)Marker::put_ActiveMarker fits three
// names, with PowerVsTime, EdgePowerVsTime or PhaseFrequencyError in the middle. A pattern wide
// enough to take in a member that keeps the law is wrong here, so keep patterns narrow.
constexpr Exception kAll[] = {
    // ---- Succeed on no family
    {Works, "IIviDriver::Initialize", "The walk's session is open already."},
    {Works, "IMervonSystem::*ableLocalControls", "They need GPIB, and the walk has a socket."},
    {Works, "IIviDriverOperation::*Interchange@(Warning|Warnings)", "There is no interchange checking."},
    {Works, "IIviDriverOperation::ResetInterchangeCheck", "There is no interchange checking."},
    {Works, "IIviDriverUtility::@(Lock|Unlock)Object", "Clients cannot lock the driver."},
    {Works, "IIviLxiSync@(::get_Arm|Arm*)", "The analyzers have no arm layer."},
    {Works, "IIviLxiSyncEvents::@(Add|Remove*|DisableAll|*WiredOrBiasMode)",
     "The analyzers have a fixed set of events, and no wired trigger bus."},
    {Works, "*TriggerAlarms::@(Add|Remove*)", "The analyzers have one fixed alarm."},
    {Works, "IIviSpecAnExternalMixer::@(*AverageConversionLoss|put_NumberOfPorts)",
     "The personality SA has nothing for them."},
    {Works, "IMervonEdgeGSMInputIQ::*", "EDGE/GSM does not support the I/Q input."},
    {Works, "IMervonEdgeGSMSpectrumADC::get_DitherEnabled", "The setting can only be written."},

    // ---- Send what looks like half a message
    {WholeMessages, "IMervonEdgeGSMEdgeOutputRFSpectrumRefPower::get_ModulationAutoEnabled",
     "Its query ends with a blank."},

    // ---- Do not read back what was sent
    {ReadsBack, "IMervonCalibration::put_Auto", "The analyzer takes ON and answers 1.", "JWN"},
    {ReadsBack, "IMervonRefOscillator::put_OutputEnabled", "The analyzer takes 1 and answers ON.", "ZCU"},
    {ReadsBack, "@(IMervon|IIviLxiSync)Trigger::put_TriggerSource",
     "The setter takes one source, LAN1, and the getter gives its kind, LAN."},
    {ReadsBack, "IIviSpecAnLevel::put_InputImpedance",
     "The setter only checks for 50 ohms and sends nothing."},
    {ReadsBack, "IMervonEdgeGSM@(?(Edge)PowerVsTime|PhaseFrequencyError)Marker::put_ActiveMarker",
     "There are no markers to choose from, and the setter does nothing.", "JWN"},
    {ReadsBack, "IMervonEdgeGSMEdgePowerVsTimeMarker::put_Position", "The getter does not ask.", "JWN"},
    {ReadsBack, "IMervonEdgeGSMSpectrumADC::put_DitherEnabled", "The setting can only be written."},
    {ReadsBack, "IMervonWCDMA@(EVMQPSK|ModulationAccuracy)Marker::put_PositionOnPolar",
     "The position is rounded to a whole chip."},

    // ---- Work without a connection
    {Closed, "IIviDriver::@(Initialize|get_Initialized)", "They are how a client comes by a connection."},
    {Closed, "IIviComponentIdentity::*", "They tell of the driver, not of the analyzer."},
    {Closed, "IIviDriverIdentity::get_@(Identifier|SupportedInstrumentModels|Specification*)",
     "They tell of the driver, not of the analyzer."},

    // ---- Fail without a text, or in the name of another interface
    {ErrorInformation,
     "@(IIviSpecAn|IMervonEdgeGSM!(Monitor|Spectrum|Waveform|OutputRFSpectrum|EdgeTransmitBandSpurious))"
     "Traces::get_Item",
     "Without a session there are no traces, which is E_UNEXPECTED and has no text."},
    {ErrorInformation, "IIviLxiSync@(Event|EventLog|Time|TriggerAlarm|TriggerSource)::*",
     "The host's own LXI interfaces do the work, and an error names the member that found it."},
    {ErrorInformation, "IIviLxiSyncTrigger@(::*_Trigger*|Alarms::DisableAll|Sources::@(Add|Remove*))",
     "The host's own LXI interfaces do the work, and an error names the member that found it."},
    {ErrorInformation, "IMervonCalibration::@(Calibrate|put_Auto)",
     "They wait through WaitForOperationComplete, and an error names the member that found it."},
    {ErrorInformation, "IMervonPersonality::Select", "The personality reports why it cannot be selected."},
};
// The array has internal linkage, and this span is what other files read. Its length comes from
// the array, so a new row needs no count to be changed. With constinit the span is set before any
// code runs, and an initializer in another file cannot find it still empty. The Exceptions test in
// laws_test.cpp goes through it and wants each pattern to fit at least one member of kMervon,
// kMervonEdgeGSM or kMervonWCDMA, so a renamed member shows up there.
constinit const std::span<const Exception> kExceptions = kAll;

}  // namespace mervon::walk
