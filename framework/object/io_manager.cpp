/*
 * Runs the I/O manager's plain commands, queries, byte transfers and session settings. An
 * operation that exchanges data wraps a provider call in a closure and gives it to Transfer, which
 * records it, checks the node, locks the exchange, enters the mode and runs the step; settings
 * need only Traced. Numbers narrower than int32_t or double pass through Narrow. The
 * InstrQueryCommand and InstrPrintCommand methods take their text from GetCurrentCommand at the
 * moment of the call, so the command must be complete by then.
 */
#include "framework/object/io_manager.h"

#include "framework/object/io_call.h"

namespace mervon {

namespace {

// Appears in the trace as the desired length. InstrQueryCommand does not pass its count on to the
// provider, so replies are not cut to 1024 characters here.
constexpr int32_t kTextLength = 1024;

HRESULT WriteCommand(CObjectModelNode& node, std::string_view method, bool poll, std::string_view command,
                     int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteString(command); };
    return Transfer(node, method, timeout, poll, write, In("strCommand", command), In("lTimeout", timeout));
}

HRESULT WriteBytes(CObjectModelNode& node, std::string_view method, bool poll, SAFEARRAY* bytes,
                   int32_t count, int32_t timeout) {
    // The provider reports how many bytes went out, but the callers of this function have no place
    // for the number, so it is dropped.
    int32_t written = 0;
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteSafeArray(bytes, count, written); };
    return Transfer(node, method, timeout, poll, write, In("psa", bytes), In("cbDesired", count),
                    In("lTimeout", timeout));
}

// ---- Numbers ----------------------------------------------------------------------------------------

template <class Number>
using Wide = std::conditional_t<std::is_floating_point_v<Number>, double, int32_t>;

/// Runs a query for a number that may be narrower than what is read: it gets the low bits or the nearest
/// real, and 0 when nothing came.
template <class Number, class Query>
HRESULT Narrow(Number* result, const Query& query) {
    if (!result) return E_POINTER;
    if constexpr (std::is_same_v<Number, Wide<Number>>) {
        return query(result);
    } else {
        // Starts at 0 for a query that fails before it writes. The cast then keeps the low bits:
        // 300 gives 44 as uint8_t, and 70000 gives 4464 as int16_t; neither is reported as an
        // error.
        Wide<Number> wide = 0;
        const HRESULT hr = query(&wide);
        *result = static_cast<Number>(wide);
        return hr;
    }
}

template <class Number>
constexpr std::string_view ResultName() {
    // Picks the name under which the trace shows the result, from the type that the caller asked
    // for; a type that is neither listed nor float counts as double.
    if (std::is_same_v<Number, uint8_t>) return "pbResult";
    if (std::is_same_v<Number, int16_t>) return "psResult";
    if (std::is_same_v<Number, int32_t>) return "plResult";
    return std::is_same_v<Number, float> ? "pfResult" : "pdResult";
}

template <class Number, class... Records>
HRESULT QueryNumber(CObjectModelNode& node, std::string_view method, std::string_view command, Number* result,
                    int32_t timeout, bool poll, const Records&... records) {
    if (!result) return E_POINTER;
    const auto query = [&](const CDriverIOProvider& io) {
        // auto* lets one closure serve both widths: Narrow hands it an int32_t* or a double*, and
        // that selects the provider's QueryNumber overload.
        return Narrow(result, [&](auto* wide) { return io.QueryNumber(command, *wide); });
    };
    // The Out record refers to the caller's own variable, not to the wide one inside Narrow.
    return Transfer(node, method, timeout, poll, query, records..., Out(ResultName<Number>(), result));
}

}  // namespace

std::string CInstrumentCommandManager::PopCommand() {
    // back() on an empty vector is undefined, so a call with nothing left to pop gets an empty
    // string instead.
    if (commands_.empty()) return {};
    std::string command = std::move(commands_.back());  // a copy could throw, and a destructor calls this
    // The move took only the text out of the element; the element has to go too, so that the
    // command entered before it is the last one again.
    commands_.pop_back();
    return command;
}

ComPtr<IVisaSession> CDriverIOManager::Session() const {
    return node_.Root().Provider().Session();
}

// ---- Commands and queries ---------------------------------------------------------------------------

HRESULT CDriverIOManager::Print(std::string_view method, std::string_view textName, const std::string& text,
                                int32_t timeout, bool poll) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteString(text); };
    return Transfer(node_, method, timeout, poll, write, In(textName, text));
}

HRESULT CDriverIOManager::InstrWrite(std::string_view command, int32_t timeout) {
    // Besides the recorded name, the flag is the whole difference from InstrWriteNoPoll: true asks
    // Run for the poll after the command.
    return WriteCommand(node_, "InstrWrite", true, command, timeout);
}

HRESULT CDriverIOManager::InstrWriteNoPoll(std::string_view command, int32_t timeout) {
    return WriteCommand(node_, "InstrWriteNoPoll", false, command, timeout);
}

/// Readers of trace files know the text queries as "InstrPrintf".
HRESULT CDriverIOManager::QueryText(std::string_view textName, std::string_view command, std::string* reply,
                                    int32_t count, int32_t timeout, bool poll) {
    if (!reply) return E_POINTER;
    const auto query = [&](const CDriverIOProvider& io) { return io.Query(command, *reply); };
    // count is recorded but not passed to Query, so it does not limit the reply here.
    return Transfer(node_, "InstrPrintf", timeout, poll, query, In(textName, command),
                    In("cchDesired", count), Out("&bstrResult", reply));
}

HRESULT CDriverIOManager::InstrQuery(std::string_view command, std::string* reply, int32_t count,
                                     int32_t timeout, bool poll) {
    return QueryText("strCommand", command, reply, count, timeout, poll);
}

HRESULT CDriverIOManager::InstrQuery(std::string_view command, int32_t* result, int32_t timeout, bool poll) {
    return QueryNumber(node_, "InstrQuery", command, result, timeout, poll, In("strCommand", command));
}

HRESULT CDriverIOManager::InstrQuery(std::string_view command, double* result, int32_t timeout) {
    return QueryNumber(node_, "InstrQuery", command, result, timeout, true, In("strCommand", command));
}

HRESULT CDriverIOManager::InstrQueryByte(std::string_view command, uint8_t* result, int32_t timeout) {
    // Goes through the int32_t overload, so the trace holds an InstrQuery with the wide number.
    // The pointer type in the closure's parameter is what selects that overload.
    return Narrow(result, [&](int32_t* wide) { return InstrQuery(command, wide, timeout); });
}

HRESULT CDriverIOManager::InstrQueryShort(std::string_view command, int16_t* result, int32_t timeout) {
    return Narrow(result, [&](int32_t* wide) { return InstrQuery(command, wide, timeout); });
}

HRESULT CDriverIOManager::InstrQueryFloat(std::string_view command, float* result, int32_t timeout) {
    return Narrow(result, [&](double* wide) { return InstrQuery(command, wide, timeout); });
}

template <class Number>
HRESULT CDriverIOManager::QueryFormatted(const std::string& command, Number* result) {
    // Here Narrow runs inside the step, so there is one record, and it refers to the narrow
    // result, unlike in InstrQueryByte and its neighbours.
    return QueryNumber(node_, "InstrQueryf", command, result, kKeepTimeout, true, In("strCmd", command));
}

// Other source files can link only to these five types, since the template's body is here.
// ResultName has a name for the same five.
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, uint8_t*);
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, int16_t*);
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, int32_t*);
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, float*);
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, double*);

HRESULT CDriverIOManager::InstrQueryZeroOrOne(std::string_view command, int32_t* result) {
    if (!result) return E_POINTER;
    // Declared outside the closure because the check after Transfer still needs it. It stays empty
    // if the step does not run.
    std::optional<double> number;
    const auto query = [&](const CDriverIOProvider& io) {
        std::string reply;
        const HRESULT hr = io.Query(command, reply);
        number = ParseRealAlone(reply);
        *result = number == 1;
        return hr;
    };
    const HRESULT hr = Transfer(node_, "InstrQueryf", kKeepTimeout, true, query, In("strCmd", command),
                                Out("plResult", result));
    // Tells a real 0 from the 0 that was stored for other replies. Reply 1 compares 1 with 1 and
    // reply 0 compares 0 with 0, so both are accepted; 2 is compared with 0, and an empty number
    // equals nothing, so both become UnexpectedResponse. A transfer that failed keeps its own
    // error.
    return FAILED(hr) || number == *result ? hr : node_.Errors().ReportError(Message::UnexpectedResponse);
}

// ---- The text of the member in progress -------------------------------------------------------------

HRESULT CDriverIOManager::InstrPrintCommand(int32_t timeout) {
    return Print("InstrPrintCommand", "strCommand", GetCurrentCommand(), timeout, true);
}

HRESULT CDriverIOManager::InstrPrintCommandNoPoll(int32_t timeout) {
    return Print("InstrPrintCommandNoPoll", "strCommand", GetCurrentCommand(), timeout, false);
}

HRESULT CDriverIOManager::InstrQueryCommand(std::string* reply, int32_t count, int32_t timeout) {
    if (!reply) return E_POINTER;
    // Taken once, before Transfer enters the mode, so what is sent and what is recorded are the
    // same text.
    const std::string command = GetCurrentCommand();
    const auto query = [&](const CDriverIOProvider& io) { return io.Query(command, *reply); };
    return Transfer(node_, "InstrQueryCommand", timeout, true, query, In("strCommand", command),
                    In("cchDesired", count), In("lTimeout", timeout));
}

HRESULT CDriverIOManager::InstrQueryCommand(int32_t* result, int32_t timeout) {
    const std::string command = GetCurrentCommand();
    return QueryNumber(node_, "InstrQueryCommand", command, result, timeout, true, In("strCommand", command),
                       In("lTimeout", timeout));
}

HRESULT CDriverIOManager::InstrQueryCommand(double* result, int32_t timeout) {
    const std::string command = GetCurrentCommand();
    return QueryNumber(node_, "InstrQueryCommand", command, result, timeout, true, In("strCommand", command),
                       In("lTimeout", timeout));
}

HRESULT CDriverIOManager::InstrQueryCommandByte(uint8_t* result, int32_t timeout) {
    return Narrow(result, [&](int32_t* wide) { return InstrQueryCommand(wide, timeout); });
}

HRESULT CDriverIOManager::InstrQueryCommandShort(int16_t* result, int32_t timeout) {
    return Narrow(result, [&](int32_t* wide) { return InstrQueryCommand(wide, timeout); });
}

HRESULT CDriverIOManager::InstrQueryCommandFloat(float* result, int32_t timeout) {
    return Narrow(result, [&](double* wide) { return InstrQueryCommand(wide, timeout); });
}

HRESULT CDriverIOManager::InstrQueryCommandBstr(BSTR* reply, int32_t timeout) {
    if (!reply) return E_POINTER;
    std::string text;
    // *reply is overwritten whatever hr says, with the text that did arrive, so the caller has to
    // free it after a failed query too.
    const HRESULT hr = InstrQueryCommand(&text, kTextLength, timeout);
    *reply = Bstr(text).Detach();
    return hr;
}

template <class Convert>
HRESULT CDriverIOManager::QueryKeyword(int32_t timeout, const Convert& convert) {
    std::string reply;
    const HRESULT hr = InstrQueryCommand(&reply, kTextLength, timeout);
    // convert sees only the reply of a transfer that succeeded; a failed one keeps its own HRESULT
    // instead of UnexpectedResponse.
    if (FAILED(hr)) return hr;
    // Trimming comes first because the converters compare the whole text. They get a view into the
    // local reply and must not keep it; false from them means that the text was not understood.
    return convert(Trim(reply)) ? hr : node_.Errors().ReportError(Message::UnexpectedResponse);
}

HRESULT CDriverIOManager::InstrQueryCommandBool(VARIANT_BOOL* result, int32_t timeout) {
    if (!result) return E_POINTER;
    *result = VARIANT_FALSE;
    const auto convert = [&](std::string_view reply) {
        // VARIANT_FALSE is already in place, so only 1 has to be stored. The return value says
        // whether the reply was known: 0 is accepted, while ON becomes UnexpectedResponse and
        // leaves VARIANT_FALSE.
        if (reply == "1") *result = VARIANT_TRUE;
        return reply == "1" || reply == "0";
    };
    // Traced and not Transfer: QueryKeyword calls InstrQueryCommand, which makes the transfer
    // itself, with its own record inside this one. Transfer here would enter the mode a second
    // time.
    return Traced(
        node_, "InstrQueryCommandBool", [&](auto&) { return QueryKeyword(timeout, convert); },
        In("lTimeout", timeout), Out("plResult", result));
}

HRESULT CDriverIOManager::InstrQueryCommandEnum(const CEnumCommandTable& table, int32_t* result,
                                                int32_t timeout) {
    if (!result) return E_POINTER;
    const auto convert = [&](std::string_view reply) {
        // A pointer can tell a keyword whose value is 0 from one that is not in the table. The
        // family is asked for after the reply has come; an unknown keyword leaves *result as it
        // was.
        const int32_t* value = table.LookupEnumValue(node_.CurrentFamily(), reply);
        if (value) *result = *value;
        return value != nullptr;
    };
    return Traced(
        node_, "InstrQueryCommandEnum", [&](auto&) { return QueryKeyword(timeout, convert); },
        Out("peResult", result), In("lTimeout", timeout));
}

// ---- Plain text and bytes ---------------------------------------------------------------------------

HRESULT CDriverIOManager::InstrRead(SAFEARRAY** bytes, int32_t count, int32_t timeout) {
    const auto read = [&](const CDriverIOProvider& io) { return io.ReadSafeArray(bytes, count); };
    return Transfer(node_, "InstrRead", timeout, true, read, In("cbDesired", count), In("lTimeout", timeout),
                    Out("ppsa", bytes));
}

HRESULT CDriverIOManager::InstrRead(std::string* reply, int32_t count, int32_t timeout, bool removeTrailing) {
    if (!reply) return E_POINTER;
    const auto read = [&](const CDriverIOProvider& io) {
        return io.ReadString(count, removeTrailing, *reply);
    };
    return Transfer(node_, "InstrRead", timeout, true, read, In("cchDesired", count), In("lTimeout", timeout),
                    In("bRemoveTrailing", removeTrailing), Out("&bstrResult", reply));
}

HRESULT CDriverIOManager::InstrRead(std::span<uint8_t> buffer, int32_t* actualLength, int32_t timeout) {
    const auto read = [&](const CDriverIOProvider& io) { return io.ReadBuffer(buffer, actualLength); };
    return Transfer(node_, "InstrRead", timeout, true, read, In("cbDesired", Length(buffer)),
                    Out("plActualLength", actualLength), In("lTimeout", timeout), Out("pBuf", buffer.data()));
}

HRESULT CDriverIOManager::InstrReadReply(SAFEARRAY** bytes, int32_t count, int32_t timeout) {
    const auto read = [&](const CDriverIOProvider& io) { return io.ReadReply(bytes); };
    // Recorded as InstrRead but run without a poll. count appears only in the trace, as ReadReply
    // is given no length.
    return Transfer(node_, "InstrRead", timeout, false, read, In("cbDesired", count), In("lTimeout", timeout),
                    Out("ppsa", bytes));
}

HRESULT CDriverIOManager::InstrWrite(SAFEARRAY* bytes, int32_t count, int32_t timeout) {
    return WriteBytes(node_, "InstrWrite", true, bytes, count, timeout);
}

HRESULT CDriverIOManager::InstrWriteNoPoll(SAFEARRAY* bytes, int32_t count, int32_t timeout) {
    return WriteBytes(node_, "InstrWriteNoPoll", false, bytes, count, timeout);
}

HRESULT CDriverIOManager::InstrWrite(std::span<const uint8_t> buffer, int32_t* actualLength,
                                     int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteBuffer(buffer, actualLength); };
    return Transfer(node_, "InstrWrite", timeout, true, write, In("cbDesired", Length(buffer)),
                    In("lTimeout", timeout), Out("pcbActual", actualLength), InArray("pBuf", buffer));
}

HRESULT CDriverIOManager::InstrWriteNoPoll(std::span<const uint8_t> buffer, int32_t* actualLength,
                                           int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteBuffer(buffer, actualLength); };
    return Transfer(node_, "InstrWriteNoPoll", timeout, false, write, InArray("pBuf", buffer),
                    In("cbDesired", Length(buffer)), In("lTimeout", timeout), Out("pcbActual", actualLength));
}

// ---- The session ------------------------------------------------------------------------------------

HRESULT CDriverIOManager::PollInstrumentErrors() {
    // Asks for the errors on demand, for example after the NoPoll writes, which leave that
    // question out.
    return Traced(node_, "PollInstrumentErrors",
                  [&](auto& io) { return io.PollInstrumentErrors(node_.Errors()); });
}

HRESULT CDriverIOManager::DeviceClear() {
    // Like the settings that follow, this uses Traced alone: it applies no time-out of its own,
    // takes no exchange lock here and enters no mode.
    return Traced(node_, "DeviceClear", [](auto& io) { return io.DoDeviceClear(); });
}

HRESULT CDriverIOManager::ReadSTB(int32_t* status) {
    return Traced(node_, "ReadSTB", [&](auto& io) { return io.DoReadSTB(status); });
}

HRESULT CDriverIOManager::SetIOTimeout(int32_t timeout) {
    return Traced(
        node_, "SetIOTimeout", [&](auto& io) { return io.DoSetIOTimeout(timeout); }, In("lTimeout", timeout));
}

HRESULT CDriverIOManager::GetIOTimeout(int32_t* timeout) {
    if (!timeout) return E_POINTER;
    return Traced(
        node_, "GetIOTimeout", [&](auto& io) { return io.DoGetIOTimeout(timeout); },
        Out("plTimeout", timeout));
}

HRESULT CDriverIOManager::IsTimeout(bool* timedOut) {
    if (!timedOut) return E_POINTER;
    // S_OK comes with either answer, so the caller has to look at *timedOut. If the node is not
    // attached, this closure does not run and *timedOut is not written.
    const auto ask = [&](const CDriverIOProvider& io) {
        *timedOut = io.IsTimeout();
        return S_OK;
    };
    return Traced(node_, "IsTimeout", ask, Out("pbTimeout", timedOut));
}

HRESULT CDriverIOManager::GetVisaInterfaceType(int32_t* type) {
    if (!type) return E_POINTER;
    return Traced(
        node_, "GetVisaInterfaceType", [&](auto& io) { return io.GetVisaInterfaceType(type); },
        Out("peIntfType", type));
}

HRESULT CDriverIOManager::SetSendEndEnabled(bool enable) {
    return Traced(
        node_, "SetSendEndEnabled", [&](auto& io) { return io.SetSendEndEnabled(enable); },
        In("bEnable", enable));
}

HRESULT CDriverIOManager::GetSendEndEnabled(bool* enabled) {
    if (!enabled) return E_POINTER;
    return Traced(
        node_, "GetSendEndEnabled", [&](auto& io) { return io.GetSendEndEnabled(enabled); },
        Out("pbEnable", enabled));
}

HRESULT CDriverIOManager::SetTerminationCharacter(uint8_t character) {
    // Passes on the character alone; whether it is used is a separate setting, made by
    // SetTerminationCharacterEnabled.
    return Traced(
        node_, "SetTerminationCharacter", [&](auto& io) { return io.SetTerminationCharacter(character); },
        In("val", character));
}

HRESULT CDriverIOManager::GetTerminationCharacter(uint8_t* character) {
    if (!character) return E_POINTER;
    return Traced(
        node_, "GetTerminationCharacter", [&](auto& io) { return io.GetTerminationCharacter(character); },
        Out("pVal", character));
}

HRESULT CDriverIOManager::SetTerminationCharacterEnabled(bool enable) {
    return Traced(
        node_, "SetTerminationCharacterEnabled",
        [&](auto& io) { return io.SetTerminationCharacterEnabled(enable); }, In("bEnable", enable));
}

HRESULT CDriverIOManager::GetTerminationCharacterEnabled(bool* enabled) {
    // A null pointer is refused before Traced and so leaves no record. On an unattached node
    // *enabled is not written, so the HRESULT has to be checked before the value is used.
    if (!enabled) return E_POINTER;
    return Traced(
        node_, "GetTerminationCharacterEnabled",
        [&](auto& io) { return io.GetTerminationCharacterEnabled(enabled); }, Out("pbEnable", enabled));
}

}  // namespace mervon
