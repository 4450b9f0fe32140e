/*
 * Tests the byte helpers of COsMem: Base64, percent encoding, bit ranges, checksums, search, byte
 * swapping and scrambled text. Conversions run in both directions, and buffers just too small fix
 * how much room each one demands, the terminator included.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "os/core/memory/os_cosmem.h"

TEST(Bytes, Base64)
{
    const struct {
        std::string plain;
        // Chooses - and _ in place of + and / for the last two of the 64 digits.
        bool url;
        const char* encoded;
        // clang-format off
    } cases[] = {
        {"", false, ""},         {"M", false, "TQ=="},           {"Ma", false, "TWE="},
        {"Man", false, "TWFu"},  {"\xFB\xFF\xBF", false, "+/+/"}, {"\xFB\xFF\xBF", true, "-_-_"},
    };
    // clang-format on
    for (const auto& row : cases) {
        char text[16];
        int length = -1;
        EXPECT_EQ(OS_STS_SUCCESS, COsMem::ConvertToBase64(text, sizeof(text), &length, row.plain.data(),
                                                          static_cast<int>(row.plain.size()), row.url));
        EXPECT_STREQ(row.encoded, text);
        EXPECT_EQ(strlen(row.encoded), static_cast<size_t>(length));
        char plain[16];
        // The decoder is not told which alphabet was used, so it has to accept both.
        EXPECT_EQ(OS_STS_SUCCESS, COsMem::ConvertFromBase64(plain, sizeof(plain), &length, text, length));
        EXPECT_EQ(row.plain, std::string(plain, static_cast<size_t>(length)));
    }
    char text[5];
    int length = -1;
    // Three bytes become four characters and a terminator: four bytes of room fail, five do.
    EXPECT_EQ(OS_STS_FAIL, COsMem::ConvertToBase64(text, 4, &length, "Man", 3, false));
    EXPECT_EQ(OS_STS_SUCCESS, COsMem::ConvertToBase64(text, 5, &length, "Man", 3, false));
    // Refused are six characters, which is no multiple of four, a space within the text, and three
    // decoded bytes for a buffer of two.
    EXPECT_EQ(OS_STS_FAIL, COsMem::ConvertFromBase64(text, 5, &length, "TWFuTW", 6));
    EXPECT_EQ(OS_STS_FAIL, COsMem::ConvertFromBase64(text, 5, &length, "TW u", 4));
    EXPECT_EQ(OS_STS_FAIL, COsMem::ConvertFromBase64(text, 2, &length, "TWFu", 4));
    // A failed decoding leaves an empty text, not the TWFu from the encoding above.
    EXPECT_STREQ("", text);
    // Both alphabets may even be mixed: the digits 62, 62, 63, 63 give the bytes FB EF FF.
    EXPECT_EQ(OS_STS_SUCCESS, COsMem::ConvertFromBase64(text, 5, &length, "-+_/", 4));
    EXPECT_EQ(0, memcmp(text, "\xFB\xEF\xFF", 3));
}

TEST(Bytes, PercentEncoding)
{
    char text[32];
    int length = 0;
    EXPECT_EQ(OS_STS_SUCCESS, COsMem::ConvertToUri(text, sizeof(text), &length, "a b-", 4));
    EXPECT_STREQ("a%20b%2D", text);
    EXPECT_EQ(8, length);
    // Twelve bytes are refused although abcd itself would need only five. With three bytes for
    // each character and a terminator, 4 * 3 + 1 makes 13.
    EXPECT_EQ(OS_STS_LOWMEMORY, COsMem::ConvertToUri(text, 12, nullptr, "abcd", 4));

    // A percent sign without two hex digits stays as it is, hex digits may be of either case, and
    // a plus is not turned into a space.
    const struct {
        const char* encoded;
        const char* plain;
    } cases[] = {{"a%20b", "a b"}, {"ab%2", "ab%2"}, {"%4a%4A+", "JJ+"}, {"%zz%41", "%zzA"}, {"%", "%"}};
    for (const auto& row : cases) {
        const int size = static_cast<int>(strlen(row.encoded));
        EXPECT_EQ(OS_STS_SUCCESS, COsMem::ConvertFromUri(text, size + 1, &length, row.encoded, size));
        EXPECT_STREQ(row.plain, text);
        // The terminator must fit too.
        EXPECT_EQ(OS_STS_LOWMEMORY, COsMem::ConvertFromUri(text, size, &length, row.encoded, size));
    }
}

TEST(Bytes, Bits)
{
    unsigned char to[4] = {};
    // Bits count from the highest one of the first byte, so bit 0 is 0x80.
    EXPECT_EQ(OS_STS_SUCCESS, COsMem::SetBits(to, 4, 0, 1, true));
    EXPECT_EQ(0x80, to[0]);
    // Bits 6 to 9 cross a byte border: two go to the end of the first byte, two to the start of
    // the second.
    EXPECT_EQ(OS_STS_SUCCESS, COsMem::SetBits(to, 4, 6, 4, true));
    EXPECT_EQ(0x83, to[0]);
    EXPECT_EQ(0xC0, to[1]);
    // 8 + 24 is just the 32 bits of the buffer, 8 + 25 is one too many. The three bytes set to
    // 0xFF here are what the copy below writes into.
    EXPECT_EQ(OS_STS_SUCCESS, COsMem::SetBits(to, 4, 8, 24, true));
    EXPECT_EQ(OS_STS_FAIL, COsMem::SetBits(to, 4, 8, 25, true));
    EXPECT_EQ(OS_STS_FAIL, COsMem::SetBits(to, 4, -1, 2, true));

    const unsigned char from[2] = {0x0F, 0x00};
    // Takes the eight bits 1111 0000 from bit 4 of the source and puts them at bit 9.
    EXPECT_EQ(OS_STS_SUCCESS, COsMem::CpyBits(to, 4, 9, from, 2, 4, 8));
    EXPECT_EQ(0xF8, to[1]);  // 1 1111 000
    EXPECT_EQ(0x7F, to[2]);  // 0 and what was there
    // 9 + 8 bits would need 17, but the source has 16.
    EXPECT_EQ(OS_STS_FAIL, COsMem::CpyBits(to, 4, 0, from, 2, 9, 8));
}

TEST(Bytes, ChecksumsSearchAndSwab)
{
    const char* const digits = "123456789";
    EXPECT_EQ(0xCBF43926u, COsMem::Checksum32Fast(digits, 9));
    // A checksum can be taken in pieces: the result for the first four bytes goes in as the start
    // for the other five.
    EXPECT_EQ(0xCBF43926u, COsMem::Checksum32Fast(digits + 4, 5, true, COsMem::Checksum32Fast(digits, 4)));
    EXPECT_EQ(0x414FA339u, COsMem::Checksum32Fast("The quick brown fox jumps over the lazy dog", 43));
    EXPECT_EQ(0, COsMem::ChecksumInternet(digits, 0));
    // The bytes are added as little-endian pairs, an odd last byte alone, and the sum is inverted.
    EXPECT_EQ(static_cast<uint16_t>(~(0x3231 + 0x33)), COsMem::ChecksumInternet(digits, 3));
    int32_t sum = 0xFFFF;
    // 0xFFFF + 0x31 is 0x10030, and folding the carry into the lower half gives 0x31. The sum
    // itself stays unfolded.
    EXPECT_EQ('1' + 0, COsMem::Checksum32(digits, 1, &sum));  // the carry comes back in
    EXPECT_EQ(0xFFFF + '1', sum);

    // The result counts from the start of the search: 4 stands at index 3, and 3 - 1 is 2. The end
    // is exclusive, so with an end of 4 the 5 at index 4 is out of reach.
    EXPECT_EQ(2, COsMem::Find(digits, 1, 9, "45", 2));
    EXPECT_EQ(-1, COsMem::Find(digits, 1, 4, "45", 2));
    EXPECT_EQ(-1, COsMem::Find(digits, 4, 4, "5", 1));
    char swabbed[5] = {};
    COsMem::Swab(swabbed, "abcd", 4);
    EXPECT_STREQ("badc", swabbed);
}

TEST(Bytes, ScrambledTextComesBack)
{
    for (const std::string& plain : {std::string("secret\x01\x02"), std::string(60, 'x'), std::string()}) {
        char text[80] = {};
        memcpy(text, plain.data(), plain.size());
        // Works in place and makes the text two characters longer, so the buffer must have room
        // for them: 60 characters need 63 bytes.
        COsMem::HashString(text);
        EXPECT_EQ(plain.size() + 2, strlen(text));
        EXPECT_TRUE(plain.empty() || !strstr(text, plain.c_str()));
        COsMem::UnhashString(text);
        EXPECT_STREQ(plain.c_str(), text);
        // The second added character must be cleared as well, so nothing of the scrambled text
        // remains behind the terminator.
        EXPECT_EQ(0, text[plain.size() + 1]);
    }
}
