#pragma once

#include <filesystem>
#include <pugixml.hpp>
#include <string>
#include <string_view>

namespace mervon {

/// An XML file in memory. It keeps all that the file held, comments and blanks included, so that writing it
/// again loses nothing. Document type definitions are refused: no file here needs one, and they are a way to
/// do harm.
class XmlFile {
public:
    /// Throws std::runtime_error with a text that names the file, and the line where it is at fault.
    explicit XmlFile(const std::filesystem::path& path);

    pugi::xml_document& Document() { return document_; }
    const pugi::xml_document& Document() const { return document_; }

    /// Throws with the line of `node`, which must have been read from the file.
    [[noreturn]] void Refuse(pugi::xml_node node, std::string_view why) const;

private:
    [[noreturn]] void RefuseAt(ptrdiff_t offset, std::string_view why) const;

    std::filesystem::path path_;
    std::string text_;
    pugi::xml_document document_;
};

/// `first` and the nodes after it as the text of a file.
std::string XmlText(pugi::xml_node first);

}  // namespace mervon
