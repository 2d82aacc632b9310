#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "framework/support/format.h"
#include "framework/tables/models.h"
#include "framework/transport/io_provider.h"

namespace mervon {

class CObjectModelNode;

/// The instrument texts of the members in progress on one node, the innermost on top. A member's body finds
/// its own text there.
class CInstrumentCommandManager {
public:
    void PushCommand(std::string command) { commands_.push_back(std::move(command)); }
    void ReplaceCommand(std::string command) { commands_.back() = std::move(command); }
    /// Both answer with "" when there is none.
    std::string PopCommand();
    std::string GetCurrentCommand() const { return commands_.empty() ? std::string() : commands_.back(); }

private:
    std::vector<std::string> commands_;
};

/// A node's way to the instrument. Every operation writes a trace record, works through the root's session
/// and returns what came of it: S_OK, or a failure whose text the client can already read.
///
/// After a success the instrument's status is asked for when the client wants that, except in the forms
/// "NoPoll" and after writes that stay in the buffer. Null pointers for results give E_POINTER.
class CDriverIOManager : public CInstrumentCommandManager {
public:
    explicit CDriverIOManager(CObjectModelNode& node) : node_(node) {}

    /// Makes one exchange of several operations: a query that is sent by one and read by the next, or a text
    /// that stays in the buffer until its values follow. No other thread gets in between. `DeviceClear` ends
    /// the wait of a thread that is inside: call it before you open a scope of your own.
    class ExchangeScope {
    public:
        explicit ExchangeScope(const CDriverIOManager& io) : exchange_(io.Session()) {}

    private:
        const ExchangeLock exchange_;
    };

    // ---- Commands and queries
    template <class... V>
    HRESULT InstrPrintf(std::string_view format, const V&... values) {
        return InstrPrint(Format(format, values...));
    }
    template <class... V>
    HRESULT InstrPrintfNoPoll(std::string_view format, const V&... values) {
        return InstrPrintNoPoll(Format(format, values...));
    }
    /// The same for a finished text.
    HRESULT InstrPrint(std::string_view text, int32_t timeout = kKeepTimeout) {
        return Print("InstrPrintf", "strCmd", std::string(text), timeout, true);
    }
    HRESULT InstrPrintNoPoll(std::string_view text, int32_t timeout = kKeepTimeout) {
        return Print("InstrPrintfNoPoll", "strCmd", std::string(text), timeout, false);
    }
    HRESULT InstrWrite(std::string_view command, int32_t timeout = kKeepTimeout);
    HRESULT InstrWriteNoPoll(std::string_view command, int32_t timeout = kKeepTimeout);

    /// The reply without its line feed; a failure leaves it as it was. However long it is, it comes whole:
    /// `count` is what the trace shows.
    HRESULT InstrQuery(std::string_view command, std::string* reply, int32_t count,
                       int32_t timeout = kKeepTimeout, bool poll = true);
    /// A reply without a number reads as 0.
    HRESULT InstrQuery(std::string_view command, int32_t* result, int32_t timeout = kKeepTimeout,
                       bool poll = true);
    /// A reply without a number reads as NoNumber().
    HRESULT InstrQuery(std::string_view command, double* result, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryByte(std::string_view command, uint8_t* result, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryShort(std::string_view command, int16_t* result, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryFloat(std::string_view command, float* result, int32_t timeout = kKeepTimeout);
    template <class... V>
    HRESULT InstrQueryf(std::string_view format, std::string* reply, int32_t count, const V&... values) {
        return QueryText("strCmd", Format(format, values...), reply, count, kKeepTimeout, true);
    }
    /// Numbers of 8, 16 and 32 bits and both reals.
    template <class Number, class... V>
    HRESULT InstrQueryf(std::string_view format, Number* result, const V&... values) {
        return QueryFormatted(Format(format, values...), result);
    }
    /// One of the two numbers, however it is written, and nothing else; any other reply is an unexpected
    /// response.
    HRESULT InstrQueryZeroOrOne(std::string_view command, int32_t* result);

    // ---- The same with the text of the member in progress
    HRESULT InstrPrintCommand(int32_t timeout = kKeepTimeout);
    HRESULT InstrPrintCommandNoPoll(int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryCommand(std::string* reply, int32_t count, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryCommand(int32_t* result, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryCommand(double* result, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryCommandByte(uint8_t* result, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryCommandShort(int16_t* result, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryCommandFloat(float* result, int32_t timeout = kKeepTimeout);
    HRESULT InstrQueryCommandBstr(BSTR* reply, int32_t timeout = kKeepTimeout);
    /// "1" or "0"; any other reply is an unexpected response and reads as VARIANT_FALSE.
    HRESULT InstrQueryCommandBool(VARIANT_BOOL* result, int32_t timeout = kKeepTimeout);
    /// The value whose keyword the instrument answers with; without one it is an unexpected response.
    HRESULT InstrQueryCommandEnum(const CEnumCommandTable& table, int32_t* result,
                                  int32_t timeout = kKeepTimeout);

    // ---- Plain text and bytes
    HRESULT InstrRead(SAFEARRAY** bytes, int32_t count, int32_t timeout = kKeepTimeout);
    HRESULT InstrRead(std::string* reply, int32_t count, int32_t timeout, bool removeTrailing);
    HRESULT InstrRead(std::span<uint8_t> buffer, int32_t* actualLength, int32_t timeout = kKeepTimeout);
    /// The whole reply as it came, with the line feeds and all else that a binary block in it may hold. The
    /// status is not asked for, and `count` is only what the trace shows.
    HRESULT InstrReadReply(SAFEARRAY** bytes, int32_t count, int32_t timeout = kKeepTimeout);
    /// A count of -1 writes the whole array.
    HRESULT InstrWrite(SAFEARRAY* bytes, int32_t count, int32_t timeout = kKeepTimeout);
    HRESULT InstrWriteNoPoll(SAFEARRAY* bytes, int32_t count, int32_t timeout = kKeepTimeout);
    HRESULT InstrWrite(std::span<const uint8_t> buffer, int32_t* actualLength,
                       int32_t timeout = kKeepTimeout);
    HRESULT InstrWriteNoPoll(std::span<const uint8_t> buffer, int32_t* actualLength,
                             int32_t timeout = kKeepTimeout);

    // ---- Formatted values. `type` is the VARTYPE of the elements as they are sent or read. What a write
    // without `flushAndEnd` leaves in the buffer goes out with the next one; a failure empties the buffer.
    HRESULT FormattedWriteString(std::string_view text, bool flushAndEnd, int32_t timeout = kKeepTimeout);
    HRESULT FormattedWriteNumber(const VARIANT& value, VARTYPE type, bool flushAndEnd,
                                 int32_t timeout = kKeepTimeout);
    HRESULT FormattedWriteList(const VARIANT& values, VARTYPE type, std::string_view separator,
                               bool flushAndEnd, int32_t timeout = kKeepTimeout);
    HRESULT FormattedWriteList(SAFEARRAY* values, VARTYPE type, std::string_view separator, bool flushAndEnd,
                               int32_t timeout = kKeepTimeout);
    HRESULT FormattedWriteIEEEBlock(std::string_view command, const VARIANT& data, bool flushAndEnd,
                                    int32_t timeout = kKeepTimeout);
    HRESULT FormattedWriteIEEEBlock(std::string_view command, SAFEARRAY* data, bool flushAndEnd,
                                    int32_t timeout = kKeepTimeout);

    HRESULT FormattedReadString(std::string* reply, int32_t timeout = kKeepTimeout);
    HRESULT FormattedReadString(BSTR* reply, int32_t timeout = kKeepTimeout);
    HRESULT FormattedReadNumber(VARTYPE type, VARIANT* value, bool flushToEnd,
                                int32_t timeout = kKeepTimeout);
    HRESULT FormattedReadList(VARTYPE type, std::string_view separator, SAFEARRAY** values,
                              int32_t timeout = kKeepTimeout);
    HRESULT FormattedReadList(VARTYPE type, std::string_view separator, VARIANT* values,
                              int32_t timeout = kKeepTimeout);
    /// `poll` counts only together with `flushToEnd`.
    HRESULT FormattedReadIEEEBlock(VARTYPE type, SAFEARRAY** data, bool seekToBlock, bool flushToEnd,
                                   int32_t timeout = kKeepTimeout, bool poll = true);
    HRESULT FormattedReadIEEEBlock(VARTYPE type, VARIANT* data, bool seekToBlock, bool flushToEnd,
                                   int32_t timeout = kKeepTimeout, bool poll = true);

    // The same for plain numbers and buffers: uint8_t, int32_t and double; blocks are also written from
    // int16_t, lists are also read into BSTR, which the caller frees. A reply that is longer than the buffer
    // fails, with its length in `actualLength`.
    template <class T>
    HRESULT FormattedWriteNumber(T value, bool flushAndEnd, int32_t timeout = kKeepTimeout);
    template <class T>
    HRESULT FormattedWriteList(std::span<const T> values, std::string_view separator, bool flushAndEnd,
                               int32_t timeout = kKeepTimeout);
    template <class T>
    HRESULT FormattedWriteIEEEBlock(std::string_view command, std::span<const T> values, bool flushAndEnd,
                                    int32_t timeout = kKeepTimeout);
    template <class T>
    HRESULT FormattedReadNumber(T* value, bool flushToEnd, int32_t timeout = kKeepTimeout);
    template <class T>
    HRESULT FormattedReadList(std::span<T> values, int32_t* actualLength, std::string_view separator,
                              int32_t timeout = kKeepTimeout);
    template <class T>
    HRESULT FormattedReadIEEEBlock(std::span<T> values, int32_t* actualLength, bool seekToBlock,
                                   bool flushToEnd, int32_t timeout = kKeepTimeout);

    HRESULT FormattedFlushWrite(bool sendEnd, int32_t timeout = kKeepTimeout);
    HRESULT FormattedFlushRead(int32_t timeout = kKeepTimeout);
    HRESULT FormattedSetBufferSize(int32_t mask, int32_t size);

    // ---- The session
    HRESULT PollInstrumentErrors();
    /// Ends every transfer in progress, on whatever thread it waits.
    HRESULT DeviceClear();
    HRESULT ReadSTB(int32_t* status);
    HRESULT SetIOTimeout(int32_t timeout);
    HRESULT GetIOTimeout(int32_t* timeout);
    /// Whether the last failure was a time-out.
    HRESULT IsTimeout(bool* timedOut);
    HRESULT GetVisaInterfaceType(int32_t* type);
    HRESULT SetSendEndEnabled(bool enable);
    HRESULT GetSendEndEnabled(bool* enabled);
    HRESULT SetTerminationCharacter(uint8_t character);
    HRESULT GetTerminationCharacter(uint8_t* character);
    HRESULT SetTerminationCharacterEnabled(bool enable);
    HRESULT GetTerminationCharacterEnabled(bool* enabled);

    // ---- Registers, of instruments that have them
    HRESULT RegisterIn8(uint16_t space, uint32_t offset, uint8_t* value);
    HRESULT RegisterIn16(uint16_t space, uint32_t offset, uint16_t* value);
    HRESULT RegisterIn32(uint16_t space, uint32_t offset, uint32_t* value);
    HRESULT RegisterOut8(uint16_t space, uint32_t offset, uint8_t value);
    HRESULT RegisterOut16(uint16_t space, uint32_t offset, uint16_t value);
    HRESULT RegisterOut32(uint16_t space, uint32_t offset, uint32_t value);
    HRESULT RegisterMoveIn8(uint16_t space, uint32_t offset, std::span<uint8_t> buffer);
    HRESULT RegisterMoveIn16(uint16_t space, uint32_t offset, std::span<uint16_t> buffer);
    HRESULT RegisterMoveIn32(uint16_t space, uint32_t offset, std::span<uint32_t> buffer);
    HRESULT RegisterMoveOut8(uint16_t space, uint32_t offset, std::span<const uint8_t> buffer);
    HRESULT RegisterMoveOut16(uint16_t space, uint32_t offset, std::span<const uint16_t> buffer);
    HRESULT RegisterMoveOut32(uint16_t space, uint32_t offset, std::span<const uint32_t> buffer);

private:
    ComPtr<IVisaSession> Session() const;

    HRESULT Print(std::string_view method, std::string_view textName, const std::string& text,
                  int32_t timeout, bool poll);
    HRESULT QueryText(std::string_view textName, std::string_view command, std::string* reply, int32_t count,
                      int32_t timeout, bool poll);
    template <class Number>
    HRESULT QueryFormatted(const std::string& command, Number* result);
    /// Hands the reply, without the blanks around it, to `convert`, which tells whether it expected that.
    template <class Convert>
    HRESULT QueryKeyword(int32_t timeout, const Convert& convert);

    CObjectModelNode& node_;
};

}  // namespace mervon
