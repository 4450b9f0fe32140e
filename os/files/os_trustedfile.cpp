#define OS_UNIT "os_cosfile"

#include "os/files/os_trustedfile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>
#include <utility>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/core/os_user.h"

namespace {

constexpr size_t kTrustedBytes = 4 << 20;  // more than any of them needs
constexpr char kTrustedButtons[] = ".buttons";
constexpr char kTrustedEvents[] = ".events";

OsDescriptor TrustedOpen(const char* path, int flags, mode_t mode = 0)
{
    return OsPathOpen(path, flags | O_NOFOLLOW | O_NONBLOCK, mode, OS_PATHFLAG_UNSTAMPED).descriptor;
}

bool TrustedIsOwner(uid_t owner)
{
    return owner == 0 || owner == geteuid();
}

// For what a root process starts as the logged-in user.
bool TrustedIsUser(uid_t owner)
{
    const std::optional<OsUserAccount> user = geteuid() == 0 ? OsFindUserAccount(COsCfg::GetUsername()) : std::nullopt;
    return user && user->user == owner;
}

// A second name may be a link that somebody made to another file of the owner. A program may be a script of a former
// version, which was open to everybody until it got its mode: somebody may still hold it open, and rename it.
bool TrustedIsClosed(const struct stat& status)
{
    return S_ISREG(status.st_mode) && status.st_nlink <= 1 && OsPathIsClosed(status.st_mode) &&
           !(status.st_mode & kOsPathStamp);
}

bool TrustedIs(const OsDescriptor& file)
{
    struct stat status;
    return fstat(file.Get(), &status) == 0 && TrustedIsClosed(status) &&
           (TrustedIsOwner(status.st_uid) || TrustedIsUser(status.st_uid));
}

// Everybody can rename an events file, in which a peer's text stands.
bool TrustedHoldsButtons(std::string_view text)
{
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    if (text.starts_with(kByteOrderMark))
        text.remove_prefix(kByteOrderMark.size());
    for (text = OsCfgTrim(text); text.starts_with("<?") || text.starts_with("<!");) {
        const std::string_view closing = text.starts_with("<!--") ? "-->" : ">";
        const size_t end = text.find(closing);
        if (end == text.npos)
            return false;
        text = OsCfgTrim(text.substr(end + closing.size()));
    }
    return text.starts_with("<ocpbuttons");
}

// The suite's lock on the first byte. It is given back before the close, which is what wakes the readers.
class TrustedLock {
public:
    TrustedLock(const OsDescriptor& file, short type, int timeout, const char* path) : m_file(file)
    {
        constexpr int kLongestPauseMs = 100;
        for (int waited = 0, pause = 1; timeout >= 0 && !Set(type); pause = std::min(2 * pause, kLongestPauseMs)) {
            if (waited >= timeout) {
                OsLogDebug("Lock timeout...<%s>", path);
                m_busy = true;
                return;
            }
            COsTime::Sleep(pause, OS_UNIT, __LINE__);
            waited += pause;
        }
    }
    ~TrustedLock() { Set(F_UNLCK); }
    TrustedLock(const TrustedLock&) = delete;
    TrustedLock& operator=(const TrustedLock&) = delete;

    bool IsBusy() const { return m_busy; }

private:
    bool Set(short type) const
    {
        const struct flock range = {.l_type = type, .l_whence = SEEK_SET, .l_start = 0, .l_len = 1};
        return fcntl(m_file.Get(), F_OFD_SETLK, &range) == 0;
    }

    const OsDescriptor& m_file;
    bool m_busy = false;
};

// The service looks at its buttons twice a minute: the log tells of each state of a file once.
bool TrustedIsNews(const char* path, const OsDescriptor& file)
{
    static std::mutex s_lock;
    static OsLasting<std::map<std::string, std::string>> s_told;
    struct stat status{};
    if (file)
        fstat(file.Get(), &status);
    const std::string state = std::to_string(status.st_ino) + ":" + std::to_string(status.st_ctim.tv_sec) + "." +
                              std::to_string(status.st_ctim.tv_nsec);
    const std::lock_guard lock(s_lock);
    return std::exchange((*s_told)[path], state) != state;
}

EOSSTS TrustedRefuse(const char* path, const OsDescriptor& file, std::string& text)
{
    if (TrustedIsNews(path, file))
        OsLogError("not trusted (check its owner and mode)...<%s>", path);
    text.clear();
    return OS_STS_FILE_NOTFOUND;
}

OsDescriptor TrustedOpenToWrite(const char* path, mode_t rights)
{
    struct stat status;
    OsDescriptor former = TrustedOpen(path, O_RDWR);
    if (former && TrustedIs(former) && fstat(former.Get(), &status) == 0 && !(status.st_mode & 0077 & ~rights))
        return former;
    if (!former && !OsCfgEndsWith(path, kTrustedEvents) && TrustedIs(TrustedOpen(path, O_RDONLY)))
        return {};  // buttons that the administrator has bound
    OsPathUnlink(path);
    const mode_t mode = 0600 | rights;
    OsDescriptor file = TrustedOpen(path, O_RDWR | O_CREAT | O_EXCL, mode);
    if (file && fchmod(file.Get(), mode) == 0)
        OsGiveToUser(file.Get());
    return file;
}

}  // namespace

bool OsIsOwnFile(const OsOpenedFile& file)
{
    struct stat status;
    return fstat(file.Get(), &status) == 0 && TrustedIsOwner(status.st_uid) && !(status.st_mode & (S_IWGRP | S_IWOTH)) &&
           (!file.shared || TrustedIsClosed(status));
}

bool OsIsProgramNamingFile(std::string_view path)
{
    return OsCfgEndsWith(path, kTrustedButtons) || OsCfgEndsWith(path, kTrustedEvents);
}

EOSSTS OsReadTrustedFile(const char* path, std::string& text, int locktimeout, mode_t* rights)
{
    text.clear();
    const OsDescriptor file = TrustedOpen(path, O_RDONLY);
    if (!file && errno == ENOENT)
        return OS_STS_FILE_NOTFOUND;
    if (!TrustedIs(file))
        return TrustedRefuse(path, file, text);
    const TrustedLock lock(file, F_RDLCK, locktimeout, path);
    if (lock.IsBusy())
        return OS_STS_BUSY;

    char chunk[4096];
    ssize_t count;
    while ((count = read(file.Get(), chunk, sizeof chunk)) > 0 && text.size() <= kTrustedBytes)
        text.append(chunk, static_cast<size_t>(count));
    if (count != 0) {
        OsLogError("Read failed...<%s>", path);
        return OS_STS_FAIL;
    }
    // It may have got the stamp, and more text, since the first look.
    if (!TrustedIs(file) || (OsCfgEndsWith(path, kTrustedButtons) && !TrustedHoldsButtons(text)))
        return TrustedRefuse(path, file, text);
    struct stat status{};
    fstat(file.Get(), &status);
    if (rights)
        *rights = status.st_mode & 0077;
    return OS_STS_SUCCESS;
}

EOSSTS OsWriteTrustedFile(const char* path, std::string_view text, bool flush, int locktimeout, mode_t rights)
{
    const OsDescriptor file = TrustedOpenToWrite(path, rights);
    if (!file) {
        OsLogError("Open failed...<%s>", path);
        return OS_STS_FAIL;
    }
    const TrustedLock lock(file, F_WRLCK, locktimeout, path);
    if (lock.IsBusy())
        return OS_STS_BUSY;
    if (ftruncate(file.Get(), 0) != 0 || write(file.Get(), text.data(), text.size()) != static_cast<ssize_t>(text.size()) ||
        (flush && fdatasync(file.Get()) != 0)) {
        OsLogError("Write failed...<%s>", path);
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}
