// Finds the folder of the user's profiles, locks it against other processes and swaps in a newly
// imported one. The public constructor resolves the path and takes the lock; Replace() then puts
// the staged folder into place, and TidyUp() repairs what an interrupted import left. An empty
// m_path means that the folder was refused or the lock not obtained. DbFolderWatch stands apart
// and takes no lock.
#define OS_UNIT "db_cdbprofilelist"

#include "db/profiles/db_profilefolder.h"

#include <fcntl.h>
#include <sys/file.h>

#include <filesystem>

#include "db/profiles/db_profiles.h"
#include "os/files/os_sharedpath.h"

DbProfileFolder::DbProfileFolder()
{
    std::string folder = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER);
    COsFile::PathRemoveTrailingSlash(folder.data());
    // The call above shortens the text in the buffer but can't change the string's length, so only
    // the part up to the terminator is taken.
    m_path = folder.c_str();
    // An administrator may keep the profiles elsewhere. Then the link stays, and the folder there is the one that changes.
    struct stat status;
    if (OsPathStat(m_path.c_str(), &status, OS_PATHFLAG_ITSELF) != 0 || !S_ISLNK(status.st_mode))
        return;
    const OsOpenedFile opened = OsPathOpen(m_path.c_str(), O_RDONLY | O_DIRECTORY);
    std::error_code error;
    // The link in /proc names the folder that was really opened, however many links led there.
    const std::filesystem::path real = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(opened.Get()), error);
    if (opened && !error)
        m_path = real;
}

DbProfileFolder::DbProfileFolder(int lock, int waitms) : DbProfileFolder()
{
    if (OsPathIsRefused(m_path.c_str()) || !Lock(lock, waitms))
        m_path.clear();
}

// The folder itself gives way to another, so the lock is on the one above. Where that can't be locked, nobody is waited for.
bool DbProfileFolder::Lock(int lock, int waitms)
{
    constexpr int kLookMs = 10;
    const size_t slash = m_path.rfind('/');
    m_above =
        OsPathOpen(slash == m_path.npos ? "." : m_path.substr(0, slash + 1).c_str(), O_RDONLY | O_DIRECTORY).descriptor;
    // With waitms 25 there are attempts at 0, 10, 20 and 30, the last of which gives up. With 0
    // there is a single attempt, and no log entry.
    for (int waited = 0; m_above && flock(m_above.Get(), lock | LOCK_NB) != 0 && errno == EWOULDBLOCK; waited += kLookMs) {
        if (waited >= waitms) {
            if (waitms)
                OsLogError("another program keeps the profiles locked...<%s>", m_path.c_str());
            return false;
        }
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
    }
    // When the folder above can't be opened, this still succeeds, but m_locked stays false and
    // TidyUp() does nothing.
    m_locked = static_cast<bool>(m_above);
    return true;
}

bool DbProfileFolder::Remove(const std::string& folder)
{
    const bool removed = COsFile::Delete(folder.c_str(), OS_FILETYPE_FOLDER, /*recursive=*/true, /*pattern=*/false,
                                         /*force=*/true) == OS_STS_SUCCESS;
    if (!removed)
        OsLogSerious("OsFileDelete failed...<%s>", folder.c_str());
    return removed;
}

bool DbProfileFolder::HoldsProfiles() const
{
    return DbFiles(m_path + "/*" + kDbProfileEnding).Next();
}

// Programs that look while the folder is missing make it anew.
bool DbProfileFolder::Move(const std::string& from, const std::string& to)
{
    constexpr int kAttempts = 100;
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        if (OsPathRename(from.c_str(), to.c_str()) == 0)
            return true;
        // A rename onto a folder with content fails with one of these two errors; it is removed
        // and the rename tried again. Another error ends the attempts.
        if ((errno != ENOTEMPTY && errno != EEXIST) || !Remove(to))
            break;
    }
    OsLogSerious("OsFileMove failed...<%s> to <%s>", from.c_str(), to.c_str());
    return false;
}

bool DbProfileFolder::Replace() const
{
    const std::string staged = Staged();
    const std::string former = Former();
    // In one step, so that no program ever finds the folder missing.
    if (OsPathExchange(staged.c_str(), m_path.c_str()) == 0) {
        // After the exchange the staged name holds the former profiles. The new ones are in place,
        // so a failed removal doesn't count.
        Remove(staged);
        Remove(former);
        return true;
    }
    // EINVAL is the answer of a file system that can't exchange; only then are the two separate
    // moves below used.
    if (errno != EINVAL) {
        OsLogSerious("the folders can't be exchanged...%d <%s>", errno, m_path.c_str());
        return false;
    }
    if (!Remove(former) || !Move(m_path, former))
        return false;
    if (!Move(staged, m_path)) {
        // The former profiles go back, so that a failed import doesn't leave the user without any.
        Move(former, m_path);
        return false;
    }
    Remove(former);
    return true;
}

void DbProfileFolder::TidyUp() const
{
    // Without the lock, the staged folder might belong to an import still at work.
    if (!m_locked)
        return;
    Remove(Staged());  // it may be half written
    const std::string former = Former();
    struct stat status;
    // The former folder comes back only if it is a real folder and the present one holds no
    // profiles.
    if (OsPathStat(former.c_str(), &status, OS_PATHFLAG_ITSELF) != 0 || !S_ISDIR(status.st_mode) || HoldsProfiles())
        return;
    OsLogError("an import was interrupted, the former profiles come back...<%s>", m_path.c_str());
    if (OsPathExchange(former.c_str(), m_path.c_str()) == 0)
        Remove(former);
    else
        Move(former, m_path);
}

void DbProfileFolder::TidyUpUnlessBusy()
{
    const DbProfileFolder unlocked;
    // A refused lock leaves m_locked false, so TidyUp() returns before it uses the empty path.
    if (COsFile::Exists(unlocked.Staged().c_str()) || COsFile::Exists(unlocked.Former().c_str()))
        DbProfileFolder(LOCK_EX, /*waitms=*/0).TidyUp();
}

DbFolderWatch::DbFolderWatch(const std::string& folder)
    : m_path(folder), m_folder(OsPathOpen(folder.c_str(), O_RDONLY | O_DIRECTORY).descriptor)
{
}

bool DbFolderWatch::HasChanged() const
{
    struct stat then;
    struct stat now;
    // Inode numbers are unique only within one device, so both are compared. A folder that can't
    // be looked up counts as unchanged.
    return m_folder && fstat(m_folder.Get(), &then) == 0 && OsPathStat(m_path.c_str(), &now) == 0 &&
           (then.st_ino != now.st_ino || then.st_dev != now.st_dev);
}
