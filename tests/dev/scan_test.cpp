// Scans with the simulated scanner, as a front end sees them, and what its module was told meanwhile.

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <utility>

#include "tests/support/driver/frontend.h"

namespace {

using Clock = std::chrono::steady_clock;

class Scan : public testing::Test, protected OsTestFrontEnd {
protected:
    std::string File(const char* name) const
    {
        return OsTestInstallation::Read(installation.Var("/zor_pilvo/data/12345678/") + name);
    }
};

TEST_F(Scan, DeliversEachImageInOrderAndEndsItOnce)
{
    Open();
    for (int scan = 1; scan <= 2; ++scan) {
        EXPECT_EQ(RunScan("sheets 8\n"),
                  "front1 rear1 front2 rear2 front3 rear3 front4 rear4 front5 rear5 front6 rear6 "
                  "front7 rear7 front8 rear8 endofoutput");
        const auto ends = ImageEnds();
        EXPECT_EQ(ends.size(), 16u * scan);
        for (const auto& [image, count] : ends)
            EXPECT_EQ(count, 1) << image;
    }
}

TEST_F(Scan, ChangesTheKindOfImageOnBothSides)
{
    Open();
    const auto enable = [](const std::string& camera, const char* on) {
        EXPECT_EQ(Status("set", "<windowtag>" + camera + "_00</windowtag><id>windowenabled</id><value>" + on + "</value>"),
                  "success");
    };
    for (const bool bitonal : {true, false}) {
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
    EXPECT_NE(module.Log().find("<imagebuffercount>6<"), std::string::npos);
    EXPECT_EQ(ImageEnds().size(), 8u);
}

TEST_F(Scan, EndsWithWhatWentWrongAndRecordsIt)
{
    Open("answer scanbegin calibrationrequired 1\nanswer getoutput exception 1\n");
    const struct {
        const char* script;
        const char* seen;
        const char* recorded;
        const char* counted;
    } cases[] = {
        {"sheet\n", "calibrationrequired", "CALIBRATIONREQUIRED</status><devicetype>adf</devicetype><images>0<",
         "<othererrors>1<"},
        {"sheet\n", "fail", "FAIL</status><devicetype>adf</devicetype><images>0<", "<othererrors>2<"},
        {"sheet\npaperjam\n", "front1 rear1 paperjam", "PAPERJAM</status><devicetype>adf</devicetype><images>2<",
         "<paperjams>1<"},
        {"lampswarming 1\nsheet\n", "front1 rear1 endofoutput", "ENDOFJOB</status><devicetype>adf</devicetype><images>2<",
         "<paperjams>1<"},
        {"sheet\nmultifeed\n", "front1 rear1 multifeed", "DOUBLEDOCUMENT</status><devicetype>adf</devicetype><images>2<",
         "<multifeeds>1<"},
        {"sheet multifeed=true\nsheet\n", "front1 rear1 front2 rear2 endofoutput",
         "ENDOFJOB</status><devicetype>adf</devicetype><images>4</images><pages>2</pages><multifeeds>1<", "<multifeeds>2<"},
        {"coveropen\n", "coveropen", "COVEROPEN</status><devicetype>adf</devicetype><images>0<", "<othererrors>3<"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.script);
        EXPECT_EQ(RunScan(test.script), test.seen);
        const std::string history = File("scanhistory.xml");
        EXPECT_NE(history.find(test.recorded, history.rfind("<scan>")), std::string::npos) << history;
        EXPECT_NE(("<othererrors>0<" + File("accumulators.xml")).find(test.counted), std::string::npos);
    }
}

TEST_F(Scan, KeepsBlankPagesToItself)
{
    Open("inquiry everything\n");
    ASSERT_EQ(Set("blankimagemode", "content"), "success");
    ASSERT_EQ(Set("blankimagecontent", "5"), "success");
    EXPECT_EQ(RunScan("sheet blankimagecontent=5\nsheet blankimagecontent=6\nsheet\n"),
              "front2 rear2 front3 rear3 endofoutput");
    EXPECT_EQ(ImageEnds().size(), 6u);

    // The scanner holds a sheet until it hears where to put it.
    EXPECT_EQ(RunScan("sheet blankimagecontent=5 paperdestination=parked\nsheet\n"), "front2 rear2 endofoutput");
    EXPECT_NE(module.Log().find("<sortapppaperdestination>"), std::string::npos);
}

// Some scanners learn that an image was the last of its sheet only when the sheet has left.
TEST_F(Scan, MarksTheLastImageOfEachSheet)
{
    Open("inquiry everything\nsheet endofsheet=false\nsheet endofsheet=false\npaperjam\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    std::string seen;
    for (std::string status; status.empty() || status == "success" || status == "endofsheet"; seen += status + " ") {
        const std::string reply = Next();
        status = Element(reply, "status");
        if (status != "success")
            continue;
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
    module.SetScript("paper 3000 3000\nsheet\nsheets 100 blankimagecontent=5\nsheet\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    // Until the scan has come to a halt.
    for (size_t size = 0, last = 1; size != last;) {
        last = std::exchange(size, module.Log().size());
        std::this_thread::sleep_for(std::chrono::milliseconds(150));
    }
    EXPECT_EQ(TakeAll(), "front1 rear1 front102 rear102 endofoutput");
}

TEST_F(Scan, BeginsWhenPaperIsLaidIn)
{
    Open();
    ASSERT_EQ(Set("adfautostart", "true"), "success");
    ASSERT_EQ(Status("scanbegin"), "success");
    module.SetScript("sheet\n");
    EXPECT_EQ(TakeAll(), "front1 rear1 endofoutput");
}

TEST_F(Scan, GoesOnCountingWhereTheScannerStopped)
{
    Open();
    EXPECT_EQ(RunScan("sheet stampcount=7\n"), "front1 rear1 endofoutput");
    EXPECT_EQ(Current("stampcount"), "7");
    EXPECT_EQ(RunScan("sheet stampcount=7\nscanend stampcount=8\n"), "front1 rear1 endofoutput");
    EXPECT_EQ(Current("stampcount"), "8");
}

TEST_F(Scan, LeavesCopiesForThoseWhoLookForAFault)
{
    Open("", "<debug><imagestoapp>on</imagestoapp></debug>");
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
    int copies = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(installation.Var()))
        copies += entry.path().parent_path().filename() == "images" && entry.path().extension() == ".tif";
    EXPECT_EQ(copies, 2);
}

TEST_F(Scan, StopsWithoutWaitingForTheNextSheet)
{
    Open("sheet\npause 60000\nsheets 100\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Element(Next(), "status"), "success");
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(Status("scanrequeststop"), "success");
    EXPECT_TRUE(TakeAll().ends_with("endofoutput"));
    EXPECT_EQ(Status("scanend"), "success");
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(3));
}

TEST_F(Scan, TellsThatTheScannerIsGoneAndCanBeClosed)
{
    Open();
    EXPECT_EQ(RunScan("sheet\ndisconnected\n"), "front1 rear1 disconnected");
    EXPECT_NE(Send("get", "<id>eventlist</id>").find("deviceoffline"), std::string::npos);
    EXPECT_NE(File("scanhistory.xml").find("DISCONNECTED"), std::string::npos);
}

TEST_F(Scan, IsGivenUpWithImagesStillWaiting)
{
    Open("sheets 50\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Element(Next(), "status"), "success");
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(Status("scanend"), "success");
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(3));
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

}  // namespace
