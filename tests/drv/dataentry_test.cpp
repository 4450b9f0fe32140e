// Tools that read what is kept of a scanner, alone and beside a session.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <future>
#include <string>
#include <thread>

#include "drv/drv_driverentry.h"
#include "tests/support/common/installation.h"
#include "tests/support/driver/frontend.h"

namespace {

// Tasks are put to DataEntry as XML text and judged by the status, elements and files that come
// back: alone after another process has scanned, on behalf of a named user, and beside a session
// in the same process. DataSend wraps a command into a task, and DataStatus keeps only the status
// of the reply. The interface that DataEntry opens stays open from one call to the next, so the
// order of calls matters, and each test that opens it closes it at its end. The tests also change
// the installation's files between calls, so later answers depend on earlier steps.
constexpr uid_t kDataNobody = 65534;
// Goes as it stands among the arguments of a get. The same number names the scanner's folder under
// data, where the first test puts a file of its own.
constexpr char kDataScanner[] = "<serialnumber>12345678</serialnumber>";

// Nothing is escaped, which lets a case break out of its command: "get" with "</get><get>" becomes
// "<get></get><get></get>", two commands in one task.
std::string DataSend(const std::string& command, const std::string& arguments = "")
{
    return DataEntry(
        ("<task id='00000000000000000009' reply='0'><" + command + ">" + arguments + "</" + command + "></task>").c_str());
}

std::string DataStatus(const std::string& command, const std::string& arguments = "")
{
    return OsTestFrontEnd::Element(DataSend(command, arguments), "status");
}

TEST(DataEntry, WorksAloneAfterAnotherProcessHasScanned)
{
    const OsTestInstallation installation;
    installation.AddModel();
    // The scan runs in a process of its own, so this one has opened nothing before DataEntry is
    // first called and can answer only from what was left on disk.
    const std::string scan = "'" SUITE_BUILD_DIR "/scanpages' " + installation.Opt("/zor_pilvo/lib/driver.so --out ") +
                             installation.Var("/scans");
    ASSERT_EQ(system((scan + " >/dev/null").c_str()), 0);
    const std::string scanner = kDataScanner;
    // Three commands in one task are refused as a whole. The get that follows fails too, and the
    // next interfaceopen succeeds, so the first of the three has not taken effect.
    EXPECT_EQ(DataStatus("interfaceopen", "</interfaceopen><get/><interfaceopen>"), "fail");
    EXPECT_EQ(DataStatus("get", "<id>device</id>" + scanner), "fail");
    // This is one command, though its comment and its CDATA hold what look like closing tags.
    // Counting tags by searching the text would take it for several.
    ASSERT_EQ(DataStatus("interfaceopen", "<a/><!-- </b><c> --><d><![CDATA[</d></interfaceopen><e>]]></d>"), "success");

    // The reply names a file rather than holding the history, so callers read that file
    // themselves. An empty since asks for everything.
    const auto history = [&](const std::string& since) {
        return OsTestFrontEnd::Element(DataSend("get", "<id>scanhistory</id>" + scanner + since), "filename");
    };
    EXPECT_NE(OsTestInstallation::Read(history("")).find("<images>6</images>"), std::string::npos);
    // The time is written as year, month, day, hour, minute, second and milliseconds, here the
    // start of 2999. Nothing is that late, yet a file with an empty list has to come, not an
    // error.
    const std::string file = history("<since>29990101000000000</since>");
    EXPECT_EQ(OsTestInstallation::Read(file), "<scanhistory>\n</scanhistory>\n");
    OsTestInstallation::Write(installation.Var("/zor_pilvo/data/12345678/accumulators.xml"),
                              "<accumulators><paperjams>2</paperjams></accumulators>");
    for (const std::string id : {"device", "accumulators"})
        EXPECT_NE(OsTestFrontEnd::Element(DataSend("get", "<id>" + id + "</id>" + scanner), id), "") << id;

    const std::string package = "<id>profilelist</id><filename>" + installation.Var("/package") + "</filename>";
    // The element a is never closed, so this can't be parsed. Writing it comes first because
    // create_directory makes no parent folders, and the next line needs data/broken. A folder in
    // the place of scanhistory.xml can't be read as a file.
    OsTestInstallation::Write(installation.Var("/zor_pilvo/data/broken/device.xml"), "<device><a></device>");
    std::filesystem::create_directory(installation.Var("/zor_pilvo/data/broken/scanhistory.xml"));
    // The cases run in this order on one open interface. The import needs the package that the
    // export before it wrote, and the refused double interfaceclose must leave the interface open
    // for the rest. 20260229 is refused because 2026 is no leap year, and 20260228240000000
    // because hours end at 23.
    const struct {
        const char* command;
        std::string arguments;
        const char* expected;
    } cases[] = {
        {"interfaceopen", "", "invalidstate"},
        {"scanbegin", "", "badcmd"},
        {"get", "</get><get>", "fail"},
        {"interfaceclose", "</interfaceclose><interfaceclose>", "fail"},
        {"get", "<id>online</id>" + scanner, "notavailable"},
        {"get", "<id>device</id><serialnumber>unknown</serialnumber>", "notavailable"},
        {"get", "<id>device</id><serialnumber>broken</serialnumber>", "fail"},
        {"get", "<id>scanhistory</id><serialnumber>broken</serialnumber>", "fail"},
        {"get", "<id>device</id><serialnumber>../x</serialnumber>", "badvalue"},
        {"get", "<id>device</id><devicetype>flatbed</devicetype>" + scanner, "notavailable"},
        {"get", "<id>device</id><devicetype>drum</devicetype>" + scanner, "badvalue"},
        {"get", "<id>scanhistory</id><since>2026</since>" + scanner, "badvalue"},
        {"get", "<id>scanhistory</id><since>20260229000000000</since>" + scanner, "badvalue"},
        {"get", "<id>scanhistory</id><since>20260228240000000</since>" + scanner, "badvalue"},
        {"export", package + "<username>../x</username>", "badvalue"},
        {"export", package + "<username>nobodyatall</username>", "fail"},
        {"export", package, "success"},
        {"import", package, "success"},
        {"export", "<id>qvlog</id><filename>" + installation.Var("/a.qvlog.zip") + "</filename>", "success"},
    };
    for (const auto& one : cases)
        EXPECT_EQ(DataStatus(one.command, one.arguments), one.expected) << one.command << one.arguments;
    // Asking after a scanner that isn't known must not leave a folder for it behind.
    EXPECT_FALSE(std::filesystem::exists(installation.Var("/zor_pilvo/data/unknown")));
    EXPECT_TRUE(std::filesystem::exists(installation.Var("/a.qvlog.zip")));

    // A session that comes later has the process's one database.
    EXPECT_EQ(OsTestFrontEnd::Status("interfaceopen"), "success");
    // The same import succeeded in the table above; what has changed is that the front end has
    // opened the interface.
    EXPECT_EQ(DataStatus("import", package), "busy");
    EXPECT_EQ(OsTestFrontEnd::Status("sessionbegin"), "success");
    // DataEntry closes while the session goes on. The setting made after it shows that the session
    // still has what it needs, and the history file from above is gone by then.
    EXPECT_EQ(DataStatus("interfaceclose"), "success");
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_EQ(OsTestFrontEnd::Set("imageformat", "gray_8"), "success");
    EXPECT_EQ(OsTestFrontEnd::Status("interfaceclose"), "success");
}

TEST(DataEntry, TransfersANamedUsersProfilesButFollowsNoLinkOfHis)
{
    // Giving files to another user takes root's rights.
    if (geteuid() != 0)
        GTEST_SKIP() << "needs to act as a second user";
    const OsTestLastResort last;
    const OsTestInstallation installation;
    installation.AddModel();
    const std::filesystem::path model = installation.Var("/zor_pilvo");
    const std::string profiles = model / "profiles";  // every user's programs have them there
    // The folder is called profiles on purpose: once the model's folder is a link to /home/me,
    // model/profiles leads here.
    const std::string secret = installation.Opt("/home/me/profiles/secret");
    OsTestInstallation::Write(secret, "secret");
    const std::string package =
        "<id>profilelist</id><username>nobody</username><filename>" + installation.Var("/package") + "</filename>";
    ASSERT_EQ(DataStatus("interfaceopen"), "success");
    OsTestInstallation::Write(profiles + "/a.png", "picture");
    EXPECT_EQ(DataStatus("export", package), "success");
    // With the folder gone, the import has to make both it and the picture anew, so the owners
    // checked below are those the import gave.
    std::filesystem::remove_all(profiles);
    EXPECT_EQ(DataStatus("import", package), "success");
    EXPECT_EQ(OsTestInstallation::Read(profiles + "/a.png"), "picture");

    for (const std::string& made : {profiles, profiles + "/a.png"}) {
        // Zeroed, so that a failed stat leaves root's id, which isn't the expected one, and the
        // check fails.
        struct stat status{};
        stat(made.c_str(), &status);
        EXPECT_EQ(status.st_uid, kDataNobody) << made;
    }

    // While the import waits for its turn, he puts a link in the place of the model's folder.
    const std::string away = installation.Var("/away");
    const std::string link = installation.Var("/link");
    // The lock belongs to the opened folder and not to its name, so it holds through the renames
    // below until turn is closed.
    const int turn = open(model.c_str(), O_RDONLY);
    flock(turn, LOCK_EX);
    auto import = std::async(std::launch::async, [&] { return DataStatus("import", package); });
    EXPECT_EQ(import.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
    std::filesystem::rename(model, away);
    std::filesystem::create_symlink(installation.Opt("/home/me"), link);
    // lchown changes the link itself, where chown would follow it to /home/me. The link is
    // finished under another name and then renamed, so it appears in the model's place complete.
    EXPECT_EQ(lchown(link.c_str(), kDataNobody, kDataNobody), 0);
    std::filesystem::rename(link, model);
    close(turn);
    EXPECT_EQ(import.get(), "fail");
    EXPECT_TRUE(std::filesystem::exists(secret));

    // Now the link sits one level deeper, as the profiles folder itself. The real folder has to go
    // first, since a link can't be renamed over a folder.
    std::filesystem::rename(model, link);
    std::filesystem::rename(away, model);
    std::filesystem::remove_all(profiles);
    std::filesystem::rename(link, profiles);
    EXPECT_EQ(DataStatus("export", package), "fail");
    EXPECT_EQ(DataStatus("interfaceclose"), "success");
}

TEST(DataEntry, AnswersBesideASession)
{
    OsTestFrontEnd application;
    application.Open("sheet\npause 600000\n");
    ASSERT_EQ(DataStatus("interfaceopen"), "success");
    const std::string package = "<id>profilelist</id><filename>" + application.installation.Var("/package") + "</filename>";
    // The package is made before the profile Later exists. Importing it puts the old list back, so
    // Later can no longer be chosen.
    ASSERT_EQ(DataStatus("export", package), "success");
    ASSERT_EQ(application.Status("create", "<id>profile</id><text>Later</text>"), "success");
    EXPECT_EQ(DataStatus("import", package), "success");
    EXPECT_EQ(application.Set("profile", "Later"), "fail");

    ASSERT_EQ(application.Status("scanbegin"), "success");
    // Counted in the scanning thread and read in this one, hence atomic. From here to the join
    // only EXPECT is used: an ASSERT would return with the thread still running, and its
    // destructor would end the program.
    std::atomic<int> images = 0;
    std::thread scan([&] { application.TakeAll([&](const std::string&) { ++images; }); });
    while (images < 2)
        std::this_thread::yield();
    for (int question = 0; question < 20; ++question)  // while getoutput waits for the next sheet
        EXPECT_EQ(DataStatus("get", std::string("<id>device</id>") + kDataScanner), "success");
    // Asked for before the join, because the thread returns only when TakeAll has come to the end
    // of the scan.
    EXPECT_EQ(application.Status("scanrequeststop"), "success");
    scan.join();

    // The other way round from the first test: here the session closes first, and DataEntry must
    // still be able to export.
    EXPECT_EQ(application.Status("interfaceclose"), "success");
    EXPECT_EQ(DataStatus("export", package), "success");
    EXPECT_EQ(DataStatus("interfaceclose"), "success");
}

}  // namespace
