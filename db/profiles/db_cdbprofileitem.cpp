// Fills a profile item from its source and reports it through the task writer. Load takes one of
// two paths: an item with a file name reads that file, converting it first if it isn't a document
// yet, while one without takes the database resource and then the machine-wide values. Both set
// the flags that the reports later read, and these must be cleared before the header or the caller
// sets them again. The picture's path is settled late: the header gives a first guess, and
// FindGraphic corrects or clears it when a report needs it.
#define OS_UNIT "db_cdbprofilelist"

#include "db/profiles/db_cdbprofileitem.h"

#include <cstring>

#include "db/core/db_text.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/profiles/db_profiles.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

CDbProfileItem::CDbProfileItem(EOSCFGPATHMODE pathmode, const char* filename, const char* graphicfilename,
                               CDatabase* database, COsXmlTask* task)
    : m_database(database), m_task(task), m_pathmode(pathmode)
{
    if (filename)
        COsString::SStrCpy(m_filename, sizeof m_filename, filename);
    if (graphicfilename)
        SetGraphicFilename(graphicfilename);
}

CDbProfileItem::~CDbProfileItem() = default;

// Passing false doesn't guarantee a visible profile: with DB_PROFILECONFIG_HIDEDEFAULT set and
// m_id equal to kDbDefaultProfileId, the result is still true. The id is compared at the time of
// the call, so a later SetId doesn't change m_hidden.
void CDbProfileItem::SetProfileHidden(bool hidden)
{
    m_hidden =
        hidden || (CDbProfileList::CheckConfig(DB_PROFILECONFIG_HIDEDEFAULT) && strcmp(m_id, kDbDefaultProfileId) == 0);
}

// clang-format off
void CDbProfileItem::SetDriverVersion(const char* version) { COsString::SStrCpy(m_version, sizeof m_version, version); }
void CDbProfileItem::SetFamily(const char* family) { COsString::SStrCpy(m_family, sizeof m_family, family); }
void CDbProfileItem::SetGroup(const char* group) { COsString::SStrCpy(m_group, sizeof m_group, group); }
void CDbProfileItem::SetId(const char* id) { COsString::SStrCpy(m_id, sizeof m_id, id); }
void CDbProfileItem::SetProfileType(const char* type) { COsString::SStrCpy(m_type, sizeof m_type, type); }
void CDbProfileItem::SetName(const char* name) { COsString::SStrCpy(m_name, sizeof m_name, name); }
// clang-format on

void CDbProfileItem::SetGraphicFilename(const char* filename)
{
    COsString::SStrCpy(m_graphicfilename, sizeof m_graphicfilename, filename);
}

// Leaves m_filtered alone. The hidden flag goes through its setter, so that the configured hiding
// survives the clearing.
void CDbProfileItem::ClearFlags()
{
    m_databaseresource = m_default = m_installed = m_readonly = m_user = false;
    SetProfileHidden(false);
}

// Loading

EOSSTS CDbProfileItem::Load(bool headeronly, bool setflags, bool convertini, bool convertonly, bool hidedefault)
{
    // For a file, headeronly and hidedefault play no part, and m_default stays unset.
    if (m_filename[0])
        return LoadFile(setflags, convertini, convertonly);

    const EOSSTS status = LoadDatabaseResource(headeronly);
    if (status != OS_STS_SUCCESS) {
        OsLogSerious("Load failed...");
        return status;
    }
    // ClearFlags has to come first, since it would wipe the flags set below it, m_default
    // included.
    if (setflags) {
        ClearFlags();
        SetProfileHidden(hidedefault);
        m_databaseresource = m_installed = true;
    }
    m_default = true;
    // A damaged file of machine-wide values must not take all profiles away.
    if (LoadShare(true) != OS_STS_SUCCESS) {
        OsLogSerious("LoadShare failed...");
        LoadShare(false);
    }
    return OS_STS_SUCCESS;
}

// A file that can't be read, converted or parsed fails before any flag, the hash or a header field
// is touched, so the item keeps its former state.
EOSSTS CDbProfileItem::LoadFile(bool setflags, bool convertini, bool convertonly)
{
    DbProfileText file;
    if (file.Read(m_filename) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    OsLogDebug("profile: original <%s> %zu <%s>", m_filename, file.text.size(), file.text.c_str());
    if (!file.IsDocument()) {
        OsLogDebug("profile: not a standard profile...");
        if (!convertini)
            return OS_STS_FAIL;
        // No path for the result is asked for: the document is expected under the same name, which
        // is why the file is read again below.
        const EOSSTS status = ConvertIni2Xml(m_filename, true, nullptr, 0);
        // With convertonly the work ends here, without a header. A file that is a document already
        // never gets here and is loaded in full despite convertonly.
        if (status != OS_STS_SUCCESS || convertonly)
            return status;
        if (file.Read(m_filename) != OS_STS_SUCCESS)
            return OS_STS_FAIL;
    }
    OsLogDebug("profile: final %zu <%s>", file.text.size(), file.text.c_str());

    COsXml xml;
    if (file.ParseHeader(xml) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    // Must precede LoadHeader, which sets the read-only and hidden flags from the file.
    if (setflags)
        ClearFlags();
    // Taken over the whole text, after any conversion, so HoldsTheSame also tells apart files that
    // differ only in their settings.
    m_content = std::hash<std::string>()(file.text);
    LoadHeader(&xml);
    return OS_STS_SUCCESS;
}

EOSSTS CDbProfileItem::LoadHeader(COsXml* xml)
{
    // The element "id" holds the profile's name and goes to m_name; the identifier that
    // SetProfileHidden compares comes from "profileid".
    const struct {
        const char* element;
        char* field;
        int size;
    } texts[] = {
        {"id", m_name, sizeof m_name},         {"driverversion", m_version, sizeof m_version},
        {"family", m_family, sizeof m_family}, {"group", m_group, sizeof m_group},
        {"profileid", m_id, sizeof m_id},      {"type", m_type, sizeof m_type},
    };
    // The iterator moves xml itself, so inside the loop xml stands on the child, and the reads
    // below need no other cursor.
    for (DbXmlChildren child(*xml); child.Next();) {
        const std::string element = DbXmlName(*xml);
        // Only the exact word "true" counts. Other text, such as "TRUE" or "1", and content that
        // can't be read give false.
        const auto istrue = [&] {
            char word[8] = "";
            return xml->NodeGetContent(word, sizeof word) == OS_STS_SUCCESS && strcmp(word, "true") == 0;
        };
        // A content that doesn't fit leaves the field as it is.
        for (const auto& text : texts)
            if (element == text.element)
                xml->NodeGetContent(text.field, text.size);
        if (element == "readonly") {
            m_readonly = istrue();
        } else if (element == "hidden") {
            SetProfileHidden(istrue());
        } else if (element == "graphicfilename") {
            // Read into a local buffer first, so that an empty or oversized name leaves the
            // current picture as it is. The folder follows from the path mode, not from what the
            // file says.
            char name[sizeof m_graphicfilename] = "";
            if (xml->NodeGetContent(name, sizeof name) == OS_STS_SUCCESS && name[0]) {
                const EOSPATH folder =
                    m_pathmode == OS_CFGPATHMODE_LEGACY   ? OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_LEGACY
                    : m_pathmode == OS_CFGPATHMODE_SHARED ? OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_SHARED
                                                          : OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER;
                SetGraphicFilename(DbProfilePath(folder, DbFileName(name)).c_str());
            }
        } else if (element.starts_with("l_")) {
            AddName(element.c_str(), *xml);
        }
    }
    return OS_STS_SUCCESS;
}

// The first name in a language counts.
void CDbProfileItem::AddName(const char* language, COsXml& xml)
{
    constexpr size_t kMostNames = 32;
    // Renamed before the search for duplicates, so a file with both spellings keeps whichever
    // comes first.
    if (strcmp(language, "l_ja_jpn") == 0) {
        OsLogDebug("LoadHeader: switch to l_jp_jpn");
        language = "l_jp_jpn";
    }
    for (const DbProfileName& name : m_names)
        if (strcmp(name.language, language) == 0)
            return;
    DbProfileName name = {};
    // The language must leave room for its end: at most 15 characters fit into the 16 bytes, and
    // the strcpy below relies on this check.
    if (m_names.size() >= kMostNames || strlen(language) >= sizeof name.language)
        return;
    strcpy(name.language, language);
    xml.NodeGetContent(name.text, sizeof name.text);
    m_names.push_back(name);
}

// Reports

// The picture may lie with the user's profiles or with the installed ones, and both may have one of that name.
const char* CDbProfileItem::FindGraphic()
{
    // No picture was named, so there is nothing to search for.
    if (!m_graphicfilename[0])
        return m_graphicfilename;
    const std::string name = DbFileName(m_graphicfilename);
    std::string places[] = {
        DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER, name.c_str()),
        DbProfilePath(OS_PATH_READABLE_FOLDER_MODELDIR_PROFILES_INSTALLED, name.c_str()),
    };
    // The profile's own kind is searched first: the user's folder for a user's profile, the
    // installed one otherwise. With a picture of the same name in both, this order decides.
    if (!m_user)
        std::swap(places[0], places[1]);
    for (const std::string& path : places) {
        if (COsFile::Exists(path.c_str())) {
            // The path found replaces the stored one, so GetGraphicFilename gives it from now on.
            // The result points into the item and changes with the next call that sets the
            // picture.
            SetGraphicFilename(path.c_str());
            return m_graphicfilename;
        }
    }
    OsLogDebug("We had problems finding this graphic file, so we're clearing it...<%s>", m_graphicfilename);
    // Once cleared, later calls return at once, even if the file comes back, until a picture is
    // set again.
    m_graphicfilename[0] = '\0';
    return m_graphicfilename;
}

// The start and the end of the element must be of the same kind, so both tests of asdocument have
// to agree. Without a task writer nothing is reported.
void CDbProfileItem::ProfileItem(bool iscurrent, int depth, bool asdocument)
{
    if (!m_task)
        return;
    if (asdocument)
        m_task->StartNonTask("profileitem", depth);
    else
        m_task->StartCommand("profileitem", depth);
    // The value is the name by which the profile is chosen, including a stored number; the text is
    // the one shown in the user's language.
    DbAddCdata(*m_task, "value", GetName());
    DbAddCdata(*m_task, "text", GetLocaleText(nullptr));
    // IsProfileModified is asked for the current profile alone; any other one is "normal".
    m_task->AddArgument("profilestate", !iscurrent ? "normal" : IsProfileModified() ? "modified" : "current");
    m_task->AddArgument("readonly", m_readonly ? "true" : "false");
    m_task->AddArgument("default", m_default ? "true" : "false");
    DbAddPlain(*m_task, "profileid", m_id);
    // Reporting can change the item, since the search rewrites or clears the picture's path.
    DbAddCdata(*m_task, "graphicfilename", FindGraphic());
    if (asdocument)
        m_task->FinalizeNonTask("profileitem");
    else
        m_task->FinalizeCommand("profileitem");
}

// Treats the item as the current profile. A hidden one yields an empty reportprofileitem element,
// not null; null means that there is no task writer. The text returned is the writer's own buffer.
const char* CDbProfileItem::ReportProfileItem(int depth)
{
    if (!m_task)
        return nullptr;
    m_task->StartNonTask("reportprofileitem", depth);
    if (!m_hidden)
        ProfileItem(true, depth + 1, false);
    m_task->FinalizeNonTask("reportprofileitem");
    return m_task->GetTaskBuffer();
}

// Shows the stored fields directly, so m_name appears here without the number that GetName may
// give.
void CDbProfileItem::Dump()
{
    const struct {
        const char* label;
        const char* text;
    } texts[] = {
        {"m_szId..........................", m_id},      {"m_szName........................", m_name},
        {"m_szVersion.....................", m_version}, {"m_szFamily......................", m_family},
        {"m_szGroup.......................", m_group},   {"m_szFilename....................", m_filename},
        {"m_szType........................", m_type},    {"m_szGraphicFilename................", m_graphicfilename},
    };
    const struct {
        const char* label;
        bool flag;
    } flags[] = {
        {"m_blIsProfileDatabaseResource...", m_databaseresource}, {"m_blIsProfileDefault............", m_default},
        {"m_blIsProfileHidden.............", m_hidden},           {"m_blIsProfileInstalled..........", m_installed},
        {"m_blIsProfileReadonly...........", m_readonly},         {"m_blIsProfileUser...............", m_user},
        {"m_blIsProfileFiltered...........", m_filtered},
    };
    for (const auto& text : texts)
        OsLogError("dmp>>> %s<%s>", text.label, text.text);
    for (const auto& flag : flags)
        OsLogError("dmp>>> %s<%s>", flag.label, flag.flag ? "true" : "false");
    for (const DbProfileName& name : m_names)
        OsLogError("dmp>>> %s........................<%s>", name.language, name.text);
}

void CDbProfileItem::DumpProfile(const char* label, const char* text, unsigned size)
{
    // The text needs no terminating null: its size bounds the view, and the precision in the
    // format, which has to be an int, bounds the output.
    const std::string_view document = DbWithoutMark({text, size});
    OsLogDebug("%s Profile>>> %.*s", label, static_cast<int>(document.size()), document.data());
}
