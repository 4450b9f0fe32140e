#define OS_UNIT "dev_cdevziriv"

#include "dev/processing/dev_cpassthroughquarn.h"

#include <cstdlib>
#include <cstring>
#include <iterator>

#include "dev/processing/dev_creportimage.h"
#include "os/core/os_habits.h"

static constexpr char kPassthroughQuarnTemplate[] =
    "<task enter='this.EnterTask' exit='this.ExitTask'>"
    "<reportstatus enter='this.EnterTaskReportstatus' exit='this.ExitTaskReportstatus'>"
    "<status enter='this.EnterTaskReportstatusStatus'/>"
    "<statusinfo enter='this.EnterTaskReportstatusStatusinfo'/>"
    "</reportstatus>"
    "<reportfreememory enter='this.EnterTaskReportfreememory' exit='this.ExitTaskReportfreememory'>"
    "<freememory enter='this.EnterTaskReportfreememoryFreememory'/>"
    "</reportfreememory>"
    "</task>";

CPassthroughQuarn::CPassthroughQuarn(CDatabase* database) : m_dispatch(OsNew<COsXml>()), m_database(database)
{
    if (!m_dispatch || m_dispatch->DispatchAddObject("this", "CPassthroughQuarn", this) != OS_STS_SUCCESS) {
        OsLogSerious("DispatchAddObject failed...");
        return;
    }
    if (m_dispatch->DispatchLoad(kPassthroughQuarnTemplate) != OS_STS_SUCCESS)
        OsLogError("DispatchLoad failed...<%s>", kPassthroughQuarnTemplate);
}

CPassthroughQuarn::~CPassthroughQuarn()
{
    OsDelete(m_dispatch);
}

int CPassthroughQuarn::Process(const char* reply, OsMemList* list)
{
    m_failed = false;
    const EOSSTS result = reply && m_dispatch ? m_dispatch->DocumentLoadAndDispatch(reply, list) : OS_STS_FAIL;
    if (result != OS_STS_SUCCESS)
        OsLogError("DispatchLoadAndDispatch failed...");
    return result;
}

EOSSTS CPassthroughQuarn::EnterTask(OsXmlCallback* element)
{
    static_cast<OsMemList*>(element->pvArg)->count = 0;
    return OS_STS_SUCCESS;
}

EOSSTS CPassthroughQuarn::ExitTask(OsXmlCallback*)
{
    return OS_STS_SUCCESS;
}

EOSSTS CPassthroughQuarn::EnterTaskReportstatus(OsXmlCallback*)
{
    m_failed = false;
    return OS_STS_SUCCESS;
}

EOSSTS CPassthroughQuarn::EnterTaskReportstatusStatus(OsXmlCallback* element)
{
    m_failed = strcmp(element->szContent, "success") != 0;
    return OS_STS_SUCCESS;
}

EOSSTS CPassthroughQuarn::EnterTaskReportstatusStatusinfo(OsXmlCallback* element)
{
    DevZirivKeepStatusinfo(m_database, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CPassthroughQuarn::ExitTaskReportstatus(OsXmlCallback*)
{
    return m_failed ? OS_STS_FAIL : OS_STS_SUCCESS;
}

EOSSTS CPassthroughQuarn::EnterTaskReportfreememory(OsXmlCallback*)
{
    return OS_STS_SUCCESS;
}
EOSSTS CPassthroughQuarn::ExitTaskReportfreememory(OsXmlCallback*)
{
    return OS_STS_SUCCESS;
}

EOSSTS CPassthroughQuarn::EnterTaskReportfreememoryFreememory(OsXmlCallback* element)
{
    auto* const list = static_cast<OsMemList*>(element->pvArg);
    if (list->count < static_cast<int32_t>(std::size(list->size)))
        list->size[list->count++] = strtoull(element->szContent, nullptr, 10);
    return OS_STS_SUCCESS;
}
