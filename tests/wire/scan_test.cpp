// Scans that go the same way however the scanner is attached.

#include "tests/support/common/process.h"
#include "tests/wire/wire_fixture.h"

namespace {

class AnyWire : public WireTest {
protected:
    std::string File(const char* name) const
    {
        // On the wire "none" there is no scanner object, and the data lies under a fixed serial
        // number instead.
        return OsTestInstallation::Read(
            installation.Var("/zor_pilvo/data/" + (scanner ? scanner->Serial() : "12345678") + "/" + name));
    }
};

TEST_P(AnyWire, DeliversEachImageInOrderAndEndsItOnce)
{
    Open();
    for (int scan = 1; scan <= 2; ++scan) {
        EXPECT_EQ(RunScan("paper 2400 3000\nsheets 8\n"),
                  "front1 rear1 front2 rear2 front3 rear3 front4 rear4 front5 rear5 front6 rear6 "
                  "front7 rear7 front8 rear8 endofoutput");
        const auto ends = ImageEnds();
        // The ends add up over the session: 8 sheets with two sides give 16 after the first scan
        // and 32 after the second, so no image of the second may reuse a key of the first.
        EXPECT_EQ(ends.size(), 16u * scan);
        for (const auto& [image, count] : ends)
            EXPECT_EQ(count, 1) << image;
    }
}

TEST_P(AnyWire, StopsWithoutWaitingForTheNextSheet)
{
    Open("sheet\npause 60000\nsheets 100\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    // With the first image in hand, the scan is known to be running before the stop is sent.
    EXPECT_EQ(Element(Next(), "status"), "success");
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(Status("scanrequeststop"), "success");
    // The rear of the first sheet may still come before the end, so just the last word is
    // compared.
    EXPECT_TRUE(TakeAll().ends_with("endofoutput"));
    EXPECT_EQ(Status("scanend"), "success");
    // A stop that sat out the scripted pause would miss this limit.
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(20));
}

TEST_P(AnyWire, TellsThatTheScannerIsGoneAndCanBeClosed)
{
    Open();
    EXPECT_EQ(RunScan("sheet\ndisconnected\n"), "front1 rear1 disconnected");
    EXPECT_NE(Send("get", "<id>eventlist</id>").find("deviceoffline"), std::string::npos);
    EXPECT_NE(File("scanhistory.xml").find("DISCONNECTED"), std::string::npos);
}

TEST_P(AnyWire, IsGivenUpWithImagesStillWaiting)
{
    // One image of a hundred is fetched; the rest must neither block the end nor turn up in the
    // scan that follows.
    Open("sheets 50\npause 60000\nsheet\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Element(Next(), "status"), "success");
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(Status("scanend"), "success");
    EXPECT_LT(Clock::now() - begin, std::chrono::seconds(20));
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

TEST_P(AnyWire, EndsWithWhatWentWrongAndRecordsIt)
{
    // Each answer is given once, so they spoil the first two cases: the first fails at its
    // scanbegin, the second gets past that and fails at its getoutput.
    Open("answer scanbegin calibrationrequired 1\nanswer getoutput exception 1\n");
    // The order matters, because the counters run on from case to case: othererrors reaches 1, 2
    // and finally 3, and the good scan after the jam leaves paperjams at 1. A multifeed that is
    // merely reported still counts, although its scan ends normally.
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
        EXPECT_EQ(RunScan(std::string("paper 2400 3000\n") + test.script), test.seen);
        const std::string history = File("scanhistory.xml");
        // The search starts at the last "<scan>", so an entry of an earlier case cannot satisfy
        // it.
        EXPECT_NE(history.find(test.recorded, history.rfind("<scan>")), std::string::npos) << history;
        EXPECT_NE(("<othererrors>0<" + File("accumulators.xml")).find(test.counted), std::string::npos);
    }
}

// Images of several messages, which end in the middle of a packet.
TEST_P(AnyWire, DeliversThePixelsThatTheModuleDrawsItself)
{
    // Joins the bytes of the image files in the order of delivery, reading each while its reply is
    // being handled.
    const auto scan = [this] {
        std::string pixels;
        Open("paper 4321 5432\nsheets 2\n");
        EXPECT_EQ(Status("scanbegin"), "success");
        TakeAll([&](const std::string& reply) { pixels += OsTestInstallation::Read(Element(reply, "imagefilename")); });
        EXPECT_EQ(Status("scanend"), "success");
        return pixels;
    };
    // Taking the variable away affects this process alone; the test itself keeps its wire for the
    // second scan.
    OsTestProcess alone([&] {
        unsetenv("ZOR_SIMWIRE");
        OsTestInstallation::Write(installation.Var("/pixels"), scan());
        Status("interfaceclose");
    });
    alone.Go();
    // The first session is over before the second opens, so they do not compete, and the file with
    // the pixels is complete.
    ASSERT_EQ(alone.Wait(), 0);
    const std::string pixels = scan();
    // Two empty results would be equal too, so more than 4 MiB is demanded first.
    EXPECT_GT(pixels.size(), 4u << 20);
    // Compared as a truth value, since a failing EXPECT_EQ would print megabytes of pixels.
    EXPECT_TRUE(pixels == OsTestInstallation::Read(installation.Var("/pixels")));
}

INSTANTIATE_TEST_SUITE_P(On, AnyWire, testing::Values("none", "usb", "network", "tls"), WireTest::Name);

}  // namespace
