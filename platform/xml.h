#pragma once

#include "platform/com.h"

// The document that call records are written into. Host and personalities share one: the document and its
// elements cross between libraries as VT_UNKNOWN.
//
// The document owns its nodes, and every reference to a node keeps the document alive, so a call that is
// still being recorded may go on writing after tracing was switched off. References may be counted on any
// thread. The document has no lock: whoever writes into it or saves it holds the tracer's lock for the trace
// document.

struct IXMLDOMDocument2;

struct IXMLDOMNode : IUnknown {
    static constexpr GUID Iid = GuidFromName("IXMLDOMNode");

    virtual HRESULT get_ownerDocument(IXMLDOMDocument2** document) = 0;
    /// The child must come from the same document; it moves if it already stands somewhere.
    virtual HRESULT appendChild(IXMLDOMNode* child) = 0;
};

struct IXMLDOMElement : IXMLDOMNode {
    static constexpr GUID Iid = GuidFromName("IXMLDOMElement");

    /// Any text may be written: characters that XML forbids become U+FFFD.
    virtual HRESULT setAttribute(BSTR name, BSTR value) = 0;
};

struct IXMLDOMDocument2 : IXMLDOMNode {
    static constexpr GUID Iid = GuidFromName("IXMLDOMDocument2");

    /// Replaces the content by the file's. A file that is not well-formed gives E_FAIL and an error object
    /// that names the file and the line; the document then keeps what it held.
    virtual HRESULT load(BSTR path) = 0;
    /// The old file stays whole until the new one is.
    virtual HRESULT save(BSTR path) = 0;
    virtual HRESULT createProcessingInstruction(BSTR target, BSTR data, IXMLDOMNode** instruction) = 0;
    virtual HRESULT createElement(BSTR name, IXMLDOMElement** element) = 0;
    /// Null when the document has no element yet.
    virtual HRESULT get_documentElement(IXMLDOMElement** element) = 0;
    virtual HRESULT putref_documentElement(IXMLDOMElement* element) = 0;
};

/// Creates an empty document.
inline constexpr CLSID CLSID_DOMDocument40 = GuidFromName("DOMDocument40");
