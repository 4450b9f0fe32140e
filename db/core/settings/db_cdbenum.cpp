// Keeps two lists for a setting whose value is picked from a list: the values allowed now and the
// values the model allows. Both lists begin in storage inside the object and move to the heap as
// they grow. Several of the calls that change a list also raise a constraint notification. A reset
// copies the default list over the current one and takes the value from the default held by the
// base datum. InitEnumLong empties both lists, so values have to be added after it.
#define OS_UNIT "db_cdbenum"

#include "db/core/settings/db_cdbenum.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_snapshot.h"
#include "db/core/settings/db_cdbnotify.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"

// The list of one kind of allowed values

void CDbEnum::List::Init()
{
    // items points into the list's own inline array here, so a List can't be copied as a plain
    // struct: the copy would keep pointing into its source. Assign copies the values instead.
    capacity = kInlineItems;
    count = 0;
    std::fill(std::begin(inlineitems), std::end(inlineitems), 0);
    items = inlineitems;
}

void CDbEnum::List::Free()
{
    if (items != inlineitems)
        OsFree(items);
    Init();
}

int CDbEnum::List::Find(int item) const
{
    const int32_t* const found = std::find(items, items + count, item);
    return found == items + count ? -1 : static_cast<int>(found - items);
}

bool CDbEnum::List::Reserve(int newcapacity)
{
    if (newcapacity <= capacity)
        return true;
    int32_t* const bigger = static_cast<int32_t*>(OsAlloc(newcapacity * sizeof(int32_t)));
    if (!bigger) {
        OsLogSerious("OsMemAlloc failed...");
        return false;
    }
    std::copy(items, items + count, bigger);
    if (items != inlineitems)
        OsFree(items);
    items = bigger;
    capacity = newcapacity;
    return true;
}

bool CDbEnum::List::Add(int item)
{
    // Growth starts while one slot is still free: the first 15 items stay inline, and adding the
    // 16th, with count 15 and capacity 16, moves the list to a block for 272.
    if (count + 1 >= capacity && !Reserve(capacity + kGrowth))
        return false;
    items[count++] = item;
    return true;
}

void CDbEnum::List::Remove(int index)
{
    // index must be a valid position, which the callers get from Find. Removing index 1 from {5,
    // 7, 9} leaves {5, 9}, and the slot that fell free becomes 0.
    std::copy(items + index + 1, items + count, items + index);
    items[--count] = 0;
}

void CDbEnum::List::Clear()
{
    std::fill(items, items + count, 0);
    count = 0;
}

bool CDbEnum::List::Assign(const List& other)
{
    if (!Reserve(other.count))
        return false;
    // The fill would wipe the source if a list were assigned to itself, so other has to be a
    // different list.
    std::fill(items, items + capacity, 0);
    std::copy(other.items, other.items + other.count, items);
    count = other.count;
    return true;
}

// The setting

CDbEnum::CDbEnum(bool selection) : m_selection(selection)
{
    // The lists need their storage pointer first, because InitEnumLong clears them through it.
    m_current.Init();
    m_default.Init();
    CDbEnum::InitEnumLong(EDBID{}, DB_BIN_SEARCH, DB_ACCESS_UNDEFINED, DB_DEVICEDATA_NONE, 0, 0);
}

CDbEnum::CDbEnum(EDBID id, EDBBIN bin, bool selection) : CDbEnum(selection)
{
    InitCDbDatum(id, bin, nullptr);
}

CDbEnum::~CDbEnum()
{
    m_current.Free();
    m_default.Free();
    OsFree(m_saved);
    OsDelete(m_profilecontainer);
}

int CDbEnum::Compare(long a, long b)
{
    return a != b && m_current.Find(static_cast<int>(b)) >= 0;
}

EDBSTS CDbEnum::InitEnumLong(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, int current, int value)
{
    m_containertype = DB_CONTAINERTYPE_ENUM;
    InitDatumLong(id, bin, access, devicedata, current, value);
    m_current.Clear();
    m_default.Clear();
    return DB_STS_SUCCESS;
}

EDBSTS CDbEnum::AddCurrentItem(int item)
{
    // A duplicate counts as success, but changes nothing and raises no notification.
    if (m_current.Find(item) >= 0)
        return DB_STS_SUCCESS;
    if (!m_current.Add(item))
        return DB_STS_FAIL;
    GetDbNotify()->Set(DB_NOTIFY_CONSTRAINT, this);
    return DB_STS_SUCCESS;
}

EDBSTS CDbEnum::DeleteCurrentItem(int item)
{
    const int index = m_current.Find(item);
    if (index < 0)
        return DB_STS_SUCCESS;
    m_current.Remove(index);
    // The item is already gone from the list here, so items[0] is a remaining value. Deleting the
    // value in use, 4, from {4, 6} switches the setting to 6; an emptied list gives 0.
    if (GetCurrentLong() == item)
        SetCurrentLong(m_current.count > 0 ? m_current.items[0] : 0);
    GetDbNotify()->Set(DB_NOTIFY_CONSTRAINT, this);
    return DB_STS_SUCCESS;
}

void CDbEnum::CopyState(DbStateCopy& copy)
{
    const auto list = [&copy](List& one, DbStateCopy::Part part) {
        copy.List(one.count, one.items, [&one](int32_t needed) { return one.Reserve(needed); }, part);
    };
    CDbDatum::CopyState(copy);
    list(m_current, DbStateCopy::Own);
    list(m_default, DbStateCopy::Own);
    if (m_profilecontainer)
        list(m_profilecontainer->m_current, DbStateCopy::Profiles);
}

void CDbEnum::DeleteAllCurrentItems()
{
    m_current.Clear();
    GetDbNotify()->Set(DB_NOTIFY_CONSTRAINT, this);
}

int CDbEnum::GetCurrentItemCount()
{
    return m_current.count;
}

int CDbEnum::GetCurrentItem(int index)
{
    return index < 0 || index >= m_current.count ? 3 : m_current.items[index];
}

EDBSTS CDbEnum::AddDefaultItem(int item)
{
    if (m_default.Find(item) >= 0)
        return DB_STS_SUCCESS;
    if (!m_default.Add(item))
        return DB_STS_FAIL;
    GetDbNotify()->Set(DB_NOTIFY_CONSTRAINT, this);
    return DB_STS_SUCCESS;
}

EDBSTS CDbEnum::DeleteDefaultItem(int item)
{
    const int index = m_default.Find(item);
    if (index < 0)
        return DB_STS_SUCCESS;
    m_default.Remove(index);
    CDbDatum* const base = Base();
    if (base && base->GetOwnDefaultLong() == item)
        base->SetOwnDefaultLong(m_default.count > 0 ? m_default.items[0] : 0);
    return DB_STS_SUCCESS;
}

void CDbEnum::DeleteAllDefaultItems()
{
    m_default.Clear();
}

int CDbEnum::GetDefaultItemCount()
{
    return m_default.count;
}

int CDbEnum::GetDefaultItem(int index)
{
    return index < 0 || index >= m_default.count ? 3 : m_default.items[index];
}

int CDbEnum::HasCurrentItem(int item)
{
    return m_current.Find(item) >= 0;
}

int CDbEnum::HasDefaultItem(int item)
{
    return m_default.Find(item) >= 0;
}

void CDbEnum::Reset()
{
    if (const CDbDatum* const base = Base())
        SetCurrentLong(base->GetOwnDefaultLong());
    m_current.Assign(m_default);
    GetDbNotify()->Set(DB_NOTIFY_CONSTRAINT, this);
}

void CDbEnum::ResetDefaultList()
{
    if (!m_selection || !m_saved)
        return;
    // The saved items fit without a Reserve: the default list held this many when they were saved,
    // and its storage never shrinks.
    std::copy(m_saved, m_saved + m_savedcount, m_default.items);
    m_default.count = m_savedcount;
}

void CDbEnum::Copy(long value)
{
    CopyCurrentLong(static_cast<int>(value));
}

void CDbEnum::FixDefaultReset()
{
    // Reserving first means that the Assign to the current list can't fail for lack of memory, so
    // the value isn't changed without its list.
    if (!m_current.Reserve(m_default.count))
        return;
    if (const CDbDatum* const base = Base())
        FixDefaultResetLong(base->GetOwnDefaultLong());
    m_current.Assign(m_default);
    if (m_profilecontainer)
        m_profilecontainer->m_current.Assign(m_default);
}

EDBSTS CDbEnum::Validate(EDBID_WINDOW, int value)
{
    if (!IsModifiable())
        return DB_STS_NOTMODIFIABLE;
    // Going through the virtual accessors lets a derived class that overrides them decide what is
    // valid.
    for (int i = 0, count = GetCurrentItemCount(); i < count; ++i)
        if (GetCurrentItem(i) == value)
            return DB_STS_SUCCESS;
    return DB_STS_BADVALUE;
}

EDBSTS CDbEnum::FixAccess()
{
    return DB_STS_SUCCESS;
}

EDBSTS CDbEnum::FixCurrent()
{
    return DB_STS_SUCCESS;
}

EDBSTS CDbEnum::FixDefault()
{
    return CDbDatum::FixDefault();
}

void CDbEnum::LimitToApplication()
{
    const DbLookup2* const lookup = GetLookup();
    if (GetAccess() == DB_ACCESS_UNDEFINED || !lookup || !lookup->driverlexicon || !lookup->driverlexicon[0])
        return;
    CDatabase* const database = ms_pdatumcommon->database;
    // For a driver lexicon of x the values are listed under app_x, and app_x_action holds
    // constrain or remove. When both are there, constrain wins.
    const std::string values = std::string("app_") + lookup->driverlexicon;
    const std::string action = values + "_action";
    const bool only = database->ConfigEnumExists(action.c_str(), "constrain", DB_CONFIGTARGET_MODEL);
    if (!only && !database->ConfigEnumExists(action.c_str(), "remove", DB_CONFIGTARGET_MODEL))
        return;  // only these values, or all but these

    const auto isleft = [&](int value) {
        const DbLookup2Enum* const entry = database->LookupDbEnum(lookup, value);
        // Comparing with only serves both modes: under constrain a listed value stays, under
        // remove an unlisted one does. A value without a lookup entry goes in either mode.
        return entry && database->ConfigEnumExists(values.c_str(), entry->lexicon, DB_CONFIGTARGET_MODEL) == only;
    };
    // The test looks at the default list alone; the current list may still come out empty and is
    // refilled below.
    if (std::none_of(m_default.items, m_default.items + m_default.count, isleft))
        return;
    for (List* const list : {&m_default, &m_current})
        list->count =
            static_cast<int32_t>(std::stable_partition(list->items, list->items + list->count, isleft) - list->items);
    if (m_current.count == 0)
        m_current.Assign(m_default);
    m_limited = true;
    // With defaults {1, 2, 3} limited to {2, 3} and 1 as the default value, a setting other than
    // the language gets system 0, which isn't in the list, so 2 becomes the default.
    if (!HasDefaultItem(GetOwnDefaultLong())) {
        const int system = GetId() == DB_ID_LANGUAGE && g_poslocale ? g_poslocale->GetCurrentLanguage() : 0;
        SetOwnDefaultLong(HasDefaultItem(system) ? system : GetDefaultItem(0));
        m_nodefault = true;
    }
    // This comes after the default is settled, since the default is the preferred replacement for
    // a value that was cut.
    if (!HasCurrentItem(GetCurrentLongNoCallback()))
        CopyCurrentLong(HasCurrentItem(GetOwnDefaultLong()) ? GetOwnDefaultLong() : GetCurrentItem(0));
    if (m_profilecontainer)
        m_profilecontainer->m_current.Assign(m_current);
}

void CDbEnum::MakeXml(long value, EDBDEVICEDATA mask)
{
    const DbLookup2* const lookup = GetLookup();
    if (!lookup) {
        OsLogError("pdblookup2 is NULL...");
        return;
    }
    const DbLookup2Enum* const entry = ms_pdatumcommon->database->LookupDbEnum(lookup, static_cast<int>(value));
    if (!entry) {
        OsLogError("Can't find %d in %s", static_cast<int>(value), lookup->lexicon);
        return;
    }
    if (IsWanted(mask))
        AddToDocument(lookup->lexicon, entry->lexicon, false);
}

void CDbEnum::SetSelectionList(bool selection)
{
    m_selection = selection;
    // The copy is taken once, at the first switch to a selection list; later calls keep it even if
    // the default list has changed since.
    if (!selection || m_saved)
        return;
    // One item more, so that an empty list has a copy too.
    m_saved = static_cast<int32_t*>(OsAlloc((m_default.count + 1) * sizeof(int32_t)));
    if (!m_saved) {
        OsLogSerious("OsMemAlloc failed...");
        return;
    }
    std::copy(m_default.items, m_default.items + m_default.count, m_saved);
    m_savedcount = m_default.count;
}

CDbEnum* CDbEnum::NewProfileContainer()
{
    if (!m_profilecontainer)
        m_profilecontainer = OsNew<CDbEnum>(false);
    return m_profilecontainer;
}

int CDbEnum::MatchAcrossBins()
{
    if (GetBin() == DB_BIN_MACHINE)
        return 1;

    CDbEnum* bins[4];
    int offering = 0;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        CDbDatum* const datum = ms_pdatumcommon->slot[0][GetId()][bin];
        if (!datum || datum->GetAccess() == DB_ACCESS_UNDEFINED)
            continue;
        if (GetDbNotify()->Get(DB_NOTIFY_CONSTRAINT, EDBID_WINDOW{}, static_cast<EDBBIN>(bin), GetId()))
            return 0;
        CDbEnum* const side = static_cast<CDbEnum*>(datum);
        const int count = side->GetCurrentItemCount();
        if (count == 0)
            continue;
        // The first bin with items must offer as many as its own default list, so a shortened list
        // fails here; the following bins are measured against the first.
        const int wanted = offering == 0 ? side->GetDefaultItemCount() : bins[0]->GetCurrentItemCount();
        if (count != wanted)
            return 0;
        bins[offering++] = side;
    }
    // Order doesn't matter for a nonzero item: {1, 2} in one bin and {2, 1} in another match,
    // since the other bins are asked whether they hold it. When no bin offers items, bins[0] isn't
    // set, so the loop is skipped and the answer is 1.
    for (int i = 0; offering > 0 && i < bins[0]->GetCurrentItemCount(); ++i) {
        // A value of 0 counts as not supplied: the next bin supplies the item.
        int item = 0;
        for (int side = 0; side < offering; ++side) {
            if (item == 0)
                item = bins[side]->GetCurrentItem(i);
            else if (!bins[side]->HasCurrentItem(item))
                return 0;
        }
    }
    return 1;
}
