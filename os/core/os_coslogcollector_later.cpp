#define OS_UNIT "os_coslogcollector"

// The collector is still to come: a log works without one.

#include "os/core/os_coslogcollector.h"

COsLogCollector::COsLogCollector(ELOGCOLLECTORMODE, const char*, const char*, const char*)
    : m_poslogcollectorimpl(nullptr)
{
}

COsLogCollector::~COsLogCollector() = default;

EOSSTS COsLogCollector::Start(const char*, bool)
{
    return OS_STS_FAIL;
}

void COsLogCollector::Stop(char* a_szLogFolder, size_t a_sizetLogFolder)
{
    if (a_szLogFolder && a_sizetLogFolder)
        a_szLogFolder[0] = '\0';
}

bool COsLogCollector::IsExiting()
{
    return false;
}

bool COsLogCollector::SpawnLogCollector()
{
    return true;
}

bool COsLogCollector::SpawnLogCollectorDataGet(char*, size_t, long long*)
{
    return false;
}

void COsLogCollector::Flush(const char*) {}
