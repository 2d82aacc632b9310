#include "tests/framework/test_driver.h"

#include "framework/deliverable.h"

namespace mervon {
namespace {

constexpr SupportedModelEntry kModels[] = {{"K2359T", TRB}, {"K2307T", TRB}, {"R5372W", HVK}};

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
    };
    return deliverable;
}

CObjectModelRootNodeBase* CreateRoot(IUnknown*) {
    return TestDriver::Create().Detach();
}

}  // namespace mervon
