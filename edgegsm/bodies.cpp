/*
 * Holds the member bodies that need more than sending or querying one value: checking a keyword,
 * limiting a value, or spreading one value over two instrument settings. Each works on the Call it
 * is given and returns an HRESULT.
 */
#include "edgegsm/bodies.h"

#include "edgegsm/messages.h"

namespace mervon {

namespace {

HRESULT SendAtMost(double most, Call& call) {
    // The limit itself is not clipped: with a limit of 24, 24 goes out as it is and 30 as 24.
    // There is no lower limit.
    if (!(call.In<double>(0) > most)) return call.Send();
    return call.Send(Format(*call.member.command.FindModelEntry(call.Family()), most));
}

}  // namespace

HRESULT SearchMarker(Call& call) {
    if (call.Simulating()) return S_OK;
    if (!call.FindKeyword(0, call.In<int32_t>(0)))
        return call.Errors().ReportInvalidValueError("put_Search", "SearchType", call.In<int32_t>(0));
    return call.Send();
}

HRESULT QueryVerdict(Call& call) {
    int32_t failed = 0;
    const HRESULT hr = call.IO().InstrQueryZeroOrOne(call.Command(), &failed);
    if (SUCCEEDED(hr)) call.Out<VARIANT_BOOL>(0) = VariantBool(failed == 1);
    return hr;
}

HRESULT CorrectionLoss(Call& call, const CorrectionLossConstants& given) {
    const bool writes = call.member.kind == Kind::Put;
    if (call.Family() != JWN) return writes ? WriteValue(call) : QueryValue(call);

    const std::string gain(given.gain), loss(given.loss);
    if (!writes) {
        double& value = call.Out<double>(0);
        double gained = 0;
        if (const HRESULT hr = call.IO().InstrQueryf("%s?", &gained, gain); FAILED(hr)) return hr;
        const HRESULT hr = call.IO().InstrQueryf("%s?", &value, loss);
        // The result is loss minus gain: a loss of 0 and a gain of 3 read as -3.
        if (SUCCEEDED(hr)) value -= gained;
        return hr;
    }
    const double value = call.In<double>(0);
    // The setting that is not used is zeroed first, so that reading back gives the value: -3 sends
    // loss 0, then gain 3. If the second send fails, the first has already taken effect.
    if (const HRESULT hr = call.Send((value < 0 ? loss : gain) + " 0"); FAILED(hr)) return hr;
    return call.Send(value < 0 ? gain + " " + NumberText(-value) : loss + " " + NumberText(value));
}

HRESULT WriteAttenuation(Call& call) {
    constexpr double most = 24;
    const HRESULT hr = SendAtMost(most, call);
    // The result of ReportError is dropped on purpose of hr, which stays a success.
    if (SUCCEEDED(hr) && call.In<double>(0) > most) call.Errors().ReportError(kAttenuationClipped);
    return hr;
}

HRESULT WriteIntensity(Call& call) {
    return SendAtMost(100, call);
}

}  // namespace mervon
