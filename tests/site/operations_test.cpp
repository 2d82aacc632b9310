// Every transfer of the I/O manager over GPIB, a serial line and the built-in socket: what it sends, whether
// the status is asked for after it, what it gives, and how the trace shows it.
#include <gtest/gtest.h>

#include <array>
#include <functional>

#include "framework/object/io_manager.h"
#include "framework/support/buffers.h"
#include "framework/trace/tracer.h"
#include "framework/transport/visa_provider.h"
#include "tests/analyzer/analyzer.h"
#include "tests/framework/recorded_calls.h"
#include "tests/framework/test_driver.h"
#include "tests/fresh_home.h"
#include "tests/site/instrument.h"
#include "tests/site/register.h"

using namespace std::string_literals;

namespace {

// ---- What an operation gives, as text

template <class T>
struct Buffer {
    T values[4] = {};
    // Stays at -1 when a call does not set it, and Take then gives an empty text.
    int32_t length = -1;
};

template <class Number>
std::string Take(Number number) {
    return NumberText(number);
}
std::string Take(std::string text) {
    return text;
}
std::string Take(BSTR text) {
    const std::string taken = Utf8(text);
    SysFreeString(text);
    return taken;
}
// The conversion works in place on the copy that came in by value, so the caller's element keeps
// its type.
std::string TextOfValue(Variant value) {
    EXPECT_EQ(VariantChangeType(&value, &value, 0, VT_BSTR), S_OK);
    return Utf8(value.Get().bstrVal);
}
/// The type of the elements, then these: "3: 1 2".
std::string Take(SAFEARRAY* array) {
    VARTYPE type = VT_EMPTY;
    SafeArrayGetVartype(array, &type);
    // The owner frees the array once its text is made. VT_UI1 is 17, so the bytes A, B and a line
    // feed give "17: 65 66 10"; an empty array gives its type alone, as in "5:".
    const Variant owner(type, array);
    std::string text = std::to_string(type) + ":";
    for (int32_t i = 0; const auto element = ElementAt(array, i); ++i) text += " " + TextOfValue(*element);
    return text;
}
std::string Take(VARIANT value) {
    if (value.vt & VT_ARRAY) return Take(value.parray);
    return std::to_string(value.vt) + ": " + TextOfValue(Variant::Attach(value));
}
template <class T>
std::string Take(Buffer<T> buffer) {
    std::string text;
    // An empty element still gets its blank: A, nothing and "B C" come out with two blanks after
    // the A.
    for (int32_t i = 0; i < buffer.length; ++i) text += (i ? " " : "") + Take(buffer.values[i]);
    return text;
}

/// Makes a call with a variable for its result, and gives that or the error.
template <class Result, class Call>
std::function<std::string()> Into(Call call) {
    // The call is copied into the function, which runs after Into has returned.
    return [call] {
        // Each run starts with a fresh result, so a value cannot stem from the run before. A
        // success code other than S_OK counts as a failure too.
        Result result{};
        return call(&result) == S_OK ? Take(result) : "fails: " + TakeErrorText();
    };
}

// ---- The bench

const std::string kEnd = "\n<END>";
const std::string kPoll = "*ESR?" + kEnd;

// The values index kLineNames and the list of bus types in TheSessionTellsItsBus, so both must
// keep this order.
enum Line { kGpib, kSerial, kSocket };
constexpr const char* kLineNames[] = {"Gpib", "Serial", "Socket"};

class Operations : public testing::TestWithParam<Line> {
protected:
    void SetUp() override {
        // The module must be known before Initialize looks for SITE. Nothing in this set-up may
        // send a byte, as tests such as PlainWrites compare everything since the start.
        RegisterSiteModule();
        ASSERT_EQ(driver->Provider().Initialize(GetParam() == kSocket ? analyzer.Resource() : "SITE"), S_OK);
        ASSERT_EQ(io.SetIOTimeout(kGenerousTimeout), S_OK);
        // Makes the polling operations send *ESR? after their transfer, which is what kPoll
        // expects. Tests that leave a message open or an answer half read switch it off.
        driver->flags.QueryInstrumentStatus = true;
        io.PushCommand("Q?");
        tracer_.SetTraceState(true);
    }

    void AnswerWith(const std::string& reply) {
        analyzer.Answer("Q?", reply);
        instrument.Answer("Q?", reply + "\n");
    }
    /// For a read: its answer is on the way, and the query is forgotten.
    void Ask(const std::string& reply) {
        AnswerWith(reply);
        // Sent without a poll, as *ESR? between the query and the read would cost the answer: a
        // new message drops what was not read.
        EXPECT_EQ(io.InstrWriteNoPoll("Q?"), S_OK);
        TakeSent();
    }
    /// Since the last look. Only GPIB shows END.
    void ExpectSent(std::string expected) {
        // The expected text is written as GPIB shows it. A serial line and the socket keep the
        // line feed and lose only the marker.
        static const std::regex end("<END>");
        if (GetParam() != kGpib) expected = std::regex_replace(expected, end, "");
        EXPECT_EQ(TakeSent(), expected);
    }
    /// `record` has the methods and the names of their parameters; those that come in stand first.
    template <class Call>
    auto Traced(const std::string& record, const Call& call) {
        // The file is open for this one call, so it holds nothing of what came before. Line ends
        // become blanks, hence the blank ahead of record. The file is removed so that the next
        // Traced of the same test starts anew.
        const std::filesystem::path file = home.Path() / "run.xml";
        tracer_.TraceName = file;
        EXPECT_EQ(tracer_.OpenTraceFile(), S_OK);
        const auto result = call();
        tracer_.CloseTraceFile();
        std::string calls = RecordedCalls(file, false);
        std::ranges::replace(calls, '\n', ' ');
        EXPECT_EQ(calls, " " + record);
        std::filesystem::remove(file);
        return result;
    }

    struct Reading {
        std::function<std::string()> call;
        std::string reply, gives, record;
        // A row that leaves this out expects one status query after the read; an empty text stands
        // for a read that must send nothing.
        std::string sent = kPoll;
    };
    void ExpectReading(const Reading& row) {
        SCOPED_TRACE(row.record + " of " + row.reply);
        Ask(row.reply);
        EXPECT_EQ(Traced(row.record, row.call), row.gives);
        ExpectSent(row.sent);
    }

    FreshHome home;
    Analyzer analyzer;
    // For the socket this instrument exists but is not opened. It is declared before the driver,
    // so the driver is released first.
    Instrument instrument{"SITE", GetParam() == kGpib ? adapter::Bus::Gpib : adapter::Bus::Serial};
    const ComPtr<TestDriver> driver = TestDriver::Create();
    CDriverIOManager& io = driver->IO();

private:
    std::string TakeSent() {
        if (GetParam() != kSocket) return instrument.TakeEvents();
        const std::string all = analyzer.ReceivedBytes();
        // The analyzer returns all bytes since its start. With 3 seen and 10 there now, this gives
        // the last 7 and sets seen_ to 10.
        return all.substr(std::exchange(seen_, all.size()));
    }

    CTraceOwner& tracer_ = static_cast<CTraceOwner&>(driver->Tracer());
    size_t seen_ = 0;
};

INSTANTIATE_TEST_SUITE_P(Over, Operations, testing::Values(kGpib, kSerial, kSocket),
                         [](const auto& info) { return kLineNames[info.param]; });

// ---- Writes

constexpr uint8_t kBytes[] = {200, '\n'};
constexpr int16_t kShorts[] = {0x0102, -2};
constexpr int32_t kLongs[] = {0x01020304, -2};
constexpr double kReals[] = {1.5, -2e20};
// 1.5 and -2e20 as 64-bit IEEE reals, high byte first. The suffix s keeps the zeros, at the first
// of which a plain literal would end.
const std::string kRealBytes = "\x3F\xF8\0\0\0\0\0\0\xC4\x25\xAF\x1D\x78\xB5\x8C\x40"s;

TEST_P(Operations, PlainWrites) {
    // The line feed in the middle is data and must go out as it is; the one at the end already is
    // the terminator and must not be doubled.
    const uint8_t bytes[] = {'A', '\n', 'B', '\n'};
    const Variant owner = ArrayOf<uint8_t>(VT_UI1, bytes);
    SAFEARRAY* array = owner.Get().parray;
    // The count comes by reference because it is an argument beside the call that fills it: it is
    // read only in here, when that call is done.
    const auto counted = [&](HRESULT hr, const int32_t& count) { return count == 4 ? hr : E_FAIL; };
    int32_t count[2] = {};
    // The row with 2 of the 4 bytes sends A and one line feed, not two; -1 sends all 4. The NoPoll
    // rows expect no kPoll.
    const struct {
        std::function<HRESULT()> call;
        std::string sent, record;
    } writes[] = {
        {[&] { return io.InstrPrintf("A %d", 5); }, "A 5" + kEnd + kPoll, "InstrPrintf strCmd"},
        {[&] { return io.InstrPrintfNoPoll("A %s", "ON"); }, "A ON" + kEnd, "InstrPrintfNoPoll strCmd"},
        {[&] { return io.InstrPrintCommand(); }, "Q?" + kEnd + kPoll, "InstrPrintCommand strCommand"},
        {[&] { return io.InstrPrintCommandNoPoll(); }, "Q?" + kEnd, "InstrPrintCommandNoPoll strCommand"},
        {[&] { return io.PollInstrumentErrors(); }, kPoll, "PollInstrumentErrors"},
        {[&] { return io.InstrWrite("A"); }, "A" + kEnd + kPoll, "InstrWrite strCommand lTimeout"},
        {[&] { return io.InstrWriteNoPoll("A"); }, "A" + kEnd, "InstrWriteNoPoll strCommand lTimeout"},
        {[&] { return io.InstrWrite(array, 2); }, "A" + kEnd + kPoll, "InstrWrite psa cbDesired lTimeout"},
        {[&] { return io.InstrWriteNoPoll(array, -1); }, "A\nB" + kEnd,
         "InstrWriteNoPoll psa cbDesired lTimeout"},
        {[&] { return counted(io.InstrWrite(bytes, &count[0]), count[0]); }, "A\nB" + kEnd + kPoll,
         "InstrWrite cbDesired lTimeout pBuf pcbActual"},
        {[&] { return counted(io.InstrWriteNoPoll(bytes, &count[1]), count[1]); }, "A\nB" + kEnd,
         "InstrWriteNoPoll pBuf cbDesired lTimeout pcbActual"},
    };
    for (const auto& row : writes) {
        SCOPED_TRACE(row.record);
        EXPECT_EQ(Traced(row.record, row.call), S_OK) << TakeErrorText();
        ExpectSent(row.sent);
    }
}

TEST_P(Operations, FormattedWritesLeaveWithTheEndOfTheirMessage) {
    // 70000.25 tells the types apart: as VT_I4 it is written 70000, while VT_VARIANT keeps the
    // type it has and gives 70000.25.
    const Variant real(70000.25), reals = ArrayOf<double>(VT_R8, kReals);
    const Variant longs = ArrayOf<int32_t>(VT_I4, kLongs);
    const float single[] = {1.5};
    const Variant singles = ArrayOf<float>(VT_R4, single);
    const std::string number = "FormattedWriteNumber val bFlushAndEnd lTimeout";
    const std::string anyNumber = "FormattedWriteNumber data type bFlushAndEnd lTimeout";
    const std::string list = "FormattedWriteList pValues lLength strListSeparator bFlushAndEnd lTimeout";
    const std::string block = "FormattedWriteIEEEBlock strCommand pValues lLength bFlushAndEnd lTimeout";
    // A block header is #, the number of digits, then the number of bytes: two reals are 16 bytes
    // and give #216, two shorts are 4 and give #14. The array of floats written as VT_I2 turns 1.5
    // into 2.
    const struct {
        std::function<HRESULT(bool end)> call;
        std::string sent, record;
    } writes[] = {
        {[&](bool end) { return io.FormattedWriteString("A", end); }, "A",
         "FormattedWriteString strData bFlushAndEnd lTimeout"},

        {[&](bool end) { return io.FormattedWriteNumber<uint8_t>(200, end); }, "200", number},
        {[&](bool end) { return io.FormattedWriteNumber<int32_t>(-70000, end); }, "-70000", number},
        {[&](bool end) { return io.FormattedWriteNumber(0.125, end); }, "0.125", number},
        {[&](bool end) { return io.FormattedWriteNumber(real.Get(), VT_I4, end); }, "70000", anyNumber},
        {[&](bool end) { return io.FormattedWriteNumber(real.Get(), VT_VARIANT, end); }, "70000.25",
         anyNumber},

        {[&](bool end) { return io.FormattedWriteList<uint8_t>(kBytes, ",", end); }, "200,10", list},
        {[&](bool end) { return io.FormattedWriteList<int32_t>(kLongs, "; ", end); }, "16909060; -2", list},
        {[&](bool end) { return io.FormattedWriteList<double>(kReals, ",", end); }, "1.5,-2e+20", list},
        {[&](bool end) { return io.FormattedWriteList(reals.Get(), VT_R8, " ", end); }, "1.5 -2e+20",
         "FormattedWriteList data type strListSeparator lTimeout"},
        {[&](bool end) { return io.FormattedWriteList(singles.Get().parray, VT_I2, ",", end); }, "2",
         "FormattedWriteList psa type strListSeparator lTimeout"},

        // The line feed that this block ends with is data, and not the end of the message.
        {[&](bool end) { return io.FormattedWriteIEEEBlock<uint8_t>("B ", kBytes, end); }, "B #12\xC8\n",
         block},
        {[&](bool end) { return io.FormattedWriteIEEEBlock<int16_t>("B ", kShorts, end); },
         "B #14\x01\x02\xFF\xFE", block},
        {[&](bool end) { return io.FormattedWriteIEEEBlock<int32_t>("B ", kLongs, end); },
         "B #18\x01\x02\x03\x04\xFF\xFF\xFF\xFE", block},
        {[&](bool end) { return io.FormattedWriteIEEEBlock<double>("B ", kReals, end); },
         "B #216" + kRealBytes, block},
        {[&](bool end) { return io.FormattedWriteIEEEBlock("B ", singles.Get(), end); }, "B #14\x3F\xC0\0\0"s,
         "FormattedWriteIEEEBlock strCommand data bFlushAndEnd lTimeout"},
        {[&](bool end) { return io.FormattedWriteIEEEBlock("B ", longs.Get().parray, end); },
         "B #18\x01\x02\x03\x04\xFF\xFF\xFF\xFE",
         "FormattedWriteIEEEBlock strCommand pData bFlushAndEnd lTimeout"},
    };
    for (const auto& row : writes) {
        SCOPED_TRACE(row.record + " as " + row.sent);
        // Each row is run in three steps. With end it leaves at once and is polled; without end
        // nothing leaves, not even a poll; the flush then sends the same bytes as the first step.
        EXPECT_EQ(Traced(row.record, [&] { return row.call(true); }), S_OK) << TakeErrorText();
        ExpectSent(row.sent + kEnd + kPoll);

        EXPECT_EQ(row.call(false), S_OK);
        ExpectSent("");
        const auto flush = [&] { return io.FormattedFlushWrite(true); };
        EXPECT_EQ(Traced("FormattedFlushWrite bSendEND lTimeout", flush), S_OK);
        ExpectSent(row.sent + kEnd + kPoll);
    }
}

TEST_P(Operations, AFlushWithoutEndLeavesTheMessageOpen) {
    // The first flush leaves a message open on the bus. With the status query off, no *ESR? can be
    // written into it.
    driver->flags.QueryInstrumentStatus = false;
    EXPECT_EQ(io.FormattedWriteString("FREQ ", false), S_OK);
    EXPECT_EQ(io.FormattedFlushWrite(false), S_OK);
    ExpectSent("FREQ ");
    EXPECT_EQ(io.InstrWrite("5"), S_OK);
    ExpectSent("5" + kEnd);
}

TEST_P(Operations, ASmallBufferCutsNoMessageShort) {
    // The message has 8 characters and the buffer 2, so it cannot wait there whole. However it is
    // cut up, END may come only once, after the last byte.
    const auto shrink = [&] { return io.FormattedSetBufferSize(VISA_BUFFER_BOTH, 2); };
    EXPECT_EQ(Traced("FormattedSetBufferSize mask lSize", shrink), S_OK);
    EXPECT_EQ(io.FormattedWriteString("LIST ", false), S_OK);
    EXPECT_EQ(io.FormattedWriteString("1,2", true), S_OK);
    ExpectSent("LIST 1,2" + kEnd + kPoll);
}

TEST_P(Operations, AFailureDropsAHalfWrittenMessage) {
    EXPECT_EQ(io.FormattedWriteString("LIST ", false), S_OK);
    // The null array makes the call fail with nothing of its own sent. LIST has to go with it, or
    // the next message would be LIST NEXT. The instrument is cleared and its status still asked
    // for; the socket shows no sign of the clear.
    EXPECT_EQ(io.InstrWrite(nullptr, -1), HResult(0x80044214));
    EXPECT_EQ(io.FormattedWriteString("NEXT", true), S_OK);
    ExpectSent((GetParam() == kSocket ? "" : "<clear>") + kPoll + "NEXT" + kEnd + kPoll);
}

// ---- Queries and reads

TEST_P(Operations, Queries) {
    const std::string whole = "InstrQuery strCommand plResult", real = "InstrQuery strCommand pdResult";
    const std::string ownText = "InstrQueryCommand strCommand cchDesired lTimeout";
    const std::string ownWhole = "InstrQueryCommand strCommand lTimeout plResult";
    const std::string ownReal = "InstrQueryCommand strCommand lTimeout pdResult";
    // The reply in each type: narrow whole numbers get its low bits.
    const std::string reply = "106000.1", byte = "16", word = "-25072", single = "106000.1015625";
    // The reply begins with the first keyword but equals only the second, so 7 shows that whole
    // replies are compared.
    const CEnumCommand keywords[] = {{6, "106000"}, {7, reply}};
    // 106000 is 0x19E10. Its low byte 0x10 is 16; its low 16 bits 0x9E10 are 40464, which as a
    // signed number is 40464 - 65536 = -25072. Floats of this size lie 1/128 apart, and
    // 106000.1015625 is the nearest to the reply.
    const struct {
        std::function<std::string()> call;
        std::string gives, record;
    } queries[] = {
        {Into<std::string>([&](auto* r) { return io.InstrQuery("Q?", r, 99); }), reply,
         "InstrPrintf strCommand cchDesired &amp;bstrResult"},
        {Into<uint8_t>([&](auto* r) { return io.InstrQueryByte("Q?", r); }), byte, whole},
        {Into<int16_t>([&](auto* r) { return io.InstrQueryShort("Q?", r); }), word, whole},
        {Into<int32_t>([&](auto* r) { return io.InstrQuery("Q?", r); }), "106000", whole},
        {Into<float>([&](auto* r) { return io.InstrQueryFloat("Q?", r); }), single, real},
        {Into<double>([&](auto* r) { return io.InstrQuery("Q?", r); }), reply, real},

        {Into<std::string>([&](auto* r) { return io.InstrQueryf("%s?", r, 99, "Q"); }), reply,
         "InstrPrintf strCmd cchDesired &amp;bstrResult"},
        {Into<uint8_t>([&](auto* r) { return io.InstrQueryf("%s?", r, "Q"); }), byte,
         "InstrQueryf strCmd pbResult"},
        {Into<int16_t>([&](auto* r) { return io.InstrQueryf("%s?", r, "Q"); }), word,
         "InstrQueryf strCmd psResult"},
        {Into<int32_t>([&](auto* r) { return io.InstrQueryf("%s?", r, "Q"); }), "106000",
         "InstrQueryf strCmd plResult"},
        {Into<float>([&](auto* r) { return io.InstrQueryf("%s?", r, "Q"); }), single,
         "InstrQueryf strCmd pfResult"},
        {Into<double>([&](auto* r) { return io.InstrQueryf("%s?", r, "Q"); }), reply,
         "InstrQueryf strCmd pdResult"},

        {Into<std::string>([&](auto* r) { return io.InstrQueryCommand(r, 99); }), reply, ownText},
        {Into<BSTR>([&](auto* r) { return io.InstrQueryCommandBstr(r); }), reply, ownText},
        {Into<uint8_t>([&](auto* r) { return io.InstrQueryCommandByte(r); }), byte, ownWhole},
        {Into<int16_t>([&](auto* r) { return io.InstrQueryCommandShort(r); }), word, ownWhole},
        {Into<int32_t>([&](auto* r) { return io.InstrQueryCommand(r); }), "106000", ownWhole},
        {Into<float>([&](auto* r) { return io.InstrQueryCommandFloat(r); }), single, ownReal},
        {Into<double>([&](auto* r) { return io.InstrQueryCommand(r); }), reply, ownReal},
        {Into<int32_t>([&](auto* r) { return io.InstrQueryCommandEnum({keywords}, r); }), "7",
         "InstrQueryCommandEnum lTimeout " + ownText + " peResult"},
    };
    AnswerWith(reply);
    for (const auto& row : queries) {
        SCOPED_TRACE(row.record + " giving " + row.gives);
        EXPECT_EQ(Traced(row.record, row.call), row.gives);
        ExpectSent("Q?" + kEnd + kPoll);
    }
}

TEST_P(Operations, TextAndByteReads) {
    const std::string text = "InstrRead cchDesired lTimeout bRemoveTrailing &amp;bstrResult";
    // The read of 1 byte leaves B behind, which must not turn up in the row below it. For
    // InstrReadReply, #11 announces one byte, a line feed, so the answer ends only at the second
    // line feed, and all 5 bytes come although 2 is passed.
    const Reading reads[] = {
        {Into<std::string>([&](auto* r) { return io.InstrRead(r, 99, kKeepTimeout, true); }), "AB", "AB",
         text},
        {Into<std::string>([&](auto* r) { return io.InstrRead(r, 1, kKeepTimeout, true); }), "AB", "A", text},
        {Into<SAFEARRAY*>([&](auto* r) { return io.InstrRead(r, 99); }), "AB", "17: 65 66 10",
         "InstrRead cbDesired lTimeout ppsa"},
        {Into<Buffer<uint8_t>>([&](auto* r) { return io.InstrRead(r->values, &r->length); }), "AB",
         "65 66 10", "InstrRead cbDesired lTimeout plActualLength pBuf"},
        {Into<SAFEARRAY*>([&](auto* r) { return io.InstrReadReply(r, 2); }), "#11\n", "17: 35 49 49 10 10",
         "InstrRead cbDesired lTimeout ppsa", ""},
        {Into<std::string>([&](auto* r) { return io.FormattedReadString(r); }), "A,B", "A,B\n",
         "FormattedReadString lTimeout &amp;bstrResult"},
        {Into<BSTR>([&](auto* r) { return io.FormattedReadString(r); }), "A,B", "A,B\n",
         "FormattedReadString lTimeout pbstrResult"},
    };
    for (const Reading& row : reads) ExpectReading(row);
}

TEST_P(Operations, NumberAndListReads) {
    const std::string number = "FormattedReadNumber bFlushToEnd lTimeout pValue";
    const std::string array = "FormattedReadList type strListSeparator lTimeout pData";
    const std::string buffer =
        "FormattedReadList lMaxLength strListSeparator lTimeout pValues plActualLength";
    const auto readNumber = [&](auto* r) { return io.FormattedReadNumber(r, true); };
    const auto readList = [&]<class T>(Buffer<T>* r) {
        return io.FormattedReadList<T>(r->values, &r->length, ",");
    };
    const auto readArray = [&](VARTYPE type) {
        return [&, type](auto* r) { return io.FormattedReadList(type, ";", r); };
    };
    // Flushing to the end drops the 9 after the first comma. 300 does not fit a byte and fails,
    // unlike in InstrQueryByte, which keeps the low bits; this failure brings a poll but no clear.
    // -70000.75 is rounded to -70001 and not cut. A,,B C has an empty second element, and with ;
    // as the separator the comma in A,B is text.
    const Reading reads[] = {
        {Into<uint8_t>(readNumber), "+2.0E+02,9", "200", number},
        {Into<uint8_t>(readNumber), "300", "fails: The instrument's answer is out of range", number},
        {Into<int32_t>(readNumber), "-70000.75", "-70001", number},
        {Into<double>(readNumber), "-1.25E-3", "-0.00125", number},
        {Into<VARIANT>([&](auto* r) { return io.FormattedReadNumber(VT_R8, r, true); }), "2.5", "5: 2.5",
         "FormattedReadNumber type bFlushToEnd lTimeout pData"},

        {Into<Buffer<BSTR>>(readList), "A,,B C", "A  B C", buffer},
        {Into<Buffer<uint8_t>>(readList), "1,200", "1 200", buffer},
        {Into<Buffer<int32_t>>(readList), "-70000,+2", "-70000 2", buffer},
        {Into<Buffer<double>>(readList), "1.5,-2E+20", "1.5 -2e+20", buffer},
        {Into<SAFEARRAY*>(readArray(VT_R4)), "1.5;2", "4: 1.5 2", array},
        {Into<VARIANT>(readArray(VT_BSTR)), "A,B;C", "8: A,B C", array},
        {Into<VARIANT>(readArray(VT_BOOL)), "1;0", "2: 1 0", array},  // unknown types count as 16 bits
    };
    for (const Reading& row : reads) ExpectReading(row);
}

TEST_P(Operations, BlockReads) {
    const std::string array = "FormattedReadIEEEBlock type bSeekToBlock bFlushToEnd lTimeout pData";
    const std::string buffer =
        "FormattedReadIEEEBlock lMaxLength bSeekToBlock bFlushToEnd lTimeout pValues plActualLength";
    const auto readBuffer = [&]<class T>(Buffer<T>* r) {
        return io.FormattedReadIEEEBlock<T>(r->values, &r->length, true, true);
    };
    const auto readArray = [&](VARTYPE type, bool flushToEnd = true) {
        return [=, this](auto* r) { return io.FormattedReadIEEEBlock(type, r, true, flushToEnd); };
    };
    // In the first row the reader skips DATA, reads 1 digit after the # and takes 3 bytes, two of
    // them line feeds; ;REST is flushed. #10 is a block of 0 bytes and gives an empty array. #15
    // has one byte more than the buffer has places. The last row does not flush, so no status
    // query may follow: it would go out while part of the answer is unread.
    const Reading reads[] = {
        {Into<Buffer<uint8_t>>(readBuffer), "DATA #13\n\xC8\n;REST", "10 200 10", buffer},
        {Into<Buffer<int32_t>>(readBuffer), "#18\x01\x02\x03\x04\xFF\xFF\xFF\xFE", "16909060 -2", buffer},
        {Into<Buffer<double>>(readBuffer), "#216" + kRealBytes, "1.5 -2e+20", buffer},
        {Into<Buffer<uint8_t>>(readBuffer), "#15ABCDE",
         "fails: The instrument's answer has 5 values, where at most 4 are expected", buffer},
        {Into<SAFEARRAY*>(readArray(VT_R4)), "#14\x3F\xC0\0\0"s, "4: 1.5", array},
        {Into<SAFEARRAY*>(readArray(VT_R8)), "#10", "5:", array},
        {Into<VARIANT>(readArray(VT_I2)), "#14\x01\x02\xFF\xFE", "2: 258 -2", array},
        {Into<VARIANT>(readArray(VT_BSTR)), "#12\x01\x02", "2: 258", array},  // no type for a block
        {Into<VARIANT>(readArray(VT_UI1, false)), "#11A", "17: 65", array, ""},
    };
    for (const Reading& row : reads) ExpectReading(row);
}

TEST_P(Operations, AReadWithoutFlushLeavesTheRestForTheNext) {
    driver->flags.QueryInstrumentStatus = false;
    const auto number = Into<int32_t>([&](auto* r) { return io.FormattedReadNumber(r, false); });
    const auto block =
        Into<VARIANT>([&](auto* r) { return io.FormattedReadIEEEBlock(VT_UI1, r, true, false); });
    const auto rest = Into<std::string>([&](auto* r) { return io.FormattedReadString(r); });
    // The reads take one item each: 7, 9, then two blocks of one byte, A and B. The text read gets
    // the bytes right behind B.
    Ask("7,9,#11A,#11B;REST");
    EXPECT_EQ(number(), "7");
    EXPECT_EQ(number(), "9");
    EXPECT_EQ(block(), "17: 65");
    EXPECT_EQ(block(), "17: 66");
    EXPECT_EQ(rest(), ";REST\n");

    // What is left of one answer is never taken for the next, flushed or not.
    for (const bool flush : {true, false}) {
        // Only 1 is read, so 2 is left over. After a flush it must be gone, and a further read
        // fails; without one the next write has to drop it, or the text would not be 3 alone.
        Ask("1,2");
        EXPECT_EQ(number(), "1");
        if (flush) {
            EXPECT_EQ(Traced("FormattedFlushRead lTimeout", [&] { return io.FormattedFlushRead(); }), S_OK);
            // A read that finds nothing waits out its time, so the limit is short here and is put
            // back for the next Ask.
            EXPECT_EQ(io.SetIOTimeout(20), S_OK);
            EXPECT_TRUE(number().starts_with("fails: Mervon: IO "));
            EXPECT_EQ(io.SetIOTimeout(kGenerousTimeout), S_OK);
        }
        Ask("3");
        EXPECT_EQ(rest(), "3\n");
    }
}

TEST_P(Operations, AValueIsWithheldWhenTheInstrumentReportsAnError) {
    // Both ends now report an error. Ask does not poll, so it is the read itself that meets it,
    // after a good answer has come in, and the caller's variable must stay as it was.
    analyzer.Answer("*ESR?", "32");
    instrument.Answer("*ESR?", "32\n");
    Ask("1,2");
    Variant list;
    EXPECT_EQ(io.FormattedReadList(VT_I4, ",", list.Out()), HResult(0x80047001));
    EXPECT_EQ(list.Get().vt, VT_EMPTY);
    Ask("text");
    Bstr text;
    EXPECT_EQ(io.FormattedReadString(text.Out()), HResult(0x80047001));
    EXPECT_EQ(text.Get(), nullptr);
}

// ---- Settings of the transfers

TEST_P(Operations, BlocksFollowTheInstrumentsByteOrder) {
    const CDriverIOProvider& provider = driver->Provider();
    const auto bigEndian = Into<bool>([&](bool* r) { return provider.GetInstrumentBigEndian(r); });
    EXPECT_EQ(bigEndian(), "1");
    EXPECT_EQ(provider.SetInstrumentBigEndian(false), S_OK);
    EXPECT_EQ(bigEndian(), "0");

    // 0x0102 now goes out as 02 01 and -2 as FE FF, while the header is text and stays the same.
    // The read below turns 02 01 into 258 again.
    EXPECT_EQ(io.FormattedWriteIEEEBlock<int16_t>("B ", kShorts, true), S_OK);
    ExpectSent("B #14\x02\x01\xFE\xFF" + kEnd + kPoll);
    Ask("#12\x02\x01");
    EXPECT_EQ(Into<VARIANT>([&](auto* r) { return io.FormattedReadIEEEBlock(VT_I2, r, true, true); })(),
              "2: 258");
}

TEST_P(Operations, CommandsAndRepliesMayHaveOtherTerminators) {
    driver->Provider().SetReadTerminator("\r\n");
    // AnswerWith adds the line feed, so the instrument's answer ends with both characters, and
    // both are taken off. The write terminator has not changed yet.
    AnswerWith("text\r");
    EXPECT_EQ(Into<std::string>([&](auto* r) { return io.InstrQuery("Q?", r, 99); })(), "text");
    ExpectSent("Q?" + kEnd + kPoll);

    driver->Provider().SetWriteTerminator("\r\n");
    EXPECT_EQ(io.InstrWriteNoPoll("A"), S_OK);
    EXPECT_EQ(io.InstrWriteNoPoll("B\r\n"), S_OK);
    ExpectSent("A\r" + kEnd + "B\r" + kEnd);
}

TEST_P(Operations, AReadEndsAtTheTerminationCharacter) {
    driver->flags.QueryInstrumentStatus = false;
    const auto character = Into<uint8_t>([&](auto* r) { return io.GetTerminationCharacter(r); });
    const auto enabled = Into<bool>([&](auto* r) { return io.GetTerminationCharacterEnabled(r); });
    const auto read = Into<std::string>([&](auto* r) { return io.InstrRead(r, 4, kKeepTimeout, false); });
    const auto enable = [&](bool on) {
        return Traced("SetTerminationCharacterEnabled bEnable",
                      [&] { return io.SetTerminationCharacterEnabled(on); });
    };
    EXPECT_EQ(Traced("SetTerminationCharacter val", [&] { return io.SetTerminationCharacter(';'); }), S_OK);
    EXPECT_EQ(Traced("GetTerminationCharacter pVal", character), "59");

    // The answer is 6 bytes, the line feed included. With the character on, the read ends after
    // the first semicolon although 4 bytes are allowed; with it off, the next takes the 4 that are
    // left, past the semicolon among them.
    Ask("A;B;C");
    EXPECT_EQ(enable(true), S_OK);
    EXPECT_EQ(Traced("GetTerminationCharacterEnabled pbEnable", enabled), "1");
    EXPECT_EQ(read(), "A;");
    EXPECT_EQ(enable(false), S_OK);
    EXPECT_EQ(enabled(), "0");
    EXPECT_EQ(read(), "B;C\n");
}

TEST_P(Operations, WithoutSendEndAMessageGoesOn) {
    const auto enabled = Into<bool>([&](auto* r) { return io.GetSendEndEnabled(r); });
    const uint8_t start[] = {'A', ' '};
    int32_t written = 0;
    EXPECT_EQ(Traced("SetSendEndEnabled bEnable", [&] { return io.SetSendEndEnabled(false); }), S_OK);
    EXPECT_EQ(Traced("GetSendEndEnabled pbEnable", enabled), "0");
    // Without END and without a line feed, these two bytes only open a message. Both writes are
    // NoPoll, as a status query between them would land in the middle of it.
    EXPECT_EQ(io.InstrWriteNoPoll(start, &written), S_OK);
    EXPECT_EQ(io.SetSendEndEnabled(true), S_OK);
    EXPECT_EQ(enabled(), "1");
    EXPECT_EQ(io.InstrWriteNoPoll("5"), S_OK);
    ExpectSent("A 5" + kEnd);
}

TEST_P(Operations, NoAnswerComesAfterADeviceClear) {
    driver->flags.QueryInstrumentStatus = false;
    // The answer is ready when the clear comes, so the read below can fail only if the clear
    // dropped it. The limit of 20 ms keeps that failing read short.
    Ask("1");
    EXPECT_EQ(Traced("DeviceClear", [&] { return io.DeviceClear(); }), S_OK);
    ExpectSent(GetParam() == kSocket ? "" : "<clear>");
    EXPECT_EQ(Traced("SetIOTimeout lTimeout", [&] { return io.SetIOTimeout(20); }), S_OK);
    EXPECT_EQ(Traced("GetIOTimeout plTimeout", Into<int32_t>([&](auto* r) { return io.GetIOTimeout(r); })),
              "20");
    std::string reply;
    EXPECT_TRUE(FAILED(io.FormattedReadString(&reply))) << reply;
}

TEST_P(Operations, TheSessionTellsItsBus) {
    const auto type = Into<int32_t>([&](auto* r) { return io.GetVisaInterfaceType(r); });
    // The extra parentheses keep the macro from splitting the list at its commas.
    EXPECT_EQ(Traced("GetVisaInterfaceType peIntfType", type), (std::array{"1", "4", "7"}[GetParam()]));
}

TEST_P(Operations, TheStatusByteComesBySerialPollWhereThereIsOne) {
    // 200 is above 127, so a byte taken as signed would come out negative. The socket has no
    // serial poll and asks with *STB? instead; neither way adds a status query.
    instrument.statusByte = 200;
    analyzer.Answer("*STB?", "200");
    EXPECT_EQ(Traced("ReadSTB", Into<int32_t>([&](auto* r) { return io.ReadSTB(r); })), "200");
    ExpectSent(GetParam() == kSocket ? "*STB?\n" : "<serial poll>");
}

}  // namespace
