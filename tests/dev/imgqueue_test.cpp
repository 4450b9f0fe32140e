// The queue between the scan and the front end.

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "dev/scan/dev_cimgqueue.h"
#include "tests/support/driver/database.h"

namespace {

class ImageQueue : public testing::Test {
protected:
    EDEVSTS Push(EDEVSTS status, const std::string& report = "")
    {
        // An empty report is passed as null, an entry that has none. The 7 is the image count,
        // which comes back from Pop as "#7".
        return m_queue.Push(status, report.empty() ? nullptr : report.c_str(), nullptr, 7, 0, 0, 0, true);
    }

    // "status:report", and the count when there is one
    std::string Pop()
    {
        // The buffer has the full size that a report may take; c_str() below cuts the text at its
        // terminator.
        std::string report(COsMem::ReportimageSize(), '\0');
        int images = 0;
        const EDEVSTS status = m_queue.Pop(report.data(), static_cast<int>(report.size()), &images, nullptr, nullptr,
                                           nullptr, nullptr, 0, true);
        return std::to_string(status) + ":" + report.c_str() + (images ? "#" + std::to_string(images) : "");
    }

    OsTestInstallation m_installation;
    OsTestDriverServices m_services;
    // Room for four entries, on which the numbers in the tests rest.
    CImgQueue m_queue{4, nullptr};
};

TEST_F(ImageQueue, HandsOutWhatCameInItsOrder)
{
    // Nine entries pass through a queue of four, so the positions have to wrap, and each round
    // must leave it empty for the next.
    for (int round = 0; round < 3; ++round) {  // around the end of the ring
        Push(DEV_STS_SUCCESS, "one");
        Push(DEV_STS_USERINPUT, "question");
        Push(DEV_STS_ENDOFSHEET);
        EXPECT_EQ(Pop(), "0:one#7");
        // The question was pushed with the count 7 as well, but only a successful entry hands its
        // count out.
        EXPECT_EQ(Pop(), "30:question");
        EXPECT_EQ(Pop(), "26:");
        // 17 isn't an entry: it is what Pop answers when the queue is empty.
        EXPECT_EQ(Pop(), "17:");
    }
}

TEST_F(ImageQueue, RefusesWhatItCannotHoldAndStaysAsItWas)
{
    // One character of the size belongs to the terminator, so a report may be one shorter than the
    // buffer; a longer one is refused, not cut.
    const std::string longest(COsMem::ReportimageSize() - 1, 'x');
    EXPECT_EQ(Push(DEV_STS_SUCCESS, longest + "x"), DEV_STS_LOWMEMORY);
    EXPECT_EQ(Push(DEV_STS_SUCCESS, longest), DEV_STS_SUCCESS);
    // With the long report these make four. That all three fit shows that the refused one took no
    // place.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(Push(DEV_STS_ENDOFSHEET), DEV_STS_SUCCESS);
    EXPECT_EQ(Push(DEV_STS_SUCCESS, "one too many"), DEV_STS_LOWMEMORY);
    EXPECT_TRUE(m_installation.IsLogged("imgqueue: is full..."));

    EXPECT_TRUE(m_queue.IsFull(1));
    // Four entries are queued, but only one is an image, so a limit of one is reached and a limit
    // of two isn't.
    EXPECT_FALSE(m_queue.IsFull(2)) << "ends of sheets take no place of an image";
    EXPECT_EQ(Pop(), "0:" + longest + "#7");
    m_queue.ResetAll();
    EXPECT_EQ(Pop(), "17:");
    EXPECT_EQ(Push(DEV_STS_SUCCESS, "again"), DEV_STS_SUCCESS);
    EXPECT_EQ(Pop(), "0:again#7");
}

TEST_F(ImageQueue, KnowsTheLastImageOfASheet)
{
    const std::string more = "<cameratype>front</cameratype><endofsheet>false</endofsheet>";
    const std::string last = "<cameratype>rear</cameratype><endofsheet>true</endofsheet>";
    const std::string flatbed = "<cameratype>flatbed</cameratype><endofsheet>false</endofsheet>";
    const struct {
        const char* what;
        std::vector<std::pair<EDEVSTS, std::string>> entries;
        bool skipadf;
        bool lookatflatbed;
        // 1 means that the sheet ended behind an image that didn't say so, and 0 that there is
        // nothing to add. With -1 it can't be told yet, as nothing follows the image.
        int ends;
    } cases[] = {
        {"nothing queued", {}, false, false, 0},
        {"nothing behind it yet", {{DEV_STS_SUCCESS, more}}, false, false, -1},
        {"another image behind it", {{DEV_STS_SUCCESS, more}, {DEV_STS_SUCCESS, last}}, false, false, 0},
        {"the sheet's end behind it", {{DEV_STS_SUCCESS, more}, {DEV_STS_ENDOFSHEET, ""}}, false, false, 1},
        {"the job's end behind it", {{DEV_STS_SUCCESS, more}, {DEV_STS_ENDOFJOB, ""}}, false, false, 1},
        {"it says so itself", {{DEV_STS_SUCCESS, last}, {DEV_STS_ENDOFSHEET, ""}}, false, false, 0},
        {"the feeder isn't looked at", {{DEV_STS_SUCCESS, more}, {DEV_STS_ENDOFSHEET, ""}}, true, false, 0},
        {"the flatbed isn't looked at", {{DEV_STS_SUCCESS, flatbed}, {DEV_STS_ENDOFSHEET, ""}}, false, false, 0},
        {"the flatbed is", {{DEV_STS_SUCCESS, flatbed}, {DEV_STS_ENDOFSHEET, ""}}, false, true, 1},
    };
    for (const auto& test : cases) {
        // The cases share one queue, so what the one before left has to go.
        m_queue.ResetAll();
        for (const auto& [status, report] : test.entries)
            Push(status, report);
        EXPECT_EQ(m_queue.CheckEndOfSheetStatus(test.skipadf, test.lookatflatbed), test.ends) << test.what;
    }
}

}  // namespace
