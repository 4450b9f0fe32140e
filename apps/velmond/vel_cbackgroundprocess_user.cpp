#define OS_UNIT "vel_cbackgroundprocess"
// Who is logged in.

#include <set>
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

// Adds those whom the command lists.
void GetActiveUserLinux(const char* command, bool withuid, std::set<std::string>& users)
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
    for (std::string line; std::getline(lines, line);)
        if (const std::string name = UsersNameIn(std::string(OsCfgTrim(line)), withuid); !name.empty()) {
            UsersTrace("Active user: %s", name.c_str());
            users.insert(name);
        }
}

}  // namespace

std::string CBackgroundProcess::GetActiveUser(const char* logprefix, const char* wanted, std::string* other)
{
    std::set<std::string> users;
    GetActiveUserLinux("PROCPS_USERLEN=32 w -h -s 2>/dev/null | sort", /*withuid=*/false, users);
    if (wanted ? !users.contains(wanted) : users.empty())
        GetActiveUserLinux("loginctl --no-pager --no-ask-password list-users 2>&1 | sort 2>&1", /*withuid=*/true, users);
    if (users.size() > 1)
        std::erase_if(users, [](const std::string& name) { return !UsersIsLoggedIn(name); });
    if (other && wanted)
        for (const std::string& name : users)
            if (name != wanted)
                *other = name;
    if (users.size() > 1)
        OsLogDebug("%sGetActiveUser found more than one active user <%d>", logprefix, static_cast<int>(users.size()));
    return users.size() == 1 && (!wanted || users.contains(wanted)) ? *users.begin() : "";
}

bool CBackgroundProcess::IsActiveUser(std::string& other)
{
    return !GetActiveUser("", CVelmond::GetUsername(), &other).empty();
}

// Without one no button does anything. An instance of a user's own is his, whoever else is logged in by now.
void CBackgroundProcess::SendCurrentUser()
{
    const char* const own = m_loadtype == VEL_LOADTYPE_DESKTOPUSER ? CVelmond::GetUsername() : nullptr;
    std::string user = GetActiveUser("userchanged: ", own);
    if (user.empty() && own)
        user = own;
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
