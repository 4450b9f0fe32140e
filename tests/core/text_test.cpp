#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <set>
#include <string>

#include "os/core/text/os_cosstring.h"

namespace {

struct Buffer {
    explicit Buffer(const char* text) { strcpy(bytes, text); }
    operator char*() { return bytes; }
    char bytes[64];
};

}  // namespace

TEST(Text, WhatDoesNotFitIsRefusedAndLeavesTheDestination)
{
    Buffer text("old");
    EXPECT_EQ(text.bytes, COsString::SStrCpy(text, 10, "123456789"));
    EXPECT_STREQ("123456789", text);
    EXPECT_EQ(nullptr, COsString::SStrCpy(text, 10, "1234567890"));
    EXPECT_STREQ("123456789", text);
    EXPECT_EQ(nullptr, COsString::SStrCpy(text, 10, nullptr));

    EXPECT_EQ(nullptr, COsString::SStrCat(text, 10, "x"));
    EXPECT_STREQ("123456789", text);
    EXPECT_EQ(text.bytes, COsString::SStrCat(text, 11, "x"));
    EXPECT_STREQ("123456789x", text);

    EXPECT_EQ(text.bytes, COsString::SStrNcat(text, 11, "abc", 0));
    EXPECT_EQ(nullptr, COsString::SStrNcat(text, 12, "abc", 2));
    EXPECT_EQ(text.bytes, COsString::SStrNcat(text, 13, "abc", 2));
    EXPECT_STREQ("123456789xab", text);

    EXPECT_EQ(nullptr, COsString::SStrTrim(text, 2, "  ab  "));
    EXPECT_EQ(text.bytes, COsString::SStrTrim(text, 3, " \tab\r\n"));
    EXPECT_STREQ("ab", text);
    EXPECT_EQ(text.bytes, COsString::SStrTrim(text, 3, "   "));
    EXPECT_STREQ("", text);
}

TEST(Text, CountedCopyPadsButNeverBehindTheSize)
{
    char text[9] = "xxxxxxxx";
    EXPECT_TRUE(COsString::SStrNcpy(text, 6, "ab", 20));
    EXPECT_EQ(0, memcmp(text, "ab\0\0\0\0xx", 9));
    EXPECT_TRUE(COsString::SStrNcpy(text, 6, "12345678", 3));
    EXPECT_EQ(0, memcmp(text, "123\0\0\0xx", 9));
    EXPECT_FALSE(COsString::SStrNcpy(text, 6, "123456", 6));
}

TEST(Text, FormattedPrintsCutAndSaySo)
{
    char text[8];
    EXPECT_EQ(7, COsString::SStrPrintf(text, sizeof(text), "%d", 1234567));
    EXPECT_EQ(-1, COsString::SStrPrintf(text, sizeof(text), "%d", 12345678));
    EXPECT_STREQ("1234567", text);
    EXPECT_EQ(-1, COsString::SStrCatf(text, sizeof(text), "%s", "x"));
    EXPECT_STREQ("1234567", text);
    strcpy(text, "12");
    EXPECT_EQ(4, COsString::SStrCatf(text, sizeof(text), "%s", "34"));
    EXPECT_EQ(-1, COsString::SStrCatf(text, sizeof(text), "%s", "56789"));
    EXPECT_STREQ("1234567", text);
}

TEST(Text, Replace)
{
    const struct {
        const char* text;
        size_t size;
        const char* pattern;
        const char* replacement;
        bool all;
        EOSSTS status;
        const char* result;
    } cases[] = {
        {"a", 3, "a", "bb", false, OS_STS_FAIL, "a"},  // the narrow form wants one byte more
        {"a", 4, "a", "bb", false, OS_STS_SUCCESS, "bb"},       {"aa", 8, "a", "aa", true, OS_STS_SUCCESS, "aaaa"},
        {"a-a-a", 64, "a", "", true, OS_STS_SUCCESS, "--"},     {"a-a-a", 64, "a", "xyz", false, OS_STS_SUCCESS, "xyz-a-a"},
        {"a-a-a", 9, "a", "xyz", true, OS_STS_FAIL, "xyz-a-a"},  // earlier replacements stay
        {"abc", 64, "x", "y", true, OS_STS_NODATA, "abc"},      {"abc", 64, "", "y", true, OS_STS_SUCCESS, "abc"},
    };
    for (const auto& row : cases) {
        Buffer text(row.text);
        EXPECT_EQ(row.status, COsString::SStrReplace(text, row.size, row.pattern, row.replacement, row.all)) << row.text;
        EXPECT_STREQ(row.result, text);
    }
    wchar_t wide[3] = L"a";
    EXPECT_EQ(OS_STS_SUCCESS, COsString::SWcsReplace(wide, 3, L"a", L"bb", false));
    EXPECT_STREQ(L"bb", wide);
}

TEST(Text, SearchAndCompare)
{
    EXPECT_TRUE(COsString::StrStartsWith("Scanner", "scan", true));
    EXPECT_FALSE(COsString::StrStartsWith("Scanner", "scan", false));
    EXPECT_FALSE(COsString::StrStartsWith("ab", ""));
    EXPECT_TRUE(COsString::StrEndsWith("a.TXT", ".txt", true));
    EXPECT_TRUE(COsString::StrEndsWith("a", ""));
    EXPECT_FALSE(COsString::StrEndsWith("ab", ""));

    const char* const text = "aaab";
    EXPECT_EQ(text + 1, COsString::StrIstr(text, "AAB"));
    EXPECT_EQ(nullptr, COsString::StrIstr(text, ""));
    const char letters[] = {'a', 'b', 'c', 'd', 'e', 'f'};  // no terminator within the limit
    EXPECT_EQ(nullptr, COsString::StrNstr(letters, "cd", 3));
    EXPECT_EQ(letters + 2, COsString::StrNstr(letters, "cd", 4));
    EXPECT_EQ(letters + 4, COsString::StrNstr(letters, "EF", 6, true));

    const struct {
        const char* pattern;
        const char* text;
        bool matches;
    } wild[] = {
        {"*.TXT", "a.txt", true}, {"a?c", "abd", false}, {"ab*", "ab", true},         {"*a*b", "xaxxab", true},
        {"a", "ab", false},       {"ab", "a", false},    {"*ab", "aab", true},        {"", "", true},
        {"*?", "", false},        {"**", "", true},      {"l*.log", "log.lo", false},
    };
    for (const auto& row : wild)
        EXPECT_EQ(row.matches, COsString::StrWildCmp(row.pattern, row.text, true) == 0) << row.pattern << " " << row.text;
    EXPECT_NE(0, COsString::StrWildCmp("*.TXT", "a.txt", false));
}

TEST(Text, Numbers)
{
    EXPECT_EQ(1u, COsString::StrToFastHex("0x1G"));
    EXPECT_EQ(0xFFFFFFF6u, COsString::StrToFastHex("1fffffff6"));
    EXPECT_EQ(0x123456789ABCDEFull, COsString::StrToFastHex64("0123456789abcdef"));
    EXPECT_EQ(0u, COsString::StrToFastHex(" 1"));
    EXPECT_EQ(255u, COsString::StrToHex("FFFF", 2));
    EXPECT_TRUE(COsString::IsNum(""));
    EXPECT_FALSE(COsString::IsNum("12a"));

    char text[22] = "";
    EXPECT_STREQ("ff", COsString::SStrFromNum(255, text, sizeof(text), 16));
    EXPECT_STREQ("-9223372036854775808", COsString::SStrFromNum64(INT64_MIN, text, sizeof(text), 10));
    EXPECT_STREQ("@@@", COsString::SStrFromNum(255, text, sizeof(text), 8));
    char small[4] = "";
    COsString::SStrFromNum(1234567, small, sizeof(small), 10);
    EXPECT_STREQ("123", small);
    EXPECT_EQ(0, COsString::PtrToStr(text, 16, text));
    EXPECT_STREQ("", text);
    EXPECT_EQ(16, COsString::PtrToStr(text, 17, reinterpret_cast<void*>(0xABC)));
    EXPECT_STREQ("0000000000000abc", text);
    EXPECT_EQ(3, COsString::SUtf8Len("a\xC3\xA9\xE6\x97\xA5"));
    EXPECT_EQ(0, COsString::SUtf8Len("a\xC3"));
    EXPECT_STREQ("OS_STS_BUSY", COsString::StrFromOsSts(4));
    EXPECT_STREQ("unrecognized error...42", COsString::StrFromOsSts(42));
}

TEST(Text, Versions)
{
    const struct {
        const char* text;
        EOSSTS status;
        const char* dotted;
        const char* packed;
    } cases[] = {
        {"01020304", OS_STS_SUCCESS, "1.2.3.4", "01020304"}, {"01020300", OS_STS_SUCCESS, "1.2.3", "01020300"},
        {"1.2", OS_STS_SUCCESS, "1.2", "01020000"},          {"1.0.0.0", OS_STS_SUCCESS, "1.0", "01000000"},
        {"1..3", OS_STS_SUCCESS, "1.0.3", "01000300"},       {"1.2.3.4.5", OS_STS_BADARG, "1.2.3.4.5", "00000000"},
        {"1.x", OS_STS_BADARG, "1.x", "00000000"},
    };
    for (const auto& row : cases) {
        int fields[4];
        EXPECT_EQ(row.status,
                  COsString::StrConvertVersionToFields(row.text, &fields[0], &fields[1], &fields[2], &fields[3]));
        char text[32];
        COsString::StrConvertVersion(text, sizeof(text), true, row.text);
        EXPECT_STREQ(row.dotted, text);
        COsString::StrConvertVersion(text, sizeof(text), false, row.text);
        EXPECT_STREQ(row.packed, text);
    }
}

TEST(Text, Identifiers)
{
    const char* const text = "{0a1b2c3d-0102-0304-aabb-ccddeeff0011}";
    GUID guid;
    ASSERT_TRUE(COsString::StrToGuid(&guid, text, true));
    EXPECT_EQ(0x0A1B2C3Du, guid.Data1);
    EXPECT_EQ(0x11, guid.Data4[7]);
    char back[39];
    EXPECT_TRUE(COsString::StrFromGuid(back, sizeof(back), &guid, true));
    EXPECT_STREQ(text, back);
    EXPECT_FALSE(COsString::StrToGuid(&guid, text, false));
    EXPECT_FALSE(COsString::StrToGuid(&guid, "ga1b2c3d-0102-0304-aabb-ccddeeff0011", false));
    EXPECT_EQ(0u, guid.Data1);

    std::set<std::string> made;
    for (int at = 0; at < 3; ++at) {
        ASSERT_TRUE(COsString::StrCreateGuid(back, sizeof(back), &guid, false));
        EXPECT_EQ(36u, strlen(back));
        EXPECT_NE(0u, guid.Data1);
        made.insert(back);
    }
    EXPECT_EQ(3u, made.size());
}

TEST(Text, CommandLineSplitsAsAShellDoes)
{
    int count = -1;
    char** words = nullptr;
    ASSERT_EQ(OS_STS_SUCCESS, COsString::StrParseCommandLine("@!@ a 'b c' \"d e\"", &count, &words));
    ASSERT_EQ(3, count);
    EXPECT_STREQ("a", words[0]);
    EXPECT_STREQ("b c", words[1]);
    EXPECT_STREQ("d e", words[2]);
    EXPECT_EQ(nullptr, words[3]);
    COsString::StrParseCommandLineFree(&words);
    EXPECT_EQ(nullptr, words);
    COsString::StrParseCommandLineFree(&words);

    for (const char* text : {"", "   ", "@!@", "a 'b"}) {
        EXPECT_EQ(OS_STS_NODATA, COsString::StrParseCommandLine(text, &count, &words)) << text;
        EXPECT_EQ(0, count);
    }

    // More words than the usual table has room for, and longer than the text they come from.
    setenv("OS_TEST_WORDS", std::string(400, 'x').c_str(), 1);
    std::string many;
    for (int word = 0; word < 100; ++word)
        many += "$OS_TEST_WORDS ";
    ASSERT_EQ(OS_STS_SUCCESS, COsString::StrParseCommandLine(many.c_str(), &count, &words));
    EXPECT_EQ(100, count);
    EXPECT_EQ(400u, strlen(words[99]));
    EXPECT_EQ(nullptr, words[100]);
    COsString::StrParseCommandLineFree(&words);
}

TEST(Text, ConsoleLines)
{
    FILE* const input = tmpfile();
    fputs("abc\nabc\nlast", input);
    rewind(input);
    FILE* const former = std::exchange(stdin, input);
    char line[16];
    EXPECT_STREQ("abc", COsString::SStrGet(line, sizeof(line)));
    EXPECT_TRUE(COsString::SStrIsPendingStdin("xa", false));
    EXPECT_FALSE(COsString::SStrIsPendingStdin("x", false));
    EXPECT_STREQ("ab", COsString::SStrGet(line, 3));
    EXPECT_STREQ("c", COsString::SStrGet(line, sizeof(line)));
    EXPECT_EQ(nullptr, COsString::SStrGet(line, sizeof(line)));
    EXPECT_STREQ("last", line);
    stdin = former;
    fclose(input);
}

TEST(Text, RedactionHidesEveryAddress)
{
    unsetenv("ZOR_REDACT");
    EXPECT_STREQ("(redacted)", COsString::StrRedactIpDns("192.168.1.20"));
    EXPECT_STREQ("localhost", COsString::StrRedactIpDns("localhost"));
    EXPECT_STREQ("ipp://(redacted}/queue", COsString::StrRedactUrl("ipp://scanner/queue"));
    EXPECT_STREQ("ipp://scanner", COsString::StrRedactUrl("ipp://scanner"));
    EXPECT_STREQ("ipp://(redacted)", COsString::StrRedactServer("ipp://scanner:631/x"));
    // It grows by the marker, beyond the buffer.
    EXPECT_STREQ("(redacted)", COsString::StrRedactUrl(("a://b/" + std::string(1015, 'c')).c_str()));

    const char* const plain = "<name>scanner</name>";
    EXPECT_EQ(plain, COsString::StrRedactFilterFile(plain));
    EXPECT_STREQ(
        "<a><pairingid>(redacted}</pairingid><ipv4><![CDATA[(redacted}]]></ipv4></a>"
        "<b><pairingid>(redacted}</pairingid><ipv4><![CDATA[(redacted}]]></ipv4></b>",
        COsString::StrRedactFilterFile("<a><pairingid>1</pairingid><ipv4><![CDATA[10.0.0.1]]></ipv4></a>"
                                       "<b><pairingid>2</pairingid><ipv4><![CDATA[10.0.0.2]]></ipv4></b>"));
    EXPECT_STREQ("{\"ETH0_IP_ADDRESS\":\"(redacted}\",\"Vid\":\"1\"}",
                 COsString::StrRedactFilterFile("{\"ETH0_IP_ADDRESS\":\"10.0.0.5\",\"Vid\":\"1\"}"));
    EXPECT_STREQ("{\"ETH0_IP_ADDRESS\":\"(redacted}\"}",
                 COsString::StrRedactFilterFile("{\"ETH0_IP_ADDRESS\":\"10.0.0.5\"}"));
}

TEST(Text, RedactionCanBeSwitchedOff)
{
    setenv("ZOR_REDACT", "0", 1);
    EXPECT_STREQ("192.168.1.20", COsString::StrRedactIpDns("192.168.1.20"));
    EXPECT_STREQ("ipp://scanner/queue", COsString::StrRedactUrl("ipp://scanner/queue"));
}
