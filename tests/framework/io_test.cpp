/*
 * Checks how the driver's IO manager turns calls into messages and replies into values, over a
 * socket to a scripted analyzer. A command can go out at once, wait on a stack of commands, or
 * collect in a buffer until a formatted write flushes it. After a transfer the manager may ask for
 * the instrument's status, and the rules for which error then reaches the caller are a large part
 * of the tests. Items share the root's connection, so a write and the read that belongs to it must
 * stay together when several threads are at work.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "framework/object/io_manager.h"
#include "framework/trace/tracer.h"
#include "framework/transport/visa_provider.h"
#include "mervon/error.h"
#include "tests/analyzer/analyzer.h"
#include "tests/framework/recorded_calls.h"
#include "tests/framework/test_driver.h"
#include "tests/fresh_home.h"

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::StartsWith;

namespace {

constexpr HRESULT kIoError = HResult(0x80044214);
constexpr HRESULT kIoTimeout = HResult(0x80044215);
constexpr HRESULT kInstrumentStatus = HResult(0x80047001);
constexpr HRESULT kUnexpectedResponse = HResult(0x80047059);

constexpr mervon::ItemClassRecord kTraces{.name = "TestTrace", .facets = {}, .names = {}};

class InstrumentIO : public testing::Test {
protected:
    // Connects through the provider and not through the driver's Initialize, so no *IDN? comes
    // before the messages that a test compares.
    void SetUp() override {
        ASSERT_EQ(driver->Provider().Initialize(analyzer.Resource()), S_OK);
        ASSERT_EQ(io.SetIOTimeout(kGenerousTimeout), S_OK);
    }

    int32_t Timeout() {
        int32_t timeout = 0;
        EXPECT_EQ(io.GetIOTimeout(&timeout), S_OK);
        return timeout;
    }
    bool IsTimeout() {
        bool timedOut = false;
        EXPECT_EQ(io.IsTimeout(&timedOut), S_OK);
        return timedOut;
    }
    // The 100 is a desired length and no limit: LongRepliesComeWhole gets 300 characters through
    // this call.
    std::string Ask(std::string_view query) {
        std::string reply;
        EXPECT_EQ(io.InstrQuery(query, &reply, 100), S_OK) << TakeErrorText();
        return reply;
    }

    FreshHome home;
    Analyzer analyzer;
    const ComPtr<TestDriver> driver = TestDriver::Create();
    // Declared after the driver because it refers to a part of it.
    CDriverIOManager& io = driver->IO();
};

Variant Reals(std::initializer_list<double> values, uint32_t dimensions = 1) {
    // The second bound counts when two dimensions are asked for. It holds one element, so the
    // table has as many values as the list and differs in shape alone.
    const SAFEARRAYBOUND bounds[] = {{static_cast<uint32_t>(values.size()), 0}, {1, 0}};
    SAFEARRAY* array = SafeArrayCreate(VT_R8, dimensions, bounds);
    std::ranges::copy(values, Elements<double>(array).begin());
    return {VT_R8, array};
}

// ---- Commands and replies

TEST_F(InstrumentIO, EveryCommandEndsWithOneLineFeed) {
    io.PushCommand("SENS:SWE:COUN 5");
    EXPECT_EQ(io.InstrPrintCommand(), S_OK);
    // Printing leaves the command on the stack, so it is still there to be popped. With the stack
    // empty, the next print sends a bare line feed.
    EXPECT_EQ(io.PopCommand(), "SENS:SWE:COUN 5");
    EXPECT_EQ(io.InstrPrintCommand(), S_OK);
    EXPECT_EQ(io.InstrPrintf("FREQ:CENT %.15g", 1e9), S_OK);
    // This command brings its own line feed and must not get a second one.
    EXPECT_EQ(io.InstrWrite("INIT\n"), S_OK);
    EXPECT_EQ(analyzer.ReceivedBytes(), "SENS:SWE:COUN 5\n\nFREQ:CENT 1000000000\nINIT\n");
}

TEST_F(InstrumentIO, ARepliesLineFeedIsCutOffOnce) {
    analyzer.Answer("A?", "text \r");
    // A query removes the line feed that ends the reply but no other white space. The plain read
    // further down leaves even the line feed in place.
    EXPECT_EQ(Ask("A?"), "text \r");
    EXPECT_EQ(io.InstrWriteNoPoll("A?"), S_OK);
    std::string reply;
    EXPECT_EQ(io.InstrRead(&reply, 100, -2, false), S_OK);
    EXPECT_EQ(reply, "text \r\n");
}

TEST_F(InstrumentIO, LongRepliesComeWhole) {
    const std::string options(300, 'W');
    analyzer.Answer("*OPT?", options);
    EXPECT_EQ(Ask("*OPT?"), options);
}

TEST_F(InstrumentIO, NumbersAreReadFromTheStartOfTheReply) {
    struct Case {
        const char* reply;
        int32_t whole;
        double real;
    };
    const double none = NoNumber();
    // Reading stops where the number ends, and whole numbers are cut toward zero: -2.7 gives -2. A
    // reply without a number is no error; it gives 0 for an integer and NaN for a real.
    for (const Case& c : {Case{"+1.9E+01", 19, 19},
                          {"-2.7", -2, -2.7},
                          {" 3.5 dBm", 3, 3.5},
                          {"1,2", 1, 1},
                          {"ERR", 0, none},
                          {"", 0, none}}) {
        analyzer.Answer("N?", c.reply);
        int32_t whole = 7;
        double real = 7;
        EXPECT_EQ(io.InstrQuery("N?", &whole), S_OK);
        EXPECT_EQ(io.InstrQueryf("%s?", &real, "N"), S_OK);
        EXPECT_EQ(whole, c.whole) << c.reply;
        // A NaN differs from itself, so a plain comparison would fail in the last two cases.
        EXPECT_THAT(real, testing::NanSensitiveDoubleEq(c.real)) << c.reply;
    }
}

TEST_F(InstrumentIO, ANumberOutOfRangeIsAnErrorAndNarrowVariablesTakeTheLowBits) {
    int32_t whole = 7;
    analyzer.Answer("N?", "9.91E+37");
    EXPECT_EQ(io.InstrQuery("N?", &whole), kIoError);
    EXPECT_EQ(TakeErrorText(),
              "Mervon: IO error: The instrument's answer 9.91E+37 is too large for a whole number.");
    // The failed conversion leaves the variable untouched.
    EXPECT_EQ(whole, 7);

    uint8_t byte = 0;
    int16_t word = 0;
    // 40300 fits 32 bits but neither variable. The byte keeps 40300 - 157 * 256 = 108, and the
    // 16-bit word reads as 40300 - 65536 = -25236.
    analyzer.Answer("N?", "40300");
    EXPECT_EQ(io.InstrQueryByte("N?", &byte), S_OK);
    EXPECT_EQ(io.InstrQueryf("N?", &word), S_OK);
    EXPECT_EQ(byte, 108);
    EXPECT_EQ(word, -25236);
}

TEST_F(InstrumentIO, OnlyOneAndZeroAreTruthValues) {
    // The query below takes its text from the stack, and the command stays there for every round.
    io.PushCommand("STAT?");
    for (const auto& [reply, truth] : {std::pair("1", VARIANT_TRUE), {" 0 ", VARIANT_FALSE}}) {
        VARIANT_BOOL value = 5;
        analyzer.Answer("STAT?", reply);
        EXPECT_EQ(io.InstrQueryCommandBool(&value), S_OK);
        EXPECT_EQ(value, truth) << reply;
    }
    // The text must be a bare digit apart from blanks, so even +1 and 1.0 are refused. The
    // variable starts as true to show that a refusal sets it to false.
    for (const char* reply : {"+1", "1.0", "ON", ""}) {
        VARIANT_BOOL value = VARIANT_TRUE;
        analyzer.Answer("STAT?", reply);
        EXPECT_EQ(io.InstrQueryCommandBool(&value), kUnexpectedResponse);
        EXPECT_EQ(TakeErrorText(), "Mervon: Unexpected response from instrument.");
        EXPECT_EQ(value, VARIANT_FALSE) << reply;
    }
}

// ---- The instrument's status

TEST_F(InstrumentIO, TheStatusIsAskedForAfterCompleteTransfersWhenTheClientWantsThat) {
    std::string reply;
    double number = 0;
    SAFEARRAY* block = nullptr;
    analyzer.Answer("BLOCK?", RealBlock({1}));
    const std::pair<const char*, std::function<HRESULT()>> polling[] = {
        {"InstrWrite", [&] { return io.InstrWrite("A"); }},
        {"InstrQuery", [&] { return io.InstrQuery("*OPC?", &number); }},
        {"FormattedWriteString", [&] { return io.FormattedWriteString("A", true); }},
        {"FormattedFlushRead", [&] { return io.FormattedFlushRead(); }},
        {"PollInstrumentErrors", [&] { return io.PollInstrumentErrors(); }},
    };
    // The order matters: the first entry asks for the block that the second one reads. The others
    // have the poll switched off, leave their text in the buffer, or transfer nothing.
    const std::pair<const char*, std::function<HRESULT()>> silent[] = {
        {"InstrWriteNoPoll", [&] { return io.InstrWriteNoPoll("BLOCK?"); }},
        {"FormattedReadIEEEBlock",
         [&] { return io.FormattedReadIEEEBlock(VT_R8, &block, true, true, -2, false); }},
        {"InstrQuery without", [&] { return io.InstrQuery("*OPC?", &reply, 100, -2, false); }},
        {"FormattedWriteString", [&] { return io.FormattedWriteString("A", false); }},
        {"SetIOTimeout", [&] { return io.SetIOTimeout(1000); }},
    };
    const auto polls = [&](const std::function<HRESULT()>& transfer) {
        EXPECT_EQ(transfer(), S_OK) << TakeErrorText();
        // Taking the messages empties the list, so each count belongs to one transfer.
        return std::ranges::count(analyzer.TakeReceived(), "*ESR?");
    };
    // With the flag off even PollInstrumentErrors succeeds without asking.
    for (const auto& [name, transfer] : polling) EXPECT_EQ(polls(transfer), 0) << name;
    driver->flags.QueryInstrumentStatus = true;
    for (const auto& [name, transfer] : polling) EXPECT_EQ(polls(transfer), 1) << name;
    for (const auto& [name, transfer] : silent) EXPECT_EQ(polls(transfer), 0) << name;
    SafeArrayDestroy(block);
}

TEST_F(InstrumentIO, QueryDeviceExecutionAndCommandErrorsFailTheCall) {
    driver->flags.QueryInstrumentStatus = true;
    // Bits 4, 8, 16 and 32 of the event status register stand for query, device, execution and
    // command errors. 193 is 128 + 64 + 1 and has none of them; 60 has all four.
    for (const char* status : {"0", "1", "64", "193", "6.4E+01"}) {
        analyzer.Answer("*ESR?", status);
        EXPECT_EQ(io.InstrPrintf("A"), S_OK) << status;
    }
    for (const char* status : {"32", "+4", "60", "3.2E+01"}) {
        analyzer.Answer("*ESR?", status);
        EXPECT_EQ(io.InstrPrintf("A"), kInstrumentStatus) << status;
        EXPECT_EQ(TakeErrorText(),
                  "Mervon: Instrument error detected.  Use ErrorQuery() to determine the error(s).");
    }
}

// ---- Time-outs and failures

TEST_F(InstrumentIO, ATimeoutHoldsForOneOperation) {
    ASSERT_EQ(io.SetIOTimeout(3000), S_OK);
    analyzer.Answer("SLOW?", Late(60ms, "1"));
    int32_t result = 0;
    // The last argument is this call's own time-out of 10 ms, well below the 60 ms of the answer.
    // The 3000 ms set before are back afterwards, whether the call failed or not.
    EXPECT_EQ(io.InstrQuery("SLOW?", &result, 10), kIoTimeout);
    EXPECT_EQ(Timeout(), 3000);
    EXPECT_EQ(io.InstrQuery("SLOW?", &result, -1), S_OK);
    EXPECT_EQ(Timeout(), 3000);
}

TEST_F(InstrumentIO, AfterATimeoutTheNextQueryGetsItsOwnAnswer) {
    analyzer.Answer("LATE?", Late(50ms, "late"));
    analyzer.Answer("NEXT?", "next");
    std::string reply = "before";
    EXPECT_EQ(io.InstrQuery("LATE?", &reply, 100, 10), kIoTimeout);
    EXPECT_THAT(TakeErrorText(), StartsWith("Mervon: IO timeout error: The instrument"));
    // A failed query leaves the caller's variable as it was.
    EXPECT_EQ(reply, "before");
    EXPECT_TRUE(IsTimeout());
    // Gives the late answer time to arrive, so that it is waiting when NEXT? is asked and would be
    // taken for its reply if nothing discarded it.
    std::this_thread::sleep_for(60ms);
    EXPECT_EQ(Ask("NEXT?"), "next");
    // The mark of a time-out lasts until a later operation succeeds.
    EXPECT_FALSE(IsTimeout());
}

TEST_F(InstrumentIO, TheErrorOutlivesTheStatusQueryThatFollowsIt) {
    driver->flags.QueryInstrumentStatus = true;
    // The status query gets no answer either, so there are two errors, and the caller must be told
    // of the first. The query goes out although the transfer before it failed.
    analyzer.Answer("*ESR?", Silence());
    int32_t result = 0;
    EXPECT_EQ(io.InstrQuery("SILENT?", &result, 20), kIoTimeout);
    EXPECT_THAT(TakeErrorText(), StartsWith("Mervon: IO timeout error: "));
    EXPECT_THAT(analyzer.Received(), ElementsAre("SILENT?", "*ESR?"));
}

TEST_F(InstrumentIO, AHangUpThatTheStatusQueryMeetsIsTheError) {
    driver->flags.QueryInstrumentStatus = true;
    analyzer.Answer("*ESR?", HangUp());
    // The first query is answered and the second times out, but both end with the lost connection.
    // It outranks the time-out because the client has to know that settings may be gone.
    for (const char* query : {"*OPC?", "SILENT?"}) {
        int32_t result = 0;
        EXPECT_EQ(io.InstrQuery(query, &result, 300), kIoError) << query;
        EXPECT_THAT(TakeErrorText(), testing::HasSubstr("may have lost its settings")) << query;
    }
}

TEST_F(InstrumentIO, WithoutASessionEveryTransferSaysSo) {
    driver->Provider().Close();
    EXPECT_EQ(io.InstrPrintf("A"), kIoError);
    EXPECT_EQ(TakeErrorText(), "Mervon: IO error: No instrument session is open.");
    // Failing to connect is reported as an unknown resource and not as an IO error.
    EXPECT_EQ(driver->Provider().Initialize("TCPIP::127.0.0.1::1::SOCKET"), HResult(0x80047060));
}

TEST_F(InstrumentIO, ASocketHasNoRegisters) {
    uint16_t buffer[2] = {};
    EXPECT_EQ(io.RegisterMoveIn16(1, 0, buffer), kIoError);
    EXPECT_EQ(TakeErrorText(), "Mervon: IO error: This instrument connection has no registers.");
}

// ---- Lists and blocks

TEST_F(InstrumentIO, AHeaderAndItsListAreOneMessage) {
    const Variant list = Reals({1e6, -0.5});
    const int32_t numbers[] = {1, 2, 3};
    // Without the flush the header waits in the buffer, and the list that follows completes the
    // message and sends it.
    EXPECT_EQ(io.FormattedWriteString("LIST ", false), S_OK);
    EXPECT_EQ(io.FormattedWriteList(list.Get(), VT_R8, ",", true), S_OK);
    EXPECT_EQ(io.FormattedWriteString("LIST ", false), S_OK);
    EXPECT_EQ(io.FormattedWriteList<int32_t>(numbers, ",", true), S_OK);
    EXPECT_THAT(analyzer.Received(), ElementsAre("LIST 1000000,-0.5", "LIST 1,2,3"));
}

TEST_F(InstrumentIO, AFailedListTakesItsHeaderAlong) {
    const Variant table = Reals({1, 2}, 2);
    EXPECT_EQ(io.FormattedWriteString("LIST ", false), S_OK);
    // The table is refused because it has two dimensions. Its header is dropped with it, otherwise
    // the next message would arrive as LIST NEXT.
    EXPECT_EQ(io.FormattedWriteList(table.Get(), VT_R8, ",", true), kIoError);
    EXPECT_EQ(TakeErrorText(), "Mervon: IO error: The values to write are not a one-dimensional array.");
    EXPECT_EQ(io.FormattedWriteString("NEXT", true), S_OK);
    EXPECT_THAT(analyzer.Received(), ElementsAre("NEXT"));
}

TEST_F(InstrumentIO, AListLongerThanTheBufferTellsItsLength) {
    analyzer.Answer("LIST?", "1,2,3");
    int32_t values[3] = {7, 7, 7}, length = 0;
    EXPECT_EQ(io.InstrWriteNoPoll("LIST?"), S_OK);
    // Room for two values and a list of three: nothing is copied, but length tells how much room
    // is needed. The reply is used up by the attempt, so the query has to be sent again.
    EXPECT_EQ(io.FormattedReadList<int32_t>({values, 2}, &length, ","), E_FAIL);
    EXPECT_EQ(length, 3);
    EXPECT_THAT(values, ElementsAre(7, 7, 7));
    EXPECT_EQ(io.InstrWriteNoPoll("LIST?"), S_OK);
    EXPECT_EQ(io.FormattedReadList<int32_t>(values, &length, ","), S_OK);
    EXPECT_THAT(values, ElementsAre(1, 2, 3));

    BSTR texts[3] = {};
    EXPECT_EQ(io.InstrWriteNoPoll("LIST?"), S_OK);
    EXPECT_EQ(io.FormattedReadList<BSTR>(texts, &length, ","), S_OK);
    EXPECT_EQ(Utf8(texts[2]), "3");
    // Each string read belongs to the caller and has to be freed one by one.
    for (const BSTR text : texts) SysFreeString(text);
}

TEST_F(InstrumentIO, ABlockMayHoldTheTerminationCharacter) {
    // The block's own length decides where it ends, since its data contains line feeds. The line
    // feed after the block must be read as well, or NEXT? would get it as its answer.
    analyzer.Answer("DATA?", Block("ab\ncd\n\n"));
    analyzer.Answer("NEXT?", "next");
    uint8_t bytes[10] = {};
    int32_t length = 0;
    EXPECT_EQ(io.InstrWriteNoPoll("DATA?"), S_OK);
    EXPECT_EQ(io.FormattedReadIEEEBlock<uint8_t>(bytes, &length, true, true), S_OK);
    EXPECT_EQ(std::string(bytes, bytes + length), "ab\ncd\n\n");
    EXPECT_EQ(Ask("NEXT?"), "next");
}

TEST_F(InstrumentIO, AWholeReplyIncludesTheBlocksInIt) {
    // In #15 the 1 announces one digit and the 5 five bytes, here x, y and z with two line feeds
    // between them. #10 is an empty block, while a lone # and #2-8 are no blocks. Within quotes
    // #42000 is plain text; read as a block it would demand 2000 bytes. The last reply ends in a
    // block that holds just a line feed, so one more has to follow.
    for (const std::string state :
         {"A 1;#15x\ny\nz,#10;B #", "no block: #2-8", "TITL \"Lot #42000\";B #11\n"}) {
        // Pieces of three bytes split headers and blocks, so the reader has to keep its place from
        // one piece to the next.
        analyzer.Answer("STATE?", InPieces(state, 3));
        SAFEARRAY* bytes = nullptr;
        EXPECT_EQ(io.InstrWriteNoPoll("STATE?"), S_OK);
        EXPECT_EQ(io.InstrReadReply(&bytes, 1), S_OK);
        const Variant owner(VT_UI1, bytes);
        const auto reply = Elements<char>(bytes);
        EXPECT_EQ(std::string(reply.begin(), reply.end()), state + "\n");
    }
}

TEST_F(InstrumentIO, BytesGoBothWays) {
    const uint8_t command[] = {'R', 'A', 'W', '?', '\n'};
    uint8_t reply[10] = {};
    int32_t length = 0;
    analyzer.Answer("RAW?", "bytes");
    EXPECT_EQ(io.InstrWrite(command, &length), S_OK);
    EXPECT_EQ(length, 5);
    EXPECT_EQ(io.InstrRead(reply, &length), S_OK);
    // A read into bytes keeps the line feed, unlike a query into a string.
    EXPECT_EQ(std::string(reply, reply + length), "bytes\n");

    SAFEARRAY* array = nullptr;
    const Variant reals = Reals({1});
    EXPECT_EQ(io.InstrWriteNoPoll("RAW?"), S_OK);
    EXPECT_EQ(io.InstrRead(&array, 100), S_OK);
    const Variant owner(VT_UI1, array);
    // A length of -1 writes the whole array, here the six bytes just read. Asking for seven
    // exceeds it, and an array of reals is not accepted as bytes; neither refusal sends anything.
    EXPECT_EQ(io.InstrWrite(array, -1), S_OK);
    EXPECT_EQ(io.InstrWrite(array, 7), kIoError);
    EXPECT_EQ(io.InstrWrite(reals.Get().parray, 1), kIoError);
    EXPECT_THAT(analyzer.Received(), ElementsAre("RAW?", "RAW?", "bytes"));
}

// ---- Trace

TEST_F(InstrumentIO, TheTraceShowsEveryOperationWithItsParameters) {
    auto& tracer = static_cast<mervon::CTraceOwner&>(driver->Tracer());
    tracer.SetTraceState(true);
    // The tracer adds the ending, as the file read below is run.xml.
    tracer.TraceName = home.Path() / "run";
    ASSERT_EQ(tracer.OpenTraceFile(), S_OK);

    uint8_t bytes[2] = {1, 2};
    int32_t whole = 0;
    int16_t narrow = 0;
    std::string reply;
    Variant list = Reals({1, 2, 3});
    // The calls named InstrQueryCommand take their text from here.
    io.PushCommand("*OPC?");
    io.InstrPrintf("A %d", 5);
    io.InstrQuery("*OPC?", &reply, 9);
    io.InstrQueryf("%s", &narrow, "*OPC?");
    io.InstrQueryShort("*OPC?", &narrow);
    io.InstrQueryCommand(&whole);
    io.InstrQueryCommandBool(&narrow);
    io.InstrWrite(bytes, &whole);
    io.FormattedWriteList(list.Get(), VT_R8, ",", true);
    io.FormattedWriteList<uint8_t>(bytes, ",", true);
    tracer.CloseTraceFile();

    // The names are those the trace records, which are not always those called: the query for a
    // string appears as InstrPrintf and InstrQueryShort as InstrQuery. InstrQueryCommandBool is
    // followed by the text query it makes, whose -1 is VARIANT_TRUE. Arrays are shown by their
    // number of elements.
    EXPECT_EQ(RecordedCalls(home.Path() / "run.xml"), R"(
InstrPrintf strCmd=A 5
InstrPrintf strCommand=*OPC? cchDesired=9 &amp;bstrResult=1
InstrQueryf strCmd=*OPC? psResult=1
InstrQuery strCommand=*OPC? plResult=1
InstrQueryCommand strCommand=*OPC? lTimeout=-2 plResult=1
InstrQueryCommandBool lTimeout=-2
InstrQueryCommand strCommand=*OPC? cchDesired=1024 lTimeout=-2 plResult=-1
InstrWrite cbDesired=2 lTimeout=-2 pBuf=2 pcbActual=2
FormattedWriteList data=3 type=5 strListSeparator=, lTimeout=-2
FormattedWriteList pValues=2 lLength=2 strListSeparator=, bFlushAndEnd=true lTimeout=-2)");
}

// ---- Several threads

TEST_F(InstrumentIO, RootAndItemNeverGetEachOthersReplies) {
    driver->flags.QueryInstrumentStatus = true;
    mervon::CRepCap item(*driver.Get(), kTraces, {"TRACE1", 1}, 0);
    analyzer.Answer("ROOT?", "1");
    analyzer.Answer("ITEM?", RealBlock({2}));
    // Declared after the item, so the thread is joined before the item is destroyed.
    std::jthread other([&] {
        for (int i = 0; i < 200; ++i) {
            // Write and read are two calls here, and the scope keeps the root's query from
            // slipping in between and taking the block. Ask needs no scope, as its query is a
            // single call.
            const CDriverIOManager::ExchangeScope exchange(item.IO());
            double value = 0;
            int32_t length = 0;
            EXPECT_EQ(item.IO().InstrWriteNoPoll("ITEM?", 4000), S_OK);
            EXPECT_EQ(item.IO().FormattedReadIEEEBlock<double>({&value, 1}, &length, true, true), S_OK);
            EXPECT_EQ(value, 2);
        }
    });
    for (int i = 0; i < 200; ++i) EXPECT_EQ(Ask("ROOT?"), "1");
}

TEST_F(InstrumentIO, ADeviceClearEndsTheWaitOfAnItem) {
    mervon::CRepCap item(*driver.Get(), kTraces, {"TRACE1", 1}, 0);
    std::jthread waiting([&] {
        std::string reply;
        // The wait ends with an IO error and not with a time-out, since it is cut short from
        // outside.
        EXPECT_EQ(item.IO().InstrQuery("READ?", &reply, 100, -1), kIoError);
    });
    // The clear must come after the query has gone out, otherwise there would be no wait to end.
    ASSERT_TRUE(analyzer.WaitFor("READ?"));
    EXPECT_EQ(io.DeviceClear(), S_OK);
    waiting.join();
    // The connection stays usable, and nothing of the abandoned query disturbs the next one.
    analyzer.Answer("NEXT?", "next");
    EXPECT_EQ(Ask("NEXT?"), "next");
}

TEST_F(InstrumentIO, AnItemThatItsRootHasLetGoOfHasNoInstrument) {
    driver->AddItem(kTraces, {"TRACE1", 1});
    // Holds the item alive beyond its removal, as a client with a reference would.
    const ComPtr<mervon::CRepCap> item(driver->Items(kTraces).front());
    driver->RemoveItem(kTraces, item.Get());
    EXPECT_TRUE(FAILED(item->IO().InstrPrintf("A")));
    EXPECT_EQ(TakeErrorText(), "Mervon: A connection to the instrument has not been established.");
    // The item has lost its way to the driver, so the command fails before it reaches the
    // connection that the root still has open.
    EXPECT_EQ(analyzer.Received(), Analyzer::Messages());
}

}  // namespace
