#include "mervon/wcdma/enums.h"
#include "wcdma/bodies.h"

namespace mervon {

/// The number follows also when the instrument reports an error: it may have taken the device all the same.
HRESULT SetDevice(Call& call) {
    const HRESULT hr = WriteValue(call);
    call.Root().Number(call.member.number) = call.In<int32_t>(0) == MervonWCDMARadioDeviceBTS ? 1 : 2;
    return hr;
}

}  // namespace mervon
