// A computer with several users, installed as an administrator does it, and real processes of theirs.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "tests/application/application.h"
#include "tests/support/common/process.h"

namespace {

constexpr uid_t kNobody = 65534;

// Installs a whole tree under a brand of its own for each test, then runs scanpages in it as one
// user or another. Run gives up root's rights for a single command, while the test itself stays
// root and can look at everything afterwards.
class Users : public testing::Test {
protected:
    // A skip in here keeps the test's body from running. One test calls this a second time, and
    // the installation over the existing tree is then its upgrade.
    void SetUp() override
    {
        if (geteuid() != 0)
            GTEST_SKIP() << "only root can act as other users";
        const std::string install = "'" SUITE_SOURCE_DIR "/tools/install_tree' --without-service '" SUITE_BUILD_DIR "' ";
        const std::string copy = " && install '" SUITE_BUILD_DIR "/scanpages' " + m_installation.Opt();
        ASSERT_EQ(system((install + m_installation.Brand() + " >/dev/null" + copy).c_str()), 0);
    }

    // In the data folder, where there is one.
    bool Run(const std::string& user, const std::string& command) const
    {
        // Group and supplementary groups go as well as the user, or root's groups could still open
        // files. The time limit turns a command that hangs into a failure.
        const std::string as = "timeout 120 setpriv --reuid " + user + " --regid nogroup --clear-groups sh -c ";
        // A failing cd is passed over, as the data folder may not exist. The command stands in
        // single quotes, so it must contain none itself, and its variables are expanded by the
        // inner shell: Scan("nobody") writes to scans-nobody.
        return system(("cd " + m_installation.Var() + " 2>/dev/null; ZOR_USERNAME=" + user + " " + as + "'" + command + "'")
                          .c_str()) == 0;
    }
    bool Scan(const std::string& user, const std::string& folder = "scans-$ZOR_USERNAME") const
    {
        return Run(user, m_installation.Opt("/scanpages ") + m_installation.Opt("/zor_pilvo/lib/driver.so") + " --out " +
                             folder + " >/dev/null");
    }

    OsTestInstallation m_installation;
};

TEST_F(Users, EachScansRightAfterTheInstallation)
{
    const OsTestLastResort last;
    // The second turn of nobody comes after daemon and root have left their files in the shared
    // folder.
    for (const char* const user : {"nobody", "daemon", "root", "nobody"})
        EXPECT_TRUE(Scan(user)) << user;

    // What stands in the way is told where everybody can read it.
    ASSERT_TRUE(Run("nobody", "mv common away; mkdir -m 700 common"));
    // The folder common now belongs to nobody with mode 700, so daemon can't enter it.
    EXPECT_FALSE(Scan("daemon"));
    EXPECT_TRUE(last.Holds("closed it...<" + m_installation.Var("/common>")));

    std::filesystem::remove_all(m_installation.Var());
    // With the data folder gone, the cd in Run fails and the program starts elsewhere, so the
    // output folder is given as an absolute path.
    EXPECT_FALSE(Scan("nobody", "/"));
    EXPECT_TRUE(last.Holds("can't be made...<" + m_installation.Var() + ">"));
}

TEST_F(Users, KeepTheirConstantsWhenTheSuiteIsUpgraded)
{
    const std::string constants = m_installation.Opt("/common/const.ini");
    std::ofstream(constants, std::ios::app) << "TlsSecurityLevel=2\n";
    const std::string before = OsTestInstallation::Read(constants);
    // Installs once more over the tree whose constants have just got another line.
    SetUp();
    EXPECT_EQ(OsTestInstallation::Read(constants), before);
}

TEST_F(Users, NoneReachesAnothersFilesThroughTheDataFolder)
{
    const OsTestLastResort last;
    const std::string secret = m_installation.Opt("/private/secret");
    OsTestInstallation::Write(secret, "secret");
    chmod(secret.c_str(), 0600);
    ASSERT_TRUE(Scan("nobody"));

    // A link in the place of every file, then of every folder; and pipes where files are read.
    const std::string plants[] = {
        "for f in $(find zor_pilvo common -type f) $(echo zor_pilvo/data/*)/online; do ln -sf " + secret + " $f; done",
        "mkdir -p common/debug; mkfifo zor_pilvo/profiles/a.profile common/debug/zor_pilvo_debug.ini",
        "for f in zor_pilvo/data/* zor_pilvo/profiles; do rm -rf $f; ln -s " + m_installation.Opt("/private") + " $f; done",
    };
    // The plants add up, since nothing is put back between the rounds. Opening a pipe to read
    // would wait for a writer that never comes, and the time limit in Run would then make the scan
    // fail.
    for (const std::string& plant : plants) {
        ASSERT_TRUE(Run("nobody", plant));
        // Root could write through each of the links, so its scan is the one that could change the
        // secret. Mode, owner and content are compared below, and the count of entries shows a
        // file newly made behind a linked folder.
        EXPECT_TRUE(Scan("root")) << plant;
        EXPECT_TRUE(Scan("daemon")) << plant;
        struct stat status{};
        stat(secret.c_str(), &status);
        EXPECT_EQ(status.st_mode & 07777, 0600U);
        EXPECT_EQ(status.st_uid, 0U);
        EXPECT_EQ(OsTestInstallation::Read(secret), "secret");
        const std::filesystem::directory_iterator entries(m_installation.Opt("/private"));
        EXPECT_EQ(std::distance(begin(entries), end(entries)), 1);
    }
}

TEST_F(Users, AnImportPassesOverWhatAnotherHasClosed)
{
    // Creates the data folder's contents as root before the test adds to them.
    ASSERT_TRUE(Scan("root"));
    const std::string profiles = m_installation.Var("/zor_pilvo/profiles");
    const std::string package = m_installation.Var("/package");
    ASSERT_EQ(
        system(("python3 '" SUITE_SOURCE_DIR "/tests/profiles/package.py' pack " + package + " a.png picture ''").c_str()),
        0);
    chmod(package.c_str(), 0644);
    const std::string closed = profiles + "/closed.profile";
    OsTestInstallation::Write(closed, "<profile><header><id>Closed</id><readonly>true</readonly></header></profile>");
    OsTestInstallation::Write(profiles + "/closed/a.png", "picture");
    // The profile and the folder of its pictures belong to root and are closed to everybody else,
    // so the import as nobody can't read either.
    chmod(closed.c_str(), 0600);
    chmod((profiles + "/closed").c_str(), 0700);
    const std::string before = OsTestInstallation::Read(closed);

    OsTestProcess other([&] {
        // The group has to go first, because without root's rights setgid would be refused. The
        // two results are joined by a bitwise or, which is 0 only if both calls succeeded.
        ASSERT_EQ(setgid(kNobody) | setuid(kNobody), 0);
        setenv("ZOR_USERNAME", "nobody", 1);
        Driver driver(m_installation.Opt("/zor_pilvo/lib/driver.so"));
        EXPECT_EQ(driver.Status("<interfaceopen></interfaceopen>"), "success");
        EXPECT_EQ(driver.Status("<sessionbegin></sessionbegin>"), "success");
        // The later rounds meet the files that the first one has imported.
        for (int round = 0; round < 3; ++round)
            EXPECT_EQ(driver.Status("<import><id>profilelist</id><filename>" + package + "</filename></import>"), "success")
                << round;
        EXPECT_EQ(driver.Status("<interfaceclose></interfaceclose>"), "success");
    });
    other.Go();
    EXPECT_EQ(other.Wait(), 0);
    EXPECT_EQ(OsTestInstallation::Read(closed), before);
    EXPECT_EQ(OsTestInstallation::Read(profiles + "/a.png"), "picture");
}

// Whoever may write into the data folder keeps exchanging a part of it for a link, while an administrator upgrades.
TEST_F(Users, AnUpgradeOpensNoFolderBehindALink)
{
    constexpr int kUpgrades = 10;
    const std::filesystem::path rootsown = m_installation.Opt("/private");
    const std::string empty = m_installation.Opt("/build");
    std::filesystem::create_directories(rootsown);
    std::filesystem::create_directories(empty + "/model");
    const auto mode = std::filesystem::status(rootsown).permissions();
    const std::string upgrade = "'" SUITE_SOURCE_DIR "/tools/install_tree' --without-service " + empty + " " +
                                m_installation.Brand() + " >/dev/null";
    for (const std::string folder : {"common", "common/velmond"}) {
        const std::string link = m_installation.Var("/link");
        std::filesystem::create_symlink(rootsown, link);
        const std::string exchanged = m_installation.Var("/" + folder);
        // RENAME_EXCHANGE swaps the two names in one step, so the upgrade finds either the real
        // folder or the link at that path, never a gap. The first swap is checked, to be sure that
        // nobody has the right to do it.
        std::jthread mallory([&](const std::stop_token& stop) {
            // This changes the user for file access of the calling thread alone, so the upgrades
            // started from the main thread still run as root.
            setfsuid(kNobody);
            EXPECT_EQ(renameat2(AT_FDCWD, exchanged.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE), 0);
            while (!stop.stop_requested())
                renameat2(AT_FDCWD, exchanged.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
        });
        // An upgrade may well fail while its folders are being exchanged, so the result is
        // dropped. What counts is the state of root's folder afterwards.
        for (int count = 0; count < kUpgrades; ++count)
            (void)!system(upgrade.c_str());
        mallory.request_stop();
        // The swapping has to be over before anything is checked or removed, or the names would
        // still change their meaning.
        mallory.join();
        EXPECT_EQ(std::filesystem::status(rootsown).permissions(), mode) << folder;
        EXPECT_TRUE(std::filesystem::is_empty(rootsown)) << folder;
        // Depending on the number of swaps, the link may lie under either name. remove_all deletes
        // a link itself and not what it points to, so root's folder survives for the next round.
        for (const std::string& each : {link, m_installation.Var("/common")})
            std::filesystem::remove_all(each);
        // Undisturbed, the upgrade has to succeed, and it brings back the folders that the next
        // round exchanges.
        ASSERT_EQ(system(upgrade.c_str()), 0);
    }
}

}  // namespace
