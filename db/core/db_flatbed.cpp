#define OS_UNIT "db_flatbed"

#include "db/core/db_flatbed.h"

#include <algorithm>
#include <utility>

#include "db/items/db_rules.h"

namespace {

constexpr int kFlatbedOffsetStep = 12;
constexpr EDBBIN kFlatbedRears[] = {DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR};

// Choices that can rule out a former value: their rules run again when it is back.
constexpr EDBID kFlatbedRules[] = {
    DB_ID_AUTOCOLORCONTENT, DB_ID_CAMERAENABLE,         DB_ID_IMAGEMERGE,         DB_ID_INPUTDOCUMENT, DB_ID_PAGECOUNT,
    DB_ID_SLEEVEDOCUMENT,   DB_ID_SLEEVEMULTIDOCLOCATE, DB_ID_SPLITDOCUMENTCOUNT, DB_ID_TOGGLEPATCH,   DB_ID_XFERCOUNT,
};
// Long paper has one frame for all images: where it is back, the one that was chosen.
constexpr EDBID kFlatbedFrames[] = {DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH, DB_ID_WINDOWSIZE};

int FlatbedFronts()
{
    int cameras = 0;
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT})
        cameras |= DbIsCameraOn(0, bin) ? 1 << bin : 0;
    return cameras;
}

// The sides come back with their cameras, and offsets by the page's place.
bool FlatbedGoesItsOwnWay(EDBID id)
{
    return id == DB_ID_CAMERAENABLE || id == DB_ID_FRAMEXOFFSET || id == DB_ID_INPUTDOCUMENT;
}

// Patch sheets and cameras, back by now, may want both images of a side.
void FlatbedTellImagesApart()
{
    CDbDatum* const different = DbFindSupported(0, DB_ID_IMAGESDIFFERENT, DB_BIN_MACHINE);
    if (different && different->GetCurrentLong() != kDbTrue)
        DbItems()->FixImagesDifferent(/*keepmark=*/true);
}

template <class Values>
auto FlatbedFind(Values& values, const CDbDatum* datum)
{
    return std::ranges::find(values, datum, [](const auto& value) { return value.datum; });
}

}  // namespace

void DbFlatbed::Forget()
{
    *this = {};
    m_on = DbIsFromFlatbed();
}

void DbFlatbed::BeforePass()
{
    if (m_on || DbIsProfileApplied() || !DbIsFromFlatbed())
        return;
    m_values.clear();
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum))
        if (datum->GetDataType() == DB_DATATYPE_LONG && !datum->IsToldByScanner())
            m_values.push_back({datum, datum->GetCurrentLongNoCallback(), 0});
}

void DbFlatbed::AfterPass(CDbDatum* changed)
{
    const bool on = DbIsFromFlatbed();
    if (on == m_on)
        return;
    MovePages(on);
    if (DbIsProfileApplied())
        return Forget();
    m_on = on;
    if (on)
        KeepChanges();
    else
        GoBack(changed);
}

void DbFlatbed::KeepChanges()
{
    m_known = true;
    m_fronts = FlatbedFronts();
    for (Value& value : m_values)
        value.given = value.datum->GetCurrentLongNoCallback();
    std::erase_if(m_values, [](const Value& value) {
        return value.former == value.given || value.datum->GetId() == DB_ID_PAPERSOURCE;
    });
    DbItems()->SetCopyImages(0);  // an image that is off for as long as no patch sheet calls it keeps its settings
}

bool DbFlatbed::IsChosen(const CDbDatum* datum) const
{
    return std::ranges::find(m_chosen, datum) != m_chosen.end();
}

void DbFlatbed::NoteChoice(CDbDatum* datum)
{
    if (datum->GetId() == DB_ID_FRAMEXOFFSET) {
        std::erase_if(m_placed, [=](const Value& value) { return value.datum == datum; });
        m_placed.push_back({datum, 0, datum->GetCurrentLongNoCallback()});
    }
    if (!m_on || datum->GetId() == DB_ID_PAPERSOURCE)
        return;
    std::erase(m_chosen, datum);
    m_chosen.push_back(datum);
}

// The flatbed can't have the default sides; the feeder then has them.
void DbFlatbed::NoteReset(CDbDatum* datum)
{
    NoteChoice(datum);
    if (datum->GetId() != DB_ID_INPUTDOCUMENT)
        return;
    std::erase(m_chosen, datum);
    m_known = false;
}

void DbFlatbed::GoBack(CDbDatum* changed)
{
    const DbFlatbed visit = *this;
    m_values.clear();
    m_chosen.clear();
    CDatabase* const db = DbItems();
    CDbDatum* const source = db->FindDirect(DB_BIN_MACHINE, DB_ID_PAPERSOURCE);
    if (changed != source)
        db->FixCurrentAll(source);  // a rule has left the flatbed, and the others haven't heard of it
    PutBackSides(visit);
    PutBackValues(visit);
    const auto follow = [&](const auto& ids) {
        for (CDbDatum* const datum : visit.m_chosen)
            if (std::ranges::find(ids, datum->GetId()) != std::end(ids))
                db->FixCurrentAll(datum);
    };
    follow(kFlatbedRules);
    if (changed != source)
        db->FixCurrentAll(changed);
    follow(kFlatbedFrames);
    FlatbedTellImagesApart();
    db->FixAccessAll();
}

// Which sides are scanned, and their cameras. When other images were chosen meanwhile, linked rears follow the fronts.
void DbFlatbed::PutBackSides(const DbFlatbed& visit)
{
    CDbEnum* const sides = static_cast<CDbEnum*>(DbFindSupported(0, DB_ID_INPUTDOCUMENT, DB_BIN_MACHINE));
    if (!sides || visit.IsChosen(sides))
        return;
    int former = sides->GetOwnDefaultLong();
    if (visit.m_known) {
        const auto value = FlatbedFind(visit.m_values, sides);
        former = value == visit.m_values.end() ? sides->GetCurrentLong() : value->former;
    }
    const bool samefronts = FlatbedFronts() == visit.m_fronts;
    sides->SetCurrentLong(former);
    DbTurnCamerasOn(static_cast<EDBID_INPUTDOCUMENT>(former));
    if (!visit.m_known || former != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED ||
        !(samefronts || DbValue(DB_ID_SIDESDIFFERENT) == kDbTrue))
        return;
    for (const EDBBIN bin : kFlatbedRears)
        if (CDbDatum* const camera = DbFindSupported(0, DB_ID_CAMERAENABLE, bin)) {
            const auto value = FlatbedFind(visit.m_values, camera);
            camera->SetCurrentLong(value == visit.m_values.end() ? kDbFalse : value->former);
        }
}

void DbFlatbed::PutBackValues(const DbFlatbed& visit)
{
    // Long paper is one mode for all images: what was chosen for one of them on the flatbed ends it for all.
    const auto cropping = std::find_if(visit.m_chosen.rbegin(), visit.m_chosen.rend(),
                                       [](const CDbDatum* datum) { return datum->GetId() == DB_ID_CROPPINGMODE; });
    for (const auto& [datum, former, given] : visit.m_values) {
        if (FlatbedGoesItsOwnWay(datum->GetId()) || visit.IsChosen(datum) || datum->GetCurrentLongNoCallback() != given)
            continue;
        if (datum->GetId() == DB_ID_CROPPINGMODE && cropping != visit.m_chosen.rend()) {
            datum->SetCurrentLong((*cropping)->GetCurrentLong());
            DbItems()->FixCurrentAll(datum);
        } else if (datum->GetContainerType() != DB_CONTAINERTYPE_ENUM ||
                   static_cast<CDbEnum*>(datum)->HasCurrentItem(former)) {
            datum->SetCurrentLong(former);
        }
    }
}

bool DbFlatbed::IsPlaced(CDbDatum* offset) const
{
    const int value = offset->GetCurrentLongNoCallback();
    const auto placed = FlatbedFind(m_placed, offset);
    if (placed != m_placed.end() && placed->given == value)
        return true;
    // Of an offset that came with a profile nobody knows: it is the user's unless a page could have left it.
    CDbEnum* const sizes = static_cast<CDbEnum*>(DbItems()->FindDirect(DB_BIN_MACHINE, DB_ID_SUPPORTEDSIZES));
    for (int i = 0; sizes && i < sizes->GetDefaultItemCount(); ++i)
        if (value == DbItems()->Convert1200FromSupportedSizes(static_cast<EDBID_SUPPORTEDSIZES>(sizes->GetDefaultItem(i)),
                                                              /*center=*/true, DbValue(DB_ID_PHYSICALWIDTH),
                                                              DbValue(DB_ID_PHYSICALHEIGHTADJUST), DB_ID_FRAMEXOFFSET))
            return false;
    return value != 0;
}

// The feeder centres a page, the flatbed has it in its corner. Where the user has placed a frame, it stays.
void DbFlatbed::MovePages(bool toflatbed)
{
    CDatabase* const db = DbItems();
    const std::vector<Value> formers = std::exchange(m_offsets, {});
    for (int window = 0; window < db->GetWindowMax(); ++window)
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            CDbDatum* const offset = DbFindSupported(window, DB_ID_FRAMEXOFFSET, bin);
            if (!offset)
                continue;
            const int now = offset->GetCurrentLong();
            if (toflatbed)
                m_offsets.push_back({offset, now, 0});
            const auto ofpage = [&](bool flatbed) {
                return db->GetPageOffset(static_cast<EDBID_WINDOW>(window), static_cast<EDBBIN>(bin), flatbed);
            };
            const auto former = FlatbedFind(formers, offset);
            if (const auto own = ofpage(toflatbed)) {
                if (now == ofpage(!toflatbed))
                    offset->SetCurrentLong(*own);
            } else if (toflatbed && !IsPlaced(offset)) {
                offset->SetCurrentLong(0);
            } else if (!toflatbed && now == 0 && !IsPlaced(offset)) {
                const int width = DbValueInWindow(window, DB_ID_FRAMEWIDTH, static_cast<EDBBIN>(bin));
                const int centred = std::max(DbValue(DB_ID_PHYSICALWIDTH) - width, 0) / 2;
                offset->SetCurrentLong(former != formers.end() ? former->former : centred - centred % kFlatbedOffsetStep);
            }
        }
}
