#define OS_UNIT "os_cossocket"
// Who is at the other end of a connection within this computer.

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdio>
#include <fstream>
#include <optional>
#include <string>

#include "os/core/os_habits.h"
#include "os/net/os_cossocketimpl.h"

namespace {

// The kernel's tables of connections, and what stands in each before an IPv4 address.
struct PeerTable {
    const char* path;
    const char* prefix;
};
constexpr PeerTable kPeerTables[] = {
    {"/proc/net/tcp", ""},
    {"/proc/net/tcp6", "0000000000000000FFFF0000"},
};

// A table is read in pieces, and may leave a line out when others come and go meanwhile.
constexpr int kPeerLooks = 3;

struct PeerOwner {
    unsigned user;
    unsigned long inode;  // 0: that end is closed, and its user reads as root
};

std::string PeerEndText(const PeerTable& table, const sockaddr_in& end)
{
    char text[64];
    snprintf(text, sizeof text, " %s%08X:%04X", table.prefix, end.sin_addr.s_addr, ntohs(end.sin_port));
    return text;
}

std::optional<PeerOwner> PeerFind(const PeerTable& table, const sockaddr_in& theirs, const sockaddr_in& ours)
{
    const std::string ends = PeerEndText(table, theirs) + PeerEndText(table, ours) + " ";
    std::ifstream lines(table.path);
    for (std::string line; getline(lines, line);) {
        const size_t at = line.find(ends);
        // Behind the ends: state, queues, timer, retransmissions, user, time-outs, inode.
        if (PeerOwner owner{}; at != line.npos && sscanf(line.c_str() + at + ends.size(), "%*s %*s %*s %*s %u %*s %lu",
                                                         &owner.user, &owner.inode) == 2)
            return owner;
    }
    return std::nullopt;
}

}  // namespace

std::optional<uid_t> SocketPeerUser(int connected)
{
    const OsCancelOff whole;
    sockaddr_in theirs{};
    sockaddr_in ours{};
    socklen_t size = sizeof ours;
    if (getpeername(connected, reinterpret_cast<sockaddr*>(&theirs), &size) != 0 ||
        getsockname(connected, reinterpret_cast<sockaddr*>(&ours), &size) != 0)
        return std::nullopt;
    for (int look = 0; look < kPeerLooks; ++look)
        for (const PeerTable& table : kPeerTables)
            if (const std::optional<PeerOwner> owner = PeerFind(table, theirs, ours))
                return owner->inode ? std::optional<uid_t>(owner->user) : std::nullopt;
    return std::nullopt;
}

std::optional<uid_t> COsSocket::GetPeerUser()
{
    OS_FORWARD(m_possocketimpl, std::nullopt);
    return SocketPeerUser(m_possocketimpl->m_iConnected);
}
