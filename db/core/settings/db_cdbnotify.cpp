// Keeps tables of pointers to changed settings, one table for each kind of change, so that a
// writer can record a change and a reader can later walk through what was recorded. Set and SetAll
// go through Mark, which turns a setting's window, bin and id into a place in the table. GetFirst
// and GetNext scan the same places in ascending order, and Reset and ResetAll empty them. Sides
// and images also carry a running count, which has to change together with their marks. The
// settings are borrowed, not owned.
#define OS_UNIT "db_cdbnotify"

#include "db/core/settings/db_cdbnotify.h"

#include <algorithm>
#include <iterator>

#include "db/core/settings/db_cdbdatum.h"
#include "os/core/os_habits.h"

// The marks: each place holds the setting for which it was recorded.
class CDbNotifyImpl {
public:
    static constexpr int kIds = kDbLastId;

    // A table leaves out the dimensions that its kind doesn't tell apart: access and constraint
    // have no window, sides and images have neither window nor bin. Settings that differ in just
    // those share a place.
    struct Marks {
        CDbDatum* value[kDbWindows][kDbBins][kIds];
        CDbDatum* access[kDbBins][kIds];
        CDbDatum* constraint[kDbBins][kIds];
        CDbDatum* profiles[kDbWindows][kDbBins][kIds];
        CDbDatum* sides[kIds];
        CDbDatum* images[kIds];
        int32_t sidescount;
        int32_t imagescount;
    };

    CDbNotifyImpl() : m_marks(OsAlloc(sizeof(Marks)))
    {
        // Without the tables the object can still be called: Get then returns an empty row, so
        // marking does nothing and the lookups give null or 0.
        if (!m_marks)
            OsLogSerious("Nope nope nope...");
    }

    // The row of one kind's marks as the walks see it.
    struct Row {
        CDbDatum** marks = nullptr;
        int windows = 1;
        int bins = 1;
        int32_t* count = nullptr;

        int size() const { return windows * bins * kIds; }
        // Flattens in the order window, bin, id, which is the layout of the arrays. In the value
        // table, window 2 and bin 3 give (2 * kDbBins + 3) * kIds + id; with one window and one
        // bin the place is just the id. The three numbers must lie inside the dimensions.
        int Place(int window, int bin, int id) const
        {
            return ((windows > 1 ? window : 0) * bins + (bins > 1 ? bin : 0)) * kIds + id;
        }
    };

    Row Get(int kind)
    {
        if (!m_marks)
            return {};
        Marks& marks = m_marks[0];
        switch (kind) {
        case DB_NOTIFY_VALUE: return {&marks.value[0][0][0], kDbWindows, kDbBins};
        case DB_NOTIFY_ACCESS: return {&marks.access[0][0], 1, kDbBins};
        case DB_NOTIFY_CONSTRAINT: return {&marks.constraint[0][0], 1, kDbBins};
        case DB_NOTIFY_PROFILES: return {&marks.profiles[0][0][0], kDbWindows, kDbBins};
        case DB_NOTIFY_SIDES: return {marks.sides, 1, 1, &marks.sidescount};
        case DB_NOTIFY_IMAGES: return {marks.images, 1, 1, &marks.imagescount};
        default: return {};
        }
    }

    void Mark(int kind, CDbDatum* datum, bool on)
    {
        const Row row = Get(kind);
        if (!row.marks)
            return;
        // These two tables have no window, so the base setting is stored instead of the one that
        // was passed.
        const bool window0 = kind == DB_NOTIFY_ACCESS || kind == DB_NOTIFY_CONSTRAINT;
        CDbDatum*& mark = row.marks[row.Place(datum->GetWindow(), datum->GetBin(), datum->GetId())];
        // Has to run before the mark is overwritten, since the old mark decides: a new mark adds 1
        // - 0, a repeated one 1 - 1, clearing adds 0 - 1, and clearing an empty place 0 - 0.
        if (row.count)
            *row.count += static_cast<int>(on) - static_cast<int>(mark != nullptr);
        mark = !on ? nullptr : window0 ? datum->Base() : datum;
    }

    // The first mark at or after a place. Bin 0 holds none, nor does bin 1 of the windows above 0.
    CDbDatum* Find(const Row& row, int place)
    {
        if (!row.marks)
            return nullptr;
        CDbDatum** const end = row.marks + row.size();
        CDbDatum** const found = std::find_if(row.marks + place, end, [](CDbDatum* mark) { return mark != nullptr; });
        return found == end ? nullptr : *found;
    }

private:
    OsPtr<Marks> m_marks;
};

namespace {

constexpr int kNotifyKinds[] = {DB_NOTIFY_VALUE,    DB_NOTIFY_ACCESS, DB_NOTIFY_CONSTRAINT,
                                DB_NOTIFY_PROFILES, DB_NOTIFY_SIDES,  DB_NOTIFY_IMAGES};

int FirstNotifyKind(EDBNOTIFY kinds)
{
    // Without a known bit the result is 0, for which Get returns an empty row.
    const auto kind = std::find_if(std::begin(kNotifyKinds), std::end(kNotifyKinds), [=](int k) { return kinds & k; });
    return kind == std::end(kNotifyKinds) ? 0 : *kind;
}

}  // namespace

CDbNotify::CDbNotify() : m_pdbnotifyimpl(OsNew<CDbNotifyImpl>()) {}

CDbNotify::~CDbNotify()
{
    OsDelete(m_pdbnotifyimpl);
}

EDBSTS CDbNotify::Set(EDBNOTIFY kinds, CDbDatum* datum)
{
    OS_FORWARD(m_pdbnotifyimpl, DB_STS_SUCCESS);
    // Both refusals are logged but reported as success, so the status doesn't tell whether a mark
    // was made.
    if (!datum) {
        OsLogError("a_hdbdatum is NULL...");
        return DB_STS_SUCCESS;
    }
    if (datum->GetAccess() == DB_ACCESS_UNDEFINED) {
        OsLogError("access is undefined...");
        return DB_STS_SUCCESS;
    }
    for (const int kind : kNotifyKinds)
        if (kinds & kind)
            m_pdbnotifyimpl->Mark(kind, datum, true);
    return DB_STS_SUCCESS;
}

// Clears by place, not by pointer: resetting the access of a setting in window 2 also removes the
// mark made through window 0.
EDBSTS CDbNotify::Reset(EDBNOTIFY kinds, CDbDatum* datum)
{
    OS_FORWARD(m_pdbnotifyimpl, DB_STS_SUCCESS);
    if (!datum) {
        OsLogError("a_hdbdatum is NULL...");
        return DB_STS_SUCCESS;
    }
    for (const int kind : kNotifyKinds)
        if (kinds & kind)
            m_pdbnotifyimpl->Mark(kind, datum, false);
    return DB_STS_SUCCESS;
}

void CDbNotify::SetAll(EDBNOTIFY kinds)
{
    OS_FORWARD(m_pdbnotifyimpl);
    // Goes straight to Mark, so the access test of Set doesn't apply here.
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum))
        for (const int kind : kNotifyKinds)
            if (kinds & kind)
                m_pdbnotifyimpl->Mark(kind, datum, true);
}

void CDbNotify::ResetAll(EDBNOTIFY kinds)
{
    OS_FORWARD(m_pdbnotifyimpl);
    for (const int kind : kNotifyKinds) {
        const auto row = kinds & kind ? m_pdbnotifyimpl->Get(kind) : CDbNotifyImpl::Row{};
        if (!row.marks)
            continue;
        std::fill_n(row.marks, row.size(), nullptr);
        // The count must go with the marks, or Mark would go on adding to a stale number.
        if (row.count)
            *row.count = 0;
    }
}

CDbDatum* CDbNotify::Get(EDBNOTIFY kind, EDBID_WINDOW window, EDBBIN bin, EDBID id)
{
    OS_FORWARD(m_pdbnotifyimpl, nullptr);
    const auto row = m_pdbnotifyimpl->Get(FirstNotifyKind(kind));
    return row.marks ? row.marks[row.Place(window, bin, id)] : nullptr;
}

CDbDatum* CDbNotify::GetFirst(EDBNOTIFY kind)
{
    OS_FORWARD(m_pdbnotifyimpl, nullptr);
    return m_pdbnotifyimpl->Find(m_pdbnotifyimpl->Get(FirstNotifyKind(kind)), 0);
}

CDbDatum* CDbNotify::GetNext(EDBNOTIFY kind, CDbDatum* datum)
{
    OS_FORWARD(m_pdbnotifyimpl, nullptr);
    if (!datum)
        return nullptr;
    const auto row = m_pdbnotifyimpl->Get(FirstNotifyKind(kind));
    // Starts one place after the given setting, which need not be marked any more, so a walk may
    // reset the mark it stands on before it moves on. After the last place the search is empty and
    // gives null.
    return m_pdbnotifyimpl->Find(row, row.Place(datum->GetWindow(), datum->GetBin(), datum->GetId()) + 1);
}

// Counts ids, not settings: two bins of the same id share one mark.
int CDbNotify::GetSidesCount()
{
    OS_FORWARD(m_pdbnotifyimpl, 0);
    const int32_t* const count = m_pdbnotifyimpl->Get(DB_NOTIFY_SIDES).count;
    return count ? *count : 0;
}

int CDbNotify::GetImagesCount()
{
    OS_FORWARD(m_pdbnotifyimpl, 0);
    const int32_t* const count = m_pdbnotifyimpl->Get(DB_NOTIFY_IMAGES).count;
    return count ? *count : 0;
}
