#include "host/mervon.h"

namespace mervon {

namespace {

/// What one reason sets in the enable registers.
struct ServiceRequest {
    MervonSRQReasonEnum reason;
    int32_t statusByte;
    int32_t standardEvent = 0;
    int32_t questionable = 0;
};

constexpr ServiceRequest kServiceRequests[] = {
    {MervonSRQReasonStbMAV, 16},
    {MervonSRQReasonStbErrorQueue, 4},
    {MervonSRQReasonEsrOPC, 32, 1},
    {MervonSRQReasonEsrQueryError, 32, 4},
    {MervonSRQReasonEsrDeviceError, 32, 8},
    {MervonSRQReasonEsrExecutionError, 32, 16},
    {MervonSRQReasonEsrCommandError, 32, 32},
    {MervonSRQReasonEsrUserRequest, 32, 64},
    {MervonSRQReasonQuesVoltage, 8, 0, 1},
    {MervonSRQReasonQuesCurrent, 8, 0, 2},
    {MervonSRQReasonQuesTime, 8, 0, 4},
    {MervonSRQReasonQuesPower, 8, 0, 8},
    {MervonSRQReasonQuesTemperature, 8, 0, 16},
    {MervonSRQReasonQuesFrequency, 8, 0, 32},
    {MervonSRQReasonQuesPhase, 8, 0, 64},
    {MervonSRQReasonQuesModulation, 8, 0, 128},
    {MervonSRQReasonQuesCalibration, 8, 0, 256},
    {MervonSRQReasonQuesInstrument, 8, 0, 8192},
};
constexpr int32_t kAllReasons = 0x3FFFF;

/// A register's commands by sub-register, and the bits that it has. A sub-register that it lacks has none.
struct StatusRegister {
    int32_t mask;
    std::string_view commands[5];
};

constexpr StatusRegister kStatusRegisters[] = {
    {0xFF, {"*STB", "", "", "", "*SRE"}},
    {0xFF, {"", "", "", "*ESR", "*ESE"}},
    {0xFFFF, {"STAT:OPER:COND", "STAT:OPER:NTR", "STAT:OPER:PTR", "STAT:OPER:EVEN", "STAT:OPER:ENAB"}},
    {0xFFFF, {"STAT:QUES:COND", "STAT:QUES:NTR", "STAT:QUES:PTR", "STAT:QUES:EVEN", "STAT:QUES:ENAB"}},
};

bool IsRegister(int32_t which) {
    return which >= 0 && which < std::ssize(kStatusRegisters);
}

std::string_view CommandOf(int32_t which, int32_t part) {
    const auto& commands = kStatusRegisters[which].commands;
    return part >= 0 && part < std::ssize(commands) ? commands[part] : std::string_view();
}

HRESULT RefusePart(CErrorManager& errors, std::string_view member, int32_t part) {
    constexpr std::string_view names[] = {"MervonStatusSubRegisterCondition",
                                          "MervonStatusSubRegisterNegativeTransition",
                                          "MervonStatusSubRegisterPositiveTransition",
                                          "MervonStatusSubRegisterEvent", "MervonStatusSubRegisterEnable"};
    if (part < 0 || part >= std::ssize(names))
        return errors.ReportInvalidValueError(member, "SubRegister", part);
    return errors.ReportInvalidValueError(member, "SubRegister", names[part]);
}

}  // namespace

HRESULT Mervon::ConfigureServiceRequest(MervonSRQReasonEnum reason) {
    if (flags.Simulate) return S_OK;
    if (reason > kAllReasons)
        return Errors().ReportInvalidValueError("ConfigureServiceRequest", "Reason", reason);
    ServiceRequest enabled{reason, 0};
    for (const ServiceRequest& request : kServiceRequests) {
        if (!(reason & request.reason)) continue;
        enabled.statusByte |= request.statusByte;
        enabled.standardEvent |= request.standardEvent;
        enabled.questionable |= request.questionable;
    }
    return IO().InstrPrintf(":STAT:PRES;*CLS;*SRE %d;*ESE %d;:STAT:QUES:ENAB %d;:STAT:OPER:ENAB 0",
                            enabled.statusByte, enabled.standardEvent, enabled.questionable);
}

HRESULT Mervon::QueryStatusRegister(MervonStatusRegisterEnum which, MervonStatusSubRegisterEnum part,
                                    int32_t* value) {
    *value = -1;
    if (!IsRegister(which)) return Errors().ReportInvalidValueError("get_Register", "Register", which);
    const std::string_view command = CommandOf(which, part);
    if (command.empty()) return RefusePart(Errors(), "get_Register", part);
    return IO().InstrQueryf("%s?", value, command);
}

HRESULT Mervon::PrintStatusRegister(MervonStatusRegisterEnum which, MervonStatusSubRegisterEnum part,
                                    int32_t value) {
    if (!IsRegister(which)) return Errors().ReportInvalidValueError("put_Register", "Register", which);
    const bool readOnly = part == MervonStatusSubRegisterCondition || part == MervonStatusSubRegisterEvent;
    const std::string_view command = readOnly ? std::string_view() : CommandOf(which, part);
    if (command.empty()) return RefusePart(Errors(), "put_Register", part);
    return IO().InstrPrintf("%s %d", command, value & kStatusRegisters[which].mask);
}

HRESULT Mervon::QuerySerialPoll(int32_t* status) {
    const HRESULT hr = IO().ReadSTB(status);
    *status &= 0xFF;
    return hr;
}

}  // namespace mervon
