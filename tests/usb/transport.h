/*
 * Drives a COsUsb object step by step: set it up from the model's description, find the connected
 * device, load its pipes, open and lock it, then read and write through Ioctl. TransportServices
 * puts the settings for the model in place, and TransportClient keeps the transport together with
 * the open record that each step fills further. Callbacks registered by Listen append to two lists
 * under a mutex, while the test polls copies of them. Two free helpers count directory entries and
 * time a piece of work.
 */
#pragma once
// A transport as a scanner module uses it, against the simulated scanner.

#include <gmock/gmock.h>

#include <chrono>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbtext.h"
#include "tests/support/common/command.h"
#include "tests/support/common/scanner.h"
#include "tests/support/framework/program.h"

// A pipe in the form that LoadOsUsbOpen reads, meant to be handed to Find or Open ahead of the
// model's own pipes.
inline constexpr char kTransportInterruptPipe[] =
    "<pipe><eosusbpipe>6</eosusbpipe><endpoint>133</endpoint><flag>1</flag></pipe>";

// The services of a process that works for the Demo 1000.
class TransportServices : public OsTestServices {
public:
    explicit TransportServices(int debug = 1) : OsTestServices(debug)
    {
        // The model's directory stands in a global structure as well as in the configuration, so
        // both have to name the same one.
        strcpy(s_osservicesdrvletinfo.szModelDirectoryReal, "zor_pilvo");
        Set(OS_CFGTAG_MODELDIRECTORY, "zor_pilvo");
        Set(OS_CFGTAG_MODELDIRECTORYREAL, "zor_pilvo");
        Set(OS_CFGTAG_FORCEPROBESLEEP, "20");
        Set(OS_CFGTAG_FORCEDEVICELOCKINTERVAL, "20");
        Set(OS_CFGTAG_FORCEDELAYAFTERTLS, "0");
    }
    // Static, so a test can change a setting without the services object at hand; g_poscfg has to
    // exist by then.
    static void Set(EOSCFGTAG tag, const char* value)
    {
        g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, tag, value, /*owned=*/false);
    }
};

class TransportClient {
    // Guards both lists: Heard appends to them, and Await copies them.
    std::mutex m_mutex;
    std::vector<std::string> m_changes;
    std::vector<std::string> m_interrupts;

public:
    struct Result {
        EOSSTS status;
        std::string data;
    };

    // Up to the description; the further pipes come before the model's own.
    EOSSTS Find(const std::string& pipes = "")
    {
        const std::string config = OsUsbModelConfig("zor_pilvo");
        // A second Find starts from an empty record, without the handle or pipes of the first.
        open = {};
        if (const EOSSTS status = usb.Init(OS_USBWIRE_LAST, OsUsbElement(config, "devdevicelist").c_str(), nullptr, nullptr))
            return status;
        if (const EOSSTS status = usb.FindFirstConnected(&open.osusbfind, "models"))
            return status;
        open.pvHandle = open.osusbfind.pvOsUsbInfo;
        // OsUsbElement gives the text inside the element, so extra pipes can simply be put in
        // front. The result is a description without its root, which the loader accepts.
        return usb.LoadOsUsbOpen((pipes + OsUsbElement(config, "osusbopen")).c_str(), &open);
    }
    // Holds the lock once afterwards.
    EOSSTS Open(const std::string& pipes = "")
    {
        const EOSSTS found = Find(pipes);
        return found ? found : usb.OpenAndLock(&open, true);
    }
    void Listen()
    {
        // The object's own address goes along as the argument, so it must stay where it is while
        // the callbacks are registered.
        usb.RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED, Heard, this);
        usb.RegisterCallback(OS_USBPIPE_INTERRUPT, OS_USBCALLBACK_INTERRUPT, Heard, this);
    }

    EOSSTS Do(EOSUSBIOCTL operation) { return Read(operation, 0).status; }
    EOSSTS Write(EOSUSBIOCTL operation, std::string data)
    {
        unsigned long count = 0;
        const EOSSTS status = usb.Ioctl(operation, nullptr, 0, Bytes(data), data.size(), &count, 0);
        // A write is all or nothing: a failed one has to report a count of 0, not what it got
        // through.
        EXPECT_EQ(count, status ? 0 : data.size());
        return status;
    }
    Result Read(EOSUSBIOCTL operation, size_t size, unsigned timeout = 0)
    {
        std::string data(size, '\0');
        unsigned long count = 0;
        // An operation without data gets a null buffer. Otherwise the count cuts the answer to
        // what arrived, so a read of 512 that brings 5 bytes returns 5.
        const EOSSTS status = usb.Ioctl(operation, nullptr, 0, size ? Bytes(data) : nullptr, size, &count, timeout);
        return {status, data.substr(0, count)};
    }
    // Whether a message comes back from the scanner's mirror.
    bool Works()
    {
        return Write(OS_USBIOCTL_MGROUT, "hello") == OS_STS_SUCCESS && Read(OS_USBIOCTL_MGRIN, 512).data == "hello";
    }

    // What the callbacks have heard, once there is so much: that the scanner is "gone", "back" or "still there". A failed
    // interrupt read is "error".
    std::vector<std::string> Changes(size_t count = 0) { return Await(m_changes, count); }
    std::vector<std::string> Interrupts(size_t count = 0) { return Await(m_interrupts, count); }

    static unsigned char* Bytes(std::string& data) { return reinterpret_cast<unsigned char*>(data.data()); }

    OsUsbOpen open{};
    COsUsb usb;  // ends before what its callbacks use

private:
    static EOSSTS Heard(void* argument)
    {
        const auto& record = *static_cast<OsUsbCallback*>(argument);
        auto& self = *static_cast<TransportClient*>(record.pvArg);
        const std::lock_guard lock(self.m_mutex);
        // One function serves both registrations and tells them apart by the record. Interrupt
        // data is copied by its length, so zero bytes in it survive.
        if (record.eosusbcallback == OS_USBCALLBACK_CONNECTIONCHANGED)
            self.m_changes.push_back(record.eosusbconnection == OS_USBCONNECTIONCHANGE_GONE   ? "gone"
                                     : record.eosusbconnection == OS_USBCONNECTIONCHANGE_BACK ? "back"
                                                                                              : "still there");
        else
            self.m_interrupts.push_back(record.i32Error ? "error"
                                                        : std::string(record.pu8Data, record.pu8Data + record.u64Data));
        return OS_STS_SUCCESS;
    }

    // Copies the list under the lock at each check. If the wait runs out, the shorter list comes
    // back and the caller's comparison fails; with a count of 0 the first check is enough.
    std::vector<std::string> Await(const std::vector<std::string>& list, size_t count)
    {
        std::vector<std::string> copy;
        OsTestWaitUntil([&] {
            const std::lock_guard lock(m_mutex);
            return (copy = list).size() >= count;
        });
        return copy;
    }
};

// Of "/proc/self/task" or "/proc/self/fd".
inline auto TransportCount(const char* folder)
{
    // For "/proc/self/fd" the iterator's own descriptor is counted too, so compare such counts
    // with each other and not with a fixed number.
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

// The steady clock is immune to changes of the system time. Parts of a millisecond are cut off, so
// 1.9 ms counts as 1.
template <class Work>
int64_t TransportMs(Work work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
}
