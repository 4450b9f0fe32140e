/*
 * Forks at once but holds the child at a pipe until Go writes a byte; Wait reaps it and clears
 * m_pid, by which the destructor knows that nothing is left to kill.
 */
#include "tests/support/common/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <utility>

OsTestProcess::OsTestProcess(const std::function<void()>& body)
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        abort();
    m_go = ends[1];
    m_pid = fork();
    if (m_pid != 0) {
        close(ends[0]);
        return;
    }
    // While the child held this end, its read would never see the parent close the pipe without
    // Go.
    close(ends[1]);
    char go;
    if (read(ends[0], &go, 1) != 1)
        _exit(1);
    body();
    _exit(testing::Test::HasFailure());
}

OsTestProcess::~OsTestProcess()
{
    if (m_pid > 0) {
        kill(m_pid, SIGKILL);
        Wait();
    }
    close(m_go);
}

void OsTestProcess::Go()
{
    EXPECT_EQ(write(m_go, "g", 1), 1);
}

int OsTestProcess::Wait()
{
    int status = 0;
    waitpid(std::exchange(m_pid, 0), &status, 0);
    return status;
}
