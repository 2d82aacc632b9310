/*
 * Runs the generator from the command line. The arguments are sorted into one Input for each
 * module, and then one of three jobs runs: C++ sources for each module, one C interface for all of
 * them, or lists of members for the tests. Each job parses the descriptions, resolves them against
 * the declarations in the body headers, and hands the result to the writers, whose text goes
 * through WriteFile. A mistake found on the way ends the run with its place and exit code 1.
 */
#include <filesystem>
#include <fstream>
#include <iostream>
#include <list>
#include <regex>
#include <sstream>

#include "generator/c_api.h"
#include "generator/layout.h"
#include "generator/writer.h"
#include "platform/base/file.h"

// Makes C++ and C code of the interface descriptions, which README.md in this folder explains.

namespace {

using namespace generator;
using mervon::ReadFile;

/// Leaves a file alone that would not change, so that nothing is compiled again for it.
void WriteFile(const std::filesystem::path& path, const std::string& text) {
    // The file on disk holds fitted lines, so the comparison has to be made with the fitted text;
    // with the raw text, a file with one broken line would be written anew in every run.
    const std::string fitted = FitLines(text);
    std::filesystem::create_directories(path.parent_path());
    if (std::filesystem::exists(path) && ReadFile(path) == fitted) return;
    std::ofstream out(path);
    out << fitted;
    // Flushing brings out errors that the buffer would otherwise hide until the destructor, which
    // reports none.
    if (!out.flush()) throw Mistake{{path.string(), 0}, "the file cannot be written"};
}

/// The descriptions of a module, and the headers that declare its bodies.
struct Input {
    std::string module;
    bool outside;
    std::vector<std::string> headers, descriptions;
};

Module Describe(const Input& input) {
    return {input.module, input.outside, ParseFiles(input.descriptions, input.module)};
}

void GenerateModule(const std::filesystem::path& output, const Input& input) {
    const Resolved module(Describe(input), ReadDeclarations(input.headers));
    const std::string folder = Folder(input.module);
    std::map<std::filesystem::path, std::string> files;  // none is written before all are free of mistakes
    for (const File& file : module.Get().files)
        files["mervon/" + folder + "/" + file.stem + ".h"] = WriteHeader(module, file);
    files["mervon/" + folder + ".h"] = WriteUmbrella(module);
    // An outside module without body headers gets its interface headers and the umbrella alone.
    if (!input.outside || !input.headers.empty()) {
        for (const File& file : module.Get().files)
            files[folder + "/" + file.stem + ".cpp"] = WriteSource(module, file, input.headers);
        files["records/" + folder + ".h"] = WriteRecordsHeader(module);
        files[folder + "/module.cpp"] = WriteModule(module);
    }
    for (const auto& [path, text] : files) WriteFile(output / path, text);
}

/// A header with the project's headers that it includes written out in it.
std::string ReadWhole(const std::string& path) {
    // The whole line has to match, so includes in angle brackets stay as they are. The path
    // between the quotes is read as written, not relative to the header that includes it.
    static const std::regex include(R"re(#include "(.+)")re");
    std::stringstream lines(ReadFile(path));
    std::string text;
    for (std::string line; std::getline(lines, line);) {
        if (line == "#pragma once") continue;
        std::smatch match;
        text += std::regex_match(line, match, include) ? ReadWhole(match[1]) : line + "\n";
    }
    return text;
}

/// The C interface of all modules. `functions` declares those that are written by hand.
void GenerateC(const std::filesystem::path& output, const std::string& functions,
               const std::vector<Input>& inputs) {
    // The C modules refer to these objects, so they must not move while more are added; a list
    // leaves its elements where they are, a growing vector would not.
    std::list<Resolved> resolved;
    std::vector<CModule> modules;
    for (const Input& input : inputs)
        modules.push_back(
            MakeCModule(resolved.emplace_back(Describe(input), ReadDeclarations(input.headers))));
    // Both checks look across modules, so they wait for the last one, and they come before the
    // first file is written.
    CheckForwardingOutside(resolved);
    CheckUnique(modules);
    WriteFile(output / "mervon.h", WriteCHeader(ReadWhole(functions), modules));
    WriteFile(output / "c" / "attributes.cpp", WriteCAttributeTables(modules));
    for (const CModule& module : modules) {
        const std::string folder = Folder(module.module->Name());
        WriteFile(output / "c" / (folder + "_functions.cpp"), WriteCFunctions(module));
        WriteFile(output / "c" / (folder + "_attributes.cpp"), WriteCAttributes(module));
    }
}

/// What the tests walk over.
void GenerateWalk(const std::filesystem::path& output, const Input& input) {
    const Resolved module(Describe(input), ReadDeclarations(input.headers));
    WriteFile(output / (Folder(input.module) + "_members.cpp"), WriteWalk(module));
    WriteFile(output / (Folder(input.module) + "_c.cpp"), WriteCWalk(module));
}

}  // namespace

int main(int count, char** arguments) try {
    std::string output, functions, walk;
    std::vector<Input> inputs;
    // An option holds for all words up to the next option, so --descriptions takes several files.
    // Words ahead of the first option are the output folder.
    std::string option = "--output";
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument.starts_with("--"))
            option = argument;
        else if (option == "--output")
            output = argument;
        else if (option == "--walk")
            walk = argument;
        else if (option == "--c")
            functions = argument;
        else if (option == "--module" || option == "--outside")
            inputs.push_back({argument, option == "--outside", {}, {}});
        else if (option == "--bodies" && !inputs.empty())
            inputs.back().headers.push_back(argument);
        else if (option == "--descriptions" && !inputs.empty())
            inputs.back().descriptions.push_back(argument);
    }
    if (output.empty() || inputs.empty()) {
        std::cerr << "usage: generate OUTPUT-FOLDER [--c FUNCTIONS-HEADER | --walk SUBFOLDER]\n"
                     "           --module NAME --bodies HEADER... --descriptions FILE... [--module ...]\n"
                     "           --outside NAME [--bodies HEADER...] --descriptions FILE... [--outside ...]\n"
                     "Writes the C++ interfaces of each module, or with --c the C interface of all of them,\n"
                     "or with --walk the lists of their members for the tests.\n";
        // 2 stands for a wrong call, 1 for a run that failed.
        return 2;
    }
    // With both --walk and --c given, the walk is what gets made.
    if (!walk.empty())
        for (const Input& input : inputs) GenerateWalk(std::filesystem::path(output) / walk, input);
    else if (functions.empty())
        for (const Input& input : inputs) GenerateModule(output, input);
    else
        GenerateC(output, functions, inputs);
    return 0;
} catch (const generator::Mistake& mistake) {
    // Mistake does not derive from std::exception, so it needs a handler of its own.
    std::cerr << mistake.place.file << ":" << mistake.place.line << ": " << mistake.reason << "\n";
    return 1;
} catch (const std::exception& error) {
    std::cerr << "generate: " << error.what() << "\n";
    return 1;
}
