#define OS_UNIT "os_coscfg"
#include "os/config/os_coscfg_text.h"

#include <errno.h>
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <strings.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <chrono>

#include "os/core/os_guards.h"
#include "os/core/os_process.h"
#include "os/files/os_trustedfile.h"
#include "os/xml/os_cosxml.h"

namespace {

using CfgClock = std::chrono::steady_clock;
constexpr CfgClock::time_point kCfgNever = CfgClock::time_point::max();

int CfgMsUntil(CfgClock::time_point end)
{
    return static_cast<int>(
        std::max<int64_t>(0, std::chrono::ceil<std::chrono::milliseconds>(end - CfgClock::now()).count()));
}

// 0 at the end of the input or of the time, and when nobody wants it any more.
ssize_t CfgReadSome(int descriptor, char* buffer, size_t size, CfgClock::time_point end, int unwanted)
{
    for (pollfd inputs[] = {{descriptor, POLLIN, 0}, {unwanted, POLLIN, 0}}; CfgClock::now() < end;) {
        if (end != kCfgNever && poll(inputs, std::size(inputs), CfgMsUntil(end)) <= 0)
            continue;
        if (inputs[1].revents)
            return 0;
        if (const ssize_t count = read(descriptor, buffer, size); count >= 0 || errno != EINTR)
            return count;
    }
    return 0;
}

// Up to size - 1 bytes; the text is always terminated.
ssize_t CfgReadUpTo(int descriptor, char* buffer, size_t size, CfgClock::time_point end = kCfgNever, int unwanted = -1)
{
    size_t length = 0;
    while (length + 1 < size) {
        const ssize_t count = CfgReadSome(descriptor, buffer + length, size - 1 - length, end, unwanted);
        if (count <= 0)
            break;
        length += static_cast<size_t>(count);
    }
    buffer[length] = 0;
    return static_cast<ssize_t>(length);
}

// In a process group of its own, so that what it starts can be ended with it. 0 when it doesn't start.
pid_t CfgStartProgram(const char* const* arguments, int output, bool errors)
{
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    if (errors)
        posix_spawn_file_actions_adddup2(&actions, output, STDERR_FILENO);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
    pid_t child = 0;
    const int error = OsStartProgram(child, arguments, &actions, &attributes);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    return error ? 0 : child;
}

// False when it had to be killed. The host program may have asked the system to reap its children; then there is nothing to
// wait for.
bool CfgAwaitProgram(pid_t child, CfgClock::time_point end)
{
    constexpr useconds_t kLookUs = 200;
    for (; CfgClock::now() < end; usleep(kLookUs))
        if (waitpid(child, nullptr, WNOHANG) != 0)
            return true;
    kill(-child, SIGKILL);
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return false;
}

}  // namespace

ssize_t OsCfgReadText(const char* path, char* buffer, size_t size, bool* own)
{
    buffer[0] = 0;
    const OsOpenedFile file = OsPathOpen(path, O_RDONLY);
    const ssize_t length = !file ? -1 : CfgReadUpTo(file.Get(), buffer, size);
    if (own)
        *own = OsIsOwnFile(file);  // last: others may have written until now
    return length;
}

bool OsCfgNeedsOwnFile(std::string_view setting)
{
    constexpr std::string_view kNames[] = {
#define OS_CFG_TAG(number, symbol, name, value)
#define OS_CFG_OWN_TAG(number, symbol, name, value) name,
#include "os/config/os_coscfg_tags.inc"
#undef OS_CFG_TAG
    };
    return std::ranges::any_of(kNames, [=](std::string_view name) { return OsCfgIsSame(name, setting); });
}

ssize_t OsCfgReadProgram(const char* const* arguments, char* buffer, size_t size, bool errors, int ms, int unwanted)
{
    buffer[0] = 0;
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return -1;
    OsDescriptor output(ends[0]);
    OsDescriptor input(ends[1]);
    const pid_t child = CfgStartProgram(arguments, input.Get(), errors);
    if (!child)
        return -1;
    input.Reset();

    const CfgClock::time_point end = CfgClock::now() + std::chrono::milliseconds(ms);
    const ssize_t length = CfgReadUpTo(output.Get(), buffer, size, end, unwanted);
    char rest[4096];
    while (CfgReadSome(output.Get(), rest, sizeof rest, end, unwanted) > 0) {
    }
    pollfd call = {unwanted, POLLIN, 0};
    return CfgAwaitProgram(child, poll(&call, 1, 0) > 0 ? CfgClock::now() : end) ? length : -1;
}

std::string OsCfgLower(std::string_view text)
{
    std::string lower(text);
    for (char& c : lower)
        c = static_cast<char>(tolower(static_cast<unsigned char>(c)));
    return lower;
}

std::string_view OsCfgTrim(std::string_view text)
{
    constexpr std::string_view kBlanks = " \t\r\n\v\f";
    const size_t begin = text.find_first_not_of(kBlanks);
    return begin == std::string_view::npos ? std::string_view()
                                           : text.substr(begin, text.find_last_not_of(kBlanks) + 1 - begin);
}

std::string OsCfgReplaceAll(std::string text, std::string_view find, std::string_view put)
{
    for (size_t at = text.find(find); at != std::string::npos; at = text.find(find, at + put.size()))
        text.replace(at, find.size(), put);
    return text;
}

bool OsCfgIsSame(std::string_view first, std::string_view second)
{
    return first.size() == second.size() && strncasecmp(first.data(), second.data(), first.size()) == 0;
}

bool OsCfgStartsWith(std::string_view text, std::string_view start)
{
    return OsCfgIsSame(text.substr(0, start.size()), start);
}

bool OsCfgEndsWith(std::string_view text, std::string_view end)
{
    return text.size() >= end.size() && OsCfgIsSame(text.substr(text.size() - end.size()), end);
}

std::string_view OsCfgFolderOf(std::string_view path)
{
    const size_t slash = path.rfind('/');
    return slash == std::string_view::npos ? std::string_view() : path.substr(0, slash);
}

std::string_view OsCfgNameOf(std::string_view path)
{
    return path.substr(path.rfind('/') + 1);
}

std::string OsCfgElement(const char* document, const char* element)
{
    char content[4096];
    const std::string name = element;
    const bool found = document && COsXml::GetContent(document, ("<" + name + ">").c_str(), ("</" + name + ">").c_str(),
                                                      content, sizeof content, true);
    return found ? content : "";
}

std::string_view OsCfgLineValue(std::string_view text, std::string_view key)
{
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find_first_of("\t\r\n"));
        if (line.starts_with(key))
            return line.substr(key.size());
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return {};
}
