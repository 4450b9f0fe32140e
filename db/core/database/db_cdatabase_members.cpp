#define OS_UNIT "db_cdatabase"
// The operations that CDatabase only passes on to its parts.

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/db_counting.h"
#include "db/core/model/db_cdbconfig.h"
#include "db/core/model/db_cdblookup.h"
#include "db/core/settings/db_cdbdatum.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbframe.h"
#include "db/core/settings/db_cdbstamps.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"

// Lookup

DbLookup2* CDatabase::LookupEdbid(EDBID id)
{
    return m_state->lookup->FindEdbid(id);
}
DbLookup2* CDatabase::LookupLexicon(const char* lexicon)
{
    return m_state->lookup->FindLexicon(lexicon);
}
DbLookup2* CDatabase::LookupDriverLexicon(const char* lexicon)
{
    return m_state->lookup->FindDriverLexicon(lexicon);
}

DbLookup2Enum* CDatabase::LookupDbEnum(const DbLookup2* lookup, int value)
{
    return m_state->lookup->FindDbEnum(lookup, value);
}

DbLookup2Enum* CDatabase::LookupDbEnumIndex(const DbLookup2* lookup, int index)
{
    return m_state->lookup->FindDbEnumIndex(lookup, index);
}

DbLookup2Enum* CDatabase::LookupLexiconEnum(const DbLookup2* lookup, const char* lexicon)
{
    return m_state->lookup->FindLexiconEnum(lookup, lexicon);
}

// Frames

bool CDatabase::IsValidFrame(int x, int y, int w, int h, int angle, int minw, int minh, int physw, int physh)
{
    return m_state->frame->IsValidFrame(x, y, w, h, angle, minw, minh, physw, physh);
}

EDBID_SUPPORTEDSIZES CDatabase::ConvertWindowSizeFromFrame(int x, int y, int w, int h)
{
    return m_state->frame->SupportedSizesFromCurrentFrame(x, y, w, h);
}

int CDatabase::Convert1200FromSupportedSizes(EDBID_SUPPORTEDSIZES size, bool withoffset, int w, int h, EDBID id)
{
    return m_state->frame->Cvt1200FromSupportedSizes(size, withoffset, w, h, id);
}

int CDatabase::CvtLongFromEdbidXnativeResolution(EDBID_XNATIVERESOLUTION resolution)
{
    return m_state->frame->CvtLongFromEdbidXnativeResolution(resolution);
}

void CDatabase::ConvertLoadCustomSupportedSizes()
{
    m_state->frame->LoadCustomSupportedSizes();
}

// Model configuration

void CDatabase::ConfigAdd(const char* id, EDBCONFIGTARGET target)
{
    m_state->config->Add(id, target);
}
void CDatabase::ConfigDelete(const char* id, EDBCONFIGTARGET target)
{
    m_state->config->Delete(id, target);
}
bool CDatabase::ConfigExists(const char* id, EDBCONFIGTARGET target)
{
    return m_state->config->Exists(id, target);
}

void CDatabase::ConfigSetString(const char* id, const char* text, EDBCONFIGTARGET target)
{
    m_state->config->SetString(id, text, target);
}

const char* CDatabase::ConfigGetString(const char* id, EDBCONFIGTARGET target)
{
    return m_state->config->GetString(id, target);
}

void CDatabase::ConfigSetNumber(const char* id, int number, EDBCONFIGTARGET target)
{
    m_state->config->SetNumber(id, number, target);
}

int CDatabase::ConfigGetNumber(const char* id, EDBCONFIGTARGET target)
{
    return m_state->config->GetNumber(id, target);
}

void CDatabase::ConfigRangeSetMin(const char* id, int number, EDBCONFIGTARGET target)
{
    m_state->config->RangeSetMin(id, number, target);
}

void CDatabase::ConfigRangeSetMax(const char* id, int number, EDBCONFIGTARGET target)
{
    m_state->config->RangeSetMax(id, number, target);
}

int CDatabase::ConfigRangeGetMin(const char* id, EDBCONFIGTARGET target)
{
    return m_state->config->RangeGetMin(id, target);
}

int CDatabase::ConfigRangeGetMax(const char* id, EDBCONFIGTARGET target)
{
    return m_state->config->RangeGetMax(id, target);
}

void CDatabase::ConfigEnumAdd(const char* id, const char* value, EDBCONFIGTARGET target)
{
    m_state->config->EnumAdd(id, value, target);
}

void CDatabase::ConfigEnumDelete(const char* id, const char* value, EDBCONFIGTARGET target)
{
    m_state->config->EnumDelete(id, value, target);
}

bool CDatabase::ConfigEnumExists(const char* id, const char* value, EDBCONFIGTARGET target)
{
    return m_state->config->EnumExists(id, value, target);
}

const char* CDatabase::ConfigEnumGetFirst(const char* id, EDBCONFIGTARGET target)
{
    return m_state->config->EnumGetFirst(id, target);
}

const char* CDatabase::ConfigEnumGetNext(const char* id, const char* previous, EDBCONFIGTARGET target)
{
    return m_state->config->EnumGetNext(id, previous, target);
}

const char* CDatabase::ConfigUseLanguage(bool scannermodule, EDBID_FIRMWARE firmware)
{
    return m_state->config->UseLanguage(scannermodule, firmware);
}

bool CDatabase::ConfigLoadReportInquiry(const char* text, size_t length, bool interfaceopen, bool imageprocessing,
                                        EDBID_FIRMWARE firmware)
{
    return m_state->config->LoadReportInquiry(text, length, interfaceopen, imageprocessing, firmware);
}

bool CDatabase::ConfigProcessReportInquiry(const char* model, CDev* dev)
{
    return m_state->config->ProcessReportInquiry(model, dev);
}

bool CDatabase::ConfigProcessReportInquiryXml(const char* prefix, const char* xml, EDBID_FIRMWARE firmware)
{
    return m_state->config->ProcessReportInquiryXml(prefix, xml, firmware);
}

void CDatabase::ConfigDump()
{
    m_state->config->Dump();
}

// Stamp graphics

EDBSTS CDatabase::StampGraphicAdd(const char* xml)
{
    return m_state->stamps->StampGraphicAdd(xml);
}
EDBSTS CDatabase::StampGraphicDelete(const char* xml)
{
    return m_state->stamps->StampGraphicDelete(xml);
}

// Profiles

// clang-format off
void CDatabase::FilterProfilesByType(const char* type) { m_state->profiles->FilterProfilesByType(type); }
EOSSTS CDatabase::ProfileSetCurrent(const char* name) { return m_state->profiles->SetCurrent(name); }
EOSSTS CDatabase::ProfileSetFirst() { return m_state->profiles->SetFirst(); }
EOSSTS CDatabase::ProfileRestoreInstalledProfiles(bool force) { return m_state->profiles->RestoreInstalledProfiles(force); }
void CDatabase::ProfileClearSyncProfileFolder() { m_state->profiles->ClearSyncProfileFolder(); }
bool CDatabase::ProfileGetSyncProfileFolder() { return m_state->profiles->GetSyncProfileFolder(); }
EOSSTS CDatabase::ProfileUpdateShare(EDBID id) { return m_state->profiles->UpdateShare(id); }
EOSSTS CDatabase::ProfileReset(bool fix) { return m_state->profiles->Reset(fix); }
const char* CDatabase::ProfileReportProfileList() { return m_state->profiles->ReportProfileList(); }
const char* CDatabase::ProfileItem(int depth) { return m_state->profiles->ProfileItem(depth); }
bool CDatabase::ProfileIsModified() { return m_state->profiles->IsProfileModified(); }
bool CDatabase::ProfileIsReadOnly() { return m_state->profiles->IsProfileReadOnly(); }
const char* CDatabase::ProfileReportProfileItem(int depth) { return m_state->profiles->ReportProfileItem(depth); }
const char* CDatabase::ProfileReportDataFile(const char* group) { return m_state->profiles->ReportDataFile(group); }
EOSSTS CDatabase::ProfileRename(const char* from, const char* to) { return m_state->profiles->Rename(from, to); }
const char* CDatabase::ProfileGetCurrentProfileDirectory() { return m_state->profiles->GetCurrentProfileDirectory(); }
void CDatabase::ProfileFree() { m_state->profiles->Free(); }
EOSSTS CDatabase::ProfileExport(const char* file, const char* user) { return m_state->profiles->Export(file, user); }
EOSSTS CDatabase::ProfileDelete(const char* name) { return m_state->profiles->Delete(name); }
// clang-format on

EOSSTS CDatabase::ProfileSetCurrentNonScanner(const char* name)
{
    return m_state->profiles->SetCurrentNonScanner(name);
}

EOSSTS CDatabase::ProfileSetCurrent(const char* group, const char* data, unsigned size)
{
    return m_state->profiles->SetCurrent(group, data, size);
}

EOSSTS CDatabase::ProfileImport(const char* file, bool noreload, const char* user)
{
    return m_state->profiles->Import(file, noreload, user);
}

// Without a name the current profile is saved.
EOSSTS CDatabase::ProfileCreate(const char* name, const char* data)
{
    return name && name[0] ? m_state->profiles->Create(name, data) : m_state->profiles->Save();
}

const char* CDatabase::GetProfilesString(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("Bad a_hdbdatum...");
        return nullptr;
    }
    return datum->GetProfilesString();
}

EDBSTS CDatabase::UpdateProfilesString(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("Bad a_hdbdatum...");
        return DB_STS_FAIL;
    }
    datum->UpdateProfilesString();
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::SetProfilesLong(CDbDatum* datum, int value)
{
    if (!datum) {
        OsLogError("Bad a_hdbdatum...");
        return DB_STS_FAIL;
    }
    datum->SetProfileLong(value);
    return DB_STS_SUCCESS;
}

void CDatabase::CompareProfileContainer(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("a_hdbdatum is NULL");
        return;
    }
    if (datum->GetContainerType() != DB_CONTAINERTYPE_ENUM || datum->GetWindow() != 0 || !datum->GetLookup() ||
        !(datum->GetLookup()->groups & kDbProfileGroups))
        return;
    CDbEnum* const chosen = static_cast<CDbEnum*>(datum);
    CDbEnum* const profile = chosen->GetProfileContainer();
    if (!profile)
        return;
    for (int i = 0; i < chosen->GetCurrentItemCount(); ++i)
        if (chosen->GetCurrentItem(i) != profile->GetCurrentItem(i))
            return NotifySet(DB_NOTIFY_PROFILES, datum);
    NotifyReset(DB_NOTIFY_PROFILES, datum);
}

DbCounting::DbCounting(CDatabase* database) : m_database(database)
{
    for (CDbDatum* datum = database->NotifyGetFirst(DB_NOTIFY_PROFILES); datum;
         datum = database->NotifyGetNext(DB_NOTIFY_PROFILES, datum))
        m_modified.insert(datum);
}

DbCounting::~DbCounting()
{
    for (CDbDatum* datum = m_database->NotifyGetFirst(DB_NOTIFY_PROFILES); datum;
         datum = m_database->NotifyGetNext(DB_NOTIFY_PROFILES, datum)) {
        if (m_modified.contains(datum))
            continue;
        if (datum->GetDataType() == DB_DATATYPE_STRING)
            datum->UpdateProfilesString();
        else
            datum->SetProfileLong(datum->GetCurrentLongNoCallback());
        m_database->NotifyReset(DB_NOTIFY_PROFILES, datum);
        m_database->m_state->profiles->NoteCounted();
    }
}

// Document sorting

int CDatabase::SorterGetMaxBufferSize()
{
    return kDbSorterMaxBytes;
}

bool CDatabase::SorterResetXml(int features)
{
    const EOSSTS status = m_state->sorter->Clear(features);
    if (status != OS_STS_SUCCESS)
        OsLogError("Error Resetting Current Sorter data from Defaults...%d", status);
    return status == OS_STS_SUCCESS;
}

bool CDatabase::SorterSetXml(int features, const char* xml, bool backup)
{
    const EOSSTS status =
        xml ? m_state->sorter->Set(features, DB_SORTER_DATATYPE_CURRENT, xml) : m_state->sorter->Clear(features);
    if (status != OS_STS_SUCCESS) {
        if (xml)
            OsLogError("Error setting Sorter data from Profile...%d", status);
        else
            OsLogError("Error clearing Sorter data...%d", status);
        return false;
    }
    if (backup && xml)
        m_state->sorter->SaveProfile(features);  // as this scanner took them
    else if (backup)
        m_state->sorter->Clear(features);
    return true;
}

EOSSTS CDatabase::SorterSaveProfile()
{
    return m_state->sorter->SaveProfile();
}
bool CDatabase::SorterIsProfileModified()
{
    return m_state->sorter->IsProfileModified();
}

char* CDatabase::SorterGetXml(int features, bool report)
{
    if (features == DB_SORTER_FEATURES_BARCODE)
        return m_state->sorter->Get(DB_SORTER_FEATURE_BARCODE, DB_SORTER_DATATYPE_CURRENT, report);
    return m_state->sorter->GetAll(DB_SORTER_DATATYPE_CURRENT, report);
}
