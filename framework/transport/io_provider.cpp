#include "framework/transport/io_provider.h"

#include <limits>
#include <utility>

#include "framework/support/buffers.h"
#include "platform/visa/replies.h"

namespace mervon {

namespace {

/// Query, device-dependent, execution and command error in the standard event status register.
constexpr int64_t kStatusErrors = 0x3C;

HRESULT FailShort(int64_t written, int64_t count) {
    return Fail(E_FAIL, "The instrument took " + std::to_string(written) + " of " + std::to_string(count) +
                            " characters");
}

/// Element types that the session does not know count as 16-bit integers.
VisaElementType ElementType(VARTYPE type) {
    switch (type) {
        case VT_I4:
        case VT_R4:
        case VT_R8:
        case VT_BSTR:
        case VT_VARIANT:
        case VT_UI1: return static_cast<VisaElementType>(type);
        default: return VISA_ELEMENT_I2;
    }
}

}  // namespace

// ---- Operations -------------------------------------------------------------------------------------

HRESULT CDriverIOProvider::PollInstrumentErrors(CErrorManager& errors) {
    if (!queryInstrumentStatus_) return S_OK;
    const ExchangeLock exchange(Session());
    const HRESULT hr = CheckInstrumentStatus();
    if (hr == VISA_E_CONNECTION_LOST) return errors.ReportIOError();
    return FAILED(hr) ? errors.ReportError(Message::InstrumentStatus) : hr;
}

HRESULT CDriverIOProvider::CheckInstrumentStatus() const {
    std::string reply;
    HRESULT hr = DoWriteString("*ESR?" + writeTerminator_);
    if (SUCCEEDED(hr)) hr = ReadWith(ReadTextReply, reply);
    if (FAILED(hr)) {
        const PendingErrorScope reason;
        DoDeviceClear();
        return hr;
    }
    return ParseWhole(reply).value_or(0) & kStatusErrors ? E_FAIL : hr;
}

HRESULT CDriverIOProvider::MapIOError(CErrorManager& errors, HRESULT failure) {
    // What goes wrong in clearing up must not replace the reason. A hang-up does: the session tells it once.
    std::string reason = TakeErrorText();
    DoDeviceClear();
    if (failure == E_IO_TIMEOUT) DoFormattedFlushRead();  // a site's session cannot reach that buffer
    if (queryInstrumentStatus_ && CheckInstrumentStatus() == VISA_E_CONNECTION_LOST) {  // reading clears it
        failure = VISA_E_CONNECTION_LOST;
        reason = TakeErrorText();
    }
    Fail(failure, reason);
    if (failure != E_IO_TIMEOUT) return errors.ReportIOError();
    timedOut_ = true;
    return errors.ReportIOTimeoutError();
}

HRESULT CDriverIOProvider::FailWithoutObject() const {
    return Fail(E_FAIL,
                Session() ? "This instrument connection has no registers" : "No instrument session is open");
}

// ---- Steps ------------------------------------------------------------------------------------------

HRESULT CDriverIOProvider::WriteString(std::string_view command) const {
    std::string text(command);
    if (!text.ends_with(writeTerminator_)) text += writeTerminator_;
    DoFormattedFlushRead();  // it does not see this command, and may hold the rest of an earlier reply
    return DoWriteString(text);
}

HRESULT CDriverIOProvider::ReadString(int32_t count, bool removeTerminator, std::string& reply) const {
    const HRESULT hr = DoReadString(count, reply);
    if (SUCCEEDED(hr) && removeTerminator) RemoveTerminator(reply);
    return hr;
}

void CDriverIOProvider::RemoveTerminator(std::string& reply) const {
    if (reply.ends_with(readTerminator_)) reply.resize(reply.size() - readTerminator_.size());
}

HRESULT CDriverIOProvider::Query(std::string_view command, std::string& reply) const {
    HRESULT hr = WriteString(command);
    if (SUCCEEDED(hr)) hr = ReadWith(ReadTextReply, reply);
    if (SUCCEEDED(hr)) RemoveTerminator(reply);
    return hr;
}

HRESULT CDriverIOProvider::QueryNumber(std::string_view command, int32_t& result) const {
    std::string reply;
    const HRESULT hr = Query(command, reply);
    if (FAILED(hr)) return hr;
    const int64_t number = ParseWhole(reply).value_or(0);
    if (!std::in_range<int32_t>(number))
        return Fail(E_FAIL, "The instrument's answer " + reply + " is too large for a whole number");
    result = static_cast<int32_t>(number);
    return hr;
}

HRESULT CDriverIOProvider::QueryNumber(std::string_view command, double& result) const {
    std::string reply;
    const HRESULT hr = Query(command, reply);
    if (SUCCEEDED(hr)) result = ParseReal(reply).value_or(NoNumber());
    return hr;
}

HRESULT CDriverIOProvider::WriteSafeArray(SAFEARRAY* bytes, int32_t count, int32_t& written) const {
    VARTYPE type = VT_EMPTY;
    if (SafeArrayGetDim(bytes) != 1 || FAILED(SafeArrayGetVartype(bytes, &type)) || type != VT_UI1)
        return Fail(E_INVALIDARG, "The data is not a one-dimensional array of bytes");
    const auto length = static_cast<int32_t>(Elements<uint8_t>(bytes).size());
    if (count == -1) count = length;
    if (count < 0 || count > length)
        return Fail(E_INVALIDARG, "More bytes are to be written than the data holds");
    DoFormattedFlushRead();
    const HRESULT hr = DoWrite(bytes, count, &written);
    return SUCCEEDED(hr) && written < count ? FailShort(written, count) : hr;
}

HRESULT CDriverIOProvider::WriteBuffer(std::span<const uint8_t> buffer, int32_t* written) const {
    if (!written) return Fail(E_POINTER, "There is no variable for the number of bytes sent");
    *written = 0;
    return WriteSafeArray(ArrayOf(VT_UI1, buffer).Get().parray, -1, *written);
}

HRESULT CDriverIOProvider::ReadSafeArray(SAFEARRAY** bytes, int32_t count) const {
    return bytes ? DoRead(count, bytes) : Fail(E_POINTER, "There is no variable for the bytes read");
}

HRESULT CDriverIOProvider::ReadBuffer(std::span<uint8_t> buffer, int32_t* actual) const {
    if (!actual) return Fail(E_POINTER, "There is no variable for the number of bytes read");
    *actual = 0;
    SAFEARRAY* bytes = nullptr;
    const HRESULT hr = DoRead(static_cast<int32_t>(buffer.size()), &bytes);
    const Variant owner(VT_UI1, bytes);
    return SUCCEEDED(hr) ? MoveElements(VT_UI1, owner.Get(), buffer, actual) : hr;
}

HRESULT CDriverIOProvider::ReadReply(SAFEARRAY** bytes) const {
    return bytes ? ReadWith(ReadBinaryReply, *bytes) : E_POINTER;
}

// ---- Primitives -------------------------------------------------------------------------------------

HRESULT CDriverIOProvider::DoWriteString(std::string_view text) const {
    const Bstr wide(text);
    const auto count = static_cast<int32_t>(wide.View().size());
    int32_t written = 0;
    const HRESULT hr = Call(&Objects::message, &IMessage::WriteString, wide.Get(), &written);
    return SUCCEEDED(hr) && written < count ? FailShort(written, count) : hr;
}

HRESULT CDriverIOProvider::DoReadString(int32_t count, std::string& reply) const {
    Bstr text;
    const HRESULT hr = Call(&Objects::message, &IMessage::ReadString, count, text.Out());
    if (SUCCEEDED(hr)) reply = text.Utf8();
    return hr;
}

HRESULT CDriverIOProvider::DoDeviceClear() const {
    // A site's session cannot reach that buffer. Another thread's message is left to go out whole.
    if (auto self = std::this_thread::get_id(); unfinishedBy_.compare_exchange_strong(self, {}))
        Call(&Objects::formatted, &IFormattedIO488::DiscardWrite);
    return Call(&Objects::message, &IMessage::Clear);
}

HRESULT CDriverIOProvider::DoReadSTB(int32_t* status) const {
    if (!status) return E_POINTER;
    int16_t value = 0;
    const HRESULT hr = Call(&Objects::message, &IMessage::ReadSTB, &value);
    *status = SUCCEEDED(hr) ? value : 0;
    return hr;
}

HRESULT CDriverIOProvider::DoFormattedWriteString(std::string_view text, bool flushAndEnd) const {
    return WriteFormatted(&IFormattedIO488::WriteString, flushAndEnd, Bstr(text).Get());
}

HRESULT CDriverIOProvider::DoFormattedWriteNumber(const VARIANT& value, VARTYPE type,
                                                  bool flushAndEnd) const {
    return WriteFormatted(&IFormattedIO488::WriteNumber, flushAndEnd, value, ElementType(type));
}

HRESULT CDriverIOProvider::DoFormattedWriteList(const VARIANT& values, VARTYPE type,
                                                std::string_view separator, bool flushAndEnd) const {
    return WriteFormatted(&IFormattedIO488::WriteList, flushAndEnd, &values, ElementType(type),
                          Bstr(separator).Get());
}

HRESULT CDriverIOProvider::DoFormattedWriteIEEEBlock(std::string_view command, const VARIANT& data,
                                                     bool flushAndEnd) const {
    return WriteFormatted(&IFormattedIO488::WriteIEEEBlock, flushAndEnd, Bstr(command).Get(), &data);
}

HRESULT CDriverIOProvider::DoFormattedReadString(std::string& reply) const {
    Bstr text;
    const HRESULT hr = Call(&Objects::formatted, &IFormattedIO488::ReadString, text.Out());
    if (SUCCEEDED(hr)) reply = text.Utf8();
    return hr;
}

HRESULT CDriverIOProvider::DoFormattedReadNumber(VARTYPE type, bool flushToEnd, VARIANT* value) const {
    return Call(&Objects::formatted, &IFormattedIO488::ReadNumber, ElementType(type), VariantBool(flushToEnd),
                value);
}

HRESULT CDriverIOProvider::DoFormattedReadList(VARTYPE type, std::string_view separator,
                                               VARIANT* values) const {
    return Call(&Objects::formatted, &IFormattedIO488::ReadList, ElementType(type), Bstr(separator).Get(),
                values);
}

HRESULT CDriverIOProvider::DoFormattedReadIEEEBlock(VARTYPE type, bool seekToBlock, bool flushToEnd,
                                                    VARIANT* data) const {
    const bool binary = type != VT_BSTR && type != VT_VARIANT;
    return Call(&Objects::formatted, &IFormattedIO488::ReadIEEEBlock,
                binary ? ElementType(type) : VISA_ELEMENT_I2, VariantBool(seekToBlock),
                VariantBool(flushToEnd), data);
}

}  // namespace mervon
