/*
 * Supplies what the framework needs to host the EDGE/GSM personality: the command that selects it
 * on the instrument, its error messages, the description of its module and the creation of its
 * root object. ThisDeliverable ties the messages, models and interface tables together, and
 * CreateRoot makes the object that serves them.
 */
#include "records/edgegsm.h"

#include "edgegsm/messages.h"
#include "framework/hosting/personality_protocol.h"
#include "framework/tables/deliverable.h"
#include "framework/tables/supported_models.h"
#include "personality/personality.h"

namespace mervon {

namespace {

class MervonEdgeGSM final : public CPersonality {
public:
    using CPersonality::CPersonality;

protected:
    // The command is fixed and needs no instrument access, so this cannot fail with an instrument
    // error.
    HRESULT GetSelectCommand(std::string& command) override {
        command = "INST:SEL EDGEGSM";
        return S_OK;
    }
};

// The numbers run from 8 to 14, and firstIviMessage continues with 15, so a message added at the
// end moves that too. The results must match kEdgeGSMStatuses for C callers to get a specific
// status. The 24 in the attenuation text is fixed and has to follow the limit in WriteAttenuation.
constexpr ErrorMapEntry kMessages[] = {
    {kTraceMethodNotSupported, 8, HResult(0x8000021C), "Method %1 not supported for this trace."},
    {kMinValueClipped, 9, HResult(0x80044001),
     "Data out of range. The value  1 was clipped to the the minimum value of 2."},
    {kMaxValueClipped, 10, HResult(0x80044002),
     "Data out of range. The  sent value was clipped to the the maximum value of 10."},
    {kAttenuationClipped, 11, HResult(0x80044003),
     "The entered value clipped to the maximum allowed value of 24."},
    {kBacklightClipped, 12, HResult(0x80044004), "The sent value was clipped to the maximum value of 100."},
    {kNoDataToReturn, 13, HResult(0x80044005),
     "Fails to return, since no data is in buffer to return the result."},
    {kEnumValueNotSupported, 14, HResult(0x80044006),
     "Enum value %1 not supported on current instrument model."},
};

}  // namespace

const Deliverable& ThisDeliverable() {
    static const GUID categories[] = {CATID_Personality};
    // Built on the first call; later calls return the same object, so references to it stay valid.
    static const Deliverable deliverable{
        .name = "MervonEdgeGSM",
        .description = "EDGE/GSM measurement personality for Tarvik Spectrum/Signal Analyzers",
        .revision = "1.2.20.0",
        .vendor = "Tarvik Technologies",
        .moduleFile = "MervonEdgeGSM.DLL",
        .softwareModules = {{"MervonEdgeGSM",
                             {{"PersonalityID", "MervonEdgeGSM"},
                              {"PersonalityName", "EdgeGSM"},
                              {"SupportedPersonalityHosts", "Mervon"}}}},
        .categories = categories,
        .models = SupportedModelTable(kSupportedModels),
        .messages = kMessages,
        .firstIviMessage = 15,
        .interfaces = kMervonEdgeGSMInterfaces,
        .itemClasses = kMervonEdgeGSMItemClasses,
        .numbers = static_cast<size_t>(RootNumber::Count),
    };
    return deliverable;
}

// Passes outer on to the inherited constructor. The caller takes over the new object.
CObjectModelRootNodeBase* CreateRoot(IUnknown* outer) {
    return new MervonEdgeGSM(outer);
}

}  // namespace mervon
