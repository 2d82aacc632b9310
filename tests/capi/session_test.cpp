/*
 * Tests sessions from opening to closing, mostly with an imitated analyzer behind the real driver.
 * A test opens a session, prepares the analyzer's answers, calls C functions, and checks the
 * status, the buffers, the messages that the analyzer received and the error kept for the session.
 * Several tests reach past the C functions to the COM object below, to change or watch what the
 * session shares with it. The last ones need no open session, because they ask for texts and
 * attributes that the driver knows by itself.
 */
#include <chrono>
#include <cstring>
#include <functional>
#include <thread>

#include "mervon/edgegsm.h"
#include "tests/bench.h"
#include "tests/capi/status.h"

namespace {

constexpr ViStatus kNoSession = Status(0xBFFF000E);
constexpr ViStatus kNotLocked = Status(0xBFFF009C);

// With VI_NULL this gives the error of calls that had no session to keep it.
std::pair<ViStatus, std::string> ErrorOf(ViSession vi) {
    ViStatus status = 0;
    char text[300] = "";
    EXPECT_EQ(Mvr_GetError(vi, &status, sizeof text, text), VI_SUCCESS);
    return {status, text};
}

/// An analyzer and an open session with it.
struct Opened {
    // The order matters: the drivers must be installed and the analyzer must know its model before
    // Mvr_init, which checks the identity of the instrument. The messages of the opening are
    // dropped at the end, so a test sees only its own.
    explicit Opened(std::string_view model = kHvk) {
        InstallDrivers();
        MakeModel(analyzer, model);
        EXPECT_EQ(Mvr_init(analyzer.Resource().c_str(), VI_TRUE, VI_FALSE, &vi), VI_SUCCESS);
        Mvr_SetAttributeViInt32(vi, "", MVR_ATTR_SYSTEM_TIMEOUT_MILLISECONDS, kGenerousTimeout);
        analyzer.TakeReceived();
    }
    // The status is not checked, because some tests have closed the session by then. The analyzer
    // is destroyed only after this body, so it is still there for the closing.
    ~Opened() { Mvr_close(vi); }

    // The reference is the caller's own, so the object can still be asked after the session is
    // closed.
    ComPtr<IUnknown> Driver() const {
        ComPtr<IUnknown> driver;
        EXPECT_EQ(Mvr_GetNativeIUnknownPtr(vi, driver.Out()), VI_SUCCESS);
        return driver;
    }

    Analyzer analyzer;
    ViSession vi = VI_NULL;
};

/// Whether a new start of COM is the only one on this thread.
bool ComIsUnused() {
    // CoInitializeEx gives S_OK for the first start on a thread and S_FALSE for a further one.
    // Both have to be balanced, so the end follows in either case and the check leaves the thread
    // as it was.
    const HRESULT started = CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    CoUninitialize();
    return started == S_OK;
}

TEST(CSession, ThatDoesNotOpenTellsWhyAndLeavesNothing) {
    InstallDrivers();
    // Not VI_NULL at the start, so that the check below proves that a failed opening resets it.
    ViSession vi = 5;
    EXPECT_EQ(Mvr_init("TCPIP::127.0.0.1::1::SOCKET", VI_FALSE, VI_FALSE, &vi), Status(0xBFFA0060));
    EXPECT_EQ(vi, ViSession{VI_NULL});
    const auto [status, text] = ErrorOf(VI_NULL);
    EXPECT_EQ(status, Status(0xBFFA0060));
    // Compares just the first 25 characters, the fixed part of the message.
    EXPECT_EQ(text.substr(0, 25), "Mervon: Unknown resource.");
    EXPECT_EQ(Mvr_InitWithOptions("", VI_FALSE, VI_FALSE, "Simulate=perhaps", &vi), Status(0xBFFA004C));
    // Both failed openings must have undone their start of COM on this thread.
    EXPECT_TRUE(ComIsUnused());
}

TEST(CSession, StartsComAndEndsItOnItsOwnThread) {
    {
        Opened session;
        EXPECT_FALSE(ComIsUnused());
        // Closes the session from a thread that has started COM for itself. The closing must not
        // use up that start, which belongs to the other thread.
        std::thread([&] {
            EXPECT_EQ(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED), S_OK);
            EXPECT_EQ(Mvr_close(session.vi), VI_SUCCESS);
            EXPECT_FALSE(ComIsUnused()) << "the thread's own start";
            CoUninitialize();
        }).join();
    }
    Opened session;
    const ComPtr<IUnknown> driver = session.Driver();
    ViSession attached = VI_NULL;
    // Two sessions now share one driver object. Closing the attached one closes the driver, as
    // get_Initialized shows, but leaves the start of COM to the session that made it.
    EXPECT_EQ(Mvr_AttachToExistingCOMSession(driver.Get(), &attached), VI_SUCCESS);
    EXPECT_EQ(Mvr_StatusClear(attached), VI_SUCCESS);
    EXPECT_EQ(Mvr_close(attached), VI_SUCCESS);
    EXPECT_FALSE(ComIsUnused()) << "the attached session has not started it";
    EXPECT_FALSE(Get(driver.As<IIviDriver>(), &IIviDriver::get_Initialized));
}

TEST(CSession, ClosedByAnotherThreadEndsTheCallInProgress) {
    Opened session;
    // The analyzer gives no answer, so the read would wait for its full 20000 milliseconds if
    // nothing ended it.
    session.analyzer.Answer("READ:EEVM1?", Silence());
    ViStatus status = VI_SUCCESS;
    std::thread reader([&] {
        ViReal64 values[1];
        ViInt32 count = 0;
        status = Mvr_EdgeGSM_EdgeEVMTraceRead(session.vi, "Results", 20000, 1, values, &count);
    });
    // Waits until the query has arrived; otherwise the closing could come before the call that it
    // should interrupt.
    EXPECT_TRUE(session.analyzer.WaitFor(":FORM REAL,64;:READ:EEVM1?"));
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(Mvr_close(session.vi), VI_SUCCESS);
    reader.join();
    // The thread writes status, so it may be read only after the join.
    EXPECT_LT(status, 0);
    // Five seconds are well below the 20 that the read was allowed, so the closing must have ended
    // it.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    EXPECT_LT(Mvr_StatusClear(session.vi), 0);
}

TEST(CSession, SelectsAPersonalityWhileAnotherThreadUsesIt) {
    Opened session;
    const auto personalities = session.Driver().As<IMervonPersonality>();
    ComPtr<IUnknown> edgeGsm;
    EXPECT_EQ(personalities->Select(Bstr("EdgeGSM").Get(), edgeGsm.Out()), S_OK);
    // With the status query on, the 32 in the event register makes every call below fail. Both
    // threads thus go through the handling of errors as well, a hundred times each.
    Mvr_SetAttributeViBoolean(session.vi, "", MVR_ATTR_QUERY_INSTRUMENT_STATUS, VI_TRUE);
    session.analyzer.Answer("*ESR?", "32");

    // The thread holds its own reference to the interface and calls it directly, while this thread
    // reaches the same personality through the C function.
    std::thread user([frequency = edgeGsm.As<IMervonEdgeGSMFrequency>()] {
        for (int i = 0; i < 100; ++i) EXPECT_LT(frequency->put_Center(1e9), 0);
    });
    for (int i = 0; i < 100; ++i) EXPECT_LT(Mvr_EdgeGSM_EdgeEVMConfigure(session.vi), 0);
    user.join();
}

TEST(CSession, GivesACoercionRecordOnce) {
    Opened session;
    char text[20] = "?";
    // An empty text needs one character, the terminator, so 1 means that there is no record.
    EXPECT_EQ(Mvr_GetNextCoercionRecord(session.vi, 0, nullptr), 1) << "there is none yet";
    EXPECT_EQ(Mvr_SetAttributeViBoolean(session.vi, "", MVR_ATTR_RECORD_COERCIONS, VI_TRUE), VI_SUCCESS);
    const auto driver = session.Driver().As<IDispatch>();
    for (const char* record : {"first", "second"}) {
        // GetIDsOfNames takes pointers to characters that are not const, so the name has to be in
        // an array of its own and not in a literal.
        char16_t name[] = u"AddCoercionRecord";
        char16_t* names[] = {name};
        DISPID id = 0;
        Variant argument(record);
        // One positional argument and no named ones.
        DISPPARAMS arguments{&argument, nullptr, 1, 0};
        EXPECT_EQ(driver->GetIDsOfNames(GUID_NULL, names, 1, 0, &id), S_OK);
        EXPECT_EQ(driver->Invoke(id, GUID_NULL, 0, DISPATCH_METHOD, &arguments, nullptr, nullptr, nullptr),
                  S_OK);
    }
    // Neither asking for the size nor reading into a buffer that is too small removes the record.
    // "first" needs 6, and a size of 3 shows "fi".
    EXPECT_EQ(Mvr_GetNextCoercionRecord(session.vi, 0, nullptr), 6);
    EXPECT_EQ(Mvr_GetNextCoercionRecord(session.vi, 3, text), 6);
    EXPECT_STREQ(text, "fi");
    // Only a complete read takes a record away, the oldest first. When none is left the text is
    // empty and the call still succeeds.
    for (const char* record : {"first", "second", ""}) {
        EXPECT_EQ(Mvr_GetNextCoercionRecord(session.vi, sizeof text, text), VI_SUCCESS);
        EXPECT_STREQ(text, record);
    }
}

TEST(CSession, ReadsAnAnswerInAsManyPartsAsItNeeds) {
    Opened session;
    session.analyzer.Answer("*OPT?", "B25,B40");
    // Room for four characters and the terminator, so the eight of "B25,B40" with its line end
    // take two reads.
    char buffer[5];
    ViInt32 size = -1;
    EXPECT_EQ(Mvr_SystemWrite(session.vi, "*OPT?\n"), VI_SUCCESS);
    for (const char* part : {"B25,", "B40\n"}) {
        EXPECT_EQ(Mvr_SystemRead(session.vi, sizeof buffer, buffer, &size), VI_SUCCESS);
        EXPECT_STREQ(buffer, part);
        EXPECT_EQ(size, 4);
    }
    // Both reads were served from one answer, as the instrument was asked only once.
    EXPECT_EQ(session.analyzer.TakeReceived(), Messages{"*OPT?"});
    // A negative size is refused, and the size is set to 0 so that no old value is left.
    EXPECT_EQ(Mvr_SystemRead(session.vi, -5, buffer, &size), kFailure);
    EXPECT_EQ(size, 0);
}

TEST(CSession, EveryFailureTakesThePlaceOfTheErrorBefore) {
    Opened session, closedBehind;
    const ViSession vi = session.vi, none = VI_NULL, unknown = 0xFFFFFFFF;
    ViSession other = VI_NULL, foreign = VI_NULL;
    ComPtr<ICreateErrorInfo> noDriver;
    CreateErrorInfo(noDriver.Out());
    // An error object is no driver, but attaching takes it. Calls on this session then fail with
    // 0x80004002, the code for a missing interface.
    ASSERT_EQ(Mvr_AttachToExistingCOMSession(noDriver.Get(), &foreign), VI_SUCCESS);
    // Closes the driver behind the back of the C session, whose handle stays valid until
    // Mvr_close.
    ASSERT_EQ(closedBehind.Driver().As<IIviDriver>()->Close(), S_OK);
    char text[5];
    ViInt32 size = 0;
    IUnknown* driver = nullptr;

    const struct {
        // Held back as a function, since an earlier error has to be in place before the call runs.
        // The order of the rows matters too: the last one gives up the handle of closedBehind,
        // which a row above still uses, and its error is therefore found under VI_NULL.
        std::function<ViStatus()> call;
        ViSession keeper;  ///< of the error
        ViStatus status;
        std::string_view about;
    } cases[] = {
        {[&] { return Mvr_SystemWrite(vi, nullptr); }, vi, kNullPointer, "Command"},
        {[&] { return Mvr_SystemRead(vi, 5, nullptr, &size); }, vi, kNullPointer, "Buffer"},
        {[&] { return Mvr_SystemRead(vi, 5, text, nullptr); }, vi, kNullPointer, "ActualSize"},
        {[&] { return Mvr_GetNativeIUnknownPtr(vi, nullptr); }, vi, kNullPointer, "Driver"},
        {[&] { return Mvr_error_message(vi, 0, nullptr); }, vi, kNullPointer, "ErrorMessage"},
        {[&] { return Mvr_UnlockSession(vi, nullptr); }, vi, kNotLocked, "not locked"},
        // What fails without a text of its own
        {[&] { return Mvr_StatusClear(foreign); }, foreign, kFailure, "0x80004002"},
        {[&] { return Mvr_close(foreign); }, foreign, kFailure, "0x80004002"},
        {[&] { return Mvr_QueryTraceSize(closedBehind.vi, "Trace1", &size); }, closedBehind.vi, kFailure,
         "0x8000FFFF"},
        // What has no session to tell
        {[&] { return Mvr_init("", VI_FALSE, VI_FALSE, nullptr); }, none, kNullPointer, "Vi"},
        {[&] { return Mvr_AttachToExistingCOMSession(nullptr, &other); }, none, kNullPointer, "Driver"},
        {[&] { return Mvr_AttachToExistingCOMSession(noDriver.Get(), nullptr); }, none, kNullPointer, "Vi"},
        {[&] { return Mvr_SystemWrite(unknown, nullptr); }, none, kNullPointer, "Command"},
        {[&] { return Mvr_StatusClear(none); }, none, kNoSession, "not open"},
        {[&] { return Mvr_EdgeGSM_EdgeEVMConfigure(unknown); }, none, kNoSession, "not open"},
        {[&] { return Mvr_GetNextCoercionRecord(unknown, 5, text); }, none, kNoSession, "not open"},
        {[&] { return Mvr_GetNativeIUnknownPtr(unknown, &driver); }, none, kNoSession, "not open"},
        {[&] { return Mvr_LockSession(unknown, nullptr); }, none, kNoSession, "not open"},
        {[&] { return Mvr_ClearError(unknown); }, none, kNoSession, "not open"},
        {[&] { return Mvr_close(unknown); }, none, kNoSession, "not open"},
        {[&] { return Mvr_close(closedBehind.vi); }, none, Status(0xBFFA001D), "has not been established"},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        // No attribute has the number 1, so this plants an error of another kind with the same
        // keeper. If the call below did not replace it, the old one would be found.
        ASSERT_LT(Mvr_SetAttributeViInt32(row.keeper, "", 1, 0), 0) << "an earlier error";
        EXPECT_EQ(row.call(), row.status);
        const auto [status, told] = ErrorOf(row.keeper);
        EXPECT_EQ(status, row.status);
        EXPECT_NE(told.find(row.about), told.npos) << told;
    }
}

TEST(CSession, AsksTheInstrument) {
    Opened session;
    char text[256], other[256];
    EXPECT_EQ(Mvr_revision_query(session.vi, text, other), VI_SUCCESS);
    EXPECT_STREQ(text, "1.2.20.0");
    EXPECT_STREQ(other, "A.01.02");

    ViInt32 code = 0;
    session.analyzer.Answer("SYST:ERR?", "-113,\"" + std::string(300, 'x') + "\"");
    // The message has 300 characters, so 301 are needed. The buffer of 256 gets the first 255 and
    // the terminator.
    EXPECT_EQ(Mvr_error_query(session.vi, &code, text), 301);
    EXPECT_EQ(code, -113);
    EXPECT_EQ(text, std::string(255, 'x'));

    ViInt16 result = 0;
    // Results beyond 16 bits stop at the nearest limit. Simply cutting off the upper bits would
    // turn 65536 into 0, which would read as a test that was passed.
    for (const auto& [reply, expected] : {std::pair("3", 3), {"65536", 32767}, {"-65536", -32768}}) {
        session.analyzer.Answer("*TST?", reply);
        EXPECT_EQ(Mvr_self_test(session.vi, &result, text), VI_SUCCESS);
        EXPECT_EQ(result, expected);
    }
    // The missing result makes the call fail, but the message is still written.
    EXPECT_EQ(Mvr_self_test(session.vi, nullptr, other), kFailure);
    EXPECT_STREQ(other, text);

    EXPECT_EQ(Mvr_GetInstrPersonalityNames(session.vi, sizeof text, text), VI_SUCCESS);
    EXPECT_STREQ(text, "SA 1,BASIC 8,WCDMA 9,EDGEGSM 13");

    ViInt32 value = 0;
    session.analyzer.Answer("STAT:OPER:COND?", "8");
    EXPECT_EQ(Mvr_StatusGetRegister(session.vi, MVR_VAL_STATUS_REGISTER_OPERATION,
                                    MVR_VAL_STATUS_SUB_REGISTER_CONDITION, &value),
              VI_SUCCESS);
    EXPECT_EQ(value, 8);
    EXPECT_EQ(Mvr_GetNextInterchangeWarning(session.vi, sizeof text, text), Status(0xBFFA0011));
    // The name of the method stands where the general text for this status has its %1.
    EXPECT_EQ(ErrorOf(session.vi).second,
              "Mervon: Does not support this class-compliant feature: method GetNextInterchangeWarning");
}

TEST(CSession, IsNotNeededToReadWhatTheDriverIs) {
    char text[60];
    EXPECT_EQ(Mvr_GetAttributeViString(VI_NULL, "", MVR_ATTR_SPECIFIC_DRIVER_DESCRIPTION, sizeof text, text),
              VI_SUCCESS);
    EXPECT_STREQ(text, "IVI Driver for Tarvik Spectrum/Signal Analyzers");
    // The number 77 is no open session, and still the attribute is served. The 4 is the size
    // needed, and a size of 2 leaves room for one letter.
    EXPECT_EQ(Mvr_GetAttributeViString(77, "", MVR_ATTR_SPECIFIC_DRIVER_PREFIX, 2, text), 4);
    EXPECT_STREQ(text, "M");
    ViInt32 version = 0;
    EXPECT_EQ(Mvr_GetAttributeViInt32(VI_NULL, "", MVR_ATTR_SPECIFICATION_MAJOR_VERSION, &version),
              VI_SUCCESS);
    EXPECT_GT(version, 0);
    // The manufacturer is known only from an instrument, so this one does need a session.
    EXPECT_LT(Mvr_GetAttributeViString(VI_NULL, "", MVR_ATTR_INSTRUMENT_MANUFACTURER, sizeof text, text), 0);
}

TEST(CSession, StatusesHaveTexts) {
    const struct {
        uint32_t status;
        const char* text;
    } cases[] = {{0, "Success."},
                 {0x3FFA0065, "ID Query is not supported by this instrument."},
                 {0xBFFA0001, "Instrument error detected.  Use ErrorQuery() to determine the error(s)."},
                 {0xBFFA0011, "Does not support this class-compliant feature: method %1"},
                 {0xBFFA2001, "Max Time Exceeded."},
                 {0xBFFA2003, "Marker Not Enabled."},
                 {0xBFFA300A, "The reserved repeated capability cannot be removed from the collection."},
                 {0xBFFA4001, "IVI Instrument Class not supported by instrument."},
                 {0xBFFA4217, "Maximum time for operation to complete exceeded: %1"},
                 {0xBFFA4003, ""},
                 {0x80000000, ""}};
    for (const auto& [status, text] : cases) {
        // Filled with question marks to show that the function writes all 256 characters, with
        // zeros after the text. A caller must offer that much room even for a short message.
        std::string buffer(256, '?');
        // A status without a text gives an empty one and is no failure. A %1 stays in place, since
        // there is nothing here to fill it with.
        EXPECT_EQ(Mvr_error_message(VI_NULL, Status(status), buffer.data()), VI_SUCCESS);
        EXPECT_EQ(buffer, text + std::string(256 - std::strlen(text), '\0'));
    }
}

/// The attributes in a block of numbers, counted by the type of their accessors.
struct Counts {
    int int32 = 0, real64 = 0, boolean = 0, string = 0;
    // The defaulted comparison also brings the equality that EXPECT_EQ needs.
    auto operator<=>(const Counts&) const = default;
};

TEST(CAttributes, AreAllThere) {
    const auto count = [](ViAttr first) {
        Counts counts;
        for (ViAttr id = first; id < first + 1000; ++id) {
            // The existence and the type of an attribute are checked before the session. With a
            // handle that is not open, these two statuses mean that the attribute is not there for
            // this type, and any other status means that it is. Attributes that can only be read
            // are counted as well.
            const auto serves = [](ViStatus status) {
                return status != Status(0xBFFA000C) && status != Status(0xBFFA0015);
            };
            constexpr ViSession none = 0xFFFFFFFF;
            counts.int32 += serves(Mvr_SetAttributeViInt32(none, "", id, 0));
            counts.real64 += serves(Mvr_SetAttributeViReal64(none, "", id, 0));
            counts.boolean += serves(Mvr_SetAttributeViBoolean(none, "", id, 0));
            counts.string += serves(Mvr_SetAttributeViString(none, "", id, ""));
        }
        return counts;
    };
    // An attribute that is added, removed or given another type changes these totals, so they have
    // to follow such a change.
    EXPECT_EQ(count(1050000), (Counts{7, 0, 6, 12})) << "every IVI driver";
    EXPECT_EQ(count(1150000), (Counts{15, 2, 13, 10})) << "host";
    EXPECT_EQ(count(1950000), (Counts{7, 4, 4, 5})) << "LXI";
    EXPECT_EQ(count(1180000), (Counts{313, 203, 168, 12})) << "W-CDMA";
    EXPECT_EQ(count(1230000), (Counts{243, 219, 157, 13})) << "EDGE/GSM";
    EXPECT_EQ(count(1160000), (Counts{143, 113, 97, 7})) << "SA";
    EXPECT_EQ(count(1170000), (Counts{62, 48, 34, 0})) << "Basic";
    EXPECT_EQ(count(1190000), (Counts{165, 153, 118, 11})) << "OFDMA";
    EXPECT_EQ(count(1200000), (Counts{78, 90, 61, 4})) << "PNoise";
}

}  // namespace
