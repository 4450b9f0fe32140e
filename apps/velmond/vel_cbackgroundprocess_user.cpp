#define OS_UNIT "vel_cbackgroundprocess"
// Who is logged in.

#include <sstream>

#include "apps/velmond/vel_cdesktopmode.h"
#include "apps/velmond/vel_cvelmond.h"
#include "apps/velmond/vel_log.h"
#include "os/xml/os_cosxmltask.h"

#define UsersTrace(...)                                                \
    do {                                                               \
        if (g_poslog && (g_poslog->GetDebugLevel() & kUsersTraceMask)) \
            OsLogAt(OS_LOG_DEBUG, __VA_ARGS__);                        \
    } while (0)

namespace {

constexpr int kUsersTraceMask = 0x8000;
constexpr int kUsersAnswerMs = 10000;

struct ActiveUsers {
    const char* wanted;  // null: anybody
    std::string found;
    std::string other;  // than the wanted one
    int count = 0;
};

// Empty for a summary or an account of the system; so for the heading, which only the list with UIDs has.
std::string UsersNameIn(const std::string& line, bool withuid)
{
    constexpr int kFirstPerson = 1000;
    if (line.empty() || (withuid && OsCfgEndsWith(line, " listed.")))
        return "";
    if (withuid && atoi(line.c_str()) < kFirstPerson) {
        UsersTrace("user UID < 1000: %s", line.c_str());
        return "";
    }
    std::istringstream words(line);
    std::string uid, name;
    if (withuid)
        words >> uid;
    if (!(words >> name))
        UsersTrace("data does not include user: <%s>", line.c_str());
    return name;
}

// Whoever has logged out may have left programs behind, or let some run without a login: they stay in the lists. Where
// nobody knows, he counts.
bool UsersIsLoggedIn(const std::string& name)
{
    char state[256];
    const char* const shell[] = {"/bin/sh", "-c",
                                 "loginctl --no-ask-password --property=State show-user -- \"$0\" 2>/dev/null", name.c_str(),
                                 nullptr};
    OsCfgReadProgram(shell, state, sizeof state, /*errors=*/false, kUsersAnswerMs, CDesktopMode::SignalDescriptor());
    const std::string_view answer = OsCfgTrim(state);
    if (answer != "State=closing" && answer != "State=lingering")
        return true;
    UsersTrace("has logged out: <%s> %s", name.c_str(), state);
    return false;
}

// The command prints its lines sorted, so that those of one user stand together.
void GetActiveUserLinux(const char* command, bool withuid, ActiveUsers& users)
{
    char output[8192];
    const char* const shell[] = {"/bin/sh", "-c", command, nullptr};
    const ssize_t size =
        OsCfgReadProgram(shell, output, sizeof output, /*errors=*/false, kUsersAnswerMs, CDesktopMode::SignalDescriptor());
    if (size < 0) {
        OsLogError("unable to run command <%s>", command);
        return;
    }
    if (size == 0)
        OsLogDebug("command returned nothing");

    std::istringstream lines(output);
    for (std::string line, last; std::getline(lines, line);) {
        const std::string name = UsersNameIn(std::string(OsCfgTrim(line)), withuid);
        if (name.empty())
            continue;
        if (name == std::exchange(last, name)) {
            UsersTrace("already saw user: <%s>", name.c_str());
            continue;
        }
        if (!UsersIsLoggedIn(name))
            continue;
        UsersTrace("Active user: %s", name.c_str());
        ++users.count;
        if (users.wanted && name != users.wanted)
            users.other = name;
        if (users.wanted ? name == users.wanted : users.found.empty())
            users.found = name;
        else if (!users.wanted)
            UsersTrace("Found more than one active user: %s", name.c_str());
    }
}

}  // namespace

std::string CBackgroundProcess::GetActiveUser(const char* logprefix, const char* wanted, std::string* other)
{
    ActiveUsers users = {wanted};
    GetActiveUserLinux("PROCPS_USERLEN=32 w -h -s 2>/dev/null | sort", /*withuid=*/false, users);
    if (users.found.empty())
        GetActiveUserLinux("loginctl --no-pager --no-ask-password list-users 2>&1 | sort 2>&1", /*withuid=*/true, users);
    if (other)
        *other = users.other;
    if (users.count < 2)
        return users.found;
    OsLogDebug("%sGetActiveUser found more than one active user <%d>", logprefix, users.count);
    return "";
}

bool CBackgroundProcess::IsActiveUser(std::string& other)
{
    return !GetActiveUser("", CVelmond::GetUsername(), &other).empty();
}

// Without one no button does anything. An instance of a user's own is his, whoever else is logged in by now.
void CBackgroundProcess::SendCurrentUser()
{
    std::string user = GetActiveUser("userchanged: ", nullptr);
    if (user.empty() && m_loadtype == VEL_LOADTYPE_DESKTOPUSER)
        user = CVelmond::GetUsername();
    if (!user.empty())
        UserChanged(true, user);
}

void CBackgroundProcess::UserChanged(bool loggedin, const std::string& user)
{
    constexpr int kUnknownSession = -1;
    const std::string reply = m_library.Send("userchanged", [&](COsXmlTask& task) {
        task.AddArgument("loggedin", VelTruth(loggedin));
        task.AddArgument("sessionid", kUnknownSession);
        task.AddArgumentCheck("username", user.c_str());
    });
    const std::string status = OsEventLibrary::StatusOf(reply);
    if (reply.empty())
        OsLogError("deviceentry failed...");
    else if (status != "success" && status != "notconfigured")
        OsLogDebug("userchanged: <userchanged> failed: %s", reply.c_str());
}

#undef UsersTrace
