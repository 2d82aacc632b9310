#pragma once

#include <string>
#include <vector>

#include "generator/module.h"

namespace generator {

/// A function of the C interface. It calls one member.
struct CFunction {
    std::string name;        ///< "Mvr_EdgeGSM_EdgeEVMMarkerSearch"
    std::string parameters;  ///< "ViSession Vi, ViInt32 SearchType"
    std::string call;        ///< "Call(Vi, kEdgeGSM, &IMervonEdgeGSMEdgeEVMMarker::Search, SearchType)"
    Signature signature;
};

/// A property that C programs reach by a number.
struct CAttribute {
    uint32_t id;
    std::string type;  ///< "Int32", as in ViInt32
    std::string row;   ///< of the attribute table
    const Member* member;
};

struct CInterface {
    const Interface* interface;
    std::vector<CFunction> functions;
    std::vector<CAttribute> attributes;
};

/// What C programs reach of a module.
struct CModule {
    const Resolved* module;
    std::vector<CInterface> interfaces;
};

CModule MakeCModule(const Resolved& module);
/// "EdgeGSM"; the host has none.
std::string ShortName(const Resolved& module);
/// Numbers and names are the interface's own in the whole of the C interface.
void CheckUnique(const std::vector<CModule>& modules);

/// The one header for C programs; it begins with the functions that are written by hand.
std::string WriteCHeader(const std::string& handWritten, const std::vector<CModule>& modules);
std::string WriteCFunctions(const CModule& module);
std::string WriteCAttributes(const CModule& module);
/// The list of the modules' attribute tables.
std::string WriteCAttributeTables(const std::vector<CModule>& modules);

}  // namespace generator
