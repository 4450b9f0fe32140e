#pragma once
// The ini files that the process has read or edited, at most 16 of them. Only the operations on ini files use it.

#include <cstdint>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include <sys/types.h>

#include "os/core/os_def.h"
#include "os/files/os_sharedpath.h"

struct OsIniStamp {
    int64_t i64Seconds = 0;
    int64_t i64Nanoseconds = 0;
    int64_t i64Size = -1;
    bool operator==(const OsIniStamp&) const = default;
};

// One file's text.
struct OsIniFile {
    using Line = std::vector<std::string>::iterator;

    std::string strFile;
    std::vector<std::string> lines;  // without empty ones
    OsIniStamp stamp;                // of the file when its text was loaded or written
    bool blChanged = false;

    Line Section(const std::string& section);                        // its own line, or the end
    Line SectionEnd(Line section);                                   // the next section's line, or the end
    static Line Key(Line first, Line last, const std::string& key);  // its line, or last
};

// Holds the cache as long as it lives. Nothing is logged meanwhile, because the log itself reads an ini file for its
// header: what is said here is written afterwards.
class OsIniCache {
public:
    OsIniCache();
    ~OsIniCache();
    OsIniCache(const OsIniCache&) = delete;
    OsIniCache& operator=(const OsIniCache&) = delete;

    void Say(EOSLOGFLAG level, const char* text, const std::string& file);

    std::vector<OsIniFile>& Files();
    OsIniFile* Find(const std::string& file);
    // The file as it stands on disk or, with keepedits, as it was edited here. Null when it can't be read, or when all
    // entries hold edits that can't be written.
    OsIniFile* Obtain(const std::string& file, bool keepedits);
    // Writes a changed file. On failure it stays changed.
    bool Write(OsIniFile& file);

private:
    // The logged-in user shall be able to edit what a service wrote.
    struct Owner {
        uid_t uid = static_cast<uid_t>(-1);
        gid_t gid = static_cast<gid_t>(-1);
        char szProtected[512] = "";  // files below this folder belong to the administrator
    };
    static Owner FindOwner();
    OsOpenedFile Open(const OsIniFile& profile, int openflags);
    bool Load(OsIniFile& file);

    Owner m_owner;
    std::unique_lock<std::mutex> m_lock;
    std::vector<std::pair<EOSLOGFLAG, std::string>> m_messages;
};
