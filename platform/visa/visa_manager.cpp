#include <algorithm>
#include <optional>

#include "mervon/object.h"
#include "mervon/owned.h"
#include "mervon/text.h"
#include "platform/visa/transfer_error.h"
#include "platform/visa/visa_classes.h"
#include "platform/visa/visa_session.h"

namespace mervon {

namespace {

constexpr int kConnectTimeout = 2000;

struct SocketAddress {
    std::string host;
    std::string port;
};

bool IsNumber(std::string_view text) {
    return std::all_of(text.begin(), text.end(), [](char c) { return c >= '0' && c <= '9'; });
}

/// Takes "TCPIP0::host::5025::SOCKET" apart; the number of the board may be missing.
std::optional<SocketAddress> ParseResource(std::string_view resource) {
    constexpr std::string_view bus = "TCPIP";
    const auto parts = Cut(resource, "::");
    if (parts.size() != 4 || !EqualIgnoringCase(parts[3], "SOCKET")) return {};
    if (!EqualIgnoringCase(parts[0].substr(0, bus.size()), bus) || !IsNumber(parts[0].substr(bus.size())))
        return {};
    const auto port = ParseInteger(parts[2]).value_or(0);
    if (parts[1].empty() || !IsNumber(parts[2]) || port < 1 || port > 65535) return {};
    return SocketAddress{std::string(parts[1]), std::string(parts[2])};
}

class ResourceManager final : public ComObject<IResourceManager> {
public:
    HRESULT Open(BSTR resource, int32_t accessMode, int32_t openTimeout, BSTR,
                 IVisaSession** session) override {
        return RunTransfer([&] {
            Place(session) = nullptr;
            if (accessMode != 0)
                throw TransferError(VISA_E_NOT_SUPPORTED, "A socket session cannot lock the instrument");
            const std::string name = Utf8(resource);
            const auto address = ParseResource(Trim(name));
            if (!address)
                throw TransferError(VISA_E_NOT_SUPPORTED,
                                    "\"" + name + "\" does not have the form TCPIP::host::port::SOCKET");
            const int timeout = openTimeout > 0 ? openTimeout : kConnectTimeout;
            *session = MakeComObject<SocketSession>(address->host, address->port, timeout).Detach();
        });
    }
};

}  // namespace

HRESULT CreateResourceManager(const IID& iid, void** object) {
    return CreateObject<ResourceManager>(iid, object);
}

}  // namespace mervon
