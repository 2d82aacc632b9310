#pragma once

#include <filesystem>
#include <fstream>
#include <regex>
#include <sstream>
#include <string>

/// The recorded calls, a line for each, with their parameters as name=value or name=length, or only by name.
inline std::string RecordedCalls(const std::filesystem::path& file, bool values = true) {
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    const std::string content = text.str();
    static const std::regex element(
        R"re(<(Method|Parameter) Name="([^"]*)"(?:[^>]*(?:Value|DimSizes)="([^"]*)")?)re");
    std::string calls;
    for (std::sregex_iterator i(content.begin(), content.end(), element), end; i != end; ++i)
        calls += (*i)[1] == "Method" ? "\n" + i->str(2) : " " + i->str(2) + (values ? "=" + i->str(3) : "");
    return calls;
}
