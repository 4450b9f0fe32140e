/*
 * Runs a program as a child process with its input and its joined output in the test's hands, over
 * a socket and a pipe or over a pseudo-terminal. Output is read only while a call waits or asks
 * for it, and gathers in one text that the searches walk through. The exit status is fetched once
 * and kept, and later calls answer from it.
 */
#include "tests/support/common/command.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <stdexcept>
#include <utility>

bool OsTestWaitUntil(const std::function<bool()>& condition, int ms)
{
    constexpr int kPatienceAfterFailureMs = 10000;
    if (testing::Test::HasFailure())
        ms = std::min(ms, kPatienceAfterFailureMs);
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
    // The condition is asked before the clock, so even 0 ms gives it one try. The pauses grow from
    // 0.5 ms by 0.25 ms up to 20 ms, which keeps short waits quick and long ones cheap.
    for (useconds_t pause = 500; !condition(); pause = std::min<useconds_t>(pause + 250, 20000)) {
        if (std::chrono::steady_clock::now() >= end)
            return false;
        usleep(pause);
    }
    return true;
}

OsTestCommand::OsTestCommand(const std::vector<std::string>& words, bool terminal) : m_terminal(terminal)
{
    for (const std::string& word : words)
        m_words += word + " ";
    // The input is a socket, so that a line for a program that has ended raises no signal.
    int input[2];
    int output[2];
    if (terminal) {
        output[0] = posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC);
        unlockpt(output[0]);
        output[1] = open(ptsname(output[0]), O_RDWR | O_NOCTTY | O_CLOEXEC);
        // Both directions share one terminal, but with descriptors of their own, so that the input
        // and output ends can be closed separately as with the socket and the pipe.
        for (const int end : {0, 1})
            input[end] = fcntl(output[end], F_DUPFD_CLOEXEC, 0);
    } else if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, input) != 0 || pipe2(output, O_CLOEXEC) != 0) {
        throw std::runtime_error("no pipes for " + words.front());
    }
    m_input = input[0];
    m_output = output[0];

    posix_spawn_file_actions_t streams;
    posix_spawn_file_actions_init(&streams);
    posix_spawn_file_actions_adddup2(&streams, input[1], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&streams, output[1], STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&streams, output[1], STDERR_FILENO);
    std::vector<char*> arguments;
    for (const std::string& word : words)
        arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);
    const int error = posix_spawnp(&m_pid, arguments[0], &streams, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&streams);
    close(input[1]);
    // While this process held the writing end, reading would never come to the end of the output.
    close(output[1]);
    if (error != 0)
        throw std::runtime_error("can't start " + words.front());
}

OsTestCommand::~OsTestCommand()
{
    if (testing::Test::HasFailure() && Wait(0) != kStillRuns)
        printf("%sended with %d\n", m_words.c_str(), m_status);
    // Also collects the killed process. It must precede the closing, as waiting still reads the
    // output.
    Stop(SIGKILL);
    close(m_input);
    close(m_output);
}

void OsTestCommand::Say(const std::string& line)
{
    const std::string text = line + "\n";
    (void)!(m_terminal ? write(m_input, text.data(), text.size()) : send(m_input, text.data(), text.size(), MSG_NOSIGNAL));
}

// On a terminal, Ctrl-D stands for the end of input; closing the descriptor wouldn't do, as
// m_output keeps the terminal open. The socket is shut for writing only.
void OsTestCommand::CloseInput()
{
    (void)!(m_terminal ? write(m_input, "\x04", 1) : shutdown(m_input, SHUT_WR));
}

// The time limit ends the loop only when nothing is ready to read, so 0 ms takes in what has
// already arrived.
bool OsTestCommand::ReadUntil(const std::function<bool()>& condition, int ms)
{
    using namespace std::chrono;
    const auto end = steady_clock::now() + milliseconds(ms);
    while (!condition()) {
        pollfd stream = {m_output, POLLIN, 0};
        const auto left = duration_cast<milliseconds>(end - steady_clock::now()).count();
        if (m_outputended || poll(&stream, 1, left > 0 ? static_cast<int>(left) : 0) == 0)
            return false;
        char chunk[4096];
        const ssize_t count = read(m_output, chunk, sizeof chunk);
        // A terminal whose other side is closed gives an error instead of 0, so both count as the
        // end.
        m_outputended = count <= 0;
        m_text.append(chunk, count > 0 ? static_cast<size_t>(count) : 0);
    }
    return true;
}

bool OsTestCommand::WaitFor(const std::string& text, int ms, std::string* skipped)
{
    size_t at = 0;
    if (!ReadUntil([&] { return (at = m_text.find(text, m_found)) != std::string::npos; }, ms))
        return false;
    if (skipped)
        *skipped = m_text.substr(m_found, at - m_found);
    // In "a ready b ready" the first search for "ready" skips "a " and sets this to 7, the second
    // skips " b " and sets it to 15. A failed search leaves it unchanged.
    m_found = at + text.size();
    return true;
}

bool OsTestCommand::WaitForEndOfOutput(int ms)
{
    return ReadUntil([this] { return m_outputended; }, ms);
}

const std::string& OsTestCommand::Output()
{
    WaitForEndOfOutput(0);
    return m_text;
}

int OsTestCommand::Wait(int ms)
{
    OsTestWaitUntil(
        [this] {
            Output();  // a full pipe would hold it up
            // A process can be collected only once, hence the check of m_status first. Exit code 3
            // gives 3, SIGKILL gives 128 + 9 = 137.
            if (int status = 0; m_status == kStillRuns && waitpid(m_pid, &status, WNOHANG) == m_pid)
                m_status = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
            return m_status != kStillRuns;
        },
        ms);
    return m_status;
}

int OsTestCommand::Stop(int signal, int ms)
{
    // Once the process is collected, its number may belong to another one.
    if (m_status == kStillRuns)
        kill(m_pid, signal);
    return Wait(ms);
}
