/*
 * Gives clients formatted reads and writes over whichever message session they set. Writes make
 * text and add it to the channel's unsent message, which goes out with the call that ends it or
 * with FlushWrite. Reads run a parser on a new ReplyReader and store its result for the caller.
 * Both go through Exchange and so through the channel's Use, and they fail until putref_IO has set
 * a session.
 */
#include <atomic>
#include <functional>
#include <utility>

#include "mervon/object.h"
#include "mervon/owned.h"
#include "mervon/text.h"
#include "mervon/visa.h"
#include "platform/visa/reply_reader.h"
#include "platform/visa/site_channel.h"
#include "platform/visa/transfer_error.h"
#include "platform/visa/visa_classes.h"
#include "platform/visa/visa_format.h"

namespace mervon {

namespace {

/// Lists, numbers and blocks over any message session. The buffers are those of its channel.
class FormattedIO488 final : public ComObject<IFormattedIO488> {
public:
    HRESULT get_IO(IMessage** session) override {
        return RunTransfer([&] { Place(session) = ComPtr(session_).Detach(); });
    }
    HRESULT putref_IO(IMessage* session) override {
        return RunTransfer([&] {
            // Comes before `session_` is set: if no channel can be had, the throw leaves the old
            // pair in place. A null session clears both.
            channel_ = session ? ChannelOf(*session) : nullptr;
            session_ = session;
        });
    }
    HRESULT get_InstrumentBigEndian(VARIANT_BOOL* bigEndian) override {
        return RunTransfer([&] { Place(bigEndian) = VariantBool(bigEndian_); });
    }
    HRESULT put_InstrumentBigEndian(VARIANT_BOOL bigEndian) override {
        bigEndian_ = bigEndian;
        return S_OK;
    }

    HRESULT WriteString(BSTR text, VARIANT_BOOL flushAndEnd) override {
        // The text is made inside the exchange, so a value that cannot be converted fails there
        // like a transfer.
        return Write(flushAndEnd, [&] { return Utf8(text); });
    }
    HRESULT WriteNumber(VARIANT value, VisaElementType type, VARIANT_BOOL flushAndEnd) override {
        return Write(flushAndEnd, [&] { return ValueText(value, type); });
    }
    HRESULT WriteList(const VARIANT* values, VisaElementType type, BSTR separator,
                      VARIANT_BOOL flushAndEnd) override {
        return Write(flushAndEnd, [&] { return ListText(Place(values), type, Utf8(separator)); });
    }
    HRESULT WriteIEEEBlock(BSTR command, const VARIANT* data, VARIANT_BOOL flushAndEnd) override {
        // Nothing is put between the two, so the command has to bring its own space: "DATA " and 8
        // bytes of data give "DATA #18" and the bytes.
        return Write(flushAndEnd, [&] { return Utf8(command) + BlockText(Place(data), bigEndian_); });
    }

    HRESULT ReadString(BSTR* text) override {
        return Read(text, [](ReplyReader& reader) { return Bstr(reader.Text()).Detach(); });
    }
    /// A real whatever the type, which only decides how an answer without a number reads.
    HRESULT ReadNumber(VisaElementType type, VARIANT_BOOL flushToEnd, VARIANT* value) override {
        return Read(value, [&](ReplyReader& reader) {
            // Field stops behind the first separator, so reading "1.5,2.5" takes "1.5," and leaves
            // "2.5" for the next call. Text takes the whole line.
            const std::string text = flushToEnd ? reader.Text() : reader.Field();
            const double none = type == VISA_ELEMENT_R8 ? NoNumber() : 0;
            // An answer without a number is no failure here, whereas ReadList with a numeric type
            // throws for such an item.
            return Variant(ParseReal(text).value_or(none)).Detach();
        });
    }
    HRESULT ReadList(VisaElementType type, BSTR separator, VARIANT* values) override {
        return Read(values, [&](ReplyReader& reader) {
            return ParseList(reader.Text(), type, Utf8(separator)).Detach();
        });
    }
    HRESULT ReadIEEEBlock(VisaElementType type, VARIANT_BOOL seekToBlock, VARIANT_BOOL flushToEnd,
                          VARIANT* data) override {
        return Read(data, [&](ReplyReader& reader) {
            return ReadBlock(reader, type, seekToBlock, flushToEnd, bigEndian_).Detach();
        });
    }

    HRESULT FlushWrite(VARIANT_BOOL sendEnd) override {
        // The message is taken out before it is sent, so a failing send leaves nothing behind to
        // go out with the next one.
        return Exchange([&](Channel& channel) { channel.Send(std::exchange(channel.unsent, {}), sendEnd); });
    }
    HRESULT FlushRead() override {
        return Exchange([](Channel& channel) { channel.DropAnswer(); });
    }
    HRESULT DiscardWrite() override {
        return Exchange([](Channel& channel) { channel.unsent.clear(); });
    }
    /// The session's buffers grow as they need to.
    HRESULT SetBufferSize(VisaBuffer, int32_t) override { return S_OK; }

private:
    template <class Body>
    HRESULT Exchange(const Body& body) {
        // std::cref spares std::function a copy of the closure. It must therefore not be kept
        // beyond the call to Use.
        return channel_ ? channel_->Use(std::cref(body)) : Fail(E_FAIL, "The formatted I/O has no session");
    }

    /// Adds to the message what `format` makes, and sends the message when this is its end. A failure takes
    /// the whole message along.
    template <class Format>
    HRESULT Write(VARIANT_BOOL flushAndEnd, Format format) {
        return Exchange([&](Channel& channel) {
            // `unsent` is already empty while `format` runs, which is how a failure loses the
            // earlier parts too. Writing "VOLT " without the flag and then 5 with it sends "VOLT
            // 5" in one go.
            std::string message = std::exchange(channel.unsent, {});
            message += format();
            if (flushAndEnd)
                channel.Send(std::move(message), true);
            else
                channel.unsent = std::move(message);
        });
    }

    template <class Value, class Take>
    HRESULT Read(Value* value, Take take) {
        return Exchange([&](Channel& channel) {
            // Tested before anything is read, so a null pointer costs nothing of the reply.
            Value& place = Place(value);
            // The assignment comes after the whole read, so a failure leaves the caller's variable
            // untouched.
            place = ReplyReader(channel).AllOrNothing(take);
        });
    }

    // Kept for get_IO; transfers go through `channel_`, and putref_IO sets the two together.
    ComPtr<IMessage> session_;
    ComPtr<IChannelOwner> channel_;
    // Atomic because its setter and getter run outside of an exchange, perhaps while another
    // thread converts a block.
    std::atomic<bool> bigEndian_ = true;
};

}  // namespace

HRESULT CreateFormattedIO488(const IID& iid, void** object) {
    return CreateObject<FormattedIO488>(iid, object);
}

}  // namespace mervon
