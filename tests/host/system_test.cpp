/*
 * Runs the system interface against benches of several models and compares the exact traffic, the
 * data handed back and the error texts. Large binary answers go through ByteArray, which plays the
 * caller's array that a call replaces or reads. Some tests open a second, simulated bench to show
 * what still applies when no analyzer is there. bench.Sent joins the commands of a call with line
 * feeds and puts an error text last.
 */
#include <cstring>

#include "mervon/visa.h"
#include "tests/bench.h"

namespace {

/// Holds every byte value, line feeds and signs of other blocks among them.
std::string Megabyte() {
    std::string bytes(1 << 20, '\0');
    // 167 is odd, so each run of 256 bytes holds every value once: 0, 167, 78 and so on. Adding i
    // / 256 shifts each run by one against the run before, so byte 256 is 1 and not 0, and a lost
    // or repeated run shows up. The pattern starts again after 65536 bytes.
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * 167 + i / 256);
    return bytes;
}

/// An array that goes into a call and comes back.
class ByteArray {
public:
    // Starts with contents, so that a call meets an array it has to replace and a leftover "old"
    // is noticed.
    explicit ByteArray(std::string_view bytes = "old") {
        SAFEARRAY* array = SafeArrayCreateVector(VT_UI1, 0, static_cast<uint32_t>(bytes.size()));
        std::memcpy(Elements<char>(array).data(), bytes.data(), bytes.size());
        value_ = Variant(VT_UI1, array);
    }
    SAFEARRAY* Get() const { return value_.Get().parray; }
    // Points at the field inside the variant itself, so an array that the call puts there is what
    // Get and Bytes see afterwards.
    SAFEARRAY** InOut() { return &(&value_)->parray; }
    std::string Bytes() const {
        const auto elements = Elements<char>(Get());
        return {elements.begin(), elements.end()};
    }

private:
    Variant value_;
};

TEST(HostSystem, ScreenImageIsGivenByteByByte) {
    struct Case {
        std::string_view model;
        const char *query, *sent;
    };
    const std::string image = Megabyte();
    // Two models store the image in a file, wait with *OPC?, read it and delete it, each with its
    // own drive and format; the third sends the image directly and needs no file.
    for (
        const Case& c :
        {Case{
             kTrb, "MMEM:DATA? 'D:\\SCREEN.PNG'",
             "MMEM:STOR:SCR 'D:\\SCREEN.PNG'\n*OPC?\nMMEM:DATA? 'D:\\SCREEN.PNG'\nMMEM:DEL 'D:\\SCREEN.PNG'"},
         Case{
             kHvk, "MMEM:DATA? 'C:\\SCREEN.GIF'",
             "MMEM:STOR:SCR 'C:\\SCREEN.GIF'\n*OPC?\nMMEM:DATA? 'C:\\SCREEN.GIF'\nMMEM:DEL 'C:\\SCREEN.GIF'"},
         Case{kZcu, "HCOP:SDUM:DATA? GIF", "HCOP:SDUM:DATA? GIF"}}) {
        Bench bench(c.model);
        const auto system = bench.Host<IMervonSystem>();
        bench.analyzer.Answer(c.query, Block(image));
        ByteArray received;
        EXPECT_EQ(bench.Sent(system->GetScreenImage(received.InOut())), c.sent);
        // Compared with EXPECT_TRUE, because EXPECT_EQ would print a megabyte on failure.
        EXPECT_TRUE(received.Bytes() == image);
        // Checked after the transfer: a call that changes the timeout for it has to put it back.
        EXPECT_EQ(Get(system, &IMervonSystem::get_TimeoutMilliseconds), 50000);
    }
}

TEST(HostSystem, UnreadScreenImageIsDeletedAllTheSame) {
    Bench bench;
    // This answer lacks the # that opens a block, so reading fails after the file has been stored.
    // The delete command must still go out before the error is returned, or the file would stay on
    // the analyzer.
    bench.analyzer.Answer("MMEM:DATA? 'C:\\SCREEN.GIF'", "no block");
    ByteArray received;
    EXPECT_EQ(
        bench.Sent(bench.Host<IMervonSystem>()->GetScreenImage(received.InOut())),
        "MMEM:STOR:SCR 'C:\\SCREEN.GIF'\n*OPC?\nMMEM:DATA? 'C:\\SCREEN.GIF'\nMMEM:DEL 'C:\\SCREEN.GIF'\n"
        "Mervon: IO error: The instrument's answer is not a binary block of definite length.");
    // A failed call leaves null, not the array that was passed in.
    EXPECT_EQ(received.Get(), nullptr);
}

TEST(HostSystem, StateComesBackAsItWasGiven) {
    Bench bench;
    const auto system = bench.Host<IMervonSystem>();
    // The block sits in the middle of the answer and contains line feeds, so reading has to follow
    // its length and cannot stop at the first line feed.
    const std::string state = ":SYST:SET " + Block(Megabyte()).text + ";:DISP:ENAB 1";
    bench.analyzer.Answer("*LRN?", state);
    ByteArray received;
    EXPECT_EQ(bench.Sent(system->GetState(received.InOut())), "*LRN?\n*OPC?");
    EXPECT_TRUE(received.Bytes() == state + "\n");
    // The line feed kept at the end of the state already ends the command; a second one before
    // *OPC? would fail this comparison.
    EXPECT_TRUE(bench.Sent(system->PutState(received.InOut())) == state + "\n*OPC?");
}

TEST(HostSystem, StateOfOneFamilyIsTheBlockAlone) {
    Bench bench(kJwn);
    bench.analyzer.Answer("*LRN?", Block(Megabyte()));
    ByteArray received;
    EXPECT_EQ(bench.Sent(bench.Host<IMervonSystem>()->GetState(received.InOut())), "*LRN?");
    // Here the block's header is stripped and no line feed is added, unlike the state in the test
    // above.
    EXPECT_TRUE(received.Bytes() == Megabyte());
}

TEST(HostSystem, StateRegistersHaveNumbers) {
    Bench live, simulated(kHvk, kSimulated);
    const auto recall = [](Bench& bench, std::string_view identifier) {
        return bench.Sent(bench.Host<IMervonSystem>()->RecallState(Bstr(identifier).Get()));
    };
    EXPECT_EQ(recall(live, "5"), "*RCL 5\n*OPC?");
    EXPECT_EQ(live.Sent(live.Host<IMervonSystem>()->SaveState(Bstr("12").Get())), "*SAV 12\n*OPC?");
    for (Bench* bench : {&live, &simulated})
        for (const std::string identifier : {"12a", "", "-1"})
            EXPECT_EQ(recall(*bench, identifier), "Mervon: Invalid value (" + identifier +
                                                      ") for method RecallState, parameter Identifier.");
    EXPECT_EQ(recall(simulated, "5"), "");
}

TEST(HostSystem, StatusIsAskedForOnceAfterALongOperation) {
    Bench bench;
    EXPECT_EQ(bench.Host<IIviDriverOperation>()->put_QueryInstrumentStatus(VARIANT_TRUE), S_OK);
    // Discards the traffic so far, so that only the calibration's commands are compared.
    bench.analyzer.TakeReceived();
    const auto calibration = bench.Host<IMervonCalibration>();
    EXPECT_EQ(bench.Sent(calibration->Calibrate()), "CAL:ALL\n*OPC?\n*ESR?");
    // This setting waits with *OPC? too, but no *ESR? follows although status queries are on.
    EXPECT_EQ(bench.Sent(calibration->put_Auto(MervonCalibrationAutoOff)), "CAL:AUTO OFF\n*OPC?");
}

TEST(HostSystem, WaitEndsWithItsTime) {
    Bench bench;
    bench.analyzer.Answer("*OPC?", Silence());
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(bench.Sent(bench.Host<IMervonSystem>()->WaitForOperationComplete(0)),
              "*OPC?\nMervon: Maximum time for operation to complete exceeded: WaitForOperationComplete");
    // Even a wait of 0 lasts at least 100 milliseconds, the same floor that the session timeout
    // has.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(100));
}

TEST(HostSystem, SessionHasATimeoutOfAtLeast100Milliseconds) {
    Bench bench;
    const auto system = bench.Host<IMervonSystem>();
    for (const auto& [set, expected] : {std::pair(-1, 100), std::pair(30000, 30000)}) {
        EXPECT_EQ(system->put_TimeoutMilliseconds(set), S_OK);
        EXPECT_EQ(Get(system, &IMervonSystem::get_TimeoutMilliseconds), expected);
    }
}

TEST(HostSystem, GivesTheConnectionItself) {
    Bench bench, simulated(kHvk, kSimulated);
    const auto io = Get(bench.Host<IMervonSystem>(), &IMervonSystem::get_DirectIO);
    EXPECT_EQ(bench.Sent(io->WriteString(Bstr("FREQ 1").Get(), VARIANT_TRUE)), "FREQ 1");
    ComPtr<IFormattedIO488> none;
    // Called directly, since this call is expected to fail and its error text is what matters.
    EXPECT_EQ(simulated.Sent(simulated.Host<IMervonSystem>()->get_DirectIO(none.Out())),
              "Mervon: IO error: Direct I/O not available while Simulating.");
}

TEST(HostSystem, OnlyGpibLocksTheFrontPanel) {
    Bench bench;
    const auto system = bench.Host<IMervonSystem>();
    EXPECT_EQ(
        bench.Sent(system->DisableLocalControls()),
        "Mervon: Does not support this class-compliant feature: method DisableLocalControls, Interface not "
        "supported, GPIB only");
}

TEST(HostSystem, DateAndTimeGoOutAsTheyAreButNeverAsMoreThanOneCommand) {
    Bench bench;
    const auto system = bench.Host<IMervonSystem>();
    // Semicolons and # are harmless inside quotes, a doubled quote stays within its string, and
    // #H7E8 is a hexadecimal number, not a block.
    for (const std::string text :
         {"2024,2,29", R"("2006,03,14")", "'12','0','0'", R"("a;b", 'it''s "', "#15")", "#H7E8,2,29"}) {
        EXPECT_EQ(bench.Sent(system->put_Date(Bstr(text).Get())), "SYST:DATE " + text);
        EXPECT_EQ(bench.Sent(system->put_Time(Bstr(text).Get())), "SYST:TIME " + text);
    }
    // Each of these could end the command or swallow what follows. In "1"" the doubled quote
    // leaves the string open; an unquoted #15 announces a block of five bytes, and #0 one without
    // a stated length.
    for (const std::string text : {"2024,2,29;*RST", "1\n*RST", R"("1";*RST;"")", R"("2006)", "'2006",
                                   R"(2006")", R"("1"")", R"('1")", R"(1";*RST")", "#15", "1,#0"})
        EXPECT_EQ(bench.Sent(system->put_Date(Bstr(text).Get())),
                  "Mervon: Invalid value (" + text + ") for method put_Date, parameter val.");
}

TEST(HostSystem, ReadsClockAndSerialNumber) {
    Bench bench;
    const auto system = bench.Host<IMervonSystem>();
    bench.analyzer.Answer("SYST:TIME?", "+11,+59,+30");
    EXPECT_EQ(Get(system, &IMervonSystem::get_Time), "+11,+59,+30");
    EXPECT_EQ(Get(system, &IMervonSystem::get_SerialNumber), "MY00000001");
}

}  // namespace
