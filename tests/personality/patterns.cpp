/*
 * Supplies what the shared framework needs to treat this driver as a personality: one function
 * returns its constant description, with the tables of models, messages, interfaces and item
 * classes, and the other makes its root object. The description is built on the first call, and
 * later calls hand out the same one.
 */
#include "records/patterns.h"

#include "edgegsm/messages.h"
#include "framework/tables/deliverable.h"
#include "tests/framework/test_driver.h"

// A driver of a few members, one for each shape that the personalities' members have.

namespace mervon {
namespace {

constexpr SupportedModelEntry kModels[] = {{"R6140W", TRB}, {"K2359T", HVK}, {"K2319V", JWN}};
constexpr ErrorMapEntry kMessages[] = {
    {kTraceMethodNotSupported, 8, HResult(0x8000021C), "Method %1 not supported for this trace."},
    {kAttenuationClipped, 9, HResult(0x80044003), "The entered value clipped to 24."},
};

}  // namespace

const Deliverable& ThisDeliverable() {
    static const Deliverable deliverable{
        .name = "MervonPatterns",
        .description = "A driver for tests",
        .revision = "1.0",
        .vendor = "Tarvik Technologies",
        .moduleFile = "Patterns",
        .models = SupportedModelTable(kModels),
        .messages = kMessages,
        .firstIviMessage = 10,
        .interfaces = kMervonPatternsInterfaces,
        .itemClasses = kMervonPatternsItemClasses,
        .numbers = static_cast<size_t>(RootNumber::Count),
    };
    return deliverable;
}

CObjectModelRootNodeBase* CreateRoot(IUnknown*) {
    // Detach gives up the smart pointer's reference, so it passes to the caller.
    return TestDriver::Create().Detach();
}

}  // namespace mervon
