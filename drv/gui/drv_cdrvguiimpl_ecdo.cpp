#define OS_UNIT "drv_cdrvguiimpl"
// The user's own dropout colours. Their owner, the scanner's module or image processing, gets the requests as they are.

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/drv_cdriver.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_cosstring.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

void CDrvGuiImpl::NameEcdoColor(const char* name)
{
    DbEcdoCustomSettings* const settings = m_database->GetEcdoCustomSettings();
    COsString::SStrCpy(settings->name, sizeof settings->name, name);
}

// Leaves the owner's answer in Reply(), or a "fail". True when the owner says "success".
bool CDrvGuiImpl::CreateEcdoCustomTask(const char* answer, long long reply)
{
    COsXml document;
    const bool loaded = answer && document.DocumentLoad(answer) == OS_STS_SUCCESS;
    const std::vector<DrvElement> reports = DrvGuiChildren(loaded ? &document : nullptr);
    TaskBegin(reply);
    if (reports.empty() || reports.front().name != "reportstatus") {
        OsLogError("Fail to get the <reportstatus>...");
        CmdStatus(DRV_STS_FAIL);
        TaskEnd();
        return false;
    }
    Reply().Add(DrvGuiContent(&document));
    TaskEnd();
    return DrvContent(DrvElements(reports.front().content), "status") == "success";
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
    NameEcdoColor("(none)");
    const bool learned = !IsOver() && m_driver->AutoColorLearn() == DEV_STS_SUCCESS;
    if (learned)
        MessageManagerAndWaitForOk(
            DEV_DLG_SCANNING, DEV_MSG_SUCCESS,
            m_database->LabelGet("ecdo_learnvariabilitysuccess",
                                 "The document(s) have been processed and the single color has been updated.", -1));
    MessageManagerClear(DEV_DLG_SCANNING);
    return CreateUiTaskReportStatus(reply, learned ? DRV_STS_SUCCESS : DRV_STS_FAIL);
}
