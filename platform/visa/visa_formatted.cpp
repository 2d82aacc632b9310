#include <atomic>
#include <limits>

#include "mervon/object.h"
#include "mervon/owned.h"
#include "mervon/text.h"
#include "mervon/visa.h"
#include "platform/visa/transfer_error.h"
#include "platform/visa/visa_classes.h"
#include "platform/visa/visa_format.h"

namespace mervon {

namespace {

void Check(HRESULT hr) {
    if (FAILED(hr)) throw TransferError(hr, TakeErrorText());
}

/// Lets reads end at the termination character, or not, for a while.
class Termination {
public:
    Termination(IMessage* session, VARIANT_BOOL enabled) : session_(session) {
        Check(session_->get_TerminationCharacterEnabled(&before_));
        Check(session_->put_TerminationCharacterEnabled(enabled));
    }
    ~Termination() { session_->put_TerminationCharacterEnabled(before_); }
    Termination(const Termination&) = delete;
    Termination& operator=(const Termination&) = delete;

private:
    IMessage* session_;
    VARIANT_BOOL before_ = VARIANT_TRUE;
};

/// Lists, numbers and blocks over any message session. It holds no data of its own: the buffers are the
/// session's.
class FormattedIO488 final : public ComObject<IFormattedIO488> {
public:
    HRESULT get_IO(IMessage** session) override {
        return RunTransfer([&] { Place(session) = ComPtr(session_).Detach(); });
    }
    HRESULT putref_IO(IMessage* session) override {
        return RunTransfer([&] {
            const auto buffers = ComPtr(session).As<IMessageBuffers>();
            if (session && !buffers)
                throw TransferError(E_NOINTERFACE, "The session has no buffers for formatted I/O");
            session_ = session;
            buffers_ = buffers;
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
        return Write(flushAndEnd, [&] { return Utf8(command) + BlockText(Place(data), bigEndian_); });
    }

    HRESULT ReadString(BSTR* text) override {
        return Exchange([&] {
            BSTR& place = Place(text);
            place = ReadReply().Detach();
        });
    }
    /// A real whatever the type, which only decides how an answer without a number reads.
    HRESULT ReadNumber(VisaElementType type, VARIANT_BOOL, VARIANT* value) override {
        return Exchange([&] {
            VARIANT& place = Place(value);
            const double none = type == VISA_ELEMENT_R8 ? NoNumber() : 0;
            place = Variant(ParseReal(ReadReply().Utf8()).value_or(none)).Detach();
        });
    }
    HRESULT ReadList(VisaElementType type, BSTR separator, VARIANT* values) override {
        return Exchange([&] {
            VARIANT& place = Place(values);
            place = ParseList(ReadReply().Utf8(), type, Utf8(separator)).Detach();
        });
    }
    HRESULT ReadIEEEBlock(VisaElementType type, VARIANT_BOOL seekToBlock, VARIANT_BOOL flushToEnd,
                          VARIANT* data) override {
        return Exchange([&] {
            VARIANT& place = Place(data);
            Variant values = ParseBlock(ReadBlock(seekToBlock), type, bigEndian_);
            if (flushToEnd) ReadReply();
            place = values.Detach();
        });
    }

    HRESULT FlushWrite(VARIANT_BOOL sendEnd) override {
        return Exchange([&] { Check(buffers_->FlushWrite(sendEnd)); });
    }
    HRESULT FlushRead() override {
        return Exchange([&] { Check(buffers_->DiscardRead()); });
    }
    HRESULT DiscardWrite() override {
        return Exchange([&] { Check(buffers_->DiscardWrite()); });
    }
    /// The session's buffers grow as they need to.
    HRESULT SetBufferSize(int32_t) override { return S_OK; }

private:
    template <class Body>
    HRESULT Exchange(Body body) {
        return RunTransfer([&] {
            if (!session_) throw TransferError(E_FAIL, "The formatted I/O has no session");
            const ExchangeLock lock(session_.Get());
            body();
        });
    }

    /// Adds to the message what `format` makes, and sends the message when this is its end.
    template <class Format>
    HRESULT Write(VARIANT_BOOL flushAndEnd, Format format) {
        return Exchange([&] {
            std::string text;
            try {
                text = format();
            } catch (const TransferError&) {
                buffers_->DiscardWrite();
                throw;
            }
            const Variant bytes(VT_UI1, ByteArray(text));
            Check(buffers_->AppendWrite(bytes.Get().parray));
            if (flushAndEnd) Check(buffers_->FlushWrite(VARIANT_TRUE));
        });
    }

    /// What is left of the reply, up to its end.
    Bstr ReadReply() {
        const Termination on(session_.Get(), VARIANT_TRUE);
        Bstr reply;
        Check(session_->ReadString(std::numeric_limits<int32_t>::max(), reply.Out()));
        return reply;
    }

    /// The data of the next block in the reply.
    std::string ReadBlock(bool seekToBlock) {
        const Termination off(session_.Get(), VARIANT_FALSE);
        if (seekToBlock) Check(buffers_->SkipToBlock());
        const std::string sign = ReadBytes(1);
        const std::string size = sign == "#" ? ReadBytes(1) : "";
        const std::string length = size >= "1" && size <= "9" ? ReadBytes(size[0] - '0') : "";
        if (length.empty() || length.find_first_not_of("0123456789") != std::string::npos)
            throw TransferError(E_FAIL, "The instrument's answer is not a binary block of definite length");
        return ReadBytes(static_cast<int32_t>(*ParseInteger(length)));
    }

    std::string ReadBytes(int32_t count) {
        SAFEARRAY* bytes = nullptr;
        Check(session_->Read(count, &bytes));
        const Variant owner(VT_UI1, bytes);
        const auto elements = Elements<char>(bytes);
        return {elements.begin(), elements.end()};
    }

    ComPtr<IMessage> session_;
    ComPtr<IMessageBuffers> buffers_;
    std::atomic<bool> bigEndian_ = true;
};

}  // namespace

HRESULT CreateFormattedIO488(const IID& iid, void** object) {
    return CreateObject<FormattedIO488>(iid, object);
}

}  // namespace mervon
