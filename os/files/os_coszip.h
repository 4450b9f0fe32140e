#pragma once
// ZIP archives: deflated or stored entries, ZIP64 records, and the traditional encryption.

#include <cstddef>

#include "os/core/os_def.h"
#include "os/files/os_cosfile.h"

class COsZipImpl;

// One thread at a time.
class COsZip {
public:
    COsZip();
    ~COsZip();
    COsZip(const COsZip&) = delete;
    COsZip& operator=(const COsZip&) = delete;

    // Writing: start, items, finalize. With nameentries, every entry lies below the archive's name up to ".qvlog".
    EOSSTS CompressStart(const char* archive, const char* password, bool nameentries, bool commentrequest);
    // A view that the caller has of the file stays the caller's. It isn't used: the file may be cut meanwhile.
    EOSSTS CompressItem(OsFileInfo* info, bool deflate, OsFilePackageCallback callback, OsFilePackageProgress* progress,
                        void** view = nullptr, const char* password = nullptr, const char* name = nullptr,
                        const char* commenttype = nullptr);
    // The status of the work so far: anything but OS_STS_SUCCESS deletes the archive.
    EOSSTS CompressFinalize(EOSSTS status, const char* comment = nullptr);
    // A file or a whole folder in one call.
    EOSSTS Compress(const char* archive, const char* password, const char* comment, const char* source, bool deflate,
                    OsFilePackageCallback callback, OsFilePackageProgress* progress);

    // The folder must exist. With moveup, the contents of the archive's top folder go into it.
    EOSSTS Decompress(const char* archive, const char* password, const char* folder, OsFilePackageCallback callback,
                      OsFilePackageProgress* progress, bool moveup);
    // A tracked text that the caller frees.
    EOSSTS GetComment(const char* archive, char** comment);

    // The comment of every archive of the process that is finalized without one.
    static void SetComment(const char* comment);
    // The kind is "service" or "trace".
    static const char* GetPassword(const char* kind, const char* brand = nullptr, const char* stored = nullptr);
    static char* MakePassword(const char* text1, const char* text2, const char* text3);
    void GetBasePath(char* path, size_t size);
    void GetZipFilename(char* name, size_t size);

private:
    COsZipImpl* m_poszipimpl;
};
