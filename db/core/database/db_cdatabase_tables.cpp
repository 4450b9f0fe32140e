#define OS_UNIT "db_cdatabase"
// Creates and deletes the item of every capability. A capability that the connected model lacks has its item all the same;
// the item's rules then make it unsupported.

#include <algorithm>

#include "db/built/db_items.h"
#include "db/core/database/db_cdatabase.h"
#include "os/core/os_habits.h"

namespace {

constexpr EDBBIN kMachineBins[] = {DB_BIN_SEARCH, DB_BIN_MACHINE};
constexpr EDBBIN kCameraBins[] = {DB_BIN_SEARCH, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT,
                                  DB_BIN_COLOR_REAR};

// A failed creation leaves just its own slot empty; HasAllItems tells.
template <class Item>
void NewItem(EDBID id, EDBBIN bin, const char* name)
{
    Item* const item = OsNew<Item>();
    if (!item)
        return;
    item->InitCDbDatum(id, bin, item);
    item->SetIdentity(id, bin, name);
}

// The window-level capabilities have plain copies, with values of their own, for every further scan window.
void NewCopies(EDBID id)
{
    for (int window = 1; window < kDbWindows; ++window)
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
            if (CDbDatum::ms_pdatumcommon->slot[0][id][bin])
                OsNew<CDbDatum>(static_cast<EDBID_WINDOW>(window), id, static_cast<EDBBIN>(bin));
}

template <size_t N>
bool HasItems(EDBID id, const EDBBIN (&bins)[N])
{
    return std::ranges::all_of(bins, [id](EDBBIN bin) { return CDbDatum::ms_pdatumcommon->slot[0][id][bin] != nullptr; });
}

bool HasCopies(EDBID id)
{
    for (int window = 1; window < kDbWindows; ++window)
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
            if (!CDbDatum::ms_pdatumcommon->slot[window][id][bin])
                return false;
    return true;
}

template <size_t N>
void DeleteItems(EDBID id, const EDBBIN (&bins)[N])
{
    for (const EDBBIN bin : bins)
        OsDelete(CDbDatum::ms_pdatumcommon->slot[0][id][bin]);
}

void DeleteCopies(EDBID id)
{
    for (int window = 1; window < kDbWindows; ++window)
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
            OsDelete(CDbDatum::ms_pdatumcommon->slot[window][id][bin]);
}

}  // namespace

// The lists hold X(id, class of the item, its kind).

void CDatabase::NewMachine()
{
#define X(id, Item, Kind)                 \
    for (const EDBBIN bin : kMachineBins) \
        NewItem<Item>(id, bin, &#Item[1]);
#include "db/built/db_items_machine.inc"
#undef X
}

void CDatabase::NewCamera()
{
#define X(id, Item, Kind)                \
    for (const EDBBIN bin : kCameraBins) \
        NewItem<Item>(id, bin, &#Item[1]);
#include "db/built/db_items_camera.inc"
#undef X
}

void CDatabase::NewWindow()
{
#define X(id, Item, Kind)                  \
    for (const EDBBIN bin : kCameraBins)   \
        NewItem<Item>(id, bin, &#Item[1]); \
    NewCopies(id);
#include "db/built/db_items_window.inc"
#undef X
}

bool CDatabase::HasAllItems()
{
    bool all = CDbDatum::ms_pdatumcommon->fallback != nullptr;
#define X(id, Item, Kind) all = all && HasItems(id, kMachineBins);
#include "db/built/db_items_machine.inc"
#undef X
#define X(id, Item, Kind) all = all && HasItems(id, kCameraBins);
#include "db/built/db_items_camera.inc"
#undef X
#define X(id, Item, Kind) all = all && HasItems(id, kCameraBins) && HasCopies(id);
#include "db/built/db_items_window.inc"
#undef X
    return all;
}

void CDatabase::DeleteMachine()
{
#define X(id, Item, Kind) DeleteItems(id, kMachineBins);
#include "db/built/db_items_machine.inc"
#undef X
}

void CDatabase::DeleteCamera()
{
#define X(id, Item, Kind) DeleteItems(id, kCameraBins);
#include "db/built/db_items_camera.inc"
#undef X
}

void CDatabase::DeleteWindow()
{
#define X(id, Item, Kind)         \
    DeleteItems(id, kCameraBins); \
    DeleteCopies(id);
#include "db/built/db_items_window.inc"
#undef X
}
