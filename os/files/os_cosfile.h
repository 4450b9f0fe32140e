#pragma once
// Paths, files, folders, shared libraries, monitors, the console and packages. Paths are UTF-8 texts in bounded buffers
// of the caller (512 bytes as a rule) with '/' between the components.

#include <cstdarg>
#include <cstddef>
#include <cstdint>

#include "os/core/os_costime.h"
#include "os/core/os_def.h"

enum EOSFILEOPEN : int32_t {
    OS_FILEOPEN_CREATE = 1,  // an existing file is emptied
    OS_FILEOPEN_EXISTING = 2,
    OS_FILEOPEN_ALWAYS = 3,     // an existing file is kept, a missing one created
    OS_FILEOPEN_TEMPORARY = 4,  // as OS_FILEOPEN_CREATE; Close deletes the file
    OS_FILEOPEN_FOLDER = 5,     // a folder, so that its times can be set
};

enum EOSFILEACCESS : int32_t {
    OS_FILEACCESS_READ = 1,
    OS_FILEACCESS_WRITE = 2,
    OS_FILEACCESS_READWRITE = 3,
    OS_FILEACCESS_EXECUTE = 4,
};

enum EOSFILESHARE : int32_t {
    OS_FILESHARE_EXCLUSIVE = 1,  // Open answers OS_STS_FILE_INUSE while another exclusive open holds the file
    OS_FILESHARE_READ = 2,
    OS_FILESHARE_WRITE = 3,
    OS_FILESHARE_READWRITE = 4,
};

enum EOSFILEPOINTER : int32_t {
    OS_FILEPOINTER_BEGIN = 1,
    OS_FILEPOINTER_CURRENT = 2,
    OS_FILEPOINTER_END = 3,
};

enum EOSFILETYPE : int32_t {
    OS_FILETYPE_UNDEFINED = 0,
    OS_FILETYPE_FOLDER = 1,
    OS_FILETYPE_FILE = 2,   // character devices too
    OS_FILETYPE_OTHER = 3,  // pipes, sockets, block devices
};

// Without effect here.
enum EOSFILEREDIRECTION : int32_t {
    OS_FILEREDIRECTION_KEEP = 0,
    OS_FILEREDIRECTION_OFF = 1,
};

// How SharedLibraryGetProc makes a symbol of a procedure's name.
enum EOSFILEMANGLE : int32_t {
    OS_FILEMANGLE_NONE = 1,
    OS_FILEMANGLE_XMLCALLBACK = 2,  // Class_Function: a static member of Class that takes an OsXmlCallback*
    OS_FILEMANGLE_SIMCALLBACK = 3,  // the same with a SimCallback*
};

// Flags of SharedLibraryLoad.
enum EOSSHAREFLAG : uint32_t {
    OS_SHAREFLAG_ALTSEARCH = 0x1,     // the retry with the alternate name finds dependencies in the library's folder
    OS_SHAREFLAG_ADDDIRECTORY = 0x2,  // the same
    OS_SHAREFLAG_QUIET = 0x10,        // a missing file isn't logged
};

enum EOSFILEKEY : int32_t {
    OS_FILEKEY_ANY = 0,
};

enum EOSFILECOMPRESSION : int32_t {
    OS_FILECOMPRESSION_NONE = 0,
    OS_FILECOMPRESSION_AUTO = 1,  // by the file's name, size and first bytes
    OS_FILECOMPRESSION_BWT = 2,
    OS_FILECOMPRESSION_PACKBITS = 3,
};

enum EOSFILEPACKAGE : int32_t {
    OS_FILEPACKAGE_CREATE = 1,
    OS_FILEPACKAGE_APPEND = 2,
    OS_FILEPACKAGE_APPENDEXTRA = 3,  // below the package's first folder, its name joined with "extra"
    OS_FILEPACKAGE_APPENDLOCALLOW = 4,
    OS_FILEPACKAGE_APPENDNORMAL = 5,
};

using EOSBOOL = bool;

// One entry of a folder, and the search that found it. FindClose ends the search.
struct OsFileInfo {
    char szName[512];
    char szLowername[512];
    char szPath[512];  // absolute
    uint64_t u64Size;
    EOSFILETYPE eosfiletype;
    EOSFILEACCESS eosfileaccess;  // OS_FILEACCESS_READ or OS_FILEACCESS_READWRITE
    uint8_t u8Link;               // 1: the entry itself is a symbolic link; size and type are its target's
    EOSFILEREDIRECTION eosfileredirection;
    OsTimeRecord ostimerecordAccessed;  // UTC
    OsTimeRecord ostimerecordModified;
    void* pvSearch;
    char szPattern[512];
};

// What CopyDirectory tells its callback about an entry.
struct OsFileCopyDirectoryInfo {
    uint32_t u32Size;
    uint32_t u32Reserved;
    const char* szName;  // null for a folder
    const char* szPath;
    void* pvContext;
};
static_assert(sizeof(OsFileCopyDirectoryInfo) == 32);

// OS_STS_CANCEL skips the entry; OS_STS_ENDOFLIST copies a folder's tree without asking again.
using OsFileCopyDirectoryCallback = EOSSTS (*)(OsFileCopyDirectoryInfo*);

// Kinds of changes, also as the mask of the changes to report.
enum EOSFILEMONITOR : uint32_t {
    OS_FILEMONITOR_START = 1,
    OS_FILEMONITOR_CREATED = 2,
    OS_FILEMONITOR_DELETED = 4,
    OS_FILEMONITOR_WRITTEN = 8,
    OS_FILEMONITOR_MOVEDFROM = 16,
    OS_FILEMONITOR_MOVEDTO = 32,
};

struct OsFileMonitorEvent {
    char szName[512];
    char szPath[512];
    uint32_t u32Event;
};

enum EOSFILESNAPSHOT : uint32_t {
    OS_FILESNAPSHOT_ADDED = 1,
    OS_FILESNAPSHOT_DELETED = 2,
    OS_FILESNAPSHOT_CHANGED = 3,
    OS_FILESNAPSHOT_UNCHANGED = 4,
};

struct OsFileSnapshot {
    OsFileSnapshot* pNext;
    char szPath[512];
    uint32_t u32State;
    uint16_t u16Checksum;
    uint8_t u8Seen;
};

// The callback gets the COsFile that watches; MonitorGetInfo has the details.
using OsFileMonitorCallback = EOSSTS (*)(void*);

// How far a package, a compression or a ZIP archive has come.
struct OsFilePackageProgress {
    uint32_t u32Size;
    void* pvContext;
    uint32_t u32TotalItems;
    uint64_t u64TotalBytes;
    uint32_t u32ItemsDone;
    uint64_t u64BytesDone;
    char szFilename[512];
    uint8_t u8Nested;  // a bundle inside an extracted entry is being opened: totals and bytes stay
    uint8_t u8Bundle;  // set for the call that follows an extracted bundle
};
static_assert(sizeof(OsFilePackageProgress) == 568);

// Anything but OS_STS_SUCCESS stops the work and becomes its result.
using OsFilePackageCallback = EOSSTS (*)(OsFilePackageProgress*);

struct OsFilePackageData;

struct OsFilePackageExclude {
    int32_t i32Depth;  // -1: any
    char szFolder[64];
};

// The list of what goes into a package, from PackageBegin to PackageEnd.
struct OsFilePackageDetails {
    uint32_t u32Size;  // set by the caller: sizeof(OsFilePackageDetails)
    uint32_t au32Reserved[5];
    OsFilePackageData* posfilepackagedata;
    OsFilePackageExclude aosfilepackageexclude[4];
};
static_assert(sizeof(OsFilePackageDetails) == 304);

// A process that has a file open.
struct OsFileAndProcess {
    char szProcess[512];
    char szFile[512];
    char szReserved[512];
    int64_t i64Pid;
    int64_t i64Reserved;
};
static_assert(sizeof(OsFileAndProcess) == 1552);

// The library argument of SharedLibraryGetProc that means the object's own one.
#define OS_FILE_OWNLIBRARY (reinterpret_cast<void*>(-1))

class COsFileImpl;
class COsThread;

// At most one open file, one loaded library, one monitor and one console editor. One thread at a time; a monitor calls
// back on a thread of its own. The static members work on names.
class COsFile {
public:
    COsFile();
    ~COsFile();
    COsFile(const COsFile&) = delete;
    COsFile& operator=(const COsFile&) = delete;

    // ---- Path texts, in place ----

    static void PathNormalize(char* path, char separator = '/');
    static void PathNormalize(wchar_t* path, wchar_t separator = L'/');
    static void PathRemoveTrailingSlash(char* path);
    // A source that does not fit leaves the empty text.
    static void PathSet(char* path, size_t size, const char* source);
    // The index of the last '/' (0 without one) and the text behind it. Normalises the path, cuts nothing.
    static void PathSplit(char* path, size_t* folderlength, char** name);
    static void PathAppend(char* path, size_t size, const char* component);
    static void PathAppendDll(char* path, size_t size);
    static void PathAppendExe(char* path, size_t size);
    static EOSSTS PathAbsolute(char* absolute, size_t size, const char* path);
    static int PathRedirection(bool on);
    // Letters, digits, '-' and '_' stay, the rest becomes '_'.
    static void GetSafeFileName(char* safe, size_t size, const char* name);
    static EOSSTS SetCurrentDir(const char* folder);
    static EOSSTS GetCurrentDir(char* folder, size_t size);

    // ---- The open file ----

    EOSSTS Open(const char* path, EOSFILEOPEN open, EOSFILEACCESS access, EOSFILESHARE share,
                EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);
    EOSSTS Close();
    bool IsOpen();
    EOSSTS GetName(char* name, size_t size);
    // Less than asked at the end of the file; a zero byte follows what was read when there is room.
    EOSSTS Read(void* buffer, size_t size, size_t* count);
    EOSSTS Write(const void* data, size_t size, size_t* count);
    // The characters written, or UINT32_MAX.
    uint32_t Printf(const char* format, ...) __attribute__((format(printf, 2, 3)));
    uint32_t VPrintf(const char* format, va_list values) __attribute__((format(printf, 2, 0)));
    EOSSTS Flush();
    EOSSTS GetFilePointer(size_t* position);
    EOSSTS GetFilePointer64(uint64_t* position);
    EOSSTS SetFilePointer(EOSFILEPOINTER from, int64_t offset);  // the low 32 bits of the offset count
    EOSSTS SetFilePointer64(EOSFILEPOINTER from, int64_t offset);
    EOSSTS Size(size_t* size);
    EOSSTS Size64(uint64_t* size);
    EOSSTS SetEndOfFile();
    EOSSTS GetFileTimes(OsTimeRecord* accessed, OsTimeRecord* modified);  // UTC
    EOSSTS GetFileTimes(uint64_t* accessed, uint64_t* modified);          // 100 ns since 1970
    EOSSTS SetFileTimes(const OsTimeRecord* accessed, const OsTimeRecord* modified);

    // Locks of byte ranges against other processes, at most 64. Tries every 100 ms until the time is over, at least
    // once. By default they belong to the process: closing any descriptor of the file drops them all.
    EOSSTS Lock(uint64_t offset, uint64_t length, int timeout, const char* name = nullptr, bool logbusy = false,
                bool testonly = false);
    EOSSTS Unlock(uint64_t offset, uint64_t length);
    EOSSTS TestLock(uint64_t offset, uint64_t length);
    // Call it before the first Lock: the locks then belong to this open file. They exclude other objects of the same
    // process too, and stay when somebody else closes the file.
    void SetLocksOwnedByFile(bool owned);

    // ---- Whole files ----

    // Length 0: the buffer is a new tracked text that the caller frees. Otherwise it is the caller's own of that length,
    // of which one byte is kept for the end of the text. A negative time-out reads without the suite's lock on byte 0.
    static EOSSTS ReadFile(const char* path, char** buffer, bool quiet = false, size_t length = 0, size_t* count = nullptr,
                           int locktimeout = -1, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);
    static EOSSTS ReadFile(const char* path, char* buffer, bool quiet, size_t length, size_t* count = nullptr,
                           int locktimeout = -1, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);
    // Length 0: that of the text. With onlyifchanged, OS_STS_UPDATE tells that the file was written.
    static EOSSTS WriteFile(const char* path, const void* data, bool quiet = false, bool flush = false, int locktimeout = -1,
                            size_t length = 0, bool append = false, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP,
                            bool onlyifchanged = false);
    // Until the file's size compares so with the length: "<=", "<", "=", "!=", ">", ">=" or "empty-or-notfound".
    static EOSSTS WaitForFile(const char* path, int timeout, int interval, char** data, size_t* size, const char* condition,
                              size_t length, COsThread* thread = nullptr);

    // ---- Folders and names ----

    static EOSSTS Create(const char* folder, const void* reserved = nullptr);  // with its missing parents
    static EOSSTS Delete(const char* path, EOSFILETYPE type, EOSBOOL recursive = false, bool pattern = false,
                         bool force = false);
    static EOSSTS DeleteFolderIfEmpty(const char* folder, bool testonly = false);
    static EOSSTS DeleteFolderIfEmptyRecursive(const char* folder, bool testonly = false);
    // The folder of a run, with its logs or only what is empty in it. OS_STS_FILE_INUSE when something is left.
    static EOSSTS DeleteRun(const char* folder, bool onlyempty = false);
    static EOSSTS Copy(const char* source, const char* destination, bool keeptimes = false, bool unused = false);
    static EOSSTS CopyDirectory(const char* source, const char* destination, bool recursive,
                                OsFileCopyDirectoryCallback callback = nullptr, void* context = nullptr,
                                bool keeptimes = false, bool overwrite = true);
    static EOSSTS Move(const char* from, const char* to);
    static bool Exists(const char* path, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);
    static EOSSTS GetFileInfo(const char* path, OsFileInfo* info, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);
    // '*' and '?' in the last component make a search of the folder; "." and ".." are among its entries.
    static EOSSTS FindFirst(const char* path, OsFileInfo* info, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);
    static EOSSTS FindNext(OsFileInfo* info);
    static EOSSTS FindClose(OsFileInfo* info);
    static void FindClear(OsFileInfo* info);  // forgets a search without ending it
    static EOSSTS SetFileAccess(const char* path, EOSFILEACCESS access, bool recursive = false, int depth = 0);
    static EOSSTS SetAccess(const char* path, EOSFILEACCESS access);
    // Gives everybody the rights of the owner. Without a path the descriptor counts; 0 or the failure of the call.
    static int SetAccessWorld(const char* path, int descriptor = -1);
    static EOSSTS SetFileTimes(const char* path, const OsTimeRecord* accessed, const OsTimeRecord* modified);
    static EOSSTS GetLink(const char* link, char* target, size_t size);
    static EOSSTS CreateLink(const char* target, const char* link, const char* description = nullptr,
                             const char* iconfile = nullptr, int iconindex = 0, const char* folder = nullptr, int hotkey = 0,
                             int window = 0, bool forceunique = false, bool createlinkfolder = false, bool hard = false,
                             const char* parameters = nullptr);

    // ---- The loaded library ----

    // OS_FILEOPEN_CREATE loads it; OS_FILEOPEN_EXISTING takes one that the process has loaded. The alternate ("+64")
    // is put behind the name for a second attempt.
    EOSSTS SharedLibraryLoad(const char* library, EOSFILEOPEN open, const char* alternate = nullptr, uint32_t flags = 0);
    // Null as the library searches the process's global symbols.
    void* SharedLibraryGetProc(const char* procedure, void* library = OS_FILE_OWNLIBRARY,
                               EOSFILEMANGLE mangle = OS_FILEMANGLE_NONE);
    void SharedLibraryFree();
    bool SharedLibraryInUse();
    static bool SharedLibraryExists(const char* name);  // without ".so"

    // ---- Monitors ----

    EOSSTS MonitorStart(const char* label, const char* path, OsFileMonitorCallback callback, void* context, uint32_t events);
    // Filters in lower case, separated by ';'.
    EOSSTS MonitorStart(const char* label, const char* folder, const char* filters, OsFileMonitorCallback callback,
                        void* context, uint32_t events);
    void MonitorStop();
    EOSSTS MonitorGetInfo(bool* starting, char* path, size_t size, EOSSTS* status, OsFileMonitorCallback* callback,
                          void** context, OsFileMonitorEvent* event);
    // Whether the folder changed since the last look; the copy of the list is freed with SnapshotClean.
    bool SnapshotCompare(OsFileSnapshot** copy);
    void SnapshotClean(OsFileSnapshot** copy);

    // ---- Console ----

    void EditLineInit();
    void EditLineRead(const char* color, const char* prompt, char* line, size_t size);
    void EditLinePush(const char* text);
    void EditLineDisplay(const char* text);
    void EditLineCleanup();
    EOSSTS Sound(const char* file, int timeout);
    static EOSSTS PressKey(EOSFILEKEY key, bool unused1 = false, bool unused2 = false, bool unused3 = false);
    static size_t Print(const char* text, const void* data, size_t length);
    static void CleanStatic();
    static void Shutdown();

    // ---- Temporary names and folder utilities ----

    // A name that no file has at the moment: folder, prefix and six unique characters.
    static EOSSTS GetTempName(const char* folder, char* name, const char* prefix, size_t size);
    static EOSSTS GetLogTempName(const char* suffix, char* name, size_t size, bool time, bool milliseconds);
    static EOSSTS GetTempDir(char* folder, size_t size);
    static EOSSTS GetTempDirFromOs(char* folder, size_t size);
    // A number that changes with the tree. With optimize, a call for the same folder within 0.1 s gives 0.
    static EOSSTS GetFolderSignature(const char* folder, uint32_t* signature, EOSFILEREDIRECTION redirection, bool optimize);
    // The list is a tracked block of 256 entries; one without a process name ends it.
    static EOSSTS FilesInUse(const char* const* files, OsFileAndProcess** list, bool oneperprocess, bool unused1 = false,
                             bool unused2 = false);
    static int CompareOsFileAndProcess(const void* first, const void* second);
    static void LoadFolders();
    // Replaces @@@SYSTEMROOT@@@, @@@PROGRAMFILES@@@ and others of the kind.
    static void LoadFoldersFillIn(char* text, size_t size, bool all);

    // ---- Packages ----

    EOSSTS PackageBegin(OsFilePackageDetails* details, bool images, OsFilePackageCallback callback, void* context);
    // A file, a folder or a pattern; folder: the name inside the package.
    EOSSTS PackageAdd(OsFilePackageDetails* details, const char* path, const char* folder, bool recurse, bool remove);
    // A folder in which others may have put something: leaves out what can't be read, lies too deep or is a link to a
    // folder, and of other users' files and folders those above 64 MiB and whatever is more than 4,096. The log names it.
    EOSSTS PackageAddReadable(OsFilePackageDetails* details, const char* path, const char* folder);
    EOSSTS PackageCreate(OsFilePackageDetails* details, const char* path, bool overwrite);
    void PackageEnd(OsFilePackageDetails* details);
    EOSSTS Package(const char* package, const char* path, bool images, EOSFILEPACKAGE mode, bool recurse,
                   EOSFILECOMPRESSION compression, OsFilePackageCallback callback, const char* folder);
    EOSSTS Unpackage(const char* folder, const char* package, bool keepfolder, OsFilePackageCallback callback,
                     OsFilePackageProgress* progress, bool dump);
    // One buffer as the only entry of a ZIP archive. Buffer and length as for ReadFile.
    EOSSTS WriteFileEncrypted(const char* path, const void* data, bool quiet, bool flush, int locktimeout, size_t length);
    EOSSTS ReadFileEncrypted(const char* path, char** buffer, bool quiet, size_t length, size_t* count, int locktimeout);

private:
    COsFileImpl* m_posfileimpl;
};
