#define OS_UNIT "dev_cdevdevice"
// Calibration, diagnostics, firmware and logs.

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "dev/data/dev_devicelog.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/module/dev_cdevdevice_command.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

// The keyword of a capability's current value, or null.
const char* DevCurrentWord(CDatabase* database, CDbDatum* datum, int* value)
{
    *value = database->GetCurrentLong(datum);
    const DbLookup2Enum* const word = database->LookupDbEnum(database->LookupGet(datum), *value);
    return word ? word->lexicon : nullptr;
}

const char* DevCalibrationType(CDatabase* database, bool onlyenum)
{
    CDbDatum* const datum = database->Find(DB_ID_CALIBRATIONTYPE);
    if (!datum) {
        OsLogError("Unrecognized DB_ID_CALIBRATIONTYPE...");
        return nullptr;
    }
    if (const int type = database->GetContainerType(datum); onlyenum && type != DB_CONTAINERTYPE_ENUM) {
        OsLogError("Wrong container type...%d", type);
        return nullptr;
    }
    int value;
    const char* const word = DevCurrentWord(database, datum, &value);
    if (!word)
        OsLogError("Unable to lookup for the lexicon enum DB_ID_CALIBRATIONTYPE...");
    return word;
}

// These have a result, but no setting.
bool DevIsDiagnosticWithoutValue(const char* name)
{
    for (const char* const other : {"diagclearflash", "diaggetrasters", "diagimagetest", "diaglockcamera", "diaggetinputs"})
        if (strcmp(other, name) == 0)
            return true;
    return false;
}

}  // namespace

// ---- Calibration ----

EDEVSTS CDevDevice::CalibrateBegin()
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::CalibrateBegin()");
    const char* const type = DevCalibrationType(m_database, true);
    if (!type)
        return DEV_STS_FAIL;
    DevCommand command(this, "calibratebegin");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("calibrationtype", type);
    command->AddArgument("calibrationsavedata",
                         DevBool(m_database->GetCurrentLongFromId(DB_ID_CALIBRATEKEEPIMAGE) == kDbTrue));
    if (m_database->Find(DB_ID_CALIBRATIONDIRECTORY))
        command->AddArgumentCheck("calibrationdirectory", m_database->GetCurrentStringFromId(DB_ID_CALIBRATIONDIRECTORY));
    m_calibrated = m_database->GetFirmware();
    return command.Send(m_calibrated, m_database);
}

// The user may choose the other device before a calibration has ended.
EDBID_FIRMWARE CDevDevice::CalibratedSlot()
{
    const EDBID_FIRMWARE slot = m_calibrated;
    return slot ? slot : m_database->GetFirmware();
}

EDEVSTS CDevDevice::CalibrateRun()
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::CalibrateRun()");
    DevCommand command(this, "calibraterun");
    return command ? command.Send(CalibratedSlot(), m_database) : DEV_STS_FAIL;
}

EDEVSTS CDevDevice::CalibrateReset()
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::CalibrateReset()");
    const char* const type = DevCalibrationType(m_database, false);
    if (!type)
        return DEV_STS_FAIL;
    DevCommand command(this, "calibratereset");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("calibrationtype", type);
    return command.Send(m_database->GetFirmware(), m_database);
}

EDEVSTS CDevDevice::CalibrateEnd()
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::CalibrateEnd()");
    DevCommand command(this, "calibrateend");
    const EDEVSTS status = command ? command.Send(CalibratedSlot(), m_database) : DEV_STS_FAIL;
    m_calibrated = kDevNoModule;
    return status;
}

// ---- Diagnostics ----

EDEVSTS CDevDevice::DiagnosticBegin(EDBID_FIRMWARE firmware)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DiagnosticBegin()");
    DevCommand command(this, "diagnosticbegin");
    if (!command)
        return DEV_STS_FAIL;
    if (m_database->ConfigExists("usedevicetypecommandset", DB_CONFIGTARGET_MODEL))
        command->AddArgument("devicetype", m_database->GetFirmware() == DB_ID_FIRMWARE_ENUM_ADF ? "adf" : "flatbedviaadf");
    return command.Send(firmware, m_database);
}

// The caller holds the lock of the diagnostics, which covers the task too.
EDEVSTS CDevDevice::DiagnosticSend(EDBID_FIRMWARE firmware, const char* type, const char* value, const DpContext& context)
{
    if (!m_opentask)
        return DEV_STS_FAIL;
    StartCommand(m_opentask, "diagnosticrun");
    m_opentask->AddArgument("diagnostictype", type);
    if (value)
        m_opentask->AddArgumentCheck("diagnosticvalue", value);
    return Dispatch(SendCommand(m_opentask, "diagnosticrun", firmware), context, false, firmware);
}

// The thread of the cycling parts asks for these.
EDEVSTS CDevDevice::DiagnosticRun(EDBID id, int value)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    const std::lock_guard lock(m_diagnosticlock);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DiagnosticRun()");
    const DbLookup2* const lookup = m_database->LookupEdbid(id);
    if (!lookup) {
        OsLogError("pdblookup2 is NULL...%d", id);
        return DEV_STS_FAIL;
    }
    const DbLookup2Enum* const word = m_database->LookupDbEnum(lookup, value);
    if (!word) {
        OsLogError("pdblookupenum is NULL...%d", value);
        return DEV_STS_FAIL;
    }
    return DiagnosticSend(m_database->GetFirmware(), lookup->lexicon, word->lexicon,
                          DpContext(m_database, kDevSettingsStay));
}

EDEVSTS CDevDevice::DiagnosticRun(EDBID_FIRMWARE firmware, EDBID id)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    const std::lock_guard lock(m_diagnosticlock);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DiagnosticRun()");
    CDbDatum* const datum = m_database->Find(id);
    if (!datum) {
        OsLogError("Unrecognized a_edbid...%d", id);
        return DEV_STS_FAIL;
    }
    if (const int type = m_database->GetContainerType(datum); type != DB_CONTAINERTYPE_ENUM) {
        OsLogError("Wrong container type...%d", type);
        return DEV_STS_FAIL;
    }
    int value;
    const char* const word = DevCurrentWord(m_database, datum, &value);
    if (!word) {
        OsLogError("Unable to lookup for the lexicon enum a_edbid...%d", value);
        return DEV_STS_FAIL;
    }
    return DiagnosticSend(firmware, m_database->LookupGet(datum)->lexicon, word, m_database);
}

EDEVSTS CDevDevice::DiagnosticRun(const char* name, const char* value, DeviceLog* log)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    const std::lock_guard lock(m_diagnosticlock);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DiagnosticRun()");
    const EDBID_FIRMWARE firmware = m_database->GetFirmware();
    const EDBCONFIGTARGET target = firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    if (!m_database->ConfigEnumExists("diagnostictype", name, target)) {
        if (DiagnosticRunUnsupported(log))
            return DEV_STS_SUCCESS;
        OsLogError("Return task is NULL for 'unsupported' diagnostic...%s", name);
        return DEV_STS_FAIL;
    }
    return DiagnosticSend(firmware, name, DevIsDiagnosticWithoutValue(name) ? nullptr : value,
                          log ? DpContext(log) : DpContext(m_database));
}

// What a scanner would answer that has nothing to tell: an empty file.
const char* CDevDevice::DiagnosticRunUnsupported(DeviceLog* log)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DiagnosticRunUnsupported()");
    if (!log)
        return COsXmlTask::ReportStatusSuccess();
    if (!m_opentask)
        return nullptr;
    if (const EOSSTS status = COsFile::WriteFile(log->filename, ""); status != OS_STS_SUCCESS) {
        OsLogError("Failed to Open file %d <%s>...", status, log->filename);
        return nullptr;
    }
    if (log->namescapacity)
        memset(log->names, 0, log->namescapacity);
    log->datasize = 0;

    m_opentask->Clear();
    m_opentask->StartTask(0, 0, "success", nullptr);
    m_opentask->StartCommand("reportdiagnostic", 1);
    m_opentask->StartCommand("datafile", 2);
    m_opentask->AddArgumentCheck("filename", log->filename);
    m_opentask->AddArgument("datasize", 0);
    m_opentask->AddArgument("dataoffset", 0);
    m_opentask->FinalizeCommand("datafile");
    m_opentask->FinalizeCommand("reportdiagnostic");
    m_opentask->FinalizeTask();
    return m_opentask->GetTaskBuffer();
}

EDEVSTS CDevDevice::DiagnosticEnd(EDBID_FIRMWARE firmware)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DiagnosticEnd()");
    DevCommand command(this, "diagnosticend");
    if (!command)
        return DEV_STS_FAIL;
    constexpr int kWorthShowing = 2000;
    const int duration = m_database->ConfigGetNumber("diagendtime", DB_CONFIGTARGET_MODEL);
    if (duration > kWorthShowing)
        MessageProc(DEV_DLG_DIAGNOSTIC, DEV_MSG_PROGRESS, nullptr, duration);
    const char* const reply = command.Exchange(firmware);
    if (duration > kWorthShowing)
        MessageProc(DEV_DLG_DIAGNOSTIC, DEV_MSG_DONE, nullptr, 0);
    return Dispatch(reply, m_database, false, firmware);
}

// ---- Firmware ----

EDEVSTS CDevDevice::DownloadBegin(EDBID_FIRMWARE firmware, char* file, unsigned int size)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DownloadBegin()");
    DevCommand command(this, "downloadbegin", "datafile");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgumentCheck("filename", file);
    command->AddArgument("datasize", size);
    command->AddArgument("dataoffset", 0);
    return command.Send(firmware, m_database);
}

EDEVSTS CDevDevice::DownloadRun(EDBID_FIRMWARE firmware)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DownloadRun()");
    DevCommand command(this, "downloadrun");
    return command ? command.Send(firmware, m_database) : DEV_STS_FAIL;
}

EDEVSTS CDevDevice::DownloadEnd(EDBID_FIRMWARE firmware)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::DownloadEnd()");
    DevCommand command(this, "downloadend");
    return command ? command.Send(firmware, m_database) : DEV_STS_FAIL;
}

// ---- Logs ----

EDEVSTS CDevDevice::GetLog(DeviceLog* log)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetLog()");
    CDbDatum* const datum = m_database->Find(DB_ID_LOG);
    const DbLookup2* const lookup = datum ? m_database->LookupGet(datum) : nullptr;
    if (!lookup) {
        OsLogError("Unable to get hdbdatum of DB_ID_LOG...");
        return DEV_STS_FAIL;
    }
    const DbLookup2Enum* const type = m_database->LookupDbEnum(lookup, log->log);
    if (!type) {
        OsLogError("Unable to find the lookup for logtype...");
        return DEV_STS_FAIL;
    }
    DevCommand command(this, "getlog");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("language", m_database->ConfigUseLanguage(true, log->firmware));
    command->AddArgument(lookup->lexicon, type->lexicon);
    command->AddArgument("firstlog", log->firstlog);
    command->AddArgument("lastlog", log->lastlog);
    command->AddArgument("keeplog", 1);
    command->AddArgument("pfscannerlogs", log->scannerlogs);
    command->AddArgument("mode", "getlog");
    return command.Send(log->firmware, log);
}

EDEVSTS CDevDevice::GetDebugLog(DeviceLog* log)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetDebugLog()");
    DevCommand command(this, "getdebuglog");
    return command ? command.Send(m_database->GetFirmware(), log) : DEV_STS_FAIL;
}

EDEVSTS CDevDevice::ClearLog(const char* logtype)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::ClearLog(%s)", logtype ? logtype : "");
    DevCommand command(this, "clearlog");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgumentCheck("logtype", logtype ? logtype : "");
    return command.Send(m_database->GetFirmware(), m_database);
}

EDEVSTS CDevDevice::EolReset(EDBID_FIRMWARE firmware)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::EolReset()");
    DevCommand command(this, "eolreset");
    return command ? command.Send(firmware, nullptr) : DEV_STS_FAIL;
}
