#pragma once

#include <string>

namespace generator {

/// Breaks the lines that are too long, so that generated code reads like the rest.
std::string FitLines(const std::string& code);

}  // namespace generator
