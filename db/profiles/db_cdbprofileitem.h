#pragma once
// One settings profile: what its header tells, the kind that the list gave it, and the file that it lives in. The
// default profile has no file: it is the driver's DATABASE resource.

#include <array>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "db/core/db_lookup2.h"
#include "db/core/db_types.h"
#include "os/config/os_coscfg.h"

class CDbEnum;
class COsXml;
class DbProfileParts;
struct DbProfileText;

inline constexpr int kDbProfileNameCharacters = 60;
inline constexpr size_t kDbProfileNameBytes = 3 * kDbProfileNameCharacters;  // without the end

// The display name in one language.
struct DbProfileName {
    char language[16];  // "l_en_usa"
    char text[kDbProfileNameBytes + 1];
};

class CDbProfileItem {
public:
    // Path mode: to which graphics folder the header's picture belongs. Without a file it is the default profile. The
    // reports go into the task writer, which the item doesn't own.
    CDbProfileItem(EOSCFGPATHMODE pathmode, const char* filename, const char* graphicfilename, CDatabase* database,
                   COsXmlTask* task);
    ~CDbProfileItem();
    CDbProfileItem(const CDbProfileItem&) = delete;
    CDbProfileItem& operator=(const CDbProfileItem&) = delete;

    // Reads the header; the values are read when the profile is applied. For the default profile the whole resource is
    // read into the database, unless headeronly is set.
    EOSSTS Load(bool headeronly, bool setflags, bool convertini, bool convertonly, bool hidedefault);
    EOSSTS LoadHeader(COsXml* xml);  // which stands on the header element

    bool IsProfileDatabaseResource() const { return m_databaseresource; }  // the default profile, or the user's copy of it
    bool IsProfileHidden() const { return m_hidden; }
    bool IsProfileDefault() const { return m_default; }
    bool IsProfileInstalled() const { return m_installed; }  // or the user's copy of one
    bool IsProfileReadonly() const { return m_readonly; }
    bool IsProfileUser() const { return m_user; }
    bool IsProfileFiltered() const { return m_filtered; }
    bool IsProfileScanner() const { return m_id[0] == '2' && m_id[1] == '0'; }
    void SetProfileDatabaseResource() { m_databaseresource = true; }
    void SetProfileHidden(bool hidden);  // an installation may hide the default profile for good
    void SetProfileInstalled() { m_installed = true; }
    void SetProfileUser() { m_user = true; }
    void SetProfileFiltered() { m_filtered = true; }

    // A text that doesn't fit is refused.
    const char* GetDriverVersion() const { return m_version; }
    const char* GetFamily() const { return m_family; }
    const char* GetFilename() const { return m_filename; }
    const char* GetGraphicFilename() const { return m_graphicfilename; }
    const char* GetGroup() const { return m_group; }
    const char* GetId() const { return m_id; }
    const char* GetProfileType() const { return m_type; }
    const char* GetName() const { return m_isnumberstored ? m_numbered.c_str() : m_name; }
    void SetDriverVersion(const char* version);
    void SetFamily(const char* family);
    void SetGraphicFilename(const char* filename);
    void SetGroup(const char* group);
    void SetId(const char* id);
    void SetProfileType(const char* type);
    void SetName(const char* name);
    void SetOnlyName(const char* name);  // in all languages

    // Each state of saved settings has another one. A new name or picture changes none.
    unsigned GetRevision() const { return m_revision; }
    void NoteSaved() { m_revision = ++s_revisions; }
    bool HoldsTheSame(const CDbProfileItem& other) const { return m_content == other.m_content; }

    // While another profile has the same name, this one is shown with a number, as "Color (2)". When the stored names are
    // the same, it is also chosen by that; KeepNumber then makes it the name in the file. 0 takes the number away.
    void SetNumber(int number, bool isstored);
    bool IsChosenByNumber() const { return m_isnumberstored; }
    void KeepNumber();

    // Display names by language ("en_usa" or "l_en_usa"; null: the user's).
    const char* GetLocaleText(const char* language) const;
    // For the user's copy of an installed profile: it has the original's names for as long as its own is unchanged.
    EOSSTS FixLocale(const CDbProfileItem* installed);
    void TakeNames(const CDbProfileItem& source);  // the stored one, too
    // Either is taken: who chooses a profile gives the stored name, who looks at the list sees the other.
    bool IsNamed(const char* name) const;
    // Former drivers stored the name that the user saw. Applications have begun with that since then.
    bool WasStoredAs(const char* name) const { return !m_names.empty() && m_former == name; }

    // Where the picture lies now; empty when it is gone.
    const char* FindGraphic();

    // Reports, in the task writer.
    void ProfileItem(bool iscurrent, int depth, bool asdocument);
    const char* ReportProfileItem(int depth);
    void Dump();
    static void DumpProfile(const char* label, const char* text, unsigned size);

    // The default profile's values, for all capabilities that belong to profiles.
    EOSSTS LoadDatabaseResource(bool headeronly);
    void SetProfileContainer();
    EOSSTS ResetToDatabaseResource(bool all);  // all: also counters and the like, which a profile leaves alone
    EOSSTS ResetAllProfileNotifications();

    // The current settings as a profile document.
    EOSSTS Generate(const char* group, COsXmlTask* task);

    // Puts a profile's values into the database: this item's, or those of the caller's file. Base holds the machine-wide
    // values. Quiet: only the values, without reset and rules.
    EOSSTS SetCurrent(CDbProfileItem* base, const char* group, const char* filename, unsigned size, bool quiet);
    void TakePlaced();  // when the settings are the profile's already: only whose the frames are
    EOSSTS SetCurrentEnumList(DbLookup2* lookup, CDbDatum* datum, COsXml* xml);
    EOSSTS SetCurrentWindowTag(COsXml* xml);
    bool SetCurrentWithinRange(CDbDatum* datum, int value);
    bool ValidateStampGraphicFile(CDbDatum* datum, DbLookup2* lookup, const char* text);
    bool ValidateEcdo(CDbDatum* datum, DbLookup2* lookup, const char* text);
    EOSSTS HandleUnsupportedAdfTimeoutResponse();
    // Whether the application's limits leave out what the profile said of this setting when it was applied or, where it said
    // nothing, the model's default. Another value has taken its place.
    bool IsOverruled(const CDbEnum& list) const;
    void FixCurrentAccessAll();
    bool IsProfileModified();

    // The machine-wide values, which the default profile keeps.
    EOSSTS SaveShare();
    EOSSTS LoadShare(bool read);
    bool RefreshShare();  // whether another program has changed them
    void ApplyShared() { SetCurrent(this, nullptr, nullptr, 0, /*quiet=*/true); }
    EOSSTS UpdateShare(EDBID id);

    // The item's own file, in which each changes only what it is about. Share: the default profile, whose machine-wide
    // values are saved, too. Installed: the profile whose version this is.
    EOSSTS Save(CDbProfileItem* share);
    EOSSTS Rename(const char* name, const char* graphicfilename, const CDbProfileItem* installed);
    EOSSTS Hide();
    // A new file, with the settings of the database or, without a share, with those of the installed profile.
    EOSSTS SaveNew(CDbProfileItem* share, const CDbProfileItem* installed);
    EOSSTS Save(const char* group, char* filename, unsigned filenamesize, unsigned* size);
    const char* ReportDataFile(const char* group);

    // Turns a profile of the former INI form into a document, whose path it tells.
    EOSSTS ConvertIni2Xml(const char* filename, bool onlyifchanged, char* converted, unsigned convertedsize);
    // The table holds pairs of a former name and today's, and ends with a null. "???" for a name that it lacks.
    static const char* LookupIni(const char* value, const char* const* table);

private:
    static constexpr int kShared = 7;  // machine-wide values

    EOSSTS LoadFile(bool setflags, bool convertini, bool convertonly);
    using Shared = std::array<int32_t, kShared>;

    Shared DefaultShare() const;
    EOSSTS ReadShare(Shared& values);
    EOSSTS ReadShared(COsXml& xml, Shared& values);
    EOSSTS ReadDocument(DbProfileText& file, COsXml& xml, const char* filename, unsigned size);
    EOSSTS ApplyDocument(const DbProfileText& file, COsXml& xml, const char* group);
    EOSSTS ApplyValues(COsXml& xml);
    EOSSTS ApplyValue(COsXml& xml, DbLookup2* lookup, CDbDatum* datum, bool& unsupportedresponse);
    void ApplyEnum(DbLookup2* lookup, CDbDatum* datum, const char* text, bool& unsupportedresponse);
    void ApplyPlaced(COsXml& xml);
    void ApplySorting(const DbProfileText& file, COsXml& xml, const char* group);
    void ApplyShared(const CDbProfileItem& base);
    void ClearFlags();
    void AddName(const char* language, COsXml& xml);
    void KeepGraphic();
    EOSSTS CheckSave() const;
    bool Generate(DbProfileParts& document);
    EOSSTS Write(const DbProfileParts& document);
    EOSSTS FinishSave(CDbProfileItem* share);
    EOSSTS ChangeHeader(const std::function<void(DbProfileParts& document)>& change);

    static inline unsigned s_revisions = 0;

    CDatabase* const m_database;
    COsXmlTask* const m_task;
    const EOSCFGPATHMODE m_pathmode;
    bool m_databaseresource = false;
    bool m_hidden = false;
    bool m_default = false;
    bool m_installed = false;
    bool m_readonly = false;
    bool m_user = false;
    bool m_filtered = false;
    unsigned m_revision = ++s_revisions;
    size_t m_content = 0;  // a hash of the file as it was read or written last
    std::string m_numbered;
    bool m_isnumberstored = false;
    std::vector<DbProfileName> m_names;
    std::string m_former;            // the stored name of the file, when these are an installed profile's names
    std::optional<Shared> m_shared;  // as the file has them
    char m_version[16] = "";
    char m_family[32] = "";
    char m_filename[512] = "";
    char m_graphicfilename[512] = "";
    char m_group[16] = "";
    char m_id[32] = "";
    char m_type[32] = "";
    char m_name[kDbProfileNameBytes + 1] = "";
    std::map<const CDbDatum*, bool> m_isoffered;  // for each setting in the document that was applied last
};
