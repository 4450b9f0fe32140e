#define OS_UNIT "dev_cdevziriv"

#include "dev/processing/dev_creportimage.h"

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "os/core/os_habits.h"

namespace {

constexpr char kReportImageTemplate[] =
    "<task enter='this.EnterTask' exit='this.ExitTask'>"
    "<reportstatus enter='this.EnterTaskReportstatus' exit='this.ExitTaskReportstatus'>"
    "<status enter='this.EnterTaskReportstatusStatus'/>"
    "<statusinfo enter='this.EnterTaskReportstatusStatusinfo'/>"
    "</reportstatus>"
    "<reportmessage enter='this.EnterTaskReportmessage'/>"
    "<reportsetupend enter='this.EnterTaskReportsetupend'/>"
    "<reportinquiry enter='this.EnterTaskReportinquiry'/>"
    "</task>";

struct ReportImageWord {
    const char* word;
    EDEVSTS status;
    EOSSTS result;  // other than 0 ends the reading
};
constexpr ReportImageWord kReportImageWords[] = {
    {"success", DEV_STS_SUCCESS, OS_STS_SUCCESS},
    {"endofoutput", DEV_STS_ENDOFJOB, OS_STS_ENDOFLIST},
    {"nomemory", DEV_STS_LOWMEMORY, OS_STS_LOWMEMORY},
    {"ecdocustomlearnfail", DEV_STS_ECDOCUSTOMLEARNFAIL, OS_STS_ECDOCUSTOMLEARNFAIL},
    {"endofmessages", DEV_STS_ENDOFMESSAGES, OS_STS_SUCCESS},
};

const ReportImageWord* ReportImageFindWord(const char* word)
{
    for (const ReportImageWord& known : kReportImageWords)
        if (strcmp(known.word, word) == 0)
            return &known;
    return nullptr;
}

}  // namespace

CReportImage::CReportImage(CDatabase* database) : m_database(database), m_dispatch(OsNew<COsXml>())
{
    if (!m_dispatch || m_dispatch->DispatchAddObject("this", "CReportImage", this) != OS_STS_SUCCESS) {
        OsLogSerious("DispatchAddObject failed...");
        return;
    }
    if (m_dispatch->DispatchLoad(kReportImageTemplate) != OS_STS_SUCCESS)
        OsLogSerious("DispatchLoad failed...<%s>", kReportImageTemplate);
}

CReportImage::~CReportImage()
{
    OsDelete(m_dispatch);
}

int CReportImage::Process(const char* reply, EDBID_FIRMWARE firmware, CDatabase* user, bool scanning)
{
    m_status = DEV_STS_SUCCESS;
    if (!reply) {
        OsLogError("Xml task is empty");
        return OS_STS_FAIL;
    }
    if (!m_dispatch)
        return OS_STS_FAIL;
    m_firmware = firmware;
    m_scanning = scanning;
    const EOSSTS result = m_dispatch->DocumentLoadAndDispatch(reply, user);
    if (result != OS_STS_SUCCESS && result != OS_STS_ENDOFLIST)
        OsLogError("DispatchLoadAndDispatch failed...%d", result);
    return result;
}

EDEVSTS CReportImage::ProcessStatus(const char* reply)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CReportImage::ProcessStatus()");
    char word[64] = "";
    if (reply)
        COsXml::GetContent(reply, "<status>", "</status>", word, sizeof word, false);
    const ReportImageWord* const known = ReportImageFindWord(word);
    if (!known)
        OsLogError("unrecognized ziriv status...<%s>", word);
    m_status = known ? known->status : DEV_STS_FAIL;
    return m_status;
}

EOSSTS CReportImage::EnterTask(OsXmlCallback*)
{
    return OS_STS_SUCCESS;
}
EOSSTS CReportImage::EnterTaskReportstatus(OsXmlCallback*)
{
    return OS_STS_SUCCESS;
}

EOSSTS CReportImage::EnterTaskReportstatusStatus(OsXmlCallback* element)
{
    const ReportImageWord* const known = ReportImageFindWord(element->szContent);
    if (!known) {
        OsLogError("EnterTaskReportstatusStatus failed...%s", element->szContent);
        m_status = DEV_STS_FAIL;
        return OS_STS_SUCCESS;  // the end of the status ends the reading, so that its statusinfo is kept
    }
    m_status = known->status;
    return known->result;
}

EOSSTS CReportImage::ExitTaskReportstatus(OsXmlCallback*)
{
    return m_status == DEV_STS_FAIL ? OS_STS_FAIL : OS_STS_SUCCESS;
}

EOSSTS CReportImage::EnterTaskReportstatusStatusinfo(OsXmlCallback* element)
{
    DevZirivKeepStatusinfo(m_database, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CReportImage::EnterTaskReportmessage(OsXmlCallback* element)
{
    auto* const database = static_cast<CDatabase*>(element->pvArg);
    if (!database || database->SetData(element->szContent, true) == DB_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogError("Fail to set the <reportmessage>");
    return OS_STS_FAIL;
}

EOSSTS CReportImage::EnterTaskReportsetupend(OsXmlCallback* element)
{
    auto* const database = static_cast<CDatabase*>(element->pvArg);
    if (!database || database->SetData(element->szContent, true) == DB_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogError("Fail to set the <reportsetupend>");
    return OS_STS_FAIL;
}

EOSSTS CReportImage::EnterTaskReportinquiry(OsXmlCallback* element)
{
    m_database->ConfigLoadReportInquiry(element->szContent, 0, true, true, m_firmware);
    return OS_STS_SUCCESS;
}

EOSSTS CReportImage::ExitTask(OsXmlCallback*)
{
    constexpr int kBaseWindow = 0;
    constexpr int kFixedCropping = DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
    if (!m_scanning && m_database->GetCurrentLongFromId(DB_ID_CROPPINGMODE) != kFixedCropping)
        m_database->SetCurrentLongFromId(DB_ID_WINDOW, kBaseWindow, false);
    return OS_STS_SUCCESS;
}

void DevZirivKeepStatusinfo(CDatabase* database, const char* text)
{
    if (!database->ConfigExists("zirivstatusinfo", DB_CONFIGTARGET_MODEL))
        database->ConfigSetString("zirivstatusinfo", text, DB_CONFIGTARGET_MODEL);
}
