#define OS_UNIT "os_cosusb"
// The list itself: its entries, how one is recognised, and their marks.

#include "os/usb/lists/os_cosdevicelist.h"

#include <strings.h>

#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/memory/os_coslnk.h"
#include "os/core/os_habits.h"
#include "os/usb/lists/os_cosdevicelist_merge.h"
#include "os/usb/os_usbtext.h"

namespace {

constexpr uint32_t kListEntriesPerPool = 64;

bool ListIsSameText(const char* first, const char* second)
{
    return strcmp(first, second) == 0;
}

bool ListHasSameIds(const OsUsbFind& entry, const OsUsbFind& wanted)
{
    return entry.lVid == wanted.lVid && entry.lPid == wanted.lPid;
}

bool ListIsInAdHocNetwork(const OsUsbFind& entry, const OsUsbFind& wanted)
{
    return ListIsSameText(wanted.szSsidAdHoc, "true") && strcasecmp(entry.szNicGuid, wanted.szNicGuid) == 0 &&
           ListIsSameText(entry.osusbssidname.szHex, wanted.osusbssidname.szHex);
}

bool ListMatchesStrictly(const OsUsbFind& entry, const OsUsbFind& wanted)
{
    if (!ListHasSameIds(entry, wanted) || (wanted.eosusbwire && entry.eosusbwire != wanted.eosusbwire))
        return false;
    if (entry.u32AdapterIndex && wanted.u32AdapterIndex && entry.u32AdapterIndex != wanted.u32AdapterIndex)
        return false;
    if (OsUsbSerialNumbersDiffer(entry.szSerialNumber, wanted.szSerialNumber))
        return false;
    if (wanted.szSsidAdHoc[0] && !ListIsInAdHocNetwork(entry, wanted))
        return false;
    if (entry.eosusbwire == OS_USBWIRE_USB && entry.szDeviceFileName[0] &&
        strcasecmp(entry.szDeviceFileName, wanted.szDeviceFileName) != 0)
        return false;
    return !wanted.szSerialNumber[0] || OsUsbIsInRange(wanted.szSerialNumber, entry);
}

// Only serial numbers that are numbers tell two scanners apart: a wire may give none, or zeros.
bool ListMatchesLoosely(const OsUsbFind& entry, const OsUsbFind& wanted)
{
    if (!ListHasSameIds(entry, wanted))
        return false;
    if (OsCfgNumber(OS_CFGTAG_FORCEUSBSKIPSERIALNUMBERLOCK) || !atoll(entry.szSerialNumber) || !atoll(wanted.szSerialNumber))
        return true;
    return ListIsSameText(entry.szSerialNumber, wanted.szSerialNumber);
}

// Leaves the list locked.
template <class Test>
OsUsbFind* ListFindIf(COsDeviceList& list, const char* who, const char* file, int line, bool lock, Test test)
{
    OsUsbFind* entry = list.LinkGetFirstAndLock(who, file, line, lock);
    while (entry && !test(*entry))
        entry = list.LinkGetNext(entry);
    return entry;
}

// The inner list is only ever asked to remove the very item that it holds.
int ListCompareAddresses(const void* item, const void* key, uint64_t)
{
    return item != key;
}

}  // namespace

COsDeviceList::COsDeviceList() : m_poslnk(OsNew<COsLnk>(sizeof(OsUsbFind), kListEntriesPerPool, ListCompareAddresses))
{
    if (!m_poslnk)
        OsLogSerious("OsMemNew failed...");
}

COsDeviceList::~COsDeviceList()
{
    OsDelete(m_poslnk);
}

OsUsbFind* COsDeviceList::LinkGetFirstAndLock(const char* who, const char* file, int line, bool lock)
{
    return m_poslnk ? static_cast<OsUsbFind*>(m_poslnk->GetFirstAndLock(who, file, line, lock, /*warn=*/true)) : nullptr;
}

OsUsbFind* COsDeviceList::LinkGetNext(const OsUsbFind* entry)
{
    return m_poslnk ? static_cast<OsUsbFind*>(m_poslnk->GetNext(entry)) : nullptr;
}

void COsDeviceList::LinkUnlock()
{
    if (m_poslnk)
        m_poslnk->Unlock();
}

bool COsDeviceList::LinkCreate(const OsUsbFind* entry, const OsUsbFind* after, bool newhead)
{
    return m_poslnk && m_poslnk->Add(entry, after, newhead);
}

OsUsbFind* COsDeviceList::LinkCreateAndLock(const OsUsbFind* entry)
{
    if (!m_poslnk)
        return nullptr;
    return static_cast<OsUsbFind*>(
        m_poslnk->AddAndLock(entry, /*after=*/nullptr, /*lock=*/true, /*newhead=*/false, /*warn=*/true));
}

void COsDeviceList::LinkRemove(const OsUsbFind* entry, bool lock)
{
    if (!entry)
        return;
    const auto matches = [entry](const OsUsbFind& listed) {
        return listed.eosusbwire == entry->eosusbwire && ListHasSameIds(listed, *entry) &&
               !OsUsbSerialNumbersDiffer(listed.szSerialNumber, entry->szSerialNumber);
    };
    if (const OsUsbFind* const listed = ListFindIf(*this, __func__, OS_UNIT, __LINE__, lock, matches))
        m_poslnk->Remove(listed, /*all=*/false, /*lock=*/false);
    if (lock)
        LinkUnlock();
}

void COsDeviceList::LinkRemoveAll()
{
    if (m_poslnk)
        m_poslnk->Remove(nullptr, /*all=*/true, /*lock=*/true);
}

bool COsDeviceList::LinkIsEmpty()
{
    return !m_poslnk || m_poslnk->IsEmpty();
}

std::vector<OsUsbFind> COsDeviceList::Entries()
{
    std::vector<OsUsbFind> entries;
    for (const OsUsbFind& entry : OsDeviceListItems(*this, __func__, OS_UNIT, __LINE__))
        entries.push_back(entry);
    return entries;
}

OsUsbFind* COsDeviceList::FindAndLock(const char* who, const char* file, int line, const OsUsbFind* wanted, bool loose,
                                      bool idsonly)
{
    const auto matches = !loose ? ListMatchesStrictly : idsonly ? ListHasSameIds : ListMatchesLoosely;
    return ListFindIf(*this, who, file, line, /*lock=*/true,
                      [&](const OsUsbFind& entry) { return wanted && matches(entry, *wanted); });
}

OsUsbFind* COsDeviceList::FindDnsAndLock(const char* who, const char* file, int line, unsigned, const OsUsbFind* wanted,
                                         EOSUSBMONITORACTION*)
{
    const auto same = [](const char* first, const char* second) { return *first && ListIsSameText(first, second); };
    return ListFindIf(*this, who, file, line, /*lock=*/true, [&](const OsUsbFind& entry) {
        return wanted && entry.u32AdapterIndex == wanted->u32AdapterIndex &&
               (same(entry.szMdnsName, wanted->szMdnsName) || same(entry.szHostName, wanted->szHostName));
    });
}

void COsDeviceList::DeviceFoundClearAll()
{
    for (OsUsbFind& entry : OsDeviceListItems(*this, __func__, OS_UNIT, __LINE__))
        if (entry.eosusbwire != OS_USBWIRE_STATICIP)
            entry.blFound = false;
}

void COsDeviceList::DeviceFoundRemoveIfNotFound(void (*callback)(OsUsbFind*, void*), void* user)
{
    const OsDeviceListItems held(*this, __func__, OS_UNIT, __LINE__);
    const auto missing = [](const OsUsbFind& entry) { return !entry.blFound; };
    while (const OsUsbFind* const entry = ListFindIf(*this, __func__, OS_UNIT, __LINE__, /*lock=*/false, missing)) {
        if (callback) {
            OsUsbFind gone = *entry;
            gone.blValid = true;
            gone.eosusbmonitoraction = OS_USBMONITORACTION_REMOVE;
            callback(&gone, user);
        }
        OsLogDebug("usbpnp>>> mdns remove usb %04x/%04x rev=%04x sn=%s %s %s", entry->lVid, entry->lPid, entry->lRev,
                   entry->szUsbSerialNumber, entry->szDeviceFriendlyName, entry->szDeviceFileName);
        m_poslnk->Remove(entry, /*all=*/false, /*lock=*/false);
    }
}

COsDeviceList* COsDeviceList::GetSnapshot(COsDeviceList* list, const OsUsbFind* filter)
{
    if (!list)
        return nullptr;
    COsDeviceList* snapshot = nullptr;
    for (const OsUsbFind& entry : OsDeviceListItems(*list, __func__, OS_UNIT, __LINE__)) {
        if (filter && filter->eosusbwire && entry.eosusbwire != filter->eosusbwire)
            continue;
        if (!snapshot && !(snapshot = OsNew<COsDeviceList>())) {
            OsLogSerious("OsMemNew failed...");
            return nullptr;
        }
        if (!snapshot->LinkCreate(&entry)) {
            OsLogSerious("LinkCreate failed...");
            OsDelete(snapshot);
            return nullptr;
        }
    }
    return snapshot;
}

bool COsDeviceList::Update(OsUsbFind* target, const OsUsbFind* source)
{
    if (!target || !source) {
        OsLogError("null argument...");
        return false;
    }
    std::apply([&](auto... fields) { (OsUsbMergeField(target->*fields, source->*fields), ...); }, kOsUsbFindMerged);
    // What a wire reports wins, USB over the network.
    OsUsbMergeField(target->szSerialNumber, source->szNetSerialNumber);
    OsUsbMergeField(target->szSerialNumber, source->szUsbSerialNumber);
    return true;
}

void COsDeviceList::SetSurpriseRemoval(OsUsbFind* entry, bool set)
{
    if (!entry) {
        OsLogError("a_posusbfind is null");
        return;
    }
    if (set && entry->eosusbwire == OS_USBWIRE_STATICIP) {
        OsLogError("Denied attempt to set surprise removal on staticip...");
        return;
    }
    entry->blSurpriseRemoval = set;
    if (!set)
        entry->lSurpriseCountdown = OsCfgNumber(OS_CFGTAG_FORCENETSURPRISECOUNTDOWN);
}

EOSSTS COsDeviceList::GetSurpriseRemoval(OsUsbFind* entry, bool* removed)
{
    if (!entry || !removed)
        return OS_STS_SUCCESS;
    *removed = false;
    if (!entry->blSurpriseRemoval)
        return OS_STS_SUCCESS;
    if (entry->lSurpriseCountdown <= 0)
        return OS_STS_FAIL;
    entry->blSurpriseRemoval = false;
    --entry->lSurpriseCountdown;
    *removed = true;
    return OS_STS_SUCCESS;
}
