#define OS_UNIT "dp_cdispatch"

#include "dev/module/replies/dp_cdispatch.h"

#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

namespace {

#include "dev/module/replies/dp_template.inc"

constexpr int kDpNodes = 2048;  // by how many nodes a reply's tables grow

}  // namespace

class CDispatchReports {
public:
    CTask task;
    CReportStatus status;
    CReportStatus outputstatus;
    CReportCalibrate calibrate;
    CReportCalibrateEnd calibrateend;
    CReportCartridgeDetected cartridgedetected;
    CReportCommands commands;
    CReportConfig config;
    CReportDebugLog debuglog;
    CReportDiagnostic diagnostic;
    CReportEnum enumeration;
    CReportInquiry inquiry;
    CReportInterfaceOpen interfaceopen;
    CReportLampStatus lampstatus;
    CReportLog log;
    CReportMessage message;
    CReportMeter meter;
    CReportOcpButton ocpbutton;
    CReportRange range;
    CReportResource resource;
    CReportScanEnd scanend;
    CReportSerialNumber serialnumber;
    CReportSetupEnd setupend;
    CReportSimulationFlatbed simulationflatbed;
    CReportString string;
    CReportVersion version;
    CReportVersionUser versionuser;
    CSetContext setcontext;
};

namespace {

struct DpObject {
    const char* name;
    const char* classname;
    void* object;
};

template <size_t Count>
EOSSTS DpBind(COsXml* reader, const DpObject (&objects)[Count], const char* text, size_t length)
{
    for (const DpObject& object : objects) {
        const EOSSTS status = reader->DispatchAddObject(object.name, object.classname, object.object);
        if (status != OS_STS_SUCCESS) {
            OsLogError("DispatchAddObject failed...<%d>", status);
            return status;
        }
    }
    const EOSSTS status = reader->DispatchLoad(text, static_cast<int>(length));
    if (status != OS_STS_SUCCESS)
        OsLogError("DispatchLoad failed...<%d>", status);
    return status;
}

}  // namespace

CDispatch::CDispatch() : m_full(OsNew<COsXml>()), m_output(OsNew<COsXml>()), m_reports(OsNew<CDispatchReports>()) {}

CDispatch::~CDispatch()
{
    OsDelete(m_full);
    OsDelete(m_output);
    OsDelete(m_reports);
}

EOSSTS CDispatch::SetupDispatchTemplate()
{
    if (!m_full || !m_reports)
        return OS_STS_LOWMEMORY;
    // An element's handler goes to the first object whose name begins with the one that the template gives: a name that
    // begins another one stands before it.
    const DpObject objects[] = {
        {"task", "CTask", &m_reports->task},
        {"reportstatus", "CReportStatus", &m_reports->status},
        {"reportcalibrate", "CReportCalibrate", &m_reports->calibrate},
        {"reportcalibrateend", "CReportCalibrateEnd", &m_reports->calibrateend},
        {"reportcartridgedetected", "CReportCartridgeDetected", &m_reports->cartridgedetected},
        {"reportcommands", "CReportCommands", &m_reports->commands},
        {"reportconfig", "CReportConfig", &m_reports->config},
        {"reportdebuglog", "CReportDebugLog", &m_reports->debuglog},
        {"reportocpbutton", "CReportOcpButton", &m_reports->ocpbutton},
        {"reportdiagnostic", "CReportDiagnostic", &m_reports->diagnostic},
        {"reportenum", "CReportEnum", &m_reports->enumeration},
        {"reportinquiry", "CReportInquiry", &m_reports->inquiry},
        {"reportinterfaceopen", "CReportInterfaceOpen", &m_reports->interfaceopen},
        {"reportlampstatus", "CReportLampStatus", &m_reports->lampstatus},
        {"reportlog", "CReportLog", &m_reports->log},
        {"reportmessage", "CReportMessage", &m_reports->message},
        {"reportmeter", "CReportMeter", &m_reports->meter},
        {"reportrange", "CReportRange", &m_reports->range},
        {"reportscanend", "CReportScanEnd", &m_reports->scanend},
        {"reportserialnumber", "CReportSerialNumber", &m_reports->serialnumber},
        {"reportsimulationflatbed", "CReportSimulationFlatbed", &m_reports->simulationflatbed},
        {"reportstring", "CReportString", &m_reports->string},
        {"reportversion", "CReportVersion", &m_reports->version},
        {"reportversionuser", "CReportVersionUser", &m_reports->versionuser},
        {"setcontext", "CSetContext", &m_reports->setcontext},
        {"reportresource", "CReportResource", &m_reports->resource},
        {"reportsetupend", "CReportSetupEnd", &m_reports->setupend},
    };
    return DpBind(m_full, objects, kDpFullTemplate, sizeof kDpFullTemplate - 1);
}

EOSSTS CDispatch::SetupDispatchOutput()
{
    if (!m_output || !m_reports)
        return OS_STS_LOWMEMORY;
    const DpObject objects[] = {
        {"task", "CTask", &m_reports->task},
        {"reportstatus", "CReportStatus", &m_reports->outputstatus},
    };
    return DpBind(m_output, objects, kDpOutputTemplate, sizeof kDpOutputTemplate - 1);
}

void CDispatch::FreeDispatchTemplate()
{
    if (m_full)
        m_full->DispatchFree();
}

void CDispatch::FreeDispatchOutput()
{
    if (m_output)
        m_output->DispatchFree();
}

int CDispatch::Process(const char* reply, const DpContext& context, bool interfaceopen, EDBID_FIRMWARE firmware)
{
    if (!reply) {
        OsLogError("Xml task is empty");
        return DP_STS_FAIL;
    }
    if (!m_full || !m_reports)
        return DP_STS_FAIL;
    m_full->SetAtomIncrement(kDpNodes);
    m_full->SetDispatchAtomIncrement(kDpNodes);
    m_reports->status.Clear();  // a reply without a status must not repeat the last one's
    DpContext answer = context;
    answer.firmware = firmware;
    answer.interfaceopen = interfaceopen;
    const EOSSTS status = m_full->DocumentLoadAndDispatch(reply, &answer);
    if (status != OS_STS_SUCCESS) {
        OsLogError("DocumentLoadAndDispatch failed...<%d>", status);
        return DP_STS_FAIL;
    }
    return m_reports->status.Code();
}

int CDispatch::ProcessOutput(const char* reply, const DpContext& context)
{
    if (!m_output || !m_reports)
        return DP_STS_FAIL;
    m_reports->outputstatus.Clear();
    const EOSSTS status = m_output->DocumentLoadAndDispatch(reply, const_cast<DpContext*>(&context));
    if (status != OS_STS_SUCCESS) {
        OsLogError("DocumentLoadAndDispatch failed...<%d>", status);
        return DP_STS_FAIL;
    }
    return m_reports->outputstatus.Code();
}

int CDispatch::GetStatus()
{
    return m_reports ? m_reports->status.Code() : DP_STS_SUCCESS;
}

int CDispatch::GetOutputStatus()
{
    return m_reports ? m_reports->outputstatus.Code() : DP_STS_SUCCESS;
}
