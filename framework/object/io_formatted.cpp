/*
 * Sends and reads formatted values for the I/O manager. Writes put the caller's value into a
 * VARIANT where needed and go through Transfer, which holds the exchange lock and enters the
 * node's mode before the provider writes. Reads into a caller's VARIANT, array, number or buffer
 * go through ReadValue instead: a reader closure fills a local Variant, and a Deliver overload,
 * chosen by the type of the caller's place, hands it over once the run has succeeded.
 */
#include <cstring>

#include "framework/object/io_call.h"
#include "framework/object/io_manager.h"
#include "framework/support/buffers.h"

// The I/O manager's formatted values: lists, numbers and blocks.

namespace mervon {

namespace {

template <class T>
constexpr VARTYPE kTypeOf = TraceTypeOf<T>();

/// The array as a value, still owned by whoever gave it.
VARIANT AsValue(SAFEARRAY* array) {
    // Stays VT_EMPTY if no type gets written, since the result of the next call is not looked at;
    // vt is then VT_ARRAY alone. For an array of doubles vt becomes VT_ARRAY | VT_R8, which is
    // 0x2005.
    VARTYPE type = VT_EMPTY;
    SafeArrayGetVartype(array, &type);
    VARIANT value;
    value.vt = static_cast<VARTYPE>(VT_ARRAY | type);
    value.parray = array;
    // A plain VARIANT has no destructor, so the array is not freed when the caller's copy goes out
    // of scope.
    return value;
}

/// A caller's buffer and the number of elements that it got.
template <class T>
struct Buffer {
    std::span<T> elements;
    int32_t* actualLength;
};

// The Deliver overloads run after a successful read. Detach gives the value up, so the caller's
// place owns it from here on and has to release it.
HRESULT Deliver(Variant& value, VARIANT* place) {
    *place = value.Detach();
    return S_OK;
}

// Takes the array pointer out and drops the type tag, so this relies on the reader having produced
// an array.
HRESULT Deliver(Variant& value, SAFEARRAY** place) {
    *place = value.Detach().parray;
    return S_OK;
}

HRESULT Deliver(Variant& value, BSTR* place) {
    *place = value.Detach().bstrVal;
    return S_OK;
}

// Takes a number that must have come as a real and converts it in place to the caller's type. With
// Number as uint8_t, 200.0 becomes 200, while 300.0 fails the conversion and the place is left as
// it was. The non-template overloads win for VARIANT, SAFEARRAY* and BSTR places.
template <class Number>
HRESULT Deliver(Variant& value, Number* place) {
    if (value.Get().vt != VT_R8) return Fail(E_FAIL, "The formatted I/O did not give the number as a real");
    const HRESULT hr = VariantChangeType(&value, &value, 0, kTypeOf<Number>);
    if (FAILED(hr)) return Fail(hr, "The instrument's answer is out of range");
    // The members of a VARIANT's union share one address, so copying sizeof(Number) bytes from
    // llVal reads whichever member the conversion filled: one byte for uint8_t, eight for double.
    std::memcpy(place, &value.Get().llVal, sizeof(Number));
    return hr;
}

template <class T>
HRESULT Deliver(Variant& value, Buffer<T> place) {
    return MoveElements(kTypeOf<T>, value.Get(), place.elements, place.actualLength);
}

/// Reads a value with `step`; it reaches its place only when the instrument reports no error afterwards.
template <class Step, class Place, class... Records>
HRESULT ReadValue(CObjectModelNode& node, std::string_view method, int32_t timeout, bool poll,
                  const Step& step, Place place, const Records&... records) {
    // A Buffer is a struct and cannot be tested like a pointer, hence the compile-time branch. The
    // test comes before Traced, so a refused call is not recorded.
    if constexpr (std::is_pointer_v<Place>)
        if (!place) return E_POINTER;
    // Runs under Traced and not Transfer, so this path takes no ExchangeLock of its own and enters
    // no mode: a formatted read sends no command itself.
    const auto read = [&](CDriverIOProvider& io) {
        // Kept apart from the caller's place: step fills it inside Run, and the result of Run,
        // with the error poll if poll is set, decides whether Deliver sees it. After a failed run
        // the place keeps its old content.
        Variant value;
        const HRESULT hr = io.Run(node.Errors(), timeout, poll, [&] { return step(io, value.Out()); });
        return SUCCEEDED(hr) ? Deliver(value, place) : hr;
    };
    return Traced(node, method, read, records...);
}

// The three makers here return a closure that fits the step of ReadValue: it takes the provider
// and the VARIANT to fill. The arguments are captured by copy because the maker has returned by
// the time that the closure is called. A separator is copied only as a view, so its characters
// must outlive the read.
auto NumberReader(VARTYPE type, bool flushToEnd) {
    return [=](const CDriverIOProvider& io, VARIANT* value) {
        return io.DoFormattedReadNumber(type, flushToEnd, value);
    };
}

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

/// Into a VARIANT or a SAFEARRAY.
template <class Place>
HRESULT ReadList(CObjectModelNode& node, VARTYPE type, std::string_view separator, Place* values,
                 int32_t timeout) {
    return ReadValue(node, "FormattedReadList", timeout, true, ListReader(type, separator), values,
                     In("type", type), In("strListSeparator", separator), In("lTimeout", timeout),
                     Out("pData", values));
}

template <class Place>
HRESULT ReadBlock(CObjectModelNode& node, VARTYPE type, Place* data, bool seekToBlock, bool flushToEnd,
                  int32_t timeout, bool poll) {
    // With flushToEnd false, part of the answer may still be waiting to be read, so the poll is
    // left out even if the caller asked for it: poll true and flushToEnd false pass false to Run.
    return ReadValue(node, "FormattedReadIEEEBlock", timeout, poll && flushToEnd,
                     BlockReader(type, seekToBlock, flushToEnd), data, In("type", type), Out("pData", data),
                     In("bSeekToBlock", seekToBlock), In("bFlushToEnd", flushToEnd), In("lTimeout", timeout));
}

/// `record` is the trace parameter of the values in the form in which the caller gave them.
template <class Record>
HRESULT WriteList(CObjectModelNode& node, const VARIANT& values, VARTYPE type, std::string_view separator,
                  bool flushAndEnd, int32_t timeout, const Record& record) {
    const auto write = [&](const CDriverIOProvider& io) {
        return io.DoFormattedWriteList(values, type, separator, flushAndEnd);
    };
    // flushAndEnd also serves as poll. Without a flush the text may still sit in the write buffer,
    // and the instrument has no complete command yet whose errors could be asked for.
    return Transfer(node, "FormattedWriteList", timeout, flushAndEnd, write, record, In("type", type),
                    In("strListSeparator", separator), In("lTimeout", timeout));
}

template <class Record>
HRESULT WriteBlock(CObjectModelNode& node, std::string_view command, const VARIANT& data, bool flushAndEnd,
                   int32_t timeout, const Record& record) {
    const auto write = [&](const CDriverIOProvider& io) {
        return io.DoFormattedWriteIEEEBlock(command, data, flushAndEnd);
    };
    return Transfer(node, "FormattedWriteIEEEBlock", timeout, flushAndEnd, write, In("strCommand", command),
                    record, In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

}  // namespace

// ---- Formatted writes -------------------------------------------------------------------------------

HRESULT CDriverIOManager::FormattedWriteString(std::string_view text, bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        return io.DoFormattedWriteString(text, flushAndEnd);
    };
    // A string can be one part of a command that later writes complete; only a part with
    // flushAndEnd set is followed by a poll.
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
        VARIANT number;
        number.vt = kTypeOf<T>;
        // The value goes to the start of the union, so a uint8_t of 200 sets one byte and leaves
        // the others unset; vt says that only that byte counts. Numbers own no memory, so a plain
        // VARIANT needs no clean-up.
        std::memcpy(&number.llVal, &value, sizeof value);
        return io.DoFormattedWriteNumber(number, kTypeOf<T>, flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteNumber", timeout, flushAndEnd, write, In("val", value),
                    In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

// The template's body is in this source file, so callers elsewhere can link only to the types
// instantiated here. A further number type needs its own line.
template HRESULT CDriverIOManager::FormattedWriteNumber(uint8_t, bool, int32_t);
template HRESULT CDriverIOManager::FormattedWriteNumber(int32_t, bool, int32_t);
template HRESULT CDriverIOManager::FormattedWriteNumber(double, bool, int32_t);

HRESULT CDriverIOManager::FormattedWriteList(const VARIANT& values, VARTYPE type, std::string_view separator,
                                             bool flushAndEnd, int32_t timeout) {
    return WriteList(node_, values, type, separator, flushAndEnd, timeout, In("data", values));
}

HRESULT CDriverIOManager::FormattedWriteList(SAFEARRAY* values, VARTYPE type, std::string_view separator,
                                             bool flushAndEnd, int32_t timeout) {
    return WriteList(node_, AsValue(values), type, separator, flushAndEnd, timeout, In("psa", values));
}

template <class T>
HRESULT CDriverIOManager::FormattedWriteList(std::span<const T> values, std::string_view separator,
                                             bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        // Built inside the closure, so the values are put into an array only after the node was
        // found attached and its mode was entered. list lives until the write has returned.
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
    return WriteBlock(node_, command, data, flushAndEnd, timeout, In("data", data));
}

HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view command, SAFEARRAY* data, bool flushAndEnd,
                                                  int32_t timeout) {
    return WriteBlock(node_, command, AsValue(data), flushAndEnd, timeout, In("pData", data));
}

template <class T>
HRESULT CDriverIOManager::FormattedWriteIEEEBlock(std::string_view command, std::span<const T> values,
                                                  bool flushAndEnd, int32_t timeout) {
    const auto write = [&](const CDriverIOProvider& io) {
        // The temporary from ArrayOf lives to the end of the full expression, so what Get returns
        // stays valid during the write. Splitting this into two statements would need a named
        // Variant, as in FormattedWriteList.
        return io.DoFormattedWriteIEEEBlock(command, ArrayOf(kTypeOf<T>, values).Get(), flushAndEnd);
    };
    return Transfer(node_, "FormattedWriteIEEEBlock", timeout, flushAndEnd, write, In("strCommand", command),
                    InArray("pValues", values), In("lLength", Length(values)),
                    In("bFlushAndEnd", flushAndEnd), In("lTimeout", timeout));
}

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
    // Reads straight into the caller's string, so text may already be in *reply when the poll
    // afterwards makes the call fail. The BSTR overload below holds its text back in that case.
    const auto read = [&](const CDriverIOProvider& io) { return io.DoFormattedReadString(*reply); };
    return Transfer(node_, "FormattedReadString", timeout, true, read, In("lTimeout", timeout),
                    Out("&bstrResult", reply));
}

HRESULT CDriverIOManager::FormattedReadString(BSTR* reply, int32_t timeout) {
    const auto read = [](const CDriverIOProvider& io, VARIANT* value) {
        // Wraps the text in a Variant so that ReadValue and the BSTR overload of Deliver can be
        // used. The value is set even when the read fails; ReadValue then drops it. A null reply
        // is refused there too.
        std::string text;
        const HRESULT hr = io.DoFormattedReadString(text);
        *value = Variant(text).Detach();
        return hr;
    };
    return ReadValue(node_, "FormattedReadString", timeout, true, read, reply, In("lTimeout", timeout),
                     Out("pbstrResult", reply));
}

HRESULT CDriverIOManager::FormattedReadNumber(VARTYPE type, VARIANT* value, bool flushToEnd,
                                              int32_t timeout) {
    return ReadValue(node_, "FormattedReadNumber", timeout, true, NumberReader(type, flushToEnd), value,
                     In("type", type), In("bFlushToEnd", flushToEnd), In("lTimeout", timeout),
                     Out("pData", value));
}

template <class T>
HRESULT CDriverIOManager::FormattedReadNumber(T* value, bool flushToEnd, int32_t timeout) {
    // *value changes only on success. For an int32_t, an answer of 3e9 is above 2147483647 and
    // ends in the out-of-range failure from Deliver.
    return ReadValue(node_, "FormattedReadNumber", timeout, true, NumberReader(kTypeOf<T>, flushToEnd), value,
                     In("bFlushToEnd", flushToEnd), In("lTimeout", timeout), Out("pValue", value));
}

template HRESULT CDriverIOManager::FormattedReadNumber(uint8_t*, bool, int32_t);
template HRESULT CDriverIOManager::FormattedReadNumber(int32_t*, bool, int32_t);
template HRESULT CDriverIOManager::FormattedReadNumber(double*, bool, int32_t);

HRESULT CDriverIOManager::FormattedReadList(VARTYPE type, std::string_view separator, SAFEARRAY** values,
                                            int32_t timeout) {
    return ReadList(node_, type, separator, values, timeout);
}

HRESULT CDriverIOManager::FormattedReadList(VARTYPE type, std::string_view separator, VARIANT* values,
                                            int32_t timeout) {
    return ReadList(node_, type, separator, values, timeout);
}

template <class T>
HRESULT CDriverIOManager::FormattedReadList(std::span<T> values, int32_t* actualLength,
                                            std::string_view separator, int32_t timeout) {
    // Tested here because ReadValue does not look inside a Buffer. The count is then zeroed before
    // the read, so a failed one shows no elements rather than an old number.
    if (!actualLength) return E_POINTER;
    *actualLength = 0;
    return ReadValue(node_, "FormattedReadList", timeout, true, ListReader(kTypeOf<T>, separator),
                     Buffer<T>{values, actualLength}, OutArray("pValues", values),
                     In("lMaxLength", Length(values)), Out("plActualLength", actualLength),
                     In("strListSeparator", separator), In("lTimeout", timeout));
}

template HRESULT CDriverIOManager::FormattedReadList(std::span<BSTR>, int32_t*, std::string_view, int32_t);
template HRESULT CDriverIOManager::FormattedReadList(std::span<uint8_t>, int32_t*, std::string_view, int32_t);
template HRESULT CDriverIOManager::FormattedReadList(std::span<int32_t>, int32_t*, std::string_view, int32_t);
template HRESULT CDriverIOManager::FormattedReadList(std::span<double>, int32_t*, std::string_view, int32_t);

HRESULT CDriverIOManager::FormattedReadIEEEBlock(VARTYPE type, SAFEARRAY** data, bool seekToBlock,
                                                 bool flushToEnd, int32_t timeout, bool poll) {
    return ReadBlock(node_, type, data, seekToBlock, flushToEnd, timeout, poll);
}

HRESULT CDriverIOManager::FormattedReadIEEEBlock(VARTYPE type, VARIANT* data, bool seekToBlock,
                                                 bool flushToEnd, int32_t timeout, bool poll) {
    return ReadBlock(node_, type, data, seekToBlock, flushToEnd, timeout, poll);
}

template <class T>
HRESULT CDriverIOManager::FormattedReadIEEEBlock(std::span<T> values, int32_t* actualLength, bool seekToBlock,
                                                 bool flushToEnd, int32_t timeout) {
    // There is no poll argument here, so flushToEnd alone decides on the poll, as in ReadBlock
    // when its poll is true.
    return ReadValue(node_, "FormattedReadIEEEBlock", timeout, flushToEnd,
                     BlockReader(kTypeOf<T>, seekToBlock, flushToEnd), Buffer<T>{values, actualLength},
                     OutArray("pValues", values), In("lMaxLength", Length(values)),
                     Out("plActualLength", actualLength), In("bSeekToBlock", seekToBlock),
                     In("bFlushToEnd", flushToEnd), In("lTimeout", timeout));
}

template HRESULT CDriverIOManager::FormattedReadIEEEBlock(std::span<uint8_t>, int32_t*, bool, bool, int32_t);
template HRESULT CDriverIOManager::FormattedReadIEEEBlock(std::span<int32_t>, int32_t*, bool, bool, int32_t);
template HRESULT CDriverIOManager::FormattedReadIEEEBlock(std::span<double>, int32_t*, bool, bool, int32_t);

HRESULT CDriverIOManager::FormattedFlushWrite(bool sendEnd, int32_t timeout) {
    const auto flush = [&](const CDriverIOProvider& io) { return io.DoFormattedFlushWrite(sendEnd); };
    // Polls whatever sendEnd is. Writes that left their text in the buffer made no poll, so an
    // error caused by them can show up here.
    return Transfer(node_, "FormattedFlushWrite", timeout, true, flush, In("bSendEND", sendEnd),
                    In("lTimeout", timeout));
}

HRESULT CDriverIOManager::FormattedFlushRead(int32_t timeout) {
    const auto flush = [](const CDriverIOProvider& io) { return io.DoFormattedFlushRead(); };
    return Transfer(node_, "FormattedFlushRead", timeout, true, flush, In("lTimeout", timeout));
}

HRESULT CDriverIOManager::FormattedSetBufferSize(int32_t mask, int32_t size) {
    // Changes a setting and exchanges no data, so Traced is enough: no time-out, no exchange lock,
    // no mode and no poll.
    return Traced(
        node_, "FormattedSetBufferSize", [&](auto& io) { return io.DoFormattedSetBufferSize(mask, size); },
        In("mask", mask), In("lSize", size));
}

}  // namespace mervon
