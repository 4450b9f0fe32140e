#define OS_UNIT "db_id_language"
// The language of what the user reads, for the whole process.

#include "db/items/tone/db_tone.h"
#include "os/core/text/os_coslocale.h"

// The languages that the scanner has become the process's registered ones, and those become the list.
EDBSTS CLANGUAGE::FixDefault()
{
    if (ms_pdatumcommon->languagesregistered)
        return DB_STS_SUCCESS;
    ms_pdatumcommon->languagesregistered = true;
    for (int i = 0; i < GetDefaultItemCount(); ++i)
        COsLocale::RegisterLanguage(GetDefaultItem(i), OS_LANGREGISTER_REGISTER | OS_LANGREGISTER_SUBLANGUAGES, i == 0);
    DeleteAllDefaultItems();
    AddDefaultItem(DB_ID_LANGUAGE_ENUM_AUTO);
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
    LoadColorTables();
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
