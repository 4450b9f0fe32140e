#define OS_UNIT "os_cosmonitoronline"

#include "os/monitor/os_cosmonitoronline.h"

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_cosusb_velmond.h"

namespace {

// Bits of the setting ForceVelTestOnline.
constexpr int kOnlineTestOpen = 1;
constexpr int kOnlineTestLock = 2;

// Null when it can't be had.
std::unique_ptr<COsFile> OnlineTakeMarker(const char* path, const char* step)
{
    constexpr int kLockMs = 3000;
    auto marker = std::make_unique<COsFile>();
    // Else whoever looks at the file in this process would give its lock away.
    marker->SetLocksOwnedByFile(true);
    if (const EOSSTS status = marker->Open(path, OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE)) {
        OsLogError("SetOnline: Open failed...<%s> %d", path, status);
        return nullptr;
    }
    if (const EOSSTS status = marker->Lock(0, 1, kLockMs, (std::string("COsMonitorOnline::") + step).c_str())) {
        OsLogError("%s: Lock failed...<%s> %d", step, path, status);
        return nullptr;
    }
    return marker;
}

}  // namespace

COsMonitorOnline::COsMonitorOnline(EOSUSBMONITORMODE mode)
    : m_mode(mode), m_inservice(OsIsServiceProgram()), m_path(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_ONLINE))
{
    if (mode < OS_USBMONITORMODE_CLIENT || mode > OS_USBMONITORMODE_CLIENTTRANSPORT) {
        OsLogError("Unrecognized monitor mode...%d", mode);
        m_mode = OS_USBMONITORMODE_CLIENT3;
    } else if (mode != OS_USBMONITORMODE_SERVICE) {
        m_marker = std::make_unique<COsFile>();
    }
}

COsMonitorOnline::~COsMonitorOnline()
{
    m_stopping = true;
    SetOffline();
}

void COsMonitorOnline::SetOnline()
{
    constexpr int kLocalCopies = 2;
    if (m_mode != OS_USBMONITORMODE_SERVICE) {
        OsLogError("Mode should be monitor...%d", m_mode);
        return;
    }
    const std::lock_guard lock(m_lock);
    if (m_marker) {
        OsLogError("We're already online...");
        return;
    }
    m_marker = OnlineTakeMarker(m_path.c_str(), "SetOnline");
    if (!m_marker || !(COsCfg::NeedLocalAndRoaming() & kLocalCopies))
        return;
    char local[512] = "";
    COsFile::PathSet(local, sizeof local, m_path.c_str());
    if (COsCfg::FixLocalLogPath(local, sizeof local, nullptr, /*forceroaming=*/true, /*anymodel=*/true))
        m_localmarker = OnlineTakeMarker(local, "SetOnlineRoaming");
}

void COsMonitorOnline::KeepOnline()
{
    const std::lock_guard lock(m_lock);
    if (m_mode != OS_USBMONITORMODE_SERVICE || !m_marker || COsFile::Exists(m_path.c_str()))
        return;
    if (std::unique_ptr<COsFile> marker = OnlineTakeMarker(m_path.c_str(), "SetOnline"))
        m_marker = std::move(marker);
}

void COsMonitorOnline::SetOffline()
{
    const std::lock_guard lock(m_lock);
    if (m_marker && m_mode == OS_USBMONITORMODE_SERVICE)
        COsFile::Delete(m_path.c_str(), OS_FILETYPE_FILE);
    m_marker.reset();
    m_localmarker.reset();
}

bool COsMonitorOnline::IsOnline()
{
    const std::lock_guard lock(m_lock);
    if (m_mode == OS_USBMONITORMODE_SERVICE || m_inservice)
        return m_marker != nullptr;
    if (!m_marker) {
        OsLogError("velmond is offline...(no object)");
        return false;
    }
    if (!COsUsb::IsVelmondRunning(nullptr)) {
        OsLogError("velmond is offline...<%s>", OsCfgSetting(OS_CFGTAG_USERNAME));
        return false;
    }
    const bool alive = IsMarkerAlive();
    m_marker->Close();
    return alive;
}

template <class Test>
bool COsMonitorOnline::WaitUntil(Test test)
{
    constexpr int kPatienceMs = 5000;
    constexpr int kLookMs = 100;
    for (int waited = 0; !m_stopping; waited += kLookMs) {
        if (test())
            return true;
        if (waited >= kPatienceMs)
            break;
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
    }
    return false;
}

bool COsMonitorOnline::IsMarkerAlive()
{
    const char* const path = m_path.c_str();
    if (!WaitUntil([&] { return COsFile::Exists(path); })) {
        OsLogError("velmond is offline...(file not found) <%s>", path);
        return false;
    }
    const int tests = OsCfgNumber(OS_CFGTAG_FORCEVELTESTONLINE);
    if (!(tests & kOnlineTestOpen))
        return true;
    // For reading only: the close of a writer would wake everybody who watches the folder.
    const auto open = [&] {
        return m_marker->Open(path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE) == OS_STS_SUCCESS;
    };
    if (!WaitUntil(open)) {
        OsLogError("velmond is offline...(unable to open) <%s>", path);
        return false;
    }
    // A service that starts afresh makes a new file.
    if ((tests & kOnlineTestLock) && !WaitUntil([&] { return open() && m_marker->TestLock(0, 1) == OS_STS_BUSY; })) {
        OsLogError("velmond is offline...(not locked, stale file) <%s>", path);
        return false;
    }
    return true;
}
