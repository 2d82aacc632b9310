// LXI: events, state triggers, trigger alarms and sources, the event log and the shared clock, through the
// host's own interfaces and through those that IVI defines.
#include <cmath>
#include <thread>

#include "tests/bench.h"

namespace {

// With a live instrument of this model LXI is refused, whereas in simulation it is there.
constexpr std::string_view kTrbWithoutOption = "R6150W";
const std::string kMissingOption =
    "Mervon: Instrument model does not support this feature: Option QZT required for LXI functionality.";
const std::string kUnexpected = "Mervon: Unexpected response from instrument.";

/// A text that lives as long as the call it is given to.
class Text : public Bstr {
public:
    Text(std::string_view text) : Bstr(text) {}
    // Lends the string to a call without giving it away, so a Text can be written directly as an
    // argument.
    operator BSTR() const { return Get(); }
};

template <class Collection>
auto Item(const Bench& bench, std::string_view name) {
    // The type of the result follows from the collection's get_Item, so the same call serves the
    // host's own collections and those of IVI.
    return Get(bench.Host<Collection>(), &Collection::get_Item, Text(name).Get());
}

/// The names of a collection's items, one after the other.
template <class Collection>
std::string Names(const Bench& bench) {
    const auto collection = bench.Host<Collection>();
    std::string names;
    // The index of get_Name starts at 1 and runs up to and including the count.
    for (int32_t i = 1; i <= Get(collection, &Collection::get_Count); ++i)
        names += (i > 1 ? " " : "") + Get(collection, &Collection::get_Name, i);
    return names;
}

/// Why a call failed; "" when it did not.
std::string Refusal(HRESULT result) {
    // The argument is evaluated first, so the failed call has already left its error when the text
    // is taken. Codes of success other than S_OK also give an empty text.
    return FAILED(result) ? TakeErrorText() : "";
}

/// What a getter gives for an instrument's answer, or the error's text.
template <class Item, class Interface, class Value>
std::string Read(Bench& bench, const ComPtr<Item>& item, HRESULT (Interface::*getter)(Value*),
                 const char* query, const char* answer) {
    // The query is the exact text that the driver has to send, so a Read checks the question as
    // well as what is made of the answer.
    bench.analyzer.Answer(query, answer);
    Value value{};
    // The getter may belong to another interface than the pointer's, as long as the pointer's
    // interface derives from it.
    if (const HRESULT hr = (item.Get()->*getter)(&value); FAILED(hr)) return TakeErrorText();
    if constexpr (std::is_same_v<Value, BSTR>) {
        // The getter hands over a string that the caller has to free, and the Bstr takes it on.
        Bstr text;
        *text.Out() = value;
        return text.Utf8();
    } else {
        // Enumerations and booleans come out as numbers as well: VARIANT_TRUE reads "-1" in the
        // tests below.
        return NumberText(value);
    }
}

// ---- What reaches the analyzer

TEST(Lxi, EventsAreSent) {
    Bench bench(kTrb);
    const auto event = Item<IMervonEvents>(bench, "LAN3");
    // The message has another order than the arguments: the drive mode comes first in the call but
    // stands fifth in the message, after the slope, and the destination goes last. Driven is
    // written as NORM and the rising slope as POS.
    EXPECT_EQ(bench.Sent(event->Configure(MervonEventDriveModeDriven, Text("LAN5"), Text("one;two:5044"),
                                          MervonSourceSlopeRise)),
              "LXI:EVEN:LAN:CONF \"LAN3\", 1, \"LAN5\", POS, NORM, \"one;two:5044\"");
    EXPECT_EQ(bench.Sent(event->put_DestinationPath(Text("ALL"))), "LXI:EVEN:LAN:DEST \"LAN3\", \"ALL\"");
    EXPECT_EQ(bench.Sent(event->put_DriveMode(MervonEventDriveModeWiredOr)),
              "LXI:EVEN:LAN:DRIV \"LAN3\", WOR");
    // A drive mode outside the enumeration has no word, and the command goes out with nothing
    // after its comma.
    EXPECT_EQ(bench.Sent(event->put_DriveMode(MervonEventDriveModeEnum{7})), "LXI:EVEN:LAN:DRIV \"LAN3\", ");
    EXPECT_EQ(bench.Sent(event->put_Slope(MervonSourceSlopeFall)), "LXI:EVEN:LAN:SLOP \"LAN3\", NEG");
    EXPECT_EQ(bench.Sent(event->put_Source(Text("Sweeping"))), "LXI:EVEN:LAN:SOUR \"LAN3\", \"Sweeping\"");
    EXPECT_EQ(bench.Sent(event->put_TSDelta(-1e-6)), "LXI:EVEN:LAN:TSD \"LAN3\", -1e-06");
    // A quotation mark within a text is doubled, so that it does not end the text for the
    // instrument.
    EXPECT_EQ(bench.Sent(event->put_EventID(Text("a\"b"))), "LXI:EVEN:LAN:IDEN \"LAN3\", \"a\"\"b\"");
    // Status events and the domain are not bound to one event, so LAN3, through which they are
    // set, does not appear in these messages.
    EXPECT_EQ(bench.Sent(event->put_StatusEventEnabled(MervonStatusEventMeasuring, 1)),
              ":LXI:EVEN:STAT:ENAB \"Measuring\", 1");
    EXPECT_EQ(bench.Sent(event->put_Domain(4)), ":LXI:EVEN:DOM 4");
}

TEST(Lxi, StatusEventsHaveNoSource) {
    Bench bench(kTrb), simulated(kTrb, kSimulated);
    const auto refusal = [](std::string name) {
        return "Mervon: Method " + name + " not supported for this event.";
    };
    // Sweeping is an item of the same collection as the LAN events, but it reports a state of the
    // instrument. Source and DriveMode are refused before anything is sent, even though an answer
    // would be ready, while TSDelta goes out as for any LAN event.
    const auto sweeping = Item<IMervonEvents>(bench, "Sweeping");
    EXPECT_EQ(bench.Sent(sweeping->put_Source(Text("LAN1"))), refusal("Source"));
    EXPECT_EQ(Read(bench, sweeping, &IMervonEvent::get_DriveMode, "LXI:EVEN:LAN:DRIV? \"Sweeping\"", "OFF"),
              refusal("DriveMode"));
    EXPECT_EQ(bench.Sent(sweeping->put_TSDelta(0.5)), "LXI:EVEN:LAN:TSD \"Sweeping\", 0.5");

    const auto recalling = Item<IMervonEvents>(simulated, "Recalling");
    // In simulation put_Source is accepted for such an event, but Configure is still refused with
    // the same text as in a live session.
    EXPECT_EQ(Refusal(recalling->put_Source(Text("LAN1"))), "");
    EXPECT_EQ(recalling->Configure(MervonEventDriveModeOff, nullptr, nullptr, MervonSourceSlopeRise),
              E_MERVON_EVENT_METHOD_NOT_SUPPORTED);
    EXPECT_EQ(TakeErrorText(), refusal("Configure"));
}

TEST(Lxi, StateTriggersAreSent) {
    Bench bench(kTrb);
    const auto trigger = Item<IMervonStateTriggers>(bench, "LAN2");
    // These commands put no blank after their commas, unlike those for events, and the comparison
    // is exact.
    EXPECT_EQ(
        bench.Sent(trigger->Configure(1, MervonStateTriggerDectetionRise, Text("ALL"), Text("TRIGGER5"))),
        ":LXI:EVEN:INP:LAN:SET:CONF \"LAN2\",1,RISE,\"ALL\",\"TRIGGER5\"");
    // Null texts are sent as empty ones in quotes. A detection outside the enumeration leaves its
    // place between the commas empty.
    EXPECT_EQ(bench.Sent(trigger->Configure(kOff, MervonStateTriggerDectetionEnum{4}, nullptr, nullptr)),
              ":LXI:EVEN:INP:LAN:SET:CONF \"LAN2\",0,,\"\",\"\"");
    EXPECT_EQ(bench.Sent(trigger->put_Detection(MervonStateTriggerDectetionLow)),
              ":LXI:EVEN:INP:LAN:SET:DET \"LAN2\",LOW");
    EXPECT_EQ(bench.Sent(trigger->put_EventID(Text("Door"))), ":LXI:EVEN:INP:LAN:SET:IDEN \"LAN2\",\"Door\"");
    EXPECT_EQ(bench.Sent(trigger->put_Filter(Text("ALL"))), ":LXI:EVEN:INP:LAN:SET:FILT \"LAN2\",\"ALL\"");
    EXPECT_EQ(bench.Sent(trigger->put_Enabled(kOn)), ":LXI:EVEN:INP:LAN:SET:ENAB \"LAN2\",1");
    // The backslash is sent as it is, without doubling.
    EXPECT_EQ(bench.Sent(trigger->put_StateLocation(Text("D:\\A.state"))),
              ":LXI:EVEN:INP:LAN:LOC \"LAN2\",\"D:\\A.state\"");
}

TEST(Lxi, AlarmIsSent) {
    Bench bench(kTrb);
    // An empty name finds the alarm ALARM0.
    const auto alarm = Item<IMervonTriggerAlarms>(bench, "");
    // The time keeps its digits down to the thousandths, 13 in all, since a shorter form would
    // move the alarm. The 1 after the name is not among the arguments: Configure also switches the
    // alarm on. The negative count is passed on unchanged.
    EXPECT_EQ(bench.Sent(alarm->Configure(1234567890.125, 0.25, 0.5, -3)),
              "TRIG:LXI:ALAR:CONF \"ALARM0\", 1, 1234567890.125, 0.25, 0.5, -3");
    EXPECT_EQ(bench.Sent(alarm->SetDateTime(Text("2010/05/01"), Text("12:00:00.0"))),
              ":TRIG:SEQ:LXI:ALAR:TIME:VAL:ABS \"ALARM0\",\"2010/05/01\",\"12:00:00.0\"");
    EXPECT_EQ(bench.Sent(alarm->SetRelativeTime(60)), ":TRIG:SEQ:LXI:ALAR:SET:TIME:VAL:REL \"ALARM0\",60");
    EXPECT_EQ(bench.Sent(alarm->put_Enabled(kOn)), "TRIG:LXI:ALAR:ENAB \"ALARM0\", 1");
    EXPECT_EQ(bench.Sent(alarm->put_Period(0.5)), "TRIG:LXI:ALAR:PERIOD \"ALARM0\", 0.5");
    EXPECT_EQ(bench.Sent(alarm->put_RepeatCount(3)), "TRIG:LXI:ALAR:REP \"ALARM0\", 3");
    EXPECT_EQ(bench.Sent(alarm->put_TimeFraction(0.25)), "TRIG:SEQ:LXI:ALAR:SET:TIME:FRAC \"ALARM0\", 0.25");
    EXPECT_EQ(bench.Sent(alarm->put_TimeSeconds(5)), "TRIG:SEQ:LXI:ALAR:SET:TIME:SEC \"ALARM0\", 5");
    // After the common command, ALARM0 is switched off by name in a second message.
    EXPECT_EQ(bench.Sent(bench.Host<IMervonTriggerAlarms>()->DisableAll()),
              "TRIG:LXI:ALAR:DIS:ALL\nTRIG:LXI:ALAR:ENAB \"ALARM0\", 0");
}

TEST(Lxi, TriggerSourcesAreSentByTheirKind) {
    Bench bench(kTrb);
    const auto sources = bench.Host<IMervonTriggerSources>();
    // The collection starts with LAN0 to LAN7 alone, so the alarm and the bus line looked up below
    // exist only because they are added here.
    for (const char* added : {"Door", "LXI8", "ALARM0"})
        EXPECT_EQ(bench.Sent(sources->Add(Text(added))), "TRIG:LXI:LAN:ADD \"" + std::string(added) + "\"");

    const auto lan = Item<IMervonTriggerSources>(bench, "LAN0");
    const auto alarm = Item<IMervonTriggerSources>(bench, "ALARM0");
    // The collection gives no line of the wired trigger bus; its name in other letters does.
    const auto bus = Item<IMervonTriggerSources>(bench, "lxi8");
    // Configure sends one message for the delay and one for the detection. The kind of the source
    // picks the branch of the command: LAN for events, WTB for the wired trigger bus.
    EXPECT_EQ(bench.Sent(lan->Configure(0.001, MervonTriggerSourceDetectionRise)),
              "TRIG:LXI:LAN:DEL \"LAN0\", 0.001\nTRIG:LXI:LAN:DET \"LAN0\", RISE");
    EXPECT_EQ(bench.Sent(bus->Configure(0.001, MervonTriggerSourceDetectionFall)),
              "TRIG:LXI:WTB:DEL \"LXI8\", 0.001\nTRIG:LXI:WTB:DET \"LXI8\", FALL");
    // The delay of an alarm is set with the LAN command but read with the ALAR query, as the Read
    // of "3" below shows. The bus uses WTB for both.
    EXPECT_EQ(bench.Sent(alarm->put_Delay(2)), "TRIG:LXI:LAN:DEL \"ALARM0\", 2");

    const auto delay = &IMervonTriggerSource::get_Delay;
    EXPECT_EQ(Read(bench, lan, delay, "TRIG:LXI:LAN:DEL? \"LAN0\"", "1.5E-3"), "0.0015");
    EXPECT_EQ(Read(bench, bus, delay, "TRIG:LXI:WTB:DEL? \"LXI8\"", "2"), "2");
    EXPECT_EQ(Read(bench, alarm, delay, "TRIG:LXI:ALAR:DEL? \"ALARM0\"", "3"), "3");
    EXPECT_EQ(Read(bench, bus, &IMervonTriggerSource::get_Detection, "TRIG:LXI:WTB:DET? \"LXI8\"", "FALL"),
              "1");
    // Clears away the queries that the reads above have sent, so that the next Sent sees just its
    // own command.
    bench.analyzer.TakeReceived();

    // The delay and the detection of a bus line go to WTB, but its identifier goes to LAN. The
    // name is sent as it was added, LXI8, not as it was looked up.
    EXPECT_EQ(bench.Sent(bus->put_EventID(Text("Gate"))), "TRIG:LXI:LAN:IDEN \"LXI8\", \"Gate\"");
    EXPECT_EQ(bench.Sent(lan->put_Filter(Text("ALL"))), "TRIG:LXI:LAN:FILT \"LAN0\", \"ALL\"");
    EXPECT_EQ(bench.Sent(lan->put_Enabled(kOff)), ":TRIG:SEQ:LXI:LAN:SET:ENAB \"LAN0\",0");
}

TEST(Lxi, TriggerIsSent) {
    Bench bench(kTrb);
    const auto trigger = bench.Host<IMervonTrigger>();
    const auto select = [&](std::string_view source) {
        return bench.Sent(trigger->put_TriggerSource(Text(source)));
    };
    // White space around the name is cut off and the letters are made capital, so the three
    // spellings give one message. It selects the kind of source, switches off the others of that
    // kind and switches on the one that was named.
    for (const char* source : {" lan2 ", "LAN2\n", "\tlan2"})
        EXPECT_EQ(select(source), "TRIG:SOUR LAN;:TRIG:LXI:LAN:DIS:ALL;:TRIG:LXI:LAN:ENAB \"LAN2\", 1");
    // Door has not been added to a collection here, and it is still taken for a LAN event.
    EXPECT_EQ(select("Door"), "TRIG:SOUR LAN;:TRIG:LXI:LAN:DIS:ALL;:TRIG:LXI:LAN:ENAB \"DOOR\", 1");
    EXPECT_EQ(select("Alarm0"), "TRIG:SOUR ALAR;:TRIG:LXI:ALAR:DIS:ALL;:TRIG:LXI:ALAR:ENAB \"ALARM0\", 1");
    // The error's text repeats the name as the client wrote it, in small letters, although it is
    // compared without regard to case.
    EXPECT_EQ(
        select("lxi3"),
        "Mervon: Invalid value (lxi3) for method put_TriggerSource, parameter not supported for LXI0-7.");
    // A line break inside the name would end the message and make *RST a command of its own, so
    // the name is refused. The first 22 characters are those of "Mervon: Invalid value " and what
    // follows is not compared.
    EXPECT_EQ(select("A\n*RST").substr(0, 22), "Mervon: Invalid value ");
    // The trigger has no count of its own: it is the repeat count of ALARM0.
    EXPECT_EQ(bench.Sent(trigger->put_TriggerCount(3)), "TRIG:LXI:ALAR:REP \"ALARM0\",3");
    EXPECT_EQ(Read(bench, trigger, &IMervonTrigger::get_TriggerCount, "TRIG:LXI:ALAR:REP? \"ALARM0\"", "3"),
              "3");
    // The getter gives the instrument's word for the kind of source, not the name of the item that
    // was selected.
    EXPECT_EQ(Read(bench, trigger, &IMervonTrigger::get_TriggerSource, "TRIG:SOUR?", "LAN"), "LAN");
}

// ---- What the analyzer answers

TEST(Lxi, ItemsAreRead) {
    Bench bench(kTrb);
    const auto event = Item<IMervonEvents>(bench, "LAN3");
    const auto mode = &IMervonEvent::get_DriveMode;
    // Words are turned into the enumeration's numbers, so WOR reads as 2. Capitals matter here:
    // "wor" is an unexpected response.
    EXPECT_EQ(Read(bench, event, mode, "LXI:EVEN:LAN:DRIV? \"LAN3\"", "WOR"), "2");
    EXPECT_EQ(Read(bench, event, mode, "LXI:EVEN:LAN:DRIV? \"LAN3\"", "wor"), kUnexpected);
    EXPECT_EQ(Read(bench, event, &IMervonEvent::get_Slope, "LXI:EVEN:LAN:SLOP? \"LAN3\"", "NEG"), "1");
    EXPECT_EQ(Read(bench, event, &IMervonEvent::get_Source, "LXI:EVEN:LAN:SOUR? \"LAN3\"", "\"LAN5\""),
              "LAN5");
    // The quotes go and the parts are joined by commas, so afterwards a comma from inside a part
    // looks like one between two parts.
    EXPECT_EQ(Read(bench, event, &IMervonEvent::get_DestinationPath, "LXI:EVEN:LAN:DEST? \"LAN3\"",
                   "\"one,two\",\"three\""),
              "one,two,three");
    EXPECT_EQ(Read(bench, event, &IMervonEvent::get_Domain, ":LXI:EVEN:DOM?", "+4"), "4");
    // The query names the status event, Recalling, and not the LAN3 item that is asked.
    const auto statusEvent = [&](const char* answer) {
        bench.analyzer.Answer(":LXI:EVEN:STAT:ENAB? \"Recalling\"", answer);
        return Get(event, &IMervonEvent::get_StatusEventEnabled, MervonStatusEventRecalling);
    };
    // The first value counts and the rest is left aside, quotes around it do no harm, and an empty
    // answer gives 0.
    EXPECT_EQ(statusEvent("1,2"), 1);
    EXPECT_EQ(statusEvent("\"1\""), 1);
    EXPECT_EQ(statusEvent(""), 0);

    const auto trigger = Item<IMervonStateTriggers>(bench, "LAN2");
    const auto detection = &IMervonStateTrigger::get_Detection;
    // The two blanks are part of the query that the driver sends, so the answer has to be
    // registered under both.
    EXPECT_EQ(Read(bench, trigger, detection, ":LXI:EVEN:INP:LAN:SET:DET?  \"LAN2\"", "FALL"), "3");
    EXPECT_EQ(Read(bench, trigger, detection, ":LXI:EVEN:INP:LAN:SET:DET?  \"LAN2\"", "fall"), kUnexpected);
    // The identifier is the first part of the answer, here without the 1 that follows. The filter
    // below takes the parts together.
    EXPECT_EQ(Read(bench, trigger, &IMervonStateTrigger::get_EventID, ":LXI:EVEN:INP:LAN:SET:IDEN? \"LAN2\"",
                   "\"Door\",1"),
              "Door");
    EXPECT_EQ(Read(bench, trigger, &IMervonStateTrigger::get_Filter, ":LXI:EVEN:INP:LAN:SET:FILT? \"LAN2\"",
                   "\"one\",\"two\""),
              "one,two");
    // A boolean has to come as a number, so the word ON is refused.
    EXPECT_EQ(
        Read(bench, trigger, &IMervonStateTrigger::get_Enabled, ":LXI:EVEN:INP:LAN:SET:ENAB? \"LAN2\"", "ON"),
        kUnexpected);
    // The first part runs up to the quote before the last comma, because doubled quotes inside it
    // stand for single ones: it reads 5" rack,"B". The second part is empty, which leaves the
    // comma at the end.
    EXPECT_EQ(Read(bench, trigger, &IMervonStateTrigger::get_Filter, ":LXI:EVEN:INP:LAN:SET:FILT? \"LAN2\"",
                   R"("5"" rack,""B""","")"),
              R"(5" rack,"B",)");
    // A path may contain a comma, and it must come back whole.
    EXPECT_EQ(Read(bench, trigger, &IMervonStateTrigger::get_StateLocation, ":LXI:EVEN:INP:LAN:LOC? \"LAN2\"",
                   R"("D:\gain,high.state")"),
              R"(D:\gain,high.state)");
    EXPECT_EQ(Read(bench, trigger, &IMervonStateTrigger::get_StateLocation, ":LXI:EVEN:INP:LAN:LOC? \"LAN2\"",
                   "\"D:\\A.state\""),
              "D:\\A.state");
}

TEST(Lxi, AlarmTimeIsRead) {
    Bench bench(kTrb);
    const auto alarm = Item<IMervonTriggerAlarms>(bench, "ALARM0");
    const auto read = [&](const char* answer) {
        bench.analyzer.Answer(":TRIG:SEQ:LXI:ALAR:TIME:VAL:ABS? \"ALARM0\"", answer);
        // Both texts start as "old", so one that the member did not replace would show up in the
        // result. Detach leaves them without an owner, which is why they are freed by hand below.
        BSTR texts[] = {Bstr("old").Detach(), Bstr("old").Detach()};
        EXPECT_EQ(Refusal(alarm->GetDateTime(&texts[0], &texts[1])), "");
        const std::string both = Utf8(texts[0]) + "|" + Utf8(texts[1]);
        for (const BSTR text : texts) SysFreeString(text);
        return both;
    };
    // The answer holds two quoted texts with blanks between them. When the second or both are
    // lacking, the member gives empty texts and still succeeds.
    EXPECT_EQ(read("\"2010/05/01\"  \"12:00:00.000000\""), "2010/05/01|12:00:00.000000");
    EXPECT_EQ(read("\"2010/05/01\""), "2010/05/01|");
    EXPECT_EQ(read(""), "|");

    bench.analyzer.Answer(":TRIG:SEQ:LXI:ALAR:SET:TIME:VAL:REL? \"ALARM0\"", "12.5");
    double seconds = 1;
    EXPECT_EQ(Refusal(alarm->GetRelativeTime(&seconds)), "");
    EXPECT_EQ(seconds, 12.5);
}

TEST(Lxi, LogIsGivenAsItIs) {
    Bench bench(kTrb);
    const auto log = bench.Host<IMervonEventLog>();
    std::string entries;
    // An entry has 69 characters, so the loop stops after 73 of them at 5037. The log has to come
    // back in full, with its commas and semicolons.
    while (entries.size() < 5000)
        entries += "2008/11/24,15:45:10.972013,StatusEvent,Sweeping,Fall,(Instrument),,,;";
    bench.analyzer.Answer(":LXI:EVEN:LOG:ALL?", entries);
    EXPECT_EQ(Get(log, &IMervonEventLog::GetAll), entries);
    bench.analyzer.Answer("LXI:EVEN:LOG?", "\"next\"");
    // The log's texts keep their quotes, in contrast to the texts of events and triggers.
    EXPECT_EQ(Get(log, &IMervonEventLog::GetNextEntry), "\"next\"");
    bench.analyzer.Answer(":LXI:EVEN:LOG:ENTR? -1", "entry");
    // The negative number is sent as it is, and the driver does not check it.
    EXPECT_EQ(Get(log, &IMervonEventLog::GetEntry, -1), "entry");
    bench.analyzer.TakeReceived();
    EXPECT_EQ(bench.Sent(log->Clear()), "LXI:EVEN:LOG:CLE");
    EXPECT_EQ(bench.Sent(log->FreezeBeginningEntry()), ":LXI:EVEN:LOG:CIRC:FBEN");
    EXPECT_EQ(bench.Sent(log->put_Enabled(kOn)), "LXI:EVEN:LOG:ENAB 1");
    EXPECT_EQ(bench.Sent(log->put_Size(100)), ":LXI:EVEN:LOG:SIZE 100");
    EXPECT_EQ(bench.Sent(log->put_Circular(kOff)), ":LXI:EVEN:LOG:CIRC:ENAB 0");
    EXPECT_EQ(Read(bench, log, &IMervonEventLog::get_EntryCount, "LXI:EVEN:LOG:COUN?", "17"), "17");
}

TEST(Lxi, ClockIsRead) {
    Bench bench(kTrb);
    const auto time = bench.Host<IMervonTime>();
    // The time is read in two queries, seconds first and then the fraction, and each result goes
    // to its own argument.
    bench.analyzer.Answer("LXI:CLOC:SEC?", "1234567890");
    bench.analyzer.Answer("LXI:CLOC:FRAC?", "0.25");
    double seconds = 0, fraction = 0;
    EXPECT_EQ(bench.Sent(time->GetSystemTime(&seconds, &fraction)), "LXI:CLOC:SEC?\nLXI:CLOC:FRAC?");
    EXPECT_EQ(std::pair(seconds, fraction), std::pair(1234567890., 0.25));

    double times[5] = {};
    // The times live outside the lambda on purpose, so that the checks can see what a failed call
    // has left in them.
    const auto measured = [&](const char* answer) {
        bench.analyzer.Answer(":LXI:CLOC:TIME:MEAS:DELT?", answer);
        return Refusal(time->GetMeasurementTime(&times[0], &times[1], &times[2], &times[3], &times[4]));
    };
    EXPECT_EQ(measured("0.5,10,0.25,11,0.75"), "");
    EXPECT_EQ(std::vector(times, times + 5), (std::vector<double>{0.5, 10, 0.25, 11, 0.75}));
    // Two values are too few for the five results, so the answer is refused as a whole.
    EXPECT_EQ(measured("0.125,12"), kUnexpected);
    EXPECT_EQ(measured("1,2,soon,4,5"),
              "Mervon: IO error: The instrument's answer has \"soon\" in place of a number.");
    // The value is still the 10 of the good answer. Neither the 12 nor the 2 of the two failed
    // ones was written, so a failed call leaves the results alone.
    EXPECT_EQ(times[1], 10);
    EXPECT_EQ(measured("1,2,3,4,5,6"), "The instrument's answer has 6 values, where at most 5 are expected");

    // MAST and SLAV count as synchronized in capital or small letters. The long form MASTER does
    // not, and neither does an empty answer.
    for (const auto& [state, expected] :
         {std::pair("MAST", "-1"), {"slav", "-1"}, {"MASTER", "0"}, {"", "0"}})
        EXPECT_EQ(Read(bench, time, &IMervonTime::get_IsSynchronized, "LXI:CLOC:PTP:STAT?", state), expected)
            << state;
    EXPECT_EQ(Read(bench, time, &IMervonTime::get_IsMaster, "LXI:CLOC:SYNC:MAST?", "1"), "-1");
}

// ---- Collections

TEST(Lxi, ItemsHaveNames) {
    const Bench bench(kTrb, kSimulated);
    // Eight LAN events and five status events make 13 items, which is why 14 is the first index
    // out of range at the end of this test.
    EXPECT_EQ(
        Names<IMervonEvents>(bench),
        "LAN0 LAN1 LAN2 LAN3 LAN4 LAN5 LAN6 LAN7 WaitingForTrigger Sweeping Measuring OperationComplete "
        "Recalling");
    EXPECT_EQ(Names<IMervonStateTriggers>(bench), "LAN0 LAN1 LAN2 LAN3 LAN4 LAN5 LAN6 LAN7");
    EXPECT_EQ(Names<IIviLxiSyncTriggerSources>(bench), "LAN0 LAN1 LAN2 LAN3 LAN4 LAN5 LAN6 LAN7");
    EXPECT_EQ(Names<IIviLxiSyncTriggerAlarms>(bench), "ALARM0");

    // A lookup ignores blanks around the name and the case of its letters. The host's own
    // collection and the IVI one give the same object, as the equal IUnknown pointers prove.
    const auto own = Item<IMervonEvents>(bench, " lan3 ");
    EXPECT_EQ(own.As<IUnknown>().Get(), Item<IIviLxiSyncEvents>(bench, "LAN3").As<IUnknown>().Get());
    EXPECT_EQ(Item<IMervonTriggerAlarms>(bench, " ").As<IUnknown>().Get(),
              Item<IIviLxiSyncTriggerAlarms>(bench, "ALARM0").As<IUnknown>().Get());

    const auto find = [&](std::string_view name) {
        ComPtr<IIviLxiSyncTriggerSource> source;
        return Refusal(bench.Host<IIviLxiSyncTriggerSources>()->get_Item(Text(name), source.Out()));
    };
    const std::string unknown = "Mervon: Unknown physical repeated capability selector.";
    // Spelt in capitals, a line of the wired trigger bus gets an error of its own, while lxi2 and
    // LXI10 are simply unknown. An empty name is unknown as well, though it finds an item among
    // the alarms.
    EXPECT_EQ(find("LXI2"),
              "Mervon: Invalid value (LXI2) for method get_Item, parameter not supported for LXI0-7.");
    EXPECT_EQ(find("lxi2"), unknown);
    EXPECT_EQ(find("LXI10"), unknown);
    EXPECT_EQ(find(""), unknown);
    Bstr name;
    EXPECT_EQ(Refusal(bench.Host<IMervonEvents>()->get_Name(14, name.Out())),
              "Mervon: Invalid value (14) for method get_Name, parameter Index.");
}

TEST(Lxi, ClientsAddItemsOfTheirOwn) {
    const std::string exists = "Mervon: The event source already exists.";
    const std::string reserved =
        "Mervon: The reserved repeated capability cannot be removed from the collection.";
    const std::string missing = "Mervon: The specified event source does not exist.";
    Bench bench(kTrb);
    const auto triggers = bench.Host<IMervonStateTriggers>();
    const auto add = [&](std::string_view name) { return bench.Sent(triggers->Add(Text(name))); };
    const auto remove = [&](std::string_view name) { return bench.Sent(triggers->Remove(Text(name))); };

    // Names are compared without regard to case, so lan3 is already there. LXI5 counts as existing
    // too, although the collection does not list it.
    EXPECT_EQ(add("lan3"), exists);
    EXPECT_EQ(add("LXI5"), exists);
    // The comma is part of the name, which makes this one item and not two.
    EXPECT_EQ(add("a,b"), "LXI:EVEN:INP:LAN:ADD \"a,b\"");
    EXPECT_EQ(add("Door"), "LXI:EVEN:INP:LAN:ADD \"Door\"");
    EXPECT_EQ(add("DOOR"), exists);
    EXPECT_EQ(add("c"), "LXI:EVEN:INP:LAN:ADD \"c\"");
    // Added items follow the fixed ones in the order in which they were added. The trigger sources
    // are a separate collection and do not get them.
    EXPECT_EQ(Names<IMervonStateTriggers>(bench), "LAN0 LAN1 LAN2 LAN3 LAN4 LAN5 LAN6 LAN7 a,b Door c");
    EXPECT_EQ(Names<IMervonTriggerSources>(bench), "LAN0 LAN1 LAN2 LAN3 LAN4 LAN5 LAN6 LAN7");

    const auto door = Item<IMervonStateTriggers>(bench, "door");
    // The item was looked up as door but sends the name under which it was added.
    EXPECT_EQ(bench.Sent(door->put_Enabled(kOn)), ":LXI:EVEN:INP:LAN:SET:ENAB \"Door\",1");
    EXPECT_EQ(remove("lxi2"), reserved);
    EXPECT_EQ(remove("LAN0"), reserved);
    // For a name that it does not know the driver first sends the command and then reports the
    // error, whereas reserved names are refused before anything is sent.
    EXPECT_EQ(remove("none"), "LXI:EVEN:INP:LAN:REM:EVEN \"none\"\n" + missing);
    EXPECT_EQ(remove("DOOR"), "LXI:EVEN:INP:LAN:REM:EVEN \"DOOR\"");
    // The client still holds the removed item, but the item no longer reaches the instrument and
    // says that there is no connection.
    EXPECT_EQ(bench.Sent(door->put_Enabled(kOn)),
              "Mervon: A connection to the instrument has not been established.");
    EXPECT_EQ(Names<IMervonStateTriggers>(bench), "LAN0 LAN1 LAN2 LAN3 LAN4 LAN5 LAN6 LAN7 a,b c");

    EXPECT_EQ(bench.Sent(triggers->RemoveAllCustomStateTriggerSources()), "LXI:EVEN:INP:LAN:REM:ALL");
    EXPECT_EQ(Names<IMervonStateTriggers>(bench), "LAN0 LAN1 LAN2 LAN3 LAN4 LAN5 LAN6 LAN7");
    EXPECT_EQ(bench.Sent(triggers->DisableAllTriggerSources()), ":TRIG:SEQ:LXI:LAN:DIS:ALL");
}

TEST(Lxi, ClosingEndsTheWaitOfAnItem) {
    Bench bench(kTrb);
    // The analyzer takes the query and does not answer, so the client's thread stays in its call.
    bench.analyzer.Answer("LXI:EVEN:LAN:SOUR? \"LAN3\"", Silence());
    const auto event = Item<IMervonEvents>(bench, "LAN3");
    HRESULT result = S_OK;
    std::thread client([&] {
        Bstr source;
        result = event->get_Source(source.Out());
    });
    // Closing must not come before the query has arrived, or the test would see a call that failed
    // at the start instead of a wait that was broken off.
    EXPECT_TRUE(bench.analyzer.WaitFor("LXI:EVEN:LAN:SOUR? \"LAN3\""));
    EXPECT_EQ(bench.host->Close(), S_OK);
    // The other thread writes the result, and it may be read only after the join.
    client.join();
    EXPECT_TRUE(FAILED(result));
}

TEST(Lxi, WhatTheInstrumentRefusesIsNotAdded) {
    Bench bench(kTrb);
    // From here on the driver asks for the instrument's status after its commands, and a status
    // other than zero makes a call fail.
    EXPECT_EQ(bench.Host<IIviDriverOperation>()->put_QueryInstrumentStatus(kOn), S_OK);
    bench.analyzer.Answer("*ESR?", "16");
    EXPECT_EQ(bench.Host<IMervonTriggerSources>()->Add(Text("Door")), E_IVI_INSTRUMENT_STATUS);
    // The answer is set back to zero so that the status cannot fail the count below. The 8 are
    // LAN0 to LAN7, without Door.
    bench.analyzer.Answer("*ESR?", "0");
    EXPECT_EQ(Get(bench.Host<IMervonTriggerSources>(), &IMervonTriggerSources::get_Count), 8);
}

TEST(Lxi, AddedItemsEndWithTheSession) {
    Bench bench(kTrb, kSimulated);
    const auto sources = bench.Host<IIviLxiSyncTriggerSources>();
    EXPECT_EQ(Refusal(sources->Add(Text("Door"))), "");
    // A line break within a name is refused in simulation as well, where nothing would be sent.
    EXPECT_EQ(sources->Add(Text("A\n*RST")), E_IVI_INVALID_VALUE);
    EXPECT_EQ(bench.host->Close(), S_OK);
    EXPECT_EQ(bench.host->Initialize(Text("any"), kOff, kOff, Text("Simulate=true,DriverSetup=Model=R6140W")),
              S_OK);
    // The collection was fetched before the host was closed and still works in the next session,
    // where it is back to its 8 fixed items. Door can therefore be added again without an error
    // that it exists.
    EXPECT_EQ(Get(sources, &IIviLxiSyncTriggerSources::get_Count), 8);
    EXPECT_EQ(Refusal(sources->Add(Text("Door"))), "");
}

// ---- The interfaces that IVI defines

TEST(Lxi, IviInterfacesDoTheSame) {
    Bench bench(kTrb);
    const auto event = Item<IIviLxiSyncEvents>(bench, "LAN3");
    // The IVI values map to the same words as the host's own, here OFF and NEG, and the missing
    // destination becomes an empty text.
    EXPECT_EQ(bench.Sent(event->Configure(IviLxiSyncEventDriveModeOff, Text("LAN5"), nullptr,
                                          IviLxiSyncSourceSlopeFall)),
              "LXI:EVEN:LAN:CONF \"LAN3\", 1, \"LAN5\", NEG, OFF, \"\"");
    EXPECT_EQ(bench.Sent(event->put_Slope(IviLxiSyncSourceSlopeFall)), "LXI:EVEN:LAN:SLOP \"LAN3\", NEG");
    const auto source = Item<IIviLxiSyncTriggerSources>(bench, "LAN3");
    EXPECT_EQ(bench.Sent(source->put_EventId(Text("Gate"))), "TRIG:LXI:LAN:IDEN \"LAN3\", \"Gate\"");
    EXPECT_EQ(
        Read(bench, source, &IIviLxiSyncTriggerSource::get_Detection, "TRIG:LXI:LAN:DET? \"LAN3\"", "FALL"),
        "1");
    const auto alarm = Item<IIviLxiSyncTriggerAlarms>(bench, "");
    EXPECT_EQ(
        Read(bench, alarm, &IIviLxiSyncTriggerAlarm::get_Period, "TRIG:LXI:ALAR:PERIOD? \"ALARM0\"", "2"),
        "2");
    EXPECT_EQ(Read(bench, bench.Host<IIviLxiSyncEventLog>(), &IIviLxiSyncEventLog::get_Enabled,
                   "LXI:EVEN:LOG:ENAB?", "1"),
              "-1");
    bench.analyzer.TakeReceived();
    // The IVI collection sends the same two messages as the host's own.
    EXPECT_EQ(bench.Sent(bench.Host<IIviLxiSyncTriggerAlarms>()->DisableAll()),
              "TRIG:LXI:ALAR:DIS:ALL\nTRIG:LXI:ALAR:ENAB \"ALARM0\", 0");
    EXPECT_EQ(bench.Sent(bench.Host<IIviLxiSyncTrigger>()->put_TriggerCount(2)),
              "TRIG:LXI:ALAR:REP \"ALARM0\",2");
}

TEST(Lxi, IviInterfacesHandOnNoForeignValue) {
    const Bench bench(kTrb, kSimulated);
    const auto own = Item<IMervonEvents>(bench, "LAN3");
    const auto ivi = Item<IIviLxiSyncEvents>(bench, "LAN3");
    EXPECT_EQ(ivi->put_Slope(IviLxiSyncSourceSlopeEnum{5}), S_OK);
    // The setter lets 5 through and the host's own interface shows it. The IVI getter does not
    // give out a number that its enumeration lacks and falls back to Rise.
    EXPECT_EQ(Get(own, &IMervonEvent::get_Slope), 5);
    EXPECT_EQ(Get(ivi, &IIviLxiSyncEvent::get_Slope), IviLxiSyncSourceSlopeRise);
}

TEST(Lxi, ErrorsNameTheMemberThatFoundThem) {
    const Bench bench(kHvk);
    const auto reportedBy = [] {
        ComPtr<IErrorInfo> info;
        // GetErrorInfo hands over the thread's error and clears it, so one call's error cannot be
        // taken for the next one's. Without an error the result is GUID_NULL.
        GetErrorInfo(0, info.Out());
        GUID iid{};
        return info && SUCCEEDED(info->GetGUID(&iid)) ? iid : GUID_NULL;
    };
    Bstr entry;
    const auto log = bench.Host<IIviLxiSyncEventLog>();
    // The IVI member passes the call on, and the host's own member finds that the model lacks the
    // log, so the error names IMervonEventLog. The null pointer below is found by the IVI member
    // itself, which then stands in the error.
    EXPECT_EQ(log->GetNextEntry(entry.Out()), E_MERVON_MODEL_NOT_SUPPORTED);
    EXPECT_EQ(reportedBy(), IMervonEventLog::Iid);
    EXPECT_EQ(log->GetNextEntry(nullptr), E_IVI_NULL_POINTER);
    EXPECT_EQ(reportedBy(), IIviLxiSyncEventLog::Iid);
}

TEST(Lxi, WhatTheAnalyzersLackIsRefused) {
    // The refusals do not depend on an instrument, so both modes have to give the same texts.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench bench(kTrb, mode);
        const auto method = [](std::string name) {
            return "Mervon: Does not support this class-compliant feature: method " + name;
        };
        const auto property = [](std::string name) {
            return "Mervon: Does not support this class-compliant feature: property " + name + ".";
        };
        const auto arm = bench.Host<IIviLxiSyncArm>();
        const auto armSources = bench.Host<IIviLxiSyncArmSources>();
        // The number starts at 5 and the truth at off, so that it shows what a refused getter
        // writes: the number becomes 0 and the truth becomes on.
        int32_t number = 5;
        VARIANT_BOOL truth = kOff;
        ComPtr<IIviLxiSyncArm> none;
        ComPtr<IUnknown> item;
        EXPECT_EQ(Refusal(bench.Host<IIviLxiSync>()->get_Arm(none.Out())), property("get_Arm"));
        EXPECT_EQ(Refusal(arm->get_ArmCount(&number)), property("get_ArmCount"));
        EXPECT_EQ(number, 0);
        EXPECT_EQ(Refusal(arm->put_Delay(1)), property("put_Delay"));
        EXPECT_EQ(Refusal(bench.Host<IIviLxiSyncArmAlarms>()->get_Count(&number)),
                  property("ArmAlarms_get_Count"));
        EXPECT_EQ(Refusal(armSources->get_Item(Text("LAN0"), item.Out())), property("ArmSources_get_Item"));
        EXPECT_EQ(Refusal(armSources->get_OrEnabled(&truth)), property("OrEnabled"));
        EXPECT_EQ(truth, kOn);
        EXPECT_EQ(Refusal(armSources->Add(Text("Door"))), method("Add"));
        EXPECT_EQ(Refusal(bench.Host<IIviLxiSyncEvents>()->put_WiredOrBiasMode(1)),
                  property("WiredOrBiasMode"));
        EXPECT_EQ(Refusal(bench.Host<IIviLxiSyncEvents>()->RemoveAllCustomEvents()),
                  method("RemoveAllCustomEvents"));
        EXPECT_EQ(Refusal(bench.Host<IMervonTriggerAlarms>()->Remove(Text("ALARM0"))), method("Remove"));
        // Each of the calls is refused inside the driver and nothing reaches the analyzer, in a
        // live session either.
        EXPECT_EQ(bench.analyzer.Received(), Messages{});
    }
}

// ---- Who has LXI

TEST(Lxi, NeedsAnOption) {
    Bench bench(kTrbWithoutOption);
    const auto root = bench.Host<IMervon3>();
    ComPtr<IMervonEvents> events;
    EXPECT_EQ(root->get_Events(events.Out()), E_MERVON_MODEL_NOT_SUPPORTED);
    EXPECT_EQ(TakeErrorText(), kMissingOption);
    EXPECT_FALSE(events);
    ComPtr<IIviLxiSyncTrigger> trigger;
    EXPECT_EQ(Refusal(bench.Host<IIviLxiSync>()->get_Trigger(trigger.Out())), kMissingOption);
    // The missing option is reported before the name is looked at: LXI0 would otherwise get the
    // error for lines of the trigger bus.
    ComPtr<IMervonTriggerSource> source;
    EXPECT_EQ(Refusal(bench.Host<IMervonTriggerSources>()->get_Item(Text("LXI0"), source.Out())),
              kMissingOption);
    EXPECT_EQ(Refusal(bench.Host<IMervonTriggerSources>()->Add(Text("Door"))), kMissingOption);
    EXPECT_EQ(Refusal(bench.Host<IMervonTriggerAlarms>()->Add(Text("Door"))), kMissingOption);
    EXPECT_EQ(Refusal(bench.Host<IIviLxiSyncEventLog>()->Clear()), kMissingOption);
    // This member is not supported on a model with the option either, and it says so instead of
    // naming the option.
    EXPECT_EQ(bench.Host<IIviLxiSyncEvents>()->Add(Text("Door")), E_IVI_METHOD_NOT_SUPPORTED);
    EXPECT_EQ(bench.analyzer.Received(), Messages{});

    // In simulation the option is not asked for, and the same model has its events.
    const Bench simulated(kTrbWithoutOption, kSimulated);
    EXPECT_TRUE(Get(simulated.Host<IMervon3>(), &IMervon3::get_Events));
}

TEST(Lxi, BelongsToOneFamilyInASession) {
    const auto unsupported = [](std::string name) {
        return "Mervon: Instrument model does not support this feature: " + name + ".";
    };
    const std::string closed = "Mervon: A connection to the instrument has not been established.";
    // This model is of a family without LXI, which simulation does not change.
    Bench bench(kHvk, kSimulated);
    const auto root = bench.Host<IMervon3>();
    ComPtr<IMervonEvents> events;
    ComPtr<IMervonEventLog> log;
    ComPtr<IIviLxiSyncEvent> event;
    int32_t count = 0;
    EXPECT_EQ(Refusal(root->get_Events(events.Out())), unsupported("get_Events"));
    EXPECT_EQ(Refusal(bench.Host<IMervonTrigger>()->get_TriggerCount(&count)),
              unsupported("get_TriggerCount"));
    EXPECT_EQ(bench.host->Close(), S_OK);
    // Without a session get_Events reports the missing connection, while get_EventLog and get_Item
    // still report the model. The members differ in which of the two they check first.
    EXPECT_EQ(Refusal(root->get_Events(events.Out())), closed);
    EXPECT_EQ(Refusal(root->get_EventLog(log.Out())), unsupported("get_EventLog"));
    EXPECT_EQ(Refusal(bench.Host<IIviLxiSyncEvents>()->get_Item(Text("LAN0"), event.Out())),
              unsupported("get_Item"));
}

// ---- Simulation

TEST(Lxi, SimulatedValues) {
    const Bench bench(kTrb, kSimulated);
    const auto log = Get(bench.Host<IMervon3>(), &IMervon3::get_EventLog);
    // The three ways to read the log have fixed texts that do not fit together: the whole log does
    // not contain the entries that the other two give.
    EXPECT_EQ(Get(log, &IMervonEventLog::GetNextEntry),
              "2008/11/24,15:45:10.972013,StatusEvent,OperationComplete,Fall,(Instrument),,,");
    EXPECT_EQ(Get(log, &IMervonEventLog::GetEntry, 0),
              "2006/08/31,18:38:12.721394,StatusEvent,Measuring,Rise,(Instrument),,,");
    EXPECT_EQ(Get(log, &IMervonEventLog::GetAll),
              "2009/01/28,00:19:02.108261,ErrorEvent,LogOverwrite,(None),,,,");

    const auto trigger = Item<IMervonStateTriggers>(bench, "LAN1");
    EXPECT_EQ(Get(trigger, &IMervonStateTrigger::get_Filter), "MervonStateTriggerEventIDAll");
    // The third argument is the filter and the fourth the identifier, so it is TRIGGER5 that
    // get_EventID gives back.
    EXPECT_EQ(trigger->Configure(kOn, MervonStateTriggerDectetionRise, Text("ALL"), Text("TRIGGER5")), S_OK);
    EXPECT_EQ(Get(trigger, &IMervonStateTrigger::get_Detection), MervonStateTriggerDectetionRise);
    EXPECT_EQ(Get(trigger, &IMervonStateTrigger::get_EventID), "TRIGGER5");
    // The values belong to the item: what was configured on LAN1 does not show on LAN2.
    EXPECT_EQ(Get(Item<IMervonStateTriggers>(bench, "LAN2"), &IMervonStateTrigger::get_EventID), "");

    const auto source = Item<IIviLxiSyncTriggerSources>(bench, "LAN5");
    EXPECT_EQ(Get(source, &IIviLxiSyncTriggerSource::get_EventId), "LAN0");
    EXPECT_EQ(source->Configure(0.5, IviLxiSyncTriggerSourceDetectionFall), S_OK);
    // Set through the IVI interface and read through the host's own, so both work on the same
    // simulated value.
    EXPECT_EQ(Get(source.As<IMervonTriggerSource>(), &IMervonTriggerSource::get_Delay), 0.5);
    EXPECT_EQ(Get(bench.Host<IIviLxiSyncTrigger>(), &IIviLxiSyncTrigger::get_TriggerSource),
              "IviSpecAnTriggerSourceExternal");

    const auto alarm = Item<IMervonTriggerAlarms>(bench, "ALARM0");
    // In simulation this succeeds but is not remembered: GetDateTime gives its fixed date in 2009,
    // not the one set here.
    EXPECT_EQ(alarm->SetDateTime(Text("2020/01/01"), Text("00:00:00.0")), S_OK);
    Bstr date, time;
    double seconds = 0;
    EXPECT_EQ(alarm->GetDateTime(date.Out(), time.Out()), S_OK);
    EXPECT_EQ(date.Utf8() + " " + time.Utf8(), "2009/02/13 15:31:30.123000");
    EXPECT_EQ(alarm->GetRelativeTime(&seconds), S_OK);
    EXPECT_EQ(seconds, 77098343.51);
    // The last argument is the repeat count and is kept, as the 4 below shows.
    EXPECT_EQ(alarm->Configure(5, 0.5, 2, 4), S_OK);
    EXPECT_EQ(alarm->put_Enabled(kOn), S_OK);
    // DisableAll also has to reach the simulated alarm, which was switched on just before.
    EXPECT_EQ(bench.Host<IMervonTriggerAlarms>()->DisableAll(), S_OK);
    EXPECT_EQ(Get(alarm, &IMervonTriggerAlarm::get_RepeatCount), 4);
    EXPECT_FALSE(Get(alarm, &IMervonTriggerAlarm::get_Enabled));
}

}  // namespace
