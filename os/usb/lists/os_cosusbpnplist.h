#pragma once
// pnp.list, the file in which every process announces the scanners that it holds or has discovered. It is cut into slots:
// the first has the header, each other one an entry or the rest of a long one. A slot belongs to whoever holds the lock of
// its first byte; one that nobody holds was left by a process that died, and the next reader clears it.

#include <bitset>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "os/core/os_def.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_usbfind.h"

class COsUsb;

// One thread at a time, the monitor's callback included. Objects exclude each other, also those of one process.
class COsUsbPnpList {
public:
    static constexpr uint32_t kMaxSlots = 528;
    static constexpr unsigned kPollSize = 65535;  // the room that readers give a change document

    // With an entry (BuildPnpListEntry) it is announced as long as the object lives; without one the object is a reader.
    explicit COsUsbPnpList(COsUsb* transport = nullptr, const char* entry = nullptr, const char* note = nullptr);
    ~COsUsbPnpList();
    // Makes a missing file, with its header. Waits for nobody: who has the file locked sees to its header himself.
    static void MakeFile();
    COsUsbPnpList(const COsUsbPnpList&) = delete;
    COsUsbPnpList& operator=(const COsUsbPnpList&) = delete;

    // ---- The own entry; a second one takes the place of the first ----

    // Without keep, the object's own next Poll reports it as a change.
    EOSSTS Add(const char* entry, int* slot = nullptr, bool keep = false);
    void Remove();
    // Replaces the <events> element of the entry in a slot.
    EOSSTS UpdateEvents(uint32_t slot, const char* unused, const char* events);

    // ---- Questions. OS_STS_BUSY when the file can't be read ----

    // The own entry; or whether the wanted scanner is announced, else OS_STS_FILE_NOTFOUND.
    EOSSTS Find(OsUsbInfo* found, const OsUsbInfo* wanted, bool own);
    // The first slot that shares the vendor id, the product id or the serial number with the entry; 0: none.
    uint32_t GetSlot(const char* entry);
    // OS_STS_BUSY while a scanner uses that flatbed, OS_STS_FILE_NOTFOUND when it isn't announced.
    EOSSTS IsResourceAvailable(const char* devicefilename);
    // Of the last reading: texts with their NULs, ended by an empty one.
    EOSSTS PnpGetSerialNumbers(char* buffer, unsigned size);

    // ---- Changes ----

    // A <pnpchange> document with the devices that were removed, added, or got other events since the last reading; an empty
    // text when there are none. With force, also all that this object hasn't reported yet; without, only flatbeds.
    EOSSTS Poll(char* buffer, unsigned size, bool force, bool quiet);
    // The next forced Poll reports every entry as added.
    void ForgetReported() { m_reported.reset(); }
    // The callback gets the monitor's COsFile: for the start, once more at once, and then for each change.
    EOSSTS MonitorStart(OsFileMonitorCallback callback, void* context);
    void MonitorStop();

private:
    class WholeFile;
    class Comparison;
    // The text of each slot; the first slot of a long entry has all of it.
    using Reading = std::vector<std::string>;

    EOSSTS FileLock();
    void FileUnlock();
    EOSSTS SlotLock(uint32_t slot, bool testonly = false);
    void SlotsUnlock(uint32_t first, uint32_t count);
    bool IsOwn(uint32_t slot) const { return slot >= m_firstOwn && slot < m_firstOwn + m_ownCount; }
    uint64_t SlotOffset(uint32_t slot) const { return uint64_t{slot} * (m_slotsize + m_locksize); }
    EOSSTS SlotSetPointer(uint32_t slot);
    EOSSTS SlotWrite(uint32_t slot, std::string_view text);
    static void TellWatchers();

    // These need the whole-file lock.
    EOSSTS WriteHeader();
    EOSSTS ReadHeader();
    EOSSTS ReadSlots(uint64_t filesize);
    EOSSTS ClearDeadSlots();
    void JoinLongEntries();
    EOSSTS FileRead(bool copy);
    EOSSTS ClaimSlots(size_t count, uint32_t& first);
    EOSSTS FileAddEntry(std::string_view entry, int* slot, bool keep);
    void FileRemoveEntry();
    EOSSTS FileCompare(char* buffer, unsigned size, bool force);

    EOSSTS ReadUnder(const WholeFile& lock, bool copy = false);
    bool ReadFor(const char* operation);
    void FindOwn(OsUsbInfo& found) const;

    COsFile* m_posfile = nullptr;  // null when the file can't be opened
    COsFile* m_posfileMonitor = nullptr;
    std::vector<char> m_bytes;  // of the file, kept for the next reading
    Reading m_current;
    Reading m_previous;
    std::bitset<kMaxSlots> m_reported;  // as present, to this object's user
    uint64_t m_modified = 0;            // the file's time at the last comparison
    uint32_t m_version = 0;             // stays 0 when this object made the file
    uint32_t m_slotsize = 0;            // 0 until the header is known
    uint32_t m_locksize = 0;
    uint32_t m_firstOwn = 0;
    uint32_t m_ownCount = 0;
};

// Writes all that is known of a scanner to the log, when details are wanted.
void PrintEvent(const char* title, const OsUsbFind* entry);
