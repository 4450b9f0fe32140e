#define OS_UNIT "os_cosusb"
// Whether the service program is installed, serves this model and runs; and its start on demand.

#include "os/usb/os_cosusb_velmond.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_process.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/search/os_cosusbprobe.h"

#define VelmondTrace(...)                                                \
    do {                                                                 \
        if (g_poslog && (g_poslog->GetDebugLevel() & kVelmondTraceMask)) \
            OsLogAt(OS_LOG_DEBUG, __VA_ARGS__);                          \
    } while (0)

namespace {

constexpr int kVelmondTraceMask = 0x8000;
constexpr int kVelmondLookMs = 50;
constexpr int kPerUserFolders = 1;
constexpr char kVelmondStarted[] = "ZOR_VELSTARTED";  // when this process or a parent last saw to the start

// The answers of IsVelmondAvailable.
enum : int { kVelmondUnavailable, kVelmondIdle, kVelmondRuns };

std::atomic<bool> s_velmondGivesScanner = false;  // the module of this process asks for it

bool VelmondPathHolds(const char* path, const char* word)
{
    return COsString::StrIstr(path, word) != nullptr;
}

// 0 when there is none but the calling process.
uint64_t VelmondFindProcess(const char* program, const char* user = nullptr)
{
    unsigned long pid = 0;
    COsThread::FindProcessByName(program, false, &pid, 1, user, /*a_blIgnoreSelf=*/true, OS_STS_ENDOFLIST);
    return pid;
}

// Clients ask every second, and going through all processes is costly: the search is repeated only when its find is gone.
class VelmondMemory {
public:
    template <class Search>
    uint64_t Find(Search search)
    {
        const std::lock_guard lock(m_lock);
        if (const OsProcessFacts facts = OsGetProcessFacts(m_pid); facts.lives && facts.starttime == m_starttime)
            return m_pid;
        m_pid = search();
        m_starttime = OsGetProcessFacts(m_pid).starttime;
        return m_pid;
    }

private:
    std::mutex m_lock;
    uint64_t m_pid = 0;
    long long m_starttime = 0;
};

// Whoever's it is.
int VelmondState()
{
    static VelmondMemory s_memory;
    const auto search = [] { return VelmondFindProcess(OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE).c_str()); };
    return s_memory.Find(search) ? kVelmondRuns : kVelmondIdle;
}

// The one that serves our user: his own, or the one that an installation has left running as root.
uint64_t VelmondFindOurs()
{
    const std::string program = OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE);
    uint64_t pid = VelmondFindProcess(program.c_str(), OsCfgSetting(OS_CFGTAG_USERNAME));
    if (!pid)
        pid = VelmondFindProcess(program.c_str(), "root");
    const bool peruser = COsCfg::UseUsersFolder(true) & kPerUserFolders;
    VelmondTrace("IsVelmondRunning>>> legacy %d %d", pid != 0, peruser);
    if (pid || peruser)
        return pid;
    pid = VelmondFindProcess(OsCfgSetting(OS_CFGSECTION_BRAND, OS_CFGTAG_SERVICENAME));
    VelmondTrace("IsVelmondRunning>>> service %d %d", pid != 0, peruser);
    return pid;
}

// The one whose lists our user's applications read: they are the computer's, unless each user has folders of his own.
uint64_t VelmondFindListing()
{
    const uint64_t pid = VelmondFindOurs();
    return pid || COsCfg::UseUsersFolder(true) & kPerUserFolders
               ? pid
               : VelmondFindProcess(OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE).c_str());
}

int VelmondForceProbe()
{
    char path[512] = "";
    const std::string_view shared = OsCfgSetting(OS_CFGTAG_CONST_INI_SHARED);
    if (std::ranges::count(shared, '/') < 2)
        return GetForceProbe(shared.data());
    COsCfg::SetConstIniPath(path, sizeof path, (std::string(OsCfgFolderOf(OsCfgFolderOf(shared))) + "/device").c_str());
    return GetForceProbe(path);
}

// What the model says. Nothing when it uses the service, and the rest depends on whether that runs.
std::optional<int> VelmondAskModel(bool* usesservice)
{
    const std::string events = OsCfgPath(OS_PATH_READABLE_FILE_MODELDIR_DEVICEEVENTDLL);
    if (COsFile::Exists(OsCfgPath(OS_PATH_READABLE_FILE_MODELDIR_DRIVERDLL).c_str()) && !COsFile::Exists(events.c_str())) {
        OsLogDebug("usbpnp>>> IsVelmondAvailable: Deviceevent not found...<%s>", events.c_str());
        return kVelmondUnavailable;
    }

    const int probe = VelmondForceProbe();
    if (probe == 0) {
        OsLogDebug("usbpnp>>> IsVelmondAvailable: ForceProbe=0, legacy path...");
        if (COsUsb::IsInstallerRunning(OS_INSTALLER_CONNECTION, nullptr))
            OsLogError(
                "usbpnp>>> IsVelmondAvailable: running the connection tool with ForceProbe=0 isn't supported, it will always fail...");
        return kVelmondUnavailable;
    }
    if (probe == 1) {
        OsLogDebug("usbpnp>>> IsVelmondAvailable: ForceProbe=1, force pnp.list path...");
        return kVelmondIdle;
    }
    OsLogDebug("usbpnp>>> IsVelmondAvailable: ForceProbe=%d, we'll figure it out...", probe);

    const std::string program = OsCfgPath(OS_PATH_READABLE_FILE_MAINPROGRAM);
    const std::string device = OsCfgPath(OS_PATH_READABLE_FILE_MODELDIR_DEVICEDLL);
    if (VelmondPathHolds(program.c_str(), "velmond") || VelmondPathHolds(program.c_str(), "drvlet") || IsTelloxAsVelmond() ||
        COsDeviceList::IsVelmondSupported(device.c_str(), nullptr, nullptr, usesservice))
        return std::nullopt;
    OsLogDebug("usbpnp>>> IsVelmondAvailable: Device DLL doesn't use velmond...<%s>", device.c_str());
    return kVelmondUnavailable;
}

int VelmondCheckInstallation(bool* usesservice)
{
    const std::string program = OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE);
    if (!COsFile::Exists(program.c_str())) {
        OsLogDebug("usbpnp>>> IsVelmondAvailable: couldn't find vel, must not be installed...<%s>", program.c_str());
        return kVelmondUnavailable;
    }
    if (usesservice)
        *usesservice = true;
    if (!VelmondPathHolds(OsCfgSetting(OS_CFGTAG_APPLICATION), "tarnix"))
        if (const std::optional<int> decided = VelmondAskModel(usesservice))
            return *decided;

    const int state = VelmondState();
    if (state == kVelmondRuns)
        OsLogDebug("usbpnp>>> IsVelmondAvailable: is running...");
    else
        OsLogDebug("usbpnp>>> IsVelmondAvailable: velmond isn't running...<%s>", program.c_str());
    OsLogDebug("usbpnp>>> IsVelmondAvailable --> %d", state);
    return state;
}

bool VelmondIsStartWanted(const std::string& program)
{
    const char* const drvlet = COsCfg::GetDrvletType();
    const auto isdrvlet = [drvlet](const char* type) { return OsCfgIsSame(drvlet, type); };
    if (COsUsb::IsVelmondAvailable(false, nullptr) == kVelmondUnavailable)
        OsLogDebug("velmond isn't available for use...");
    else if (!COsFile::Exists(program.c_str()))
        OsLogDebug("StartVelmondDesktop: exe not found...");
    else if (OsCfgNumber(OS_CFGTAG_FORCESTARTDESKTOPVELMOND) == 0)
        OsLogDebug("StartVelmondDesktop: disabled...");
    else if (VelmondPathHolds(OsCfgSetting(OS_CFGTAG_APPLICATION), "bexley"))
        OsLogDebug("StartVelmondDesktop: skipped for Drvlet Test...");
    else if (*drvlet && !isdrvlet("drvlet-app") && !isdrvlet("drvlet-driverext") && !isdrvlet("drvlet-vecfgmgr"))
        OsLogDebug("StartVelmondDesktop: skipped because not a drvlet type to start on...");
    else
        return true;
    return false;
}

bool VelmondWasStartedLately()
{
    constexpr long long kLatelySeconds = 29;
    char text[32] = "";
    COsCfg::GetEnv(kVelmondStarted, "0", sizeof text, text);
    const long long started = atoll(text);
    const long long now = COsTime::GetTimeStamp();
    return started >= 1 && started <= now && now - started <= kLatelySeconds;  // the clock may have been set back
}

template <class Condition>
void VelmondWaitWhile(int ms, Condition condition)
{
    for (int waited = 0; waited < ms && condition(); waited += kVelmondLookMs)
        COsTime::Sleep(std::min(kVelmondLookMs, ms - waited), OS_UNIT, __LINE__);
}

// The wait doesn't end when the service is online: it finds network scanners only afterwards.
bool VelmondSpawn(const std::string& program, int waitms)
{
    OsLogDebug("StartVelmondDesktop: has work to do...");
    COsThread process;
    process.SpawnSetEnv("ZOR_DISABLEDESKTOPCHECK", "1");  // somebody else may be logged in, too: then it waits for its turn
    const EOSSTS status =
        process.Spawn(OS_SPAWNFLAGS_DETACH | OS_SPAWNFLAGS_LOGGEDINUSER, program.c_str(), program.c_str(), "-d", nullptr);
    if (status != OS_STS_SUCCESS) {
        OsLogError("StartVelmondDesktop: Spawn failed...%d", status);
        return false;
    }
    VelmondWaitWhile(waitms > 0 ? waitms : OsCfgNumber(OS_CFGTAG_FORCESTARTDESKTOPVELMONDTIMEOUT),
                     [&] { return OsGetProcessFacts(process.SpawnGetProcessId()).lives; });
    return true;
}

// One process at a time; the others go on without waiting.
bool VelmondStart(const std::string& program, int waitms)
{
    COsFile lock;
    lock.SetLocksOwnedByFile(true);
    const std::string path = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND) + "/startvel.lock";
    if (lock.Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS) {
        OsLogDebug("StartVelmondDesktop: open startvel.lock failed...");
        return false;
    }
    if (lock.Lock(0, 1, 0) != OS_STS_SUCCESS) {
        OsLogDebug("StartVelmondDesktop: lock startvel.lock failed (somebody else is doing this)...");
        return false;
    }
    if (VelmondWasStartedLately()) {
        OsLogDebug("StartVelmondDesktop: skipped because of ZOR_VELSTARTED threshold...");
        return true;
    }
    if (VelmondFindOurs() || IsTelloxAsVelmond())
        OsLogDebug("StartVelmondDesktop: is already running...");
    else if (!VelmondSpawn(program, waitms))
        return false;
    COsCfg::SetEnv(kVelmondStarted, std::to_string(COsTime::GetTimeStamp()).c_str());
    OsLogDebug("StartVelmondDesktop: started...");
    return true;
}

// The service's event channel holds a USB scanner while it waits for a button. It lets go, for as long as this process
// lives, when it finds this file, and deletes it then.
void VelmondAskForScanner(int lockms, int answerms)
{
    char* list = nullptr;
    VelReadFile(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST).c_str(), &list, /*quiet=*/true);
    const OsPtr<char> owner(list);
    const std::string buttons = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_BUTTONS);
    if ((list && !strstr(list, "<usb>")) || !COsFile::Exists(buttons.c_str()))
        return;

    const std::string path = OsCfgReplaceAll(buttons, ".buttons", ".programinfo");
    const auto pid = static_cast<int>(COsThread::GetProcessId());
    char text[1024];
    COsString::SStrPrintf(text, sizeof text,
                          "<programinfo>\n\t<path><![CDATA[%s]]></path>\n\t<pid>%d</pid>\n"
                          "\t<starttime>%lld</starttime>\n</programinfo>\n",
                          OsCfgSetting(OS_CFGTAG_APPLICATION), pid, OsGetProcessFacts(pid).starttime);
    if (COsFile::WriteFile(path.c_str(), text, /*quiet=*/false, /*flush=*/false, lockms) == OS_STS_SUCCESS)
        VelmondWaitWhile(answerms, [&] { return COsFile::Exists(path.c_str()); });
}

}  // namespace

bool IsTelloxAsVelmond()
{
    static const bool s_blTellox = COsCfg::GetEnvLong("ZOR_TELLOXASVELMOND", 0) != 0;
    return s_blTellox;
}

bool OsIsServiceProgram()
{
    return VelmondPathHolds(OsCfgSetting(OS_CFGTAG_APPLICATION), "velmond") || IsTelloxAsVelmond();
}

bool COsUsb::IsInstallerRunning(int a_iFlags, uint64_t* a_pu64Pid)
{
    const uint64_t pid = a_iFlags & OS_INSTALLER_UNINSTALL    ? VelmondFindProcess("UNWISE.EXE|set_up_unwizard.exe")
                         : a_iFlags & OS_INSTALLER_CONNECTION ? VelmondFindProcess("tarnix")
                                                              : 0;
    if (a_pu64Pid)
        *a_pu64Pid = pid;
    return pid != 0;
}

int COsUsb::IsVelmondAvailable(bool, bool* a_pblUsesService)
{
    static std::mutex s_lock;
    static std::optional<int> s_first;  // the installation is looked at once per process
    const std::lock_guard lock(s_lock);
    int state = kVelmondUnavailable;
    if (!s_first)
        s_first = state = VelmondCheckInstallation(a_pblUsesService);
    else if (*s_first != kVelmondUnavailable)
        state = VelmondState();
    if (state == kVelmondUnavailable && a_pblUsesService)
        *a_pblUsesService = false;
    return state;
}

bool COsUsb::IsVelmondRunning(uint64_t* a_pu64Pid)
{
    static VelmondMemory s_memory;
    VelmondTrace("IsVelmondRunning>>> enter %p", static_cast<void*>(a_pu64Pid));
    if (a_pu64Pid)
        *a_pu64Pid = 0;
    if (IsVelmondAvailable(false, nullptr) == kVelmondUnavailable)
        return false;

    uint64_t pid = s_memory.Find(VelmondFindListing);
    const bool running = pid || IsTelloxAsVelmond();
    if (running && !pid && a_pu64Pid) {
        pid = VelmondFindProcess("tellox.exe", OsCfgSetting(OS_CFGTAG_USERNAME));
        VelmondTrace("IsVelmondRunning>>> tellox %d", pid != 0);
    }
    VelmondTrace("IsVelmondRunning>>> done %d %llu", running, static_cast<unsigned long long>(pid));
    if (a_pu64Pid)
        *a_pu64Pid = pid;
    return running;
}

void COsUsb::StartVelmondDesktop(int a_iWaitMs, bool a_blWriteProgramInfo)
{
    OsLogDebug("StartVelmondDesktop: entered...%d %d", a_iWaitMs, a_blWriteProgramInfo);
    const std::string program = OsCfgPath(OS_PATH_READABLE_FILE_VELMONDEXE);
    const bool started = VelmondIsStartWanted(program) && VelmondStart(program, a_iWaitMs);
    if (a_blWriteProgramInfo)
        s_velmondGivesScanner = true;
    // A service holds the scanner also when its start was left to somebody else.
    if (a_blWriteProgramInfo && (started || IsVelmondRunning(nullptr)))
        VelmondAskForScanner(/*lockms=*/1000, /*answerms=*/5000);
}

void OsUsbAskServiceAgain()
{
    static std::atomic<long long> s_second = 0;  // whoever waits for the scanner asks once in each
    const long long now = COsTime::GetTimeStamp();
    if (s_velmondGivesScanner && s_second.exchange(now) != now && COsUsb::IsVelmondRunning(nullptr))
        VelmondAskForScanner(/*lockms=*/100, /*answerms=*/0);
}

#undef VelmondTrace
