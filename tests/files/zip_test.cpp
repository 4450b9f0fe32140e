// Packs and unpacks archives with COsZip and lets zip, unzip and Python's zipfile judge the other
// end, so that a mistake made alike in packing and unpacking still shows. Make puts files into the
// test's folder, Run starts shell commands there, and Decompress unpacks into its subfolder out,
// which diff then compares with the source. Further tests try names that lead out of that
// subfolder, more entries than the classic records can count, a file that changes while it is
// packed, and archives with false sizes, flipped bytes or a missing end.
#define OS_UNIT "zip_test"

#include "os/files/os_coszip.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <atomic>
#include <cstring>
#include <filesystem>
#include <string>
#include <thread>

#include "os/core/os_habits.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

namespace fs = std::filesystem;

class Zip : public testing::Test {
protected:
    Zip() { fs::create_directories(m_folder); }

    std::string Path(const std::string& name) const { return m_folder + "/" + name; }
    std::string Make(const std::string& name, const std::string& text) const
    {
        OsTestInstallation::Write(Path(name), text);
        return Path(name);
    }
    static std::string Text(const std::string& path) { return OsTestInstallation::Read(path); }
    // Runs a command in the test's folder.
    bool Run(const std::string& command) const
    {
        // The parentheses make the redirection cover a whole chain of commands, not just its last
        // one. The file output collects what they print.
        return system(("cd " + m_folder + " && (" + command + ") >>output 2>&1").c_str()) == 0;
    }
    EOSSTS Decompress(const std::string& archive, const char* password = nullptr, bool moveup = false)
    {
        // Emptied first, or files of an earlier archive could satisfy the next comparison.
        fs::remove_all(Path("out"));
        fs::create_directories(Path("out"));
        return m_zip.Decompress(Path(archive).c_str(), password, Path("out").c_str(), nullptr, nullptr, moveup);
    }

    // Members are initialised in this order, and m_folder asks m_installation for its path, so
    // m_installation has to stay above it.
    OsTestInstallation m_installation;
    OsTestServices m_services;
    std::string m_folder = m_installation.Var("/zip");
    COsZip m_zip;
};

// The same bytes on each run, taken from the top byte of a 32-bit value that wraps around. The
// first step gives 1015568748, whose top byte is 60, the character '<'. The result hardly
// compresses.
std::string Noise(size_t length)
{
    std::string text(length, '\0');
    uint32_t value = 1;
    for (char& c : text)
        c = static_cast<char>((value = value * 1664525 + 1013904223) >> 24);
    return text;
}

TEST_F(Zip, OthersReadWhatIsWritten)
{
    Make("tree/text.txt", std::string(100000, 'a') + "end");
    Make("tree/sub/noise", Noise(300000));
    Make("tree/sub/empty", "");
    chmod(Path("tree/text.txt").c_str(), 0444);
    fs::create_directories(Path("tree/bare"));
    for (const bool deflate : {true, false}) {
        for (const char* password : {"", "secret word"}) {
            ASSERT_EQ(
                m_zip.Compress(Path("a.zip").c_str(), password, "hello", Path("tree").c_str(), deflate, nullptr, nullptr),
                0);
            const std::string option = *password ? "-P 'secret word' " : "";
            EXPECT_TRUE(Run("unzip " + option + "-tq a.zip"));
            EXPECT_TRUE(Run("rm -rf other && unzip " + option + "-q a.zip -d other && diff -r tree other/tree"));
            // The six names are the folders tree, tree/sub and tree/bare and the files text.txt,
            // noise and empty, so folders need entries of their own.
            EXPECT_TRUE(
                Run("python3 -c \"import zipfile; z = zipfile.ZipFile('a.zip'); z.setpassword(b'secret word'); "
                    "assert z.testzip() is None and z.comment == b'hello' and len(z.namelist()) == 6\""));
            EXPECT_EQ(Decompress("a.zip", password), 0);
            EXPECT_TRUE(Run("diff -r tree out/tree"));
        }
    }
    const auto late = fs::last_write_time(Path("tree/text.txt")) - fs::last_write_time(Path("out/tree/text.txt"));
    // The classic zip time counts in steps of two seconds, so a restored time may be off by less
    // than that.
    EXPECT_LT(abs(late), std::chrono::seconds(2));
    EXPECT_EQ(fs::status(Path("out/tree/text.txt")).permissions() & fs::perms::owner_write, fs::perms::none);

    // The last archive is encrypted.
    EXPECT_EQ(Decompress("a.zip", "wrong"), OS_STS_FAIL);
    EXPECT_EQ(Decompress("a.zip"), OS_STS_FAIL);
    EXPECT_TRUE(m_installation.IsLogged("password failed..."));
}

TEST_F(Zip, ReadsWhatOthersWrite)
{
    Make("tree/text.txt", std::string(100000, 'a'));
    Make("tree/sub/noise", Noise(300000));
    // When the content of tree is moved up, this file has to take the very name of the folder it
    // comes from.
    Make("tree/tree", "named as its folder");
    // Written into a pipe, stream.zip can't be corrected afterwards, so its sizes follow the data
    // instead of preceding it.
    EXPECT_TRUE(Run("zip -qr plain.zip tree && zip -qr -P word secret.zip tree && zip -qr - tree | cat > stream.zip"));
    // This archive has an entry for the file alone, so unpacking has to create tree/sub itself.
    EXPECT_TRUE(Run("python3 -c \"import zipfile; z = zipfile.ZipFile('files.zip', 'w'); z.write('tree/sub/noise')\""));
    for (const char* archive : {"plain.zip", "secret.zip", "stream.zip"}) {
        EXPECT_EQ(Decompress(archive, "word"), 0) << archive;
        EXPECT_TRUE(Run("diff -r tree out/tree"));
    }
    EXPECT_EQ(Decompress("files.zip"), 0);
    EXPECT_TRUE(Run("diff tree/sub/noise out/tree/sub/noise"));
    EXPECT_EQ(Decompress("plain.zip", nullptr, true), 0);
    EXPECT_TRUE(Run("diff -r tree out"));
}

TEST_F(Zip, NamesStayInTheFolder)
{
    Make("victim", "untouched");
    // Of the four backslashes in the third string the shell leaves two and Python one, so the
    // entry is called ..\victim.
    for (const char* name : {"../victim", "a/../../victim", "..\\\\\\\\victim", "/../victim"}) {
        ASSERT_TRUE(Run("python3 -c \"import zipfile; zipfile.ZipFile('bad.zip', 'w').writestr('" + std::string(name) +
                        "', 'x')\""));
        EXPECT_EQ(Decompress("bad.zip"), OS_STS_FAIL) << name;
        EXPECT_EQ(Text(Path("victim")), "untouched");
    }
    // Two dots within a longer name are harmless; only a whole part of the path that consists of
    // them leads upwards.
    ASSERT_TRUE(Run("python3 -c \"import zipfile; zipfile.ZipFile('good.zip', 'w').writestr('..x/y..', 'x')\""));
    EXPECT_EQ(Decompress("good.zip"), 0);
    EXPECT_EQ(Text(Path("out/..x/y..")), "x");
}

// The classic records end at 65,535 entries.
TEST_F(Zip, ManyEntriesAndALongComment)
{
    const std::string comment(8192, 'c');
    OsFileInfo info = {};
    info.eosfiletype = OS_FILETYPE_FILE;
    COsTime::GetSystemTime(&info.ostimerecordModified);
    ASSERT_EQ(m_zip.CompressStart(Path("many.qvlog.zip").c_str(), nullptr, true, false), 0);
    // Numbers 0 to 65535 make 65,536 entries, one more than a 16-bit count can hold.
    for (int i = 0; i < 65536; ++i)
        ASSERT_EQ(m_zip.CompressItem(&info, true, nullptr, nullptr, nullptr, nullptr, std::to_string(i).c_str()), 0);
    ASSERT_EQ(m_zip.CompressFinalize(OS_STS_SUCCESS, comment.c_str()), 0);
    EXPECT_TRUE(Run("unzip -tq many.qvlog.zip && unzip -l many.qvlog.zip many/65535"));
    char* text = nullptr;
    EXPECT_EQ(m_zip.GetComment(Path("many.qvlog.zip").c_str(), &text), 0);
    EXPECT_EQ(text, comment);
    OsFree(text);
}

// An entry is whole, whatever happens to its file meanwhile.
TEST_F(Zip, FilesThatAreBeingWritten)
{
    const std::string path = Make("busy.log", Noise(40 << 20));  // more than one window
    // Taken before the writer starts, so it promises 41,943,040 bytes while the file may have
    // shrunk to about a thousand.
    OsFileInfo info;
    ASSERT_EQ(COsFile::GetFileInfo(path.c_str(), &info), 0);
    std::atomic<bool> stop = false;
    std::thread writer([&] {
        for (int i = 0; !stop; ++i) {
            fs::resize_file(path, i % 2 ? 40 << 20 : 1000);
            OsTestInstallation::Write(path, Noise(1000 + i));
        }
    });
    for (const char* password : {"", "word"}) {
        ASSERT_EQ(m_zip.CompressStart(Path("busy.zip").c_str(), password, false, false), 0);
        EXPECT_EQ(m_zip.CompressItem(&info, false, nullptr, nullptr, nullptr, nullptr, "busy.log"), 0);
        EXPECT_EQ(m_zip.CompressFinalize(OS_STS_SUCCESS), 0);
        EXPECT_TRUE(Run("unzip -P word -tq busy.zip"));
    }
    stop = true;
    writer.join();
}

TEST_F(Zip, AnEntryHasTheSizeThatItDeclares)
{
    Make("text.txt", std::string(100000, 'a'));
    for (const std::string method : {"-0", "-9"})
        for (const uint32_t declared : {1, 100001}) {
            ASSERT_TRUE(Run("rm -f a.zip; zip -q " + method + " a.zip text.txt"));
            std::string archive = Text(Path("a.zip"));
            // The last such signature starts the entry's record in the central directory, where
            // the unpacked size stands at offset 24. The true size is 100,000, so one value is far
            // too small and the other one too large.
            memcpy(archive.data() + archive.rfind("PK\1\2") + 24, &declared, sizeof declared);
            Make("a.zip", archive);
            EXPECT_NE(Decompress("a.zip"), 0) << method << " " << declared;
            EXPECT_LE(Text(Path("out/text.txt")).size(), declared);
        }
}

TEST_F(Zip, DamagedArchivesAreRefused)
{
    Make("tree/text.txt", Noise(3000) + std::string(3000, 'a'));
    ASSERT_TRUE(Run("zip -qr a.zip tree"));
    const std::string good = Text(Path("a.zip"));
    // Tries each position up to 101, then each 211th, then each one again in the last 300 bytes,
    // where the directory lies.
    for (size_t at = 0; at < good.size(); at += at < good.size() - 300 && at > 100 ? 211 : 1) {
        std::string bad = good;
        bad[at] = static_cast<char>(bad[at] ^ 0xFF);
        Make("bad.zip", bad);
        Decompress("bad.zip");  // may succeed, must not crash
        // A cut at any position loses the end of the archive, so unlike a flipped byte it has to
        // be noticed each time.
        Make("bad.zip", good.substr(0, at));
        EXPECT_NE(Decompress("bad.zip"), 0);
    }
    EXPECT_EQ(Decompress("missing.zip"), OS_STS_FILE_NOTFOUND);
}

}  // namespace
