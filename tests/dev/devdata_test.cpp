// What stays on disk about a scanner.

#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "dev/data/dev_cdevdata.h"
#include "dev/data/dev_cdevdata_files.h"
#include "dev/dev_cdev.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "tests/support/driver/database.h"

namespace {

// Selects the unit whose files are written; paths and calls have to use the same one, or a test
// would look at the wrong file.
constexpr EDBID_FIRMWARE kFeeder = DB_ID_FIRMWARE_ENUM_ADF;

// The order of the members matters: the data object is given the database's pointer, so it is
// declared last and destroyed first, while database, services and installation still exist.
class DeviceData : public testing::Test {
protected:
    std::string Path(const char* name) { return DevDataPath(m_database.Get(), kFeeder, name); }
    std::string File(const char* name) { return OsTestInstallation::Read(Path(name)); }

    // The day also sets the counts, so a record can be recognised by them: day 2 gives 4 images
    // and 2 pages.
    void AddScan(int day, EDEVSTS outcome)
    {
        const OsTimeRecord start = {2025, 3, 0, static_cast<uint16_t>(day), 10, 0, 0, 0};
        EXPECT_EQ(m_data.CreateScanHistory(kFeeder, m_database.Get(), outcome, &start, 0, 2 * day, day), 0);
    }

    OsTestInstallation m_installation;
    OsTestDriverServices m_services;
    OsTestDatabase m_database;
    CDevData m_data{nullptr, m_database.Get(), nullptr};
};

TEST_F(DeviceData, TroublesAddUpWhoeverCounts)
{
    // Nothing to add: two counts are 0, and the 9 belongs to a flag that is false. The file stays
    // without content.
    EXPECT_EQ(m_data.IncrementAccumulators(kFeeder, true, 0, true, 0, false, 9, m_database.Get()), 0);
    EXPECT_EQ(File("accumulators.xml"), "");

    constexpr int kThreads = 4;
    constexpr int kTimes = 10;
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i)
        threads.emplace_back([this] {
            // All threads share one object and one file, and each call adds to the totals already
            // there. 4 threads times 10 calls give 80 multifeeds at 2 a call and 40 paper jams at
            // 1; an update lost between reading and writing would show as a smaller sum.
            for (int n = 0; n < kTimes; ++n)
                m_data.IncrementAccumulators(kFeeder, true, 2, true, 1, true, 0, m_database.Get());
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(File("accumulators.xml"),
              "<accumulators>\n\t<multifeeds>80</multifeeds>\n\t<paperjams>40</paperjams>\n"
              "\t<othererrors>0</othererrors>\n</accumulators>\n");
}

TEST_F(DeviceData, TheHistorySurvivesHalfARecord)
{
    AddScan(1, DEV_STS_ENDOFJOB);
    const std::string whole = File("scanhistory.xml");
    // One full record followed by the first half of another, as a write that broke off would leave
    // it. The records added next must still be readable.
    OsTestInstallation::Write(Path("scanhistory.xml"), whole + whole.substr(0, whole.size() / 2));
    AddScan(2, DEV_STS_PAPERJAM);
    AddScan(3, DEV_STS_DISCONNECTED);

    const std::string out = m_installation.Var("/history");
    // Midnight of 2 March leaves out the scan of 1 March and keeps those of the 2nd and 3rd.
    const OsTimeRecord since = {2025, 3, 0, 2, 0, 0, 0, 0};
    EXPECT_EQ(m_data.UnpackScanHistory(Path("scanhistory.xml").c_str(), out.c_str(), &since), 0);
    const std::string scan =
        "</time><status>PAPERJAM</status><devicetype>adf</devicetype><images>4</images>"
        "<pages>2</pages><multifeeds>0</multifeeds></scan>\n";
    const std::string recent = OsTestInstallation::Read(out);
    // Found at position 0, so neither the old scan nor the broken half comes before the record of
    // 2 March.
    EXPECT_EQ(recent.find("<scanhistory>\n\t<scan><time>20250302100000000" + scan), 0u) << recent;
    EXPECT_EQ(recent.find("ENDOFJOB"), std::string::npos);
    EXPECT_NE(recent.find("DISCONNECTED"), std::string::npos);
    // Without a start time, the scan of 1 March is included as well.
    EXPECT_EQ(m_data.UnpackScanHistory(Path("scanhistory.xml").c_str(), out.c_str(), nullptr), 0);
    EXPECT_NE(OsTestInstallation::Read(out).find("ENDOFJOB"), std::string::npos);
    EXPECT_EQ(m_data.UnpackScanHistory(Path("nothing").c_str(), out.c_str(), nullptr), OS_STS_FILE_NOTFOUND);
}

TEST_F(DeviceData, TheOnlineFileBelongsToWhoHasTheScannerOpen)
{
    // A second object over the same database plays the other user of the scanner.
    CDevData other(nullptr, m_database.Get(), nullptr);
    EXPECT_EQ(m_data.CreateOnlineFile(kFeeder, m_database.Get()), 0);
    EXPECT_NE(other.CreateOnlineFile(kFeeder, m_database.Get()), 0);
    // Must have no effect, since this object never got the file; the owner's file is still there
    // afterwards.
    other.DestroyOnlineFile(kFeeder);
    EXPECT_TRUE(COsFile::Exists(Path("online").c_str()));
    m_data.DestroyOnlineFile(kFeeder);
    EXPECT_FALSE(COsFile::Exists(Path("online").c_str()));
    // Once the owner has removed its file, the one refused before succeeds.
    EXPECT_EQ(other.CreateOnlineFile(kFeeder, m_database.Get()), 0);
}

}  // namespace
