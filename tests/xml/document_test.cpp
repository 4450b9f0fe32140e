/*
 * Pins down the XML dialect of COsXml: the texts DocumentLoad takes, the message and position for
 * those it refuses, and what the Node calls report afterwards. Outline walks a loaded document
 * with these calls and writes it on one line, so that a whole tree is compared as a string. Other
 * tests cover the declaration, buffers that are too small, one object used for many documents, and
 * damaged text. Errors() gives the messages since it was last called, so tests that log on purpose
 * empty it before the next case.
 */
#include <gmock/gmock.h>

#include <memory>
#include <random>

#include "os/xml/os_cosxml.h"
#include "tests/xml/xml_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class DocumentTest : public XmlTest {
protected:
    // The elements from the current one on, as "name[attribute=value,...](child child)" or "name=content".
    static std::string Outline(COsXml& xml)
    {
        // Starts at the current element, so there must be one, and leaves the current element at
        // the last sibling. The caller one level up gets its place back through NodePop.
        std::string out;
        do {
            char text[256];
            EXPECT_EQ(xml.NodeGetName(text, sizeof text), OS_STS_SUCCESS);
            out += (out.empty() ? "" : " ") + std::string(text);
            // The array belongs to the caller, who frees it through g_posmem. An empty name ends
            // it, and the loop also stops at 64 entries.
            OsXmlProperty* const attributes = xml.NodeGetProperty();
            std::string list;
            for (int i = 0; i < 64 && *attributes[i].szName; ++i)
                list += (i ? "," : "") + std::string(attributes[i].szName) + "=" + attributes[i].szValue;
            g_posmem->Free(attributes, "test", __LINE__, OS_LOG_MEMORY, true);
            if (!list.empty())
                out += "[" + list + "]";
            // NodeChild and the nested call move the current element. Without the push and pop,
            // NodeSibling below would go on from the child's level.
            xml.NodePush();
            // Children win over text: content is shown for an element without children only.
            if (xml.NodeChild() == OS_STS_SUCCESS)
                out += "(" + Outline(xml) + ")";
            else if (xml.NodeGetContent(text, sizeof text) == OS_STS_SUCCESS && *text)
                out += "=" + std::string(text);
            xml.NodePop();
        } while (xml.NodeSibling() == OS_STS_SUCCESS);
        return out;
    }
};

TEST_F(DocumentTest, Reads)
{
    // Some results differ from general XML. Text after the last top element is ignored, a blank
    // before '=' becomes part of the attribute's name, entities stay as written, and when an
    // element has CDATA sections the last one is its content, without the text around it.
    const struct {
        std::string text, outline;
    } cases[] = {
        {"<a></a>", "a"},
        {" \r\n\t<a>1</a>", "a=1"},
        {"<a><b/><c>2</c><b>3</b></a>", "a(b c=2 b=3)"},
        {"<a x='1' y='<\">'>t</a>", "a[x=1,y=<\">]=t"},
        {"<a x='1'  \n y='2'/><b></b>rest", "a[x=1,y=2] b"},
        {"<a x ='1'><b y='2'><c/></b><d/></a>", "a[x =1](b[y=2](c) d)"},
        {"<a>one<![CDATA[<b>&amp;</b>]]>two</a>", "a=<b>&amp;</b>"},
        {"<a><![CDATA[1]]><![CDATA[2]]]]></a>", "a=2]]"},
        {"<a><![CDATA[]]></a>", "a"},
        {"<a>&lt;x]]></a>", "a=&lt;x]]>"},
        {"<abcdefghijklmnopqrstuvwxyz>1</abcdefghijklmnopqrstuvwxyz>", "abcdefghijklmnopqrstuvwxyz=1"},
    };
    // One object takes the cases in turn, so something left over from the previous document would
    // show in the outline.
    COsXml xml;
    for (const auto& sample : cases) {
        EXPECT_EQ(xml.DocumentLoad(sample.text.c_str()), OS_STS_SUCCESS) << sample.text;
        EXPECT_EQ(Outline(xml), sample.outline) << sample.text;
    }
    EXPECT_THAT(Errors(), IsEmpty());
}

TEST_F(DocumentTest, RefusesWhatIsNotInItsDialect)
{
    // One level more than is allowed. The 65th tag starts at 64 * 3 = 192, and the position
    // reported is the character after its bracket, 193.
    std::string tooDeep;
    for (int i = 0; i < 65; ++i)
        tooDeep += "<a>";
    // Length is checked first: the empty element a has 4 characters and the text cut before its
    // last bracket has 6, and both are too small, while the 7 of a complete pair of tags are
    // enough. An empty element is fine inside another one, as the test above shows.
    const struct {
        std::string text, message;
    } cases[] = {
        {"<a/>", "a_lDocumentLength is too small..."},
        {"text <a></a>", "XML abort...first char not <"},
        {"  <a x=\"1\"></a>", "XML abort...can't find ' after '=' in property (spaces after = not allowed). pos=<5>"},
        {"<a x= '1'></a>", "XML abort...can't find ' after '=' in property (spaces after = not allowed). pos=<5>"},
        {"<a x=''></a>", "XML abort...can't find closing ' in property data.  pos=<6>"},
        {"<a x='1'\ty='2'/>", "XML abort...expected closing bracket '>' or '/>'.  pos=<8>"},
        {"<a ></a>", "XML abort...can't find '=' in property. pos=<8>"},
        {"<a><!-- note --></a>", "XML abort...invalid CDATA section. pos=<12>"},
        {"<!DOCTYPE a><a></a>", "XML abort...get have a problem"},
        {"<a><![CDATA[1</a>", "XML abort...nesting problem in document."},
        {"<a><b></a></b>", "XML abort...tags out of synch (closing doesn't match opening) 4 8 14 <a><b></a></b>"},
        {"<a><abcdef></a>", "XML abort...ran out of buffer.  pos=<13>"},
        {"<a></a></a>", "XML abort...more closing tags than opens. pos=<9>"},
        {"<a></a", "a_lDocumentLength is too small..."},
        {"<abc></abc", "XML abort...didn't find '>' in closing tag.  pos=<7>"},
        {"<a><b></b>", "XML abort...nesting problem in document."},
        {"<a><>1</></a>", "XML abort...can't find ' ' or '>' or '/>' in tag. pos=<4>"},
        {"<?xml version='1'>", "XML abort...expected '?' character. pos=<17>"},
        {tooDeep, "XML abort...exceeded max tag depth. pos=<193>"},
    };
    COsXml xml;
    for (const auto& sample : cases) {
        EXPECT_EQ(xml.DocumentLoad(sample.text.c_str()), OS_STS_FAIL) << sample.text;
        EXPECT_THAT(Errors(), ElementsAre(sample.message)) << sample.text;
        // A refused text leaves no document behind to move in.
        EXPECT_EQ(xml.NodeRewind(), OS_STS_FAIL);
        // Drops what NodeRewind may have logged, since the next case expects exactly one message.
        Errors();
    }
}

TEST_F(DocumentTest, DeclarationIsKeptApart)
{
    COsXml xml;
    ASSERT_EQ(xml.DocumentLoad("<?xml version='1.0' encoding='UTF-8'?>\n<a></a>"), OS_STS_SUCCESS);
    char value[8];
    EXPECT_EQ(xml.DocumentGetProperty("encoding", value, sizeof value), OS_STS_SUCCESS);
    EXPECT_STREQ(value, "UTF-8");
    // The name of the first property takes in the word before it, up to the '='.
    EXPECT_EQ(xml.DocumentGetProperty("xml version", value, sizeof value), OS_STS_SUCCESS);
    EXPECT_STREQ(value, "1.0");
    // "UTF-8" needs 6 bytes with its terminator. The value is emptied here, not left as it was.
    EXPECT_EQ(xml.DocumentGetProperty("encoding", value, 5), OS_STS_LOWMEMORY);
    EXPECT_STREQ(value, "");
    // The outline starts at a, so the declaration is not an element that a reader would meet.
    EXPECT_EQ(Outline(xml), "a");
}

TEST_F(DocumentTest, TextsThatDoNotFitAreNotCut)
{
    COsXml xml;
    ASSERT_EQ(xml.DocumentLoad("<name user='smith'><![CDATA[12345]]></name>"), OS_STS_SUCCESS);
    // A text to recognise: the name and content calls leave it alone when they fail, while the
    // property call empties the buffer.
    char text[32] = "former";
    EXPECT_EQ(xml.NodeGetName(text, 4), OS_STS_LOWMEMORY);
    EXPECT_EQ(xml.NodeGetContent(text, 5), OS_STS_LOWMEMORY);
    // With true the CDATA marks count as well: 9 + 5 + 3 = 17 characters, so 18 bytes are needed
    // with the terminator.
    EXPECT_EQ(xml.NodeGetContent(text, 17, true), OS_STS_LOWMEMORY);
    EXPECT_STREQ(text, "former");
    EXPECT_EQ(xml.NodeGetContent(text, 18, true), OS_STS_SUCCESS);
    EXPECT_STREQ(text, "<![CDATA[12345]]>");
    EXPECT_EQ(xml.NodeGetProperty("user", text, 5), OS_STS_LOWMEMORY);
    EXPECT_STREQ(text, "");
    EXPECT_EQ(xml.NodeGetProperty("username", text, sizeof text), OS_STS_SUCCESS);  // a longer name finds it too
    EXPECT_STREQ(text, "smith");
}

// One object reads documents of all sizes in turn; nothing of the one before may show.
TEST_F(DocumentTest, EachLoadReplacesTheOneBefore)
{
    COsXml xml;
    EXPECT_EQ(xml.DocumentGetState(), OS_XML_DOCUMENTSTATE_FREE);
    std::string large = "<list>";
    for (int i = 0; i < 2000; ++i)
        large += "<item id='" + std::to_string(i) + "'><name>n</name></item>";
    large += "</list>";
    // The second round loads the large document after the small one, so the object has to grow,
    // shrink and grow again.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(xml.DocumentLoad(large.c_str()), OS_STS_SUCCESS);
        // The document has 1 + 2 * 2000 = 4001 elements, so atoms are not the same as elements.
        EXPECT_EQ(xml.GetAtomsInuse(), 6001);
        ASSERT_EQ(xml.DocumentLoad("<list><item></item></list>"), OS_STS_SUCCESS);
        EXPECT_EQ(Outline(xml), "list(item)");
    }
    EXPECT_EQ(Take(xml.GetData()), "<list><item></item></list>");
    // A failed load drops the old atoms, yet the state stays loaded until DocumentFree.
    EXPECT_EQ(xml.DocumentLoad(nullptr), OS_STS_FAIL);
    EXPECT_EQ(xml.GetAtomsInuse(), 0);
    EXPECT_EQ(xml.DocumentGetState(), OS_XML_DOCUMENTSTATE_LOADED);
    xml.DocumentFree();
    EXPECT_EQ(xml.DocumentGetState(), OS_XML_DOCUMENTSTATE_FREE);
    EXPECT_EQ(Take(xml.GetData()), "");
}

// Documents come from scanners and files: whatever they hold, it is read within bounds.
TEST_F(DocumentTest, DamagedTextsDoNoHarm)
{
    // Holds a declaration, attributes, CDATA, an empty element and loose text, so that damage can
    // strike any of them.
    const std::string sound = "<?xml v='1'?><a b='c' d='e'><f><![CDATA[g]]></f><h/>i<j k='l'>m</j></a>";
    constexpr char kMarks[] = "<>/='![]? a";
    // The fixed seed gives the same 3000 texts in each run, so a failure can be repeated.
    std::mt19937 random(7);
    // The test framework calls TearDown once more after the test, so it has to bear a second call.
    TearDown();  // thousands of complaints
    COsXml xml;
    int loaded = 0;
    for (int round = 0; round < 3000; ++round) {
        // About one text in four is cut, possibly down to nothing; then up to three characters are
        // overwritten with marks that mean something to the parser.
        std::string text = sound.substr(0, random() % 4 ? sound.size() : random() % sound.size());
        for (int i = random() % 4; i > 0 && !text.empty(); --i)
            text[random() % text.size()] = kMarks[random() % (sizeof kMarks - 1)];
        // Exactly as large as the text, so that a read past its end leaves the allocation, where a
        // memory checker can notice it. The length has to be passed along for that reason.
        const std::unique_ptr<char[]> exact(new char[text.size()]);  // without a terminator
        text.copy(exact.get(), text.size());
        if (xml.DocumentLoad(exact.get(), static_cast<int>(text.size())) != OS_STS_SUCCESS)
            continue;
        ++loaded;
        // A load may succeed without leaving any atoms, and Outline needs an element to start
        // from.
        if (xml.GetAtomsInuse())
            Outline(xml);
    }
    // Were nearly all texts refused, the walk through damaged documents would hardly be tried.
    EXPECT_GT(loaded, 100);
}

}  // namespace
