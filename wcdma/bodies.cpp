/*
 * Carries out W-CDMA members that need more than one plain write or query. Each function gets a
 * Call, which holds the arguments and results as well as the way to the instrument, and adds its
 * own step around WriteValue, QueryValue or a query of its own.
 */
#include "wcdma/bodies.h"

#include <algorithm>
#include <utility>

#include "framework/support/reply.h"
#include "mervon/wcdma/common.h"
#include "mervon/wcdma/radio.h"

namespace mervon {

namespace {

// Counts parameters, not reply fields: parameter 0 is the index of the channel, so reply field 0
// belongs to parameter 1.
enum Field { kRate = 1, kCode, kModulation };

}  // namespace

/// The number follows also when the instrument reports an error: it may have taken the device all the same.
HRESULT SetDevice(Call& call) {
    const HRESULT hr = WriteValue(call);
    call.Root().Number(call.member.number) = call.In<int32_t>(0) == MervonWCDMARadioDeviceBTS ? 1 : 2;
    return hr;
}

HRESULT ReadChannel(Call& call, const ReadChannelConstants& given) {
    int32_t& rate = call.Out<int32_t>(kRate);
    int32_t& code = call.Out<int32_t>(kCode);
    int32_t& modulation = call.Out<int32_t>(kModulation);
    if (call.Simulating()) {
        rate = MervonWCDMASymbolRate15000;
        code = 0;
        modulation = given.simulated;
        return S_OK;
    }
    std::string reply;
    if (const HRESULT hr = call.IO().InstrQuery(call.Command(), &reply, 255); FAILED(hr)) return hr;
    const std::vector<std::string> fields = Fields(Unquoted(reply), 3);
    const int32_t* newRate = call.FindEnumValue(kRate, fields[0]);
    const int64_t newCode = ParseWhole(fields[1]).value_or(0);
    // Tested before any result is written, so a refused reply leaves all three as they were. An
    // empty rate passes, an unknown one does not.
    if ((!newRate && !fields[0].empty()) || !std::in_range<int32_t>(newCode))
        return call.Errors().ReportError(Message::UnexpectedResponse);
    if (newRate) rate = *newRate;
    code = static_cast<int32_t>(newCode);
    // An unknown modulation is no error; the client's value stays.
    if (const int32_t* found = call.FindEnumValue(kModulation, fields[2])) modulation = *found;
    return S_OK;
}

HRESULT QueryOrFalse(Call& call) {
    // Set first, because a failing query may return without writing a value.
    call.Out<VARIANT_BOOL>(call.ValueIndex()) = VARIANT_FALSE;
    return QueryValue(call);
}

HRESULT WriteWindow(Call& call, const WriteWindowConstants& given) {
    if (!std::ranges::count(given.exceptPlaces, call.Item().Position())) return WriteValue(call);
    std::string places;
    for (const int32_t place : given.exceptPlaces)
        places += (places.empty() ? "" : ",") + std::to_string(place);
    return call.Errors().ReportError(Message::ValueNotSupported,
                                     {places, "RepCapIdentifier", call.member.name});
}

}  // namespace mervon
