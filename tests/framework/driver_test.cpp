/*
 * Runs the driver's root object against a scripted analyzer and a home folder of its own, covering
 * sessions, options, flags, cache, error reports and utility calls. Initialize merges the resource
 * name, the configuration store in the home folder and the option string; the tests then read the
 * outcome back through getters, through the messages the analyzer received and through the error
 * text. A session has to be open before Close or a second Initialize behaves as expected, so most
 * fixture tests begin with Initialize. Those that need no connection pass Simulate=true, and a few
 * at the level of the cache, the contexts and the error reporter open no session.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "framework/driver/configuration.h"
#include "framework/driver/option_string.h"
#include "framework/trace/tracer.h"
#include "mervon/error.h"
#include "tests/analyzer/analyzer.h"
#include "tests/framework/test_driver.h"
#include "tests/fresh_home.h"

namespace {

/// What a client learns of a failed call: "80047060 Mervon: Unknown resource."
std::string Failure(HRESULT hr) {
    // The call stands in the argument, so it has finished by the time its text is taken. Eight
    // digits keep the leading 8 that marks a failure.
    return HexText(static_cast<uint32_t>(hr), 8) + " " + TakeErrorText();
}

// The driver is declared last and so is destroyed first, while the analyzer it may be connected to
// and the folder it may write a trace to still exist.
class DriverTest : public testing::Test {
protected:
    // Replaces the whole store, so a second call in a test leaves nothing of the first. The
    // temporary stream closes at the end of the statement, which puts the file on disk before
    // Initialize looks for it.
    void WriteStore(std::string_view elements) {
        std::ofstream(home.Path() / "IviConfigurationStore.xml")
            << "<?xml version=\"1.0\"?>\n<IviConfigurationStore>" << elements << "</IviConfigurationStore>";
    }

    // The two overloads are told apart by the getter's parameter type, so a test names just the
    // member and gets back a string or a bool.
    std::string Get(HRESULT (IIviDriverImpl::*get)(BSTR*)) {
        Bstr text;
        EXPECT_EQ((driver.Get()->*get)(text.Out()), S_OK);
        return text.Utf8();
    }
    bool Get(HRESULT (IIviDriverImpl::*get)(VARIANT_BOOL*)) {
        // Starts at 5 so that a getter that writes nothing cannot pass for one that answered
        // false.
        VARIANT_BOOL on = 5;
        EXPECT_EQ((driver.Get()->*get)(&on), S_OK);
        return on != VARIANT_FALSE;
    }

    FreshHome home;
    Analyzer analyzer;
    const ComPtr<TestDriver> driver = TestDriver::Create();
};

// ---- Cache

TEST(Cache, ComparesRealNumbersToFourteenPlacesAndAllElseExactly) {
    // The allowance is absolute and lies between 1e-15 and about 1e-14, which is why 1e-15 equals
    // zero but 1.00000000000001 differs from 1. Infinity has to match itself although the
    // difference of two infinities is NaN. A cached NaN matches nothing, so it cannot stand in for
    // a wanted value.
    const std::tuple<CCacheEntry::Value, CCacheEntry::Value, bool> cases[] = {
        {0.1 + 0.2, 0.3, true},
        {1.00000000000001, 1.0, false},
        {-0.999999999999999, -1.0, true},
        {1e-15, 0.0, true},
        {1e300, 2e300, false},
        {INFINITY, INFINITY, true},
        {NAN, NAN, false},
        {7, 7, true},
        {7, 8, false},
        {u"SA", u"SA", true},
        {u"SA", u"sa", false},
    };
    for (const auto& [cached, wanted, same] : cases)
        EXPECT_EQ(CCacheEntry::Compare(cached, wanted), same) << testing::PrintToString(cached);
}

// ---- Option string

TEST(OptionString, IsCutIntoPairsAndAppliedInItsOwnOrder) {
    // Text without an equals sign gives no pair, and a second equals sign ends the value: a=b=c
    // gives b. Blanks around a name or value go, those inside stay. Names differ by case here, and
    // a repeated name keeps its last value, so a=1,A=2,a=3 leaves a=3 and A=2. The order of
    // application is not that of the text: r=2 comes before a=1.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""},
        {"Cache", ""},
        {" a = x y , b=2", "a=x y;b=2;"},
        {"a=b=c", "a=b;"},
        {"a==b=c,,=", "b=c;"},
        {"a=1,A=2,a=3", "a=3;A=2;"},
        {" =1", "=1;"},
        {"a=1,r=2,b=3", "r=2;a=1;b=3;"},
    };
    for (const auto& [text, expected] : cases) {
        // Joined into one string so that a wrong order fails the comparison as well as a wrong
        // pair.
        std::string applied;
        for (const mervon::Option& option : mervon::ParseOptionString(text))
            applied += option.name + "=" + option.value + ";";
        EXPECT_EQ(applied, expected) << text;
    }
}

TEST_F(DriverTest, OptionsBeforeDriverSetupAreFlagsAndThoseAfterBelongToIt) {
    // Simulation lets the resource "nowhere" pass, and TraceSizeMax=abc, which is no number, does
    // not fail the call either.
    ASSERT_EQ(driver->Initialize("nowhere",
                                 "SIMULATE = vi_true, RangeCheck=0, Foo= Bar ,"
                                 "DriverSetup= Model=K2307T, Cache=false, TraceSizeMax=abc"),
              S_OK);
    EXPECT_TRUE(Get(&IIviDriverImpl::get_Simulate));
    EXPECT_FALSE(Get(&IIviDriverImpl::get_RangeCheck));
    // The Cache=false of the option string stands behind DriverSetup=, so it leaves the driver's
    // flag on and is found by GetDriverSetupValue instead.
    EXPECT_TRUE(Get(&IIviDriverImpl::get_Cache));
    // Option names are found whatever their case, and the blanks around Bar are gone.
    EXPECT_EQ(driver->GetOptionValue("FOO"), "Bar");
    EXPECT_EQ(driver->GetDriverSetupValue("cache"), "false");
    EXPECT_EQ(Get(&IIviDriverImpl::get_InstrumentModel), "K2307T");
    // The setup is handed back as it was written, with the blank that follows the equals sign.
    EXPECT_EQ(Get(&IIviDriverImpl::get_DriverSetup), " Model=K2307T, Cache=false, TraceSizeMax=abc");
}

TEST_F(DriverTest, DriverSetupTellsTheTracerItsSettings) {
    // The setup itself contains equals signs, yet just the first one after DriverSetup separates
    // name from value. The names of its settings are matched without regard to case, as
    // tracesizemax shows.
    ASSERT_EQ(driver->Initialize("",
                                 "Simulate=true, DriverSetup=TraceArray=VI_TRUE, TraceArraySizeMax=3, "
                                 "tracesizemax=5000, TraceSaveInterval=7"),
              S_OK);
    const CTracer& tracer = driver->Tracer();
    EXPECT_TRUE(tracer.TraceArray);
    EXPECT_EQ(tracer.TraceArraySizeMax, 3);
    EXPECT_EQ(tracer.TraceSizeMax, 5000);
    EXPECT_EQ(tracer.TraceSaveInterval, 7);
}

// ---- Initialize and Close

TEST_F(DriverTest, KnowsItsProgramBeforeASessionAndItsModelDuringOne) {
    // Without a session the host program is known and the model is empty; during one it is the
    // other way round.
    EXPECT_EQ(driver->GetHostProgramName(), "driver_test");
    EXPECT_EQ(driver->GetInstrumentModel(), "");
    ASSERT_EQ(driver->Initialize("", "Simulate=true, DriverSetup=Model=R5372W"), S_OK);
    EXPECT_EQ(driver->GetHostProgramName(), "");
    EXPECT_EQ(driver->GetInstrumentModel(), "R5372W");
    EXPECT_TRUE(driver->IsCurrentModelInFamily(HVK));
    EXPECT_FALSE(driver->IsCurrentModelInFamily(TRB));
    EXPECT_EQ(driver->MakePersonalityActive(), S_OK) << "a host has nobody to ask";

    ASSERT_EQ(driver->Close(), S_OK);
    // Close forgets the model, so the family test that was true a moment ago is now false.
    EXPECT_EQ(driver->GetInstrumentModel(), "");
    EXPECT_FALSE(driver->IsCurrentModelInFamily(HVK));
}

TEST_F(DriverTest, OpensAnAddressAndAsksTheInstrumentWhoItIs) {
    // Blanks and the carriage return are cut from each field. The empty field between the two
    // commas must not shift the others, or the firmware revision would come out as MY123.
    analyzer.Answer("*IDN?", " Tarvik Technologies , K2307T,,MY123 , A.01.02\r");
    ASSERT_EQ(driver->Initialize(analyzer.Resource(), "DriverSetup=Model=K2359T", true, true), S_OK);
    // The identification comes before the reset. *RST and *OPC? travel as one message, and the
    // reply to *OPC? tells that the reset is done.
    EXPECT_EQ(analyzer.TakeReceived(), (Messages{"*IDN?", "*RST;*OPC?"}));

    EXPECT_TRUE(Get(&IIviDriverImpl::get_Initialized));
    EXPECT_EQ(Get(&IIviDriverImpl::get_IoResourceDescriptor), analyzer.Resource());
    EXPECT_EQ(Get(&IIviDriverImpl::get_LogicalName), "");
    EXPECT_EQ(Get(&IIviDriverImpl::get_InstrumentManufacturer), "Tarvik Technologies");
    // The model that the instrument reports wins over the Model=K2359T of the setup.
    EXPECT_EQ(Get(&IIviDriverImpl::get_InstrumentModel), "K2307T");
    EXPECT_EQ(Get(&IIviDriverImpl::get_InstrumentFirmwareRevision), "A.01.02");
    EXPECT_EQ(Get(&IIviDriverImpl::get_SupportedInstrumentModels), "K2359T,K2307T,R5372W");

    // The refusal leaves the running session as it was, which is why the Close that follows still
    // succeeds.
    EXPECT_EQ(Failure(driver->Initialize(analyzer.Resource())),
              "80047061 Mervon: The driver is already initialized.");
    EXPECT_EQ(driver->Close(), S_OK);
    EXPECT_FALSE(Get(&IIviDriverImpl::get_Initialized));
    EXPECT_EQ(Failure(driver->Close()),
              "8004701D Mervon: A connection to the instrument has not been established.");

    // The same object can open a new session. Even without the ID query it asks *IDN?, because it
    // needs the model, but it sends no reset. The single message also shows that the getters, the
    // refused Initialize and both calls of Close sent nothing.
    ASSERT_EQ(driver->Initialize(analyzer.Resource()), S_OK);
    EXPECT_EQ(analyzer.TakeReceived(), Messages{"*IDN?"});
}

TEST_F(DriverTest, SimulatesTheDefaultModelWithoutAConnection) {
    // Address, ID query and reset are all given, so the empty list of messages at the end shows
    // that simulation holds every one of them back.
    ASSERT_EQ(driver->Initialize(analyzer.Resource(), "Simulate=1", true, true), S_OK);
    EXPECT_EQ(Get(&IIviDriverImpl::get_InstrumentManufacturer), "Tarvik Technologies");
    EXPECT_EQ(Get(&IIviDriverImpl::get_InstrumentModel), "K2359T");
    EXPECT_EQ(Get(&IIviDriverImpl::get_InstrumentFirmwareRevision), "Sim1.2.20.0");
    EXPECT_EQ(driver->Disable(), S_OK);
    EXPECT_EQ(driver->put_QueryInstrumentStatus(VARIANT_TRUE), S_OK);

    int32_t code = 5;
    Bstr message("before");
    // Detach gives up ownership, so the test itself has to free whatever text holds after the last
    // call.
    BSTR text = message.Detach();
    EXPECT_EQ(driver->ErrorQuery(&code, &text), S_OK);
    EXPECT_EQ(code, 0);
    EXPECT_EQ(Utf8(text), "No error.");
    EXPECT_EQ(driver->SelfTest(&code, &text), S_OK);
    EXPECT_EQ(Utf8(text), "Selftest passed");
    SysFreeString(text);
    EXPECT_EQ(analyzer.Received(), Messages{});
}

TEST_F(DriverTest, TakesItsSettingsFromTheConfigurationStoreBelowTheOptionString) {
    // The logical name leads to the session, the session to the hardware asset and the asset to
    // the address. Room stands in two places, as 12 in the setup and as 12b among the initial
    // settings, so the test can tell which one each getter reads.
    WriteStore(R"(
        <HardwareAsset Name="Bench" IOResourceDescriptor=")" +
               analyzer.Resource() + R"("/>
        <DriverSession Name="BenchSession" HardwareAsset="Bench" Cache="false" RangeCheck="false"
                       DriverSetup="Model=K2307T, Room=12">
            <VirtualName Name="Trace" MapTo="IviTrace">
                <Range Min="1" Max="2" StartingPhysicalIndex="5"/>
            </VirtualName>
            <Structure Name="Configurable Initial Settings">
                <String Name=" Answer " Value="1"/>
                <Integer Name="Count" Value="42"/>
                <Real Name="Level" Value="-2.5"/>
                <String Name="Room" Value="12b"/>
                <Structure Name="Nested"/>
            </Structure>
        </DriverSession>
        <LogicalName Name="Analyzer" Session="BenchSession"/>)");
    ASSERT_EQ(driver->Initialize("Analyzer", "Cache=true"), S_OK) << TakeErrorText();
    EXPECT_EQ(analyzer.TakeReceived(), Messages{"*IDN?"});

    EXPECT_EQ(Get(&IIviDriverImpl::get_LogicalName), "Analyzer");
    EXPECT_EQ(Get(&IIviDriverImpl::get_IoResourceDescriptor), analyzer.Resource());
    // The option string's Cache=true beats the false of the session, while RangeCheck, which the
    // option string leaves out, keeps the session's false.
    EXPECT_TRUE(Get(&IIviDriverImpl::get_Cache));
    EXPECT_FALSE(Get(&IIviDriverImpl::get_RangeCheck));
    EXPECT_EQ(driver->GetDriverSetupValue("room"), "12");

    // The range maps Trace1 and Trace2 to physical indexes from 5 on: Trace2 is 5 + (2 - 1) = 6. A
    // name without a number takes the bare physical name, and Trace3 lies beyond Max and comes
    // back unchanged. The way back is the reverse: index 5 is 1 + (5 - 5), so Trace1.
    EXPECT_EQ(driver->GetPhysicalName("TRACE2"), "IviTrace6");
    EXPECT_EQ(driver->GetPhysicalName("trace"), "IviTrace");
    EXPECT_EQ(driver->GetPhysicalName("Trace3"), "Trace3");
    EXPECT_EQ(driver->GetVirtualName("ivitrace5"), "Trace1");

    bool answer = false;
    int32_t count = 0;
    std::string text;
    // A string setting of "1" reads as true, and the blanks around its stored name do not hinder
    // the search.
    EXPECT_TRUE(driver->GetOptionBool("answer", answer));
    EXPECT_TRUE(answer);
    EXPECT_TRUE(driver->GetOptionLong("count", count));
    EXPECT_EQ(count, 42);
    // No conversion to text takes place: an integer setting and a nested structure are both
    // refused as strings.
    EXPECT_FALSE(driver->GetOptionString("count", text));
    EXPECT_FALSE(driver->GetOptionString("nested", text));
    double level = 0;
    EXPECT_TRUE(driver->GetOptionDouble("level", level));
    // The initial setting 12b is not a number as a whole, so the call fails and level keeps the
    // -2.5 of the call before.
    EXPECT_FALSE(driver->GetOptionDouble("room", level));
    EXPECT_EQ(level, -2.5);
}

TEST_F(DriverTest, AnItemsPathHasItsClassAndTheNameThatClientsUse) {
    WriteStore(R"(<DriverSession Name="Session"><VirtualName Name="Door" MapTo="lan0"/></DriverSession>
                  <LogicalName Name="Analyzer" Session="Session"/>
                  <SoftwareModule Name="Mvr"/>)");
    ASSERT_EQ(driver->Initialize("Analyzer", "Simulate=true"), S_OK) << TakeErrorText();
    static constexpr ItemClassRecord events{"MervonEvent", {}, {}};
    // LAN0 differs from the MapTo of Door in case alone and still takes its name. LAN1 has no
    // virtual name and goes by its own.
    for (const char* name : {"LAN0", "LAN1"}) driver->AddItem(events, {name, 0});
    // This reference keeps the item usable after the session in which it was added.
    const ComPtr door = driver->Items(events)[0];

    EXPECT_EQ(driver->GetRepCapPath(), "");
    EXPECT_EQ(door->GetRepCapPath(), "MervonEvent[Door]");
    EXPECT_EQ(driver->Items(events)[1]->GetRepCapPath(), "MervonEvent[LAN1]");

    ASSERT_EQ(driver->Close(), S_OK);
    // The new session has no virtual names, so an item that looked its name up again would now
    // answer with LAN0.
    ASSERT_EQ(driver->Initialize("", "Simulate=true"), S_OK);
    EXPECT_EQ(door->GetRepCapPath(), "MervonEvent[Door]");
}

TEST_F(DriverTest, APlainAddressTakesTheInitialSettingsOfTheDriversModule) {
    // A store without the driver's module is not the same as no store: tests that write none can
    // open this address, but here Initialize fails before it sends a message.
    WriteStore("");
    EXPECT_EQ(Failure(driver->Initialize(analyzer.Resource())),
              "80047000 Mervon: Failure cannot recover.\r\n"
              "Software module could not be loaded from the IVI Configuration Store.");
    EXPECT_EQ(analyzer.Received(), Messages{});

    WriteStore(R"(<SoftwareModule Name="Mvr">
                      <Structure Name="Configurable Initial Settings"><String Name="Model" Value="K2307T"/></Structure>
                  </SoftwareModule>)");
    EXPECT_EQ(driver->Initialize(analyzer.Resource(), "Simulate=true"), S_OK);
    // The Model among the module's settings replaces K2359T, which simulation takes by default.
    EXPECT_EQ(Get(&IIviDriverImpl::get_InstrumentModel), "K2307T");
}

TEST_F(DriverTest, AFaultyStoreExplainsAnUnknownName) {
    // The entry lacks its name. The caller hears first that the resource is unknown and then, on a
    // second line, which file is at fault; the rest of that wording is left open.
    WriteStore("<LogicalName/>");
    const std::string failure = Failure(driver->Initialize("Analyzer"));
    EXPECT_TRUE(failure.starts_with("80047060 Mervon: Unknown resource.\r\n")) << failure;
    EXPECT_NE(failure.find("IviConfigurationStore.xml"), std::string::npos) << failure;
}

TEST_F(DriverTest, AMistypedNameIsToldWhereItWasLookedFor) {
    WriteStore(R"(<SoftwareModule Name="Mvr"/>
                  <HardwareAsset Name="Bench" IOResourceDescriptor="Nowhere"/>
                  <DriverSession Name="Analyzer" HardwareAsset="Bench"/>)");
    const std::string unknown = "80047060 Mervon: Unknown resource.\r\n";
    const std::string form = " does not have the form TCPIP::host::port::SOCKET";
    // The name is neither an address nor in the store, so the text gives both reasons.
    EXPECT_EQ(Failure(driver->Initialize("Analyser")),
              unknown + "\"Analyser\"" + form + "\r\nThe configuration store " +
                  (home.Path() / "IviConfigurationStore.xml").string() +
                  " has no logical name \"Analyser\".");
    // This name does exist, as a driver session that can be opened without a logical name. The
    // text is therefore about the address its asset leads to, and has no word on the store.
    EXPECT_EQ(Failure(driver->Initialize("Analyzer")), unknown + "\"Nowhere\"" + form);
}

TEST_F(DriverTest, AFailedInitializeSaysWhyAndLeavesTheDriverReadyForTheNext) {
    struct Case {
        std::string_view resource, options;
        bool idQuery, reset;
        std::string_view failure;
    };
    const std::string address = analyzer.Resource();
    // An unknown truth value is refused both among the flags and inside DriverSetup. An empty name
    // or value is reported as an invalid parameter of ProcessInitOption, and an unsupported
    // feature adds a second line with the reason.
    const Case cases[] = {
        {"TCPIP::127.0.0.1::1::SOCKET", "", false, false,
         "80047060 Mervon: Unknown resource.\r\n"
         "Cannot connect to 127.0.0.1, port 1: Connection refused"},
        {address, "simulate=Yes", false, false,
         "8004704C Mervon: The Yes value in the option string is unknown."},
        {address, " =true", false, false,
         "80047010 Mervon: Invalid value (0) for method ProcessInitOption, parameter strNameIn."},
        {address, "cache= ", false, false,
         "80047010 Mervon: Invalid value (0) for method ProcessInitOption, parameter strValueIn."},
        {address, "DRIVERSETUP=Trace=maybe", false, false,
         "8004704C Mervon: The maybe value in the option string is unknown."},
        {address, "", true, false, "8004705E Mervon: Instrument ID query failed.\r\nUnrecognized model: X1."},
        {address, "", false, true, "8004705F Mervon: Instrument reset failed."},
        {address, "InterchangeCheck=true", false, false,
         "8004704C Mervon: The true value in the option string is unknown.\r\n"
         "Interchange check is not supported by the driver."},
    };
    // Both answers stay in place for all cases but harm just one each: the model X1 matters when
    // the ID query is wanted, and the hang-up when the reset sends *OPC?.
    analyzer.Answer("*IDN?", "Tarvik Technologies,X1,1,1");
    analyzer.Answer("*OPC?", HangUp());
    for (const Case& one : cases) {
        EXPECT_EQ(Failure(driver->Initialize(one.resource, one.options, one.idQuery, one.reset)),
                  one.failure);
        EXPECT_FALSE(Get(&IIviDriverImpl::get_Initialized));
        // A session left half open would make this call fail as already initialized. It also shows
        // that X1 is accepted when no ID query is asked for, and that InterchangeCheck=false is a
        // valid option.
        EXPECT_EQ(driver->Initialize(address, "InterchangeCheck=false"), S_OK);
        EXPECT_EQ(driver->Close(), S_OK);
    }
    // Goes past TestDriver's own Initialize to hand the base class a null resource, which is
    // refused under the parameter's name.
    EXPECT_EQ(Failure(driver->CDriver::Initialize(nullptr, VARIANT_FALSE, VARIANT_FALSE, nullptr)),
              "80047010 Mervon: Invalid value (0) for method Initialize, parameter bstrResourceDescriptor.");
}

TEST_F(DriverTest, TheReasonOfAFailureOutlivesTheCleanup) {
    const std::filesystem::path folder = home.Path() / "traces";
    std::filesystem::create_directory(folder);
    // The hook runs inside Initialize, when the session is open and the model known, so its
    // failure makes Initialize undo a complete session.
    driver->checkOptions = [&] {
        EXPECT_TRUE(driver->IsInitialized());
        EXPECT_EQ(driver->Model(), "K2359T");
        std::filesystem::remove_all(folder);  // the trace cannot be saved any more
        return driver->Errors().ReportError(mervon::Message::IoGeneral, {"Missing option"});
    };
    // Saving the trace fails during that undoing. The caller must still get the error of the hook
    // and not the later one.
    EXPECT_EQ(Failure(driver->Initialize(analyzer.Resource(),
                                         "DriverSetup=Trace=true, TraceName=" + (folder / "run").string())),
              "80044214 Mervon: IO error: Missing option.");
    EXPECT_FALSE(driver->IsInitialized());
}

TEST_F(DriverTest, EverySessionHasItsOwnTraceFile) {
    const std::string first = home.Path() / "first.xml", second = home.Path() / "second.xml";
    const std::string setup = "Simulate=true, DriverSetup=Trace=true, TraceName=";
    ASSERT_EQ(driver->Initialize("", setup + first), S_OK);
    EXPECT_EQ(driver->Close(), S_OK);
    EXPECT_TRUE(std::filesystem::exists(first));

    // Fails after the trace options were given. The next Initialize names the same file and must
    // find the tracer free to start again.
    EXPECT_LT(driver->Initialize("", "InterchangeCheck=true," + setup + second), 0);
    ASSERT_EQ(driver->Initialize("", "InterchangeCheck=false," + setup + second), S_OK);
    VARIANT_BOOL tracing = VARIANT_FALSE;
    EXPECT_EQ(driver->GetTracerState(&tracing), S_OK);
    EXPECT_EQ(tracing, VARIANT_TRUE);
}

TEST_F(DriverTest, TheTraceShowsTheResetOfInitialize) {
    const std::string file = home.Path() / "run.xml";
    ASSERT_EQ(
        driver->Initialize(analyzer.Resource(), "DriverSetup=Trace=true, TraceName=" + file, false, true),
        S_OK);
    // Close comes before the reading because it completes the trace file.
    EXPECT_EQ(driver->Close(), S_OK);
    std::stringstream trace;
    trace << std::ifstream(file).rdbuf();
    // Initialize performs its reset as a traced call of its own, so the name of the interface it
    // belongs to has to appear.
    EXPECT_NE(trace.str().find("IIviDriverUtility"), std::string::npos) << trace.str();
}

// ---- Flags

TEST_F(DriverTest, FlagsReturnToWhatInitializeFound) {
    // RecordCoercions is set here so that a return to the values of Initialize can be told from a
    // return to the built-in ones.
    ASSERT_EQ(driver->Initialize(analyzer.Resource(), "RecordCoercions=true"), S_OK);
    driver->put_RangeCheck(VARIANT_FALSE);
    driver->put_RecordCoercions(VARIANT_FALSE);
    // With a connection behind it the session can enter simulation and leave it again.
    driver->put_Simulate(VARIANT_TRUE);
    driver->put_Simulate(VARIANT_FALSE);
    analyzer.TakeReceived();
    EXPECT_EQ(driver->put_QueryInstrumentStatus(VARIANT_TRUE), S_OK);
    // Turning the status query on clears the instrument's old status first, so that earlier errors
    // are not blamed on later calls.
    EXPECT_EQ(analyzer.TakeReceived(), (Messages{"*CLS", "*ESR?"}));

    EXPECT_EQ(driver->ResetWithDefaults(), S_OK);
    EXPECT_TRUE(Get(&IIviDriverImpl::get_RangeCheck));
    EXPECT_TRUE(Get(&IIviDriverImpl::get_RecordCoercions));
    EXPECT_FALSE(Get(&IIviDriverImpl::get_QueryInstrumentStatus));
    // The *ESR? after the reset shows the order: the reset still runs under the flag that the
    // client had set, and the flags go back afterwards.
    EXPECT_EQ(analyzer.TakeReceived(), (Messages{"*RST;*OPC?", "*ESR?"}));
}

TEST_F(DriverTest, RefusesWhatItCannotBeSetTo) {
    ASSERT_EQ(driver->Initialize("", "Simulate=true"), S_OK);
    // A session that began in simulation has no connection to fall back on, so the flag stays on.
    EXPECT_EQ(Failure(driver->put_Simulate(VARIANT_FALSE)),
              "80047062 Mervon: The simulation state cannot be changed.");
    EXPECT_TRUE(Get(&IIviDriverImpl::get_Simulate));
    EXPECT_EQ(
        Failure(driver->put_InterchangeCheck(VARIANT_TRUE)),
        "80047013 Mervon: Does not support this class-compliant feature:  (enumeration) value "
        "VARIANT_TRUE passed as the value for parameter bInterchangeCheck in method put_InterchangeCheck.");
    // Asking for the state that already holds is no error, though the opposite value is
    // unsupported.
    EXPECT_EQ(driver->put_InterchangeCheck(VARIANT_FALSE), S_OK);
    EXPECT_FALSE(Get(&IIviDriverImpl::get_InterchangeCheck));
}

TEST_F(DriverTest, NamesTheInherentMembersThatItLacks) {
    ASSERT_EQ(driver->Initialize("", "Simulate=true"), S_OK);
    const std::string lacks = " Mervon: Does not support this class-compliant feature: ";
    const std::string method = "80047011" + lacks + "method ";
    EXPECT_EQ(Failure(driver->LockObject()), method + "LockObject");
    EXPECT_EQ(Failure(driver->UnlockObject()), method + "UnlockObject");
    EXPECT_EQ(Failure(driver->ClearInterchangeWarnings()), method + "ClearInterchangeWarnings");
    EXPECT_EQ(Failure(driver->AttachToExistingCSession(1)), method + "AttachToExistingCSession");
    // Starts at 1 to show that the getter clears its result even though it fails. A property has
    // its own code, 80047012, next to 80047011 for methods.
    int32_t handle = 1;
    EXPECT_EQ(Failure(driver->get_NativeCHandle(&handle)),
              "80047012" + lacks + "property get_NativeCHandle.");
    EXPECT_EQ(handle, 0);
}

TEST_F(DriverTest, InvalidatesCachedValuesWhenTheyMayHaveChanged) {
    ASSERT_EQ(driver->Initialize("", "Simulate=true"), S_OK);
    // The reference is used through all rounds, so the changes must mark the entry invalid and not
    // remove it from the cache.
    mervon::CCacheEntry& entry = driver->Cache().GetOrCreateCacheEntry("IMervonSystem.Date");
    const std::function<HRESULT()> changes[] = {[&] { return driver->Reset(); },
                                                [&] { return driver->InvalidateAllAttributes(); },
                                                [&] { return driver->put_Cache(VARIANT_FALSE); }};
    for (const auto& change : changes) {
        entry.SetValue(int32_t{5});
        // The round before may have switched the cache off. Switching it on must keep the value
        // just set, otherwise the next check would fail before the change is made.
        EXPECT_EQ(driver->put_Cache(VARIANT_TRUE), S_OK);
        EXPECT_TRUE(entry.IsValid());
        EXPECT_EQ(change(), S_OK);
        EXPECT_FALSE(entry.IsValid());
    }
}

TEST_F(DriverTest, ACachedValueCanBeForgottenAlone) {
    // The cache works without a session, so no Initialize is needed.
    CCacheEntry& date = driver->Cache().GetOrCreateCacheEntry("IMervonSystem.Date");
    CCacheEntry& time = driver->Cache().GetOrCreateCacheEntry("IMervonSystem.Time");
    date.SetValue(1);
    time.SetValue(2);
    date.Invalidate();
    // A forgotten entry gives a null pointer, so the old 1 cannot be read by mistake.
    EXPECT_EQ(date.GetValue<int32_t>(), nullptr);
    EXPECT_TRUE(time.IsValid());
}

// ---- Calls and their errors

TEST_F(DriverTest, KnowsTheInnermostOfItsOwnCallsOnThisThread) {
    const auto current = [&] { return driver->Context().GetCurrentContext(); };
    EXPECT_EQ(current(), nullptr);
    // The scope makes this the current call for as long as it lives, so the order of the blocks
    // below is the order of nesting.
    const CallContextScope outer(*driver.Get(), "Initialize", "IIviDriver", "Mervon");
    {
        const CallContextScope inner(*driver.Get(), "Reset", "IIviDriverUtility", "Mervon");
        // The call on the other driver is the newest on this thread, but each driver must find its
        // own, hence inner and not foreign.
        const auto other = TestDriver::Create();
        const CallContextScope foreign(*other.Get(), "Close", "IIviDriver", "Mervon");
        EXPECT_EQ(current(), &inner);
        // Contexts belong to a thread: the same driver has no current call on another one.
        std::thread([&] { EXPECT_EQ(current(), nullptr); }).join();
    }
    // The end of the inner scope brings back the call around it.
    EXPECT_EQ(current(), &outer);
}

TEST_F(DriverTest, ReportsARealNumberWithFifteenDigits) {
    // Fifteen significant digits leave five after the point, as ten stand before it.
    EXPECT_EQ(Failure(driver->Errors().ReportInvalidValueError("put_Span", "val", 1e10 / 3)),
              "80047010 Mervon: Invalid value (3333333333.33333) for method put_Span, parameter val.");
}

TEST_F(DriverTest, AMessageThatItsTableLacksIsAnInternalError) {
    EXPECT_EQ(MapErrorCodeToMessageId(Message::ModelNotSupported), 6u);
    EXPECT_EQ(MapErrorCodeToMessageId(Message::NotInitialized), 27u);
    EXPECT_EQ(MapErrorCodeToMessageId(OwnMessage(0)), 0u);
    // Number 0 has no text of its own, so the report turns into a general exception code with the
    // words of an internal error.
    const std::string failure = Failure(driver->Errors().ReportError(OwnMessage(0)));
    EXPECT_TRUE(failure.starts_with("80020009 Internal Error: ")) << failure;
}

// ---- Utility operations

TEST_F(DriverTest, ErrorQueryReadsOneEntryOfTheInstrumentsQueue) {
    struct Case {
        const char* reply;
        HRESULT result;
        int32_t code;
        std::string_view message;
    };
    constexpr HRESULT unexpected = HResult(0x80047059);
    // The code is read as a number, so -1.13E+02 is -113. Within the text a doubled quote stands
    // for one, commas and semicolons are plain characters, and a missing closing quote is
    // tolerated. An empty text, a blank before the quote or no text at all is an error that still
    // hands over the code; a reply that is no number gives 0.
    const Case cases[] = {
        {"-113,\"Undefined header\"", S_OK, -113, "Undefined header"},
        {"+0,\"No error\"", S_OK, 0, "No error"},
        {"-221,\"Can't do; \"\"A\"\" is off\"", S_OK, -221, "Can't do; \"A\" is off"},
        {"-1.13E+02,\"Header, or more\"", S_OK, -113, "Header, or more"},
        {"-350,\"Queue", S_OK, -350, "Queue"},
        {"7,\"\"", unexpected, 7, ""},
        {"7, \"A\"", unexpected, 7, ""},
        {"7", unexpected, 7, ""},
        {"nonsense", unexpected, 0, ""},
    };
    // The status query is on, yet each round below expects SYST:ERR? alone: reading the error
    // queue does not poll the status.
    ASSERT_EQ(driver->Initialize(analyzer.Resource(), "QueryInstrStatus=true"), S_OK);
    analyzer.TakeReceived();
    for (const Case& one : cases) {
        analyzer.Answer("SYST:ERR?", one.reply);
        // Starts at 99 so that the zero expected for an unreadable reply has to be written by the
        // call.
        int32_t code = 99;
        Bstr message;
        EXPECT_EQ(driver->ErrorQuery(&code, message.Out()), one.result) << one.reply;
        EXPECT_EQ(code, one.code) << one.reply;
        EXPECT_EQ(message.Utf8(), one.message);
        EXPECT_EQ(analyzer.TakeReceived(), Messages{"SYST:ERR?"});
    }
}

TEST_F(DriverTest, SelfTestNeedsANumberToPass) {
    ASSERT_EQ(driver->Initialize(analyzer.Resource()), S_OK);
    // A reply that is no number, or one beyond 32 bits, is an error and not a result. 4294967296
    // is the case to watch: its low 32 bits are zero, so cutting it down would turn it into a
    // passed test.
    const std::tuple<const char*, HRESULT, int32_t, std::string_view> cases[] = {
        {"0", S_OK, 0, "Selftest passed"},          {"100000", S_OK, 100000, "Selftest failed"},
        {"0.1E+01", S_OK, 1, "Selftest failed"},    {"+0.000E+00", S_OK, 0, "Selftest passed"},
        {"1E+30", HResult(0x80047059), 0, ""},      {"busy", HResult(0x80047059), 0, ""},
        {"4294967296", HResult(0x80047059), 0, ""},
    };
    for (const auto& [reply, expected, number, text] : cases) {
        analyzer.Answer("*TST?", reply);
        int32_t result = 99;
        Bstr message;
        EXPECT_EQ(driver->SelfTest(&result, message.Out()), expected) << reply;
        EXPECT_EQ(result, number) << reply;
        EXPECT_EQ(message.Utf8(), text);
    }
}

TEST_F(DriverTest, KeepsTheLatestThousandCoercionRecords) {
    ASSERT_EQ(driver->Initialize("", "Simulate=true"), S_OK);
    // Adds 1001 records, 0 to 1000, so that the oldest has to give way.
    for (int i = 0; i <= 1000; ++i) driver->AddCoercionRecord(std::to_string(i));
    // With recording off the getter hands out nothing, and the records stay: the loop below still
    // finds all of them.
    EXPECT_EQ(Get(&IIviDriverImpl::GetNextCoercionRecord), "");
    driver->put_RecordCoercions(VARIANT_TRUE);
    // Records come out oldest first, beginning with 1 because 0 was pushed out.
    for (int i = 1; i <= 1000; ++i) ASSERT_EQ(Get(&IIviDriverImpl::GetNextCoercionRecord), std::to_string(i));
    // An empty queue answers with an empty text and S_OK, which is how a client knows it has read
    // everything.
    EXPECT_EQ(Get(&IIviDriverImpl::GetNextCoercionRecord), "");
}

}  // namespace
