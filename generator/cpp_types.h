#pragma once

#include <string>

#include "generator/module.h"
#include "mervon/guid.h"

namespace generator {

/// "MervonEdgeGSMAveragingModeRepeat". Codes such as E_MERVON_IO_TIMEOUT are full names already.
std::string ConstantName(const Enum& enumeration, const EnumValue& value);
/// The type of a parameter in the interface: "int32_t*", "SAFEARRAY**", "IMervonStatus**".
std::string CppType(const Resolved& module, const Parameter& parameter);
/// "int32_t Index, BSTR* val"
std::string ParameterList(const Resolved& module, const Signature& signature);
/// The record's type: "Type::DoubleArray".
std::string RecordType(const Resolved& module, const TypeName& type);
/// A C++ string literal.
std::string Quoted(const std::string& text);
/// With commas between them.
std::string Joined(const std::vector<std::string>& elements);
std::string GuidLiteral(const GUID& guid);
std::string FamilyMask(const std::vector<std::string>& families);

}  // namespace generator
