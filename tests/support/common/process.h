#pragma once
// A second process of a test. Make it while the test has one thread only, before any services start; it waits for Go.

#include <sys/types.h>

#include <functional>

class OsTestProcess {
public:
    // The body's process ends with 0, or with 1 when an expectation in it failed.
    explicit OsTestProcess(const std::function<void()>& body);
    ~OsTestProcess();  // kills it if it still runs
    OsTestProcess(const OsTestProcess&) = delete;
    OsTestProcess& operator=(const OsTestProcess&) = delete;

    void Go();
    int Wait();  // its status as waitpid gives it
    pid_t Pid() const { return m_pid; }

private:
    pid_t m_pid;
    int m_go;
};
