#define OS_UNIT "dev_cdevimpl"
// Settings whose values live in the scanner: the database calls back before one is read and after one was set. The reply
// to a question stores the value. Meters, consumables and sorting are handed on here, too.

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/dev_cdevimpl.h"
#include "dev/dev_configtext.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

namespace {

template <class... States>
constexpr unsigned ValueStates(States... states)
{
    return (0u | ... | (1u << states));
}

// The states of the database in which the scanner is left alone.
constexpr unsigned kValueSet = ValueStates(DB_STATE_DEVICEEXCHANGE);
constexpr unsigned kValueSetByUser = ValueStates(DB_STATE_DEVICEEXCHANGE, DB_STATE_PROFILE, DB_STATE_GUI);
constexpr unsigned kValueSetSerialNumber = ValueStates(DB_STATE_DEVICEEXCHANGE, DB_STATE_PROFILE);
constexpr unsigned kValueSetIndex = ValueStates(DB_STATE_DEVICEEXCHANGE, DB_STATE_GUI);
constexpr unsigned kValueGet = ValueStates(DB_STATE_DEVICEEXCHANGE, DB_STATE_DIAGNOSTIC, DB_STATE_GUISET);
constexpr unsigned kValueGetAddress = kValueGet | ValueStates(DB_STATE_GUIREPORT);
constexpr unsigned kValueGetIndex = kValueGetAddress | ValueStates(DB_STATE_SET);

// One call of the database.
struct Value {
    explicit Value(DbCallbackBlock* block)
        : device(static_cast<CDevImpl*>(block->user)), host(device->m_pod->devdevice), database(device->m_pod->database),
          datum(block->datum), id(block->datum->GetId())
    {
    }

    // The scanner is there, and the database is in none of these states. What a reply brought isn't sent back.
    bool MayTalk(unsigned never) const
    {
        for (int state = 0; never >> state; ++state)
            if ((never >> state & 1) && database->TestDbState(static_cast<EDBSTATE>(state)))
                return false;
        return !CDevDevice::IsDispatching() && device->IsOnline();
    }
    // The same, and neither a scan nor a preview would be disturbed.
    bool IsIdle(unsigned never) const
    {
        return MayTalk(never) && !device->ScanIsScanning() &&
               database->GetCurrentLongFromId(DB_ID_PREVIEWMODE) != DB_ID_PREVIEWMODE_ENUM_TRUE;
    }

    // The command that caused the call, and others perhaps, answers with the scanner's first refusal.
    EOSSTS Record(EDEVSTS status) const
    {
        if (device->GetDeviceStatusCallback() == DEV_STS_SUCCESS)
            device->SetDeviceStatusCallback(status);
        return OS_STS_SUCCESS;
    }
    EOSSTS RecordGet(EDEVSTS status) const
    {
        if (status != DEV_STS_SUCCESS && device->GetDeviceStatusCallback() == DEV_STS_SUCCESS) {
            Record(status);
            device->m_pod->unread = datum;
        }
        return OS_STS_SUCCESS;
    }
    // A value that couldn't be read can be set all the same. What only the scanner can hold stays as it was when the scanner
    // refuses another value, or has gone.
    EOSSTS RecordSet(EDEVSTS status) const
    {
        if (device->m_pod->unread == datum)
            device->SetDeviceStatusCallback(DEV_STS_SUCCESS);
        if (status != DEV_STS_SUCCESS && datum->IsToldByScanner())
            datum->TakeBack();
        return Record(status);
    }
    EOSSTS Unsent() const { return device->IsOnline() ? OS_STS_SUCCESS : RecordSet(DEV_STS_DISCONNECTED); }

    CDevImpl* device;
    CDevDevice* host;
    CDatabase* database;
    CDbDatum* datum;
    EDBID id;
};

EOSSTS ValueGet(const Value& value, EDBID_FIRMWARE firmware)
{
    const DpDeviceExchange exchange(value.database);
    return value.RecordGet(value.host->GetConfig(firmware, value.id));
}

EOSSTS ValueSet(const Value& value, EDBID_FIRMWARE firmware)
{
    const DpDeviceExchange exchange(value.database);
    return value.RecordSet(value.host->SetConfig(firmware, value.id));
}

// Some modules serve several parts of a scanner, and want to be told which one is meant. Null for the others.
const char* ValueDeviceType(CDatabase* database, EDBID_FIRMWARE firmware)
{
    if (!database->ConfigExists("usedevicetypecommandset", DB_CONFIGTARGET_MODEL))
        return nullptr;
    if (firmware == kDevAdf)
        return "adf";
    return database->ConfigExists("inquiryflatbed", DB_CONFIGTARGET_MODEL) ? "flatbedviaadf"
                                                                           : DevConfigText(database, "devicetypeflatbed");
}

// ---- The kinds of values ----

EOSSTS GetMagnification(const Value& value)
{
    if (!value.IsIdle(kValueGet) || value.database->GetFirmware() != kDevAdf)
        return OS_STS_SUCCESS;
    return ValueGet(value, kDevAdf);
}

EOSSTS SetMagnification(const Value& value)
{
    return value.MayTalk(kValueSet) ? ValueSet(value, value.database->GetFirmware()) : value.Unsent();
}

// The feeder counts documents and sheets.
EOSSTS GetIndexing(const Value& value)
{
    return value.IsIdle(kValueGetIndex) ? ValueGet(value, kDevAdf) : OS_STS_SUCCESS;
}

EOSSTS SetIndexing(const Value& value)
{
    return value.MayTalk(kValueSetIndex) ? ValueSet(value, kDevAdf) : OS_STS_SUCCESS;
}

EOSSTS GetImageAddress(const Value& value)
{
    return value.IsIdle(kValueGetAddress) ? ValueGet(value, kDevAdf) : OS_STS_SUCCESS;
}

// A set-up sends each device the time of its own clock, also for a preview. What was read earlier is late, or the other's.
EOSSTS GetTime(const Value& value)
{
    if (value.device->m_pod->firmwaresetup == kDevNoModule)
        return value.IsIdle(kValueGet) ? ValueGet(value, value.database->GetFirmware()) : OS_STS_SUCCESS;
    const EDBID_FIRMWARE firmware = value.device->GetSettingsSlot();
    return value.MayTalk(kValueSet) && !value.host->IsGone(firmware) ? ValueGet(value, firmware) : OS_STS_SUCCESS;
}

// The device that will scan hears of it. Before each scan it does again, so a flatbed that is away can be chosen, too.
EOSSTS SetPaperSource(const Value& value)
{
    if (!value.MayTalk(kValueSetByUser))
        return OS_STS_SUCCESS;
    const auto set = [&](EDBID_FIRMWARE firmware) {
        const DpDeviceExchange exchange(value.database);
        return value.host->SetConfig(firmware, value.id);
    };
    const EDBID_FIRMWARE firmware = value.device->GetSettingsSlot();
    return value.RecordSet(firmware == kDevFlatbed ? value.host->SendToFlatbedToo([&] { return set(firmware); })
                                                   : set(firmware));
}

// Feeder and flatbed accessory save power together.
EOSSTS SetPowerSaving(const Value& value)
{
    if (!value.MayTalk(kValueSetByUser))
        return OS_STS_SUCCESS;
    value.Record(value.host->SetConfig(kDevAdf, value.id));
    value.Record(value.host->SendToFlatbedToo([&] { return value.host->SetConfig(kDevFlatbed, value.id); }));
    return OS_STS_SUCCESS;
}

// Each module has limits of its own: the database is told for which one the value is written.
EOSSTS SetPowerOff(const Value& value)
{
    if (!value.MayTalk(kValueSetByUser))
        return OS_STS_SUCCESS;
    const EDBID_FIRMWARE former = value.database->GetEdbidFirmwareForceDownload();
    value.database->SetEdbidFirmwareForceDownload(kDevAdf);
    value.Record(value.host->SetConfig(kDevAdf, value.id));
    value.database->SetEdbidFirmwareForceDownload(kDevFlatbed);
    value.Record(value.host->SendToFlatbedToo([&] { return value.host->SetConfig(kDevFlatbed, value.id); }));
    value.database->SetEdbidFirmwareForceDownload(former);
    return OS_STS_SUCCESS;
}

EOSSTS GetSerialNumber(const Value& value)
{
    if (!value.IsIdle(kValueGet))
        return OS_STS_SUCCESS;
    CDatabase* const database = value.database;
    const DpDeviceExchange exchange(database);
    const EDBID_FIRMWARE firmware = database->GetFirmware();
    value.RecordGet(value.device->AskSerialNumber(firmware));
    const char* number = DevSerialNumber(database, firmware);
    if (!number[0])
        number = "00000000";
    // Past the rule that refuses it from everybody but the settings program.
    if (strcmp(number, value.datum->GetCurrentStringNoCallback()) != 0)
        value.datum->ForceCurrentString(number);
    return OS_STS_SUCCESS;
}

EOSSTS SetSerialNumber(const Value& value)
{
    if (!value.MayTalk(kValueSetSerialNumber))
        return value.Unsent();
    CDatabase* const database = value.database;
    const DpDeviceExchange exchange(database);
    const EDBID_FIRMWARE firmware = database->GetFirmware();
    const char* const devicetype = ValueDeviceType(database, firmware);
    value.RecordSet(devicetype ? value.host->SetSerialNumber(firmware, devicetype)
                               : value.host->SetConfig(firmware, value.id));
    return OS_STS_SUCCESS;
}

EOSSTS Meter(const Value& value, EDEVCMDTYPE type)
{
    const DpDeviceExchange exchange(value.database);
    const EDBID_FIRMWARE firmware = value.database->GetFirmware();
    const EDEVSTS status = value.host->SendMeterCommand(firmware, type, value.id, nullptr);
    if (status == DEV_STS_SUCCESS)
        value.device->m_pod->meters[value.id] = firmware;
    return type == DEV_CMDTYPE_SET ? value.RecordSet(status) : value.RecordGet(status);
}

EOSSTS GetMeter(const Value& value)
{
    return value.IsIdle(kValueGet) ? Meter(value, DEV_CMDTYPE_GET) : OS_STS_SUCCESS;
}

// A flatbed has no lamp for the rear side.
EOSSTS GetMeterRear(const Value& value)
{
    return value.database->GetFirmware() == kDevAdf ? GetMeter(value) : OS_STS_SUCCESS;
}

EOSSTS SetMeter(const Value& value)
{
    return value.MayTalk(kValueSet) ? Meter(value, DEV_CMDTYPE_SET) : value.Unsent();
}

EOSSTS GetFeederLoaded(const Value& value)
{
    if (!value.MayTalk(kValueSet))
        return OS_STS_SUCCESS;
    const DpDeviceExchange exchange(value.database);
    const int loaded = value.device->ScanIsFeederLoaded(false);
    value.database->ForceCurrentLong(value.datum, loaded ? loaded : DB_ID_FEEDERLOADED_ENUM_FALSE);
    return OS_STS_SUCCESS;
}

// A part of the scanner moves only while diagnostics are open. One that cycles is moved by their thread.
EOSSTS MovePart(const Value& value)
{
    if (!value.database->TestDbState(DB_STATE_DIAGNOSTIC) || !value.IsIdle(kValueSet) ||
        value.datum->GetCurrentLongNoCallback() == DevCycleOf(value.id))
        return OS_STS_SUCCESS;
    const DpDeviceExchange exchange(value.database);
    value.Record(value.host->DiagnosticRun(value.database->GetFirmware(), value.id));
    return OS_STS_SUCCESS;
}

EOSSTS MoveFeederPart(const Value& value)
{
    return value.database->GetFirmware() == kDevFlatbed ? OS_STS_SUCCESS : MovePart(value);
}

EOSSTS ShowOnline(const Value& value)
{
    const bool online = value.datum->GetCurrentLongNoCallback() == DB_ID_DEVICEONLINE_ENUM_TRUE;
    value.device->MessageProc(DEV_DLG_SCANNING, online ? DEV_MSG_DEVICEONLINE : DEV_MSG_DEVICEOFFLINE, nullptr, 0,
                              DEV_BUTTONS_NONE);
    return OS_STS_SUCCESS;
}

EOSSTS LoadDropoutColors(const Value& value)
{
    if (!CDevDevice::IsDispatching())
        value.device->GetEcdo();
    return OS_STS_SUCCESS;
}

}  // namespace

// ---- What the database calls ----

#define DEV_VALUE_CALLBACK(name, work)                      \
    EOSSTS CDevImpl::CallBack##name(DbCallbackBlock* block) \
    {                                                       \
        return work(Value(block));                          \
    }
#define DEV_VALUE_CALLBACKS(name, get, set) DEV_VALUE_CALLBACK(Get##name, get) DEV_VALUE_CALLBACK(Set##name, set)

DEV_VALUE_CALLBACKS(MagnificationFrontX, GetMagnification, SetMagnification)
DEV_VALUE_CALLBACKS(MagnificationFrontY, GetMagnification, SetMagnification)
DEV_VALUE_CALLBACKS(MagnificationRearX, GetMagnification, SetMagnification)
DEV_VALUE_CALLBACKS(MagnificationRearY, GetMagnification, SetMagnification)
DEV_VALUE_CALLBACKS(IndexingDocument, GetIndexing, SetIndexing)
DEV_VALUE_CALLBACKS(IndexingSheet, GetIndexing, SetIndexing)
DEV_VALUE_CALLBACKS(SerialNumber, GetSerialNumber, SetSerialNumber)
DEV_VALUE_CALLBACKS(MeterLampFront, GetMeter, SetMeter)
DEV_VALUE_CALLBACKS(MeterLampRear, GetMeterRear, SetMeter)
DEV_VALUE_CALLBACKS(MeterPageCount, GetMeter, SetMeter)
DEV_VALUE_CALLBACKS(MeterPower, GetMeter, SetMeter)
DEV_VALUE_CALLBACKS(MeterTransport, GetMeter, SetMeter)
DEV_VALUE_CALLBACKS(MeterTray, GetMeter, SetMeter)
DEV_VALUE_CALLBACKS(MeterFirstScan, GetMeter, SetMeter)
DEV_VALUE_CALLBACKS(MeterRearExit, GetMeter, SetMeter)

DEV_VALUE_CALLBACK(GetImageAddressScanner, GetImageAddress)
DEV_VALUE_CALLBACK(TimeDate, GetTime)
DEV_VALUE_CALLBACK(TimeDateUtc, GetTime)
DEV_VALUE_CALLBACK(FeederLoaded, GetFeederLoaded)
DEV_VALUE_CALLBACK(PaperSource, SetPaperSource)
DEV_VALUE_CALLBACK(EnergyStar, SetPowerSaving)
DEV_VALUE_CALLBACK(PowerOffTimeoutEnabled, SetPowerSaving)
DEV_VALUE_CALLBACK(PowerOffTimeout, SetPowerOff)
DEV_VALUE_CALLBACK(SetDeviceOnline, ShowOnline)
DEV_VALUE_CALLBACK(Ecdo, LoadDropoutColors)

DEV_VALUE_CALLBACK(BackgroundFront, MovePart)
DEV_VALUE_CALLBACK(BackgroundRear, MovePart)
DEV_VALUE_CALLBACK(CoolingFan, MovePart)
DEV_VALUE_CALLBACK(Elevator, MovePart)
DEV_VALUE_CALLBACK(FeederClutch, MovePart)
DEV_VALUE_CALLBACK(Flatbed, MovePart)
DEV_VALUE_CALLBACK(FrontLamps, MovePart)
DEV_VALUE_CALLBACK(TransportMotor, MovePart)
DEV_VALUE_CALLBACK(RearExit, MoveFeederPart)
DEV_VALUE_CALLBACK(RearLamps, MoveFeederPart)
DEV_VALUE_CALLBACK(Tray, MoveFeederPart)

#undef DEV_VALUE_CALLBACKS
#undef DEV_VALUE_CALLBACK

// ---- Operations ----

EDEVSTS CDevImpl::GetConfig(EDBID_FIRMWARE firmware, EDBID id)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    return m_pod->devdevice->GetConfig(firmware, id);
}

EDEVSTS CDevImpl::AskSerialNumber(EDBID_FIRMWARE firmware)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    const char* const devicetype = ValueDeviceType(m_pod->database, firmware);
    return devicetype ? m_pod->devdevice->GetSerialNumber(firmware, devicetype)
                      : m_pod->devdevice->GetConfig(firmware, DB_ID_SERIALNUMBER);
}

EDEVSTS CDevImpl::GetCartridgeDetected()
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    return m_pod->devdevice->GetCartridgeDetected();
}

EDEVSTS CDevImpl::SetSortingFeature(EDB_SORTER_FEATURE feature, const char* text)
{
    return IsOnline() ? m_pod->devdevice->SetSortingFeature(feature, text) : DEV_STS_FAIL;
}

EDEVSTS CDevImpl::SetConsumableMeter(const char* text)
{
    return IsOnline() ? m_pod->devdevice->SetConsumableMeter(text) : DEV_STS_FAIL;
}

EDEVSTS CDevImpl::ResetConsumableMeter(const char* text)
{
    return IsOnline() ? m_pod->devdevice->ResetConsumableMeter(text) : DEV_STS_FAIL;
}

EDEVSTS CDevImpl::GetConsumableMeters(char** text)
{
    if (text)
        *text = nullptr;
    return IsOnline() ? m_pod->devdevice->GetConsumableMeters(text) : DEV_STS_FAIL;
}

// The callbacks hand the values to the scanner. They do so whatever the database holds: it may be out of date.
EDEVSTS CDevImpl::ClearMeters()
{
    CDatabase* const database = m_pod->database;
    SetDeviceStatusCallback(DEV_STS_SUCCESS);
    if (CDbDatum* const firstscan = database->Find(DB_ID_METERFIRSTSCAN))
        firstscan->ForceCurrentString("");
    for (const EDBID meter : {DB_ID_METERPAGECOUNT, DB_ID_METERLAMPFRONT, DB_ID_METERLAMPREAR, DB_ID_METERPOWER,
                              DB_ID_METERTRANSPORT, DB_ID_METERREAREXIT, DB_ID_METERTRAY}) {
        CDbDatum* const datum = database->IsIdSupported(meter) ? database->Find(meter) : nullptr;
        if (datum && GetDeviceStatusCallback() == DEV_STS_SUCCESS)
            datum->ForceCurrentLong(0);
    }
    // Nothing is sent to a scanner that has gone.
    return IsOnline() ? GetDeviceStatusCallback() : DEV_STS_DISCONNECTED;
}
