#define OS_UNIT "os_cosusb"
// What has changed in pnp.list between two readings, and the monitor that tells when to look.

#include <array>
#include <optional>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/usb/lists/os_cosusbpnplistimpl.h"
#include "os/usb/os_usbtext.h"

namespace {

constexpr size_t kPnpMaxChanges = 255;  // of each kind
constexpr std::string_view kPnpChangeStart = "<pnpchange>\n";
constexpr std::string_view kPnpChangeEnd = "</pnpchange>";

// What tells that two entries, of two processes perhaps, mean one device.
class PnpIdentity {
public:
    explicit PnpIdentity(std::string_view entry)
        : m_model(OsUsbElement(entry, "model", 64)),
          m_keys{OsUsbElement(entry, "devicefilename", 256), OsUsbElement(entry, "mdnsname", 256),
                 OsUsbElement(entry, "ipdns", 256)}
    {
        while (m_key < m_keys.size() && m_keys[m_key].empty())
            ++m_key;
    }

    bool IsComplete() const { return !m_model.empty() && m_key < m_keys.size(); }
    // This one is complete, and its first key counts.
    bool IsSameAs(const PnpIdentity& other) const
    {
        return m_model == other.m_model && m_keys[m_key] == other.m_keys[m_key];
    }

private:
    std::string m_model;
    std::array<std::string, 3> m_keys;
    size_t m_key = 0;
};

// A reading, whose identities are read when they are first needed.
class PnpSlots {
public:
    explicit PnpSlots(const std::vector<std::string>& texts) : m_texts(texts) {}

    std::string_view Text(uint32_t slot) const { return slot < m_texts.size() ? std::string_view(m_texts[slot]) : ""; }
    const PnpIdentity& Identity(uint32_t slot)
    {
        m_identities.resize(m_texts.size());
        if (!m_identities[slot])
            m_identities[slot].emplace(Text(slot));
        return *m_identities[slot];
    }

private:
    const std::vector<std::string>& m_texts;
    std::vector<std::optional<PnpIdentity>> m_identities;
};

bool PnpJoin(std::vector<uint32_t>& slots, uint32_t slot, const char* kind)
{
    if (slots.size() == kPnpMaxChanges) {
        OsLogError("usbpnp>>> Overflowed the %s buffer...", kind);
        return false;
    }
    slots.push_back(slot);
    return true;
}

}  // namespace

class COsUsbPnpList::Comparison {
public:
    Comparison(COsUsbPnpList& list, bool force, size_t size)
        : m_previous(list.m_previous), m_current(list.m_current), m_reported(list.m_reported), m_force(force), m_size(size),
          m_count(std::max(list.m_previous.size(), list.m_current.size()))
    {
    }

    // Empty when there is nothing to tell.
    std::string Document()
    {
        FindRemovals();
        FindAdditions();
        for (const uint32_t slot : m_removed) {
            WriteArrivalOrRemoval("removed", m_previous.Text(slot));
            m_reported[slot] = false;
        }
        for (const uint32_t slot : m_added)
            m_reported[slot] = WriteArrivalOrRemoval("added", m_current.Text(slot));
        for (const uint32_t slot : m_events)
            Write("events", m_current.Text(slot).substr(kOsUsbPnpEntryStart.size()));
        return m_elements.empty() ? "" : std::string(kPnpChangeStart) + m_elements + std::string(kPnpChangeEnd);
    }

private:
    bool IsUnchanged(uint32_t slot) const { return m_previous.Text(slot) == m_current.Text(slot); }

    // Whether the entry says what device it is, and no other one says the same: neither one of those already listed nor,
    // with unchanged, one that has stayed as it was.
    bool IsNews(PnpSlots& reading, uint32_t slot, const std::vector<uint32_t>& listed, bool unchanged)
    {
        const PnpIdentity& identity = reading.Identity(slot);
        if (!identity.IsComplete()) {
            OsLogError("usbpnp>>> missing modelname or (devicefilename and mdnsname and ipdns)...<%s>",
                       COsString::StrRedactFilterFile(std::string(reading.Text(slot)).c_str()));
            return false;
        }
        const auto same = [&](uint32_t other) { return identity.IsSameAs(reading.Identity(other)); };
        for (uint32_t other = 1; unchanged && other < m_count; ++other)
            if (OsUsbIsPnpEntry(reading.Text(other)) && same(other) && IsUnchanged(other))
                return false;
        return std::ranges::none_of(listed, same);
    }

    // True when nothing but the slot's events has changed. That they have gone isn't reported.
    bool TakeEventsChange(uint32_t slot)
    {
        const std::string_view before = m_previous.Text(slot);
        const std::string_view now = m_current.Text(slot);
        const bool had = OsUsbHas(before, "<events>");
        const bool has = OsUsbHas(now, "<events>");
        if ((!had && !has) || OsUsbPnpBeforeEvents(before) != OsUsbPnpBeforeEvents(now))
            return false;
        if (has && PnpJoin(m_events, slot, "events") && had)
            m_reported[slot] = true;
        m_onlyEvents[slot] = has || m_reported[slot];
        return true;
    }

    void FindRemovals()
    {
        for (uint32_t slot = 1; slot < m_count; ++slot) {
            if (!OsUsbIsPnpEntry(m_previous.Text(slot)) || IsUnchanged(slot) || TakeEventsChange(slot))
                continue;
            if (IsNews(m_previous, slot, m_removed, /*unchanged=*/true) && !PnpJoin(m_removed, slot, "removal"))
                return;
        }
    }

    void FindAdditions()
    {
        for (uint32_t slot = 1; slot < m_count; ++slot) {
            if (m_onlyEvents[slot] || !OsUsbIsPnpEntry(m_current.Text(slot)) || (m_reported[slot] && IsUnchanged(slot)))
                continue;
            if (IsNews(m_current, slot, m_added, /*unchanged=*/!m_force) && !PnpJoin(m_added, slot, "addition"))
                return;
        }
    }

    // Without force only flatbeds are of interest, as resources.
    bool WriteArrivalOrRemoval(const char* change, std::string_view entry)
    {
        entry.remove_prefix(kOsUsbPnpEntryStart.size());
        if (m_force)
            return Write(change, entry);
        if (!OsUsbHas(entry, "<devicetype>flatbed"))
            return false;
        std::string resource = "<resource>" + std::string(entry);
        resource.insert(std::min(resource.rfind(kOsUsbPnpEntryEnd), resource.size()), "</resource>");
        return Write(change, resource);
    }

    // Whole or not at all.
    bool Write(const char* change, std::string_view rest)
    {
        const std::string element = "<device><pnp>" + std::string(change) + "</pnp>" + std::string(rest);
        if (kPnpChangeStart.size() + m_elements.size() + element.size() + kPnpChangeEnd.size() >= m_size) {
            OsLogError("usbpnp>>> the change document is full, leaving out...%s <%s> <%s>", change,
                       OsUsbElement(rest, "model").c_str(), OsUsbElement(rest, "serialnumber").c_str());
            return false;
        }
        m_elements += element;
        return true;
    }

    PnpSlots m_previous;
    PnpSlots m_current;
    std::bitset<kMaxSlots>& m_reported;
    const bool m_force;
    const size_t m_size;
    const size_t m_count;

    std::vector<uint32_t> m_removed;
    std::vector<uint32_t> m_added;
    std::vector<uint32_t> m_events;
    std::bitset<kMaxSlots> m_onlyEvents;  // changed, and yet no addition
    std::string m_elements;
};

EOSSTS COsUsbPnpList::FileCompare(char* buffer, unsigned size, bool force)
{
    if (const EOSSTS status = FileRead(/*copy=*/false)) {
        OsLogError("usbpnp>>> FileRead failed...");
        return status;
    }
    const std::string document = Comparison(*this, force, size).Document();
    buffer[document.copy(buffer, size - 1)] = 0;
    if (!document.empty())
        OsLogDebug("usbpnp>>> pnpchange: %s", buffer);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbPnpList::Poll(char* buffer, unsigned size, bool force, bool quiet)
{
    if (!buffer || !size) {
        OsLogError("usbpnp>>> bad argument...");
        return OS_STS_FAIL;
    }
    *buffer = 0;
    const auto readtime = [this](uint64_t& modified) {
        if (m_posfile && m_posfile->GetFileTimes(nullptr, &modified) == OS_STS_SUCCESS)
            return OS_STS_SUCCESS;
        OsLogError("usbpnp>>> GetFileTimes failed...");
        return OS_STS_FAIL;
    };
    if (uint64_t modified = 0; !force)
        if (const EOSSTS status = readtime(modified); status != OS_STS_SUCCESS || modified == m_modified)
            return status;

    if (!quiet)
        OsLogDebug("usbpnp>>> pnp.list update detected, trying to get a lock...");
    const WholeFile lock(*this);
    if (!lock) {
        OsLogError("usbpnp>>> Lock failed...");
        return lock.Status();
    }
    if (!quiet)
        OsLogDebug("usbpnp>>> lock succeeded...");
    if (const EOSSTS status = FileCompare(buffer, size, force)) {
        OsLogError("usbpnp>>> FileCompare failed...");
        return status;
    }
    return readtime(m_modified);
}

EOSSTS COsUsbPnpList::MonitorStart(OsFileMonitorCallback callback, void* context)
{
    if (!m_posfile) {
        OsLogError("usbpnp>>> no pnp.list file object...");
        return OS_STS_FAIL;
    }
    if (m_posfileMonitor) {
        OsLogError("usbpnp>>> pnp.list file monitor is already running...");
        return OS_STS_FAIL;
    }
    char path[512] = "";
    if (m_posfile->GetName(path, sizeof path) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> GetName failed...");
        return OS_STS_FAIL;
    }
    if (!(m_posfileMonitor = OsNew<COsFile>())) {
        OsLogError("usbpnp>>> OsMemNew failed...");
        return OS_STS_FAIL;
    }
    if (!callback || m_posfileMonitor->MonitorStart("COsUsbPnpList::MonitorStart(pnp.list)", path, callback, context,
                                                    OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> MonitorStart failed...");
        OsDelete(m_posfileMonitor);
        return OS_STS_FAIL;
    }
    callback(m_posfileMonitor);
    return OS_STS_SUCCESS;
}

void COsUsbPnpList::MonitorStop()
{
    if (m_posfileMonitor)
        m_posfileMonitor->MonitorStop();
    OsDelete(m_posfileMonitor);
}
