#define OS_UNIT "os_cosfile"

#include "os/files/os_cosfile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfileimpl.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr size_t kMaxTransfer = INT_MAX;  // of one Read or Write
constexpr int kLockPauseMs = 100;

// How an access opens a file, by name as the log shows it. Without a name it can't.
struct FileMode {
    const char* name;
    int flags;
};

FileMode FileModeOf(EOSFILEOPEN open, EOSFILEACCESS access)
{
    const bool create = open == OS_FILEOPEN_CREATE || open == OS_FILEOPEN_TEMPORARY;
    if (open == OS_FILEOPEN_FOLDER)
        return {"folder", O_RDONLY | O_DIRECTORY};
    switch (access) {
    case OS_FILEACCESS_READ: return create ? FileMode{"r+", O_RDWR} : FileMode{"r", O_RDONLY};
    case OS_FILEACCESS_WRITE: return create ? FileMode{"w", O_WRONLY | O_CREAT | O_TRUNC} : FileMode{"r+", O_RDWR};
    case OS_FILEACCESS_READWRITE: return create ? FileMode{"w+", O_RDWR | O_CREAT | O_TRUNC} : FileMode{"r+", O_RDWR};
    default: return {"", -1};
    }
}

EOSSTS FileStatusFromErrno(int error)
{
    switch (error) {
    case ENOENT: return OS_STS_FILE_NOTFOUND;
    case EACCES:
    case kOsPathRefused: return OS_STS_FILE_ACCESSDENIED;
    case EIO: return OS_STS_FILE_CREATEFAILED;
    case EAGAIN: return OS_STS_FILE_INUSE;
    default: return OS_STS_FAIL;
    }
}

// As access(R_OK) answers.
int FileIsReadable(const char* path)
{
    const OsPathEnd end(path);
    return end ? faccessat(end.Folder(), end.Name(), R_OK, 0) : -1;
}

}  // namespace

timespec OsFileTimeSpec(const OsTimeRecord* record)
{
    timespec time = {0, UTIME_OMIT};
    if (record && COsTime::ConvertSystemToTimet(record, &time.tv_sec) == OS_STS_SUCCESS)
        time.tv_nsec = 0;
    return time;
}

COsFile::COsFile() : m_posfileimpl(OsNew<COsFileImpl>()) {}

COsFile::~COsFile()
{
    if (!m_posfileimpl)
        return;
    const OsCancelOff whole;
    MonitorStop();
    Close();
    SharedLibraryFree();
    EditLineCleanup();
    OsDelete(m_posfileimpl);
}

EOSSTS COsFile::Open(const char* path, EOSFILEOPEN open, EOSFILEACCESS access, EOSFILESHARE share,
                     EOSFILEREDIRECTION redirection)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!path) {
        OsLogError("a_szFilename is null...");
        return OS_STS_BADARG;
    }
    if (open < OS_FILEOPEN_CREATE || open > OS_FILEOPEN_FOLDER) {
        OsLogError("a_eosfileopen is bad...");
        return OS_STS_BADARG;
    }
    if (access < OS_FILEACCESS_READ || access > OS_FILEACCESS_EXECUTE) {
        OsLogError("a_eosfileaccess is bad...");
        return OS_STS_BADARG;
    }
    if (share < OS_FILESHARE_EXCLUSIVE || share > OS_FILESHARE_READWRITE) {
        OsLogError("a_eosfileshare is bad...");
        return OS_STS_BADARG;
    }

    Close();
    const int readable = FileIsReadable(path);
    if (readable != 0 && errno == kOsPathRefused)
        return OS_STS_FILE_ACCESSDENIED;
    if (open == OS_FILEOPEN_EXISTING && readable != 0) {
        OsLogDebug("access failed...%d <%s>", readable, path);
        return errno == ENOENT ? OS_STS_FILE_NOTFOUND : errno == EACCES ? OS_STS_FILE_ACCESSDENIED : OS_STS_FAIL;
    }
    m_posfileimpl->m_eosfileopen = open;
    m_posfileimpl->m_szName[0] = '\0';
    COsString::SStrCpy(m_posfileimpl->m_szName, sizeof(m_posfileimpl->m_szName), path);

    // A file to keep isn't emptied: another process may have written to it since the look at it. An exclusive one is
    // emptied only once nobody else is known to hold it.
    const bool empties = open == OS_FILEOPEN_CREATE || open == OS_FILEOPEN_TEMPORARY;
    const bool exclusive = share == OS_FILESHARE_EXCLUSIVE;
    const int withheld = exclusive || !empties ? O_TRUNC : 0;
    if (open == OS_FILEOPEN_ALWAYS)
        open = readable == 0 ? OS_FILEOPEN_EXISTING : OS_FILEOPEN_CREATE;
    FileMode mode = FileModeOf(open, access);
    const auto openfile = [&] {
        if (mode.flags == -1) {
            errno = EINVAL;
            return OsOpenedFile();
        }
        return OsPathOpen(path, mode.flags & ~withheld);
    };
    OsOpenedFile file = openfile();
    if (!file && errno == ENOENT && open == OS_FILEOPEN_EXISTING && access != OS_FILEACCESS_READ) {
        mode = FileModeOf(OS_FILEOPEN_CREATE, OS_FILEACCESS_READWRITE);  // it vanished since the look at it
        file = openfile();
    }
    if (!file) {
        const int error = errno;
        OsLogDebug("fopen64 failed...%s <%s>", mode.name, path);
        errno = error;
        return FileStatusFromErrno(error);
    }

    if (exclusive && flock(file.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        OsLogDebug("file inuse...<%s>", path);
        return OS_STS_FILE_INUSE;
    }
    if (mode.flags & O_TRUNC && empties && exclusive && ftruncate(file.Get(), 0) != 0)
        errno = 0;  // no regular file
    file.HandOver();
    m_posfileimpl->m_descriptor = std::move(file.descriptor);
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::Close()
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    COsFileImpl& file = *m_posfileimpl;
    if (!file.m_descriptor)
        return OS_STS_SUCCESS;
    file.m_descriptor.Reset();
    file.m_aosfilelockslot.fill({});  // the system has dropped them
    if (file.m_eosfileopen == OS_FILEOPEN_TEMPORARY) {
        file.m_eosfileopen = OS_FILEOPEN_EXISTING;
        Delete(file.m_szName, OS_FILETYPE_FILE);
    }
    return OS_STS_SUCCESS;
}

bool COsFile::IsOpen()
{
    OS_FORWARD(m_posfileimpl, false);
    return static_cast<bool>(m_posfileimpl->m_descriptor);
}

EOSSTS COsFile::GetName(char* name, size_t size)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!name) {
        OsLogSerious("a_szName is null...");
        return OS_STS_FAIL;
    }
    if (!IsOpen()) {
        OsLogError("file must be open to get the name...");
        return OS_STS_FAIL;
    }
    COsString::SStrCpy(name, size, m_posfileimpl->m_szName);
    return OS_STS_SUCCESS;
}

// The descriptor of an operation that needs an open file.
#define FILE_NEEDS_OPEN(descriptor, result)                   \
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);                   \
    const int descriptor = m_posfileimpl->m_descriptor.Get(); \
    if (descriptor < 0) {                                     \
        OsLogError("Need to open a file first...");           \
        return result;                                        \
    }

EOSSTS COsFile::Read(void* buffer, size_t size, size_t* count)
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    if (!buffer) {
        OsLogError("a_pBuffer is NULL...");
        return OS_STS_BADARG;
    }
    size = std::min(size, kMaxTransfer);
    size_t done = 0;
    ssize_t chunk = 1;
    while (done < size && chunk != 0) {
        chunk = read(descriptor, static_cast<char*>(buffer) + done, size - done);
        if (chunk < 0 && errno != EINTR)
            break;
        done += std::max<ssize_t>(chunk, 0);
    }
    if (done < size)
        static_cast<char*>(buffer)[done] = '\0';
    if (count)
        *count = done;
    return done == 0 && chunk < 0 ? OS_STS_FAIL : OS_STS_SUCCESS;
}

EOSSTS COsFile::Write(const void* data, size_t size, size_t* count)
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    if (!data) {
        OsLogError("a_pBuffer is NULL...");
        return OS_STS_BADARG;
    }
    size = std::min(size, kMaxTransfer);
    size_t done = 0;
    while (done < size) {
        const ssize_t chunk = write(descriptor, static_cast<const char*>(data) + done, size - done);
        if (chunk < 0 && errno != EINTR)
            break;
        done += std::max<ssize_t>(chunk, 0);
    }
    if (count)
        *count = done;
    return done == size ? OS_STS_SUCCESS : OS_STS_FAIL;
}

uint32_t COsFile::Printf(const char* format, ...)
{
    if (!format) {
        OsLogError("a_szFormat is null...");
        return UINT32_MAX;
    }
    va_list values;
    va_start(values, format);
    const uint32_t written = VPrintf(format, values);
    va_end(values);
    return written;
}

uint32_t COsFile::VPrintf(const char* format, va_list values)
{
    OS_FORWARD(m_posfileimpl, UINT32_MAX);
    if (!format || !*format) {
        OsLogError("a_szFormat is null or empty...");
        return UINT32_MAX;
    }
    char line[1024];
    OsPtr<char> text;
    va_list copy;
    va_copy(copy, values);
    const int length = vsnprintf(line, sizeof(line), format, copy);
    va_end(copy);
    if (length <= 0)
        return UINT32_MAX;
    if (static_cast<size_t>(length) >= sizeof(line)) {
        text = OsPtr<char>(OsAlloc(length + 1));
        if (!text) {
            OsLogSerious("OsMemAlloc failed...");
            return UINT32_MAX;
        }
        vsnprintf(text.get(), length + 1, format, values);
    }
    return Write(text ? text.get() : line, length, nullptr) == OS_STS_SUCCESS ? length : UINT32_MAX;
}

EOSSTS COsFile::Flush()
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    // What can't be synchronised, such as a pipe, answers EINVAL.
    return fsync(descriptor) == 0 || errno == EINVAL || errno == EROFS ? OS_STS_SUCCESS : OS_STS_FAIL;
}

EOSSTS COsFile::GetFilePointer64(uint64_t* position)
{
    if (!position) {
        OsLogSerious("a_pu64Bytes is NULL...");
        return OS_STS_FAIL;
    }
    FILE_NEEDS_OPEN(descriptor, OS_STS_FAIL);
    const off_t current = lseek(descriptor, 0, SEEK_CUR);
    if (current < 0)
        return OS_STS_FAIL;
    *position = current;
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::GetFilePointer(size_t* position)
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    if (!position) {
        OsLogError("a_sizetBytes is NULL...");
        return OS_STS_BADARG;
    }
    const off_t current = lseek(descriptor, 0, SEEK_CUR);
    if (current < 0)
        return OS_STS_FAIL;
    *position = current;
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::SetFilePointer64(EOSFILEPOINTER from, int64_t offset)
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    constexpr int kWhence[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    if (from < OS_FILEPOINTER_BEGIN || from > OS_FILEPOINTER_END) {
        OsLogSerious("Unrecognized a_eosfilepointer...%d", from);
        return OS_STS_FAIL;
    }
    return lseek(descriptor, offset, kWhence[from - OS_FILEPOINTER_BEGIN]) < 0 ? OS_STS_FAIL : OS_STS_SUCCESS;
}

EOSSTS COsFile::SetFilePointer(EOSFILEPOINTER from, int64_t offset)
{
    return SetFilePointer64(from, static_cast<int32_t>(offset));
}

EOSSTS COsFile::Size64(uint64_t* size)
{
    if (!size) {
        OsLogSerious("a_pu64Bytes is null...");
        return OS_STS_FAIL;
    }
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    struct stat status;
    if (fstat(descriptor, &status) != 0 || S_ISDIR(status.st_mode))
        return OS_STS_FAIL;  // the end of a folder may be anywhere
    const off_t current = lseek(descriptor, 0, SEEK_CUR);
    const off_t end = lseek(descriptor, 0, SEEK_END);
    if (current < 0 || end < 0 || lseek(descriptor, current, SEEK_SET) < 0)
        return OS_STS_FAIL;
    *size = end;
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::Size(size_t* size)
{
    if (!size) {
        OsLogSerious("a_psizetBytes is null...");
        return OS_STS_FAIL;
    }
    return Size64(size);
}

EOSSTS COsFile::SetEndOfFile()
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    const off_t current = lseek(descriptor, 0, SEEK_CUR);
    if (current >= 0 && ftruncate(descriptor, current) == 0)
        return OS_STS_SUCCESS;
    OsLogDebug("ftruncate64 failed...");
    return OS_STS_FAIL;
}

EOSSTS COsFile::GetFileTimes(OsTimeRecord* accessed, OsTimeRecord* modified)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    struct stat status;
    const bool known = m_posfileimpl->m_descriptor && fstat(m_posfileimpl->m_descriptor.Get(), &status) == 0;
    const auto fill = [known](OsTimeRecord* record, time_t time) {
        if (!record)
            return;
        *record = {};
        if (known)
            COsTime::ConvertTimetToSystem(time, record);
    };
    fill(accessed, known ? status.st_atime : 0);
    fill(modified, known ? status.st_mtime : 0);
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::GetFileTimes(uint64_t* accessed, uint64_t* modified)
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    struct stat status;
    if (fstat(descriptor, &status) != 0)
        return OS_STS_FAIL;
    const auto units = [](const timespec& time) { return time.tv_sec * 10'000'000ULL + time.tv_nsec / 100; };
    if (accessed)
        *accessed = units(status.st_atim);
    if (modified)
        *modified = units(status.st_mtim);
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::SetFileTimes(const OsTimeRecord* accessed, const OsTimeRecord* modified)
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_BADARG);
    const timespec times[] = {OsFileTimeSpec(accessed), OsFileTimeSpec(modified)};
    // Only its owner may set a file's times; the other users of a shared file go without.
    if (futimens(descriptor, times) != 0)
        OsLogDebug("futimens failed...%d <%s>", errno, m_posfileimpl->m_szName);
    return OS_STS_SUCCESS;
}

// ---- Locks ----

EOSSTS COsFileImpl::SetLock(short type, uint64_t offset, uint64_t length)
{
    struct flock range = {};  // l_pid stays 0, as locks of the open file want it
    range.l_type = type;
    range.l_whence = SEEK_SET;
    range.l_start = offset;
    range.l_len = length;
    const int command = m_blLocksOwnedByFile ? F_OFD_SETLK : F_SETLK;
    int failed = fcntl(m_descriptor.Get(), command, &range);
    if (failed && errno == EBADF && type == F_WRLCK) {
        range.l_type = F_RDLCK;  // not open for writing
        failed = fcntl(m_descriptor.Get(), command, &range);
    }
    if (!failed)
        return OS_STS_SUCCESS;
    return errno == EACCES || errno == EAGAIN ? OS_STS_BUSY : OS_STS_FAIL;
}

void COsFile::SetLocksOwnedByFile(bool owned)
{
    OS_FORWARD(m_posfileimpl, );
    m_posfileimpl->m_blLocksOwnedByFile = owned;
}

EOSSTS COsFile::Lock(uint64_t offset, uint64_t length, int timeout, const char* name, bool logbusy, bool testonly)
{
    FILE_NEEDS_OPEN(descriptor, OS_STS_FAIL);
    if (length == 0) {
        OsLogError("a_sizetRegion must be greater than zero...");
        return OS_STS_FAIL;
    }

    OsFileLockSlot* free = nullptr;
    {
        const OsSpinGuard search(m_posfileimpl->m_pvSlotLock);
        for (OsFileLockSlot& slot : m_posfileimpl->m_aosfilelockslot) {
            if (slot.u64Length == length && slot.u64Offset == offset)
                return OS_STS_SUCCESS;
            if (slot.u64Length == 0 && !free)
                free = &slot;
        }
    }
    if (!free) {
        OsLogError("lock slots are all full...");
        return OS_STS_FAIL;
    }

    for (int left = std::max(timeout, kLockPauseMs);; left -= kLockPauseMs) {
        const EOSSTS locked = m_posfileimpl->SetLock(F_WRLCK, offset, length);
        if (locked == OS_STS_SUCCESS)
            break;
        if (locked != OS_STS_BUSY) {
            OsLogDebug("We have a problem...");
            return OS_STS_FAIL;
        }
        if (left <= kLockPauseMs) {
            if (logbusy)
                OsLogDebug("File is already locked...<%s>", name ? name : "(not specified)");
            return OS_STS_BUSY;
        }
        COsTime::Sleep(kLockPauseMs, OS_UNIT, __LINE__);
    }
    if (testonly)
        m_posfileimpl->SetLock(F_UNLCK, offset, length);
    else
        *free = {offset, length};
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::Unlock(uint64_t offset, uint64_t length)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    if (!m_posfileimpl->m_descriptor) {
        OsLogDebug("Need to open a file first...");
        return OS_STS_FAIL;
    }
    if (length == 0) {
        OsLogDebug("a_sizetRegion must be greater than zero...");
        return OS_STS_FAIL;
    }
    for (OsFileLockSlot& slot : m_posfileimpl->m_aosfilelockslot) {
        if (slot.u64Length != length || slot.u64Offset != offset)
            continue;
        m_posfileimpl->SetLock(F_UNLCK, offset, length);
        slot = {};
        break;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::TestLock(uint64_t offset, uint64_t length)
{
    const EOSSTS locked = Lock(offset, length, 0, nullptr, true);
    if (locked == OS_STS_SUCCESS)
        Unlock(offset, length);
    return locked;
}

#undef FILE_NEEDS_OPEN
