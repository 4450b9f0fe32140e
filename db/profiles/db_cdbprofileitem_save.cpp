// Writes a profile to its file and changes what is already there. Full saves check permission,
// generate a fresh document, carry over parts of the former file and write the result; with a
// shared profile they end in FinishSave. Renaming, hiding and keeping a number go through
// ChangeHeader instead, which edits the existing file and leaves its settings alone. At the end,
// single groups of values are written to temporary files that have no bearing on the profile's
// own.
#define OS_UNIT "db_cdbprofilelist"
// One profile's own file.

#include <algorithm>
#include <cstring>

#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/profiles/db_profileparts.h"
#include "db/profiles/db_profiles.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// Writes a document to a new file in the log folder.
EOSSTS SaveTemporary(COsXmlTask& document, const char* prefix, char (&path)[512])
{
    const char* const folder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    // path is a reference to the array, so sizeof gives its 512 bytes and not the size of a
    // pointer.
    const EOSSTS status = COsFile::GetTempName(folder, path, prefix, sizeof path);
    if (status != OS_STS_SUCCESS)
        return status;
    return COsFile::WriteFile(path, document.GetTaskBuffer(), false, false, -1, document.Size());
}

}  // namespace

// The two refusals differ: OS_STS_FAIL means the profile isn't one of the user's, OS_STS_NODATA
// that the configuration locks profiles. Callers treat any non-zero status as a refusal.
EOSSTS CDbProfileItem::CheckSave() const
{
    if (!m_user) {
        OsLogSerious("Attempt to save an invalid profile...");
        return OS_STS_FAIL;
    }
    if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKPROFILES)) {
        OsLogDebug("Save denied by ProfileConfig...");
        return OS_STS_NODATA;
    }
    return OS_STS_SUCCESS;
}

bool CDbProfileItem::Generate(DbProfileParts& document)
{
    COsXmlTask task(nullptr, kDbProfileBytes);
    const bool done =
        Generate("profilenormalsave", &task) == OS_STS_SUCCESS && document.Take({task.GetTaskBuffer(), task.Size()});
    if (!done)
        OsLogError("Generate failed...");
    return done;
}

EOSSTS CDbProfileItem::Write(const DbProfileParts& document)
{
    const std::string text = document.Text();
    if (DbSaveDocument(m_filename, text) != OS_STS_SUCCESS) {
        OsLogError("Write failed...<%s>", m_filename);
        return OS_STS_FAIL;
    }
    // Remembered only once the file is written, so that after a failed write m_content still
    // describes the former file.
    m_content = std::hash<std::string>()(DbSoundText(text));
    return OS_STS_SUCCESS;
}

// The current settings are the saved ones from now on.
EOSSTS CDbProfileItem::FinishSave(CDbProfileItem* share)
{
    // The profile's file is already written at this point. The first step that fails ends the
    // sequence, and its error reaches the caller although the new file stays.
    EOSSTS status = share->SaveShare();
    if (status != OS_STS_SUCCESS) {
        OsLogError("SaveShare failed...");
        return status;
    }
    status = ResetAllProfileNotifications();
    if (status != OS_STS_SUCCESS) {
        OsLogError("ResetAllProfileNotifications failed...");
        return status;
    }
    if (m_database->SorterSaveProfile() != OS_STS_SUCCESS) {
        OsLogError("SorterSaveProfile failed...");
        return OS_STS_FAIL;
    }
    SetProfileContainer();
    return OS_STS_SUCCESS;
}

EOSSTS CDbProfileItem::Save(CDbProfileItem* share)
{
    if (const EOSSTS refused = CheckSave())
        return refused;
    DbProfileParts document;
    DbProfileParts former;
    if (!Generate(document))
        return OS_STS_FAIL;
    if (former.Read(m_filename)) {
        // Generate supplies the settings, while the header stays that of the file. The hidden word
        // is set after TakeHeader, so that m_hidden has the last word over whatever the header
        // brings along.
        document.TakeHeader(former);
        document.SetWord("hidden", m_hidden ? "true" : "false");
        document.KeepUnknown(former, m_database);
    }
    const EOSSTS status = Write(document);
    if (status != OS_STS_SUCCESS)
        return status;
    NoteSaved();
    return FinishSave(share);
}

EOSSTS CDbProfileItem::SaveNew(CDbProfileItem* share, const CDbProfileItem* installed)
{
    if (const EOSSTS refused = CheckSave())
        return refused;
    // Done before Generate, so that the picture's final path, or none, is settled when the
    // document is made.
    KeepGraphic();
    DbProfileParts document;
    DbProfileParts former;
    if (!Generate(document))
        return OS_STS_FAIL;
    // With share, the generated settings stand and only unknown parts come from the installed
    // file. Without it, the settings themselves are taken from there.
    if (installed && installed->m_filename[0] && former.Read(installed->m_filename)) {
        if (share)
            document.KeepUnknown(former, m_database);
        else
            document.TakeSettings(former);
    }
    // Without share, installed must not be null.
    if (!share)
        m_revision = installed->m_revision;
    const EOSSTS status = Write(document);
    return status == OS_STS_SUCCESS && share ? FinishSave(share) : status;
}

// What the file holds else stays. When there is none any more, the profile is written anew.
EOSSTS CDbProfileItem::ChangeHeader(const std::function<void(DbProfileParts& document)>& change)
{
    if (const EOSSTS refused = CheckSave())
        return refused;
    DbProfileParts document;
    if (!document.Read(m_filename) && !Generate(document))
        return OS_STS_FAIL;
    document.SetWord("hidden", m_hidden ? "true" : "false");  // one that another program has deleted comes back
    // Runs after the hidden word is set, so a change can override it. Hide depends on this:
    // m_hidden is still false while its change writes "true".
    change(document);
    return Write(document);
}

// A picture from elsewhere is copied to the user's pictures, so that it stays when its source goes. What has its name there
// belongs to other profiles, so another picture gets another name.
void CDbProfileItem::KeepGraphic()
{
    if (!m_graphicfilename[0])
        return;
    const std::string folder = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER);
    if (strncmp(m_graphicfilename, folder.c_str(), folder.size()) == 0) {
        // Already among the user's pictures, so nothing is copied; a path whose file has gone is
        // dropped.
        if (!COsFile::Exists(m_graphicfilename))
            m_graphicfilename[0] = '\0';
        return;
    }
    const std::string name = DbFileName(m_graphicfilename);
    // Without a dot, rfind gives npos and min turns it into the length, so the number goes at the
    // end: "scan.png" becomes "scan (2).png" and "scan" becomes "scan (2)".
    const size_t dot = std::min(name.rfind('.'), name.size());
    std::string copy = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER, name.c_str());
    for (int number = 2; COsFile::Exists(copy.c_str()) && !DbIsSameFile(copy.c_str(), m_graphicfilename); ++number)
        copy = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER,
                             (name.substr(0, dot) + " (" + std::to_string(number) + ")" + name.substr(dot)).c_str());
    // If the file exists after the loop, it is the one DbIsSameFile accepted, and it is used
    // without copying again.
    if (COsFile::Exists(copy.c_str()) || DbCopyFile(m_graphicfilename, copy.c_str()) == OS_STS_SUCCESS)
        return SetGraphicFilename(copy.c_str());
    OsLogError("failed to copy graphic...");
    OsLogError("src: %s", m_graphicfilename);
    OsLogError("dst: %s", copy.c_str());
    m_graphicfilename[0] = '\0';
}

// Null for name or graphicfilename leaves that part alone. The members change first because the
// document is filled from them, hence the copies kept to undo it when the write fails.
EOSSTS CDbProfileItem::Rename(const char* name, const char* graphicfilename, const CDbProfileItem* installed)
{
    const std::string formername = m_name;
    const std::string formergraphic = m_graphicfilename;
    const std::vector<DbProfileName> formernames = m_names;
    // Going back to the installed profile's shown name brings back its names in the other
    // languages too.
    if (name && installed && strcmp(installed->GetLocaleText(nullptr), name) == 0)
        TakeNames(*installed);
    else if (name)
        SetOnlyName(name);
    if (graphicfilename) {
        SetGraphicFilename(graphicfilename);
        KeepGraphic();
    }
    const EOSSTS status = ChangeHeader([&](DbProfileParts& document) {
        if (name) {
            document.SetText("id", m_name);
            // Without this, languages the new names don't cover would keep the old name in the
            // file.
            document.DropNames();
            for (const DbProfileName& one : m_names)
                document.SetText(one.language, one.text);
        }
        // Only the file name is stored, without its folder.
        if (graphicfilename)
            document.SetText("graphicfilename", DbFileName(m_graphicfilename));
    });
    if (status != OS_STS_SUCCESS) {
        OsLogSerious("Save failed...");
        // Its file still has them.
        SetName(formername.c_str());
        SetGraphicFilename(formergraphic.c_str());
        m_names = formernames;
    } else if (name) {
        SetNumber(0, /*isstored=*/false);  // the new name is free
    }
    return status;
}

// Makes the number part of the stored name. The names by language go, since they would be shown
// without it. If the file can't be loaded, differs from this profile or can't be written, the
// profile keeps its number as before.
void CDbProfileItem::KeepNumber()
{
    // Another program may have changed or deleted the file since it was read.
    CDbProfileItem stored(m_pathmode, m_filename, /*graphicfilename=*/nullptr, m_database, /*task=*/nullptr);
    if (stored.Load(/*headeronly=*/false, /*setflags=*/true, /*convertini=*/false, /*convertonly=*/false,
                    /*hidedefault=*/false) != OS_STS_SUCCESS ||
        !stored.HoldsTheSame(*this))
        return;
    const std::string name = m_numbered;
    const EOSSTS status = ChangeHeader([&](DbProfileParts& document) {
        document.SetText("id", name);
        document.DropNames();
    });
    if (status != OS_STS_SUCCESS)
        return;
    SetOnlyName(name.c_str());
    SetNumber(0, /*isstored=*/false);
}

EOSSTS CDbProfileItem::Hide()
{
    const EOSSTS status = ChangeHeader([](DbProfileParts& document) { document.SetWord("hidden", "true"); });
    // Set only after the write, so that a refused or failed change leaves the profile visible.
    if (status == OS_STS_SUCCESS)
        SetProfileHidden(true);
    return status;
}

// The values of one group in a file of their own

const char* CDbProfileItem::ReportDataFile(const char* group)
{
    if (!group) {
        OsLogSerious("a_szGroup is null...");
        return nullptr;
    }
    if (!m_task || Generate(group, m_task) != OS_STS_SUCCESS) {
        OsLogSerious("Generate failed...");
        return nullptr;
    }
    char path[512] = "";
    if (SaveTemporary(*m_task, "rdf", path) != OS_STS_SUCCESS) {
        OsLogSerious("Write failed...");
        return nullptr;
    }
    // Taken before m_task is reused for the reply, whose own size would otherwise be reported as
    // datasize.
    const size_t size = m_task->Size();
    m_task->StartNonTask("reportdatafile", 1);
    DbAddPlain(*m_task, "id", group);
    DbAddPlain(*m_task, "filename", path);
    m_task->AddArgument("datasize", size);
    m_task->FinalizeNonTask("reportdatafile");
    // Points into m_task, so it is to be read before the task is used again.
    return m_task->GetTaskBuffer();
}

EOSSTS CDbProfileItem::Save(const char* group, char* filename, unsigned filenamesize, unsigned* size)
{
    constexpr unsigned kSmallestName = 16;
    // The order matters: each pointer is tested for null before its first character is read.
    // filename receives the path, yet it must not be empty on entry either.
    const char* const problem = !group || !group[0]            ? "a_szGroup is null or empty..."
                                : !filename || !filename[0]    ? "a_szFilename is null or empty..."
                                : filenamesize < kSmallestName ? "a_u32FilenameSize is too small..."
                                                               : nullptr;
    if (problem) {
        OsLogSerious("%s", problem);
        return OS_STS_FAIL;
    }
    COsXmlTask document(nullptr, kDbProfileBytes);
    const EOSSTS status = Generate(group, &document);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Generate failed...");
        return status;
    }
    char path[512] = "";
    if (SaveTemporary(document, "gdf", path) != OS_STS_SUCCESS || !COsString::SStrCpy(filename, filenamesize, path)) {
        OsLogError("Write failed...<%s>", m_filename);
        return OS_STS_FAIL;
    }
    // The size is optional; callers that don't need it pass null.
    if (size)
        *size = static_cast<unsigned>(document.Size());
    return OS_STS_SUCCESS;
}
