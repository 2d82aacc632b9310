#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "mervon/error.h"
#include "mervon/object.h"
#include "mervon/visa.h"
#include "platform/visa/message_channel.h"
#include "platform/visa/right_of_way.h"

namespace mervon {

/// The instrument session over a TCP socket.
class SocketSession final
    : public ComObject<IMessage, IVisaSession, IReconnecting, IRightOfWay, IChannelOwner> {
public:
    SocketSession(std::string host, std::string port, int connectTimeout)
        : channel_(std::move(host), std::move(port), connectTimeout) {}

    HRESULT get_Timeout(int32_t* milliseconds) override;
    HRESULT put_Timeout(int32_t milliseconds) override;
    HRESULT get_HardwareInterfaceType(int16_t* type) override;
    HRESULT get_ResourceClass(BSTR* name) override;
    HRESULT Close() override;
    HRESULT LockExchange() override;
    HRESULT SeizeExchange() override;
    HRESULT UnlockExchange() override;

    HRESULT Read(int32_t count, SAFEARRAY** bytes) override;
    HRESULT ReadString(int32_t count, BSTR* text) override;
    HRESULT Write(SAFEARRAY* bytes, int32_t count, int32_t* written) override;
    HRESULT WriteString(BSTR text, int32_t* written) override;
    HRESULT Clear() override;
    HRESULT ReadSTB(int16_t* status) override;
    HRESULT get_TerminationCharacter(uint8_t* character) override;
    HRESULT put_TerminationCharacter(uint8_t character) override;
    HRESULT get_TerminationCharacterEnabled(VARIANT_BOOL* enabled) override;
    HRESULT put_TerminationCharacterEnabled(VARIANT_BOOL enabled) override;
    HRESULT get_SendEndEnabled(VARIANT_BOOL* enabled) override;
    HRESULT put_SendEndEnabled(VARIANT_BOOL enabled) override;

    HRESULT get_HangUps(uint32_t* count) override;
    HRESULT Use(const std::function<void(Channel&)>& body) override;

private:
    /// Runs a member's body as the only one that uses the channel.
    template <class Body>
    HRESULT Exchange(Body body);
    std::string Receive(int32_t count);
    void Interrupt();
    void Settle();

    std::recursive_timed_mutex exchange_;
    int locks_ = 0;                 ///< that the holder of the exchange has yet to unlock
    std::atomic<int> seizers_ = 0;  ///< threads that wait for it with the right of way
    std::atomic<bool> closed_ = false;
    MessageChannel channel_;
    bool terminatorEnabled_ = true;
    bool sendEnd_ = true;
};

}  // namespace mervon
