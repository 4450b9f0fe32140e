#pragma once
// A network that belongs to one test: the loopback and nothing else, an empty /run, message queues of its own, and a name
// server at 127.0.0.1 that isn't there until it is asked for. Make it before the test's first thread or process; whatever
// the test starts afterwards lives in it too.

#include <list>
#include <string>
#include <vector>

#include "tests/support/common/command.h"

class OsTestNetwork {
public:
    OsTestNetwork();

    // Knows scan1.test (127.3.4.5, also backwards) and its alias alias.test; further ones as options of dnsmasq.
    void StartNameServer(const std::vector<std::string>& options = {});

    // Any other peer. Returns when it listens at the TCP port.
    OsTestCommand& StartServer(const std::vector<std::string>& words, int port);

    // A further adapter, "enscan0" with 10.77.0.1/24, whose other addresses never answer. Call it before StartDiscovery.
    void AddAdapter();

    // The system's DNS-SD service, on every adapter.
    void StartDiscovery();
    // A scanner on the host <host>.local, with its lock port 5000. Returns when it can be found; it leaves about a second
    // after its announcement is deleted.
    using Announcement = std::list<OsTestCommand>;
    static Announcement Announce(const std::string& name, const std::string& host = "scan1",
                                 const std::string& address = "127.3.4.5",
                                 const std::vector<std::string>& texts = {"sn=10000001", "vid=0xfeed", "pid=0x1000",
                                                                          "lockportin=5001"});

    // From now on, what is written into that folder of the system is seen by this test only.
    static void Overlay(const std::string& folder);

    // Self-signed, as a scanner's. The file, which holds the key too.
    static std::string MakeCertificate();

    // Runs a command of the shell to its end; the test fails unless it succeeds. Its output.
    static std::string Run(const std::string& command);

private:
    std::list<OsTestCommand> m_peers;
};
