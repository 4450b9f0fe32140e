#define OS_UNIT "dev_cdevdevice"
// A module's life from the opening to the end of its session, and the scanner's locks. Beginnings and locks go to the
// feeder scanner first, their ends to the flatbed first.

#include <algorithm>
#include <array>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_simulate.h"
#include "db/core/model/db_cdbversion.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_configtext.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/module/dev_cdevdevice_command.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"

namespace {

bool DevIncludes(EDBID_FIRMWARE slots, EDBID_FIRMWARE slot)
{
    return slots == slot || slots == kDevBothModules;
}

const char* DevOr(const char* text, const char* otherwise)
{
    return text && text[0] ? text : otherwise;
}

// The model that was chosen, or the first one.
const char* DevSimulatedModel(const DbSimulate& simulate)
{
    for (size_t model = 0; model < std::size(simulate.model); ++model)
        if (simulate.modelselected[model])
            return simulate.model[model];
    return simulate.model[0];
}

void DevAddSimulation(COsXmlTask* task, const DbSimulate& simulate, EDBID_FIRMWARE firmware)
{
    task->StartCommand("simulate", 2);
    task->AddArgumentCheck("simulation", DevOr(simulate.simulation, "false"));
    if (firmware == kDevAdf) {
        task->AddArgumentCheck("simmodel", DevSimulatedModel(simulate));
        task->AddArgumentCheck("simflatbed", simulate.flatbed[0]);
    } else {
        task->AddArgumentCheck("simmodel", simulate.flatbed[0]);
    }
    for (const DbSimulateFlag& flag : simulate.flag) {
        if (!flag.id[0])
            break;
        task->StartCommand("simflag", 3);
        task->AddArgumentCheck("id", flag.id);
        task->AddArgumentCheck("value", flag.value);
        task->AddArgumentCheck("text", flag.text);
        task->FinalizeCommand("simflag");
    }
    task->FinalizeCommand("simulate");
}

// Of the session's settings for its parts, the module gets the driver's extension.
void DevAddDriverExtension(COsXmlTask* task, const char* cfgmgrdata)
{
    constexpr char kStart[] = "<driverext>";
    const char* const start = strstr(cfgmgrdata, kStart);
    const char* const end = start ? strstr(start, "</driverext>") : nullptr;
    task->StartCommand("cfgmgrdata", 2);
    task->StartCommand("driverext", 3);
    if (end && end > start + sizeof kStart - 1)
        task->AddPassThrough(start + sizeof kStart - 1, end - (start + sizeof kStart - 1));
    task->FinalizeCommand("driverext");
    task->FinalizeCommand("cfgmgrdata");
}

}  // namespace

// ---- Interface ----

EDEVSTS CDevDevice::InterfaceOpen(EDBID_FIRMWARE firmware, bool usesziriv)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::InterfaceOpen()");
    if (!m_opentask)
        return DEV_STS_FAIL;
    StartCommand(m_opentask, "interfaceopen");
    if (const char* const caller = DevConfigText(m_database, "callername"); caller[0])
        m_opentask->AddArgumentCheck("callername", caller);
    if (const char* const version = m_database->GetDbVersion()->GetVersionCaller(); version && version[0])
        m_opentask->AddArgumentCheck("versioncallername", version);
    if (firmware == kDevAdf && m_database->ConfigExists("devicefilename", DB_CONFIGTARGET_MODEL))
        m_opentask->AddArgumentSafe("devicefilename", DevConfigText(m_database, "devicefilename"));
    m_opentask->AddArgument("usesziriv", DevBool(usesziriv));
    m_opentask->AddArgument("devicetype", firmware == kDevFlatbed ? "flatbed" : "adf");

    m_opentask->StartCommand("debug", 2);
    m_opentask->AddArgumentCheck("imagesfromscanner", DevOr(m_database->GetDebug()->imagesfromscanner, "off"));
    m_opentask->FinalizeCommand("debug");
    DevAddSimulation(m_opentask, *m_database->GetSimulate(false), firmware);
    if (m_database->ConfigExists("cfgmgrdata", DB_CONFIGTARGET_MODEL)) {
        OsLogDebug("drvlet: updating interfaceinfo for devicemanager");
        DevAddDriverExtension(m_opentask, DevConfigText(m_database, "cfgmgrdata"));
    }
    return Dispatch(SendCommand(m_opentask, "interfaceopen", firmware), m_database, true, firmware);
}

void CDevDevice::InterfaceClose(EDBID_FIRMWARE firmware)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::InterfaceClose()");
    if (!m_opentask)
        return;
    for (const EDBID_FIRMWARE slot : {kDevAdf, kDevFlatbed}) {
        if (!DevIncludes(firmware, slot))
            continue;
        StartCommand(m_opentask, "interfaceclose");
        SendCommand(m_opentask, "interfaceclose", slot);
    }
}

// ---- Session ----

EDEVSTS CDevDevice::SessionBegin(DevMessageProc messageproc, EDBID_FIRMWARE firmware, DevCallback opencomplete, void* user)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SessionBegin()");
    DevCommand command(this, "sessionbegin");
    if (!command)
        return DEV_STS_FAIL;
    m_messageproc = messageproc;
    m_opencomplete = opencomplete;
    m_opencompleteuser = user;
    m_database->SetCurrentLongFromId(DB_ID_FIRMWARE, firmware, false);
    if (m_stage[firmware] >= Stage::Begun)
        return CompleteOpen(false, firmware);

    const bool buttons = strcmp(m_database->GetSimulate(false)->simulation, "true") != 0 &&
                         m_database->ConfigExists("monitorbuttonevents", DB_CONFIGTARGET_MODEL);
    command->AddArgument("monitorbuttonevents", DevBool(buttons));
    command->AddArgument("eolmode", DevOr(m_database->ConfigEnumGetFirst("eolmode", DB_CONFIGTARGET_MODEL), "none"));
    command->AddArgument("language", m_database->ConfigUseLanguage(true, firmware));
    if (firmware == kDevAdf && m_database->ConfigExists("model", DB_CONFIGTARGET_FLATBED) &&
        m_database->ConfigExists("devicetypeflatbed", DB_CONFIGTARGET_MODEL) &&
        m_database->ConfigExists("devicefilenameflatbed", DB_CONFIGTARGET_MODEL)) {
        command->StartCommand("resource", 2);
        command->AddArgument("model", DevConfigText(m_database, "model", DB_CONFIGTARGET_FLATBED));
        command->AddArgument("devicetype", DevConfigText(m_database, "devicetypeflatbed"));
        command->AddArgumentSafe("devicefilename", DevConfigText(m_database, "devicefilenameflatbed"));
        command->FinalizeCommand("resource");
    }

    const EDEVSTS status = command.Send(firmware, m_database);
    switch (status) {
    case DEV_STS_SUCCESS: m_stage[firmware] = Stage::Begun; return CompleteOpen(false, firmware);
    case DEV_STS_NOTCOMPLETE: m_stage[firmware] = std::max(m_stage[firmware].load(), Stage::Incomplete); return status;
    case DEV_STS_BUSY:
    case DEV_STS_NOTOWNER: return status;
    default: OsLogError("Report status failed from <sessionbegin>...%d", status); return status;
    }
}

// Until it is there, or has gone again.
void CDevDevice::WaitForFlatbed()
{
    constexpr unsigned kPatience = 10000;
    constexpr unsigned kPause = 20;
    OsLogDebug("CompleteOpen: adf is waiting for the flatbed...");
    unsigned waited = 0;
    for (; m_connection[kDevFlatbed] == Connection::Untold && waited < kPatience; waited += kPause)
        COsTime::Sleep(kPause, OS_UNIT, __LINE__);
    OsLogDebug("CompleteOpen: adf is done waiting for the flatbed...%u", waited);
}

// Who the scanner is, and what it can do.
EDEVSTS CDevDevice::InquireModule(EDBID_FIRMWARE slot)
{
    constexpr struct {
        const char* name;
        EOSLOGFLAG level;
    } kQuestions[] = {{"getversionuser", OS_LOG_SERIOUS}, {"querysupport", OS_LOG_ERROR}};
    for (const auto& question : kQuestions) {
        DevCommand command(this, question.name);
        if (!command)
            return DEV_STS_FAIL;
        if (const EDEVSTS status = command.Send(slot, m_database); status != DEV_STS_SUCCESS) {
            OsLogAt(question.level, "CompleteOpen: exiting, Report status failed from <%s>...", question.name);
            return status;
        }
    }
    m_stage[slot] = Stage::Inquired;
    return DEV_STS_SUCCESS;
}

bool CDevDevice::IsEachInquired() const
{
    return std::ranges::all_of(std::array{kDevAdf, kDevFlatbed},
                               [this](EDBID_FIRMWARE slot) { return !IsLoaded(slot) || m_stage[slot] == Stage::Inquired; });
}

// That, and how it tells of its connection.
EDEVSTS CDevDevice::LearnModule(EDBID_FIRMWARE slot)
{
    if (const EDEVSTS refusal = m_stage[slot] == Stage::Inquired ? DEV_STS_SUCCESS : InquireModule(slot))
        return refusal;
    EDEVSTS status = RegisterCallback(
        slot, "connectionchange", slot == kDevFlatbed ? CallBackSetDeviceStatusFlatbed : CallBackSetDeviceStatusAdf, this);
    if (status == DEV_STS_SUCCESS && slot != kDevFlatbed)
        status = RegisterCallback(slot, "pnpchange", CallBackPnpChange, this);
    if (status != DEV_STS_SUCCESS)
        OsLogSerious("CompleteOpen: exiting, Report status failed from <registercallback>...");
    return status;
}

// What the session needs to know before its first setting can be read.
EDEVSTS CDevDevice::CompleteOpen(bool callback, EDBID_FIRMWARE firmware)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebug("CompleteOpen: %p %d %d", static_cast<void*>(this), callback, firmware);
    if (firmware == kDevAdf && m_database->ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL))
        WaitForFlatbed();

    const std::lock_guard lock(m_completeopenlock);
    OsLogDebug("CompleteOpen: past the lock...");
    if (firmware != kDevNoModule)
        m_database->SetCurrentLongFromId(DB_ID_FIRMWARE, firmware, false);
    const EDBID_FIRMWARE slot = firmware != kDevNoModule ? firmware : m_database->GetFirmware();
    SetDeviceStatus(slot, 1);
    if (const EDEVSTS status = LearnModule(slot))
        return status;

    // With two modules the last one that has answered does it for both.
    if (IsEachInquired()) {
        m_inquiriesmerged = m_inquiriesmerged || m_database->ConfigProcessReportInquiry(nullptr, m_device);
        if (!m_inquiriesmerged) {
            OsLogSerious("CompleteOpen: exiting, ConfigProcessReportInquiry failed...");
            return DEV_STS_FAIL;
        }
        if (callback && m_opencomplete)
            m_opencomplete(m_opencompleteuser);
    }

    const bool ferrow = m_database->ConfigEnumExists("flatbedtype", "ferrow", DB_CONFIGTARGET_MODEL) ||
                        (m_database->ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL) &&
                         strcmp(DevConfigText(m_database, "model", DB_CONFIGTARGET_FLATBED), "Ferrow") == 0);
    if (!ferrow) {
        OsLogDebug("Ferrow Flatbed Not Detected");
        m_database->FilterProfilesByType("ferrow");
    }
    OsLogDebug("CompleteOpen: exiting...");
    return DEV_STS_SUCCESS;
}

void CDevDevice::SessionEnd(EDBID_FIRMWARE firmware, CDevData* data)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SessionEnd()");
    for (const EDBID_FIRMWARE slot : {kDevAdf, kDevFlatbed}) {
        if (!DevIncludes(firmware, slot))
            continue;
        if (data)
            data->DestroyOnlineFile(slot);
        if (m_stage[slot].exchange(Stage::None) == Stage::None)
            continue;
        if (DevCommand command(this, "sessionend"); command)
            command.Exchange(slot);
    }
}

void CDevDevice::SessionBounce()
{
    OS_FORWARD(m_database);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SessionBounce()");
    CDbDatum* const datum = m_database->Find(DB_ID_FIRMWARE);
    if (!datum || !m_database->EnumHasCurrentItem(datum, kDevAdf))
        return;
    m_database->SetCurrentLongFromId(DB_ID_FIRMWARE, kDevAdf, false);
    if (DevCommand command(this, "sessionbounce"); command)
        command.Exchange(kDevAdf);
}

EDEVSTS CDevDevice::NotifyDeviceStatusDeviceOnline(EDBID_FIRMWARE firmware, bool online)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::NotifyDeviceStatusDeviceOnline(%d)", online);
    DevCommand command(this, "notifydevicestatus");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("deviceonline", DevBool(online));
    if (firmware == kDevAdf && m_database->ConfigExists("devicefilename", DB_CONFIGTARGET_MODEL))
        command->AddArgumentSafe("devicefilename", DevConfigText(m_database, "devicefilename"));
    return command.Send(firmware, m_database);
}

// ---- Locks ----

EDEVSTS CDevDevice::ResourceBegin(bool keeplocked)
{
    OsLogDebug("ResourceBegin...");
    DevCommand command(this, "resourcebegin");
    if (!command)
        return DEV_STS_FAIL;
    if (keeplocked)
        command->AddArgument("disconnectwontunlock", "true");
    COsXmlTask* const task = command.Finish();
    if (IsLoaded(kDevAdf))
        if (const EDEVSTS status = Dispatch(ScannerEntry(kDevAdf, task), m_database, false, kDevAdf);
            status != DEV_STS_SUCCESS)
            return status;
    const EDEVSTS status =
        SendToFlatbedToo([&] { return Dispatch(ScannerEntry(kDevFlatbed, task), m_database, false, kDevFlatbed); });
    if (status != DEV_STS_SUCCESS) {
        if (IsLoaded(kDevAdf)) {
            command.Restart("resourceend");
            command.Exchange(kDevAdf);
        }
        return status;
    }
    m_resourcebegun = true;
    return DEV_STS_SUCCESS;
}

void CDevDevice::ResourceEnd()
{
    OsLogDebugAt(OS_LOG_ENTRY, "ResourceEnd...");
    if (!m_resourcebegun.exchange(false))
        return;
    for (const EDBID_FIRMWARE slot : {kDevFlatbed, kDevAdf})
        if (IsLoaded(slot))
            if (DevCommand command(this, "resourceend"); command)
                command.Exchange(slot);
    const std::lock_guard lock(m_resourcelock);
    if (!m_flatbedlocked || !m_resourcetask)
        return;
    m_flatbedlocked = false;
    StartCommand(m_resourcetask, "resourceunlock");
    SendCommand(m_resourcetask, "resourceunlock", kDevFlatbed);
}

bool CDevDevice::SetAllowResourceLock(bool allow)
{
    OsLogDebug(allow ? "ResourceEnd (SetAllowResourceLock)..." : "ResourceBegin (SetAllowResourceLock)...");
    return m_allowresourcelock.exchange(allow);
}

EDEVSTS CDevDevice::ResourceLock(bool flatbedonly)
{
    OsLogDebug("ResourceLock...allow=%d %d", m_allowresourcelock.load(), flatbedonly);
    if (!m_resourcetask || (!m_allowresourcelock && !flatbedonly))
        return DEV_STS_SUCCESS;
    const std::lock_guard lock(m_resourcelock);
    const auto exchange = [this](const char* command, EDBID_FIRMWARE slot) {
        StartCommand(m_resourcetask, command);
        return SendCommand(m_resourcetask, command, slot);
    };
    const bool adf = !flatbedonly && IsLoaded(kDevAdf);
    if (adf)
        if (const EDEVSTS status = Dispatch(exchange("resourcelock", kDevAdf), m_database, false, kDevAdf);
            status != DEV_STS_SUCCESS)
            return status;
    if (flatbedonly && !m_resourcebegun)
        return DEV_STS_SUCCESS;  // it has been freed meanwhile
    const EDEVSTS status =
        SendToFlatbedToo([&] { return Dispatch(exchange("resourcelock", kDevFlatbed), m_database, false, kDevFlatbed); });
    if (status != DEV_STS_SUCCESS && adf)
        exchange("resourceunlock", kDevAdf);
    m_flatbedlocked = m_flatbedlocked || (flatbedonly && status == DEV_STS_SUCCESS);
    return status;
}

void CDevDevice::ResourceUnlock(bool flatbedonly)
{
    OsLogDebug("ResourceUnlock...allow=%d %d", m_allowresourcelock.load(), flatbedonly);
    if (!m_resourcetask || (!m_allowresourcelock && !flatbedonly))
        return;
    const std::lock_guard lock(m_resourcelock);
    m_flatbedlocked = false;
    for (const EDBID_FIRMWARE slot : {kDevFlatbed, kDevAdf}) {
        if (!IsLoaded(slot) || (flatbedonly && slot == kDevAdf))
            continue;
        StartCommand(m_resourcetask, "resourceunlock");
        SendCommand(m_resourcetask, "resourceunlock", slot);
    }
}
