#pragma once

#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "framework/tables/member.h"
#include "framework/tables/messages.h"
#include "mervon/guid.h"
#include "platform/store/store.h"

namespace mervon {

/// What a deliverable is, apart from its members. The framework is compiled into every deliverable and asks
/// `ThisDeliverable()`, which each of them defines once.
struct Deliverable {
    std::string_view name;  ///< "Mervon"
    std::string_view description;
    std::string_view revision;
    std::string_view vendor;
    std::string_view groupCapabilities = {};
    std::string_view iviCPrefix = {};
    std::string_view defaultModel = {};
    std::string_view moduleFile;  ///< "Mervon.DLL", the key under which the application is registered
    /// What registration adds to the configuration store, unless the store has it already.
    std::vector<SoftwareModuleEntry> softwareModules = {};

    std::span<const GUID> categories = {};  ///< component categories that the root class implements
    SupportedModelTable models;
    CErrorMap messages = {};   ///< its own, beside those that every deliverable has
    uint32_t firstIviMessage;  ///< the number from which it counts the messages that IVI defines

    std::span<const FacetEntry* const> interfaces = {};  ///< of the root; made by the generator
    std::span<const ItemClassRecord* const> itemClasses = {};
    size_t numbers = 0;  ///< how many numbers the root keeps for commands, such as active markers

    GUID ClassId() const { return GuidFromName(name); }
};

const Deliverable& ThisDeliverable();

/// Nothing for a message that this deliverable does not have.
std::optional<ErrorMapEntry> FindMessage(Message message);
/// What a result code means here, with the inserts unfilled; empty for one that this deliverable does not
/// have.
std::string_view MessageText(HRESULT result);

class CObjectModelRootNodeBase;
/// Makes the deliverable's root object with one reference; `outer` aggregates it.
CObjectModelRootNodeBase* CreateRoot(IUnknown* outer);

}  // namespace mervon
