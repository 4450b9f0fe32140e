// Keeps a copy of the stamp settings and writes it back on demand. Remembering walks the table of
// settings, looks each one up and stores either its text or its number, depending on the data
// type. Restoring first compares the copy with the database and, if anything differs, writes the
// settings back in table order. Settings that the model lacks are skipped throughout.
#define OS_UNIT "drv_cstamp"

#include "drv/gui/drv_cstamp.h"

#include <algorithm>

#include "db/core/database/db_cdatabase.h"
#include "db/core/settings/db_cdbdatum.h"
#include "os/core/os_habits.h"

static bool StampIsText(const CDbDatum* datum)
{
    return datum->GetDataType() == DB_DATATYPE_STRING;
}

CDbDatum* CStamp::Find(const Setting& setting) const
{
    return m_database->IsIdSupported(setting.id) ? CDbDatum::DbDatumFind(0, setting.id, DB_BIN_MACHINE) : nullptr;
}

// Clears the texts only; a remembered number stays until RememberText overwrites it.
void CStamp::Cleanup()
{
    for (Setting& setting : m_settings)
        setting.text.clear();
}

void CStamp::RememberText()
{
    Cleanup();
    for (Setting& setting : m_settings) {
        CDbDatum* const datum = Find(setting);
        if (datum && StampIsText(datum))
            setting.text = datum->GetCurrentString();
        else if (datum)
            setting.number = datum->GetCurrentLong();
    }
    Dump();
}

bool CStamp::StringChanged(CDbDatum* datum, const Setting& setting)
{
    return setting.text != datum->GetCurrentString();
}

// An empty optional is unequal to any number, so a setting that was never remembered counts as
// changed.
bool CStamp::EnumChanged(CDbDatum* datum, const Setting& setting)
{
    return setting.number != datum->GetCurrentLong();
}

bool CStamp::CheckIfValuesChanged() const
{
    return std::ranges::any_of(m_settings, [this](const Setting& setting) {
        CDbDatum* const datum = Find(setting);
        return datum && (StampIsText(datum) ? StringChanged(datum, setting) : EnumChanged(datum, setting));
    });
}

void CStamp::RestoreString(CDbDatum* datum, const Setting& setting)
{
    // The follow-up on the datum runs only if the text was accepted.
    if (datum->ForceCurrentString(setting.text.c_str()) == DB_STS_SUCCESS)
        m_database->FixCurrentAll(datum);
}

// A number that was never remembered stays: none of them may be 0.
void CStamp::RestoreText()
{
    // One difference is enough to have the whole table written, including settings that still
    // match.
    if (!CheckIfValuesChanged())
        return;
    for (const Setting& setting : m_settings) {
        CDbDatum* const datum = Find(setting);
        if (datum && StampIsText(datum))
            RestoreString(datum, setting);
        else if (datum && setting.number)
            datum->SetCurrentLong(*setting.number);
    }
}

void CStamp::Dump() const
{
    for (const Setting& setting : m_settings) {
        CDbDatum* const datum = Find(setting);
        if (!datum)
            continue;
        if (StampIsText(datum))
            OsLogDebug(">>> Digital Stamp Text Cache - %s = %s", datum->GetName(), setting.text.c_str());
        else if (datum->GetContainerType() == DB_CONTAINERTYPE_RANGE)
            OsLogDebug(">>> Digital Stamp Text Cache - %s (current) = %d", datum->GetName(), setting.number.value_or(0));
        else
            DumpEnum(datum);
    }
}

// Turns the number into its label. A missing lookup table or entry is logged as serious and ends
// only this setting's output.
void CStamp::DumpEnum(CDbDatum* datum) const
{
    const DbLookup2* const lookup = datum->GetLookup();
    const int value = datum->GetCurrentLong();
    if (!lookup)
        OsLogSerious("pdblookup2 is NULL (%d)", datum->GetId());
    else if (const DbLookup2Enum* const entry = m_database->LookupDbEnum(lookup, value))
        OsLogDebug(">>> Digital Stamp Text Cache - %s = %s", lookup->lexicon, entry->label);
    else
        OsLogSerious("pdblookupenum is NULL for the Id = %d; Value = %d", datum->GetId(), value);
}
