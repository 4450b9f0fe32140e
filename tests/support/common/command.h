#pragma once
// A program that a test starts, talks to and waits for.

#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

// For whatever a test only waits for: nobody but a failing one waits so long, however busy the computer is. What is to be
// seen as a hang must last longer. A limit that is promised to users is a number of its own.
constexpr int kTestPatienceMs = 120000;

// False when it doesn't come true in time, of which a test that has failed gets little.
bool OsTestWaitUntil(const std::function<bool()>& condition, int ms = kTestPatienceMs);

class OsTestCommand {
public:
    static constexpr int kStillRuns = -1;

    // The program (a path, or a name in PATH) and its arguments. Its output and error output come as one text.
    explicit OsTestCommand(const std::vector<std::string>& words, bool terminal = false);
    ~OsTestCommand();  // kills it if it still runs; when the test has failed, it tells how an ended one ended
    OsTestCommand(const OsTestCommand&) = delete;
    OsTestCommand& operator=(const OsTestCommand&) = delete;

    pid_t Pid() const { return m_pid; }
    void Say(const std::string& line);
    void CloseInput();

    // Waits until it has printed the text, behind what earlier calls found. skipped: what stood before the text.
    bool WaitFor(const std::string& text, int ms = kTestPatienceMs, std::string* skipped = nullptr);
    bool WaitForEndOfOutput(int ms = kTestPatienceMs);
    const std::string& Output();  // all of it so far

    // Its exit status, 128 + the signal that ended it, or kStillRuns.
    int Wait(int ms = kTestPatienceMs);
    int Stop(int signal, int ms = kTestPatienceMs);

private:
    bool ReadUntil(const std::function<bool()>& condition, int ms);

    std::string m_words;
    pid_t m_pid = 0;
    int m_input = -1;
    int m_output = -1;
    const bool m_terminal;
    bool m_outputended = false;
    int m_status = kStillRuns;
    std::string m_text;
    size_t m_found = 0;
};
