#define OS_UNIT "vel_display"

#include "apps/velmond/vel_display.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "apps/velmond/vel_cdesktopmode.h"
#include "apps/velmond/vel_services.h"
#include "os/core/os_environment.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_process.h"

namespace {

std::string DisplayVariable(const std::vector<std::string>& variables, std::string_view name)
{
    for (const std::string& variable : variables)
        if (variable.starts_with(name) && variable[name.size()] == '=')
            return variable.substr(name.size() + 1);
    return "";
}

// What tells that nobody listens, or takes no more connections: whoever only gets no answer doesn't know.
bool DisplayIsSilent(int error)
{
    return error == EAGAIN || error == ECONNREFUSED || error == ENOENT || error == EADDRNOTAVAIL || error == EAFNOSUPPORT;
}

// Whoever sits at another user's display server would see our user's windows, and type into them. What root or a login
// manager's account has started is the next desktop's when it is newer than the process that has this display.
bool DisplayIsStrangers(uid_t owner, bool newer)
{
    constexpr uid_t kFirstPerson = 1000;
    constexpr uid_t kNobody = 65534;  // the servers of some remote desktops run as this one
    return owner != getuid() && (newer || (owner >= kFirstPerson && owner != kNobody));
}

enum class DisplayServer { kNone, kStrangers, kUsable };  // the later, the better

DisplayServer DisplayServerOf(const sockaddr* address, size_t size, long long since)
{
    constexpr int kAnswerMs = 1000;
    const OsDescriptor client(socket(address->sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    int error = client && connect(client.Get(), address, static_cast<socklen_t>(size)) == 0 ? 0 : errno;
    if (error == EINPROGRESS) {
        pollfd connected = {client.Get(), POLLOUT, 0};
        socklen_t length = sizeof error;
        if (poll(&connected, 1, kAnswerMs) > 0)
            getsockopt(client.Get(), SOL_SOCKET, SO_ERROR, &error, &length);
    }
    ucred server = {};
    socklen_t length = sizeof server;
    getsockopt(client.Get(), SOL_SOCKET, SO_PEERCRED, &server, &length);
    const bool strange =
        server.pid > 0 &&
        DisplayIsStrangers(server.uid, OsGetProcessFacts(static_cast<unsigned long>(server.pid)).starttime > since);
    return DisplayIsSilent(error) ? DisplayServer::kNone : strange ? DisplayServer::kStrangers : DisplayServer::kUsable;
}

// A leading '@' stands for the zero byte of a name that is no file.
DisplayServer DisplayServerAt(const std::string& path, long long since)
{
    sockaddr_un address = {AF_UNIX, {}};
    if (path.size() >= sizeof address.sun_path)
        return DisplayServer::kUsable;
    memcpy(address.sun_path, path.data(), path.size());
    if (path.starts_with('@'))
        address.sun_path[0] = '\0';
    return DisplayServerOf(reinterpret_cast<const sockaddr*>(&address), offsetof(sockaddr_un, sun_path) + path.size(),
                           since);
}

// A connection doesn't tell whose server it is, but the system's list of sockets does. It also spares a wait, and a server
// that ssh would start at its other end.
DisplayServer DisplayServerAtPort(unsigned port)
{
    constexpr unsigned kListens = 10;
    DisplayServer server = DisplayServer::kNone;
    for (const char* const list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        std::ifstream sockets(list);
        for (std::string line; std::getline(sockets, line);) {
            unsigned its = 0, state = 0, owner = 0;
            if (sscanf(line.c_str(), "%*s %*[^:]:%x %*s %x %*s %*s %*s %u", &its, &state, &owner) != 3 || its != port ||
                state != kListens)
                continue;
            if (DisplayIsStrangers(owner, /*newer=*/false))
                return DisplayServer::kStrangers;
            server = DisplayServer::kUsable;
        }
    }
    return server;
}

// "HOST:NUMBER.SCREEN". Another computer isn't asked.
DisplayServer DisplayServerOf(const std::string& display, long long since)
{
    constexpr int kFirstPort = 6000;
    const size_t colon = display.rfind(':');
    if (colon == std::string::npos)
        return DisplayServer::kUsable;
    const std::string host = display.substr(0, colon);
    const int number = atoi(display.c_str() + colon + 1);
    if (host.empty() || host == "unix") {
        const std::string path = "/tmp/.X11-unix/X" + std::to_string(number);
        return std::max(DisplayServerAt("@" + path, since), DisplayServerAt(path, since));
    }
    if (host != "localhost")
        return DisplayServer::kUsable;
    const in_port_t port = htons(static_cast<uint16_t>(kFirstPort + number));
    if (const DisplayServer listed = DisplayServerAtPort(ntohs(port)); listed != DisplayServer::kNone)
        return listed;
    // The system may hand a connection on to a server that it doesn't list, such as a container's.
    const sockaddr_in address = {AF_INET, port, {htonl(INADDR_LOOPBACK)}, {}};
    const sockaddr_in6 newer = {AF_INET6, port, 0, IN6ADDR_LOOPBACK_INIT, 0};
    return std::max(DisplayServerOf(reinterpret_cast<const sockaddr*>(&address), sizeof address, since),
                    DisplayServerOf(reinterpret_cast<const sockaddr*>(&newer), sizeof newer, since));
}

struct DisplayNames {
    std::string x;
    std::string wayland;  // its socket
    std::string authority;
    long long since;

    bool HasAuthority() const { return authority.empty() || access(authority.c_str(), F_OK) == 0 || errno != ENOENT; }
    DisplayServer XServer() const { return x.empty() ? DisplayServer::kNone : DisplayServerOf(x, since); }
    bool XLives() const { return XServer() == DisplayServer::kUsable; }
    bool WaylandLives() const { return !wayland.empty() && DisplayServerAt(wayland, since) == DisplayServer::kUsable; }
};

DisplayNames DisplayNamesOf(pid_t process)
{
    const std::vector<std::string> variables = VelVariablesOf(process);
    DisplayNames names = {DisplayVariable(variables, "DISPLAY"), DisplayVariable(variables, "WAYLAND_DISPLAY"),
                          DisplayVariable(variables, "XAUTHORITY"),
                          OsGetProcessFacts(static_cast<unsigned long>(process)).starttime};
    if (!names.wayland.empty() && !names.wayland.starts_with('/'))
        names.wayland = DisplayVariable(variables, "XDG_RUNTIME_DIR") + "/" + names.wayland;
    return names;
}

// The X server of the user's own Wayland desktop isn't asked: it starts when somebody connects to it.
bool DisplayIsOwnSocket(const std::string& display)
{
    struct stat socket{};
    return display.starts_with(':') &&
           stat(("/tmp/.X11-unix/X" + std::to_string(atoi(display.c_str() + 1))).c_str(), &socket) == 0 &&
           socket.st_uid == getuid();
}

// The variables of the calling process whose desktop has ended. A program may take either, so each counts for itself.
std::vector<const char*> DisplaysLost()
{
    const DisplayNames names = DisplayNamesOf(getpid());
    const bool authority = names.HasAuthority();
    const bool wayland = authority && names.WaylandLives();
    std::vector<const char*> lost;
    if (!names.wayland.empty() && !wayland)
        lost.push_back("WAYLAND_DISPLAY");
    if (!names.x.empty() && !(authority && ((wayland && DisplayIsOwnSocket(names.x)) || names.XLives())))
        lost.push_back("DISPLAY");
    return lost;
}

void DisplayForget(const char* variable)
{
    OsLogDebug("its desktop has ended, so what buttons start opens no window there...%s", variable);
    const OsEnvironmentLock lock;
    if (char* const value = getenv(variable))
        *value = '\0';
}

}  // namespace

bool VelHasDisplay(pid_t process)
{
    const DisplayNames names = DisplayNamesOf(process);
    // Programs take either: an X desktop may have inherited the name of an earlier Wayland desktop. X is asked last: whoever
    // connects to the display of a Wayland desktop starts its X server.
    return (names.WaylandLives() || names.XLives()) && names.HasAuthority();
}

void VelForgetLostDisplay()
{
    constexpr int kRestartMs = 2000;  // a server that starts anew is silent meanwhile
    if (DisplaysLost().empty() || CDesktopMode::AwaitSignal(kRestartMs))
        return;
    for (const char* const variable : DisplaysLost())
        DisplayForget(variable);
}

void VelForgetStrangersDisplay()
{
    const DisplayNames names = DisplayNamesOf(getpid());
    if (!DisplayIsOwnSocket(names.x) && names.XServer() == DisplayServer::kStrangers)
        DisplayForget("DISPLAY");
}
