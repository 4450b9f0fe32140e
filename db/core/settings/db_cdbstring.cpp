// Keeps a text setting as four fixed buffers, for the current, default, previous and profile text,
// over the base class that handles settings in general. InitString empties the buffers, registers
// them with the base and then fills them in. The base passes values as a long, so Compare, MakeXml
// and Copy cast that long back to the address of a zero-terminated text.
#define OS_UNIT "db_cdbstring"

#include "db/core/settings/db_cdbstring.h"

#include <cstring>

#include "db/core/settings/db_cdbnotify.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

// Gives the object empty texts and undefined access until an id is set.
CDbString::CDbString()
{
    CDbString::InitString(EDBID{}, DB_BIN_SEARCH, DB_ACCESS_UNDEFINED, DB_DEVICEDATA_NONE, kBytes, "", "", "", "");
}

CDbString::CDbString(EDBID id, EDBBIN bin) : CDbString()
{
    InitCDbDatum(id, bin, nullptr);
}

// Tells only equal (0) from different (1), not which text sorts first. Neither address may be
// null, since strcmp reads both.
int CDbString::Compare(long a, long b)
{
    return strcmp(reinterpret_cast<const char*>(a), reinterpret_cast<const char*>(b)) != 0;
}

EDBSTS CDbString::InitString(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, unsigned long length,
                             const char* current, const char* value, const char* previous, const char* profile)
{
    // A null text is skipped below and so leaves its buffer empty. A caller can't pass one of this
    // object's own buffers, as its text is gone by the time it would be copied.
    for (char* buffer : {m_current, m_default, m_previous, m_profile})
        memset(buffer, 0, kBytes);
    // A length of exactly 1024 passes; 2000 is logged and cut to 1024.
    if (length > kBytes) {
        OsLogError("String request is too large (id=%d)...%d > %d", id, static_cast<int>(length), static_cast<int>(kBytes));
        length = kBytes;
    }
    m_containertype = DB_CONTAINERTYPE_STRING;
    if (InitDatumString(id, bin, access, devicedata, length, m_current, m_default, m_previous, m_profile) != 0)
        OsLogError("InitDatumString failed...");

    const struct {
        char* buffer;
        const char* text;
    } given[] = {{m_current, current}, {m_profile, profile}, {m_default, value}, {m_previous, previous}};
    for (const auto& [buffer, text] : given)
        if (text)
            COsString::SStrCpy(buffer, kBytes, text);
    return DB_STS_SUCCESS;
}

void CDbString::Reset()
{
    memcpy(m_current, m_default, kBytes);
    // Sent once the default is in place, so that whoever reads the setting on this notice finds
    // the new text.
    GetDbNotify()->Set(DB_NOTIFY_VALUE, this);
    MarkProfileDifference(strcmp(m_current, m_profile) != 0);
}

EDBSTS CDbString::Validate(EDBID_WINDOW, const char* text)
{
    // Access is tested before the text, so a setting that can't be modified reports that even for
    // a null or overlong text.
    if (!IsModifiable())
        return DB_STS_NOTMODIFIABLE;
    return text && static_cast<size_t>(COsString::SUtf8Len(text)) <= GetSizetMaxString() ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}

EDBSTS CDbString::FixAccess()
{
    return DB_STS_SUCCESS;
}

EDBSTS CDbString::FixCurrent()
{
    return DB_STS_SUCCESS;
}

EDBSTS CDbString::FixDefault()
{
    return CDbDatum::FixDefault();
}

void CDbString::MakeXml(long text, EDBDEVICEDATA mask)
{
    const DbLookup2* const lookup = GetLookup();
    if (!lookup) {
        OsLogError("pdblookup2 is NULL...");
        return;
    }
    if (IsWanted(mask))
        AddToDocument(lookup->lexicon, reinterpret_cast<const char*>(text), true);
}

void CDbString::Copy(long text)
{
    CopyCurrentString(reinterpret_cast<const char*>(text));
}

// Unlike Reset, sends no notice and leaves the mark for a profile difference alone.
void CDbString::FixDefaultReset()
{
    memcpy(m_current, m_default, kBytes);
}
