// What the host's members send, read and refuse on each family of analyzers.
#include "tests/bench.h"

namespace {

// The Bstr is a temporary that lives until the call returns, so put_Text gets a pointer that is
// good for the length of the call only.
HRESULT PutText(const ComPtr<IMervonDisplay>& display, std::string_view text) {
    return display->put_Text(Bstr(text).Get());
}

// Each block opens a bench for one family and compares the whole text of what arrived, so an extra
// or missing message fails as surely as a misspelt one. Several messages are joined by a newline.
TEST(HostMembers, SendTheCommandOfTheFamily) {
    {
        Bench bench(kTrb);
        const auto calibration = bench.Host<IMervonCalibration>();
        const auto display = bench.Host<IMervonDisplay>();
        const auto annotation = bench.Host<IMervonDisplayAnnotation>();
        const auto reference = bench.Host<IMervonRefOscillator>();
        // The same enumerator goes out as ALER here and as ALERT on kHvk. The *OPC? that follows
        // is a message of its own, and the instrument answers it once the calibration is complete.
        EXPECT_EQ(bench.Sent(calibration->put_Auto(MervonCalibrationAutoAlert)), "CAL:AUTO ALER\n*OPC?");
        EXPECT_EQ(bench.Sent(display->put_FullScreen(VARIANT_TRUE)), ":DISP:FSCR 1");
        EXPECT_EQ(bench.Sent(display->put_Theme(MervonThemeFMonochrome)), "DISP:THEM FMON");
        // 7 is cast past the named themes: the command still goes out, with nothing after its
        // blank.
        EXPECT_EQ(bench.Sent(display->put_Theme(MervonThemeEnum{7})), "DISP:THEM ");
        EXPECT_EQ(bench.Sent(annotation->put_ActiveFunction(VARIANT_TRUE)), "DISP:ACT:STAT 1");
        EXPECT_EQ(bench.Sent(annotation->put_MeasBar(VARIANT_FALSE)), "DISP:ANN:MBAR:STAT 0");
        EXPECT_EQ(bench.Sent(annotation->put_Screen(VARIANT_TRUE)), "DISP:ANN:SCR:STAT 1");
        EXPECT_EQ(bench.Sent(annotation->put_Trace(VARIANT_FALSE)), "DISP:ANN:TRAC:STAT 0");
        EXPECT_EQ(bench.Sent(reference->put_Source(MervonRefOscillatorSourceSense)),
                  "SENS:ROSC:SOUR:TYPE SENS");
    }
    {
        Bench bench(kHvk);
        const auto reference = bench.Host<IMervonRefOscillator>();
        EXPECT_EQ(bench.Sent(bench.Host<IMervonCalibration>()->put_Auto(MervonCalibrationAutoAlert)),
                  "CAL:AUTO ALERT\n*OPC?");
        // This switch is spelled ON, while put_Enabled on the same family sends 0 or 1. The
        // spelling belongs to the member, not to the family.
        EXPECT_EQ(bench.Sent(bench.Host<IMervonCalibration>()->put_TimeCorrection(MervonTimeCorrectionOn)),
                  "CAL:TCOR ON");
        EXPECT_EQ(bench.Sent(bench.Host<IMervonDisplay>()->put_Enabled(VARIANT_FALSE)), "DISP:ENAB 0");
        // The part before the semicolon depends on the family, the part after it on the argument.
        // The colon after the semicolon returns to the root of the command tree; without it
        // HCOP:IMAG would be looked up below HCOP:DEV.
        EXPECT_EQ(bench.Sent(bench.Host<IMervonHardCopy>()->put_ColorEnable(VARIANT_TRUE)),
                  "HCOP:DEV:COL YES;:HCOP:IMAG:COL 1");
        // The frequency is written out in plain digits: 10e6 becomes 10000000, without an
        // exponent.
        EXPECT_EQ(bench.Sent(reference->put_ExternalFrequency(10e6)), "SENS:ROSC:EXT:FREQ 10000000");
        EXPECT_EQ(bench.Sent(reference->put_Source(MervonRefOscillatorSourceExternal)), "SENS:ROSC:SOUR EXT");
    }
    {
        Bench bench(kJwn);
        const auto annotation = bench.Host<IMervonDisplayAnnotation>();
        // Full screen is a different command here than on kTrb, but the sense is the same: true
        // sends 1.
        EXPECT_EQ(bench.Sent(bench.Host<IMervonDisplay>()->put_FullScreen(VARIANT_TRUE)),
                  ":DISP:MENU:STAT 1");
        EXPECT_EQ(bench.Sent(bench.Host<IMervonHardCopy>()->put_ColorEnable(VARIANT_FALSE)),
                  "HCOP:DEV:TYPE CUST;:HCOP:IMAG:COL 0");
        EXPECT_EQ(bench.Sent(annotation->put_ClockEnabled(VARIANT_TRUE)), ":DISP:ANN:CLOC 1");
        EXPECT_EQ(bench.Sent(annotation->put_ClockFormat(MervonClockFormatDMY)),
                  ":DISP:ANN:CLOC:DATE:FORM DMY");
    }
    {
        Bench bench(kZcu);
        // This family takes both preparations. COL YES has no leading colon because it continues
        // below HCOP:DEV, where TYPE CUST left off.
        EXPECT_EQ(bench.Sent(bench.Host<IMervonHardCopy>()->put_ColorEnable(VARIANT_TRUE)),
                  "HCOP:DEV:TYPE CUST;COL YES;:HCOP:IMAG:COL 1");
        EXPECT_EQ(bench.Sent(bench.Host<IMervonHardCopy>()->Print()), "HCOP:IMM");
        EXPECT_EQ(bench.Sent(bench.Host<IMervonRefOscillator>()->put_OutputEnabled(VARIANT_TRUE)),
                  "SENS:ROSC:OUTP 1");
    }
}

/// What a getter returns for an instrument's answer, or the error's text.
template <class Interface, class Value>
std::string Read(Bench& bench, HRESULT (Interface::*getter)(Value*), const char* query, const char* answer) {
    // The answer has to be in place before the getter runs, since the getter sends its query
    // during the call.
    bench.analyzer.Answer(query, answer);
    Value value{};
    const HRESULT hr = (bench.Host<Interface>().Get()->*getter)(&value);
    // to_string shows enumerators and VARIANT_BOOL as numbers, so true reads "-1" and false "0".
    // An error text can't be mistaken for either.
    return FAILED(hr) ? TakeErrorText() : std::to_string(value);
}

// One bench per family stays open throughout, and the same getter is tried with spellings that one
// family takes and another refuses.
TEST(HostMembers, ReadTheAnswerOfTheFamily) {
    constexpr auto unexpected = "Mervon: Unexpected response from instrument.";
    Bench trb(kTrb), hvk(kHvk), jwn(kJwn), zcu(kZcu);

    const auto automatic = &IMervonCalibration::get_Auto;
    EXPECT_EQ(Read(trb, automatic, "CAL:AUTO?", "ALER"), "2");
    EXPECT_EQ(Read(trb, automatic, "CAL:AUTO?", "ALERT"), "2");
    // The short form that kTrb accepts is refused here, where the setter also writes ALERT in
    // full.
    EXPECT_EQ(Read(hvk, automatic, "CAL:AUTO?", "ALER"), unexpected);
    // The digits are swapped on this family: answer 1 reads as enumerator 0, and answer 0 as
    // enumerator 1. Passing the number straight through would turn the setting round.
    EXPECT_EQ(Read(jwn, automatic, "CAL:AUTO?", "1"), "0");
    EXPECT_EQ(Read(jwn, automatic, "CAL:AUTO?", "0"), "1");

    const auto output = &IMervonRefOscillator::get_OutputEnabled;
    EXPECT_EQ(Read(hvk, output, "SENS:ROSC:OUTP?", "1"), "-1");
    // kHvk takes the digit but not the word. On kZcu the word ON is true, and the lower-case "on"
    // reads as false without an error.
    EXPECT_EQ(Read(hvk, output, "SENS:ROSC:OUTP?", "ON"), unexpected);
    EXPECT_EQ(Read(zcu, output, "SENS:ROSC:OUTP?", "ON"), "-1");
    EXPECT_EQ(Read(zcu, output, "SENS:ROSC:OUTP?", "on"), "0");

    const auto color = &IMervonHardCopy::get_ColorEnable;
    // The query carries the same family-dependent first part as put_ColorEnable sends.
    EXPECT_EQ(Read(hvk, color, "HCOP:DEV:COL YES;:HCOP:IMAG:COL?", "1"), "-1");
    EXPECT_EQ(Read(jwn, color, "HCOP:DEV:TYPE CUST;:HCOP:IMAG:COL?", "0"), "0");

    EXPECT_EQ(Read(trb, &IMervonRefOscillator::get_Source, "SENS:ROSC:SOUR?", "SENS"), "2");
    EXPECT_EQ(Read(jwn, &IMervonDisplay::get_FullScreen, ":DISP:MENU:STAT?", "1"), "-1");
    // The blank after DMY does not keep the answer from being recognized.
    EXPECT_EQ(Read(jwn, &IMervonDisplayAnnotation::get_ClockFormat, ":DISP:ANN:CLOC:DATE:FORM?", "DMY "),
              "1");
    // Case counts: the lower-case name matches no theme and is reported, not guessed at.
    EXPECT_EQ(Read(trb, &IMervonDisplay::get_Theme, "DISP:THEM?", "fcol"), unexpected);
}

// There are two refusals: one for a value the family lacks in a member it has, one for a member it
// lacks altogether. The expected texts hold no command, so nothing is sent before the refusal.
TEST(HostMembers, RefuseWhatTheFamilyLacks) {
    // kHvk is simulated here, which shows that a family's limits hold without an instrument too.
    Bench jwn(kJwn), hvk(kHvk, kSimulated);
    EXPECT_EQ(jwn.Sent(jwn.Host<IMervonCalibration>()->put_Auto(MervonCalibrationAutoAlert)),
              "Mervon: Invalid value (2) for method put_Auto, parameter val.");
    EXPECT_EQ(jwn.Sent(jwn.Host<IMervonRefOscillator>()->put_ExternalFrequency(1e6)),
              "Mervon: Instrument model does not support this feature: put_ExternalFrequency.");
    EXPECT_EQ(hvk.Sent(hvk.Host<IMervonRefOscillator>()->put_Source(MervonRefOscillatorSourceSense)),
              "Mervon: Invalid value (2) for method put_Source, parameter val.");
    EXPECT_EQ(hvk.Sent(hvk.Host<IMervonDisplay>()->put_Theme(MervonThemeFColor)),
              "Mervon: Instrument model does not support this feature: put_Theme.");
}

TEST(HostMembers, SimulateWhatTheFamilyShows) {
    struct Names {
        std::string_view model;
        std::string mode, measurement;
    };
    // The quotes around kJwn's mode are part of the value that the getter returns; the other
    // families give theirs bare.
    for (const Names& names : {Names{kTrb, "SA", "SAN"}, Names{kHvk, "SA", "SANalyzer"},
                               Names{kJwn, "\"SA\"", "SANalyzer"}, Names{kZcu, "BASIC", "SPEC"}}) {
        Bench bench(names.model, kSimulated);
        const auto catalog = bench.Host<IMervonCatalog>();
        EXPECT_EQ(Get(catalog, &IMervonCatalog::get_CurrentPersonalityName), names.mode);
        EXPECT_EQ(Get(catalog, &IMervonCatalog::get_CurrentMeasurementName), names.measurement);
    }
    Bench bench(kTrb, kSimulated);
    const auto system = bench.Host<IMervonSystem>();
    EXPECT_EQ(Get(system, &IMervonSystem::get_Date), "+2006,+3,+14");
    EXPECT_EQ(Get(system, &IMervonSystem::get_Time), "+11,+59,+30");
    EXPECT_EQ(Get(system, &IMervonSystem::get_SerialNumber), "0123456789");
    EXPECT_EQ(Get(bench.Host<IMervonRefOscillator>(), &IMervonRefOscillator::get_ExternalFrequency), 1e6);
    EXPECT_TRUE(Get(bench.Host<IMervonDisplay>(), &IMervonDisplay::get_Enabled));

    // In simulation a value that was put is kept and read back.
    EXPECT_EQ(system->put_TimeoutMilliseconds(50), S_OK);
    EXPECT_EQ(Get(system, &IMervonSystem::get_TimeoutMilliseconds), 50);
    // The quotes and the comma come back as they went in, with no doubling left over from the
    // command syntax.
    EXPECT_EQ(PutText(bench.Host<IMervonDisplay>(), "a \"b\", c"), S_OK);
    EXPECT_EQ(Get(bench.Host<IMervonDisplay>(), &IMervonDisplay::get_Text), "a \"b\", c");
    // This stands last so that it covers every call on this bench: none of them reached the
    // analyzer.
    EXPECT_EQ(bench.analyzer.Received(), Messages{});
}

// The title exists only in one mode, so put_Text asks for the current mode before it writes.
TEST(HostMembers, TitleIsThatOfSpectrumAnalysis) {
    Bench bench;
    const auto display = bench.Host<IMervonDisplay>();
    bench.analyzer.Answer("INST:SEL?", "SA");
    // A quote inside the text is doubled and the whole is quoted: 5" left becomes "5"" left".
    EXPECT_EQ(bench.Sent(PutText(display, "5\" left")), "INST:SEL?\nDISP:ANN:TITL:DATA \"5\"\" left\"");
    // A newline would end the message and make *RST a command of its own. The text is refused
    // before even the mode is asked for.
    EXPECT_EQ(bench.Sent(PutText(display, "one\n*RST")),
              "Mervon: Invalid value (one\n*RST) for method put_Text, parameter val.");
    bench.analyzer.Answer("DISP:ANN:TITL:DATA?", "\",Filter 3,right\"");
    // Only the outer quotes go; the commas, the leading one included, belong to the title.
    EXPECT_EQ(Get(display, &IMervonDisplay::get_Text), ",Filter 3,right");

    // Reading the title left its queries with the analyzer. They are dropped so that the next
    // comparison sees only its own messages.
    bench.analyzer.TakeReceived();
    bench.analyzer.Answer("INST:SEL?", "BASIC");
    EXPECT_EQ(bench.Sent(PutText(display, "title")),
              "INST:SEL?\nMervon: Instrument model does not support this feature: put_Text.");
}

TEST(HostMembers, CatalogNamesTheInstrumentsModes) {
    Bench bench;
    const auto catalog = bench.Host<IMervonCatalog>();
    const auto names = [&] {
        return Take<std::string>(Get(catalog, &IMervonCatalog::GetInstrPersonalityNames));
    };
    using Texts = std::vector<std::string>;
    // The instrument sends one quoted text, which is split at the commas; the blank within "SA 1"
    // does not split it.
    bench.analyzer.Answer("INST:CAT?", "\"SA 1,PNOISE 14,EDGEGSM 13\"");
    EXPECT_EQ(names(), (Texts{"SA 1", "PNOISE 14", "EDGEGSM 13"}));
    bench.analyzer.Answer("INST:CAT?", "\"SA 1\"");
    EXPECT_EQ(names(), (Texts{"SA 1"}));
    // An empty catalog gives no names, not one empty name.
    bench.analyzer.Answer("INST:CAT?", "\"\"");
    EXPECT_EQ(names(), Texts{});

    // The measurement's name loses its blanks and quotes, whereas the mode's name below keeps its
    // quotes.
    bench.analyzer.Answer("CONF?", " \"SAN\" ");
    EXPECT_EQ(Get(catalog, &IMervonCatalog::get_CurrentMeasurementName), "SAN");
    bench.analyzer.Answer("INST:SEL?", "\"SA\"");
    EXPECT_EQ(Get(catalog, &IMervonCatalog::get_CurrentPersonalityName), "\"SA\"");
}

}  // namespace
