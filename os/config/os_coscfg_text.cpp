#define OS_UNIT "os_coscfg"
#include "os/config/os_coscfg_text.h"

#include <errno.h>
#include <fcntl.h>
#include <spawn.h>
#include <strings.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>

#include "os/core/os_guards.h"
#include "os/files/os_sharedpath.h"
#include "os/xml/os_cosxml.h"

namespace {

ssize_t CfgReadSome(int descriptor, char* buffer, size_t size)
{
    ssize_t count;
    do
        count = read(descriptor, buffer, size);
    while (count < 0 && errno == EINTR);
    return count;
}

// Up to size - 1 bytes; the text is always terminated.
ssize_t CfgReadUpTo(int descriptor, char* buffer, size_t size)
{
    size_t length = 0;
    while (length + 1 < size) {
        const ssize_t count = CfgReadSome(descriptor, buffer + length, size - 1 - length);
        if (count <= 0)
            break;
        length += static_cast<size_t>(count);
    }
    buffer[length] = 0;
    return static_cast<ssize_t>(length);
}

}  // namespace

ssize_t OsCfgReadText(const char* path, char* buffer, size_t size)
{
    buffer[0] = 0;
    const OsOpenedFile file = OsPathOpen(path, O_RDONLY);
    return !file ? -1 : CfgReadUpTo(file.Get(), buffer, size);
}

ssize_t OsCfgReadProgram(const char* const* arguments, char* buffer, size_t size, bool errors)
{
    buffer[0] = 0;
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        return -1;
    OsDescriptor output(ends[0]);
    OsDescriptor input(ends[1]);

    posix_spawn_file_actions_t actions;
    if (posix_spawn_file_actions_init(&actions) != 0)
        return -1;
    posix_spawn_file_actions_adddup2(&actions, input.Get(), STDOUT_FILENO);
    if (errors)
        posix_spawn_file_actions_adddup2(&actions, input.Get(), STDERR_FILENO);
    pid_t child = 0;
    const int result = posix_spawnp(&child, arguments[0], &actions, nullptr, const_cast<char* const*>(arguments), environ);
    posix_spawn_file_actions_destroy(&actions);
    if (result != 0)
        return -1;
    input.Reset();

    const ssize_t length = CfgReadUpTo(output.Get(), buffer, size);
    char rest[4096];
    while (CfgReadSome(output.Get(), rest, sizeof rest) > 0) {
    }
    // The host program may have asked the system to reap its children; then there is nothing to wait for.
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return length;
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
