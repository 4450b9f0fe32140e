#define OS_UNIT "os_cosmonitorcache"
// Keeps a library of the legacy kind up to date with the buttons file.

#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/monitor/cache/os_cosmonitorcacheimpl.h"
#include "os/monitor/os_buttons.h"

namespace {

constexpr int kLayoutLockMs = 10000;

std::string LayoutCommand(std::string buttons)
{
    constexpr std::pair<std::string_view, std::string_view> kNames[] = {
        {"<ocpbuttons>", "<setocpbuttons>"},
        {"</ocpbuttons>", "</setocpbuttons>"},
        {"<button>", "<ocpbuttonitem>"},
        {"</button>", "</ocpbuttonitem>"},
    };
    for (const auto& [infile, intask] : kNames)
        buttons = OsCfgReplaceAll(std::move(buttons), infile, intask);
    return buttons;
}

}  // namespace

EOSSTS COsMonitorCache::UpdateOcpLaunchpad(void* monitor)
{
    void* cache = nullptr;
    static_cast<COsFile*>(monitor)->MonitorGetInfo(nullptr, nullptr, 0, nullptr, nullptr, &cache, nullptr);
    if (cache)
        static_cast<COsMonitorCache*>(cache)->UpdateOcp(/*lock=*/true);
    return OS_STS_SUCCESS;
}

// True when the scanner has the file's layout.
bool COsMonitorCache::UpdateOcp(bool lock)
{
    OsLogDebug("usbpnp>>> COsMonitorCache::UpdateOcp(): enter");
    if (OsMonitorIsPairing())
        return false;
    if (lock)
        if (const std::string reply = DeviceEntry(OsMonitorCacheCommand("resourcelock")); !OsMonitorCacheSucceeded(reply)) {
            OsLogError("usbpnp>>> COsMonitorCache::UpdateOcp: resourcelock failed...<%s>", reply.c_str());
            return false;
        }

    char path[512] = "";
    COsFile::PathSet(path, sizeof path, m_pod->ButtonsPath().c_str());
    COsCfg::FixLocalLogPath(path, sizeof path, m_pod->folder.c_str(), /*forceroaming=*/false, /*anymodel=*/false);
    const bool current = SendLayout(path);

    if (!lock)
        WatchButtons(path);  // the others are that watch's own calls
    else if (const std::string reply = DeviceEntry(OsMonitorCacheCommand("resourceunlock")); !OsMonitorCacheSucceeded(reply))
        OsLogError("usbpnp>>> COsMonitorCache::UpdateOcp(): resourceunlock failed...<%s>", reply.c_str());
    OsLogDebug("usbpnp>>> COsMonitorCache::UpdateOcp(): exit...%d", current);
    return current;
}

bool COsMonitorCache::SendLayout(const std::string& path)
{
    std::string text;
    if (const EOSSTS read = OsButtonsRead(path, kLayoutLockMs, text)) {
        if (read == OS_STS_FILE_NOTFOUND)
            OsLogDebug("usbpnp>>> COsMonitorCache::UpdateOcp(): button file not found...<%s>", path.c_str());
        else
            OsLogError("usbpnp>>> COsMonitorCache::UpdateOcp(): unable to read button file...<%s>", path.c_str());
        return false;
    }
    if (OsButtonsAreWhole(text)) {
        OsButtonsTellMissing(text, m_pod->toldmissing);
        text = OsButtonsWithoutStale(text);
    }
    if (text == m_pod->layout) {
        OsLogDebug("usbpnp>>> COsMonitorCache::UpdateOcp(): checksums match, we don't have any work to do...");
        return true;
    }

    m_pod->layout = text;
    const std::string reply = DeviceEntry(LayoutCommand(text));
    if (OsMonitorCacheSucceeded(reply))
        return true;
    OsLogError("usbpnp>>> COsMonitorCache::UpdateOcp(): failed...<%s>", reply.c_str());
    m_pod->layout.clear();
    return false;
}

void COsMonitorCache::WatchButtons(const std::string& path)
{
    const std::string folder(OsCfgFolderOf(path));
    if (folder.empty()) {
        OsLogError("usbpnp>>> COsMonitorCache::UpdateOcp(): Bad button file path...<%s>", path.c_str());
        return;
    }
    m_pod->buttonsmonitor = OsNew<COsFile>();
    if (m_pod->buttonsmonitor)
        m_pod->buttonsmonitor->MonitorStart("COsMonitorCache::UpdateOcp(*.buttons)", folder.c_str(), "*.buttons",
                                            UpdateOcpLaunchpad, this, OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN);
}
