// Packs trees of files and checks what comes out, both with Unpackage and with outside tools such
// as unzip and diff. Bundles are built in steps: PackageBegin prepares m_details, PackageAdd lists
// items in it, PackageCreate writes the file, and PackageEnd releases it; Package does a plain
// package in one call. The tests cover what is listed, damaged or hostile names, files that change
// or vanish meanwhile, a full disk, cancelling and a single encrypted file.
#define OS_UNIT "package_test"

#include <gtest/gtest.h>

#include <csignal>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfilepackage.h"
#include "os/files/os_coszip.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"
#include "tests/support/common/smalldisk.h"
#include "tests/support/framework/program.h"

namespace {

namespace fs = std::filesystem;

// A tree, and what is made of it.
class Package : public testing::Test {
protected:
    Package()
    {
        fs::create_directories(m_folder);
        m_details.u32Size = sizeof(m_details);
    }
    // Runs after tests that never called PackageBegin too, which is why m_details starts out
    // zeroed.
    ~Package() override { m_file.PackageEnd(&m_details); }

    std::string Path(const std::string& name) const { return m_folder + "/" + name; }
    void Make(const std::string& name, const std::string& text = "x") const { OsTestInstallation::Write(Path(name), text); }
    bool Run(const std::string& command) const
    {
        // The parentheses let the redirection catch the output of the whole command, which ends up
        // in the file "output". A cd inside doesn't last beyond the call, as system starts a new
        // shell.
        return system(("cd " + m_folder + " && (" + command + ") >>output 2>&1").c_str()) == 0;
    }
    void SetZip(bool zip)
    {
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPACKAGEQVLOGZIP, zip ? "2" : "0", false);
    }
    // Unpacks into "out". Unless keep is set, a folder that comes with the package replaces the
    // one already there.
    EOSSTS Unpackage(const std::string& package, bool keep = false)
    {
        return m_file.Unpackage(Path("out").c_str(), Path(package).c_str(), keep, nullptr, nullptr, true);
    }
    std::vector<std::string> Names() const
    {
        std::vector<std::string> names;
        for (const OsFilePackageItem& item : m_details.posfilepackagedata->items)
            names.push_back(item.name);
        return names;
    }
    // Keeps the record of the last call.
    static EOSSTS Watch(OsFilePackageProgress* progress)
    {
        *static_cast<OsFilePackageProgress*>(progress->pvContext) = *progress;
        // Success lets the work go on; CancelledBundle returns OS_STS_CANCEL here instead.
        return OS_STS_SUCCESS;
    }

    OsTestInstallation m_installation{"ServicePassword=open sesame\nTracePassword=trace\n"};
    OsTestServices m_services;
    // Needs m_installation, so it has to be declared after it.
    std::string m_folder = m_installation.Var("/package");
    COsFile m_file;
    OsFilePackageDetails m_details{};
    OsFilePackageProgress m_progress{};
};

TEST_F(Package, ListsWhatBelongsInIt)
{
    for (const char* name : {"tree/a.log", "tree/Thumbs.db", "tree/x.nolog", "tree/scan.JPG", "tree/profiles/stamp.png",
                             "tree/data/b", "tree/sub/data/c"})
        Make(name);
    ASSERT_EQ(m_file.PackageBegin(&m_details, false, nullptr, nullptr), 0);
    // Set between PackageBegin and PackageAdd. The name matches regardless of case and at any
    // depth, so both tree/data and tree/sub/data are dropped.
    m_details.aosfilepackageexclude[0] = {-1, "DATA"};
    ASSERT_EQ(m_file.PackageAdd(&m_details, Path("tree").c_str(), "logs", true, false), 0);
    EXPECT_EQ(Names().front(), "logs");
    std::vector<std::string> names = Names();
    std::sort(names.begin(), names.end());
    // Sorted because a folder's entries are read in no fixed order. The subfolders profiles and
    // sub are listed twice, logs/tree once. sub stays although its only content was excluded, and
    // scan.JPG is left out while the picture in profiles is kept.
    EXPECT_EQ(names,
              (std::vector<std::string>{"logs", "logs/tree", "logs/tree/a.log", "logs/tree/profiles", "logs/tree/profiles",
                                        "logs/tree/profiles/stamp.png", "logs/tree/sub", "logs/tree/sub"}));
    EXPECT_EQ(m_file.PackageAdd(&m_details, Path("missing").c_str(), nullptr, true, false), OS_STS_FILE_NOTFOUND);

    // "deep" and 31 times "/d" make 32 nested folders, the most that PackageAdd takes. The 33rd,
    // made below, lets it fail.
    std::string deep = "deep";
    for (int level = 1; level <= 31; ++level)
        deep += "/d";
    fs::create_directories(Path(deep));
    EXPECT_EQ(m_file.PackageAdd(&m_details, Path("deep").c_str(), nullptr, true, false), 0);
    fs::create_directories(Path(deep + "/d"));
    EXPECT_EQ(m_file.PackageAdd(&m_details, Path("deep").c_str(), nullptr, true, false), OS_STS_FAIL);
}

// The other reader knows nothing of this one's code.
TEST_F(Package, ComesBackAndOthersReadIt)
{
    Make("tree/text.txt", std::string(70000, 'a') + "banana");
    // The length is given because of the zero byte: 9 letters, the zero and 3 letters are 13.
    // Without it the string would end after 9.
    Make("tree/sub/data.bin", std::string("aaabbbccc\0ddd", 13));
    Make("tree/sub/one", "1");
    Make("tree/empty", "");
    // Read-only, to see that the permission survives packing and that later unpacking can replace
    // such a file.
    fs::permissions(Path("tree/text.txt"), fs::perms::owner_read);
    ASSERT_EQ(m_file.Package(Path("a.pkg").c_str(), Path("tree").c_str(), false, OS_FILEPACKAGE_CREATE, true,
                             OS_FILECOMPRESSION_AUTO, nullptr, nullptr),
              0);
    fs::create_directories(Path("other"));
    EXPECT_TRUE(Run("python3 '" SUITE_SOURCE_DIR "/tests/files/unpack.py' a.pkg other && diff -r tree other/tree"));
    Make("out/tree/old");
    EXPECT_EQ(Unpackage("a.pkg", true), 0);
    EXPECT_TRUE(fs::exists(Path("out/tree/old")));
    EXPECT_EQ(Unpackage("a.pkg"), 0);  // replaces the folder
    // diff -r also names files found on one side only, so this fails if "old" is still there.
    EXPECT_TRUE(Run("diff -r tree out/tree"));
    EXPECT_EQ(fs::status(Path("out/tree/text.txt")).permissions() & fs::perms::owner_write, fs::perms::none);

    Make("more/b.log", "more");
    // The added tree lands in the folder "extra" of the tree packed first. Another compression is
    // used than before, so one package holds items of both calls, and the older ones must stay
    // readable.
    ASSERT_EQ(m_file.Package(Path("a.pkg").c_str(), Path("more").c_str(), false, OS_FILEPACKAGE_APPENDEXTRA, true,
                             OS_FILECOMPRESSION_BWT, nullptr, nullptr),
              0);
    EXPECT_EQ(Unpackage("a.pkg"), 0);
    EXPECT_EQ(OsTestInstallation::Read(Path("out/tree/extra/more/b.log")), "more");
    EXPECT_EQ(OsTestInstallation::Read(Path("out/tree/sub/one")), "1");

    // What is no package stays as it is.
    Make("no.pkg", "text");
    EXPECT_EQ(m_file.Package(Path("no.pkg").c_str(), Path("more").c_str(), false, OS_FILEPACKAGE_APPEND, true,
                             OS_FILECOMPRESSION_AUTO, nullptr, nullptr),
              OS_STS_FAIL);
    EXPECT_EQ(OsTestInstallation::Read(Path("no.pkg")), "text");
}

TEST_F(Package, NamesStayInTheFolder)
{
    Make("victim", "untouched");
    // Builds a package by hand: a header of 24 bytes and a single item record of 304, with no
    // content behind it. That allows names which packing a real tree wouldn't produce.
    const auto write = [&](const std::string& name, uint32_t type) {
        OsFilePackageHeader header = {{}, 24, 304, 0};
        memcpy(header.au8Tag, OS_FILEPACKAGE_TAG, 8);
        OsFilePackageChunk chunk = {};
        strcpy(chunk.szFilename, name.c_str());
        chunk.u32OsFileType = type;
        chunk.u32OsFileAccess = OS_FILEACCESS_READWRITE;
        Make("bad.pkg",
             std::string(reinterpret_cast<char*>(&header), 24) + std::string(reinterpret_cast<char*>(&chunk), 304));
    };
    Make("out/kept");
    // Each name leads out of the target folder: "a/../../victim" comes down to "../victim", and
    // the backslash has to count as a separator too. They are tried as file and as folder.
    for (const char* name : {"../victim", "a/../../victim", "..", "..\\victim"}) {
        write(name, OS_FILETYPE_FILE);
        EXPECT_EQ(Unpackage("bad.pkg"), OS_STS_FAIL);
        write(name, OS_FILETYPE_FOLDER);
        EXPECT_EQ(Unpackage("bad.pkg"), OS_STS_FAIL);
    }
    // This names the target folder itself. The result isn't checked, but "out" must not be
    // replaced as a folder from the package normally is, so out/kept has to survive.
    write(".", OS_FILETYPE_FOLDER);
    Unpackage("bad.pkg");
    EXPECT_EQ(OsTestInstallation::Read(Path("victim")), "untouched");
    EXPECT_TRUE(fs::exists(Path("out/kept")));

    // An item that goes on behind the end of the file.
    std::string cut = OsTestInstallation::Read(Path("bad.pkg"));
    // Byte 24 is the first one behind the header, where the item's record begins.
    cut[24] = 9;
    Make("cut.pkg", cut);
    EXPECT_EQ(Unpackage("cut.pkg"), OS_STS_FAIL);
}

// What a user sends when something went wrong: logs that are being written, a huge sparse file, and scans, which only the
// service may see.
TEST_F(Package, BundleOfLogs)
{
    uint64_t sparse = 64 << 20;
#ifdef __OPTIMIZE__
    // A size of 4 GiB and 1000 bytes would read as 1000 if it were cut to 32 bits. It is used in
    // optimized builds with more than 16 GiB free; otherwise 64 MiB have to do.
    if (fs::space(m_folder).available > 16ULL << 30)  // unpacked it isn't sparse any more
        sparse = (4ULL << 30) + 1000;                 // more than 32 bits can tell
#endif
    Make("tree/a.log", std::string(100000, 'a'));
    Make("tree/sub/b.txt", "b");
    Make("tree/scans/images/page 1.jpg", "first");
    Make("tree/scans/images/sub/page 2.jpg", "second");
    Make("tree/sparse", "begin");
    // Extends the file with zeros without writing them, so it takes hardly any space here.
    fs::resize_file(Path("tree/sparse"), sparse);
    Make("busy.log", "busy");
    // The kernel ends it when the test is killed: it would fill the disk.
    OsTestCommand writer(
        {"setpriv", "--pdeathsig", "KILL", "sh", "-c", "while echo line; do :; done >>'" + Path("busy.log") + "'"});
    ASSERT_EQ(m_file.PackageBegin(&m_details, true, Watch, &m_progress), 0);
    ASSERT_EQ(m_file.PackageAdd(&m_details, Path("tree").c_str(), nullptr, true, false), 0);
    ASSERT_EQ(m_file.PackageAdd(&m_details, Path("busy.log").c_str(), "busy", false, false), 0);
    ASSERT_EQ(m_file.PackageCreate(&m_details, Path("service.qvlog").c_str(), false), 0);
    // 128 + SIGKILL, which is 137, shows that the writer was still running and so kept appending
    // while the bundle was made.
    EXPECT_EQ(writer.Stop(SIGKILL), 128 + SIGKILL) << writer.Output();
    // The totals have to be met exactly, although busy.log grew after it was listed.
    EXPECT_EQ(m_progress.u32ItemsDone, m_progress.u32TotalItems);
    EXPECT_EQ(m_progress.u64BytesDone, m_progress.u64TotalBytes);
    // The file on disk is service.qvlog.zip, yet asking for service.qvlog again must find it and
    // refuse.
    EXPECT_EQ(m_file.PackageCreate(&m_details, Path("service.qvlog").c_str(), false), OS_STS_FILE_ALREADYEXISTS);

    EXPECT_TRUE(Run("unzip -tq service.qvlog.zip"));
    EXPECT_TRUE(Run("unzip -q service.qvlog.zip 'service/tree/scans/*'"));
    // The scans sit in an archive of their own inside the bundle. The outer one opens without a
    // password, this one must not open with a wrong one.
    EXPECT_FALSE(Run("cd service/tree/scans && unzip -o -P wrong images.qvlog.zip"));
    // -o overwrites without asking what the failed attempt may have left behind.
    EXPECT_TRUE(Run(
        "cd service/tree/scans && unzip -o -P 'open sesame' images.qvlog.zip && diff -r images ../../../tree/scans/images"));

    fs::create_directories(Path("out"));
    EXPECT_EQ(Unpackage("service.qvlog.zip"), 0);
    EXPECT_TRUE(Run("cmp tree/sparse out/service/tree/sparse"));
    EXPECT_TRUE(Run("cmp tree/a.log out/service/tree/a.log && cmp tree/sub/b.txt out/service/tree/sub/b.txt"));
    // Its final size depends on the writer's speed, but the 4 bytes of "busy" were there from the
    // start.
    EXPECT_GE(fs::file_size(Path("out/service/busy/busy.log")), 4u);
}

TEST_F(Package, BundleWithoutZip)
{
    SetZip(false);
    Make("tree/a.log", std::string(1000, 'a'));
    Make("tree/images/1.jpg", "one");
    ASSERT_EQ(m_file.PackageBegin(&m_details, true, Watch, &m_progress), 0);
    ASSERT_EQ(m_file.PackageAdd(&m_details, Path("tree").c_str(), nullptr, true, true), 0);
    // The reverse of BundleOfLogs: the name given ends in .zip, but with zip switched off the
    // bundle is written as service.qvlog.
    ASSERT_EQ(m_file.PackageCreate(&m_details, Path("service.qvlog.zip").c_str(), false), 0);
    EXPECT_EQ(m_progress.u32ItemsDone, m_progress.u32TotalItems);
    EXPECT_EQ(m_progress.u64BytesDone, m_progress.u64TotalBytes);
    EXPECT_FALSE(fs::exists(Path("tree/a.log")));  // to be removed after packing
    EXPECT_EQ(Unpackage("service.qvlog"), 0);
    EXPECT_EQ(OsTestInstallation::Read(Path("out/tree/images/1.jpg")), "one");
}

// Scans that were handed over before their turn are missing, and nothing else.
TEST_F(Package, BundleWhileScansAreTakenAway)
{
    Make("tree/a.log", "a");
    Make("tree/images/1.jpg", "one");
    Make("tree/images/2.jpg", "two");
    ASSERT_EQ(m_file.PackageBegin(&m_details, true, Watch, &m_progress), 0);
    ASSERT_EQ(m_file.PackageAdd(&m_details, Path("tree").c_str(), nullptr, true, false), 0);
    // Removed after it was listed but before it is read. The bundle must still succeed, and the
    // progress must still reach its totals.
    fs::remove(Path("tree/images/1.jpg"));
    ASSERT_EQ(m_file.PackageCreate(&m_details, Path("a.qvlog").c_str(), false), 0);
    EXPECT_EQ(m_progress.u32ItemsDone, m_progress.u32TotalItems);
    EXPECT_TRUE(Run("unzip a.qvlog.zip && cd a/tree && unzip -P 'open sesame' images.qvlog.zip && grep two images/2.jpg"));
}

// What lacks files because the disk is full isn't a bundle.
TEST_F(Package, BundleOnAFullDisk)
{
    Make("tree/a.log", "a");
    Make("tree/logviewer/stored", std::string(100000, 's'));
    fs::create_directories(Path("small"));
    const OsTestSmallDisk disk(Path("small"));
    if (!disk)
        GTEST_SKIP() << "needs the right to mount a file system";
    ASSERT_EQ(m_file.PackageBegin(&m_details, true, Watch, &m_progress), 0);
    // The last argument asks for the sources to be removed after packing. As the bundle fails,
    // they have to stay, and no partial file may be left on the disk.
    ASSERT_EQ(m_file.PackageAdd(&m_details, Path("tree").c_str(), nullptr, true, true), 0);
    EXPECT_EQ(m_file.PackageCreate(&m_details, Path("small/a.qvlog").c_str(), false), OS_STS_FAIL);
    EXPECT_TRUE(fs::is_empty(Path("small")));
    EXPECT_TRUE(fs::exists(Path("tree/a.log")));
}

// A cancelled bundle leaves nothing, and keeps its sources.
TEST_F(Package, CancelledBundle)
{
    Make("tree/a.log", "a");
    Make("tree/images/1.jpg", "one");
    for (const bool zip : {true, false}) {
        SetZip(zip);
        // m_details is used again in the second round, so what the first one listed has to be
        // released before PackageBegin.
        m_file.PackageEnd(&m_details);
        // The callback cancels once two items are done, so the work is stopped midway and not
        // before it began.
        ASSERT_EQ(
            m_file.PackageBegin(
                &m_details, true,
                [](OsFilePackageProgress* progress) { return progress->u32ItemsDone > 1 ? OS_STS_CANCEL : OS_STS_SUCCESS; },
                nullptr),
            0);
        ASSERT_EQ(m_file.PackageAdd(&m_details, Path("tree").c_str(), nullptr, true, true), 0);
        EXPECT_EQ(m_file.PackageCreate(&m_details, Path("a.qvlog").c_str(), false), OS_STS_CANCEL);
        EXPECT_FALSE(fs::exists(Path("a.qvlog")) || fs::exists(Path("a.qvlog.zip")));
        EXPECT_TRUE(fs::exists(Path("tree/a.log")));
    }
}

TEST_F(Package, EncryptedFile)
{
    // 4 letters, a zero byte and 5 letters. The zero is why the size is passed on writing and the
    // count is used on reading.
    const std::string text("some\0bytes", 10);
    ASSERT_EQ(m_file.WriteFileEncrypted(Path("kept").c_str(), text.data(), false, false, -1, text.size()), 0);
    // The file is a zip archive that passes this test with no password given.
    EXPECT_TRUE(Run("unzip -tq kept"));
    char* read = nullptr;
    size_t count = 0;
    ASSERT_EQ(m_file.ReadFileEncrypted(Path("kept").c_str(), &read, false, 0, &count, -1), 0);
    EXPECT_EQ(std::string(read, count), text);
    // ReadFileEncrypted allocates the buffer, and the caller has to release it with OsFree.
    OsFree(read);
}

}  // namespace
