#pragma once
// A user at the scanner's panel, with the real service. Button 1 is bound to a program that only says that it ran.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <optional>

#include "tests/support/common/network.h"
#include "tests/support/sandbox/sandbox.h"

class Panel : public testing::Test, protected OsTestSandbox {
protected:
    static inline const std::string kRan = "/tmp/ran";  // a line for each start
    static inline const std::string kAddress = "127.3.4.5";

    Panel()
    {
        setenv("ZOR_REDACT", "0", 1);
        Write(kRan, "", kRoot, 0666);
        BindButtons({{1, m_note, {}, "To my desk"}});
    }

    using OsTestSandbox::Run;
    static long Starts() { return std::ranges::count(Read(kRan), '\n'); }

    // A registration forgets the presses before it: this is for a channel that has settled.
    [[nodiscard]] testing::AssertionResult PressStartsOnce(const std::string& line = "press 1")
    {
        const long before = Starts();
        Tell(line);
        OsTestWaitUntil([&] { return Starts() > before; });
        return Starts() == before + 1 ? testing::AssertionSuccess()
                                      : testing::AssertionFailure() << Starts() - before << " starts after " << line;
    }

    static void EmptyLogs() { Run(kRoot, {"find", "/var/pilvo", "-name", "*.log", "-exec", "truncate", "-s0", "{}", "+"}); }

    // A channel has registered with that server since the cause, and polls.
    [[nodiscard]] static bool PollsAfter(const std::function<void()>& cause, const std::string& server = "http://usb")
    {
        const std::string poll = server + "/api/scanner/event?PCID=" + Read(kFilters + "pcid.txt") + "&EventSeqNum=0&";
        EmptyLogs();
        cause();
        return WaitForLog(poll);
    }

    // Only a scanner that gets its address from the network is looked for by its announcement.
    void Announce()
    {
        Tell("set ETH0_IP_MODE DHCP");
        if (!m_network)
            m_network.emplace().StartDiscovery();
        m_announcement = OsTestNetwork::Announce("scan1");
    }

    void Pair()
    {
        std::string output;
        ASSERT_EQ(Run(kUser, {kConnect, "-n", kAddress}, &output), 0) << output;
    }

    std::optional<OsTestNetwork> m_network;
    OsTestNetwork::Announcement m_announcement;
    const std::string m_note = Script("note", "echo \"$(id -un) $HOME $*\" >>" + kRan);
};
