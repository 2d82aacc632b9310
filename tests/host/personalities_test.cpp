/*
 * Checks how the host switches an analyzer between named personalities, which commands that sends,
 * and when a selection is kept, repeated or refused. The helper Select returns the traffic and the
 * object of one selection together, so a test can compare both. The PersonalitySA tests rename an
 * installed entry in the configuration store while they run and put it back afterwards.
 */
#include "mervon/edgegsm.h"
#include "mervon/wcdma.h"
#include "platform/base/file.h"
#include "platform/base/state.h"
#include "tests/bench.h"

namespace {

/// What `Select` sends and gives.
struct Selection {
    std::string sent;
    ComPtr<IUnknown> personality;
};

Selection Select(Bench& bench, std::string_view name) {
    Selection selection;
    // The result is handed to Sent, which adds the error's text after the commands when the call
    // failed.
    const HRESULT hr =
        bench.Host<IMervonPersonality>()->Select(Bstr(name).Get(), selection.personality.Out());
    selection.sent = bench.Sent(hr);
    return selection;
}

TEST(HostPersonalities, AreSelectedByNameAndWaitedFor) {
    Bench bench;
    const Selection edgeGsm = Select(bench, "EdgeGSM");
    EXPECT_EQ(edgeGsm.sent, "INST:SEL EDGEGSM\n*OPC?");
    EXPECT_TRUE(edgeGsm.personality);
    // Changing over from EdgeGSM costs two more queries than the first selection did: the
    // catalogue and the current selection are read before INST:SEL goes out.
    EXPECT_EQ(Select(bench, "WCDMA").sent, "INST:CAT?\nINST:SEL?\nINST:SEL WCDMA\n*OPC?");
    // Names are matched with their case, so "edgegsm" fails although the command itself is in
    // capitals. Nothing is sent for an unknown or empty name.
    for (const std::string_view unknown : {"edgegsm", "SA", ""}) {
        const Selection none = Select(bench, unknown);
        EXPECT_EQ(none.sent, "Mervon: Personality is not installed.");
        EXPECT_FALSE(none.personality);
    }
}

TEST(HostPersonalities, AreListed) {
    Bench bench(kHvk, kSimulated);
    const auto selector = bench.Host<IMervonPersonality>();
    EXPECT_EQ(Take<std::string>(Get(selector, &IMervonPersonality::GetPersonalityNames)),
              (std::vector<std::string>{"EdgeGSM", "WCDMA"}));
}

TEST(HostPersonalities, OneThatDoesNotSettleIsNotGiven) {
    Bench bench;
    // The connection drops while the host waits for the change to finish: the command has gone
    // out, yet no object may be handed over.
    bench.analyzer.Answer("*OPC?", HangUp());
    const Selection selection = Select(bench, "EdgeGSM");
    EXPECT_EQ(selection.sent,
              "INST:SEL EDGEGSM\n*OPC?\n"
              "Mervon: IO error: The instrument has closed the connection and may have lost its settings; "
              "the next command connects again.");
    EXPECT_FALSE(selection.personality);
}

TEST(HostPersonalities, WorkInTurnsEachWithItsOwnStateAndWords) {
    Bench bench(kHvk);
    const auto evm = bench.Select<IMervonEdgeGSMEdgeEVM>("EdgeGSM");
    const auto marker = bench.Select<IMervonEdgeGSMEdgeEVMMarker>("EdgeGSM");
    // The active marker belongs to EdgeGSM's state: MARK3 has to appear in both turns below, even
    // after WCDMA was at work in between.
    EXPECT_EQ(marker->put_ActiveMarker(3), S_OK);
    const auto acp = bench.Select<IMervonWCDMAACP>("WCDMA");
    const auto radio = bench.Select<IMervonWCDMARadio>("WCDMA");
    EXPECT_EQ(bench.Sent(radio->put_Device(MervonWCDMARadioDeviceMS)), "SENS:RAD:DEV MS");

    // The triggers are the number 5 in either enum.
    for (int turn = 0; turn < 2; ++turn) {
        // The personality that was not at work last is selected before its command. The marker and
        // the bandwidth calls then follow without INST:SEL, since theirs is already current.
        EXPECT_EQ(bench.Sent(evm->put_TriggerSource(MervonEdgeGSMTriggerSourceImmediate)),
                  "INST:SEL EDGEGSM\n:SENS:EEVM:TRIG:SOUR IMM");
        EXPECT_EQ(bench.Sent(marker->put_Position(1)), "CALC:EEVM:MARK3:X 1");
        EXPECT_EQ(bench.Sent(acp->put_TriggerSource(MervonWCDMATriggerSourceRFBurst)),
                  "INST:SEL?\nINST:SEL WCDMA\n:SENS:ACP:TRIG:SOUR RFB");
        EXPECT_EQ(bench.Sent(acp->put_IntegrationBandwidth(1)), "ACP:BAND2:INT 1");
    }
    // The same reply, IMM, must become each personality's own constant, although the number 5 was
    // written as IMM by one and as RFB by the other.
    bench.analyzer.Answer(":SENS:EEVM:TRIG:SOUR?", "IMM");
    bench.analyzer.Answer(":SENS:ACP:TRIG:SOUR?", "IMM");
    EXPECT_EQ(Get(evm, &IMervonEdgeGSMEdgeEVM::get_TriggerSource), MervonEdgeGSMTriggerSourceImmediate);
    EXPECT_EQ(Get(acp, &IMervonWCDMAACP::get_TriggerSource), MervonWCDMATriggerSourceImmediate);
}

TEST(HostPersonalities, SADoesTheWorkOfTheIviSpecAnClass) {
    Bench bench(kHvk, kSimulated);
    const auto frequency = bench.Host<IIviSpecAnFrequency>();
    // This simulated property is answered without a personality, while ConfigureCenterSpan has to
    // reach one and so fails, with the reason on a second line.
    EXPECT_EQ(Get(frequency, &IIviSpecAnFrequency::get_Start), 0);
    EXPECT_EQ(bench.Sent(frequency->ConfigureCenterSpan(1, 1)),
              "Mervon: IVI Instrument Class not supported by instrument.\r\n"
              "Mervon: Personality is not installed.");
}

/// The personality named "SA" is no part of this system: an installed one takes its name.
class PersonalitySA : public testing::Test {
protected:
    // The fixture is constructed before the test body runs and destroyed after it, so the body's
    // own bench comes and goes while the new name is in place.
    PersonalitySA() { Rename("\"EdgeGSM\"", "\"SA\""); }
    ~PersonalitySA() override { Rename("\"SA\"", "\"EdgeGSM\""); }

    // Renaming changes only the name clients use; the command still says EDGEGSM.
    static constexpr auto kSelected = "INST:SEL EDGEGSM\n*OPC?";

private:
    static void Rename(const std::string& from, const std::string& to) {
        const Bench installed(kHvk, kSimulated);
        const auto store = StateFile("IviConfigurationStore.xml");
        std::string text = ReadFile(store);
        // Only the first match is replaced, and the quotes keep a longer name from matching. The
        // text has to be there: replace throws when find gives npos.
        text.replace(text.find(from), from.size(), to);
        ReplaceFile(store, text);
    }
};

TEST_F(PersonalitySA, IsHeldUntilAnotherIsSelected) {
    Bench bench;
    const Selection first = Select(bench, "SA");
    EXPECT_EQ(first.sent, kSelected);
    // The held object is handed out again without any traffic, until selecting WCDMA below makes
    // the host let go of it.
    const Selection second = Select(bench, "SA");
    EXPECT_EQ(second.sent, "");
    EXPECT_EQ(second.personality.Get(), first.personality.Get());
    Select(bench, "WCDMA");
    EXPECT_EQ(Select(bench, "SA").sent, kSelected);
}

TEST_F(PersonalitySA, IsSelectedAgainAfterResetAndClose) {
    Bench bench;
    const auto utility = bench.Host<IIviDriverUtility>();
    bench.analyzer.Answer("*RST;*OPC?", "1");
    Select(bench, "SA");
    EXPECT_EQ(utility->Reset(), S_OK);
    // Drops what Reset sent, so that the next Select reports its own commands only.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(Select(bench, "SA").sent, kSelected);

    EXPECT_EQ(bench.host->Close(), S_OK);
    EXPECT_EQ(
        bench.host->Initialize(Bstr(bench.analyzer.Resource()).Get(), VARIANT_FALSE, VARIANT_FALSE, nullptr),
        S_OK);
    bench.analyzer.TakeReceived();
    EXPECT_EQ(Select(bench, "SA").sent, kSelected);
}

TEST_F(PersonalitySA, IsNotHeldWhenItDidNotSettle) {
    Bench bench;
    // The first wait fails and the second succeeds. The whole sequence must be sent again, because
    // a failed selection is not remembered.
    bench.analyzer.AnswerInTurn("*OPC?", {HangUp(), "1"});
    EXPECT_FALSE(Select(bench, "SA").personality);
    const Selection again = Select(bench, "SA");
    EXPECT_EQ(again.sent, kSelected);
    EXPECT_TRUE(again.personality);
}

TEST_F(PersonalitySA, KeepsTheHostOnlyWhileAClientUsesIt) {
    Bench bench;
    // Release returns the count that is left, so a matching AddRef and Release read it without
    // changing it.
    const auto references = [&] {
        bench.host->AddRef();
        return bench.host->Release();
    };
    auto used = Select(bench, "SA").personality;
    EXPECT_EQ(references(), 2);
    used.Reset();
    // The host goes on holding the personality, but the personality must no longer count on the
    // host, or the two would keep each other alive.
    EXPECT_EQ(references(), 1);
}

TEST_F(PersonalitySA, NeedsItsInterfacesForTheIviSpecAnClass) {
    Bench bench;
    // The selection itself succeeds, but the renamed EdgeGSM lacks the interface that Peak needs,
    // so the error follows the commands.
    EXPECT_EQ(bench.Sent(bench.Host<IIviSpecAnPreselector>()->Peak()),
              "INST:SEL EDGEGSM\n*OPC?\nMervon: IVI Instrument Class not supported by instrument.\r\n");
}

TEST_F(PersonalitySA, IsRefusedWhereTheInstrumentHasNone) {
    Bench bench(kZcu);
    // The model is checked before anything is sent, even though the name is installed.
    EXPECT_EQ(Select(bench, "SA").sent,
              "Mervon: Instrument model does not support this feature: Personality_Select(\"SA\").");
}

}  // namespace
