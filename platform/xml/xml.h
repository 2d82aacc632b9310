#pragma once

#include "mervon/com.h"

// The document that call records are written into. Host and personalities share one: the document and its
// elements cross between libraries as VT_UNKNOWN.
//
// The document owns its nodes, and every reference to an element keeps the document alive, so a call that is
// still being recorded may go on writing after tracing was switched off. Any thread may write, also while
// another one saves; only `load` has to come before the document is shared.

struct IXMLDOMDocument2;

struct IXMLDOMElement : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IXMLDOMElement");

    virtual HRESULT get_ownerDocument(IXMLDOMDocument2** document) = 0;
    /// Any text may be written: characters that XML forbids become U+FFFD.
    virtual HRESULT setAttribute(BSTR name, BSTR value) = 0;
    /// The child must have been made by the same document.
    virtual HRESULT appendChild(IXMLDOMElement* child) = 0;
};

struct IXMLDOMDocument2 : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IXMLDOMDocument2");

    /// Replaces the content by the file's. A file that is not well-formed gives E_FAIL and an error object
    /// that names the file and the line; the document then keeps what it held.
    virtual HRESULT load(BSTR path) = 0;
    /// The old file stays whole until the new one is.
    virtual HRESULT save(BSTR path) = 0;
    virtual HRESULT appendProcessingInstruction(BSTR target, BSTR data) = 0;
    /// The new element stands nowhere until it is appended or made the document element.
    virtual HRESULT createElement(BSTR name, IXMLDOMElement** element) = 0;
    /// Null when the document has no element yet.
    virtual HRESULT get_documentElement(IXMLDOMElement** element) = 0;
    /// E_UNEXPECTED when it has one.
    virtual HRESULT putref_documentElement(IXMLDOMElement* element) = 0;
};

/// Creates an empty document.
inline constexpr CLSID CLSID_DOMDocument40 = mervon::GuidFromName("DOMDocument40");

namespace mervon {

HRESULT CreateXmlDocument(const IID& iid, void** object);

}  // namespace mervon
