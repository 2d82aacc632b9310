#pragma once

#include "tests/walk/values.h"

namespace mervon::walk {

/// One way to call a member: a value for each parameter. For an output it is what the analyzer answers.
using Trial = Values;

/// A source of triggers that the client has added to those that every analyzer has.
inline const std::string kAddedSource = "Added";
/// In the place of an item's name, which depends on the collection and the family.
inline const std::string kItemName = "(item)";

/// Calls that a member can succeed with. Each parameter in turn takes all values of its enum, or both truth
/// values, while the others keep their first.
std::vector<Trial> TrialsOf(const Member& member);
/// Calls with one argument that few members take: outside of its enum, no index, no name, no array.
std::vector<Trial> BadTrialsOf(const Member& member);
/// Calls with a null pointer for one output.
std::vector<Trial> NullTrialsOf(const Member& member);

/// Whether the name fits a pattern of the shell: "*Traces::get_Item", "*::@(Add|Remove)".
bool Matches(const std::string& name, const char* pattern);

}  // namespace mervon::walk
