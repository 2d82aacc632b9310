// What the drivers' members make of an analyzer that talks too much.
#include <gmock/gmock.h>

#include <chrono>
#include <thread>

#include "mervon/edgegsm.h"
#include "tests/bench.h"

using namespace std::chrono_literals;

namespace {

class Link : public testing::Test {
protected:
    // The bench comes first because the two interfaces are built from it and are released before
    // it ends.
    Bench bench;
    const ComPtr<IMervonSystem> system = bench.Host<IMervonSystem>();
    const ComPtr<IMervonEdgeGSMEdgeEVMAverage> average =
        bench.Select<IMervonEdgeGSMEdgeEVMAverage>("EdgeGSM");
};

TEST_F(Link, AFloodFailsItsQueryAndNotTheNext) {
    bench.analyzer.AnswerInTurn("SENS:EEVM:AVER:COUN?", {Endless("", std::string(100'000, '1')), "10"});
    // The long timeout lets the size limit end the query, not the clock. The second answer, 10,
    // must then be read without remains of the flood.
    ASSERT_EQ(system->put_TimeoutMilliseconds(60'000), S_OK);
    int32_t count = 0;
    EXPECT_EQ(bench.Sent(average->get_Count(&count)),
              "SENS:EEVM:AVER:COUN?\n"
              "MervonEdgeGSM: IO error: The instrument's answer is longer than 16 MiB.");
    EXPECT_EQ(Get(average, &IMervonEdgeGSMEdgeEVMAverage::get_Count), 10);
}

TEST_F(Link, ADribbleDoesNotProlongAWait) {
    // Blanks keep arriving, so a wait that started anew with each byte would not end. The 200 ms
    // count for the whole wait.
    bench.analyzer.AnswerInTurn("*OPC?", {Endless("", " ", 5ms), "1"});
    EXPECT_EQ(system->WaitForOperationComplete(200), E_MERVON_MAX_TIME_EXCEEDED);
    EXPECT_EQ(system->WaitForOperationComplete(5000), S_OK);
}

TEST_F(Link, BytesThatComeUnaskedAreNeitherReadNorTakenForAnAnswer) {
    bench.analyzer.Answer("SENS:EEVM:AVER:COUN?", "10");
    // A flood, a steady trickle of whole lines and a single answer, each set off by a command that
    // asks for nothing.
    for (const Reply& unasked :
         {Endless("", std::string(100'000, '7')), Endless("", "7\n", 1ms), Reply("7")}) {
        bench.analyzer.Answer("SENS:EEVM:AVER:COUN 5", unasked);
        EXPECT_EQ(bench.Sent(average->put_Count(5)), "SENS:EEVM:AVER:COUN 5");
        // Gives the bytes time to arrive before the next command.
        std::this_thread::sleep_for(100ms);
        EXPECT_EQ(bench.Sent(average->put_Count(6)), "SENS:EEVM:AVER:COUN 6");
        EXPECT_EQ(Get(average, &IMervonEdgeGSMEdgeEVMAverage::get_Count), 10);
        bench.analyzer.TakeReceived();
    }
}

TEST_F(Link, AStateWithANumberSignInItsTitleGoesBothWays) {
    // "#42000" looks like the head of a data block but is part of a title. "#13a\nb" is a real
    // one: one digit of length, then 3 bytes, a line break among them.
    const std::string state = ":DISP:TITL \"Lot #42000\";:SYST:SET #13a\nb";
    bench.analyzer.Answer("*LRN?", state);
    SAFEARRAY* array = nullptr;
    ASSERT_EQ(bench.Sent(system->GetState(&array)), "*LRN?\n*OPC?");
    EXPECT_EQ(system->PutState(&array), S_OK);
    EXPECT_THAT(bench.analyzer.ReceivedBytes(), testing::EndsWith("*OPC?\n" + state + "\n*OPC?\n"));
    SafeArrayDestroy(array);
}

}  // namespace
