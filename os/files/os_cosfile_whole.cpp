// Reads, writes, compares and awaits files as wholes, and lists the files of a folder with stamps
// that show later changes. Every reading goes through WholeRead, which checks the path, opens,
// locks, fills a buffer in one of three ways and hands it over only on success; its callers differ
// mainly in the size limit and lock time they pass. A write may first compare by such a reading,
// then opens, locks, cuts the file or goes to its end, and writes. Waiting repeats a reading until
// the size meets a condition. The lock comes before the size is asked or the file is cut.
#define OS_UNIT "os_cosfile"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <map>
#include <memory>
#include <tuple>

#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_sharedpath.h"
#include "os/files/os_sharedtext.h"
#include "os/files/os_trustedfile.h"

namespace {

constexpr size_t kWholeGrowth = 4096;  // of the text of a file below /proc, whose size nobody knows

// The factor is a long long, so the product has 64 bits, enough for about 292 years on either side
// of 1970. 2 s and 500,000,000 ns give 2,500,000,000.
long long WholeNanoseconds(const timespec& time)
{
    return time.tv_sec * 1'000'000'000LL + time.tv_nsec;
}

// Failures that the caller expects are only worth a detail line.
#define WHOLE_LOG_FAILURE(quiet, ...) \
    do {                              \
        if (quiet)                    \
            OsLogDebug(__VA_ARGS__);  \
        else                          \
            OsLogError(__VA_ARGS__);  \
    } while (0)

// Whoever reads or writes a shared file as a whole holds its first byte meanwhile.
EOSSTS WholeLock(COsFile& file, const char* path, int locktimeout)
{
    // A negative timeout means to go on without the lock; 0 still asks for it.
    if (locktimeout < 0)
        return OS_STS_SUCCESS;
    const EOSSTS locked = file.Lock(0, 1, locktimeout, path, true);
    if (locked == OS_STS_BUSY)
        OsLogDebug("Lock timeout...<%s>", path);
    else if (locked != OS_STS_SUCCESS)
        OsLogError("Lock failed...<%s> %d", path, locked);
    // Goes back unchanged, so that the caller can tell a busy file from a failed lock.
    return locked;
}

// Reads to the end of a file that does not tell its size.
EOSSTS WholeReadUnsized(COsFile& file, OsPtr<char>& text, size_t& length)
{
    size_t room = 0;
    length = 0;
    // The count starts at 1 only to enter the loop; each read replaces it before it is added. A
    // read of 0 bytes is the end.
    for (size_t count = 1; count != 0; length += count) {
        // At least one byte must be free for the read: asking for 0 bytes would look like the end
        // of the file.
        if (length + 1 >= room) {
            // Doubles after the first time: 4096, 8192, 16384 and so on, so that long texts are
            // not copied too often.
            room += std::max(room, kWholeGrowth);
            OsPtr<char> larger(OsAlloc(room));
            if (!larger) {
                OsLogError("OsMemAlloc failed...");
                return OS_STS_FAIL;
            }
            if (text)
                memcpy(larger.get(), text.get(), length);
            text = std::move(larger);
        }
        if (file.Read(text.get() + length, room - length - 1, &count) != OS_STS_SUCCESS)
            return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS WholeRead(const char* path, char** buffer, bool quiet, size_t length, size_t* count, int locktimeout,
                 EOSFILEREDIRECTION redirection, size_t largest)
{
    OsLogDebug("OsFileReadFile(%s,%p,%d,%d,%p,%d,%d)", path ? path : "(null)", static_cast<void*>(buffer), quiet,
               static_cast<int>(length), static_cast<void*>(count), locktimeout, redirection);
    if (!path || !buffer) {
        OsLogError("null argument...");
        return OS_STS_FAIL;
    }
    // With a length, the argument is the caller's buffer itself and not the place for a pointer to
    // a new one.
    char* const own = length ? reinterpret_cast<char*>(buffer) : nullptr;
    // Leaves an empty text on later failures, and a zero behind whatever is read: with a length of
    // 16, at most 15 bytes are filled.
    if (own)
        memset(own, 0, length);
    else
        *buffer = nullptr;
    if (count)
        *count = 0;
    if (!COsFile::Exists(path, redirection))
        return OsPathIsRefused(path) ? OS_STS_FILE_ACCESSDENIED : OS_STS_FILE_NOTFOUND;

    // A pipe or a device may never end.
    struct stat status;
    COsFile file;
    // The type is asked before opening, since opening a pipe for reading can already block until
    // somebody writes to it.
    if (OsPathStat(path, &status) != 0 || !S_ISREG(status.st_mode) ||
        file.Open(path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE, redirection)) {
        WHOLE_LOG_FAILURE(quiet, "Open failed...<%s>", path);
        return OS_STS_FAIL;
    }
    if (const EOSSTS locked = WholeLock(file, path, locktimeout))
        return locked;

    OsPtr<char> text;
    size_t done = 0;
    EOSSTS read;
    if (own) {
        read = file.Read(own, length - 1, &done);
    } else if (strncmp(path, "/proc", 5) == 0) {
        // Files there usually report size 0, so reading by size would give nothing.
        read = WholeReadUnsized(file, text, done);
    } else {
        // Asked under the lock, if there is one: a writer that keeps to it can't change the size
        // before the read.
        size_t size = 0;
        if (file.Size(&size) != OS_STS_SUCCESS) {
            WHOLE_LOG_FAILURE(quiet, "Size failed...<%s>", path);
            return OS_STS_FAIL;
        }
        if (size > largest) {
            WHOLE_LOG_FAILURE(quiet, "too large to be read...<%s> %zu", path, size);
            return OS_STS_FAIL;
        }
        // The extra byte also gives an empty file a buffer of its own, so success never yields
        // null here.
        text = OsPtr<char>(OsAlloc(size + 1));
        if (!text) {
            OsLogError("OsMemAlloc failed...");
            return OS_STS_FAIL;
        }
        read = file.Read(text.get(), size, &done);
    }
    if (read != OS_STS_SUCCESS) {
        WHOLE_LOG_FAILURE(quiet, "Read failed...<%s>", path);
        return OS_STS_FAIL;
    }
    // Only now does the caller become the owner; on every earlier return the text is freed here.
    if (!own)
        *buffer = text.release();
    if (count)
        *count = done;
    return OS_STS_SUCCESS;
}

bool WholeIsEqual(const char* path, const void* data, size_t length, int locktimeout, EOSFILEREDIRECTION redirection)
{
    char* text = nullptr;
    size_t count = 0;
    // With the wanted length as the limit, a longer file is refused by its size without being
    // read. Any failure, a lock timeout included, counts as different.
    if (WholeRead(path, &text, true, 0, &count, locktimeout, redirection, /*largest=*/length) != OS_STS_SUCCESS)
        return false;
    const OsPtr<char> owner(text);
    return count == length && memcmp(text, data, length) == 0;
}

// Compares the size read with the caller's length: 5 bytes against 3 meet "!=", ">" and ">=".
struct WholeCondition {
    const char* name;
    bool (*holds)(size_t size, size_t length);
};

// A named array, because WaitForFile recognizes this condition by its address and not by its text.
constexpr char kEmptyOrNotFound[] = "empty-or-notfound";
constexpr WholeCondition kWholeConditions[] = {
    {"<=", [](size_t size, size_t length) { return size <= length; }},
    {"<", [](size_t size, size_t length) { return size < length; }},
    {"=", [](size_t size, size_t length) { return size == length; }},
    {"!=", [](size_t size, size_t length) { return size != length; }},
    {">", [](size_t size, size_t length) { return size > length; }},
    {">=", [](size_t size, size_t length) { return size >= length; }},
    {kEmptyOrNotFound, [](size_t size, size_t length) { return size <= length; }},
};

}  // namespace

// With length 0 the null pointer makes the call fail as one with a null argument.
EOSSTS COsFile::ReadFile(const char* path, char* buffer, bool quiet, size_t length, size_t* count, int locktimeout,
                         EOSFILEREDIRECTION redirection)
{
    // The buffer takes the place of the pointer to one; without a length it would be taken for that.
    return ReadFile(path, length ? reinterpret_cast<char**>(buffer) : nullptr, quiet, length, count, locktimeout,
                    redirection);
}

EOSSTS COsFile::ReadFile(const char* path, char** buffer, bool quiet, size_t length, size_t* count, int locktimeout,
                         EOSFILEREDIRECTION redirection)
{
    // Who needs a closer limit for what everybody can write finds it in os_sharedtext.h.
    constexpr size_t kLargestShared = 256 << 20;
    // Counts only where the buffer is allocated by the file's size; a caller's own buffer is
    // bounded by its length.
    const size_t largest = path && OsPathIsShared(path) ? kLargestShared : SIZE_MAX;
    return WholeRead(path, buffer, quiet, length, count, locktimeout, redirection, largest);
}

EOSSTS OsReadLimited(const char* path, size_t largest, std::string& bytes)
{
    char* text = nullptr;
    size_t count = 0;
    const EOSSTS read = WholeRead(path, &text, /*quiet=*/false, 0, &count, -1, OS_FILEREDIRECTION_KEEP, largest);
    const OsPtr<char> owner(text);
    // Empties the string after a failure, too. The count decides the length, so zero bytes within
    // the file are kept.
    bytes.assign(text ? text : "", count);
    return read;
}

EOSSTS OsReadSharedText(const char* path, char** text, bool quiet, size_t length, size_t* count, int locktimeout,
                        EOSFILEREDIRECTION redirection)
{
    return WholeRead(path, text, quiet, length, count, locktimeout, redirection, kOsSharedTextBytes);
}

OsFileStamp::OsFileStamp(const struct stat& status)
    : m_device(status.st_dev), m_number(status.st_ino), m_changed(WholeNanoseconds(status.st_ctim))
{
    // The clock of the file system ticks every 10 ms at most, that of an old one once a second.
    constexpr long long kTick = 20'000'000;
    constexpr long long kOldTick = 2'000'000'000;
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    // A change within the same tick would leave the stamp as it is, so a fresh one can't be relied
    // on yet. With a fraction of a second in the time, 15 ms of age is too little and 30 ms
    // enough; a time of whole seconds may come from the slow clock and needs more than 2 s.
    m_settled = std::abs(WholeNanoseconds(now) - m_changed) > (status.st_ctim.tv_nsec ? kTick : kOldTick);
}

std::vector<OsSharedFile> OsListSharedFiles(const std::string& folder, std::string_view ending, size_t most)
{
    std::vector<OsSharedFile> found;
    // Remembers the answer for each owner, so that an account is looked up once and not for every
    // file.
    std::map<uid_t, bool> strangers;
    OsOpenedFile opened = OsPathOpen(folder.c_str(), O_RDONLY | O_DIRECTORY);
    const std::unique_ptr<DIR, int (*)(DIR*)> entries(opened ? fdopendir(opened.Get()) : nullptr, closedir);
    if (!entries)
        return found;
    // The directory stream owns the descriptor from here on and closes it. Before this, a failed
    // fdopendir leaves it with the opened file.
    opened.descriptor.Release();
    while (const dirent* const entry = readdir(entries.get())) {
        struct stat status;
        const std::string path = folder + (folder.ends_with('/') ? "" : "/") + entry->d_name;
        // A path must leave room for its closing zero. For a link, the status is replaced by that
        // of its target, so type, owner and stamp are the target's; a dangling link is skipped.
        if (!std::string_view(entry->d_name).ends_with(ending) || path.size() >= sizeof OsFileInfo::szPath ||
            !OsFileIsOneName(folder.c_str(), entry->d_name) ||
            fstatat(dirfd(entries.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0 ||
            (S_ISLNK(status.st_mode) && OsPathStat(path.c_str(), &status) != 0) || !S_ISREG(status.st_mode))
            continue;
        const auto [owner, isnew] = strangers.try_emplace(status.st_uid);
        if (isnew)
            owner->second = !OsIsOwnAccount(status.st_uid);
        found.push_back({owner->second, path, status.st_uid, OsFileStamp(status)});
    }
    // Own files come first, so the cut below hits foreign ones before them: with 2 own, 4 foreign
    // and a most of 3, both own ones and the first foreign one stay.
    std::ranges::sort(found, {}, [](const OsSharedFile& file) { return std::tie(file.foreign, file.path); });
    if (found.size() > most) {
        OsLogError("too many files, %zu of them are left out...<%s>", found.size() - most, folder.c_str());
        found.resize(most);
    }
    return found;
}

// Own files are never refused. As the list puts foreign files last, stopping at one leaves out no
// own file behind it.
bool OsDamagedFiles::AreEnough(const OsSharedFile& next) const
{
    constexpr int kMostDamaged = 50;
    if (!next.foreign || m_count < kMostDamaged)
        return false;
    OsLogError("too many damaged files, those from here on are left out...<%s>", next.path.c_str());
    return true;
}

EOSSTS COsFile::WriteFile(const char* path, const void* data, bool quiet, bool flush, int locktimeout, size_t length,
                          bool append, EOSFILEREDIRECTION redirection, bool onlyifchanged)
{
    OsLogDebug("OsLogWriteFile(%s)", path ? path : "(null)");
    if (!path || !data) {
        OsLogError("null argument...");
        return OS_STS_FAIL;
    }
    // Without a length the data must be a text that ends with a zero; an empty one leaves an empty
    // file unless appending.
    if (length == 0)
        length = strlen(static_cast<const char*>(data));
    if (OsIsProgramNamingFile(path))
        return OsWriteTrustedFile(path, {static_cast<const char*>(data), length}, flush, locktimeout);
    if (onlyifchanged && WholeIsEqual(path, data, length, locktimeout, redirection))
        return OS_STS_SUCCESS;

    COsFile file;
    if (file.Open(path, OS_FILEOPEN_ALWAYS, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE, redirection)) {
        WHOLE_LOG_FAILURE(quiet, "Open failed...<%s>", path);
        return OS_STS_FAIL;
    }
    if (const EOSSTS locked = WholeLock(file, path, locktimeout))
        return locked;
    if (append) {
        file.SetFilePointer64(OS_FILEPOINTER_END, 0);
    } else {
        // The file is cut only once the lock is held, so that a reader holding it keeps its
        // content until it is done.
        file.SetFilePointer64(OS_FILEPOINTER_BEGIN, 0);
        file.SetEndOfFile();
    }
    // A write may take fewer bytes than offered; the rest is offered again.
    for (const char* rest = static_cast<const char*>(data); length;) {
        size_t written = 0;
        if (file.Write(rest, length, &written) != OS_STS_SUCCESS) {
            WHOLE_LOG_FAILURE(quiet, "Write failed...<%s>", path);
            return OS_STS_FAIL;
        }
        rest += written;
        length -= written;
    }
    if (flush && file.Flush() != OS_STS_SUCCESS) {
        WHOLE_LOG_FAILURE(quiet, "Write failed...<%s>", path);
        return OS_STS_FAIL;
    }
    // Tells a caller who asked for the comparison that the file was really written; an equal one
    // gave OS_STS_SUCCESS above.
    return onlyifchanged ? OS_STS_UPDATE : OS_STS_SUCCESS;
}

EOSSTS COsFile::WaitForFile(const char* path, int timeout, int interval, char** data, size_t* size, const char* condition,
                            size_t length, COsThread* thread)
{
    OsLogDebug("WaitForFile: <%s> %d %d (%s %d)", path ? path : "(null)", timeout, interval,
               condition ? condition : "(null)", static_cast<int>(length));
    if (data)
        *data = nullptr;
    if (size)
        *size = 0;
    if (!path || !*path || timeout <= 0 || interval <= 0) {
        OsLogSerious("bad argument...");
        return OS_STS_BADARG;
    }
    if (!condition) {
        OsLogSerious("null argument");
        return OS_STS_BADARG;
    }
    const auto wanted = std::find_if(std::begin(kWholeConditions), std::end(kWholeConditions),
                                     [&](const WholeCondition& one) { return strcmp(one.name, condition) == 0; });
    if (wanted == std::end(kWholeConditions)) {
        OsLogSerious("We don't support %s", condition);
        return OS_STS_BADARG;
    }

    // Counts pauses, not the time the readings take. A timeout of 1000 and an interval of 300 give
    // looks at 0, 300, 600, 900 and 1200, the last one after the timeout.
    for (int waited = 0;; waited += interval) {
        char* text = nullptr;
        size_t count = 0;
        // The interval also limits the wait for the lock. A busy or unreadable file just leads to
        // the next look.
        const EOSSTS read = OsReadSharedText(path, &text, true, 0, &count, interval);
        OsPtr<char> owner(text);
        if (read == OS_STS_SUCCESS && wanted->holds(count, length)) {
            if (data)
                *data = owner.release();
            if (size)
                *size = count;
            return OS_STS_SUCCESS;
        }
        // The data stays null and the size 0, as set at the start.
        if (read == OS_STS_FILE_NOTFOUND && wanted->name == kEmptyOrNotFound)
            return OS_STS_SUCCESS;
        // Also the answer when the file exists but never met the condition.
        if (waited >= timeout)
            return OS_STS_FILE_NOTFOUND;

        if (!thread) {
            COsTime::Sleep(interval, OS_UNIT, __LINE__);
            continue;
        }
        // Asked before and after the pause: a thread already told to stop doesn't wait, and one
        // told meanwhile doesn't look again. An event that ends the pause early still counts as a
        // full interval.
        if (thread->GetCommand() == OS_THREADCMD_RUN)
            thread->WaitForEvent(interval, OS_UNIT, __LINE__);
        if (thread->GetCommand() != OS_THREADCMD_RUN)
            return OS_STS_CANCEL;
    }
}

#undef WHOLE_LOG_FAILURE
