#define OS_UNIT "os_cosfile"

// Monitors, the console editor and packages aren't built yet: nothing is watched, nothing is packed.

#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

EOSSTS COsFile::MonitorStart(const char*, const char*, OsFileMonitorCallback, void*, uint32_t)
{
    return OS_STS_FAIL;
}

EOSSTS COsFile::MonitorStart(const char*, const char*, const char*, OsFileMonitorCallback, void*, uint32_t)
{
    return OS_STS_FAIL;
}

void COsFile::MonitorStop() {}

void COsFile::EditLineCleanup() {}

void COsFile::CleanStatic() {}

void COsFile::Shutdown() {}
