/*
 * Sets and reads the triggers through their interfaces and compares the exact commands a scripted
 * analyzer receives, or the refusal if there is one. The tests run from plain settings on newer
 * and older models, through pairs of triggers that look alike but behave differently, to what each
 * family lacks and what simulation keeps. Sent returns the messages since the last look together
 * with any error text, so queries made by Get are cleared with TakeReceived where an exact
 * comparison follows. Most tests select a trigger directly; the first one proves that the same
 * objects can be reached from the root.
 */
#include "tests/edgegsm/personality.h"

namespace {

constexpr auto kNegative = MervonEdgeGSMSlopeTypeNegative;
// No enumerator has the value 7. The cast is needed to get such a number past the type system, as
// a careless client might.
constexpr auto kUnknownSlope = static_cast<MervonEdgeGSMSlopeTypeEnum>(7);

// Checks that each getter yields an object, not what that object does, apart from one command sent
// through the hold-off to show that an object reached this way is connected.
TEST(EdgeGsmTriggers, EveryTriggerIsReachedFromTheRoot) {
    Bench bench(kTrb);
    using Trigger = IMervonEdgeGSMTrigger;
    using Frame = IMervonEdgeGSMTriggerFrame;
    const auto trigger = Select<Trigger>(bench);
    const auto frame = Get(trigger, &Trigger::get_Frame);
    const auto holdOff = Get(trigger, &Trigger::get_TriggerHoldOff);
    // Get returns a smart pointer here, so the truth test means that an object was handed out.
    EXPECT_TRUE(Get(trigger, &Trigger::get_Auto));
    EXPECT_TRUE(Get(trigger, &Trigger::get_External1));
    EXPECT_TRUE(Get(trigger, &Trigger::get_External2));
    EXPECT_TRUE(Get(trigger, &Trigger::get_IF));
    EXPECT_TRUE(Get(trigger, &Trigger::get_RFBurst));
    EXPECT_TRUE(Get(trigger, &Trigger::get_ExternalFront));
    EXPECT_TRUE(Get(trigger, &Trigger::get_ExternalRear));
    EXPECT_TRUE(Get(trigger, &Trigger::get_Line));
    EXPECT_TRUE(Get(trigger, &Trigger::get_Video));
    EXPECT_TRUE(Get(frame, &Frame::get_External1));
    EXPECT_TRUE(Get(frame, &Frame::get_External2));
    EXPECT_TRUE(Get(frame, &Frame::get_RFBurst));
    EXPECT_TRUE(Get(frame, &Frame::get_SyncHoldOff));
    EXPECT_EQ(bench.Sent(holdOff->put_Time(0.001)), "TRIG:SEQ:HOLD 0.001");
}

// ---- What reaches the analyzer

TEST(EdgeGsmTriggers, NewerAnalyzers) {
    Bench bench(kTrb);
    const auto external1 = Select<IMervonEdgeGSMTriggerExternal1>(bench);
    // Small numbers switch to an exponent of two digits, so 1e-6 becomes 1e-06, while 0.001
    // elsewhere stays a plain decimal.
    EXPECT_EQ(bench.Sent(external1->put_Delay(1e-6)), "TRIG:SEQ:EXT1:DEL 1e-06");
    EXPECT_EQ(bench.Sent(external1->put_Level(-0.5)), "TRIG:SEQ:EXT1:LEV -0.5");
    // The switch for the delay leaves out the SEQ that the delay itself carries. The two commands
    // cannot share a prefix.
    EXPECT_EQ(bench.Sent(external1->put_DelayState(kOff)), "TRIG:EXT1:DEL:STAT 0");
    const auto external2 = Select<IMervonEdgeGSMTriggerExternal2>(bench);
    EXPECT_EQ(bench.Sent(external2->put_Slope(kNegative)), "TRIG:SEQ:EXT2:SLOP NEG");
    EXPECT_EQ(bench.Sent(external2->put_DelayState(kOn)), "TRIG:EXT2:DEL:STAT 1");

    const auto frame = Select<IMervonEdgeGSMTriggerFrame>(bench);
    EXPECT_EQ(bench.Sent(frame->Adjust(0.5)), "TRIG:SEQ:FRAM:ADJ 0.5");
    EXPECT_EQ(bench.Sent(frame->put_Period(0.004615)), "TRIG:SEQ:FRAM:PER 0.004615");
    // RFBurst is a valid source on this family; the frame timer test further down shows kHvk
    // refusing it.
    EXPECT_EQ(bench.Sent(frame->put_SyncSource(MervonEdgeGSMTriggerFrameSyncSourceRFBurst)),
              "TRIG:SEQ:FRAM:SYNC RFB");
    EXPECT_EQ(bench.Sent(frame->put_DelayState(kOn)), "TRIG:FRAM:DEL:STAT 1");
    const auto frame2 = Select<IMervonEdgeGSMTriggerFrameExternal2>(bench);
    // The level is spelled in long form and the slope below in short form, for the same trigger.
    // Both spellings are compared literally.
    EXPECT_EQ(bench.Sent(frame2->put_Level(-0.25)), "TRIGger:FRAMe:EXTernal2:LEVel -0.25");
    EXPECT_EQ(bench.Sent(frame2->put_Slope(kNegative)), "TRIG:FRAM:EXT2:SLOP NEG");
    const auto frameBurst = Select<IMervonEdgeGSMTriggerFrameRFBurst>(bench);
    EXPECT_EQ(bench.Sent(frameBurst->put_LevelAbsolute(-20)), "TRIG:FRAM:RFB:LEV:ABS -20");
    const auto syncHoldOff = Select<IMervonEdgeGSMTriggerFrameSyncHoldOff>(bench);
    EXPECT_EQ(bench.Sent(syncHoldOff->put_Time(2)), "TRIG:SEQ:FRAM:SYNC:HOLD 2");

    const auto burst = Select<IMervonEdgeGSMTriggerRFBurst>(bench);
    // The peak level uses the plain LEV command, whereas the relative level has a REL node of its
    // own and omits SEQ.
    EXPECT_EQ(bench.Sent(burst->put_PeakLevel(-10)), "TRIG:SEQ:RFB:LEV -10");
    EXPECT_EQ(bench.Sent(burst->put_LevelRelative(-6)), "TRIG:RFB:LEV:REL -6");
    // Chooses which of the levels counts. It is a separate command, so setting a relative level
    // does not by itself send this choice.
    EXPECT_EQ(bench.Sent(burst->put_LevelType(MervonEdgeGSMRFBurstLevelRelative)),
              "TRIGger:RFBurst:LEVel:TYPE REL");
    const auto holdOff = Select<IMervonEdgeGSMTriggerHoldOff>(bench);
    EXPECT_EQ(bench.Sent(holdOff->put_Enabled(kOn)), "TRIG:HOLD:STAT 1");
    EXPECT_EQ(bench.Sent(holdOff->put_Type(MervonEdgeGSMTriggerHoldOffTypeBelow)), "TRIG:SEQ:HOLD:TYPE BEL");
    const auto line = Select<IMervonEdgeGSMTriggerLine>(bench);
    EXPECT_EQ(bench.Sent(line->put_Delay(0.5)), "TRIGger:LINE:DELay 0.5");
    const auto video = Select<IMervonEdgeGSMTriggerVideo>(bench);
    EXPECT_EQ(bench.Sent(video->put_Delay(0.5)), "TRIG:VID:DEL 0.5");
    EXPECT_EQ(bench.Sent(video->put_Level(-30)), "TRIGger:VIDeo:LEVel -30");
}

TEST(EdgeGsmTriggers, OlderAnalyzers) {
    Bench bench(kZcu);
    // Here the hold-off is a property of the root trigger. It sends the same command as the Time
    // of the separate hold-off object does on kTrb.
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMTrigger>(bench)->put_Holdoff(0.001)), "TRIG:SEQ:HOLD 0.001");
    const auto front = Select<IMervonEdgeGSMTriggerExternalFront>(bench);
    // The front input is addressed as EXT1 and the rear one as EXT2, so these interfaces share
    // their commands with External1 and External2.
    EXPECT_EQ(bench.Sent(front->put_Delay(0.5)), "TRIG:SEQ:EXT1:DEL 0.5");
    const auto rear = Select<IMervonEdgeGSMTriggerExternalRear>(bench);
    EXPECT_EQ(bench.Sent(rear->put_Slope(kNegative)), "TRIG:SEQ:EXT2:SLOP NEG");
    const auto frame = Select<IMervonEdgeGSMTriggerFrame>(bench);
    EXPECT_EQ(bench.Sent(frame->put_SyncOffset(0.5)), "TRIG:SEQ:FRAM:SYNC:OFFS 0.5");
    EXPECT_EQ(bench.Sent(frame->put_Delay(0.5)), "TRIG:SEQ:FRAM:DEL 0.5");
    const auto intermediate = Select<IMervonEdgeGSMTriggerIF>(bench);
    EXPECT_EQ(bench.Sent(intermediate->put_Level(-30)), "TRIG:SEQ:IF:LEV -30");
}

// The automatic trigger has the same interface on both families but different commands, down to
// the spelling of set and query.
TEST(EdgeGsmTriggers, AutomaticTriggerByFamily) {
    struct Case {
        std::string_view model;
        std::string enabled, isEnabled, time, getTime;
    };
    // On kHvk the switch is set in short form with SEQ but queried in long form without it, so the
    // query cannot be made by adding a question mark. On kTrb the time has no node of its own: it
    // is the value of ATRigger itself.
    const Case cases[] = {
        {kHvk, "TRIG:SEQ:AUTO:STAT 1", "TRIGger:AUTO:STATe?", "TRIG:SEQ:AUTO:TIME 0.5",
         "TRIG:SEQ:AUTO:TIME?"},
        {kTrb, "TRIGger:ATRigger:STATe 1", "TRIGger:ATRigger:STATe?", "TRIGger:ATRigger 0.5",
         "TRIGger:ATRigger?"},
    };
    using Auto = IMervonEdgeGSMTriggerAuto;
    for (const Case& expected : cases) {
        Bench bench(expected.model);
        const auto automatic = Select<Auto>(bench);
        EXPECT_EQ(bench.Sent(automatic->put_Enabled(1)), expected.enabled);
        EXPECT_EQ(bench.Sent(automatic->put_Time(0.5)), expected.time);
        // A reply of 2 reads as off here, while the delay switch of the line trigger takes the
        // same 2 for on. The two must not be given a common parser.
        bench.analyzer.Answer(expected.isEnabled, "2");
        EXPECT_FALSE(Get(automatic, &Auto::get_Enabled));
        bench.analyzer.Answer(expected.getTime, "0.25");
        EXPECT_EQ(Get(automatic, &Auto::get_Time), 0.25);
    }
}

TEST(EdgeGsmTriggers, OutputsAreChosenByPort) {
    Bench bench(kTrb);
    using Trigger = IMervonEdgeGSMTrigger;
    const auto trigger = Select<Trigger>(bench);
    // The port becomes part of the command: Trigger1 gives TRIG1, Trigger2 gives TRIG2, and the
    // port named just Trigger gives TRIG without a number.
    EXPECT_EQ(bench.Sent(trigger->put_Output(MervonEdgeGSMTriggerOutputTrigger1,
                                             MervonEdgeGSMTriggerOutputTypeGate)),
              "TRIG1:OUTP GATE");
    EXPECT_EQ(bench.Sent(trigger->put_OutputPolarity(MervonEdgeGSMTriggerOutputTrigger,
                                                     MervonEdgeGSMTriggerOutputPolarityNegative)),
              "TRIG:OUTP:POL NEG");
    bench.analyzer.Answer("TRIG2:OUTP?", "OEV");
    EXPECT_EQ(Get(trigger, &Trigger::get_Output, MervonEdgeGSMTriggerOutputTrigger2),
              MervonEdgeGSMTriggerOutputTypeOevn);
    // Drops the query sent by get_Output, so that the refusals below can be compared as the sole
    // text.
    bench.analyzer.TakeReceived();

    // Port 3 lies beyond the three ports used above. Both getter and setter must reject it,
    // because no command could be formed for it.
    const auto unknownPort = static_cast<MervonEdgeGSMTriggerOutputEnum>(3);
    MervonEdgeGSMTriggerOutputPolarityEnum polarity{};
    EXPECT_EQ(bench.Sent(trigger->get_OutputPolarity(unknownPort, &polarity)),
              "MervonEdgeGSM: Invalid value (3) for method get_OutputPolarity, parameter Trigger.");
    EXPECT_EQ(bench.Sent(trigger->put_Output(unknownPort, MervonEdgeGSMTriggerOutputTypeOff)),
              "MervonEdgeGSM: Invalid value (3) for method put_Output, parameter Trigger.");
    // With a valid port the check moves on to the value, and the message names val instead of
    // Trigger.
    EXPECT_EQ(bench.Sent(trigger->put_Output(MervonEdgeGSMTriggerOutputTrigger,
                                             static_cast<MervonEdgeGSMTriggerOutputTypeEnum>(9))),
              "MervonEdgeGSM: Invalid value (9) for method put_Output, parameter val.");
}

// ---- Where twins differ

TEST(EdgeGsmTriggers, SlopeOutsideItsEnum) {
    Bench bench(kTrb);
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMTriggerExternal1>(bench)->put_Slope(kUnknownSlope)),
              "TRIG:SEQ:EXT1:SLOP ");
    // The second external trigger checks the slope before sending and refuses 7, where the first
    // sends its command with no keyword after it.
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMTriggerExternal2>(bench)->put_Slope(kUnknownSlope)),
              "MervonEdgeGSM: Invalid value (7) for method put_Slope, parameter val.");
}

TEST(EdgeGsmTriggers, DelaySwitchesAreReadAsNumbersOrAsWords) {
    Bench bench(kTrb);
    // Both triggers get the same reply, 2, so that the difference lies in the reading alone: the
    // line trigger takes a nonzero number for on, the video trigger accepts no such value.
    bench.analyzer.Answer("TRIG:LINE:DEL:STAT?", "2");
    bench.analyzer.Answer("TRIG:VID:DEL:STAT?", "2");
    EXPECT_TRUE(Get(Select<IMervonEdgeGSMTriggerLine>(bench), &IMervonEdgeGSMTriggerLine::get_DelayState));
    // Preset to on, so that finding it off afterwards proves the failing getter cleared it.
    VARIANT_BOOL applied = kOn;
    EXPECT_EQ(Select<IMervonEdgeGSMTriggerVideo>(bench)->get_DelayState(&applied), HResult(0x80047059));
    EXPECT_EQ(applied, kOff);
}

// ---- Families

TEST(EdgeGsmTriggers, FrameTimerTakesTheInputsOfItsFamily) {
    // Runs in both modes because these checks depend on the model, not on the analyzer's replies:
    // a simulated client must meet the same refusals as a live one.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench trb(kTrb, mode), hvk(kHvk, mode);
        // The front input has the value 0 and is refused on kTrb, just as RFBurst, value 5, is on
        // kHvk below. Neither is out of range for the enum; it merely belongs to the other family.
        EXPECT_EQ(trb.Sent(Select<IMervonEdgeGSMTriggerFrame>(trb)->put_SyncSource(
                      MervonEdgeGSMTriggerFrameSyncSourceExternalFront)),
                  "MervonEdgeGSM: Invalid value (0) for method put_SyncSource, parameter val.");
        EXPECT_EQ(hvk.Sent(Select<IMervonEdgeGSMTriggerFrame>(hvk)->put_SyncSource(
                      MervonEdgeGSMTriggerFrameSyncSourceRFBurst)),
                  "MervonEdgeGSM: Invalid value (5) for method put_SyncSource, parameter val.");
        // The delay of the frame timer is missing as a whole on kHvk, so the feature is named and
        // not the value; kZcu accepts it.
        EXPECT_EQ(hvk.Sent(Select<IMervonEdgeGSMTriggerFrame>(hvk)->put_Delay(1)),
                  "MervonEdgeGSM: Instrument model does not support this feature: put_Delay.");
    }
}

// Getter and setter follow different rules: the delay can be read on kTrb, but setting it is
// refused there. A support check added to the getter would break this.
TEST(EdgeGsmTriggers, FrontDelayIsReadOnEveryFamily) {
    Bench bench(kTrb);
    const auto front = Select<IMervonEdgeGSMTriggerExternalFront>(bench);
    bench.analyzer.Answer("TRIG:SEQ:EXT1:DEL?", "0.5");
    EXPECT_EQ(Get(front, &IMervonEdgeGSMTriggerExternalFront::get_Delay), 0.5);
    // Removes the query of the successful read, leaving the refusal as the only text to compare.
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(front->put_Delay(0.5)),
              "MervonEdgeGSM: Instrument model does not support this feature: put_Delay.");
}

TEST(EdgeGsmTriggers, JwnHasTheBurstTriggerAlone) {
    Bench bench(kJwn);
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMTriggerRFBurst>(bench)->put_Delay(0.5)),
              "TRIG:SEQ:RFB:DEL 0.5");
    // Continuous sweeping is not a trigger source, so the root still offers it on this model, and
    // its command is under INIT instead of TRIG.
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMTrigger>(bench)->put_SweepModeContinuous(kOn)), "INIT:CONT 1");
    // Even the burst trigger is not complete here: its delay was accepted above, its slope is not.
    EXPECT_EQ(bench.Sent(Select<IMervonEdgeGSMTriggerRFBurst>(bench)->put_Slope(kNegative)),
              "MervonEdgeGSM: Instrument model does not support this feature: put_Slope.");
}

// ---- Simulation

TEST(EdgeGsmTriggers, SimulatedSettingsAreIndependent) {
    Bench bench(kTrb, kSimulated);
    using Trigger = IMervonEdgeGSMTrigger;
    const auto trigger = Select<Trigger>(bench);
    EXPECT_EQ(trigger->put_Output(MervonEdgeGSMTriggerOutputTrigger1, MervonEdgeGSMTriggerOutputTypeGate),
              S_OK);
    // Trigger1 was set, and Trigger2 returns the same gate. The port chooses the command on a live
    // analyzer but plays no part in where simulation stores the value.
    EXPECT_EQ(Get(trigger, &Trigger::get_Output, MervonEdgeGSMTriggerOutputTrigger2),
              MervonEdgeGSMTriggerOutputTypeGate)
        << "all ports share one simulated value";

    EXPECT_EQ(Select<IMervonEdgeGSMTriggerExternal1>(bench)->put_Delay(0.5), S_OK);
    // On a live analyzer both interfaces use the command TRIG:SEQ:EXT1:DEL. In simulation each has
    // its own value, so the 0.5 set through External1 does not show here and the delay stays 0.
    EXPECT_EQ(Get(Select<IMervonEdgeGSMTriggerExternalFront>(bench),
                  &IMervonEdgeGSMTriggerExternalFront::get_Delay),
              0);
    EXPECT_EQ(Select<IMervonEdgeGSMTriggerFrame>(bench)->Adjust(1), S_OK);
    // Passing S_OK adds no error text, so the empty result means that none of the calls above sent
    // anything.
    EXPECT_EQ(bench.Sent(S_OK), "");
}

}  // namespace
