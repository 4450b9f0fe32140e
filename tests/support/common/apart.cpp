// Several tests of one run get a process each, as with ctest: the services and the driver start only once in one.

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

namespace {

class TestsApart : public testing::EmptyTestEventListener {
    static bool Passes(const std::string& name)
    {
        fflush(nullptr);
        const pid_t process = fork();
        if (process == 0) {
            GTEST_FLAG_SET(filter, name);
            exit(RUN_ALL_TESTS());
        }
        int status = -1;
        return waitpid(process, &status, 0) == process && status == 0;
    }

    void OnTestProgramStart(const testing::UnitTest& program) override
    {
        if (program.test_to_run_count() < 2)
            return;
        std::string failed;
        for (int suite = 0; suite < program.total_test_suite_count(); ++suite) {
            const testing::TestSuite& tests = *program.GetTestSuite(suite);
            for (int test = 0; test < tests.total_test_count(); ++test) {
                const std::string name = std::string(tests.name()) + "." + tests.GetTestInfo(test)->name();
                if (tests.GetTestInfo(test)->should_run() && !Passes(name))
                    failed += "[  FAILED  ] " + name + "\n";
            }
        }
        printf("\n%d tests, each in a process of its own:\n%s", program.test_to_run_count(),
               failed.empty() ? "[  PASSED  ] all\n" : failed.c_str());
        exit(!failed.empty());
    }
};

const bool s_apart = (testing::UnitTest::GetInstance()->listeners().Append(new TestsApart), true);

}  // namespace
