/*
 * Gives C programs the instrument's versions, error queue, self-test, raw commands and answers,
 * traces and conversion loss table. The functions name the interface they need and either work in
 * a lambda that Run calls with the object, or leave that to Call and CallItem. In a lambda the
 * MemberCall carries the status from step to step: Succeeded starts it afresh, Merge keeps an
 * earlier problem, Replace lets the output's result stand alone.
 */
#include <algorithm>

#include "capi/call.h"
#include "capi/functions.h"
#include "mervon/host.h"
#include "mervon/visa.h"
#include "platform/ivi/ivi_session.h"

// The instrument's functions that are more than one member with its arguments in their order.

using namespace mervon;
using namespace mervon::capi;

namespace {

// An array parameter in C carries no size, so the 256 of the declarations is repeated here for
// OutText.
constexpr ViInt32 kIviTextSize = 256;

/// The connection that the driver itself uses.
bool GetMessages(MemberCall& call, IUnknown* system, ComPtr<IMessage>& messages) {
    // `system` must already be an IMervonSystem, which the callers ensure by the interface they
    // ask Run for. The second step runs only if the first succeeded, and a failure leaves its
    // status in `call`, so callers simply stop.
    ComPtr<IFormattedIO488> io;
    return call.Succeeded(static_cast<IMervonSystem*>(system)->get_DirectIO(io.Out())) &&
           call.Succeeded(io->get_IO(messages.Out()));
}

std::string JoinWithCommas(SAFEARRAY* texts) {
    std::string joined;
    // "SA 1" and "B 2" become "SA 1,B 2". The comma goes before a text, and only once something
    // has been joined, so none is left at the end.
    for (const BSTR text : Elements<BSTR>(texts)) joined += (joined.empty() ? "" : ",") + Utf8(text);
    return joined;
}

}  // namespace

ViStatus Mvr_revision_query(ViSession vi, ViChar driverRev[256], ViChar instrRev[256]) {
    return Run(vi, {kHost, IIviDriverIdentity::Iid}, [&](MemberCall& call, IUnknown* object) {
        auto* identity = static_cast<IIviDriverIdentity*>(object);
        OutText driver(kIviTextSize, driverRev), instrument(kIviTextSize, instrRev);
        if (!call.Succeeded(identity->get_Revision(driver))) return;
        driver.CopyOut();
        // This step starts the status afresh, so the function returns the outcome of the firmware
        // half. When it fails, the driver's revision has already been copied.
        if (call.Succeeded(identity->get_InstrumentFirmwareRevision(instrument)))
            call.Replace(instrument.CopyOut());
    });
}

ViStatus Mvr_error_query(ViSession vi, ViInt32* errorCode, ViChar errorMessage[256]) {
    return Call(vi, kHost, &IIviDriverUtility::ErrorQuery, Out(errorCode),
                OutText(kIviTextSize, errorMessage));
}

ViStatus Mvr_self_test(ViSession vi, ViInt16* testResult, ViChar testMessage[256]) {
    return Run(vi, {kHost, IIviDriverUtility::Iid}, [&](MemberCall& call, IUnknown* utility) {
        int32_t result = 0;
        OutText message(kIviTextSize, testMessage);
        if (!call.Succeeded(static_cast<IIviDriverUtility*>(utility)->SelfTest(&result, message))) return;
        // The low bits of a failure's number may all be 0.
        const int32_t nearest = std::clamp<int32_t>(result, INT16_MIN, INT16_MAX);
        // 65536 cut to 16 bits would be 0, a passed test; the clamp gives 32767. Merge keeps a
        // warning of SelfTest, and both outputs are copied whatever the first one reports.
        call.Merge(CopyOutValue(static_cast<ViInt16>(nearest), testResult));
        call.Merge(message.CopyOut());
    });
}

ViStatus Mvr_GetInstrPersonalityNames(ViSession vi, ViInt32 bufferSize, ViChar names[]) {
    return Run(vi, {kHost, IMervonCatalog::Iid}, [&](MemberCall& call, IUnknown* catalog) {
        CSafeArrayHolder texts;
        if (call.Succeeded(static_cast<IMervonCatalog*>(catalog)->GetInstrPersonalityNames(texts.Place())))
            call.Replace(CopyText(JoinWithCommas(*texts.Place()), bufferSize, names));
    });
}

ViStatus Mvr_SystemWrite(ViSession vi, ViConstString command) {
    if (!command) return RefuseNull(vi, "Command");
    return Run(vi, {kHost, IMervonSystem::Iid}, [&](MemberCall& call, IUnknown* system) {
        ComPtr<IMessage> messages;
        int32_t written = 0;
        if (GetMessages(call, system, messages))
            call.Succeeded(messages->WriteString(ToBstr(command).Get(), &written));
    });
}

ViStatus Mvr_SystemRead(ViSession vi, ViInt32 size, ViChar buffer[], ViInt32* actualSize) {
    // Comes first because the count is set to 0 next: whatever is refused or fails later, the
    // caller finds 0 there.
    if (!actualSize) return RefuseNull(vi, "ActualSize");
    *actualSize = 0;
    if (!buffer) return RefuseNull(vi, "Buffer");
    // One byte is needed for the closing zero, and a size of 0 would make size - 1 negative.
    if (size < 1) return Refuse(vi, kFailure, "The buffer has no room for an answer.");
    return Run(vi, {kHost, IMervonSystem::Iid}, [&](MemberCall& call, IUnknown* system) {
        ComPtr<IMessage> messages;
        Bstr answer;
        // No more than the buffer can take, so that the rest waits for the next call.
        if (!GetMessages(call, system, messages) ||
            !call.Succeeded(messages->ReadString(size - 1, answer.Out())))
            return;
        const std::string text = answer.Utf8();  // may be longer than the characters that were asked for
        // string::copy writes no closing zero, so a byte is kept for it. With size 10 and an
        // answer of 4 bytes, 4 are copied, buffer[4] ends the text and ActualSize is 4.
        const size_t copied = text.copy(buffer, static_cast<size_t>(size) - 1);
        buffer[copied] = '\0';
        *actualSize = static_cast<ViInt32>(copied);
    });
}

ViStatus Mvr_ReadYTrace(ViSession vi, ViConstString selector, ViInt32 maxTimeMilliseconds,
                        ViInt32 amplitudeArraySize, ViInt32* amplitudeActualSize, ViReal64 amplitude[]) {
    return CallItem<&IIviSpecAnTraces::get_Item>(
        vi, kHost, selector, &IIviSpecAnTrace::ReadY, maxTimeMilliseconds,
        InOutArray(amplitudeArraySize, amplitude, amplitudeActualSize));
}

ViStatus Mvr_FetchYTrace(ViSession vi, ViConstString selector, ViInt32 amplitudeArraySize,
                         ViInt32* amplitudeActualSize, ViReal64 amplitude[]) {
    return CallItem<&IIviSpecAnTraces::get_Item>(
        vi, kHost, selector, &IIviSpecAnTrace::FetchY,
        InOutArray(amplitudeArraySize, amplitude, amplitudeActualSize));
}

ViStatus Mvr_ConfigureConversionLossTable(ViSession vi, ViInt32 count, ViReal64 frequency[],
                                          ViReal64 conversionLoss[]) {
    ViInt32 unused = 0;  // the caller knows how many there are
    // Both arrays go out with the same count and share `unused` for the actual size, so it must
    // live until Call returns.
    return Call(vi, kHost, &IIviSpecAnExternalMixerConversionLossTable::Configure,
                InOutArray(count, frequency, &unused), InOutArray(count, conversionLoss, &unused));
}
