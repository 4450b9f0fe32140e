#define OS_UNIT "os_coscfg"
// Who the logged-in user is, where the well-known folders are, and how a shell command is run.

#include <pwd.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"

namespace {

constexpr size_t kUserNameSize = 256;
constexpr size_t kUserSearchSize = 131072;
constexpr int64_t kUserSearchPause = 5;  // seconds; whoever creates a file asks for the user

OsCfgOnceText<kUserNameSize> s_szSessionUsername;
char s_szAdministratorUsername[kUserNameSize];  // stays empty on this platform
std::atomic<int64_t> s_i64NobodyFound{
    -kUserSearchPause};  // when the last search failed, in seconds since the system's start

// Whose home the folder is. Root's tells nothing.
std::string UserAtHomeIn(const std::string& folder)
{
    struct stat status;
    if (stat(folder.c_str(), &status) != 0 || status.st_uid == 0)
        return "";
    const std::string owner = OsFindUserName(status.st_uid);
    const std::optional<OsUserAccount> account = OsFindUserAccount(owner.c_str());
    struct stat home;
    const bool same =
        account && stat(account->home.c_str(), &home) == 0 && home.st_dev == status.st_dev && home.st_ino == status.st_ino;
    return same ? owner : "";
}

// Looks for the person behind a root process that no login tells of, in texts that mention him or his home.
class UserSearch {
public:
    explicit UserSearch(std::string& name) : m_name(name), m_text(new(std::nothrow) char[kUserSearchSize]) {}

    void Run()
    {
        const pid_t parent = getppid();
        if (!m_text || InCommandLine(parent))
            return;
        if (const pid_t grandparent = ParentOf(parent); grandparent > 1 && InCommandLine(grandparent))
            return;
        InEnvironment();
    }

private:
    // A path may begin anywhere in the text, and one of its folders may be somebody's home.
    bool TakeFromPath(std::string_view text)
    {
        for (size_t begin = text.find('/'); begin != text.npos; begin = text.find('/', begin + 1))
            for (size_t end = begin; end < text.size();) {
                end = std::min(text.find('/', end + 1), text.size());
                const std::string folder(text.substr(begin, end - begin));
                if (access(folder.c_str(), F_OK) != 0)
                    break;
                if (m_name = UserAtHomeIn(folder); !m_name.empty())
                    return true;
            }
        return false;
    }

    bool Take(const std::string& name)
    {
        const std::optional<OsUserAccount> account = OsFindUserAccount(name.c_str());
        if (!account || account->user == 0)
            return false;
        m_name = name;
        return true;
    }

    bool Read(pid_t process, const char* file)
    {
        char path[64];
        snprintf(path, sizeof path, "/proc/%d/%s", process, file);
        m_length = OsCfgReadText(path, m_text.get(), kUserSearchSize);
        return m_length > 0;
    }

    bool InCommandLine(pid_t process)
    {
        if (!Read(process, "cmdline"))
            return false;
        for (const char* argument = m_text.get(); argument < m_text.get() + m_length && *argument;
             argument += strlen(argument) + 1)
            if (TakeFromPath(argument))
                return true;
        return false;
    }

    bool InEnvironment()
    {
        if (!Read(getpid(), "environ"))
            return false;
        for (const char* entry = m_text.get(); entry < m_text.get() + m_length && *entry; entry += strlen(entry) + 1) {
            constexpr std::string_view kLogUser = "LOGUSER=";
            constexpr std::string_view kUid = "_UID=";  // SUDO_UID, PKEXEC_UID
            if (strncmp(entry, kLogUser.data(), kLogUser.size()) == 0) {
                if (Take(entry + kLogUser.size()))
                    return true;
            } else if (const char* const id = strstr(entry, kUid.data())) {
                if (Take(OsFindUserName(static_cast<uid_t>(strtoul(id + kUid.size(), nullptr, 10)))))
                    return true;
            } else if (TakeFromPath(entry)) {
                return true;
            }
        }
        return false;
    }

    static pid_t ParentOf(pid_t process)
    {
        char path[64];
        char text[4096];
        snprintf(path, sizeof path, "/proc/%d/status", process);
        if (OsCfgReadText(path, text, sizeof text) <= 0)
            return 0;
        const char* const parent = strstr(text, "\nPPid:");
        return parent ? atoi(parent + 6) : 0;
    }

    std::string& m_name;
    std::unique_ptr<char[]> m_text;
    ssize_t m_length = 0;
};

int64_t UserSecondsNow()
{
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec;
}

// A process serves the account that it runs as. One of root's serves the person who has logged in and become root.
std::string UserFind()
{
    if (geteuid() != 0)
        return OsFindUserName(geteuid());
    char login[kUserNameSize] = "";
    if (getlogin_r(login, sizeof login) == 0 && OsFindUserAccount(login))
        return login;
    std::string name;
    UserSearch(name).Run();
    return name;
}

// What the process that started us has found. Whoever has changed the account since then is somebody else.
std::string UserInherited()
{
    char name[kUserNameSize] = "";
    COsCfg::GetEnv("ZOR_USERNAME", nullptr, sizeof name, name);
    const std::optional<OsUserAccount> account = geteuid() != 0 ? OsFindUserAccount(name) : std::nullopt;
    return account && account->user != geteuid() ? "" : name;
}

// What the desktop's own tool says; without it the home folder with "Desktop". The home folder is the desktop's parent.
void UserGetFolder(char* path, size_t size, bool desktop)
{
    const char* const tool = "/usr/bin/xdg-user-dir";
    const char* const command[] = {tool, "DESKTOP", nullptr};
    char home[512] = "";
    COsCfg::GetEnv("HOME", nullptr, sizeof home, home);
    if (access(tool, F_OK) == 0 && OsCfgReadProgram(command, path, size, false) > 0) {
        path[strcspn(path, "\n")] = 0;
        COsFile::PathRemoveTrailingSlash(path);
        // Somebody without a desktop folder gets the home folder itself.
        if (char* const slash = strrchr(path, '/'); slash && !desktop && strcmp(path, home) != 0)
            *slash = 0;
    }
    if (!*path) {
        if (*home)
            COsFile::PathSet(path, size, home);
        else
            COsFile::PathAbsolute(path, size, "~");
        if (*path && desktop)
            COsFile::PathAppend(path, size, "Desktop");
    }

    // A program that was started with the administrator's rights still serves the user.
    constexpr std::string_view kRoot = "/root";
    const char* const user = COsCfg::GetUsername();
    if (strncmp(path, kRoot.data(), kRoot.size()) != 0 || (path[kRoot.size()] && path[kRoot.size()] != '/') || !*user)
        return;
    if (const std::optional<OsUserAccount> account = OsFindUserAccount(user))
        COsString::SStrCpy(path, size, (account->home + (path + kRoot.size())).c_str());
}

// While a command runs, its end must be seen by system(): the disposition of SIGCHLD is the default one then. The last
// of several commands at once restores what the host program had.
class UserChildSignal {
public:
    UserChildSignal()
    {
        const std::lock_guard lock(s_mutex);
        if (s_running++ == 0) {
            struct sigaction standard{};
            standard.sa_handler = SIG_DFL;
            sigaction(SIGCHLD, &standard, &s_former);
        }
    }
    ~UserChildSignal()
    {
        const std::lock_guard lock(s_mutex);
        if (--s_running == 0)
            sigaction(SIGCHLD, &s_former, nullptr);
    }
    UserChildSignal(const UserChildSignal&) = delete;
    UserChildSignal& operator=(const UserChildSignal&) = delete;

private:
    static std::mutex s_mutex;
    static int s_running;
    static struct sigaction s_former;
};
std::mutex UserChildSignal::s_mutex;
int UserChildSignal::s_running;
struct sigaction UserChildSignal::s_former;

// What the command answered, -1 when it didn't run to its end. Takes the result of system(), and its errno.
int UserCommandResult(int status, const char* shown)
{
    if (status == -1) {
        OsLogError("error creating process %d%s", errno, shown);
        return -1;
    }
    if (status & 0x7f) {
        OsLogError("error executing command %d%s", status, shown);
        return -1;
    }
    const int result = status >> 8 & 0xff;
    if (result != 0)
        OsLogDebug("return from command %d%s", result, shown);
    return result;
}

}  // namespace

const char* COsCfg::GetUsername(char** administrator)
{
    if (administrator)
        *administrator = s_szAdministratorUsername;
    if (const char* const known = s_szSessionUsername.Get())
        return known;

    std::string name = UserInherited();
    if (name.empty()) {
        const int64_t now = UserSecondsNow();
        if (now - s_i64NobodyFound < kUserSearchPause)
            return "";
        name = UserFind();
        if (name.empty()) {
            s_i64NobodyFound = now;  // perhaps somebody logs in later
            return "";
        }
        SetEnv("ZOR_USERNAME", name.c_str());
    }
    return s_szSessionUsername.Keep(name.c_str());
}

void COsCfg::GetSpecialFolder(char* path, size_t size, EOSSPECIALFOLDER folder)
{
    if (!path || !size)
        return;
    memset(path, 0, size);
    switch (folder) {
    case OS_SPECIALFOLDER_CURRENTUSER_APPDATA:
    case OS_SPECIALFOLDER_CURRENTUSER_APPDATALOCAL:
    case OS_SPECIALFOLDER_CURRENTUSER_APPDATAROAMING:
    case OS_SPECIALFOLDER_DEFAULTUSER_APPDATA:
    case OS_SPECIALFOLDER_PROGRAMDATA: COsString::SStrCpy(path, size, "/var"); break;
    case OS_SPECIALFOLDER_CURRENTUSER_DESKTOP:
    case OS_SPECIALFOLDER_DEFAULTUSER_DESKTOP: UserGetFolder(path, size, true); break;
    case OS_SPECIALFOLDER_CURRENTUSER_PROFILE:
    case OS_SPECIALFOLDER_DEFAULTUSER_PROFILE: UserGetFolder(path, size, false); break;
    case OS_SPECIALFOLDER_SYSTEMDIR: COsString::SStrCpy(path, size, "/opt"); break;
    case OS_SPECIALFOLDER_TMPDIR: COsFile::GetTempDirFromOs(path, size); break;
    case OS_SPECIALFOLDER_PROGRAMFILES:
    case OS_SPECIALFOLDER_PROGRAMFILESX86:
    case OS_SPECIALFOLDER_WINDOWSDIR:
    case OS_SPECIALFOLDER_SYSTEM32DIR:
    case OS_SPECIALFOLDER_STARTMENUPROGRAMS:
    case OS_SPECIALFOLDER_MYPICTURES:
    case OS_SPECIALFOLDER_MYDOCUMENTS:
    case OS_SPECIALFOLDER_TMPDIRENV: COsString::SStrCpy(path, size, "/tmp"); break;
    default: OsLogError("unrecognized eosspecialfolder...%d", folder); break;
    }
}

void COsCfg::GetSpecialFolder(wchar_t* path, size_t count, EOSSPECIALFOLDER folder)
{
    if (!path || !count)
        return;
    wmemset(path, 0, count);
    char narrow[512];
    GetSpecialFolder(narrow, sizeof narrow, folder);
    COsLocale::CopyUnicodeFromUtf8(path, count, narrow);
}

// A process without a terminal serves whoever opened it last.
void COsCfgImpl::SetUser(const char* folder)
{
    char(&username)[kUserNameSize] = m_pvalues->m_szUsername;
    if (!COsCfg::IsService(true)) {
        COsString::SStrCpy(username, sizeof username, COsCfg::GetUsername());
        return;
    }
    if (*s_szInterfaceOpenUsername) {
        COsString::SStrCpy(username, sizeof username, s_szInterfaceOpenUsername);
        return;
    }
    char path[512] = "";
    COsFile::PathSet(path, sizeof path, folder);
    COsFile::PathAppend(path, sizeof path, "lastuser.txt");
    OsCfgReadText(path, username, sizeof username);
}

int COsCfg::System(const char* command)
{
    if (!command || !*command)
        return -1;
    const std::unique_ptr<char[]> trimmed(new (std::nothrow) char[strlen(command) + 1]());
    if (!trimmed)
        return -1;
    COsString::SStrTrim(trimmed.get(), strlen(command) + 1, command);

    const std::string shown = " <" + std::string(trimmed.get()) + ">";
    int status;
    {
        const UserChildSignal childsignal;
        status = system(trimmed.get());
    }
    return UserCommandResult(status, shown.c_str());
}

// The form for another system's command interpreter, which callers of this entry rely on.
int COsCfg::System(const wchar_t* command)
{
    if (!command || !*command)
        return -1;
    const size_t count = wcslen(command) + 1;
    const std::unique_ptr<wchar_t[]> trimmed(new (std::nothrow) wchar_t[count]());
    const size_t size = 4 * count + 16;
    const std::unique_ptr<char[]> wrapped(new (std::nothrow) char[size]());
    if (!trimmed || !wrapped)
        return -1;
    COsString::SWcsTrim(trimmed.get(), count, command);
    COsString::SStrCpy(wrapped.get(), size, "cmd /s /c \"");
    const size_t start = strlen(wrapped.get());
    COsLocale::CopyUtf8FromUnicode(wrapped.get() + start, size - start, trimmed.get());
    COsString::SStrCat(wrapped.get(), size, "\"");

    return UserCommandResult(system(wrapped.get()), "");
}
