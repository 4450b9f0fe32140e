/*
 * Checks how g_posmem maps files: creating, opening, remapping, locking, copying and releasing
 * them. The fixture gives each test a memory manager and an empty folder under /tmp, and its
 * static helpers shorten the long SharedAlloc and SharedRemap calls. A test writes or reads
 * through the mapped view and then looks at the same file through the file system, so both sides
 * have to agree. A remap gives a new pointer that replaces the one passed in, and OsFree on the
 * latest pointer ends the block. What a flag or block kind does to the file often shows only after
 * that release.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#define OS_UNIT "test"
#include "os/core/os_habits.h"

namespace {

class MappedFile : public testing::Test {
protected:
    MappedFile()
    {
        // mkdtemp writes the unique name over the six X's in place, so this has to be a writable
        // array and not a pointer to a literal.
        char folder[] = "/tmp/mapped_XXXXXX";
        m_folder = mkdtemp(folder);
    }
    // The body runs before the members are destroyed, so the folder goes while the memory manager
    // still exists.
    ~MappedFile() override { std::filesystem::remove_all(m_folder); }

    std::string Path(const char* name) const { return m_folder + "/" + name; }
    std::string Make(const char* name, const std::string& content) const
    {
        // The unnamed stream is closed at the end of this statement, so the content is on file
        // before the path is handed out.
        std::ofstream(Path(name), std::ios::binary) << content;
        return Path(name);
    }
    static std::string Read(const std::string& path)
    {
        // A file that is missing or empty gives an empty string here, not an error.
        std::ostringstream text;
        text << std::ifstream(path, std::ios::binary).rdbuf();
        return text.str();
    }
    // With size 0 and view -1 the tests read a file's content without telling its length. A larger
    // size than the file has, or a smaller view than the size, must be asked for.
    static char* Open(const std::string& path, int flags = OS_SHAREDFLAG_READONLY, uint64_t size = 0, int64_t view = -1,
                      EOSSTS* status = nullptr)
    {
        return static_cast<char*>(g_posmem->SharedAlloc(OS_SHAREDALLOC_OPEN, path.c_str(), size, 0, view, OS_SHAREDLOCK_NONE,
                                                        flags, OS_UNIT, __LINE__, status));
    }
    // No status is passed on, so a caller sees a refusal only as a null pointer.
    static char* Create(EOSSHAREDALLOC kind, const std::string& path, uint64_t size, int flags = 0,
                        EOSSHAREDLOCK lock = OS_SHAREDLOCK_NONE)
    {
        return static_cast<char*>(g_posmem->SharedAlloc(kind, path.c_str(), size, 0, 0, lock, flags, OS_UNIT, __LINE__));
    }
    // A size of -1 leaves the block's size as it is; another value sets how much of the file
    // counts as used.
    static char* Remap(const void* view, uint64_t offset, uint64_t length, int64_t size = -1)
    {
        return static_cast<char*>(g_posmem->SharedRemap(view, offset, length, OS_UNIT, __LINE__, true, size));
    }

    // The tests don't touch this object directly: their calls go through g_posmem.
    COsMem memory{OS_MEMMETHOD_GLOBALALLOC, 1};

private:
    std::string m_folder;
};

}  // namespace

TEST_F(MappedFile, WritesAFileAndCutsItToWhatWasUsed)
{
    const std::string path = Path("image");
    char* view = Create(OS_SHAREDALLOC_CREATE, path, 300'000, OS_SHAREDFLAG_CUTONFREE);
    ASSERT_TRUE(view);
    strcpy(view, "begin");
    // The offset is no multiple of a page: with pages of 4096 bytes, 99,995 is 24 pages and 1691
    // bytes. The pointer returned must still point at exactly that byte, five before the used end
    // of 100,000.
    view = Remap(view, 99'995, 5);
    ASSERT_TRUE(view);
    memcpy(view, "end.!", 5);
    // Length 0 leaves no view, which settings.view confirms below, but the pointer returned still
    // stands for the block and is what OsFree needs.
    view = Remap(view, 0, 0, 100'000);
    ASSERT_TRUE(view);
    // Until the release the file is longer than what was used: 100,000 rounded up to units of
    // 65,536 is two units, 131,072 bytes. The cut to the exact size comes with OsFree.
    EXPECT_EQ(131'072u, std::filesystem::file_size(path));
    OsMemSettings settings;
    EXPECT_EQ(OS_STS_SUCCESS, g_posmem->GetSettingsByName(path.c_str(), &settings, false));
    EXPECT_EQ(100'000u, settings.size);
    EXPECT_EQ(0u, settings.view);
    OsFree(view);

    const std::string content = Read(path);
    EXPECT_EQ(100'000u, content.size());
    EXPECT_EQ("begin", content.substr(0, 5));
    EXPECT_EQ("end.!", content.substr(99'995));
}

TEST_F(MappedFile, BytesBehindTheEndReadAsZeros)
{
    const std::string path = Make("short", std::string(5000, 'x'));
    // The file has 5000 bytes but the block claims 100,000. A plain mapping would raise SIGBUS on
    // pages that lie wholly behind the file's end, so reading view[99'999] shows that something
    // else stands behind them.
    const char* view = Open(path, OS_SHAREDFLAG_READONLY, 100'000, 100'000);
    ASSERT_TRUE(view);
    EXPECT_EQ('x', view[4999]);
    EXPECT_EQ(0, view[5000]);
    EXPECT_EQ(0, view[99'999]);
    // This view begins and ends behind the file's end: its last byte is 50,001 + 39,999 = 90,000.
    view = Remap(view, 50'001, 40'000);
    ASSERT_TRUE(view);
    EXPECT_EQ(0, view[39'999]);
    // Here the file's end falls into the view, which itself starts one byte after a page border:
    // 4097 + 902 = 4999 is the last 'x'.
    view = Remap(view, 4097, 10'000);
    ASSERT_TRUE(view);
    EXPECT_EQ('x', view[902]);
    EXPECT_EQ(0, view[9'999]);
    OsFree(view);
    // Claiming a larger size for reading must not make the file grow.
    EXPECT_EQ(5000u, std::filesystem::file_size(path));
}

TEST_F(MappedFile, TemporaryFilesGoWithTheirBlock)
{
    char* const view = Create(OS_SHAREDALLOC_TEMPORARY, Path("temporary"), 100);
    EXPECT_TRUE(std::filesystem::exists(Path("temporary")));
    OsFree(view);
    EXPECT_FALSE(std::filesystem::exists(Path("temporary")));

    // This kind of block gets a name too, but no file of that name may show up in the folder.
    char* const hidden = Create(OS_SHAREDALLOC_PAGEFILE, Path("hidden"), 100);
    EXPECT_FALSE(std::filesystem::exists(Path("hidden")));
    // A file made by others under the same name must survive the release, so the release may not
    // simply delete by name.
    Make("hidden", "somebody else's");
    OsFree(hidden);
    EXPECT_TRUE(std::filesystem::exists(Path("hidden")));
}

TEST_F(MappedFile, OpeningLeavesOwnerAndModeAlone)
{
    const std::string path = Make("library", "resources");
    chmod(path.c_str(), 0640);
    // Only root can give the file to another owner; for other users the chown is skipped and the
    // owner check compares their own id.
    EXPECT_TRUE(geteuid() != 0 || chown(path.c_str(), 12345, 12345) == 0);
    struct stat before{};
    stat(path.c_str(), &before);
    const char* const view = Open(path);
    ASSERT_TRUE(view);
    EXPECT_EQ("resources", std::string(view, 9));
    OsFree(view);
    struct stat after{};
    stat(path.c_str(), &after);
    EXPECT_EQ(before.st_mode, after.st_mode);
    EXPECT_EQ(before.st_uid, after.st_uid);
}

TEST_F(MappedFile, Refusals)
{
    EOSSTS status = OS_STS_SUCCESS;
    // An empty file and a missing one both give null; only the status tells them apart.
    EXPECT_EQ(nullptr, Open(Make("empty", ""), OS_SHAREDFLAG_READONLY, 0, -1, &status));
    EXPECT_EQ(OS_STS_NODATA, status);
    EXPECT_EQ(nullptr, Open(Path("missing"), OS_SHAREDFLAG_READONLY, 0, -1, &status));
    EXPECT_EQ(OS_STS_FAIL, status);
    EXPECT_EQ(nullptr, Create(OS_SHAREDALLOC_CREATE, Path("new"), 0));
    EXPECT_EQ(nullptr, Create(OS_SHAREDALLOC_CREATE, Path("no/folder"), 10));

    char* const view = Open(Make("file", "0123456789"));
    // Offset 10 is the first one behind a file of ten bytes. This refusal leaves the old view
    // usable, unlike the failed mapping further down.
    EXPECT_EQ(nullptr, Remap(view, 10, 1));
    EXPECT_EQ("0123456789", std::string(view, 10));
    OsFree(view);

    // A view that can't be mapped takes the block with it: nothing is left that a release could close twice.
    char* const huge = Open(Path("file"), OS_SHAREDFLAG_READONLY, uint64_t{1} << 60, 10);
    // Claiming 2^60 bytes costs nothing as long as only 10 of them are mapped.
    ASSERT_TRUE(huge);
    // 2^59 bytes are more than a process can address, so the mapping itself fails. The block is
    // gone after that, and the test must not call OsFree on it.
    EXPECT_EQ(nullptr, Remap(huge, 0, uint64_t{1} << 59));
    OsMemSettings settings;
    EXPECT_EQ(OS_STS_FAIL, g_posmem->GetSettings(static_cast<const void*>(huge), &settings, true));
}

TEST_F(MappedFile, TheLockKeepsOtherProcessesOut)
{
    const std::string path = Path("shared");
    char* const view = Create(OS_SHAREDALLOC_TEMPORARY, path, 100, 0, OS_SHAREDLOCK_LOCK);
    ASSERT_TRUE(view);
    EXPECT_EQ(OS_STS_LOCKED, g_posmem->SharedTestLock(view, OS_UNIT, __LINE__));
    EXPECT_EQ(OS_STS_LOCKED, g_posmem->SharedLock(view, OS_UNIT, __LINE__));
    // It takes a separate process to see the lock: fcntl locks don't conflict within the process
    // that holds them.
    const auto other = [&] {
        // LOCK_NB makes the script fail at once instead of waiting, and the exception then gives
        // an exit code other than 0. The lock covers the file's first byte.
        const std::string command = "python3 -c \"import fcntl; fcntl.lockf(open('" + path +
                                    "', 'r+'), fcntl.LOCK_EX | fcntl.LOCK_NB, 1)\" 2>/dev/null";
        return WEXITSTATUS(system(command.c_str()));
    };
    // A script that can't run would end like this as well; the 0 after the unlock shows that it
    // does run.
    EXPECT_NE(0, other());
    EXPECT_EQ(OS_STS_UNLOCKED, g_posmem->SharedUnlock(view, OS_UNIT, __LINE__));
    EXPECT_EQ(OS_STS_UNLOCKED, g_posmem->SharedTestLock(view, OS_UNIT, __LINE__));
    EXPECT_EQ(0, other());
    OsFree(view);
}

TEST_F(MappedFile, CopiesInWindows)
{
    // 16 MiB and 12,345 bytes more: the length is no round number, so a copy made in pieces has to
    // get a shorter last one right.
    std::string content(0x1000000 + 12'345, 'a');
    // Puts a running number, modulo 256, at each thousandth byte, so a piece copied to the wrong
    // place shows.
    for (size_t at = 0; at < content.size(); at += 1000)
        content[at] = static_cast<char>(at / 1000);
    const std::string from = Make("from", content);
    EXPECT_EQ(OS_STS_SUCCESS, g_posmem->SharedCopy(from.c_str(), Path("to").c_str(), false, nullptr));
    // EXPECT_EQ would print both strings of 16 MiB if they differed.
    EXPECT_TRUE(content == Read(Path("to")));

    void* view = nullptr;
    // With true and a place for the pointer the copy stays mapped, and its file goes with the
    // release of that view.
    EXPECT_EQ(OS_STS_SUCCESS, g_posmem->SharedCopy(from.c_str(), Path("view").c_str(), true, &view));
    ASSERT_TRUE(view);
    EXPECT_EQ(0, memcmp(view, content.data(), 4096));
    OsFree(view);
    EXPECT_FALSE(std::filesystem::exists(Path("view")));
    EXPECT_EQ(OS_STS_FAIL, g_posmem->SharedCopy(Path("missing").c_str(), Path("to").c_str(), false, nullptr));
}
