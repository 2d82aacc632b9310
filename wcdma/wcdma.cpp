/*
 * Describes the W-CDMA personality to its host and creates its root object. The root asks the
 * instrument for its catalog of modes to learn whether W-CDMA is installed, and for the current
 * mode to see how names must be written when selecting it.
 */
#include "records/wcdma.h"

#include <algorithm>
#include <string>

#include "framework/hosting/personality_protocol.h"
#include "framework/object/io_manager.h"
#include "framework/support/reply.h"
#include "framework/tables/deliverable.h"
#include "framework/tables/supported_models.h"
#include "personality/messages.h"
#include "personality/personality.h"

namespace mervon {

namespace {

// Names must match in full after trimming, so "WCDMA 9" counts and "WCDMA 10" does not.
bool ListsWCDMA(std::string_view catalog) {
    for (const std::string& field : Fields(Unquoted(catalog))) {
        const std::string_view mode = Trim(field);
        if (mode == "WCDMA" || mode == "WCDMA 9") return true;
        if (mode.empty()) break;  // the list ends with the first mode that has no name
    }
    return false;
}

class MervonWCDMA final : public CPersonality {
public:
    using CPersonality::CPersonality;

protected:
    /// Some instruments quote the names of their modes, and then know them only so.
    HRESULT GetSelectCommand(std::string& command) override {
        std::string selected;
        const HRESULT hr = IO().InstrQuery("INST:SEL?", &selected, 32);
        // An empty reply has no quote either and leads to the plain form.
        command = selected.find('"') == std::string::npos ? "INST:SEL WCDMA" : "INST:SEL \"WCDMA\"";
        // Only a failure of the connection stops the selection; other errors are dropped, since
        // the command is usable anyway.
        return IsIOError(hr) ? hr : S_OK;
    }

    HRESULT IsPersonalityInstalled(bool& installed) override {
        std::string catalog;
        const HRESULT hr = IO().InstrQuery("INST:CAT?", &catalog, 1024);
        installed = ListsWCDMA(catalog);
        // An answer decides, also where the instrument reports an error after it.
        return catalog.empty() || IsIOError(hr) ? hr : S_OK;
    }
};

// The numbers 8 and 9 lie just below firstIviMessage, so a further entry here means moving that
// up.
constexpr ErrorMapEntry kMessages[] = {
    {kTraceMethodNotSupported, 8, HResult(0x80044001), "Method %1 not supported for this trace."},
    {kNoDataToReturn, 9, HResult(0x80044002),
     "Fails to return, since no data is in buffer to return the result."},
};

}  // namespace

const Deliverable& ThisDeliverable() {
    static const GUID categories[] = {CATID_Personality};
    // Built on the first call and returned by reference, so it has to be static.
    static const Deliverable deliverable{
        .name = "MervonWCDMA",
        .description = "W-CDMA measurement personality for Tarvik Spectrum/Signal Analyzers",
        .revision = "1.2.20.0",
        .vendor = "Tarvik Technologies",
        .moduleFile = "MervonWCDMA.DLL",
        .softwareModules = {{"MervonWCDMA",
                             {{"PersonalityID", "MervonWCDMA"},
                              {"PersonalityName", "WCDMA"},
                              {"SupportedPersonalityHosts", "Mervon"}}}},
        .categories = categories,
        .models = SupportedModelTable(kSupportedModels),
        .messages = kMessages,
        .firstIviMessage = 10,
        .interfaces = kMervonWCDMAInterfaces,
        .itemClasses = kMervonWCDMAItemClasses,
        .numbers = static_cast<size_t>(RootNumber::Count),
    };
    return deliverable;
}

CObjectModelRootNodeBase* CreateRoot(IUnknown* outer) {
    // Nothing here keeps the pointer; the new object passes to the caller.
    return new MervonWCDMA(outer);
}

}  // namespace mervon
