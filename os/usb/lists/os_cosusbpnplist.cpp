#define OS_UNIT "os_cosusb"
// The file of pnp.list: its slots, their locks, and the own entry. Writes aren't buffered, and an entry ends with its
// process, so only the header is flushed to the disk.

#include "os/usb/lists/os_cosusbpnplist.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/usb/lists/os_cosusbpnplistimpl.h"
#include "os/usb/os_usbtext.h"

namespace {

constexpr int kPnpLockMs = 60000;
constexpr int kPnpVersion = 1;
constexpr int kPnpSlotSize = 4096;
constexpr int kPnpLockSize = 8;
constexpr int kPnpSmallestSlot = 512;
constexpr int kPnpLargestSize = 65536;  // every user can write the header, and readers allocate by it
constexpr size_t kPnpShortestHeader = 33;

// For `if (const EOSSTS status = PnpChecked(...)) return status;`
EOSSTS PnpChecked(EOSSTS status, const char* step, int line = __builtin_LINE())
{
    if (status != OS_STS_SUCCESS && g_poslog)
        g_poslog->Message(OS_UNIT, line, OS_LOG_ERROR, "usbpnp>>> %s failed...", step);
    return status;
}

}  // namespace

COsUsbPnpList::COsUsbPnpList(COsUsb*, const char* entry, const char*) : m_posfile(OsNew<COsFile>())
{
    OsLogDebug("usbpnp>>> COsUsbPnpList timeout...%u", kPnpLockMs);
    if (!m_posfile) {
        OsLogError("usbpnp>>> OsMemNew failed...");
        return;
    }
    const std::string path = OsCfgPath(OS_PATH_WRITEABLE_FILE_PNPLIST);
    if (m_posfile->Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE)) {
        OsLogError("usbpnp>>> Open failed...<%s>", path.c_str());
        OsDelete(m_posfile);
        return;
    }
    m_posfile->SetLocksOwnedByFile(true);

    if (!entry) {
        ReadUnder(WholeFile(*this), /*copy=*/true);
    } else if (*entry) {
        OsLogDebug("registering the flatbed in pnp.list...<%s>", entry);
        if (Add(entry) != OS_STS_SUCCESS)
            OsLogError("usbpnp>>> mdns add failed...");
    }
}

void COsUsbPnpList::MakeFile()
{
    COsUsbPnpList list(nullptr, /*entry=*/"");
    if (!list.m_posfile || list.m_posfile->Lock(0, 1, /*timeout=*/0) != OS_STS_SUCCESS)
        return;
    list.FileRead(/*copy=*/true);
    list.FileUnlock();
}

COsUsbPnpList::~COsUsbPnpList()
{
    MonitorStop();  // first: its callback uses the object
    Remove();
    OsDelete(m_posfile);
}

// ---- Locks and slots ----

EOSSTS COsUsbPnpList::FileLock()
{
    const EOSSTS status = m_posfile ? m_posfile->Lock(0, 1, kPnpLockMs, "pnplist.full", /*logbusy=*/true) : OS_STS_FAIL;
    if (status != OS_STS_SUCCESS)
        OsLogError("usbpnp>>> filelock pnplist.full     failed...");
    return status;
}

void COsUsbPnpList::FileUnlock()
{
    m_posfile->Unlock(0, 1);
}

EOSSTS COsUsbPnpList::SlotLock(uint32_t slot, bool testonly)
{
    const EOSSTS status =
        m_posfile->Lock(SlotOffset(slot), 1, /*timeout=*/0, "pnplist.slotlock", /*logbusy=*/false, testonly);
    if (status != OS_STS_SUCCESS && status != OS_STS_BUSY)
        OsLogError("usbpnp>>> filelock pnplist.slotlock failed...");
    return status;
}

void COsUsbPnpList::SlotsUnlock(uint32_t first, uint32_t count)
{
    for (uint32_t slot = first; slot < first + count; ++slot)
        m_posfile->Unlock(SlotOffset(slot), 1);
}

EOSSTS COsUsbPnpList::SlotSetPointer(uint32_t slot)
{
    const EOSSTS status = m_posfile->SetFilePointer64(OS_FILEPOINTER_BEGIN, SlotOffset(slot) + m_locksize);
    return PnpChecked(PnpChecked(status, "SetFilePointer64"), "SlotSetPointer");
}

// As much of the text as fits, and zeros up to the end of the slot.
EOSSTS COsUsbPnpList::SlotWrite(uint32_t slot, std::string_view text)
{
    std::string bytes(text);
    bytes.resize(m_slotsize);
    if (const EOSSTS status = SlotSetPointer(slot))
        return status;
    return PnpChecked(m_posfile->Write(bytes.data(), bytes.size(), nullptr), "Write");
}

// A monitor hears of a file only when it is closed after writing, and owners keep this one open.
void COsUsbPnpList::TellWatchers()
{
    COsFile().Open(OsCfgPath(OS_PATH_WRITEABLE_FILE_PNPLIST).c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_WRITE,
                   OS_FILESHARE_READWRITE);
}

// ---- Reading ----

// In one write, so that no process can leave a file that has a size and no header. A file with only a header has
// slotsize + 1 bytes.
EOSSTS COsUsbPnpList::WriteHeader()
{
    std::string header = "<header><version>" + std::to_string(kPnpVersion) + "</version><slotsize>" +
                         std::to_string(m_slotsize) + "</slotsize><locksize>" + std::to_string(m_locksize) +
                         "</locksize></header>";
    if (!m_current.empty() && m_current[0] == header)
        return OS_STS_SUCCESS;
    header.resize(m_slotsize + 1 - m_locksize);
    if (const EOSSTS status = SlotSetPointer(0))
        return status;
    if (const EOSSTS status = PnpChecked(m_posfile->Write(header.data(), header.size(), nullptr), "Write"))
        return status;
    return PnpChecked(m_posfile->Flush(), "Flush");
}

// Takes the sizes only from a sound header, so that each reading tries again.
EOSSTS COsUsbPnpList::ReadHeader()
{
    char header[kPnpSmallestSlot] = "";
    if (const EOSSTS status = PnpChecked(m_posfile->SetFilePointer64(OS_FILEPOINTER_BEGIN, kPnpLockSize), "SlotSetPointer"))
        return status;
    if (const EOSSTS status = PnpChecked(m_posfile->Read(header, sizeof header - 1, nullptr), "Read"))
        return status;
    if (strlen(header) < kPnpShortestHeader) {
        OsLogError("usbpnp>>> Can't find the header...");
        return OS_STS_FAIL;
    }
    const auto number = [&header](const char* name) { return atoll(OsUsbElement(header, name).c_str()); };
    const long long version = number("version");
    const long long slotsize = number("slotsize");
    const long long locksize = number("locksize");
    const char* const bad = version == 0                                                ? "version"
                            : slotsize < kPnpSmallestSlot || slotsize > kPnpLargestSize ? "slotsize"
                            : locksize < kPnpLockSize || locksize > kPnpLargestSize     ? "locksize"
                                                                                        : nullptr;
    if (bad) {
        OsLogError("usbpnp>>> Bad %s...<%s>", bad, header);
        return OS_STS_FAIL;
    }
    m_version = static_cast<uint32_t>(version);
    m_slotsize = static_cast<uint32_t>(slotsize);
    m_locksize = static_cast<uint32_t>(locksize);
    return OS_STS_SUCCESS;
}

// Slots are counted as if their lock area had one byte; every process that shares the file counts so.
EOSSTS COsUsbPnpList::ReadSlots(uint64_t filesize)
{
    const auto count = static_cast<uint32_t>(std::clamp<uint64_t>(filesize / (m_slotsize + 1), 1, kMaxSlots));
    m_bytes.resize(SlotOffset(count));
    size_t read = 0;
    if (const EOSSTS status = PnpChecked(m_posfile->SetFilePointer64(OS_FILEPOINTER_BEGIN, 0), "SlotSetPointer"))
        return status;
    if (const EOSSTS status = PnpChecked(m_posfile->Read(m_bytes.data(), m_bytes.size(), &read), "Read"))
        return status;
    std::fill(m_bytes.begin() + read, m_bytes.end(), 0);

    m_current.resize(count);
    for (uint32_t slot = 0; slot < count; ++slot) {
        const char* const text = &m_bytes[SlotOffset(slot) + m_locksize];
        m_current[slot].assign(text, strnlen(text, m_slotsize));
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbPnpList::ClearDeadSlots()
{
    for (uint32_t slot = 1; slot < m_current.size(); ++slot) {
        if (m_current[slot].empty() || IsOwn(slot) || SlotLock(slot, /*testonly=*/true) != OS_STS_SUCCESS)
            continue;
        m_current[slot].clear();
        if (const EOSSTS status = SlotWrite(slot, ""))
            return status;
    }
    return OS_STS_SUCCESS;
}

void COsUsbPnpList::JoinLongEntries()
{
    for (uint32_t first = 1; first < m_current.size(); ++first) {
        std::string& entry = m_current[first];
        for (uint32_t next = first + 1; next < m_current.size(); ++next) {
            if (!OsUsbIsPnpEntry(entry) || entry.size() != size_t{next - first} * m_slotsize ||
                OsUsbIsPnpEntry(m_current[next]))
                break;
            entry += m_current[next];
        }
    }
}

EOSSTS COsUsbPnpList::FileRead(bool copy)
{
    m_previous = m_current;
    uint64_t size = 0;
    if (const EOSSTS status = PnpChecked(m_posfile->Size64(&size), "Size"))
        return status;
    if (!m_slotsize && size) {
        if (const EOSSTS status = ReadHeader())
            return status;
    } else if (!m_slotsize) {
        m_slotsize = kPnpSlotSize;
        m_locksize = kPnpLockSize;
    }
    if (const EOSSTS status = ReadSlots(size))
        return status;
    if (const EOSSTS status = ClearDeadSlots())
        return status;
    JoinLongEntries();

    // Who made the file looks after its header while nobody uses it. Anybody does when it has been emptied.
    const bool unused =
        std::all_of(m_current.begin() + 1, m_current.end(), [](const std::string& text) { return text.empty(); });
    if (!size || (!m_version && unused))
        if (const EOSSTS status = WriteHeader())
            return status;
    if (copy)
        m_previous = m_current;
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbPnpList::ReadUnder(const WholeFile& lock, bool copy)
{
    if (const EOSSTS status = PnpChecked(lock.Status(), "Lock"))
        return status;
    return PnpChecked(FileRead(copy), "FileRead");
}

// ---- The own entry ----

// One slot may be any free one; several are new ones at the end. Nothing stays locked after a failure.
EOSSTS COsUsbPnpList::ClaimSlots(size_t count, uint32_t& first)
{
    if (count == 1)
        for (first = 1; first < m_current.size(); ++first)
            if (m_current[first].empty() && SlotLock(first) == OS_STS_SUCCESS)
                return OS_STS_SUCCESS;

    first = static_cast<uint32_t>(m_current.size());
    if (first + count > kMaxSlots) {
        OsLogError("usbpnp>>> no free slot...%u", kMaxSlots);
        return OS_STS_FAIL;
    }
    for (uint32_t taken = 0; taken < count; ++taken) {
        if (const EOSSTS status = PnpChecked(SlotLock(first + taken), "SlotLock")) {
            SlotsUnlock(first, taken);
            return status;
        }
    }
    m_current.resize(first + count);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbPnpList::FileAddEntry(std::string_view entry, int* slot, bool keep)
{
    const size_t count = (entry.size() + m_slotsize - 1) / m_slotsize;
    uint32_t first = 0;
    if (const EOSSTS status = ClaimSlots(count, first))
        return status;
    OsLogDebug("FileAddEntry: using slot %u of %zu", first, first + count);
    for (uint32_t part = 0; part < count; ++part) {
        if (const EOSSTS status = SlotWrite(first + part, entry.substr(size_t{part} * m_slotsize))) {
            SlotsUnlock(first, count);
            return status;
        }
    }
    m_current[first] = keep ? entry : "";
    m_firstOwn = first;
    m_ownCount = count;
    if (slot)
        *slot = static_cast<int>(first);
    return OS_STS_SUCCESS;
}

// The slots are free afterwards in any case: what can't be cleared here is cleared by the next reader.
void COsUsbPnpList::FileRemoveEntry()
{
    SlotsUnlock(m_firstOwn, m_ownCount);
    for (uint32_t slot = m_firstOwn; IsOwn(slot); ++slot)
        if (SlotWrite(slot, "") != OS_STS_SUCCESS)
            break;
    m_firstOwn = m_ownCount = 0;
}

EOSSTS COsUsbPnpList::Add(const char* entry, int* slot, bool keep)
{
    if (!entry || !*entry) {
        OsLogError("usbpnp>>> bad argument...");
        return OS_STS_FAIL;
    }
    const WholeFile lock(*this, WholeFile::kChanges);
    if (lock)
        FileRemoveEntry();
    if (const EOSSTS status = ReadUnder(lock))
        return status;
    return PnpChecked(FileAddEntry(entry, slot, keep), "FileAddEntry");
}

void COsUsbPnpList::Remove()
{
    if (!m_ownCount)
        return;
    const WholeFile lock(*this, WholeFile::kChanges);
    if (PnpChecked(lock.Status(), "Lock") == OS_STS_SUCCESS)
        FileRemoveEntry();
}

EOSSTS COsUsbPnpList::UpdateEvents(uint32_t slot, const char*, const char* events)
{
    if (slot == 0) {
        OsLogError("usbpnp>>> Trying to update slot 0...");
        return OS_STS_FAIL;
    }
    const WholeFile lock(*this, WholeFile::kChanges);
    if (ReadUnder(lock) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    if (slot >= m_current.size() || !OsUsbHas(m_current[slot], kOsUsbPnpEntryEnd))
        return OS_STS_SUCCESS;

    std::string entry(OsUsbPnpBeforeEvents(m_current[slot]));
    entry.append(events ? events : "").append(kOsUsbPnpEntryEnd);
    if (entry.size() >= m_slotsize) {
        OsLogError("usbpnp>>> the events don't fit into the slot...%u %zu", slot, entry.size());
        return OS_STS_FAIL;
    }
    if (SlotWrite(slot, entry) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> Write failed...%d", slot);
        return OS_STS_FAIL;
    }
    m_current[slot] = entry;
    return OS_STS_SUCCESS;
}
