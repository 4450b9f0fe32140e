#pragma once
// What the files of this folder share: paths, the texts of profile documents, and the walk over the settings.

#include <functional>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_text.h"
#include "db/core/settings/db_cdbdatum.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxml.h"

inline constexpr char kDbDefaultProfileId[] = "20060526175022900";
inline constexpr char kDbProfileShareFile[] = "profile.share";
inline constexpr char kDbProfileEnding[] = ".profile";
inline constexpr uint32_t kDbProfileBytes = 524288;  // of a document: the settings, and sorting rules of up to 393,216

std::string DbProfileTime();  // now, as the driver's own profiles have it for their id: 17 digits

// The path of a folder, or of a file in it.
std::string DbProfilePath(EOSPATH kind, const char* name = nullptr);
const char* DbFileName(const char* path);  // the part behind the last slash or backslash

// The entries of a folder that match a pattern: for (DbFiles file(pattern); file.Next();) ... file.Info()
class DbFiles {
public:
    explicit DbFiles(const std::string& pattern) : m_pattern(pattern) {}
    ~DbFiles() { COsFile::FindClose(&m_info); }
    DbFiles(const DbFiles&) = delete;
    DbFiles& operator=(const DbFiles&) = delete;

    bool Next();  // "." and ".." are left out
    const OsFileInfo& Info() const { return m_info; }

private:
    const std::string m_pattern;
    bool m_started = false;
    OsFileInfo m_info = {};
};

// What a profile file holds, as documents can hold it: a line or content that isn't UTF-8 is Latin-1, and what XML can't
// hold becomes "?".
std::string DbSoundText(std::string_view text, bool keepcontrols = false);

// A profile file's sound text. A document ends with a zero byte that belongs to it.
struct DbProfileText {
    std::string text;
    std::string withcontrols;  // the same with its control characters; empty when it has none

    // Size: only the first bytes, 0 for all. Both say why they can't.
    EOSSTS Read(const char* path, size_t size = 0);
    EOSSTS Take(std::string_view bytes);
    // Whether it is a profile document at all, and not one of the former INI form.
    bool IsDocument() const;
    bool IsFormer() const;
    // The document then stands on its root, a profile. Logs what is wrong.
    EOSSTS Parse(COsXml& xml) const;
    // The same, but on its header.
    EOSSTS ParseHeader(COsXml& xml) const;
    // Whether a profile of either form can be read from it.
    bool IsProfile() const;
    // The sorting rules, when the document stands on them. A bar code may hold control characters.
    std::string Rules(COsXml& xml) const;
};

// Walks the children of the document's current element, which is the current one again in the end:
//     for (DbXmlChildren child(xml); child.Next();) ... xml is at the child
class DbXmlChildren {
public:
    explicit DbXmlChildren(COsXml& xml) : m_xml(xml), m_pushed(xml.NodePush() == OS_STS_SUCCESS) {}
    ~DbXmlChildren()
    {
        if (m_pushed)
            m_xml.NodePop();
    }
    DbXmlChildren(const DbXmlChildren&) = delete;
    DbXmlChildren& operator=(const DbXmlChildren&) = delete;

    bool Next()
    {
        const bool found = m_pushed && (m_started ? m_xml.NodeSibling() : m_xml.NodeChild()) == OS_STS_SUCCESS;
        m_started = true;
        return found;
    }

private:
    COsXml& m_xml;
    const bool m_pushed;
    bool m_started = false;
};

std::string DbXmlName(COsXml& xml);  // of the current element

// Where a value element of a document belongs: "m" (the machine) or an image and a window, as "fb00" or "rc01".
struct DbProfilePlace {
    int window;
    EDBBIN bin;

    static bool Parse(const std::string& element, DbProfilePlace& place);
    CDbDatum* Find(EDBID id) const;  // null: no such setting, or none that a profile may change
};

// Lets write make a file beside the one that it then takes the place of. "Not found" when the whole folder has been
// exchanged meanwhile, and the new file with it.
EOSSTS DbReplaceFile(const char* filename, const std::function<EOSSTS(const char* temporary)>& write);
bool DbIsTemporary(std::string_view name);  // such a file: a program is writing it, or has been ended meanwhile
// Save a document, which has its terminating zero byte, and copy a file. What stands there is replaced only by a complete
// one.
EOSSTS DbSaveDocument(const char* filename, std::string_view document);
EOSSTS DbCopyFile(const char* source, const char* filename);
bool DbIsSameFile(const char* one, const char* other);  // byte by byte

// These groups only bring the values that they hold; any other document is a whole profile.
bool DbIsPartialGroup(const char* group);

// Puts a value straight into a setting, as its current and its profile's value. The rules run when all are in.
void DbStore(CDbDatum* datum, int value);
void DbStore(CDbDatum* datum, const char* text);
// What the rules then made of the values is the profile's, too: no change of the user's.
void DbTakeAsProfile(CDatabase* database);

// Values that belong either to each profile or to the machine, as another setting says; in the order of the file that
// keeps the machine's.
struct DbSharedValue {
    EDBID id;
    EDBID owner;
    bool isrange;
};
inline constexpr DbSharedValue kDbSharedValues[] = {
    {DB_ID_ADFTIMEOUTENABLED, DB_ID_ADFUNIQUE, false},       {DB_ID_TRANSPORTAUTOSTART, DB_ID_ADFUNIQUE, false},
    {DB_ID_TRANSPORTTIMEOUT, DB_ID_ADFUNIQUE, true},         {DB_ID_TRANSPORTTIMEOUTRESPONSE, DB_ID_ADFUNIQUE, false},
    {DB_ID_ENERGYSTAR, DB_ID_LOWPOWERMODEUNIQUE, true},      {DB_ID_POWEROFFTIMEOUTENABLED, DB_ID_LOWPOWERMODEUNIQUE, false},
    {DB_ID_POWEROFFTIMEOUT, DB_ID_LOWPOWERMODEUNIQUE, true},
};
const DbSharedValue* DbFindShared(EDBID id);  // null: every profile has its own
// Whether the values of an owner are the machine's (kDbFalse) or each profile's (kDbTrue).
bool DbIsOwnerSet(CDatabase* database, EDBID owner, int value);

// Whether the default profile has a value for the setting; without all, counters and the like keep theirs.
bool DbIsReset(const CDbDatum* datum, bool all);

// Values of a profile are being loaded or applied: rules and device callbacks act accordingly.
class DbProfileState {
public:
    explicit DbProfileState(CDatabase* database) : m_database(database) { m_database->SetDbState(DB_STATE_PROFILE); }
    ~DbProfileState() { m_database->ClearDbState(DB_STATE_PROFILE); }
    DbProfileState(const DbProfileState&) = delete;
    DbProfileState& operator=(const DbProfileState&) = delete;

private:
    CDatabase* const m_database;
};

// Whether a profile holds values of a setting with that access.
inline bool DbIsProfileAccess(EDBACCESS access)
{
    return access != DB_ACCESS_UNDEFINED && access != DB_ACCESS_READONLY && access != DB_ACCESS_HIDDENRO;
}

int DbProfileWindows();  // how many scan windows the model offers

enum class DbVisit { Skipped, Handled, Failed };

// Visits all settings by id, window and bin. A machine setting that was handled stands for the whole window. False when
// a visit failed, which ends the walk.
template <class Visit>
bool DbVisitSettings(Visit visit)
{
    const int windows = DbProfileWindows();
    for (int id = 1; id < kDbLastId; ++id) {
        for (int window = 0; window < windows; ++window) {
            for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
                CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[window][id][bin];
                const DbVisit result = datum ? visit(datum) : DbVisit::Skipped;
                if (result == DbVisit::Failed)
                    return false;
                if (result == DbVisit::Handled && bin == DB_BIN_MACHINE)
                    break;
            }
        }
    }
    return true;
}
