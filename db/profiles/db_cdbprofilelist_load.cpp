// Builds the list of profiles in fixed slots that this object owns. Load empties it, puts the
// driver's default into slot 0, then appends installed files and the shared one, with a counter
// handed from step to step as the next free slot. Profiles of a former family are converted in
// between without taking a slot. Only then is a current profile chosen, since that choice searches
// the filled slots. A file that can't be loaded is logged and passed over, while a lack of memory
// ends the load.
#define OS_UNIT "db_cdbprofilelist"
// Finds the profiles of the open scanner: from the driver itself, from the model's folder and from the user's.

#include <cstring>

#include "db/core/db_cfg.h"
#include "db/core/settings/db_cdbstamps.h"
#include "db/profiles/db_cdbprofilelistimpl.h"
#include "db/profiles/db_profilefolder.h"
#include "db/profiles/db_profiles.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// Profiles that the driver itself made have the time of their creation as id and file name.
bool IsScannerProfileFile(const char* name)
{
    // The prefix stands for the century: a file made in 2024 begins with "2024". Nothing after the
    // first two characters is looked at.
    return strncmp(name, "20", 2) == 0;
}

}  // namespace

CDbProfileListImpl::CDbProfileListImpl(CDatabase* database, unsigned capacity)
    : m_database(database), m_loadtext(OsAlloc(COsMem::ReportimageSize())),
      m_report(OsNew<COsXmlTask>(nullptr, kDbProfileBytes))
{
    // A failed allocation is only logged and the object lives on, so later code has to test
    // m_loadtext before it uses it.
    if (!m_loadtext)
        OsLogSerious("OsMemReportimageAlloc failed...");
    if (!m_report)
        OsLogSerious("OsMemNew failed...");
    if (capacity >= kSlots)
        OsLogSerious("Increase the size of m_apdbprofilelist...");
    // Has to come before FirstRunCopy, which reads this setting and copies nothing when it isn't
    // empty.
    COsCfg::SetZorProfilesDir(database ? database->GetInterfaceopen() : nullptr);
    OsLogDebug("Profile directory: %s", DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER).c_str());
    FirstRunCopy();
}

CDbProfileListImpl::~CDbProfileListImpl()
{
    // The items go first, because NewItem gave each of them a pointer to m_report.
    for (CDbProfileItem*& item : m_items)
        OsDelete(item);
    OsDelete(m_report);
}

// A user who gets a folder of his own takes the profiles along that were common before, once.
void CDbProfileListImpl::FirstRunCopy()
{
    const std::string legacy = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_LEGACY);
    const std::string marker = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_LEGACY, "profilescopied.txt");
    const std::string shared = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_SHARED);
    // Who has no home has none of his own, either. What follows would take stamps away from everybody.
    if (legacy == shared)
        return;
    // The marker lies in the folder that is copied from, so emptying the new folder later doesn't
    // start another copy.
    if (*COsCfg::GetZorProfilesDir() || !COsFile::Exists(legacy.c_str()) || !COsCfg::UseUsersFolder(false) ||
        COsCfg::PcIsServerSystem() || COsFile::Exists(marker.c_str()))
        return;

    if (!COsFile::Exists(shared.c_str()))
        COsFile::Create(shared.c_str());
    COsFile::CopyDirectory(legacy.c_str(), shared.c_str(), true);
    const std::string morestamps = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_SHARED, "stamps/more stamps");
    if (COsFile::Exists(morestamps.c_str()))
        COsFile::Delete(morestamps.c_str(), OS_FILETYPE_FOLDER, true);
    if (m_database && m_database->GetDbStamps())
        m_database->GetDbStamps()->StampGraphicRestore(/*onlycheck=*/false, /*ignoreconfiguration=*/true,
                                                       /*norefresh=*/true);
    // Created last: a run that is cut off before this point copies again the next time.
    COsFile file;
    file.Open(marker.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE);
}

int CDbProfileList::CheckConfig(EDBPROFILECONFIG mask)
{
    // Must stay outside DB_PROFILECONFIG_ALL, so that no masked setting can look like one that
    // wasn't read yet.
    constexpr int kNotRead = 2048;
    static int s_eprofileconfig = kNotRead;
    // Read once per process; later changes of the setting go unnoticed. The result is the matching
    // bits, not 0 or 1: a stored 6 gives 4 for mask 4, and 0 for mask 1.
    if (s_eprofileconfig == kNotRead)
        s_eprofileconfig = DbCfgNumber(DB_CFGTAG_FORCEPROFILECONFIG) & DB_PROFILECONFIG_ALL;
    return s_eprofileconfig & mask;
}

// Loading

EOSSTS CDbProfileListImpl::Load(bool headeronly, const char* text)
{
    // Null or empty text keeps the former one. Reload passes null, and so keeps the earlier choice
    // about installed profiles.
    if (text && text[0] && m_loadtext)
        COsString::SStrCpy(m_loadtext.get(), COsMem::ReportimageSize(), text);
    DbProfileFolder::TidyUpUnlessBusy();
    m_current = 0;
    m_applied = {};
    m_files.clear();
    m_folder = {};
    for (CDbProfileItem*& item : m_items)
        OsDelete(item);

    m_items[0] = NewItem(OS_CFGPATHMODE_USER, nullptr);
    if (!m_items[0])
        return OS_STS_FAIL;
    // The last argument hides the default whenever installed profiles are skipped; FindFirst then
    // has to look for another one. The caller's headeronly counts for this item alone, as LoadFile
    // reads its files in full.
    const EOSSTS status =
        m_items[0]->Load(headeronly, /*setflags=*/true, /*convertini=*/false, /*convertonly=*/false, SkipsInstalled());
    if (status != OS_STS_SUCCESS) {
        OsLogSerious("Load failed...");
        return status;
    }

    unsigned next = 1;
    if ((!SkipsInstalled() && LoadInstalled(next) != OS_STS_SUCCESS) || ConvertFormerFamily() != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    // This name doesn't end in ".profile", so a search by that ending misses it and it is loaded
    // by name. It may be absent.
    const std::string shared = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, "profile.shared");
    CDbProfileItem* loaded = nullptr;
    if (COsFile::Exists(shared.c_str()) && LoadFile(next, shared.c_str(), loaded) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    m_current = FindFirst();
    Follow();
    m_database->NotifyResetProfiles();
    // Reload clears this again, because it applies a profile itself.
    m_loadedbutnotset = true;
    return OS_STS_SUCCESS;
}

bool CDbProfileListImpl::SkipsInstalled() const
{
    // A plain text search: a blank inside the element or another spelling of "true" doesn't count.
    return m_loadtext && strstr(m_loadtext.get(), "<skipinstalledprofiles>true</skipinstalledprofiles>");
}

// The user's version of the default profile takes its place, also as the first one.
unsigned CDbProfileListImpl::FindFirst() const
{
    if (!m_items[0]->IsProfileHidden())
        return 0;
    const unsigned version = Find([this](const CDbProfileItem& item) {
        return item.IsProfileUser() && !item.IsProfileHidden() && strcmp(item.GetId(), m_items[0]->GetId()) == 0;
    });
    const unsigned visible = FindVisible();
    // Find and FindVisible give kSlots when nothing fits. With a hidden default, a visible profile
    // in slot 1 and the user's version in slot 3, the result is 3. If all are hidden it is 0, so
    // the index stays valid.
    return version < kSlots ? version : visible < kSlots ? visible : 0;
}

CDbProfileItem* CDbProfileListImpl::NewItem(EOSCFGPATHMODE pathmode, const char* filename, const char* graphicfilename)
{
    CDbProfileItem* const item = OsNew<CDbProfileItem>(pathmode, filename, graphicfilename, m_database, m_report);
    if (!item)
        OsLogSerious("OsMemNew failed...");
    return item;
}

// Success with a null loaded means that the file was passed over, for lack of a slot or because it
// couldn't be read; callers must test loaded. OS_STS_FAIL is left for a lack of memory.
EOSSTS CDbProfileListImpl::LoadFile(unsigned& next, const char* filename, CDbProfileItem*& loaded)
{
    loaded = nullptr;
    if (next >= kSlots) {
        OsLogSerious("Too many profiles...%u <%s>", kSlots, filename);
        return OS_STS_SUCCESS;
    }
    CDbProfileItem* item = NewItem(OS_CFGPATHMODE_USER, filename);
    if (!item)
        return OS_STS_FAIL;
    if (item->Load(false, true, /*convertini=*/false, false, false) != OS_STS_SUCCESS) {
        OsLogSerious("Load failed...<%s>", filename);
        OsDelete(item);
        return OS_STS_SUCCESS;
    }
    // The counter moves only for a loaded item, so no gaps arise: after a damaged file at slot 4,
    // the next good one gets slot 4.
    m_items[next++] = loaded = item;
    return OS_STS_SUCCESS;
}

EOSSTS CDbProfileListImpl::LoadInstalled(unsigned& next)
{
    const bool skipscanner = CDbProfileList::CheckConfig(DB_PROFILECONFIG_SKIPSCANNERPROFILES) != 0;
    for (DbFiles file(DbProfilePath(OS_PATH_READABLE_FOLDER_MODELDIR_PROFILES_INSTALLED, "*.profile")); file.Next();) {
        if (skipscanner && IsScannerProfileFile(file.Info().szName)) {
            OsLogDebug("skip scanner profile: %s", file.Info().szName);
            continue;
        }
        CDbProfileItem* loaded;
        if (LoadFile(next, file.Info().szPath, loaded) != OS_STS_SUCCESS)
            return OS_STS_FAIL;
        if (loaded)
            loaded->SetProfileInstalled();
    }
    return OS_STS_SUCCESS;
}

// Drivers of former families kept their profiles below their own folders: those of the folder used last are converted.
EOSSTS CDbProfileListImpl::ConvertFormerFamily()
{
    constexpr const char* kFamilies[] = {"zor_xaqrel", "zor_qomdar", "zor_yoxter", "wENDEL_20", "wENDEL_30"};
    const char* const logfolder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    bool former = false;
    for (const char* const family : kFamilies)
        former = former || strstr(logfolder, family);
    if (!former)
        return OS_STS_SUCCESS;

    char root[512] = "";
    // Two levels up from the log folder: /data/zor_qomdar/a/log leads to
    // /data/zor_qomdar/profiles.
    COsFile::PathAbsolute(root, sizeof root, (std::string(logfolder) + "/../..").c_str());
    COsFile::PathAppend(root, sizeof root, "profiles");
    std::string latest;
    OsTimeRecord time{};
    for (DbFiles folder(std::string(root) + "/*"); folder.Next();) {
        if (folder.Info().eosfiletype != OS_FILETYPE_FOLDER)
            continue;
        for (DbFiles file(std::string(folder.Info().szPath) + "/*.profile"); file.Next();) {
            // The newest single file decides for its whole folder: one with files from day 1 and
            // day 9 beats one with days 5 and 6. The first file found is taken whatever its time,
            // and on a tie the earlier find stays.
            if (latest.empty() || COsTime::GetDifference(&file.Info().ostimerecordModified, &time) > 0) {
                latest = folder.Info().szPath;
                time = file.Info().ostimerecordModified;
            }
        }
    }
    if (latest.empty())
        return OS_STS_SUCCESS;
    for (DbFiles file(latest + "/*.profile"); file.Next();) {
        // The item serves the conversion only and never enters m_items, so it is deleted here. One
        // failed file doesn't stop the others.
        CDbProfileItem* item = NewItem(OS_CFGPATHMODE_USER, file.Info().szPath);
        if (!item)
            return OS_STS_FAIL;
        const EOSSTS status = item->Load(/*headeronly=*/false, /*setflags=*/true, /*convertini=*/true, /*convertonly=*/true,
                                         /*hidedefault=*/false);
        OsDelete(item);
        if (status != OS_STS_SUCCESS)
            OsLogSerious("Load failed...<%s>", file.Info().szPath);
    }
    return OS_STS_SUCCESS;
}
