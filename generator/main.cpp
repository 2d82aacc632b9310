#include <filesystem>
#include <fstream>
#include <iostream>
#include <regex>
#include <sstream>

#include "generator/writer.h"

// generate MODULE OUTPUT-FOLDER --bodies HEADER... --descriptions FILE...

namespace {

using namespace generator;

std::string ReadFile(const std::string& path) {
    std::ifstream in(path);
    if (!in) throw Mistake{{path, 0}, "the file cannot be read"};
    std::stringstream text;
    text << in.rdbuf();
    return text.str();
}

/// Leaves a file alone that would not change, so that nothing is compiled again for it.
void WriteFile(const std::filesystem::path& path, const std::string& text) {
    std::filesystem::create_directories(path.parent_path());
    if (std::filesystem::exists(path) && ReadFile(path.string()) == text) return;
    std::ofstream(path) << text;
}

/// The bodies that descriptions may name are those that the module's headers declare.
std::set<std::string> FindBodies(const std::vector<std::string>& headers) {
    static const std::regex declaration(R"(HRESULT\s+(\w+)\(Call&)");
    std::set<std::string> bodies;
    for (const std::string& header : headers) {
        const std::string text = ReadFile(header);
        for (std::sregex_iterator match(text.begin(), text.end(), declaration), end; match != end; ++match)
            bodies.insert((*match)[1]);
    }
    return bodies;
}

void Generate(const std::string& name, const std::filesystem::path& output,
              const std::vector<std::string>& headers, const std::vector<std::string>& descriptions) {
    Module described{name, {}};
    for (const std::string& path : descriptions) described.files.push_back(ParseFile(path, name));
    const Resolved module(std::move(described), FindBodies(headers));

    const std::string folder = Folder(name);
    for (const File& file : module.Get().files) {
        WriteFile(output / "mervon" / folder / (file.stem + ".h"), WriteHeader(module, file));
        WriteFile(output / folder / (file.stem + ".cpp"), WriteSource(module, file, headers));
    }
    WriteFile(output / "mervon" / (folder + ".h"), WriteUmbrella(module));
    WriteFile(output / "records" / (folder + ".h"), WriteRecordsHeader(module));
    WriteFile(output / folder / "module.cpp", WriteModule(module));
}

}  // namespace

int main(int count, char** arguments) try {
    const std::vector<std::string> all(arguments + 1, arguments + count);
    std::vector<std::string> headers, descriptions;
    std::vector<std::string>* list = nullptr;
    for (size_t i = 2; i < all.size(); ++i) {
        if (all[i] == "--bodies")
            list = &headers;
        else if (all[i] == "--descriptions")
            list = &descriptions;
        else if (list)
            list->push_back(all[i]);
    }
    if (descriptions.empty()) {
        std::cerr << "usage: generate MODULE OUTPUT-FOLDER --bodies HEADER... --descriptions FILE...\n";
        return 2;
    }
    Generate(all[0], all[1], headers, descriptions);
    return 0;
} catch (const generator::Mistake& mistake) {
    std::cerr << mistake.place.file << ":" << mistake.place.line << ": " << mistake.reason << "\n";
    return 1;
}
