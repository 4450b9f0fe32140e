#pragma once
// The few types that every unit of the suite shares, and the process-wide service objects.

#include <cstddef>
#include <cstdint>

// The result of nearly every operation. The names are also what the status-to-text function returns.
enum EOSSTS : int32_t {
    OS_STS_SUCCESS = 0,
    OS_STS_FAIL = 1,
    OS_STS_LOWMEMORY = 2,
    OS_STS_BADARG = 3,
    OS_STS_BUSY = 4,
    OS_STS_TIMEOUT = 5,
    OS_STS_ENDOFLIST = 6,
    OS_STS_OFFLINE = 7,
    OS_STS_CANCEL = 8,
    OS_STS_LOCKED = 9,
    OS_STS_UNLOCKED = 10,
    OS_STS_NOTCOMPLETE = 11,
    OS_STS_RETRY = 12,
    OS_STS_PROCESSEXITED = 13,
    OS_STS_NODATA = 14,
    OS_STS_ECDOCUSTOMLEARNFAIL = 15,
    OS_STS_NOTOWNER = 16,
    OS_STS_UPDATE = 17,
    OS_STS_BADXML = 18,
    OS_STS_CRITICALERROR = 19,
    OS_STS_FILE_NOTFOUND = 257,
    OS_STS_FILE_ACCESSDENIED = 258,
    OS_STS_FILE_CREATEFAILED = 259,
    OS_STS_FILE_INUSE = 260,
    OS_STS_FILE_ALREADYEXISTS = 261,
    OS_STS_CALLBACK_CONTINUE = 513,
    OS_STS_CALLBACK_STOP = 514,
};

// The level word of a log call. The log compares it as a whole, apart from the two bits at the end.
enum EOSLOGFLAG : int32_t {
    OS_LOG_ERROR = 1,  // flushed to disk
    OS_LOG_ENTRY = 2,
    OS_LOG_DEBUG = 4,  // written by callers only when the debug mask is set
    OS_LOG_DEVICEIO = 8,
    OS_LOG_NOTFOUND = 32,
    OS_LOG_SERIOUS = 64,  // flushed to disk
    OS_LOG_PROGRESS = 128,
    OS_LOG_MEMORY = 256,
    OS_LOG_MEMORYVIRTUAL = 0x1100,  // the tracked allocator takes whole pages for this level
    OS_LOG_FLUSH = 0x10,            // bit: force a flush to disk
    OS_LOG_CONSOLE = 0x400,         // bit: echo to standard output in console mode
};

class COsMem;
class COsString;
class COsLog;
class COsCfg;
class COsLocale;

// Created by OsServicesStart, deleted by OsServicesStop; null before and after, so every caller tests them.
extern COsMem* g_posmem;
extern COsString* g_posstring;
extern COsLog* g_poslog;
extern COsCfg* g_poscfg;
extern COsLocale* g_poslocale;
