// Holds a switch and one destination, without any list of rules. When a document is read, the
// handlers pass each element's text to its setter, and Write puts the same two values out again
// for a report or the device. The destination starts from the sorter's default, and its access
// follows the switch through SetEnable.
#define OS_UNIT "db_cdbsortmultifeed"

#include "db/sorting/db_cdbsortmultifeed.h"

#include "os/core/os_habits.h"

namespace {

constexpr DbSortSetting kMultifeedDestination = {"sortmultifeedpaperdestination", s_sortMultifeedPaperDestinationUI};

// The number is the depth of nesting, and a handler's name joins the path: sortmultifeedenable at
// depth 1 belongs to EnterSortmultifeedconfigSortmultifeedenable.
constexpr DbSortElement kMultifeedElements[] = {
    {0, "sortmultifeedconfig", DbSortElement::EnterExit},
    {1, "sortmultifeedenable"},
    {1, "sortmultifeedpaperdestination"},
};
constexpr DbSortTemplate kMultifeedTemplate = {"dbsortmultifeed", "CDbSortMultifeed", kMultifeedElements};

}  // namespace

// clang-format off
DB_SORT_HANDLER(CDbSortMultifeed, EnterSortmultifeedconfig, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortMultifeed, ExitSortmultifeedconfig, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortMultifeed, EnterSortmultifeedconfigSortmultifeedenable, SetSortMultifeedEnable(content));
DB_SORT_HANDLER(CDbSortMultifeed, EnterSortmultifeedconfigSortmultifeedpaperdestination, SetSortMultifeedPaperDestination(content));
// clang-format on

CDbSortMultifeed::CDbSortMultifeed(CDbSorter* sorter)
    : CDbSortFeature(sorter, DB_SORTER_FEATURE_MULTIFEED, kMultifeedTemplate)
{
    // Called here because a virtual call from the base constructor would not reach this class's
    // overrides.
    Cleanup();
}

void CDbSortMultifeed::Initialize()
{
    // Disabled until the switch is set, since SetSortMultifeedEnable passes this value on as the
    // dependent one.
    m_destination.InitString(DB_ACCESS_DISABLED, m_pDbSorter->GetDefaultDestination(kMultifeedDestination));
}

EOSSTS CDbSortMultifeed::SetSortMultifeedPaperDestination(const char* text)
{
    return CDbSorter::SetSortString(m_destination, text, kMultifeedDestination.id);
}

void CDbSortMultifeed::ClearModifiedFlags()
{
    // A new value has to be added here and in Keep, or it stays marked as modified and escapes an
    // undo.
    m_enable.SetModified(false);
    m_destination.SetModified(false);
}

void CDbSortMultifeed::Write(std::string& out, bool report)
{
    WriteValue(out, {GetNames().enable}, m_enable, report);
    WriteValue(out, kMultifeedDestination, m_destination, report);
}

void CDbSortMultifeed::DumpCurrent()
{
    OsLogDebug("Sort Multifeed Config..............................");
    OsLogDebug("      SortMultifeedEnable......................<%s>", GetSortMultifeedEnable());
    OsLogDebug("      SortMultifeedPaperDestination............<%s>", GetSortMultifeedPaperDestination());
}
