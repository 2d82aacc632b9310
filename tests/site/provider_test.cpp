// The provider with a site's sessions: how it opens them, what it keeps from them, and their registers.
#include <gtest/gtest.h>

#include <functional>

#include "framework/object/io_manager.h"
#include "framework/support/buffers.h"
#include "framework/trace/tracer.h"
#include "framework/transport/visa_provider.h"
#include "mervon/object.h"
#include "mervon/registration.h"
#include "platform/registry/registry.h"
#include "tests/analyzer/analyzer.h"
#include "tests/framework/recorded_calls.h"
#include "tests/framework/test_driver.h"
#include "tests/fresh_home.h"
#include "tests/site/instrument.h"
#include "tests/site/register.h"

using adapter::Bus;
using adapter::Error;

namespace {

constexpr HRESULT kIoError = HResult(0x80044214);
constexpr HRESULT kIoTimeout = HResult(0x80044215);
constexpr HRESULT kModuleNotFound = HResult(0x8007007E);

class Provider : public testing::Test {
protected:
    void SetUp() override { RegisterSiteModule(); }
    void Open(const Instrument& instrument) { ASSERT_EQ(provider.Initialize(instrument.Resource()), S_OK); }

    template <class T>
    T Get(HRESULT (CDriverIOManager::*getter)(T*)) {
        T value{};
        EXPECT_EQ((io.*getter)(&value), S_OK);
        return value;
    }

    FreshHome home;
    Instrument gpib{"GPIB0::18::INSTR", Bus::Gpib}, vxi{"VXI0::24::INSTR", Bus::Vxi};
    const ComPtr<TestDriver> driver = TestDriver::Create();
    CVisaComIOProvider& provider = driver->Provider();
    CDriverIOManager& io = driver->IO();
};

/// Registers the class for a module that is not there.
void Break(const CLSID& clsid, std::string_view progId) {
    const auto change = [&](Registry& registry) {
        registry.SetValue(ClassKey(clsid) + "\\InprocServer32", "", "/nowhere/libGone.so");
        registry.SetValue(ClassKey(clsid) + "\\ProgID", "", progId);
    };
    ASSERT_EQ(ChangeRegistry(change), S_OK);
}

void ExpectError(std::string_view source, const IID& iid, std::string_view text) {
    ComPtr<IErrorInfo> error;
    ASSERT_EQ(GetErrorInfo(0, error.Out()), S_OK);
    Bstr value;
    GUID guid{};
    error->GetSource(value.Out());
    EXPECT_EQ(value.Utf8(), source);
    error->GetDescription(value.Out());
    EXPECT_EQ(value.Utf8(), text);
    error->GetGUID(&guid);
    EXPECT_EQ(guid, iid);
}

// ---- Opening

TEST_F(Provider, OnlyLinesWithoutEndAreSetToEndAtALineFeed) {
    const struct {
        const char* resource;
        Bus bus;
        const char* resourceClass;
        int32_t type;
        bool lineFeed;
    } buses[] = {
        {"GPIB1::18::INSTR", Bus::Gpib, "INSTR", 1, false},
        {"VXI1::24::INSTR", Bus::Vxi, "INSTR", 2, false},
        {"GPIB-VXI0::24::INSTR", Bus::GpibVxi, "INSTR", 3, false},
        {"ASRL1::INSTR", Bus::Serial, "INSTR", 4, true},
        {"PXI0::3::INSTR", Bus::Pxi, "INSTR", 0, false},
        {"TCPIP::bench::INSTR", Bus::Lan, "INSTR", 6, false},
        {"TCPIP::bench::inst0", Bus::Lan, "instr", 6, false},
        {"TCPIP::bench::5025::socket", Bus::Lan, "INSTR", 6, true},
        {"Alias", Bus::Lan, "SOCKET", 7, true},
        {"USB0::1::2::SOCKET7::INSTR", Bus::Usb, "INSTR", 8, false},
    };
    for (const auto& row : buses) {
        SCOPED_TRACE(row.resource);
        Instrument instrument(row.resource, row.bus, row.resourceClass);
        instrument.setup = {.timeout = 700, .terminator = '\r', .terminatorOn = false, .sendEnd = false};
        Open(instrument);
        EXPECT_EQ(Get(&CDriverIOManager::GetVisaInterfaceType), row.type);
        EXPECT_EQ(Get(&CDriverIOManager::GetTerminationCharacter), row.lineFeed ? '\n' : '\r');
        EXPECT_EQ(Get(&CDriverIOManager::GetTerminationCharacterEnabled), row.lineFeed);
        EXPECT_EQ(Get(&CDriverIOManager::GetSendEndEnabled), row.lineFeed);
        EXPECT_EQ(Get(&CDriverIOManager::GetIOTimeout), 700);
        EXPECT_EQ(instrument.TakeEvents(), "");
        provider.Close();
    }
}

TEST_F(Provider, ASiteIsAskedOnlyWhileItIsRegistered) {
    Open(gpib);
    RegisterSiteModule("-u");
    EXPECT_EQ(provider.Initialize(gpib.Resource()), E_IVI_RESOURCE_UNKNOWN);

    // This program is another module: the class stays with it when the site's is taken away once more.
    ASSERT_EQ(RegisterClass(CLSID_GlobalResourceManager), S_OK);
    RegisterSiteModule("-u");
    Registry registry;
    ASSERT_EQ(ReadRegistry(registry), S_OK);
    EXPECT_TRUE(registry.HasKey(ClassKey(CLSID_GlobalResourceManager)));
}

TEST_F(Provider, TheSecondManagerStandsInWithoutLeavingAnError) {
    Analyzer analyzer;
    Break(CLSID_GlobalResourceManager, "Site.Manager");
    ASSERT_EQ(provider.Initialize(analyzer.Resource()), S_OK);
    EXPECT_EQ(TakeErrorText(), "");
    EXPECT_EQ(io.InstrWrite("A"), S_OK);
    EXPECT_EQ(analyzer.Received(), Messages{"A"});
}

TEST_F(Provider, AClassThatCannotBeCreatedIsNamed) {
    Break(CLSID_FormattedIO488, "Site.Formatted");
    EXPECT_EQ(driver->Initialize(gpib.Resource()), kModuleNotFound);
    ExpectError("Site.Formatted", IFormattedIO488::Iid,
                "Could not create instance of VISA-COM FormattedIO488 Component. Make sure it is installed "
                "properly.");
    EXPECT_EQ(gpib.Sessions(), 0);

    // The site's module loads but has not this class: the code is that of the second attempt.
    ASSERT_EQ(ChangeRegistry([](Registry& registry) {
                  registry.SetValue(ClassKey(CLSID_ResourceManager) + "\\InprocServer32", "", SITE_MODULE);
              }),
              S_OK);
    Break(CLSID_GlobalResourceManager, "Site.Manager");
    EXPECT_EQ(driver->Initialize(gpib.Resource()), CLASS_E_CLASSNOTAVAILABLE);
    ExpectError("Site.Manager", IResourceManager::Iid,
                "Could not create instance of VISA-COM Global Resource Manager Component. Make sure it is "
                "installed properly.");
}

TEST_F(Provider, ASessionEndsWithTheLastDriverThatHoldsIt) {
    Open(gpib);
    Open(vxi);
    EXPECT_EQ(gpib.Sessions(), 0);

    ComPtr<IVisaSession> session;
    ComPtr<IMessage> message;
    ComPtr<IRegister> registers;
    ComPtr<IFormattedIO488> formatted;
    const auto handOut = [&] {
        EXPECT_EQ(provider.GetVisaSession(session.Out()), S_OK);
        EXPECT_EQ(provider.GetMessage(message.Out()), S_OK);
        EXPECT_EQ(provider.GetRegister(registers.Out()), S_OK);
        return provider.GetFormattedIO(formatted.Out());
    };
    EXPECT_EQ(provider.GetIOProviderType(), 3) << "the kind that hands over these objects";
    EXPECT_EQ(handOut(), S_OK);
    EXPECT_TRUE(registers);
    const ComPtr<TestDriver> other = TestDriver::Create();
    EXPECT_EQ(other->Provider().AdoptVisaComObjects(session.Get(), nullptr, formatted.Get()), E_INVALIDARG);
    EXPECT_EQ(other->Provider().AdoptVisaComObjects(session.Get(), message.Get(), formatted.Get()), S_OK);
    EXPECT_EQ(other->IO().SetIOTimeout(1234), S_OK);
    EXPECT_EQ(Get(&CDriverIOManager::GetIOTimeout), 1234);

    provider.Close();
    EXPECT_EQ(handOut(), S_FALSE);
    EXPECT_FALSE(session || message || registers || formatted);
    EXPECT_EQ(other->IO().RegisterOut8(1, 0, 5), S_OK);
    EXPECT_EQ(vxi.TakeEvents(), "<out 1x8 at 1:0>");
    other->Provider().Close();
    EXPECT_EQ(vxi.Sessions(), 0);
}

// ---- Failures

TEST_F(Provider, ASessionNeverSeesArgumentsThatMakeNoSense) {
    Open(gpib);
    const uint8_t data[] = {'A', '\n'};
    const double number[] = {1};
    const SAFEARRAYBOUND bounds[] = {{2, 0}, {2, 0}};
    const Variant bytes = ArrayOf<uint8_t>(VT_UI1, data), reals = ArrayOf<double>(VT_R8, number);
    const Variant table(VT_UI1, SafeArrayCreate(VT_UI1, 2, bounds));
    uint8_t buffer[2];
    const std::function<HRESULT()> calls[] = {
        [&] { return io.InstrWrite(nullptr, -1); },
        [&] { return io.InstrWrite(reals.Get().parray, 1); },
        [&] { return io.InstrWrite(table.Get().parray, 1); },
        [&] { return io.InstrWrite(bytes.Get().parray, 3); },
        [&] { return io.InstrWrite(bytes.Get().parray, -2); },
        [&] { return io.InstrWrite(data, nullptr); },
        [&] { return io.InstrRead(nullptr, 10); },
        [&] { return io.InstrRead(buffer, nullptr); },
    };
    for (const auto& call : calls) {
        SCOPED_TRACE(&call - calls);
        gpib.Say("1\n");
        EXPECT_EQ(call(), kIoError);
        EXPECT_NE(TakeErrorText(), "Mervon: IO error: .");
        EXPECT_EQ(gpib.TakeEvents(), "<clear>");
    }
}

TEST_F(Provider, AWriteThatIsNotTakenWholeFails) {
    Open(gpib);
    gpib.takesAtMost = 2;
    const uint8_t data[] = {'A', 'B', 'C', '\n'};
    int32_t written = 0;
    const std::function<HRESULT()> writes[] = {
        [&] { return io.InstrWrite("ABC"); },
        [&] { return io.InstrWrite(data, &written); },
        [&] { return io.FormattedWriteString("ABC\n", true); },
    };
    for (const auto& write : writes) {
        EXPECT_EQ(write(), kIoError);
        EXPECT_TRUE(TakeErrorText().starts_with("Mervon: IO error: The instrument took "));
        EXPECT_EQ(gpib.TakeEvents(), "AB<clear>");
    }
    EXPECT_EQ(written, 2);
}

// ---- A site's own formatted I/O

/// Notes the arguments that the built-in class makes nothing of.
struct FormattedSpy final : ComObject<IFormattedIO488> {
    HRESULT SetBufferSize(VisaBuffer buffers, int32_t bytes) override {
        seen = {buffers, bytes};
        return S_OK;
    }
    HRESULT WriteNumber(VARIANT value, VisaElementType type, VARIANT_BOOL) override {
        seen = {value.vt, type};
        return S_OK;
    }
    HRESULT ReadNumber(VisaElementType, VARIANT_BOOL, VARIANT* value) override {
        *value = Variant("5").Detach();
        return S_OK;
    }

    HRESULT get_IO(IMessage**) override { return E_NOTIMPL; }
    HRESULT putref_IO(IMessage*) override { return E_NOTIMPL; }
    HRESULT get_InstrumentBigEndian(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT put_InstrumentBigEndian(VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT WriteString(BSTR, VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT WriteList(const VARIANT*, VisaElementType, BSTR, VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT WriteIEEEBlock(BSTR, const VARIANT*, VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT ReadString(BSTR*) override { return E_NOTIMPL; }
    HRESULT ReadList(VisaElementType, BSTR, VARIANT*) override { return E_NOTIMPL; }
    HRESULT ReadIEEEBlock(VisaElementType, VARIANT_BOOL, VARIANT_BOOL, VARIANT*) override {
        return E_NOTIMPL;
    }
    HRESULT FlushWrite(VARIANT_BOOL) override { return E_NOTIMPL; }
    HRESULT FlushRead() override { return E_NOTIMPL; }
    HRESULT DiscardWrite() override { return E_NOTIMPL; }

    std::pair<int, int> seen;
};

TEST_F(Provider, FormattedIOGetsTheBuffersAndTypesThatItKnows) {
    Open(gpib);
    const auto spy = MakeComObject<FormattedSpy>();
    const auto message = provider.Session().As<IMessage>();
    ASSERT_EQ(provider.AdoptVisaComObjects(message.Get(), message.Get(), spy.Get()), S_OK);
    driver->flags.QueryInstrumentStatus = true;

    for (const auto& [mask, passed] : {std::pair(0x10, 0x10), {0x20, 0x20}, {0x30, 0x30}, {0x11, 0x30}}) {
        EXPECT_EQ(io.FormattedSetBufferSize(mask, 4096), S_OK);
        EXPECT_EQ(spy->seen, std::pair(passed, 4096));
    }
    EXPECT_EQ(io.FormattedWriteNumber<uint8_t>(5, false), S_OK);
    EXPECT_EQ(spy->seen, (std::pair<int, int>(VT_UI1, VT_UI1)));
    EXPECT_EQ(io.FormattedWriteNumber(Variant(5).Get(), VT_UI4, false), S_OK);
    EXPECT_EQ(spy->seen, (std::pair<int, int>(VT_I4, VT_I2)));
    EXPECT_EQ(gpib.TakeEvents(), "");

    int32_t number = 0;
    EXPECT_EQ(io.FormattedReadNumber(&number, true), E_FAIL) << "a number comes as a real";
}

// ---- Registers

TEST_F(Provider, EveryRegisterOperationReachesItsRegistersOrSaysWhyNot) {
    Open(vxi);
    driver->flags.QueryInstrumentStatus = true;
    const uint8_t bytes[] = {0x81, 0x02};
    const uint16_t words[] = {0x8001, 0x0203};
    const uint32_t longs[] = {0x80010203, 0x04050607};
    struct Read {
        uint8_t byte, bytes[2];
        uint16_t word, words[2];
        uint32_t single, longs[2];
        bool operator==(const Read&) const = default;
    } read{};
    const std::pair<std::function<HRESULT()>, std::string> operations[] = {
        {[&] { return io.RegisterOut8(1, 0, 0xF1); }, "<out 1x8 at 1:0>"},
        {[&] { return io.RegisterOut16(2, 0, 0xF102); }, "<out 1x16 at 2:0>"},
        {[&] { return io.RegisterOut32(3, 70000, 0xF1020304); }, "<out 1x32 at 3:70000>"},
        {[&] { return io.RegisterMoveOut8(1, 8, bytes); }, "<out 2x8 at 1:8>"},
        {[&] { return io.RegisterMoveOut16(2, 8, words); }, "<out 2x16 at 2:8>"},
        {[&] { return io.RegisterMoveOut32(3, 8, longs); }, "<out 2x32 at 3:8>"},
        {[&] { return io.RegisterIn8(1, 0, &read.byte); }, "<in 1x8 at 1:0>"},
        {[&] { return io.RegisterIn16(2, 0, &read.word); }, "<in 1x16 at 2:0>"},
        {[&] { return io.RegisterIn32(3, 70000, &read.single); }, "<in 1x32 at 3:70000>"},
        {[&] { return io.RegisterMoveIn8(1, 8, read.bytes); }, "<in 2x8 at 1:8>"},
        {[&] { return io.RegisterMoveIn16(2, 8, read.words); }, "<in 2x16 at 2:8>"},
        {[&] { return io.RegisterMoveIn32(3, 8, read.longs); }, "<in 2x32 at 3:8>"},
    };

    for (const auto& [operation, access] : operations) {
        vxi.FailNext(Error::kOther);
        EXPECT_EQ(operation(), kIoError) << access;
        EXPECT_EQ(TakeErrorText(), "Mervon: IO error: The bus fails.");
        EXPECT_EQ(vxi.TakeEvents(), access + "<clear>*ESR?\n<END>");
    }
    EXPECT_TRUE(read == Read{});
    EXPECT_FALSE(Get(&CDriverIOManager::IsTimeout));
    vxi.FailNext(Error::kTimeout);
    EXPECT_EQ(io.RegisterOut8(1, 0, 0), kIoTimeout);
    vxi.TakeEvents();

    auto& tracer = static_cast<CTraceOwner&>(driver->Tracer());
    tracer.SetTraceState(true);
    tracer.TraceName = home.Path() / "run";
    ASSERT_EQ(tracer.OpenTraceFile(), S_OK);
    for (const auto& [operation, access] : operations) {
        EXPECT_EQ(operation(), S_OK) << access;
        EXPECT_EQ(vxi.TakeEvents(), access + "*ESR?\n<END>");
    }
    EXPECT_TRUE((read == Read{0xF1, {0x81, 2}, 0xF102, {0x8001, 0x0203}, 0xF1020304, {longs[0], longs[1]}}));
    EXPECT_TRUE(Get(&CDriverIOManager::IsTimeout)) << "only a timed operation forgets a time-out";
    tracer.CloseTraceFile();
    // A trace shows all values of 32 bits as signed.
    EXPECT_EQ(RecordedCalls(home.Path() / "run.xml"), R"(
RegisterOut8 space=1 offset=0 val=241
RegisterOut16 space=2 offset=0 val=61698
RegisterOut32 space=3 offset=70000 val=-251526396
RegisterMoveOut8 space=1 offset=8 length=2 buf=2
RegisterMoveOut16 space=2 offset=8 length=2 buf=2
RegisterMoveOut32 space=3 offset=8 length=2 buf=2
RegisterIn8 space=1 offset=0 val=241
RegisterIn16 space=2 offset=0 val=61698
RegisterIn32 space=3 offset=70000 val=-251526396
RegisterMoveIn8 space=1 offset=8 length=2 buf=2
RegisterMoveIn16 space=2 offset=8 length=2 buf=2
RegisterMoveIn32 space=3 offset=8 length=2 buf=2
IsTimeout pbTimeout=true)");

    Open(gpib);
    for (const auto& [operation, access] : operations) {
        EXPECT_EQ(operation(), kIoError) << access;
        EXPECT_EQ(TakeErrorText(), "Mervon: IO error: This instrument connection has no registers.");
    }
}

}  // namespace
