// A personality's command is sent only when the last mode command on the connection was its own and
// succeeded.
#include <gmock/gmock.h>
#include <sched.h>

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

// The tests compare these with the messages of a call joined by line breaks. EDGE/GSM sets its
// mode outright, while W-CDMA asks for the present one first.
const std::string kEdgeMode = "INST:SEL EDGEGSM", kEdgeCommand = "SENS:EEVM:AVER:COUN 7";
const std::string kWcdmaMode = "INST:SEL?\nINST:SEL WCDMA", kWcdmaCommand = "SENS:RHO:AVER:COUN 7";
constexpr char kRestarted[] = "may have lost its settings";
constexpr char kEdgeRead[] = ":FORM REAL,64;:READ:EEVM2?", kWcdmaRead[] = "FORM REAL,64;:READ:RHO2?";

/// Both personalities, of which W-CDMA was selected last, and a C session with the same driver.
class Selection : public testing::Test {
protected:
    // The C session shares the driver of bench.host and with it the one connection, so a selection
    // made from either side counts for both.
    Selection() { EXPECT_EQ(Mvr_AttachToExistingCOMSession(bench.host.Get(), &vi), VI_SUCCESS); }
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
        // A COM member leaves its text for TakeErrorText, a C function in the session, so both are
        // read and joined. The session's error is cleared, or the next failure could show the old
        // one.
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
    void SetTimeout(int32_t milliseconds) {
        EXPECT_EQ(bench.Host<IMervonSystem>()->put_TimeoutMilliseconds(milliseconds), S_OK);
    }
    /// The result of a call that has to get past a read on another thread. A hang-up frees one that does not.
    int32_t PastRead(const std::function<int32_t()>& call) {
        // Runs on a thread of its own, so that a call that hangs fails the test instead of
        // stopping it. After 10 seconds the hang-up ends the read, without which get() would block
        // for good.
        auto result = std::async(std::launch::async, call);
        if (result.wait_for(10s) != std::future_status::ready) {
            ADD_FAILURE() << "It waits for the read";
            bench.analyzer.HangUpAll();
        }
        return result.get();
    }
    /// A new session, in which no personality is created yet.
    void Reopen() {
        EXPECT_EQ(bench.host->Close(), S_OK);
        EXPECT_EQ(bench.host->Initialize(Bstr(bench.analyzer.Resource()).Get(), kOn, kOff, nullptr), S_OK);
        SetTimeout(kGenerousTimeout);
        bench.analyzer.TakeReceived();
    }
    CommandsByMode TakeCommandsByMode() {
        CommandsByMode commands;
        // The constructor selected W-CDMA last, so commands before the first mode message belong
        // to it.
        std::string mode = "INST:SEL WCDMA";
        for (const std::string& message : bench.analyzer.TakeReceived()) {
            // A recall counts as a mode of its own: a command sent after it without a new
            // selection is filed under *RCL and shows up as an extra key. The blank after SEL
            // keeps the query INST:SEL? out.
            if (message.starts_with("INST:SEL ") || message.starts_with("*RCL")) mode = message;
            if (message.ends_with("COUN 7")) ++commands[mode][message];
        }
        return commands;
    }

    // Members are made in this order: the imitation must stand before the driver starts, and the
    // two selections must come in this sequence for W-CDMA to be the last.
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
        // Each call in turn is the first to meet the closed connection. It fails and tells of the
        // restart, the next one sets the mode again, and the one after that sends its command
        // alone.
        bench.analyzer.HangUpAll();
        EXPECT_THAT(Reason(meet()), HasSubstr(kRestarted)) << who;
        EXPECT_EQ(SetWcdma(), kWcdmaMode + "\n" + kWcdmaCommand) << who;
        EXPECT_EQ(SetWcdma(), kWcdmaCommand) << who;
    }
}

TEST_F(Selection, OfSpectrumAnalysisEndsWithAHangUpToo) {
    const auto frequency = bench.Host<IIviSpecAnFrequency>();
    EXPECT_EQ(bench.Sent(frequency->put_Start(1)), "INST:SEL SA\n*OPC?");
    // The mode is already SA, and the value itself does not go out as a message to the analyzer
    // here.
    EXPECT_EQ(bench.Sent(frequency->put_Start(1)), "");
    bench.analyzer.HangUpAll();
    EXPECT_THAT(Reason(Mvr_SystemWrite(vi, "*CLS")), HasSubstr(kRestarted));
    EXPECT_EQ(bench.Sent(frequency->put_Start(1)), "INST:SEL SA\n*OPC?");
}

TEST_F(Selection, OutlastsOurOwnReconnecting) {
    SetTimeout(500);
    int32_t count = 0;
    EXPECT_THAT(bench.Sent(wcdma->get_Count(&count)), HasSubstr("IO timeout error"));
    // The driver reconnects after its own timeout, and unlike after a hang-up the mode still holds
    // and is not sent again.
    EXPECT_EQ(SetWcdma(), kWcdmaCommand);
}

TEST_F(Selection, TakesTheUnquotedNameWhereTheModeGoesUnanswered) {
    SetTimeout(500);
    bench.analyzer.Answer("INST:SEL?", Silence());
    EXPECT_EQ(bench.Sent(Select("WCDMA")), kWcdmaMode + "\n*OPC?");
}

TEST_F(Selection, ThatFailsLeavesNoneSelected) {
    SetFlag(&IIviDriverOperation::put_QueryInstrumentStatus, kOn);
    for (const char* name : {"EdgeGSM", "WCDMA"}) {
        // With 32 the status check after the mode command fails, with 0 it passes. After a failed
        // selection of either name W-CDMA must set its mode again, though its own mode command
        // went out in the second round.
        bench.analyzer.Answer("*ESR?", "32");
        EXPECT_THAT(bench.Sent(Select(name)), HasSubstr("Instrument error detected"));
        bench.analyzer.Answer("*ESR?", "0");
        EXPECT_THAT(SetWcdma(), HasSubstr("INST:SEL WCDMA")) << name;
    }

    // The mode command has gone out, but the connection ends before its completion is confirmed,
    // so the selection does not count.
    bench.analyzer.Answer("*OPC?", HangUp());
    EXPECT_THAT(bench.Sent(Select("EdgeGSM")), HasSubstr(kRestarted));
    EXPECT_THAT(SetEdge(), HasSubstr(kEdgeMode));
}

TEST_F(Selection, InSimulationSetsNoMode) {
    SetFlag(&IIviDriverOperation::put_Simulate, kOn);
    SetFlag(&IIviDriverOperation::put_Simulate, kOff);
    EXPECT_EQ(SetWcdma(), kWcdmaCommand) << "its mode was set before";

    SetFlag(&IIviDriverOperation::put_Simulate, kOn);
    // A selection in simulation sends nothing and must not be remembered as one made on the
    // analyzer; the first real command afterwards has to bring its mode.
    EXPECT_EQ(SetEdge(), "");
    SetFlag(&IIviDriverOperation::put_Simulate, kOff);
    EXPECT_EQ(SetEdge(), kEdgeMode + "\n" + kEdgeCommand);

    SetFlag(&IIviDriverOperation::put_Simulate, kOn);
    EXPECT_EQ(bench.Sent(Select("SA")), "");
    SetFlag(&IIviDriverOperation::put_Simulate, kOff);
    EXPECT_EQ(bench.Sent(Select("SA")), "INST:SEL SA\n*OPC?");
}

TEST_F(Selection, EndsWithWhatMayChangeTheMode) {
    MakeModel(bench.analyzer, kTrb);
    Reopen();
    // These hide the fixture's members, which were created in the session that Reopen closed.
    const auto edge = bench.Select<IMervonEdgeGSMEdgeEVMAverage>("EdgeGSM");
    const auto wcdma = bench.Select<IMervonWCDMAModulationAccuracyAverage>("WCDMA");
    const auto system = bench.Host<IMervonSystem>();
    const auto setEdge = [&] { return bench.Sent(edge->put_Count(7)); };
    const auto setWcdma = [&] { return bench.Sent(wcdma->put_Count(7)); };
    const auto setSA = [&] { return bench.Sent(bench.Host<IIviSpecAnFrequency>()->put_Start(1)); };
    const auto recall = [&] { return system->RecallState(Bstr("5").Get()); };
    ViChar state[] = "SYST:SET 1";
    // set puts its personality in charge, change sends what may alter the mode, and next is how
    // the messages of a second set must begin.
    const struct {
        std::function<std::string()> set;
        std::function<HRESULT()> change;
        std::string sent, next;
    } cases[] = {
        {setEdge, [&] { return edge.As<IMervonEdgeGSMSystem>()->UserPresetAllModes(); }, "SYST:PRES:USER:ALL",
         kEdgeMode},
        {setWcdma, [&] { return wcdma.As<IMervonWCDMASystem>()->UserPresetAllModes(); }, "SYST:PRES:USER:ALL",
         kWcdmaMode},
        {setEdge, recall, "*RCL 5\n*OPC?", kEdgeMode},
        {setSA, recall, "*RCL 5\n*OPC?", "INST:SEL SA\n*OPC?"},
        {setWcdma, [&] { return Mvr_SystemPutState(vi, 10, state); }, "SYST:SET 1\n*OPC?", kWcdmaMode},
    };
    // The set before the change matters: without it the mode could be due anyway, and the check
    // after it would prove nothing.
    for (const auto& [set, change, sent, next] : cases) {
        set();
        EXPECT_EQ(bench.Sent(change()), sent);
        EXPECT_THAT(set(), testing::StartsWith(next)) << sent;
    }

    SetFlag(&IIviDriverOperation::put_QueryInstrumentStatus, kOn);
    for (const auto& [set, change, sent, next] : std::span(cases).first(3)) {
        set();
        // The change reads 32 and fails, the set after it reads 0. A command that reported an
        // error may still have taken effect, so it ends the selection too.
        bench.analyzer.AnswerInTurn("*ESR?", {"32", "0"});
        EXPECT_THAT(bench.Sent(change()), HasSubstr("Instrument error detected"));
        EXPECT_THAT(set(), testing::StartsWith("INST:SEL")) << sent;
    }

    SetFlag(&IIviDriverOperation::put_QueryInstrumentStatus, kOff);
    // Even a PutState that fails ends the selection, while saving a state leaves it as it was.
    EXPECT_LT(system->PutState(nullptr), 0);
    EXPECT_THAT(setEdge(), testing::StartsWith(kEdgeMode));
    EXPECT_EQ(bench.Sent(system->SaveState(Bstr("5").Get())), "*SAV 5\n*OPC?");
    EXPECT_EQ(setEdge(), kEdgeCommand);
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
            repeat([&] { return edge->put_Count(7); }),
            repeat([&] { return wcdma->put_Count(7); }),
            repeat([&] { return SetEdgeFromC(); }),
            repeat([&] { return SetWcdmaFromC(); }),
            repeat([&] { return bench.Host<IIviDriverUtility>()->Reset(); }),
            repeat([&] { return bench.Host<IMervonSystem>()->RecallState(Bstr("5").Get()); })};
    }
    // Two threads with 300 calls each make 600 per command. One that slipped in between another
    // personality's mode and command, or after a recall, would appear under a wrong key.
    EXPECT_EQ(TakeCommandsByMode(), (CommandsByMode{{kEdgeMode, {{kEdgeCommand, 600}}},
                                                    {"INST:SEL WCDMA", {{kWcdmaCommand, 600}}}}));
}

TEST_F(Selection, OfAnotherThreadIsNotFailedByAWaitThatTimesOut) {
    // On one processor, a thread in line takes over from an idle one the moment that the exchange is free.
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    const auto onOneProcessor = [&](auto body) {
        return std::jthread([=](std::stop_token stop) {
            sched_setaffinity(0, sizeof one, &one);
            body(stop);
        });
    };
    // Without an answer to *OPC? each wait below runs to its limit of 100 ms, while the asker's
    // answers come after 2 ms. The timeout of the one must not turn into a failure of the other.
    bench.analyzer.Answer("*OPC?", Silence());
    bench.analyzer.Answer("SENS:RHO:AVER:COUN?", Late(2ms, "7"));
    const auto asker = onOneProcessor([&](std::stop_token stop) {
        for (int32_t count; !stop.stop_requested(); std::this_thread::sleep_for(1ms))
            EXPECT_EQ(wcdma->get_Count(&count), S_OK) << TakeErrorText();
    });
    onOneProcessor([&](std::stop_token) {
        const sched_param none{};
        // The waiter runs at idle priority, so that the asker goes first whenever both are ready.
        sched_setscheduler(0, SCHED_IDLE, &none);
        for (int i = 0; i < 5; ++i, std::this_thread::sleep_for(5ms))
            EXPECT_EQ(bench.Host<IMervonSystem>()->WaitForOperationComplete(100), E_MERVON_MAX_TIME_EXCEEDED);
    }).join();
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
    // A selection made while simulated sends no mode. If the command then went out after the
    // switch back, it would be filed under the other personality's mode. A missing entry reads as
    // 0.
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

    // waitsBehind is a third call that lines up behind the read before Abort comes; nothing stands
    // for none.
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
        // The abort may come only once the read has reached the analyzer, or it would not have a
        // running read to get past.
        const auto isRead = [](const std::string& message) {
            return message == kEdgeRead || message == kWcdmaRead;
        };
        while (std::ranges::none_of(bench.analyzer.Received(), isRead)) std::this_thread::sleep_for(1ms);
        auto other = std::async(std::launch::async, waitsBehind);
        other.wait_for(50ms);

        EXPECT_EQ(PastRead(abort), 0);
        EXPECT_LT(reader.get(), 0);
        other.wait();
        // Emptying the list matters as well: with an old read in it the next round would not wait
        // for its own.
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
    // Two readers keep the line full, so an Abort that merely took its turn could wait behind one
    // read after the other.
    for (const auto& abort : aborts) {
        std::this_thread::sleep_for(50ms);
        aborters.push_back(std::async(std::launch::async, abort));
        EXPECT_EQ(aborters.back().wait_for(10s), std::future_status::ready) << "Abort waits for a read";
    }
    EXPECT_EQ(std::ranges::count(bench.analyzer.Received(), "ABOR"), 2);

    // The order counts: first no new reads, then a hang-up for whatever still arrives, then one
    // for the reads under way. Otherwise joining the readers could block for good.
    for (std::jthread& reader : readers) reader.request_stop();
    bench.analyzer.AnswerOthers([](const std::string&) { return HangUp(); });
    bench.analyzer.HangUpAll();
    for (auto& aborter : aborters) EXPECT_EQ(aborter.get(), 0);
}

TEST_F(Selection, ThatWaitsInLineDoesNotKeepCloseWaiting) {
    const std::pair<const char*, std::function<int32_t()>> inLine[] = {
        {"a member of the host", [&] { return bench.Host<IMervonSystem>()->WaitForOperationComplete(100); }},
        {"a selection", [&] { return SetWcdmaFromC(); }},
    };
    // The first round closes through COM, the second through the C session; the last line of the
    // loop swaps the call.
    std::function<int32_t()> close = [&] { return bench.host->Close(); };
    for (const auto& [what, call] : inLine) {
        SCOPED_TRACE(what);
        auto reader = std::async(std::launch::async, [&] {
            ViReal64 point = 0;
            ViInt32 points = 0;
            return Mvr_EdgeGSM_EdgeEVMTraceRead(vi, "EVMError", -1, 1, &point, &points);
        });
        EXPECT_TRUE(bench.analyzer.WaitFor(kEdgeRead));
        auto other = std::async(std::launch::async, call);
        other.wait_for(100ms);

        EXPECT_EQ(PastRead(close), 0);
        EXPECT_LT(reader.get(), 0);
        EXPECT_LT(other.get(), 0);
        // The call in line must fail without having sent anything, so the read stays the last
        // message.
        EXPECT_EQ(bench.analyzer.TakeReceived().back(), kEdgeRead);
        EXPECT_EQ(bench.host->Initialize(Bstr(bench.analyzer.Resource()).Get(), kOn, kOff, nullptr), S_OK);
        close = [&] { return Mvr_close(vi); };
    }
}

// ---- Abort from C

TEST_F(Selection, ForAbortFromCWaitsForNoMeasurement) {
    // An abort that waited for completion would run into this silence. Select sends *OPC? after
    // the mode; here the mode is followed by ABOR at once.
    bench.analyzer.Answer("*OPC?", Silence());
    EXPECT_EQ(bench.Sent(Mvr_WCDMA_ModulationAccuracyTracesAbort(vi)), "ABOR");
    EXPECT_EQ(bench.Sent(Mvr_EdgeGSM_EdgeEVMTracesAbort(vi)), kEdgeMode + "\nABOR");
    EXPECT_EQ(bench.Sent(Mvr_WCDMA_ModulationAccuracyTracesAbort(vi)), kWcdmaMode + "\nABOR");
    EXPECT_EQ(SetEdge(), kEdgeMode + "\n" + kEdgeCommand);

    // Reopen leaves no personality created, so the abort has to create and select its own. For SA
    // the mode alone goes to the analyzer; the abort itself is seen in sa.calls.
    const std::pair<ViStatus (*)(ViSession), std::string> firstCalls[] = {
        {Mvr_EdgeGSM_EdgeEVMTracesAbort, kEdgeMode + "\nABOR"},
        {Mvr_WCDMA_ModulationAccuracyTracesAbort, "INST:CAT?\n" + kWcdmaMode + "\nABOR"},
        {Mvr_SA_ACPTracesAbort, "INST:SEL SA"},
    };
    for (const auto& [abort, sent] : firstCalls) {
        Reopen();
        EXPECT_EQ(bench.Sent(abort(vi)), sent);
    }
    EXPECT_THAT(sa.calls, testing::Contains("IMervonSAACPTraces.Abort"));
}

TEST_F(Selection, ForAbortFromCIsRefusedLikeAnyOther) {
    MakeModel(bench.analyzer, kZcu);
    bench.analyzer.Answer("INST:CAT?", "BASIC 8");
    Reopen();
    // Twice, since a refused creation must not leave anything behind that a second call would take
    // for ready.
    for (int time = 0; time < 2; ++time) {
        EXPECT_THAT(Reason(Mvr_WCDMA_ChannelPowerTracesAbort(vi)), HasSubstr("not installed"));
        EXPECT_THAT(Reason(Mvr_SA_ACPTracesAbort(vi)), HasSubstr("model does not support"));
    }
    EXPECT_EQ(bench.host->Close(), S_OK);
    EXPECT_THAT(Reason(Mvr_EdgeGSM_EdgeEVMTracesAbort(vi)), HasSubstr("has not been established"));
    // One question for both rounds: the catalog is asked for once, and neither a mode nor ABOR
    // goes out for a refused call.
    EXPECT_THAT(bench.analyzer.Received(), ElementsAre("INST:CAT?"));
}

}  // namespace
