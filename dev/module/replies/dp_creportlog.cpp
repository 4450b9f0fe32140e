#define OS_UNIT "dp_creportlog"

#include <algorithm>
#include <cstring>

#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

EOSSTS CReportLog::EnterReportlog(OsXmlCallback* element)
{
    m_datafile = -1;
    m_position = 0;
    if (DeviceLog* const log = DpLog(element)) {
        if (log->namescapacity)
            memset(log->names, 0, log->namescapacity);
        std::fill(std::begin(log->nameoffsets), std::end(log->nameoffsets), -1);
    }
    return OS_STS_SUCCESS;
}

EOSSTS CReportLog::EnterReportlogLogtype(OsXmlCallback* element)
{
    if (DeviceLog* const log = DpLog(element))
        COsString::SStrCpy(log->logtype, sizeof log->logtype, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CReportLog::EnterReportlogFilename(OsXmlCallback* element)
{
    if (DeviceLog* const log = DpLog(element)) {
        COsString::SStrCpy(log->filename, sizeof log->filename, element->szContent);
        log->datasize = 0;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CReportLog::ExitReportlogDatafile(OsXmlCallback*)
{
    ++m_datafile;
    return OS_STS_SUCCESS;
}

// The first data file is the log's file; the names of the others are kept one behind the other.
EOSSTS CReportLog::EnterReportlogDatafileFilename(OsXmlCallback* element)
{
    DeviceLog* const log = DpLog(element);
    if (!log)
        return OS_STS_SUCCESS;
    if (m_datafile < 0) {
        COsString::SStrCpy(log->filename, sizeof log->filename, element->szContent);
        return OS_STS_SUCCESS;
    }
    if (log->namescapacity < kDeviceLogNameBuffer) {
        OsFree(log->names);
        log->namescapacity = 0;
        log->names = static_cast<char*>(OsAlloc(kDeviceLogNameBuffer));
        if (!log->names) {
            OsLogSerious("OsMemAlloc failed ...");
            return OS_STS_FAIL;
        }
        log->namescapacity = kDeviceLogNameBuffer;
    }
    if (m_datafile >= kDeviceLogNames) {
        OsLogSerious("Array overflow for the enumeration %d...", static_cast<int>(m_datafile));
        return OS_STS_FAIL;
    }
    const int64_t size = strlen(element->szContent) + 1;
    if (m_position + size >= kDeviceLogNameBuffer) {
        OsLogSerious("File name Array overflow for the enumeration %d...", static_cast<int>(m_datafile));
        return OS_STS_FAIL;
    }
    memcpy(log->names + m_position, element->szContent, size);
    log->nameoffsets[m_datafile] = static_cast<int32_t>(m_position);
    m_position += size;
    return OS_STS_SUCCESS;
}

EOSSTS CReportLog::EnterReportlogDatafileDatasize(OsXmlCallback* element)
{
    if (DeviceLog* const log = DpLog(element))
        log->datasize = DpInteger(element);
    return OS_STS_SUCCESS;
}

EOSSTS CReportDebugLog::EnterReportdebuglogLogfilename(OsXmlCallback* element)
{
    if (DeviceLog* const log = DpLog(element))
        COsString::SStrCpy(log->filename, sizeof log->filename, element->szContent);
    return OS_STS_SUCCESS;
}
