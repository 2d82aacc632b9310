/*
 * Translates the HRESULTs of driver members into the statuses of the C layer and records error
 * texts for Mvr_GetError. MapStatus looks a result up in the common table, then in the owner's,
 * and moves the COM error text of the thread to the session. Refuse records the failures, whether
 * they come from a member, a null parameter or an IviSession_ function. Mvr_error_message goes
 * through the tables backwards, from status to text.
 */
#include "capi/status.h"

#include <algorithm>
#include <cstring>

#include "capi/functions.h"
#include "framework/tables/deliverable.h"
#include "mervon/owned.h"
#include "platform/ivi/ivi_session.h"

namespace mervon::capi {

namespace {

// Applies to every owner. For example, 0x80047058 becomes 0xBFFA0058, which is kNullPointer.
constexpr StatusPair kCommonStatuses[] = {
    {0x00000000, 0x00000000}, {0x00047065, 0x3FFA0065}, {0x00047066, 0x3FFA0066}, {0x00047067, 0x3FFA0067},
    {0x00047068, 0x3FFA0068}, {0x00047069, 0x3FFA0069}, {0x80044211, 0xBFFA4211}, {0x80044212, 0xBFFA4212},
    {0x80044214, 0xBFFA4214}, {0x80044215, 0xBFFA4215}, {0x80044216, 0xBFFA4216}, {0x80044218, 0xBFFA4218},
    {0x80047000, 0xBFFA0000}, {0x80047001, 0xBFFA0001}, {0x80047002, 0xBFFA0002}, {0x80047003, 0xBFFA0003},
    {0x80047004, 0xBFFA0004}, {0x8004700B, 0xBFFA000B}, {0x80047010, 0xBFFA0010}, {0x80047011, 0xBFFA0011},
    {0x80047012, 0xBFFA0012}, {0x80047013, 0xBFFA0013}, {0x8004701D, 0xBFFA001D}, {0x80047020, 0xBFFA0020},
    {0x80047023, 0xBFFA0023}, {0x80047044, 0xBFFA0044}, {0x80047049, 0xBFFA0049}, {0x8004704A, 0xBFFA004A},
    {0x8004704B, 0xBFFA004B}, {0x8004704C, 0xBFFA004C}, {0x80047056, 0xBFFA0056}, {0x80047057, 0xBFFA0057},
    {0x80047058, 0xBFFA0058}, {0x80047059, 0xBFFA0059}, {0x8004705B, 0xBFFA005B}, {0x8004705C, 0xBFFA005C},
    {0x8004705D, 0xBFFA005D}, {0x8004705E, 0xBFFA005E}, {0x8004705F, 0xBFFA005F}, {0x80047060, 0xBFFA0060},
    {0x80047061, 0xBFFA0061}, {0x80047062, 0xBFFA0062}, {0x80047063, 0xBFFA0063}, {0x80047064, 0xBFFA0064},
    {0x80047065, 0xBFFA0065}, {0x80047066, 0xBFFA0066}, {0x80047067, 0xBFFA0067},
};

/// The IVI classes number their errors differently for C. It is no slip that 0x80042001 becomes 0xBFFA2003,
/// and 0x80042003 becomes 0xBFFA2001.
constexpr StatusPair kHostStatuses[] = {
    {0x80044001, 0xBFFA4001}, {0x80044002, 0xBFFA4002}, {0x80044217, 0xBFFA4217}, {0x80042001, 0xBFFA2003},
    {0x80042002, 0xBFFA2002}, {0x80042003, 0xBFFA2001}, {0x00042001, 0x3FFA2001}, {0x00042002, 0x3FFA2002},
    {0x80043001, 0xBFFA3001}, {0x80043002, 0xBFFA3002}, {0x80043003, 0xBFFA3003}, {0x80043004, 0xBFFA3004},
    {0x80043005, 0xBFFA3005}, {0x80043006, 0xBFFA3006}, {0x80043007, 0xBFFA3007}, {0x80043008, 0xBFFA3008},
    {0x80043009, 0xBFFA3009}, {0x80043010, 0xBFFA300A},
};
constexpr StatusPair kSAStatuses[] = {{0x80044001, 0xBFFA4001}};
constexpr StatusPair kBasicStatuses[] = {{0x8004421C, 0xBFFA421C}};
constexpr StatusPair kOFDMAStatuses[] = {
    {0x80044001, 0xBFFA4001}, {0x80044002, 0xBFFA4002}, {0x8004421C, 0xBFFA421C}};
constexpr StatusPair kWCDMAStatuses[] = {{0x80044001, 0xBFFA4001}, {0x80044002, 0xBFFA4002}};
constexpr StatusPair kPNoiseStatuses[] = {{0x80044001, 0xBFFA4001}, {0x80044002, 0xBFFA4002}};
// Here 0xBFFA421C comes from 0x8000021C, while Basic and OFDMA reach it from 0x8004421C. The
// results are those of kMessages in edgegsm.cpp: a message added there needs a pair here, or
// FindStatus answers kFailure for it.
constexpr StatusPair kEdgeGSMStatuses[] = {
    {0x8000021C, 0xBFFA421C}, {0x80044001, 0xBFFA4001}, {0x80044002, 0xBFFA4002}, {0x80044003, 0xBFFA4003},
    {0x80044004, 0xBFFA4004}, {0x80044005, 0xBFFA4005}, {0x80044006, 0xBFFA4006}};

// The common table comes first, so an owner cannot override a pair in it. A result in neither
// table keeps only its sign: E_FAIL, 0x80004005, gives kFailure, and S_FALSE gives VI_SUCCESS.
ViStatus FindStatus(const Owner& owner, HRESULT result) {
    for (const CIviCErrorMap pairs : {CIviCErrorMap(kCommonStatuses), owner.statuses})
        for (const StatusPair& pair : pairs)
            if (HResult(pair.result) == result) return Status(pair.status);
    return FAILED(result) ? kFailure : VI_SUCCESS;
}

/// What the host would say in its own words: the texts of the other owners are not known here.
std::string_view MessageOf(ViStatus status) {
    // MessageText is keyed by result, so the status is turned back first: 0xBFFA2003 leads to
    // 0x80042001. A status that only a personality has, such as 0xBFFA4003, gives an empty text.
    for (const CIviCErrorMap pairs : {CIviCErrorMap(kCommonStatuses), kHost.statuses})
        for (const StatusPair& pair : pairs)
            if (Status(pair.status) == status) return MessageText(HResult(pair.result));
    return {};
}

void SetSessionErrorFromCom(ViSession session, ViStatus status, HRESULT result) {
    ComPtr<IErrorInfo> error;
    Bstr description;
    // GetErrorInfo takes the error object off the thread. It is called after successes too, since
    // an object left there could be mistaken for the error of a later call.
    if (GetErrorInfo(0, error.Out()) == S_OK) error->GetDescription(description.Out());
    std::string text = description.Utf8();
    if (FAILED(result)) {
        // A failure without a description still gets a text, such as "The driver failed with
        // 0x80004005."
        if (text.empty())
            text = "The driver failed with 0x" + HexText(static_cast<uint32_t>(result), 8) + ".";
        Refuse(session, status, text.c_str());
    } else if (error) {
        // A success may leave an error object, as WriteAttenuation does after clipping. The status
        // stays a success, and the text is recorded with it.
        IviSession_SetError(session, status, text.c_str());
    }
}

}  // namespace

// The owners are constant-initialized, so code that runs during static initialization elsewhere
// can use them. They refer to the tables above without copying them.
const Owner kHost{nullptr, kHostStatuses};
const Owner kSA{"SA", kSAStatuses};
const Owner kBasic{"Basic", kBasicStatuses};
const Owner kWCDMA{"WCDMA", kWCDMAStatuses};
const Owner kOFDMA{"OFDMA", kOFDMAStatuses};
const Owner kPNoise{"PNoise", kPNoiseStatuses};
const Owner kEdgeGSM{"EdgeGSM", kEdgeGSMStatuses};

ViStatus MapStatus(const Owner& owner, ViSession session, HRESULT result) {
    const ViStatus status = FindStatus(owner, result);
    SetSessionErrorFromCom(session, status, result);
    return status;
}

ViStatus Refuse(ViSession session, ViStatus status, const char* text) {
    // VI_ERROR_INV_OBJECT means that the handle is not open; the error then goes to VI_NULL, which
    // stands for the thread. The given status is returned however the recording went.
    if (IviSession_SetError(session, status, text) == VI_ERROR_INV_OBJECT)
        IviSession_SetError(VI_NULL, status, text);
    return status;
}

// Building the text can throw. GuardedCall turns that into a status, which is what allows noexcept
// here.
ViStatus RefuseNull(ViSession session, std::string_view parameter) noexcept {
    return GuardedCall(session, [&] {
        const std::string text = "Null pointer passed for parameter " + std::string(parameter) + ".";
        return Refuse(session, kNullPointer, text.c_str());
    });
}

// Three failures get a text here. Other values, VI_SUCCESS among them, pass through and record
// nothing.
ViStatus SessionStatus(ViSession session, ViStatus status) {
    switch (status) {
        case VI_ERROR_INV_OBJECT: return Refuse(session, status, "The session is not open.");
        case VI_ERROR_SESN_NLOCKED: return Refuse(session, status, "This thread has not locked the session.");
        case VI_ERROR_ALLOC: return Refuse(session, status, "Out of memory.");
        default: return status;
    }
}

}  // namespace mervon::capi

ViStatus Mvr_error_message(ViSession vi, ViStatus errorCode, ViChar errorMessage[256]) {
    if (!errorMessage) return mervon::capi::RefuseNull(vi, "ErrorMessage");
    std::memset(errorMessage, 0, 256);
    // string_view::copy adds no NUL; the memset and the limit of 255 keep the last of the 256
    // characters zero. An unknown code gives an empty text and still VI_SUCCESS.
    mervon::capi::MessageOf(errorCode).copy(errorMessage, 255);
    return VI_SUCCESS;
}
