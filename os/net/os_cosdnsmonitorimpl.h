#pragma once
// Inside of the discovery. It has two ways to find scanners: the system's DNS-SD browser (os_cosdnsmonitor_browser.cpp),
// which is the one that runs, and a multicast-DNS engine of its own (os_cosdnsmonitor_mdns.cpp), which no setting turns on.

#include <atomic>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/threads/os_cossync.h"
#include "os/core/threads/os_costhread.h"
#include "os/net/os_cosdnsmonitor.h"
#include "os/net/os_cosdnsnics.h"
#include "os/net/os_cosdnsrecordmgr.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/usb/lists/os_cosdevicelist.h"

// A scanner that the browser has resolved. Its host name is the service's instance name.
struct DnsService {
    struct Sighting {
        std::string address;
        bool current;  // told by the browser that runs now
    };

    OsUsbFind entry{};                         // as it was reported: with the address that one of the adapters sees
    std::map<std::string, Sighting> adapters;  // that see it
    bool reported = false;
};

// In the place of the browser's lines: a new one begins, and it has had time to resolve what is there.
constexpr char kDnsBrowserBegins[] = "";
constexpr char kDnsBrowserSettled[] = "\n";

class COsDnsMonitorImpl {
public:
    COsDnsMonitorImpl(COsDeviceList* supported, COsDeviceList* filters);
    ~COsDnsMonitorImpl() { MonitorStop(); }

    bool m_blForceUseDnsSd = true;  // false, before the start: the engine runs in place of the browser

    bool MonitorStart(const char* services, OsDnsMonitorCallback callback, void* user);
    void MonitorStop();
    COsDeviceList* CacheGetSnapshot() { return COsDeviceList::GetSnapshot(&m_cache, nullptr); }
    char* NicsGet();
    bool NicsSet(const char* first, const char* second);
    bool NicsRevert(const char* first, const char* second);

    // A running browser tells no changed address, and doesn't resolve again what it couldn't. Any thread may ask for
    // another.
    void BrowseAnew();
    bool HasUnresolved() const { return m_hasunresolved; }

    // What a line of the browser means: who has come and gone, in this order.
    std::vector<OsUsbFind> ParseLineAvahi(const std::string& line);

    // Kinds of questions to the network, as bits.
    static constexpr int kQueryMulticast = 1;
    static constexpr int kQueryUnicast = 2;
    EOSSTS MonitorServiceQuery(int modes, int repetitions, int delay);

    // A datagram goes through the first, and when that finds a scanner's records, through the second. The third is another
    // way to the cache, through the record manager.
    bool FilterResourceRecords(const SocketDataList& datagram);
    void LogRecordResources(const SocketDataList& datagram);
    bool CaptureResourceRecords(const SocketDataList& datagram);

private:
    // ---- Both ways ----

    template <void (COsDnsMonitorImpl::*Body)(COsThread&)>
    static void* Launchpad(void* thread)
    {
        COsThread& own = *static_cast<COsThread*>(thread);
        (static_cast<COsDnsMonitorImpl*>(own.GetArg())->*Body)(own);
        return nullptr;
    }
    bool StartAndAwait(COsThread& thread, const char* name, OsThreadProc procedure);
    bool ServiceAdd(const std::string& type);
    bool PassesFilter(const std::string& name) const;
    // These two with the cache locked.
    void Report(OsUsbFind entry, EOSUSBMONITORACTION action);
    void RemoveFromCache(OsUsbFind& entry);
    // These two without.
    void Dump();
    void WriteList();

    // ---- The browser ----

    void ProbeDnssd(COsThread& thread);
    bool LaunchBrowser();
    bool ReadBrowser();
    void AddLine(const std::string& line);
    void PopenDataLinux(COsThread& thread);
    void See(const std::vector<std::string>& fields);
    void Unsee(const std::string& adapter, const std::string& name);
    std::vector<OsUsbFind> TakeNews();
    void ServiceArrived(const OsUsbFind& entry);
    void ServiceLeft(const OsUsbFind& entry);

    // ---- The engine ----

    void Probe(COsThread& thread);
    void SeedStaticEntries();
    bool FollowCancel(time_t& lastScan);
    void AskAgain(EOSCFGTAG modes);
    void SurpriseRemoval(COsThread& thread);
    bool MarkForSurpriseRemoval();
    static void AdapterCallbackLaunchpad(void* monitor, const SocketInfoList* adapter);
    void AdapterCallback(const SocketInfoList& adapter);
    bool ReadRecords(const SocketDataList& datagram, std::vector<DnsRecord>& records);
    bool IsKnownHost(const DnsRecord& record);
    bool AddServiceRecord(uint16_t type, const OsUsbFind& told);
    template <class Condition>
    bool RemoveWhere(Condition isGone);
    bool ReportCompleted();
    bool TakeCapturedDevices();

    COsDeviceList* const m_supported;
    COsDeviceList* const m_filters;
    OsDnsMonitorCallback m_callback = nullptr;
    void* m_user = nullptr;
    std::vector<std::string> m_services;
    COsDeviceList m_cache;
    std::unique_ptr<COsDnsNics> m_nics;  // from the start on
    std::atomic<bool> m_stop = false;
    COsSync m_started;  // a thread has set itself up, or has given up

    std::atomic<bool> m_settled = false;  // the browser that runs
    std::mutex m_linesLock;
    std::deque<std::string> m_lines;
    std::vector<DnsService> m_found;                             // the line thread's alone, as are these
    std::set<std::pair<std::string, std::string>> m_unresolved;  // adapters and names
    std::atomic<bool> m_hasunresolved = false;

    COsDnsResolver m_resolver;  // these three are the engine thread's alone
    COsDnsRecordMgr m_recordmgr;
    std::vector<DnsRecord> m_records;  // of the datagram at hand

    COsThread m_browser;  // only owns the child; the browse thread starts and ends that
    COsThread m_lineThread;
    COsThread m_browseThread;
    COsThread m_surpriseThread;
};
