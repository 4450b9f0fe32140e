// The folder of the profiles while programs import, save and are ended at any moment.

#include <fcntl.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <chrono>
#include <cstddef>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "tests/profiles/profiles_fixture.h"
#include "tests/support/common/process.h"

namespace {

namespace fs = std::filesystem;
using Names = std::set<std::string>;

// A program of its own with the list of profiles.
class FolderProgram : public ProfilesTest {
public:
    // Works through the environment, so it has to be called before a program is opened or a
    // process is started that is meant to use the folder.
    static void Share(const std::string& folder) { setenv("ZOR_PROFILESDIR", folder.c_str(), 1); }

    using ProfilesTest::Database;
    using ProfilesTest::Folder;
    using ProfilesTest::m_installation;
    using ProfilesTest::Restart;
    using ProfilesTest::SetImage;
    using ProfilesTest::Shown;

private:
    // The body of a test is pure virtual in the base class. An empty one lets the fixture be
    // created as a plain object, inside a process of its own.
    void TestBody() override {}
};

TEST(ProfileFolder, IsWholeWhileOthersImport)
{
    const OsTestInstallation between;
    const std::string package = between.Opt("/package");
    // The sign to stop for the processes that open and save. It is a file because they are
    // separate processes and would not see a variable that changes here.
    const std::string done = between.Opt("/done");
    fs::create_directories(between.Opt("/shared/profiles"));
    FolderProgram::Share(between.Opt("/shared/profiles"));
    constexpr int kRounds = 10;
    // Runs alone and to its end before the others. The package holds the same A and B that are in
    // the folder, so an import, whether complete or interrupted, must leave the list of names as
    // it was.
    OsTestProcess first([&] {
        FolderProgram program;
        ASSERT_EQ(program.Database()->ProfileCreate("A", nullptr), 0);
        ASSERT_EQ(program.Database()->ProfileCreate("B", nullptr), 0);
        ASSERT_EQ(program.Database()->ProfileExport(package.c_str(), nullptr), 0);
    });
    // Restarts after each look, so every round reads the folder anew. The whole set is compared: a
    // moment in which the folder is absent or half filled would show as a missing name.
    OsTestProcess opens([&] {
        for (FolderProgram program; !fs::exists(done); program.Restart())
            ASSERT_EQ(program.Shown(), (Names{"A", "B", "Black and white", "Color", "Default*", "Grayscale"}));
    });
    OsTestProcess saves([&] {
        FolderProgram program;
        for (int round = 0; !fs::exists(done); ++round) {
            ASSERT_EQ(program.Database()->ProfileSetCurrent("A"), 0);
            // The contrast runs from 0 to 8 and then starts again, so successive saves of A
            // differ. Going to B at the end makes the choice of A in the next round a real change.
            program.SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, round % 9);
            ASSERT_EQ(program.Database()->ProfileCreate(nullptr, nullptr), 0);
            ASSERT_EQ(program.Database()->ProfileSetCurrent("B"), 0);
        }
    });
    std::vector<std::unique_ptr<OsTestProcess>> imports;
    for (int round = 0; round < kRounds; ++round)
        imports.push_back(std::make_unique<OsTestProcess>([&] {
            // Has no end of its own. Only the signal below ends it, wherever the import happens to
            // be.
            for (FolderProgram program;;)
                ASSERT_EQ(program.Database()->ProfileImport(package.c_str(), /*noreload=*/false, nullptr), 0);
        }));
    first.Go();
    ASSERT_EQ(first.Wait(), 0);
    opens.Go();
    saves.Go();
    // The fixed seed repeats the same waiting times in each run, although the scheduler still
    // decides which step is hit.
    std::mt19937 random(1);
    for (const auto& import : imports) {
        import->Go();
        // Between 500000 and 549999 microseconds: long enough for the program to open, and
        // different enough to hit different steps of an import.
        std::this_thread::sleep_for(std::chrono::microseconds(500000 + random() % 50000));
        kill(import->Pid(), SIGKILL);
        // Expecting the signal also proves that the import was still looping. One that had stopped
        // at a failed assertion would have ended in another way.
        EXPECT_EQ(import->Wait(), SIGKILL);
    }
    // Comes after the last kill, so that opening and saving go on through all the interruptions.
    OsTestInstallation::Write(done);
    EXPECT_EQ(opens.Wait(), 0);
    EXPECT_EQ(saves.Wait(), 0);
}

// As a file system that can't exchange two folders.
void RefuseExchanges()
{
    // The jumps count the instructions to skip. Any call but renameat2 skips three and is allowed.
    // For renameat2 the fifth argument, the flags, is loaded. If it is exactly RENAME_EXCHANGE,
    // the call fails with EINVAL, as on a file system without that feature; otherwise one
    // instruction is skipped and the call is allowed.
    sock_filter program[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_renameat2, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[4])),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, RENAME_EXCHANGE, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EINVAL),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter = {static_cast<unsigned short>(std::size(program)), program};
    // Without this, the kernel accepts a filter only from a privileged process. The filter can't
    // be taken off again, so it belongs in a process that ends after the test.
    ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

void InterruptImports()
{
    FolderProgram program;
    const std::string model = program.m_installation.Var("/zor_pilvo");
    const std::string backup = model + "/profiles.backup";
    const std::string staged = model + "/profiles.import";
    const std::string package = program.m_installation.Opt("/package");
    const std::string profile = "<profile><header><id>Other</id></header><database></database></profile>";
    // Restarts first, because putting the folder right is expected when a program starts, not when
    // the list is read.
    const auto shows = [&program](const char* name) {
        program.Restart();
        return program.Shown().contains(name);
    };
    const auto import = [&] { return program.Database()->ProfileImport(package.c_str(), /*noreload=*/false, nullptr); };
    ASSERT_EQ(program.Database()->ProfileCreate("Mine", nullptr), 0);
    ASSERT_EQ(program.Database()->ProfileExport(package.c_str(), nullptr), 0);

    // Ended between two steps, and another program has looked before anybody was allowed to put it right.
    fs::rename(model + "/profiles", backup);
    // Makes the folder exist again without the profile, so its mere existence must not be taken as
    // proof that nothing was interrupted.
    OsTestInstallation::Write(program.Folder("graphics/a.png"));
    OsTestInstallation::Write(staged + "/half.profile", profile);
    const int another = open(model.c_str(), O_RDONLY);
    // A lock of this kind belongs to the opened file, not to the process. It therefore also holds
    // off the program under test, although that runs in the same process.
    ASSERT_EQ(flock(another, LOCK_EX), 0);
    EXPECT_FALSE(shows("Mine"));
    // Closing the only descriptor gives up the lock. The next start can then bring the backup back
    // and clear away the half import.
    close(another);
    EXPECT_TRUE(shows("Mine"));
    EXPECT_FALSE(fs::exists(backup) || fs::exists(staged));

    // Kept until an import has succeeded.
    OsTestInstallation::Write(backup + "/older.profile", profile);
    EXPECT_TRUE(shows("Mine"));
    const std::string good = OsTestInstallation::Read(package);
    OsTestInstallation::Write(package, "damaged");
    EXPECT_NE(import(), 0);
    EXPECT_TRUE(fs::exists(backup));
    OsTestInstallation::Write(package, good);
    EXPECT_EQ(import(), 0);
    EXPECT_FALSE(fs::exists(backup) || fs::exists(staged));
    EXPECT_TRUE(shows("Mine"));
}

TEST(ProfileFolder, ComesBackAfterAnInterruptedImport)
{
    OsTestProcess usual(InterruptImports);
    // The same steps again, in a process where two folders can't be exchanged in one call and the
    // import has to find another way.
    OsTestProcess simple([] {
        RefuseExchanges();
        InterruptImports();
    });
    for (OsTestProcess* const process : {&usual, &simple}) {
        process->Go();
        EXPECT_EQ(process->Wait(), 0);
    }
}

}  // namespace
