#define OS_UNIT "os_cosusb"

// The device lock: a counted lock file against the other processes of this machine, and behind it the lock in the
// scanner itself (os_usblockexchange.h).

#include <algorithm>
#include <climits>
#include <cstring>

#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_cosusb_velmond.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/os_usblockexchange.h"

namespace {

constexpr int kLockWithoutLimit = -1;
constexpr int kLockClaimPauseMs = 100;

// Every process makes the same name. A network scanner announces its serial number itself.
std::string LockPathOf(const OsUsbFind& entry)
{
    char ids[16];
    snprintf(ids, sizeof(ids), "usb%04x%04x", entry.lVid & 0xFFFF, entry.lPid & 0xFFFF);
    std::string serial = entry.szSerialNumber;
    std::ranges::replace_if(serial, [](char letter) { return letter == '/' || letter == '\\'; }, '_');
    const std::string folder = OsCfgSetting(OS_CFGTAG_DEVICEDIRECTORYLEGACY);
    COsFile::Create(folder.c_str());
    return folder + "/" + ids + serial + ".lock";
}

}  // namespace

EOSSTS COsUsb::Lock(int a_iMs)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    return m_posusbimpl->DeviceLock(a_iMs, "Lock");
}

EOSSTS COsUsbImpl::DeviceLock(int ms, const char* caller, bool reconnect, OsUsbIds* reported)
{
    OsLogDebug("usb>>> COsUsbImpl::DeviceLock: device lock requested...<%s> %d", caller, ms);
    OsUsbPod& pod = *m_pod;
    if (!m_posusbinfo) {
        OsLogDebug("usb>>> COsUsbImpl::DeviceLock: device lock called with no device (this is okay)...");
        return OS_STS_SUCCESS;
    }
    if (!pod.m_posfileDeviceLock) {
        OsLogError("usb>>> COsUsbImpl::DeviceLock: device lock has been disabled...");
        return OS_STS_SUCCESS;
    }
    const OsUsbHold held(m_vpvLockDevice);
    if (!held)
        return OS_STS_OFFLINE;
    if (const EOSSTS locked = LockOnThisComputer(ms); locked != OS_STS_SUCCESS) {
        OsLogDebug("usb>>> COsUsbImpl::DeviceLock: device lock failed...%d", locked);
        return locked;
    }
    const int count = ++m_lDeviceLockRef;
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> COsUsbImpl::DeviceLock: device locked (ref=%d)...%s %d", count,
                 pod.m_posfileDeviceLock->m_szLockPath.c_str(), ms);
    if (pod.m_blDebugUsb && count == 1)
        OpenAuxLock();
    const EOSSTS locked = NeedsResourceLock(reconnect) ? OsUsbLockExchange(*this).Lock(reconnect, reported) : OS_STS_SUCCESS;
    if (locked == OS_STS_SUCCESS && IsConnected())
        GiveBackLostLocks();
    if (locked == OS_STS_SUCCESS && count == 1)
        WakeFollower();  // it looks after the pipes
    return locked;
}

// Whoever has connected anew while this waited keeps his lock.
void COsUsbImpl::EndLostLock(bool owed)
{
    const OsUsbHold held(m_vpvLockDevice);
    if (!held || IsConnected())
        return;
    const int references = m_lDeviceLockRef;
    DeviceUnlock(/*force=*/true);
    if (owed)
        m_lLocksOwed += references;
}

// With the scanner open: a lock that only its file has may be followed by an open that fails.
void COsUsbImpl::GiveBackLostLocks()
{
    const OsUsbHold held(m_vpvLockDevice);
    if (held && m_lDeviceLockRef > 0)
        m_lDeviceLockRef += m_lLocksOwed.exchange(0);
}

// The lock file, and on USB the interface. A program that opens the scanner has that for a moment without the file, and may
// be waiting for it: between the tries it is free.
EOSSTS COsUsbImpl::LockOnThisComputer(int ms)
{
    const auto start = std::chrono::steady_clock::now();
    for (int left = ms;;) {
        if (const EOSSTS locked = m_lDeviceLockRef ? OS_STS_SUCCESS : LockFile(left); locked != OS_STS_SUCCESS)
            return locked;
        const bool claims = Wire() == OS_USBWIRE_USB && IsConnected();
        const EOSSTS claimed = claims ? ClaimUsbInterface() : OS_STS_SUCCESS;
        if (claimed == OS_STS_SUCCESS)
            return claimed;
        if (!m_lDeviceLockRef)
            m_pod->m_posfileDeviceLock->Unlock();
        const auto waited = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
        if (ms >= 0)
            left = static_cast<int>(std::max<int64_t>(ms - waited.count(), 0));
        if (claimed != OS_STS_BUSY || left == 0 || left < kLockWithoutLimit || !m_turns.Pause(kLockClaimPauseMs))
            return claimed;
    }
}

// The first call settles it.
const std::string& COsUsbImpl::DeviceLockPath()
{
    std::string& path = m_pod->m_posfileDeviceLock->m_szLockPath;
    if (path.empty())
        path = LockPathOf(m_osusbinfo);
    return path;
}

EOSSTS COsUsbImpl::TryLockFile(OsUsbLockFile& file, const char* name)
{
    const EOSSTS status = file.TryLock(name);
    if (status == OS_STS_BUSY)
        OsUsbAskServiceAgain();
    return status;
}

// Waits only for a scanner that is there, and as long as it is.
EOSSTS COsUsbImpl::LockFile(int ms)
{
    OsUsbLockFile& file = *m_pod->m_posfileDeviceLock;
    const std::string& path = DeviceLockPath();
    OsLogDebug("usb>>> COsUsbImpl::DeviceLock: device lock file %s", path.c_str());

    if (ms == 0 || !IsConnected()) {
        const EOSSTS status = TryLockFile(file, "devicelock.once");
        m_pod->m_blLockFileBusy = status == OS_STS_BUSY;
        OsLogDebug("usbpnp>>> COsUsbImpl::DeviceLock: filelock once             lock...%d", status);
        return status;
    }
    if (ms < kLockWithoutLimit)
        return OS_STS_SUCCESS;  // the caller does without the file

    const int interval = std::max(m_pod->m_lDeviceLockInterval, 1);
    for (int64_t waited = 0; ms == kLockWithoutLimit || waited < ms; waited += interval) {
        if (!IsConnected())
            return OS_STS_FAIL;
        const EOSSTS status = TryLockFile(file, "devicelock.timed");
        m_pod->m_blLockFileBusy = status == OS_STS_BUSY;
        OsLogDebug("usbpnp>>> COsUsbImpl::DeviceLock: filelock timed            lock...%d", status);
        if (status != OS_STS_BUSY)
            return status;
        if (!m_turns.Pause(interval))
            return OS_STS_FAIL;
    }
    return OS_STS_BUSY;
}

// A file of the same name among the logs shows who has the scanner.
void COsUsbImpl::OpenAuxLock()
{
    const std::string& lockpath = m_pod->m_posfileDeviceLock->m_szLockPath;
    std::string path = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    if (OsUsbHas(path, "device"))
        path += "/..";
    path += lockpath.substr(lockpath.rfind('/'));
    COsFile*& file = m_pod->m_posfileLockAux;
    file = OsNew<COsFile>();
    if (file && file->Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_EXCLUSIVE) != OS_STS_SUCCESS)
        OsDelete(file);
}

bool COsUsbImpl::NeedsResourceLock(bool reconnect)
{
    if (m_blSkipPhysicalScannerLock || m_pod->m_blResourceLocked || m_pod->m_blSimulation)
        return false;
    if (OsUsbIsNetwork(Wire()))
        return HasPipe(OS_USBPIPE_LOCKIN) && (reconnect || !m_pod->m_sockets.Get(OS_USBPIPE_LOCKIN));
    return Wire() == OS_USBWIRE_USB && HasLockInEndpoint();
}

EOSSTS COsUsb::Unlock()
{
    OS_USB_FORWARD("usb>>> ", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    return m_posusbimpl->DeviceUnlock(/*force=*/false);
}

// Gives one reference back; with force, all of them.
EOSSTS COsUsbImpl::DeviceUnlock(bool force)
{
    if (!m_pod->m_posfileDeviceLock)
        return OS_STS_SUCCESS;
    const OsUsbHold held(m_vpvLockDevice);
    if (!held)
        return OS_STS_OFFLINE;  // whoever calls this thread off releases the lock himself
    if (!force && m_lDeviceLockRef <= 0) {
        if (m_lLocksOwed > 0)
            --m_lLocksOwed;
        return OS_STS_SUCCESS;
    }

    if (!force && m_lDeviceLockRef > 1) {
        --m_lDeviceLockRef;
    } else {
        if (m_pod->m_blResourceLocked.exchange(false))
            OsUsbLockExchange(*this).Unlock();
        FreeSockets();
        // Before the file: who gets that next must find the interface free.
        if (Wire() == OS_USBWIRE_USB && IsConnected())
            ReleaseUsbInterface();
        ReleaseFile();
        WakeFollower();  // what the list said may have waited for this
    }
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> COsUsbImpl::DeviceUnlock: device unlocked (ref=%d, force=%d)...",
                 m_lDeviceLockRef.load(), force);
    return OS_STS_SUCCESS;
}

void COsUsbImpl::ReleaseFile()
{
    OsUsbLockFile& file = *m_pod->m_posfileDeviceLock;
    if (file.IsLocked()) {
        OsLogDebug("usb>>> COsUsbImpl::DeviceUnlock: device unlocking %s", file.m_szLockPath.c_str());
        OsLogDebug("usbpnp>>> COsUsbImpl::DeviceUnlock: filelock once/timed       unlock");
    }
    OsDelete(m_pod->m_posfileLockAux);
    file.Unlock();
    m_lDeviceLockRef = 0;
}

int COsUsb::IsLocked()
{
    OS_USB_FORWARD("", 0);
    OS_USB_OPERATION(0);
    // A reconnection has the lock only for its own length: the caller must not take that for his.
    const OsUsbHold settled(m_posusbimpl->m_vpvLockConnection);
    return m_posusbimpl->IsDeviceLocked();
}

int COsUsbImpl::IsDeviceLocked()
{
    if (!m_posusbinfo) {
        OsLogError("ResourceUnlock: device IsDeviceLocked called with no device...");
        return 0;
    }
    const int count = m_lDeviceLockRef + m_lLocksOwed;
    OsLogDebugAt(OS_LOG_DEVICEIO, "ResourceUnlock: device lock test (ref=%d)...", count);
    return count;
}

int COsUsb::IsBusy(const char* a_szFolder)
{
    const char* const folder = a_szFolder ? a_szFolder : OsCfgSetting(OS_CFGTAG_DEVICEDIRECTORYLEGACY);
    if (!COsFile::Exists(folder) || (a_szFolder && !COsString::StrEndsWith(folder, "device")))
        return -1;
    for (const OsFileInfo& found : OsUsbListing(std::string(folder) + "/*.lock")) {
        COsFile file;
        if (found.eosfiletype == OS_FILETYPE_FILE && !OsUsbLockFile::IsHeldHere(found.szPath) &&
            file.Open(found.szPath, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) == OS_STS_SUCCESS &&
            file.TestLock(0, 1) != OS_STS_SUCCESS)
            return 1;
    }
    return 0;
}

// ---- What the owner says about the lock ----

void COsUsb::SetSkipPhysicalScannerLock(bool a_blSkip)
{
    OS_USB_FORWARD("usb>>> ");
    OsLogDebug("usb>>> set skipphysicalscannerlog...%d", a_blSkip);
    m_posusbimpl->m_blSkipPhysicalScannerLock = a_blSkip;
}

void COsUsb::SetDisconnectWontUnlock(bool a_blWont)
{
    OS_USB_FORWARD("usb>>> ");
    OsLogDebug("usb>>> set disconnectwontunlock...%d", a_blWont);
    m_posusbimpl->m_blDisconnectWontUnlock = a_blWont;
}

void COsUsb::SetSessionEndFlag()
{
    if (!m_posusbimpl)
        return;
    OsLogDebug("usb>>> set sessionend flag...");
    m_posusbimpl->m_blSessionEnd = true;
}

EOSSTS COsUsb::DeviceIsReady()
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    OsLogDebug("usb>>> DeviceIsReady is being set to 1...");
    m_posusbimpl->m_blDeviceIsReady = true;
    return OS_STS_SUCCESS;
}

const char* COsUsb::GetTaskLock(char* a_szTask, size_t a_sizetTask, size_t* a_psizetLength, int a_iTaskId)
{
    OS_USB_FORWARD("", "");
    OS_USB_OPERATION("");
    const OsUsbHold held(m_posusbimpl->m_vpvLockDevice);
    if (!held || !a_szTask || !a_sizetTask)
        return "";
    const std::string task = OsUsbLockExchange(*m_posusbimpl).GetTaskLock(a_iTaskId);
    a_szTask[task.copy(a_szTask, a_sizetTask - 1)] = '\0';
    if (a_psizetLength)
        *a_psizetLength = task.size();
    return a_szTask;
}
