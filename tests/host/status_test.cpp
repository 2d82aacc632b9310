/*
 * Checks the commands that the status interface sends and the calls that it refuses. Each test
 * gets a fresh bench with its own analyzer. bench.Sent gives the text that reached the analyzer
 * during a call, followed by the error text if the call failed, so an expectation that holds an
 * error alone also proves that nothing was sent. Replies are laid down with Answer before the call
 * that reads them.
 */
#include "tests/bench.h"

namespace {

constexpr MervonStatusRegisterEnum kStatusByte = MervonStatusRegisterStatusByte,
                                   kStandardEvent = MervonStatusRegisterStandardEvent,
                                   kOperation = MervonStatusRegisterOperation,
                                   kQuestionable = MervonStatusRegisterQuestionable;
constexpr MervonStatusSubRegisterEnum kCondition = MervonStatusSubRegisterCondition,
                                      kNegative = MervonStatusSubRegisterNegativeTransition,
                                      kPositive = MervonStatusSubRegisterPositiveTransition,
                                      kEvent = MervonStatusSubRegisterEvent,
                                      kEnable = MervonStatusSubRegisterEnable;

class HostStatus : public testing::Test {
protected:
    // Must stand before status, which is fetched from it; destruction runs in reverse, so the
    // interface is released before its bench goes.
    Bench bench;
    const ComPtr<IMervonStatus> status = bench.Host<IMervonStatus>();
};

TEST_F(HostStatus, ReadsEachRegisterWithItsOwnQuery) {
    struct Case {
        MervonStatusRegisterEnum which;
        MervonStatusSubRegisterEnum part;
        const char* query;
    };
    for (const Case& c :
         {Case{kStatusByte, kCondition, "*STB?"}, Case{kStatusByte, kEnable, "*SRE?"},
          Case{kStandardEvent, kEvent, "*ESR?"}, Case{kStandardEvent, kEnable, "*ESE?"},
          Case{kOperation, kCondition, "STAT:OPER:COND?"}, Case{kOperation, kNegative, "STAT:OPER:NTR?"},
          Case{kQuestionable, kPositive, "STAT:QUES:PTR?"}, Case{kQuestionable, kEvent, "STAT:QUES:EVEN?"},
          Case{kQuestionable, kEnable, "STAT:QUES:ENAB?"}}) {
        bench.analyzer.Answer(c.query, "17");
        EXPECT_EQ(Get(status, &IMervonStatus::get_Register, c.which, c.part), 17) << c.query;
    }
}

TEST_F(HostStatus, WritesOnlyTheBitsThatARegisterHas) {
    const auto put = [&](auto... arguments) { return bench.Sent(status->put_Register(arguments...)); };
    EXPECT_EQ(put(kStatusByte, kEnable, 32), "*SRE 32");
    EXPECT_EQ(put(kStandardEvent, kEnable, 0x1FF), "*ESE 255");
    // 0x12345 is 74565; without bit 16 it is 0x2345, which is 9029. Surplus bits are dropped
    // silently, the call is not refused.
    EXPECT_EQ(put(kOperation, kEnable, 0x12345), "STAT:OPER:ENAB 9029");
    EXPECT_EQ(put(kQuestionable, kPositive, 8192), "STAT:QUES:PTR 8192");
}

TEST_F(HostStatus, RefusesRegistersThatDoNotExist) {
    const auto refusal = [](const std::string& value, const std::string& method, const char* parameter) {
        return "Mervon: Invalid value (" + value + ") for method " + method + ", parameter " + parameter +
               ".";
    };
    int32_t value = 0;
    EXPECT_EQ(bench.Sent(status->get_Register(kStandardEvent, kCondition, &value)),
              refusal("MervonStatusSubRegisterCondition", "get_Register", "SubRegister"));
    // A refused read still writes its result: -1 has replaced the 0 from above.
    EXPECT_EQ(value, -1);
    EXPECT_EQ(bench.Sent(status->get_Register(MervonStatusRegisterEnum{9}, kCondition, &value)),
              refusal("9", "get_Register", "Register"));
    // The event part can be read, as the first test shows, but not written.
    EXPECT_EQ(bench.Sent(status->put_Register(kQuestionable, kEvent, 1)),
              refusal("MervonStatusSubRegisterEvent", "put_Register", "SubRegister"));
    EXPECT_EQ(bench.Sent(status->put_Register(kOperation, MervonStatusSubRegisterEnum{5}, 1)),
              refusal("5", "put_Register", "SubRegister"));
}

TEST_F(HostStatus, ServiceIsRequestedForTheNamedEventsAlone) {
    const auto configure = [&](int32_t reasons) {
        return bench.Sent(status->ConfigureServiceRequest(MervonSRQReasonEnum{reasons}));
    };
    // Every enable mask is written even when it is 0, so no reason from an earlier call stays
    // armed. The leading colons bring the parser back to the root of the command tree within the
    // one message.
    EXPECT_EQ(configure(0), ":STAT:PRES;*CLS;*SRE 0;*ESE 0;:STAT:QUES:ENAB 0;:STAT:OPER:ENAB 0");
    // 24 is 16 for the waiting message plus 8 for the questionable summary, without which bit 13
    // of that register (8192) would never request service.
    EXPECT_EQ(configure(MervonSRQReasonQuesInstrument | MervonSRQReasonStbMAV),
              ":STAT:PRES;*CLS;*SRE 24;*ESE 0;:STAT:QUES:ENAB 8192;:STAT:OPER:ENAB 0");
    // All 18 reasons at once: 60 is 32+16+8+4, 125 is every standard event but 2, and 8703 is
    // 8192+511. The next bit, 0x40000, is refused.
    EXPECT_EQ(configure(0x3FFFF), ":STAT:PRES;*CLS;*SRE 60;*ESE 125;:STAT:QUES:ENAB 8703;:STAT:OPER:ENAB 0");
    EXPECT_EQ(configure(0x40000),
              "Mervon: Invalid value (262144) for method ConfigureServiceRequest, parameter Reason.");
}

TEST_F(HostStatus, ClearsPresetsAndPolls) {
    EXPECT_EQ(bench.Sent(status->Clear()), "*CLS");
    EXPECT_EQ(bench.Sent(status->Preset()), "STAT:PRES");
    bench.analyzer.Answer("*STB?", "192");
    EXPECT_EQ(Get(status, &IMervonStatus::get_SerialPoll), 192);
}

}  // namespace
