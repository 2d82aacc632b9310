// The functions and attributes of personalities that others write: which member they reach, and with what.
#include "tests/outside/c_session.h"

namespace {

using COutside = ImitatedSA;

// The calls are compared as text: interface, member, then the arguments in order. The distinct
// numbers from 1 to 6.5 would expose any two that change places.
TEST_F(COutside, FunctionsHandTheirArgumentsOn) {
    EXPECT_EQ(Asked(Mvr_SA_ACPConfigure(vi)), "ACP.Configure");
    EXPECT_EQ(Asked(Mvr_SA_ACPOffsetListsConfigureFrequency(vi, 1, 2, 3, 4, 5, 6.5)),
              "ACPOffsetLists.ConfigureFrequency 1 2 3 4 5 6.5");
    // The 2 is a truth value and arrives as -1, while -7 is an ordinary number and stays as it is.
    EXPECT_EQ(Asked(Mvr_SA_PowerStatisticsMarkerConfigureEnabled(vi, 2, -7)),
              "PowerStatisticsMarker.ConfigureEnabled -1 -7");
    EXPECT_EQ(Asked(Mvr_SA_TracesInitiateSignal(vi, 1e9, -10, 5e6)),
              "Traces.InitiateSignal 1000000000 -10 5000000");
}

TEST_F(COutside, QueriesStartFromTheCallersValues) {
    // This one answer goes to every output of the member, so each place that the caller offers
    // should turn true.
    sa.answers["IMervonSAACPOffsetLists.QueryEnabled"] = {.number = -1};
    ViBoolean values[] = {0, 1, 0, 2, 0, 0};
    EXPECT_EQ(Mvr_SA_ACPOffsetListsQueryEnabled(vi, &values[0], &values[1], nullptr, &values[3], &values[4],
                                                &values[5]),
              kFailure);
    // Going in, 1 and 2 both become -1, and the null pointer is read as 0. Coming back, the five
    // places that exist become 1; the third was never passed, so it keeps its 0, and its loss
    // makes the call fail.
    EXPECT_EQ(TakeCalls(), "ACPOffsetLists.QueryEnabled 0 -1 0 -1 0 0");
    EXPECT_EQ((std::vector<ViBoolean>(values, values + 6)), (std::vector<ViBoolean>{1, 1, 0, 1, 1, 1}));
}

TEST_F(COutside, ListsComeBackAsTheMemberLeavesThem) {
    // The member leaves two values where three went in. Just the first two elements are
    // overwritten, the third keeps its 3, and count becomes 2.
    sa.answers["IMervonSAListSweepFrequency.Configure"] = {.points = {10, 20}};
    ViReal64 frequencies[] = {1, 2, 3};
    ViInt32 count = 0;
    EXPECT_EQ(Asked(Mvr_SA_ListSweepFrequencyConfigure(vi, 3, frequencies, &count)),
              "ListSweepFrequency.Configure [1 2 3]");
    EXPECT_EQ((std::vector<double>(frequencies, frequencies + 3)), (std::vector<double>{10, 20, 3}));
    EXPECT_EQ(count, 2);

    sa.answers["IMervonSAListSweep.Read"] = {.points = {1, 2, 3, 4, 5}};
    // With a size of 0 nothing is copied, so the 10 from the call before is still there, but count
    // tells of all 5 values.
    EXPECT_EQ(Asked(Mvr_SA_ListSweepRead(vi, 500, 0, frequencies, &count)), "ListSweep.Read 500");
    EXPECT_EQ(frequencies[0], 10);
    EXPECT_EQ(count, 5);

    // The raw -1 has to come back as VI_TRUE, and the 0 must replace the caller's 5. The 5 does
    // not show among the arguments, because this query passes no list in.
    sa.answers["IMervonSASpuriousRangeTable.QueryEnabled"] = {.points = {-1, 0}};
    ViBoolean enabled[] = {0, 5};
    EXPECT_EQ(Asked(Mvr_SA_SpuriousRangeTableQueryEnabled(vi, 2, enabled, &count)),
              "SpuriousRangeTable.QueryEnabled");
    EXPECT_EQ(enabled[0], VI_TRUE);
    EXPECT_EQ(enabled[1], VI_FALSE);
}

// An array is accepted only with the element type and the single dimension that the function
// expects; nothing is converted, not even between kinds of numbers.
TEST_F(COutside, ListsOfAnotherKindAreNotRead) {
    ViReal64 reals[] = {7, 7, 7, 7};
    ViBoolean states[] = {7, 7, 7, 7};
    ViInt32 count = 7;
    // Gives a function that makes the array and not the array itself, so that an answer can create
    // a new one whenever the member is called.
    const auto vector = [](VARTYPE type) { return [=] { return SafeArrayCreateVector(type, 0, 4); }; };
    // The element type is right and there are four elements, but in two dimensions, 4 by 1. The
    // type alone is therefore not enough to accept an array.
    const auto table = [] {
        SAFEARRAYBOUND bounds[] = {{4, 0}, {1, 0}};
        return SafeArrayCreate(VT_R8, 2, bounds);
    };
    const std::tuple<const char*, std::function<SAFEARRAY*()>, std::function<ViStatus()>> cases[] = {
        {"IMervonSAListSweep.Read", vector(VT_UI1),
         [&] { return Mvr_SA_ListSweepRead(vi, 500, 4, reals, &count); }},
        {"IMervonSAListSweep.Read", table, [&] { return Mvr_SA_ListSweepRead(vi, 500, 4, reals, &count); }},
        {"IMervonSAListSweepFrequency.Configure", vector(VT_I4),
         [&] { return Mvr_SA_ListSweepFrequencyConfigure(vi, 4, reals, &count); }},
        {"IMervonSASpuriousRangeTable.QueryEnabled", vector(VT_R8),
         [&] { return Mvr_SA_SpuriousRangeTableQueryEnabled(vi, 4, states, &count); }},
        {"IMervonSATrace.FetchY", vector(VT_R4),
         [&] { return Mvr_FetchYTrace(vi, "Trace1", 4, &count, reals); }},
    };
    for (const auto& [member, array, call] : cases) {
        sa.answers[member] = {.array = array};
        // Clears the error of the row before, as every row expects the same text and an old one
        // would pass for new.
        Mvr_ClearError(vi);
        EXPECT_EQ(call(), kFailure) << member;
        char text[200] = "";
        Mvr_GetError(vi, nullptr, sizeof text, text);
        EXPECT_STREQ(text, "The personality returned an array of another kind than this function has.");
        // The sevens from the start are still there: a refused array changes neither the buffers
        // nor the count.
        EXPECT_EQ(std::tuple(reals[0], states[0], count), std::tuple(7, 7, 7));
    }
}

TEST_F(COutside, SelectorsNameAnItem) {
    // Only the part before the colon names the item, which is looked up first and then asked to
    // delete itself.
    EXPECT_EQ(Asked(Mvr_SA_LimitsItemDelete(vi, "Upper:Lower")), "Limits.get_Item Upper\nLimit.Delete");
    // A null text is handed on as null and is not turned into an empty one.
    EXPECT_EQ(Asked(Mvr_SA_TraceExportTraceCSV(vi, "Trace1", 4, nullptr)),
              "Traces.get_Item Trace1\nTrace.ExportTraceCSV 4 null");

    ViReal64 values[2];
    ViInt32 count = 0;
    // The buffer, its size and the count stay on the C side; the member gets just the three
    // numbers before them.
    EXPECT_EQ(Asked(Mvr_SA_ACPTracesItemReadSignal(vi, "A", 100, 1e6, -3, 2, values, &count)),
              "ACPTraces.get_Item A\nACPTrace.ReadSignal 100 1000000 -3");

    // A list of offsets answers some functions itself, and has another object for the rest.
    ViBoolean enabled[] = {1};
    EXPECT_EQ(Asked(Mvr_SA_SEMaskOffsetListConfigureEnabled(vi, "A", 1, enabled, &count)),
              "SEMaskOffsetLists.get_Item A\nSEMaskOffsetList.ConfigureEnabled [-1]");
    // The part for the start is reached through get_Object on the collection, where the function
    // above uses get_Item with the same selector.
    EXPECT_EQ(Asked(Mvr_SA_SEMaskOffsetListsItemStartQueryFrequency(vi, "A", 2, values, &count)),
              "SEMaskOffsetLists.get_Object A\nSEMaskOffsetListStart.QueryFrequency");

    // A lone colon leaves no name, so the call is refused before the personality is asked. The
    // calls taken below hold only the lookup of "None", whose failure also keeps Clear from being
    // called.
    EXPECT_EQ(Mvr_SA_TraceClear(vi, ":"), Status(0xBFFA0066));
    sa.answers["IMervonSATraces.get_Item"] = {.text = "No such trace", .result = HResult(0x80044001)};
    EXPECT_EQ(Mvr_SA_TraceClear(vi, "None"), Status(0xBFFA4001));
    EXPECT_EQ(TakeCalls(), "Traces.get_Item None");
}

TEST_F(COutside, NamesAreReportedInTheHostsNumbers) {
    sa.answers["IMervonSASEMaskOffsetListCollection.get_Name"] = {.text = "ListA"};
    char name[] = "......";
    // "ListA" needs 5 + 1 = 6, one more than the buffer is said to have, so four letters and a
    // terminator are written.
    EXPECT_EQ(Mvr_SA_GetSEMaskOffsetListName(vi, 2, 5, name), 6);
    EXPECT_STREQ(name, "List");
    EXPECT_EQ(TakeCalls(), "SEMaskOffsetListCollection.get_Name 2");

    const HRESULT known = HResult(0x80042001);
    // Both members fail with the same result, yet the statuses differ. Names are translated by the
    // host's table, which knows this result, and DeleteAll by that of the personality, which does
    // not.
    sa.answers["IMervonSALimits.get_Name"] = sa.answers["IMervonSALimits.DeleteAll"] = {.result = known};
    EXPECT_EQ(Mvr_SA_GetLimitName(vi, 1, sizeof name, name), Status(0xBFFA2003));
    EXPECT_EQ(Mvr_SA_LimitsDeleteAll(vi), kFailure);
}

TEST_F(COutside, AttributesReachTheirProperty) {
    // The attribute belongs to an object that is no item of a list, so the selector has no
    // influence.
    EXPECT_EQ(Asked(Mvr_SetAttributeViInt32(vi, "Ignored", 1160004, -5)), "ACP.put_Attribute1160004 -5");
    EXPECT_EQ(Asked(Mvr_SetAttributeViReal64(vi, "", 1160001, 0.25)), "ACP.put_Attribute1160001 0.25");
    EXPECT_EQ(Asked(Mvr_SetAttributeViString(vi, "", 1160422, "Title")),
              "Interface46.put_Attribute1160422 Title");
    EXPECT_EQ(Asked(Mvr_SetAttributeViInt32(vi, "", 1160118, 3)), "Marker.put_Attribute1160118 3");
    // The same selector works differently for two attributes of traces: the first belongs to an
    // item and looks up T1, the second to the collection and skips the lookup.
    EXPECT_EQ(Asked(Mvr_SetAttributeViBoolean(vi, "T1:T2", 1160046, VI_TRUE)),
              "Traces.get_Item T1\nTrace.put_Attribute1160046 -1");
    EXPECT_EQ(Asked(Mvr_SetAttributeViBoolean(vi, "T1:T2", 1160086, VI_TRUE)),
              "Traces.put_Attribute1160086 -1");

    sa.answers["IMervonSATraces.get_Count"] = {.number = 6};
    ViInt32 count = 0;
    // The count is a matter of the whole collection, so T1 is not looked up here either.
    EXPECT_EQ(Asked(Mvr_GetAttributeViInt32(vi, "T1", MVR_ATTR_SA_TRACES_COUNT, &count)), "Traces.get_Count");
    EXPECT_EQ(count, 6);
}

// Direction, type and existence are checked before any call goes out, each with a status of its
// own. The empty list of calls at the end covers all four attempts.
TEST_F(COutside, AttributesRefuseWithoutAskingThePersonality) {
    ViInt32 value = 0;
    EXPECT_EQ(Mvr_GetAttributeViInt32(vi, "", 1160118, &value), Status(0xBFFA000E)) << "write only";
    EXPECT_EQ(Mvr_SetAttributeViBoolean(vi, "", 1160093, VI_TRUE), Status(0xBFFA000D)) << "read only";
    EXPECT_EQ(Mvr_SetAttributeViInt32(vi, "", 1160001, 1), Status(0xBFFA0015)) << "a real number";
    EXPECT_EQ(Mvr_GetAttributeViInt32(vi, "", 1160507, &value), Status(0xBFFA000C)) << "none";
    EXPECT_EQ(TakeCalls(), "");
}

TEST_F(COutside, MissingPersonalitiesAreReported) {
    ViReal64 position = 5, amplitude = 6;
    // A personality that is not there fails before any output is written, so position keeps its 5.
    // Functions and attributes, whether set or read, report the same status.
    EXPECT_EQ(Mvr_OFDMA_ACPMarkerQuery(vi, &position, &amplitude), Status(0xBFFA4212));
    EXPECT_EQ(position, 5);
    ViStatus status = 0;
    char text[100];
    EXPECT_EQ(Mvr_GetError(vi, &status, sizeof text, text), VI_SUCCESS);
    EXPECT_EQ(status, Status(0xBFFA4212));
    EXPECT_STREQ(text, "Mervon: Personality is not installed.");
    EXPECT_EQ(Mvr_SetAttributeViInt32(vi, "", 1170005, 1), Status(0xBFFA4212));
    EXPECT_EQ(Mvr_GetAttributeViReal64(vi, "", 1200003, &position), Status(0xBFFA4212));
    EXPECT_EQ(position, 5);
}

}  // namespace
