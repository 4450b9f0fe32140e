#pragma once
// The folder of the user's profiles as a whole, which an import replaces. While an import is at work, and after one that was
// interrupted, there are two more beside it: "<folder>.import" with the new files, and "<folder>.backup" with the former
// ones where the file system can't exchange two folders.

#include <string>

#include "os/core/os_guards.h"

class DbProfileFolder {
public:
    // Finds the folder and keeps other processes' imports away while this lives. The lock is LOCK_SH or LOCK_EX; who doesn't
    // get it in that time has no folder.
    DbProfileFolder(int lock, int waitms);

    explicit operator bool() const { return !m_path.empty(); }
    const std::string& Path() const { return m_path; }  // without a slash at its end
    std::string Staged() const { return m_path + ".import"; }

    // Puts the staged folder into its place, and removes the former one.
    bool Replace() const;
    // Brings back what an interrupted import has left.
    void TidyUp() const;
    static void TidyUpUnlessBusy();  // no import may be at work

    static bool Remove(const std::string& folder);

private:
    DbProfileFolder();
    std::string Former() const { return m_path + ".backup"; }
    bool HoldsProfiles() const;
    bool Lock(int lock, int waitms);
    static bool Move(const std::string& from, const std::string& to);

    std::string m_path;
    OsDescriptor m_above;
    bool m_locked = false;
};

// Whether the folder has become another one since this was made: then what was read of it belongs together no more.
class DbFolderWatch {
public:
    explicit DbFolderWatch(const std::string& folder);
    bool HasChanged() const;

private:
    const std::string m_path;
    const OsDescriptor m_folder;  // open, so that no new folder can have its number
};
