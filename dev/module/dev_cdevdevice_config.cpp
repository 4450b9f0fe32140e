#define OS_UNIT "dev_cdevdevice"
// Single settings, meters and consumables of the scanner.

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbrange.h"
#include "db/core/settings/db_cdbstring.h"
#include "dev/dev_cdev.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/module/dev_cdevdevice_command.h"
#include "os/core/os_habits.h"

namespace {

constexpr char kDevPassThrough[] = "passthroughdevicemanager";

bool DevIsMissing(const char* text, const char* name)
{
    if (!text)
        OsLogSerious("%s is null...", name);
    return !text;
}

// The capability writes its own element, with its value as the scanner knows it.
bool DevWriteValue(CDatabase* database, CDbDatum* datum)
{
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        static_cast<CDbEnum*>(datum->Base())->MakeXml(database->GetCurrentLong(datum), DB_DEVICEDATA_SETTINGS);
        return true;
    case DB_CONTAINERTYPE_RANGE:
        static_cast<CDbRange*>(datum->Base())->MakeXml(database->GetCurrentLong(datum), DB_DEVICEDATA_SETTINGS);
        return true;
    case DB_CONTAINERTYPE_STRING:
        static_cast<CDbString*>(datum->Base())
            ->MakeXml(reinterpret_cast<long>(datum->GetCurrentString()), DB_DEVICEDATA_SETTINGS);
        return true;
    default: OsLogSerious("Unrecognized container type...%d", datum->GetContainerType()); return false;
    }
}

}  // namespace

// ---- Values that the capability writes itself, into the task that the database keeps for it ----

// With a device type the command stands inside the one that passes it through, and names it first.
EDEVSTS CDevDevice::SendValue(EDBID_FIRMWARE firmware, EDBID id, const char* command, const char* devicetype)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    COsXmlTask* const task = m_database->GetDbMakeXml()->task;
    CDbDatum* const datum = m_database->Find(id);
    if (!datum) {
        if (id == DB_ID_SERIALNUMBER && devicetype)
            OsLogSerious("Unrecognized SERIALNUMBER edbid");
        else
            OsLogSerious("Unrecognized a_edbid...%d", id);
        return DEV_STS_FAIL;
    }
    StartCommand(task, devicetype ? kDevPassThrough : command);
    if (devicetype) {
        task->StartCommand(command, 2);
        task->AddArgument("devicetype", devicetype);
    }
    const size_t before = task->Size();
    if (!DevWriteValue(m_database, datum))
        return DEV_STS_FAIL;
    if (task->Size() == before) {
        OsLogSerious("Failed to add lexicon id and value to XML task");
        return DEV_STS_FAIL;
    }
    if (devicetype)
        task->FinalizeCommand(command);
    return Dispatch(SendCommand(task, devicetype ? kDevPassThrough : command, firmware), m_database, false, firmware);
}

EDEVSTS CDevDevice::SetConfig(EDBID_FIRMWARE firmware, EDBID id)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetConfig()");
    return SendValue(firmware, id, "setconfig", nullptr);
}

EDEVSTS CDevDevice::SetMeter(EDBID_FIRMWARE firmware, EDBID id, const char* devicetype)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetMeter()");
    return SendValue(firmware, id, "setmeter", devicetype ? devicetype : "");
}

EDEVSTS CDevDevice::SetSerialNumber(EDBID_FIRMWARE firmware, const char* devicetype)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetSerialNumber()");
    return SendValue(firmware, DB_ID_SERIALNUMBER, "setserialnumber", devicetype ? devicetype : "");
}

// ---- Questions ----

EDEVSTS CDevDevice::GetConfig(EDBID_FIRMWARE firmware, COsXmlTask* task)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetConfig()");
    return Dispatch(ScannerEntry(firmware, task), m_database, false, firmware);
}

EDEVSTS CDevDevice::GetConfig(EDBID_FIRMWARE firmware, EDBID id)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetConfig()");
    CDbDatum* const datum = m_database->Find(id);
    const DbLookup2* const lookup = datum ? m_database->LookupGet(datum) : nullptr;
    if (!lookup) {
        OsLogError("Unrecognized a_edbid...%d", id);
        return DEV_STS_FAIL;
    }
    DevCommand command(this, "getconfig");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("id", lookup->lexicon);
    return command.Send(firmware, m_database);
}

EDEVSTS CDevDevice::AskPart(EDBID_FIRMWARE firmware, const char* question, const char* devicetype)
{
    DevCommand command(this, kDevPassThrough, question);
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("devicetype", devicetype ? devicetype : "");
    return command.Send(firmware, m_database);
}

EDEVSTS CDevDevice::GetMeter(EDBID_FIRMWARE firmware, const char* devicetype)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetMeter()");
    return AskPart(firmware, "getmeter", devicetype);
}

EDEVSTS CDevDevice::GetSerialNumber(EDBID_FIRMWARE firmware, const char* devicetype)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetSerialNumber()");
    return AskPart(firmware, "getserialnumber", devicetype);
}

EDEVSTS CDevDevice::SendMeterCommand(EDBID_FIRMWARE firmware, EDEVCMDTYPE type, EDBID id, const char* devicetype)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SendMeterCommand()");
    const bool bydevicetype = m_database->ConfigExists("usedevicetypecommandset", DB_CONFIGTARGET_MODEL);
    if (bydevicetype && (!devicetype || !devicetype[0]))
        devicetype = m_database->GetCurrentDeviceType();
    switch (type) {
    case DEV_CMDTYPE_SET:
        m_device->SetUpdateMeters(true);
        return bydevicetype ? SetMeter(firmware, id, devicetype) : SetConfig(firmware, id);
    case DEV_CMDTYPE_GET: return bydevicetype ? GetMeter(firmware, devicetype) : GetConfig(firmware, id);
    }
    OsLogDebugAt(OS_LOG_ERROR, "Device Command Type is undefined! No command was issued. EDEVCMDTYPE...%d", type);
    return DEV_STS_FAIL;
}

// A flatbed accessory has no printer.
EDEVSTS CDevDevice::GetCartridgeDetected()
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetCartridgeDetected()");
    DevCommand command(this, "getcartridgedetected");
    return command ? command.Send(MainSlot(), m_database) : DEV_STS_FAIL;
}

EDEVSTS CDevDevice::GetOcpButton(EDBID_FIRMWARE firmware)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetOcpButton()");
    DevCommand command(this, "getocpbutton");
    return command ? command.Send(firmware, m_database) : DEV_STS_FAIL;
}

EDEVSTS CDevDevice::GetConsumableMeters(char** text)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::GetConsumableMeters()");
    if (!text) {
        OsLogSerious("a_pszReportconsumablemeters is null...");
        return DEV_STS_FAIL;
    }
    *text = nullptr;
    DevCommand command(this, "getconsumablemeters");
    if (!command)
        return DEV_STS_FAIL;
    const char* const reply = command.Exchange(kDevAdf);
    if (!reply) {
        OsLogSerious("ScannerEntry failed...");
        return DEV_STS_FAIL;
    }
    *text = static_cast<char*>(OsAlloc(strlen(reply) + 1));
    if (!*text)
        return DEV_STS_FAIL;
    constexpr char kStart[] = "<reportconsumablemeters>";
    const char* const start = strstr(reply, kStart);
    const char* const end = start ? strstr(start, "</reportconsumablemeters>") : nullptr;
    if (end)
        memcpy(*text, start + sizeof kStart - 1, end - (start + sizeof kStart - 1));
    return Dispatch(reply, m_database, false, kDevAdf);
}

// ---- Texts that are handed on as they are ----

EDEVSTS CDevDevice::SendText(const char* name, const char* inner, const char* text)
{
    DevCommand command(this, name, inner, strlen(text));
    if (!command)
        return DEV_STS_FAIL;
    command->AddPassThrough(text);
    return command.Send(kDevAdf, m_database);
}

EDEVSTS CDevDevice::SetConsumableMeter(const char* text)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetConsumableMeter()");
    return DevIsMissing(text, "a_pszSetconsumablemeter") ? DEV_STS_FAIL : SendText("setconsumablemeter", nullptr, text);
}

EDEVSTS CDevDevice::ResetConsumableMeter(const char* text)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::ResetConsumableMeter()");
    return DevIsMissing(text, "a_pszResetconsumablemeter") ? DEV_STS_FAIL : SendText("resetconsumablemeter", nullptr, text);
}

EDEVSTS CDevDevice::Sortappconfig(const char* text)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::Sortappconfig()");
    return DevIsMissing(text, "a_szSortappconfigString") ? DEV_STS_FAIL : SendText(kDevPassThrough, "sortappconfig", text);
}

EDEVSTS CDevDevice::Appinput(const char* text)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::Appinput()");
    return DevIsMissing(text, "a_szAppinput") ? DEV_STS_FAIL : SendText(kDevPassThrough, "appinput", text);
}

// The text brings its own commands.
EDEVSTS CDevDevice::SetSortingFeature(EDB_SORTER_FEATURE, const char* text)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetSortingFeature()");
    return DevIsMissing(text, "a_szXml") ? DEV_STS_FAIL : SendText(nullptr, nullptr, text);
}

// A flatbed accessory has no panel.
EDEVSTS CDevDevice::SetOcpButtons(const char* text)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetOcpButtons()");
    const EDBID_FIRMWARE firmware = MainSlot();
    const size_t length = text ? strlen(text) : 0;
    DevCommand command(this, "setocpbuttons", nullptr, length);
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("language", m_database->ConfigUseLanguage(true, firmware));
    if (length)
        command->AddPassThrough(text);
    return command.Send(firmware, nullptr);
}
