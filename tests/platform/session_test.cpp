#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <bit>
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

    HRESULT Open(std::string_view resource) {
        ComPtr<IResourceManager> manager;
        CreateInstance(CLSID_GlobalResourceManager, manager);
        ComPtr<IVisaSession> opened;
        const HRESULT hr = manager->Open(Bstr(resource).Get(), 0, 2000, nullptr, opened.Out());
        session = opened.As<IMessage>();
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
    EXPECT_EQ(Write("FREQ 1"), S_OK);
    EXPECT_EQ(Write("FREQ 2\n"), S_OK);
    EXPECT_EQ(analyzer.ReceivedBytes(), "FREQ 1\nFREQ 2\n");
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
    EXPECT_THAT(Values<double>(read(VISA_ELEMENT_R8, "1.5, +2E3,x\r")),
                ElementsAre(1.5, 2000, testing::IsNan()));
    EXPECT_THAT(Values<int32_t>(read(VISA_ELEMENT_I4, "-2.7,x,1E12")), ElementsAre(-2, 0, 2147483647));
    EXPECT_THAT(Values<uint8_t>(read(VISA_ELEMENT_UI1, "1,0,1")), ElementsAre(1, 0, 1));
    EXPECT_THAT(Texts(read(VISA_ELEMENT_BSTR, "YES, \"A,B\",")), ElementsAre("YES", " \"A", "B\"", ""));
    EXPECT_THAT(Values<double>(read(VISA_ELEMENT_R8, "")), ElementsAre());
}

TEST_F(Session, ReadsBlocksWholeWhateverTheyHold) {
    // 0x0A is a line feed: here it is data.
    const std::vector<double> trace(20000, std::bit_cast<double>(uint64_t{0x0A0A0A0A0A0A0A0A}));
    analyzer.Answer("TRACE?", InPieces(RealBlock(trace), 30001));
    Write("TRACE?");
    Variant data;
    ASSERT_EQ(ReadBlock(VISA_ELEMENT_R8, data), S_OK) << TakeErrorText();
    EXPECT_EQ(Values<double>(data), trace);
    EXPECT_EQ(Query("*OPC?"), "1\n");
}

TEST_F(Session, WritesBlocksBigEndianWithAnEndOfTheirOwn) {
    const Variant values = Array<int16_t>(VT_I2, {0x4142, 0x430A});
    EXPECT_EQ(formatted->WriteIEEEBlock(Bstr("DATA ").Get(), &values.Get(), VARIANT_TRUE), S_OK);
    EXPECT_EQ(analyzer.ReceivedBytes(), "DATA #14ABC\n\n");
}

TEST_F(Session, ReadsTheStatusByte) {
    analyzer.Answer("*STB?", "+64");
    int16_t status = 0;
    EXPECT_EQ(session->ReadSTB(&status), S_OK);
    EXPECT_EQ(status, 64);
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
    session->put_Timeout(100);
    for (const bool clear : {true, false}) {
        Write("TRACE?");
        Variant data;
        EXPECT_EQ(ReadBlock(VISA_ELEMENT_R8, data), GetParam().code);
        if (clear) session->Clear();
        EXPECT_EQ(TakeErrorText(), GetParam().text);
        EXPECT_EQ(data.Get().vt, VT_EMPTY);
        EXPECT_EQ(Query("*OPC?"), "1\n");
    }
}

constexpr char kNoBlock[] = "The instrument's answer is not a binary block of definite length";
constexpr char kHungUp[] =
    "The instrument has closed the connection and may have lost its settings; the next command connects "
    "again";
constexpr char kTimeout[] = "The instrument did not respond within 100 ms";

INSTANTIATE_TEST_SUITE_P(
    Session, BlockFault,
    testing::Values(Fault{"text", "1.5", E_FAIL, kNoBlock},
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
    Write("TRACE?");
    Variant data;
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(ReadBlock(VISA_ELEMENT_R8, data), E_FAIL);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
}

TEST_F(Session, GivesUpTheRestOfAReplyThatWasCutOff) {
    analyzer.Answer("LONG?", "0123456789");
    EXPECT_EQ(Query("LONG?", 4), "0123");
    EXPECT_EQ(Query("*OPC?"), "1\n");

    analyzer.Answer("LONG?", InPieces("0123456789", 5));
    EXPECT_EQ(Query("LONG?", 4), "0123");
    EXPECT_EQ(Query("*OPC?"), "1\n");
}

TEST_F(Session, GivesUpAnAnswerThatNobodyRead) {
    analyzer.Answer("LOST?", "lost");
    Write("LOST?");
    EXPECT_EQ(Query("*OPC?"), "1\n");
}

TEST_F(Session, TellsOnceThatTheInstrumentHungUpAndConnectsAgain) {
    const std::pair<const char*, std::function<std::string()>> ways[] = {
        {"before a message", [&] { return analyzer.HangUpAll(), Query("*OPC?"); }},
        {"in an answer", [&] { return analyzer.Answer("A?", HangUp("1.")), Query("A?"); }},
        {"in a message",
         [&] {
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
        session->Clear();
    }
    EXPECT_EQ(HangUps(), 0u);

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
    analyzer.TakeReceived();

    EXPECT_EQ(session->Close(), S_OK);
    EXPECT_TRUE(FAILED(session->Clear()));
    EXPECT_EQ(Query("*OPC?"), "The instrument session is closed");
    EXPECT_EQ(analyzer.Received(), Messages{});
}

}  // namespace
