// What another user of the computer can do with the data folder, which everybody may write to.

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/memory/os_cosmem.h"
#include "os/core/memory/os_cosringbuffer.h"
#include "os/core/os_user.h"
#include "os/core/threads/os_cossync.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

// Plays both sides as root: it plants links and files, gives them to the account "nobody", and
// then calls the suite's file functions on them. The secret lies outside the data folder, readable
// by root alone, and shows whether a call got through.
class SharedPath : public testing::Test {
protected:
    void SetUp() override
    {
        // Skipping here also keeps the test's body from running; without root the changes of owner
        // below would fail.
        if (geteuid() != 0)
            GTEST_SKIP() << "only root can plant another user's files";
        OsTestInstallation::Write(m_secret, "secret");
        chmod(m_secret.c_str(), 0600);
        COsFile::Create(Var("/data").c_str());
        COsFile::WriteFile(Var("/data/own").c_str(), "own");
    }

    std::string Var(const std::string& path) const { return m_installation.Var(path); }

    static void GiveToStranger(const std::string& path)
    {
        // lchown changes the link itself. chown would follow it and give the secret to the
        // stranger. The account must exist, as the result is dereferenced unchecked.
        const OsUserAccount nobody = *OsFindUserAccount("nobody");
        ASSERT_EQ(lchown(path.c_str(), nobody.user, nobody.group), 0);
    }
    std::string Plant(const std::string& target, const std::string& name) const
    {
        std::filesystem::create_symlink(target, Var(name));
        GiveToStranger(Var(name));
        return Var(name);
    }
    static mode_t Mode(const std::string& path)
    {
        // lstat describes a link and not its target. The mask keeps the bits above 0777 too, which
        // the comparisons with kOsPathPrivate need.
        struct stat status{};
        lstat(path.c_str(), &status);
        return status.st_mode & 07777;
    }
    void ExpectSecretUntouched() const
    {
        EXPECT_EQ(OsTestInstallation::Read(m_secret), "secret");
        EXPECT_EQ(Mode(m_secret), 0600U);
        // The single entry is the secret itself; a second one would mean that some call created,
        // copied or moved something into this folder.
        const std::filesystem::directory_iterator entries(m_installation.Opt("/private"));
        EXPECT_EQ(std::distance(begin(entries), end(entries)), 1);
    }

    OsTestInstallation m_installation;
    OsTestServices m_services;
    // Its initialiser uses m_installation, so it must stay declared after it.
    const std::string m_secret = m_installation.Opt("/private/secret");
};

TEST_F(SharedPath, LeadsNowhereElse)
{
    const std::string own = Var("/data/own");
    const std::string copy = Var("/data/copy");
    const struct {
        const char* name;
        std::function<EOSSTS(const char*)> run;
        // Moving and deleting act on the name, so a stranger's link as the last part of the path
        // is theirs to move or delete. A link further up the path still has to stop them.
        bool lastname = false;  // acts on a link at the end, not on its target
    } operations[] = {
        {"create",
         [](auto path) { return COsFile().Open(path, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READ); }},
        {"open",
         [](auto path) { return COsFile().Open(path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ); }},
        {"read",
         [](auto path) {
             char text[16];
             return COsFile::ReadFile(path, text, false, sizeof text);
         }},
        {"copy from", [&](auto path) { return COsFile::Copy(path, copy.c_str()); }},
        {"copy to", [&](auto path) { return COsFile::Copy(own.c_str(), path); }},
        {"folder", [](auto path) { return COsFile::Create((std::string(path) + "/new").c_str()); }},
        {"info", [](auto path) { return COsFile::GetFileInfo(path, nullptr); }},
        {"absolute",
         [](auto path) {
             char text[512];
             return COsFile::PathAbsolute(text, sizeof text, path);
         }},
        {"list",
         [](auto path) {
             OsFileInfo info;
             return COsFile::FindFirst((std::string(path) + "/*").c_str(), &info);
         }},
        {"rights", [](auto path) { return COsFile::SetAccess(path, OS_FILEACCESS_READWRITE); }},
        {"move from", [&](auto path) { return COsFile::Move(path, copy.c_str()); }, true},
        {"move to", [&](auto path) { return COsFile::Move(own.c_str(), path); }, true},
        {"delete", [](auto path) { return COsFile::Delete(path, OS_FILETYPE_FILE); }, true},
    };
    const std::string link = Plant(m_secret, "/data/link");
    const std::string folder = Plant(m_installation.Opt("/private"), "/data/folder");
    // These two links belong to root, so their owner gives no reason to refuse them. The first
    // leads on to the stranger's link, which must be noticed in the second step; the second leads
    // to itself and would never resolve.
    std::filesystem::create_symlink("folder", Var("/data/trusted"));
    std::filesystem::create_symlink("circle", Var("/data/circle"));
    // The last two paths use no link but climb out with dots, once with slashes and once with
    // backslashes, which the file functions must therefore treat as separators as well.
    for (const std::string& path : {link, folder + "/secret", Var("/data/trusted/secret"), Var("/data/circle/x"),
                                    Var("/data/../../.." + m_secret), Var("/data\\..\\..\\.." + m_secret)})
        for (const auto& operation : operations) {
            // Only the path that ends in the link is left out, and only for operations on the
            // name; the other five paths are tried with every operation.
            if (path == link && operation.lastname)
                continue;
            EXPECT_EQ(operation.run(path.c_str()), OS_STS_FILE_ACCESSDENIED) << operation.name << " " << path;
        }
    // Shared memory backed by a file must obey the same rule; otherwise creating it would resize
    // or overwrite the secret.
    EXPECT_FALSE(g_posmem->SharedAlloc(OS_SHAREDALLOC_CREATE, link.c_str(), 16, 0, 0, OS_SHAREDLOCK_NONE,
                                       OS_SHAREDFLAG_QUIET, "test", __LINE__));
    EXPECT_TRUE(m_installation.IsLogged("path refused, it holds another user's link...<" + link + ">"));

    // What was planted can be taken away.
    EXPECT_EQ(COsFile::Delete(link.c_str(), OS_FILETYPE_FILE), OS_STS_SUCCESS);
    // The recursive deletion must remove the link and not descend through it, or the folder with
    // the secret would be emptied. The check at the end would show that.
    EXPECT_EQ(COsFile::Delete(folder.c_str(), OS_FILETYPE_FOLDER, /*recursive=*/true), OS_STS_SUCCESS);
    EXPECT_FALSE(std::filesystem::is_symlink(link) || std::filesystem::is_symlink(folder));
    ExpectSecretUntouched();
}

TEST_F(SharedPath, FollowsTheAdministratorsLinksAndDotsWithin)
{
    std::filesystem::create_directories(m_installation.Opt("/elsewhere/sub"));
    // The target is relative and is resolved from the folder that holds the link. Root owns the
    // link, so it may be followed out of the data tree.
    std::filesystem::create_symlink("../.." + m_installation.Opt("/elsewhere"), Var("/moved"));
    // The dots count from where the link has led: "moved/sub" is elsewhere/sub, ".." goes back to
    // elsewhere, and the file is created there. Cutting "sub/.." out as text would give the same
    // here, but "data/.." must be accepted too.
    EXPECT_EQ(COsFile::WriteFile(Var("/data/../moved/sub/../file").c_str(), "text"), OS_STS_SUCCESS);
    EXPECT_EQ(OsTestInstallation::Read(m_installation.Opt("/elsewhere/file")), "text");

    // Where the link leads, the rules go on.
    EXPECT_FALSE(COsFile::Exists(Var("/moved/../private/secret").c_str()));
    EXPECT_FALSE(COsFile::Exists(Plant(m_secret, "/moved/link").c_str()));
}

TEST_F(SharedPath, ListsNoNameThatIsAPathAndWaitsForNoPipe)
{
    // To the system this is one plain name that matches *.png. Callers of the suite would read its
    // backslashes as separators and end up two folders higher, so the search must pass it over,
    // like the stranger's link beside it.
    OsTestInstallation::Write(Var("/list/.png\\..\\..\\x.png"));
    Plant(m_secret, "/list/link.png");
    EXPECT_FALSE(COsFile::Exists(Var("/list/*.png").c_str()));

    const std::string pipe = Var("/data/pipe");
    // Opening a pipe normally blocks until the other end is opened too. Nobody does that here, so
    // a plain open would hang the test instead of failing it.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);
    for (const EOSFILEACCESS access : {OS_FILEACCESS_READ, OS_FILEACCESS_WRITE})
        for (const EOSFILEOPEN open : {OS_FILEOPEN_CREATE, OS_FILEOPEN_EXISTING})
            EXPECT_EQ(COsFile().Open(pipe.c_str(), open, access, OS_FILESHARE_READ), OS_STS_FILE_ACCESSDENIED);
    // /dev/zero has no end, so a copy that read until the end of the file would fill the disk.
    EXPECT_EQ(COsFile::Copy("/dev/zero", Var("/data/zeros").c_str()), OS_STS_FAIL);
}

TEST_F(SharedPath, ChangesNoOtherFileThroughASecondName)
{
    const std::string own = Var("/data/own");
    const std::string second = Var("/data/second");
    const std::string secret = Var("/secret");  // /opt may be another file system
    OsTestInstallation::Write(secret, "secret");
    chmod(secret.c_str(), 0600);
    // A hard link has no owner of its own and can't be told from the first name. What gives it
    // away is the number of links together with the file's mode.
    ASSERT_EQ(link(secret.c_str(), second.c_str()), 0);
    for (const EOSFILEOPEN open : {OS_FILEOPEN_CREATE, OS_FILEOPEN_ALWAYS})
        EXPECT_EQ(COsFile().Open(second.c_str(), open, OS_FILEACCESS_WRITE, OS_FILESHARE_READ), OS_STS_FILE_ACCESSDENIED);
    EXPECT_EQ(COsFile::Copy(own.c_str(), second.c_str()), OS_STS_FILE_ACCESSDENIED);
    EXPECT_NE(COsFile::SetAccessWorld(second.c_str()), 0);
    // This one succeeds, but by putting a new file under the name. O_TRUNC must not reach the old
    // file, which the secret's name still refers to; the next two checks would notice.
    EXPECT_TRUE(OsPathOpenPrivate(second.c_str(), O_RDWR | O_CREAT | O_TRUNC).created);
    EXPECT_EQ(OsTestInstallation::Read(secret), "secret");
    EXPECT_EQ(Mode(secret), 0600U);

    // One that everybody can write anyway, such as a copy that a backup has linked, is no other's.
    ASSERT_EQ(link(own.c_str(), Var("/data/backup").c_str()), 0);
    EXPECT_EQ(COsFile::WriteFile(own.c_str(), "new"), OS_STS_SUCCESS);
}

TEST_F(SharedPath, ChangesTheRightsOnlyOfWhatItCreates)
{
    EXPECT_EQ(Mode(Var("/data/own")), 0666U);
    for (const bool keeptimes : {false, true}) {
        const std::string copy = Var("/data/copy" + std::to_string(keeptimes));
        // The source has mode 0600 and the copy gets 0666, so the mode comes from the rules for
        // new files in this folder and not from the source.
        EXPECT_EQ(COsFile::Copy(m_secret.c_str(), copy.c_str(), keeptimes), OS_STS_SUCCESS);
        EXPECT_EQ(Mode(copy), 0666U);
    }
}

TEST_F(SharedPath, MapsNoEventOrRingThatOthersCanWrite)
{
    const std::string event = Var("/common/event_shared");
    const std::string ring = Var("/common/ring");
    // Each entry spoils the files in one way: a foreign owner, rights for everybody, or a mode
    // that is closed again but carries the stamp. The last shows that looking at the present
    // rights isn't enough.
    const std::function<void(const std::string&)> spoilers[] = {
        GiveToStranger,
        [](const std::string& path) { chmod(path.c_str(), 0666); },
        // Others may have had it open until now.
        [](const std::string& path) { chmod(path.c_str(), 0600 | kOsPathStamp); },
    };
    for (const auto& spoil : spoilers) {
        COsSync first, second, third;
        COsRingBuffer writer, reader;
        ASSERT_EQ(first.EventCreate("shared", nullptr, false, true), OS_STS_SUCCESS);
        ASSERT_EQ(writer.Create(ring.c_str(), 1000, true), OS_STS_SUCCESS);
        EXPECT_EQ(Mode(event), kOsPathPrivate);
        EXPECT_EQ(Mode(ring), kOsPathPrivate);
        spoil(event);
        spoil(ring);
        EXPECT_NE(reader.Connect(ring.c_str(), false), OS_STS_SUCCESS);
        EXPECT_NE(second.EventOpen("shared", false), OS_STS_SUCCESS);
        // The spoiled file is no good for use, but it still occupies the name, so an exclusive
        // creation must report it as existing.
        EXPECT_EQ(second.EventCreateExclusive("shared"), OS_STS_FILE_ALREADYEXISTS);

        ASSERT_EQ(third.EventCreate("shared", nullptr, false, true), OS_STS_SUCCESS);
        EXPECT_EQ(Mode(event), kOsPathPrivate);
        // The first object still maps the old file. If the third had taken over that file instead
        // of creating its own, it would see the event set here, and the wait of zero would succeed
        // rather than time out.
        first.EventSet();
        EXPECT_EQ(third.EventWait(0), OS_STS_TIMEOUT);
    }
}

// He could cut it off below the process that maps it.
TEST_F(SharedPath, MapsANewFileInThePlaceOfAnothersImage)
{
    const std::string path = Var("/data/image");
    OsTestInstallation::Write(path, "his");
    GiveToStranger(path);
    // The stranger's file is 3 bytes long and 16 are asked for. Touching a mapping beyond the end
    // of its file raises SIGBUS, and an owner can shorten his file at any time, so the size alone
    // wouldn't be enough: the file must be a new one.
    void* const image =
        g_posmem->SharedAlloc(OS_SHAREDALLOC_CREATE, path.c_str(), 16, 0, 0, OS_SHAREDLOCK_NONE, 0, "test", 0);
    EXPECT_EQ(Mode(path) & 0777U, 0644U);
    EXPECT_EQ(std::filesystem::file_size(path), 16U);
    g_posmem->Free(image, "test", 0, OS_LOG_MEMORY, true);
}

// Somebody gives it another name meanwhile: the suite writes none of his text into it, and opens it to nobody.
TEST_F(SharedPath, LeavesAMappedFileAloneWhateverItsName)
{
    COsSync event;
    ASSERT_EQ(event.EventCreate("moved", nullptr, false, true), OS_STS_SUCCESS);
    const std::string path = Var("/data/list");
    // Renaming keeps the file and its mode, so the event stays mapped while a harmless name in the
    // data folder now leads to it. The functions below must recognise it by what it is.
    std::filesystem::rename(Var("/common/event_moved"), path);
    const std::string before = OsTestInstallation::Read(path);
    EXPECT_NE(COsFile::WriteFile(path.c_str(), "his"), OS_STS_SUCCESS);
    EXPECT_NE(COsFile::Copy(Var("/data/own").c_str(), path.c_str()), OS_STS_SUCCESS);
    EXPECT_NE(COsFile::SetAccess(path.c_str(), OS_FILEACCESS_READWRITE), OS_STS_SUCCESS);
    EXPECT_NE(COsFile::SetAccessWorld(path.c_str()), 0);
    EXPECT_EQ(OsTestInstallation::Read(path), before);
    EXPECT_EQ(Mode(path), kOsPathPrivate);
}

TEST_F(SharedPath, OpensNoClosedFileToOthersByItsName)
{
    const std::string path = Var("/data/own");
    chmod(path.c_str(), 0600);
    // The results don't matter, since each function may refuse or do part of the work. What counts
    // is that group and others have no rights afterwards.
    COsFile::SetAccess(path.c_str(), OS_FILEACCESS_READWRITE);
    COsFile::SetFileAccess(path.c_str(), OS_FILEACCESS_READ);
    COsFile::SetAccessWorld(path.c_str());
    EXPECT_EQ(Mode(path) & 077U, 0U);
    const std::string copy = Var("/data/copy");
    // The target exists before the copy, unlike in the test above, and must not keep rights that
    // would show others the content of a closed source.
    OsTestInstallation::Write(copy, "everybody's");
    EXPECT_EQ(COsFile::Copy(path.c_str(), copy.c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(Mode(copy) & 077U, 0U);
}

// As whoever isn't root; there the system takes the mark of a mapped file away when it belongs to a foreign group.
TEST_F(SharedPath, MapsAUsersFileInAFolderThatHandsOnItsGroup)
{
    const std::string folder = Var("/common");
    // The set-group-ID bit on the folder makes new files take its group, "daemon", to which the
    // user below doesn't belong.
    ASSERT_TRUE(chown(folder.c_str(), 0, OsFindUserAccount("daemon")->group) == 0 && chmod(folder.c_str(), 02777) == 0);
    const OsUserAccount nobody = *OsFindUserAccount("nobody");
    // Giving up root can't be undone, so it happens in a child process and the later tests keep
    // their rights.
    const pid_t pid = fork();
    if (pid == 0) {
        // The user changes last: once root is gone, the process may no longer set its groups.
        const bool changed = setgroups(0, nullptr) == 0 && setgid(nobody.group) == 0 && setuid(nobody.user) == 0;
        COsSync first, second;
        // _exit leaves at once, without destructors or exit handlers, so the child doesn't carry
        // on as a second test run. The exit code is its only report.
        _exit(changed && first.EventCreate("grouped", nullptr, false, true) == OS_STS_SUCCESS &&
                      second.EventOpen("grouped", false) == OS_STS_SUCCESS
                  ? 0
                  : 1);
    }
    // With -1 as the start, a fork or wait that fails also fails the test. Zero means that the
    // child ended normally with code 0.
    int status = -1;
    waitpid(pid, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST_F(SharedPath, TakesOnlyOneNameForAModelsFolder)
{
    for (const char* const model : {"../../tmp/x", "..", "a\\b"}) {
        // The "x" makes the last check meaningful: GetPath must empty the buffer when it fails, so
        // that a caller who ignores the result doesn't use an old path.
        char path[512] = "x";
        EXPECT_EQ(COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, "XMODELDIRX", model),
                  OS_STS_FAIL);
        EXPECT_STREQ(path, "");
    }
}

}  // namespace
