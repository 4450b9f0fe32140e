#define OS_UNIT "drv_cdrvguiimpl"
// The settings program as a service tool: calibration, diagnostics, firmware, logs, and the options for debugging and
// simulation.

#include <cstring>
#include <span>
#include <utility>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_simulate.h"
#include "dev/dev_cdev.h"
#include "drv/drv_arguments.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

EDRVSTS MaintenanceStatus(EDEVSTS status)
{
    return status == DEV_STS_SUCCESS ? DRV_STS_SUCCESS : DRV_STS_FAIL;
}

// A text that doesn't fit changes nothing.
template <size_t N>
void MaintenanceKeep(char (&field)[N], const std::string& text)
{
    if (text.size() < N)
        memcpy(field, text.c_str(), text.size() + 1);
}

// The entries of a list, up to the first that has no name.
template <typename Entry, size_t N>
std::span<const Entry> MaintenanceUsed(const Entry (&list)[N])
{
    const auto name = [](const Entry& entry) {
        if constexpr (std::is_array_v<Entry>)
            return entry;
        else
            return entry.id;
    };
    size_t count = 0;
    while (count < N && *name(list[count]))
        ++count;
    return {list, count};
}

}  // namespace

int CDrvGuiImpl::AnswerDevice(long long reply, EDEVSTS status)
{
    return CreateUiTaskReportStatus(reply, MaintenanceStatus(status));
}

void CDrvGuiImpl::EndMaintenance()
{
    if (m_calibrating.exchange(false))
        m_dev->CalibrateEnd();
    for (; m_diagnostics > 0; --m_diagnostics)
        m_dev->DiagnosticEnd();
    if (std::exchange(m_downloading, false))
        m_dev->DownloadEnd();
    CancelSorterEdit();
}

// ---- Calibration ----

int CDrvGuiImpl::DispatcherCalibrateBegin(COsXml*, long long reply)
{
    if (m_dev->IsCalibrating())
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    m_calibrating = true;
    if (const EDEVSTS refusal = m_dev->CalibrateBegin())
        return AnswerDevice(reply, refusal);
    char label[] = "messagecalibratinglcdcontrast";
    if (m_database->GetCurrentLongFromId(DB_ID_CALIBRATIONTYPE) == DB_ID_CALIBRATIONTYPE_ENUM_LCDCONTRAST)
        m_dev->MessageProc(DEV_DLG_CALIBRATE, DEV_MSG_CALIBRATING, label, 0, DEV_BUTTONS_OKCANCEL);
    else if (const EDEVSTS refusal = m_dev->CalibrateRun())
        return AnswerDevice(reply, refusal);
    const EDEVSTS status = m_dev->GetCalibrateStatus();
    return AnswerDevice(reply, status == DEV_STS_BUSY ? DEV_STS_SUCCESS : status);
}

int CDrvGuiImpl::DispatcherCalibrateRun(COsXml*, long long reply)
{
    m_calibrating = true;
    return AnswerDevice(reply, m_dev->CalibrateRun());
}

// Also on the receiving thread: the end doesn't wait for the lock, whose holder may be waiting for paper.
int CDrvGuiImpl::DispatcherCalibrateEnd(COsXml*, long long reply)
{
    if (IsScanning())
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    m_calibrating = false;
    const EDEVSTS status = DrvEndCalibration(m_dev);
    UnderInterfaceLock([this, reply, status] {
        const int type = m_database->GetCurrentLongFromId(DB_ID_CALIBRATIONTYPE);
        Answer(reply, MaintenanceStatus(status), [&] {
            if (type == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION || type == DB_ID_CALIBRATIONTYPE_ENUM_MECHANICAL)
                CmdReportValuesMag();
        });
    });
    return 0;
}

int CDrvGuiImpl::DispatcherCalibrateReset(COsXml*, long long reply)
{
    return Answer(reply, MaintenanceStatus(m_dev->CalibrateReset()), [this] { CmdReportValuesMag(); });
}

// ---- Diagnostics ----

int CDrvGuiImpl::DispatcherDiagnosticBegin(COsXml*, long long reply)
{
    const EDEVSTS status = m_dev->DiagnosticBegin(/*quiet=*/false);
    m_diagnostics += status == DEV_STS_SUCCESS;
    return Answer(reply, MaintenanceStatus(status), [this] { ReportAllValuesAndAccesses(); });
}

// An element of another name stands for itself.
int CDrvGuiImpl::DispatcherDiagnosticRun(COsXml* request, long long reply)
{
    std::vector<DrvElement> parts = DrvGuiChildren(request);
    parts.resize(2);
    const auto text = [](const DrvElement& part, const char* name) {
        return (part.name == name ? part.content : part.name).c_str();
    };
    return AnswerDevice(reply, m_dev->DiagnosticRun(text(parts[0], "id"), text(parts[1], "value")));
}

int CDrvGuiImpl::DispatcherDiagnosticEnd(COsXml*, long long reply)
{
    m_diagnostics -= m_diagnostics > 0;
    SuspendHealthCheck();
    const EDEVSTS status = m_dev->DiagnosticEnd();
    ResumeHealthCheck();
    return Answer(reply, MaintenanceStatus(status), [this] { ReportAllValuesAndAccesses(); });
}

// ---- Firmware ----

int CDrvGuiImpl::DispatcherDownloadBegin(COsXml* request, long long reply)
{
    const EDEVSTS status = DrvDownloadBegin(m_dev, DrvGuiContent(request));
    m_downloading = m_downloading || status == DEV_STS_SUCCESS;
    return AnswerDevice(reply, status);
}

int CDrvGuiImpl::DispatcherDownloadRun(COsXml*, long long reply)
{
    return AnswerDevice(reply, m_dev->DownloadRun());
}

int CDrvGuiImpl::DispatcherDownloadEnd(COsXml*, long long reply)
{
    m_downloading = false;
    return AnswerDevice(reply, m_dev->DownloadEnd());
}

// ---- Logs, and the scanner's other services ----

int CDrvGuiImpl::DispatcherClearLog(COsXml* request, long long reply)
{
    std::vector<DrvElement> parts = DrvGuiChildren(request);
    parts.resize(1);
    if (parts[0].name == "logtype")
        return AnswerDevice(reply, m_dev->ClearLog(parts[0].content.c_str()));
    OsLogError("Unknown argument for <clearlog> %s", parts[0].name.c_str());
    return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
}

int CDrvGuiImpl::DispatcherGetLogDirectory(COsXml*, long long reply)
{
    char directory[512] = "";
    COsFile::PathSet(directory, sizeof directory, OsCfgSetting(OS_CFGTAG_ROOTMODELDIRECTORY));
    return Answer(reply, DRV_STS_SUCCESS, [&] {
        Reply().Open("reportlogdirectory");
        Reply().Plain("directory", directory);
        Reply().Close("reportlogdirectory");
    });
}

int CDrvGuiImpl::DispatcherResetScanner(COsXml*, long long reply)
{
    m_dev->SetLastErrorText("");  // not every failure has a text of its own
    const EDEVSTS status = m_dev->ResetScanner();
    const int lost = AnswerDevice(reply, status);
    const std::string why = m_dev->GetLastErrorText();
    if (status != DEV_STS_SUCCESS)
        MessageManagerAndWaitForOk(DEV_DLG_MESSAGE, DEV_MSG_ERROR,
                                   !why.empty()             ? why.c_str()
                                   : status == DEV_STS_BUSY ? "messagebusy"
                                                            : m_dev->GetLexiconStatus(status));
    return lost;
}

int CDrvGuiImpl::DispatcherPassThroughZiriv(COsXml* request, long long reply)
{
    return HandOn(m_dev->PassThroughZiriv(DrvGuiContent(request).c_str()), reply);
}

int CDrvGuiImpl::HandOn(const char* answer, long long reply)
{
    const auto reports = DrvModuleReports(answer);
    if (!reports)
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    TaskBegin(reply);
    Reply().Add(*reports);
    TaskEnd();
    return SendToGui();
}

int CDrvGuiImpl::DispatcherAutoColorLearn(COsXml*, long long reply)
{
    if (m_blAutoColorLearnPressed.exchange(true))
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    m_database->ConfigSetNumber("useendofsheet", 0, DB_CONFIGTARGET_MODEL);
    const bool learned = Action(DRV_GUIACTION_AUTOCOLORLEARN, nullptr) == DEV_STS_SUCCESS;
    const std::string outcome = m_dev->GetLastErrorText();
    MessageManagerClear(DEV_DLG_SCANNING);
    const int lost = !learned ? CreateUiTaskReportStatus(reply, DRV_STS_FAIL) : Answer(reply, DRV_STS_SUCCESS, [this] {
        if (CDbDatum* const first = m_database->NotifyGetFirst(DB_NOTIFY_VALUE))
            CmdReportValues(DRV_REPORT_CHANGED, first);
        CmdReportProfileItem();
    });
    MessageManagerAndWaitForOk(DEV_DLG_MESSAGE, learned ? DEV_MSG_INFORMATION : DEV_MSG_ERROR, outcome.c_str());
    m_blAutoColorLearnPressed = false;
    return lost;
}

// ---- Debugging ----

void CDrvGuiImpl::CmdReportDebug()
{
    const DbDebug& debug = *m_database->GetDebug();
    DrvGuiReply& out = Reply();
    out.Open("reportdebug");
    out.Plain("logging", debug.logging);
    out.Number("logginglevel", debug.logginglevel);
    out.Plain("imagesfromscanner", debug.imagesfromscanner);
    out.Plain("imagestoapp", debug.imagestoapp);
    out.Close("reportdebug");
}

int CDrvGuiImpl::DispatcherSetDebug(COsXml* request, long long reply)
{
    DbDebug& debug = *m_database->GetDebug();
    for (const auto& [name, content] : DrvGuiChildren(request)) {
        if (name == "logging")
            MaintenanceKeep(debug.logging, content);
        else if (name == "logginglevel")
            debug.logginglevel = atoi(content.c_str());
        else if (name == "imagesfromscanner")
            MaintenanceKeep(debug.imagesfromscanner, content);
        else if (name == "imagestoapp")
            MaintenanceKeep(debug.imagestoapp, content);
    }
    return Answer(reply, DRV_STS_SUCCESS, [this] { CmdReportDebug(); });
}

// ---- Simulation ----

void CDrvGuiImpl::CmdReportSimulation()
{
    const DbSimulate& chosen = *m_database->GetSimulate(/*reported=*/false);
    DrvGuiReply& out = Reply();
    out.Open("reportsimulation");
    out.Plain("simulation", strcmp(chosen.simulation, "once") == 0 ? "false" : chosen.simulation);
    out.Plain("simmodel", chosen.model[0]);
    out.Plain("simflatbed", chosen.flatbed[0]);
    for (const DbSimulateFlag& flag : MaintenanceUsed(chosen.flag))
        out.Plain(flag.id, flag.value);
    out.Close("reportsimulation");
}

void CDrvGuiImpl::CmdReportSimulationModels()
{
    Reply().Open("reportsimulationmodels");
    for (const char* const model : MaintenanceUsed(m_database->GetSimulate(/*reported=*/true)->model))
        Reply().Plain("id", model);
    Reply().Close("reportsimulationmodels");
}

void CDrvGuiImpl::CmdReportSimulationInquiry()
{
    const DbSimulate& offered = *m_database->GetSimulate(/*reported=*/true);
    DrvGuiReply& out = Reply();
    const auto item = [&out](const char* id, const char* value, const char* text) {
        out.Plain("id", id);
        out.Plain("value", value);
        out.Plain("text", text);
    };
    out.Open("reportsimulationinquiry");
    item("simulation", "false", "simulation");
    item("simmodel", offered.model[0], "model");
    for (const DbSimulateFlag& flag : MaintenanceUsed(offered.flag))
        item(flag.id, flag.value, flag.text);
    out.Close("reportsimulationinquiry");
}

void CDrvGuiImpl::CmdReportSimulationFlatbed()
{
    Reply().Open("reportsimulationflatbed");
    Reply().Plain("id", "(none)");
    for (const char* const flatbed : MaintenanceUsed(m_database->GetSimulate(/*reported=*/true)->flatbed))
        Reply().Plain("id", flatbed);
    Reply().Close("reportsimulationflatbed");
}

int CDrvGuiImpl::DispatcherSetSimulation(COsXml* request, long long reply)
{
    DbSimulate& chosen = *m_database->GetSimulate(/*reported=*/false);
    memset(chosen.flag, 0, sizeof chosen.flag);
    DbSimulateFlag* flag = chosen.flag;
    for (const auto& [name, content] : DrvGuiChildren(request)) {
        if (name == "simulation") {
            MaintenanceKeep(chosen.simulation, content);
        } else if (name == "simmodel") {
            MaintenanceKeep(chosen.model[0], content);
        } else if (name == "simflatbed") {
            MaintenanceKeep(chosen.flatbed[0], content);
        } else if (flag == std::end(chosen.flag) || name.empty()) {
            OsLogError("no room for the simulation flag...<%s>", name.c_str());
        } else {
            MaintenanceKeep(flag->id, name);
            MaintenanceKeep(flag++->value, content);
        }
    }
    return Answer(reply, DRV_STS_SUCCESS, [this] { CmdReportSimulation(); });
}

int CDrvGuiImpl::DispatcherQuerySimulation(COsXml*, long long reply)
{
    return Answer(reply, DRV_STS_SUCCESS, [this] {
        CmdReportSimulationModels();
        CmdReportSimulationInquiry();
        CmdReportSimulationFlatbed();
        CmdReportSimulation();
    });
}
