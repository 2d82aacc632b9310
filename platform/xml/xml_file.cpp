#include "platform/xml/xml_file.h"

#include <algorithm>
#include <stdexcept>

#include "mervon/text.h"
#include "platform/base/file.h"

namespace mervon {

namespace {

struct TextWriter final : pugi::xml_writer {
    void write(const void* data, size_t size) override { text.append(static_cast<const char*>(data), size); }

    std::string text;
};

}  // namespace

XmlFile::XmlFile(const std::filesystem::path& path) : path_(path), text_(ReadFile(path)) {
    if (const size_t zero = text_.find('\0'); zero != text_.npos)
        RefuseAt(static_cast<ptrdiff_t>(zero), "a zero byte: the file was not written to its end");

    constexpr unsigned keepAll = pugi::parse_full | pugi::parse_ws_pcdata | pugi::parse_fragment;
    const auto result = document_.load_buffer(text_.data(), text_.size(), keepAll);
    if (!result) RefuseAt(result.offset, std::string("not well-formed XML: ") + result.description());
    if (result.encoding != pugi::encoding_utf8) RefuseAt(0, "save the file as UTF-8");

    for (pugi::xml_node node = document_.first_child(); node;) {
        const pugi::xml_node next = node.next_sibling();
        if (node.type() == pugi::node_doctype) Refuse(node, "remove the document type definition");
        if (node.type() == pugi::node_element && node != document_.document_element())
            Refuse(node, "only one element may stand at the top");
        const bool isText = node.type() == pugi::node_pcdata || node.type() == pugi::node_cdata;
        if (isText && !Trim(node.value()).empty()) Refuse(node, "text outside of the top element");
        if (isText) document_.remove_child(node);
        node = next;
    }
    if (!document_.document_element()) RefuseAt(result.offset, "the file holds no element");
}

void XmlFile::Refuse(pugi::xml_node node, std::string_view why) const {
    const std::string_view text = node.value();
    const size_t blanks = std::min(text.find_first_not_of(" \t\r\n"), text.size());
    RefuseAt(node.offset_debug() + static_cast<ptrdiff_t>(blanks), why);
}

void XmlFile::RefuseAt(ptrdiff_t offset, std::string_view why) const {
    const auto end = text_.begin() + std::clamp<ptrdiff_t>(offset, 0, std::ssize(text_));
    const auto line = 1 + std::count(text_.begin(), end, '\n');
    throw std::runtime_error(path_.string() + ":" + std::to_string(line) + ": " + std::string(why));
}

std::string XmlText(pugi::xml_node first) {
    TextWriter writer;
    for (pugi::xml_node node = first; node; node = node.next_sibling())
        node.print(writer, "    ", pugi::format_default, pugi::encoding_utf8);
    return std::move(writer.text);
}

}  // namespace mervon
