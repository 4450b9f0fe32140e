#pragma once
// A locked list of scanners, its text form (the devicelist), and the list files in which the service program publishes
// what it sees.

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "os/core/os_def.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_usbfind.h"
#include "os/xml/os_cosxml.h"

class COsDnsResolver;
class COsLnk;

// UpdateFile writes only while this is set; it deletes at any time. The event monitor sets and clears it.
extern std::atomic<bool> s_blOsDeviceListUpdateFileArmed;

// Every thread may use a list. Its lock is a spin lock and not re-entrant; an entry that it hands out may be used only
// while the lock is held. What ends in AndLock returns with the lock held, also when it found nothing: call LinkUnlock.
// Who, file and line name the holder; they must not be empty.
class COsDeviceList {
public:
    static constexpr size_t kTextSize = 262144;  // of a text that CreateDeviceList allocates
    static constexpr size_t kParsedEntries = 64;

    COsDeviceList();
    ~COsDeviceList();
    COsDeviceList(const COsDeviceList&) = delete;
    COsDeviceList& operator=(const COsDeviceList&) = delete;

    // ---- Entries ----

    OsUsbFind* LinkGetFirstAndLock(const char* who, const char* file, int line, bool lock = true);
    OsUsbFind* LinkGetNext(const OsUsbFind* entry);
    void LinkUnlock();
    // Stores a copy at the end. For another place the caller holds the lock, which is released afterwards.
    bool LinkCreate(const OsUsbFind* entry, const OsUsbFind* after = nullptr, bool newhead = false);
    OsUsbFind* LinkCreateAndLock(const OsUsbFind* entry);
    // The first one with that wire, those ids and, where both have one, that serial number.
    void LinkRemove(const OsUsbFind* entry, bool lock);
    void LinkRemoveAll();
    bool LinkIsEmpty();
    // Copies of all entries, for work that takes too long for the lock.
    std::vector<OsUsbFind> Entries();

    // Strict: the same scanner on the same wire, or a model whose range has its serial number. Loose: the same scanner on
    // any wire; with idsonly, any of its model.
    OsUsbFind* FindAndLock(const char* who, const char* file, int line, const OsUsbFind* wanted, bool loose = false,
                           bool idsonly = false);
    // On the same adapter, with the same mDNS name or host name. An empty name matches nothing.
    OsUsbFind* FindDnsAndLock(const char* who, const char* file, int line, unsigned unused, const OsUsbFind* wanted,
                              EOSUSBMONITORACTION* unusedaction = nullptr);

    // A round of discovery: clear the marks, set blFound of what is seen again, remove the rest. Scanners with a static
    // address keep their mark. The callback gets a copy, and runs under the list's lock.
    void DeviceFoundClearAll();
    void DeviceFoundRemoveIfNotFound(void (*callback)(OsUsbFind*, void*), void* user);

    // A new list of the entries on the filter's wire (without one: all), which the caller deletes. Null when there are none.
    static COsDeviceList* GetSnapshot(COsDeviceList* list, const OsUsbFind* filter);
    // Takes over what is set in the source; it never clears anything. False without a target.
    static bool Update(OsUsbFind* target, const OsUsbFind* source);
    // The same with a value for each field of kOsUsbFindMerged; include os_cosdevicelist_merge.h for it.
    template <class... Values>
    static bool Update(OsUsbFind* target, EOSUSBWIRE wire, const Values&... values);

    // A network scanner that vanished without a word. Clearing the mark reloads the number of times that it is reported;
    // when they are used up, Get answers OS_STS_FAIL.
    static void SetSurpriseRemoval(OsUsbFind* entry, bool set);
    static EOSSTS GetSurpriseRemoval(OsUsbFind* entry, bool* removed);

    // ---- The text form. One thread at a time loads a list ----

    // Replaces the entries: by those of the text; without one by those of all installed models, or of the current one.
    EOSSTS Load(bool all, const char* text);
    // Appends those of the text, or without one those of a device library. What isn't for the service program is passed
    // over.
    bool LoadHelper(const char* library, const char* text);
    // A tracked block of kParsedEntries records, which the caller frees; one without a wire ends them.
    static OsUsbFind* ParseDeviceList(const char* library, const char* text);
    // The text of a list; without a list, the <device> of the single entry. Only entries with blValid and a group are
    // written, each whole or not at all. The result is the caller's buffer, or else a tracked text that the caller frees;
    // null when that can't be allocated. Don't hold the list's lock.
    static char* CreateDeviceList(COsDeviceList* list, bool pnplist, const OsUsbFind* single, char* buffer, size_t size,
                                  const OsUsbFind* filter = nullptr, bool skipstatic = false, bool resolve = false,
                                  COsDnsResolver* resolver = nullptr, bool keepipv4 = false, bool processid = false,
                                  bool skipusb = false);

    // ---- List files ----

    // Writes the list into that file of the lists folder, when it has changed. Without a list the file is deleted (the name
    // may be a pattern), and the model's scanners with a static address in the other list count as not announced. False when
    // the file couldn't be written.
    static bool UpdateFile(const char* name, COsDeviceList* list, const OsUsbFind* filter, COsDnsResolver* resolver,
                           COsDeviceList* other, bool keepipv4, bool skipstatic, const char* file, int line);
    static void ClearUserPnpListFiles();
    // Whether a device library works with the service program. The text is its devicelist, which the caller frees whatever
    // the answer is. networkevents: its buttons may be watched over the network.
    static bool IsVelmondSupported(const char* library, char** text = nullptr, bool* network = nullptr,
                                   bool* networkevents = nullptr);
    // Pairs feeder scanners with their flatbeds after a model's list has changed. Without arguments: those scanners that
    // don't work with the service program.
    static void ManageAccessoryFlatbed(const char* text, const char* name, const char* path);

private:
    OS_XML_HANDLER(COsDeviceList, EnterDevicelistDevice);
    OS_XML_HANDLER(COsDeviceList, ExitDevicelistDevice);
    OS_XML_HANDLER(COsDeviceList, EnterDevicelistDeviceValue);
    OS_XML_HANDLER(COsDeviceList, EnterDevicelistDeviceWire);
    OS_XML_HANDLER(COsDeviceList, EnterDevicelistDeviceWireValue);

    COsLnk* m_poslnk;
    OsUsbFind m_osusbfind{};  // the entry that is being read
};

// Holds a list while its entries are walked. The body must not call anything that takes the list's lock.
//     for (OsUsbFind& entry : OsDeviceListItems(list, __func__, OS_UNIT, __LINE__))
class OsDeviceListItems {
public:
    OsDeviceListItems(COsDeviceList& list, const char* who, const char* file, int line)
        : m_list(list), m_first(list.LinkGetFirstAndLock(who, file, line))
    {
    }
    ~OsDeviceListItems() { m_list.LinkUnlock(); }
    OsDeviceListItems(const OsDeviceListItems&) = delete;
    OsDeviceListItems& operator=(const OsDeviceListItems&) = delete;

    struct Iterator {
        COsDeviceList& list;
        OsUsbFind* entry;

        OsUsbFind& operator*() const { return *entry; }
        void operator++() { entry = list.LinkGetNext(entry); }
        bool operator!=(const Iterator& other) const { return entry != other.entry; }
    };
    Iterator begin() const { return {m_list, m_first}; }
    Iterator end() const { return {m_list, nullptr}; }

private:
    COsDeviceList& m_list;
    OsUsbFind* m_first;
};

// A copy of what FindAndLock finds, so that no list stays locked over a callback, a file or the network. The list may be
// null.
inline std::optional<OsUsbFind> OsDeviceListFind(COsDeviceList* list, const OsUsbFind& wanted, bool loose = false)
{
    if (!list)
        return std::nullopt;
    std::optional<OsUsbFind> copy;
    if (const OsUsbFind* const entry = list->FindAndLock(__func__, "os_cosdevicelist", __LINE__, &wanted, loose))
        copy = *entry;
    list->LinkUnlock();
    return copy;
}

// The <device> that stands for a scanner in pnp.list: of the entry, or without one of a USB scanner with those texts.
bool BuildPnpListEntry(char* buffer, size_t size, const OsUsbFind* entry, const char* model = nullptr,
                       const char* friendlyname = nullptr, const char* devicetype = nullptr,
                       const char* devicefilename = nullptr, const char* serialnumber = nullptr,
                       const char* resourcemodel = nullptr, const char* resourcedevicetype = nullptr,
                       const char* resourcedevicefilename = nullptr);

// COsFile::WriteFile and ReadFile for the service program's files, which may have a second copy in the roaming folder.
EOSSTS VelWriteFile(const char* path, const char* text, bool quiet = false, bool flush = false, int locktimeout = -1,
                    size_t length = 0, bool append = false, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP,
                    bool onlyifchanged = false);
EOSSTS VelReadFile(const char* path, char** text, bool quiet = false, size_t length = 0, size_t* count = nullptr,
                   int locktimeout = -1, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);
