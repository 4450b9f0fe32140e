#pragma once
// What the files of COsUsbPnpList share.

#include <algorithm>
#include <string_view>

#include "os/usb/lists/os_cosusbpnplist.h"

inline constexpr std::string_view kOsUsbPnpEntryStart = "<device>";
inline constexpr std::string_view kOsUsbPnpEntryEnd = "</device>";

// No for an empty slot, and for the rest of a long entry.
inline bool OsUsbIsPnpEntry(std::string_view slot)
{
    return slot.starts_with(kOsUsbPnpEntryStart);
}

// An entry up to its events; without any, up to its end tag.
inline std::string_view OsUsbPnpBeforeEvents(std::string_view entry)
{
    return entry.substr(0, std::min(entry.find("<events>"), entry.find(kOsUsbPnpEntryEnd)));
}

// Holds the lock of the whole file.
class COsUsbPnpList::WholeFile {
public:
    enum Use { kReads, kChanges };

    explicit WholeFile(COsUsbPnpList& list, Use use = kReads) : m_list(list), m_use(use), m_status(list.FileLock()) {}
    ~WholeFile()
    {
        if (!*this)
            return;
        m_list.FileUnlock();
        if (m_use == kChanges)
            TellWatchers();  // only now, or they would find the file locked
    }
    WholeFile(const WholeFile&) = delete;
    WholeFile& operator=(const WholeFile&) = delete;

    explicit operator bool() const { return m_status == OS_STS_SUCCESS; }
    EOSSTS Status() const { return m_status; }

private:
    COsUsbPnpList& m_list;
    const Use m_use;
    const EOSSTS m_status;
};
