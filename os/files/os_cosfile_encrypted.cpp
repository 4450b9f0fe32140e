// Packs a buffer into a ZIP archive and gets it back. COsZip works on files, so both directions go
// through temporary names in the log folder, which EncryptedTemporary deletes on every way out.
// Writing goes from the buffer to a plain file, to an archive, and from there to the caller's
// path; reading goes the other way and takes the first entry that it finds unpacked. The archive
// is made without a password.
#define OS_UNIT "os_cosfile"
// One buffer, kept as the only entry of a ZIP archive.

#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_coszip.h"

namespace {

// A name in the log folder. What stands there is deleted in the end.
class EncryptedTemporary {
public:
    // Only forms the name, the log folder and the number; nothing is made on the disk.
    explicit EncryptedTemporary(long long number, EOSFILETYPE type = OS_FILETYPE_FILE)
        : m_path(std::string(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY)) + "/" + std::to_string(number)), m_type(type)
    {
    }
    // A folder goes with its content. The result is ignored, since an early return may leave
    // nothing there to delete.
    ~EncryptedTemporary() { COsFile::Delete(Path(), m_type, m_type == OS_FILETYPE_FOLDER); }
    // Two objects with one name would each delete it.
    EncryptedTemporary(const EncryptedTemporary&) = delete;
    EncryptedTemporary& operator=(const EncryptedTemporary&) = delete;
    const char* Path() const { return m_path.c_str(); }

private:
    std::string m_path;
    EOSFILETYPE m_type;
};

// Logs a failed step, unless its failure is expected.
EOSSTS EncryptedStep(EOSSTS status, const char* step, bool quiet = false)
{
    // Hands the status on, so that a call can be wrapped in a condition; success is zero there,
    // and only a failure is true.
    if (status != OS_STS_SUCCESS && !quiet)
        OsLogError("%s failed...%d", step, status);
    return status;
}

}  // namespace

EOSSTS COsFile::WriteFileEncrypted(const char* path, const void* data, bool quiet, bool flush, int locktimeout,
                                   size_t length)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    const long long tick = OsTimeGetPerformanceTick();
    const EncryptedTemporary plain(tick);
    // The next number gives the second name, so the two files of one call can't collide.
    const EncryptedTemporary archive(tick + 1);
    if (const EOSSTS status =
            EncryptedStep(WriteFile(plain.Path(), data, quiet, false, -1, length), "OsFileWriteFile", quiet))
        return status;
    const EOSSTS packed = COsZip().Compress(archive.Path(), /*password=*/nullptr, /*comment=*/nullptr, plain.Path(),
                                            /*deflate=*/true, /*callback=*/nullptr, /*progress=*/nullptr);
    if (EncryptedStep(packed, "Compress", quiet))
        return packed;
    char* text = nullptr;
    size_t count = 0;
    if (const EOSSTS status = EncryptedStep(ReadFile(archive.Path(), &text, quiet, 0, &count), "OsFileReadFile", quiet))
        return status;
    // Owns the buffer that ReadFile made, until the last write is done.
    const OsPtr<char> owner(text);
    // The only step that touches the caller's path: if an earlier one fails, the former file is
    // still whole. That is why flush and the lock timeout matter only here.
    return EncryptedStep(WriteFile(path, text, quiet, flush, locktimeout, count), "OsFileWriteFile", quiet);
}

EOSSTS COsFile::ReadFileEncrypted(const char* path, char** buffer, bool quiet, size_t length, size_t* count, int locktimeout)
{
    OS_FORWARD(m_posfileimpl, OS_STS_FAIL);
    const long long tick = OsTimeGetPerformanceTick();
    const EncryptedTemporary archive(tick);
    // Marked as a folder, so that it is deleted together with what was unpacked into it.
    const EncryptedTemporary folder(tick + 1, OS_FILETYPE_FOLDER);
    char* text = nullptr;
    size_t size = 0;
    if (const EOSSTS status = EncryptedStep(ReadFile(path, &text, quiet, 0, &size, locktimeout), "ReadFile", quiet))
        return status;
    const OsPtr<char> owner(text);
    // An empty file can't be an archive, so it fails here and not in Decompress.
    if (size == 0)
        return EncryptedStep(OS_STS_FAIL, "ReadFile", quiet);
    if (const EOSSTS status = EncryptedStep(WriteFile(archive.Path(), text, quiet, false, -1, size), "OsFileWriteFile"))
        return status;
    Create(folder.Path());
    const EOSSTS unpacked = COsZip().Decompress(archive.Path(), /*password=*/nullptr, folder.Path(), /*callback=*/nullptr,
                                                /*progress=*/nullptr, /*moveup=*/true);
    if (EncryptedStep(unpacked, "Decompress", quiet))
        return unpacked;

    OsFileInfo entry;
    EOSSTS found = FindFirst((std::string(folder.Path()) + "/*").c_str(), &entry);
    // Passes over "." and "..", and with them each entry whose name begins with a dot.
    while (found == OS_STS_SUCCESS && entry.szName[0] == '.')
        found = FindNext(&entry);
    // Copied first, because FindClose clears the entry.
    const std::string name = entry.szPath;
    FindClose(&entry);
    // When nothing was found the caller's buffer isn't touched. The file is read before the
    // destructors delete the folder.
    return EncryptedStep(found ? found : ReadFile(name.c_str(), buffer, quiet, length, count), "ReadFile");
}
