#define OS_UNIT "db_id_language"
// The language of what the user reads, for the whole process.

#include "db/items/db_rules.h"
#include "os/core/os_coslocale.h"

namespace {

// The colour tables' own rule came before the new labels in this pass.
void RenameColorTables(CDbDatum* language)
{
    CDbDatum*& modified = CDbDatum::ms_pdatumcommon->modified;
    CDbDatum* const changed = modified;
    modified = language;
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
        CDbDatum* const tables = CDbDatum::DbDatumFind(0, DB_ID_COLORTABLE, bin);
        if (tables && tables->GetAccess() != DB_ACCESS_UNDEFINED)
            static_cast<CDbEnum*>(tables)->FixCurrent();
    }
    modified = changed;
}

}  // namespace

// The languages that the scanner has become the process's registered ones, and those become the list.
EDBSTS CLANGUAGE::FixDefault()
{
    if (ms_pdatumcommon->languagesregistered)
        return DB_STS_SUCCESS;
    ms_pdatumcommon->languagesregistered = true;
    for (int i = 0; i < GetDefaultItemCount(); ++i)
        COsLocale::RegisterLanguage(GetDefaultItem(i), OS_LANGREGISTER_REGISTER | OS_LANGREGISTER_SUBLANGUAGES, i == 0);
    DeleteAllDefaultItems();
    for (int language = COsLocale::GetRegisteredLanguage(0); language; language = COsLocale::GetRegisteredLanguage(language))
        AddDefaultItem(language);
    FixDefaultReset();
    return DB_STS_SUCCESS;
}

// The first change of any setting applies the language, too.
EDBSTS CLANGUAGE::FixCurrent()
{
    FixDefault();
    if (!WasModified() && ms_pdatumcommon->languageapplied)
        return DB_STS_SUCCESS;
    ms_pdatumcommon->languageapplied = true;
    if (g_poslocale->SetLanguage(GetCurrentLong()) != OS_STS_SUCCESS)
        return DB_STS_SUCCESS;
    if (GetCurrentLong() == DB_ID_LANGUAGE_ENUM_AUTO)
        SetCurrentLong(g_poslocale->GetLanguageId(nullptr));
    DbItems()->UpdateLabels();
    RenameColorTables(this);
    return DB_STS_SUCCESS;
}

EDBSTS CLANGUAGE::Validate(EDBID_WINDOW window, int value)
{
    FixDefault();
    return CDbEnum::Validate(window, value);
}

void CLANGUAGE::MakeXml(long, EDBDEVICEDATA mask)
{
    CDbDatum::MakeXml(reinterpret_cast<long>(g_poslocale->GetLanguageLexicon(0)), mask, "language");
}
