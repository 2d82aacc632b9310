#include "platform/xml/xml.h"

#include <memory>
#include <mutex>

#include "mervon/object.h"
#include "platform/base/file.h"
#include "platform/xml/xml_file.h"

namespace mervon {

namespace {

/// The text without what XML forbids in any form: control characters, halves of surrogate pairs (an
/// instrument's raw bytes among them) and the two non-characters.
std::string Allowed(BSTR text) {
    std::u16string units(TextOf(text));
    for (size_t i = 0; i < units.size(); ++i) {
        const char16_t unit = units[i];
        const bool control = unit < 0x20 && unit != u'\t' && unit != u'\n' && unit != u'\r';
        const bool second = (unit & 0xFC00) == 0xDC00;
        const bool paired = second && i > 0 && (units[i - 1] & 0xFC00) == 0xD800;
        if (control || (second && !paired) || unit >= 0xFFFE) units[i] = 0xFFFD;
    }
    return ToUtf8(units);
}

struct Content {
    explicit Content(pugi::xml_document document)
        : nodes(std::move(document)), loose(nodes.prepend_child(pugi::node_element)) {}

    pugi::xml_node Top() const {
        pugi::xml_node node = loose.next_sibling();
        while (node && node.type() != pugi::node_element) node = node.next_sibling();
        return node;
    }

    /// Held by every operation: nodes share their memory, so threads disturb each other even in elements of
    /// their own.
    std::mutex lock;
    pugi::xml_document nodes;
    /// The first node, which is never saved. Elements wait under it until they get their place.
    pugi::xml_node loose;
};

/// A reference to one element. It also keeps the content that the element stands in, so that it stays valid
/// when the document loads another.
class Element final : public ComObject<IXMLDOMElement> {
public:
    Element(IXMLDOMDocument2* document, std::shared_ptr<Content> content, pugi::xml_node node)
        : document_(document), content_(std::move(content)), node_(node) {}

    HRESULT get_ownerDocument(IXMLDOMDocument2** document) override {
        if (!document) return E_POINTER;
        *document = ComPtr(document_).Detach();
        return S_OK;
    }

    HRESULT setAttribute(BSTR name, BSTR value) override {
        return Guarded([&] {
            const std::lock_guard lock(content_->lock);
            const std::string key = Utf8(name);
            pugi::xml_attribute attribute = node_.attribute(key.c_str());
            if (!attribute) attribute = node_.append_attribute(key.c_str());
            return attribute.set_value(Allowed(value).c_str()) ? S_OK : E_OUTOFMEMORY;
        });
    }

    HRESULT appendChild(IXMLDOMElement* child) override {
        const std::lock_guard lock(content_->lock);
        return MoveTo(node_, child);
    }

    /// Refuses what another document made, and an element that holds `parent`.
    static HRESULT MoveTo(pugi::xml_node parent, IXMLDOMElement* child) {
        const auto* element = dynamic_cast<const Element*>(child);
        return element && parent.append_move(element->node_) ? S_OK : E_INVALIDARG;
    }

private:
    const ComPtr<IXMLDOMDocument2> document_;
    const std::shared_ptr<Content> content_;
    pugi::xml_node node_;
};

class Document final : public ComObject<IXMLDOMDocument2> {
public:
    HRESULT load(BSTR path) override {
        return Guarded([&] {
            XmlFile file(Utf8(path));
            content_ = std::make_shared<Content>(std::move(file.Document()));
            return S_OK;
        });
    }

    HRESULT save(BSTR path) override {
        return Guarded([&] {
            const std::lock_guard lock(content_->lock);
            if (!content_->Top()) return Fail(E_UNEXPECTED, "The XML document has no element yet");
            ReplaceFile(Utf8(path), XmlText(content_->loose.next_sibling()));
            return S_OK;
        });
    }

    HRESULT appendProcessingInstruction(BSTR target, BSTR data) override {
        return Guarded([&] {
            const std::lock_guard lock(content_->lock);
            pugi::xml_node instruction = content_->nodes.append_child(pugi::node_pi);
            const bool stored =
                instruction.set_name(Utf8(target).c_str()) && instruction.set_value(Allowed(data).c_str());
            return stored ? S_OK : E_OUTOFMEMORY;
        });
    }

    HRESULT createElement(BSTR name, IXMLDOMElement** element) override {
        if (!element) return E_POINTER;
        return Guarded([&] {
            const std::lock_guard lock(content_->lock);
            return HandOut(content_->loose.append_child(Utf8(name).c_str()), element);
        });
    }

    HRESULT get_documentElement(IXMLDOMElement** element) override {
        if (!element) return E_POINTER;
        return Guarded([&] {
            const std::lock_guard lock(content_->lock);
            return HandOut(content_->Top(), element);
        });
    }

    HRESULT putref_documentElement(IXMLDOMElement* element) override {
        const std::lock_guard lock(content_->lock);
        return content_->Top() ? E_UNEXPECTED : Element::MoveTo(content_->nodes, element);
    }

private:
    HRESULT HandOut(pugi::xml_node node, IXMLDOMElement** element) {
        *element = node ? MakeComObject<Element>(this, content_, node).Detach() : nullptr;
        return S_OK;
    }

    std::shared_ptr<Content> content_ = std::make_shared<Content>(pugi::xml_document());
};

}  // namespace

HRESULT CreateXmlDocument(const IID& iid, void** object) {
    return CreateObject<Document>(iid, object);
}

}  // namespace mervon
