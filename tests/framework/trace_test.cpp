/*
 * Checks how calls become nested XML elements by reading back the files that the tracer writes. A
 * CMethodTrace opens its element when it is built and completes it when it is destroyed, so the
 * inner braces in these tests decide where a call ends. The fixture gives each test an empty
 * working directory and a clock that moves only when the test moves it, which lets times and file
 * names be compared as exact text. The last test adds a CTraceUser, which records through
 * callbacks into the tracer of a host.
 */
#include <gtest/gtest.h>

#include <ctime>
#include <fstream>
#include <latch>
#include <thread>

#include "framework/trace/method_trace.h"
#include "mervon/error.h"
#include "platform/registry/registry.h"
#include "tests/fresh_home.h"

namespace mervon {

namespace {

namespace fs = std::filesystem;

// A trace owner whose clock stands still, so that a call takes just as long as the test adds to
// it.
class Tracer final : public CTraceOwner {
public:
    int64_t Now() const override { return now; }
    std::atomic<int64_t> now = 1'000'000'000;  // 2001-09-09 01:46:40 UTC
};

TraceParamRecords NoParameters() {
    return {};
}

class TraceTest : public testing::Test {
protected:
    // The zone has to be set before a time is formatted, since the expected texts are in UTC. The
    // working directory moves into the fresh home, so that the relative name "run" becomes run.xml
    // there and goes away with it.
    void SetUp() override {
        setenv("TZ", "UTC", 1);
        tzset();
        fs::current_path(home.Path());
        tracer.SetTraceState(true);
        tracer.TraceName = "run";
    }
    // Leaves the directory before the home member is destroyed, which removes it.
    void TearDown() override { fs::current_path("/"); }

    /// The file without its line breaks and thread numbers, and with quotes that read well here.
    static std::string File(const fs::path& name = "run.xml") {
        std::string flat;
        std::ifstream file(name);
        // Trimming each line drops the indentation too, so the expected texts depend on elements
        // and attributes but not on layout.
        for (std::string line; std::getline(file, line);) flat += Trim(line);
        std::replace(flat.begin(), flat.end(), '"', '\'');
        return Without({"Thread"}, flat);
    }
    static std::string Without(std::initializer_list<std::string_view> attributes, std::string text) {
        for (const std::string_view name : attributes) {
            // The leading blank keeps a name from matching the end of a longer one: "Time" would
            // not hit "StartTime".
            const std::string start = ' ' + std::string(name) + "='";
            // Erases from the blank through the closing quote. For " Thread='12'" the start text
            // has 9 characters, so the search for the closing quote begins at the 1. File has
            // turned double quotes into single ones before this runs.
            for (size_t at; (at = text.find(start)) != text.npos;)
                text.erase(at, text.find('\'', at + start.size()) + 1 - at);
        }
        return text;
    }
    /// What one call records for the parameters.
    std::string Recorded(const std::function<TraceParamRecords()>& parameters) {
        // Runs a whole session for one call: open, record, close, read. The inner braces end the
        // call before the file is closed.
        EXPECT_EQ(tracer.OpenTraceFile(), S_OK);
        { const CMethodTrace trace(tracer, "I", "M", parameters); }
        tracer.CloseTraceFile();
        const std::string file = File();
        // Without this the next session would continue the same file, and the search below would
        // find the parameters of an earlier call.
        fs::remove("run.xml");
        // Needs at least one parameter. With none there is no "<Parameter" to find, and substr
        // throws for a start of npos.
        const size_t first = file.find("<Parameter"), end = file.find("</Method>");
        return file.substr(first, end - first);
    }

    // Declared before the tracer, so the directory is there before the tracer is built and until
    // after it is destroyed.
    FreshHome home;
    Tracer tracer;
};

TEST_F(TraceTest, CallsNestWithTheirValuesBeforeAndAfter) {
    ASSERT_EQ(tracer.OpenTraceFile(), S_OK);
    // The file is read below while the session is still open, so the end of the outer call has to
    // save it; an interval of 0 brings that about.
    tracer.TraceSaveInterval = 0;
    {
        double result = 0;
        Bstr before(u"before"), after(u"after");
        BSTR message = before.Get();
        // The timeout goes in by value, the other two by address, so that the trace can read them
        // again when the call ends. An InOut parameter therefore appears twice, around the nested
        // call, and an Out parameter once, with its final value.
        const CMethodTrace outer(tracer, "IMervonSystem2", "SelfTest", [&] {
            return TraceParamRecords{TraceParamIn("lTimeout", 5), TraceParamInOut("message", &message),
                                     TraceParamOut("val", &result)};
        });
        { const CMethodTrace inner(tracer, "CDriverIOManager", "DeviceClear", NoParameters); }
        // The inner call is over by now, so its execution time stays 00. The outer one ends 75
        // seconds after 01:46:40, at 01:47:55.
        message = after.Get();
        result = 1.5e9;
        tracer.now += 75;
    }
    EXPECT_EQ(File(),
              "<?xml version='1.0'?><TraceRecords>"
              "<Method Name='SelfTest' Interface='IMervonSystem2' StartTime='01:46:40' EndTime='01:47:55'"
              " ExecutionTime='75'>"
              "<Parameter Name='lTimeout' Direction='In' Value='5' />"
              "<Parameter Name='message' Direction='InOut' Value='before' />"
              "<Method Name='DeviceClear' Interface='CDriverIOManager' StartTime='01:46:40'"
              " EndTime='01:46:40' ExecutionTime='00' />"
              "<Parameter Name='message' Direction='InOut' Value='after' />"
              "<Parameter Name='val' Direction='Out' Value='1500000000' />"
              "</Method></TraceRecords>");
}

TEST_F(TraceTest, ValuesReadAsTheirTypesSay) {
    const Variant array(VT_BSTR, SafeArrayCreateVector(VT_BSTR, 0, 2));
    // Refers to the array variant instead of holding an array, and has to be described just like
    // it.
    const Variant reference = TraceReference(VT_VARIANT, &array.Get());
    const bool flag = true;
    const std::string reply = "OK";
    IUnknown* object = nullptr;
    // The type decides the text. VARIANT_TRUE is a short with the value -1, while a C++ bool reads
    // as true. The float 0.1f is widened to a double and shows its rounding within 15 significant
    // digits, where the double 0.1 shows none. The two 64-bit limits would lose digits on a way
    // through double. A null output pointer reads as unknown and is not followed.
    const struct {
        TraceParamRecord record;
        std::string_view text;
    } cases[] = {
        {TraceParamIn("p", uint8_t{200}), "Value='200'"},
        {TraceParamIn("p", VARIANT_TRUE), "Value='-1'"},
        {TraceParamIn("p", true), "Value='true'"},
        {TraceParamIn("p", 0.1), "Value='0.1'"},
        {TraceParamIn("p", 0.1f), "Value='0.100000001490116'"},
        {{"p", Direction::In, Variant::Attach({.vt = VT_I8, .llVal = INT64_MIN})},
         "Value='-9223372036854775808'"},
        {{"p", Direction::In, Variant::Attach({.vt = VT_UI8, .ullVal = UINT64_MAX})},
         "Value='18446744073709551615'"},
        {{"p", Direction::In, Variant::Attach({.vt = VT_ERROR, .scode = E_FAIL})}, "Value='(unknown)'"},
        {TraceParamIn("p", BSTR{}), "Value=''"},
        {TraceParamIn("p", VARIANT{}), "Value='(empty)'"},
        {TraceParamIn("p", array.Get()), "NumDims='1' DimSizes='2'"},
        {TraceParamIn("p", reference.Get()), "NumDims='1' DimSizes='2'"},
        {TraceParamOut("p", &flag), "Value='true'"},
        {TraceParamOut("p", &reply), "Value='OK'"},
        {TraceParamOut("p", &object), "Value='(interface)'"},
        {TraceParamOut<int32_t>("p", nullptr), "Value='(unknown)'"},
        {ParameterRecord({"p", Type::Bool, Direction::In}, VARIANT_TRUE), "Value='-1'"},
        {ParameterRecord({"p", Type::Double, Direction::In}, -2.5), "Value='-2.5'"},
        {ParameterRecord({"p", Type::Interface, Direction::Out}, &object), "Value='(interface)'"},
    };
    for (const auto& [record, text] : cases) {
        // The table has no InOut entry, so two directions are enough.
        const std::string direction = record.direction == Direction::In ? "In" : "Out";
        EXPECT_EQ(Recorded([&] { return TraceParamRecords{record}; }),
                  "<Parameter Name='p' Direction='" + direction + "' " + std::string(text) + " />");
    }
}

TEST_F(TraceTest, ArraysShowTheirFirstElementsWhenAsked) {
    const double numbers[] = {1, 2.5, 3, 4, 5};
    // Each bound is a count followed by a lower bound, so this is a table of 3 by 4 that starts at
    // 0, expected as "3,4".
    const SAFEARRAYBOUND bounds[] = {{3, 0}, {4, 0}};
    const Variant zeroBased(VT_I4, SafeArrayCreateVector(VT_I4, 0, 100));
    const Variant oneBased(VT_I4, SafeArrayCreateVector(VT_I4, 1, 3));
    const Variant table(VT_I4, SafeArrayCreate(VT_I4, 2, bounds));
    // Borrowed from oneBased, which still owns the array. Its address is passed below, and the
    // expected name gets a star for that.
    SAFEARRAY* list = oneBased.Get().parray;
    // Used for both passes, so the two settings alone make the difference between the expected
    // texts.
    const auto parameters = [&] {
        return TraceParamRecords{TraceParamInArray("a", numbers, 5),
                                 TraceParamInArray("b", numbers, 0),
                                 TraceParamIn("c", zeroBased.Get()),
                                 TraceParamIn("d", oneBased.Get()),
                                 TraceParamIn("e", table.Get()),
                                 ParameterRecord({"f", Type::LongArray, Direction::In}, &list)};
    };
    EXPECT_EQ(Recorded(parameters),
              "<Parameter Name='a' Direction='In' NumDims='1' DimSizes='5' />"
              "<Parameter Name='b' Direction='In' NumDims='1' DimSizes='0' />"
              "<Parameter Name='c' Direction='In' NumDims='1' DimSizes='100' />"
              "<Parameter Name='d' Direction='In' NumDims='1' DimSizes='3' />"
              "<Parameter Name='e' Direction='In' NumDims='2' DimSizes='3,4' />"
              "<Parameter Name='*f' Direction='In' NumDims='1' DimSizes='3' />");
    // Now a and c show 2 of their 5 and 100 elements, and b has none to show. The array that
    // starts at 1, seen as d and *f, and the table of two dimensions still give only their sizes.
    tracer.TraceArray = true;
    tracer.TraceArraySizeMax = 2;
    EXPECT_EQ(Recorded(parameters),
              "<Parameter Name='a' Direction='In' NumDims='1' DimSizes='5'>"
              "<Element Value='1' /><Element Value='2.5' /></Parameter>"
              "<Parameter Name='b' Direction='In' NumDims='1' DimSizes='0' />"
              "<Parameter Name='c' Direction='In' NumDims='1' DimSizes='100'>"
              "<Element Value='0' /><Element Value='0' /></Parameter>"
              "<Parameter Name='d' Direction='In' NumDims='1' DimSizes='3' />"
              "<Parameter Name='e' Direction='In' NumDims='2' DimSizes='3,4' />"
              "<Parameter Name='*f' Direction='In' NumDims='1' DimSizes='3' />");
}

TEST_F(TraceTest, NextSessionContinuesAFileWhateverBytesItHolds) {
    std::string bytes;
    // Takes in the zero byte, control characters and bytes that are not valid UTF-8 alone. If they
    // reached the file unchanged, the next session could not parse it and continue.
    for (int i = 0; i < 256; ++i) bytes += static_cast<char>(i);
    const auto record = [&](std::string_view method) {
        ASSERT_EQ(tracer.OpenTraceFile(), S_OK);
        // Still open when the file is closed below, because it is destroyed only at the end of the
        // lambda. Closing therefore has to complete the element.
        const CMethodTrace call(tracer, "I", method,
                                [&] { return TraceParamRecords{TraceParamIn("reply", bytes)}; });
        tracer.CloseTraceFile();
    };
    record("First");
    record("Second");
    record("Third");
    const std::string file = File();
    for (const char* const method : {"First", "Second", "Third"}) {
        const size_t at = file.find(std::string("<Method Name='") + method);
        ASSERT_NE(at, file.npos);
        // ExecutionTime has to come before the end of the call's own start tag. If it were missing
        // there, find would return a later position or npos, and the comparison would fail.
        EXPECT_LT(file.find("ExecutionTime", at), file.find('>', at))
            << "the call that closes the file ends in it";
    }
}

TEST_F(TraceTest, AFileThatIsNoXmlIsRefusedAndKept) {
    std::ofstream("notes.txt") << "do not lose me";
    // A name that has its extension is used as it is, so the tracer meets the existing text file.
    tracer.TraceName = "notes.txt";
    EXPECT_EQ(tracer.OpenTraceFile(), E_FAIL);
    EXPECT_FALSE(tracer.IsTracing());
    EXPECT_EQ(File("notes.txt"), "do not lose me");
}

TEST_F(TraceTest, SavesAfterWholeMinutes) {
    ASSERT_EQ(tracer.OpenTraceFile(), S_OK);
    // Moves the clock, records one call and tells whether the file changed. A save always shows,
    // since it adds at least that call.
    const auto savedAfter = [&](int64_t seconds) {
        tracer.now += seconds;
        const std::string before = File();
        { const CMethodTrace call(tracer, "I", "M", NoParameters); }
        return File() != before;
    };
    // The interval is left as the tracer has it. After 59 seconds nothing is saved, one more makes
    // 60 and saves, and the count starts again from that save, so the next 59 are too few.
    EXPECT_FALSE(savedAfter(59));
    EXPECT_TRUE(savedAfter(1));
    EXPECT_FALSE(savedAfter(59));
    EXPECT_TRUE(savedAfter(3600));
    tracer.TraceSaveInterval = 0;
    EXPECT_TRUE(savedAfter(0));
}

TEST_F(TraceTest, StopsForGoodWhenTheFileIsFull) {
    // With a limit of 0 the first save already fills the file, so "Last" is written and nothing
    // after it.
    tracer.TraceSizeMax = 0;
    tracer.TraceSaveInterval = 0;
    ASSERT_EQ(tracer.OpenTraceFile(), S_OK);
    { const CMethodTrace call(tracer, "I", "Last", NoParameters); }
    const std::string full = File();
    // Reports success although tracing stays off: a full file is no error to the caller, but
    // switching on does not revive the session.
    EXPECT_EQ(tracer.SetTracerState(true), S_OK);
    EXPECT_FALSE(tracer.IsTracing());
    EXPECT_FALSE(tracer.GetCurrentTraceElement()) << "personalities would go on";
    { const CMethodTrace call(tracer, "I", "Late", NoParameters); }
    // Closing must not add the late call either.
    tracer.CloseTraceFile();
    EXPECT_EQ(File(), full);

    EXPECT_EQ(tracer.OpenTraceFile(), S_OK);
    EXPECT_TRUE(tracer.IsTracing()) << "the next session starts anew";
}

TEST_F(TraceTest, SwitchesOffAndOnInTheSameFile) {
    // With tracing off, opening succeeds but does not start to record.
    tracer.SetTraceState(false);
    EXPECT_EQ(tracer.OpenTraceFile(), S_OK);
    EXPECT_FALSE(tracer.IsTracing());
    const auto call = [&](std::string_view method) {
        const CMethodTrace trace(tracer, "I", method, NoParameters);
    };

    // Switching on starts the file, and switching on again below continues it, so "Three" follows
    // "One" under the same root element.
    EXPECT_EQ(tracer.SetTracerState(true), S_OK);
    call("One");
    tracer.SetTracerState(false);
    call("Two");
    tracer.SetTracerState(true);
    call("Three");
    tracer.CloseTraceFile();
    EXPECT_EQ(
        Without({"Interface", "StartTime", "EndTime", "ExecutionTime"}, File()),
        "<?xml version='1.0'?><TraceRecords><Method Name='One' /><Method Name='Three' /></TraceRecords>");
}

TEST_F(TraceTest, NamesFileAndStylesheet) {
    // The blank and the ampersand have to arrive as %20 and %26 in the link. A bare ampersand
    // would also break the XML.
    const fs::path sheet = home.Path() / "IVI & more/Components/Stellwand/trace.xslt";
    fs::create_directories(sheet.parent_path());
    std::ofstream(sheet) << "<x/>";
    ChangeRegistry([&](Registry& registry) {
        registry.SetValue(R"(HKEY_LOCAL_MACHINE\SOFTWARE\IVI)", "IviStandardRootDir",
                          (home.Path() / "IVI & more").native());
    });
    // Without a name the tracer makes one from "Mervon" and the clock's date and time.
    tracer.TraceName.clear();
    ASSERT_EQ(tracer.OpenTraceFile(), S_OK);
    EXPECT_EQ(File("Mervon_2001-09-09_01-46-40.xml"),
              "<?xml version='1.0'?><?xml-stylesheet type='text/xsl' href='file://" + home.Path().native() +
                  "/IVI%20%26%20more/Components/Stellwand/trace.xslt'?><TraceRecords />");
}

TEST_F(TraceTest, DriversThatStartInTheSameSecondHaveAFileEach) {
    // These have no TraceName and the same clock, so all eight want the same file name.
    Tracer tracers[8];
    std::latch ready(std::size(tracers));
    {
        // The threads are joined at the closing brace, so the files are complete before they are
        // read.
        std::vector<std::jthread> threads;
        for (Tracer& own : tracers)
            threads.emplace_back([&] {
                // Holds each thread until all eight are there, to make them compete for the name.
                ready.arrive_and_wait();
                // Opens the file by itself; OpenTraceFile is not called here.
                EXPECT_EQ(own.SetTracerState(true), S_OK);
                { const CMethodTrace call(own, "I", "Call" + std::to_string(&own - tracers), NoParameters); }
                own.CloseTraceFile();
            });
    }
    std::string all = File("Mervon_2001-09-09_01-46-40.xml");
    // The first file has no number, and the others run from _2 to _8. Which driver gets which is
    // left open, so the texts are joined and searched for each call.
    for (size_t i = 2; i <= std::size(tracers); ++i)
        all += File("Mervon_2001-09-09_01-46-40_" + std::to_string(i) + ".xml");
    for (size_t i = 0; i < std::size(tracers); ++i)
        EXPECT_NE(all.find("Call" + std::to_string(i)), all.npos) << all;
}

TEST_F(TraceTest, ACallKeepsItsErrorObjectWhenTheTraceCannotBeSaved) {
    tracer.TraceSaveInterval = 0;
    fs::create_directory("logs");
    tracer.TraceName = "logs/run";
    ASSERT_EQ(tracer.OpenTraceFile(), S_OK);
    // The session is open, but its directory is gone, so the save at the end of the call fails.
    fs::remove_all("logs");
    {
        const CMethodTrace call(tracer, "I", "M", NoParameters);
        // Sets the error object just before the trace ends. The failing save comes after it on the
        // same thread and must not replace it.
        Fail(E_FAIL, "the call's own");
    }
    ComPtr<IErrorInfo> error;
    Bstr description;
    ASSERT_EQ(GetErrorInfo(0, error.Out()), S_OK);
    error->GetDescription(description.Out());
    EXPECT_EQ(description.Utf8(), "the call's own");
}

/// The way from a personality to its host, without the calls by name.
class HostCallbacks final : public PersonalityHostCallbacks {
public:
    explicit HostCallbacks(CTracer& host) : host_(host) {}
    ComPtr<IXMLDOMElement> GetCurrentTraceElement() override { return host_.GetCurrentTraceElement(); }
    void SetCurrentTraceElement(IXMLDOMElement* element) override { host_.SetCurrentTraceElement(element); }
    HRESULT CommitTraceData() override { return host_.CommitTraceData(); }

private:
    // Not owned; the host has to outlive this object.
    CTracer& host_;
};

TEST_F(TraceTest, ThreadsOfHostAndPersonalityNestTheirOwnCalls) {
    ASSERT_EQ(tracer.OpenTraceFile(), S_OK);
    tracer.TraceSaveInterval = 0;
    HostCallbacks callbacks(tracer);
    CTraceUser user(callbacks);
    auto values = tracer.GetValues();
    VARIANT raw[7];
    // Plain copies that own nothing, so values has to live until SetValues has read them.
    for (size_t i = 0; i < 7; ++i) raw[i] = values[i].Get();
    user.SetValues(raw);

    // Inner is destroyed before outer, so each turn should give one Inner within one Outer.
    const auto work = [](CTracer& first, CTracer& second, std::string_view name) {
        for (int i = 0; i < 20; ++i) {
            const CMethodTrace outer(first, name, "Outer", NoParameters);
            const CMethodTrace inner(second, name, "Inner", NoParameters);
        }
    };
    // On this thread the outer call goes through the host's tracer and the inner one through the
    // personality's, so nesting has to work across the two. std::ref is needed because std::thread
    // copies its arguments.
    std::thread host(work, std::ref<CTracer>(tracer), std::ref<CTracer>(user), "Host");
    work(user, user, "Personality");
    host.join();
    tracer.CloseTraceFile();

    // Times are dropped so that the nested pair can be searched for as one fixed text.
    const std::string file = Without({"StartTime", "EndTime", "ExecutionTime"}, File());
    const auto count = [&](const std::string& name) {
        const std::string nested = "<Method Name='Outer' Interface='" + name +
                                   "'><Method Name='Inner' Interface='" + name + "' /></Method>";
        int found = 0;
        // Finds only pairs with nothing between them. A call of the other thread that slipped into
        // an element would lower the count below 20.
        for (size_t at = 0; (at = file.find(nested, at)) != file.npos; at += nested.size()) ++found;
        return found;
    };
    EXPECT_EQ(count("Host"), 20);
    EXPECT_EQ(count("Personality"), 20);
}

}  // namespace
}  // namespace mervon
