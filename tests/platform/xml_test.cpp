/*
 * Drives the XML document through its COM interface and compares saved files byte by byte with the
 * expected text. A test builds a tree with Trace and Append or loads one from a file it wrote
 * itself, then changes, saves and reads it back. Failing calls are checked by their HRESULT and,
 * where the wording matters, by TakeErrorText. Elements come from a document and join its tree
 * only when they are appended or put at the top.
 */
#include "platform/xml/xml.h"

#include <gtest/gtest.h>

#include <iterator>

#include "mervon/error.h"
#include "mervon/owned.h"
#include "platform/base/file.h"
#include "tests/fresh_home.h"

using namespace mervon;

namespace {

ComPtr<IXMLDOMDocument2> NewDocument() {
    ComPtr<IXMLDOMDocument2> document;
    EXPECT_EQ(CreateInstance(CLSID_DOMDocument40, document), S_OK);
    return document;
}

ComPtr<IXMLDOMElement> NewElement(const ComPtr<IXMLDOMDocument2>& document, std::string_view name) {
    ComPtr<IXMLDOMElement> element;
    EXPECT_EQ(document->createElement(Bstr(name).Get(), element.Out()), S_OK);
    return element;
}

// Takes the document from the parent, so a caller needs to hold no document pointer of its own.
// The returned child can serve as the next parent.
ComPtr<IXMLDOMElement> Append(const ComPtr<IXMLDOMElement>& parent, std::string_view name,
                              std::string_view label) {
    ComPtr<IXMLDOMDocument2> document;
    EXPECT_EQ(parent->get_ownerDocument(document.Out()), S_OK);
    const auto child = NewElement(document, name);
    EXPECT_EQ(child->setAttribute(Bstr("Name").Get(), Bstr(label).Get()), S_OK);
    EXPECT_EQ(parent->appendChild(child.Get()), S_OK);
    return child;
}

ComPtr<IXMLDOMElement> TopOf(const ComPtr<IXMLDOMDocument2>& document) {
    // Stays null for a document without an element, and the call is still expected to return S_OK.
    ComPtr<IXMLDOMElement> top;
    EXPECT_EQ(document->get_documentElement(top.Out()), S_OK);
    return top;
}

class XmlTest : public testing::Test {
protected:
    std::filesystem::path File() const { return home_.Path() / "trace.xml"; }
    // The Bstr is a temporary: what Get() returns on it is valid to the end of the calling
    // expression, so don't keep it.
    Bstr FileName() const { return Bstr(File().string()); }

    /// A document with nothing but its element.
    ComPtr<IXMLDOMDocument2> Trace() const {
        auto document = NewDocument();
        EXPECT_EQ(document->putref_documentElement(NewElement(document, "TraceRecords").Get()), S_OK);
        return document;
    }

    FreshHome home_;
};

}  // namespace

TEST_F(XmlTest, WritesNodesInTheOrderTheyWereAppended) {
    const auto document = NewDocument();
    EXPECT_EQ(document->save(FileName().Get()), E_UNEXPECTED)
        << "without an element it could not be loaded again";
    EXPECT_FALSE(TopOf(document));
    ASSERT_EQ(document->appendProcessingInstruction(Bstr("xml").Get(), Bstr("version=\"1.0\"").Get()), S_OK);
    ASSERT_EQ(document->putref_documentElement(NewElement(document, "TraceRecords").Get()), S_OK);
    const auto method = Append(TopOf(document), "Method", "Initialize");
    // A Method between two Parameters: a writer that grouped children by name would fail the
    // comparison below.
    Append(method, "Parameter", "ResourceName");
    Append(method, "Method", "Reset");
    Append(method, "Parameter", "val");
    NewElement(document, "NeverAppended");

    ASSERT_EQ(document->save(FileName().Get()), S_OK);
    EXPECT_EQ(ReadFile(File()),
              "<?xml version=\"1.0\"?>\n"
              "<TraceRecords>\n"
              "    <Method Name=\"Initialize\">\n"
              "        <Parameter Name=\"ResourceName\" />\n"
              "        <Method Name=\"Reset\" />\n"
              "        <Parameter Name=\"val\" />\n"
              "    </Method>\n"
              "</TraceRecords>\n");
    const std::filesystem::directory_iterator files(home_.Path());
    EXPECT_EQ(std::distance(begin(files), end(files)), 1) << "saving leaves nothing else behind";
}

TEST_F(XmlTest, EveryTextCanBeLoadedAgain) {
    std::u16string text = u"<&\">\r\n\t\U0001F4C8 \uFFFE\uFFFF";
    // The two halves of the pair for U+1F4C8, kept apart by the x. Alone, neither is a character.
    text += {0xD83D, 'x', 0xDCC8};
    for (char16_t c = 0; c < 0x20; ++c) text += c;
    const std::string instrumentBytes = "\x80\xFF\xC3\xE4";

    const auto document = Trace();
    ASSERT_EQ(TopOf(document)->setAttribute(Bstr("Value").Get(), Bstr(text).Get()), S_OK);
    ASSERT_EQ(TopOf(document)->setAttribute(Bstr("Raw").Get(), Bstr(instrumentBytes).Get()), S_OK);
    ASSERT_EQ(document->save(FileName().Get()), S_OK);
    const std::string saved = ReadFile(File());

    const std::string no = "\uFFFD";
    std::string controls;
    // Tab, line feed and carriage return are the controls that XML 1.0 allows here. They are
    // written as references, since a parser turns the plain characters in an attribute into
    // spaces. The other 29 each become U+FFFD.
    for (int c = 0; c < 0x20; ++c) controls += c == 9 ? "&#09;" : c == 10 ? "&#10;" : c == 13 ? "&#13;" : no;
    // Before the x, the three replacements stand for U+FFFE, U+FFFF and the first half; after it
    // comes the second. No two neighbours in Raw form a UTF-8 character, so four bytes give four
    // replacements.
    EXPECT_EQ(saved, "<TraceRecords Value=\"&lt;&amp;&quot;>&#13;&#10;&#09;\U0001F4C8 " + no + no + no + "x" +
                         no + controls + "\" Raw=\"" + no + no + no + no + "\" />\n");
    const auto again = NewDocument();
    ASSERT_EQ(again->load(FileName().Get()), S_OK) << TakeErrorText();
    ASSERT_EQ(again->save(FileName().Get()), S_OK);
    EXPECT_EQ(ReadFile(File()), saved);
}

TEST_F(XmlTest, ContinuesAFileWithoutLosingWhatItHolds) {
    const std::string before =
        "<?xml version=\"1.0\"?>\n<?xml-stylesheet href=\"t.xslt\"?>\n<!-- bench 3 -->\n"
        "<TraceRecords>\n  <Method Name=\"Close\"/>\n  seen <b>twice</b> <i>today</i><![CDATA[ a<b ]]>\n";
    ReplaceFile(File(), before + "</TraceRecords>\n<!-- end -->");
    const auto document = NewDocument();
    ASSERT_EQ(document->load(FileName().Get()), S_OK) << TakeErrorText();
    Append(TopOf(document), "Method", "Reset");
    ASSERT_EQ(document->save(FileName().Get()), S_OK);

    std::string expected = before;
    // The first match is the end of the Close element, the one place in this part where the
    // writer's form differs from the file's.
    expected.replace(expected.find("\"/>"), 3, "\" />");
    EXPECT_EQ(ReadFile(File()), expected + "<Method Name=\"Reset\" />\n</TraceRecords>\n<!-- end -->\n");
}

TEST_F(XmlTest, ReportsABadFileByNameAndLineAndLeavesItAlone) {
    const struct {
        std::string content, fault;
    } cases[] = {
        {"", ":1: the file holds no element"},
        {"<TraceRecords>\n<Method Name=\"Res", ":2: not well-formed XML: Error parsing element attribute"},
        {"<a>\n</b>", ":2: not well-formed XML: Start-end tags mismatch"},
        {"<a/>\n<b/>", ":2: only one element may stand at the top"},
        {"<a/>\nmore", ":2: text outside of the top element"},
        {"<a/>\n" + std::string(512, '\0'), ":2: a zero byte: the file was not written to its end"},
        {"\n\n<!DOCTYPE a [<!ENTITY b SYSTEM \"/etc/passwd\">]><a>&b;</a>",
         ":3: remove the document type definition"},
        {"<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?><a/>", ":1: save the file as UTF-8"},
    };
    // One document takes all the failing loads; the element it starts with must still be there
    // afterwards.
    const auto document = Trace();
    for (const auto& [content, fault] : cases) {
        ReplaceFile(File(), content);
        EXPECT_EQ(document->load(FileName().Get()), E_FAIL);
        EXPECT_EQ(TakeErrorText(), File().string() + fault);
        EXPECT_EQ(ReadFile(File()), content);
    }
    EXPECT_TRUE(TopOf(document)) << "the document keeps what it held";

    std::string deep;
    // A tree this deep could exhaust the stack of code that recurses once per level; the load has
    // to fail instead.
    for (int i = 0; i < 200000; ++i) deep += "<a>";
    ReplaceFile(File(), deep);
    EXPECT_EQ(document->load(FileName().Get()), E_FAIL);
}

TEST_F(XmlTest, ElementsOutliveTheDocumentTheyWereMadeFor) {
    auto document = Trace();
    const auto method = Append(TopOf(document), "Method", "Reset");
    // Drops the pointer the test holds; from here the element alone has to keep its document
    // reachable, which Append then asks for.
    document.Reset();
    const auto parameter = Append(method, "Parameter", "val");

    ReplaceFile(File(), "<Other/>");
    ASSERT_EQ(method->get_ownerDocument(document.Out()), S_OK);
    ASSERT_EQ(document->load(FileName().Get()), S_OK);
    EXPECT_EQ(parameter->setAttribute(Bstr("Value").Get(), Bstr("1").Get()), S_OK);
    EXPECT_EQ(method->appendChild(TopOf(document).Get()), E_INVALIDARG) << "it stands in the new content";
}

TEST_F(XmlTest, RefusesWhatWouldBreakTheTree) {
    const auto document = Trace(), other = Trace();
    const auto method = Append(TopOf(document), "Method", "Reset");
    // The top element is an ancestor of method, so this would close a cycle.
    EXPECT_EQ(method->appendChild(TopOf(document).Get()), E_INVALIDARG);
    EXPECT_EQ(method->appendChild(TopOf(other).Get()), E_INVALIDARG);
    EXPECT_EQ(method->appendChild(nullptr), E_INVALIDARG);
    EXPECT_EQ(document->putref_documentElement(method.Get()), E_UNEXPECTED);
}

TEST_F(XmlTest, TellsWhyAFileCannotBeSaved) {
    const auto path = home_.Path() / "missing" / "trace.xml";
    EXPECT_EQ(Trace()->save(Bstr(path.string()).Get()), E_FAIL);
    EXPECT_EQ(TakeErrorText(), "Cannot write " + path.string() + ": No such file or directory");
}
