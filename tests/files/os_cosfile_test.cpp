/*
 * Checks what the file class does with paths, files, locks, folders, links and shared libraries on
 * a real file system. Each test works in a temporary folder of its own, which the fixture makes
 * and removes; Make and Text write and read its files without the class under test. Where a lock
 * has to be seen from outside, InChild runs a function in a forked process and brings back its
 * result. Several tests change the working directory, the umask or the environment, which belong
 * to the whole process.
 */
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <set>
#include <string>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

namespace fs = std::filesystem;

class OsFile : public testing::Test {
protected:
    OsFile()
    {
        // An array and not a pointer to a literal, because mkdtemp writes the final name over the
        // X's.
        char name[] = "/tmp/osfileXXXXXX";
        m_folder = mkdtemp(name);
    }
    ~OsFile() override { fs::remove_all(m_folder); }

    std::string Path(const std::string& name) const { return m_folder + "/" + name; }
    // The name may contain folders. The default text is one byte long, which FindsByPattern counts
    // on.
    std::string Make(const std::string& name, const std::string& text = "x") const
    {
        OsTestInstallation::Write(Path(name), text);
        return Path(name);
    }
    static std::string Text(const std::string& path) { return OsTestInstallation::Read(path); }

    OsTestInstallation m_installation;
    OsTestServices m_services;
    std::string m_folder;
};

// Runs the function in another process and gives what it returns. The process is killed, so that it cleans up nothing that
// is this one's.
template <class Function>
int InChild(Function function)
{
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    if (child == 0) {
        // The result travels through the pipe as a plain int, which holds a bool as well as a
        // status.
        const int result = function();
        EXPECT_EQ(write(ends[1], &result, sizeof(result)), static_cast<ssize_t>(sizeof(result)));
        raise(SIGKILL);
    }
    // With its own writing end closed, the parent reads an end of file if the child dies early,
    // instead of waiting forever.
    close(ends[1]);
    int result = -1;
    EXPECT_EQ(read(ends[0], &result, sizeof(result)), static_cast<ssize_t>(sizeof(result)));
    close(ends[0]);
    // Collects the killed child, so that no zombie stays. Its locks are gone by then.
    waitpid(child, nullptr, 0);
    return result;
}

// Whether another process could lock the file's first byte for writing.
bool IsFreeForOthers(const std::string& path)
{
    // A process doesn't conflict with its own record locks, and closing any descriptor of the file
    // would drop them. Only another process can ask without disturbing them.
    return InChild([&] {
        struct flock range = {};
        range.l_type = F_WRLCK;
        range.l_len = 1;
        // F_SETLK answers at once instead of waiting. The zeroed start and origin mean the
        // beginning of the file.
        return fcntl(open(path.c_str(), O_RDWR), F_SETLK, &range) == 0;
    });
}

TEST_F(OsFile, PathTexts)
{
    char path[32];
    // Backslashes become slashes, and several in a row become one, at the beginning as well.
    for (const auto& [text, normal] : {std::pair{"a//b\\\\c", "a/b/c"},
                                       {"abc", "abc"},
                                       {"", ""},
                                       {"a//", "a/"},
                                       {"\\\\", "/"},
                                       {"\\\\host\\x", "/host/x"}}) {
        strcpy(path, text);
        COsFile::PathNormalize(path);
        EXPECT_STREQ(path, normal);
    }
    strcpy(path, "a/b//");
    COsFile::PathRemoveTrailingSlash(path);
    EXPECT_STREQ(path, "a/b");

    // Joining leaves exactly one slash between the parts, even if one of them is empty, and a
    // drive letter in front of the name is dropped.
    for (const auto& [folder, name, joined] :
         {std::tuple{"dir/", "/x", "dir/x"}, {"", "x", "/x"}, {"dir", "", "dir/"}, {"dir", "C:file", "dir/file"}}) {
        COsFile::PathSet(path, sizeof(path), folder);
        COsFile::PathAppend(path, sizeof(path), name);
        EXPECT_STREQ(path, joined);
    }
    // 32 characters and the terminator don't fit into 32 bytes: the path becomes empty rather than
    // cut off. 31 characters still fit.
    COsFile::PathSet(path, sizeof(path), std::string(sizeof(path), 'x').c_str());
    EXPECT_STREQ(path, "");
    COsFile::PathSet(path, sizeof(path), std::string(sizeof(path) - 1, 'x').c_str());
    EXPECT_EQ(strlen(path), sizeof(path) - 1);

    // The length leaves out the slash that separates folder and name: "/a/b/" has a folder of 4
    // characters and an empty name.
    for (const auto& [text, length, last] : {std::tuple{"file", 0u, "file"}, {"/a/b/", 4u, ""}, {"/x", 0u, "x"}}) {
        // Neither start value is an expected result, so both have to be written by the call.
        size_t folderlength = 99;
        char* name = nullptr;
        strcpy(path, text);
        COsFile::PathSplit(path, &folderlength, &name);
        EXPECT_EQ(folderlength, length);
        EXPECT_STREQ(name, last);
    }
    // An extension that is there in capitals must not be added again.
    strcpy(path, "libx.SO");
    COsFile::PathAppendDll(path, sizeof(path));
    EXPECT_STREQ(path, "libx.SO");
    // Blank, slash and dot each turn into an underscore, the dot of the extension too.
    COsFile::GetSafeFileName(path, sizeof(path), "a b/c.txt");
    EXPECT_STREQ(path, "a_b_c_txt");
}

TEST_F(OsFile, AbsolutePathOfWhatExists)
{
    char path[512];
    // The colon is part of the name here and must not be taken for the end of a drive letter.
    const std::string target = Make("sub/x:file");
    fs::create_symlink(target, Path("link"));
    EXPECT_EQ(COsFile::PathAbsolute(path, sizeof(path), Path("link").c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(path, target);
    EXPECT_EQ(COsFile::PathAbsolute(path, sizeof(path), Path("sub/../sub/").c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(path, Path("sub"));
    // An absolute path comes back even if nothing is there. A relative one that leads nowhere is
    // an error and empties the buffer.
    EXPECT_EQ(COsFile::PathAbsolute(path, sizeof(path), "/no/such"), OS_STS_SUCCESS);
    EXPECT_STREQ(path, "/no/such");
    EXPECT_EQ(COsFile::PathAbsolute(path, sizeof(path), "nosuch"), OS_STS_FILE_NOTFOUND);
    EXPECT_STREQ(path, "");
    ASSERT_EQ(COsFile::SetCurrentDir(Path("sub").c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(COsFile::PathAbsolute(path, sizeof(path), "x:file"), OS_STS_SUCCESS);
    EXPECT_EQ(path, target);
    // Four characters and the terminator are too little for this folder, and a shortened path
    // would name another one.
    EXPECT_EQ(COsFile::PathAbsolute(path, 5, "."), OS_STS_FAIL);
    // Leaves the folder before the fixture removes it, as later tests share the working directory.
    ASSERT_EQ(COsFile::SetCurrentDir("/"), OS_STS_SUCCESS);
}

TEST_F(OsFile, OpensByKindAndAccess)
{
    COsFile file;
    EXPECT_EQ(file.Open(Path("a").c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE),
              OS_STS_FILE_NOTFOUND);
    EXPECT_FALSE(fs::exists(Path("a")));
    ASSERT_EQ(file.Open(Path("a").c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE), OS_STS_SUCCESS);
    EXPECT_EQ(file.Printf("%s", std::string(3000, 'p').c_str()), 3000u);
    // Opened again without a Close: the 3000 characters must have been written out by then, and
    // OS_FILEOPEN_ALWAYS must keep them.
    ASSERT_EQ(file.Open(Path("a").c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE),
              OS_STS_SUCCESS);
    size_t size = 0;
    EXPECT_EQ(file.Size(&size), OS_STS_SUCCESS);
    EXPECT_EQ(size, 3000u);

    // Text that another process writes is seen, also where this one has read before.
    char text[4];
    size_t count = 0;
    EXPECT_EQ(file.Read(text, 3, &count), OS_STS_SUCCESS);
    OsTestInstallation::Write(Path("a"), "new");
    EXPECT_EQ(file.SetFilePointer64(OS_FILEPOINTER_BEGIN, 0), OS_STS_SUCCESS);
    EXPECT_EQ(file.Read(text, 4, &count), OS_STS_SUCCESS);
    EXPECT_STREQ(text, "new");
    // The end of the file is a success with a count of 0.
    EXPECT_EQ(file.Read(text, 4, &count), OS_STS_SUCCESS);
    EXPECT_EQ(count, 0u);

    ASSERT_EQ(file.Open(Path("t").c_str(), OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE),
              OS_STS_SUCCESS);
    EXPECT_TRUE(fs::exists(Path("t")));
    file.Close();
    EXPECT_FALSE(fs::exists(Path("t")));

    // Each write to /dev/full fails for lack of space. The error has to come from Write itself and
    // not wait in a buffer until the file is closed.
    ASSERT_EQ(file.Open("/dev/full", OS_FILEOPEN_EXISTING, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE), OS_STS_SUCCESS);
    EXPECT_EQ(file.Write("x", 1, &count), OS_STS_FAIL);
    EXPECT_EQ(count, 0u);
}

TEST_F(OsFile, ExclusiveOpenLeavesAHeldFileAlone)
{
    const std::string path = Make("held", "precious");
    COsFile holder;
    COsFile second;
    ASSERT_EQ(holder.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_EXCLUSIVE), OS_STS_SUCCESS);
    // Creating would empty the file, so this must not happen before the exclusive hold is certain.
    // The refused open leaves the object closed and the text whole.
    EXPECT_EQ(second.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_EXCLUSIVE), OS_STS_FILE_INUSE);
    EXPECT_FALSE(second.IsOpen());
    EXPECT_EQ(Text(path), "precious");
    holder.Close();
    EXPECT_EQ(second.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_EXCLUSIVE), OS_STS_SUCCESS);
    // With the holder gone the same call does empty the file.
    EXPECT_EQ(Text(path), "");
}

TEST_F(OsFile, RangeLocks)
{
    const std::string path = Make("locked");
    COsFile file;
    ASSERT_EQ(file.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE),
              OS_STS_SUCCESS);
    EXPECT_EQ(file.Lock(0, 1, 0), OS_STS_SUCCESS);
    // Locking the same range again is no error and doesn't count: a single Unlock below frees it.
    EXPECT_EQ(file.Lock(0, 1, 0), OS_STS_SUCCESS);
    EXPECT_FALSE(IsFreeForOthers(path));
    // No waiting is allowed here, so the other process gets its answer at once.
    EXPECT_EQ(InChild([&] {
                  COsFile other;
                  other.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
                  return other.Lock(0, 1, 0, "test", true);
              }),
              OS_STS_BUSY);
    EXPECT_EQ(file.Unlock(0, 1), OS_STS_SUCCESS);
    EXPECT_TRUE(IsFreeForOthers(path));
    // An object holds up to 64 ranges at a time; the 65th is refused.
    for (int i = 0; i < 64; ++i)
        EXPECT_EQ(file.Lock(i, 1, 0), OS_STS_SUCCESS);
    EXPECT_EQ(file.Lock(64, 1, 0), OS_STS_FAIL);

    // After a new open nothing is held.
    ASSERT_EQ(file.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE),
              OS_STS_SUCCESS);
    EXPECT_TRUE(IsFreeForOthers(path));
    // The 64 entries from before must be forgotten as well, or there would be no room for this
    // one.
    EXPECT_EQ(file.Lock(0, 1, 0), OS_STS_SUCCESS);
    EXPECT_FALSE(IsFreeForOthers(path));
}

TEST_F(OsFile, LocksOwnedByTheFileSurviveALookAtIt)
{
    const std::string path = Make("pnp.list", "slots");
    COsFile file;
    COsFile other;
    // Set before the file is opened. Ordinary record locks belong to the process: two objects in
    // it wouldn't exclude each other, and closing any descriptor of the file would free the range.
    file.SetLocksOwnedByFile(true);
    other.SetLocksOwnedByFile(true);
    for (COsFile* one : {&file, &other})
        ASSERT_EQ(one->Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE),
                  OS_STS_SUCCESS);
    EXPECT_EQ(file.Lock(0, 1, 0), OS_STS_SUCCESS);
    EXPECT_EQ(other.Lock(0, 1, 0), OS_STS_BUSY);
    // Reading the text opens and closes the file once more, and the lock must outlast that.
    EXPECT_EQ(Text(path), "slots");
    EXPECT_FALSE(IsFreeForOthers(path));

    // The waiting one gets it as soon as it is free.
    std::thread release([&] { file.Unlock(0, 1); });
    // The long limit is just a ceiling for slow machines; the call returns when the thread has
    // unlocked.
    EXPECT_EQ(other.Lock(0, 1, 60000), OS_STS_SUCCESS);
    release.join();
}

TEST_F(OsFile, WholeFiles)
{
    const std::string path = Path("whole");
    EXPECT_EQ(COsFile::WriteFile(path.c_str(), "first", false, false, 0), OS_STS_SUCCESS);
    // The shorter text replaces "first" as a whole, with nothing of its end left over. The last
    // flag of the next call appends, which gives "no" + "pe".
    EXPECT_EQ(COsFile::WriteFile(path.c_str(), "no", false, true, 0), OS_STS_SUCCESS);
    EXPECT_EQ(COsFile::WriteFile(path.c_str(), "pe", false, false, 0, 0, true), OS_STS_SUCCESS);
    EXPECT_EQ(Text(path), "nope");
    // With the last flag the file is compared first: the same text gives success, a different one
    // OS_STS_UPDATE. "nop" is a mere beginning of "nope" and must still count as different.
    const auto update = [&](const char* text) {
        return COsFile::WriteFile(path.c_str(), text, false, false, -1, 0, false, OS_FILEREDIRECTION_KEEP, true);
    };
    EXPECT_EQ(update("nope"), OS_STS_SUCCESS);
    EXPECT_EQ(update("nop"), OS_STS_UPDATE);
    EXPECT_EQ(update(""), OS_STS_UPDATE);

    char* text = nullptr;
    size_t count = 99;
    // An empty file gives an empty text and not a null pointer. After a failure the pointer is
    // null.
    ASSERT_EQ(COsFile::ReadFile(path.c_str(), &text, false, 0, &count, 0), OS_STS_SUCCESS);
    EXPECT_STREQ(text, "");
    EXPECT_EQ(count, 0u);
    // Hands the text to a temporary owner that ends with this statement.
    OsPtr<char>{text};
    EXPECT_EQ(COsFile::ReadFile(Path("none").c_str(), &text), OS_STS_FILE_NOTFOUND);
    EXPECT_EQ(text, nullptr);

    char buffer[256];
    // 255 characters and the terminator fill the buffer. Cutting off the rest is not an error.
    OsTestInstallation::Write(path, std::string(1000, 'y'));
    EXPECT_EQ(COsFile::ReadFile(path.c_str(), buffer, false, sizeof(buffer), &count), OS_STS_SUCCESS);
    EXPECT_EQ(count, 255u);
    EXPECT_EQ(strlen(buffer), 255u);
    // Files in /proc report a size of 0, so this one has to be read until its end. The length
    // shows that more than one page came through.
    ASSERT_EQ(COsFile::ReadFile("/proc/self/maps", &text, false, 0, &count), OS_STS_SUCCESS);
    EXPECT_GT(count, 4096u);
    OsPtr<char>{text};
    // Text that stays in a buffer looks written at first; the failure has to be noticed before the
    // call returns.
    EXPECT_EQ(COsFile::WriteFile("/dev/full", "lost"), OS_STS_FAIL);
}

TEST_F(OsFile, WaitsForASize)
{
    const std::string path = Make("wait", "abc");
    const auto wait = [&](const char* name, const char* condition, size_t length, int timeout = 20) {
        return COsFile::WaitForFile(Path(name).c_str(), timeout, 10, nullptr, nullptr, condition, length);
    };
    EXPECT_EQ(wait("wait", ">=", 3), OS_STS_SUCCESS);
    // When the time is up the answer is the same for a missing file and for one of the wrong size.
    EXPECT_EQ(wait("wait", ">", 3), OS_STS_FILE_NOTFOUND);
    EXPECT_EQ(wait("none", "empty-or-notfound", 0), OS_STS_SUCCESS);
    // A missing file is not one of size 0; for that there is the condition in the line above.
    EXPECT_EQ(wait("none", "=", 0), OS_STS_FILE_NOTFOUND);
    EXPECT_EQ(wait("wait", "about", 0), OS_STS_BADARG);
    // The file grows from 3 to 4 bytes while the call below is waiting for it.
    std::thread writer([&] { OsTestInstallation::Write(path, "abcd"); });
    EXPECT_EQ(wait("wait", "=", 4, 60000), OS_STS_SUCCESS);
    writer.join();
}

TEST_F(OsFile, FindsByPattern)
{
    Make("one.txt");
    // Patterns distinguish capitals, so "*.txt" must not find this one.
    Make("Two.TXT");
    // On this system colon and backslash are ordinary characters of a name and must come back
    // unchanged.
    Make("c:odd\\name.txt");
    fs::create_symlink("nowhere", Path("dangling.txt"));
    fs::create_symlink("one.txt", Path("link.txt"));
    // A set, because a folder gives its entries in no particular order.
    std::set<std::string> found;
    OsFileInfo info;
    for (EOSSTS status = COsFile::FindFirst(Path("*.txt").c_str(), &info); status == OS_STS_SUCCESS;
         status = COsFile::FindNext(&info)) {
        found.insert(info.szName);
        EXPECT_EQ(info.szPath, Path(info.szName));
        EXPECT_EQ(info.u8Link, strcmp(info.szName, "link.txt") == 0);
        // For the link this is the size of "one.txt"; the link itself would be 7 bytes long. The
        // dangling link has no target and is left out.
        EXPECT_EQ(info.u64Size, 1u);
        EXPECT_EQ(info.eosfiletype, OS_FILETYPE_FILE);
    }
    EXPECT_EQ(found, (std::set<std::string>{"one.txt", "link.txt", "c:odd\\name.txt"}));
    EXPECT_EQ(COsFile::FindClose(&info), OS_STS_SUCCESS);

    // Exists takes a pattern too: 'T', any character, 'o' and whatever follows match "Two.TXT".
    EXPECT_TRUE(COsFile::Exists(Path("T?o*").c_str()));
    EXPECT_FALSE(COsFile::Exists(Path("*.pdf").c_str()));
    ASSERT_EQ(COsFile::GetFileInfo(Path("Two.TXT").c_str(), &info), OS_STS_SUCCESS);
    EXPECT_STREQ(info.szLowername, "two.txt");
    EXPECT_EQ(COsFile::GetFileInfo(m_folder.c_str(), &info), OS_STS_SUCCESS);
    EXPECT_EQ(info.eosfiletype, OS_FILETYPE_FOLDER);
}

// In the data folder and on the way there; a folder that somebody has chosen elsewhere is his own.
TEST_F(OsFile, CreatesFoldersForEverybodyInTheDataFolderOnly)
{
    OsPathAddSharedRoot(Path("var/data"));
    // This umask takes the rights of others away, 0777 & ~027 = 0750, which is what folders in
    // "home" get. Those on the shared path must get 0777 in spite of it.
    umask(027);
    for (const auto& [top, mode] : {std::pair{"var", 0777u}, {"home", 0750u}}) {
        const std::string path = Path(top + std::string("/data/c"));
        EXPECT_EQ(COsFile::Create(path.c_str()), OS_STS_SUCCESS);
        EXPECT_EQ(COsFile::Create(path.c_str()), OS_STS_FILE_ALREADYEXISTS);
        // Looks at the first and the last folder made. "var" lies above the shared root and is
        // opened to everybody as well, since nobody could get through otherwise.
        for (const std::string& made : {Path(top), path}) {
            struct stat status;
            ASSERT_EQ(stat(made.c_str(), &status), 0);
            EXPECT_EQ(status.st_mode & 07777, mode) << made;
        }
    }
    Make("file");
    // A file in the way is a failure, unlike a folder that exists already.
    EXPECT_EQ(COsFile::Create(Path("file").c_str()), OS_STS_FAIL);
    EXPECT_EQ(COsFile::Create("./../"), OS_STS_FILE_ALREADYEXISTS);
}

TEST_F(OsFile, DeletesOnlyWhatWasMeant)
{
    Make("outside/precious");
    Make("tree/sub/file");
    Make("tree/.hidden");
    // Links lead out of the tree in three places. Deleting may remove the links, but must not
    // follow them.
    fs::create_directory_symlink(Path("outside"), Path("tree/link"));
    fs::create_symlink("nowhere", Path("tree/dangling"));
    fs::create_directory_symlink(Path("outside"), Path("link"));
    const std::string tree = Path("tree");

    // The kind has to match what is there, and a folder with content needs the recursive flag.
    // Both calls must leave the tree as it is.
    EXPECT_EQ(COsFile::Delete(tree.c_str(), OS_FILETYPE_FILE, true), OS_STS_FAIL);
    EXPECT_EQ(COsFile::Delete(tree.c_str(), OS_FILETYPE_FOLDER, false), OS_STS_FAIL);
    // The star takes the content and not the folder, and passes over names that begin with a dot.
    EXPECT_EQ(COsFile::Delete((tree + "/*").c_str(), OS_FILETYPE_FOLDER, true, true), OS_STS_SUCCESS);
    EXPECT_TRUE(fs::exists(tree + "/.hidden"));
    EXPECT_FALSE(fs::exists(tree + "/sub"));
    EXPECT_EQ(COsFile::Delete(tree.c_str(), OS_FILETYPE_FOLDER, true), OS_STS_SUCCESS);
    EXPECT_FALSE(fs::exists(tree));
    // With a slash at the end the system would resolve the link to its folder. The link has to go
    // nevertheless, and what it points to has to stay.
    EXPECT_EQ(COsFile::Delete((Path("link") + "/").c_str(), OS_FILETYPE_FOLDER, true), OS_STS_SUCCESS);
    EXPECT_FALSE(fs::is_symlink(Path("link")));
    EXPECT_EQ(Text(Path("outside/precious")), "x");
    // Deleting what is gone already counts as a success.
    EXPECT_EQ(COsFile::Delete(tree.c_str(), OS_FILETYPE_FOLDER, true), OS_STS_SUCCESS);

    ASSERT_EQ(mkfifo(Path("pipe").c_str(), 0600), 0);
    // Neither file nor folder: a pipe is deleted only with the last flag, even if its kind is
    // given correctly.
    EXPECT_EQ(COsFile::Delete(Path("pipe").c_str(), OS_FILETYPE_OTHER), OS_STS_FAIL);
    EXPECT_EQ(COsFile::Delete(Path("pipe").c_str(), OS_FILETYPE_OTHER, false, false, true), OS_STS_SUCCESS);
}

TEST_F(OsFile, DeletesEmptyFolders)
{
    fs::create_directories(Path("empty/a/b"));
    fs::create_directories(Path("mixed/empty"));
    Make("mixed/full/file");
    // The second argument makes it a mere question: the answer is the same, but nothing is
    // deleted.
    EXPECT_EQ(COsFile::DeleteFolderIfEmpty(Path("empty").c_str(), true), OS_STS_SUCCESS);
    EXPECT_TRUE(fs::exists(Path("empty/a/b")));
    // A folder that holds nothing but empty folders counts as empty.
    EXPECT_EQ(COsFile::DeleteFolderIfEmpty(Path("empty/").c_str()), OS_STS_SUCCESS);
    EXPECT_FALSE(fs::exists(Path("empty")));
    EXPECT_EQ(COsFile::DeleteFolderIfEmpty(Path("mixed").c_str()), OS_STS_FILE_ACCESSDENIED);
    // The recursive form clears away the empty folders inside and keeps the path that leads to a
    // file, so the folder itself stays in use.
    EXPECT_EQ(COsFile::DeleteFolderIfEmptyRecursive(Path("mixed").c_str()), OS_STS_FILE_INUSE);
    EXPECT_FALSE(fs::exists(Path("mixed/empty")));
    EXPECT_TRUE(fs::exists(Path("mixed/full/file")));
    // System folders, drives, patterns, an empty path and a way up are refused before any look at
    // their content. As these are mere questions, a failing check would delete nothing of the
    // machine's.
    for (const char* refused : {"/usr", "/", "", "x/..", "c:\\Windows", "C:/", "/tmp/*"})
        EXPECT_EQ(COsFile::DeleteFolderIfEmpty(refused, true), OS_STS_FILE_ACCESSDENIED) << refused;
}

// Somebody may have nested thousands.
TEST_F(OsFile, DeletesARunOnlyAsDeepAsRunsGo)
{
    std::string folder = "run";
    // Ten files in ten levels: "run" itself and nine folders called "sub" inside each other.
    for (int level = 1; level <= 10; ++level, folder += "/sub")
        Make(folder + "/file");
    EXPECT_EQ(COsFile::DeleteRun(Path("run").c_str()), OS_STS_FILE_INUSE);
    // The files of the first eight levels are gone. The nine folders stay because the two deepest
    // files are still there.
    EXPECT_EQ(std::distance(fs::recursive_directory_iterator(Path("run")), {}), 9 + 2);
    // From here eight levels are left, so the rest is deleted completely.
    EXPECT_EQ(COsFile::DeleteRun(Path("run/sub/sub").c_str()), OS_STS_SUCCESS);
}

TEST_F(OsFile, CopiesFiles)
{
    const std::string source = Make("source", std::string(700'000, 's'));
    const std::string copy = Path("copy");
    // Rights and times that a new file wouldn't get by itself, so that equal values below must
    // have been copied.
    fs::permissions(source, fs::perms(0640));
    fs::last_write_time(source, fs::last_write_time(source) - std::chrono::hours(48));
    ASSERT_EQ(COsFile::Copy(source.c_str(), copy.c_str(), true), OS_STS_SUCCESS);
    struct stat from;
    struct stat to;
    // Each stat gives 0 or -1, so the sum is 0 only if both succeed.
    ASSERT_EQ(stat(source.c_str(), &from) + stat(copy.c_str(), &to), 0);
    EXPECT_EQ(to.st_mtime, from.st_mtime);
    // The access time of the copy, too, is taken from the source's modification time.
    EXPECT_EQ(to.st_atime, from.st_mtime);
    EXPECT_EQ(to.st_mode, from.st_mode);
    EXPECT_EQ(Text(copy), Text(source));

    // The target is the source itself under another name. Opening it for writing would empty the
    // file before it is read.
    fs::create_symlink(source, Path("self"));
    EXPECT_EQ(COsFile::Copy(source.c_str(), Path("self").c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(Text(source).size(), 700'000u);
    EXPECT_EQ(COsFile::Copy(source.c_str(), "/dev/full"), OS_STS_FAIL);
    // Clearing up after the failed copy must not remove a target that is a device.
    EXPECT_TRUE(fs::exists("/dev/full"));
    EXPECT_EQ(COsFile::Copy(m_folder.c_str(), copy.c_str()), OS_STS_FAIL);
    // The source was refused before the existing copy was touched.
    EXPECT_EQ(Text(copy).size(), 700'000u);
    // This file can be opened, but not read at its beginning, so the copy fails when the target
    // may already exist. No partial file may stay.
    EXPECT_EQ(COsFile::Copy("/proc/self/mem", Path("cut").c_str()), OS_STS_FAIL);
    EXPECT_FALSE(fs::exists(Path("cut")));
}

// Counts its calls through the context pointer. A call without a name is about a folder;
// cancelling there leaves that folder out, while the copying goes on and still succeeds.
EOSSTS SkipFolderB(OsFileCopyDirectoryInfo* info)
{
    ++*static_cast<int*>(info->pvContext);
    return !info->szName && strstr(info->szPath, "/b") ? OS_STS_CANCEL : OS_STS_SUCCESS;
}

TEST_F(OsFile, CopiesFolders)
{
    Make("from/a/one", "1");
    Make("from/b/two", "2");
    // The link points back to the folder that is being copied, so following it would have no end.
    fs::create_directory_symlink("..", Path("from/a/loop"));
    int asked = 0;
    EXPECT_EQ(COsFile::CopyDirectory(Path("from").c_str(), Path("some").c_str(), true, SkipFolderB, &asked), OS_STS_SUCCESS);
    EXPECT_EQ(asked, 3);
    EXPECT_TRUE(fs::exists(Path("some/a/one")));
    EXPECT_FALSE(fs::exists(Path("some/b")));

    // Into itself, without replacing what is there.
    Make("from/into/a/one", "old");
    // The target lies inside the source. It must not be copied into itself, and the last flag
    // keeps the file that is there already.
    EXPECT_EQ(COsFile::CopyDirectory(Path("from").c_str(), Path("from/into").c_str(), true, nullptr, nullptr, false, false),
              OS_STS_SUCCESS);
    EXPECT_EQ(Text(Path("from/into/a/one")), "old");
    EXPECT_EQ(Text(Path("from/into/b/two")), "2");
    EXPECT_FALSE(fs::exists(Path("from/into/into")));

    // One file that can't be copied does not keep the others back.
    fs::create_directories(Path("to/b/two"));
    // A folder stands where the file "b/two" should go. The failure is reported, but "a/one" gets
    // copied all the same.
    EXPECT_NE(COsFile::CopyDirectory(Path("from").c_str(), Path("to").c_str(), true), OS_STS_SUCCESS);
    EXPECT_TRUE(fs::exists(Path("to/a/one")));
}

TEST_F(OsFile, SetsRightsTimesAndLinks)
{
    const std::string path = Make("file");
    // Everybody gets the owner's rights, except that an executable file stays writable for its
    // owner alone: 0600 becomes 0666, but 0700 becomes 0755.
    for (const auto& [before, after] : {std::pair{0600, 0666}, {0700, 0755}, {0500, 0555}, {0400, 0444}, {0000, 0000}}) {
        ASSERT_EQ(chmod(path.c_str(), before), 0);
        EXPECT_EQ(COsFile::SetAccessWorld(path.c_str()), 0);
        struct stat status;
        ASSERT_EQ(stat(path.c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, static_cast<mode_t>(after));
    }

    // A leap day with its weekday, 6 for Saturday. The comparison below covers the whole record,
    // so the weekday has to be worked out correctly too.
    const OsTimeRecord time = {2020, 2, 6, 29, 13, 14, 15, 0};
    // A null time is left alone: the access time below must not show 2020.
    EXPECT_EQ(COsFile::SetFileTimes(path.c_str(), nullptr, &time), OS_STS_SUCCESS);
    EXPECT_EQ(COsFile::SetFileTimes(m_folder.c_str(), &time, &time), OS_STS_SUCCESS);
    OsFileInfo info;
    ASSERT_EQ(COsFile::GetFileInfo(path.c_str(), &info), OS_STS_SUCCESS);
    EXPECT_EQ(memcmp(&info.ostimerecordModified, &time, sizeof(time)), 0);
    EXPECT_NE(info.ostimerecordAccessed.year, 2020);

    char target[512];
    // The folder "new" doesn't exist yet and is made on the way.
    EXPECT_EQ(COsFile::CreateLink(path.c_str(), Path("new/link").c_str(), nullptr, nullptr, 0, nullptr, 0, 0, false, true),
              OS_STS_SUCCESS);
    EXPECT_EQ(COsFile::GetLink(Path("new/link").c_str(), target, sizeof(target)), OS_STS_SUCCESS);
    EXPECT_EQ(target, path);
    EXPECT_EQ(COsFile::GetLink(path.c_str(), target, sizeof(target)), OS_STS_FAIL);
}

TEST_F(OsFile, TemporaryNamesAndSignatures)
{
    char name[512];
    EXPECT_EQ(COsFile::GetTempName(m_folder.c_str(), name, "img", sizeof(name)), OS_STS_SUCCESS);
    EXPECT_EQ(std::string(name).substr(0, m_folder.size() + 4), Path("img"));
    // The folder, a slash, the three letters of the prefix and six more characters. Only a name is
    // made, no file.
    EXPECT_EQ(strlen(name), m_folder.size() + 10);
    EXPECT_FALSE(fs::exists(name));
    // A second setting shows that the folder isn't remembered from the first call. In both cases
    // it is created.
    for (const char* run : {"run1", "run2"}) {
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_TMPDIRECTORY, strdup(Path(run).c_str()), true);
        EXPECT_EQ(COsFile::GetTempDir(name, sizeof(name)), OS_STS_SUCCESS);
        EXPECT_TRUE(fs::is_directory(Path(run)));
    }

    uint32_t before = 0;
    uint32_t after = 0;
    Make("sub/file");
    EXPECT_EQ(COsFile::GetFolderSignature(m_folder.c_str(), &before, OS_FILEREDIRECTION_KEEP, false), OS_STS_SUCCESS);
    // The last flag deletes what has been signed. The signature is that of the content before, and
    // the next call finds nothing and gives 0.
    EXPECT_EQ(COsFile::GetFolderSignature(m_folder.c_str(), &after, OS_FILEREDIRECTION_KEEP, true), OS_STS_SUCCESS);
    EXPECT_EQ(before, after);
    EXPECT_EQ(COsFile::GetFolderSignature(m_folder.c_str(), &after, OS_FILEREDIRECTION_KEEP, true), OS_STS_SUCCESS);
    EXPECT_EQ(after, 0u);
    // Same path, other size: the signature must change.
    Make("sub/file", "longer");
    EXPECT_EQ(COsFile::GetFolderSignature(m_folder.c_str(), &after, OS_FILEREDIRECTION_KEEP, false), OS_STS_SUCCESS);
    EXPECT_NE(before, after);
}

TEST_F(OsFile, LoadsLibrariesAndFindsProcedures)
{
    COsFile file;
    EXPECT_EQ(file.SharedLibraryLoad("/no/such/lib", OS_FILEOPEN_CREATE, nullptr, OS_SHAREFLAG_QUIET), OS_STS_FILE_NOTFOUND);
    // A small library that lies beside the C library.
    Dl_info libc;
    // The address of a C library function tells where that library lies, and with it its
    // neighbour. The copy is made from the real file, as the name there may be a link.
    ASSERT_NE(dladdr(reinterpret_cast<void*>(&getpid), &libc), 0);
    fs::copy(fs::canonical(fs::path(libc.dli_fname).replace_filename("libutil.so.1")), Path("libone64.so"));
    // The plain name holds no library, so a successful load below must have taken the one with
    // "64" in its name.
    Make("libone.so", "no library");
    setenv("LD_LIBRARY_PATH", "/the/host's", 1);
    ASSERT_EQ(COsFile::SetCurrentDir(m_folder.c_str()), OS_STS_SUCCESS);
    // Both files lie in the current folder, yet neither bare name may load.
    EXPECT_EQ(file.SharedLibraryLoad("libone64", OS_FILEOPEN_EXISTING), OS_STS_FAIL);
    EXPECT_EQ(file.SharedLibraryLoad("libone", OS_FILEOPEN_CREATE), OS_STS_FAIL);
    EXPECT_EQ(file.SharedLibraryLoad(Path("libone").c_str(), OS_FILEOPEN_CREATE, "+64", OS_SHAREFLAG_ALTSEARCH),
              OS_STS_SUCCESS);
    EXPECT_TRUE(file.SharedLibraryInUse());
    // The host's search path must be the same after loading as before.
    EXPECT_STREQ(getenv("LD_LIBRARY_PATH"), "/the/host's");
    file.SharedLibraryFree();
    // After the library was freed, a lookup must give null and not an address in memory that is
    // gone.
    EXPECT_EQ(file.SharedLibraryGetProc("openpty"), nullptr);
    ASSERT_EQ(COsFile::SetCurrentDir("/"), OS_STS_SUCCESS);

    // Without a loaded library the search covers what the process itself has loaded.
    EXPECT_NE(file.SharedLibraryGetProc("getpid", nullptr), nullptr);
    // These three lookups can't succeed. What matters is the name searched for, which the log
    // shows.
    EXPECT_EQ(file.SharedLibraryGetProc("Entry", nullptr, OS_FILEMANGLE_XMLCALLBACK), nullptr);
    EXPECT_EQ(file.SharedLibraryGetProc("Room::CDevDataXml_Enter", nullptr, OS_FILEMANGLE_XMLCALLBACK), nullptr);
    EXPECT_EQ(file.SharedLibraryGetProc("CSimAny_Create", nullptr, OS_FILEMANGLE_SIMCALLBACK), nullptr);
    EXPECT_TRUE(m_installation.IsLogged("Badly constructed szProcedure...<Entry>"));
    // The mangled name carries the length of each part: Room 4, CDevDataXml 11, CDevDataXml_Enter
    // 17. The class is what stands before the underscore.
    EXPECT_TRUE(m_installation.IsLogged("<_ZN4Room11CDevDataXml17CDevDataXml_EnterEP13OsXmlCallback>"));
    // CSimAny_Create was asked for and is searched as CSimTarpon_Create, 17 characters long.
    EXPECT_TRUE(m_installation.IsLogged("<_Z17CSimTarpon_CreateP11SimCallback>"));
}

}  // namespace
