#pragma once
// What must be undone on every way out, also when the thread is cancelled.

#include <locale.h>
#include <pthread.h>
#include <unistd.h>

#include <utility>

#include "os/core/threads/os_cossync.h"

// Holds a spin-lock word. No file or directory work below it, nor anything that may wait for long.
class OsSpinGuard {
public:
    explicit OsSpinGuard(OsSpinWord& word) : m_word(&word) { COsSync::SpinLock(m_word); }
    // With wanted false the caller holds the word already, and keeps it.
    OsSpinGuard(OsSpinWord& word, bool wanted) : m_word(wanted ? &word : nullptr)
    {
        if (m_word)
            COsSync::SpinLock(m_word);
    }
    ~OsSpinGuard() { Unlock(); }
    OsSpinGuard(const OsSpinGuard&) = delete;
    OsSpinGuard& operator=(const OsSpinGuard&) = delete;

    // Gives the word back before the end of the scope.
    void Unlock()
    {
        if (OsSpinWord* word = std::exchange(m_word, nullptr))
            COsSync::SpinUnlock(word);
    }

private:
    OsSpinWord* m_word;
};

// The calling thread can't be cancelled while this lives. Put it before work that would leave something half done, and
// into every destructor that calls a cancellation point (close, fclose, waitpid, ...).
class OsCancelOff {
public:
    OsCancelOff() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &m_former); }
    ~OsCancelOff() { pthread_setcancelstate(m_former, nullptr); }
    OsCancelOff(const OsCancelOff&) = delete;
    OsCancelOff& operator=(const OsCancelOff&) = delete;

private:
    int m_former = PTHREAD_CANCEL_ENABLE;
};

// The host program's locale isn't for files, settings and tasks: some have a comma in their numbers, and in Turkish an I is
// no capital i. While this lives the calling thread has the plain locale; the host's other threads keep theirs.
class OsPlainLocale {
public:
    OsPlainLocale() : m_former(uselocale(newlocale(LC_ALL_MASK, "C", nullptr))) {}  // this one is static: nothing to free
    ~OsPlainLocale() { uselocale(m_former); }
    OsPlainLocale(const OsPlainLocale&) = delete;
    OsPlainLocale& operator=(const OsPlainLocale&) = delete;

private:
    locale_t m_former;
};

// Owns a descriptor. Open it close-on-exec (O_CLOEXEC, SOCK_CLOEXEC, pipe2, ...).
class OsDescriptor {
public:
    OsDescriptor() = default;
    explicit OsDescriptor(int descriptor) : m_descriptor(descriptor) {}
    OsDescriptor(OsDescriptor&& other) noexcept : m_descriptor(other.Release()) {}
    OsDescriptor& operator=(OsDescriptor&& other) noexcept
    {
        if (this != &other)
            Reset(other.Release());
        return *this;
    }
    ~OsDescriptor() { Reset(); }

    int Get() const { return m_descriptor; }
    explicit operator bool() const { return m_descriptor >= 0; }
    int Release() { return std::exchange(m_descriptor, -1); }
    void Reset(int descriptor = -1)
    {
        const OsCancelOff whole;
        if (const int former = std::exchange(m_descriptor, descriptor); former >= 0)
            close(former);
    }

private:
    int m_descriptor = -1;
};

// Claims a named mutex and releases it:
//     OsSyncMutexGuard claim(m_ossync, "pnplist", 10000);
//     if (!claim)
//         return claim.Status();
class OsSyncMutexGuard {
public:
    OsSyncMutexGuard(COsSync& sync, const char* name, unsigned int ms)
        : m_sync(sync), m_name(name), m_status(sync.MutexClaim(ms))
    {
    }
    ~OsSyncMutexGuard()
    {
        if (m_status == OS_STS_SUCCESS)
            m_sync.MutexRelease(m_name);
    }
    OsSyncMutexGuard(const OsSyncMutexGuard&) = delete;
    OsSyncMutexGuard& operator=(const OsSyncMutexGuard&) = delete;

    explicit operator bool() const { return m_status == OS_STS_SUCCESS; }
    EOSSTS Status() const { return m_status; }

private:
    COsSync& m_sync;
    const char* m_name;
    EOSSTS m_status;
};
