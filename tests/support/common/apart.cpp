// Several tests of one run get a process each, as with ctest: the services and the driver start only once in one.

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

namespace {

// The report that --gtest_output asks for. Each process writes its own; they are joined in the end.
class TestsReport {
public:
    // With "json:out/r.json" the path becomes out/r.json, with plain "xml" it becomes
    // test_detail.xml. Without the flag it stays empty, so that Take finds nothing to read and
    // Write does nothing.
    TestsReport() : m_json(GTEST_FLAG_GET(output).starts_with("json"))
    {
        const std::string output = GTEST_FLAG_GET(output);
        const size_t colon = output.find(':');
        if (!output.empty())
            m_path = colon == output.npos ? "test_detail." + output : output.substr(colon + 1);
        if (m_path.ends_with('/')) {
            printf("--gtest_output: of several tests a report goes to a file, not to a folder\n");
            exit(EXIT_FAILURE);
        }
        // A report left by an earlier run would otherwise be taken for that of a test that crashes
        // before it writes one.
        Remove();
    }

    void Take()
    {
        std::stringstream file;
        file << std::ifstream(m_path).rdbuf();
        const std::string text = file.str();
        // Only the inner part is kept, as Write puts one frame around all the suites. The space in
        // the XML search text keeps it from matching the outer testsuites element.
        const size_t begin = m_json ? text.find('[') + 1 : text.find("<testsuite ");
        const size_t end = text.rfind(m_json ? "]" : "</testsuites>");
        if (end == text.npos)
            return;  // it has crashed
        m_suites += (m_json && !m_suites.empty() ? "," : "") + text.substr(begin, end - begin);
        Remove();
    }

    void Write() const
    {
        if (!m_path.empty())
            std::ofstream(m_path) << (m_json ? "{\"name\": \"AllTests\", \"testsuites\": ["
                                             : "<testsuites name=\"AllTests\">\n  ")
                                  << m_suites << (m_json ? "]}\n" : "</testsuites>\n");
    }

private:
    void Remove() const { unlink(m_path.c_str()); }

    bool m_json;
    std::string m_path;
    std::string m_suites;
};

class TestsApart : public testing::EmptyTestEventListener {
    static constexpr char kApart[] = "SUITE_TEST_APART";

    // Why it has failed, or nothing.
    static std::string Run(const std::string& name)
    {
        // Text still in the buffers would be copied by the fork and printed by both processes.
        fflush(nullptr);
        const pid_t process = fork();
        if (process == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            for (const char* const share : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"})
                unsetenv(share);  // this one was chosen already
            setenv(kApart, "1", /*overwrite=*/1);
            GTEST_FLAG_SET(filter, name);
            // This comes back to OnTestProgramStart, which returns early because of the variable
            // set above, and gtest then runs the one test. The exit keeps the child out of the
            // parent's loop.
            exit(RUN_ALL_TESTS());
        }
        // Not zero, so that a wait that fails counts as a failed test.
        int status = -1;
        if (waitpid(process, &status, 0) == process && status == 0)
            return "";
        return "[  FAILED  ] " + name + (WIFSIGNALED(status) ? std::string(": ") + strsignal(WTERMSIG(status)) : "") + "\n";
    }

    void OnTestProgramStart(const testing::UnitTest& program) override
    {
        if (getenv(kApart)) {
            GTEST_FLAG_SET(repeat, 1);  // a test that begins anew in a sandbox has the whole command line again
            return;
        }
        const int count = program.test_to_run_count();
        if (count == 0 || (count == 1 && GTEST_FLAG_GET(repeat) == 1))
            return;
        TestsReport report;
        std::string failed;
        // Only the loops over rounds and tests ask this; after a failure with fail_fast the
        // remaining suites are passed through without running anything.
        const auto goeson = [&] { return failed.empty() || !GTEST_FLAG_GET(fail_fast); };
        for (int rounds = GTEST_FLAG_GET(repeat); rounds != 0 && goeson(); --rounds)  // endless below zero
            for (int suite = 0; suite < program.total_test_suite_count(); ++suite) {
                const testing::TestSuite& tests = *program.GetTestSuite(suite);
                for (int test = 0; test < tests.total_test_count() && goeson(); ++test) {
                    // The filter and the sharding have been applied before this event, so this
                    // skips tests of other shards too.
                    if (!tests.GetTestInfo(test)->should_run())
                        continue;
                    failed += Run(std::string(tests.name()) + "." + tests.GetTestInfo(test)->name());
                    report.Take();
                }
            }
        report.Write();
        printf("\n%d tests, each in a process of its own:\n%s", count,
               failed.empty() ? "[  PASSED  ] all\n" : failed.c_str());
        // Leaving from within the event keeps gtest from running the tests once more in this
        // process.
        exit(!failed.empty());
    }
};

// Registers before main runs; the list of listeners owns the object and deletes it.
const bool s_apart = (testing::UnitTest::GetInstance()->listeners().Append(new TestsApart), true);

}  // namespace
