#define OS_UNIT "os_cosusb"

#include "os/usb/os_usblockfile.h"

#include <algorithm>
#include <map>
#include <mutex>

#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"

namespace {

struct LockFileShared {
    COsFile file;
    int holders = 0;
};

// By path; a file stands here as long as its byte is locked.
std::mutex s_mutexLockFiles;
OsLasting<std::map<std::string, LockFileShared>> s_lockfiles;

EOSSTS LockFileTake(COsFile& file, const std::string& path, const char* name)
{
    const EOSSTS opened = file.Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    if (opened != OS_STS_SUCCESS) {
        OsLogError("usb>>> COsUsbImpl::DeviceLock: device lock deviceLock failed to open Lock file...%s %d", path.c_str(),
                   opened);
        return OS_STS_FAIL;
    }
    // Else whoever closes the file in this process, another copy of the framework too, would drop the lock.
    file.SetLocksOwnedByFile(true);
    return file.Lock(0, 1, 0, name, /*logbusy=*/true);
}

}  // namespace

EOSSTS OsUsbLockFile::TryLock(const char* name)
{
    if (m_locked)
        return OS_STS_SUCCESS;
    const std::lock_guard lock(s_mutexLockFiles);
    LockFileShared& shared = (*s_lockfiles)[m_szLockPath];
    if (const EOSSTS taken = shared.holders ? OS_STS_SUCCESS : LockFileTake(shared.file, m_szLockPath, name)) {
        s_lockfiles->erase(m_szLockPath);
        return taken;
    }
    ++shared.holders;
    m_locked = true;
    return OS_STS_SUCCESS;
}

void OsUsbLockFile::Unlock()
{
    if (!std::exchange(m_locked, false))
        return;
    const std::lock_guard lock(s_mutexLockFiles);
    LockFileShared& shared = (*s_lockfiles)[m_szLockPath];
    if (--shared.holders > 0)
        return;
    shared.file.Unlock(0, 1);  // a forked child may still have the descriptor
    s_lockfiles->erase(m_szLockPath);
}

bool OsUsbLockFile::IsHeldHere(const char* path)
{
    struct stat wanted;
    if (OsPathStat(path, &wanted) != 0)
        return false;
    const std::lock_guard lock(s_mutexLockFiles);
    return std::ranges::any_of(*s_lockfiles, [&](const auto& held) {
        struct stat file;
        return OsPathStat(held.first.c_str(), &file) == 0 && file.st_dev == wanted.st_dev && file.st_ino == wanted.st_ino;
    });
}
