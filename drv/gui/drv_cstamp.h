#pragma once
// The texts of the digital stamp as the settings program had them remembered, so that it can take an edit back.

#include <array>
#include <optional>
#include <string>

#include "db/core/db_types.h"

class CStamp {
public:
    explicit CStamp(CDatabase* database) : m_database(database) {}

    void RememberText();
    void RestoreText();  // leaves the database alone when nothing has changed
    bool CheckIfValuesChanged() const;
    void Dump() const;

private:
    struct Setting {
        EDBID id;
        std::string text = {};
        std::optional<int> number = {};
    };

    CDbDatum* Find(const Setting& setting) const;  // null when the model lacks it
    void Cleanup();
    static bool StringChanged(CDbDatum* datum, const Setting& setting);
    static bool EnumChanged(CDbDatum* datum, const Setting& setting);
    void RestoreString(CDbDatum* datum, const Setting& setting);
    void DumpEnum(CDbDatum* datum) const;

    CDatabase* const m_database;
    std::array<Setting, 14> m_settings = {{
        {DB_ID_STAMPTEXTDATE},
        {DB_ID_STAMPTEXTDATEDELIMITER},
        {DB_ID_STAMPTEXTDATEFORMAT},
        {DB_ID_STAMPTEXTTIME},
        {DB_ID_STAMPTEXTTIMEFORMAT},
        {DB_ID_STAMPTEXTINDEXDIGITS},
        {DB_ID_STAMPTEXTINDEXFORMAT},
        {DB_ID_STAMPTEXTTEMPLATE},
        {DB_ID_STAMPTEXTMESSAGE1},
        {DB_ID_STAMPTEXTMESSAGE2},
        {DB_ID_STAMPTEXTMESSAGE3},
        {DB_ID_STAMPTEXTMESSAGE4},
        {DB_ID_STAMPTEXTMESSAGE5},
        {DB_ID_STAMPTEXTMESSAGE6},
    }};
};
