/*
 * Supplies what the framework asks of the program it is linked into: a table of deliverable data
 * and a function that makes the root object, here a TestDriver. The interface table holds a single
 * interface with a single member, Reset, and its body leads through CallDriver to the driver's own
 * Reset.
 */
#include "tests/framework/test_driver.h"

#include "framework/object/facet.h"
#include "framework/road/bodies.h"
#include "framework/tables/deliverable.h"

namespace mervon {
namespace {

constexpr SupportedModelEntry kModels[] = {{"K2359T", TRB}, {"K2307T", TRB}, {"R5372W", HVK}};

// Initialize resets through the member that clients call.
constexpr GUID kUtilityIid = GuidFromName("IIviDriverUtility");
// Declared ahead of its definition because the two tables point at each other: the member names
// its interface, and the interface lists its members.
extern const InterfaceRecord kUtility;
const MemberRecord kUtilityMembers[] = {{.interface = &kUtility,
                                         .name = "Reset",
                                         .kind = Kind::Method,
                                         .parameters = {},
                                         .validator = {},
                                         .command = {},
                                         .body = CallDriver<&IIviDriverImpl::Reset>}};
const InterfaceRecord kUtility{"IIviDriverUtility", kUtilityIid, nullptr, kUtilityMembers};
const FacetEntry kUtilityFacet{&kUtility, MakeFacet<Facet<IUnknown>>};
const FacetEntry* const kInterfaces[] = {&kUtilityFacet};

}  // namespace

const Deliverable& ThisDeliverable() {
    static const Deliverable deliverable{
        .name = "Mervon",
        .description = "A driver for tests",
        .revision = "1.2.20.0",
        .vendor = "Tarvik Technologies",
        .groupCapabilities = "IviSpecAnBase",
        .iviCPrefix = "Mvr",
        .defaultModel = "K2359T",
        .moduleFile = "Mervon.DLL",
        .models = SupportedModelTable(kModels),
        .firstIviMessage = 11,
        .interfaces = kInterfaces,
    };
    return deliverable;
}

// Detach passes the reference that Create holds to the caller, which then has to release it. The
// argument is ignored.
CObjectModelRootNodeBase* CreateRoot(IUnknown*) {
    return TestDriver::Create().Detach();
}

}  // namespace mervon
