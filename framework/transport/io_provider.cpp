#include "framework/transport/io_provider.h"

#include <cmath>
#include <limits>

#include "framework/support/buffers.h"

namespace mervon {

namespace {

/// As the number of bytes to read: up to the end of the reply's line.
constexpr int32_t kWholeLine = std::numeric_limits<int32_t>::max();

/// Query, device-dependent, execution and command error in the standard event status register.
constexpr int64_t kStatusErrors = 0x3C;

HRESULT FailShort(int64_t written, int64_t count) {
    return Fail(E_FAIL, "The instrument took " + std::to_string(written) + " of " + std::to_string(count) +
                            " characters");
}

/// Length of the binary block at the start of `reply`, of which the end may still be missing; 1 when there is
/// none.
size_t BlockLength(std::string_view reply) {
    const size_t digits = reply.size() > 1 && reply[1] >= '1' && reply[1] <= '9' ? reply[1] - '0' : 0;
    const std::string_view length = reply.substr(std::min<size_t>(2, reply.size()), digits);
    if (digits == 0 || length.size() < digits || length.find_first_not_of("0123456789") != length.npos)
        return 1;
    return 2 + digits + static_cast<size_t>(*ParseInteger(length));
}

/// What is still to come of the block that `reply` breaks off in; nothing when the reply is complete.
std::optional<int32_t> MissingBytes(std::string_view reply) {
    size_t at = 0;
    while (at < reply.size()) {
        if (reply[at] == '\n') return std::nullopt;
        at += reply[at] == '#' ? BlockLength(reply.substr(at)) : 1;
    }
    return static_cast<int32_t>(at - reply.size());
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
    if (SUCCEEDED(hr)) hr = DoReadString(kWholeLine, reply);
    if (FAILED(hr)) {
        const PendingErrorScope reason;
        DoDeviceClear();
        return hr;
    }
    return ParseInteger(reply).value_or(0) & kStatusErrors ? E_FAIL : hr;
}

HRESULT CDriverIOProvider::MapIOError(CErrorManager& errors, HRESULT failure) {
    // What goes wrong in clearing up must not replace the reason. A hang-up does: the session tells it once.
    std::string reason = TakeErrorText();
    DoDeviceClear();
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
    return DoWriteString(text);
}

HRESULT CDriverIOProvider::ReadString(int32_t count, bool removeTerminator, std::string& reply) const {
    const HRESULT hr = DoReadString(count, reply);
    if (SUCCEEDED(hr) && removeTerminator && reply.ends_with(readTerminator_))
        reply.resize(reply.size() - readTerminator_.size());
    return hr;
}

HRESULT CDriverIOProvider::Query(std::string_view command, std::string& reply) const {
    const HRESULT hr = WriteString(command);
    return SUCCEEDED(hr) ? ReadString(kWholeLine, true, reply) : hr;
}

HRESULT CDriverIOProvider::QueryNumber(std::string_view command, int32_t& result) const {
    using Limits = std::numeric_limits<int32_t>;
    std::string reply;
    const HRESULT hr = Query(command, reply);
    if (FAILED(hr)) return hr;
    const double number = std::trunc(ParseReal(reply).value_or(0));
    if (number < Limits::min() || number > Limits::max())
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

HRESULT CDriverIOProvider::WriteSafeArray(SAFEARRAY* bytes, int32_t count) const {
    if (count == -1) count = static_cast<int32_t>(Elements<uint8_t>(bytes).size());
    int32_t written = 0;
    const HRESULT hr = DoWrite(bytes, count, &written);
    return SUCCEEDED(hr) && written < count ? FailShort(written, count) : hr;
}

HRESULT CDriverIOProvider::WriteBuffer(std::span<const uint8_t> buffer, int32_t* written) const {
    if (!written) return Fail(E_POINTER, "There is no variable for the number of bytes sent");
    *written = 0;
    const Variant bytes = ArrayOf(VT_UI1, buffer);
    const auto count = static_cast<int32_t>(buffer.size());
    const HRESULT hr = WriteSafeArray(bytes.Get().parray, count);
    if (SUCCEEDED(hr)) *written = count;
    return hr;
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
    std::string reply;
    const auto readMore = [&](int32_t count) {
        SAFEARRAY* part = nullptr;
        const HRESULT hr = DoRead(count, &part);
        const Variant owner(VT_UI1, part);
        if (FAILED(hr)) return hr;
        const auto characters = Elements<char>(part);
        reply.append(characters.begin(), characters.end());
        return characters.empty() ? Fail(E_FAIL, "The instrument's answer breaks off") : hr;
    };
    for (std::optional<int32_t> missing = 0; missing; missing = MissingBytes(reply)) {
        if (*missing > 0) SetTerminationCharacterEnabled(false);
        const HRESULT hr = readMore(*missing > 0 ? *missing : kWholeLine);
        if (*missing > 0) SetTerminationCharacterEnabled(true);
        if (FAILED(hr)) return hr;
    }
    *bytes = ArrayOf(VT_UI1, std::span<const char>(reply)).Detach().parray;
    return S_OK;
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

HRESULT CDriverIOProvider::DoReadSTB(int32_t* status) const {
    if (!status) return E_POINTER;
    int16_t value = 0;
    const HRESULT hr = Call(&Objects::message, &IMessage::ReadSTB, &value);
    *status = value;
    return hr;
}

HRESULT CDriverIOProvider::DoFormattedWriteString(std::string_view text, bool flushAndEnd) const {
    return Call(&Objects::formatted, &IFormattedIO488::WriteString, Bstr(text).Get(),
                VariantBool(flushAndEnd));
}

HRESULT CDriverIOProvider::DoFormattedWriteNumber(const VARIANT& value, VARTYPE type,
                                                  bool flushAndEnd) const {
    return Call(&Objects::formatted, &IFormattedIO488::WriteNumber, value, ElementType(type),
                VariantBool(flushAndEnd));
}

HRESULT CDriverIOProvider::DoFormattedWriteList(const VARIANT& values, VARTYPE type,
                                                std::string_view separator, bool flushAndEnd) const {
    return Call(&Objects::formatted, &IFormattedIO488::WriteList, &values, ElementType(type),
                Bstr(separator).Get(), VariantBool(flushAndEnd));
}

HRESULT CDriverIOProvider::DoFormattedWriteIEEEBlock(std::string_view command, const VARIANT& data,
                                                     bool flushAndEnd) const {
    return Call(&Objects::formatted, &IFormattedIO488::WriteIEEEBlock, Bstr(command).Get(), &data,
                VariantBool(flushAndEnd));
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
    return Call(&Objects::formatted, &IFormattedIO488::ReadIEEEBlock, ElementType(type),
                VariantBool(seekToBlock), VariantBool(flushToEnd), data);
}

}  // namespace mervon
