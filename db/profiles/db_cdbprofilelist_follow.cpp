#define OS_UNIT "db_cdbprofilelist"
// The list of profiles follows the user's folder, which every program of the computer changes.

#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <set>
#include <vector>

#include "db/profiles/db_cdbprofilelistimpl.h"
#include "db/profiles/db_profiles.h"
#include "os/core/text/os_coslocale.h"
#include "os/files/os_sharedpath.h"

std::shared_ptr<DbProfileFolder> CDbProfileListImpl::LockFolder()
{
    constexpr int kWaitMs = 5000;  // everybody can hold the lock: then it goes on without
    std::shared_ptr<DbProfileFolder> turn = m_turn.lock();
    if (!turn)
        m_turn = turn = std::make_shared<DbProfileFolder>(LOCK_EX, kWaitMs);
    return turn;
}

std::shared_ptr<DbProfileFolder> CDbProfileListImpl::TakeTurn()
{
    std::shared_ptr<DbProfileFolder> turn = LockFolder();
    Follow();
    return turn;
}

void CDbProfileListImpl::Follow()
{
    FollowFolder();
    FollowLanguage();
}

void CDbProfileListImpl::FollowFolder()
{
    constexpr int kAttempts = 10;
    const std::string folder = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_SHARED);
    for (int attempt = 0; attempt < kAttempts; ++attempt) {
        struct stat status;
        if (OsPathStat(folder.c_str(), &status) != 0)
            return;
        const OsFileStamp now(status);
        if (now == m_folder)
            return;
        const DbFolderWatch watch(folder);
        m_folder = now;
        ReadFolder();
        if (m_files.empty())
            m_folder = {};        // perhaps it couldn't be opened
        if (!watch.HasChanged())  // an import exchanges the folder
            return;
    }
}

void CDbProfileListImpl::ReadFolder()
{
    constexpr size_t kMostProfiles = 1000;  // of all users
    const Files former = std::exchange(m_files, {});
    const uid_t user = geteuid();
    OsDamagedFiles damaged;
    const std::vector<OsSharedFile> files =
        OsListSharedFiles(DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_SHARED), kDbProfileEnding, kMostProfiles);
    m_full = files.size() == kMostProfiles && !files.back().foreign;
    for (const OsSharedFile& found : files) {
        if (damaged.AreEnough(found))
            break;
        File file = {found.stamp, false, found.owner == user || (!found.foreign && user == 0), m_files.size()};
        const auto known = former.find(found.path);
        if (known != former.end() && known->second.stamp == found.stamp) {
            file.damaged = known->second.damaged;
        } else if (!ReadFile(found.path, file)) {
            m_folder = {};  // read it again at the next command
            continue;
        }
        if (file.damaged)
            damaged.Add();
        m_files.emplace(found.path, file);
    }
    RemoveMissing();
    Sort();
    if (!HasChosen())
        m_current = FindFirst();
    if (!m_filteredtype.empty())
        FilterProfilesByType(std::string(m_filteredtype).c_str());
    TellApart();
    if (m_items[0]->RefreshShare() && !HasChosen())
        m_items[0]->ApplyShared();
}

// False when the current profile has been deleted: it stays as it is until another one is chosen.
bool CDbProfileListImpl::ReadFile(const std::string& path, File& file)
{
    unsigned slot = Find([&](const CDbProfileItem& item) { return path == item.GetFilename(); });
    CDbProfileItem* item = NewItem(OS_CFGPATHMODE_SHARED, path.c_str());
    if (!item)
        return true;
    if (item->Load(/*headeronly=*/false, /*setflags=*/true, /*convertini=*/true, /*convertonly=*/false,
                   /*hidedefault=*/false) != OS_STS_SUCCESS) {
        OsLogSerious("Load failed...<%s>", path.c_str());
        OsDelete(item);
        file.damaged = true;
        return true;
    }
    const unsigned installed = FindInstalled(*item);
    const bool iscurrent = HasChosen() && (m_current == slot || m_current == installed);
    const bool isdeleted = iscurrent && item->IsProfileHidden() && !Current()->IsProfileHidden();
    if (isdeleted || (slot < kSlots && item->HoldsTheSame(*m_items[slot]))) {
        OsDelete(item);
        return !isdeleted;
    }

    if (slot < kSlots)
        OsDelete(m_items[slot]);
    else
        slot = static_cast<unsigned>(std::find(m_items, m_items + kSlots, nullptr) - m_items);
    if (slot == kSlots) {
        OsLogSerious("Too many profiles...%u <%s>", kSlots, path.c_str());
        OsDelete(item);
        return true;
    }
    m_items[slot] = item;
    item->SetProfileUser();
    if (installed < kSlots)
        StandIn(*item, *m_items[installed]);
    if (iscurrent && !item->IsProfileHidden())
        m_current = slot;
    return true;
}

unsigned CDbProfileListImpl::FindInstalled(const CDbProfileItem& version) const
{
    if (SkipsInstalled())
        return kSlots;
    return Find([&](const CDbProfileItem& item) {
        return item.IsProfileInstalled() && !item.IsProfileUser() && strcmp(item.GetId(), version.GetId()) == 0;
    });
}

// A user's profile with the id of an installed one is his version of it: the original is hidden, also when he deleted it
// and the version is hidden too.
void CDbProfileListImpl::StandIn(CDbProfileItem& version, CDbProfileItem& installed)
{
    if (installed.IsProfileDefault())
        version.SetProfileDatabaseResource();
    version.SetProfileInstalled();
    version.FixLocale(&installed);
    installed.SetProfileHidden(true);
}

bool CDbProfileListImpl::IsGone(const CDbProfileItem& item) const
{
    if (item.IsProfileUser()) {
        const auto file = m_files.find(item.GetFilename());
        return file == m_files.end() || file->second.damaged;
    }
    const std::string deleted = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_SHARED,
                                              (item.GetId() + std::string(kDbProfileEnding)).c_str());
    return !item.IsProfileHidden() && !m_files.contains(deleted) && COsFile::Exists(deleted.c_str());
}

void CDbProfileListImpl::RemoveMissing()
{
    for (unsigned slot = kSlots; slot-- > 0;) {
        const CDbProfileItem* const item = m_items[slot];
        if (!item || !item->IsProfileUser() || !IsGone(*item))
            continue;
        const unsigned installed = FindInstalled(*item);
        const bool hasother =
            Find([&](const CDbProfileItem& other) {
                return &other != item && other.IsProfileUser() && strcmp(other.GetId(), item->GetId()) == 0;
            }) < kSlots;
        const bool isback = installed < kSlots && !hasother && !m_items[installed]->IsProfileFiltered();
        if (slot == m_current && HasChosen()) {
            if (!isback || COsFile::Exists(item->GetFilename())) {  // damaged, or deleted: its file stays, hidden
                m_folder = {};
                continue;
            }
            m_current = installed;  // another program has restored it
        }
        if (isback)
            m_items[installed]->SetProfileHidden(false);
        RemoveSlot(slot);
        if (slot < m_current)
            --m_current;
    }
}

// In the order of a program that begins now.
void CDbProfileListImpl::Sort()
{
    const CDbProfileItem* const current = Current();
    std::vector<std::pair<size_t, CDbProfileItem*>> places;
    for (CDbProfileItem* const item : m_items) {
        if (!item)
            break;
        const auto file = m_files.find(item->GetFilename());
        const bool isinstalled = !item->IsProfileUser() && (item->IsProfileInstalled() || item->IsProfileDefault());
        places.emplace_back(isinstalled ? 0 : file == m_files.end() ? SIZE_MAX : file->second.place + 1, item);
    }
    std::ranges::stable_sort(places, {}, &std::pair<size_t, CDbProfileItem*>::first);
    for (size_t slot = 0; slot < places.size(); ++slot) {
        m_items[slot] = places[slot].second;
        if (m_items[slot] == current)
            m_current = static_cast<unsigned>(slot);
    }
}

// The session's language comes only after the load, and may change.
void CDbProfileListImpl::FollowLanguage()
{
    if (g_poslocale && g_poslocale->GetLanguageId(nullptr) != m_language)
        TellApart();
}

// Who chooses, saves or deletes a profile names it. A former version's may have the name of one of today's, and two programs
// may have used the same one; such a profile is shown as "Color (2)". Its file takes the number over, or the profile would
// have the name of another one when that has gone; but not a file of another user.
void CDbProfileListImpl::TellApart()
{
    m_language = g_poslocale ? g_poslocale->GetLanguageId(nullptr) : 0;
    std::set<std::string> all;  // a number makes none of these
    for (CDbProfileItem* const item : m_items) {
        if (!item || item->IsProfileHidden())
            continue;
        item->SetNumber(0, /*isstored=*/false);
        all.insert({item->GetName(), item->GetLocaleText(nullptr)});
    }
    std::set<std::string> stored;
    std::set<std::string> shown;
    enum Rank { kFixed, kCopy, kOwn, kConverted, kKept };
    const auto rank = [this](const CDbProfileItem& item) {
        // Somebody has kept a copy of the file: "<id> (copy).profile". One that has been deleted gives way like that.
        const bool iskept =
            item.GetDriverVersion()[0] && DbFileName(item.GetFilename()) != item.GetId() + std::string(kDbProfileEnding);
        return !item.IsProfileUser() || item.IsProfileReadonly() ? kFixed
               : iskept || IsGone(item)                          ? kKept
               : item.IsProfileInstalled()                       ? kCopy
               : item.GetDriverVersion()[0]                      ? kOwn
                                                                 : kConverted;
    };
    for (const Rank turn : {kFixed, kCopy, kOwn, kConverted, kKept}) {
        for (CDbProfileItem* const item : m_items) {
            if (!item || item->IsProfileHidden() || rank(*item) != turn)
                continue;
            const bool isstored = stored.contains(item->GetName());
            if (turn != kFixed && (isstored || shown.contains(item->GetLocaleText(nullptr)))) {
                int number = 2;
                for (item->SetNumber(number, isstored); all.contains(item->GetLocaleText(nullptr));)
                    item->SetNumber(++number, isstored);
                all.insert(item->GetLocaleText(nullptr));
                if (isstored)
                    KeepNumber(*item);
            }
            stored.insert(item->GetName());
            shown.insert(item->GetLocaleText(nullptr));
        }
    }
}

void CDbProfileListImpl::KeepNumber(CDbProfileItem& item)
{
    const auto file = m_files.find(item.GetFilename());
    if (file == m_files.end() || !file->second.own)
        return;
    const auto turn = LockFolder();
    item.KeepNumber();
}
