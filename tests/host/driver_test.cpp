// The inherent members as the host has them. What all drivers do alike is tested on the framework.
#include <unistd.h>

#include "platform/base/file.h"
#include "tests/bench.h"

namespace {

TEST(HostDriver, TellsWhatItIsAndWhatItIsConnectedTo) {
    Bench live(kTrb), simulated(kJwn, kSimulated);
    using Identity = IIviDriverIdentity;
    const auto identity = live.Host<Identity>();
    EXPECT_EQ(Get(identity, &Identity::get_Description), "IVI Driver for Tarvik Spectrum/Signal Analyzers");
    EXPECT_EQ(Get(identity, &Identity::get_Revision), "1.2.20.0");
    EXPECT_EQ(Get(identity, &Identity::get_Vendor), "Tarvik Technologies");
    EXPECT_EQ(Get(identity, &Identity::get_SpecificationMajorVersion), 1);
    EXPECT_EQ(Get(identity, &Identity::get_SpecificationMinorVersion), 0);
    EXPECT_EQ(Get(identity, &Identity::get_GroupCapabilities),
              "IviSpecAnBase,IviSpecAnMultitrace,IviSpecAnMarker,IviSpecAnTrigger,IviSpecAnExternalTrigger,"
              "IviSpecAnSoftwareTrigger,IviSpecAnVideoTrigger,IviSpecAnDisplay,IviSpecAnMarkerType,"
              "IviSpecAnDeltaMarker,IviSpecAnExternalMixer,IviSpecAnPreselector,IviLxiSyncBase,"
              "IviLxiSyncTriggerAlarm,IviLxiSyncEvent,IviLxiSyncEventLog,IviLxiSyncSyncTime");
    EXPECT_EQ(Get(identity, &Identity::get_InstrumentModel), kTrb);
    EXPECT_EQ(Get(identity, &Identity::get_InstrumentFirmwareRevision), "A.01.02");
    EXPECT_EQ(Get(simulated.Host<Identity>(), &Identity::get_InstrumentModel), kJwn);
    // A simulated session has no instrument to ask, so the firmware revision is "Sim" followed by
    // the driver's own revision, 1.2.20.0.
    EXPECT_EQ(Get(simulated.Host<Identity>(), &Identity::get_InstrumentFirmwareRevision), "Sim1.2.20.0");
}

TEST(HostDriver, ResetsTestsAndAsksForErrors) {
    Bench bench;
    const auto utility = bench.Host<IIviDriverUtility>();
    bench.analyzer.Answer("*RST;*OPC?", "1");
    EXPECT_EQ(bench.Sent(utility->Reset()), "*RST;*OPC?");

    int32_t code = 0;
    Bstr message;
    // A self-test answer other than zero comes back as the code, with a fixed message, while the
    // call itself succeeds.
    bench.analyzer.Answer("*TST?", "3");
    EXPECT_EQ(bench.Sent(utility->SelfTest(&code, message.Out())), "*TST?");
    EXPECT_EQ(code, 3);
    EXPECT_EQ(message.Utf8(), "Selftest failed");
    // The semicolon and the apostrophe inside the quotes belong to the message and must not cut it
    // short. The quotes themselves are dropped.
    bench.analyzer.Answer("SYST:ERR?", "-113,\"Undefined header;can't do\"");
    EXPECT_EQ(bench.Sent(utility->ErrorQuery(&code, message.Out())), "SYST:ERR?");
    EXPECT_EQ(code, -113);
    EXPECT_EQ(message.Utf8(), "Undefined header;can't do");
}

TEST(HostDriver, OneModelNeedsAnOption) {
    // This analyzer gives a model of its own choice. It is declared before the bench and so
    // outlives the session that the bench's host opens on it.
    Analyzer analyzer;
    analyzer.Answer("*IDN?", "Tarvik Technologies,R5372W,MY00000001,A.01.02");
    Bench bench;
    EXPECT_EQ(bench.host->Close(), S_OK);
    const auto initialize = [&] {
        // Sent reports what the bench's own analyzer received and the error's text. The session
        // here runs on the other analyzer, so just the error shows, and success gives an empty
        // text.
        return bench.Sent(
            bench.host->Initialize(Bstr(analyzer.Resource()).Get(), VARIANT_TRUE, VARIANT_FALSE, nullptr));
    };
    analyzer.Answer("*OPT?", "B25,B40");
    EXPECT_EQ(initialize(), "Mervon: IO error: Missing option: R5372W requires option W57 or W58.");
    EXPECT_FALSE(Get(bench.host, &IMervon::get_Initialized));
    // The second list has the option in a small letter, which has to count as W58.
    analyzer.Answer("*OPT?", "B25,w58");
    EXPECT_EQ(initialize(), "");
}

TEST(HostDriver, SimulatesOnlyInASessionThatAsksForIt) {
    Bench bench;
    const auto operation = bench.Host<IIviDriverOperation>();
    const auto initialize = [&](const char* options) {
        return bench.host->Initialize(Bstr(bench.analyzer.Resource()).Get(), kOn, kOff, Bstr(options).Get());
    };
    const auto expectLiveSession = [&] {
        // The *IDN? shows that Initialize really spoke to the analyzer, which a simulated session
        // would not do.
        EXPECT_EQ(bench.Sent(initialize("")), "*IDN?");
        EXPECT_FALSE(Get(operation, &IIviDriverOperation::get_Simulate));
        EXPECT_FALSE(Get(operation, &IIviDriverOperation::get_RangeCheck)) << "the other flags last";
        EXPECT_EQ(bench.host->Close(), S_OK);
    };
    // Both flags are changed within a session. RangeCheck has to stay off in the sessions that
    // follow, while Simulate must end with this one.
    EXPECT_EQ(operation->put_RangeCheck(kOff), S_OK);
    EXPECT_EQ(operation->put_Simulate(kOn), S_OK);
    EXPECT_EQ(bench.host->Close(), S_OK);
    expectLiveSession();

    // The same for a simulation that was asked for in the options instead of by the property.
    EXPECT_EQ(initialize("Simulate=true"), S_OK);
    EXPECT_EQ(bench.host->Close(), S_OK);
    expectLiveSession();

    // Here Initialize fails after it was given Simulate=true. No session was opened, so there is
    // nothing to close, and the flag must not reach the next one.
    EXPECT_LT(initialize("Simulate=true, DriverSetup=Model=Unknown"), 0);
    expectLiveSession();
}

TEST(HostDriver, TracesItsCallsWhileThatIsSwitchedOn) {
    const auto file = std::filesystem::temp_directory_path() / "mervon-host-driver-test.xml";
    {
        // The name of the trace file alone does not start the trace, as the next check shows. The
        // bench lives in an inner block so that it is gone before the file is read.
        Bench bench(kHvk, kSimulated, "TraceName=" + file.string());
        const auto system = bench.Host<IMervonSystem2>();
        EXPECT_FALSE(Get(system, &IMervonSystem2::get_TraceEnabled));
        EXPECT_EQ(system->put_TraceEnabled(VARIANT_TRUE), S_OK);
        EXPECT_TRUE(Get(system, &IMervonSystem2::get_TraceEnabled));
        // This call falls between switching on and switching off and has to be in the file. The
        // call of get_Time comes after switching off and must be missing.
        Get(system, &IMervonSystem2::get_Date);
        EXPECT_EQ(system->put_TraceEnabled(VARIANT_FALSE), S_OK);
        Get(system, &IMervonSystem2::get_Time);
    }
    const std::string trace = ReadFile(file);
    std::filesystem::remove(file);
    // The call was made through IMervonSystem2, but the trace names IMervonSystem for it.
    EXPECT_NE(trace.find("Name=\"get_Date\" Interface=\"IMervonSystem\""), std::string::npos) << trace;
    EXPECT_EQ(trace.find("get_Time"), std::string::npos);
}

TEST(HostDriver, TracesTheParametersOfAState) {
    // The process number keeps test runs that go on at the same time from writing to one file.
    const auto file =
        std::filesystem::temp_directory_path() / ("mervon-state-" + std::to_string(getpid()) + ".xml");
    {
        Bench bench(kHvk, kLive, "Trace=true, TraceName=" + file.string());
        const auto system = bench.Host<IMervonSystem>();
        bench.analyzer.Answer("*LRN?", "SYST:SET 1");
        SAFEARRAY* state = nullptr;
        EXPECT_EQ(system->GetState(&state), S_OK);
        // PutState takes the array by address, yet it stays the client's, which destroys it
        // afterwards.
        EXPECT_EQ(system->PutState(&state), S_OK);
        SafeArrayDestroy(state);
    }
    const std::string trace = ReadFile(file);
    std::filesystem::remove(file);
    for (const char* parameter :
         {R"(Name="Data" Direction="In")", R"(Name="cbDesired" Direction="In" Value="50000")"})
        EXPECT_NE(trace.find(parameter), std::string::npos) << parameter;
}

}  // namespace
