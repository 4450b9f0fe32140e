#define OS_UNIT unit
// Settings, meters and identity, whichever report they come in. The log names that report's unit.

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "dev/dev_configtext.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"
#include "os/usb/os_usbtext.h"

namespace {

enum class DpForm { Ignored, Text, Integer, Word, FirstScan, Model, Wire, SerialNumber };

// Force: also where the user may not change it, and never sent back to the scanner. ForceOpen: it may be sent back.
enum class DpWay { Set, SetPresent, Force, ForceOpen };

struct DpSetting {
    const char* element;
    EDBID id;
    DpForm form;
    DpWay way;
    const char* words;
};

constexpr DpSetting kDpSettings[] = {
#define DP_SETTING(element, Name, id, form, way, words) {#element, DB_ID_##id, DpForm::form, DpWay::way, words},
#include "dev/module/replies/dp_settings.inc"
#undef DP_SETTING
};

const DpSetting* DpFindSetting(const char* element)
{
    for (const DpSetting& setting : kDpSettings)
        if (strcmp(setting.element, element) == 0)
            return &setting;
    return nullptr;
}

bool DpIsListed(std::string_view words, std::string_view word)
{
    while (!words.empty()) {
        const size_t end = words.find(' ');
        if (words.substr(0, end) == word)
            return true;
        words.remove_prefix(end == std::string_view::npos ? words.size() : end + 1);
    }
    return false;
}

void DpStoreLong(CDatabase* database, const DpSetting& setting, int value)
{
    switch (setting.way) {
    case DpWay::Set: database->SetCurrentLongFromId(setting.id, value, false); return;
    case DpWay::SetPresent:
        if (database->Find(setting.id))
            database->SetCurrentLongFromId(setting.id, value, false);
        return;
    case DpWay::Force:
        if (CDbDatum* const datum = database->Find(setting.id)) {
            const DpDeviceExchange exchange(database);
            database->ForceCurrentLong(datum, value);
        }
        return;
    case DpWay::ForceOpen:
        if (CDbDatum* const datum = database->Find(setting.id))
            database->ForceCurrentLong(datum, value);
        return;
    }
}

void DpStoreString(CDatabase* database, const DpSetting& setting, const char* text)
{
    if (setting.way != DpWay::Force) {
        database->SetCurrentStringFromId(setting.id, text);
        return;
    }
    if (CDbDatum* const datum = database->Find(setting.id)) {
        const DpDeviceExchange exchange(database);
        database->ForceCurrentString(datum, text);
    }
}

void DpStoreWord(CDatabase* database, const DpSetting& setting, const char* word)
{
    if (!DpIsListed(setting.words, word))
        return;
    if (const DbLookup2Enum* const value = database->LookupLexiconEnum(database->LookupEdbid(setting.id), word))
        DpStoreLong(database, setting, value->value);
}

}  // namespace

DpDeviceExchange::DpDeviceExchange(CDatabase* database)
    : m_database(database->TestDbState(DB_STATE_DEVICEEXCHANGE) ? nullptr : database)
{
    if (m_database)
        m_database->SetDbState(DB_STATE_DEVICEEXCHANGE);
}

DpDeviceExchange::~DpDeviceExchange()
{
    if (m_database)
        m_database->ClearDbState(DB_STATE_DEVICEEXCHANGE);
}

int DpInteger(const OsXmlCallback* element)
{
    return atoi(element->szContent);
}

EOSSTS DpStoreText(const OsXmlCallback* element, const char* key)
{
    if (CDatabase* const database = DpDatabase(element))
        database->ConfigSetString(key ? key : element->szTag, element->szContent, DB_CONFIGTARGET_MODEL);
    return OS_STS_SUCCESS;
}

EOSSTS DpStoreNumber(const OsXmlCallback* element, const char* key)
{
    if (CDatabase* const database = DpDatabase(element))
        database->ConfigSetNumber(key ? key : element->szTag, DpInteger(element), DB_CONFIGTARGET_MODEL);
    return OS_STS_SUCCESS;
}

EOSSTS DpStoreSetting(const OsXmlCallback* element, const char* unit)
{
    CDatabase* const database = DpSettings(element);
    const DpSetting* const setting = DpFindSetting(element->szTag);
    if (!database || !setting)
        return OS_STS_SUCCESS;

    const char* const content = element->szContent;
    const EDBID_FIRMWARE firmware = DpFirmware(element);
    constexpr size_t kFirstScanLength = 23;
    switch (setting->form) {
    case DpForm::Ignored: break;
    case DpForm::Text: DpStoreString(database, *setting, content); break;
    case DpForm::Integer: DpStoreLong(database, *setting, DpInteger(element)); break;
    case DpForm::Word: DpStoreWord(database, *setting, content); break;
    case DpForm::FirstScan:
        if (strlen(content) == kFirstScanLength)
            DpStoreString(database, *setting, content);
        else
            OsLogError("Invalid meterfirstscan detected...<%s> (discarding it and continuing)", content);
        break;
    case DpForm::Model:
        database->ConfigSetString("model", content, DevTargetOf(firmware));
        database->SetModelName(firmware, content);
        break;
    case DpForm::Wire:
        database->ConfigSetString("wire", content, DevTargetOf(firmware));
        database->SetWire(firmware, content);
        break;
    case DpForm::SerialNumber:
        database->ConfigSetString("serialnumber", OsUsbCleanSerialNumber(content, unit).c_str(),
                                  DevSerialNumberTarget(firmware));
        break;
    }
    return OS_STS_SUCCESS;
}
