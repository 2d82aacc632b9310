/*
 * Checks that one host object answers for a whole tree of interfaces: the getters walked from its
 * root lead back to the same COM identity, whether the bench is live, simulated or already closed.
 * WalkFrom does that walk for two of the tests, and Describe compares an object's run-time type
 * information with what QueryInterface gives. The other tests pin down which interfaces share a
 * pointer and for which ones an object reports errors.
 */
#include "mervon/wcdma.h"
#include "tests/bench.h"

namespace {

/// Walks from the root to every interface; what is reached is the same object.
void WalkFrom(const ComPtr<IMervon3>& root) {
    const auto identity = root.As<IUnknown>();
    // COM promises a stable pointer for IUnknown only, so the reached interface is brought back to
    // IUnknown before it is compared with the root's.
    const auto isRoot = [&](const auto& reached) {
        return reached.template As<IUnknown>().Get() == identity.Get();
    };
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_DriverOperation)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_Identity)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_Utility)));
    // The annotation hangs below the display, so two getters in a row still have to end at the
    // root's object.
    EXPECT_TRUE(isRoot(Get(Get(root, &IMervon3::get_Display), &IMervonDisplay::get_Annotation)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_Status)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_System)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_Calibration)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_HardCopy)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_RefOscillator)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_Catalog)));
    EXPECT_TRUE(isRoot(Get(root, &IMervon3::get_System2)));
}

TEST(HostObjectModel, LeadsToEveryInterface) {
    for (const Mode mode : {kLive, kSimulated}) {
        Bench bench(kTrb, mode);
        const auto root = bench.Host<IMervon3>();
        WalkFrom(root);
        // WalkFrom leaves this getter out because it needs a session, and the walk is also used
        // after Close.
        EXPECT_TRUE(Get(root, &IMervon3::get_Personality));
        // Walking the tree must not talk to the instrument; a getter that sent a query would leave
        // its message here.
        EXPECT_EQ(bench.analyzer.Received(), Messages{});
    }
}

TEST(HostObjectModel, LeadsToLxi) {
    const Bench bench(kTrb);
    const auto root = bench.Host<IMervon3>();
    EXPECT_TRUE(Get(root, &IMervon3::get_Events));
    EXPECT_TRUE(Get(root, &IMervon3::get_EventLog));
    EXPECT_TRUE(Get(root, &IMervon3::get_Time));
    EXPECT_TRUE(Get(root, &IMervon3::get_StateTriggers));
    EXPECT_TRUE(Get(Get(root, &IMervon3::get_Trigger), &IMervonTrigger::get_Alarms));
    EXPECT_TRUE(Get(bench.Host<IMervonTrigger>(), &IMervonTrigger::get_Sources));

    const auto lxi = bench.Host<IIviLxiSync>();
    EXPECT_TRUE(Get(lxi, &IIviLxiSync::get_EventLog));
    EXPECT_TRUE(Get(lxi, &IIviLxiSync::get_Events));
    EXPECT_TRUE(Get(lxi, &IIviLxiSync::get_Time));
    EXPECT_TRUE(Get(Get(lxi, &IIviLxiSync::get_Trigger), &IIviLxiSyncTrigger::get_Alarms));
    EXPECT_TRUE(Get(bench.Host<IIviLxiSyncTrigger>(), &IIviLxiSyncTrigger::get_Sources));
}

TEST(HostObjectModel, IsThereBeforeAndAfterASession) {
    Bench bench;
    // Close ends the session but not the host object, so the walk below runs without a connection.
    EXPECT_EQ(bench.host->Close(), S_OK);
    const auto root = bench.Host<IMervon3>();
    WalkFrom(root);
    EXPECT_EQ(Get(root.As<IIviDriverIdentity>(), &IIviDriverIdentity::get_Identifier), "Mervon");
    ComPtr<IMervonPersonality> personality;
    EXPECT_EQ(root->get_Personality(personality.Out()), E_IVI_NOT_INITIALIZED);
    EXPECT_EQ(TakeErrorText(), "Mervon: A connection to the instrument has not been established.");
}

TEST(HostObjectModel, OldAndNewInterfacesAreOne) {
    Bench bench(kHvk, kSimulated);
    // Raw pointers are compared, without a QueryInterface for IUnknown, so the old and the new
    // interface must share one pointer and not merely one object.
    EXPECT_EQ(static_cast<IUnknown*>(bench.Host<IMervon>().Get()), bench.Host<IMervon3>().Get());
    EXPECT_EQ(static_cast<IUnknown*>(bench.Host<IMervonSystem>().Get()), bench.Host<IMervonSystem2>().Get());
    EXPECT_EQ(static_cast<IUnknown*>(bench.Host<IIviComponentIdentity>().Get()),
              bench.Host<IIviDriverIdentity>().Get());
}

TEST(HostObjectModel, ARootsIdentityIsItsIDispatch) {
    Bench bench(kHvk, kSimulated);
    for (const auto& root :
         {bench.Host<IUnknown>(), bench.Select<IUnknown>("EdgeGSM"), bench.Select<IUnknown>("WCDMA")}) {
        EXPECT_EQ(root.Get(), root.As<IDispatch>().Get());
        // The way leads through another interface and back, and must still end at the same
        // identity pointer.
        EXPECT_EQ(root.Get(), root.As<ISupportErrorInfo>().As<IUnknown>().Get());
    }
}

TEST(HostObjectModel, SaysWhichInterfacesLeaveErrorObjects) {
    Bench bench(kTrb, kSimulated);
    const auto host = bench.Host<IUnknown>();
    const auto event =
        Get(bench.Host<IMervonEvents>(), &IMervonEvents::get_Item, Bstr("LAN0").Get()).As<IUnknown>();
    const auto wcdma = bench.Select<IUnknown>("WCDMA");
    // The first member is a reference, so host, event and wcdma have to outlive the table. Each
    // object answers for its own interfaces only: IMervonEvent gives S_OK on the event and S_FALSE
    // on the host.
    const struct {
        const ComPtr<IUnknown>& object;
        IID iid;
        HRESULT answer;
    } cases[] = {
        {host, IMervon::Iid, S_OK},           {host, IIviComponentIdentity::Iid, S_OK},
        {host, IProvideClassInfo::Iid, S_OK}, {host, IProvideClassInfo2::Iid, S_OK},
        {host, IUnknown::Iid, S_FALSE},       {host, IMervonEvent::Iid, S_FALSE},
        {event, IMervonEvent::Iid, S_OK},     {event, IIviLxiSyncEvent::Iid, S_OK},
        {event, IMervonEvents::Iid, S_FALSE}, {wcdma, IMervonWCDMACodeDomainPowerMICH::Iid, S_OK},
        {wcdma, IDispatch::Iid, S_FALSE},     {wcdma, IProvideClassInfo::Iid, S_FALSE},
    };
    for (const auto& [object, iid, answer] : cases)
        EXPECT_EQ(object.As<ISupportErrorInfo>()->InterfaceSupportsErrorInfo(iid), answer) << GuidToText(iid);
}

/// The class that an object says it is of. Whatever interface that class names has to be there.
struct DescribedClass {
    std::string name;
    // Taken from cImplTypes, the number of interfaces the class lists.
    uint32_t interfaces;
};

// Reads the class through IProvideClassInfo, asks the object for each interface listed there, and
// checks that the class's GUID is the one GuidFromName makes from its name.
DescribedClass Describe(const ComPtr<IUnknown>& object) {
    const auto attributes = [](const ComPtr<ITypeInfo>& type) {
        TYPEATTR* found = nullptr;
        EXPECT_EQ(type->GetTypeAttr(&found), S_OK);
        // The attributes belong to the type info and must be released, so a copy goes out. Only
        // its plain fields may be read afterwards, not what its pointers lead to.
        const TYPEATTR copy = *found;
        type->ReleaseTypeAttr(found);
        return copy;
    };
    const auto type = Get(object.As<IProvideClassInfo>(), &IProvideClassInfo::GetClassInfo);
    const TYPEATTR found = attributes(type);
    for (uint32_t i = 0; i < found.cImplTypes; ++i) {
        // An index becomes a reference handle, the handle a type info, and its guid is what the
        // object is then asked for.
        const auto interface =
            Get(type, &ITypeInfo::GetRefTypeInfo, Get(type, &ITypeInfo::GetRefTypeOfImplType, i));
        ComPtr<IUnknown> answered;
        EXPECT_EQ(object->QueryInterface(attributes(interface).guid, answered.OutVoid()), S_OK);
    }
    Bstr name;
    EXPECT_EQ(type->GetDocumentation(MEMBERID_NIL, name.Out(), nullptr, nullptr, nullptr), S_OK);
    EXPECT_EQ(found.guid, GuidFromName(name.Utf8()));
    return {name.Utf8(), found.cImplTypes};
}

TEST(HostObjectModel, DescribesItsClassesAtRunTime) {
    Bench bench(kHvk, kSimulated);
    EXPECT_EQ(Describe(bench.Host<IUnknown>()).name, "Mervon");
    const DescribedClass edgeGsm = Describe(bench.Select<IUnknown>("EdgeGSM"));
    EXPECT_EQ(edgeGsm.name, "MervonEdgeGSM");
    EXPECT_EQ(edgeGsm.interfaces, 147);

    // Starts as some other GUID, so that the failing call is seen to clear it to GUID_NULL.
    GUID events = IUnknown::Iid;
    EXPECT_EQ(bench.Host<IProvideClassInfo2>()->GetGUID(1, &events), E_UNEXPECTED);
    EXPECT_EQ(events, GUID_NULL) << "it raises none";
}

}  // namespace
