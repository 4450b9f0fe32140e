/*
 * Keeps the records in one vector under one mutex and builds scanner entries from those that refer
 * to each other. An update stores a record and marks the expired ones but leaves them in place, so
 * that the caller can still look at them; UpdateAndUnlock then removes them and gives the lock
 * back. GetFirstAndLock and GetNext walk the same vector from one SRV record to the next. The
 * pointers they return point into it, so they hold only under the lock and until the next update.
 */
#include "os/net/os_cosdnsrecordmgr.h"

#include <arpa/nameser.h>

#include <algorithm>

#include "os/core/os_costime.h"

// On the adapter of another record.
const DnsRecord* COsDnsRecordMgr::Find(const DnsRecord& beside, uint16_t type, std::string DnsRecord::* text,
                                       const std::string& value) const
{
    for (const DnsRecord& record : m_records)
        if (record.adapter.index == beside.adapter.index && record.type == type && record.*text == value)
            return &record;
    return nullptr;
}

void COsDnsRecordMgr::UpdateAndLock(const DnsRecord* record, bool lock, bool skipExpiry)
{
    if (lock)
        m_lock.lock();
    for (DnsRecord& stored : m_records)
        stored.state = DnsRecordState::Unchanged;
    if (record) {
        const DnsRecord* const former = Find(*record, record->type, &DnsRecord::name, record->name);
        // Find gives a pointer to const; its distance from the start leads to the same element for
        // writing.
        DnsRecord& stored = former ? m_records[former - m_records.data()] : m_records.emplace_back();
        stored = *record;
        stored.state = former ? DnsRecordState::Updated : DnsRecordState::New;
        stored.time = COsTime::GetTimeStamp();
    }
    if (!skipExpiry)
        Expire();
}

// With a service's PTR record goes all that bears the service's name.
void COsDnsRecordMgr::Expire()
{
    const time_t now = COsTime::GetTimeStamp();
    for (DnsRecord& record : m_records) {
        // A record stored at 1000 with a ttl of 120 is kept up to 1120 and expires at 1121; with a
        // ttl of 0 it expires at once.
        if (record.ttl != 0 && record.time + record.ttl >= now)
            continue;
        record.state = DnsRecordState::Expired;
        for (DnsRecord& other : m_records)
            if (record.type == ns_t_ptr && other.adapter.index == record.adapter.index && other.name == record.target)
                other.state = DnsRecordState::Expired;
    }
}

void COsDnsRecordMgr::UpdateAndUnlock()
{
    std::erase_if(m_records, [](const DnsRecord& record) { return record.state == DnsRecordState::Expired; });
    for (DnsRecord& record : m_records)
        record.state = DnsRecordState::Unchanged;
    Unlock();
}

// False while a record is missing.
bool COsDnsRecordMgr::Describe(const DnsRecord& service, OsUsbFind& entry) const
{
    // The SRV record's target is the name of the A record; its own name is the target of the PTR
    // record and the name of the TXT record.
    const DnsRecord* const records[] = {Find(service, ns_t_a, &DnsRecord::name, service.target),
                                        Find(service, ns_t_ptr, &DnsRecord::target, service.name),
                                        Find(service, ns_t_txt, &DnsRecord::name, service.name), &service};
    if (std::ranges::count(records, nullptr))
        return false;
    // The entry lasts as long as its shortest record: 4500 and 120 give 120.
    entry.u32Ttl = INT32_MAX;
    for (const DnsRecord* const record : records) {
        record->Describe(entry);
        entry.u32Ttl = std::min(entry.u32Ttl, record->ttl);
    }
    return true;
}

const DnsRecord* COsDnsRecordMgr::GetFirstAndLock(OsUsbFind* entry, bool lock)
{
    if (lock)
        m_lock.lock();
    return GetNext(nullptr, entry);
}

const DnsRecord* COsDnsRecordMgr::GetNext(const DnsRecord* previous, OsUsbFind* entry)
{
    *entry = {};
    for (size_t index = previous ? previous - m_records.data() + 1 : 0; index < m_records.size(); ++index)
        if (m_records[index].type == ns_t_srv && Describe(m_records[index], *entry))
            return &m_records[index];
    return nullptr;
}

bool COsDnsRecordMgr::IsEmpty()
{
    const std::lock_guard whole(m_lock);
    return m_records.empty();
}
