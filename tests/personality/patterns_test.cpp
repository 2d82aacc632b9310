/*
 * Drives the pattern members through their COM interfaces against a scripted analyzer and checks
 * the exact text sent, the values decoded from replies, and the error codes and texts. A test
 * first connects to or simulates one of three models, because the model decides which commands a
 * member sends and which values it takes. Replies are laid down before the call that asks for
 * them. Sent messages collect in the analyzer until they are taken, so a check sees what came
 * since the last taking.
 */
#include "mervon/patterns.h"

#include <gtest/gtest.h>

#include <thread>

#include "framework/object/io_manager.h"
#include "framework/support/buffers.h"
#include "mervon/error.h"
#include "tests/analyzer/analyzer.h"
#include "tests/framework/test_driver.h"
#include "tests/fresh_home.h"

namespace {

// One model of each family
constexpr std::string_view kTrb = "R6140W";
constexpr std::string_view kHvk = "K2359T";
constexpr std::string_view kJwn = "K2319V";

using Reals = std::vector<double>;
using Numbers = std::vector<int32_t>;
using States = std::vector<VARIANT_BOOL>;

constexpr HRESULT kIoError = HResult(0x80044214);
constexpr HRESULT kUnexpectedResponse = HResult(0x80047059);

constexpr VARIANT_BOOL kOn = VARIANT_TRUE;
constexpr VARIANT_BOOL kOff = VARIANT_FALSE;

// Each test gets a fresh home, analyzer and driver. Members are destroyed in reverse order, so the
// driver pointer lets go before the analyzer disappears, and the home goes last. Keep the
// declarations in this order.
class Patterns : public testing::Test {
protected:
    // The options are put directly in front of "DriverSetup=", so a caller's text must end with a
    // comma: "Simulate=true," gives "Simulate=true,DriverSetup=Model=R6140W". A failed ASSERT
    // leaves only this helper; the test that called it goes on.
    void Connect(std::string_view model, std::string_view options = "") {
        analyzer.Answer("*IDN?", "Tarvik Technologies," + std::string(model) + ",MY1,A.01");
        const std::string setup = std::string(options) + "DriverSetup=Model=" + std::string(model);
        ASSERT_EQ(driver->Initialize(analyzer.Resource(), setup), S_OK) << TakeErrorText();
        // A test that depends on a short session timeout has to set it after connecting, since
        // this line would replace an earlier one.
        if (!driver->GetSimulate()) driver->IO().SetIOTimeout(kGenerousTimeout);
        // Drops what the initialization sent, so that the first check of a test compares only the
        // messages of its own calls.
        analyzer.TakeReceived();
    }
    void Simulate(std::string_view model) { Connect(model, "Simulate=true,"); }

    template <class Interface>
    ComPtr<Interface> As() {
        ComPtr<Interface> object;
        // EXPECT is used here because ASSERT needs a function that returns void. After a failed
        // query the test therefore continues with the pointer as it was left.
        EXPECT_EQ(driver->QueryInterface(Interface::Iid, object.OutVoid()), S_OK);
        return object;
    }
    ComPtr<IPatternsTrace> Trace(std::string_view name) {
        ComPtr<IPatternsTrace> trace;
        EXPECT_EQ(As<IPatternsSettings>()->get_Item(Bstr(name).Get(), trace.Out()), S_OK);
        return trace;
    }

    /// What came of a call: the messages that it sent, or the error's text when it failed.
    std::string Sent(HRESULT result) {
        std::string sent;
        // Messages are taken also when the call failed, so they cannot turn up in the next check;
        // the caller then sees the error text alone. Sent(S_OK) makes no call and fetches what
        // earlier calls left behind.
        for (const std::string& message : analyzer.TakeReceived())
            sent += (sent.empty() ? "" : "\n") + message;
        return FAILED(result) ? TakeErrorText() : sent;
    }

    /// Hands a new array to the call and frees it.
    template <class T, class Write>
    std::string SentList(VARTYPE type, const std::vector<T>& elements, const Write& write) {
        // The variant owns the array, and the call gets the address of a second pointer to it. The
        // array thus lives until the result of Sent has been made and is freed on return, whether
        // the call succeeded or not.
        Variant array = mervon::ArrayOf(type, std::span(elements));
        SAFEARRAY* list = array.Get().parray;
        return Sent(write(&list));
    }
    template <class T, class Read>
    std::vector<T> List(const Read& read) {
        SAFEARRAY* list = nullptr;
        EXPECT_EQ(read(&list), S_OK) << TakeErrorText();
        // The owner frees the array when the function returns. The elements are only a view into
        // that array, so they are copied into the returned vector before the owner goes.
        const Variant owner(VT_R8, list);
        const std::span<T> elements = Elements<T>(list);
        return {elements.begin(), elements.end()};
    }

    FreshHome home;
    Analyzer analyzer;
    const ComPtr<TestDriver> driver = TestDriver::Create();
};

// ---- Markers

TEST_F(Patterns, ActiveMarkerGoesIntoTheCommandsOfItsInterface) {
    Connect(kTrb);
    const auto marker = As<IPatternsMarker>();
    EXPECT_EQ(Sent(marker->put_Position(1.5)), "CALC:EEVM:MARK1:X 1.5");
    // Choosing a marker sends nothing; the number shows up in later commands. The first command
    // went to MARK1, and after the choice of 12 the search goes to MARK12. The refused 13 in
    // between leaves 12 in force.
    EXPECT_EQ(Sent(marker->put_ActiveMarker(12)), "");
    EXPECT_EQ(Sent(marker->put_ActiveMarker(13)),
              "MervonPatterns: Invalid value (13) for method put_ActiveMarker, parameter val.");
    EXPECT_EQ(Sent(marker->Search(MervonPatternsSearchHighest)), "CALC:EEVM:MARK12:MAX");
    EXPECT_EQ(Sent(marker->Search(static_cast<MervonPatternsSearchEnum>(7))),
              "MervonPatterns: Invalid value (7) for method put_Search, parameter SearchType.");
}

TEST_F(Patterns, FamilyWithoutMarkersKeepsTheNumber) {
    Connect(kJwn);
    const auto marker = As<IPatternsMarker>();
    int32_t value = 0;
    // This family has no markers, so the write reports success but has no effect: the number read
    // back is 1 and not 3, and the count is 0.
    EXPECT_EQ(marker->put_ActiveMarker(3), S_OK);
    EXPECT_EQ(marker->get_ActiveMarker(&value), S_OK);
    EXPECT_EQ(value, 1);
    EXPECT_EQ(marker->get_Count(&value), S_OK);
    EXPECT_EQ(value, 0);
}

TEST_F(Patterns, MarkerIsReadAndSetInTheOrderOfTheDescription) {
    Connect(kHvk);
    const auto marker = As<IPatternsMarker>();
    analyzer.Answer("CALC:EEVM:MARK1:Y?", "-20.5");
    analyzer.Answer("CALC:EEVM:MARK1:X?", "3");
    double position = 0, amplitude = 0;
    // Query asks for Y before X, although the position is its first parameter. The two different
    // replies show that each value still reaches its own parameter: 3 the position, -20.5 the
    // amplitude. QueryInOrder returns the same values but asks for X first.
    EXPECT_EQ(Sent(marker->Query(&position, &amplitude)), "CALC:EEVM:MARK1:Y?\nCALC:EEVM:MARK1:X?");
    EXPECT_EQ(position, 3);
    EXPECT_EQ(amplitude, -20.5);
    EXPECT_EQ(Sent(marker->QueryInOrder(&position, &amplitude)), "CALC:EEVM:MARK1:X?\nCALC:EEVM:MARK1:Y?");

    EXPECT_EQ(Sent(marker->ConfigureEnabled(kOn, MervonPatternsTraceMError)),
              "CALC:EEVM:MARK1:TRAC MERR\nCALC:EEVM:MARK1:STAT 1");
    const auto unknown = static_cast<MervonPatternsTraceEnum>(9);
    const std::string refusal = "MervonPatterns: Invalid value (9) for method put_Trace, parameter val.";
    EXPECT_EQ(Sent(marker->ConfigureEnabled(kOn, unknown)), refusal);
    // The result is compared directly rather than through Sent, which would throw away the
    // messages of a failed call. They are needed below.
    EXPECT_EQ(marker->ConfigureSlowly(kOn, unknown), HResult(0x80047010));
    EXPECT_EQ(TakeErrorText(), refusal);
    // ConfigureSlowly returned the refusal of the trace, yet the state command went out. Its
    // failure therefore does not mean that the instrument was left unchanged.
    EXPECT_EQ(Sent(S_OK), "CALC:EEVM:MARK1:STAT 1");
}

TEST_F(Patterns, SimulatedMarker) {
    Simulate(kTrb);
    const auto marker = As<IPatternsMarker>();
    // Both start at 5, so the 0 and the 2 expected for the position must have been written by the
    // calls.
    double position = 5, amplitude = 5;
    EXPECT_EQ(marker->put_Position(2), S_OK);
    // While simulating, Query does not give back the position set before but 0, whereas
    // QueryInOrder returns the 2 that was put.
    EXPECT_EQ(marker->Query(&position, &amplitude), S_OK);
    EXPECT_EQ(position, 0);
    EXPECT_EQ(marker->QueryInOrder(&position, &amplitude), S_OK);
    EXPECT_EQ(position, 2);
    int32_t count = 0;
    EXPECT_EQ(marker->get_Count(&count), S_OK);
    EXPECT_EQ(count, 12);
}

// ---- Lists

TEST_F(Patterns, ListsGoOutAsOneMessage) {
    Connect(kTrb);
    const auto lists = As<IPatternsLists>();
    const auto reals = [&](SAFEARRAY** list) { return lists->WriteReals(list); };
    const auto numbers = [&](SAFEARRAY** list) { return lists->WriteNumbers(list); };
    const auto states = [&](SAFEARRAY** list) { return lists->WriteStates(list); };
    const auto present = [&](SAFEARRAY** list) { return lists->WritePresent(list); };
    const auto limits = [&](SAFEARRAY** list) { return lists->WriteLimits(list); };
    const auto mask = [&](SAFEARRAY** list) { return lists->WriteMask(MervonPatternsLimitBoth, list); };

    EXPECT_EQ(SentList(VT_R8, Reals{1e6, -2.5}, reals), ":ACP:OFFS1:LIST 1000000,-2.5");
    // An empty list is no error here: the command goes out with its trailing space and nothing
    // behind it.
    EXPECT_EQ(SentList(VT_R8, Reals{}, reals), ":ACP:OFFS1:LIST ");
    EXPECT_EQ(SentList(VT_I4, Numbers{1, 20}, numbers), "SEM:OFFS1:LIST:BAND:IMUL 1,20");
    // A state that is not zero counts as on, so the 5 is sent as 1 just like kOn.
    EXPECT_EQ(SentList(VT_BOOL, States{kOn, kOff, 5}, states), ":ACP:OFFS1:LIST:STAT 1,0,1");
    EXPECT_EQ(SentList(VT_BOOL, States{kOn, kOff}, present), "SENS:CHAN:CARR:LIST:PPR YES,NO");
    // The limits go out as words, 0 as REL and 1 as BOTH, and are separated by a comma and a
    // space, while the other lists use a bare comma. The check is letter by letter, so the space
    // matters.
    EXPECT_EQ(SentList(VT_I4, Numbers{0, 1}, limits), "SENS:ORFS:LIST:MOD:APPL REL, BOTH");
    EXPECT_EQ(SentList(VT_R8, Reals{1, 2}, mask), ":SENS:PVT:MASK:LIST:BOTH:TIME 1,2");
}

TEST_F(Patterns, ListsThatCannotBeSentAreRefused) {
    Connect(kTrb);
    const auto lists = As<IPatternsLists>();
    const auto reals = [&](SAFEARRAY** list) { return lists->WriteReals(list); };
    const auto limits = [&](SAFEARRAY** list) { return lists->WriteLimits(list); };
    // Reals(4) with round brackets makes four zeros, which is already more than this list takes.
    EXPECT_EQ(SentList(VT_R8, Reals(4), reals),
              "MervonPatterns: Invalid value (Too many offsets) for method WriteReals, parameter Offset.");
    // The 1 alone would be sent as BOTH, but one unsupported element is enough to refuse the whole
    // list. The text names the enumerator for 2, not the number.
    EXPECT_EQ(SentList(VT_I4, Numbers{1, 2}, limits),
              "MervonPatterns: Does not support this class-compliant feature:  (enumeration) value "
              "MervonPatternsLimitAbsolute passed as the value for parameter Limits in method WriteLimits.");

    SAFEARRAY* none = nullptr;
    EXPECT_EQ(Sent(lists->WriteReals(&none)),
              "MervonPatterns: Null pointer passed for method WriteReals, parameter Offset.");
    EXPECT_EQ(lists->WriteStates(nullptr), HResult(0x80047058));
    // This array is both of the wrong type and empty. The text about the type shows that the type
    // is checked before the length; the next array has the right type and so gets as far as the
    // complaint about being empty.
    const Variant wrong = mervon::ArrayOf(VT_R8, std::span<const double>());
    SAFEARRAY* array = wrong.Get().parray;
    EXPECT_EQ(Sent(lists->WriteLimits(&array)), "Limits takes a one-dimensional array of 32-bit integers");
    const Variant empty = mervon::ArrayOf(VT_I4, std::span<const int32_t>());
    array = empty.Get().parray;
    EXPECT_EQ(Sent(lists->WriteLimits(&array)), "Limits is empty");
    EXPECT_EQ(analyzer.TakeReceived(), Messages{});
}

TEST_F(Patterns, ListsReadWhatTheInstrumentSays) {
    Connect(kTrb);
    const auto lists = As<IPatternsLists>();
    analyzer.Answer(":ACP:OFFS1:LIST?", "1.5E+6,-2");
    // A state is on only if its number is exactly 1, however it is written: 1, +1 and 0.1E+01 are
    // on, while 2, +1.0E+01, 257 and -1 are off. The 257 would pass for 1 if it were cut to a
    // byte.
    analyzer.Answer(":ACP:OFFS1:LIST:STAT?", "1,0,2,+1,+1.0E+01,0.1E+01,257,-1");
    // Only YES in capitals reads as present. The small "yes" is not an error here but counts as
    // off.
    analyzer.Answer("SENS:CHAN:CARR:LIST:PPR?", "YES,NO,yes");
    // The first reply serves the successful read, the second the failing one below. Unlike the
    // presence list, a word in small letters is an unexpected response here.
    analyzer.AnswerInTurn("SENS:ORFS:LIST:MOD:APPL?", {"ABS,NONE,BOTH", "abs"});
    EXPECT_EQ(List<double>([&](auto list) { return lists->ReadReals(list); }), (Reals{1.5e6, -2}));
    EXPECT_EQ(List<VARIANT_BOOL>([&](auto list) { return lists->ReadStates(list); }),
              (States{kOn, kOff, kOff, kOn, kOff, kOn, kOff, kOff}));
    EXPECT_EQ(List<VARIANT_BOOL>([&](auto list) { return lists->ReadPresent(list); }),
              (States{kOn, kOff, kOff}));
    EXPECT_EQ(List<int32_t>([&](auto list) { return lists->ReadLimits(list); }), (Numbers{2, 0, 1}));

    SAFEARRAY* none = nullptr;
    EXPECT_EQ(lists->ReadLimits(&none), kUnexpectedResponse);
    EXPECT_EQ(none, nullptr);
    // None of these replies is a list of numbers throughout. In "1,1,junk,1,1" the good numbers
    // before the bad one must not lead to a partial array: the call fails and the pointer stays
    // null, so there is nothing for the caller to free.
    for (const char* reply : {"garbage", "1,1,junk,1,1", "-113,\"Undefined header\""}) {
        analyzer.Answer(":ACP:OFFS1:LIST?", reply);
        analyzer.Answer(":ACP:OFFS1:LIST:STAT?", reply);
        EXPECT_EQ(lists->ReadReals(&none), kIoError) << reply;
        EXPECT_EQ(lists->ReadStates(&none), kIoError) << reply;
        EXPECT_EQ(none, nullptr);
    }
}

TEST_F(Patterns, SimulatedLists) {
    Simulate(kTrb);
    const auto lists = As<IPatternsLists>();
    // The simulated arrays have fixed lengths and contents: 15 zeros for the reals, three states
    // that are on, and eight limits of value 1.
    EXPECT_EQ(List<double>([&](auto list) { return lists->ReadReals(list); }), Reals(15));
    EXPECT_EQ(List<VARIANT_BOOL>([&](auto list) { return lists->ReadStates(list); }), States(3, kOn));
    EXPECT_EQ(List<int32_t>([&](auto list) { return lists->ReadLimits(list); }), Numbers(8, 1));
    SAFEARRAY* none = nullptr;
    // A null array is refused by WriteReals on a connected driver but accepted while simulating.
    // The check of the enumeration value in ReadMask below still takes place.
    EXPECT_EQ(lists->WriteReals(&none), S_OK);
    EXPECT_EQ(Sent(lists->ReadMask(static_cast<MervonPatternsLimitEnum>(5), &none)),
              "MervonPatterns: Invalid value (5) for method ReadMask, parameter Type.");
}

TEST_F(Patterns, ListsOfSingleValues) {
    Connect(kTrb);
    const auto lists = As<IPatternsLists>();
    EXPECT_EQ(Sent(lists->ConfigureTest(MervonPatternsLimitAbsolute, MervonPatternsLimitBoth)),
              "MCP:OFFS1:LIST:TEST ABS,BOTH");

    // The three replies are used up one for each call, in this order: a complete one, one that
    // lacks the second value, and one with small letters. Only the first is accepted.
    analyzer.AnswerInTurn("MCP:OFFS1:LIST:TEST?", {"ABS,BOTH", "ABS", "ABS,both"});
    MervonPatternsLimitEnum a{}, b{};
    EXPECT_EQ(lists->QueryTest(&a, &b), S_OK);
    EXPECT_EQ(a, MervonPatternsLimitAbsolute);
    EXPECT_EQ(b, MervonPatternsLimitBoth);
    EXPECT_EQ(lists->QueryTest(&a, &b), kUnexpectedResponse) << "one value is missing";
    EXPECT_EQ(lists->QueryTest(&a, &b), kUnexpectedResponse) << "small letters";

    // Each row holds the reply, the result and the two values left afterwards. A third number is
    // ignored, but a fourth makes the call fail. Both values start at 7 and are 0 after a failure,
    // so QueryLimit clears them, and even a readable first number as in "-10" or "-10,junk" is not
    // delivered.
    const std::tuple<const char*, HRESULT, double, double> limits[] = {
        {"-10,-20,-30", S_OK, -10, -20}, {"-10", kUnexpectedResponse, 0, 0}, {"", kUnexpectedResponse, 0, 0},
        {"-10,junk", kIoError, 0, 0},    {"1,2,3,4", E_FAIL, 0, 0},
    };
    for (const auto& [reply, result, expectedA, expectedB] : limits) {
        analyzer.Answer("MCP:OFFS1:LIST:ABS?", reply);
        double first = 7, second = 7;
        EXPECT_EQ(lists->QueryLimit(&first, &second), result) << reply;
        EXPECT_EQ(std::pair(first, second), std::pair(expectedA, expectedB)) << reply;
    }

    // In contrast to QueryLimit, a failure leaves both states untouched at 7. The numbers are also
    // judged differently from those of ReadStates: 2 counts as on here, while 5E-01, which is 0.5,
    // counts as off.
    const std::tuple<const char*, HRESULT, VARIANT_BOOL, VARIANT_BOOL> states[] = {
        {"0,2", S_OK, kOff, kOn},
        {"0.1E+01,5E-01", S_OK, kOn, kOff},
        {"1", kUnexpectedResponse, 7, 7},
        {"1,junk", kIoError, 7, 7},
    };
    for (const auto& [reply, result, expectedA, expectedB] : states) {
        analyzer.Answer("SEM:REG1:LIST:STAT?", reply);
        VARIANT_BOOL first = 7, second = 7;
        EXPECT_EQ(lists->QueryEnabled(&first, &second), result) << reply;
        EXPECT_EQ(std::pair(first, second), std::pair(expectedA, expectedB)) << reply;
    }
}

// ---- Traces

TEST_F(Patterns, TracesAreReadAsBlocks) {
    Connect(kHvk, "QueryInstrStatus=true,");
    const auto trace = Trace("EVM");
    analyzer.Answer("READ:EEVM20?", RealBlock({1.5, -2}));
    // The answer is filed under the whole command with its arguments. The number 1e9 must
    // therefore be written out as 1000000000, and with a space after the comma, or the read finds
    // no answer.
    analyzer.Answer("READ:EEVM20? 1000000000, -10", RealBlock({3}));
    analyzer.Answer("CALC:DATA2:PEAK? -90, 3, MERR", RealBlock({4}));
    EXPECT_EQ(List<double>([&](auto list) { return trace->Read(-2, list); }), (Reals{1.5, -2}));
    // The format and the query travel in one message. Read adds no *ESR? although the session asks
    // for the instrument's status, while ReadSignal below does.
    EXPECT_EQ(Sent(S_OK), ":FORM REAL,64;:READ:EEVM20?");
    EXPECT_EQ(List<double>([&](auto list) { return trace->ReadSignal(5000, 1e9, -10, list); }), (Reals{3}));
    EXPECT_EQ(Sent(S_OK), ":FORM REAL,64;:READ:EEVM20? 1000000000, -10\n*ESR?");
    EXPECT_EQ(List<double>([&](auto list) { return trace->Peaks(-90, 3, MervonPatternsTraceMError, list); }),
              (Reals{4}));
}

TEST_F(Patterns, TraceIsRefusedWhileSimulatingToo) {
    Simulate(kHvk);
    SAFEARRAY* none = nullptr;
    // Whether a trace has peaks is checked before any simulated data is made. "Results" has none
    // and is refused, whereas "EVM" gives three zeros.
    EXPECT_EQ(Sent(Trace("Results")->Peaks(-90, 3, MervonPatternsTraceEVM, &none)),
              "MervonPatterns: Method Peaks not supported for this trace.");
    const auto trace = Trace("EVM");
    EXPECT_EQ(List<double>([&](auto list) { return trace->Peaks(-90, 3, MervonPatternsTraceEVM, list); }),
              Reals(3));
}

TEST_F(Patterns, CallerDecidesHowLongATraceMayTake) {
    Connect(kHvk);
    // The reply takes 200 ms, so the same read must fail with a limit of 50 ms and succeed with
    // one of 5000 ms. The error names the limit given with the call, not the timeout of the
    // session set in Connect.
    analyzer.Answer("READ:EEVM20?", Late(std::chrono::milliseconds(200), RealBlock({1})));
    const auto trace = Trace("EVM");
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(Sent(trace->Read(50, &none)),
              "MervonPatterns: IO timeout error: The instrument did not respond within 50 ms.");
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(List<double>([&](auto list) { return trace->Read(5000, list); }), (Reals{1}));
}

TEST_F(Patterns, ShortTimeoutOfTheSessionIsRaised) {
    Connect(kHvk);
    // The session allows 50 ms but the reply takes 200 ms, so ReadPatiently can succeed only by
    // waiting longer than the session's timeout. Afterwards the session must be back at 50.
    ASSERT_EQ(driver->IO().SetIOTimeout(50), S_OK);
    analyzer.Answer("READ:EEVM20?", Late(std::chrono::milliseconds(200), RealBlock({1})));
    const auto trace = Trace("EVM");
    EXPECT_EQ(List<double>([&](auto list) { return trace->ReadPatiently(-2, list); }), (Reals{1}));
    int32_t timeout = 0;
    EXPECT_EQ(driver->IO().GetIOTimeout(&timeout), S_OK);
    EXPECT_EQ(timeout, 50);
}

TEST_F(Patterns, AbortEndsATraceReadOnAnotherThread) {
    Connect(kHvk);
    analyzer.Answer("READ:EEVM20?", Silence());
    const auto trace = Trace("EVM");
    // Written by the reader thread and looked at only after the join, so it needs no lock.
    HRESULT read = S_OK;
    std::thread reader([&] {
        SAFEARRAY* none = nullptr;
        read = trace->Read(60000, &none);
    });
    // Waits until the query has reached the analyzer. Without this, Abort could come before the
    // read had begun, and the read might then wait for its full 60000 ms.
    ASSERT_TRUE(analyzer.WaitFor(":FORM REAL,64;:READ:EEVM20?"));
    EXPECT_EQ(As<IPatternsSettings>()->Abort(), S_OK);
    reader.join();
    EXPECT_TRUE(FAILED(read));
    EXPECT_TRUE(analyzer.WaitFor("ABOR"));
}

// ---- Displays and settings

TEST_F(Patterns, WindowsAreNamedByTheirIndexes) {
    Connect(kTrb);
    const auto settings = As<IPatternsSettings>();
    // Starts with a text of its own, so "Fall" must come from the call.
    Bstr name(std::string_view("old"));
    EXPECT_EQ(settings->Name(name.Out(), 2, 2), S_OK);
    EXPECT_EQ(name.Utf8(), "Fall");
    EXPECT_EQ(Sent(settings->Name(name.Out(), 3, 1)),
              "MervonPatterns: Does not support this class-compliant feature:  (enumeration) value 3 passed "
              "as the value for parameter Index1 in method Name.");
    // The first index is valid here, so the refusal has to name Index2; in the case before, it
    // names Index1.
    EXPECT_EQ(Sent(settings->Name(name.Out(), 2, 3)),
              "MervonPatterns: Does not support this class-compliant feature:  (enumeration) value 3 passed "
              "as the value for parameter Index2 in method Name.");
}

TEST_F(Patterns, SettingsGoOutLetterByLetter) {
    Connect(kTrb);
    const auto settings = As<IPatternsSettings>();
    const std::string refused =
        "MervonPatterns: Does not support this class-compliant feature:  (enumeration) value ";
    // The calls are wrapped in functions so that the loop below can make them one at a time and
    // take the messages of each. Two refusals differ: a member of the enumeration that does not
    // fit is reported by name as unsupported, a number outside the enumeration as an invalid
    // value. A quote inside a title is doubled, and a symbol rate goes out as its digits, such as
    // 7500.
    const std::pair<std::function<HRESULT()>, std::string> cases[] = {
        {[&] { return settings->put_Title(Bstr(std::string_view("a \"b\"")).Get()); },
         ":DISP:EEVM:ANN:TITL:DATA \"a \"\"b\"\"\""},
        {[&] { return settings->put_Scale(MervonPatternsWindowFall, 5); },
         ":DISP:EPVT:VIEW2:WIND2:TRAC:Y:PDIV 5"},
        {[&] { return settings->put_Scale(MervonPatternsWindowBurst, 5); },
         refused + "MervonPatternsWindowBurst passed as the value for parameter Parameter in method Scale."},
        {[&] { return settings->put_Scale(static_cast<MervonPatternsWindowEnum>(7), 5); },
         "MervonPatterns: Invalid value (7) for method put_Scale, parameter Parameter."},
        {[&] { return settings->put_DitherAuto(kOn); }, ":SENS:SPEC:ADC:DITH:STAT AUTO"},
        {[&] { return settings->put_DitherEnabled(kOff); }, ":SENS:SPEC:ADC:DITH:STAT OFF"},
        {[&] { return settings->put_TriggerSource(MervonPatternsSourceExternal2); },
         ":SENS:PVT:TRIG:SOUR EXT2"},
        {[&] { return settings->put_SymbolRate(MervonPatternsRate7500); }, "CALC:CDP:SRAT 7500"},
        {[&] { return settings->put_SymbolRate(MervonPatternsRate19200000); },
         refused +
             "MervonPatternsRate19200000 passed as the value for parameter SymbolRate in method SymbolRate."},
        {[&] { return settings->put_SymbolRate(static_cast<MervonPatternsRateEnum>(12)); },
         "MervonPatterns: Invalid value (12) for method put_SymbolRate, parameter val."},
        {[&] { return settings->Append(MervonPatternsRate7500, 3, MervonPatternsModulationQPSK); },
         "SENSe:CDPower:SBOundary:LIST:BTS:APPend 7500,3,QPSK"},
        {[&] { return settings->Append(MervonPatternsRate19200000, 3, MervonPatternsModulationAuto); },
         refused +
             "MervonPatternsModulationAuto passed as the value for parameter Modulation in method Append."},
        {[&] { return settings->put_Loss(-3); }, ":SENS:CORR:BTS:RF:LOSS -3"},
        {[&] { return settings->put_Attenuation(24); }, ":SENSe:POWer:EATTenuation 24"},
        {[&] { return As<IPatternsTrigger>()->SetOutput(1, MervonPatternsSourceLine); }, "TRIG1:OUTP LINE"},
        {[&] { return Trace("RawIQ")->put_Scale(10); }, "DISP:WIND0:TRAC:X:SCAL:PDIV 10"},
        {[&] { return Trace("EVM")->put_Scale(10); },
         refused + "1,2 passed as the value for parameter RepCapIdentifier in method put_Scale."},
    };
    for (const auto& [call, expected] : cases) EXPECT_EQ(Sent(call()), expected);
}

TEST_F(Patterns, RepliesBecomeValues) {
    Connect(kTrb);
    const auto settings = As<IPatternsSettings>();
    // Only the first value of a reply becomes the title. Within quotes a comma belongs to the text
    // and a doubled quote stands for one, so """A"",""B""","C" gives "A","B" with its quotes. A
    // missing closing quote is tolerated. Without an opening quote the text ends at the first
    // comma and loses its quotes: 5"" cable,B becomes 5 cable.
    const std::pair<const char*, const char*> titles[] = {
        {R"("Site 7, sector B")", "Site 7, sector B"},
        {R"("5"" cable")", R"(5" cable)"},
        {R"("""A"",""B""","C")", R"("A","B")"},
        {R"(",,Test" )", ",,Test"},
        {R"("")", ""},
        {R"("A,B)", "A,B"},
        {R"(,,"A,B")", "A"},
        {R"(5"" cable,B)", "5 cable"},
        {"", ""},
    };
    for (const auto& [reply, expected] : titles) {
        analyzer.Answer(":DISP:EEVM:ANN:TITL:DATA?", reply);
        Bstr title;
        EXPECT_EQ(settings->get_Title(title.Out()), S_OK);
        EXPECT_EQ(title.Utf8(), expected);
    }

    const auto source = [&] {
        MervonPatternsSourceEnum value{};
        EXPECT_EQ(As<IPatternsTrigger>()->GetOutput(1, &value), S_OK);
        return value;
    };
    analyzer.Answer("TRIG1:OUTP?", "EXT2");
    EXPECT_EQ(source(), MervonPatternsSourceExternal2);

    // Rates are compared as numbers, so +1.50000000E+004 is found as 15000. The number 12345 is
    // readable but belongs to no rate, which makes it an unexpected response.
    analyzer.AnswerInTurn("CALC:CDP:SRAT?", {"+1.50000000E+004", "12345"});
    MervonPatternsRateEnum rate{};
    EXPECT_EQ(settings->get_SymbolRate(&rate), S_OK);
    EXPECT_EQ(rate, MervonPatternsRate15000);
    EXPECT_EQ(settings->get_SymbolRate(&rate), kUnexpectedResponse);

    // Two properties share one setting with three states. AUTO reads as both automatic and
    // enabled, ON as enabled only, and OFF as neither.
    for (const auto& [reply, isAuto, isEnabled] :
         {std::tuple("AUTO", kOn, kOn), std::tuple("ON", kOff, kOn), std::tuple("OFF", kOff, kOff)}) {
        analyzer.Answer(":SENS:SPEC:ADC:DITH:STAT?", reply);
        VARIANT_BOOL value = 5;
        EXPECT_EQ(settings->get_DitherAuto(&value), S_OK);
        EXPECT_EQ(value, isAuto) << reply;
        EXPECT_EQ(settings->get_DitherEnabled(&value), S_OK);
        EXPECT_EQ(value, isEnabled) << reply;
    }
}

TEST_F(Patterns, ChannelKeepsWhatTheReplyLacks) {
    Connect(kHvk);
    const auto settings = As<IPatternsSettings>();
    // One reply for each call below. The second has only a rate: the code becomes 0 while the
    // modulation keeps QAM16 from the call before. The third fails because 1 is no known rate. The
    // fourth is quoted as a whole and has an empty field, which is skipped, so QPSK is still
    // found. In the fifth, 4294967298 is too large for 32 bits; cut off, it would look like 2.
    analyzer.AnswerInTurn(
        ":SENSe:CDPower:SBOundary:LIST:BTS:CHANnel? 2",
        {"+15000,+3,QAM16", "7500", "1,2,QPSK", "\"15000,1.2E+01,,QPSK\"", "7500,4294967298,QPSK"});
    MervonPatternsRateEnum rate = MervonPatternsRate19200000;
    MervonPatternsModulationEnum modulation{};
    int32_t code = 9;
    EXPECT_EQ(settings->Channel(2, &rate, &code, &modulation), S_OK);
    EXPECT_EQ(std::tuple(rate, code, modulation),
              std::tuple(MervonPatternsRate15000, 3, MervonPatternsModulationQAM16));
    EXPECT_EQ(settings->Channel(2, &rate, &code, &modulation), S_OK);
    EXPECT_EQ(std::tuple(rate, code, modulation),
              std::tuple(MervonPatternsRate7500, 0, MervonPatternsModulationQAM16));
    EXPECT_EQ(settings->Channel(2, &rate, &code, &modulation), kUnexpectedResponse);
    EXPECT_EQ(rate, MervonPatternsRate7500);
    EXPECT_EQ(settings->Channel(2, &rate, &code, &modulation), S_OK);
    EXPECT_EQ(std::tuple(rate, code, modulation),
              std::tuple(MervonPatternsRate15000, 12, MervonPatternsModulationQPSK));
    EXPECT_EQ(settings->Channel(2, &rate, &code, &modulation), kUnexpectedResponse);
    // The rate 7500 in the failed reply was readable, but the rate from the call before stays. The
    // values are handed over only once the reply has been understood.
    EXPECT_EQ(std::pair(rate, code), std::pair(MervonPatternsRate15000, 12));
}

TEST_F(Patterns, DeviceNumberFollowsTheDeviceAlsoAfterAnError) {
    Connect(kHvk, "QueryInstrStatus=true,");
    // The status that is not zero makes put_Device fail after its command. The driver must still
    // remember the new device, because the next command is expected with OFFS2. Status and
    // messages are reset in between so that this command is judged alone.
    analyzer.Answer("*ESR?", "16");
    EXPECT_EQ(As<IPatternsRadio>()->put_Device(MervonPatternsDeviceMS), HResult(0x80047001));
    analyzer.Answer("*ESR?", "0");
    analyzer.TakeReceived();
    const auto lists = As<IPatternsLists>();
    EXPECT_EQ(Sent(lists->ConfigureTest(MervonPatternsLimitBoth, MervonPatternsLimitBoth)),
              "MCP:OFFS2:LIST:TEST BOTH,BOTH\n*ESR?");
}

TEST_F(Patterns, JwnInstrumentsDiffer) {
    Connect(kJwn);
    const auto settings = As<IPatternsSettings>();
    // This model has separate commands for loss and gain, so a negative loss is sent as a gain
    // with the sign turned. The opposite setting is zeroed first. Reading takes the difference:
    // loss 4 minus gain 2.5 gives 1.5.
    EXPECT_EQ(Sent(settings->put_Loss(-3)), ":SENS:CORR:BTS:LOSS 0\n:SENS:CORR:BTS:GAIN 3");
    EXPECT_EQ(Sent(settings->put_Loss(3)), ":SENS:CORR:BTS:GAIN 0\n:SENS:CORR:BTS:LOSS 3");
    analyzer.Answer(":SENS:CORR:BTS:GAIN?", "2.5");
    analyzer.Answer(":SENS:CORR:BTS:LOSS?", "4");
    double loss = 0;
    EXPECT_EQ(settings->get_Loss(&loss), S_OK);
    EXPECT_EQ(loss, 1.5);
    analyzer.TakeReceived();

    // The second external source is plain EXT on this model and must be read back as External2, so
    // that a value written and read again stays the same.
    EXPECT_EQ(Sent(settings->put_TriggerSource(MervonPatternsSourceExternal2)), ":SENS:PVT:TRIG:SOUR EXT");
    EXPECT_EQ(
        Sent(settings->put_TriggerSource(MervonPatternsSourceLine)),
        "MervonPatterns: Invalid value (TriggerSourceLine) for method put_TriggerSource, parameter val.");
    analyzer.Answer(":SENS:PVT:TRIG:SOUR?", "EXT");
    MervonPatternsSourceEnum source{};
    EXPECT_EQ(settings->get_TriggerSource(&source), S_OK);
    EXPECT_EQ(source, MervonPatternsSourceExternal2);
}

TEST_F(Patterns, ClippedAttenuationSucceedsWithAMessage) {
    Connect(kTrb);
    const auto settings = As<IPatternsSettings>();
    // The call succeeds and still leaves a text, so a caller who looks only at the result does not
    // learn that 24 was sent in place of 30. The text is taken separately because Sent returns it
    // only for failures.
    EXPECT_EQ(settings->put_Attenuation(30), S_OK);
    EXPECT_EQ(TakeErrorText(), "MervonPatterns: The entered value clipped to 24.");
    EXPECT_EQ(Sent(S_OK), ":SENSe:POWer:EATTenuation 24");
    VARIANT_BOOL align = kOff;
    EXPECT_EQ(Sent(settings->get_Align(&align)),
              "MervonPatterns: Does not support this class-compliant feature: property get_Align.");
}

}  // namespace
