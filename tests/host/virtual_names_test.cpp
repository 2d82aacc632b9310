// A site's own names for items, from the configuration store.
#include "mervon/edgegsm.h"
#include "mervon/wcdma.h"
#include "platform/base/file.h"
#include "platform/base/state.h"
#include "tests/bench.h"

namespace {

// A range maps a number by its distance from Min: Line2 is 2 - 1 + 5, so LAN6, and Pane1 with its
// empty target is plain "3". LAN0 and LAN1 are crossed on purpose to test precedence. Custom
// exists only once a test adds it, and nothing is ever called Nowhere.
constexpr std::string_view kVirtualNames = R"(
    <VirtualName Name="Summary" MapTo="results"/>
    <VirtualName Name="Pane" MapTo=""><Range Min="1" Max="2" StartingPhysicalIndex="3"/></VirtualName>
    <VirtualName Name="Line" MapTo="LAN"><Range Min="1" Max="2" StartingPhysicalIndex="5"/></VirtualName>
    <VirtualName Name="LAN0" MapTo="LAN1"/>
    <VirtualName Name="LAN1" MapTo="LAN0"/>
    <VirtualName Name="Wake" MapTo="ALARM0"/>
    <VirtualName Name="Door" MapTo="Custom"/>
    <VirtualName Name="Live" MapTo="Trace2"/>
    <VirtualName Name="Lost" MapTo="Nowhere"/>)";

/// A bench that was opened by a logical name.
class VirtualNames : public testing::Test {
protected:
    VirtualNames() {
        std::string text = storeBefore_;
        // Goes in before the last closing tag, keeping what the store already holds. The logical
        // name leads to the session, the session to the hardware asset, and that to the bench's
        // analyzer.
        text.insert(text.rfind("</IviConfigurationStore>"),
                    "<HardwareAsset Name='Bench' IOResourceDescriptor='" + bench.analyzer.Resource() + "'/>" +
                        "<DriverSession Name='Session' HardwareAsset='Bench'>" + std::string(kVirtualNames) +
                        "</DriverSession><LogicalName Name='Analyzer' Session='Session'/>");
        ReplaceFile(store_, text);
        // Only after the file is written, because the names have to be in the store when the
        // session opens.
        Reopen("Analyzer");
    }
    // The store is a file shared beyond this fixture, so its former text is put back after each
    // test.
    ~VirtualNames() override { ReplaceFile(store_, storeBefore_); }

    void Reopen(std::string_view resource) {
        bench.host->Close();
        EXPECT_EQ(bench.host->Initialize(Bstr(resource).Get(), kOn, kOff, nullptr), S_OK) << TakeErrorText();
        // Drops the traffic of opening, so that tests see only their own commands.
        bench.analyzer.TakeReceived();
    }

    Bench bench{kTrb};

private:
    const std::filesystem::path store_ = StateFile("IviConfigurationStore.xml");
    // Read through store_, which must therefore be declared first, and before the constructor's
    // body changes the file.
    const std::string storeBefore_ = ReadFile(store_);
};

template <class Collection>
auto Item(const ComPtr<Collection>& collection, std::string_view name) {
    return Get(collection, &Collection::get_Item, Bstr(name).Get());
}

/// Why the collection has no item of this name; "" when it has one.
template <class Collection>
std::string Refusal(const ComPtr<Collection>& collection, std::string_view name) {
    // decltype does not run Item; it only supplies the pointer type, so the lookup happens once,
    // below, where failure is allowed.
    decltype(Item(collection, name)) item;
    return FAILED(collection->get_Item(Bstr(name).Get(), item.Out())) ? TakeErrorText() : "";
}

/// The item at the index is listed under its virtual name, and found by that and by its physical one.
template <class Collection>
void ExpectNamed(const ComPtr<Collection>& collection, int32_t index, const std::string& virtualName,
                 std::string_view physicalName) {
    SCOPED_TRACE(virtualName);
    // Indexes count from 1, so LAN5 is number 6.
    EXPECT_EQ(Get(collection, &Collection::get_Name, index), virtualName);
    const auto item = Item(collection, physicalName);
    // Compares pointers: both names must lead to the same object, not to two equal ones.
    EXPECT_EQ(Item(collection, virtualName).Get(), item.Get());
    // Case and outer spaces do not count: " LINE1 " finds Line1.
    EXPECT_EQ(Item(collection, " " + UpperCase(virtualName) + " ").Get(), item.Get());
}

TEST_F(VirtualNames, ReachThePersonalities) {
    const auto traces = bench.Select<IMervonEdgeGSMEdgeEVMTraces>("EdgeGSM");
    ExpectNamed(traces, 2, "Summary", "Results");
    // An item without a virtual name is listed under its physical one.
    EXPECT_EQ(Get(traces, &IMervonEdgeGSMEdgeEVMTraces::get_Name, 1), "RawIQ");
    EXPECT_EQ(Refusal(traces, "Lost"), "MervonEdgeGSM: Unknown physical repeated capability selector.");

    const auto windows = bench.Select<IMervonWCDMADisplayWindows>("WCDMA");
    ExpectNamed(windows, 3, "Pane1", "3");
    ExpectNamed(windows, 4, "Pane2", "4");
    // The range ends at 2, so Pane3 is not carried on to window 5.
    EXPECT_EQ(Refusal(windows, "Pane3"), "MervonWCDMA: Unknown physical repeated capability selector.");
}

TEST_F(VirtualNames, HoldInEveryCollectionOfTheHost) {
    ExpectNamed(bench.Host<IMervonEvents>(), 6, "Line1", "LAN5");
    ExpectNamed(bench.Host<IIviLxiSyncEvents>(), 7, "Line2", "LAN6");
    ExpectNamed(bench.Host<IMervonStateTriggers>(), 6, "Line1", "LAN5");
    ExpectNamed(bench.Host<IMervonTriggerSources>(), 6, "Line1", "LAN5");
    ExpectNamed(bench.Host<IIviLxiSyncTriggerSources>(), 7, "Line2", "LAN6");
    ExpectNamed(bench.Host<IMervonTriggerAlarms>(), 1, "Wake", "ALARM0");
    ExpectNamed(bench.Host<IIviLxiSyncTriggerAlarms>(), 1, "Wake", "ALARM0");
    ExpectNamed(bench.Host<IIviSpecAnTraces>(), 2, "Live", "Trace2");
}

TEST_F(VirtualNames, HoldForAnItemThatIsAddedLater) {
    const auto sources = bench.Host<IMervonTriggerSources>();
    EXPECT_EQ(Refusal(sources, "Door"), "Mervon: Unknown physical repeated capability selector.");
    // ASSERT, because the check below makes no sense without the added item.
    ASSERT_EQ(sources->Add(Bstr("Custom").Get()), S_OK);
    ExpectNamed(sources, 9, "Door", "Custom");
}

TEST_F(VirtualNames, RemoveTheItemFromTheAnalyzerToo) {
    const auto addAndRemove = [&](const auto& collection) {
        EXPECT_TRUE(bench.Sent(collection->Add(Bstr("Custom").Get())).ends_with("ADD \"Custom\""));
        // Removed by its virtual name in lower case, while the command must carry the physical
        // "Custom".
        const std::string sent = bench.Sent(collection->Remove(Bstr("door").Get()));
        EXPECT_NE(Refusal(collection, "Custom"), "");
        return sent;
    };
    EXPECT_EQ(addAndRemove(bench.Host<IMervonTriggerSources>()), "TRIG:LXI:LAN:REM \"Custom\"");
    EXPECT_EQ(addAndRemove(bench.Host<IIviLxiSyncTriggerSources>()), "TRIG:LXI:LAN:REM \"Custom\"");
    EXPECT_EQ(addAndRemove(bench.Host<IMervonStateTriggers>()), "LXI:EVEN:INP:LAN:REM:EVEN \"Custom\"");
}

TEST_F(VirtualNames, ComeBeforePhysicalOnesAndNeverReachTheAnalyzer) {
    const auto events = bench.Host<IMervonEvents>();
    EXPECT_EQ(bench.Sent(Item(events, "Line2")->put_TSDelta(2)), "LXI:EVEN:LAN:TSD \"LAN6\", 2");
    // A name is mapped once only; mapping the result again would lead from LAN1 back to LAN0.
    EXPECT_EQ(bench.Sent(Item(events, "LAN0")->put_TSDelta(2)), "LXI:EVEN:LAN:TSD \"LAN1\", 2");
    // The first item is the physical LAN0, listed under the virtual name that points to it.
    EXPECT_EQ(Get(events, &IMervonEvents::get_Name, 1), "LAN1");
}

TEST_F(VirtualNames, EndWithTheirSession) {
    // The store still holds the names, but opening by resource instead of logical name leaves them
    // out of the session.
    Reopen(bench.analyzer.Resource());
    EXPECT_EQ(Get(bench.Host<IMervonTriggerAlarms>(), &IMervonTriggerAlarms::get_Name, 1), "ALARM0");
    EXPECT_NE(Refusal(bench.Host<IMervonEvents>(), "Line1"), "");
    EXPECT_NE(Refusal(bench.Select<IMervonEdgeGSMEdgeEVMTraces>("EdgeGSM"), "Summary"), "");
}

}  // namespace
