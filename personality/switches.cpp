#include "personality/bodies.h"

namespace mervon {

HRESULT WriteSwitch(Call& call, const WriteSwitchConstants& given) {
    const std::string_view* text = call.member.command.FindModelEntry(call.Family());
    return text ? call.Send(Format(*text, call.In<bool>(call.ValueIndex()) ? given.yes : given.no)) : S_OK;
}

HRESULT ReadSwitch(Call& call, const ReadSwitchConstants& given) {
    VARIANT_BOOL& on = call.Out<VARIANT_BOOL>(call.ValueIndex());
    on = VARIANT_FALSE;
    std::string reply;
    const HRESULT hr = call.IO().InstrQuery(call.Command(), &reply, 1023, call.Timeout());
    if (FAILED(hr)) return hr;
    on = VariantBool(given.yes ? Trim(reply) == given.yes : Trim(reply) != given.no);
    return hr;
}

}  // namespace mervon
