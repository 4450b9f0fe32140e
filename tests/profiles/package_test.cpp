// All profiles in one file, as a front end exports and imports them.

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <random>
#include <regex>
#include <string>

#include "tests/support/common/process.h"
#include "tests/support/common/smalldisk.h"
#include "tests/support/driver/frontend.h"

namespace {

namespace fs = std::filesystem;

// Belongs to the computer and not to the user: an export leaves it out and an import keeps the one
// that is there. Its picture is named with a path that leads out of its folder, yet the list shows
// it below graphics.
const std::string kPackageReadonly =
    "<profile><header><id>Fixed</id><readonly>true</readonly><graphicfilename>../fixed.png</graphicfilename></header>"
    "<database></database></profile>";

// The least that counts as a profile: a name, and a database without a setting.
const std::string kPackagePlain = "<profile>\n<header><id>Plain</id></header><database></database></profile>";

// Every entry below a folder, with its bytes.
std::map<std::string, std::string> PackageTree(const std::string& folder)
{
    // The keys are paths relative to the folder, so trees in different places can be compared.
    // Folders are entries too, with "/" for their bytes, so that an empty folder left behind is
    // noticed.
    std::map<std::string, std::string> tree;
    for (const auto& entry : fs::recursive_directory_iterator(folder))
        if (!entry.path().string().substr(folder.size()).starts_with("/test"))  // the logs
            tree[entry.path().string().substr(folder.size())] =
                entry.is_regular_file() ? OsTestInstallation::Read(entry.path()) : "/";
    return tree;
}

class PackageFrontEnd : public OsTestFrontEnd {
public:
    // Expects a slash at the start of the file, as nothing is put between the two parts.
    std::string Folder(const std::string& file = "") const { return installation.Var("/zor_pilvo/profiles" + file); }
    static std::string Transfer(const char* command, const std::string& file)
    {
        // Gives back the status word alone, so that the tests can tell a refusal from a failure.
        return Status(command, "<id>profilelist</id><filename>" + file + "</filename>");
    }
    static std::string Create(const std::string& name, const std::string& more = "")
    {
        return Status("create", "<id>profile</id><text>" + name + "</text>" + more);
    }
    static bool Python(const std::string& arguments)
    {
        // The text passes through a shell, so callers have to quote whatever contains spaces or
        // brackets.
        return system(("python3 '" SUITE_SOURCE_DIR "/tests/profiles/package.py' " + arguments).c_str()) == 0;
    }
};

// Has the front end as a second base, so each test gets an installation and a program of its own
// and can call its methods directly.
class Packages : public testing::Test, protected PackageFrontEnd {
protected:
    // Base classes are constructed before members, so the installation already exists here.
    const std::string m_package = installation.Opt("/package");
};

TEST(Package, TakesProfilesToAnotherComputer)
{
    const OsTestInstallation between;
    const std::string package = between.Var("/package");
    // The length is given because the zero bytes would otherwise end the text: 8 bytes of
    // signature, 4 of length, 4 of type, and 4 each for width and height make 24. The tag behind
    // them is the one with which a package opens its own list, and must not be mistaken for it.
    const std::string stamp = std::string("\x89PNG\r\n\x1A\n\0\0\0\rIHDR\0\0\0\1\0\0\0\1", 24) + "<packagelist>";
    OsTestInstallation::Write(between.Var("/seal.png"), stamp);
    OsTestInstallation::Write(between.Var("/mine.png"), "picture");

    OsTestProcess first([&] {
        PackageFrontEnd application;
        OsTestInstallation::Write(application.Folder("/fixed.profile"), kPackageReadonly);
        // An empty file has to arrive as well, although it has no bytes to carry.
        OsTestInstallation::Write(application.Folder("/sounds/empty.wav"));
        application.Open();
        ASSERT_EQ(application.Set("imageformat", "gray_8"), "success");
        EXPECT_EQ(application.Transfer("export", package), "notavailable") << "unsaved changes";
        // A refused export must not even leave an empty file.
        EXPECT_FALSE(fs::exists(package));
        ASSERT_EQ(application.Create("A", "<filename>" + between.Var("/mine.png") + "</filename>"), "success");
        ASSERT_EQ(application.Status("stampgraphicadd",
                                     "<stampgraphicfilename>" + between.Var("/seal.png") + "</stampgraphicfilename>"),
                  "success");
        ASSERT_EQ(application.Set("stampgraphic", "on"), "success");
        ASSERT_EQ(application.Set("stampgraphicfilename", application.Folder("/stamps/seal.png")), "success");
        ASSERT_EQ(application.Create("B"), "success");
        // The name looks like the mark of a read-only profile. Whoever searched the text instead
        // of reading the document would leave it out of the export.
        ASSERT_EQ(application.Create("<![CDATA[<readonly>true</readonly>]]>"), "success");
        // Taken before the rubbish below is added, so it holds just what the package should
        // contain.
        auto expected = PackageTree(application.Folder());
        expected.erase("/fixed.profile");
        fs::create_symlink(between.Var("/mine.png"), application.Folder("/link"));
        // Points to its own folder; following it would never end.
        fs::create_symlink(".", application.Folder("/circle"));
        // Neither this file nor the damaged and the empty profile may get into the package or make
        // the export fail.
        OsTestInstallation::Write(application.Folder("/savingAb12Cd"), "a program is saving");
        OsTestInstallation::Write(application.Folder("/damaged.profile"), "<profile>\n<header><id>Col");
        OsTestInstallation::Write(application.Folder("/empty.profile"));

        ASSERT_EQ(application.Transfer("export", package), "success");
        // Unpacked by the script and not by the driver, so that a mistake made alike in writing
        // and reading would show.
        ASSERT_TRUE(application.Python("unpack " + package + " " + between.Var("/unpacked")));
        EXPECT_EQ(PackageTree(between.Var("/unpacked")), expected);
    });
    OsTestProcess second([&] {
        PackageFrontEnd application;
        OsTestInstallation::Write(application.Folder("/fixed.profile"), kPackageReadonly);
        // Isn't in the package. It has to survive because the read-only profile, which stays, uses
        // it.
        OsTestInstallation::Write(application.Folder("/graphics/fixed.png"), "kept");
        application.Open();
        ASSERT_EQ(application.Create("Replaced"), "success");
        ASSERT_EQ(application.Transfer("import", package), "success");

        const std::string list = application.Send("get", "<id>profilelist</id>");
        for (const char* const text :
             {"[A]", "[B]", "[<readonly>true</readonly>]", "[Fixed]", "graphics/mine.png", "graphics/fixed.png"})
            EXPECT_NE(list.find(text), list.npos) << text << list;
        // An import replaces the user's profiles and doesn't add to them.
        EXPECT_EQ(list.find("Replaced"), list.npos);
        EXPECT_EQ(application.Current("imageformat"), "rgb_24");
        EXPECT_NE(application.Send("get", "<id>stampgraphicfilename</id>").find("seal.png"), list.npos);
        EXPECT_EQ(application.Set("profile", "A"), "success");
        EXPECT_EQ(application.Current("imageformat"), "gray_8");
        EXPECT_EQ(application.Set("profile", "B"), "success");
        // Profile B was saved with a path on the first computer. Here it has to lead to this
        // installation's own folder.
        EXPECT_EQ(application.Current("stampgraphicfilename"), application.Folder("/stamps/seal.png"));
    });
    for (OsTestProcess* const computer : {&first, &second}) {
        computer->Go();
        // The second computer needs the finished package, so the test stops here if the first one
        // failed.
        ASSERT_EQ(computer->Wait(), 0);
    }
}

TEST_F(Packages, BadOnesChangeNothing)
{
    Open();
    ASSERT_EQ(Create("A"), "success");
    // Covers the whole folder of the model and not only the profiles, so that leftovers beside
    // them count as a change too.
    const auto before = PackageTree(installation.Var("/zor_pilvo"));
    // Packs one good profile and a second entry whose path and offset can be falsified. Each call
    // overwrites the package, and the caller keeps the bytes.
    const auto pack = [&](const std::string& path, const std::string& offset = "") {
        EXPECT_TRUE(Python("pack " + m_package + " good.profile '" + kPackagePlain + "' '' '" + path + "' content '" +
                           offset + "'"));
        return OsTestInstallation::Read(m_package);
    };
    // There is no package yet. A file that can't be found is a bad value; one that can't be used
    // is a failure.
    EXPECT_EQ(Transfer("import", m_package), "badvalue");
    const std::string good = pack("x");
    // Among these are packages cut short, without a list or with a broken one, offsets beyond the
    // end, and paths that leave the folder or are too long for a file name. 4294967293 is 2 to the
    // power of 32 minus 3, and would pass for -3 in a sum of 32 bits.
    const std::string bad[] = {"<packagelist></packagelist",
                               good.substr(0, good.size() - 40),
                               std::string(100, 'x'),
                               good.substr(0, 30) + "<packagelist><a></b></packagelist>",
                               pack("x", std::to_string(good.size() + 10)),
                               pack("x", "4294967293"),
                               pack("x", "-3"),
                               pack(""),
                               pack("../x"),
                               pack("a/../../x"),
                               pack("..\\x"),
                               pack(std::string(600, 'p')),
                               pack("damaged.profile"),
                               "#" + good.substr(1),
                               std::regex_replace(good, std::regex("\n"), "\r\n"),
                               "<?xml version='1.0'?>\n<mylist><packagelist></packagelist></mylist>"};
    for (const std::string& bytes : bad) {
        OsTestInstallation::Write(m_package, bytes);
        EXPECT_EQ(Transfer("import", m_package), "fail") << bytes;
        EXPECT_EQ(PackageTree(installation.Var("/zor_pilvo")), before) << bytes;
    }
    // The same package unchanged is accepted, so the failures above came from the changes alone.
    OsTestInstallation::Write(m_package, good);
    EXPECT_EQ(Transfer("import", m_package), "success");
}

// Either all of its profiles can be chosen, or nothing has changed.
TEST_F(Packages, DamageOnTheWayIsNoticed)
{
    Open();
    for (const char* const name : {"A", "B", "C"}) {
        // Gives A, B and C the contrasts 0, 1 and 2, so that their settings differ.
        ASSERT_EQ(Set("contrast", std::to_string(name[0] - 'A')), "success");
        ASSERT_EQ(Create(name), "success");
    }
    OsTestInstallation::Write(Folder("/a.png"), "picture");
    ASSERT_EQ(Transfer("export", m_package), "success");
    const std::string good = OsTestInstallation::Read(m_package);
    auto before = PackageTree(Folder());
    // The fixed seed makes the same 200 damages in every run, so a failing round can be repeated.
    std::mt19937 random(1);
    int taken = 0;
    for (int round = 0; round < 200; ++round) {
        std::string bad = good;
        const size_t at = random() % bad.size();
        const size_t length = 1 + random() % 4;
        // Bytes are lost, doubled or changed, or the file is treated as text on its way: line ends
        // become two characters in odd rounds, tabs become four spaces in even ones.
        switch (random() % 4) {
        case 0: bad.erase(at, length); break;
        case 1: bad.insert(at, bad.substr(at, length)); break;
        case 2: bad[at] = static_cast<char>(random()); break;
        case 3: bad = std::regex_replace(bad, std::regex(round % 2 ? "\n" : "\t"), round % 2 ? "\r\n" : "    "); break;
        }
        OsTestInstallation::Write(m_package, bad);
        const std::string status = Transfer("import", m_package);
        const auto now = PackageTree(Folder());
        if (status != "success") {
            EXPECT_EQ(status, "fail");
            ASSERT_EQ(now, before) << round;
            continue;
        }
        ++taken;
        // An accepted package may differ from the last in a byte that doesn't matter. The next
        // refusal has to leave this state and not the first one.
        before = now;
        const std::string list = Send("get", "<id>profilelist</id>");
        int chosen = 0;
        for (size_t item = list.find("<value>"); item != list.npos; item = list.find("<value>", item + 1), ++chosen)
            ASSERT_EQ(Set("profile", "<![CDATA[" + Element(list.substr(item), "value") + "]]>"), "success") << round << list;
        // A, B and C together with Black and white, Color, Default and Grayscale.
        ASSERT_EQ(chosen, 7) << round << list;  // with those that come with the model
    }
    // Some damage does no harm, for example a byte replaced by itself. If none were accepted, the
    // checks above would never have run; if many were, damage would be passing unnoticed.
    EXPECT_GT(taken, 0);
    EXPECT_LT(taken, 60);
}

// Copies that somebody keeps, and what is no use to anybody
TEST_F(Packages, AreTakenWithWhateverLiesBesideTheProfiles)
{
    Open();
    ASSERT_EQ(Create("A"), "success");
    // The user has saved only A, so the one file with this ending is its profile, named after its
    // id.
    const fs::path profile =
        std::ranges::find_if(fs::directory_iterator(Folder()), fs::directory_iterator(), [](const auto& file) {
            return file.path().extension() == ".profile";
        })->path();
    const std::string id = profile.stem();
    std::vector<std::string> copies = {"/" + id + ".bak", "/" + id + ".txt", "/" + id + " (Kopie)", "/" + id + ".profile~"};
    for (const std::string& copy : copies)
        fs::copy_file(profile, Folder(copy));
    OsTestInstallation::Write(Folder("/profile.share"));
    // One gigabyte in length but hardly any on disk. It must not make the export fail, and it is
    // missing after the import.
    fs::resize_file(Folder("/profile.share"), 1 << 30);
    ASSERT_EQ(Transfer("export", m_package), "success");

    // An administrator keeps the profiles elsewhere.
    const std::string elsewhere = installation.Opt("/elsewhere/profiles");
    fs::create_directories(elsewhere);
    fs::remove_all(Folder());
    // The import has to work on the folder behind the link. Replacing the link itself would undo
    // what the administrator has set up.
    fs::create_directory_symlink(elsewhere, installation.Var("/zor_pilvo/profiles"));
    ASSERT_EQ(Transfer("import", m_package), "success");
    EXPECT_TRUE(fs::is_symlink(installation.Var("/zor_pilvo/profiles")));
    EXPECT_FALSE(fs::exists(elsewhere + "/profile.share"));
    // Added only now: the first loop would have tried to copy the profile onto itself.
    copies.push_back("/" + id + ".profile");
    for (const std::string& copy : copies)
        EXPECT_TRUE(fs::exists(elsewhere + copy)) << copy;

    // A former version packed empty profiles, too.
    ASSERT_TRUE(Python("pack " + m_package + " empty.profile '' '' plain.profile '" + kPackagePlain + "' ''"));
    EXPECT_EQ(Transfer("import", m_package), "success");
    // The empty profile is passed over without failing the import, and the good one beside it
    // arrives.
    EXPECT_FALSE(fs::exists(Folder("/empty.profile")));
    EXPECT_EQ(Set("profile", "Plain"), "success");
}

// Any user could move such a file to where it counts, as one that the importing user wrote.
TEST_F(Packages, BringNoFileThatNamesPrograms)
{
    Open();
    // The picture is there to show that the import leaves out single files and not the whole
    // package.
    ASSERT_TRUE(Python("pack " + m_package + " a.buttons '<ocpbuttons/>' '' a.events text '' a.png picture ''"));
    ASSERT_EQ(Transfer("import", m_package), "success");
    EXPECT_FALSE(fs::exists(Folder("/a.buttons")) || fs::exists(Folder("/a.events")));
    EXPECT_TRUE(fs::exists(Folder("/a.png")));
}

TEST_F(Packages, ExportIsWholeOrFails)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs to act as a second user";
    Open();
    const std::string package = installation.Var("/out/package");
    OsTestInstallation::Write(Folder("/closed/a.png"), "picture");
    OsTestInstallation::Write(package);
    // The second user has to be able to replace the package, so that the failure below can only
    // come from reading the profiles.
    fs::permissions(installation.Var("/out"), fs::perms::all);
    const auto asother = [&] {
        // Changes only the identity with which files are accessed, and takes root's right to pass
        // over permissions with it. It is set back before anything else happens.
        setfsuid(65534);
        const std::string status = Transfer("export", package);
        setfsuid(0);
        return status;
    };
    EXPECT_EQ(asother(), "success");
    fs::permissions(Folder("/closed"), fs::perms::owner_all);
    // The second user can no longer read the folder. A package without the picture would look
    // complete, so the export has to fail.
    EXPECT_EQ(asother(), "fail");

    // Each part has 250 characters, within the 255 that Linux allows for a name, so the file can
    // be created. The whole path has 502.
    const std::string deep = "/" + std::string(250, 'd');
    for (const std::string& name : {std::string("/<packagelist>.png"), std::string("/a\\b.png"), deep + deep}) {
        // Each name by itself makes the export fail, so the file is removed again before the next
        // one.
        OsTestInstallation::Write(Folder(name), "no import would bring it back");
        EXPECT_EQ(Transfer("export", package), "fail") << name;
        fs::remove(Folder(name));
    }
}

TEST(Package, ImportsAtTheSameTimeTakeTurns)
{
    const OsTestInstallation between;
    const std::string folder = between.Opt("/shared/profiles");
    fs::create_directories(folder);
    std::string files;
    for (int file = 0; file < 20; ++file)
        files += " " + std::to_string(file) + ".png picture ''";
    ASSERT_TRUE(PackageFrontEnd::Python("pack " + between.Opt("/package") + files));
    // Both processes run this on the same folder, ten times each, so that their imports overlap
    // again and again.
    const auto import = [&] {
        PackageFrontEnd application;
        application.Open("", "<profilesdir>" + folder + "</profilesdir>");
        for (int round = 0; round < 10; ++round)
            ASSERT_EQ(application.Transfer("import", between.Opt("/package")), "success");
    };
    OsTestProcess first(import), second(import);
    first.Go();
    // Started before the first is waited for; otherwise they would run one after the other.
    second.Go();
    EXPECT_EQ(first.Wait(), 0);
    EXPECT_EQ(second.Wait(), 0);
    for (int file = 0; file < 20; ++file)
        EXPECT_EQ(OsTestInstallation::Read(folder + "/" + std::to_string(file) + ".png"), "picture");
}

TEST_F(Packages, ExportReplacesOnlyRegularFiles)
{
    Open();
    const std::string pipe = installation.Opt("/pipe.qvlog.zip");
    // Opening a pipe to write waits for a reader, and there is none here. The export has to look
    // at the kind of file first. The ending suits both exports that are tried.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    fs::create_symlink(pipe, installation.Opt("/link.qvlog.zip"));
    for (const std::string& target : {pipe, installation.Opt("/link.qvlog.zip")}) {
        for (const char* const id : {"profilelist", "qvlog"})
            EXPECT_EQ(Status("export", std::string("<id>") + id + "</id><filename>" + target + "</filename>"), "fail") << id;
        // Follows the link, so in both rounds it shows that the pipe itself is still there.
        EXPECT_TRUE(fs::is_fifo(target)) << target;
    }
}

TEST(Package, IsRefusedWhereAnAdministratorSaysSo)
{
    for (const auto& [config, command] : {std::pair{"16", "export"}, {"8", "import"}, {"64", "import"}}) {
        // A process for each value, because the setting has to be in place before the program
        // opens.
        OsTestProcess process([&] {
            PackageFrontEnd application;
            const std::string package = application.installation.Opt("/package");
            OsTestInstallation::Write(package, "former");
            OsTestInstallation::Write(application.installation.Opt("/common/const/zor_pilvo_const.ini"),
                                      std::string("[driver.dsidentity]\nForceProfileConfig=") + config);
            application.Open();
            EXPECT_EQ(application.Transfer(command, package), "notavailable");
            // Compares two truths: creating a profile is refused with 8 and only with 8, while the
            // other values leave it possible.
            EXPECT_EQ(application.Status("create", "<id>profile</id>") == "notavailable", std::string(config) == "8");
            // Was there before, so a refused export must not have touched it either.
            EXPECT_EQ(OsTestInstallation::Read(package), "former");
        });
        process.Go();
        ASSERT_EQ(process.Wait(), 0) << config;
    }
}

TEST_F(Packages, FullDiskLeavesWhatWasThere)
{
    const std::string small = installation.Opt("/small");
    fs::create_directories(small);
    const OsTestSmallDisk disk(small);
    if (!disk)
        GTEST_SKIP() << "needs the right to mount a file system";
    // Read-only, so an import has to carry it and its picture of 16000 bytes over to the new
    // state, and needs room for both.
    OsTestInstallation::Write(small + "/profiles/fixed.profile", kPackageReadonly);
    OsTestInstallation::Write(small + "/profiles/graphics/fixed.png", std::string(16000, 'p'));
    OsTestInstallation::Write(small + "/package", "former");
    ASSERT_TRUE(Python("pack " + m_package + " x " + std::string(8000, 'x') + " ''"));
    Open("", "<profilesdir>" + small + "/profiles/</profilesdir>");

    // Room for less than the package; then for it, but not for the read-only profile's picture.
    for (const size_t room : {4096, 16384}) {
        // The old filler goes first, as the space is measured anew. In the first round there is
        // none, which does no harm.
        fs::remove(small + "/filler");
        OsTestInstallation::Write(small + "/filler", std::string(fs::space(small).available - room, 'f'));
        const auto before = PackageTree(small);
        EXPECT_EQ(Transfer("import", m_package), "fail");
        EXPECT_EQ(Transfer("export", small + "/package"), "fail");
        // Includes the former package, so a failed export must not have shortened or replaced it.
        EXPECT_EQ(PackageTree(small), before);
    }
    // With room enough the same calls succeed, so space was the only reason for the failures.
    fs::remove(small + "/filler");
    EXPECT_EQ(Transfer("import", m_package), "success");
    EXPECT_EQ(fs::file_size(small + "/profiles/graphics/fixed.png"), 16000U);
    EXPECT_EQ(Transfer("export", small + "/package"), "success");
}

}  // namespace
