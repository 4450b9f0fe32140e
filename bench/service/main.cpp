#include <cstdlib>
#include <filesystem>

#include "bench/service/rows.h"

// A sandbox takes the place of the process that asks for it, so each row gets a process.
int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    if (GTEST_FLAG_GET(filter) != "*")
        return RUN_ALL_TESTS();
    int failed = 0;
    const testing::UnitTest& all = *testing::UnitTest::GetInstance();
    for (int suite = 0; suite < all.total_test_suite_count(); ++suite)
        for (int index = 0; index < all.GetTestSuite(suite)->total_test_count(); ++index) {
            const testing::TestInfo& row = *all.GetTestSuite(suite)->GetTestInfo(index);
            const std::string command = "'" + std::filesystem::read_symlink("/proc/self/exe").string() +
                                        "' --gtest_brief=1 --gtest_filter=" + row.test_suite_name() + "." + row.name();
            failed |= system(command.c_str()) != 0;
        }
    return failed;
}
