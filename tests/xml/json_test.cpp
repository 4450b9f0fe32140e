/*
 * Tests COsJson, which holds one text, finds values in it by keys such as a.b[1].c and turns it
 * into XML or an indented listing. Load comes first; Get, FindKey, FindGet and GetXml work on what
 * it took, and after a refusal they have nothing to find. The dialect is wider than JSON, with
 * single quotes, quotes behind a backslash and bare names. For faulty texts the tests compare both
 * the position and the first message.
 */
#include "os/xml/os_cosjson.h"

#include <gmock/gmock.h>

#include <random>

#include "tests/xml/xml_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class JsonTest : public XmlTest {
protected:
    // The value with its type's number, "-" when there is none.
    std::string Get(const char* key)
    {
        // A value of more than 63 characters would come out as "-" too, because Get fails when the
        // buffer is too small.
        char text[64];
        EPROPERTYTYPE type = PROPERTYTYPE_NONE;
        uint32_t length = 0;
        if (!m_json.Get(key, text, sizeof text, &type, false, &length))
            return "-";
        EXPECT_EQ(length, strlen(text));
        // The type's number stands directly before the text: "51" is type 5 with the value 1, and
        // "3x" is type 3 with the value x.
        return std::to_string(type) + text;
    }

    COsJson m_json;
};

TEST_F(JsonTest, FindsValues)
{
    // The name a occurs twice and the first one counts, or the keys that start with a.b would find
    // nothing.
    ASSERT_TRUE(
        m_json.Load("{'a':{'b':[{'c':1},{'c':'x'},[7,8]]}, $x_1 : true,\"n\":null,\\\"q\\\":\\\"it's\\\","
                    "\"u\":\"\\u00e9\\\"\xC3\xA9\xF0\x9F\x98\x80\",\"e\":\"\",\"a\":2}"));
    // Values come back as they stand in the text, without their outer quotes but with escapes
    // undecoded. An index past the end, one that isn't a number or isn't closed, and an index on
    // an object all find nothing, and names are matched with their case.
    const struct {
        const char* key;
        const char* value;
        // clang-format off
    } cases[] = {
        {"a.b[1].c", "3x"},     {"a.b[0].c", "51"},  {"a.b", "1[{'c':1},{'c':'x'},[7,8]]"},
        {"a.b[2]", "1[7,8]"},   {"a.b[3]", "-"},     {"a.b[1", "-"},
        {"a.b[x]", "-"},        {"a.b.c", "-"},      {"a.b[0].c.d", "-"},
        {"$x_1", "4true"},      {"n", "6null"},      {"q", "3it's"},
        {"u", "3\\u00e9\\\"\xC3\xA9\xF0\x9F\x98\x80"}, {"e", "3"}, {"A", "-"},
        {"a[0]", "-"},
    };
    // clang-format on
    for (const auto& sample : cases)
        EXPECT_EQ(Get(sample.key), sample.value) << sample.key;
    // Keys that aren't found are not logged as long as the fifth argument is false.
    EXPECT_THAT(Errors(), IsEmpty());

    char small[4] = "old";
    uint32_t length = 0;
    // The value has 4 characters and needs 5 bytes. The buffer is emptied, but the length is still
    // given, so a caller can come back with enough room.
    EXPECT_FALSE(m_json.Get("q", small, sizeof small, nullptr, false, &length));
    EXPECT_STREQ(small, "");
    EXPECT_EQ(length, 4u);
    // Without a buffer, Get just tells whether the key exists and how long its value is.
    EXPECT_TRUE(m_json.Get("q", nullptr, 0, nullptr, false, &length));
    EXPECT_FALSE(m_json.Get("nobody", nullptr, 0, nullptr, true));
    EXPECT_THAT(Errors(), ElementsAre("json>>> GetValue: buffer is too small...", "json>>> Get: key not found...nobody"));

    // The top may be an array, and a key then starts with an index. The empty key gives the whole
    // text, with the blanks around it.
    ASSERT_TRUE(m_json.Load(" [1,{'a':2}] "));
    EXPECT_EQ(Get("[1].a"), "52");
    EXPECT_EQ(Get(""), "1 [1,{'a':2}] ");
}

TEST_F(JsonTest, FindsElements)
{
    ASSERT_TRUE(m_json.Load("{'l':[{'x':1},{'y':{'z':2}},{'x':3},4,{'x':5}]}"));
    // The empty brackets stand for the element being tried, and the result is its index. The
    // second argument is the element to start from.
    EXPECT_EQ(m_json.FindKey("l[].x", 0, 0), 0u);
    EXPECT_EQ(m_json.FindKey("l[].x", 1, 0), 2u);
    // The 1 at the end confines the search to element 1, which has no x; with 0 it went on to
    // element 2.
    EXPECT_EQ(m_json.FindKey("l[].x", 1, 1), OS_JSON_NOTFOUND);
    EXPECT_EQ(m_json.FindKey("l[].x", 3, 0), OS_JSON_NOTFOUND);  // an element that is no object ends the search
    EXPECT_EQ(m_json.FindKey("l[].x", 4, 0), 4u);
    EXPECT_EQ(m_json.FindKey("m[].x", 0, 0), OS_JSON_NOTFOUND);
    char text[8];
    // Returns the index like FindKey and copies the value as well. The key may lead further down
    // inside the element.
    EXPECT_EQ(m_json.FindGet("l[].y.z", 0, 0, text, sizeof text), 1u);
    EXPECT_STREQ(text, "2");
}

TEST_F(JsonTest, KnowsWhatIsJson)
{
    // 64 nested arrays are the limit. One more is refused below at position 64, the 65th bracket
    // counted from 0.
    const std::string deep = std::string(64, '[') + std::string(64, ']');
    const std::string parts31 = "a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a.a";
    for (const std::string& text :
         {std::string("{}"), std::string(" [ ] "), std::string("[0,-0,0.5,10,1e5,1E-5,2.5e+3]"), deep}) {
        EXPECT_TRUE(m_json.Load(text.c_str())) << text;
        EXPECT_THAT(Errors(), IsEmpty());
    }
    // Positions count characters, not bytes: in the text with an accented letter before a tab, the
    // letter takes two bytes, yet the tab is reported at 3. In some number cases the position is
    // where the number starts, in others where it goes wrong.
    const struct {
        std::string text;
        uint32_t position;
        const char* message;
    } cases[] = {
        {"", 0, "json>>> Deserialize: null argument..."},
        {"  ", 2, "json>>> Deserialize: we ran out of data..."},
        {"7", 0, "json>>> Deserialize: bad token..."},
        {"[] x", 3, "json>>> Deserialize: found trailing cruft..."},
        {"{'a':1,}", 7, "json>>> ParseString: expected a valid property name..."},
        {"{'a' 1}", 5, "json>>> ParseObject: expected a colon..."},
        {"{'a':1 2}", 7, "json>>> ParseObject: expected a closing curly..."},
        {"[1,]", 3, "json>>> ParseValue: unexpected token at (3)...<]>"},
        {"[1", 2, "json>>> ParseArray: ParseValue failed..."},
        {"['\xC3\xA9\t']", 3, "json>>> ParseString: detected a control character..."},
        {"['\\x']", 3, "json>>> ParseString: bad escape character at (3)...<x>"},
        {"['\\u00g9']", 6, "json>>> ParseString: it ain't a \\uxxXx"},
        {"['a", 3, "json>>> ParseString: expected a closing quote or something..."},
        {"['\x80']", 2, "json>>> ParseString: expected a closing quote or something..."},
        {"[trUe]", 3, "json>>> ParseValue: it ain't trUe..."},
        {"[00]", 1, "json>>> ParseNumber: found a leading zero..."},
        {"[01]", 1, "json>>> ParseArray: ParseValue failed..."},
        {"[-.5]", 2, "json>>> ParseNumber: bad decimal point..."},
        {"[1.2.3]", 4, "json>>> ParseNumber: bad decimal point..."},
        {"[1e]", 3, "json>>> ParseNumber: bad exponent..."},
        {"[1e+]", 4, "json>>> ParseNumber: bad exponent..."},
        {"[1-2]", 2, "json>>> ParseNumber: problem with how minus is being used..."},
        {"[-]", 2, "json>>> ParseNumber: problem with how minus is being used..."},
        {"[1x]", 2, "json>>> ParseNumber: not a valid token in a number..."},
        {"[" + deep + "]", 64, "json>>> ParseArray: nested too deep..."},
    };
    for (const auto& sample : cases) {
        // No case expects 99, so a Load that failed without setting the position would be noticed.
        uint32_t position = 99;
        EXPECT_FALSE(m_json.Load(sample.text.c_str(), &position)) << sample.text;
        EXPECT_EQ(position, sample.position) << sample.text;
        // The first message names the cause; the parsers further out may add their own after it.
        EXPECT_EQ(Errors().at(0), sample.message) << sample.text;
        EXPECT_FALSE(m_json.Get("", nullptr, 0));
        Errors();
    }
    ASSERT_TRUE(m_json.Load("{}"));
    // The depth of a key is checked on the key itself. The document has no such names, so the
    // result doesn't matter here, just whether there is a complaint.
    m_json.Get(parts31.c_str(), nullptr, 0);
    EXPECT_THAT(Errors(), IsEmpty());
    m_json.Get((parts31 + ".a").c_str(), nullptr, 0);
    EXPECT_THAT(Errors(), ElementsAre("json>>> Get: key goes too deep..."));
}

// The log shows a faulty document, without the scanner's PIN.
TEST_F(JsonTest, ShowsNoPin)
{
    // The text breaks off after its second name, so it is refused and logged as the last message.
    // Apart from the value of the PIN it has to appear unchanged.
    EXPECT_FALSE(m_json.Load("{\"SecurityPin\":\"2468\",\"a\""));
    EXPECT_EQ(Errors().back(), "{\"SecurityPin\":\"(redacted)\",\"a\"");
}

TEST_F(JsonTest, BecomesXml)
{
    // Without a root name the root is a for an array and o for an object. Unless strip is set,
    // names get a letter for their type in front, such as s: for a string. The element name is
    // used for objects in an array, while plain values there are called z. A value that contains
    // the end mark of CDATA can't be wrapped in it and is written with entities instead.
    const struct {
        const char* json;
        const char* root;
        const char* element;
        bool strip;
        EOSJSONESCAPEMODE mode;
        const char* xml;
    } cases[] = {
        {"{'id':7,'tags':['p','q'],'ok':true}", "doc", nullptr, true, OS_JSONESCAPEMODE_NONE,
         "<doc><id>7</id><tags><z>p</z><z>q</z></tags><ok>true</ok></doc>"},
        {"[1,{'x':'<'}]", nullptr, "e", false, OS_JSONESCAPEMODE_ENTITIES, "<a><z>1</z><e><s:x>&lt;</s:x></e></a>"},
        {"{'x':'a&b','y':{},'z':[ ],'n':null}", nullptr, nullptr, false, OS_JSONESCAPEMODE_CDATA,
         "<o><s:x><![CDATA[a&b]]></s:x><o:y>{}</o:y><a:z>[ ]</a:z><u:n>null</u:n></o>"},
        {"['<o>','a]]>b']", nullptr, "e", false, OS_JSONESCAPEMODE_CDATA, "<a><z><![CDATA[<o>]]></z><z>a]]&gt;b</z></a>"},
    };
    for (const auto& sample : cases) {
        ASSERT_TRUE(m_json.Load(sample.json));
        char* xml;
        EXPECT_TRUE(m_json.GetXml(&xml, sample.root, sample.element, sample.strip, sample.mode));
        EXPECT_EQ(Take(xml), sample.xml);
    }
}

TEST_F(JsonTest, EditListIsWrittenIndented)
{
    // The third argument asks Load for the list that EditMakeString writes out.
    ASSERT_TRUE(m_json.Load("{'a':[1,{\"b\":'\xC3\xA9'}],c:{},'d':null}", nullptr, true));
    wchar_t* text = nullptr;
    ASSERT_TRUE(m_json.EditMakeString(&text));
    // Quotes stay as they were written, even where a name has none. The two UTF-8 bytes of the
    // accented letter become one wide character, and an empty object still takes two lines.
    EXPECT_STREQ(text,
                 L"{\n    'a': [\n        1,\n        {\n            \"b\": '\u00e9'\n        }\n    ],\n    c: {\n    },\n"
                 L"    'd': null\n}\n");
    // The text belongs to the caller, and EditClear doesn't free it.
    g_posmem->Free(text, "test", __LINE__, OS_LOG_MEMORY, true);
    m_json.EditClear();
    text = nullptr;
    EXPECT_FALSE(m_json.EditMakeString(&text));
}

// Documents come from scanners and the network.
TEST_F(JsonTest, DamagedTextsDoNoHarm)
{
    const std::string sound = "{'a':[1,-2.5e3,{\"b\":\"\\u00e9\xC3\xA9\"}],$c:{},\\'d\\':\\'x\\',\"e\":[true,false,null]}";
    constexpr char kMarks[] = "{}[]\"'\\,:u0-e.\xC3 ";
    std::mt19937 random(7);
    // As in the XML tests, TearDown runs a second time after the test.
    TearDown();  // thousands of complaints
    int loaded = 0;
    for (int round = 0; round < 3000; ++round) {
        std::string text = sound.substr(0, random() % 4 ? sound.size() : random() % sound.size());
        // Up to two characters are replaced. One of the marks is the first byte of a two-byte
        // UTF-8 character, so sequences that break off occur as well.
        for (int i = random() % 3; i > 0 && !text.empty(); --i)
            text[random() % text.size()] = kMarks[random() % (sizeof kMarks - 1)];
        if (!m_json.Load(text.c_str()))
            continue;
        ++loaded;
        char* xml;
        // A text that loads may still fail to become XML; xml is used on success alone.
        if (m_json.GetXml(&xml, "r", "e", true, OS_JSONESCAPEMODE_CDATA))
            Take(xml);
        // The result is ignored, as the lookup may find anything or nothing; it just has to stay
        // within the text.
        Get("a[2].b");
    }
    EXPECT_GT(loaded, 100);
}

}  // namespace
