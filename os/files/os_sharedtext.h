#pragma once
// Reading the lists, filters, settings and profiles that everybody can write.

#include <sys/stat.h>

#include <string>
#include <string_view>
#include <vector>

#include "os/files/os_cosfile.h"

inline constexpr size_t kOsSharedTextBytes = 4 << 20;  // more than any of them needs

// COsFile::ReadFile for them. One that somebody has made larger fails: it would fill the memory.
EOSSTS OsReadSharedText(const char* path, char** text, bool quiet, size_t length = 0, size_t* count = nullptr,
                        int locktimeout = -1, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);

// The whole of another kind of file, with a limit that fits it.
EOSSTS OsReadLimited(const char* path, size_t largest, std::string& bytes);

// Tells whether a file or a folder is still what it was. What has changed a moment ago can change again without a trace, so
// such a stamp equals none.
class OsFileStamp {
public:
    OsFileStamp() = default;
    explicit OsFileStamp(const struct stat& status);

    bool operator==(const OsFileStamp& other) const
    {
        return m_settled && other.m_settled && m_device == other.m_device && m_number == other.m_number &&
               m_changed == other.m_changed;
    }

private:
    dev_t m_device = 0;
    ino_t m_number = 0;
    long long m_changed = 0;  // in nanoseconds
    bool m_settled = false;
};

struct OsSharedFile {
    bool foreign;  // of another user than root and the process's own
    std::string path;
    uid_t owner;
    OsFileStamp stamp;
};

// A folder's files whose name ends so, the foreign ones last, and else in the order of their names. Everybody can fill the
// folder, so there is a limit; the log tells how many are left out.
std::vector<OsSharedFile> OsListSharedFiles(const std::string& folder, std::string_view ending, size_t most);

// Each complaint of a damaged file is a line in the log, which goes to the disk at once. So a reader of such a list stops at
// the first foreign file after so many damaged ones.
class OsDamagedFiles {
public:
    void Add() { ++m_count; }
    bool AreEnough(const OsSharedFile& next) const;  // says so in the log

private:
    int m_count = 0;
};
