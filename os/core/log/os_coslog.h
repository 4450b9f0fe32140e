#pragma once
// The process log: one text file that every function of the system writes to through g_poslog.
// Write through the macros of os_habits.h; they test the log and the debug mask.

#include <atomic>
#include <cstddef>

#include "os/core/os_def.h"

class COsLogImpl;

// What SetHopeless takes and GetHopeless answers, 0 while lines are written. Any other value silences only the calling
// thread.
constexpr int kLogOn = 11;        // only to set: logs again
constexpr int kLogNotSetUp = 88;  // the whole process, until the first Setup
constexpr int kLogOff = 99;       // the whole process, for good

// Every thread may log at any moment, whatever locks it holds.
class COsLog {
public:
    // The services start publishes the object as g_poslog. Nothing is written before Setup.
    COsLog(const char* a_szUniqueName, const char* a_szLogPath, int a_iMask, const char* a_szFilter);
    ~COsLog();
    COsLog(const COsLog&) = delete;
    COsLog& operator=(const COsLog&) = delete;

    // A null path keeps the current one; a null state pointer too.
    EOSSTS Setup(const char* a_szLogPath, int a_iMask, const char* a_szFilter, unsigned char* a_pucDsState);

    // Never fails to its caller, and leaves errno as it was.
    void Message(const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, const char* a_szFormat, ...)
        __attribute__((format(printf, 5, 6)));
    void Flush();

    void GetFilename(char* a_szFilename, size_t a_sizetFilename);
    EOSSTS GetLogFile(char* a_szFilename, size_t a_sizetFilename);

    // The debug mask. Detail lines are wanted when it is not 0.
    int GetDebugLevel() const { return m_iDebugLevel.load(std::memory_order_relaxed); }
    void SetDebugLevel(int a_iMask) { m_iDebugLevel.store(a_iMask, std::memory_order_relaxed); }

    bool GetDebugFind();
    bool GetIsDump();
    bool GetIsMdns();
    bool GetIsNetXfer();
    bool GetIsPreserve();
    bool IsFlushing();
    void SetNetXfer(bool a_blNetXfer);
    void SetConsole(bool a_blConsole);

    // The state that the driver publishes; 9 until then. It stands in each line's S field.
    int GetDsState();
    void SetDsState(int a_iDsState);
    bool GetIsTWAIN();

    void EnableAssert(int a_iEnableAssert);
    static void Assert(int a_iCondition);

    static int GetHopeless();
    static int SetHopeless(int a_iHopeless);  // the previous one

    // Gives back the message slots of threads that have ended.
    void CleanMessageSlots(bool a_blLock);

    // How much of a long text a line should show.
    int DisplayLength();
    int GetStackUsage();
    void LogMemoryUsage();

    // Removes run folders ("log.*") below root that nobody uses and that are older than the hours (0: any age).
    static void DeleteLogFolders(const char* a_szRoot, int a_iHours);
    // Moves per-user data from the roaming to the local brand folder; all of it without a model folder's name.
    static void CopyRoamingToLocal(const char* a_szModelFolder, bool a_blOverwrite, bool a_blRemoveRoaming);

private:
    std::atomic<int> m_iDebugLevel{0};  // here, so that a caller's test costs one load
    COsLogImpl* m_poslogimpl;
};

// Bounded string functions that never log: they report on standard error.
void LogSStrCat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);
int LogSStrCatf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...) __attribute__((format(printf, 3, 4)));
int LogSStrPrintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...) __attribute__((format(printf, 3, 4)));
