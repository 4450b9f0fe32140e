#pragma once
// The multicast-DNS records that were seen on each adapter, until their time to live is over, and the scanners that they
// describe in full.

#include <mutex>
#include <vector>

#include "os/net/os_dnsmessage.h"

// What ends in AndLock takes the lock when asked to, and keeps it until Unlock or UpdateAndUnlock.
class COsDnsRecordMgr {
public:
    // Stores the record, if any, in place of one with the same adapter, type and name; then marks the expired ones.
    void UpdateAndLock(const DnsRecord* record, bool lock, bool skipExpiry);
    void UpdateAndUnlock();  // removes the expired ones

    // The scanners that have an SRV, an A, a PTR and a TXT record. Each is known by its SRV record; null at the end.
    const DnsRecord* GetFirstAndLock(OsUsbFind* entry, bool lock);
    const DnsRecord* GetNext(const DnsRecord* previous, OsUsbFind* entry);

    void Unlock() { m_lock.unlock(); }
    bool IsEmpty();

private:
    const DnsRecord* Find(const DnsRecord& beside, uint16_t type, std::string DnsRecord::* text,
                          const std::string& value) const;
    bool Describe(const DnsRecord& service, OsUsbFind& entry) const;
    void Expire();

    std::mutex m_lock;
    std::vector<DnsRecord> m_records;
};
