// A client's own object may aggregate a driver's root: the two are then one object.
#include "framework/hosting/personality_protocol.h"
#include "mervon/edgegsm.h"
#include "mervon/wcdma.h"
#include "tests/bench.h"

namespace {

// An interface that the driver cannot know, so an answer to it can come from the rack alone.
struct IRack : IUnknown {
    static constexpr GUID Iid = GuidFromName("IRack");
};

/// Has an interface of its own, and passes on one of the driver's.
class Rack final : public IRack {
public:
    // The rack gives itself as the outer object and asks for IUnknown, the one interface COM
    // allows in such a request. What comes back is the driver's own IUnknown, which does not
    // delegate to the rack.
    Rack(const CLSID& driver, const IID& passedOn) : passedOn_(passedOn) {
        InstallDrivers();
        EXPECT_EQ(CoCreateInstance(driver, this, CLSCTX_ALL, IUnknown::Iid, inner.OutVoid()), S_OK);
    }
    ~Rack() {
        // The driver goes while the rack can still take its calls. After that each AddRef must
        // have been matched by a Release, so a test has to let go of its pointers before its rack
        // ends.
        inner.Reset();
        EXPECT_EQ(references, 0u);
    }

    HRESULT QueryInterface(const IID& iid, void** object) override {
        // This asks the driver's own IUnknown. Asking one of its other interfaces would lead back
        // into this method without end.
        if (iid == passedOn_) return inner->QueryInterface(iid, object);
        *object = iid == IUnknown::Iid || iid == IRack::Iid ? this : nullptr;
        if (!*object) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    // The rack lives on the stack or in a fixture, so the count is kept for comparison and
    // reaching zero destroys nothing.
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }

    template <class Interface>
    ComPtr<Interface> As() {
        return ComPtr<IRack>(this).As<Interface>();
    }

    // The way to what the rack withholds: IDispatch, for example, is refused by the rack but given
    // by this pointer.
    ComPtr<IUnknown> inner;
    uint32_t references = 0;

private:
    const IID passedOn_;
};

HRESULT Invoke(const Rack& rack, std::u16string name, std::span<VARIANT> values) {
    // The rack does not pass on IDispatch, so the call goes through the inner object. The name is
    // taken by value because GetIDsOfNames wants characters that are not const.
    const auto control = rack.inner.As<IDispatch>();
    char16_t* names[] = {name.data()};
    DISPID id = DISPID_UNKNOWN;
    control->GetIDsOfNames(GUID_NULL, names, 1, 0, &id);
    DISPPARAMS arguments{.rgvarg = values.data(), .cArgs = static_cast<uint32_t>(values.size())};
    return control->Invoke(id, GUID_NULL, 0, DISPATCH_METHOD, &arguments, nullptr, nullptr, nullptr);
}

/// The host aggregates no personality, so the rack has to start its own.
void StartPersonality(const Rack& rack) {
    // The argument array holds a plain copy of this VARIANT, so the variable has to outlive the
    // calls. The boolean below owns no memory, and its temporary may go at once.
    const Variant model(kHvk);
    VARIANT values[kInitializePersonalityCount] = {};
    // Only the type is set and the rest stays zero, which makes these typed arguments with a null
    // pointer.
    for (const size_t object : {kHostObject, kConfigurationSession, kTracerState})
        values[object].vt = VT_UNKNOWN;
    for (const size_t text : {kPersonalityName, kIoResourceDescriptor}) values[text].vt = VT_BSTR;
    values[kInstrumentModel] = model.Get();
    values[kSimulate] = Variant(true).Get();
    EXPECT_EQ(Invoke(rack, u"InitializePersonality", values), S_OK);
    EXPECT_EQ(Invoke(rack, u"FinalInitializePersonality", std::span(values, 2)), S_OK);
    EXPECT_EQ(Invoke(rack, u"SelectPersonality", {}), S_OK);
}

/// The rack passes on the getter's interface, but not the child.
template <class Interface, class Child>
void ExpectOneObject(Rack& rack, HRESULT (Interface::*getChild)(Child**)) {
    EXPECT_EQ(rack.references, 0u);
    const auto driver = rack.As<Interface>();
    ASSERT_TRUE(driver);
    const auto child = Get(driver, getChild);
    ASSERT_TRUE(child);
    // One reference for the driver and one for the child, both counted by the rack. The inner
    // object itself adds none, since the count was 0 after its creation.
    EXPECT_EQ(rack.references, 2u);

    const ComPtr<IUnknown> parts[] = {driver.Get(), child.Get(), rack.inner.As<IDispatch>().Get(),
                                      rack.inner.As<ISupportErrorInfo>().Get(),
                                      rack.inner.As<IProvideClassInfo>().Get()};
    for (const ComPtr<IUnknown>& part : parts) {
        // COM takes two pointers for the same object when they give the same IUnknown, so each
        // part has to lead to the rack.
        EXPECT_EQ(part.As<IUnknown>().Get(), &rack);
        EXPECT_EQ(part.As<IRack>().Get(), &rack);
        EXPECT_EQ(part.As<Interface>().Get(), driver.Get());
        // Even the child's own pointer is refused its interface, because the question ends in the
        // rack, which answers to IUnknown, IRack and the one it passes on.
        EXPECT_FALSE(part.As<Child>()) << "what the whole object has is for the rack to say";
    }
    // The inner IUnknown is the exception: it answers with itself and knows nothing of the rack.
    EXPECT_EQ(rack.inner.As<IUnknown>().Get(), rack.inner.Get());
    EXPECT_FALSE(rack.inner.As<IRack>());
}

/// The rack does not pass on the collection.
template <class Collection>
void ExpectItemApart(Rack& rack, std::string_view name) {
    auto item = Get(rack.inner.As<Collection>(), &Collection::get_Item, Bstr(name).Get());
    ASSERT_TRUE(item);
    // An item has an identity of its own, in contrast to a child, and does not delegate its
    // questions to the rack.
    EXPECT_NE(item.template As<IUnknown>().Get(), &rack);
    EXPECT_FALSE(item.template As<IRack>());
    // Nothing but the item is released between the two readings, so a lower count means that it
    // held the rack.
    const uint32_t whileHeld = rack.references;
    item.Reset();
    EXPECT_LT(rack.references, whileHeld) << "an item keeps the whole object alive";
}

TEST(Aggregation, OfEdgeGSM) {
    Rack rack(CLSID_MervonEdgeGSM, IMervonEdgeGSM::Iid);
    StartPersonality(rack);
    ExpectOneObject(rack, &IMervonEdgeGSM::get_EdgeEVM);
    ExpectItemApart<IMervonEdgeGSMEdgeEVMTraces>(rack, "Results");
}

TEST(Aggregation, OfWCDMA) {
    Rack rack(CLSID_MervonWCDMA, IMervonWCDMA::Iid);
    StartPersonality(rack);
    ExpectOneObject(rack, &IMervonWCDMA::get_ACP);
    ExpectItemApart<IMervonWCDMAACPTraces>(rack, "Results");
}

TEST(Aggregation, OfTheHost) {
    Rack rack(CLSID_Mervon, IMervon::Iid);
    // The host opens a session of its own, so a simulated Initialize takes the place of
    // StartPersonality.
    EXPECT_EQ(rack.As<IMervon>()->Initialize(Bstr("").Get(), kOff, kOff, Bstr("Simulate=true").Get()), S_OK);
    ExpectOneObject(rack, &IMervon::get_System);
    ExpectItemApart<IIviSpecAnTraces>(rack, "Trace1");
}

TEST(Aggregation, TheOuterObjectHasToAskForIUnknown) {
    Rack rack(CLSID_Mervon, IMervon::Iid);
    ComPtr<IMervon> driver;
    EXPECT_EQ(CoCreateInstance(CLSID_Mervon, &rack, CLSCTX_ALL, IMervon::Iid, driver.OutVoid()),
              CLASS_E_NOAGGREGATION);
    EXPECT_FALSE(driver);
}

/// A bench whose host is inside a rack that passes on IMervon alone.
class AggregatedHost : public testing::Test {
protected:
    AggregatedHost() {
        // The bench comes with a host that stands alone. It is closed and replaced by the one in
        // the rack, which then connects to the same analyzer.
        bench.host->Close();
        bench.host = rack.As<IMervon>();
        EXPECT_EQ(bench.host->Initialize(Bstr(bench.analyzer.Resource()).Get(), kOn, kOff, nullptr), S_OK);
        bench.analyzer.TakeReceived();
    }

    // The order matters: the bench is destroyed first and gives up its pointer into the rack, and
    // only then does the rack check that its count is 0.
    Rack rack{CLSID_Mervon, IMervon::Iid};
    Bench bench{kTrb};
};

TEST_F(AggregatedHost, StillCallsItsOwnMembers) {
    const auto system = Get(bench.host, &IMervon::get_System);
    EXPECT_EQ(bench.Sent(system->SaveState(Bstr("3").Get())), "*SAV 3\n*OPC?");
}

TEST_F(AggregatedHost, StillHearsItsPersonalities) {
    const auto personalities = rack.inner.As<IMervonPersonality>();
    const auto select = [&](const char* name) {
        return Get(personalities, &IMervonPersonality::Select, Bstr(name).Get());
    };
    const auto average = select("EdgeGSM").As<IMervonEdgeGSMEdgeEVMAverage>();
    // Selecting the second personality leaves EdgeGSM inactive while the client still holds its
    // Average interface.
    select("WCDMA");
    bench.analyzer.TakeReceived();
    // The call on the inactive personality has to reach the host, which switches the instrument
    // back before the command is sent.
    EXPECT_EQ(bench.Sent(average->put_Count(10)), "INST:SEL EDGEGSM\nSENS:EEVM:AVER:COUN 10");
}

}  // namespace
