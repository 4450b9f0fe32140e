// Gives rules and groups of rules their shared behaviour: the head of an item in a report, the
// test of a value against the scanner's list, and the mark on a stored item that can't be used.
// Marking removes nothing; the list drops marked items in LeaveOutUnusable, once everything is
// read. The following mode decides the access of its count and destination, so SetFollowingAccess
// has to run again after the mode or the switch changes.
#define OS_UNIT "db_cdbsortitem"

#include "db/sorting/db_cdbsortitem.h"

#include "os/core/os_habits.h"

void CDbSortItem::SetAccessValues(EDBACCESS change, EDBACCESS moveup, EDBACCESS movedown, EDBACCESS remove)
{
    m_eAccessChange = change;
    m_eAccessMoveUp = moveup;
    m_eAccessMoveDown = movedown;
    m_eAccessDelete = remove;
}

void CDbSortItem::SetUnusable(const char* element)
{
    // The exchange returns the old mark, so an item with several refused values is logged once.
    if (!std::exchange(m_unusable, true))
        OsLogError("This scanner can't use a stored <%s>, and leaves it out...%s", element, m_id.c_str());
}

void CDbSortItem::WriteHead(std::string& out, int depth, const char* name, bool report) const
{
    // Stays open on return, in both forms; the caller writes the rest and closes it.
    DbSortOpen(out, depth, name);
    if (!report)
        return;
    DbSortWrite(out, 2, "sortmgrid", m_id);
    DbSortOpen(out, 2, "sortmgraccessitem");
    m_pDbSorter->ReportAccess(out, 3, "sortmgraccesschange", m_eAccessChange);
    m_pDbSorter->ReportAccess(out, 3, "sortmgraccessdelete", m_eAccessDelete);
    m_pDbSorter->ReportAccess(out, 3, "sortmgraccessmoveup", m_eAccessMoveUp);
    m_pDbSorter->ReportAccess(out, 3, "sortmgraccessmovedown", m_eAccessMoveDown);
    DbSortClose(out, 2, "sortmgraccessitem");
}

bool CDbSortItem::IsListed(const DbSortSetting& setting, const CDbSortString& value) const
{
    // An empty value passes only where FirstValue finds nothing either; any other text must pass
    // ValidateEnum.
    if (value == "" ? m_pDbSorter->FirstValue(setting, "").empty()
                    : m_pDbSorter->ValidateEnum(setting, value.GetCurrentString()))
        return true;
    return Refuse(setting, value);
}

bool CDbSortItem::Refuse(const DbSortSetting& setting, const CDbSortString& value)
{
    OsLogError("'%s' contains an invalid value...%s", setting.id, value.GetCurrentString());
    return false;
}

void CDbSortItem::DumpLine(const char* label, const std::string& value)
{
    OsLogDebug("%s<%s>", label, value.c_str());
}

EOSSTS CDbSortFollowing::SetFollowingMode(const char* text, const char* id)
{
    m_followingcount.SetModified();
    m_followingdestination.SetModified();
    return CDbSorter::SetSortString(m_followingmode, text, id);
}

void CDbSortFollowing::SetFollowingAccess(bool enabled)
{
    // With the switch on, "some" shows both, "none" shows neither, and any other mode shows only
    // the destination.
    m_followingcount.SetAccess(DbSortShown(enabled && m_followingmode == "some"));
    m_followingdestination.SetAccess(DbSortShown(enabled && m_followingmode != "none"));
}
