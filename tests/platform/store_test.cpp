#include "platform/store/store.h"

#include <gtest/gtest.h>

#include <thread>
#include <type_traits>

#include "mervon/error.h"
#include "mervon/owned.h"
#include "platform/base/file.h"
#include "tests/fresh_home.h"

using namespace mervon;

namespace {

/// What a getter gives: text, an object or a plain value.
template <class Object, class Interface, class Value>
auto Read(const ComPtr<Object>& object, HRESULT (Interface::*getter)(Value*)) {
    const auto read = [&](Value* value) { EXPECT_EQ((object.Get()->*getter)(value), S_OK); };
    if constexpr (std::is_same_v<Value, BSTR>) {
        Bstr text;
        read(text.Out());
        return text.Utf8();
    } else if constexpr (std::is_pointer_v<Value>) {
        ComPtr<std::remove_pointer_t<Value>> other;
        read(other.Out());
        return other;
    } else {
        Value value{};
        read(&value);
        return value;
    }
}

template <class Item, class Collection, class Key>
ComPtr<Item> ItemOf(const ComPtr<Collection>& collection, Key key) {
    ComPtr<Item> item;
    EXPECT_EQ(collection->get_Item(Variant(key).Get(), item.Out()), S_OK);
    return item;
}

template <class Component>
ComPtr<Component> ComponentOf(const ComPtr<IIviDataComponentCollection>& components, std::string_view name) {
    return ItemOf<IIviDataComponent>(components, name).template As<Component>();
}

class StoreTest : public testing::Test {
protected:
    StoreTest() { EXPECT_EQ(CreateInstance(CLSID_IviConfigStore, store_), S_OK); }

    std::filesystem::path File() const { return home_.Path() / "IviConfigurationStore.xml"; }

    HRESULT Load() {
        return store_->Deserialize(Bstr(Read(store_, &IIviConfigStore::get_MasterLocation)).Get());
    }

    ComPtr<IIviDriverSession> Session(std::string_view name) const {
        ComPtr<IIviDriverSession> session;
        store_->GetDriverSession(Bstr(name).Get(), session.Out());
        return session;
    }

    FreshHome home_;
    ComPtr<IIviConfigStore> store_;
};

/// Puts `lines` where the store's elements stand; the first is line 2.
std::string Store(std::string_view lines) {
    return "<IviConfigurationStore>\n" + std::string(lines) + "\n</IviConfigurationStore>\n";
}

}  // namespace

TEST_F(StoreTest, GivesTheSessionBehindALogicalName) {
    ReplaceFile(File(), Store(R"(
        <HardwareAsset Name="Bench" IOResourceDescriptor="TCPIP::192.168.0.20::5025::SOCKET"/>
        <DriverSession Name="BenchSession" HardwareAsset="Bench" RangeCheck="false" Simulate="True"
                       DriverSetup="Trace=true">
            <VirtualName Name="Größe" MapTo="IviTrace">
                <Range Min="1" Max="2" StartingPhysicalIndex="5"/>
            </VirtualName>
            <Structure Name="Configurable Initial Settings">
                <String Name="model" Value="K2359T"/>
                <Integer Name="count" Value="-7"/>
                <Real Name="span" Value="1.5E6"/>
                <Boolean Name="fast" Value="true"/>
                <APIReference Name="api"/>
            </Structure>
        </DriverSession>
        <LogicalName Name="Analyzer" Session="BenchSession"/>)"));
    ASSERT_EQ(Load(), S_OK) << TakeErrorText();
    const auto session = Session("Analyzer");
    EXPECT_TRUE(Session("BenchSession"));
    EXPECT_FALSE(Session("analyzer"));
    store_.Reset();
    ASSERT_TRUE(session);

    const auto asset = Read(session, &IIviDriverSession::get_HardwareAsset);
    EXPECT_EQ(Read(asset, &IIviHardwareAsset::get_IOResourceDescriptor), "TCPIP::192.168.0.20::5025::SOCKET");
    EXPECT_EQ(Read(session, &IIviDriverSession::get_DriverSetup), "Trace=true");
    EXPECT_EQ(Read(session, &IIviDriverSession::get_Cache), VARIANT_TRUE);
    EXPECT_EQ(Read(session, &IIviDriverSession::get_RangeCheck), VARIANT_FALSE);
    EXPECT_EQ(Read(session, &IIviDriverSession::get_Simulate), VARIANT_TRUE);
    EXPECT_EQ(Read(session, &IIviDriverSession::get_InterchangeCheck), VARIANT_FALSE);

    const auto names = Read(session, &IIviDriverSession::get_VirtualNames);
    ASSERT_EQ(Read(names, &IIviVirtualNameCollection::get_Count), 1);
    const auto name = ItemOf<IIviVirtualName>(names, 1);
    EXPECT_EQ(Read(name, &IIviVirtualName::get_Name), "Größe");
    EXPECT_EQ(Read(name, &IIviVirtualName::get_MapTo), "IviTrace");
    const auto range = ItemOf<IIviVirtualRange>(Read(name, &IIviVirtualName::get_VirtualRanges), 1);
    EXPECT_EQ(Read(range, &IIviVirtualRange::get_Min), 1);
    EXPECT_EQ(Read(range, &IIviVirtualRange::get_Max), 2);
    EXPECT_EQ(Read(range, &IIviVirtualRange::get_StartingPhysicalIndex), 5);

    const auto components = Read(session, &IIviDriverSession::get_DataComponents);
    ASSERT_EQ(Read(components, &IIviDataComponentCollection::get_Count), 1);
    const auto structure = ComponentOf<IIviStructure>(components, "Configurable Initial Settings");
    const auto settings = Read(structure, &IIviStructure::get_DataComponents);
    EXPECT_EQ(Read(ComponentOf<IIviString>(settings, "model"), &IIviString::get_Value), "K2359T");
    EXPECT_EQ(Read(ComponentOf<IIviInteger>(settings, "count"), &IIviInteger::get_Value), -7);
    EXPECT_EQ(Read(ComponentOf<IIviReal>(settings, "span"), &IIviReal::get_Value), 1.5e6);
    EXPECT_EQ(Read(ComponentOf<IIviBoolean>(settings, "fast"), &IIviBoolean::get_Value), VARIANT_TRUE);
    EXPECT_EQ(Read(ItemOf<IIviDataComponent>(settings, 5), &IIviDataComponent::get_Type), "APIReference");
    EXPECT_FALSE(ComponentOf<IIviString>(settings, "count"));

    ComPtr<IIviDataComponent> missing;
    for (const Variant& key : {Variant("Model"), Variant(0), Variant(6), Variant(-1), Variant(1.0)})
        EXPECT_EQ(settings->get_Item(key.Get(), missing.Out()), DISP_E_BADINDEX);
}

TEST_F(StoreTest, ReportsAFaultByFileAndLineAndTellsWhatToDo) {
    const struct {
        std::string_view lines;
        std::string fault;
    } cases[] = {
        {"<DriverSession Name='a'>", "3: not well-formed XML: Start-end tags mismatch"},
        {"\n<DriverSesion Name='a'/>", "3: <DriverSesion> cannot stand in <IviConfigurationStore>"},
        {"<Range Min='1'/>", "2: <Range> cannot stand in <IviConfigurationStore>"},
        {"<SoftwareModule/>", "2: <SoftwareModule> needs Name=\"...\""},
        {"<LogicalName Name='a' Sesion='b'/>", "2: <LogicalName> needs Session=\"...\""},
        {"<HardwareAsset Name='a' IOResourceDescriptor='b' Port='c'/>",
         "2: <HardwareAsset> has no \"Port\", only Name IOResourceDescriptor"},
        {"<DriverSession Name='a' Cache='yes'/>", "2: Cache must be true or false, not \"yes\""},
        {"<SoftwareModule Name='a'>\n<Integer Name='b' Value='12V'/></SoftwareModule>",
         "3: Value must be a whole number, not \"12V\""},
        {"<SoftwareModule Name='a'><Real Name='b' Value='1,5'/></SoftwareModule>",
         "2: Value must be a number, not \"1,5\""},
        {"<DriverSession Name='a'><VirtualName Name='b' MapTo='c'>\n"
         "<Range Min='0' Max='2000000000' StartingPhysicalIndex='0'/></VirtualName></DriverSession>",
         "3: Max must be a whole number from 0 to 9999, not \"2000000000\""},
        {"SoftwareModule Name='a'/>", "2: text between the elements; is a \"<\" missing?"},
        {"<DriverSession Name='a' HardwareAsset='b'/>", "2: there is no <HardwareAsset> named \"b\""},
        {"<LogicalName Name='a' Session='b'/>", "2: there is no <DriverSession> named \"b\""},
        {"<SoftwareModule Name='a'/>\n<SoftwareModule Name='a'/>",
         "3: a second <SoftwareModule> named \"a\""},
    };
    for (const auto& [lines, fault] : cases) {
        ReplaceFile(File(), Store(lines));
        EXPECT_EQ(Load(), E_FAIL);
        EXPECT_EQ(TakeErrorText(), File().string() + ":" + fault);
    }
}

TEST_F(StoreTest, RefusesElementsNestedWithoutEnd) {
    std::string lines = "<SoftwareModule Name='a'>";
    for (int i = 0; i < 100000; ++i) lines += "<Structure Name='a'>";
    for (int i = 0; i < 100000; ++i) lines += "</Structure>";
    ReplaceFile(File(), Store(lines + "</SoftwareModule>"));
    EXPECT_EQ(Load(), E_FAIL);
    EXPECT_EQ(TakeErrorText(), File().string() + ":2: the elements are nested too deeply");
}

TEST_F(StoreTest, AMissingFileIsNoFault) {
    EXPECT_EQ(Load(), IVI_E_STORE_NOT_FOUND);
    EXPECT_EQ(TakeErrorText(), "");
    ComPtr<IIviSoftwareModuleCollection> modules;
    EXPECT_EQ(store_->get_SoftwareModules(modules.Out()), E_UNEXPECTED);
}

TEST_F(StoreTest, AProcessCanHaveAStoreOfItsOwn) {
    EXPECT_EQ(Read(store_, &IIviConfigStore::get_ProcessDefaultLocation), "");
    ASSERT_EQ(store_->put_ProcessDefaultLocation(Bstr("/srv/store.xml").Get()), S_OK);
    ComPtr<IIviConfigStore> other;
    CreateInstance(CLSID_IviConfigStore, other);
    EXPECT_EQ(Read(other, &IIviConfigStore::get_ProcessDefaultLocation), "/srv/store.xml");
    EXPECT_EQ(store_->put_ProcessDefaultLocation(nullptr), S_OK);
}

TEST_F(StoreTest, AddsTheModulesThatAreMissingAndNothingElse) {
    const SoftwareModuleEntry modules[] = {{"Mvr", {}}, {"MervonWCDMA", {{"PersonalityName", "WCDMA"}}}};
    ASSERT_EQ(AddSoftwareModules(modules), S_OK) << TakeErrorText();
    EXPECT_EQ(ReadFile(File()),
              "<?xml version=\"1.0\"?>\n"
              "<IviConfigurationStore>\n"
              "    <SoftwareModule Name=\"Mvr\" />\n"
              "    <SoftwareModule Name=\"MervonWCDMA\">\n"
              "        <String Name=\"PersonalityName\" Value=\"WCDMA\" />\n"
              "    </SoftwareModule>\n"
              "</IviConfigurationStore>\n");

    const std::string edited = Store(
        "    <!-- ours -->\n\n    <SoftwareModule Name=\"MervonWCDMA\"/>\n    <DriverSession  Name='a'/>");
    ReplaceFile(File(), edited);
    ASSERT_EQ(AddSoftwareModules(std::span(modules).last(1)), S_OK);
    EXPECT_EQ(ReadFile(File()), edited);
    ASSERT_EQ(AddSoftwareModules(modules), S_OK);
    EXPECT_EQ(ReadFile(File()), Store("    <SoftwareModule Name=\"Mvr\" />\n"
                                      "    <!-- ours -->\n\n    <SoftwareModule Name=\"MervonWCDMA\" />\n"
                                      "    <DriverSession Name=\"a\" />"));

    const std::string torn = edited.substr(0, edited.size() / 2);
    ReplaceFile(File(), torn);
    EXPECT_EQ(AddSoftwareModules(modules), E_FAIL);
    EXPECT_EQ(ReadFile(File()), torn);
}

TEST_F(StoreTest, ModulesAddedAtTheSameTimeAllStay) {
    const char* names[] = {"a", "b", "c", "d", "e", "f"};
    std::vector<std::thread> threads;
    for (const char* name : names)
        threads.emplace_back([name] {
            EXPECT_EQ(AddSoftwareModules(std::vector<SoftwareModuleEntry>{{name, {}}}), S_OK);
        });
    for (std::thread& thread : threads) thread.join();
    ASSERT_EQ(Load(), S_OK);
    EXPECT_EQ(
        Read(Read(store_, &IIviConfigStore::get_SoftwareModules), &IIviSoftwareModuleCollection::get_Count),
        6);
}
