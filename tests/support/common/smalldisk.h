/*
 * Mounts a small tmpfs over a folder for the life of the object, which converts to false if that
 * failed; Protect makes the mounted disk read-only.
 */
#pragma once

#include <sys/mount.h>

#include <string>

// A disk of 64 KiB over a folder.
class OsTestSmallDisk {
public:
    explicit OsTestSmallDisk(const std::string& folder)
        : m_folder(folder), m_mounted(mount("none", folder.c_str(), "tmpfs", 0, "size=64k") == 0)
    {
    }
    ~OsTestSmallDisk()
    {
        // Detaching works even while files on the disk are open.
        if (m_mounted)
            umount2(m_folder.c_str(), MNT_DETACH);
    }
    explicit operator bool() const { return m_mounted; }
    bool Protect() const { return mount("none", m_folder.c_str(), "tmpfs", MS_REMOUNT | MS_RDONLY, nullptr) == 0; }

private:
    const std::string m_folder;
    const bool m_mounted;
};
