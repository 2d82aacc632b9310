// The real drivers at a site that has registered its resource manager.
#include <thread>

#include "mervon/edgegsm.h"
#include "mervon/visa.h"
#include "tests/bench.h"
#include "tests/site/instrument.h"
#include "tests/site/register.h"

using adapter::Bus;
using adapter::Error;

namespace {

using Trace = IMervonEdgeGSMEdgeEVMTrace;
using Traces = IMervonEdgeGSMEdgeEVMTraces;

/// What Bench is for a socket.
class SiteBench {
public:
    // The replies are set before Initialize, which may already ask for them. Each ends with a line
    // feed, as a serial line has no other sign that an answer is over. TakeEvents at the end drops
    // the traffic of the start, so a test sees only what its own calls cause.
    explicit SiteBench(Bus bus, std::string_view model = kHvk) : instrument("Analyzer::INSTR", bus) {
        InstallDrivers();
        RegisterSiteModule();
        instrument.Answer("*IDN?", "Tarvik Technologies," + std::string(model) + ",MY00000001,A.01.02\n");
        instrument.Answer("*OPT?", "B25\n");
        instrument.Answer("INST:SEL?", "SA\n");
        instrument.Answer("INST:CAT?", "\"SA 1,EDGEGSM 13\"\n");
        EXPECT_EQ(CreateInstance(CLSID_Mervon, host), S_OK);
        EXPECT_EQ(host->Initialize(Bstr(instrument.Resource()).Get(), kOn, kOff, nullptr), S_OK)
            << TakeErrorText();
        system = host.As<IMervonSystem>();
        instrument.TakeEvents();
    }
    ~SiteBench() {
        // Close has to give back the session's pointer to the instrument. The members go only
        // after this body, so the instrument is still registered when Sessions looks it up.
        host->Close();
        EXPECT_EQ(instrument.Sessions(), 0);
    }

    ComPtr<Traces> SelectTraces() {
        ComPtr<IUnknown> personality;
        EXPECT_EQ(host.As<IMervonPersonality>()->Select(Bstr("EdgeGSM").Get(), personality.Out()), S_OK)
            << TakeErrorText();
        instrument.TakeEvents();
        return personality.As<Traces>();
    }
    /// What happened on the bus, then the error's text when the call failed.
    std::string Events(HRESULT result) {
        return instrument.TakeEvents() + (FAILED(result) ? " " + TakeErrorText() : "");
    }
    bool EndsAtTerminationCharacter() {
        const auto session = Get(Get(system, &IMervonSystem::get_DirectIO), &IFormattedIO488::get_IO);
        return Get(session, &IMessage::get_TerminationCharacterEnabled);
    }

    // Declared first and so destroyed last: the interfaces below are released while the instrument
    // still exists.
    Instrument instrument;
    ComPtr<IMervon> host;
    ComPtr<IMervonSystem> system;
};

struct Line {
    const char* name;
    Bus bus;
    size_t givesAtMost = SIZE_MAX;
};

class SiteLine : public testing::TestWithParam<Line> {
protected:
    void SetUp() override { bench.instrument.givesAtMost = GetParam().givesAtMost; }
    void TearDown() override {
        // A session may set aside as much memory as it is asked for.
        EXPECT_LE(bench.instrument.mostAskedFor, 1u << 20);
        // Only on the serial line does the line feed end a read. A call that switches this off for
        // binary data must have restored it by now.
        EXPECT_EQ(bench.EndsAtTerminationCharacter(), GetParam().bus == Bus::Serial);
    }

    SiteBench bench{GetParam().bus};
    const std::string end = GetParam().bus == Bus::Serial ? "\n" : "\n<END>";
};

INSTANTIATE_TEST_SUITE_P(Over, SiteLine,
                         testing::Values(Line{"Gpib", Bus::Gpib}, Line{"Serial", Bus::Serial},
                                         Line{"UsbInPackets", Bus::Usb, 61}, Line{"Lan", Bus::Lan}),
                         [](const auto& info) { return info.param.name; });

TEST_P(SiteLine, ATraceComesWhole) {
    // 300,000 reals are 2,400,000 bytes, more than the 1,048,576 that TearDown lets one read ask
    // for, so the trace has to be put together from several reads.
    std::vector<double> points(300'000);
    for (size_t i = 0; i < points.size(); ++i) points[i] = -0.37 * static_cast<double>(i);
    const auto trace = Get(bench.SelectTraces(), &Traces::get_Item, Bstr("EVMError").Get());
    for (const auto& reals : {points, {3.25}, {}}) {  // 3.25 holds a line feed
        bench.instrument.Answer(":FORM REAL,64;:FETC:EEVM2?", RealBlock(reals).text + "\n");
        EXPECT_TRUE(Take<double>(Get(trace, &Trace::Fetch)) == reals);
        EXPECT_EQ(bench.instrument.TakeEvents(), ":FORM REAL,64;:FETC:EEVM2?" + end);
    }
}

TEST_P(SiteLine, AStateComesBackAsItWasGiven) {
    std::string bytes(100'000, '\0');
    // As 167 is odd, each full run of 256 bytes holds every value once, line feed, quote and #
    // among them, and i / 256 shifts the next run by one: i = 2 gives 334 - 256 = 78, i = 256
    // gives 1.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 167 + i / 256);
    // The # inside the quotes starts no block. Taken for one, #42000 would announce 2000 bytes and
    // the reader would lose its place. The command after the real block shows that the end of a
    // block is not the end of the answer.
    const std::string state = ":TITL \"Lot #42000\";:SYST:SET " + Block(bytes).text + ";:DISP:ENAB 1";
    bench.instrument.Answer("*LRN?", state + "\n");
    SAFEARRAY* array = nullptr;
    EXPECT_EQ(bench.Events(bench.system->GetState(&array)), "*LRN?" + end + "*OPC?" + end);
    EXPECT_TRUE(bench.Events(bench.system->PutState(&array)) == state + end + "*OPC?" + end);
    SafeArrayDestroy(array);
}

TEST_P(SiteLine, ALongTextComesWhole) {
    for (const size_t length : {4095, 4096, 65535, 65536, 200'000}) {
        const std::string text(length, 'x');
        bench.instrument.Answer("SYST:TIME?", text + "\n");
        EXPECT_TRUE(Get(bench.system, &IMervonSystem::get_Time) == text) << length;
    }
}

TEST_P(SiteLine, ABlockThatBreaksOffIsAnErrorAndTheNextCallWorks) {
    const auto trace = Get(bench.SelectTraces(), &Traces::get_Item, Bstr("EVMError").Get());
    // The first header announces 800,000,000 bytes, which must not be set aside unseen, see
    // TearDown. The second announces 16 and only 4 letters come. The third is no block: a reader
    // that took the quoted #18 for a header would find 8 bytes behind it and give them as a real.
    for (const char* reply : {"#9800000000short\n", "#216half\n", "-113,\"Bad item #18 is wrong\"\n"}) {
        bench.instrument.Answer(":FORM REAL,64;:FETC:EEVM2?", reply);
        SAFEARRAY* none = nullptr;
        EXPECT_TRUE(FAILED(trace->Fetch(&none))) << reply;
        EXPECT_EQ(none, nullptr);
        // The clear empties the instrument's output, so nothing of the broken answer can come
        // before the reply to *OPC? below.
        EXPECT_EQ(bench.instrument.TakeEvents(), ":FORM REAL,64;:FETC:EEVM2?" + end + "<clear>");
    }
    EXPECT_EQ(bench.Events(bench.system->WaitForOperationComplete(100)), "*OPC?" + end);
}

TEST_P(SiteLine, AbortEndsTheWaitOfAnotherThread) {
    const auto traces = bench.SelectTraces();
    const auto trace = Get(traces, &Traces::get_Item, Bstr("EVMError").Get());
    // The read has no time limit, so it can end only by the Clear that Abort has to cause. Abort
    // is called when the read is known to wait, or it would have no wait to end.
    std::jthread reader([&] {
        SAFEARRAY* none = nullptr;
        EXPECT_EQ(trace->Read(-1, &none), HResult(0x80044214));
    });
    EXPECT_TRUE(bench.instrument.WaitForReader());
    EXPECT_EQ(traces->Abort(), S_OK);
    reader.join();
    EXPECT_TRUE(bench.instrument.TakeEvents().ends_with("ABOR" + end));
}

TEST(Site, CloseClearsOnlyToEndAWait) {
    {
        // This bench must be gone before the next is built: both register the same resource name,
        // and the destructor of one would remove the other's entry.
        SiteBench idle(Bus::Gpib);
        const auto kept = Get(idle.system, &IMervonSystem::get_DirectIO);
        // With no read under way, Close puts nothing on the bus. The destructor of the bench calls
        // it a second time.
        EXPECT_EQ(idle.Events(idle.host->Close()), "");
        EXPECT_EQ(idle.Events(kept->WriteString(Bstr("A").Get(), kOn)), " The instrument session is closed");
    }
    SiteBench bench(Bus::Gpib);
    const auto trace = Get(bench.SelectTraces(), &Traces::get_Item, Bstr("EVMError").Get());
    // Declared last, the thread is joined first, while the trace and the bench still exist.
    std::jthread reader([&] {
        SAFEARRAY* none = nullptr;
        EXPECT_TRUE(FAILED(trace->Read(-1, &none)));
    });
    EXPECT_TRUE(bench.instrument.WaitForReader());
    EXPECT_EQ(bench.host->Close(), S_OK);
}

TEST(Site, EndAloneEndsAnAnswerOverGpib) {
    SiteBench bench(Bus::Gpib);
    bench.instrument.Answer("SYST:TIME?", "11,59,30");
    EXPECT_EQ(Get(bench.system, &IMervonSystem::get_Time), "11,59,30");

    const auto trace = Get(bench.SelectTraces(), &Traces::get_Item, Bstr("EVMError").Get());
    bench.instrument.Answer(":FORM REAL,64;:FETC:EEVM2?", RealBlock({3.25}).text);
    EXPECT_EQ(Take<double>(Get(trace, &Trace::Fetch)), std::vector{3.25});

    // #13 announces 3 bytes, which are a, a line feed and b, so this line feed ends nothing. The
    // second state has no block at all. Neither may gain a byte on the way.
    for (const std::string state : {":SYST:SET #13a\nb", ":DISP:ENAB 1"}) {
        bench.instrument.Answer("*LRN?", state);
        SAFEARRAY* array = nullptr;
        EXPECT_EQ(bench.system->GetState(&array), S_OK) << TakeErrorText();
        EXPECT_EQ(Take<char>(array), std::vector(state.begin(), state.end()));
    }
}

TEST(Site, ATextThatKeepsComingEndsWithItsTimeout) {
    SiteBench bench(Bus::Serial);
    // Each read succeeds with one byte, so no time-out comes from the adapter while bytes are
    // left; only a limit on the whole answer can end this call.
    bench.instrument.givesAtMost = 1;
    bench.instrument.Answer("SYST:TIME?", std::string(10'000'000, 'x'));
    ASSERT_EQ(bench.system->put_TimeoutMilliseconds(100), S_OK);
    Bstr time;
    EXPECT_EQ(bench.Events(bench.system->get_Time(time.Out())),
              "SYST:TIME?\n<clear> Mervon: IO timeout error: "
              "The instrument's answer did not end within 100 ms.");
    EXPECT_EQ(Get(bench.system, &IMervonSystem::get_TimeoutMilliseconds), 100);
}

TEST(Site, DirectIOKeepsWhatHadComeWhenTheTimeRanOutButAMemberDoesNot) {
    SiteBench bench(Bus::Serial);
    const auto io = Get(bench.system, &IMervonSystem::get_DirectIO);
    const auto session = Get(io, &IFormattedIO488::get_IO);
    const std::string head(static_cast<size_t>(1) << 16, '1');  // whole pieces: the session keeps nothing
    Bstr text;
    const auto timeOut = [&] {
        bench.instrument.Say(head);
        EXPECT_EQ(io->ReadString(text.Out()), VISA_E_TIMEOUT);
    };
    timeOut();
    // This completes the text that timed out: ReadString gives the 65,536 characters kept from
    // before and then these.
    bench.instrument.Say("2\n");
    EXPECT_TRUE(Get(io, &IFormattedIO488::ReadString) == head + "2\n");

    timeOut();
    EXPECT_EQ(io->WriteString(Bstr("INST:SEL?").Get(), kOn), S_OK);
    EXPECT_EQ(Get(io, &IFormattedIO488::ReadString), "SA\n");

    const auto trace = Get(bench.SelectTraces(), &Traces::get_Item, Bstr("EVMError").Get());
    bench.instrument.Answer(":FORM REAL,64;:FETC:EEVM2?", "#216half");
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(trace->Fetch(&none), E_MERVON_IO_TIMEOUT);
    int32_t written = 0;
    // This write goes to the session directly, past the object whose own write drops kept bytes.
    // That SA comes alone shows that Fetch kept nothing of its half block.
    EXPECT_EQ(session->WriteString(Bstr("INST:SEL?\n").Get(), &written), S_OK);
    EXPECT_EQ(Get(io, &IFormattedIO488::ReadString), "SA\n");
}

TEST(Site, ATimeoutOfTheAdapterIsTheDriversTimeout) {
    SiteBench bench(Bus::Gpib);
    Bstr time;
    EXPECT_EQ(bench.Events(bench.system->get_Time(time.Out())),
              "SYST:TIME?\n<END><clear> Mervon: IO timeout error: The instrument does not answer.");
}

TEST(Site, GpibLocksAndFreesTheFrontPanel) {
    const std::string unexpected = " Mervon: Unexpected response from instrument.";
    const auto lock = &IMervonSystem::DisableLocalControls, unlock = &IMervonSystem::EnableLocalControls;
    // failingStep counts the operations spared. For lock, step 0 is the signal and step 1 an empty
    // message: with kOther at 1, REN 4 passes, the write throws before its bytes are noted, and a
    // clear follows. For unlock, a failure of REN 2 does not stop REN 1, whose own failure counts
    // when it is kOther but not when it is kNotSupported.
    const struct {
        HRESULT (IMervonSystem::*member)();
        std::optional<Error::Cause> failure;
        int failingStep;
        std::string events;
    } cases[] = {
        {lock, {}, 0, "<REN 4>\n<END>"},
        {lock, Error::kNotSupported, 0, "<REN 4>\n<END>"},
        {lock, Error::kOther, 0, "<REN 4>" + unexpected},
        {lock, Error::kOther, 1, "<REN 4><clear>" + unexpected},
        {unlock, {}, 0, "<REN 2><REN 1>"},
        {unlock, Error::kOther, 0, "<REN 2><REN 1>"},
        {unlock, Error::kNotSupported, 1, "<REN 2><REN 1>"},
        {unlock, Error::kOther, 1, "<REN 2><REN 1>" + unexpected},
    };
    SiteBench bench(Bus::Gpib);
    for (const auto& c : cases) {
        if (c.failure) bench.instrument.FailNext(*c.failure, c.failingStep);
        EXPECT_EQ(bench.Events((bench.system.Get()->*c.member)()), c.events);
        // Events has taken the text of a failed call; a call that passed over a failure may leave
        // none behind.
        EXPECT_EQ(TakeErrorText(), "") << c.events;
    }
}

TEST(Site, OtherBusesHaveNoRemoteEnable) {
    SiteBench bench(Bus::Usb);
    EXPECT_EQ(bench.Events(bench.system->EnableLocalControls()),
              " Mervon: Does not support this class-compliant feature: method EnableLocalControls, Interface "
              "not supported, GPIB only");
}

TEST(Site, SocketsStillWork) {
    InstallDrivers();
    RegisterSiteModule();
    Bench bench;
    EXPECT_EQ(bench.Sent(bench.Host<IMervonSystem>()->WaitForOperationComplete(2000)), "*OPC?");
}

}  // namespace
