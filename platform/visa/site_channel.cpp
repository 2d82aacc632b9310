/*
 * Carries messages over a session that offers no channel of its own, using nothing but the calls
 * of IMessage. Use locks the exchange, runs the caller's body against the channel and tidies up
 * after it; Transmit and Receive then do the transfers inside that body. The first Receive of an
 * exchange borrows the session's termination setting and tells the inbox's scanner which
 * terminator to look for, and the end of Use gives the setting back. Settings are changed through
 * BorrowedSetting, so a thrown TransferError restores them too.
 */
#include "platform/visa/site_channel.h"

#include <algorithm>

#include "mervon/object.h"
#include "mervon/text.h"
#include "platform/visa/transfer_error.h"
#include "platform/visa/visa_format.h"

namespace mervon {

namespace {

// Success codes are handed through, because Receive has to tell S_FALSE from the others.
HRESULT Check(HRESULT hr) {
    if (FAILED(hr)) throw TransferError(hr, TakeErrorText());
    return hr;
}

/// A setting of the session that an exchange may change, and gives back as it was. A session that does not
/// tell it counts as having `usual`.
template <class Interface, class Value>
class BorrowedSetting {
public:
    BorrowedSetting(Interface* session, HRESULT (Interface::*get)(Value*), HRESULT (Interface::*put)(Value),
                    Value usual)
        : session_(session), put_(put), before_(usual) {
        (session_->*get)(&before_);
        now_ = before_;
    }
    ~BorrowedSetting() {
        const PendingErrorScope reason;
        // This can run while an exception unwinds, so a failing put is ignored and not thrown.
        if (now_ != before_) (session_->*put_)(before_);
    }
    BorrowedSetting(const BorrowedSetting&) = delete;

    Value Before() const { return before_; }
    void Set(Value value) {
        // `now_` follows only after the put has succeeded. With 2000 before, Set(500) puts 500, a
        // second Set(500) calls nothing, and the destructor puts 2000.
        if (value != now_) Check((session_->*put_)(value));
        now_ = value;
    }

private:
    Interface* const session_;
    HRESULT (Interface::*const put_)(Value);
    Value before_;
    Value now_;
};

/// Messages over a session that a site has written.
class SiteChannel final : public ComObject<IChannelOwner>, private Channel {
public:
    explicit SiteChannel(IMessage& session) : session_(&session) {
        Bstr resourceClass;
        session_->get_HardwareInterfaceType(&bus_);
        if (bus_ == VISA_INTERFACE_TCPIP) session_->get_ResourceClass(resourceClass.Out());
        signalsEnd_ = bus_ == VISA_INTERFACE_TCPIP ? EqualIgnoringCase(resourceClass.Utf8(), "INSTR")
                                                   : bus_ != VISA_INTERFACE_SERIAL;
    }

    HRESULT Use(const std::function<void(Channel&)>& body) override {
        // Declared first and so released last: the setting is restored and the inbox cleared while
        // the exchange is still locked.
        const ExchangeLock exchange(session_.Get());
        const HRESULT hr = RunTransfer([&] { body(*this); });
        // Restores the session's setting, and makes the first Receive of the next exchange learn
        // it afresh.
        termination_.reset();
        if (FAILED(hr)) {
            // After a time-out the inbox stays, so that a reply which AllOrNothing has put back
            // can be read again. After other failures its content is dropped.
            if (hr != VISA_E_TIMEOUT) inbox.Clear();
            ForgetMessage();
        }
        return hr;
    }

private:
    int Timeout() const override {
        int32_t timeout = -1;
        session_->get_Timeout(&timeout);
        return timeout;
    }
    bool SignalsEnd() const override { return signalsEnd_; }

    void BeginMessage() override { DropAnswer(); }

    void DropAnswer() override {
        while (!inbox.unread.empty()) inbox.Take();
        // Both flags have to be worked out before the inbox is cleared, as they are read from it.
        const bool timedOut = !inbox.putBack.empty();  // the Clear after a failure is its caller's
        const bool restToCome = inbox.scanner.InMessage() && !inbox.endSignalled && !timedOut;
        inbox.Clear();
        // An answer that has arrived whole needs no device clear; one that breaks off in the
        // middle does, or its tail would come in as the next answer.
        if (restToCome) Check(session_->Clear());
    }

    void Transmit(std::string_view bytes, bool end) override {
        // With the wanted value as `usual`, a session that does not tell its setting gets no put
        // at all, neither now nor on the way out.
        BorrowedSetting sendEnd(session_.Get(), &IMessage::get_SendEndEnabled, &IMessage::put_SendEndEnabled,
                                VariantBool(end));
        sendEnd.Set(VariantBool(end));
        const Variant array(VT_UI1, ByteArray(bytes));
        const auto count = static_cast<int32_t>(bytes.size());
        int32_t written = 0;
        Check(session_->Write(array.Get().parray, count, &written));
        if (written < count) throw TransferError(E_FAIL, "The instrument took only a part of the message");
    }

    Arrival Receive(std::span<char> room, Want want, std::optional<int> timeLeft) override {
        if (!termination_) LearnTermination();
        // Block data may contain the terminator as an ordinary byte, so termination is off for it.
        // Other reads stop at the terminator if the session was set so, or if nothing else could
        // show the end.
        const bool terminated = want != Want::Block && (termination_->Before() || !signalsEnd_);
        termination_->Set(VariantBool(terminated));
        std::optional<BorrowedSetting<IVisaSession, int32_t>> timeout;
        // Block reads keep the session's own time-out. The optional lives until the return, where
        // its destructor puts the old value back.
        if (timeLeft && want != Want::Block) {
            timeout.emplace(session_.Get(), &IVisaSession::get_Timeout, &IVisaSession::put_Timeout,
                            *timeLeft);
            timeout->Set(*timeLeft);
        }

        const size_t asked = Sensible(room.size(), want);
        std::string piece;
        const HRESULT hr = Check(want == Want::Text ? ReadText(asked, piece) : ReadBytes(asked, piece));
        // Has to come before the copy, which goes by the size of the piece and would run past the
        // room.
        if (piece.size() > room.size())
            throw TransferError(E_FAIL, "The session has read more than it was asked for");
        piece.copy(room.data(), piece.size());

        const bool atTerminator = terminated && piece.ends_with(inbox.scanner.terminator);
        // The end is inferred from a short read: with 1024 bytes asked for, 300 that do not stop
        // at the terminator mean the end, while a full 1024 leave it open.
        const bool end = signalsEnd_ && piece.size() < asked && !atTerminator && hr != S_FALSE;
        // An empty piece is accepted only as a bare end signal, and only when no block data is
        // still due.
        if (piece.empty() && (!end || inbox.scanner.DataLeft() > 0))
            throw TransferError(E_FAIL, "The instrument's answer breaks off");
        return {piece.size(), end};
    }

    void LearnTermination() {
        termination_.emplace(session_.Get(), &IMessage::get_TerminationCharacterEnabled,
                             &IMessage::put_TerminationCharacterEnabled, VARIANT_FALSE);
        // A line feed stands when the session ends its messages by signal alone or does not tell
        // its character.
        uint8_t terminator = '\n';
        if (termination_->Before() || !signalsEnd_) session_->get_TerminationCharacter(&terminator);
        inbox.scanner.terminator = static_cast<char>(terminator);
    }

    /// How much to ask for. Where nothing would end the read, it is no more than what is sure to come.
    size_t Sensible(size_t room, Want want) const {
        if (want == Want::Text) return room / 4;  // a character may take several bytes
        // Some sockets call themselves instruments; the termination character gives them away.
        const bool endComes = signalsEnd_ && !(bus_ == VISA_INTERFACE_TCPIP && termination_->Before());
        // With 5000 bytes of data left and room for 4096 this asks for 4096; with none left it
        // asks for a single byte, which cannot wait for more than the next one. `room` must be at
        // least 1, as std::clamp needs ordered bounds.
        return want == Want::Line || endComes ? room : std::clamp<size_t>(inbox.scanner.DataLeft(), 1, room);
    }

    HRESULT ReadText(size_t count, std::string& piece) {
        Bstr text;
        const HRESULT hr = session_->ReadString(static_cast<int32_t>(count), text.Out());
        piece = text.Utf8();
        return hr;
    }

    HRESULT ReadBytes(size_t count, std::string& piece) {
        SAFEARRAY* array = nullptr;
        const HRESULT hr = session_->Read(static_cast<int32_t>(count), &array);
        // Takes the array over before the copy below, which may throw.
        const Variant owner(VT_UI1, array);
        const auto bytes = Elements<char>(array);
        piece.assign(bytes.begin(), bytes.end());
        return hr;
    }

    const ComPtr<IMessage> session_;
    int16_t bus_ = 0;
    // Whether a message's end shows without a terminator: not on serial lines, and over TCP/IP
    // only for the class INSTR.
    bool signalsEnd_;
    /// From the first read of an exchange to its end.
    std::optional<BorrowedSetting<IMessage, VARIANT_BOOL>> termination_;
};

}  // namespace

ComPtr<IChannelOwner> ChannelOf(IMessage& session) {
    if (auto own = ComPtr(&session).As<IChannelOwner>()) return own;
    return MakeComObject<SiteChannel>(session).Get();
}

}  // namespace mervon
