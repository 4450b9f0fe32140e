#include <gmock/gmock.h>

#include "os/xml/os_cosxml.h"
#include "tests/xml/xml_fixture.h"

namespace {

using testing::ElementsAre;

class TextTest : public XmlTest {};

TEST_F(TextTest, GetContent)
{
    const struct {
        const char* text;
        bool strip, tags;
        size_t size;
        const char* content;  // null: not found
        const char* inPlace;
    } cases[] = {
        {"a<s>1</s><s>2</s>", false, false, 2, "1", "1"},
        {"<s><![CDATA[<b>]]></s>", true, false, 0, "<b>", "<b>"},
        {"<s><![CDATA[<b>]]></s>", false, false, 0, "<![CDATA[<b>]]>", "<b>"},
        {"<s></s>", false, false, 0, "", nullptr},
        {"<s></s>", false, true, 0, "<s></s>", nullptr},
        {"x<s>123</s>", true, true, 11, "<s>123</s>", "<s>123</s>"},
        {"x<s>123</s>", true, true, 10, nullptr, nullptr},
        {"x<s>123</s>", true, false, 3, nullptr, nullptr},
        {"</s><s>123", true, false, 0, nullptr, nullptr},
        {"<s><![CDATA[</s>", true, false, 0, "", nullptr},  // cut off
    };
    for (const auto& sample : cases) {
        char out[64] = "former";
        EXPECT_EQ(COsXml::GetContent(sample.text, "<s>", "</s>", out, sample.size, sample.strip, sample.tags),
                  !!sample.content)
            << sample.text;
        EXPECT_STREQ(out, sample.content ? sample.content : "") << sample.text;
        strcpy(out, sample.text);
        EXPECT_EQ(COsXml::GetContent(out, "<s>", "</s>", out, sample.size, sample.strip, sample.tags), !!sample.inPlace)
            << sample.text;
        EXPECT_STREQ(out, sample.inPlace ? sample.inPlace : "") << sample.text;
    }

    wchar_t wide[16];
    EXPECT_TRUE(COsXml::GetContent(L"<s><![CDATA[12]]></s>", L"<s>", L"</s>", wide, 3, true));
    EXPECT_STREQ(wide, L"12");
    EXPECT_TRUE(COsXml::GetContent(L"<s>12", L"<s>", L"</s>", wide, 3, true));
    EXPECT_STREQ(wide, L"");
    EXPECT_FALSE(COsXml::GetContent(L"<s>123</s>", L"<s>", L"</s>", wide, 3, true));
}

TEST_F(TextTest, ReplaceContent)
{
    const struct {
        const char* text;
        const char* content;
        bool plain;
        size_t size;
        const char* result;  // null: refused, the text unchanged
    } cases[] = {
        {"a<s>1</s>b", "234", false, 13, "a<s>234</s>b"},
        {"a<s>1</s>b", "234", false, 12, nullptr},
        {"a<s>123</s>b", "", false, 64, "a<s></s>b"},
        {"<s><![CDATA[1]]></s>", "<", false, 64, "<s><![CDATA[<]]></s>"},
        {"<s><![CDATA[1]]></s>", "<![CDATA[2]]>", false, 64, "<s><![CDATA[2]]></s>"},
        {"<s><![CDATA[1]]></s>", "2", true, 64, "<s>2</s>"},
        {"<s>1", "2", false, 64, nullptr},
    };
    for (const auto& sample : cases) {
        char text[64];
        strcpy(text, sample.text);
        EXPECT_EQ(COsXml::ReplaceContent(text, sample.size, "<s>", "</s>", sample.content, sample.plain), !!sample.result)
            << sample.text;
        EXPECT_STREQ(text, sample.result ? sample.result : sample.text);
    }
    char text[64] = "<s>1</s><t>long</t>";
    EXPECT_TRUE(COsXml::ReplaceContent(text, sizeof text, "<s>", "</s>", strstr(text, "long")));
    EXPECT_STREQ(text, "<s>long</t></s><t>long</t>");
}

TEST_F(TextTest, RemoveTag)
{
    const struct {
        const char* text;
        bool trim;
        const char* result;
    } cases[] = {
        {"a\n\t<s>1</s>\nb", false, "a\n\t\nb"},
        {"a\n\t<s>1</s> \nb", true, "a\nb"},
        {"a\r\n\t<s>1</s>\r\n\r\nb", true, "a\r\n\r\nb"},
        {"<s>1</s>\nb", true, "b"},
        {"a\r\n\t<s>1</s>", true, "a"},
        {"a\n<s>1</s>\t", true, "a"},
        {"a <s>1</s>\nb", true, "a \nb"},
        {"\t<s>1</s> b", true, "\t b"},
        {"</s><s>1</s>", true, "</s>"},
        {"<s>1", true, nullptr},
    };
    for (const auto& sample : cases) {
        char text[64];
        strcpy(text, sample.text);
        EXPECT_EQ(COsXml::RemoveTag(text, "<s>", "</s>", sample.trim), !!sample.result) << sample.text;
        EXPECT_STREQ(text, sample.result ? sample.result : sample.text);
    }
}

TEST_F(TextTest, CommandAndStatus)
{
    char text[16];
    EXPECT_TRUE(COsXml::GetLexiconCommand("<task id='1'>\n\t<get x='1'>\n", text, sizeof text));
    EXPECT_STREQ(text, "get x='1'");
    EXPECT_TRUE(COsXml::GetLexiconCommand(" <get>", text, sizeof text));
    EXPECT_STREQ(text, "get");
    for (const char* const none : {"<get>", "<task></task>", "<task", "", "<task><averylongcommand>"}) {
        EXPECT_FALSE(COsXml::GetLexiconCommand(none, text, sizeof text)) << none;
        EXPECT_STREQ(text, "");
    }
    EXPECT_TRUE(COsXml::GetLexiconStatus("<task><reportstatus><status>busy</status>", text, sizeof text));
    EXPECT_STREQ(text, "busy");
    EXPECT_FALSE(COsXml::GetLexiconStatus("<task><status>busy", text, sizeof text));

    const std::string far(250, ' ');
    EXPECT_TRUE(COsXml::CheckForCommand((far + "<get>").c_str(), "<get>", 255));
    EXPECT_FALSE(COsXml::CheckForCommand((far + "<get>").c_str(), "<get>", 254));
    EXPECT_TRUE(COsXml::CheckForCommandAndArgument("<get><id>", "<get>", "<id>"));
    EXPECT_FALSE(COsXml::CheckForCommandAndArgument("<get><id>", "<get>", "<no>"));
}

TEST_F(TextTest, FindBlock)
{
    constexpr char kText[] =
        "<list>\n\t<item><id>1</id></item>\n\t<item><id><![CDATA[2]]></id><x></x></item> \r\n</list>\n<item><id>3</id></item>";
    const struct {
        const char* key;
        const char* required;
        const char* block;
    } cases[] = {
        {"1", nullptr, "\t<item><id>1</id></item>\n"},
        {"2", "x", "\t<item><id><![CDATA[2]]></id><x></x></item> \r\n"},
        {"1", "x", nullptr},
        {"3", nullptr, nullptr},
    };
    const char* block;
    size_t length;
    for (const auto& sample : cases) {
        EXPECT_EQ(COsXml::FindBlock(&block, &length, kText, "list", "item", "id", sample.key, sample.required),
                  sample.block ? OS_STS_SUCCESS : OS_STS_ENDOFLIST);
        EXPECT_EQ(std::string(block ? block : "", length), sample.block ? sample.block : "");
    }
    EXPECT_EQ(COsXml::FindBlock(&block, &length, kText, "lost", "item", nullptr, nullptr, nullptr), OS_STS_FAIL);
    EXPECT_EQ(COsXml::FindBlock(&block, &length, "<l><item></l>", "l", "item", nullptr, nullptr, nullptr), OS_STS_FAIL);
}

TEST_F(TextTest, CacheVersion)
{
    char* stamped;
    ASSERT_EQ(COsXml::CacheVersionUpdate("<a><cacheversion>old</cacheversion>text</a>", &stamped, 17), OS_STS_SUCCESS);
    EXPECT_EQ(COsXml::CacheVersionCheck(stamped, 17), OS_STS_SUCCESS);
    EXPECT_EQ(COsXml::CacheVersionCheck(stamped, 18), OS_STS_BADXML);
    *strstr(stamped, "text") = 'T';
    EXPECT_EQ(COsXml::CacheVersionCheck(stamped, 17), OS_STS_BADXML);
    Take(stamped);
    EXPECT_EQ(COsXml::CacheVersionUpdate("<a></a>", &stamped, 17), OS_STS_FAIL);
    EXPECT_EQ(stamped, nullptr);
}

TEST_F(TextTest, Prettify)
{
    constexpr char kText[] = "<?xml v='1'?><a b='1'>\n<c d='2'>text</c> <e><f><![CDATA[<g>]]></f></e></a>";
    char text[256];
    EXPECT_EQ(COsXml::Prettify(text, sizeof text, kText, strlen(kText), false, 1, true), OS_STS_SUCCESS);
    EXPECT_STREQ(text,
                 "\t<a b='1'>\r\n\t\t<c d='2'>text</c>\r\n\t\t<e>\r\n\t\t\t<f><![CDATA[<g>]]></f>\r\n\t\t</e>\r\n\t</a>");
    // In its own place, too.
    EXPECT_EQ(COsXml::Prettify(text, sizeof text, text, strlen(text), true, 1, false), OS_STS_SUCCESS);
    EXPECT_STREQ(text, "<a><c>text</c><e><f><![CDATA[<g>]]></f></e></a>");
    EXPECT_EQ(COsXml::Prettify(text, 50, text, strlen(text), false, 0, false), OS_STS_FAIL);
    EXPECT_STREQ(text, "<a><c>text</c><e><f><![CDATA[<g>]]></f></e></a>");

    COsXml xml;
    const std::string file = "/tmp/xmldump" + std::to_string(getpid());
    EXPECT_EQ(xml.Dump(file.c_str(), false, kText, strlen(kText)), OS_STS_SUCCESS);
    EXPECT_EQ(OsTestInstallation::Read(file),
              "<a b='1'>\r\n\t<c d='2'>text</c>\r\n\t<e>\r\n\t\t<f><![CDATA[<g>]]></f>\r\n\t</e>\r\n</a>");
    std::filesystem::remove(file);
}

TEST_F(TextTest, PackAndUnpack)
{
    constexpr char kDictionary[] = "sort\0none\0";
    constexpr char kText[] =
        "<sort><a>0</a><b><c>7</c><c>300</c></b><d>-1</d><e>-70000</e><f>4294967295</f><g>none</g>"
        "<barcode>0012345</barcode><h>12345678901</h><i></i><j>+5</j></sort>";
    uint8_t* packed;
    size_t length;
    EXPECT_EQ(COsXml::Pack(&packed, &length, kText, kDictionary), 1);
    ASSERT_NE(packed, nullptr);
    char* text;
    ASSERT_TRUE(COsXml::Unpack(&text, packed, length, kDictionary, 0));
    EXPECT_EQ(Take(text),
              "<sort>\n\t<a>0</a>\n\t<b>\n\t\t<c>7</c>\n\t\t<c>300</c>\n\t</b>\n\t<d>-1</d>\n\t<e>-70000</e>\n"
              "\t<f>4294967295</f>\n\t<g>none</g>\n\t<barcode><![CDATA[0012345]]></barcode>\n"
              "\t<h><![CDATA[12345678901]]></h>\n\t<i></i>\n\t<j><![CDATA[+5]]></j>\n</sort>");
    // What is cut off or refers to nothing is refused, and never read beyond its end.
    for (size_t cut = 1; cut < length; ++cut) {
        const std::vector<uint8_t> part(packed, packed + cut);
        if (COsXml::Unpack(&text, part.data(), cut, "x\0", 0))
            Take(text);
    }
    g_posmem->Free(packed, "test", __LINE__, OS_LOG_MEMORY, true);
    Errors();
    EXPECT_FALSE(COsXml::Unpack(&text, reinterpret_cast<const uint8_t*>("\4"), 1, kDictionary, 0));
    EXPECT_THAT(Errors(), ElementsAre("OS_XML_PACKTOKEN_TAG_END underflow..."));
    EXPECT_EQ(text, nullptr);

    EXPECT_EQ(COsXml::Pack(&packed, &length, ("<a><b>" + std::string(1024, 'x') + "</b></a>").c_str(), ""), 1);
    EXPECT_EQ(packed, nullptr);
}

}  // namespace
