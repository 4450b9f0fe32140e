#pragma once
// Inside of the discovery. It has two ways to find scanners: the system's DNS-SD browser (os_cosdnsmonitor_browser.cpp),
// which is the one that runs, and a multicast-DNS engine of its own (os_cosdnsmonitor_mdns.cpp), which no setting turns on.

#include <array>
#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/os_cossync.h"
#include "os/core/os_costhread.h"
#include "os/net/os_cosdnsmonitor.h"
#include "os/net/os_cosdnsnics.h"
#include "os/net/os_cosdnsrecordmgr.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/usb/os_cosdevicelist.h"

// A service that the browser has named. Without a host name, which holds the service's instance name, the slot is free.
struct DnsPendingService {
    OsUsbFind entry;
    bool reported;
    std::set<std::string> adapters;  // that see it
};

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

    // True when the entry holds a resolved service or a removal; its monitor action says whether that is news.
    bool ParseLineAvahi(OsUsbFind* entry, const char* line);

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
    void AddLine(const std::string& line);  // empty: a new browser begins
    void PopenDataLinux(COsThread& thread);
    bool ParseEvent(bool arrives, const std::string& adapter, const std::string& name, OsUsbFind& entry);
    bool ParseResolved(const std::vector<std::string>& fields, OsUsbFind& entry);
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

    std::array<DnsPendingService, 64> m_pending{};  // the line thread's alone
    std::mutex m_linesLock;
    std::deque<std::string> m_lines;

    COsDnsResolver m_resolver;  // these three are the engine thread's alone
    COsDnsRecordMgr m_recordmgr;
    std::vector<DnsRecord> m_records;  // of the datagram at hand

    COsThread m_browser;  // only owns the child; the browse thread starts and ends that
    COsThread m_lineThread;
    COsThread m_browseThread;
    COsThread m_surpriseThread;
};
