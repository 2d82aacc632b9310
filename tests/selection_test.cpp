// A personality's command is sent only when the last mode command on the connection was its own and
// succeeded.
#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "mervon.h"
#include "mervon/edgegsm.h"
#include "mervon/wcdma.h"
#include "tests/outside/install.h"

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using CommandsByMode = std::map<std::string, std::map<std::string, int>>;

const std::string kEdgeMode = "INST:SEL EDGEGSM", kEdgeCommand = "SENS:EEVM:AVER:COUN 7";
const std::string kWcdmaMode = "INST:SEL?\nINST:SEL WCDMA", kWcdmaCommand = "SENS:RHO:AVER:COUN 7";
constexpr char kRestarted[] = "may have lost its settings";
constexpr char kEdgeRead[] = ":FORM REAL,64;:READ:EEVM2?", kWcdmaRead[] = "FORM REAL,64;:READ:RHO2?";

/// Both personalities, of which W-CDMA was selected last, and a C session with the same driver.
class Selection : public testing::Test {
protected:
    Selection() {
        EXPECT_EQ(Mvr_AttachToExistingCOMSession(bench.host.Get(), &vi), VI_SUCCESS);
        EXPECT_EQ(bench.Host<IMervonSystem>()->put_TimeoutMilliseconds(500), S_OK);
    }
    ~Selection() override { Mvr_close(vi); }

    std::string SetEdge() { return bench.Sent(edge->put_Count(7)); }
    std::string SetWcdma() { return bench.Sent(wcdma->put_Count(7)); }
    HRESULT Select(std::string_view name) {
        ComPtr<IUnknown> personality;
        return bench.Host<IMervonPersonality>()->Select(Bstr(name).Get(), personality.Out());
    }
    ViStatus SetEdgeFromC() {
        return Mvr_SetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_COUNT, 7);
    }
    ViStatus SetWcdmaFromC() {
        return Mvr_SetAttributeViInt32(vi, "", MVR_ATTR_WCDMA_MODULATIONACCURACY_AVERAGE_COUNT, 7);
    }
    /// The text of a failure, as a member or the C session tells it.
    std::string Reason(HRESULT failure) {
        EXPECT_LT(failure, 0);
        ViChar text[512] = "";
        Mvr_GetError(vi, nullptr, sizeof text, text);
        Mvr_ClearError(vi);
        return TakeErrorText() + text;
    }
    void SetFlag(HRESULT (IIviDriverOperation::*put)(VARIANT_BOOL), VARIANT_BOOL on) {
        EXPECT_EQ((bench.Host<IIviDriverOperation>().Get()->*put)(on), S_OK);
        bench.analyzer.TakeReceived();
    }
    CommandsByMode TakeCommandsByMode() {
        CommandsByMode commands;
        std::string mode = "INST:SEL WCDMA";
        for (const std::string& message : bench.analyzer.TakeReceived()) {
            if (message.starts_with("INST:SEL ")) mode = message;
            if (message.ends_with("COUN 7")) ++commands[mode][message];
        }
        return commands;
    }

    Imitation& sa = InstallImitation(SA_PERSONALITY);
    Bench bench{kHvk};
    const ComPtr<IMervonEdgeGSMEdgeEVMAverage> edge = bench.Select<IMervonEdgeGSMEdgeEVMAverage>("EdgeGSM");
    const ComPtr<IMervonWCDMAModulationAccuracyAverage> wcdma =
        bench.Select<IMervonWCDMAModulationAccuracyAverage>("WCDMA");
    ViSession vi = VI_NULL;
};

TEST_F(Selection, EndsWithAHangUpWhichOneCallReports) {
    const auto title = bench.Host<IMervonDisplay>();
    const std::pair<const char*, std::function<HRESULT()>> meetings[] = {
        {"the selected personality", [&] { return wcdma->put_Count(7); }},
        {"the other one", [&] { return edge->put_Count(7); }},
        {"Select", [&] { return Select("WCDMA"); }},
        {"C", [&] { return SetWcdmaFromC(); }},
        {"the host", [&] { return bench.Host<IMervonSystem>()->WaitForOperationComplete(1000); }},
        {"the title, which asks for the mode", [&] { return title->put_Text(Bstr("A").Get()); }},
        {"direct I/O", [&] { return Mvr_SystemWrite(vi, "*CLS"); }},
    };
    for (const auto& [who, meet] : meetings) {
        bench.analyzer.HangUpAll();
        EXPECT_THAT(Reason(meet()), HasSubstr(kRestarted)) << who;
        EXPECT_EQ(SetWcdma(), kWcdmaMode + "\n" + kWcdmaCommand) << who;
        EXPECT_EQ(SetWcdma(), kWcdmaCommand) << who;
    }
}

TEST_F(Selection, OfSpectrumAnalysisEndsWithAHangUpToo) {
    const auto frequency = bench.Host<IIviSpecAnFrequency>();
    EXPECT_EQ(bench.Sent(frequency->put_Start(1)), "INST:SEL SA\n*OPC?");
    EXPECT_EQ(bench.Sent(frequency->put_Start(1)), "");
    bench.analyzer.HangUpAll();
    EXPECT_THAT(Reason(Mvr_SystemWrite(vi, "*CLS")), HasSubstr(kRestarted));
    EXPECT_EQ(bench.Sent(frequency->put_Start(1)), "INST:SEL SA\n*OPC?");
}

TEST_F(Selection, OutlastsOurOwnReconnecting) {
    int32_t count = 0;
    EXPECT_THAT(bench.Sent(wcdma->get_Count(&count)), HasSubstr("IO timeout error"));
    EXPECT_EQ(SetWcdma(), kWcdmaCommand);
}

TEST_F(Selection, TakesTheUnquotedNameWhereTheModeGoesUnanswered) {
    bench.analyzer.Answer("INST:SEL?", Silence());
    EXPECT_EQ(bench.Sent(Select("WCDMA")), kWcdmaMode + "\n*OPC?");
}

TEST_F(Selection, ThatFailsLeavesNoneSelected) {
    SetFlag(&IIviDriverOperation::put_QueryInstrumentStatus, kOn);
    for (const char* name : {"EdgeGSM", "WCDMA"}) {
        bench.analyzer.Answer("*ESR?", "32");
        EXPECT_THAT(bench.Sent(Select(name)), HasSubstr("Instrument error detected"));
        bench.analyzer.Answer("*ESR?", "0");
        EXPECT_THAT(SetWcdma(), HasSubstr("INST:SEL WCDMA")) << name;
    }

    bench.analyzer.Answer("*OPC?", HangUp());
    EXPECT_THAT(bench.Sent(Select("EdgeGSM")), HasSubstr(kRestarted));
    EXPECT_THAT(SetEdge(), HasSubstr(kEdgeMode));
}

TEST_F(Selection, InSimulationSetsNoMode) {
    SetFlag(&IIviDriverOperation::put_Simulate, kOn);
    SetFlag(&IIviDriverOperation::put_Simulate, kOff);
    EXPECT_EQ(SetWcdma(), kWcdmaCommand) << "its mode was set before";

    SetFlag(&IIviDriverOperation::put_Simulate, kOn);
    EXPECT_EQ(SetEdge(), "");
    SetFlag(&IIviDriverOperation::put_Simulate, kOff);
    EXPECT_EQ(SetEdge(), kEdgeMode + "\n" + kEdgeCommand);

    SetFlag(&IIviDriverOperation::put_Simulate, kOn);
    EXPECT_EQ(bench.Sent(Select("SA")), "");
    SetFlag(&IIviDriverOperation::put_Simulate, kOff);
    EXPECT_EQ(bench.Sent(Select("SA")), "INST:SEL SA\n*OPC?");
}

// ---- Threads

TEST_F(Selection, AndSendingAreOneExchange) {
    const auto repeat = [](auto set) {
        return std::jthread([set] {
            for (int i = 0; i < 300; ++i) EXPECT_EQ(set(), 0);
        });
    };
    {
        const std::jthread threads[] = {
            repeat([&] { return edge->put_Count(7); }), repeat([&] { return wcdma->put_Count(7); }),
            repeat([&] { return SetEdgeFromC(); }), repeat([&] { return SetWcdmaFromC(); }),
            repeat([&] { return bench.Host<IIviDriverUtility>()->Reset(); })};
    }
    EXPECT_EQ(TakeCommandsByMode(), (CommandsByMode{{kEdgeMode, {{kEdgeCommand, 600}}},
                                                    {"INST:SEL WCDMA", {{kWcdmaCommand, 600}}}}));
}

TEST_F(Selection, ThatIsOnlySimulatedLetsNoCommandOut) {
    const auto operation = bench.Host<IIviDriverOperation>();
    const auto repeat = [](auto set) {
        return std::jthread([set](std::stop_token stop) {
            while (!stop.stop_requested()) set();
        });
    };
    {
        const std::jthread threads[] = {repeat([&] { edge->put_Count(7); }),
                                        repeat([&] { wcdma->put_Count(7); })};
        for (int i = 0; i < 1000; ++i) {
            EXPECT_EQ(operation->put_Simulate(i % 2 ? kOff : kOn), S_OK);
            std::this_thread::sleep_for(200us);
        }
    }
    CommandsByMode sent = TakeCommandsByMode();
    EXPECT_EQ(sent[kEdgeMode][kWcdmaCommand], 0);
    EXPECT_EQ(sent["INST:SEL WCDMA"][kEdgeCommand], 0);
}

TEST_F(Selection, LetsAbortThrough) {
    using Step = std::function<int32_t()>;
    const auto traces = edge.As<IMervonEdgeGSMEdgeEVMTraces>();
    const auto trace = Get(traces, &IMervonEdgeGSMEdgeEVMTraces::get_Item, Bstr("EVMError").Get());
    SAFEARRAY* none = nullptr;
    ViReal64 point = 0;
    ViInt32 points = 0;
    const Step edgeRead = [&] { return trace->Read(-1, &none); };
    const Step edgeReadFromC = [&] {
        return Mvr_EdgeGSM_EdgeEVMTraceRead(vi, "EVMError", -1, 1, &point, &points);
    };
    const Step wcdmaReadFromC = [&] {
        return Mvr_WCDMA_ModulationAccuracyTraceRead(vi, "EVM", -1, 1, &point, &points);
    };
    const Step edgeAbort = [&] { return traces->Abort(); };
    const Step edgeAbortFromC = [&] { return Mvr_EdgeGSM_EdgeEVMTracesAbort(vi); };
    const Step wcdmaAbortFromC = [&] { return Mvr_WCDMA_ModulationAccuracyTracesAbort(vi); };
    const Step nothing = [] { return 0; };

    const struct {
        const char* what;
        Step read, waitsBehind, abort;
    } cases[] = {
        {"EDGE/GSM from C", edgeReadFromC, nothing, edgeAbortFromC},
        {"W-CDMA from C", wcdmaReadFromC, nothing, wcdmaAbortFromC},
        {"a read through COM", edgeRead, nothing, edgeAbortFromC},
        {"the read of the other personality", wcdmaReadFromC, nothing, edgeAbort},
        {"past a member of its own object", edgeRead, [&] { return edge->put_Count(7); }, edgeAbort},
        {"past a selection", edgeReadFromC, [&] { return SetWcdmaFromC(); }, edgeAbortFromC},
    };
    for (const auto& [what, read, waitsBehind, abort] : cases) {
        SCOPED_TRACE(what);
        auto reader = std::async(std::launch::async, read);
        const auto isRead = [](const std::string& message) {
            return message == kEdgeRead || message == kWcdmaRead;
        };
        while (std::ranges::none_of(bench.analyzer.Received(), isRead)) std::this_thread::sleep_for(1ms);
        auto other = std::async(std::launch::async, waitsBehind);
        other.wait_for(50ms);

        auto aborter = std::async(std::launch::async, abort);
        if (aborter.wait_for(10s) != std::future_status::ready) {
            ADD_FAILURE() << "Abort waits for the read";
            bench.analyzer.HangUpAll();
        }
        EXPECT_EQ(aborter.get(), 0);
        EXPECT_LT(reader.get(), 0);
        other.wait();
        EXPECT_THAT(bench.analyzer.TakeReceived(), testing::Contains("ABOR"));
    }
}

TEST_F(Selection, LetsAbortPastReadsThatKeepComing) {
    const auto edgeTraces = edge.As<IMervonEdgeGSMEdgeEVMTraces>();
    const auto wcdmaTraces = wcdma.As<IMervonWCDMAModulationAccuracyTraces>();
    const auto edgeTrace = Get(edgeTraces, &IMervonEdgeGSMEdgeEVMTraces::get_Item, Bstr("EVMError").Get());
    const auto wcdmaTrace =
        Get(wcdmaTraces, &IMervonWCDMAModulationAccuracyTraces::get_Item, Bstr("EVM").Get());
    const auto keepReading = [](auto trace) {
        return std::jthread([trace](std::stop_token stop) {
            SAFEARRAY* none = nullptr;
            while (!stop.stop_requested()) trace->Read(-1, &none);
        });
    };
    std::jthread readers[] = {keepReading(edgeTrace), keepReading(wcdmaTrace)};

    const std::function<int32_t()> aborts[] = {[&] { return edgeTraces->Abort(); },
                                               [&] { return Mvr_WCDMA_ModulationAccuracyTracesAbort(vi); }};
    std::vector<std::future<int32_t>> aborters;
    for (const auto& abort : aborts) {
        std::this_thread::sleep_for(50ms);
        aborters.push_back(std::async(std::launch::async, abort));
        EXPECT_EQ(aborters.back().wait_for(10s), std::future_status::ready) << "Abort waits for a read";
    }
    EXPECT_EQ(std::ranges::count(bench.analyzer.Received(), "ABOR"), 2);

    for (std::jthread& reader : readers) reader.request_stop();
    bench.analyzer.AnswerOthers([](const std::string&) { return HangUp(); });
    bench.analyzer.HangUpAll();
    for (auto& aborter : aborters) EXPECT_EQ(aborter.get(), 0);
}

TEST_F(Selection, ComesBeforeAbortFromCAsBeforeAnyFunction) {
    EXPECT_EQ(Mvr_EdgeGSM_EdgeEVMTracesAbort(vi), VI_SUCCESS);
    EXPECT_THAT(bench.analyzer.TakeReceived(), ElementsAre(kEdgeMode, "*OPC?", "ABOR"));
}

}  // namespace
