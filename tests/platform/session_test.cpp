/*
 * Runs a message session, and the formatted reader and writer on top of it, against an Analyzer
 * whose replies the tests prepare. Commands go out and replies come back through either of the
 * two, and the tests compare the data, the return code and the text from TakeErrorText, or the
 * bytes that arrived at the other end. Both share one connection, so what is left of a reply could
 * pass for the next one; that is why many tests end with *OPC?, which must be answered by 1. A
 * test that shortens the timeout puts the generous one back before such a query.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <fstream>
#include <numeric>
#include <thread>

#include "mervon/error.h"
#include "mervon/owned.h"
#include "mervon/visa.h"
#include "tests/analyzer/analyzer.h"
#include "tests/fresh_home.h"

using namespace mervon;

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class Session : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(Open(analyzer.Resource()), S_OK) << TakeErrorText();
        ASSERT_EQ(CreateInstance(CLSID_FormattedIO488, formatted), S_OK);
        ASSERT_EQ(formatted->putref_IO(session.Get()), S_OK);
    }

    // Replaces only session; formatted stays on the one from SetUp. After a failed call session is
    // empty, so Write and Read need an Open that succeeded.
    HRESULT Open(std::string_view resource) {
        ComPtr<IResourceManager> manager;
        CreateInstance(CLSID_GlobalResourceManager, manager);
        ComPtr<IVisaSession> opened;
        const HRESULT hr = manager->Open(Bstr(resource).Get(), 0, 2000, nullptr, opened.Out());
        session = opened.As<IMessage>();
        if (session) session->put_Timeout(kGenerousTimeout);
        return hr;
    }

    HRESULT Write(std::string_view command) {
        int32_t written = 0;
        return session->WriteString(Bstr(command).Get(), &written);
    }

    /// The answer, or the description of what went wrong.
    std::string Read(int32_t count = 1000) {
        Bstr reply;
        const HRESULT hr = session->ReadString(count, reply.Out());
        return SUCCEEDED(hr) ? reply.Utf8() : TakeErrorText();
    }

    std::string Query(std::string_view command, int32_t count = 1000) {
        // Held from the command to its reply, so that no other thread can write or read in
        // between.
        const ExchangeLock lock(session.Get());
        return SUCCEEDED(Write(command)) ? Read(count) : TakeErrorText();
    }

    HRESULT ReadBlock(VisaElementType type, Variant& data) {
        return formatted->ReadIEEEBlock(type, VARIANT_TRUE, VARIANT_TRUE, data.Out());
    }

    uint32_t HangUps() {
        uint32_t count = 0;
        EXPECT_EQ(session.As<IReconnecting>()->get_HangUps(&count), S_OK);
        return count;
    }

    // Members are destroyed from the last to the first, so formatted and session go before the
    // analyzer they are connected to.
    FreshHome home;
    Analyzer analyzer;
    ComPtr<IMessage> session;
    ComPtr<IFormattedIO488> formatted;
};

template <class T>
std::vector<T> Values(const Variant& array) {
    const auto elements = Elements<T>(array.Get().parray);
    return {elements.begin(), elements.end()};
}

std::vector<std::string> Texts(const Variant& array) {
    std::vector<std::string> texts;
    for (const BSTR text : Elements<BSTR>(array.Get().parray)) texts.push_back(Utf8(text));
    return texts;
}

template <class T>
Variant Array(VARTYPE type, std::initializer_list<T> values) {
    SAFEARRAY* array = SafeArrayCreateVector(type, 0, static_cast<uint32_t>(values.size()));
    std::copy(values.begin(), values.end(), Elements<T>(array).begin());
    return {type, array};
}

// ---- Opening ----------------------------------------------------------------------------------------

TEST_F(Session, TellsWhatItIs) {
    int16_t type = 0;
    Bstr resourceClass;
    EXPECT_EQ(session->get_HardwareInterfaceType(&type), S_OK);
    EXPECT_EQ(session->get_ResourceClass(resourceClass.Out()), S_OK);
    EXPECT_EQ(type, 6);
    EXPECT_EQ(resourceClass.Utf8(), "SOCKET");
}

TEST_F(Session, OpensSocketResourcesOnly) {
    const std::string port = analyzer.Resource().substr(16);
    EXPECT_EQ(Open("tcpip0::127.0.0.1" + port), S_OK);
    for (const char* other :
         {"", "GPIB0::18::INSTR", "TCPIP::127.0.0.1::INSTR", "TCPIP::127.0.0.1::x::SOCKET",
          "TCPIP::127.0.0.1::70000::SOCKET", "TCPIPX::127.0.0.1::5025::SOCKET"}) {
        EXPECT_EQ(Open(other), VISA_E_NOT_SUPPORTED) << other;
        EXPECT_THAT(TakeErrorText(), HasSubstr("TCPIP::host::port::SOCKET")) << other;
    }
}

TEST_F(Session, TellsWhyNobodyAnswersAtAnAddress) {
    EXPECT_TRUE(FAILED(Open("TCPIP::127.0.0.1::1::SOCKET")));
    EXPECT_EQ(TakeErrorText(), "Cannot connect to 127.0.0.1, port 1: Connection refused");
}

// ---- Messages, lists and blocks ---------------------------------------------------------------------

TEST_F(Session, EndsEachMessageWithOneLineFeed) {
    std::string expected;
    // A line feed at the end may be data. In "DATA #12a\n" the block announces 2 bytes, so a and
    // the line feed belong to it and Write adds another; one more in the caller's text is already
    // the end and is left alone. #H10 is a number and a # in quotes is text, but the apostrophe in
    // TITL it's opens no string.
    for (const std::string message : {"FREQ 1", "TITL \"Unit #1\"", "TITL 'Lot #11'", "TITL \"5\"\" #11\"",
                                      "TITL \"open #11", "*ESE #H10", "DATA #0ab", "DATA #10", "DATA #12a\n",
                                      "TITL \"it's\";DATA #11\n", "TITL it's;DATA #11\n"}) {
        EXPECT_EQ(Write(message), S_OK);
        EXPECT_EQ(Write(message + "\n"), S_OK);
        expected += message + "\n" + message + "\n";
        ASSERT_EQ(analyzer.ReceivedBytes(), expected);
    }
}

TEST_F(Session, CarriesTextThatIsNotAscii) {
    analyzer.Answer("NAME?", "\xC2\xB5V \xB5V");
    EXPECT_EQ(Query("NAME?"), "\xC2\xB5V \xB5V\n");
}

TEST_F(Session, WritesAHeaderAndItsListAsOneMessage) {
    const auto send = [&](const Variant& values, VisaElementType type) {
        EXPECT_EQ(formatted->WriteString(Bstr("LIST ").Get(), VARIANT_FALSE), S_OK);
        EXPECT_EQ(formatted->WriteList(&values.Get(), type, Bstr(",").Get(), VARIANT_TRUE), S_OK);
    };
    send(Array<double>(VT_R8, {1e6, -0.1, 1.5e20}), VISA_ELEMENT_R8);
    send(Array<uint8_t>(VT_UI1, {1, 0, 1}), VISA_ELEMENT_UI1);
    // Detach hands the strings to the array; the temporaries would otherwise free them at the end
    // of the statement.
    send(Array<BSTR>(VT_BSTR, {Bstr("YES").Detach(), Bstr("NO").Detach()}), VISA_ELEMENT_BSTR);
    send(Array<int32_t>(VT_I4, {5, -7}), VISA_ELEMENT_R8);
    send(Array<VARIANT>(VT_VARIANT, {Variant(2.5).Detach(), Variant("MAX").Detach()}), VISA_ELEMENT_ANY);
    EXPECT_EQ(analyzer.ReceivedBytes(),
              "LIST 1000000,-0.1,1.5e+20\nLIST 1,0,1\nLIST YES,NO\nLIST 5,-7\nLIST 2.5,MAX\n");
}

TEST_F(Session, ReadsListsAsTheWantedType) {
    const auto read = [&](VisaElementType type, const char* reply) {
        analyzer.Answer("LIST?", reply);
        Write("LIST?");
        Variant list;
        EXPECT_EQ(formatted->ReadList(type, Bstr(",").Get(), list.Out()), S_OK) << TakeErrorText();
        EXPECT_EQ(list.Get().vt, VT_ARRAY | static_cast<VARTYPE>(type));
        return list;
    };
    EXPECT_THAT(Values<double>(read(VISA_ELEMENT_R8, "1.5, +2E3 ,-1\r")), ElementsAre(1.5, 2000, -1));
    EXPECT_THAT(Values<int32_t>(read(VISA_ELEMENT_I4, "-2.7,0.1E+02")), ElementsAre(-2, 10));
    EXPECT_THAT(Values<uint8_t>(read(VISA_ELEMENT_UI1, "1,0,257,-255")), ElementsAre(1, 0, 255, 0));
    // Texts are cut at every comma, even in quotes, and blanks stay. The comma at the end is
    // followed by one more, empty text.
    EXPECT_THAT(Texts(read(VISA_ELEMENT_BSTR, "YES, \"A,B\",")), ElementsAre("YES", " \"A", "B\"", ""));
    EXPECT_THAT(Values<double>(read(VISA_ELEMENT_R8, "")), ElementsAre());
}

TEST_F(Session, ReadsNumbersOneByOneUnlessItFlushes) {
    const auto read = [&](VARIANT_BOOL flushToEnd) {
        Variant number;
        EXPECT_EQ(formatted->ReadNumber(VISA_ELEMENT_R8, flushToEnd, number.Out()), S_OK) << TakeErrorText();
        return number.Get().dblVal;
    };
    analyzer.Answer("N?", InPieces("7,9;1.5E3,4"));
    Write("N?");
    for (const double number : {7, 9, 1500, 4}) EXPECT_EQ(read(VARIANT_FALSE), number);
    // Two queries at once. The flushing read takes 7 and drops ",9;1.5E3,4" to the end of that
    // line, so the next one starts at the answer to *OPC?.
    Write("N?\n*OPC?");
    EXPECT_EQ(read(VARIANT_TRUE), 7);
    EXPECT_EQ(read(VARIANT_TRUE), 1);
}

TEST_F(Session, RefusesListsWithAnElementThatIsNotOfTheWantedType) {
    // An element must be a number from end to end, so "1st" is refused and not read as 1. 9.91E+37
    // is a number but beyond 32 bits, and is refused rather than held to the range as bytes are.
    const std::tuple<VisaElementType, const char*, const char*> cases[] = {
        {VISA_ELEMENT_R8, "1.5,x", R"(has "x" in place of a number)"},
        {VISA_ELEMENT_R8, "1,,3", R"(has "" in place of a number)"},
        {VISA_ELEMENT_R8, "1;2", R"(has "1;2" in place of a number)"},
        {VISA_ELEMENT_R4, "nan", R"(has "nan" in place of a number)"},
        {VISA_ELEMENT_UI1, "1,ON", R"(has "ON" in place of a number)"},
        {VISA_ELEMENT_I4, "1st", R"(has "1st" in place of a number)"},
        {VISA_ELEMENT_I4, "1,9.91E+37", "9.91E+37 is too large for a whole number"},
    };
    for (const auto& [type, reply, reason] : cases) {
        analyzer.Answer("LIST?", reply);
        Write("LIST?");
        Variant list;
        EXPECT_EQ(formatted->ReadList(type, Bstr(",").Get(), list.Out()), E_FAIL) << reply;
        EXPECT_THAT(TakeErrorText(), testing::EndsWith(reason));
        EXPECT_EQ(list.Get().vt, VT_EMPTY);
    }
}

TEST_F(Session, ReadsBlocksWholeWhateverTheyHold) {
    // The longest makes its array grow twice; the pieces cut elements apart.
    for (const size_t points : {0, 1, 8191, 8192, 20'000, 131'072, 1'100'000}) {
        // The index goes above the lowest byte: element 1 is 0x0A0A0A000000010A. Even the largest
        // index leaves the upper three bytes alone, so each element has line feeds at both ends
        // and none is a NaN, which would not equal itself.
        std::vector<double> trace(points);
        // 0x0A is a line feed: here it is data.
        for (size_t i = 0; i < points; ++i) trace[i] = std::bit_cast<double>(0x0A0A0A000000000A + (i << 8));
        analyzer.Answer("TRACE?", InPieces(RealBlock(trace), 100'001));
        Write("TRACE?");
        Variant data;
        ASSERT_EQ(ReadBlock(VISA_ELEMENT_R8, data), S_OK) << TakeErrorText();
        EXPECT_TRUE(Values<double>(data) == trace) << points;
        EXPECT_EQ(Query("*OPC?"), "1\n");
    }
    EXPECT_EQ(analyzer.Connections(), 1);
}

TEST_F(Session, FindsABlockOnlyWhereThereIsOne) {
    const struct {
        // sought is what a read finds when it may look for a block, first what it finds when the
        // reply has to begin with one. Quoted text and numbers such as #H1F are passed over, and
        // so is an apostrophe within a word; a quote that is never closed hides the rest.
        const char *reply, *sought, *first = "none";
    } cases[] = {
        {"#12ab", "ab", "ab"},
        {"#12ab;#13c\nd", "ab", "ab"},
        {"DATA #12ab", "ab"},
        {"#H1F,#Q7,#B1,#12ab", "ab"},
        {"\"#11x\",'#11y',#12ab", "ab"},
        {"\"a\"\" #11x\",\"it's\",#12ab", "ab"},
        {"it's,5\",#12ab", "ab"},
        {"ERR:\"#11x\",NAME='#11y',(\"#11z\"),#12ab", "ab"},
        {"-113,\"Bad item #18 is wrong\"", "none"},
        {"\"open #12ab", "none"},
        {"#0#12ab", "none"},
    };
    const auto read = [&](VARIANT_BOOL seek) -> std::string {
        Write("DATA?");
        Variant data;
        const HRESULT hr = formatted->ReadIEEEBlock(VISA_ELEMENT_UI1, seek, VARIANT_TRUE, data.Out());
        if (hr == E_FAIL) return "none";
        const auto bytes = Values<char>(data);
        return {bytes.begin(), bytes.end()};
    };
    for (const auto& c : cases) {
        analyzer.Answer("DATA?", InPieces(c.reply, 2));
        EXPECT_EQ(read(VARIANT_TRUE), c.sought) << c.reply;
        EXPECT_EQ(read(VARIANT_FALSE), c.first) << c.reply;
        EXPECT_EQ(Query("*OPC?"), "1\n") << c.reply;
    }
}

TEST_F(Session, WritesBlocksBigEndianWithAnEndOfTheirOwn) {
    // The elements become the bytes 41 42 43 0A, so #14 announces 4 of them. The last is a line
    // feed but still data, which is why a second one ends the message.
    const Variant values = Array<int16_t>(VT_I2, {0x4142, 0x430A});
    EXPECT_EQ(formatted->WriteIEEEBlock(Bstr("DATA ").Get(), &values.Get(), VARIANT_TRUE), S_OK);
    EXPECT_EQ(analyzer.ReceivedBytes(), "DATA #14ABC\n\n");
}

TEST_F(Session, ReadsTheStatusByte) {
    for (const char* reply : {"+64", "6.4E+01"}) {
        analyzer.Answer("*STB?", reply);
        int16_t status = 0;
        EXPECT_EQ(session->ReadSTB(&status), S_OK);
        EXPECT_EQ(status, 64) << reply;
    }
}

// ---- What goes wrong ends in a clear error, and the next query gets its own answer ------------------------

struct Fault {
    const char* name;
    Reply reply;
    HRESULT code;
    const char* text;
};

void PrintTo(const Fault& fault, std::ostream* out) {
    *out << fault.name;
}

class BlockFault : public Session, public testing::WithParamInterface<Fault> {};

TEST_P(BlockFault, IsReportedAndLeavesNothingBehind) {
    analyzer.Answer("TRACE?", GetParam().reply);
    // Each fault is met twice, with and without a device clear after it. The clear comes before
    // TakeErrorText, so it must not wipe out the error of the read. The timeout is short only
    // where it is meant to run out, and is long again for the query.
    for (const bool clear : {true, false}) {
        if (GetParam().code == VISA_E_TIMEOUT) session->put_Timeout(100);
        Write("TRACE?");
        Variant data;
        EXPECT_EQ(ReadBlock(VISA_ELEMENT_R8, data), GetParam().code);
        if (clear) session->Clear();
        EXPECT_EQ(TakeErrorText(), GetParam().text);
        EXPECT_EQ(data.Get().vt, VT_EMPTY);
        session->put_Timeout(kGenerousTimeout);
        EXPECT_EQ(Query("*OPC?"), "1\n");
    }
}

constexpr char kNoBlock[] = "The instrument's answer is not a binary block of definite length";
constexpr char kHungUp[] =
    "The instrument has closed the connection and may have lost its settings; the next command connects "
    "again";
constexpr char kTimeout[] = "The instrument did not respond within 100 ms";

// The blocks are read as 8-byte elements: 9 bytes leave one over, while the announced 999,999,992
// are a whole 124,999,999 elements, so that case fails only because the data stop coming. The late
// reply comes after 150 ms, past the limit of 100 ms, and must not answer *OPC?.
INSTANTIATE_TEST_SUITE_P(
    Session, BlockFault,
    testing::Values(Fault{"text", "1.5", E_FAIL, kNoBlock},
                    Fault{"behind an empty line", InPieces("\n#18abcdefgh"), E_FAIL, kNoBlock},
                    Fault{"indefinite", "#0abcdefgh", E_FAIL, kNoBlock},
                    Fault{"signed length", "#2+8abcdefgh", E_FAIL, kNoBlock},
                    Fault{"broken element", "#19abcdefghi", E_FAIL,
                          "The instrument sent a block of 9 bytes, which is no whole number of elements"},
                    Fault{"shorter than announced", "#9999999992abc", VISA_E_TIMEOUT, kTimeout},
                    Fault{"silence", Silence(), VISA_E_TIMEOUT, kTimeout},
                    Fault{"late", Late(150ms, RealBlock({1})), VISA_E_TIMEOUT, kTimeout},
                    Fault{"connection dropped", HangUp("#18abc"), VISA_E_CONNECTION_LOST, kHungUp}),
    [](const auto& info) {
        std::string name = info.param.name;
        std::replace(name.begin(), name.end(), ' ', '_');
        return name;
    });

TEST_F(Session, LooksForABlockThroughALongTextInShortTime) {
    analyzer.Answer("TRACE?", std::string(5'000'000, '1'));
    // No timeout, so that only the search itself is measured. With 5 million digits, starting over
    // from the beginning at each arrival would take far longer than one pass.
    session->put_Timeout(-1);
    Write("TRACE?");
    Variant data;
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(ReadBlock(VISA_ELEMENT_R8, data), E_FAIL);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

TEST_F(Session, GivesUpTheRestOfAReplyThatWasCutOff) {
    analyzer.Answer("LONG?", "0123456789");
    // 456789 and the line feed are left over and must not answer *OPC?. In the second round the
    // first piece, 01234, holds all that is read, so the rest may still be on its way when the
    // next query starts.
    EXPECT_EQ(Query("LONG?", 4), "0123");
    EXPECT_EQ(Query("*OPC?"), "1\n");

    analyzer.Answer("LONG?", InPieces("0123456789", 5));
    EXPECT_EQ(Query("LONG?", 4), "0123");
    EXPECT_EQ(Query("*OPC?"), "1\n");
}

TEST_F(Session, GivesUpAnAnswerThatNobodyRead) {
    // An answer is still due if there is a question mark outside quotes and block data: #H10 is a
    // number, #1 in quotes is text, and the one byte of #11 is the apostrophe, which therefore
    // opens no string. Late by 20 ms, the answer would otherwise meet *OPC?.
    for (const char* message :
         {"LOST?", "*ESE #H10;LOST?", "TITL \"#1\";LOST?", "TITL it's;LOST?", "DATA #11';LOST?"}) {
        analyzer.Answer(message, Late(20ms, "lost"));
        Write(message);
        EXPECT_EQ(Query("*OPC?"), "1\n") << message;
    }
}

TEST_F(Session, GivesUpWhatStillComesBehindALineThatWasRead) {
    analyzer.Answer("SECOND?", Late(20ms, "second"));
    EXPECT_EQ(Query("*OPC?\nSECOND?"), "1\n");
    EXPECT_EQ(Query("*OPC?"), "1\n");
    // #19 announces 9 bytes, but a read of text ends at the line feed, the second of them. The 7
    // digits behind it come in a piece of their own and have to be given up.
    for (const std::string line : {"#19a\n", "#0ab\n"}) {
        analyzer.Answer("DATA?", InPieces(line + "1234567", line.size()));
        EXPECT_EQ(Query("DATA?"), line);
        EXPECT_EQ(Query("*OPC?"), "1\n");
    }
}

TEST_F(Session, KeepsTheConnectionWhileNoAnswerIsLeftOver) {
    // These question marks are in quotes or in a block, so no answer is due and there is nothing
    // to connect again for. The #42000 in the quoted title must not be taken for a block of 2000
    // bytes either when the rest of that answer is dropped.
    for (const char* command : {"TITL \"Why?\"", "TITL 'it''s so?'", "DATA #11?", "DATA #0?"}) Write(command);
    analyzer.Answer("TITL?", "\"Lot #42000\"");
    EXPECT_EQ(Query("TITL?"), "\"Lot #42000\"\n");
    EXPECT_EQ(Query("TITL?", 4), "\"Lot");
    EXPECT_EQ(Query("*OPC?"), "1\n");
    EXPECT_EQ(analyzer.Connections(), 1);
}

TEST_F(Session, TellsOnceThatTheInstrumentHungUpAndConnectsAgain) {
    // Each way returns the first text the caller gets. The loss is told once and not hidden by
    // connecting again, because settings may be gone; the query after it works on the new
    // connection, and the count goes up by one.
    const std::pair<const char*, std::function<std::string()>> ways[] = {
        {"before a message", [&] { return analyzer.HangUpAll(), Query("*OPC?"); }},
        {"in an answer", [&] { return analyzer.Answer("A?", HangUp("1.")), Query("A?"); }},
        {"in a message",
         [&] {
             // The beginning goes out now, so the hang-up falls into a message and the rest must
             // not be sent alone over a new connection.
             formatted->WriteString(Bstr("DATA ").Get(), VARIANT_FALSE);
             formatted->FlushWrite(VARIANT_FALSE);
             analyzer.Received();
             analyzer.HangUpAll();
             Write(std::string(10'000'000, '1'));
             return TakeErrorText();
         }},
        {"before a device clear", [&] {
             Write("UNANSWERED?");
             analyzer.Received();
             analyzer.HangUpAll();
             session->Clear();
             return Query("*OPC?");
         }}};
    uint32_t count = 0;
    for (const auto& [when, meet] : ways) {
        EXPECT_EQ(Query("*OPC?"), "1\n");
        EXPECT_EQ(meet(), kHungUp) << when;
        EXPECT_EQ(Query("*OPC?"), "1\n") << when;
        EXPECT_EQ(HangUps(), ++count) << when;
    }
}

TEST_F(Session, ConnectingAgainIsAHangUpOnlyWhenItIsRefused) {
    auto other = std::make_unique<Analyzer>();
    ASSERT_EQ(Open(other->Resource()), S_OK);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(Write("UNANSWERED?"), S_OK);
        // The clear gives up the answer that is due without the instrument having hung up, so the
        // count stays 0.
        session->Clear();
    }
    EXPECT_EQ(HangUps(), 0u);

    // Nobody listens now. The first command tells of the lost connection and counts it; the second
    // tries to connect, is refused and counts nothing more.
    other.reset();
    EXPECT_EQ(Write("INIT"), VISA_E_CONNECTION_LOST);
    EXPECT_THAT(TakeErrorText(), HasSubstr("may have lost its settings"));
    EXPECT_EQ(Write("INIT"), E_FAIL);
    EXPECT_THAT(TakeErrorText(), HasSubstr("Connection refused"));
    EXPECT_EQ(HangUps(), 1u);
}

TEST_F(Session, ADeviceClearDropsAnUnfinishedMessage) {
    formatted->WriteString(Bstr("LIST ").Get(), VARIANT_FALSE);
    session->Clear();
    formatted->WriteString(Bstr("FREQ 1").Get(), VARIANT_TRUE);
    EXPECT_EQ(analyzer.Received(), Messages{"FREQ 1"});
}

TEST_F(Session, ADeviceClearLeavesTheMessageOfAnotherThreadWhole) {
    const ExchangeLock exchange(session.Get());
    formatted->WriteString(Bstr("LIST ").Get(), VARIANT_FALSE);
    // This thread holds the exchange while it joins, so a clear that waited for it would never
    // return. It must also leave the held back "LIST " to its owner.
    std::thread([&] { session->Clear(); }).join();
    formatted->WriteString(Bstr("1,2").Get(), VARIANT_TRUE);
    EXPECT_EQ(analyzer.Received(), Messages{"LIST 1,2"});
}

// ---- A reply's tail never passes for a reply --------------------------------------------------------

TEST_F(Session, WhatHadComeWhenTheTimeRanOutIsThereForTheNextRead) {
    Bstr text;
    Variant value;
    const auto line = [&] { return session->ReadString(100, text.Out()); };
    const auto bytes = [&] {
        session->put_TerminationCharacterEnabled(VARIANT_FALSE);
        const HRESULT hr = session->ReadString(6, text.Out());
        session->put_TerminationCharacterEnabled(VARIANT_TRUE);
        return hr;
    };
    const auto number = [&] { return formatted->ReadNumber(VISA_ELEMENT_R8, VARIANT_FALSE, value.Out()); };
    const auto list = [&] { return formatted->ReadList(VISA_ELEMENT_R8, Bstr(",").Get(), value.Out()); };
    const auto block = [&] { return ReadBlock(VISA_ELEMENT_R8, value); };
    // The returned check runs later: text is taken by reference to see what the read puts there,
    // and wanted by copy because the parameter is gone by then.
    const auto gotText = [&](std::string wanted) { return [=, &text] { return text.Utf8() == wanted; }; };
    const auto gotReals = [&](std::vector<double> wanted) {
        return [=, &value] { return Values<double>(value) == wanted; };
    };
    std::vector<double> trace(20'000);
    std::iota(trace.begin(), trace.end(), 1);
    std::string numbers;
    for (const double point : trace) numbers += (numbers.empty() ? "" : ",") + std::to_string(point);
    const std::string reals = "DATA " + RealBlock(trace).text;

    const struct {
        const char* what;
        std::string reply;
        std::vector<size_t> pauses;
        std::function<HRESULT()> read;
        std::function<bool()> isWhole;
    } cases[] = {
        {"a line", "-10.5,-12.5", {3, 8, 11}, line, gotText("-10.5,-12.5\n")},
        {"bytes", "ab\ncd", {3, 4}, bytes, gotText("ab\ncd\n")},
        {"a number", "-12.5", {2}, number, [&] { return value.Get().dblVal == -12.5; }},
        {"a list", numbers, {100'000, 200'000}, list, gotReals(trace)},
        {"a block", reals, {8, 20, 100'003, reals.size()}, block, gotReals(trace)},
    };
    for (const auto& [what, reply, pauses, read, isWhole] : cases) {
        SCOPED_TRACE(what);
        Write("SLOW?");
        analyzer.Received();
        session->put_Timeout(50);
        size_t said = 0;
        // Each pause leaves the reply cut at another place, and the read must keep what it has.
        // The line comes as "-10", ".5,-1" and "2.5", and then only its line feed is missing; the
        // last pause of the block is of that kind too.
        for (const size_t pause : pauses) {
            analyzer.SayPart(reply.substr(said, pause - said));
            said = pause;
            EXPECT_EQ(read(), VISA_E_TIMEOUT);
        }
        analyzer.Say(reply.substr(said));
        session->put_Timeout(kGenerousTimeout);
        EXPECT_TRUE(read() == S_OK && isWhole()) << TakeErrorText();
        EXPECT_EQ(Query("*OPC?"), "1\n");
    }
    EXPECT_EQ(analyzer.Connections(), 1);
}

TEST_F(Session, ANewMessageGivesUpWhatAReadHadKept) {
    session->put_Timeout(100);
    // The rest would come after an hour. If the beginning were kept, the next answer would be read
    // as "-10.5,-11".
    analyzer.Answer("SLOW?", Endless("-10.5,-1", "2.5\n", 1h));
    EXPECT_THAT(Query("SLOW?"), HasSubstr("within 100 ms"));
    session->put_Timeout(kGenerousTimeout);
    EXPECT_EQ(Query("*OPC?"), "1\n");
}

TEST_F(Session, AReplyThatWasRefusedIsNotReadFromItsMiddle) {
    // 17 MiB is just over the limit. The 0 marks the beginning, so "011" shows that the refused
    // reply can be read again from there and lost nothing in front.
    analyzer.Answer("LONG?", "0" + std::string(17 << 20, '1'));
    session->put_Timeout(-1);
    EXPECT_THAT(Query("LONG?", INT32_MAX), HasSubstr("16 MiB"));
    EXPECT_EQ(Read(3), "011");

    analyzer.Answer("TEXT?", "-12.5");
    Write("TEXT?");
    Variant data;
    EXPECT_EQ(formatted->ReadIEEEBlock(VISA_ELEMENT_R8, VARIANT_FALSE, VARIANT_TRUE, data.Out()), E_FAIL);
    EXPECT_EQ(Read(), "-12.5\n");
}

// ---- Nothing is read without end --------------------------------------------------------------------

TEST_F(Session, AnEndlessAnswerEndsWithItsTimeoutOrAt16MiB) {
    Bstr text;
    Variant value;
    const auto number = [&] { return formatted->ReadNumber(VISA_ELEMENT_R8, VARIANT_FALSE, value.Out()); };
    const auto block = [&] { return ReadBlock(VISA_ELEMENT_UI1, value); };
    const auto line = [&] { return session->ReadString(INT32_MAX, text.Out()); };
    const struct {
        const char *what, *beginning;
        std::function<HRESULT()> read;
    } reads[] = {{"text", "", line},
                 {"text that looks like a block", "#9999999999", line},
                 {"number", "", number},
                 {"seeking", "", block},
                 {"flushing", "#11a", block}};
    for (const auto& [what, beginning, read] : reads) {
        SCOPED_TRACE(what);
        analyzer.Answer("FLOOD?", Endless(beginning, std::string(100'000, '1')));
        session->put_Timeout(-1);
        Write("FLOOD?");
        EXPECT_EQ(read(), E_FAIL);
        EXPECT_EQ(TakeErrorText(), "The instrument's answer is longer than 16 MiB");

        // One byte each millisecond never leaves a long silence, so a limit on the silence alone
        // would not end this. The 300 ms hold for the answer as a whole.
        analyzer.Answer("DRIBBLE?", Endless(beginning, "1", 1ms));
        session->put_Timeout(300);
        Write("DRIBBLE?");
        EXPECT_EQ(read(), VISA_E_TIMEOUT);
        EXPECT_EQ(TakeErrorText(), "The instrument's answer did not end within 300 ms");

        session->put_Timeout(kGenerousTimeout);
        EXPECT_EQ(Query("*OPC?"), "1\n");
    }
}

TEST_F(Session, AnEndlessRowOfBlocksEndsToo) {
    // The blocks are full of line feeds, which are data and end nothing, so what is skipped behind
    // the first block has to count towards the limit as well.
    analyzer.Answer("FLOOD?", Endless("", Block(std::string(100'000, '\n')).text + ","));
    session->put_Timeout(-1);
    Write("FLOOD?");
    Variant data;
    EXPECT_EQ(ReadBlock(VISA_ELEMENT_UI1, data), E_FAIL);
    EXPECT_THAT(TakeErrorText(), HasSubstr("16 MiB"));
}

/// Of the whole program, used or not.
size_t BytesMapped() {
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    return pages * static_cast<size_t>(getpagesize());
}

TEST_F(Session, AHugeBlockTakesMemoryAsItComesAndADeviceClearEndsIt) {
    const size_t before = BytesMapped();
    analyzer.Answer("TRACE?", Endless("#9999999992", std::string(1000, 'x'), 1ms));
    session->put_Timeout(-1);
    std::thread reader([&] {
        const ExchangeLock exchange(session.Get());
        Write("TRACE?");
        Variant data;
        EXPECT_EQ(ReadBlock(VISA_ELEMENT_R8, data), E_FAIL);
        EXPECT_THAT(TakeErrorText(), HasSubstr("device clear"));
    });
    EXPECT_TRUE(analyzer.WaitFor("TRACE?"));
    std::this_thread::sleep_for(100ms);
    // About a gigabyte is announced, but only some 1000 bytes come each millisecond. Growth of
    // less than 500 MB shows that the announced length is not set aside at once.
    EXPECT_LT(BytesMapped(), before + 500'000'000);
    session->Clear();
    reader.join();
}

TEST_F(Session, TheDataOfABlockMayTakeLongerThanTheTimeoutWhileItFlows) {
    session->put_Timeout(500);
    const std::vector<double> trace(100, 1.5);
    analyzer.Answer("SLOW?", InPieces(RealBlock(trace)));
    Write("SLOW?");
    Variant data;
    ASSERT_EQ(ReadBlock(VISA_ELEMENT_R8, data), S_OK) << TakeErrorText();
    EXPECT_EQ(Values<double>(data), trace);
}

// ---- Threads ----------------------------------------------------------------------------------------

TEST_F(Session, ThreadsNeverGetEachOthersReplies) {
    const auto ask = [&](const std::string& name) {
        analyzer.Answer(name + "?", name);
        for (int i = 0; i < 200; ++i) ASSERT_EQ(Query(name + "?"), name + "\n");
    };
    std::thread first(ask, "FIRST"), second(ask, "SECOND");
    first.join();
    second.join();
}

TEST_F(Session, DeviceClearsCostAnswersButNeverMixThem) {
    std::atomic<bool> done = false;
    std::thread clearer([&] {
        while (!done) {
            session->Clear();
            std::this_thread::sleep_for(200us);
        }
    });
    for (int i = 0; i < 500; ++i) {
        const std::string name = "N" + std::to_string(i);
        analyzer.Answer(name + "?", InPieces(name, 3));
        // Each query has a name of its own, so the answer to an earlier one would be seen. A clear
        // may cost the answer but not exchange it.
        EXPECT_THAT(Query(name + "?"), testing::AnyOf(name + "\n", HasSubstr("device clear")));
    }
    done = true;
    clearer.join();
}

TEST_F(Session, ADeviceClearWakesAWaitingRead) {
    session->put_Timeout(-1);
    analyzer.Answer("READ?", Silence());
    std::string outcome;
    std::thread reader([&] { outcome = Query("READ?"); });
    // The clear must come after the command has arrived, or it could pass before there is an
    // exchange to end. Without a timeout nothing else would wake the read.
    ASSERT_TRUE(analyzer.WaitFor("READ?"));
    EXPECT_EQ(session->Clear(), S_OK);
    reader.join();
    EXPECT_THAT(outcome, HasSubstr("device clear"));
    EXPECT_EQ(Query("*OPC?"), "1\n");
}

TEST_F(Session, ClosingWakesAWaitingReadAndEndsTheSession) {
    session->put_Timeout(-1);
    analyzer.Answer("READ?", Silence());
    std::thread reader([&] { EXPECT_EQ(Query("READ?"), "The instrument session is closed"); });
    ASSERT_TRUE(analyzer.WaitFor("READ?"));
    EXPECT_EQ(session->Close(), S_OK);
    reader.join();
    // Empties the record, so that the last check shows that nothing was sent after the closing.
    analyzer.TakeReceived();

    EXPECT_EQ(session->Close(), S_OK);
    EXPECT_TRUE(FAILED(session->Clear()));
    EXPECT_EQ(Query("*OPC?"), "The instrument session is closed");
    EXPECT_EQ(analyzer.Received(), Messages{});
}

}  // namespace
