/*
 * Runs the wanted rows one after another, each in a process started through the sandbox tool. The
 * same program plays both parts: without ZOR_SANDBOX it walks the registered tests and calls
 * itself again with a filter that names one row. With ZOR_SANDBOX, or to list the tests, it hands
 * over to googletest at once.
 */
#include <fnmatch.h>

#include <cstdlib>
#include <filesystem>
#include <sstream>

#include "bench/service/rows.h"

namespace {

bool MatchesAny(const std::string& patterns, const std::string& name)
{
    std::istringstream list(patterns);
    for (std::string pattern; getline(list, pattern, ':');)
        if (fnmatch(pattern.c_str(), name.c_str(), 0) == 0)
            return true;
    return false;
}

// The filter is "wanted:wanted-unwanted:unwanted", as everywhere.
bool IsWanted(const std::string& name)
{
    const std::string filter = GTEST_FLAG_GET(filter);
    const size_t minus = filter.find('-');
    // "-A.b" has its minus at 0 and wants all but A.b. Without a '-', minus is npos and the whole
    // text is the wanted part.
    return (minus == 0 || MatchesAny(filter.substr(0, minus), name)) &&
           (minus == filter.npos || !MatchesAny(filter.substr(minus + 1), name));
}

}  // namespace

// Each row gets a sandbox of its own.
int main(int argc, char** argv)
{
    testing::InitGoogleTest(&argc, argv);
    // InitGoogleTest takes its own flags out of argv, so whatever is left is unknown.
    if (argc > 1) {
        fprintf(stderr, "usage: suite_bench_service [--gtest_list_tests] [--gtest_filter=PATTERNS]\n");
        return 2;
    }
    if (GTEST_FLAG_GET(list_tests) || getenv("ZOR_SANDBOX"))
        return RUN_ALL_TESTS();
    int failed = 0;
    const testing::UnitTest& all = *testing::UnitTest::GetInstance();
    for (int suite = 0; suite < all.total_test_suite_count(); ++suite)
        for (int index = 0; index < all.GetTestSuite(suite)->total_test_count(); ++index) {
            const testing::TestInfo& row = *all.GetTestSuite(suite)->GetTestInfo(index);
            const std::string name = std::string(row.test_suite_name()) + "." + row.name();
            const std::string command = "'" SUITE_SOURCE_DIR "/tools/sandbox' --keep '" SUITE_BUILD_DIR "' '" +
                                        std::filesystem::read_symlink("/proc/self/exe").string() +
                                        "' --gtest_brief=1 --gtest_filter=" + name;
            // The && keeps unwanted rows from starting. The |= remembers a failure while the loop
            // goes on.
            failed |= IsWanted(name) && system(command.c_str()) != 0;
        }
    return failed;
}
