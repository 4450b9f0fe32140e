// Takes a line from the caller to the disk. Message sorts out unwanted levels, Write finds the
// thread's slot and applies the unit filter, and WriteLine opens the file, has the header written
// if it is due, prints the line into the slot's buffer and writes it in one go. The file is opened
// and closed again for each line, so a changed target or a renamed file takes effect with the next
// one. Slots belong to one thread each, which lets threads format without a common lock. The
// string functions at the end report only to standard error and can be used where logging can't.
#define OS_UNIT "os_coslog"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/core/log/os_coslog.h"
#include "os/core/log/os_coslogimpl.h"
#include "os/core/log/os_lastresort.h"
#include "os/core/memory/os_cosmem.h"
#include "os/core/os_guards.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr char kLogVersion[] = "19.15.0.0";
constexpr char kLogLastResort[] = "/tmp/zor.log";
constexpr off_t kLogFullBytes = 50'000'000;
constexpr int kLogMemoryLevels[] = {OS_LOG_MEMORY, OS_LOG_MEMORYVIRTUAL, 0x8100, 0x8200};

char LogKind(int level)
{
    return level == OS_LOG_SERIOUS ? 'A' : level == OS_LOG_PROGRESS ? 'P' : level == OS_LOG_ERROR ? 'E' : '.';
}

// The caller's file without folders and extension, in lower case.
void LogUnitName(char* unit, size_t size, const char* file)
{
    // "/src/Os_Usb.cpp" becomes "os_usb". A null file gives an empty name, and a name longer than
    // the buffer is cut. Only ASCII letters are changed, whatever the locale is.
    if (!file)
        file = "";
    if (const char* const slash = strrchr(file, '/'))
        file = slash + 1;
    const char* const dot = strrchr(file, '.');
    const size_t length = std::min(dot ? static_cast<size_t>(dot - file) : strlen(file), size - 1);
    std::transform(file, file + length, unit, [](unsigned char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
    unit[length] = '\0';
}

// Tokens match anywhere in the name: "usb" wants "os_usbport". An empty only list wants all units,
// and a match in except rules a unit out even if only names it.
bool LogUnitWanted(const LogTarget& target, const char* unit)
{
    const auto occurs = [unit](const std::string& token) { return strstr(unit, token.c_str()) != nullptr; };
    if (!target.only.empty() && std::none_of(target.only.begin(), target.only.end(), occurs))
        return false;
    return std::none_of(target.except.begin(), target.except.end(), occurs);
}

void LogWriteAll(int file, const char* text, size_t length)
{
    while (length > 0) {
        const ssize_t written = write(file, text, length);
        // A signal before the first byte isn't an error, so the write is repeated. After any other
        // failure, such as a full disk, the rest of the line is dropped.
        if (written < 0 && errno == EINTR)
            continue;
        if (written <= 0)
            return;
        text += written;
        length -= written;
    }
}

// Opens for appending. What it creates is for everybody; the umask belongs to the process and stays.
int LogOpenAppend(const LogSettings& target)
{
    // Everybody may write to the folder of the last resort, too: follow no link, and don't wait for the reader of a pipe.
    const bool lastresort = target.path == kLogLastResort;
    // O_APPEND puts each write at the current end, also when other threads or processes have
    // written in between.
    const int flags = O_WRONLY | O_APPEND | O_CREAT | (lastresort ? O_NOFOLLOW | O_NONBLOCK : 0);
    OsOpenedFile file = OsPathOpen(target.path.c_str(), flags, 0666, OS_PATHFLAG_QUIET);
    // O_NOFOLLOW stops links only; a pipe or a device of that name would still open, hence the
    // test for a regular file.
    if (struct stat status; file && lastresort && (fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode)))
        return -1;
    if (file.created) {
        // The umask has already taken bits from the 0666 above, so the rights are set once more,
        // but only on a file made here.
        fchmod(file.Get(), 0666);
        // Giving a file away needs privileges. Without them it keeps its owner, which is no reason
        // to lose the line.
        if (target.uid != static_cast<uid_t>(-1))
            (void)!fchown(file.Get(), target.uid, target.gid);
    }
    // The caller owns the descriptor from here on and has to close it.
    return file.descriptor.Release();
}

}  // namespace

void OsLogLastResort(const std::string& text)
{
    // Uses settings of its own, so it needs neither a COsLog object nor a Setup.
    LogSettings target;
    target.path = kLogLastResort;
    const std::string line = text + "\r\n";
    if (const OsDescriptor file(LogOpenAppend(target)); file)
        LogWriteAll(file.Get(), line.data(), line.size());
}

void COsLogImpl::Message(const char* file, int line, int level, const char* format, va_list args)
{
    const bool passes = Passes(level);
    const bool echo = (level & OS_LOG_CONSOLE) && m_console;
    // A serious line goes on even when it isn't written, because it may still have to reach
    // standard error and flush the file.
    if (!passes && !echo && level != OS_LOG_SERIOUS)
        return;

    // Taken before the output calls, which may change errno. The line shows this value, and the
    // caller gets it back at the end.
    const int error = errno;
    const OsCancelOff whole;
    if (echo) {
        va_list again;
        // vprintf uses up its list, and Write still needs args afterwards.
        va_copy(again, args);
        vprintf(format, again);
        va_end(again);
        putchar('\n');
        fflush(stdout);
    }
    if (level == OS_LOG_SERIOUS && m_mask && (m_assert & 2)) {
        // Prints the format itself, without its arguments filled in.
        fprintf(stderr, "<%s> <%d> <%s>\r\n", file, line, format);
        fflush(stderr);
    }
    try {
        const bool synced = passes && Write(file, line, level, error, format, args);
        // Write answers true only when it has synced the file. Otherwise, as with a line that the
        // filter took out, the earlier lines are brought to the disk here.
        if (level == OS_LOG_SERIOUS && m_assert && !synced)
            Flush();
    } catch (const std::exception&) {
        // Out of memory: the line is lost, its caller goes on.
    }
    errno = error;
}

void COsLogImpl::Flush()
{
    const LogTarget& target = Target();
    if (target.path.empty())
        return;
    const OsDescriptor file(LogOpenAppend(target));
    // fsync works on the file and not on the descriptor, so lines written through other
    // descriptors reach the disk as well.
    if (file)
        fsync(file.Get());
}

// The tests that need neither a slot nor a file.
bool COsLogImpl::Passes(int level) const
{
    if (COsLog::GetHopeless() != 0 || !Target().writable)
        return false;
    if (level == OS_LOG_NOTFOUND && !m_find)
        return false;
    // Errors and serious lines pass before the tests for progress, device and memory, so none of
    // these can hide them.
    if (level == OS_LOG_ERROR || level == OS_LOG_SERIOUS)
        return true;
    if (m_progress && level != OS_LOG_PROGRESS)
        return false;
    const int mask = m_mask.load(std::memory_order_relaxed);
    // With both bits set the device test decides, and the memory levels don't pass.
    if (mask & kLogMaskDevice)
        return level == OS_LOG_DEVICEIO;
    if (mask & kLogMaskMemory)
        return std::find(std::begin(kLogMemoryLevels), std::end(kLogMemoryLevels), level) != std::end(kLogMemoryLevels);
    return true;
}

// True when the line stands on the disk.
bool COsLogImpl::Write(const char* file, int line, int level, int error, const char* format, va_list args)
{
    LogLine prefix;
    prefix.thread = COsThread::GetThreadId();
    LogSlot* const slot = TakeSlot(prefix.thread);
    // Only the slot's own thread sets busy, so finding it set means that this thread is already
    // writing a line. The inner one is dropped, since it would overwrite the buffer in use.
    // Without a free slot the line is dropped too.
    if (!slot || slot->busy.load(std::memory_order_relaxed))
        return false;
    slot->busy.store(true, std::memory_order_relaxed);
    // Gives the slot back on each way out, an exception included. Otherwise the thread would stay
    // mute for good.
    struct Release {
        LogSlot* slot;
        ~Release() { slot->busy.store(false, std::memory_order_release); }
    } const release{slot};

    LogUnitName(prefix.unit, sizeof prefix.unit, file);
    // Errors are written whatever the filter says; serious lines are subject to it.
    if (level != OS_LOG_ERROR && !LogUnitWanted(Target(), prefix.unit))
        return false;
    prefix.line = line;
    prefix.error = error;
    prefix.kind = LogKind(level);
    COsTime::GetLocalTime(&prefix.time);
    // The bit is moved into its flag by the first line that gets here, so it also works when it
    // came through SetDebugLevel. From then on each line is synced.
    if (m_mask & kLogMaskFlush) {
        m_mask &= ~kLogMaskFlush;
        m_flushing = true;
    }
    return WriteLine(*slot, prefix, level, format, args);
}

bool COsLogImpl::WriteLine(LogSlot& slot, LogLine& line, int level, const char* format, va_list args)
{
    // A pointer, because Open may switch it to the target of the last resort. Header, line and
    // rotation must then all use that one.
    const LogTarget* target = &Target();
    if (!target->folderFound) {
        struct stat status;
        // A missing folder costs only this line. The next one looks again, so logging starts once
        // the folder exists; after that it isn't tested any more.
        if (stat(target->folder.c_str(), &status) != 0)
            return false;
        target->folderFound = true;
    }
    const OsDescriptor file(Open(target));
    if (!file) {
        // Not even the last resort could be opened, so the whole process stops trying.
        COsLog::SetHopeless(kLogOff);
        return false;
    }
    if (target->header.load(std::memory_order_acquire) != kLogHeaderWritten)
        WriteHeader(file.Get(), *target, line);

    const size_t length = PrintLine(slot, line, format, args);
    if (length == 0) {
        COsLog::SetHopeless(kLogOff);
        return false;
    }
    // One write each, so that the lines of several threads and processes don't mix.
    LogWriteAll(file.Get(), slot.buffer, length);
    BeginAnewWhenFull(file.Get(), *target, line);
    if (!m_flushing && !(level & (OS_LOG_ERROR | OS_LOG_SERIOUS | OS_LOG_FLUSH)))
        return false;
    fsync(file.Get());
    return true;
}

// ---- slots ----

LogSlot* COsLogImpl::TakeSlot(uint64_t thread)
{
    // Needs no lock: only this thread ever enters its own number, so nobody else can make it
    // appear or point to another slot.
    for (LogSlot& slot : m_slots)
        if (slot.thread.load(std::memory_order_relaxed) == thread)
            return &slot;
    const std::lock_guard whole(m_claim);
    if (LogSlot* const slot = ClaimSlot(thread))
        return slot;
    // All slots are taken, so those of ended threads are given back. The claim lock is already
    // held, hence false. If all the threads still run, the second attempt gives null.
    CleanMessageSlots(false);
    return ClaimSlot(thread);
}

LogSlot* COsLogImpl::ClaimSlot(uint64_t thread)
{
    for (LogSlot& slot : m_slots) {
        if (slot.thread != 0)
            continue;
        slot.buffer = static_cast<char*>(malloc(m_bufferSize));
        if (!slot.buffer)
            return nullptr;
        slot.size = m_bufferSize;
        // The number comes last: a slot counts as taken only once it has its buffer. If malloc
        // fails, the slot stays free.
        slot.thread = thread;
        return &slot;
    }
    return nullptr;
}

// A caller that passes false must hold m_claim itself, as TakeSlot does.
void COsLogImpl::CleanMessageSlots(bool lock)
{
    std::unique_lock whole(m_claim, std::defer_lock);
    if (lock)
        whole.lock();
    const LogQuiet quiet;  // a line from here would claim a slot
    for (LogSlot& slot : m_slots) {
        if (slot.thread == 0 || COsThread::IsThreadRunning(slot.thread))
            continue;
        slot.busy.load(std::memory_order_acquire);  // pairs with its thread's last line
        free(slot.buffer);
        slot.buffer = nullptr;
        slot.size = 0;
        slot.busy = false;
        slot.thread = 0;
    }
}

// ---- texts ----

size_t COsLogImpl::PrintPrefix(char* text, size_t size, const LogLine& line, long counter, bool fine) const
{
    const OsTimeRecord& time = line.time;
    // 14:05:03.007 prints as 140503007, and as 140503007000 with fine. The unit is padded or cut
    // to 32 characters, so the columns after it line up.
    return snprintf(text, size, "%05ld %02d%02d%02d%03d%s %-32.32s %5d %5d T%04llu S%d V%c ", counter, time.hour,
                    time.minute, time.second, time.millisecond, fine ? "000" : "", line.unit, line.line, line.error,
                    static_cast<unsigned long long>(line.thread), __atomic_load_n(m_state.load(), __ATOMIC_RELAXED),
                    line.kind);
}

// The whole line in the slot's buffer; its length, or 0 when there is no memory for it.
size_t COsLogImpl::PrintLine(LogSlot& slot, const LogLine& line, const char* format, va_list args)
{
    constexpr size_t kMargin = 256;  // prefix and end of the line
    constexpr size_t kGrowth = 8448;

    long counter = m_counter.fetch_add(1) + 1;
    LogLine prefix = line;
    // Number, error and time become 0, so they don't differ between the lines of two runs. The
    // changes go to a copy, because the caller's line is used again for a new header.
    if (m_mask & kLogMaskClean) {
        m_counter = counter = 0;
        prefix.error = 0;
        prefix.time = {};
    }
    const size_t begin = PrintPrefix(slot.buffer, slot.size, prefix, counter, false);
    va_list again;
    va_copy(again, args);
    int text = vsnprintf(slot.buffer + begin, slot.size - begin, format, again);
    va_end(again);
    if (text < 0)  // a wide text that the locale can't show
        text = snprintf(slot.buffer + begin, slot.size - begin, "%s", format);

    // A buffer of 8192 takes a text of up to 7935 characters. One of 7936 reaches 8192 with the
    // margin, so a buffer of 7936 + 8448 = 16384 is taken and kept for later lines.
    if (text + kMargin >= slot.size) {
        char* const larger = static_cast<char*>(malloc(text + kGrowth));
        if (!larger)
            return 0;
        // Only the prefix is copied, so the number stays the same; the text is printed anew from
        // args, still unused until now.
        memcpy(larger, slot.buffer, begin);
        free(slot.buffer);
        slot.buffer = larger;
        slot.size = text + kGrowth;
        text = vsnprintf(slot.buffer + begin, slot.size - begin, format, args);
        // The second result may differ or be negative; the clamp keeps the end of the line inside
        // the buffer.
        text = std::clamp<int>(text, 0, slot.size - kMargin);
    }
    // Overwrites the terminating zero, so the buffer is no C string afterwards and only the
    // returned length tells its end.
    memcpy(slot.buffer + begin + text, "\r\n", 2);
    return begin + text + 2;
}

// ---- the file ----

// The log's file, else one in the folder for temporary files, which then stays the log; -1 without any.
int COsLogImpl::Open(const LogTarget*& target)
{
    int file = LogOpenAppend(*target);
    if (file >= 0)
        return file;
    file = LogOpenAppend(*target);
    if (file < 0) {
        target = &UseLastResort();
        file = LogOpenAppend(*target);
    }
    return file;
}

const LogTarget& COsLogImpl::UseLastResort()
{
    const std::lock_guard whole(m_fallBack);
    const LogTarget& former = Target();
    // Several threads may fail at the same time. The first one publishes the new target, and the
    // others find it here.
    if (former.path == kLogLastResort)
        return former;
    LogSettings settings = former;
    settings.path = kLogLastResort;
    // A header that is still due moves along to the new file. One that is written or being written
    // isn't repeated there.
    return Publish(std::move(settings), former.header == kLogHeaderPending ? kLogHeaderPending : kLogHeaderWritten);
}

std::string COsLogImpl::PrintHeader(const LogTarget& target, const LogLine& line, long& counter) const
{
    char prefix[256];
    // Reads counter at each call, so it has to be set before the line's prefix is made.
    const auto begin = [&](bool fine) {
        PrintPrefix(prefix, sizeof prefix, line, counter, fine);
        return std::string(prefix);
    };
    const OsTimeRecord& time = line.time;
    char start[128];
    snprintf(start, sizeof start, "### (%04d/%02d/%02d %02d:%02d:%02d.%03d) Debug=%d DebugFilter=<", time.year, time.month,
             time.day, time.hour, time.minute, time.second, time.millisecond, target.mask);
    counter = 0;
    std::string text = begin(false) + start + target.filter + "> Version=~" + kLogVersion + "\r\n";
    for (const std::string& fact : target.facts) {
        ++counter;
        // Facts are numbered from 1, after the opening line with 0. With three facts the log line
        // gets 4, and the first ordinary line after the header 5.
        text += begin(counter == 2) + fact + "\r\n";
    }
    ++counter;
    return text + begin(true) + "### log <" + target.path + ">\r\n";
}

// Only one thread empties the file and writes the header; the others wait for it, since their lines would be lost.
void COsLogImpl::WriteHeader(int file, const LogTarget& target, const LogLine& line)
{
    long counter;
    // Printed before the state changes. If memory ran out after the exchange, the state would stay
    // at being written and the waiting threads would never go on.
    const std::string text = PrintHeader(target, line, counter);
    int pending = kLogHeaderPending;
    if (target.header.compare_exchange_strong(pending, kLogHeaderBeingWritten)) {
        // With the preserve flag the header is added behind the old content instead.
        if (!m_preserve)
            (void)!ftruncate(file, 0);
        LogWriteAll(file, text.data(), text.size());
        m_counter = counter;
        // Stored last, so that a thread that sees it finds the header in the file and the counter
        // set.
        target.header.store(kLogHeaderWritten, std::memory_order_release);
    }
    while (target.header.load(std::memory_order_acquire) != kLogHeaderWritten)
        sched_yield();
}

// A program may run for months. What it has written last stays beside the new file, in place of what stood there. Lines that
// other threads are writing meanwhile still go into the former one.
void COsLogImpl::BeginAnewWhenFull(int file, const LogTarget& target, const LogLine& line) const
{
    struct stat full;
    struct stat named;
    if (fstat(file, &full) != 0 || full.st_size < kLogFullBytes)
        return;
    // Each line has its own open file, so this lock also keeps threads of one process apart, and
    // closing the file frees it. The name is compared only after locking: if it already leads to
    // another file, the change is done.
    if (flock(file, LOCK_EX | LOCK_NB) != 0 || OsPathStat(target.path.c_str(), &named, OS_PATHFLAG_QUIET) != 0 ||
        named.st_ino != full.st_ino || named.st_dev != full.st_dev)
        return;  // another thread does it, or has done it
    // "/tmp/zor.log" moves to "/tmp/zor_former.log". The rename replaces an existing file of that
    // name, so at most one former log is kept.
    const std::string former = target.path.substr(0, target.path.rfind('.')) + "_former.log";
    if (OsPathRename(target.path.c_str(), former.c_str()) != 0)
        return;
    long counter;
    // The counter here is local, so the numbering of the ordinary lines runs on across the change.
    const std::string text = PrintHeader(target, line, counter);
    if (const OsDescriptor anew(LogOpenAppend(target)); anew)
        LogWriteAll(anew.Get(), text.data(), text.size());
}

// ---- bounded strings that don't log ----

void LogSStrCat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    if (!a_szDst || a_sizetDst == 0 || !a_szSrc) {
        fprintf(stderr, "LogSStrCat failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        fflush(stderr);
        return;
    }
    const size_t length = strlen(a_szDst);
    // All or nothing: in 5 bytes "ab" takes "cd" but not "cde", and then stays unchanged.
    if (length + strlen(a_szSrc) < a_sizetDst) {
        strcpy(a_szDst + length, a_szSrc);
        return;
    }
    fprintf(stderr, "LogSStrCat failed...<%s>", a_szSrc);
    fflush(stderr);
}

int LogSStrCatf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
{
    if (!a_szDst || a_sizetDst == 0 || !a_szFormat) {
        fprintf(stderr, "LogSStrCatf failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szFormat);
        fflush(stderr);
        return -1;
    }
    // A destination without a terminating zero gives the full size as length, so nothing is
    // written and the call fails.
    const size_t length = strnlen(a_szDst, a_sizetDst);
    va_list args;
    va_start(args, a_szFormat);
    const int added = vsnprintf(a_szDst + length, a_sizetDst - length, a_szFormat, args);
    va_end(args);
    // Answers with the whole length, not only what was added. When the text doesn't fit, the cut
    // text stays in the destination, unlike in LogSStrCat.
    if (added >= 0 && length + added < a_sizetDst)
        return static_cast<int>(length + added);
    fprintf(stderr, "LogSStrCatf failed...<%s>", a_szFormat);
    fflush(stderr);
    return -1;
}

int LogSStrPrintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
{
    if (!a_szDst || a_sizetDst == 0 || !a_szFormat) {
        fprintf(stderr, "LogSStrPrintf failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szFormat);
        fflush(stderr);
        return -1;
    }
    va_list args;
    va_start(args, a_szFormat);
    const int length = vsnprintf(a_szDst, a_sizetDst, a_szFormat, args);
    va_end(args);
    if (length >= 0 && static_cast<size_t>(length) < a_sizetDst) {
        // Success clears errno, so a caller who needs an earlier value must save it first.
        errno = 0;
        return length;
    }
    fprintf(stderr, "LogSStrPrintf failed...<%s>", a_szFormat);
    fflush(stderr);
    return -1;
}
