// Sets the scanner's modifiable settings to the values on offer, one at a time, and sends the
// set-up after each. SettingsAreTaken opens the device once, walks the datums, takes candidates
// from ValuesOf and restores the former value before the next datum. Refusals are collected by the
// module and checked at the end.
#define OS_UNIT "test"
// Whatever the driver offers its users, the scanner must be able to take.

#include <gmock/gmock.h>

#include "db/core/settings/db_cdbdatum.h"
#include "dev/dev_cdev.h"
#include "os/core/os_habits.h"
#include "tests/support/driver/database.h"
#include "tests/support/driver/module.h"

namespace {

class Offered : public testing::TestWithParam<const char*> {
protected:
    // The values that the user may choose; of a range its ends.
    std::vector<int> ValuesOf(CDbDatum* datum)
    {
        // A range from 1 to 9 gives just 1 and 9. Containers other than range and enum give an
        // empty list and are passed over.
        if (datum->GetContainerType() == DB_CONTAINERTYPE_RANGE)
            return {m_database->RangeGetCurrentMin(datum), m_database->RangeGetCurrentMax(datum)};
        std::vector<int> values;
        if (datum->GetContainerType() == DB_CONTAINERTYPE_ENUM)
            for (int i = 0; i < m_database->EnumGetCurrentItemCount(datum); ++i)
                values.push_back(m_database->EnumGetCurrentItem(datum, i));
        return values;
    }

    OsTestInstallation m_installation;
    OsTestModule m_module{m_installation, std::string("inquiry ") + GetParam() + "\nsheet\n"};
    OsTestDriverServices m_services{0};
    OsTestDatabase m_database{""};
    CDev m_device{m_database.Get(), nullptr, nullptr, nullptr, nullptr};
};

TEST_P(Offered, SettingsAreTaken)
{
    ASSERT_EQ(m_device.InterfaceOpen(DEV_DRIVER_APPLICATION), 0);
    ASSERT_EQ(m_device.SessionBegin(nullptr), 0);
    // Drops the commands of the opening.
    m_module.Tasks();
    int taken = 0;
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum)) {
        if (datum->GetWindow() != 0 || !datum->IsModifiable() || datum->GetDeviceData() != DB_DEVICEDATA_SETTINGS)
            continue;
        const int former = datum->GetCurrentLongNoCallback();
        for (const int value : ValuesOf(datum)) {
            // What the database itself rejects never reaches the scanner.
            if (m_database->SetCurrentLong(datum, value, false) != DB_STS_SUCCESS)
                continue;
            EXPECT_EQ(m_device.SetAttributes(false, false), 0) << datum->GetName() << " " << value;
            ++taken;
        }
        m_database->SetCurrentLong(datum, former, false);
    }
    // Without this the test would pass even if the filter skipped everything.
    EXPECT_GT(taken, 100);
    for (const std::string& task : m_module.Tasks(true)) {
        EXPECT_FALSE(task.starts_with("refused")) << task;
    }
    m_device.InterfaceClose();
}

// The parameter becomes the test's name, so it may hold only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, Offered, testing::Values("feeder", "everything"),
                         [](const auto& scanner) { return scanner.param; });

}  // namespace
