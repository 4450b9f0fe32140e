#define OS_UNIT "os_cosmonitor"
// Scanners that are paired by an address or a name announce nothing: the service asks them, pass by pass. It also asks those
// that announce themselves, as the discovery doesn't hear of a power cut or a new address. And the requests about network
// interfaces.

#include <cstdlib>
#include <cstring>
#include <set>
#include <string>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_models.h"
#include "os/core/os_costime.h"
#include "os/monitor/os_cosmonitorimpl.h"
#include "os/usb/os_usbping.h"
#include "os/xml/os_cosjson.h"

namespace {

constexpr int kStaticAnnouncedMs = 3000;  // after the others
constexpr int kStaticFirstPassMs = 10000;
constexpr int kStaticPairingPassMs = 5000;  // while the connection program runs
constexpr int kStaticRestSeconds = 60;      // of a scanner that has just gone
constexpr int kStaticSettingsMs = 1000;
constexpr int kNicsFileMs = 10000;

// What a scanner says it is.
struct StaticIdentity {
    int32_t vid = 0;
    int32_t pid = 0;
    std::string serialnumber;
};

class StaticipPoller {
public:
    StaticipPoller(COsMonitor& monitor, OsMonitorRecord& record, COsThread& thread)
        : m_monitor(monitor), m_record(record), m_thread(thread)
    {
    }

    void Run()
    {
        const bool asks = OsCfgNumber(OS_CFGTAG_FORCENETSTATICIPPROBE) != 0;
        OsLogDebug("staticip>>> started: %s...", asks ? "enabled" : "disabled");
        std::vector<OsUsbFind> paired = m_record.watched.Entries();
        std::erase_if(paired, [](const OsUsbFind& entry) { return entry.eosusbwire != OS_USBWIRE_STATICIP; });
        // Somebody may be waiting to scan. One that also announces itself should be found by that, not change its wire.
        for (const bool announced : {false, true}) {
            for (OsUsbFind& scanner : paired) {
                if (IsAlsoAnnounced(scanner) != announced)
                    continue;
                if (asks) {
                    Probe(scanner);
                } else {
                    scanner.blStaticipAnnounced = true;
                    Report(scanner, OS_USBMONITORACTION_ADD);
                }
            }
            if (!Rest(announced ? kStaticFirstPassMs - kStaticAnnouncedMs : kStaticAnnouncedMs)) {
                OsLogDebug("staticip>>> early shutdown...");
                return;
            }
        }
        if (!asks)
            return;
        do {
            Withdraw();
            for (OsUsbFind& scanner : paired)
                Probe(scanner);
            if (m_record.discovery && IsAnnouncedOneMissing())
                m_record.discovery->BrowseAnew();
            if (!m_record.discovery)
                COsDeviceList::UpdateFile("net.list", &m_record.cache, /*filter=*/nullptr, /*resolver=*/nullptr,
                                          /*other=*/nullptr, /*keepipv4=*/false, /*skipstatic=*/false, OS_UNIT, __LINE__);
        } while (Rest(OsMonitorIsPairing() ? kStaticPairingPassMs : OsCfgNumber(OS_CFGTAG_FORCENETSTATICIPPROBE)));
        OsLogDebug("staticip>>> exiting thread...");
    }

private:
    bool Runs() { return m_thread.GetCommand() == OS_THREADCMD_RUN; }

    bool Rest(int ms) { return Runs() && m_thread.WaitForEvent(ms, OS_UNIT, __LINE__) != OS_STS_FAIL && Runs(); }

    void Report(OsUsbFind scanner, EOSUSBMONITORACTION action)
    {
        scanner.eosusbmonitoraction = action;
        m_monitor.CallbackDns(&scanner);
    }

    bool IsAlsoAnnounced(const OsUsbFind& scanner)
    {
        return std::ranges::any_of(m_record.watched.Entries(), [&](const OsUsbFind& entry) {
            return IsAnnounced(entry) && !OsUsbSerialNumbersDiffer(entry.szSerialNumber, scanner.szSerialNumber);
        });
    }

    // A cached scanner that its model also has on a better wire no longer counts as announced.
    void Withdraw()
    {
        const char* folder = "";
        bool better = false;  // the entries of this folder began on a better wire
        for (OsUsbFind& entry : OsDeviceListItems(m_record.cache, __func__, OS_UNIT, __LINE__)) {
            const bool isstatic = entry.eosusbwire == OS_USBWIRE_STATICIP;
            if (strcmp(std::exchange(folder, entry.szFolder), entry.szFolder) != 0) {
                better = !isstatic;
            } else if (better && isstatic && std::exchange(entry.blStaticipAnnounced, false)) {
                OsLogDebug("staticip>>> remove static device...<%s>", COsString::StrRedactIpDns(entry.szIpDns));
                better = false;
            }
        }
    }

    // Once when it is missed, and once when it is back.
    void TellMissing(const OsUsbFind& scanner, bool missing)
    {
        const std::string name = OsMonitorFormat("<%s> <%s>", scanner.szFolder, scanner.szSerialNumber);
        if (missing && m_missing.insert(name).second)
            OsLogError("staticip>>> a paired scanner doesn't answer...%s", name.c_str());
        else if (!missing && m_missing.erase(name))
            OsLogError("staticip>>> the scanner answers again...%s", name.c_str());
    }

    void Probe(OsUsbFind& scanner)
    {
        if (!scanner.blStaticipAnnounced && scanner.i64MonitorTime &&
            std::abs(COsTime::GetTimeStamp() - scanner.i64MonitorTime) < kStaticRestSeconds)
            return;  // the clock may have been set back since
        char address[256] = "";
        const bool answers = Ping(scanner, address, sizeof address);
        if (Runs())
            TellMissing(scanner, !answers);
        const bool moved = answers && strcmp(scanner.szIpv4, address) != 0 && !IsStillAtItsAddress(scanner);
        if (!Runs() || (answers == scanner.blStaticipAnnounced && !moved))
            return;
        if (scanner.blStaticipAnnounced) {
            OsLogDebug("staticip>>> remove device...<%s>", COsString::StrRedactIpDns(scanner.szIpDns));
            scanner.blStaticipAnnounced = false;
            Report(scanner, OS_USBMONITORACTION_REMOVE);
        }
        if (answers && Welcome(scanner, address)) {
            scanner.blStaticipAnnounced = true;
            COsString::SStrCpy(scanner.szIpv4, sizeof scanner.szIpv4, address);
        }
    }

    // A name may have several addresses, which the name server gives in turn.
    bool IsStillAtItsAddress(const OsUsbFind& scanner)
    {
        return scanner.blStaticipAnnounced && Identify(scanner, scanner.szIpv4).serialnumber == scanner.szSerialNumber;
    }

    // A scanner that hangs still takes connections, and is waited for long: a stop calls that off.
    bool Ping(const OsUsbFind& scanner, char* address, size_t size)
    {
        const auto run = [this](COsSocket& socket, const std::function<EOSSTS()>& attempt) {
            return m_record.pollerping.Run([this] { return !Runs(); }, [&socket] { socket.CancelSelect(); }, attempt);
        };
        return Runs() && OsUsbPingStatic(scanner, OsCfgNumber(OS_CFGTAG_FORCENETSTATICIPRETRIES),
                                         OsCfgNumber(OS_CFGTAG_FORCENETSTATICIPRETRYTIMEOUT), address, size, run);
    }

    // Of the scanners that are paired by their announcement: one doesn't answer, or isn't there while the discovery waits
    // for an answer itself.
    bool IsAnnouncedOneMissing()
    {
        std::vector<OsUsbFind> present = m_record.cache.Entries();
        std::erase_if(present, [](const OsUsbFind& entry) { return !IsAnnounced(entry); });
        for (OsUsbFind& scanner : present) {
            strcpy(scanner.szIpDns, scanner.szIpv4);
            if (char address[256]; !Ping(scanner, address, sizeof address))
                return Runs();
        }
        const auto missing = [&](const OsUsbFind& paired) {
            return IsAnnounced(paired) && std::ranges::none_of(present, [&](const OsUsbFind& one) {
                       return one.lVid == paired.lVid && one.lPid == paired.lPid &&
                              !OsUsbSerialNumbersDiffer(one.szSerialNumber, paired.szSerialNumber);
                   });
        };
        return m_record.discovery->HasUnresolved() && std::ranges::any_of(m_record.watched.Entries(), missing);
    }

    static bool IsAnnounced(const OsUsbFind& entry)
    {
        return (entry.eosusbwire == OS_USBWIRE_ETHER || entry.eosusbwire == OS_USBWIRE_WIFI) &&
               entry.eosmdnsneeded != OS_MDNSNEEDED_FALSE;
    }

    // Reports what answers at the address, if it is the paired scanner.
    bool Welcome(OsUsbFind scanner, const char* address)
    {
        const StaticIdentity identity = Identify(scanner, address);
        if (!identity.vid || !identity.pid || identity.serialnumber.empty()) {
            OsLogError("staticip>>> failed to collect data for...<%s> <%s>", scanner.szFolder, scanner.szSerialNumber);
            return false;
        }
        if (identity.vid != scanner.lVid || identity.pid != scanner.lPid ||
            identity.serialnumber != scanner.szSerialNumber) {
            OsLogError("staticip>>> rerun the connection tool for...<%s> <%s>", scanner.szFolder, scanner.szSerialNumber);
            return false;
        }
        OsLogDebug("staticip>>> add device...<%s> <%s>", scanner.szFolder, scanner.szSerialNumber);
        COsString::SStrCpy(scanner.szIpv4, sizeof scanner.szIpv4, address);
        if (COsCfg::TlsSecurityLevel() == kOsTlsOff)
            COsString::SStrCpy(scanner.szIpDns, sizeof scanner.szIpDns, address);
        Report(scanner, OS_USBMONITORACTION_ADD);
        return true;
    }

    StaticIdentity Identify(const OsUsbFind& scanner, const std::string& address)
    {
        const std::string server = OsMonitorScheme(scanner) + "://" + address;
        if (strcmp(scanner.szFolder, kOsCfgIdentifiedByStatusModel) != 0)
            return Ask(server + "/api/config/settings", "SystemStatus", kStaticSettingsMs);

        const int level = COsCfg::TlsSecurityLevel();
        const bool tls = level == kOsTlsRequired || (level == kOsTlsTried && scanner.eossockettls != OS_SOCKETTLS_OFF);
        const StaticIdentity settings =
            Ask((tls ? "https://" : "http://") + address + "/api/config/settings", "SystemStatus", kStaticSettingsMs);
        const StaticIdentity status =
            Ask(server + "/api/scanner/status", "Status", OsCfgNumber(OS_CFGTAG_FORCEAPISCANNERSTATUSTIMEOUT));
        return {settings.vid ? settings.vid : status.vid, settings.pid ? settings.pid : status.pid, status.serialnumber};
    }

    StaticIdentity Ask(const std::string& url, const std::string& object, int ms)
    {
        constexpr int kHttpOk = 200;
        const OsMonitorHttpReply reply = OsMonitorHttp(m_record.pollersocket, "GET", url, ms);
        COsJson json;
        if (reply.status != kHttpOk || !json.Load(reply.body.c_str()))
            return {};
        const auto text = [&](const char* key) {
            return OsMonitorJson(json, (object + key).c_str(), sizeof(OsUsbFind::szSerialNumber));
        };
        const auto id = [&](const char* key) { return OsUsbIdOf(text(key).c_str()); };
        return {id(".Vid"), id(".Pid"), text(".SerialNum")};
    }

    COsMonitor& m_monitor;
    OsMonitorRecord& m_record;
    COsThread& m_thread;
    std::set<std::string> m_missing;  // that the log has named
};

char* NicsOfService(COsMonitorOnline* online)
{
    if (!online || !online->IsOnline()) {
        OsLogError("usbpnp>>> velmond is offline...");
        return nullptr;
    }
    const std::string path = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_NICLIST);
    std::string text;
    if (const EOSSTS read = OsUsbReadList(path, kNicsFileMs, text)) {
        OsLogDebug("usbpnp>>> OsFileReadFile failed...<%s> %d", path.c_str(), read);
        text = "<niclist>\n</niclist>";
    }
    char* const copy = COsString::StrDuplicate(text.c_str(), OS_UNIT, __LINE__);
    if (!copy)
        OsLogError("usbpnp>>> OsMemAlloc failed...");
    return copy;
}

}  // namespace

void* COsMonitor::StaticipLaunchpad(void* thread)
{
    COsThread* const poller = static_cast<COsThread*>(thread);
    static_cast<COsMonitor*>(poller->GetArg())->Staticip(poller);
    return nullptr;
}

void COsMonitor::Staticip(COsThread* thread)
{
    StaticipPoller(*this, *m_record, *thread).Run();
}

char* COsMonitor::NicsGet()
{
    OS_FORWARD(m_record, nullptr);
    if (m_record->mode == OS_USBMONITORMODE_SERVICE)
        return m_record->discovery ? m_record->discovery->NicsGet() : nullptr;
    if (m_record->mode == OS_USBMONITORMODE_CLIENT)
        return NicsOfService(m_record->online.get());
    OsLogError("unsupported mode...%d", m_record->mode);
    return nullptr;
}

bool COsMonitor::NicsSet(const char* path, const char* text)
{
    OS_FORWARD(m_record, false);
    OsLogDebug("usbpnp>>> NicsSet...");
    if (m_record->mode == OS_USBMONITORMODE_SERVICE)
        return m_record->discovery && m_record->discovery->NicsSet(path, text);
    OsLogError("not valid for this mode...%d", m_record->mode);
    return false;
}

bool COsMonitor::NicsRevert(const char* path, const char* text)
{
    OS_FORWARD(m_record, false);
    OsLogDebug("usbpnp>>> NicsRevert...");
    if (m_record->mode == OS_USBMONITORMODE_SERVICE)
        return m_record->discovery && m_record->discovery->NicsRevert(path, text);
    if (m_record->mode != OS_USBMONITORMODE_CLIENT) {
        OsLogError("unsupported mode...%d", m_record->mode);
        return false;
    }
    const EOSSTS written =
        path ? OsMonitorWrite(path, "<net>\n\t<revert>true</revert>\n</net>", kNicsFileMs) : OS_STS_BADARG;
    if (written != OS_STS_SUCCESS)
        OsLogError("OsFileWriteFile failed...<%s> %d", path ? path : "(null)", written);
    return written == OS_STS_SUCCESS;
}
