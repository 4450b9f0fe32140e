#pragma once
// Spin-lock words, and COsSync: an event or a mutex that is private to the process, named for all processes, or a
// member of a group whose creator can wait for any member at once.

#include <sched.h>

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

enum EOSSYNCTYPE : int32_t {
    OS_SYNCTYPE_UNDEFINED = 0,
    OS_SYNCTYPE_EVENT = 1,
    OS_SYNCTYPE_MUTEX = 2,
    OS_SYNCTYPE_LAST = 3,
};

// A lock word belongs to the structure that it protects: 0 free, 1 held. It is not re-entrant.
using OsSpinWord = volatile void*;

class COsSyncImpl;

// While one thread waits, others may signal the object or close it.
class COsSync {
public:
    static constexpr unsigned int kForever = 0xFFFFFFFF;  // 365 days

    COsSync();
    ~COsSync();
    COsSync(const COsSync&) = delete;
    COsSync& operator=(const COsSync&) = delete;

    // ---- Spin locks; prefer OsSpinGuard ----

    static void SpinLock(OsSpinWord* a_ppvWord)
    {
        while (SpinLockNoWait(a_ppvWord) != OS_STS_SUCCESS)
            sched_yield();
    }
    static EOSSTS SpinLockNoWait(OsSpinWord* a_ppvWord)
    {
        OsSpinWord free = nullptr;
        return __atomic_compare_exchange_n(a_ppvWord, &free, reinterpret_cast<OsSpinWord>(1), false, __ATOMIC_SEQ_CST,
                                           __ATOMIC_RELAXED)
                   ? OS_STS_SUCCESS
                   : OS_STS_BUSY;
    }
    static void SpinUnlock(OsSpinWord* a_ppvWord)
    {
        __atomic_store_n(a_ppvWord, static_cast<OsSpinWord>(nullptr), __ATOMIC_RELEASE);
    }

    // ---- Events ----

    // Unnamed without a name, a group member with name and group. fresh: delete an existing file of the name first.
    EOSSTS EventCreate(const char* a_szName, const char* a_szGroup, bool a_blFresh, bool a_blReportMissing);
    // OS_STS_FILE_ALREADYEXISTS when the name's file exists, whoever owns it.
    EOSSTS EventCreateExclusive(const char* a_szName);
    // Removes the files of this user's events with such names in which no living process is registered.
    static void EventRemoveAbandoned(const char* a_szPrefix);
    EOSSTS EventOpen(const char* a_szName, bool a_blReportMissing);
    // Takes the signal. OS_STS_TIMEOUT, or OS_STS_PROCESSEXITED when the watched process has ended. The name, if wanted,
    // is that of the event that fired. A creator in a group takes the signal of any member, also one that it made itself
    // for others: leave such an event out of the group.
    EOSSTS EventWait(unsigned int a_uMs, char* a_szName = nullptr, size_t a_sizetName = 0);
    EOSSTS EventSet();
    int EventReset();
    // Waits also end when this process ends; 0 watches none.
    EOSSTS EventIncludeProcessId(unsigned long a_ulPid, long a_lUnused = 0);
    void EventClose();
    void* EventGetNativeHandle();  // null on this platform

    EOSSTS SimpleEventOpen(const char* a_szName, bool a_blCreate);
    EOSSTS SimpleEventWait(unsigned int a_uMs);
    EOSSTS SimpleEventSet();
    int SimpleEventReset();
    void SimpleEventClose();

    // ---- Mutexes; they always have a name. Prefer OsSyncMutexGuard ----

    EOSSTS MutexCreate(const char* a_szName, const char* a_szGroup, bool a_blFresh);
    EOSSTS MutexOpen(const char* a_szName, bool a_blReportMissing);
    // Claims of one object don't nest: the first release frees the mutex.
    EOSSTS MutexClaim(unsigned int a_uMs, char* a_szName = nullptr, size_t a_sizetName = 0);
    void MutexRelease(const char* a_szName);
    EOSSTS MutexIncludeProcessId(unsigned long a_ulPid, long a_lUnused = 0);
    void MutexClose();

    // ---- Questions ----

    EOSSYNCTYPE GetType();
    EOSSTS GetName(char* a_szName, size_t a_sizetName);
    EOSSTS GetGroup(char* a_szGroup, size_t a_sizetGroup);

    static void Dump();                    // layout of the shared record, into the log folder
    void DumpShare(const char* a_szText);  // this object's live record

private:
    COsSyncImpl* m_possyncimpl;
};
