#define OS_UNIT "db_cdbprofilelist"
// One profile's own file.

#include <cstring>

#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/profiles/db_profiles.h"
#include "os/core/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// Writes a document to a new file in the log folder.
EOSSTS SaveTemporary(COsXmlTask& document, const char* prefix, char (&path)[512])
{
    const char* const folder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    const EOSSTS status = COsFile::GetTempName(folder, path, prefix, sizeof path);
    if (status != OS_STS_SUCCESS)
        return status;
    return COsFile::WriteFile(path, document.GetTaskBuffer(), false, false, -1, document.Size());
}

}  // namespace

EOSSTS CDbProfileItem::Save(CDbProfileItem* share)
{
    if (!m_user) {
        OsLogSerious("Attempt to save an invalid profile...");
        return OS_STS_FAIL;
    }
    if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKPROFILES)) {
        OsLogDebug("Save denied by ProfileConfig...");
        return OS_STS_NODATA;
    }
    KeepGraphic();

    COsXmlTask document(nullptr, kDbProfileBytes);
    EOSSTS status = Generate("profilenormalsave", &document);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Generate failed...");
        return status;
    }
    if (DbSaveDocument(m_filename, document) != OS_STS_SUCCESS) {
        OsLogError("Write failed...<%s>", m_filename);
        return OS_STS_FAIL;
    }
    NoteSaved();
    if (share) {
        status = share->SaveShare();
        if (status != OS_STS_SUCCESS) {
            OsLogError("SaveShare failed...");
            return status;
        }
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

// A picture from elsewhere is copied to the user's pictures, so that it stays when its source goes.
void CDbProfileItem::KeepGraphic()
{
    if (!m_graphicfilename[0])
        return;
    const std::string folder = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER);
    if (strncmp(m_graphicfilename, folder.c_str(), folder.size()) == 0) {
        if (!COsFile::Exists(m_graphicfilename))
            m_graphicfilename[0] = '\0';
        return;
    }
    const std::string copy =
        DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER, DbFileName(m_graphicfilename));
    if (DbCopyFile(m_graphicfilename, copy.c_str()) == OS_STS_SUCCESS)
        return SetGraphicFilename(copy.c_str());
    OsLogError("failed to copy graphic...");
    OsLogError("src: %s", m_graphicfilename);
    OsLogError("dst: %s", copy.c_str());
    m_graphicfilename[0] = '\0';
}

EOSSTS CDbProfileItem::Rename(const char* name, const char* graphicfilename, const CDbProfileItem* installed)
{
    if (!name) {
        OsLogSerious("a_szNewName is null...");
        return OS_STS_FAIL;
    }
    const std::string formername = m_name;
    const std::string formergraphic = m_graphicfilename;
    const std::vector<DbProfileName> formernames = m_names;
    const bool changed = strcmp(GetLocaleText(nullptr), name) != 0;
    SetName(name);
    if (graphicfilename)
        SetGraphicFilename(graphicfilename);
    if (installed)
        FixLocale(installed, changed);
    const EOSSTS status = Save(nullptr);
    if (status != OS_STS_SUCCESS) {
        OsLogSerious("Save failed...");
        // Its file still has them.
        SetName(formername.c_str());
        SetGraphicFilename(formergraphic.c_str());
        m_names = formernames;
    }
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
    const size_t size = m_task->Size();
    m_task->StartNonTask("reportdatafile", 1);
    DbAddPlain(*m_task, "id", group);
    DbAddPlain(*m_task, "filename", path);
    m_task->AddArgument("datasize", size);
    m_task->FinalizeNonTask("reportdatafile");
    return m_task->GetTaskBuffer();
}

EOSSTS CDbProfileItem::Save(const char* group, char* filename, unsigned filenamesize, unsigned* size)
{
    constexpr unsigned kSmallestName = 16;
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
    if (size)
        *size = static_cast<unsigned>(document.Size());
    return OS_STS_SUCCESS;
}
