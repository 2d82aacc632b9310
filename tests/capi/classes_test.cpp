// The functions that IVI defines for spectrum analyzers and for LXI.
#include "tests/outside/c_session.h"

namespace {

constexpr ViStatus kUnknownName = Status(0xBFFA0067);
constexpr ViStatus kBadSelector = Status(0xBFFA0066);

using CSpecAn = ImitatedSA;

TEST_F(CSpecAn, TracesGiveTheirSizeBeforeTheAmplitudes) {
    sa.answers["IMervonSATrace.ReadY"] = {.points = {1.5, -2, 3}};
    ViReal64 amplitude[] = {7, 8, 9};
    ViInt32 count = 0;
    EXPECT_EQ(Asked(Mvr_ReadYTrace(vi, "Trace2:Trace3", 500, 2, &count, amplitude)),
              "Traces.get_Item Trace2\nTrace.ReadY 500 [7 8]");
    EXPECT_EQ(std::vector(amplitude, amplitude + 3), (std::vector<double>{1.5, -2, 9}));
    EXPECT_EQ(count, 3);

    sa.answers["IMervonSATrace.FetchY"] = {.points = {4}};
    EXPECT_EQ(Asked(Mvr_FetchYTrace(vi, "Trace1", 2, &count, amplitude)),
              "Traces.get_Item Trace1\nTrace.FetchY [1.5 -2]");
    EXPECT_EQ(amplitude[0], 4);
    EXPECT_EQ(count, 1);

    for (const auto& [selector, status] : {std::pair(":", kBadSelector), {"Trace9", kUnknownName}}) {
        EXPECT_EQ(Mvr_ReadYTrace(vi, selector, 500, 2, &count, amplitude), status);
        EXPECT_EQ(Mvr_FetchYTrace(vi, selector, 2, &count, amplitude), status);
    }
    EXPECT_EQ(count, 1);
    EXPECT_EQ(Mvr_FetchYTrace(vi, "Trace1", 2, nullptr, amplitude), kFailure);
    EXPECT_EQ(Mvr_FetchYTrace(vi, "Trace1", 2, &count, nullptr), kNullPointer);
}

TEST_F(CSpecAn, LossesGoWithTheirFrequencies) {
    sa.answers["IMervonSAConversionLossTable.Configure"] = {.points = {5}};
    ViReal64 frequencies[] = {1e9, 2e9}, losses[] = {30, 32};
    EXPECT_EQ(Asked(Mvr_ConfigureConversionLossTable(vi, 2, frequencies, losses)),
              "ConversionLossTable.Configure 1 [1000000000 2000000000] [30 32]");
    EXPECT_EQ(std::vector(losses, losses + 2), (std::vector<double>{5, 32})) << "as the table keeps them";
    EXPECT_EQ(Asked(Mvr_ConfigureConversionLossTable(vi, 0, frequencies, losses)),
              "ConversionLossTable.Configure 1 [] []");
    EXPECT_EQ(Mvr_ConfigureConversionLossTable(vi, 2, frequencies, nullptr), kNullPointer);
}

TEST_F(CSpecAn, SettingsHaveFunctionsToo) {
    EXPECT_EQ(Asked(Mvr_ConfigureFrequencyOffset(vi, 1e6)), "Frequency.put_Offset 1000000");
    EXPECT_EQ(Asked(Mvr_ConfigureTraceType(vi, "Trace1", MVR_VAL_IVI_SPEC_AN_TRACE_TYPE_VIDEO_AVERAGE)),
              "Traces.get_Item Trace1\nTrace.put_Type 3");
    EXPECT_EQ(Asked(Mvr_SetActiveMarker(vi, "2")), "Marker.put_ActiveMarker 2");
    EXPECT_EQ(Mvr_ConfigureTriggerSource(vi, 77), Status(0xBFFA0010));

    sa.answers["IMervonSATrace.get_Size"] = {.number = 601};
    ViInt32 size = 0;
    EXPECT_EQ(Asked(Mvr_QueryTraceSize(vi, "Trace1", &size)), "Traces.get_Item Trace1\nTrace.get_Size");
    EXPECT_EQ(size, 601);
    EXPECT_EQ(Mvr_QueryTraceSize(vi, "Trace1", nullptr), kFailure);
}

TEST_F(CSpecAn, NamesCountFromOne) {
    char name[] = "......";
    EXPECT_EQ(Mvr_GetTraceName(vi, 0, sizeof name, name), Status(0xBFFA0010));
    EXPECT_STREQ(name, "......");
    EXPECT_EQ(Mvr_GetTraceName(vi, 1, sizeof name, name), VI_SUCCESS);
    EXPECT_STREQ(name, "Trace1");
    EXPECT_EQ(Mvr_GetMarkerName(vi, 4, sizeof name, name), VI_SUCCESS);
    EXPECT_STREQ(name, "4");
}

// ---- LXI

class CLxi : public testing::Test {
protected:
    CLxi() { EXPECT_EQ(Mvr_AttachToExistingCOMSession(bench.host.Get(), &vi), VI_SUCCESS); }

    std::string Sent(ViStatus status) {
        EXPECT_EQ(status, VI_SUCCESS);
        return bench.Sent(S_OK);
    }

    Bench bench{kTrb};
    ViSession vi = VI_NULL;
};

TEST_F(CLxi, ItemsAreNamedBySelectors) {
    EXPECT_EQ(
        Sent(Mvr_IviLxiSync_ConfigureEvent(vi, "LAN3:LAN4", MVR_VAL_IVI_LXI_SYNC_EVENT_DRIVE_MODE_DRIVEN,
                                           "LAN5", "host:5044", MVR_VAL_IVI_LXI_SYNC_SOURCE_SLOPE_RISE)),
        "LXI:EVEN:LAN:CONF \"LAN3\", 1, \"LAN5\", POS, NORM, \"host:5044\"");
    EXPECT_EQ(
        Sent(Mvr_StateTriggerConfigure(vi, "LAN2", 5, MVR_VAL_STATE_TRIGGER_DECTETION_RISE, "ALL", nullptr)),
        ":LXI:EVEN:INP:LAN:SET:CONF \"LAN2\",1,RISE,\"ALL\",\"\"");
    EXPECT_EQ(Mvr_TriggerAlarmSetRelativeTime(vi, "::", 60), kBadSelector);
    EXPECT_EQ(Mvr_TriggerAlarmSetRelativeTime(vi, "ALARM7", 60), kUnknownName);

    char name[] = "....";
    EXPECT_EQ(Mvr_GetEventName(vi, 4, 3, name), 5);
    EXPECT_STREQ(name, "LA");
    EXPECT_EQ(Mvr_GetStateTriggerName(vi, 1, 9, nullptr), 5);
}

TEST_F(CLxi, EveryOutputIsGivenThatHasAPlace) {
    bench.analyzer.Answer(":TRIG:SEQ:LXI:ALAR:TIME:VAL:ABS? \"ALARM0\"",
                          "\"2010/05/01\" \"12:00:00.000000\"");
    char date[] = "old", time[20] = "";
    EXPECT_EQ(Mvr_TriggerAlarmGetDateTime(vi, "ALARM0", 0, date, sizeof time, time), 11);
    EXPECT_STREQ(date, "old");
    EXPECT_STREQ(time, "12:00:00.000000");

    bench.analyzer.Answer(":LXI:CLOC:TIME:MEAS:DELT?", "0.5,10,0.25,11,0.75");
    ViReal64 delta = 0, begin = 0, end = 0, endFraction = 0;
    EXPECT_EQ(Mvr_TimeGetMeasurementTime(vi, &delta, &begin, nullptr, &end, &endFraction), kFailure);
    EXPECT_EQ((std::vector{delta, begin, end, endFraction}), (std::vector{0.5, 10., 11., 0.75}));
}

TEST_F(CLxi, AskingForALogEntrysSizeLosesNothing) {
    bench.analyzer.Answer("LXI:EVEN:LOG?", "first");
    EXPECT_EQ(Mvr_IviLxiSync_GetNextEventLogEntry(vi, 0, nullptr), 6);
    bench.analyzer.Answer("LXI:EVEN:LOG?", "second");
    for (const char* entry : {"first", "second"}) {
        char text[10];
        EXPECT_EQ(Mvr_IviLxiSync_GetNextEventLogEntry(vi, sizeof text, text), VI_SUCCESS);
        EXPECT_STREQ(text, entry);
    }
}

TEST_F(CLxi, ClearingTheLogDropsTheEntryWhoseSizeWasAsked) {
    ViSession other = VI_NULL;
    ASSERT_EQ(Mvr_AttachToExistingCOMSession(bench.host.Get(), &other), VI_SUCCESS);
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"this session", [&] { Mvr_IviLxiSync_ClearEventLog(vi); }},
        {"another session", [&] { Mvr_IviLxiSync_ClearEventLog(other); }},
        {"IIviLxiSyncEventLog", [&] { bench.Host<IIviLxiSyncEventLog>()->Clear(); }},
        {"IMervonEventLog", [&] { bench.Host<IMervonEventLog>()->Clear(); }},
    };
    const auto nextAfter = [&](const std::function<void()>& clear, const char* eventStatus) {
        bench.analyzer.Answer("*ESR?", "0");
        bench.analyzer.Answer("LXI:EVEN:LOG?", "old");
        EXPECT_EQ(Mvr_IviLxiSync_GetNextEventLogEntry(vi, 0, nullptr), 4);
        bench.analyzer.Answer("*ESR?", eventStatus);
        clear();
        bench.analyzer.Answer("*ESR?", "0");
        bench.analyzer.Answer("LXI:EVEN:LOG?", "new");
        char text[10] = "";
        EXPECT_EQ(Mvr_IviLxiSync_GetNextEventLogEntry(vi, sizeof text, text), VI_SUCCESS);
        return std::string(text);
    };
    Mvr_SetAttributeViBoolean(vi, "", MVR_ATTR_QUERY_INSTRUMENT_STATUS, VI_TRUE);
    for (const auto& [way, clear] : ways) {
        SCOPED_TRACE(way);
        EXPECT_EQ(nextAfter(clear, "0"), "new");
        EXPECT_EQ(nextAfter(clear, "32"), "old") << "the analyzer has refused to clear";
    }
    EXPECT_EQ(Mvr_close(other), VI_SUCCESS);
}

}  // namespace
