// Scans whose images go through image processing: the library in the driver's process, in a process of its own, and a drvlet
// behind it or alone.

#include <dirent.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "drv/drv_services.h"
#include "tests/support/common/process.h"
#include "tests/support/driver/frontend.h"

namespace {

using Clock = std::chrono::steady_clock;

// The children of this process that run one of the partners, or the one that is named.
std::vector<pid_t> Partners(const std::string& wanted = "")
{
    std::vector<pid_t> found;
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        std::ifstream file(entry.path() / "stat");
        pid_t pid = 0;
        pid_t parent = 0;
        std::string name;
        std::string state;
        // The first fields of stat are the number, the name in parentheses, the state and the
        // parent. Entries of /proc that are no processes have no such file, so reading fails and
        // they are passed over.
        if (file >> pid >> name >> state >> parent && parent == getpid() && (name == "(quarn)" || name == "(drvlet)") &&
            (wanted.empty() || name == "(" + wanted + ")"))
            found.push_back(pid);
    }
    return found;
}

size_t Threads()
{
    // Linux keeps one directory here for each thread of the process, so counting them counts the
    // threads.
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return std::distance(begin(tasks), end(tasks));
}

class Processing : public testing::Test, protected OsTestFrontEnd {
protected:
    // parts: "ziriv quarn drvlet" or some of them; with "sharedmemory" they are reached that way
    void Install(const std::string& parts)
    {
        // Has to run before Begin, which opens the driver with the options collected here.
        const std::filesystem::path built = SUITE_BUILD_DIR "/processing";
        // The parts are found by plain search in the text, so their order doesn't matter.
        const auto has = [&](const char* part) { return parts.find(part) != parts.npos; };
        if (has("ziriv"))
            installation.AddProcessing(has("quarn"));
        if (has("sharedmemory"))
            OsTestInstallation::Write(installation.Opt("/common/const.ini"), "SocketType=5\n");
        if (has("drvlet")) {
            // The drvlet needs both: its entry in the installation's list, and the program's path
            // in the options for opening.
            OsTestInstallation::Write(installation.Var("/common/drvlet/drvlets.txt"),
                                      OsTestInstallation::Read(built / "drvlets.txt"));
            m_options = "<cfgmgrdata><driverext><key>Simulated</key><program>" + (built / "drvlet").string() +
                        "</program></driverext></cfgmgrdata>";
        }
        OsTestInstallation::Write(installation.Opt("/common/const/zor_pilvo_const.ini"),
                                  "[driver.dsidentity]\nForceZirivUseImageEnd=1\n");
    }

    void Begin(const std::string& script = "")
    {
        Open(script, m_options);
        // Gray at 100 dpi keeps the images small; later tests also read these two values back to
        // see that they outlive a restart.
        ASSERT_EQ(Set("imageformat", "gray_8"), "success");
        ASSERT_EQ(Set("imageresolutionx", "100_dpi"), "success");
    }

    // Each producer has heard of each of its images once.
    void ExpectImageEnds(const std::map<std::string, size_t>& images)
    {
        // The key is the prefix in the module's log: none for the scanner, "ziriv." for the
        // library and "drvlet." for the drvlet.
        for (const auto& [who, count] : images) {
            const auto ends = ImageEnds(who);
            EXPECT_EQ(ends.size(), count) << who;
            for (const auto& [image, times] : ends) {
                EXPECT_EQ(times, 1) << who << image;
                const char* const folder = who == "drvlet." ? "/drvlet/" : who == "ziriv." ? "/ziriv/" : "/image";
                // The folder tells who made the file, so a producer that is told of another's
                // image fails here even when the count is right.
                EXPECT_NE(image.find(folder), image.npos) << who << image;
            }
        }
    }

    std::string m_options;
};

struct Road {
    const char* name;
    const char* parts;
    // Three sheets with two sides each give six, for each producer that takes part.
    std::map<std::string, size_t> images;  // of a scan of three sheets, by producer
};
void PrintTo(const Road& road, std::ostream* out)
{
    *out << road.parts;
}
class Roads : public Processing, public testing::WithParamInterface<Road> {};

// Whoever is there gets each image once and in order, whatever ends the scan.
TEST_P(Roads, TakeEachImage)
{
    Install(GetParam().parts);
    Begin();
    EXPECT_EQ(RunScan("sheets 3\n"), "front1 rear1 front2 rear2 front3 rear3 endofoutput");
    ExpectImageEnds(GetParam().images);
    EXPECT_EQ(RunScan("sheet\npaperjam\n"), "front1 rear1 paperjam");
    EXPECT_EQ(RunScan("sheet\npause 300\ndisconnected\n"), "front1 rear1 disconnected");
    // The log goes on over all scans of the test. Each of the two broken-off scans added a front
    // and a rear, so every count grows by 4, from 6 to 10.
    std::map<std::string, size_t> images = GetParam().images;
    for (auto& [who, count] : images)
        count += 4;
    ExpectImageEnds(images);
}

// The five ways an image can take. In each the scanner's own images have to be ended as well, even
// if the front end sees only what the last producer made of them.
INSTANTIATE_TEST_SUITE_P(
    Processing, Roads,
    testing::Values(Road{"InProcess", "ziriv", {{"", 6}, {"ziriv.", 6}}},
                    Road{"HostProcess", "ziriv quarn", {{"", 6}, {"ziriv.", 6}}},
                    Road{"Chained", "ziriv quarn drvlet", {{"", 6}, {"ziriv.", 6}, {"drvlet.", 6}}},
                    Road{"SharedMemory", "ziriv quarn drvlet sharedmemory", {{"", 6}, {"ziriv.", 6}, {"drvlet.", 6}}},
                    Road{"DrvletAlone", "drvlet", {{"", 6}, {"drvlet.", 6}}}),
    [](const auto& road) { return road.param.name; });

// Some images only tell image processing something, and blank ones end with it.
TEST_F(Processing, KeepsWhatIsNoPageToItself)
{
    Install("ziriv quarn");
    Begin("inquiry everything\n");
    // With these two settings an image whose content is 5 counts as blank and is dropped.
    ASSERT_EQ(Set("blankimagemode", "content"), "success");
    ASSERT_EQ(Set("blankimagecontent", "5"), "success");
    EXPECT_EQ(RunScan("sheet imagetype=bafflebackground\nsheet blankimagecontent=5\nsheet\n"), "front3 rear3 endofoutput");
    // The scanner hears of all six images, also of those that went no further, but the library
    // only of the two that it put out.
    ExpectImageEnds({{"", 6}, {"ziriv.", 2}});
    // The baffle sheet yields no page; it reaches the library as a setting instead, which its log
    // shows.
    EXPECT_NE(module.Log().find("\nziriv.setbaffle "), std::string::npos);

    // Such a sheet changes between the colour and the bitonal image of each side.
    ASSERT_EQ(Set("patchtogglemode", "bothsides"), "success");
    // Both patch sheets stay out of the output, and the plain third sheet comes with two images of
    // each side.
    EXPECT_EQ(
        RunScan("sheet patchdetected=true patchtype=patchtype4\nsheet patchdetected=true patchtype=patchtype2\nsheet\n"),
        "front3 front3 rear3 rear3 endofoutput");
    EXPECT_NE(module.Log().find("\nziriv.settoggle "), std::string::npos);
}

// Applications cut documents there.
TEST_F(Processing, MarksTheLastImageOfEachSheet)
{
    constexpr int kSheets = 60;
    Install("ziriv");
    Begin("inquiry everything\n");
    ASSERT_EQ(Set("blankimagemode", "content"), "success");
    ASSERT_EQ(Set("blankimagecontent", "5"), "success");
    std::string script = "paper 3000 3000\n";
    std::string expected;
    for (int sheet = 0; sheet < kSheets; ++sheet) {
        // Two sheets of three have a blank rear: of 60 sheets 20 come with both sides and 40 with
        // the front only.
        const bool blank = sheet % 3 != 0;
        script += blank ? "sheet rear.blankimagecontent=0\n" : "sheet\n";
        // When the rear falls away, the front is the last image of its sheet and must carry the
        // mark. That can be known only after the rear was processed, so the front can't be handed
        // out with its mark before.
        expected += blank ? "front:true " : "front:false rear:true ";
    }
    module.SetScript(script);
    EXPECT_EQ(Status("scanbegin"), "success");
    std::string marks;
    // Collects side and mark of each image in order, which the plain text from RunScan doesn't
    // show.
    TakeAll(
        [&](const std::string& reply) { marks += Element(reply, "cameratype") + ":" + Element(reply, "endofsheet") + " "; });
    EXPECT_EQ(marks, expected);
    EXPECT_EQ(Status("scanend"), "success");
}

// The scanner may ask for scans without the library; the drvlet gets their images.
TEST_F(Processing, LeavesTheLibraryOutWhenAsked)
{
    Install("ziriv quarn drvlet");
    Begin();
    // The wish comes with the scanner's reply to setupend and so counts for this scan; the next
    // one asks for the library again.
    EXPECT_EQ(RunScan("setupend skipimageprocessing=true\nsheet\n"), "front1 rear1 endofoutput");
    ExpectImageEnds({{"", 2}, {"ziriv.", 0}, {"drvlet.", 2}});
    EXPECT_EQ(RunScan("setupend skipimageprocessing=false\nsheet\n"), "front1 rear1 endofoutput");
    // Totals of both scans: the library has the two images of the second only, the scanner and the
    // drvlet have all four.
    ExpectImageEnds({{"", 4}, {"ziriv.", 2}, {"drvlet.", 4}});
}

// A flatbed accessory has image processing of its own.
TEST_F(Processing, ServesFeederAndFlatbed)
{
    Install("ziriv quarn");
    module.AddFlatbed("zor_platen");
    installation.AddProcessing(true, "zor_platen");
    Begin("accessory zor_platen\n");
    // One process for each source, both started with the driver and not with the first scan.
    EXPECT_EQ(Partners().size(), 2u);
    const struct {
        const char* source;
        const char* seen;
    } cases[] = {{"adf", "front1 rear1 endofoutput"}, {"flatbed", "flatbed1 endofoutput"}};
    for (const auto& each : cases) {
        ASSERT_EQ(Set("papersource", each.source), "success") << each.source;
        EXPECT_EQ(RunScan("accessory zor_platen\nsheets 1\n"), each.seen);
    }
    // Front and rear from the feeder and one image from the flatbed.
    EXPECT_EQ(ImageEnds("ziriv.").size(), 3u);

    // The feeder asks for a scan without it, whichever device the user has chosen for services; not for the next one.
    ASSERT_EQ(Set("papersource", "adf"), "success");
    // The first round leaves the library out, so its total stays at 3; the second is an ordinary
    // scan and adds two images, which makes 5.
    for (const size_t images : {3, 5}) {
        const std::string skip = images == 3 ? "setupend skipimageprocessing=true\n" : "";
        EXPECT_EQ(RunScan("accessory zor_platen\nsheets 1\n" + skip), "front1 rear1 endofoutput");
        EXPECT_EQ(ImageEnds("ziriv.").size(), images);
    }
}

TEST_F(Processing, StopsWhenAsked)
{
    Install("ziriv quarn drvlet");
    Begin();
    // The pause of a minute comes after the first sheet, so the scan can finish quickly only if
    // the stop request cuts it short.
    module.SetScript("sheet\npause 60000\nsheets 100\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    const std::string first = Next();
    EXPECT_EQ(Element(first, "cameratype"), "front");
    EndImage(first);
    EXPECT_EQ(Status("scanrequeststop"), "success");
    // What was scanned before the stop is still delivered; the hundred sheets behind the pause
    // don't come.
    EXPECT_EQ(TakeAll(), "rear1 endofoutput");
    EXPECT_EQ(Status("scanend"), "success");
    ExpectImageEnds({{"", 2}, {"ziriv.", 2}, {"drvlet.", 2}});
}

// A reply that is too long costs its own command only.
TEST_F(Processing, CopesWithSlowAndLongReplies)
{
    Install("ziriv quarn");
    // The overlong version reply comes up while the driver opens, and Begin still has to succeed.
    // The busy answers to setinput must not show either, so that the first scan ends on the
    // nomemory of getoutput.
    Begin("pad ziriv.getversionuser 100000 1\npieces 3\nanswer ziriv.setinput busy 3\nanswer ziriv.getoutput nomemory 1\n");
    EXPECT_EQ(RunScan("sheets 2\n"), "nomemory");
    // The error belonged to that scan alone: the next one delivers each image.
    EXPECT_EQ(RunScan("sheets 2\npieces 4\n"), "front1 rear1 front2 rear2 endofoutput");
}

TEST_F(Processing, DeliversTheSameOverSharedMemory)
{
    const auto pixels = [this](bool shared) {
        std::string all;
        Begin("sheets 2\n");
        // Makes sure that the wanted way is really in use: with shared memory, a mapping with this
        // name shows up in the process, and over TCP it must not.
        EXPECT_EQ(OsTestInstallation::Read("/proc/self/maps").find(".socket") != std::string::npos, shared);
        EXPECT_EQ(Status("scanbegin"), "success");
        TakeAll([&](const std::string& reply) { all += OsTestInstallation::Read(Element(reply, "imagefilename")); });
        EXPECT_EQ(Status("scanend"), "success");
        EXPECT_EQ(Status("interfaceclose"), "success");
        return all;
    };
    Install("ziriv quarn");
    // The TCP run has a process of its own, so the driver starts afresh for the second run. Its
    // memory isn't shared with the test, so the pixels come back through a file.
    OsTestProcess tcp([&] { OsTestInstallation::Write(installation.Var("/pixels"), pixels(/*shared=*/false)); });
    tcp.Go();
    ASSERT_EQ(tcp.Wait(), 0);
    // Only adds the setting for shared memory; the library and its host process are still
    // installed from above.
    Install("sharedmemory");
    const std::string shared = pixels(/*shared=*/true);
    // Without this, two runs that both delivered nothing would pass as equal.
    EXPECT_FALSE(shared.empty());
    // EXPECT_EQ would print both texts on a mismatch, which here are the pixels of whole images.
    EXPECT_TRUE(shared == OsTestInstallation::Read(installation.Var("/pixels")));
}

// It is given up by whoever wants to leave, and starts again with the next scan.
struct Hanging {
    const char* name;
    // The program to be stopped; an empty name stands for all of them.
    const char* partner;
    bool beside;  // a getoutput that waits in another thread
    const char* end;
};
void PrintTo(const Hanging& hanging, std::ostream* out)
{
    *out << hanging.partner << " " << hanging.end;
}
class Hang : public Processing, public testing::WithParamInterface<Hanging> {};

TEST_P(Hang, HoldsNobodyUpForLong)
{
    const auto& [name, partner, beside, end] = GetParam();
    Install("ziriv quarn drvlet");
    Begin();
    // So many sheets that the partners are still busy when they are stopped.
    module.SetScript("sheets 200\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    EndImage(Next());
    // A stopped process keeps its connections open, so the driver isn't told of an end, as it
    // would be after a kill; it has to notice by itself that no answer comes.
    for (const pid_t pid : Partners(partner))
        kill(pid, SIGSTOP);
    std::thread reads;
    if (beside)
        reads = std::thread([] { TakeAll(); });
    // Gives the thread beside time to get into its getoutput and wait there.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(Status(end), "success");
    // The bound for the whole call, with the waiting for the stopped partners and their
    // replacement included.
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(20));
    // The waiting getoutput must come back too, otherwise the join would hang here.
    if (beside)
        reads.join();
    if (std::string(end) == "interfaceclose") {
        // After the close even the stopped processes have to be gone, and there is no open driver
        // left to scan with.
        EXPECT_EQ(Partners().size(), 0u);
        return;
    }
    EXPECT_EQ(RunScan("sheets 2\n"), "front1 rear1 front2 rear2 endofoutput");
    // The new partners begin without settings of their own; the driver still has the values that
    // Begin set.
    EXPECT_EQ(Current("imageformat") + Current("imageresolutionx"), "gray_8100_dpi");
    EXPECT_EQ(Partners().size(), 2u);
}

INSTANTIATE_TEST_SUITE_P(Processing, Hang,
                         testing::Values(Hanging{"Quarn", "quarn", false, "scanend"},
                                         Hanging{"DrvletBesideGetoutput", "drvlet", true, "scanend"},
                                         Hanging{"BothAtTheClose", "", true, "interfaceclose"}),
                         [](const auto& hanging) { return hanging.param.name; });

// Also one that was idle, of the source that isn't used.
TEST_F(Processing, StartsAgainAfterACrash)
{
    Install("ziriv quarn drvlet");
    module.AddFlatbed("zor_platen");
    installation.AddProcessing(true, "zor_platen");
    const std::string script = "accessory zor_platen\nsheet\n";
    Begin(script);
    const size_t partners = Partners().size();
    // The second round crashes them while the front end holds the resource, which must neither
    // hinder the restart nor get lost by it.
    for (const bool held : {false, true}) {
        for (const pid_t pid : Partners()) {
            siginfo_t end;
            kill(pid, SIGKILL);
            // Waits until the process is dead, so that the scan can't still meet it alive. WNOWAIT
            // leaves it to be collected by the driver, whose own waiting for its child would fail
            // otherwise.
            waitid(P_PID, static_cast<id_t>(pid), &end, WEXITED | WNOWAIT);
        }
        EXPECT_EQ(RunScan(script), "front1 rear1 endofoutput");
        // All are back, also the one for the flatbed, though the scan used the feeder.
        EXPECT_EQ(Partners().size(), partners);
        if (!held) {
            EXPECT_EQ(Status("resourcebegin"), "success");
        }
    }
    EXPECT_EQ(Current("imageformat"), "gray_8");
    EXPECT_EQ(Status("resourceend"), "success");
}

TEST_F(Processing, EndsAScanWhoseImageIsMissing)
{
    Install("ziriv quarn");
    Begin("answer ziriv.getoutput lostfile 1 2\n");
    // The library names a file that isn't there. The image before it is delivered, and then the
    // scan ends as failed instead of handing out an empty page.
    EXPECT_EQ(RunScan("sheets 3\n"), "front1 fail");
    const std::string data = installation.Var("/zor_pilvo/data/12345678/");
    // The failure must also be on record: in the history of scans and as one of the other errors
    // in the totals.
    EXPECT_NE(OsTestInstallation::Read(data + "scanhistory.xml").find("<status>FAIL<"), std::string::npos);
    EXPECT_NE(OsTestInstallation::Read(data + "accumulators.xml").find("<othererrors>1<"), std::string::npos);
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

class Channels : public Processing, public testing::WithParamInterface<std::string> {};
INSTANTIATE_TEST_SUITE_P(Processing, Channels, testing::Values("tcp", "sharedmemory"),
                         [](const auto& channel) { return channel.param; });

TEST_P(Channels, EndWithTheHostProgram)
{
    std::thread([] {}).join();  // with the first thread, the thread sanitizer starts one of its own
    // Counted before the driver is opened, as the measure for what may be left after the close.
    const size_t threads = Threads();
    Install("ziriv quarn drvlet " + GetParam());
    Begin();
    ASSERT_TRUE(DrvServicesAcquire(nullptr)) << "so that the driver can be opened again in this process";
    ASSERT_EQ(Partners().size(), 2u);
    module.SetScript("sheets 200\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    EndImage(Next());
    const Clock::time_point begin = Clock::now();
    // Kills one partner in the middle of a scan; its channel ends without a word from the other
    // side.
    kill(Partners().front(), SIGKILL);
    const std::string seen = TakeAll();
    // How many images were through by then depends on timing, so only the end is fixed: fail, with
    // or without images before it.
    EXPECT_TRUE(seen.ends_with(" fail") || seen == "fail") << seen;
    EXPECT_EQ(Status("scanend"), "success");
    // A broken channel is noticed at once, so the bound is half of that for a partner that merely
    // hangs.
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(10));
    EXPECT_EQ(Status("interfaceclose"), "success");
    EXPECT_EQ(Partners().size(), 0u);
    // Threads that served the channels have to be gone too, not only the processes.
    EXPECT_EQ(Threads(), threads);

    Begin();
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
    // Gives back the hold taken above, only after the driver was opened and used a second time.
    DrvServicesRelease();
}

}  // namespace
