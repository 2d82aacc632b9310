#include "personality/bodies.h"

namespace mervon {

HRESULT WriteSwitch(Call& call) {
    const std::string_view* text = call.member.command.FindModelEntry(call.Family());
    return text ? call.Send(Format(*text, call.Text(call.In<bool>(call.ValueIndex()) ? 0 : 1))) : S_OK;
}

HRESULT ReadSwitch(Call& call) {
    VARIANT_BOOL& on = call.Out<VARIANT_BOOL>(call.ValueIndex());
    on = VARIANT_FALSE;
    std::string reply;
    const HRESULT hr = call.IO().InstrQuery(call.Command(), &reply, 1023, call.Timeout());
    if (FAILED(hr)) return hr;
    const bool isOn = call.FindConstant(1) ? Trim(reply) != call.Text(1) : Trim(reply) == call.Text(0);
    if (isOn) on = VARIANT_TRUE;
    return hr;
}

}  // namespace mervon
