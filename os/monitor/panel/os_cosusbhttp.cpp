#define OS_UNIT "os_cosusbhttp"
// The channel's life: its files, start and stop, its user, and the monitor thread's way from one connection to the next.

#include "os/monitor/panel/os_cosusbhttp.h"

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/usb/lists/os_cosdevicelist.h"

namespace {

constexpr unsigned kChannelButtons = 9;
constexpr int kChannelListLockMs = 5000;
constexpr int kChannelListLookMs = 5000;
constexpr int kChannelUpdatedMs = 5000;
constexpr size_t kChannelShortestList = 32;
constexpr int kChannelFarewellMs = 1000;  // what a stop allows for taking the registration back

OsUsbHttpPaths ChannelPaths(const std::string& testfolder)
{
    const std::string model = OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL);
    const auto own = [&](EOSPATH kind, const char* testname) {
        return testfolder.empty() ? OsCfgPath(kind) : testfolder + "/" + testname;
    };
    return {
        .pnplist = own(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST, "pnp.list"),
        .buttons = own(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_BUTTONS, "test.buttons"),
        .events = own(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_EVENTS, "test.events"),
        .filter = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_FILTER),
        .inquiry = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_INQUIRY),
        .pairingid = OsUsbModelPath(OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PI, model),
        .filterset = OsUsbModelPath(OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PIFILTERSET, model),
        .pairingstatus = OsUsbModelPath(OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PISTATUS, model),
    };
}

// OS_STS_ENDOFLIST for a list without one.
EOSSTS ChannelTakeFirstScanner(const char* text, OsUsbFind& scanner)
{
    const OsLookUpsOff quick;  // the list has the scanner's address, and the starter waits
    COsDeviceList list;
    if (list.Load(/*all=*/true, text) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    const std::vector<OsUsbFind> entries = list.Entries();
    if (entries.empty())
        return OS_STS_ENDOFLIST;
    COsDeviceList::Update(&scanner, &entries.front());
    return OS_STS_SUCCESS;
}

}  // namespace

std::string OsUsbHttpPod::UserName()
{
    const std::lock_guard held(lock);
    return username;
}

void OsUsbHttpPod::SetDisplayString(const std::string& text)
{
    std::string shown = text;
    if (!text.empty() && OsCfgNumber(OS_CFGTAG_FORCEHTTPEVENTADDHOSTNAME) != 0)
        shown += OsMonitorFormat(" - %s", COsCfg::InfoGetString(OS_CFGINFO_NETWORK_HOSTNAME, 0, /*log=*/true));
    const std::lock_guard held(lock);
    displaystring = shown;
}

EOSSTS OsUsbHttpPod::SetMonitorStatus(EOSSTS status)
{
    const std::lock_guard held(lock);
    if (startstatus == OS_STS_NOTCOMPLETE)
        startstatus = status;
    changed.notify_all();
    return startstatus;
}

void OsUsbHttpPod::Wake()
{
    monitorthread.SetEvent(1);
    transfer.Review();
}

COsUsbHttp::COsUsbHttp(unsigned int maxbuttons, const char* testfolder, EOSSTS (*trace)(void*), bool full, char* pcid,
                       unsigned long pcidsize, bool buttonsonly)
    : m_pod(OsNew<OsUsbHttpPod>())
{
    if (!m_pod) {
        OsLogSerious("Nope nope nope...");
        return;
    }
    m_pod->buttonsonly = buttonsonly;
    m_pod->trace = trace;
    m_pod->maxbuttons = maxbuttons == kDefaultButtons ? kChannelButtons : maxbuttons;
    OsLogDebug("event>>> maxbuttons=%u", m_pod->maxbuttons);

    // One that is only made now has the files, but doesn't count as a test's otherwise.
    const std::string folder = testfolder ? testfolder : "";
    if (!folder.empty() && COsFile::Exists(testfolder))
        m_pod->testfolder = folder;
    else if (!folder.empty())
        COsFile::Create(testfolder);
    OsUsbReadPcid(folder.empty() ? COsUsb::GetPcidFilePath() : (folder + "/pcid.txt").c_str(), m_pod->pcid);
    if (pcid && pcidsize)
        COsString::SStrCpy(pcid, pcidsize, m_pod->pcid);
    if (!full)
        return;

    m_pod->paths = ChannelPaths(folder);
    if (!m_pod->testfolder.empty())
        m_pod->paths.inquiry = folder + "/test.inquiry";
    LoadLayoutTemplate();
}

COsUsbHttp::~COsUsbHttp()
{
    if (!m_pod)
        return;
    MonitorStop(/*deregister=*/true);
    OsDelete(m_pod);
}

bool COsUsbHttp::MonitorStart(const char* devicelist, bool usegiven, const char* deviceconfig)
{
    OS_FORWARD(m_pod, false);
    std::unique_lock lock(m_pod->lock);
    if (std::exchange(m_pod->started, true))
        return true;
    m_pod->stop = m_pod->abandon = false;
    m_pod->startstatus = OS_STS_NOTCOMPLETE;
    const bool haslist = devicelist && *devicelist;
    m_pod->givenlist = haslist && usegiven ? devicelist : "";
    m_pod->givenconfig = haslist && usegiven && deviceconfig ? deviceconfig : "";
    if (haslist && !usegiven)
        ChannelTakeFirstScanner(devicelist, m_pod->scanner);

    if (m_pod->eventthread.Start("COsUsbHttps::Event", EventLaunchpad, this) != OS_STS_SUCCESS ||
        m_pod->monitorthread.Start("COsUsbHttps::Monitor", MonitorLaunchpad, this) != OS_STS_SUCCESS) {
        OsLogError("Start failed...");
    } else {
        m_pod->changed.wait(lock, [this] { return m_pod->startstatus != OS_STS_NOTCOMPLETE; });
        if (m_pod->startstatus == OS_STS_SUCCESS)
            return true;
        OsLogError("COsUsbHttps::Monitor ran into a problem...%d", m_pod->startstatus);
    }
    lock.unlock();
    MonitorStop(/*deregister=*/true);
    return false;
}

void COsUsbHttp::MonitorStop(bool deregister)
{
    OS_FORWARD(m_pod, );
    std::unique_lock lock(m_pod->lock);
    if (!m_pod->started || std::exchange(m_pod->stopping, true))
        return;
    lock.unlock();

    m_pod->deregister = deregister;
    m_pod->stop = true;
    m_pod->Wake();
    if (m_pod->monitorthread.ThreadWait(kChannelFarewellMs) == OS_STS_TIMEOUT) {
        m_pod->abandon = true;
        m_pod->Wake();
    }
    m_pod->monitorthread.Stop(false, COsThread::kStopMs);
    m_pod->eventthread.Stop(false, COsThread::kStopMs);

    lock.lock();
    m_pod->events.clear();
    m_pod->started = m_pod->stopping = false;
}

void COsUsbHttp::MonitorUserChanged(const char* loggedin, const char* sessionid, const char* username)
{
    OS_FORWARD(m_pod, );
    const auto text = [](const char* given) { return given ? given : ""; };
    OsLogDebug("event>>> MonitorUserChanged(%s,%s,%s)", text(loggedin), text(sessionid), text(username));
    const std::string name = std::string_view(text(loggedin)) == "true" ? text(username) : "";
    m_pod->SetDisplayString(name);
    {
        const std::lock_guard lock(m_pod->lock);
        m_pod->username = name;
    }
    m_pod->needsregistration = true;
    m_pod->Wake();
}

void* COsUsbHttp::MonitorLaunchpad(void* thread)
{
    auto* const channel = static_cast<COsUsbHttp*>(static_cast<COsThread*>(thread)->GetArg());
    // However the thread ends, its starter must not wait on.
    struct Ending {
        OsUsbHttpPod& pod;
        ~Ending() { pod.SetMonitorStatus(pod.stop ? OS_STS_CANCEL : OS_STS_FAIL); }
    } const ending = {*channel->m_pod};
    channel->Monitor();
    return nullptr;
}

void COsUsbHttp::Monitor()
{
    while (FindScanner()) {
        if (m_pod->scanner.eosusbwire != OS_USBWIRE_USB) {
            MonitorNetwork();
            return;
        }
        const EOSSTS result = MonitorUsb();
        if (m_pod->stop) {
            OsLogDebug("event>>> exit...");
        } else if (result == OS_STS_UPDATE) {
            OsLogDebug("event>>> .filter has been updated, wait to be killed...");
            Wait(kChannelUpdatedMs);  // the service reloads for it
        }
        if (result != OS_STS_SUCCESS)
            return;
    }
}

// Waits until the list has a scanner. False when the channel stops, or the list is none.
bool COsUsbHttp::FindScanner()
{
    while (!m_pod->stop) {
        std::string text = std::exchange(m_pod->givenlist, "");
        if (text.empty())
            text = OsUsbReadList(m_pod->paths.pnplist, kChannelListLockMs);
        const EOSSTS found =
            text.size() < kChannelShortestList ? OS_STS_ENDOFLIST : ChannelTakeFirstScanner(text.c_str(), m_pod->scanner);
        if (found == OS_STS_FAIL)
            OsLogError("OsMemNew failed...");
        if (found != OS_STS_ENDOFLIST)
            return found == OS_STS_SUCCESS;
        m_pod->SetMonitorStatus(OS_STS_SUCCESS);
        Wait(kChannelListLookMs);
    }
    return false;
}

// The watch also hears of a pairing that begins.
bool COsUsbHttp::WatchButtons(COsFile& watch)
{
    const std::string name(OsCfgNameOf(m_pod->paths.buttons));
    const std::string names = name + ";" + name.substr(0, name.rfind('.')) + ".pifilterset";
    return watch.MonitorStart("COsUsbHttp::MonitorStart(.buttons/.pifilterset)",
                              std::string(OsCfgFolderOf(m_pod->paths.buttons)).c_str(), names.c_str(), UpdateOcpLaunchpad,
                              this,
                              OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN | OS_FILEMONITOR_DELETED) == OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::UpdateOcpLaunchpad(void* monitor)
{
    bool starting = false;
    void* channel = nullptr;
    OsFileMonitorEvent change = {};
    static_cast<COsFile*>(monitor)->MonitorGetInfo(&starting, nullptr, 0, nullptr, nullptr, &channel, &change);
    const bool pairingends =
        change.u32Event == OS_FILEMONITOR_DELETED && COsString::StrEndsWith(change.szName, ".pifilterset");
    if (channel && !starting && !pairingends)
        static_cast<COsUsbHttp*>(channel)->UpdateOcp(/*cancel=*/true);
    return OS_STS_SUCCESS;
}

bool COsUsbHttp::UpdateOcp(bool cancel)
{
    OS_FORWARD(m_pod, false);
    OsLogDebug("event>>> COsUsbHttp::UpdateOcp(%d)", cancel);
    m_pod->needsregistration = true;
    if (cancel)
        m_pod->Wake();
    return true;
}

void COsUsbHttp::SetLinuxUsbSuspendButtonMonitoringPid(unsigned long pid)
{
    OS_FORWARD(m_pod, );
    m_pod->handover.SetStartedProgram(pid);
}
