#pragma once

#include "framework/road/call.h"

namespace mervon {

// What the host's members do beyond data, where the plain query or command is part of it.

struct SendAndWaitConstants {
    int32_t wait;  ///< milliseconds at most
};
/// Sends the command and waits until the instrument has done it.
HRESULT SendAndWait(Call& call, const SendAndWaitConstants& given);
/// The same for a numbered register of the instrument that the client names.
HRESULT UseStateRegister(Call& call, const SendAndWaitConstants& given);
/// The same for a state that brings its own mode along.
HRESULT RecallStateRegister(Call& call, const SendAndWaitConstants& given);

struct FixedAnswer {
    int32_t value;
};
HRESULT AnswerConstant(Call& call, const FixedAnswer& given);

/// One family answers with a number in place of the value's keyword.
HRESULT QueryCommandCalibrationAuto(Call& call);
/// One family answers with ON in place of 1.
HRESULT QueryCommandOutputEnabled(Call& call);
/// Text without the quotes and blanks that the instrument may put around it.
HRESULT QueryCommandMeasurementName(Call& call);
HRESULT QueryDisplayText(Call& call);
HRESULT PrintDisplayText(Call& call);

}  // namespace mervon
