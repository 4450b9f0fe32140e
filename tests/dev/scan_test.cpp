// Scans with the simulated scanner, as a front end sees them, and what its module was told meanwhile.

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <string>
#include <thread>

#include "tests/support/common/installation.h"

extern "C" const char* DriverEntry(const char* task);

namespace {

using Clock = std::chrono::steady_clock;

std::string Element(const std::string& xml, const std::string& name)
{
    const size_t begin = xml.find("<" + name + ">");
    const size_t end = xml.find("</" + name + ">");
    if (begin == xml.npos || end == xml.npos)
        return "";
    const std::string text = xml.substr(begin + name.size() + 2, end - begin - name.size() - 2);
    return text.starts_with("<![CDATA[") ? text.substr(9, text.size() - 12) : text;
}

class Scan : public testing::Test {
protected:
    ~Scan() override { EXPECT_EQ(Status("interfaceclose"), "success"); }

    void Open(const std::string& script = "", const std::string& options = "")
    {
        m_installation.AddModel();
        SetScript(script);
        setenv("ZOR_SIMSCRIPT", Script().c_str(), 1);
        ASSERT_EQ(Status("interfaceopen", "<callername>test</callername>" + options), "success");
        ASSERT_EQ(Status("sessionbegin"), "success");
    }

    // What a scan of this script delivers, from its begin to its end.
    std::string Run(const std::string& script)
    {
        SetScript(script);
        EXPECT_EQ(Status("scanbegin"), "success");
        const std::string seen = TakeAll();
        EXPECT_EQ(Status("scanend"), "success");
        return seen;
    }

    std::string Script() const { return m_installation.Var("/script"); }
    void SetScript(const std::string& text) const { OsTestInstallation::Write(Script(), text); }

    static std::string Send(const std::string& command, const std::string& arguments = "")
    {
        return DriverEntry(("<task id='1' reply='0'>\n<" + command + ">" + arguments + "</" + command + ">\n</task>\n").c_str());
    }
    static std::string Status(const std::string& command, const std::string& arguments = "")
    {
        return Element(Send(command, arguments), "status");
    }

    // One answer that isn't "not yet".
    static std::string Next()
    {
        const Clock::time_point deadline = Clock::now() + std::chrono::seconds(20);
        std::string reply;
        do
            reply = Send("getoutput");
        while (Element(reply, "status") == "noimageready" && Clock::now() < deadline &&
               (std::this_thread::sleep_for(std::chrono::milliseconds(1)), true));
        return reply;
    }

    // Takes and ends images until something else comes: "front1 rear1 ... endofoutput". The number is the sheet's.
    static std::string TakeAll()
    {
        std::string seen;
        for (;;) {
            const std::string reply = Next();
            const std::string status = Element(reply, "status");
            if (status == "endofsheet")
                continue;
            if (status != "success")
                return seen + status;
            seen += Element(reply, "cameratype") + Element(reply, "sheetcount") + " ";
            EXPECT_EQ(Status("imageend", "<imagefilename>" + Element(reply, "imagefilename") + "</imagefilename>"), "success");
        }
    }

    // How often the module was told that an image is done with, for each image.
    std::map<std::string, int> ImageEnds() const
    {
        std::map<std::string, int> ends;
        const std::string log = OsTestInstallation::Read(Script() + ".log");
        for (size_t at = 0; (at = log.find("\nimageend ", at)) != log.npos; ++at)
            ++ends[Element(log.substr(at + 1, log.find('\n', at + 1) - at), "imagefilename")];
        return ends;
    }
    std::string File(const char* name) const
    {
        return OsTestInstallation::Read(m_installation.Var("/zor_pilvo/data/12345678/") + name);
    }

    OsTestInstallation m_installation;
};

TEST_F(Scan, DeliversEachImageInOrderAndEndsItOnce)
{
    Open();
    for (int scan = 1; scan <= 2; ++scan) {
        EXPECT_EQ(Run("sheets 8\n"), "front1 rear1 front2 rear2 front3 rear3 front4 rear4 front5 rear5 front6 rear6 "
                                     "front7 rear7 front8 rear8 endofoutput");
        const auto ends = ImageEnds();
        EXPECT_EQ(ends.size(), 16u * scan);
        for (const auto& [image, count] : ends)
            EXPECT_EQ(count, 1) << image;
    }
}

TEST_F(Scan, FeedsOnByItselfWhenAskedTo)
{
    setenv("ZOR_FORCEAUTOSCAN", "1", 1);
    Open();
    EXPECT_EQ(Run("sheets 4\n"), "front1 rear1 front2 rear2 front3 rear3 front4 rear4 endofoutput");
    EXPECT_NE(OsTestInstallation::Read(Script() + ".log").find("<imagebuffercount>6<"), std::string::npos);
    EXPECT_EQ(ImageEnds().size(), 8u);
}

TEST_F(Scan, EndsWithWhatWentWrongAndRecordsIt)
{
    Open("answer scanbegin calibrationrequired 1\n");
    const struct {
        const char* script;
        const char* seen;
        const char* recorded;
        const char* counted;
    } cases[] = {
        {"sheet\n", "calibrationrequired", "CALIBRATIONREQUIRED</status><devicetype>adf</devicetype><images>0<",
         "<othererrors>1<"},
        {"sheet\npaperjam\n", "front1 rear1 paperjam", "PAPERJAM</status><devicetype>adf</devicetype><images>2<",
         "<paperjams>1<"},
        {"lampswarming 1\nsheet\n", "front1 rear1 endofoutput",
         "ENDOFJOB</status><devicetype>adf</devicetype><images>2<", "<paperjams>1<"},
        {"sheet\nmultifeed\n", "front1 rear1 multifeed",
         "DOUBLEDOCUMENT</status><devicetype>adf</devicetype><images>2<", "<multifeeds>1<"},
        {"sheet multifeed=true\nsheet\n", "front1 rear1 front2 rear2 endofoutput",
         "ENDOFJOB</status><devicetype>adf</devicetype><images>4</images><pages>2</pages><multifeeds>1<", "<multifeeds>2<"},
        {"coveropen\n", "coveropen", "COVEROPEN</status><devicetype>adf</devicetype><images>0<", "<othererrors>2<"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.script);
        EXPECT_EQ(Run(test.script), test.seen);
        const std::string history = File("scanhistory.xml");
        EXPECT_NE(history.find(test.recorded, history.rfind("<scan>")), std::string::npos) << history;
        EXPECT_NE(("<othererrors>0<" + File("accumulators.xml")).find(test.counted), std::string::npos);
    }
}

TEST_F(Scan, KeepsBlankPagesToItself)
{
    Open("inquiry everything\n");
    for (const char* const setting : {"<id>blankimagemode</id><value>content</value>", "<id>blankimagecontent</id><value>5</value>"})
        ASSERT_EQ(Status("set", setting), "success") << setting;
    EXPECT_EQ(Run("sheet blankimagecontent=5\nsheet blankimagecontent=6\nsheet\n"), "front2 rear2 front3 rear3 endofoutput");
    EXPECT_EQ(ImageEnds().size(), 6u);
}

TEST_F(Scan, LeavesCopiesForThoseWhoLookForAFault)
{
    Open("", "<debug><imagestoapp>on</imagestoapp></debug>");
    EXPECT_EQ(Run("sheet\n"), "front1 rear1 endofoutput");
    int copies = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(m_installation.Var()))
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
    EXPECT_EQ(Run("sheet\ndisconnected\n"), "front1 rear1 disconnected");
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
    EXPECT_EQ(Run("sheet\n"), "front1 rear1 endofoutput");
}

}  // namespace
