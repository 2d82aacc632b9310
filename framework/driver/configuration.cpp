/*
 * Reads the IVI Configuration Store and puts what it finds into the driver's root object.
 * LoadConfiguration leads the way: it loads the store, looks for a driver session with the given
 * name, and takes the initial settings from that session or else from the driver's software
 * module. A session also supplies virtual names, flags, the instrument's address and the driver
 * setup. Values are read from the store inside ReadingStore, whose result the loading functions
 * pass on.
 */
#include "framework/driver/configuration.h"

#include "framework/driver/driver.h"
#include "framework/tables/deliverable.h"
#include "mervon/error.h"

namespace mervon {
namespace {

void AddVirtualName(CObjectModelRootNodeBase& root, const std::string& virtualName,
                    const std::string& physicalName) {
    // Both maps must change together, or a name could be translated in one direction only.
    root.virtualToPhysical.Set(virtualName, physicalName);
    root.physicalToVirtual.Set(physicalName, virtualName);
}

/// "Trace" for "IviTrace" with the range 1 to 2 from 5 gives Trace1 for IviTrace5 and Trace2 for IviTrace6.
void AddNumberedNames(CObjectModelRootNodeBase& root, const std::string& virtualName,
                      const std::string& physicalName, IIviVirtualRange& range) {
    // With 64 bits the loop can end even when max is 2147483647, where a 32-bit counter would
    // overflow. With min above max no name is added.
    const int64_t min = StoreValue(range, &IIviVirtualRange::get_Min);
    const int64_t max = StoreValue(range, &IIviVirtualRange::get_Max);
    const int64_t start = StoreValue(range, &IIviVirtualRange::get_StartingPhysicalIndex);
    for (int64_t i = min; i <= max; ++i)
        AddVirtualName(root, virtualName + std::to_string(i), physicalName + std::to_string(i - min + start));
}

/// Empty for a structure or a reference, which are no settings.
Variant ValueOf(IIviDataComponent& setting) {
    const ComPtr component(&setting);
    // Each kind of setting has its own interface, so the first cast that succeeds tells the kind.
    if (const auto text = component.As<IIviString>())
        return Variant(StoreValue(*text.Get(), &IIviString::get_Value));
    if (const auto integer = component.As<IIviInteger>())
        return Variant(StoreValue(*integer.Get(), &IIviInteger::get_Value));
    if (const auto real = component.As<IIviReal>())
        return Variant(StoreValue(*real.Get(), &IIviReal::get_Value));
    // VARIANT_BOOL is a 16-bit integer; the comparison turns it into a bool, so that it is not
    // handed to the Variant as a number.
    if (const auto truth = component.As<IIviBoolean>())
        return Variant(StoreValue(*truth.Get(), &IIviBoolean::get_Value) != VARIANT_FALSE);
    return Variant();
}

std::string LocationOf(IIviConfigStore& store) {
    const std::string location = StoreValue(store, &IIviConfigStore::get_ProcessDefaultLocation);
    // A location set for the process goes before the master store, which is asked only when the
    // first is empty.
    return location.empty() ? StoreValue(store, &IIviConfigStore::get_MasterLocation) : location;
}

}  // namespace

std::string ConfigStoreLocation() {
    std::string location;
    // Asks for the location without loading the file, so it does not depend on the file being
    // readable. Without the store component the text stays empty.
    if (ComPtr<IIviConfigStore> store; SUCCEEDED(CreateInstance(CLSID_IviConfigStore, store)))
        ReadingStore([&] {
            location = LocationOf(*store.Get());
            return S_OK;
        });
    return location;
}

HRESULT CreateConfigStore(ComPtr<IIviConfigStore>& store) {
    ComPtr<IIviConfigStore> created;
    if (const HRESULT hr = CreateInstance(CLSID_IviConfigStore, created); FAILED(hr)) return hr;
    return ReadingStore([&] {
        const HRESULT read = created->Deserialize(Bstr(LocationOf(*created.Get())).Get());
        // Handed over only once the file has been read, so a failure leaves the caller's pointer
        // unchanged.
        if (SUCCEEDED(read)) store = created;
        return read;
    });
}

HRESULT FindDriverSession(IIviConfigStore& store, std::string_view name, ComPtr<IIviDriverSession>& session) {
    // A failed search can leave an error object on the thread; clearing it keeps a later
    // TakeErrorText from picking it up. The result is S_OK either way, so callers must test the
    // session.
    if (FAILED(store.GetDriverSession(Bstr(name).Get(), session.Out()))) SetErrorInfo(0, nullptr);
    return S_OK;
}

HRESULT LookupDriverSession(std::string_view name, ComPtr<IIviDriverSession>& session) {
    ComPtr<IIviConfigStore> store;
    const HRESULT hr = CreateConfigStore(store);
    return FAILED(hr) ? hr : FindDriverSession(*store.Get(), name, session);
}

ComPtr<IIviSoftwareModule> FindSoftwareModule(IIviConfigStore& store, std::string_view name) {
    return FindStoreItem<IIviSoftwareModule>(store, &IIviConfigStore::get_SoftwareModules, name);
}

HRESULT ReadConfigStoreNames(CObjectModelRootNodeBase& root, IIviDriverSession& session) {
    // Names from an earlier session would otherwise stay valid beside the new ones.
    root.virtualToPhysical.Clear();
    root.physicalToVirtual.Clear();
    return ReadingStore([&] {
        ForEachItem(session, &IIviDriverSession::get_VirtualNames, [&](IIviVirtualName& entry) {
            const std::string name = StoreValue(entry, &IIviVirtualName::get_Name);
            const std::string mapTo = StoreValue(entry, &IIviVirtualName::get_MapTo);
            ForEachItem(entry, &IIviVirtualName::get_VirtualRanges,
                        [&](IIviVirtualRange& range) { AddNumberedNames(root, name, mapTo, range); });
            // The plain name is added even when there are ranges, so Trace leads to IviTrace while
            // Trace1 and Trace2 lead to numbered ones.
            AddVirtualName(root, name, mapTo);
        });
        return S_OK;
    });
}

HRESULT CDriver::LoadConfiguration(const std::string& resource) {
    // Taken as an address at first, which holds unless a session of that name supplies another.
    ioResourceDescriptor = resource;
    ComPtr<IIviConfigStore> store;
    if (FAILED(CreateConfigStore(store))) {
        // A store that cannot be loaded does not stop the driver: the error text is kept and the
        // resource serves as a plain address.
        storeFault_ = TakeErrorText();
        return S_OK;
    }
    ComPtr<IIviDriverSession> session;
    FindDriverSession(*store.Get(), resource, session);
    if (session) {
        logicalName = resource;
        const HRESULT hr = LoadDriverConfiguration(*session.Get());
        return FAILED(hr) ? hr : LoadConfigurableInitialSettings(*session.Get());
    }
    // No session has this name, so the settings come from the driver's module instead. Once a
    // store is loaded, that entry must exist.
    const auto module = FindSoftwareModule(*store.Get(), ThisDeliverable().iviCPrefix);
    if (!module)
        return Errors().ReportErrorWithDetail(
            Message::CannotRecover, "Software module could not be loaded from the IVI Configuration Store.");
    return LoadConfigurableInitialSettings(*module.Get());
}

HRESULT CDriver::LoadDriverConfiguration(IIviDriverSession& session) {
    if (const HRESULT hr = ReadConfigStoreNames(*this, session); FAILED(hr)) return hr;
    return ReadingStore([&] {
        const auto asset = StoreValue(session, &IIviDriverSession::get_HardwareAsset);
        // Without a hardware asset the address becomes empty; it must not keep the logical name
        // that LoadConfiguration put there.
        ioResourceDescriptor =
            asset ? StoreValue(*asset.Get(), &IIviHardwareAsset::get_IOResourceDescriptor) : "";

        const auto flag = [&](auto get) { return StoreValue(session, get) != VARIANT_FALSE; };
        flags.Cache = flag(&IIviDriverSession::get_Cache);
        flags.InterchangeCheck = flag(&IIviDriverSession::get_InterchangeCheck);
        flags.QueryInstrumentStatus = flag(&IIviDriverSession::get_QueryInstrStatus);
        flags.RangeCheck = flag(&IIviDriverSession::get_RangeCheck);
        flags.RecordCoercions = flag(&IIviDriverSession::get_RecordCoercions);
        flags.Simulate = flag(&IIviDriverSession::get_Simulate);

        // The setup text is parsed after the flags are set, and its result becomes that of the
        // whole load.
        return ParseDriverSetup(StoreValue(session, &IIviDriverSession::get_DriverSetup));
    });
}

template <class Owner>
HRESULT CDriver::LoadConfigurableInitialSettings(Owner& owner) {
    // Owner is a driver session or a software module, as both hold data components. When the
    // structure is missing there is nothing to load, which is no failure.
    const auto settings =
        FindStoreItem<IIviDataComponent>(owner, &Owner::get_DataComponents, "Configurable Initial Settings")
            .template As<IIviStructure>();
    if (!settings) return S_OK;
    return ReadingStore([&] {
        ForEachItem(*settings.Get(), &IIviStructure::get_DataComponents, [&](IIviDataComponent& setting) {
            const Variant value = ValueOf(setting);
            // Leaves only the lambda: this entry is skipped and the loop goes on with the next.
            if (value.Get().vt == VT_EMPTY) return;
            initialSettings.Set(Trim(StoreValue(setting, &IIviDataComponent::get_Name)), value);
        });
        // Runs after the loop, so that all settings are stored before the model is chosen.
        if (std::string model; GetOptionString("model", model)) SetModel(model);
        return S_OK;
    });
}

}  // namespace mervon
