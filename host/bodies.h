#pragma once

#include "framework/road/call.h"

namespace mervon {

// What the host's members do beyond data, where the plain query or command is part of it.

/// Sends the command and waits until the instrument has done it. Constant: the time to wait, in milliseconds.
HRESULT SendAndWait(Call& call);
/// The same for a numbered register of the instrument that the client names.
HRESULT UseStateRegister(Call& call);

/// Calls other members of the same interface, each with the argument in its place, up to the first failure.
/// Constants: the members' names.
HRESULT CallInTurn(Call& call);
/// Answers with the constant.
HRESULT AnswerConstant(Call& call);

/// One family answers with a number in place of the value's keyword.
HRESULT QueryCommandCalibrationAuto(Call& call);
/// One family answers with ON in place of 1.
HRESULT QueryCommandOutputEnabled(Call& call);
/// Text without the quotes and blanks that the instrument may put around it.
HRESULT QueryCommandMeasurementName(Call& call);
HRESULT QueryDisplayText(Call& call);
HRESULT PrintDisplayText(Call& call);

}  // namespace mervon
