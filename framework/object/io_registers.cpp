#include "framework/object/io_call.h"
#include "framework/object/io_manager.h"
#include "framework/support/buffers.h"

// The I/O manager's access to registers.

namespace mervon {

namespace {

// `access` is the session's function for the width of T; its values of 16 and 32 bits are signed.

template <class T>
using RegisterValue = std::conditional_t<sizeof(T) == 1, uint8_t, std::make_signed_t<T>>;

template <class Step, class... Records>
HRESULT AccessRegister(CObjectModelNode& node, std::string_view method, const Step& step,
                       const Records&... records) {
    const auto run = [&](CDriverIOProvider& io) {
        return io.RunRegister(node.Errors(), [&] { return step(io); });
    };
    return Traced(node, method, run, records...);
}

template <class Access, class T>
HRESULT RegisterIn(CObjectModelNode& node, std::string_view method, Access access, uint16_t space,
                   uint32_t offset, T* value) {
    if (!value) return E_POINTER;
    const auto step = [&](const CDriverIOProvider& io) {
        RegisterValue<T> read = 0;
        const HRESULT hr = io.DoRegister(access, space, offset, &read);
        if (SUCCEEDED(hr)) *value = static_cast<T>(read);
        return hr;
    };
    return AccessRegister(node, method, step, In("space", space), In("offset", offset), Out("val", value));
}

template <class Access, class T>
HRESULT RegisterOut(CObjectModelNode& node, std::string_view method, Access access, uint16_t space,
                    uint32_t offset, T value) {
    const auto step = [&](const CDriverIOProvider& io) {
        return io.DoRegister(access, space, offset, value);
    };
    return AccessRegister(node, method, step, In("space", space), In("offset", offset), In("val", value));
}

template <class Access, class T>
HRESULT RegisterMoveIn(CObjectModelNode& node, std::string_view method, Access access, uint16_t space,
                       uint32_t offset, std::span<T> buffer) {
    using Value = RegisterValue<T>;
    const auto step = [&](const CDriverIOProvider& io) {
        SAFEARRAY* data = nullptr;
        const HRESULT hr = io.DoRegister(access, space, offset, Length(buffer), &data);
        const Variant owner(TraceTypeOf<Value>(), data);
        const std::span values(reinterpret_cast<Value*>(buffer.data()), buffer.size());
        return SUCCEEDED(hr) ? MoveElements(TraceTypeOf<Value>(), owner.Get(), values, nullptr) : hr;
    };
    return AccessRegister(node, method, step, In("space", space), In("offset", offset),
                          In("length", Length(buffer)), OutArray("buf", buffer));
}

template <class Access, class T>
HRESULT RegisterMoveOut(CObjectModelNode& node, std::string_view method, Access access, uint16_t space,
                        uint32_t offset, std::span<const T> buffer) {
    using Value = RegisterValue<T>;
    const auto step = [&](const CDriverIOProvider& io) {
        const std::span values(reinterpret_cast<const Value*>(buffer.data()), buffer.size());
        const Variant data = ArrayOf(TraceTypeOf<Value>(), values);
        return io.DoRegister(access, space, offset, Length(buffer), data.Get().parray);
    };
    return AccessRegister(node, method, step, In("space", space), In("offset", offset),
                          In("length", Length(buffer)), InArray("buf", buffer));
}

}  // namespace

HRESULT CDriverIOManager::RegisterIn8(uint16_t space, uint32_t offset, uint8_t* value) {
    return RegisterIn(node_, "RegisterIn8", &IRegister::In8, space, offset, value);
}

HRESULT CDriverIOManager::RegisterIn16(uint16_t space, uint32_t offset, uint16_t* value) {
    return RegisterIn(node_, "RegisterIn16", &IRegister::In16, space, offset, value);
}

HRESULT CDriverIOManager::RegisterIn32(uint16_t space, uint32_t offset, uint32_t* value) {
    return RegisterIn(node_, "RegisterIn32", &IRegister::In32, space, offset, value);
}

HRESULT CDriverIOManager::RegisterOut8(uint16_t space, uint32_t offset, uint8_t value) {
    return RegisterOut(node_, "RegisterOut8", &IRegister::Out8, space, offset, value);
}

HRESULT CDriverIOManager::RegisterOut16(uint16_t space, uint32_t offset, uint16_t value) {
    return RegisterOut(node_, "RegisterOut16", &IRegister::Out16, space, offset, value);
}

HRESULT CDriverIOManager::RegisterOut32(uint16_t space, uint32_t offset, uint32_t value) {
    return RegisterOut(node_, "RegisterOut32", &IRegister::Out32, space, offset, value);
}

HRESULT CDriverIOManager::RegisterMoveIn8(uint16_t space, uint32_t offset, std::span<uint8_t> buffer) {
    return RegisterMoveIn(node_, "RegisterMoveIn8", &IRegister::MoveIn8, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveIn16(uint16_t space, uint32_t offset, std::span<uint16_t> buffer) {
    return RegisterMoveIn(node_, "RegisterMoveIn16", &IRegister::MoveIn16, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveIn32(uint16_t space, uint32_t offset, std::span<uint32_t> buffer) {
    return RegisterMoveIn(node_, "RegisterMoveIn32", &IRegister::MoveIn32, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveOut8(uint16_t space, uint32_t offset, std::span<const uint8_t> buffer) {
    return RegisterMoveOut(node_, "RegisterMoveOut8", &IRegister::MoveOut8, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveOut16(uint16_t space, uint32_t offset,
                                            std::span<const uint16_t> buffer) {
    return RegisterMoveOut(node_, "RegisterMoveOut16", &IRegister::MoveOut16, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveOut32(uint16_t space, uint32_t offset,
                                            std::span<const uint32_t> buffer) {
    return RegisterMoveOut(node_, "RegisterMoveOut32", &IRegister::MoveOut32, space, offset, buffer);
}

}  // namespace mervon
