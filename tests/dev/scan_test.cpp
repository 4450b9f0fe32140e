// Scans with the simulated scanner, as a front end sees them, and what its module was told meanwhile.

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/files/os_coszip.h"
#include "tests/support/common/smalldisk.h"
#include "tests/support/driver/frontend.h"

namespace {

// Plays scans from the front end's side and checks which images arrive, in which order, and how a
// scan ends. A script tells the simulated scanner what its paper is like, one line for a sheet, a
// run of sheets or another event. RunScan takes such a script through one whole scan and returns a
// line such as "front1 rear1 endofoutput", where the number is that of the sheet. Tests that must
// act in the middle of a scan go step by step instead: SetScript, scanbegin, Next or TakeAll, then
// scanend. The module's log and tasks show what the driver asked of the scanner meanwhile.
class Scan : public testing::Test, protected OsTestFrontEnd {};

TEST_F(Scan, ChangesTheKindOfImageOnBothSides)
{
    Open();
    const auto enable = [](const std::string& camera, const char* on) {
        EXPECT_EQ(Status("set", "<windowtag>" + camera + "_00</windowtag><id>windowenabled</id><value>" + on + "</value>"),
                  "success");
    };
    for (const bool bitonal : {true, false}) {
        // The new kind is switched on before the other goes off, so the front has a window enabled
        // at each moment. Just front windows are named here, yet a rear image is expected too.
        enable(bitonal ? "frontbitonal" : "frontcolor", "true");
        enable(bitonal ? "frontcolor" : "frontbitonal", "false");
        EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput") << bitonal;
    }
}

TEST_F(Scan, FeedsOnByItselfWhenAskedTo)
{
    setenv("ZOR_FORCEAUTOSCAN", "1", 1);
    Open();
    EXPECT_EQ(RunScan("sheets 4\n"), "front1 rear1 front2 rear2 front3 rear3 front4 rear4 endofoutput");
    // The "<" after the number keeps 6 from matching 60 as well.
    EXPECT_NE(module.Log().find("<imagebuffercount>6<"), std::string::npos);
    // Four sheets with two sides each make eight images that the module is told about.
    EXPECT_EQ(ImageEnds().size(), 8u);
}

TEST_F(Scan, HasOnlyTwoLargeImagesOnTheirWay)
{
    setenv("ZOR_FORCEAUTOSCAN", "1", 1);  // else there are never more
    Open("inquiry everything\nmodel Demo 1015\n");
    // The same sheet is scanned at both resolutions: six buffers are asked for at 300 dpi and two
    // at 600 dpi.
    for (const auto& [resolution, images] : {std::pair{"300_dpi", "6"}, {"600_dpi", "2"}}) {
        ASSERT_EQ(Set("imageresolutionx", resolution), "success");
        EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
        EXPECT_NE(module.Log().find(std::string("<imagebuffercount>") + images + "<"), std::string::npos) << resolution;
    }
}

TEST_F(Scan, KeepsBlankPagesToItself)
{
    Open("inquiry everything\n");
    ASSERT_EQ(Set("blankimagemode", "content"), "success");
    ASSERT_EQ(Set("blankimagecontent", "5"), "success");
    // With the limit at 5, a sheet of content 5 counts as blank and one of 6 does not. The dropped
    // sheet keeps its number, so the first image delivered is front2.
    EXPECT_EQ(RunScan("sheet blankimagecontent=5\nsheet blankimagecontent=6\nsheet\n"),
              "front2 rear2 front3 rear3 endofoutput");
    // Three sheets make six image ends though four images were delivered: the module must hear of
    // the blank ones too.
    EXPECT_EQ(ImageEnds().size(), 6u);

    // The scanner holds a sheet until it hears where to put it.
    EXPECT_EQ(RunScan("sheet blankimagecontent=5 paperdestination=parked\nsheet\n"), "front2 rear2 endofoutput");
    // The first sheet was dropped as blank, but the module still has to be told its destination.
    EXPECT_NE(module.Log().find("<sortapppaperdestination>"), std::string::npos);
}

// Some scanners learn that an image was the last of its sheet only when the sheet has left.
TEST_F(Scan, MarksTheLastImageOfEachSheet)
{
    Open("inquiry everything\nsheet endofsheet=false\nsheet endofsheet=false\npaperjam\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    std::string seen;
    // The step after each pass also runs on continue, so endofsheet and the final paperjam are
    // written down as well. Paperjam then fails the condition and ends the loop.
    for (std::string status; status.empty() || status == "success" || status == "endofsheet"; seen += status + " ") {
        const std::string reply = Next();
        status = Element(reply, "status");
        if (status != "success")
            continue;
        // The script says endofsheet=false for both sides, so the true that is expected on the
        // rear image must come from the driver.
        seen += Element(reply, "cameratype") + "=" + Element(reply, "endofsheet") + " ";
        EndImage(reply);
    }
    EXPECT_EQ(seen,
              "front=false success rear=true success endofsheet front=false success rear=true success endofsheet paperjam ");
    EXPECT_EQ(Status("scanend"), "success");
}

TEST_F(Scan, WaitsForASlowFrontEndAlsoWhenSheetsAreBlank)
{
    setenv("ZOR_FORCEAUTOSCAN", "1", 1);
    Open("inquiry everything\n");
    ASSERT_EQ(Set("blankimagemode", "content"), "success");
    ASSERT_EQ(Set("blankimagecontent", "5"), "success");
    // A hundred blank sheets lie between two with content, and nobody takes an image yet.
    module.SetScript("paper 3000 3000\nsheet\nsheets 100 blankimagecontent=5\nsheet\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    // Until the scan has come to a halt.
    for (size_t size = 0, last = 1; size != last;) {
        // Keeps the former length in last and the new one in size. The wait ends when two
        // readings, one pause apart, are equal; the unequal starting values make the first pass
        // happen.
        last = std::exchange(size, module.Log().size());
        std::this_thread::sleep_for(std::chrono::milliseconds(150));
    }
    // Sheets 2 to 101 were blank, so the second pair has the number 102.
    EXPECT_EQ(TakeAll(), "front1 rear1 front102 rear102 endofoutput");
}

TEST_F(Scan, BeginsWhenPaperIsLaidIn)
{
    Open();
    ASSERT_EQ(Set("adfautostart", "true"), "success");
    ASSERT_EQ(Status("scanbegin"), "success");
    // The paper comes after scanbegin has already succeeded, so the scan has to wait for it.
    module.SetScript("sheet\n");
    EXPECT_EQ(TakeAll(), "front1 rear1 endofoutput");
}

TEST_F(Scan, IsRememberedAsStoppedWhenNoPaperHadCome)
{
    Open();
    ASSERT_EQ(Set("adfautostart", "true"), "success");
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Status("scanrequeststop"), "success");
    EXPECT_EQ(TakeAll(), "cancel");
    EXPECT_EQ(Status("scanend"), "success");
    // Read after scanend, when the scan is over. The folder bears the serial number of the
    // simulated scanner.
    const std::string history = OsTestInstallation::Read(installation.Var("/zor_pilvo/data/12345678/scanhistory.xml"));
    EXPECT_NE(history.find("<status>CANCEL<"), history.npos) << history;
}

TEST_F(Scan, IsStoppedWhileTheScannerWakesUpAndNoLaterOne)
{
    Open("takes resourcebegin 1000\nsheets 10\n");
    // In a thread of its own, as scanbegin does not return until the scanner is awake and the stop
    // has to fall into that time.
    std::thread begin([] { EXPECT_EQ(Status("scanbegin"), "success"); });
    // Once the module has received resourcebegin, the scan is surely on its way and the stop meets
    // it there.
    while (std::ranges::count(module.Tasks(), "resourcebegin") == 0)
        std::this_thread::yield();
    EXPECT_EQ(Status("scanrequeststop"), "success");
    begin.join();
    EXPECT_EQ(TakeAll(), "cancel");
    EXPECT_EQ(Status("scanend"), "success");
    // The scanner was woken but not told to scan. The scan after this one must not find the stop
    // still in force.
    EXPECT_EQ(std::ranges::count(module.Tasks(), "scanbegin"), 0);
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

TEST_F(Scan, GoesOnCountingWhereTheScannerStopped)
{
    Open();
    EXPECT_EQ(RunScan("sheet stampcount=7\n"), "front1 rear1 endofoutput");
    EXPECT_EQ(Current("stampcount"), "7");
    // A count that comes with scanend is newer than the one from the last sheet, so 8 replaces 7.
    EXPECT_EQ(RunScan("sheet stampcount=7\nscanend stampcount=8\n"), "front1 rear1 endofoutput");
    EXPECT_EQ(Current("stampcount"), "8");
}

TEST_F(Scan, FailsForAnImageThatIsMissing)
{
    Open();
    // The first sheet is still delivered; the failure takes the place of the second, and the third
    // does not come.
    EXPECT_EQ(RunScan("sheet\nsheet imagefilename=/nowhere/image\nsheet\n"), "front1 rear1 fail");
    EXPECT_EQ(RunScan("sheet imagefilename=block17\n"), "front1 rear1 endofoutput") << "may be no file";
}

// The scanner's module leaves it beside the logs, where everybody could put one.
TEST_F(Scan, UnpacksTheScannersTraceButNoStrangers)
{
    Open("", "");
    const std::filesystem::path log = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    const std::filesystem::path folder = log.parent_path() / "devicemanager";
    const std::string archive = folder / "scannertrace.qvlog.zip";
    OsTestInstallation::Write(log / "trace.txt", "It hums.");
    std::filesystem::create_directories(folder);
    // User 1 is somebody else and 0 is root. The archive of user 1 stays where it is, so the
    // second pass packs it anew under the same name.
    for (const uid_t owner : {1, 0}) {
        COsZip zip;
        ASSERT_EQ(zip.Compress(archive.c_str(), COsZip::GetPassword("trace"), "", (log / "trace.txt").c_str(),
                               /*deflate=*/true, nullptr, nullptr),
                  OS_STS_SUCCESS);
        ASSERT_EQ(chown(archive.c_str(), owner, owner), 0);
        EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
        // Counts below the module's folder, which lies beside the log directory, so the original
        // trace.txt is not among them.
        size_t unpacked = 0;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
            unpacked += entry.path().filename() == "trace.txt";
        EXPECT_EQ(unpacked, owner == 0 ? 1u : 0u);
        EXPECT_EQ(std::filesystem::exists(archive), owner != 0);
    }
}

TEST_F(Scan, LeavesCopiesForThoseWhoLookForAFault)
{
    Open("", "<debug><imagestoapp>on</imagestoapp></debug>");
    ASSERT_EQ(Set("imageresolutionx", "100_dpi"), "success");
    ASSERT_EQ(Set("imageformat", "gray_8"), "success");
    std::string folder;
    const auto scan = [&](const std::string& script) {
        module.SetScript(script);
        EXPECT_EQ(Status("scanbegin"), "success");
        std::vector<std::string> images;
        // Reads the bytes of each image as its reply comes in, to compare them with the copies
        // later.
        const auto look = [&](const std::string& reply) {
            images.push_back(OsTestInstallation::Read(Element(reply, "imagefilename")));
        };
        EXPECT_EQ(TakeAll(look), "front1 rear1 endofoutput");
        EXPECT_EQ(Status("scanend"), "success");
        return images;
    };
    // Collects what lies directly in a folder named images, and remembers that folder for the
    // small disk below.
    const auto copies = [&](const char* extension) {
        std::vector<std::string> found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(installation.Var())) {
            if (entry.path().parent_path().filename() != "images" || entry.path().extension() != extension)
                continue;
            folder = entry.path().parent_path();
            found.push_back(OsTestInstallation::Read(entry.path()));
        }
        return found;
    };
    scan("sheet\n");
    EXPECT_EQ(copies(".tif").size(), 2u);

    // An image that is a whole file gets no header in front of its own.
    const std::vector<std::string> images = scan("sheet imagefileext=tif\n");
    // A directory lists its files in no fixed order, so the contents are compared as a set.
    EXPECT_TRUE(std::ranges::is_permutation(copies(".raw"), images));

    // From here on the copies go to a disk with little room, mounted where the last ones were
    // found.
    const OsTestSmallDisk disk(folder);
    if (!disk)
        GTEST_SKIP() << "needs the right to mount";
    // Both scans must still deliver all their images, as the checks within scan demand, though
    // there is no room for copies.
    scan("sheet\n");
    scan("sheet imagefileext=tif\n");
    EXPECT_TRUE(std::filesystem::is_empty(folder)) << "black pages";
}

}  // namespace
