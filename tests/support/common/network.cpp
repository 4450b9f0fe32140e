/*
 * Moves the process into namespaces of its own, unless ZOR_SANDBOX is set, and points its resolver
 * at 127.0.0.1. Peers are started through NetworkStart into a list that owns them, and then a sign
 * of readiness is awaited: words in their output, or a listener in /proc/net/tcp. A failed step of
 * the isolation aborts the process, while a peer that doesn't get ready only fails the test.
 */
#include "tests/support/common/network.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "tests/support/common/installation.h"

namespace {

// A test that went on would reach the machine's real network, or change its files.
void NetworkMust(int result, const char* what)
{
    if (result == 0)
        return;
    perror(what);
    abort();
}

// The kernel ends it when the test crashes. What it prints is waited for, in English.
OsTestCommand& NetworkStart(std::list<OsTestCommand>& peers, std::vector<std::string> words)
{
    // setpriv and env each replace themselves with the next program, so the peer keeps the process
    // id and the death signal.
    words.insert(words.begin(), {"setpriv", "--pdeathsig", "KILL", "env", "LC_ALL=C"});
    // A list never moves its elements, so this reference outlives later additions.
    return peers.emplace_back(words);
}

void NetworkAwait(OsTestCommand& peer, const char* words)
{
    EXPECT_TRUE(peer.WaitFor(words)) << peer.Output();
}

}  // namespace

OsTestNetwork::OsTestNetwork()
{
    // Must be worked out before /run is covered: resolv.conf is often a link into it, whose target
    // is then out of sight.
    const std::string resolver = std::filesystem::weakly_canonical("/etc/resolv.conf");
    if (!getenv("ZOR_SANDBOX")) {  // which has all this already
        NetworkMust(unshare(CLONE_NEWNET | CLONE_NEWNS | CLONE_NEWIPC), "unshare");
        // Without this, mounts that are shared would pass the following ones on to the rest of the
        // machine.
        NetworkMust(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), "private mounts");
        NetworkMust(mount("tmpfs", "/run", "tmpfs", 0, "mode=755"), "/run");
    }

    // A target such as /run/systemd/resolve/stub-resolv.conf has to be made again in the empty
    // /run, at the same path. For one elsewhere, a file in /run is laid over it.
    const std::string own = resolver.starts_with("/run/") ? resolver : "/run/resolv.conf";
    OsTestInstallation::Write(own, "nameserver 127.0.0.1\n");
    // The bind covers the file and leaves its contents alone.
    NetworkMust(mount(own.c_str(), resolver.c_str(), nullptr, MS_BIND, nullptr), "resolv.conf");
    for (const char* const proxy : {"http_proxy", "https_proxy", "all_proxy", "HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY"})
        unsetenv(proxy);
    // The loopback of a new network namespace is down at first.
    Run("ip link set lo up");
}

void OsTestNetwork::StartNameServer(const std::vector<std::string>& options)
{
    // clang-format off
    std::vector<std::string> words = {
        "dnsmasq", "-k", "--conf-file=/dev/null", "--no-resolv", "--no-hosts", "--user=root", "--group=root", "--pid-file=",
        "--log-facility=-", "--listen-address=127.0.0.1", "--bind-interfaces", "--local=/test/",
        "--host-record=scan1.test,127.3.4.5", "--cname=alias.test,scan1.test"};
    // clang-format on
    words.insert(words.end(), options.begin(), options.end());
    // With -k dnsmasq stays in the foreground, so the process in the list is the server itself.
    NetworkAwait(NetworkStart(m_peers, words), "started");
}

OsTestCommand& OsTestNetwork::StartServer(const std::vector<std::string>& words, int port)
{
    OsTestCommand& server = NetworkStart(m_peers, words);
    char listener[32];
    // The table has ports in hexadecimal, then the remote address and the state, where 0A is
    // listening. Port 5000 is looked for as ":1388 00000000:0000 0A".
    snprintf(listener, sizeof listener, ":%04X 00000000:0000 0A", port);
    EXPECT_TRUE(OsTestWaitUntil([&] {
        return OsTestInstallation::Read("/proc/net/tcp").find(listener) != std::string::npos;
    })) << server.Output();
    return server;
}

void OsTestNetwork::AddAdapter()
{
    // The two ends of a veth pair depend on each other: enscan0 has a carrier only when other0 is
    // up as well.
    Run("ip link add enscan0 type veth peer name other0 && ip address add 10.77.0.1/24 dev enscan0 && "
        "ip link set other0 up && ip link set enscan0 up");
    EXPECT_TRUE(OsTestWaitUntil([] { return Run("ip link show enscan0").find("state UP") != std::string::npos; }));
}

void OsTestNetwork::StartDiscovery()
{
    // Both daemons keep their sockets here, and a fresh /run has no folders.
    std::filesystem::create_directory("/run/dbus");
    std::filesystem::create_directory("/run/avahi-daemon");
    OsTestInstallation::Write("/run/avahi.conf",
                              "[server]\nuse-ipv6=no\nallow-interfaces=lo,enscan0\n"
                              "[publish]\npublish-addresses=no\npublish-hinfo=no\n");
    // The bus goes first because avahi-daemon registers on it. Its printed address begins with
    // "unix:".
    NetworkAwait(NetworkStart(m_peers, {"dbus-daemon", "--system", "--nofork", "--nopidfile", "--print-address"}), "unix:");
    NetworkAwait(
        NetworkStart(m_peers, {"avahi-daemon", "-f", "/run/avahi.conf", "--no-drop-root", "--no-chroot", "--no-rlimits"}),
        "Server startup complete");
}

OsTestNetwork::Announcement OsTestNetwork::Announce(const std::string& name, const std::string& host,
                                                    const std::string& address, const std::vector<std::string>& texts)
{
    std::vector<std::string> service = {"avahi-publish", "-s", "-H", host + ".local", name, "_scanner._tcp", "5000"};
    service.insert(service.end(), texts.begin(), texts.end());
    Announcement publishers;
    // -R leaves out the reverse entry, so that several host names can share an address.
    NetworkStart(publishers, {"avahi-publish", "-a", "-R", host + ".local", address});
    NetworkStart(publishers, service);
    for (OsTestCommand& publisher : publishers)
        NetworkAwait(publisher, "Established");
    return publishers;
}

void OsTestNetwork::Overlay(const std::string& folder)
{
    const std::string lower = std::filesystem::canonical(folder);
    const std::string own = "/run/overlay" + lower;
    // An overlay needs these two on one file system. For /etc/demo they are
    // /run/overlay/etc/demo/upper and /run/overlay/etc/demo/work.
    std::filesystem::create_directories(own + "/upper");
    std::filesystem::create_directories(own + "/work");
    const std::string options = "lowerdir=" + lower + ",upperdir=" + own + "/upper,workdir=" + own + "/work";
    // Mounted over its own lower folder: old files still show through, and changes land in upper.
    NetworkMust(mount("overlay", lower.c_str(), "overlay", 0, options.c_str()), "overlay");
}

std::string OsTestNetwork::MakeCertificate()
{
    // Without -nodes openssl would ask for a passphrase for the key.
    Run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=scanner "
        "-keyout /run/scanner.pem -out /run/scanner.pem");
    return "/run/scanner.pem";
}

std::string OsTestNetwork::Run(const std::string& command)
{
    OsTestCommand shell({"sh", "-c", command});
    shell.WaitForEndOfOutput();
    EXPECT_EQ(shell.Wait(), 0) << command << "\n" << shell.Output();
    return shell.Output();
}
