#define OS_UNIT "drv_cdrvguiimpl"
// The user's own dropout colours. Their owner, the scanner's module or image processing, gets the requests as they are.

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

struct EcdoAnswer {
    std::string reports;  // empty unless they can be read, and begin with the status
    bool success = false;
};

EcdoAnswer EcdoReadAnswer(const char* answer)
{
    COsXml document;
    if (const EOSSTS status = answer ? document.DocumentLoad(answer) : OS_STS_NODATA) {
        OsLogError("Fail to DocumentLoad...%d", status);
        return {};
    }
    const std::string reports = DrvGuiContent(&document);
    if (const EOSSTS status = document.NodeChild()) {
        OsLogError("Fail to get the NodeChild...%d", status);
        return {};
    }
    if (reports.empty()) {
        OsLogError("NodeGetContent failed...");
        return {};
    }
    char name[64] = "";
    document.NodeGetName(name, sizeof name);
    if (std::string_view(name) != "reportstatus") {
        OsLogError("Fail to get the <reportstatus>...");
        return {};
    }
    return {reports, DrvContent(DrvGuiChildren(&document), "status") == "success"};
}

}  // namespace

void CDrvGuiImpl::NameEcdoColor(const char* name)
{
    DbEcdoCustomSettings* const settings = m_database->GetEcdoCustomSettings();
    COsString::SStrCpy(settings->name, sizeof settings->name, name);
}

// Leaves the owner's answer in Reply(), or a "fail". True when the owner says "success".
bool CDrvGuiImpl::CreateEcdoCustomTask(const char* answer, long long reply)
{
    const EcdoAnswer read = EcdoReadAnswer(answer);
    TaskBegin(reply);
    if (read.reports.empty())
        CmdStatus(DRV_STS_FAIL);
    else
        Reply().Add(read.reports);
    TaskEnd();
    return read.success;
}

bool CDrvGuiImpl::AskEcdoOwner(const DrvElement& command, long long reply, EDBID_FIRMWARE firmware)
{
    COsXmlTask task(nullptr, static_cast<uint32_t>(kDevTaskBytes + command.content.size()));
    task.StartTask(0, 0, nullptr, nullptr);
    task.StartCommand(command.name.c_str(), 1);
    if (command.content.size() > 2)
        task.AddPassThrough(command.content.c_str());
    task.FinalizeCommand(command.name.c_str());
    task.FinalizeTask();
    const bool scanners = m_database->ConfigExists("ecdocustom", DB_CONFIGTARGET_MODEL);
    return CreateEcdoCustomTask(scanners ? m_dev->ScannerEntry(firmware, &task) : m_dev->ZuvOrare(firmware, &task), reply);
}

// A session begins and ends on the flatbed, too.
bool CDrvGuiImpl::AskEcdoOwners(const DrvElement& command, long long reply)
{
    return AskEcdoOwner(command, reply, kDevAdf) &&
           (!m_database->ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL) ||
            AskEcdoOwner(command, reply, kDevFlatbed));
}

int CDrvGuiImpl::DispatchEcdoCustom(COsXml* request, long long reply)
{
    if (!m_scanended && !Await([&] { return m_scanended.load(); }))
        return 1;
    if (IsScanning())  // the front end began meanwhile
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    char name[64] = "";
    request->NodeGetName(name, sizeof name);
    const bool done = AskEcdoOwner({name, DrvGuiContent(request)}, reply, m_database->GetFirmware());
    SendToGui();
    return !done;
}

int CDrvGuiImpl::DispatcherEcdoCustomBegin(COsXml* request, long long reply)
{
    SendEmptyImage();
    if (!AskEcdoOwners({"ecdocustombegin", DrvGuiContent(request)}, reply))
        return SendToGui();
    m_dev->EcdoCustomBegin();
    return DispatcherGetRegistered(request, reply);
}

int CDrvGuiImpl::DispatcherEcdoCustomEnd(COsXml* request, long long reply)
{
    if (!AskEcdoOwners({"ecdocustomend", DrvGuiContent(request)}, reply))
        return SendToGui();
    if (m_database->TestDbState(DB_STATE_CUSTOMLEARN))  // else there is nothing saved to go back to
        m_dev->EcdoCustomEnd();
    return DispatcherGetRegistered(request, reply);
}

void CDrvGuiImpl::EndEcdoSession()
{
    if (!m_database->TestDbState(DB_STATE_CUSTOMLEARN))
        return;
    AskEcdoOwners({"ecdocustomend", ""}, 0);
    m_dev->EcdoCustomEnd();
}

int CDrvGuiImpl::DispatcherEcdoCustomLearnVariability(COsXml*, long long reply)
{
    if (m_blEcdoCustomLearnPressed.exchange(true))
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    NameEcdoColor("(none)");
    const bool learned = Action(DRV_GUIACTION_AUTOCOLORLEARN, nullptr) == DEV_STS_SUCCESS;
    if (learned)
        MessageManagerAndWaitForOk(
            DEV_DLG_SCANNING, DEV_MSG_SUCCESS,
            m_database->LabelGet("ecdo_learnvariabilitysuccess",
                                 "The document(s) have been processed and the single color has been updated.", -1));
    MessageManagerClear(DEV_DLG_SCANNING);
    m_blEcdoCustomLearnPressed = false;
    return CreateUiTaskReportStatus(reply, learned ? DRV_STS_SUCCESS : DRV_STS_FAIL);
}
