// Changes the profile files and the list in memory together: an operation first refuses what it
// can't do, then writes or deletes the file, and then adjusts the slots in m_items and m_current.
// Creating, saving, renaming and deleting all lead to CreateFile when an installed profile needs a
// version of the user's own; a profile that is the user's already is changed in place. Slot 0 is
// handed over as the source of the settings to be saved, and is where the list falls back to.
// m_applied.first holds the revision that the settings in use correspond to, and m_folderchanged
// notes that an operation has changed something in the folder.
#define OS_UNIT "db_cdbprofilelist"
// Creating, saving, renaming and deleting profiles. The installed ones and the default profile are never written: who
// changes one gets a version of his own with the same id, which stands in for it. All of this needs a turn, and a list that
// has followed the folder.

#include <unistd.h>

#include <cstring>

#include "db/core/settings/db_cdbstamps.h"
#include "db/profiles/db_cdbprofilelistimpl.h"
#include "db/profiles/db_profiles.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/text/os_utf8.h"
#include "os/files/os_sharedtext.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// A name must pass both limits, because a UTF-8 character takes up to four bytes: 20 characters of
// four bytes count 20 against the first limit, but 80 against the second.
bool IsProfileNameBad(const char* name)
{
    if (!OsIsDocumentText(name)) {
        OsLogError("No document can hold this profile name...");
        return true;
    }
    if (COsString::SUtf8Len(name) <= kDbProfileNameCharacters && strlen(name) <= kDbProfileNameBytes)
        return false;
    OsLogError("Profile name is greater 60 chars %s", name);
    return true;
}

// Compares with the text that the list shows, which can differ from the stored name. Rename uses
// this so that entering the shown name again doesn't count as a new name.
bool IsShownAs(const CDbProfileItem& item, const char* name)
{
    return strcmp(item.GetLocaleText(nullptr), name) == 0;
}

// Its name stands in the profile, too.
bool IsGraphicBad(const char* filename)
{
    // Null and the empty string pass, because a graphic is optional.
    return filename && filename[0] && (!OsIsDocumentText(filename) || !COsFile::Exists(filename));
}

// Without a filename there is no wish for another graphic, so the answer is false and the present
// one stays.
bool HasOtherGraphic(CDbProfileItem& item, const char* filename)
{
    return filename && filename[0] && !DbIsSameFile(item.FindGraphic(), filename);
}

bool DeleteFileOf(const CDbProfileItem& item)
{
    const char* const filename = item.GetFilename();
    // A file that is already gone counts as deleted, so it is no failure when another program was
    // faster.
    if (!COsFile::Exists(filename) || COsFile::Delete(filename, OS_FILETYPE_FILE) == OS_STS_SUCCESS)
        return true;
    OsLogSerious("failed to delete file...<%s>", filename);
    return false;
}

// Whether a new profile can have the file: there is none, or that of a profile that has been deleted. A file that can't be
// read as a profile is in nobody's list. It keeps its content, but not the name that a version of an installed profile
// needs.
bool IsFree(const std::string& filename, CDatabase* database)
{
    if (!COsFile::Exists(filename.c_str()))
        return true;
    CDbProfileItem existing(OS_CFGPATHMODE_USER, filename.c_str(), nullptr, database, nullptr);
    // A file that the user may not read would fail to load below, too, and would then be moved
    // aside as damaged although its content may be intact.
    if (access(filename.c_str(), R_OK) != 0)
        return false;
    // A file that loads is free if its profile is hidden, which is the mark of a deleted one; a
    // visible profile keeps its file.
    if (existing.Load(/*headeronly=*/false, /*setflags=*/true, /*convertini=*/false, /*convertonly=*/false,
                      /*hidedefault=*/false) == OS_STS_SUCCESS)
        return existing.IsProfileHidden();
    // Moving "x.profile" to "x.profile.damaged" frees the name. If the move fails, the name isn't
    // free and CreateFile has to try again or give up.
    return COsFile::Move(filename.c_str(), (filename + ".damaged").c_str()) == OS_STS_SUCCESS;
}

}  // namespace

// Creating

EOSSTS CDbProfileListImpl::CheckNewName(const char* name) const
{
    for (const CDbProfileItem* const item : m_items) {
        if (!item || !item->IsNamed(name) || (item->IsProfileUser() && IsGone(*item)))
            continue;
        // This stands before the test for the current profile, so a visible profile of the user
        // blocks its name even when it is the current one, as when Create is called with its name
        // and another graphic.
        if (item->IsProfileUser() && !item->IsProfileHidden()) {
            OsLogError("Name is inuse...<%s>", name);
            return OS_STS_BUSY;
        }
        // What gets here as the current profile is an installed one or a deleted one of the user.
        // Its name may be used again: Create makes a version of the former and a new profile in
        // place of the latter.
        if (item == Current())
            continue;
        // An installed profile keeps its name reserved even while it is hidden behind a version.
        if (!item->IsProfileUser()) {
            OsLogError("Name is reserved, and can't be used...<%s>", name);
            return OS_STS_BUSY;
        }
        if (item->IsProfileReadonly()) {
            OsLogError("Name is readonly, and can't be used...<%s>", name);
            return OS_STS_NODATA;
        }
    }
    return OS_STS_SUCCESS;
}

// Whether everything that differs from the current profile belongs to the machine, or to no profile at all.
bool CDbProfileListImpl::IsOnlySharedModified() const
{
    CDbDatum* datum = m_database->NotifyGetFirst(DB_NOTIFY_PROFILES);
    // With no notification at all there is nothing shared to save either, so the answer is false
    // and SaveCurrent goes on to the ordinary save.
    if (!datum || m_database->SorterIsProfileModified())
        return false;
    for (; datum; datum = m_database->NotifyGetNext(DB_NOTIFY_PROFILES, datum)) {
        const DbSharedValue* const shared = DbFindShared(datum->GetId());
        const bool machinewide = shared && DbIsOwnerSet(m_database, shared->owner, kDbFalse);
        const DbLookup2* const lookup = datum->GetLookup();
        // One setting is enough to say no: it isn't machine-wide and its lookup is in one of the
        // profile groups. A setting without a lookup, or outside these groups, doesn't count.
        if (!machinewide && lookup && (lookup->groups & kDbProfileGroups))
            return false;
    }
    return true;
}

// The name decides what happens. The current profile's own name without another graphic saves it,
// or does nothing if there is nothing to save. An installed current profile's name with another
// graphic makes a version of it. Another name makes a new profile with an id of its own.
EOSSTS CDbProfileListImpl::Create(const char* name, const char* graphicfilename)
{
    if (!name || !name[0]) {
        OsLogError("must specify a name when creating a profile...");
        return OS_STS_BUSY;
    }
    if (IsProfileNameBad(name))
        return OS_STS_BUSY;
    if (IsGraphicBad(graphicfilename)) {
        OsLogError("Invalid graphic filename...");
        return OS_STS_BUSY;
    }
    CDbProfileItem* const current = Current();
    if (!current)
        return OS_STS_FAIL;
    const bool isnamed = current->IsNamed(name);
    const bool isversion = isnamed && !current->IsProfileUser();
    if (isnamed && !HasOtherGraphic(*current, graphicfilename)) {
        // An installed profile can't be written itself, so SaveCurrent decides what to write; a
        // profile whose file has gone gets it back, even if no setting was modified.
        if (isversion || IsGone(*current))
            return SaveCurrent();
        if (!IsProfileModified() && !current->IsProfileHidden())
            return OS_STS_SUCCESS;
    }
    if (const EOSSTS refused = CheckNewName(name))
        return refused;
    // A version gets no name here: CreateFile lets it take over the names of the installed
    // profile.
    return CreateFile({.name = isversion ? nullptr : name,
                       .graphicfilename = graphicfilename,
                       .installed = isversion ? current : nullptr});
}

// Makes the new profile the current one.
EOSSTS CDbProfileListImpl::CreateFile(const NewProfile& wanted)
{
    constexpr int kAttempts = 3;
    constexpr int kWaitMs = 10;
    CDbProfileItem* const installed = wanted.installed;
    // Create and SaveCurrent come here without having asked whether the installed profile is
    // read-only, so it is refused here before a file is touched.
    if (installed && installed->IsProfileReadonly()) {
        OsLogError("profile is readonly...%s", installed->GetName());
        return OS_STS_NODATA;
    }
    std::string id, filename;
    // A new profile asks DbProfileTime() for another id in each round, while a version must keep
    // the id of its original and can merely hope that the file has become free. Three attempts
    // mean at most two waits of 10 ms.
    for (int attempt = 1;; ++attempt) {
        id = installed ? installed->GetId() : DbProfileTime();
        // The id may come from a file: it must not lead out of the folder.
        if (id.empty() || id.find('/') != std::string::npos) {
            OsLogSerious("bad profile id...<%s>", id.c_str());
            return OS_STS_FAIL;
        }
        filename = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, (id + kDbProfileEnding).c_str());
        if (IsFree(filename, m_database))
            break;
        if (attempt == kAttempts) {
            OsLogSerious("File already exists...<%s> <%s>", wanted.name ? wanted.name : "", filename.c_str());
            return OS_STS_FAIL;
        }
        COsTime::Sleep(kWaitMs, OS_UNIT, __LINE__);
    }

    // IsFree leaves the file of a deleted profile in place. Replacing it adds no file, so a full
    // folder is no obstacle, and it must not be removed below when saving fails.
    const bool existed = COsFile::Exists(filename.c_str());
    if (m_full && !existed) {
        OsLogError("there are too many profiles for another one...<%s>", filename.c_str());
        return OS_STS_FAIL;
    }
    // The new item belongs to this function until it is put into a slot; the failure branch below
    // has to delete it.
    CDbProfileItem* const item = NewItem(OS_CFGPATHMODE_USER, filename.c_str(), wanted.graphicfilename);
    if (!item)
        return OS_STS_FAIL;
    item->SetId(id.c_str());
    item->SetProfileHidden(wanted.hidden);
    item->SetProfileUser();
    item->SetDriverVersion("01000000");
    item->SetFamily(OsCfgSetting(OS_CFGTAG_MODELDIRECTORY));
    item->SetGroup("profileall");
    // Current() is still the former profile here, since m_current changes only after the file has
    // been saved.
    item->SetProfileType(Current()->GetProfileType());
    if (installed) {
        item->SetProfileInstalled();
        if (installed->IsProfileDatabaseResource())
            item->SetProfileDatabaseResource();
        // A graphic given by the caller has priority; otherwise the version shows that of its
        // original.
        if (!item->GetGraphicFilename()[0])
            item->SetGraphicFilename(installed->FindGraphic());
        item->TakeNames(*installed);
    }
    // This must follow TakeNames, or the names of the installed profile would replace the wanted
    // one.
    if (wanted.name)
        item->SetOnlyName(wanted.name);

    // Without settings, as for renaming or deleting an installed profile, SaveNew gets null
    // instead of slot 0, and the installed profile is the one source left to it.
    const EOSSTS status = item->SaveNew(wanted.withsettings ? m_items[0] : nullptr, installed);
    // The version of an installed profile that has been deleted gives way.
    unsigned slot = Find([&](const CDbProfileItem& other) { return filename == other.GetFilename(); });
    // No entry has this file yet, so the first empty slot is taken. If none is empty, std::find
    // returns the end of the array, the difference is kSlots again, and the next check fails.
    if (slot == kSlots)
        slot = static_cast<unsigned>(std::find(m_items, m_items + kSlots, nullptr) - m_items);
    if (status != OS_STS_SUCCESS || slot == kSlots) {
        OsLogSerious("Save failed...%u <%s>", slot, item->GetName());
        // The file may have been written completely when the list turns out to be full, so it has
        // to go here; one that was there before stays.
        if (!existed && COsFile::Exists(filename.c_str()))
            COsFile::Delete(filename.c_str(), OS_FILETYPE_FILE);
        CDbProfileItem* failed = item;
        OsDelete(failed);
        return OS_STS_FAIL;
    }
    OsDelete(m_items[slot]);
    m_items[slot] = item;
    m_current = slot;
    // Original and version share an id, and the list would show both if the original weren't
    // hidden.
    if (installed)
        installed->SetProfileHidden(true);
    // Without settings the file doesn't hold those in use, so the applied revision must not be
    // that of the new item.
    if (wanted.withsettings)
        m_applied.first = item->GetRevision();
    m_folderchanged = true;
    return OS_STS_SUCCESS;
}

// Saving and renaming

EOSSTS CDbProfileListImpl::Save()
{
    // Locked profiles count as saved: the caller gets success although nothing is written. Rename
    // and Delete answer OS_STS_NODATA in the same case.
    if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKPROFILES))
        return OS_STS_SUCCESS;
    CDbProfileItem* const current = Current();
    if (!current)
        return OS_STS_FAIL;
    if (current->IsProfileReadonly()) {
        OsLogError("Save failed, profile is marked as readonly...");
        return OS_STS_NODATA;
    }
    return SaveCurrent();
}

// Needs a current profile, which Create and Save have checked. An installed one that is visible
// and not deleted by another program needs no version if nothing has changed or if the changes are
// shared ones; otherwise CreateFile makes one. A profile of the user is written in place.
EOSSTS CDbProfileListImpl::SaveCurrent()
{
    CDbProfileItem* const current = Current();
    if (!current->IsProfileUser() && !current->IsProfileHidden() && !IsGone(*current)) {
        if (!IsProfileModified() && m_applied.first == current->GetRevision())
            return OS_STS_SUCCESS;
        if (IsOnlySharedModified())
            return SaveShare();
    }
    if (!current->IsProfileUser())
        return CreateFile({.installed = current});
    // The name of a profile that has been deleted may be another one's by now: then it gets the one that the list shows.
    EOSSTS status = OS_STS_SUCCESS;
    // The new name must be in the profile before the save writes its settings; if renaming fails,
    // the settings aren't saved.
    if (IsGone(*current) && current->IsChosenByNumber())
        status = current->Rename(current->GetName(), /*graphicfilename=*/nullptr, /*installed=*/nullptr);
    if (status == OS_STS_SUCCESS)
        status = current->Save(m_items[0]);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Save failed...");
        return status;
    }
    m_applied.first = current->GetRevision();
    m_folderchanged = true;
    return OS_STS_SUCCESS;
}

// The installed profile stays the current one.
EOSSTS CDbProfileListImpl::SaveShare()
{
    EOSSTS status = m_items[0]->SaveShare();
    if (status != OS_STS_SUCCESS) {
        OsLogError("SaveShare failed...");
        return status;
    }
    // The installed profile's file isn't written, so its item has to be told. The revision is read
    // after that, and the next SaveCurrent finds it equal to the applied one and has nothing to
    // do.
    Current()->NoteSaved();
    m_applied.first = Current()->GetRevision();
    status = ResetAllProfileNotifications();
    // A failure here must not clear the flag that an earlier change has set.
    m_folderchanged = m_folderchanged || status == OS_STS_SUCCESS;
    return status;
}

EOSSTS CDbProfileListImpl::Save(const char* group, char* filename, unsigned filenamesize, unsigned* size)
{
    const EOSSTS status = Current() ? Current()->Save(group, filename, filenamesize, size) : OS_STS_FAIL;
    if (status != OS_STS_SUCCESS)
        OsLogSerious("Save failed...");
    else
        m_folderchanged = true;
    return status;
}

// Whether the current profile can be renamed; no name means its own one.
EOSSTS CDbProfileListImpl::CheckRename(const char* name, const char* graphicfilename)
{
    // Rename has made sure that there is a current profile; it is used below without another
    // check.
    const CDbProfileItem* const current = Current();
    const bool hasname = name && name[0];
    const bool hasgraphic = graphicfilename && graphicfilename[0];
    // A version made by renaming an installed profile is written without the settings in use, so
    // unsaved changes wouldn't get into it.
    if (IsProfileModified()) {
        OsLogDebug("Rename denied, profile has been modified...");
        return OS_STS_NODATA;
    }
    if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKPROFILES)) {
        OsLogDebug("Rename denied by ProfileConfig...");
        return OS_STS_NODATA;
    }
    if (!hasname && !hasgraphic) {
        OsLogDebug("Rename failed, no new name or graphic is specified...");
        return OS_STS_BUSY;
    }
    if (hasname && IsProfileNameBad(name))
        return OS_STS_BUSY;
    if (current->IsProfileHidden()) {
        OsLogDebug("All profiles have been deleted, rename isn't allowed...");
        return OS_STS_BUSY;
    }
    if (current->IsProfileReadonly()) {
        OsLogDebug("Profile is readonly, rename is not allowed...");
        return OS_STS_NODATA;
    }
    // When only the graphic changes, the profile's shown name is checked all the same, so a
    // conflict with another profile is found then, too.
    const std::string newname = hasname ? name : current->GetLocaleText(nullptr);
    if (IsGraphicBad(graphicfilename)) {
        OsLogError("Rename failed, invalid graphic filename...");
        return OS_STS_BUSY;
    }
    for (const CDbProfileItem* const item : m_items) {
        if (!item || item == current || !item->IsNamed(newname.c_str()))
            continue;
        if (strcmp(item->GetId(), current->GetId()) == 0)
            break;  // the copy takes back the name of its original
        if (!item->IsProfileHidden()) {
            OsLogError("Name is already in use...<%s>", newname.c_str());
            return OS_STS_BUSY;
        }
        // A hidden installed profile still holds its name; a hidden one of the user has been
        // deleted and gives it up.
        if (!item->IsProfileUser()) {
            OsLogError("Name is already in use......<%s>", newname.c_str());
            return OS_STS_BUSY;
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbProfileListImpl::Rename(const char* name, const char* graphicfilename)
{
    CDbProfileItem* const current = Current();
    if (!current)
        return OS_STS_FAIL;
    if (const EOSSTS refused = CheckRename(name, graphicfilename))
        return refused;
    // A name that the profile shows already is treated like no name, so Rename passes null and
    // just the graphic can change.
    const bool hasname = name && name[0] && !IsShownAs(*current, name);
    // An installed profile gets a version for a new name or another graphic. If neither differs,
    // success is returned without a file being made.
    if (!current->IsProfileUser())
        return hasname || HasOtherGraphic(*current, graphicfilename) ? CreateFile({.name = hasname ? name : nullptr,
                                                                                   .graphicfilename = graphicfilename,
                                                                                   .installed = current,
                                                                                   .withsettings = false})
                                                                     : OS_STS_SUCCESS;

    // A version needs its original for the renaming. FindInstalled returns kSlots if there is
    // none, and then null is passed.
    const unsigned installed = current->IsProfileInstalled() ? FindInstalled(*current) : kSlots;
    const EOSSTS status =
        current->Rename(hasname ? name : nullptr, graphicfilename, installed < kSlots ? m_items[installed] : nullptr);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Rename failed...<%s>", name ? name : "");
        return status;
    }
    m_folderchanged = true;
    return OS_STS_SUCCESS;
}

// Deleting and restoring

void CDbProfileListImpl::RemoveSlot(unsigned slot)
{
    OsDelete(m_items[slot]);
    // The used slots must stay without a gap, because Sort stops at the first empty one. Removing
    // slot 1 from A B C D gives A C D and an empty slot at the end. m_current isn't adjusted, so
    // the caller has to set it.
    std::copy(m_items + slot + 1, m_items + kSlots, m_items + slot);
    m_items[kSlots - 1] = nullptr;
}

// Deletes the current profile and applies the one named by next, or the first visible one if no
// name is given. The successor is looked up before anything is deleted, so a wrong name leaves
// everything as it was.
EOSSTS CDbProfileListImpl::Delete(const char* next)
{
    if (IsProfileModified()) {
        OsLogDebug("Delete denied, profile has been modified...");
        return OS_STS_NODATA;
    }
    CDbProfileItem* const current = Current();
    if (!current) {
        OsLogSerious("m_u32Current isn't pointing to a valid profile object...%u", m_current);
        return OS_STS_FAIL;
    }
    if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKPROFILES)) {
        OsLogDebug("Delete denied by ProfileConfig...");
        return OS_STS_NODATA;
    }
    if (current->IsProfileHidden()) {
        OsLogError("profile is hidden...%u", m_current);
        return OS_STS_BUSY;
    }
    if (current->IsProfileReadonly()) {
        OsLogError("profile is readonly...%u", m_current);
        return OS_STS_NODATA;
    }
    // Kept as a pointer, because RemoveSlot shifts the slots: when slot 3 is deleted, the
    // successor in slot 5 moves to 4, but its address stays the same.
    const CDbProfileItem* chosen = nullptr;
    if (next && next[0]) {
        const unsigned slot = FindNamed(next);
        if (slot == kSlots || slot == m_current) {
            OsLogError("profile not found...<%s>", next);
            return OS_STS_BUSY;
        }
        chosen = m_items[slot];
    }

    // An installed profile stays in the list, behind a hidden copy that keeps it away for good. What can't be deleted stays
    // the current one.
    if (current->IsProfileInstalled()) {
        const EOSSTS status = current->IsProfileUser()
                                  ? current->Hide()
                                  : CreateFile({.installed = current, .withsettings = false, .hidden = true});
        if (status != OS_STS_SUCCESS)
            return status;
    } else {
        if (!DeleteFileOf(*current))
            return OS_STS_FAIL;
        RemoveSlot(m_current);
    }

    const unsigned slot =
        Find([&](const CDbProfileItem& item) { return chosen ? &item == chosen : !item.IsProfileHidden(); });
    // If every profile is hidden, slot 0 becomes the current one.
    m_current = slot < kSlots ? slot : 0;
    const EOSSTS status = ApplyCurrent();
    if (status != OS_STS_SUCCESS) {  // the deleted one's settings must not become those of the next
        // Slot 0 is applied instead, but the caller still gets the status of the failed attempt.
        m_current = 0;
        ApplyCurrent();
    }
    m_folderchanged = m_folderchanged || status == OS_STS_SUCCESS;
    return status;
}

// Deletes the user's versions of installed profiles and shows the originals again; profiles that
// the user made himself stay. The current profile becomes that of slot 0.
EOSSTS CDbProfileListImpl::RestoreInstalledProfiles(bool resetshare)
{
    if (IsProfileModified()) {
        OsLogDebug("RestoreInstalledProfiles denied, profile has been modified...");
        return OS_STS_NODATA;
    }
    if (!m_items[0])
        return OS_STS_FAIL;
    bool deleted = true;
    for (unsigned slot = 0; slot < kSlots;) {
        CDbProfileItem* const item = m_items[slot];
        // Looks for a read-only profile with the same id in another slot. If there is one, this
        // profile is left as it is, so a read-only version keeps its original hidden.
        const unsigned keeper = item ? Find([&](const CDbProfileItem& other) {
            return &other != item && other.IsProfileReadonly() && strcmp(other.GetId(), item->GetId()) == 0;
        })
                                     : kSlots;
        if (!item || item->IsProfileReadonly() || !item->IsProfileInstalled() || keeper < kSlots) {
            ++slot;
        } else if (item->IsProfileUser()) {
            // DeleteFileOf stands first in the expression, so the remaining files are still
            // deleted after one has failed. The slot isn't advanced here, because RemoveSlot has
            // moved the next profile into it.
            deleted = DeleteFileOf(*item) && deleted;
            RemoveSlot(slot);
        } else {
            // A profile that the filter has taken out of the list must not come back through the
            // restoring.
            if (!item->IsProfileFiltered())
                item->SetProfileHidden(false);
            ++slot;
        }
    }
    // Removing slots has shifted the others, and the former current profile may be among those
    // deleted, so the old index means nothing now.
    m_current = 0;

    if (resetshare) {
        const std::string share = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, kDbProfileShareFile);
        char* text = nullptr;
        // The shared file need not exist, hence the quiet reading; text then stays null and the
        // reset goes on. A file marked as read-only is neither deleted nor loaded again.
        OsReadSharedText(share.c_str(), &text, /*quiet=*/true);
        const OsPtr<char> owner(text);
        if (!text || !strstr(text, "<readonly>true</readonly>")) {
            if (COsFile::Exists(share.c_str()) && COsFile::Delete(share.c_str(), OS_FILETYPE_FILE) != OS_STS_SUCCESS) {
                OsLogError("OsFileDelete failed...<%s>", share.c_str());
                deleted = false;
            }
            if (m_items[0]->LoadShare(true) != OS_STS_SUCCESS) {
                OsLogSerious("LoadShare failed...");
                return OS_STS_FAIL;
            }
        }
    }
    m_database->GetDbStamps()->StampGraphicRestore(/*onlycheck=*/false, /*ignoreconfiguration=*/false, /*norefresh=*/false);
    const EOSSTS status = ApplyCurrent();
    if (status != OS_STS_SUCCESS)
        return status;
    MakeCurrentNonHidden();
    m_folderchanged = true;
    // A file that couldn't be deleted doesn't stop the restoring: the list has been restored and
    // applied by now, and the failure shows in the result alone.
    return deleted ? OS_STS_SUCCESS : OS_STS_FAIL;
}

// Returns null, after logging it, if there is no current profile or if that has no report for the
// group.
const char* CDbProfileListImpl::ReportDataFile(const char* group)
{
    const char* const report = Current() ? Current()->ReportDataFile(group) : nullptr;
    if (!report)
        OsLogError("ReportDataFile failed...");
    return report;
}
