#pragma once

#include <string>

#include "generator/module.h"

namespace generator {

/// Public C++ header of one description file: its enums and interfaces with their help texts.
std::string WriteHeader(const Resolved& module, const File& file);
/// Records and facets of one description file.
std::string WriteSource(const Resolved& module, const File& file,
                        const std::vector<std::string>& bodyHeaders);
/// What bodies may name of a module: its enum tables, interfaces, item classes and numbers.
std::string WriteRecordsHeader(const Resolved& module);
/// The lists that make the root: its interfaces and its item classes.
std::string WriteModule(const Resolved& module);
/// One header that brings all of a module's interfaces.
std::string WriteUmbrella(const Resolved& module);

/// The lines of a comment that say which models the families in the help texts are, each behind `lead`.
std::string WriteFamilies(const std::string& lead);

/// For the tests: a module's members, each with its parameters and a way to call it.
std::string WriteWalk(const Resolved& module);
/// The same of its C functions and attributes.
std::string WriteCWalk(const Resolved& module);

/// "edgegsm" for MervonEdgeGSM: the folder of its public headers.
std::string Folder(const std::string& module);

}  // namespace generator
