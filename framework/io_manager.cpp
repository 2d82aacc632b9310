/*
 * Carries out the instrument traffic of a node in the object model: commands and queries, raw
 * bytes, formatted values, binary blocks and registers. An operation is a small lambda over the
 * provider of the node's root. Transfer, ReadValue and AccessRegister pass it through the
 * provider's Run or RunRegister together with the node's error reporter; Traced, which lies
 * beneath them all, records the call and finds the root. A stack of command texts feeds the
 * members with "Command" in their names, which read the current text and leave it in place.
 */
#include "framework/io_manager.h"

#include <cstring>

#include "framework/buffers.h"
#include "framework/method_trace.h"
#include "framework/node.h"
#include "framework/root.h"
#include "framework/visa_provider.h"

namespace mervon {

namespace {

// The count passed along for replies that become a BSTR, a truth value or a keyword; the callers
// of those members cannot choose one.
constexpr int32_t kTextLength = 1024;

// ---- How every operation runs -----------------------------------------------------------------------

// Trace parameters, made only when the call is recorded.

template <class T>
auto In(std::string_view name, const T& value) {
    // Holds the value by reference. A temporary such as Length(buffer) lives until the end of the
    // full expression that contains the call, so a record must be built right in the argument
    // list; one kept in a variable could refer to a dead object.
    return [name, &value] { return TraceParamIn(name, value); };
}

// Keeps the pointer and not the value, so the variable is looked at when the record is made. What
// the operation has stored by then is what the trace can show.
template <class T>
auto Out(std::string_view name, T* variable) {
    return [name, variable] { return TraceParamOut(name, variable); };
}

// Counts elements and not bytes: four uint32_t give 4, not 16. The cast holds up to 2147483647
// elements.
template <class T>
int32_t Length(std::span<T> values) {
    return static_cast<int32_t>(values.size());
}

// The span is copied into the lambda but its elements are not, so the caller's array has to stay
// in place while the call runs.
template <class T>
auto InArray(std::string_view name, std::span<const T> values) {
    return [name, values] { return TraceParamInArray(name, values.data(), Length(values)); };
}

// Covers the whole room of the buffer and not just the elements that were read; where a count
// exists, it is recorded as a parameter of its own.
template <class T>
auto OutArray(std::string_view name, std::span<T> values) {
    return [name, values] { return TraceParamOut(name, values.data(), Length(values)); };
}

/// Records the call and hands `operation` the provider of the node's root.
template <class Operation, class... Records>
HRESULT Traced(CObjectModelNode& node, std::string_view method, const Operation& operation,
               const Records&... records) {
    // Made before the root is looked up and destroyed after the operation has returned, so it
    // spans the operation and also covers a call that finds no root. The records are expanded
    // inside the lambda, which spares their cost until the trace asks for them.
    const CMethodTrace trace(node.Trace(), "CDriverIOManager", method,
                             [&] { return TraceParamRecords{records()...}; });
    // Without a root there is no provider: the operation is not run, and outputs that the caller
    // has not preset stay as they were.
    CObjectModelRootNodeBase* root = node.Root();
    return root ? operation(root->Provider()) : E_FAIL;
}

// The common way to the instrument. Run gets the timeout, the poll flag and the step, and calls
// the step itself. Whatever the step writes through its captures therefore stays written even if
// Run ends in a failure afterwards.
template <class Step, class... Records>
HRESULT Transfer(CObjectModelNode& node, std::string_view method, int32_t timeout, bool poll,
                 const Step& step, const Records&... records) {
    const auto run = [&](CDriverIOProvider& io) {
        return io.Run(node.Errors(), timeout, poll, [&] { return step(io); });
    };
    return Traced(node, method, run, records...);
}

// ---- Numbers ----------------------------------------------------------------------------------------

template <class Number>
using Wide = std::conditional_t<std::is_floating_point_v<Number>, double, int32_t>;

/// Runs a query for a number that may be narrower than what is read: it gets the low bits or the nearest
/// real, and 0 when nothing came.
template <class Number, class Query>
HRESULT Narrow(Number* result, const Query& query) {
    if (!result) return E_POINTER;
    // For int32_t and double the query writes straight into the caller's variable. No zero is put
    // there first, so what a failed query leaves behind is up to the query.
    if constexpr (std::is_same_v<Number, Wide<Number>>) {
        return query(result);
    } else {
        // A reply of 300 for a uint8_t becomes 44, since 0x12C keeps 0x2C, and -1 becomes 255. The
        // cast is made whatever hr says.
        Wide<Number> wide = 0;
        const HRESULT hr = query(&wide);
        *result = static_cast<Number>(wide);
        return hr;
    }
}

// Only a label for the trace. A type that is not listed, and not just double, ends up as
// "pdResult", so a new number type needs a line here.
template <class Number>
constexpr std::string_view ResultName() {
    if (std::is_same_v<Number, uint8_t>) return "pbResult";
    if (std::is_same_v<Number, int16_t>) return "psResult";
    if (std::is_same_v<Number, int32_t>) return "plResult";
    return std::is_same_v<Number, float> ? "pfResult" : "pdResult";
}

// Narrows inside the step, so the trace shows the result in the caller's own type. The result's
// record comes after those that the caller passes in.
template <class Number, class... Records>
HRESULT QueryNumber(CObjectModelNode& node, std::string_view method, std::string_view command, Number* result,
                    int32_t timeout, bool poll, const Records&... records) {
    const auto query = [&](CDriverIOProvider& io) {
        // `wide` is an int32_t* or a double*, as Narrow decides, and the provider's function is
        // chosen by it.
        return Narrow(result, [&](auto* wide) { return io.QueryNumber(command, *wide); });
    };
    // Tested before Transfer, so a null pointer causes neither a trace entry nor a message to the
    // instrument.
    if (!result) return E_POINTER;
    return Transfer(node, method, timeout, poll, query, records..., Out(ResultName<Number>(), result));
}

// ---- Lists and blocks -------------------------------------------------------------------------------

template <class T>
constexpr VARTYPE kTypeOf = TraceTypeOf<T>();

/// The array as a value, still owned by whoever gave it.
VARIANT AsValue(SAFEARRAY* array) {
    // Stays VT_EMPTY if the array does not tell its type.
    VARTYPE type = VT_EMPTY;
    SafeArrayGetVartype(array, &type);
    VARIANT value;
    // An array of VT_R8, which is 5, is marked 0x2005. The result must not be cleared, as that
    // would destroy an array that belongs to the caller.
    value.vt = static_cast<VARTYPE>(VT_ARRAY | type);
    value.parray = array;
    return value;
}

/// A caller's buffer and the number of elements that it got.
template <class T>
struct Buffer {
    // The size of the span is the most that can be delivered. The count is kept as a pointer, so a
    // Buffer can be passed by value and still report back.
    std::span<T> elements;
    int32_t* actualLength;
};

// Detaching passes the content on together with its ownership: the local Variant no longer frees
// it, and the caller has to.
HRESULT Deliver(Variant& value, VARIANT* place) {
    *place = value.Detach();
    return S_OK;
}

// Only the pointer leaves and the type mark is lost. The value must hold an array, because parray
// is read without a look at vt.
HRESULT Deliver(Variant& value, SAFEARRAY** place) {
    *place = value.Detach().parray;
    return S_OK;
}

// The value must hold a string, as bstrVal is taken unseen. The read step of FormattedReadString
// builds its value from text.
HRESULT Deliver(Variant& value, BSTR* place) {
    *place = value.Detach().bstrVal;
    return S_OK;
}

// Converts in place. A value that the type cannot hold is a failure here and is not cut as in
// Narrow, and then the caller's variable is left alone.
template <class Number>
HRESULT Deliver(Variant& value, Number* place) {
    const HRESULT hr = VariantChangeType(&value, &value, 0, kTypeOf<Number>);
    // All members of the VARIANT's union start at the same address, so the first bytes at llVal
    // are the number itself, whatever its type: 1 byte for uint8_t, 8 for double.
    if (SUCCEEDED(hr)) std::memcpy(place, &value.Get().llVal, sizeof(Number));
    return hr;
}

// The element type follows from the buffer, so the value has to be read with the same type. Both
// callers pass kTypeOf<T> to their reader for this reason.
template <class T>
HRESULT Deliver(Variant& value, Buffer<T> place) {
    return MoveElements(kTypeOf<T>, value.Get(), place.elements, place.actualLength);
}

/// Reads a value with `step`; it reaches its place only when the instrument reports no error afterwards.
template <class Step, class Place, class... Records>
HRESULT ReadValue(CObjectModelNode& node, std::string_view method, int32_t timeout, bool poll,
                  const Step& step, Place place, const Records&... records) {
    // A place is either a pointer, which is tested here, or a Buffer, which is no pointer and
    // skips the test at compile time.
    if constexpr (std::is_pointer_v<Place>)
        if (!place) return E_POINTER;
    // Delivery comes after Run and outside it. If the poll makes Run fail, the value goes with the
    // local Variant and the caller's place keeps its old content. A conversion that fails in
    // Deliver is returned as it is, without passing through Run.
    const auto read = [&](CDriverIOProvider& io) {
        Variant value;
        const HRESULT hr = io.Run(node.Errors(), timeout, poll, [&] { return step(io, value.Out()); });
        return SUCCEEDED(hr) ? Deliver(value, place) : hr;
    };
    // Transfer would not do here: it returns what Run returns and leaves no room for a step after
    // it.
    return Traced(node, method, read, records...);
}

// Makes the reading step for ReadValue. It captures by value, since the lambda outlives the
// parameters of this function.
auto NumberReader(VARTYPE type, bool flushToEnd) {
    return [=](const CDriverIOProvider& io, VARIANT* value) {
        return io.DoFormattedReadNumber(type, flushToEnd, value);
    };
}

// Of the separator only the view is copied. Its text has to last until the read is over, as a
// parameter of the calling member does.
auto ListReader(VARTYPE type, std::string_view separator) {
    return [=](const CDriverIOProvider& io, VARIANT* values) {
        return io.DoFormattedReadList(type, separator, values);
    };
}

auto BlockReader(VARTYPE type, bool seekToBlock, bool flushToEnd) {
    return [=](const CDriverIOProvider& io, VARIANT* data) {
        return io.DoFormattedReadIEEEBlock(type, seekToBlock, flushToEnd, data);
    };
}

// ---- Registers --------------------------------------------------------------------------------------
// `access` is the session's function for the width of T; its values of 16 and 32 bits are signed.

template <class T>
using RegisterValue = std::conditional_t<sizeof(T) == 1, uint8_t, std::make_signed_t<T>>;

// RunRegister takes neither a timeout nor a poll flag, which is why the register members offer
// none.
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
        // The signed and the unsigned type of one width may alias each other, so the session can
        // write an int16_t into the caller's uint16_t. The bits are kept: -1 is read as 65535.
        return io.DoRegister(access, space, offset, reinterpret_cast<RegisterValue<T>*>(value));
    };
    return AccessRegister(node, method, step, In("space", space), In("offset", offset), Out("val", value));
}

template <class Access, class T>
HRESULT RegisterOut(CObjectModelNode& node, std::string_view method, Access access, uint16_t space,
                    uint32_t offset, T value) {
    const auto step = [&](const CDriverIOProvider& io) {
        // The value is handed over in the caller's unsigned type; for a 16-bit access 0xFFFF and
        // -1 are the same bits.
        return io.DoRegister(access, space, offset, value);
    };
    return AccessRegister(node, method, step, In("space", space), In("offset", offset), In("val", value));
}

template <class Access, class T>
HRESULT RegisterMoveIn(CObjectModelNode& node, std::string_view method, Access access, uint16_t space,
                       uint32_t offset, std::span<T> buffer) {
    using Value = RegisterValue<T>;
    // The session makes an array of its own, and its elements are then moved to the caller's
    // buffer. The size of the buffer sets how many are asked for.
    const auto step = [&](const CDriverIOProvider& io) {
        SAFEARRAY* data = nullptr;
        const HRESULT hr = io.DoRegister(access, space, offset, Length(buffer), &data);
        // Wrapped before hr is tested, so both ways out pass through the destructor.
        const Variant owner(kTypeOf<Value>, data);
        const std::span values(reinterpret_cast<Value*>(buffer.data()), buffer.size());
        // No count is asked for, because the length was fixed by the request.
        return SUCCEEDED(hr) ? MoveElements(kTypeOf<Value>, owner.Get(), values, nullptr) : hr;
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
        // The values are copied into a new array, since the session takes no plain memory here. It
        // belongs to the step's own scope and so lasts until DoRegister has returned.
        const Variant data = ArrayOf(kTypeOf<Value>, values);
        return io.DoRegister(access, space, offset, Length(buffer), data.Get().parray);
    };
    return AccessRegister(node, method, step, In("space", space), In("offset", offset),
                          In("length", Length(buffer)), InArray("buf", buffer));
}

}  // namespace

// Returns the current command and takes it off the stack.
std::string CInstrumentCommandManager::PopCommand() {
    // A copy, made before the pop destroys the entry.
    std::string command = GetCurrentCommand();
    // Popping an empty vector would be undefined behaviour. Without a command the result is
    // whatever GetCurrentCommand gives then, and the stack stays empty.
    if (!commands_.empty()) commands_.pop_back();
    return command;
}

// Null without a root, where the members that go through Traced answer E_FAIL.
ComPtr<IVisaSession> CDriverIOManager::Session() const {
    CObjectModelRootNodeBase* root = node_.Root();
    return root ? root->Provider().Session() : nullptr;
}

// ---- Commands and queries ---------------------------------------------------------------------------

HRESULT CDriverIOManager::Print(std::string_view method, std::string_view textName, const std::string& text,
                                int32_t timeout, bool poll) {
    // A reference to the text is enough, even for a temporary passed in by InstrPrintCommand:
    // Transfer has run the step by the time it returns.
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteString(text); };
    return Transfer(node_, method, timeout, poll, write, In(textName, text));
}

// Polls the instrument for errors after the write, so a command that the instrument rejects can
// make this call fail.
HRESULT CDriverIOManager::InstrWrite(std::string_view command, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteString(command); };
    return Transfer(node_, "InstrWrite", timeout, true, write, In("strCommand", command),
                    In("lTimeout", timeout));
}

// Leaves the poll out. Success then tells that the text was written, and nothing about how the
// instrument took it; PollInstrumentErrors can ask later.
HRESULT CDriverIOManager::InstrWriteNoPoll(std::string_view command, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteString(command); };
    return Transfer(node_, "InstrWriteNoPoll", timeout, false, write, In("strCommand", command),
                    In("lTimeout", timeout));
}

/// Readers of trace files know the text queries as "InstrPrintf".
HRESULT CDriverIOManager::QueryText(std::string_view textName, std::string_view command, std::string* reply,
                                    int32_t count, int32_t timeout, bool poll) {
    // Has to come first, because the step and the trace record both work on the caller's string.
    if (!reply) return E_POINTER;
    const auto query = [&](const CDriverIOProvider& io) { return io.Query(command, count, *reply); };
    return Transfer(node_, "InstrPrintf", timeout, poll, query, In(textName, command),
                    In("cchDesired", count), Out("&bstrResult", reply));
}

// The first argument is only the label under which the trace lists the command.
HRESULT CDriverIOManager::InstrQuery(std::string_view command, std::string* reply, int32_t count,
                                     int32_t timeout, bool poll) {
    return QueryText("strCommand", command, reply, count, timeout, poll);
}

HRESULT CDriverIOManager::InstrQuery(std::string_view command, int32_t* result, int32_t timeout, bool poll) {
    return QueryNumber(node_, "InstrQuery", command, result, timeout, poll, In("strCommand", command));
}

// Always polls, while the integer overload leaves that to its caller.
HRESULT CDriverIOManager::InstrQuery(std::string_view command, double* result, int32_t timeout) {
    return QueryNumber(node_, "InstrQuery", command, result, timeout, true, In("strCommand", command));
}

// Narrow stands around the whole query here, so the trace shows the int32_t: a reply of 300 is
// recorded as 300 while the caller gets 44. A null result is refused before anything is sent.
HRESULT CDriverIOManager::InstrQueryByte(std::string_view command, uint8_t* result, int32_t timeout) {
    return Narrow(result, [&](int32_t* wide) { return InstrQuery(command, wide, timeout); });
}

HRESULT CDriverIOManager::InstrQueryShort(std::string_view command, int16_t* result, int32_t timeout) {
    return Narrow(result, [&](int32_t* wide) { return InstrQuery(command, wide, timeout); });
}

// Read and recorded as a double; the rounding to float comes after the query and does not show in
// the trace.
HRESULT CDriverIOManager::InstrQueryFloat(std::string_view command, float* result, int32_t timeout) {
    return Narrow(result, [&](double* wide) { return InstrQuery(command, wide, timeout); });
}

// Takes text that is complete, always polls and leaves the caller no timeout to choose. Unlike
// InstrQueryByte it narrows within the traced call, so the trace holds the value that the caller
// gets.
template <class Number>
HRESULT CDriverIOManager::QueryFormatted(const std::string& command, Number* result) {
    return QueryNumber(node_, "InstrQueryf", command, result, kKeepTimeout, true, In("strCmd", command));
}

// The body of the template is visible in this file alone, so each type that callers use has to be
// named here. A call with another type compiles and then fails to link.
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, uint8_t*);
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, int16_t*);
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, int32_t*);
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, float*);
template HRESULT CDriverIOManager::QueryFormatted(const std::string&, double*);

// ---- The text of the member in progress -------------------------------------------------------------

HRESULT CDriverIOManager::InstrPrintCommand(int32_t timeout) {
    // Sends the current command and leaves it on the stack, so that it can be sent again;
    // PopCommand removes it.
    return Print("InstrPrintCommand", "strCommand", GetCurrentCommand(), timeout, true);
}

HRESULT CDriverIOManager::InstrPrintCommandNoPoll(int32_t timeout) {
    return Print("InstrPrintCommandNoPoll", "strCommand", GetCurrentCommand(), timeout, false);
}

HRESULT CDriverIOManager::InstrQueryCommand(std::string* reply, int32_t count, int32_t timeout) {
    if (!reply) return E_POINTER;
    // Kept in a local variable, because both the step and the trace record refer to it by
    // reference.
    const std::string command = GetCurrentCommand();
    const auto query = [&](const CDriverIOProvider& io) { return io.Query(command, count, *reply); };
    return Transfer(node_, "InstrQueryCommand", timeout, true, query, In("strCommand", command),
                    In("cchDesired", count), In("lTimeout", timeout));
}

HRESULT CDriverIOManager::InstrQueryCommand(int32_t* result, int32_t timeout) {
    const std::string command = GetCurrentCommand();
    // The timeout is recorded here because QueryNumber adds nothing but the result to the records
    // that it is given.
    return QueryNumber(node_, "InstrQueryCommand", command, result, timeout, true, In("strCommand", command),
                       In("lTimeout", timeout));
}

HRESULT CDriverIOManager::InstrQueryCommand(double* result, int32_t timeout) {
    const std::string command = GetCurrentCommand();
    return QueryNumber(node_, "InstrQueryCommand", command, result, timeout, true, In("strCommand", command),
                       In("lTimeout", timeout));
}

// Narrows around the wide query as InstrQueryByte does, so the trace has an InstrQueryCommand with
// the number before it was cut.
HRESULT CDriverIOManager::InstrQueryCommandByte(uint8_t* result, int32_t timeout) {
    return Narrow(result, [&](int32_t* wide) { return InstrQueryCommand(wide, timeout); });
}

HRESULT CDriverIOManager::InstrQueryCommandShort(int16_t* result, int32_t timeout) {
    return Narrow(result, [&](int32_t* wide) { return InstrQueryCommand(wide, timeout); });
}

HRESULT CDriverIOManager::InstrQueryCommandFloat(float* result, int32_t timeout) {
    return Narrow(result, [&](double* wide) { return InstrQueryCommand(wide, timeout); });
}

// The caller gets a string to free whether the query succeeds or not. After a failure it holds
// what had arrived in `text`, possibly nothing, and only the HRESULT tells the two cases apart.
HRESULT CDriverIOManager::InstrQueryCommandBstr(BSTR* reply, int32_t timeout) {
    if (!reply) return E_POINTER;
    std::string text;
    const HRESULT hr = InstrQueryCommand(&text, kTextLength, timeout);
    *reply = Bstr(text).Detach();
    return hr;
}

// Shared by the queries whose reply is one of a few words. `convert` gets the trimmed reply,
// stores the value itself and returns false for a word that it does not know.
template <class Convert>
HRESULT CDriverIOManager::QueryKeyword(int32_t timeout, const Convert& convert) {
    std::string reply;
    const HRESULT hr = InstrQueryCommand(&reply, kTextLength, timeout);
    if (FAILED(hr)) return hr;
    // The exchange itself went well on this path, so the node has no error to show yet. Reporting
    // one here gives the client a reason along with the code.
    return convert(Trim(reply)) ? hr : node_.Errors().ReportError(Message::UnexpectedResponse);
}

// Only "1" and "0" are taken, after trimming; "ON" or "+1" is an unexpected response. The result
// is preset, so a failure after the null test leaves VARIANT_FALSE.
HRESULT CDriverIOManager::InstrQueryCommandBool(VARIANT_BOOL* result, int32_t timeout) {
    if (!result) return E_POINTER;
    *result = VARIANT_FALSE;
    const auto convert = [&](std::string_view reply) {
        if (reply == "1") *result = VARIANT_TRUE;
        return reply == "1" || reply == "0";
    };
    // Uses Traced and not Transfer, since the query inside makes a Transfer of its own and a
    // second one would nest Run in Run. The trace gets an entry for this member and one for the
    // inner InstrQueryCommand.
    return Traced(
        node_, "InstrQueryCommandBool", [&](auto&) { return QueryKeyword(timeout, convert); },
        In("lTimeout", timeout), Out("plResult", result));
}

HRESULT CDriverIOManager::InstrQueryCommandEnum(const CEnumCommandTable& table, int32_t* result,
                                                int32_t timeout) {
    if (!result) return E_POINTER;
    const auto convert = [&](std::string_view reply) {
        // The family counts as much as the reply, so the table may give one keyword different
        // values, or none, from family to family.
        const int32_t* value = table.LookupEnumValue(node_.CurrentFamily(), reply);
        // An unknown keyword leaves the caller's variable as it was, unlike the truth-value query,
        // which presets its result.
        if (value) *result = *value;
        return value != nullptr;
    };
    return Traced(
        node_, "InstrQueryCommandEnum", [&](auto&) { return QueryKeyword(timeout, convert); },
        Out("peResult", result), In("lTimeout", timeout));
}

// ---- Plain text and bytes ---------------------------------------------------------------------------

HRESULT CDriverIOManager::InstrRead(SAFEARRAY** bytes, int32_t count, int32_t timeout) {
    const auto read = [&](const CDriverIOProvider& io) { return io.DoRead(count, bytes); };
    return Transfer(node_, "InstrRead", timeout, true, read, In("cbDesired", count), In("lTimeout", timeout),
                    Out("ppsa", bytes));
}

// The step stores the reply before Run can poll, so a call that fails on the poll may still have
// changed the string.
HRESULT CDriverIOManager::InstrRead(std::string* reply, int32_t count, int32_t timeout, bool removeTrailing) {
    if (!reply) return E_POINTER;
    const auto read = [&](const CDriverIOProvider& io) {
        return io.ReadString(count, removeTrailing, *reply);
    };
    return Transfer(node_, "InstrRead", timeout, true, read, In("cchDesired", count), In("lTimeout", timeout),
                    In("bRemoveTrailing", removeTrailing), Out("&bstrResult", reply));
}

// The size of the buffer is the number of bytes asked for; how many came is reported through
// actualLength.
HRESULT CDriverIOManager::InstrRead(std::span<uint8_t> buffer, int32_t* actualLength, int32_t timeout) {
    const auto read = [&](const CDriverIOProvider& io) { return io.ReadBuffer(buffer, actualLength); };
    return Transfer(node_, "InstrRead", timeout, true, read, In("cbDesired", Length(buffer)),
                    Out("plActualLength", actualLength), In("lTimeout", timeout), Out("pBuf", buffer.data()));
}

// Takes no count and does not poll. The trace names it InstrRead as well, and the lack of a
// desired length sets its entry apart from the others.
HRESULT CDriverIOManager::InstrReadReply(SAFEARRAY** bytes, int32_t timeout) {
    const auto read = [&](const CDriverIOProvider& io) { return io.ReadReply(bytes); };
    return Transfer(node_, "InstrRead", timeout, false, read, In("lTimeout", timeout), Out("ppsa", bytes));
}

// The array stays with the caller. How much of it to send is told by `count`, which goes to the
// provider beside it.
HRESULT CDriverIOManager::InstrWrite(SAFEARRAY* bytes, int32_t count, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteSafeArray(bytes, count); };
    return Transfer(node_, "InstrWrite", timeout, true, write, In("psa", bytes), In("cbDesired", count),
                    In("lTimeout", timeout));
}

HRESULT CDriverIOManager::InstrWriteNoPoll(SAFEARRAY* bytes, int32_t count, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteSafeArray(bytes, count); };
    return Transfer(node_, "InstrWriteNoPoll", timeout, false, write, In("psa", bytes),
                    In("cbDesired", count), In("lTimeout", timeout));
}

// Offers the whole span and passes actualLength down for the number of bytes that went out.
HRESULT CDriverIOManager::InstrWrite(std::span<const uint8_t> buffer, int32_t* actualLength,
                                     int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteBuffer(buffer, actualLength); };
    return Transfer(node_, "InstrWrite", timeout, true, write, In("cbDesired", Length(buffer)),
                    In("lTimeout", timeout), Out("pcbActual", actualLength), InArray("pBuf", buffer));
}

HRESULT CDriverIOManager::InstrWriteNoPoll(std::span<const uint8_t> buffer, int32_t* actualLength,
                                           int32_t timeout) {
    // The same step as in InstrWrite. Only the poll flag, the name and the order of the records
    // differ, so a reader of traces should go by the names of the parameters and not by their
    // positions.
    const auto write = [&](const CDriverIOProvider& io) { return io.WriteBuffer(buffer, actualLength); };
    return Transfer(node_, "InstrWriteNoPoll", timeout, false, write, InArray("pBuf", buffer),
                    In("cbDesired", Length(buffer)), In("lTimeout", timeout), Out("pcbActual", actualLength));
}

// ---- Formatted writes -------------------------------------------------------------------------------

HRESULT CDriverIOManager::FormattedWriteString(std::string_view text, bool flushAndEnd, int32_t timeout) {
    // flushAndEnd is also the poll flag, here and in the other formatted writes. While a message
    // is put together from several calls, a poll would bring its own traffic between the pieces.
    // Two writes with false and a third with true thus make one poll, after the third.
    const auto write = [&](const CDriverIOProvider& io) {
        return io.DoFormattedWriteString(text, flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteString", timeout, flushAndEnd, write, In("strData", text),
                    In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

HRESULT CDriverIOManager::FormattedWriteNumber(const VARIANT& value, VARTYPE type, bool flushAndEnd,
                                               int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        return io.DoFormattedWriteNumber(value, type, flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteNumber", timeout, flushAndEnd, write, In("data", value),
                    In("type", type), In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

template <class T>
HRESULT CDriverIOManager::FormattedWriteNumber(T value, bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        // The Variant holds the widened number, a uint8_t of 7 as the int32_t 7, while the type
        // beside it is still that of T. The provider can thus tell the width that was meant.
        const Variant number(static_cast<Wide<T>>(value));
        return io.DoFormattedWriteNumber(number.Get(), kTypeOf<T>, flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteNumber", timeout, flushAndEnd, write, In("val", value),
                    In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

// T is deduced from the argument, so passing an int16_t asks for an instance that is not listed
// and does not link. Such a value needs a cast or the VARIANT overload.
template HRESULT CDriverIOManager::FormattedWriteNumber(uint8_t, bool, int32_t);
template HRESULT CDriverIOManager::FormattedWriteNumber(int32_t, bool, int32_t);
template HRESULT CDriverIOManager::FormattedWriteNumber(double, bool, int32_t);

HRESULT CDriverIOManager::FormattedWriteList(const VARIANT& values, VARTYPE type, std::string_view separator,
                                             bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        return io.DoFormattedWriteList(values, type, separator, flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteList", timeout, flushAndEnd, write, In("data", values),
                    In("type", type), In("strListSeparator", separator), In("lTimeout", timeout));
}

HRESULT CDriverIOManager::FormattedWriteList(SAFEARRAY* values, VARTYPE type, std::string_view separator,
                                             bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        // AsValue only wraps the pointer: nothing is copied, and the array is still the caller's
        // to destroy.
        return io.DoFormattedWriteList(AsValue(values), type, separator, flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteList", timeout, flushAndEnd, write, In("psa", values),
                    In("type", type), In("strListSeparator", separator), In("lTimeout", timeout));
}

template <class T>
HRESULT CDriverIOManager::FormattedWriteList(std::span<const T> values, std::string_view separator,
                                             bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        // Made inside the step, so the copy of the values exists during the write and is freed
        // right after it.
        const Variant list = ArrayOf(kTypeOf<T>, values);
        return io.DoFormattedWriteList(list.Get(), kTypeOf<T>, separator, flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteList", timeout, flushAndEnd, write, InArray("pValues", values),
                    In("lLength", Length(values)), In("strListSeparator", separator),
                    In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

template HRESULT CDriverIOManager::FormattedWriteList(std::span<const uint8_t>, std::string_view, bool,
                                                      int32_t);
template HRESULT CDriverIOManager::FormattedWriteList(std::span<const int32_t>, std::string_view, bool,
                                                      int32_t);
template HRESULT CDriverIOManager::FormattedWriteList(std::span<const double>, std::string_view, bool,
                                                      int32_t);

HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view command, const VARIANT& data,
                                                  bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        // Command and data go down in a single call, so no other write of this class can come
        // between the two.
        return io.DoFormattedWriteIEEEBlock(command, data, flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteIEEEBlock", timeout, flushAndEnd, write, In("strCommand", command),
                    In("data", data), In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view command, SAFEARRAY* data, bool flushAndEnd,
                                                  int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        // The array is lent as in FormattedWriteList and is not freed here.
        return io.DoFormattedWriteIEEEBlock(command, AsValue(data), flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteIEEEBlock", timeout, flushAndEnd, write, In("strCommand", command),
                    In("pData", data), In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

template <class T>
HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view command, std::span<const T> values,
                                                  bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        // The temporary array lives until the end of the full expression and so outlasts the call
        // that reads it.
        return io.DoFormattedWriteIEEEBlock(command, ArrayOf(kTypeOf<T>, values).Get(), flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteIEEEBlock", timeout, flushAndEnd, write, In("strCommand", command),
                    InArray("pValues", values), In("lLength", Length(values)),
                    In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

// Blocks can also be written from int16_t, which the number and list templates do not list.
template HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view, std::span<const uint8_t>, bool,
                                                           int32_t);
template HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view, std::span<const int16_t>, bool,
                                                           int32_t);
template HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view, std::span<const int32_t>, bool,
                                                           int32_t);
template HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view, std::span<const double>, bool,
                                                           int32_t);

// ---- Formatted reads --------------------------------------------------------------------------------

HRESULT CDriverIOManager::FormattedReadString(std::string* reply, int32_t timeout) {
    if (!reply) return E_POINTER;
    // Writes straight into the caller's string, before the poll. The BSTR overload holds its text
    // back until the poll is over.
    const auto read = [&](const CDriverIOProvider& io) { return io.DoFormattedReadString(*reply); };
    return Transfer(node_, "FormattedReadString", timeout, true, read, In("lTimeout", timeout),
                    Out("&bstrResult", reply));
}

// The step wraps the text in a VARIANT, as ReadValue expects, and Deliver takes the string out
// again. The step fills the value even when the read has failed, which does no harm because
// ReadValue delivers nothing then.
HRESULT CDriverIOManager::FormattedReadString(BSTR* reply, int32_t timeout) {
    const auto read = [](const CDriverIOProvider& io, VARIANT* value) {
        std::string text;
        const HRESULT hr = io.DoFormattedReadString(text);
        *value = Variant(text).Detach();
        return hr;
    };
    return ReadValue(node_, "FormattedReadString", timeout, true, read, reply, In("lTimeout", timeout),
                     Out("pbstrResult", reply));
}

// The caller gets the VARIANT as the provider made it. No conversion follows, so `type` has its
// effect in the read alone.
HRESULT CDriverIOManager::FormattedReadNumber(VARTYPE type, VARIANT* value, bool flushToEnd,
                                              int32_t timeout) {
    return ReadValue(node_, "FormattedReadNumber", timeout, true, NumberReader(type, flushToEnd), value,
                     In("type", type), In("bFlushToEnd", flushToEnd), In("lTimeout", timeout),
                     Out("pData", value));
}

// T sets the type to read, and Deliver converts to it once more. A value that comes in another
// type ends as a T or as a failure.
template <class T>
HRESULT CDriverIOManager::FormattedReadNumber(T* value, bool flushToEnd, int32_t timeout) {
    return ReadValue(node_, "FormattedReadNumber", timeout, true, NumberReader(kTypeOf<T>, flushToEnd), value,
                     In("bFlushToEnd", flushToEnd), In("lTimeout", timeout), Out("pValue", value));
}

template HRESULT CDriverIOManager::FormattedReadNumber(uint8_t*, bool, int32_t);
template HRESULT CDriverIOManager::FormattedReadNumber(int32_t*, bool, int32_t);
template HRESULT CDriverIOManager::FormattedReadNumber(double*, bool, int32_t);

// On success the caller owns the array and has to destroy it; on failure the pointer is not
// touched.
HRESULT CDriverIOManager::FormattedReadList(VARTYPE type, std::string_view separator, SAFEARRAY** values,
                                            int32_t timeout) {
    return ReadValue(node_, "FormattedReadList", timeout, true, ListReader(type, separator), values,
                     In("type", type), In("strListSeparator", separator), In("lTimeout", timeout),
                     Out("pData", values));
}

// The same read, but the array stays inside its VARIANT, so the element type travels with it.
HRESULT CDriverIOManager::FormattedReadList(VARTYPE type, std::string_view separator, VARIANT* values,
                                            int32_t timeout) {
    return ReadValue(node_, "FormattedReadList", timeout, true, ListReader(type, separator), values,
                     In("type", type), In("strListSeparator", separator), In("lTimeout", timeout),
                     Out("pData", values));
}

template <class T>
HRESULT CDriverIOManager::FormattedReadList(std::span<T> values, int32_t* actualLength,
                                            std::string_view separator, int32_t timeout) {
    // The count is required, because the buffer alone cannot show how much of it was filled. It is
    // zeroed below, so a read that fails does not leave an old count behind.
    if (!actualLength) return E_POINTER;
    *actualLength = 0;
    return ReadValue(node_, "FormattedReadList", timeout, true, ListReader(kTypeOf<T>, separator),
                     Buffer<T>{values, actualLength}, OutArray("pValues", values),
                     In("lMaxLength", Length(values)), Out("plActualLength", actualLength),
                     In("strListSeparator", separator), In("lTimeout", timeout));
}

// Strings can be read into a span but not written from one: the write templates list no BSTR.
template HRESULT CDriverIOManager::FormattedReadList(std::span<BSTR>, int32_t*, std::string_view, int32_t);
template HRESULT CDriverIOManager::FormattedReadList(std::span<uint8_t>, int32_t*, std::string_view, int32_t);
template HRESULT CDriverIOManager::FormattedReadList(std::span<int32_t>, int32_t*, std::string_view, int32_t);
template HRESULT CDriverIOManager::FormattedReadList(std::span<double>, int32_t*, std::string_view, int32_t);

HRESULT CDriverIOManager::FormattedReadIEEEBlock(VARTYPE type, SAFEARRAY** data, bool seekToBlock,
                                                 bool flushToEnd, int32_t timeout, bool poll) {
    // Polls only if the caller wants it and the response is read to its end. With flushToEnd
    // false, part of the response may still be waiting, and the poll's own exchange would get in
    // its way; so poll = true with flushToEnd = false makes no poll.
    return ReadValue(node_, "FormattedReadIEEEBlock", timeout, poll && flushToEnd,
                     BlockReader(type, seekToBlock, flushToEnd), data, In("type", type), Out("pData", data),
                     In("bSeekToBlock", seekToBlock), In("bFlushToEnd", flushToEnd), In("lTimeout", timeout));
}

HRESULT CDriverIOManager::FormattedReadIEEEBlock(VARTYPE type, VARIANT* data, bool seekToBlock,
                                                 bool flushToEnd, int32_t timeout, bool poll) {
    // Follows the same poll rule as the overload above; only the form of the result differs.
    return ReadValue(node_, "FormattedReadIEEEBlock", timeout, poll && flushToEnd,
                     BlockReader(type, seekToBlock, flushToEnd), data, In("type", type), Out("pData", data),
                     In("bSeekToBlock", seekToBlock), In("bFlushToEnd", flushToEnd), In("lTimeout", timeout));
}

template <class T>
HRESULT CDriverIOManager::FormattedReadIEEEBlock(std::span<T> values, int32_t* actualLength, bool seekToBlock,
                                                 bool flushToEnd, int32_t timeout) {
    // Has no poll parameter: flushToEnd decides alone, as if the overloads above were called with
    // poll = true.
    return ReadValue(node_, "FormattedReadIEEEBlock", timeout, flushToEnd,
                     BlockReader(kTypeOf<T>, seekToBlock, flushToEnd), Buffer<T>{values, actualLength},
                     OutArray("pValues", values), In("lMaxLength", Length(values)),
                     Out("plActualLength", actualLength), In("bSeekToBlock", seekToBlock),
                     In("bFlushToEnd", flushToEnd), In("lTimeout", timeout));
}

template HRESULT CDriverIOManager::FormattedReadIEEEBlock(std::span<uint8_t>, int32_t*, bool, bool, int32_t);
template HRESULT CDriverIOManager::FormattedReadIEEEBlock(std::span<int32_t>, int32_t*, bool, bool, int32_t);
template HRESULT CDriverIOManager::FormattedReadIEEEBlock(std::span<double>, int32_t*, bool, bool, int32_t);

// The closing step for writes made with flushAndEnd false. Those were not polled, so this poll is
// the first that can show an error they caused.
HRESULT CDriverIOManager::FormattedFlushWrite(bool sendEnd, int32_t timeout) {
    const auto flush = [&](const CDriverIOProvider& io) { return io.DoFormattedFlushWrite(sendEnd); };
    return Transfer(node_, "FormattedFlushWrite", timeout, true, flush, In("bSendEND", sendEnd),
                    In("lTimeout", timeout));
}

// The counterpart for reads made with flushToEnd false, followed by the poll that a block read
// leaves out in that case.
HRESULT CDriverIOManager::FormattedFlushRead(int32_t timeout) {
    const auto flush = [](const CDriverIOProvider& io) { return io.DoFormattedFlushRead(); };
    return Transfer(node_, "FormattedFlushRead", timeout, true, flush, In("lTimeout", timeout));
}

HRESULT CDriverIOManager::FormattedSetBufferSize(int32_t mask, int32_t size) {
    return Traced(
        node_, "FormattedSetBufferSize", [&](auto& io) { return io.DoFormattedSetBufferSize(size); },
        In("mask", mask), In("lSize", size));
}

// ---- The session ------------------------------------------------------------------------------------

HRESULT CDriverIOManager::PollInstrumentErrors() {
    // Asks on demand and reports to the same place as the poll within Run, which suits a series of
    // writes without polls. It goes to the provider directly, since a Transfer with polling would
    // ask twice.
    return Traced(node_, "PollInstrumentErrors",
                  [&](auto& io) { return io.PollInstrumentErrors(node_.Errors()); });
}

// This and the other session members call the provider straight from Traced. No timeout is applied
// and no error poll follows, so their result is the provider's own answer.
HRESULT CDriverIOManager::DeviceClear() {
    return Traced(node_, "DeviceClear", [](auto& io) { return io.DoDeviceClear(); });
}

HRESULT CDriverIOManager::ReadSTB(int32_t* status) {
    return Traced(node_, "ReadSTB", [&](auto& io) { return io.DoReadSTB(status); });
}

// Sets the timeout through the provider, whereas the timeout argument of the transfer members goes
// to Run with a single step.
HRESULT CDriverIOManager::SetIOTimeout(int32_t timeout) {
    return Traced(
        node_, "SetIOTimeout", [&](auto& io) { return io.DoSetIOTimeout(timeout); }, In("lTimeout", timeout));
}

HRESULT CDriverIOManager::GetIOTimeout(int32_t* timeout) {
    // Null is refused before Traced, because the lambda and the Out record both use the pointer.
    // The getters below keep to the same order.
    if (!timeout) return E_POINTER;
    return Traced(
        node_, "GetIOTimeout", [&](auto& io) { return io.DoGetIOTimeout(timeout); },
        Out("plTimeout", timeout));
}

HRESULT CDriverIOManager::IsTimeout(bool* timedOut) {
    if (!timedOut) return E_POINTER;
    // The answer is in *timedOut, and S_OK only says that it could be asked. Without a root the
    // call gives E_FAIL and leaves *timedOut as it was.
    const auto ask = [&](const CDriverIOProvider& io) {
        *timedOut = io.IsTimeout();
        return S_OK;
    };
    return Traced(node_, "IsTimeout", ask, Out("pbTimeout", timedOut));
}

HRESULT CDriverIOManager::GetVisaInterfaceType(int32_t* type) {
    if (!type) return E_POINTER;
    // The provider's number is passed on as a plain int32_t, with no translation to an
    // enumeration.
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

// Which character ends a message and whether it is heeded are set by two calls, this one and
// SetTerminationCharacterEnabled.
HRESULT CDriverIOManager::SetTerminationCharacter(uint8_t character) {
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
    if (!enabled) return E_POINTER;
    return Traced(
        node_, "GetTerminationCharacterEnabled",
        [&](auto& io) { return io.GetTerminationCharacterEnabled(enabled); }, Out("pbEnable", enabled));
}

// ---- Registers --------------------------------------------------------------------------------------

HRESULT CDriverIOManager::RegisterIn8(uint16_t space, uint32_t offset, uint8_t* value) {
    // The pointer gives the helper its T. Access function and pointer have to agree in width,
    // because RegisterIn casts the pointer to the type that belongs to T. Bytes stay unsigned.
    return RegisterIn(node_, "RegisterIn8", &IRegister::In8, space, offset, value);
}

HRESULT CDriverIOManager::RegisterIn16(uint16_t space, uint32_t offset, uint16_t* value) {
    // T is uint16_t here, so the session fills the variable as an int16_t with the same bits.
    return RegisterIn(node_, "RegisterIn16", &IRegister::In16, space, offset, value);
}

HRESULT CDriverIOManager::RegisterIn32(uint16_t space, uint32_t offset, uint32_t* value) {
    return RegisterIn(node_, "RegisterIn32", &IRegister::In32, space, offset, value);
}

HRESULT CDriverIOManager::RegisterOut8(uint16_t space, uint32_t offset, uint8_t value) {
    return RegisterOut(node_, "RegisterOut8", &IRegister::Out8, space, offset, value);
}

HRESULT CDriverIOManager::RegisterOut16(uint16_t space, uint32_t offset, uint16_t value) {
    // Unlike the reads, a write takes its value directly, so there is no pointer to test.
    return RegisterOut(node_, "RegisterOut16", &IRegister::Out16, space, offset, value);
}

HRESULT CDriverIOManager::RegisterOut32(uint16_t space, uint32_t offset, uint32_t value) {
    return RegisterOut(node_, "RegisterOut32", &IRegister::Out32, space, offset, value);
}

HRESULT CDriverIOManager::RegisterMoveIn8(uint16_t space, uint32_t offset, std::span<uint8_t> buffer) {
    // The span alone sets the length; there is no separate count that could disagree with it.
    return RegisterMoveIn(node_, "RegisterMoveIn8", &IRegister::MoveIn8, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveIn16(uint16_t space, uint32_t offset, std::span<uint16_t> buffer) {
    // The length is in elements: a span of 8 values asks for 8, although they take 16 bytes.
    return RegisterMoveIn(node_, "RegisterMoveIn16", &IRegister::MoveIn16, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveIn32(uint16_t space, uint32_t offset, std::span<uint32_t> buffer) {
    return RegisterMoveIn(node_, "RegisterMoveIn32", &IRegister::MoveIn32, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveOut8(uint16_t space, uint32_t offset, std::span<const uint8_t> buffer) {
    // The helper copies the values into an array first, so the caller's buffer can be const.
    return RegisterMoveOut(node_, "RegisterMoveOut8", &IRegister::MoveOut8, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveOut16(uint16_t space, uint32_t offset,
                                            std::span<const uint16_t> buffer) {
    return RegisterMoveOut(node_, "RegisterMoveOut16", &IRegister::MoveOut16, space, offset, buffer);
}

HRESULT CDriverIOManager::RegisterMoveOut32(uint16_t space, uint32_t offset,
                                            std::span<const uint32_t> buffer) {
    // The elements go out as int32_t with their bits kept: 0x80000000 is stored in the array as
    // -2147483648.
    return RegisterMoveOut(node_, "RegisterMoveOut32", &IRegister::MoveOut32, space, offset, buffer);
}

}  // namespace mervon
