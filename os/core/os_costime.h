#pragma once
// Time: records in UTC ("system") or local time, conversions, deadlines, and a periodic timer on a thread of its own.

#include <cstddef>
#include <cstdint>
#include <ctime>

#include "os/core/os_def.h"

// Whether it holds UTC or local time, only the operation that filled it knows.
struct OsTimeRecord {
    uint16_t year;       // 2025, not 125
    uint16_t month;      // 1 to 12
    uint16_t dayofweek;  // Sunday is 0
    uint16_t day;
    uint16_t hour;
    uint16_t minute;
    uint16_t second;
    uint16_t millisecond;
};
static_assert(sizeof(OsTimeRecord) == 16);

// Nanoseconds of the real-time clock.
long long OsTimeGetPerformanceTick();
long long OsTimeGetPerformanceResolution();
double OsTimeGetPerformanceDiff(long long a_llTick);  // seconds since an earlier tick

// OS_STS_SUCCESS keeps the timer going, anything else ends it.
using OsTimerCallback = EOSSTS (*)(void* a_pvArg);

class COsTimeImpl;

class COsTime {
public:
    COsTime();
    ~COsTime();  // stops a running timer and waits for it
    COsTime(const COsTime&) = delete;
    COsTime& operator=(const COsTime&) = delete;

    // Now. The out-word, when given, is set to 0.
    static EOSSTS GetSystemTime(OsTimeRecord* a_ptimerecord, unsigned long* a_pul = nullptr);
    // The local time of the given seconds (milliseconds 0); of now when they are 0.
    static EOSSTS GetLocalTime(OsTimeRecord* a_ptimerecord, time_t a_timet = 0, unsigned long* a_pul = nullptr);
    static time_t GetTimeStamp();

    static EOSSTS ConvertTimetToSystem(time_t a_timet, OsTimeRecord* a_ptimerecord);
    static EOSSTS ConvertSystemToTimet(const OsTimeRecord* a_ptimerecord, time_t* a_ptimet);
    // Destination first. They set milliseconds to 0 and leave the day of the week alone.
    static EOSSTS ConvertSystemToLocal(OsTimeRecord* a_ptimerecordLocal, const OsTimeRecord* a_ptimerecordSystem);
    static EOSSTS ConvertLocalToSystem(OsTimeRecord* a_ptimerecordSystem, const OsTimeRecord* a_ptimerecordLocal);

    // a minus b in milliseconds; only whole seconds when the dates differ.
    static long long GetDifference(const OsTimeRecord* a_ptimerecordA, const OsTimeRecord* a_ptimerecordB);

    // The absolute time that lies the milliseconds after the base (null: after now); -1 means a year, for ever.
    static void CalculateTimeSpec(timespec* a_ptimespec, int a_iMilliseconds, const timespec* a_ptimespecBase = nullptr);

    // 17 digits YYYYMMDDhhmmssmmm; the buffer needs 19 bytes. With a number: at least 20 digits and 22 bytes.
    static EOSSTS GetStringTime(const OsTimeRecord* a_ptimerecord, char* a_szTime, int a_iTimeSize);
    static EOSSTS GetStringTimeEx(const OsTimeRecord* a_ptimerecord, int a_iNumber, char* a_szTime, int a_iTimeSize);
    // "YYYY/MM/DD hh:mm:ss", or with ".mmm" behind it.
    static EOSSTS GetTimeFromLexiconString(const char* a_szTime, OsTimeRecord* a_ptimerecord);

    // The current UTC time shifted by the seconds at the end of the text (" +12.345s"), which is cut at the point.
    static EOSSTS ParseNetworkTime(char* a_szText, OsTimeRecord* a_ptimerecord);
    static EOSSTS GetNetworkTime(OsTimeRecord* a_ptimerecord, const char* a_szServer);  // not supported: fails

    static void Sleep(int a_iMilliseconds, const char* a_szFile, int a_iLine);  // 0 only yields

    // Calls back, on a thread of its own, one interval after the start, and again one interval after each call ended.
    // An object can be started again once its timer has ended.
    EOSSTS TimerStart(int a_iIntervalMs, OsTimerCallback a_callback, void* a_pvArg);
    EOSSTS TimerStop();  // doesn't wait
    int TimerStatus();   // 2 while the timer's thread lives, else 1
    OsTimerCallback TimerGetCallBack();
    void* TimerGetArg();

private:
    COsTimeImpl* m_postimeimpl;
};
