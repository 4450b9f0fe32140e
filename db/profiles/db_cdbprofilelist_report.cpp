// Answers questions about the profile list as report text, hides profiles by type and writes the
// list to the log. The list and its items write into one task, m_report, and the caller gets that
// task's buffer, which Free() clears. Current() is null when its slot is empty, so it is tested
// before it is dereferenced.
#define OS_UNIT "db_cdbprofilelist"
// What the list tells: its reports, and where the current profile lives.

#include <cstring>

#include "db/profiles/db_cdbprofilelistimpl.h"
#include "db/profiles/db_profiles.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

// Hidden items keep their slots, so m_current and all slot numbers stay valid. The current profile
// isn't changed here, even when it is one of those hidden.
void CDbProfileListImpl::FilterProfilesByType(const char* type)
{
    if (!type || !type[0]) {
        OsLogDebugAt(OS_LOG_ERROR, "FilterProfilesByType(): a_szProfileType cannot be empty!");
        return;
    }
    m_filteredtype = type;
    for (CDbProfileItem* const item : m_items) {
        if (!item || strcmp(item->GetProfileType(), type) != 0)
            continue;
        OsLogDebug("FilterProfilesByType(): Removing <%s>", item->GetName());
        item->SetProfileHidden(true);
        item->SetProfileFiltered();
    }
}

// The folders are worked out once per process.
const char* CDbProfileListImpl::GetCurrentProfileDirectory()
{
    static char s_szUserProfileDirectory[512];
    static char s_szInstalledProfileDirectory[512];
    const bool user = Current() && Current()->IsProfileUser();
    // A reference to the array keeps sizeof folder at 512; a pointer would give only its own size.
    char(&folder)[512] = user ? s_szUserProfileDirectory : s_szInstalledProfileDirectory;
    // An empty string means not worked out yet. Each kind has its own buffer, so an earlier answer
    // stays intact when the current profile changes kind.
    if (!folder[0])
        COsCfg::GetPath(
            folder, sizeof folder,
            user ? OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER : OS_PATH_READABLE_FOLDER_MODELDIR_PROFILES_INSTALLED);
    return folder;
}

const char* CDbProfileListImpl::ReportProfileList()
{
    if (!m_report)
        return nullptr;
    const unsigned changed = Find([](const CDbProfileItem& item) {
        return item.IsProfileInstalled() && item.IsProfileUser() && !item.IsProfileReadonly();
    });
    const std::string share = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, kDbProfileShareFile);
    m_report->StartNonTask("reportprofilelist", 1);
    // Find() answers kSlots for no match: slot 7 gives "true" at once, while 2048 leaves the
    // decision to the share file.
    m_report->AddArgument("suppliedmodified", changed < kSlots || COsFile::Exists(share.c_str()) ? "true" : "false");
    // A list that doesn't fit into a reply would take all profiles away. The last ones are strangers'.
    constexpr size_t kMostBytes = 360000;
    unsigned left = 0;
    for (CDbProfileItem* const item : m_items) {
        if (!item || item->IsProfileHidden())
            continue;
        // The size is tested before an item is written, so the last one may pass the limit: at
        // 359990 bytes one more goes in whole. The current profile is written in any case.
        if (item == Current() || m_report->Size() < kMostBytes)
            item->ProfileItem(item == Current(), 2, false);
        else
            ++left;
    }
    if (left)
        OsLogError("too many profiles for a reply, %u are left out...", left);
    m_report->FinalizeNonTask("reportprofilelist");
    return m_report->GetTaskBuffer();
}

const char* CDbProfileListImpl::ProfileItem(int depth)
{
    if (!m_report)
        return nullptr;
    FollowLanguage();
    if (Current() && !Current()->IsProfileHidden()) {
        Current()->ProfileItem(true, depth, true);
        return m_report->GetTaskBuffer();
    }
    // Without a visible current profile the reply still has its element, with an empty value.
    m_report->StartNonTask("profileitem", depth);
    m_report->AddArgumentSafe("value", "");
    m_report->FinalizeNonTask("profileitem");
    return m_report->GetTaskBuffer();
}

const char* CDbProfileListImpl::ReportProfileItem(int depth)
{
    FollowLanguage();
    const char* const report = Current() ? Current()->ReportProfileItem(depth) : nullptr;
    if (!report)
        OsLogError("ReportProfileItem failed...");
    return report;
}

void CDbProfileListImpl::Free()
{
    if (m_report)
        m_report->Clear();
}

void CDbProfileListImpl::Dump()
{
    OsLogError("dmp>>>");
    OsLogError("dmp>>> *** BEGIN PROFILELIST ***");
    OsLogError("dmp>>>");
    // This is a slot number, to be matched with the "#" lines below.
    OsLogError("dmp>>> current:  %d", static_cast<int>(m_current));
    OsLogError("dmp>>> modified: %s", IsProfileModified() ? "true" : "false");
    for (unsigned slot = 0; slot < kSlots; ++slot) {
        if (!m_items[slot])
            continue;
        OsLogError("dmp>>>");
        OsLogError("dmp>>> #%u", slot);
        m_items[slot]->Dump();
    }
    OsLogError("dmp>>>");
    OsLogError("dmp>>> *** END PROFILELIST ***");
    OsLogError("dmp>>>");
}

EOSSTS CDbProfileListImpl::ResetAllProfileNotifications()
{
    // The reset goes through the default profile in slot 0; without one it fails.
    const EOSSTS status = m_items[0] ? m_items[0]->ResetAllProfileNotifications() : OS_STS_FAIL;
    if (status != OS_STS_SUCCESS)
        OsLogError("ResetAllProfileNotifications failed...");
    return status;
}
