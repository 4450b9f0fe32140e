#define OS_UNIT "os_cosmonitor"
// The monitor's life: construction for its mode, start, stop.

#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_costime.h"
#include "os/core/text/os_utf8.h"
#include "os/monitor/os_cosmonitorimpl.h"

namespace {

constexpr uint32_t kMaskDefault = UINT32_MAX;
constexpr uint32_t kMaskNetwork = OS_MONITORMASK_DISCOVERY | OS_MONITORMASK_STATICIP;
constexpr uint32_t kPlatformWithoutTls = 3;
constexpr int kUserListLockMs = 5000;
constexpr int kLastWritesMs = 100;  // for a list that was being written when writing was switched off

uint32_t DefaultMask()
{
    if (COsCfg::PcIsServerSystem()) {
        constexpr uint32_t mask = OS_MONITORMASK_USB | OS_MONITORMASK_STATICIP;
        OsLogDebug("usbpnp>>> ForceMonitorMask default for server: 0x%x...", mask);
        return mask;
    }
    constexpr uint32_t mask = OS_MONITORMASK_USB | kMaskNetwork;
    if (COsCfg::TlsSecurityLevel() != 0 && COsCfg::InfoGetLong(OS_CFGINFO_OS_PLATFORM, 0, false) != kPlatformWithoutTls)
        OsLogDebug("usbpnp>>> ForceMonitorMask default for tls: 0x%x...", mask);
    else
        OsLogDebug("usbpnp>>> ForceMonitorMask default for non-tls desktop: 0x%x...", mask);
    return mask;
}

uint32_t ConfiguredMask()
{
    auto mask = static_cast<uint32_t>(COsCfg::GetEnvLong("ZOR_MONITORMASK", 0));
    if (mask == 0)
        mask = static_cast<uint32_t>(OsCfgNumber(OS_CFGTAG_FORCEMONITORMASK));
    if (mask == kMaskDefault)
        mask = DefaultMask();
    if (mask & OS_MONITORMASK_FORCED) {
        mask &= ~OS_MONITORMASK_FORCED;
        OsLogDebug("usbpnp>>> ForceMonitorMask forced to 0x%x...", mask);
    }
    if (mask > OS_MONITORMASK_USB && !COsMonitor::IsNetworkNeeded()) {
        OsLogDebug("usbpnp>>> USB only (we didn't detect any network capable scanners)...");
        return OS_MONITORMASK_USB;
    }
    return mask;
}

bool LoadInstalledModels(COsDeviceList* list)
{
    if (list && list->Load(/*all=*/true, nullptr) == OS_STS_SUCCESS)
        return true;
    OsLogError("usbpnp>>> Load failed...");
    return false;
}

// False, and logged, when the object could not be made.
template <class T>
bool Adopt(OsMonitorOwned<T>& owner, T* object)
{
    owner.reset(object);
    if (!object)
        OsLogError("usbpnp>>> OsMemNew failed...");
    return object != nullptr;
}

bool FollowerRuns(EOSSTS started)
{
    if (started != OS_STS_SUCCESS)
        OsLogError("usbpnp>>> MonitorStart failed...");
    return started == OS_STS_SUCCESS;
}

void StopFollowers(OsMonitorRecord& record)
{
    // Their threads use these pointers until they have ended.
    if (record.legacyfollower)
        record.legacyfollower->MonitorStop();
    if (record.follower)
        record.follower->MonitorStop();
    record.legacyfollower.reset();
    record.follower.reset();
    record.eventswatch.reset();
}

}  // namespace

COsMonitor::COsMonitor(EOSUSBMONITORMODE mode, const char* filter, const char* name, OsUsbMonitorCallback callback,
                       void* context, bool startsprograms, char* reply, size_t replysize, bool newpnplist, bool skipscan)
    : m_record(OsNew<OsMonitorRecord>())
{
    if (!m_record) {
        OsLogSerious("Nope nope nope...");
        return;
    }
    EOSUSBMONITORMODE none = OS_USBMONITORMODE_NONE;
    s_eosusbmonitormode.compare_exchange_strong(none, mode);
    m_record->mode = mode;
    m_record->startsprograms = startsprograms;
    m_record->newpnplist = newpnplist;
    if (mode == OS_USBMONITORMODE_CLIENT3) {
        m_record->name = name ? name : "";
        m_record->callback = callback;
        m_record->context = context;
    }

    char folder[512] = "";
    COsCfg::GetEnv("ZOR_MONITORFOLDER", "", sizeof folder, folder);
    if (!*folder) {
        m_record->filtersfolder = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_FILTERS);
        m_record->legacyfiltersfolder = std::string(OsCfgSetting(OS_CFGTAG_ROOTCOMMONDIRECTORYLEGACY)) + "/velmond/filters";
    }

    if (!Construct(filter, reply, replysize, skipscan))
        return;
    m_record->online.reset(OsNew<COsMonitorOnline>(mode));
    if (!m_record->online)
        OsLogError("OsMemNew failed...");
}

bool COsMonitor::Construct(const char* filter, char* reply, size_t replysize, bool skipscan)
{
    switch (m_record->mode) {
    case OS_USBMONITORMODE_CLIENT: return ConstructPairing(filter);
    case OS_USBMONITORMODE_SERVICE: return ConstructService(reply, replysize, skipscan);
    case OS_USBMONITORMODE_CLIENT3: return LoadInstalledModels(&m_record->watched);
    case OS_USBMONITORMODE_CLIENTTRANSPORT: return true;
    default: OsLogError("usbpnp>>> Unrecognized mode...%d", m_record->mode); return true;
    }
}

bool COsMonitor::ConstructPairing(const char* filter)
{
    m_record->models.reset(OsNew<COsDeviceList>());
    if (!LoadInstalledModels(m_record->models.get()))
        return false;
    if (!filter) {
        OsLogError("usbpnp>>> NULL filter, was this on purpose?");
        return false;
    }
    if (!FilterAdd(filter)) {
        OsLogError("usbpnp>>> FilterAdd failed...");
        return false;
    }
    COsFile::Delete(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_NET).c_str(), OS_FILETYPE_FILE);
    return true;
}

bool COsMonitor::ConstructService(char* reply, size_t replysize, bool skipscan)
{
    OsMonitorRecord& record = *m_record;
    record.mask = ConfiguredMask();
    record.models.reset(OsNew<COsDeviceList>());
    if (!LoadInstalledModels(record.models.get()))
        return false;
    // A scanner's name is looked up when the scanner is asked: here a silent name server would hold up start and stop.
    const OsLookUpsOff quick;
    if (!FilterLoad(skipscan, reply, replysize)) {
        OsLogError("usbpnp>>> FilterLoad failed...<%s>", reply && replysize ? reply : "");
        return false;
    }

    // The network is watched only for the sake of paired scanners.
    bool polls = false;
    bool discovers = false;
    for (const OsUsbFind& paired : record.watched.Entries()) {
        polls |= paired.eosusbwire == OS_USBWIRE_STATICIP;
        discovers |= (paired.eosusbwire == OS_USBWIRE_ETHER || paired.eosusbwire == OS_USBWIRE_WIFI) &&
                     paired.eosmdnsneeded != OS_MDNSNEEDED_FALSE;
    }
    if ((polls || discovers) && (record.mask & kMaskNetwork))
        Adopt(record.poller, OsNew<COsThread>());
    if (!discovers)
        record.mask &= ~OS_MONITORMASK_DISCOVERY;

    OsLogDebug("usbpnp>>> monitoring for 0x%x...", record.mask);
    s_u32ForceMonitorMask = record.mask;
    record.callback = MonitorCallbackLaunchpad;
    record.context = this;
    return true;
}

COsMonitor::~COsMonitor()
{
    if (!m_record)
        return;
    OsMonitorRecord& record = *m_record;
    std::optional<OsLookUpsOff> quick;
    if (record.mode == OS_USBMONITORMODE_SERVICE)
        quick.emplace();
    record.stopping = true;
    record.listwriter.Stop(false, COsThread::kStopMs);
    record.usbwatcher.reset();
    if (record.pollerstarted) {
        record.poller->SetCommand(OS_THREADCMD_HALT, /*wake=*/true);
        record.pollersocket.HttpCancel(/*close=*/true);
        record.pollerping.Review();
        record.poller->Stop(false, COsThread::kStopMs);
    }
    record.discovery.reset();
    record.online.reset();
    StopFollowers(record);
    OsDelete(m_record);
}

bool COsMonitor::MonitorStart(bool print)
{
    OS_FORWARD(m_record, false);
    g_blPrintf = print;
    switch (m_record->mode) {
    case OS_USBMONITORMODE_CLIENT: return true;
    case OS_USBMONITORMODE_SERVICE: return m_record->online && StartService();
    case OS_USBMONITORMODE_CLIENT3:
    case OS_USBMONITORMODE_CLIENTTRANSPORT: return StartFollower();
    default: OsLogError("usbpnp>>> unrecognized mode...%d", m_record->mode); return false;
    }
}

bool COsMonitor::StartService()
{
    OsMonitorRecord& record = *m_record;
    record.serving = true;
    OsMonitorDeleteLists({"usb.list", "net.list", "nic.list", "*.flatbed", "*.adf", "*.events"});
    s_blOsDeviceListUpdateFileArmed = true;
    COsUsbPnpList::MakeFile();
    record.listwriter.Start("listwriter", ListWriterLaunchpad, this);

    if ((record.mask & OS_MONITORMASK_USB) && !record.usbwatcher) {
        if (!Adopt(record.usbwatcher, OsNew<COsUsbMonitor>(record.models.get())))
            return false;
        record.usbwatcher->MonitorStart(CallbackUsbLaunchpad, this);
    }
    if ((record.mask & OS_MONITORMASK_DISCOVERY) && !record.discovery) {
        if (!Adopt(record.discovery, OsNew<COsDnsMonitor>(record.models.get(), &record.watched)))
            return false;
        record.discovery->MonitorStart("_scanner._tcp.local", CallbackDnsLaunchpad, this);
    }
    if ((record.mask & OS_MONITORMASK_STATICIP) && record.poller && !record.pollerstarted) {
        record.pollerstarted = record.poller->Start("staticipmonitor", StaticipLaunchpad, this) == OS_STS_SUCCESS;
        if (!record.pollerstarted) {
            OsLogError("usbpnp>>> Start failed...");
            return false;
        }
    }
    record.online->SetOnline();
    return true;
}

bool COsMonitor::StartFollower()
{
    OsMonitorRecord& record = *m_record;
    StopFollowers(record);
    if (OsIsServiceProgram() && Adopt(record.eventswatch, OsNew<COsFile>()))
        record.eventswatch->MonitorStart("events", OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS).c_str(), "*.events",
                                         EventStartProgramLaunchpad, this, OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN);

    if (record.newpnplist) {
        record.monitoringsent = false;
        return Adopt(record.follower, OsNew<COsUsbNewPnpList>()) &&
               FollowerRuns(record.follower->MonitorStart(MonitorNewPnpListRegistercallbackLaunchpad, this));
    }
    if (record.mode == OS_USBMONITORMODE_CLIENTTRANSPORT)
        return true;
    return Adopt(record.legacyfollower, OsNew<COsUsbPnpList>()) &&
           FollowerRuns(record.legacyfollower->MonitorStart(MonitorPnpListRegistercallbackLaunchpad, this));
}

void COsMonitor::MonitorStop()
{
    OS_FORWARD(m_record);
    OsMonitorRecord& record = *m_record;
    std::optional<OsLookUpsOff> quick;
    // The files of a monitor that never started are those of a service that may be running.
    if (std::exchange(record.serving, false)) {
        quick.emplace();
        // Before the lists go: a channel that is just opening its scanner would wait for them.
        record.ForEachCache("COsMonitor::MonitorStop", [](COsMonitorCache& cache) {
            cache.ReconnectionStop();
            cache.CleanupButtonMonitoring(nullptr);
            return true;
        });
        s_blOsDeviceListUpdateFileArmed = false;
        record.listwriter.Stop(false, COsThread::kStopMs);
        COsTime::Sleep(kLastWritesMs, OS_UNIT, __LINE__);
        record.online->SetOffline();
        OsMonitorDeleteLists({"usb.list", "net.list", "nic.list", "*.pnp.list", "*.flatbed", "*.adf", "*.events"});
    }
    StopFollowers(record);
    if (record.usbwatcher)
        record.usbwatcher->MonitorStop();
    if (record.discovery)
        record.discovery->MonitorStop();
}

void COsMonitor::MonitorUserChanged(const char* loggedin, const char* sessionid, const char* username)
{
    OS_FORWARD(m_record);
    const OsMonitorUser user = {loggedin && strcmp(loggedin, "true") == 0 ? "true" : "false", sessionid ? sessionid : "",
                                username ? username : ""};
    {
        const std::lock_guard lock(m_record->fieldslock);
        m_record->user = user;
    }
    // Before a scanner comes: applications read it when they hear of one.
    OsMonitorWrite(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_USERLIST),
                   user.loggedin + "\n" + user.sessionid + "\n" + user.name, kUserListLockMs);
    m_record->ForEachCache("COsMonitor::MonitorUserChanged", [&user](COsMonitorCache& cache) {
        cache.MonitorUserChanged(user.loggedin.c_str(), user.sessionid.c_str(), user.name.c_str());
        return true;
    });
}

bool COsMonitor::IsNetworkNeeded()
{
    for (const OsMonitorModel& model : OsMonitorInstalledModels())
        if (bool network = false; !OsCfgIsSame(model.folder, "velmond") &&
                                  COsDeviceList::IsVelmondSupported(model.library.c_str(), nullptr, &network) && network)
            return true;
    return false;
}

// ---- What the monitor's files share ----

OsMonitorUser OsMonitorRecord::User()
{
    const std::lock_guard lock(fieldslock);
    return user;
}

void OsMonitorRecord::SetUserName(const std::string& username)
{
    const std::lock_guard lock(fieldslock);
    user.name = username;
}

bool OsMonitorRecord::Resolve(const char* host, char* address, size_t size)
{
    const std::lock_guard lock(resolverlock);
    if (!resolver) {
        bool opened = false;
        resolver.reset(OsNew<COsDnsResolver>(&opened));
        if (!opened) {
            OsLogError("OsMemNew failed...");
            resolver.reset();
            return false;
        }
    }
    resolver->QueryA(host, address, size);
    return true;
}

void OsMonitorRecord::Call(const std::string& document) const
{
    if (!callback)
        return;
    OsLogDebug("event>>> %s", COsString::StrRedactFilterFile(document.c_str()));
    std::string sound = OsUsbAsUtf8(document);
    std::ranges::replace_if(sound, OsIsBareControl, '?');
    callback(sound.c_str(), context);
}

void OsMonitorRecord::ForEachCache(const char* taker, const std::function<bool(COsMonitorCache&)>& visit)
{
    COsMonitorCache* one = caches.GetFirstAndLock(taker, OS_UNIT, __LINE__);
    while (one && visit(*one))
        one = caches.GetNext();
    caches.Unlock();
}

void OsMonitorRecord::DeleteCacheOf(const char* device)
{
    COsMonitorCache* found = nullptr;
    ForEachCache(__func__, [&](COsMonitorCache& one) {
        found = one.CheckPnpList(device) ? &one : nullptr;
        return !found;
    });
    caches.Delete(&found);
}

void OsMonitorDeleteLists(std::initializer_list<const char*> names)
{
    for (const char* name : names)
        COsDeviceList::UpdateFile(name, /*list=*/nullptr, /*filter=*/nullptr, /*resolver=*/nullptr, /*other=*/nullptr,
                                  /*keepipv4=*/false, /*skipstatic=*/false, OS_UNIT, __LINE__);
}

std::vector<OsMonitorModel> OsMonitorInstalledModels()
{
    std::vector<OsMonitorModel> models;
    const std::string installation = OsCfgSetting(OS_CFGTAG_SYSTEMDIRECTORY);
    if (installation.empty())
        return models;
    for (const OsFileInfo& entry : OsUsbListing(installation + "/*"))
        if (const std::string library = std::string(entry.szPath) + "/lib/device.so";
            entry.eosfiletype == OS_FILETYPE_FOLDER && COsFile::Exists(library.c_str()))
            models.push_back({entry.szName, library});
    return models;
}

OsMonitorHttpReply OsMonitorHttp(COsSocket& socket, const char* method, const std::string& url, int ms)
{
    OsMonitorHttpReply reply;
    void* body = nullptr;
    size_t size = 0;
    reply.result = socket.HttpRequest(url.c_str(), method, nullptr, 0, &body, &size, static_cast<unsigned>(ms), nullptr,
                                      nullptr, &reply.status);
    const OsPtr<char> owner(body);
    if (reply.result == OS_STS_SUCCESS && body)
        reply.body.assign(owner.get(), strnlen(owner.get(), size));
    return reply;
}
