#define OS_UNIT "dp_creportinterfaceopen"
// Which models, flatbeds and flags the module can simulate, for the settings program to list.

#include <strings.h>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_simulate.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

template <size_t Size>
EOSSTS SimulateCopy(char (&field)[Size], const OsXmlCallback* element)
{
    COsString::SStrCpy(field, Size, element->szContent);
    return OS_STS_SUCCESS;
}

// Where the next entry of a full list would go.
EOSSTS SimulateRefuse(const OsXmlCallback* element)
{
    OsLogError("too many simulations, dropping <%s>...<%s>", element->szTag, element->szContent);
    return OS_STS_SUCCESS;
}

bool SimulateIsFlatbed(const DbSimulate& simulate, const char* model)
{
    for (const auto& flatbed : simulate.flatbed) {
        if (!flatbed[0])
            break;
        if (strcasecmp(flatbed, model) == 0)
            return true;
    }
    return strcasecmp(simulate.flatbedintegrated, model) == 0;
}

}  // namespace

EOSSTS CReportInterfaceOpen::EnterReportinterfaceopen(OsXmlCallback* element)
{
    CDatabase* const database = DpDatabase(element);
    *this = {};
    m_simulate = database ? database->GetSimulate(true) : nullptr;
    return OS_STS_SUCCESS;
}

EOSSTS CReportInterfaceOpen::EnterReportinterfaceopenSimulateSimulation(OsXmlCallback* element)
{
    return m_simulate ? SimulateCopy(m_simulate->simulation, element) : OS_STS_SUCCESS;
}

// A flatbed is listed among the models too; it isn't one that can be chosen.
EOSSTS CReportInterfaceOpen::EnterReportinterfaceopenSimulateSimmodel(OsXmlCallback* element)
{
    if (!m_simulate || SimulateIsFlatbed(*m_simulate, element->szContent))
        return OS_STS_SUCCESS;
    return m_models < std::size(m_simulate->model) ? SimulateCopy(m_simulate->model[m_models++], element)
                                                   : SimulateRefuse(element);
}

EOSSTS CReportInterfaceOpen::EnterReportinterfaceopenSimulateSimflatbed(OsXmlCallback* element)
{
    if (!m_simulate)
        return OS_STS_SUCCESS;
    return m_flatbeds < std::size(m_simulate->flatbed) ? SimulateCopy(m_simulate->flatbed[m_flatbeds++], element)
                                                       : SimulateRefuse(element);
}

EOSSTS CReportInterfaceOpen::EnterReportinterfaceopenSimulateSimflatbedIntegrated(OsXmlCallback* element)
{
    return m_simulate ? SimulateCopy(m_simulate->flatbedintegrated, element) : OS_STS_SUCCESS;
}

EOSSTS CReportInterfaceOpen::EnterReportinterfaceopenSimulateSimflagId(OsXmlCallback* element)
{
    if (!m_simulate)
        return OS_STS_SUCCESS;
    return m_flags < std::size(m_simulate->flag) ? SimulateCopy(m_simulate->flag[m_flags].id, element)
                                                 : SimulateRefuse(element);
}

EOSSTS CReportInterfaceOpen::EnterReportinterfaceopenSimulateSimflagValue(OsXmlCallback* element)
{
    return m_simulate && m_flags < std::size(m_simulate->flag) ? SimulateCopy(m_simulate->flag[m_flags].value, element)
                                                               : OS_STS_SUCCESS;
}

EOSSTS CReportInterfaceOpen::EnterReportinterfaceopenSimulateSimflagText(OsXmlCallback* element)
{
    return m_simulate && m_flags < std::size(m_simulate->flag) ? SimulateCopy(m_simulate->flag[m_flags].text, element)
                                                               : OS_STS_SUCCESS;
}

EOSSTS CReportInterfaceOpen::ExitReportinterfaceopenSimulateSimflag(OsXmlCallback*)
{
    ++m_flags;
    return OS_STS_SUCCESS;
}
