/*
 * Turns what a monitor reports into words a test can compare. A test passes Hear as the callback
 * and itself as the user pointer; Hear adds a word to m_heard under m_lock, and Heard waits on
 * that same list and empties it. The constructor fills m_models with one model, 0xfeed/0x1000,
 * whose folder ListComesToHold counts in the device list file.
 */
#pragma once
// A discovery whose callbacks a test can wait for.

#include <filesystem>
#include <mutex>
#include <vector>

#include "os/config/os_coscfg_ask.h"
#include "os/net/os_cosdnsmonitorimpl.h"
#include "tests/net/nettest.h"

class DiscoveryTest : public NetTest {
protected:
    DiscoveryTest()
    {
        s_blOsDeviceListUpdateFileArmed = true;
        const OsUsbFind model = {.eosusbwire = OS_USBWIRE_ETHER,
                                 .szGroup = "models",
                                 .lVid = 0xfeed,
                                 .lPid = 0x1000,
                                 .szDeviceType = "adf",
                                 .szFolder = "zor_pilvo",
                                 .blValid = true};
        m_models.LinkCreate(&model);
    }

    // Keeps "+name address serial number" or "-name".
    static void Hear(OsUsbFind* entry, void* user)
    {
        DiscoveryTest& test = *static_cast<DiscoveryTest*>(user);
        std::string name = entry->szMdnsName;
        // The name must contain the service suffix: without it find gives npos and resize throws.
        name.resize(name.find("._scanner._tcp.local"));
        const std::lock_guard whole(test.m_lock);
        test.m_heard.push_back(entry->eosusbmonitoraction == OS_USBMONITORACTION_ADD
                                   ? "+" + name + " " + entry->szIpv4 + " " + entry->szSerialNumber
                                   : "-" + name);
    }

    using Words = std::vector<std::string>;

    // What was heard since the last call, once it is that much.
    Words Heard(size_t count = 0)
    {
        // Running out of patience is no failure here: the caller gets what has come so far, and
        // its comparison shows the gap. A count of 0 is met at once.
        OsTestWaitUntil([&] {
            const std::lock_guard whole(m_lock);
            return m_heard.size() >= count;
        });
        const std::lock_guard whole(m_lock);
        return std::exchange(m_heard, {});
    }

    static bool ListComesToHold(size_t scanners)
    {
        // With "|| true" the command still succeeds while the list can't be read yet, so the wait
        // goes on.
        const std::string count = "xmllint --xpath 'count(//device[folder=\"zor_pilvo\"])' " +
                                  OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_NETLIST) + " || true";
        return OsTestWaitUntil([&] { return OsTestNetwork::Run(count) == std::to_string(scanners) + "\n"; });
    }

    static size_t Threads() { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); }

    COsDeviceList m_models;

private:
    std::mutex m_lock;
    Words m_heard;
};
