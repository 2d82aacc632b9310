#pragma once

#include <span>
#include <utility>
#include <vector>

#include "mervon/com.h"

// The configuration store: which driver modules are installed, and under which names a site opens its
// analyzers. It is one file, IviConfigurationStore.xml in the state directory, that people edit:
//
//   <?xml version="1.0"?>
//   <IviConfigurationStore>
//       <SoftwareModule Name="MervonWCDMA">
//           <String Name="PersonalityName" Value="WCDMA"/>
//       </SoftwareModule>
//
//       <HardwareAsset Name="Bench" IOResourceDescriptor="TCPIP::192.168.0.20::5025::SOCKET"/>
//       <DriverSession Name="BenchSession" HardwareAsset="Bench" RangeCheck="false" DriverSetup="Trace=true">
//           <VirtualName Name="Trace" MapTo="IviTrace">
//               <Range Min="1" Max="2" StartingPhysicalIndex="5"/>
//           </VirtualName>
//           <Structure Name="Configurable Initial Settings">
//               <String Name="model" Value="K2359T"/>
//           </Structure>
//       </DriverSession>
//       <LogicalName Name="Analyzer" Session="BenchSession"/>
//   </IviConfigurationStore>
//
// Attributes carry the names of the properties below. Cache and RangeCheck are on unless a session says
// otherwise, the other four flags are off. Data components are String, Integer, Real, Boolean, Structure and
// APIReference.

struct IIviDataComponent : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IIviDataComponent");

    virtual HRESULT get_Name(BSTR* name) = 0;
    /// The element's name in the file: "String", "Integer", ...
    virtual HRESULT get_Type(BSTR* type) = 0;
};

struct IIviString : IIviDataComponent {
    static constexpr GUID Iid = mervon::GuidFromName("IIviString");

    virtual HRESULT get_Value(BSTR* value) = 0;
};

struct IIviInteger : IIviDataComponent {
    static constexpr GUID Iid = mervon::GuidFromName("IIviInteger");

    virtual HRESULT get_Value(int32_t* value) = 0;
};

struct IIviReal : IIviDataComponent {
    static constexpr GUID Iid = mervon::GuidFromName("IIviReal");

    virtual HRESULT get_Value(double* value) = 0;
};

struct IIviBoolean : IIviDataComponent {
    static constexpr GUID Iid = mervon::GuidFromName("IIviBoolean");

    virtual HRESULT get_Value(VARIANT_BOOL* value) = 0;
};

/// Items are found by name (VT_BSTR, letter case matters) or by 1-based index (VT_I4). A missing one is an
/// error.
template <class Item>
struct IIviCollection : IUnknown {
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT get_Item(VARIANT nameOrIndex, Item** item) = 0;
};

struct IIviDataComponentCollection : IIviCollection<IIviDataComponent> {
    static constexpr GUID Iid = mervon::GuidFromName("IIviDataComponentCollection");
};

struct IIviStructure : IIviDataComponent {
    static constexpr GUID Iid = mervon::GuidFromName("IIviStructure");

    virtual HRESULT get_DataComponents(IIviDataComponentCollection** components) = 0;
};

struct IIviSoftwareModule : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IIviSoftwareModule");

    virtual HRESULT get_DataComponents(IIviDataComponentCollection** components) = 0;
};

struct IIviSoftwareModuleCollection : IIviCollection<IIviSoftwareModule> {
    static constexpr GUID Iid = mervon::GuidFromName("IIviSoftwareModuleCollection");
};

struct IIviHardwareAsset : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IIviHardwareAsset");

    virtual HRESULT get_IOResourceDescriptor(BSTR* descriptor) = 0;
};

struct IIviVirtualRange : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IIviVirtualRange");

    virtual HRESULT get_Min(int32_t* min) = 0;
    virtual HRESULT get_Max(int32_t* max) = 0;
    virtual HRESULT get_StartingPhysicalIndex(int32_t* index) = 0;
};

struct IIviVirtualRangeCollection : IIviCollection<IIviVirtualRange> {
    static constexpr GUID Iid = mervon::GuidFromName("IIviVirtualRangeCollection");
};

struct IIviVirtualName : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IIviVirtualName");

    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_MapTo(BSTR* physicalName) = 0;
    virtual HRESULT get_VirtualRanges(IIviVirtualRangeCollection** ranges) = 0;
};

struct IIviVirtualNameCollection : IIviCollection<IIviVirtualName> {
    static constexpr GUID Iid = mervon::GuidFromName("IIviVirtualNameCollection");
};

struct IIviDriverSession : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IIviDriverSession");

    /// S_OK and null when the session names no asset.
    virtual HRESULT get_HardwareAsset(IIviHardwareAsset** asset) = 0;
    virtual HRESULT get_Cache(VARIANT_BOOL* on) = 0;
    virtual HRESULT get_InterchangeCheck(VARIANT_BOOL* on) = 0;
    virtual HRESULT get_QueryInstrStatus(VARIANT_BOOL* on) = 0;
    virtual HRESULT get_RangeCheck(VARIANT_BOOL* on) = 0;
    virtual HRESULT get_RecordCoercions(VARIANT_BOOL* on) = 0;
    virtual HRESULT get_Simulate(VARIANT_BOOL* on) = 0;
    virtual HRESULT get_DriverSetup(BSTR* setup) = 0;
    virtual HRESULT get_VirtualNames(IIviVirtualNameCollection** names) = 0;
    virtual HRESULT get_DataComponents(IIviDataComponentCollection** components) = 0;
};

/// Deserialize's result when there is no store file, which is no fault of the file.
inline constexpr HRESULT IVI_E_STORE_NOT_FOUND = mervon::HResult(0x80070002);

struct IIviConfigStore : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IIviConfigStore");

    /// A store file for this process alone; empty unless the process has set one.
    virtual HRESULT get_ProcessDefaultLocation(BSTR* path) = 0;
    virtual HRESULT put_ProcessDefaultLocation(BSTR path) = 0;
    /// The file in the state directory.
    virtual HRESULT get_MasterLocation(BSTR* path) = 0;
    /// Reads and checks the whole file. A fault gives E_FAIL and an error object that names the file and the
    /// line and tells what to do.
    virtual HRESULT Deserialize(BSTR path) = 0;
    /// By logical name or by the session's own name.
    virtual HRESULT GetDriverSession(BSTR name, IIviDriverSession** session) = 0;
    virtual HRESULT get_SoftwareModules(IIviSoftwareModuleCollection** modules) = 0;
};

inline constexpr CLSID CLSID_IviConfigStore = mervon::GuidFromName("IviConfigStore");

namespace mervon {

HRESULT CreateConfigStore(const IID& iid, void** object);

/// An installed driver module: its name and its texts, each a name and a value.
struct SoftwareModuleEntry {
    const char* name;
    std::vector<std::pair<const char*, const char*>> strings;
};

/// Adds the modules that the store in the state directory does not list yet, and creates the file if there is
/// none. What the file holds already stays as it is; a file with a fault is left alone and reported as by
/// Deserialize.
HRESULT AddSoftwareModules(std::span<const SoftwareModuleEntry> modules);

}  // namespace mervon
