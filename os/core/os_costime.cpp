#define OS_UNIT "os_costime"
// Clock readings, conversions and texts; the timer is in os_costime_timer.cpp.

#include "os/core/os_costime.h"

#include <sys/time.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr long long kTimeNanosecondsPerSecond = 1'000'000'000;
constexpr time_t kTimeForeverSeconds = 365 * 24 * 60 * 60;

void TimeFillDate(OsTimeRecord& record, const tm& parts)
{
    record.year = static_cast<uint16_t>(parts.tm_year + 1900);
    record.month = static_cast<uint16_t>(parts.tm_mon + 1);
    record.day = static_cast<uint16_t>(parts.tm_mday);
    record.hour = static_cast<uint16_t>(parts.tm_hour);
    record.minute = static_cast<uint16_t>(parts.tm_min);
    record.second = static_cast<uint16_t>(parts.tm_sec);
    record.millisecond = 0;
}

tm TimeParts(const OsTimeRecord& record)
{
    tm parts{};
    parts.tm_year = record.year > 1900 ? record.year - 1900 : record.year;
    parts.tm_mon = record.month - 1;
    parts.tm_mday = record.day;
    parts.tm_hour = record.hour;
    parts.tm_min = record.minute;
    parts.tm_sec = record.second;
    return parts;
}

int TimeOfDayMs(const OsTimeRecord& record)
{
    return record.hour * 3'600'000 + record.minute * 60'000 + record.second * 1'000 + record.millisecond;
}

}  // namespace

long long OsTimeGetPerformanceTick()
{
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return now.tv_sec * kTimeNanosecondsPerSecond + now.tv_nsec;
}

long long OsTimeGetPerformanceResolution()
{
    return kTimeNanosecondsPerSecond;
}

double OsTimeGetPerformanceDiff(long long a_llTick)
{
    return static_cast<double>(OsTimeGetPerformanceTick() - a_llTick) / kTimeNanosecondsPerSecond;
}

// ---- Now ----

EOSSTS COsTime::GetSystemTime(OsTimeRecord* a_ptimerecord, unsigned long* a_pul)
{
    if (a_pul)
        *a_pul = 0;
    if (!a_ptimerecord) {
        OsLogError("a_ptimerecord is NULL...");
        return OS_STS_BADARG;
    }
    timeval now{};
    gettimeofday(&now, nullptr);
    ConvertTimetToSystem(now.tv_sec, a_ptimerecord);
    a_ptimerecord->millisecond = static_cast<uint16_t>(now.tv_usec / 1000);
    return OS_STS_SUCCESS;
}

EOSSTS COsTime::GetLocalTime(OsTimeRecord* a_ptimerecord, time_t a_timet, unsigned long* a_pul)
{
    if (a_pul)
        *a_pul = 0;
    if (!a_ptimerecord) {
        OsLogError("a_ptimerecord is NULL...");
        return OS_STS_BADARG;
    }
    timeval moment{a_timet, 0};
    if (!a_timet)
        gettimeofday(&moment, nullptr);
    tm parts{};
    localtime_r(&moment.tv_sec, &parts);
    TimeFillDate(*a_ptimerecord, parts);
    a_ptimerecord->dayofweek = static_cast<uint16_t>(parts.tm_wday);
    a_ptimerecord->millisecond = static_cast<uint16_t>(moment.tv_usec / 1000);
    return OS_STS_SUCCESS;
}

time_t COsTime::GetTimeStamp()
{
    return time(nullptr);
}

// ---- Conversions ----

EOSSTS COsTime::ConvertTimetToSystem(time_t a_timet, OsTimeRecord* a_ptimerecord)
{
    tm parts{};
    if (!a_ptimerecord || !gmtime_r(&a_timet, &parts))
        return OS_STS_FAIL;
    TimeFillDate(*a_ptimerecord, parts);
    a_ptimerecord->dayofweek = static_cast<uint16_t>(parts.tm_wday);
    return OS_STS_SUCCESS;
}

EOSSTS COsTime::ConvertSystemToTimet(const OsTimeRecord* a_ptimerecord, time_t* a_ptimet)
{
    if (!a_ptimerecord || !a_ptimet) {
        OsLogError("a_ptimerecord or a_ptimet are NULL...");
        return OS_STS_BADARG;
    }
    tm parts = TimeParts(*a_ptimerecord);
    *a_ptimet = timegm(&parts);
    return *a_ptimet == -1 ? OS_STS_FAIL : OS_STS_SUCCESS;
}

EOSSTS COsTime::ConvertSystemToLocal(OsTimeRecord* a_ptimerecordLocal, const OsTimeRecord* a_ptimerecordSystem)
{
    time_t seconds = 0;
    if (const EOSSTS status = ConvertSystemToTimet(a_ptimerecordSystem, &seconds); status == OS_STS_BADARG)
        return status;
    tm parts{};
    if (!a_ptimerecordLocal || !localtime_r(&seconds, &parts))
        return OS_STS_FAIL;
    TimeFillDate(*a_ptimerecordLocal, parts);
    return OS_STS_SUCCESS;
}

EOSSTS COsTime::ConvertLocalToSystem(OsTimeRecord* a_ptimerecordSystem, const OsTimeRecord* a_ptimerecordLocal)
{
    if (!a_ptimerecordSystem || !a_ptimerecordLocal) {
        OsLogError("a_ptimerecord or a_ptimet are NULL...");
        return OS_STS_BADARG;
    }
    tm parts = TimeParts(*a_ptimerecordLocal);
    parts.tm_isdst = -1;
    const time_t seconds = mktime(&parts);
    if (!gmtime_r(&seconds, &parts))
        return OS_STS_FAIL;
    TimeFillDate(*a_ptimerecordSystem, parts);
    return OS_STS_SUCCESS;
}

long long COsTime::GetDifference(const OsTimeRecord* a_ptimerecordA, const OsTimeRecord* a_ptimerecordB)
{
    if (!a_ptimerecordA || !a_ptimerecordB) {
        OsLogSerious("argument is null...");
        return -1;
    }
    const OsTimeRecord& a = *a_ptimerecordA;
    const OsTimeRecord& b = *a_ptimerecordB;
    if (a.year == b.year && a.month == b.month && a.day == b.day)
        return TimeOfDayMs(a) - TimeOfDayMs(b);
    tm partsA = TimeParts(a);
    tm partsB = TimeParts(b);
    return (static_cast<long long>(timegm(&partsA)) - timegm(&partsB)) * 1000;
}

void COsTime::CalculateTimeSpec(timespec* a_ptimespec, int a_iMilliseconds, const timespec* a_ptimespecBase)
{
    timespec base{};
    if (a_ptimespecBase)
        base = *a_ptimespecBase;
    else
        clock_gettime(CLOCK_REALTIME, &base);

    if (a_iMilliseconds == -1) {
        *a_ptimespec = {base.tv_sec + kTimeForeverSeconds, 0};
        return;
    }
    a_ptimespec->tv_sec = base.tv_sec + a_iMilliseconds / 1000;
    a_ptimespec->tv_nsec = base.tv_nsec + a_iMilliseconds % 1000 * 1'000'000L;
    if (a_ptimespec->tv_nsec >= kTimeNanosecondsPerSecond) {
        ++a_ptimespec->tv_sec;
        a_ptimespec->tv_nsec -= kTimeNanosecondsPerSecond;
    } else if (a_ptimespec->tv_nsec < 0) {
        --a_ptimespec->tv_sec;
        a_ptimespec->tv_nsec += kTimeNanosecondsPerSecond;
    }
}

// ---- Texts ----

EOSSTS COsTime::GetStringTime(const OsTimeRecord* a_ptimerecord, char* a_szTime, int a_iTimeSize)
{
    if (!a_szTime) {
        OsLogSerious("a_szTime is null...");
        return OS_STS_FAIL;
    }
    if (a_iTimeSize <= 18) {
        OsLogSerious("a_lTimeSize must be at least 18...%d", a_iTimeSize);
        return OS_STS_FAIL;
    }
    if (!a_ptimerecord) {
        OsLogError("a_ptimerecord is NULL...");
        return OS_STS_FAIL;
    }
    memset(a_szTime, 0, static_cast<size_t>(a_iTimeSize));
    const int length =
        COsString::SStrPrintf(a_szTime, static_cast<size_t>(a_iTimeSize) - 1, "%.4d%.2d%.2d%.2d%.2d%.2d%.3d",
                              a_ptimerecord->year, a_ptimerecord->month, a_ptimerecord->day, a_ptimerecord->hour,
                              a_ptimerecord->minute, a_ptimerecord->second, a_ptimerecord->millisecond);
    return length < 0 ? OS_STS_FAIL : OS_STS_SUCCESS;
}

EOSSTS COsTime::GetStringTimeEx(const OsTimeRecord* a_ptimerecord, int a_iNumber, char* a_szTime, int a_iTimeSize)
{
    if (!a_szTime) {
        OsLogSerious("a_szTime is null...");
        return OS_STS_FAIL;
    }
    if (a_iTimeSize <= 21) {
        OsLogSerious("a_lTimeSize must be at least 21...%d", a_iTimeSize);
        return OS_STS_FAIL;
    }
    if (GetStringTime(a_ptimerecord, a_szTime, a_iTimeSize) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    return COsString::SStrCatf(a_szTime, static_cast<size_t>(a_iTimeSize), "%03d", a_iNumber) < 0 ? OS_STS_FAIL
                                                                                                  : OS_STS_SUCCESS;
}

EOSSTS COsTime::GetTimeFromLexiconString(const char* a_szTime, OsTimeRecord* a_ptimerecord)
{
    if (!a_szTime || !a_ptimerecord) {
        OsLogSerious("a_szTime or a_ptimerecord are null...");
        return OS_STS_FAIL;
    }
    const size_t length = strlen(a_szTime);
    if (length != 19 && length != 23) {
        OsLogError("a_lTimeSize not proper length...<%s> %ld", a_szTime, static_cast<long>(length));
        return OS_STS_FAIL;
    }
    // What must stand before each field, and the field.
    static constexpr struct {
        char separator;
        size_t at;
        size_t digits;
        uint16_t OsTimeRecord::* field;
    } kFields[] = {
        {0, 0, 4, &OsTimeRecord::year},           {'/', 5, 2, &OsTimeRecord::month},   {'/', 8, 2, &OsTimeRecord::day},
        {' ', 11, 2, &OsTimeRecord::hour},        {':', 14, 2, &OsTimeRecord::minute}, {':', 17, 2, &OsTimeRecord::second},
        {'.', 20, 3, &OsTimeRecord::millisecond},
    };
    *a_ptimerecord = OsTimeRecord{};
    for (const auto& field : kFields) {
        if (field.at >= length)
            break;
        if (field.separator && a_szTime[field.at - 1] != field.separator) {
            OsLogError("a_lTimeSize not format...<%s>", a_szTime);
            return OS_STS_FAIL;
        }
        const std::string digits(a_szTime + field.at, field.digits);
        a_ptimerecord->*field.field = static_cast<uint16_t>(atoi(digits.c_str()));
    }
    return OS_STS_SUCCESS;
}

// ---- Network time ----

EOSSTS COsTime::ParseNetworkTime(char* a_szText, OsTimeRecord* a_ptimerecord)
{
    if (!a_szText || !*a_szText || !a_ptimerecord)
        return OS_STS_BADARG;

    char* at = a_szText + strlen(a_szText);
    while (at > a_szText && strchr(" \t\r\n", at[-1]))
        --at;
    if (at == a_szText || at[-1] != 's')
        return OS_STS_FAIL;
    while (at > a_szText && *at != '.')
        --at;
    if (*at != '.')
        return OS_STS_FAIL;
    *at = 0;

    const char* const end = at;
    while (at > a_szText && at[-1] >= '0' && at[-1] <= '9')
        --at;
    if (at == end || at == a_szText || !strchr(" +-", at[-1]))
        return OS_STS_FAIL;

    OsTimeRecord now{};
    time_t seconds = 0;
    GetSystemTime(&now);
    ConvertSystemToTimet(&now, &seconds);
    time_t shifted = 0;
    if (__builtin_add_overflow(seconds, strtol(at - 1, nullptr, 10), &shifted))
        return OS_STS_FAIL;
    return ConvertTimetToSystem(shifted, a_ptimerecord);
}

EOSSTS COsTime::GetNetworkTime(OsTimeRecord* a_ptimerecord, const char*)
{
    if (!a_ptimerecord) {
        OsLogError("a_ptimerecord is NULL...");
        return OS_STS_BADARG;
    }
    *a_ptimerecord = OsTimeRecord{};
    return OS_STS_FAIL;
}

void COsTime::Sleep(int a_iMilliseconds, const char*, int)
{
    if (a_iMilliseconds < 0)
        return;
    timespec rest{a_iMilliseconds / 1000, a_iMilliseconds ? a_iMilliseconds % 1000 * 1'000'000L : 1000L};
    while (nanosleep(&rest, &rest) != 0 && errno == EINTR) {
    }
}
