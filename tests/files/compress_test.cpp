// Checks the compression of COsFileImpl from its single steps up to whole files. Run-length coding
// is compared with fixed bytes, the block transform with a slow but obvious one, and streams are
// packed, unpacked and damaged in memory. The last tests do the same through files on the disk,
// where the method is chosen from name and content. CompressChunk and DecompressChunk serve the
// tests in memory, the CompressFile fixture those with files.
#define OS_UNIT "compress_test"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <random>
#include <string>

#include "os/files/os_cosfileimpl.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes BytesOf(const std::string& text)
{
    return {text.begin(), text.end()};
}

Bytes CompressChunk(const Bytes& source, EOSFILECOMPRESSION method)
{
    // More room than the stream needs, so that a stream that grew too much shows up in the size
    // check of StreamsComeBack and not as an error here.
    Bytes stream(source.size() * 2 + 200000);
    Bytes work(65536);
    uint32_t length = 0;
    // EXPECT and not ASSERT, as a fatal assertion can't be used in a function that returns a
    // value.
    EXPECT_EQ(COsFileImpl::CompressChunk(stream, &length, source, method, work, nullptr, nullptr, nullptr), OS_STS_SUCCESS);
    stream.resize(length);
    return stream;
}

// Gives the status back unchecked, because the damaged streams are expected to fail. The room is
// what the caller expects to get out, with nothing to spare.
EOSSTS DecompressChunk(const Bytes& stream, Bytes& out, size_t room)
{
    Bytes work(room);
    out.resize(room);
    uint32_t length = 0;
    const EOSSTS status = COsFileImpl::Decompress(out, &length, stream, work);
    out.resize(length);
    return status;
}

// The format's own examples: other programs read these bytes.
TEST(Compress, CodesRuns)
{
    std::string many;
    // The 128 bytes all differ, so there is no run among them and they must be coded as they are.
    for (int i = 0; i < 128; ++i)
        many += static_cast<char>(i);
    // A count with the high bit set repeats the next byte, one without it precedes bytes as they
    // are. 300 times 'a' becomes 127 + 127 + 45 repeats (0xad is 0x80 + 45) and one single 'a'.
    // The literals are split because an 'a' right after "\x82" would be read as another hex digit.
    for (const auto& [text, packed] : {std::pair<std::string, std::string>{"aaa",
                                                                           "\x82"
                                                                           "a\1a"},
                                       {"aaaa",
                                        "\x83"
                                        "a\1a"},
                                       {"ab", "\2ab"},
                                       {std::string(300, 'a'),
                                        "\xff"
                                        "a\xff"
                                        "a\xad"
                                        "a\1a"},
                                       {many.substr(0, 127), "\x7f" + many.substr(0, 127)},
                                       {many, "\x7f" + many.substr(0, 127) + "\1" + many.substr(127)}}) {
        Bytes out(text.size() * 2 + 8);
        uint32_t length = 0;
        EXPECT_EQ(COsFileImpl::PackBits(out, BytesOf(text), &length), OS_STS_SUCCESS);
        EXPECT_EQ(std::string(out.begin(), out.begin() + length), packed);
        // Exactly the size of the text, so unpacking has to do without any spare room.
        Bytes back(text.size());
        EXPECT_EQ(COsFileImpl::UnpackBits(back, {out.data(), length}, &length), OS_STS_SUCCESS);
        EXPECT_EQ(back, BytesOf(text));
    }
}

// Sorts the rotations as they are.
std::pair<Bytes, uint32_t> TransformSlowly(const Bytes& block)
{
    const size_t length = block.size();
    std::vector<Bytes> rows;
    for (size_t row = 0; row < length; ++row) {
        rows.push_back(block);
        std::rotate(rows.back().begin(), rows.back().begin() + row, rows.back().end());
    }
    std::stable_sort(rows.begin(), rows.end());
    Bytes last;
    for (const Bytes& row : rows)
        last.push_back(row.back());
    // A repeating block such as "abcabcabc" has equal rotations; find takes the first of them,
    // here row 0, and the fast transform must agree.
    return {last, std::find(rows.begin(), rows.end(), block) - rows.begin()};
}

TEST(Compress, TransformsAsRotationsSort)
{
    std::mt19937 random(1);
    // Next to a plain word these are the awkward cases: one byte repeated, and a block that
    // consists of equal parts.
    std::vector<Bytes> blocks = {BytesOf("banana"), Bytes(300, 0), BytesOf("abcabcabc"), BytesOf("aab")};
    for (int i = 0; i < 500; ++i) {
        Bytes block(2 + random() % 60);
        const size_t period = 1 + random() % block.size();
        // With an even i the first period bytes are drawn and then repeated; with an odd i all are
        // drawn. One to five different values occur, so that many rotations share long beginnings,
        // which is the hard part of sorting them.
        for (size_t at = 0; at < block.size(); ++at)
            block[at] = at < period || i % 2 ? static_cast<uint8_t>(random() % (1 + i % 5) * 60) : block[at - period];
        blocks.push_back(block);
    }
    for (const Bytes& block : blocks) {
        Bytes out(block.size());
        uint32_t index = 0;
        ASSERT_EQ(COsFileImpl::BWTTransform(out, block, &index), OS_STS_SUCCESS);
        ASSERT_EQ(std::make_pair(out, index), TransformSlowly(block));
        Bytes back(block.size());
        ASSERT_EQ(COsFileImpl::BWTUntransform(back, out, index), OS_STS_SUCCESS);
        ASSERT_EQ(back, block);
    }
    // A single byte stands apart because its index is 1, where TransformSlowly would give 0.
    uint32_t index = 0;
    uint8_t byte = 0;
    const Bytes one = BytesOf("x");
    EXPECT_EQ(COsFileImpl::BWTTransform({&byte, 1}, one, &index), OS_STS_SUCCESS);
    EXPECT_EQ(index, 1u);
    EXPECT_EQ(COsFileImpl::BWTUntransform({&byte, 1}, one, 1), OS_STS_SUCCESS);
    EXPECT_EQ(byte, 'x');
}

// Every kind of data comes back, and none grows beyond what readers have room for.
TEST(Compress, StreamsComeBack)
{
    std::mt19937 random(2);
    // Random bytes can't be made smaller, which shows how much a stream may grow at worst.
    Bytes noise(200000);
    for (uint8_t& byte : noise)
        byte = static_cast<uint8_t>(random());
    Bytes triples(200000);  // each run of three makes run-length coding grow by a third
    for (size_t i = 0; i < triples.size(); ++i)
        triples[i] = static_cast<uint8_t>(i / 3);
    // 65537 is one byte more than 65536, so the last piece holds a single byte.
    for (const Bytes& source : {noise, triples, Bytes(65537, 'z'), BytesOf("x")})
        for (const EOSFILECOMPRESSION method : {OS_FILECOMPRESSION_BWT, OS_FILECOMPRESSION_PACKBITS}) {
            const Bytes stream = CompressChunk(source, method);
            // For 200000 bytes that is 24 + (3 + 1) * 2016 + 200000 = 208088.
            EXPECT_LE(stream.size(), 24 + (source.size() / 65536 + 1) * 2016 + source.size());
            Bytes back;
            EXPECT_EQ(DecompressChunk(stream, back, source.size()), OS_STS_SUCCESS);
            // Compared as a truth, so that a failure doesn't print 200000 bytes.
            EXPECT_TRUE(back == source);
        }
}

// A damaged stream may decode to something else, but never reads or writes outside its buffers.
TEST(Compress, DamagedStreamsAreRefused)
{
    Bytes source(3000);
    // Starts with long runs (the first 23 bytes are 0) and changes faster towards the end, so both
    // runs and single bytes get coded.
    for (size_t i = 0; i < source.size(); ++i)
        source[i] = static_cast<uint8_t>(i * i / 500);
    std::mt19937 random(3);
    int refused = 0;
    for (int i = 0; i < 4000; ++i) {
        Bytes stream = CompressChunk(source, i % 2 ? OS_FILECOMPRESSION_BWT : OS_FILECOMPRESSION_PACKBITS);
        // Two times out of three the damage hits the first 60 bytes, where the headers are;
        // otherwise it can be anywhere. The new byte may happen to equal the old one, so not all
        // streams can be expected to fail.
        stream[random() % (i % 3 ? 60 : stream.size())] = static_cast<uint8_t>(random());
        // Every fifth stream is also cut short, but keeps at least one byte.
        if (i % 5 == 0)
            stream.resize(1 + random() % stream.size());
        Bytes back;
        refused += DecompressChunk(stream, back, source.size()) != OS_STS_SUCCESS;
    }
    EXPECT_GT(refused, 1500);
}

class CompressFile : public testing::Test {
protected:
    CompressFile() { std::filesystem::create_directories(m_installation.Var()); }
    std::string Path(const std::string& name) const { return m_installation.Var("/" + name); }

    // Packs into "packed", which Decompress then unpacks into "back". Both use the same progress
    // record, so its counts add up unless a test clears it.
    EOSSTS Compress(const std::string& name, EOSFILECOMPRESSION mode = OS_FILECOMPRESSION_AUTO)
    {
        COsFile package;
        uint64_t written = 0;
        EXPECT_EQ(package.Open(Path("packed").c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READ), 0);
        const EOSSTS status = COsFileImpl::Compress(package, &written, Path(name).c_str(), mode, Count, &m_progress);
        package.Close();
        // The size is taken after the file was closed, when all of it has been written out.
        EXPECT_EQ(written, std::filesystem::file_size(Path("packed")));
        return status;
    }
    EOSSTS Decompress(OsFilePackageCallback callback = Count)
    {
        COsFile package;
        uint64_t written = 0;
        EXPECT_EQ(package.Open(Path("packed").c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ), 0);
        return COsFileImpl::Decompress(Path("back").c_str(), &written, package, callback, &m_progress);
    }
    static EOSSTS Count(OsFilePackageProgress*) { return OS_STS_SUCCESS; }

    OsTestInstallation m_installation;
    OsTestServices m_services;
    OsFilePackageProgress m_progress{};
};

TEST_F(CompressFile, OfAnySizeComeBack)
{
    // Nothing, too little to compress, an ordinary size, and one byte more than 32 MiB.
    for (const size_t size : {0u, 1u, 2u, 100000u, (32u << 20) + 1}) {
        std::string text(size, 'x');
        for (size_t i = 0; i < size; i += 7)
            text[i] = static_cast<char>(i / 1000);
        OsTestInstallation::Write(Path("file.bin"), text);
        m_progress = {};
        ASSERT_EQ(Compress("file.bin"), OS_STS_SUCCESS);
        EXPECT_EQ(m_progress.u64BytesDone, size);
        EXPECT_EQ(m_progress.u32ItemsDone, 1u);
        if (size < 2) {
            // So small a content is stored behind 32 bytes of headers as it is: 32 bytes for an
            // empty file, 33 for one byte.
            EXPECT_EQ(std::filesystem::file_size(Path("packed")), 32 + size);
        }
        ASSERT_EQ(Decompress(), OS_STS_SUCCESS);
        EXPECT_TRUE(OsTestInstallation::Read(Path("back")) == text);
        // Unpacking went on counting where packing had stopped, hence twice the size and two
        // items.
        EXPECT_EQ(m_progress.u64BytesDone, 2 * size);
        EXPECT_EQ(m_progress.u32ItemsDone, 2u);
    }
    // Stopped by the callback, nothing stays.
    EXPECT_EQ(Decompress([](OsFilePackageProgress*) { return OS_STS_CANCEL; }), OS_STS_CANCEL);
    // "back" was there from the last round of the loop, so its absence means that it was really
    // removed.
    EXPECT_FALSE(std::filesystem::exists(Path("back")));
}

TEST_F(CompressFile, MethodFollowsNameAndContent)
{
    const std::string text(1024, 'a');
    // The zero is added as a character; inside a literal it would end the text.
    const std::string binary = std::string(10, 'a') + '\0' + text;
    // The extension counts in any case of letters, and for "image.jpg" it outweighs the text
    // inside. The two trace logs have the same kind of name and differ by the zero byte in one of
    // them.
    for (const auto& [name, content, method] : {std::tuple{"notes.TXT", text, OS_FILECOMPRESSION_BWT},
                                                {"image.jpg", text, OS_FILECOMPRESSION_PACKBITS},
                                                {"trace_x.log", binary, OS_FILECOMPRESSION_PACKBITS},
                                                {"trace_y.log", text, OS_FILECOMPRESSION_BWT},
                                                {"dsp.log", binary.substr(0, 20), OS_FILECOMPRESSION_BWT},
                                                {"plain", text, OS_FILECOMPRESSION_PACKBITS}}) {
        OsTestInstallation::Write(Path(name), content);
        ASSERT_EQ(Compress(name), OS_STS_SUCCESS);
        // Behind the headers of file and stream, and the stream's length.
        EXPECT_EQ(OsTestInstallation::Read(Path("packed"))[28 + 4 + 24], method) << name;
    }
}

}  // namespace
