#include "wcdma/bodies.h"

#include <algorithm>
#include <array>

#include "mervon/wcdma/common.h"
#include "mervon/wcdma/radio.h"

namespace mervon {

namespace {

enum Field { kRate = 1, kCode, kModulation };

/// The first three fields without quotes; several commas in a row count as one.
std::array<std::string, 3> Fields(std::string reply) {
    std::erase(reply, '"');
    std::array<std::string, 3> fields;
    size_t at = 0;
    for (std::string& field : fields) {
        const size_t start = std::min(reply.find_first_not_of(',', at), reply.size());
        at = std::min(reply.find(',', start), reply.size());
        field = reply.substr(start, at - start);
    }
    return fields;
}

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
    const auto [rateText, codeText, modulationText] = Fields(reply);
    const int32_t* newRate = call.FindEnumValue(kRate, rateText);
    if (!newRate && !rateText.empty()) return call.Errors().ReportError(Message::UnexpectedResponse);
    if (newRate) rate = *newRate;
    code = static_cast<int32_t>(ParseInteger(codeText).value_or(0));
    if (const int32_t* found = call.FindEnumValue(kModulation, modulationText)) modulation = *found;
    return S_OK;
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
