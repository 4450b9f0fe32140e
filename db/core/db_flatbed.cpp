#define OS_UNIT "db_flatbed"

#include "db/core/db_flatbed.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "db/core/db_snapshot.h"
#include "db/items/db_rules.h"

namespace {

template <class Values>
auto FlatbedFind(Values& values, const CDbDatum* datum)
{
    return std::ranges::find(values, datum, [](const auto& value) { return value.datum; });
}

template <class Values>
void FlatbedNote(Values& values, CDbDatum* datum, int value)
{
    std::erase_if(values, [=](const auto& one) { return one.datum == datum; });
    values.push_back({datum, value});
}

std::vector<int32_t> FlatbedStateOf(CDbDatum* datum)
{
    std::vector<int32_t> state;
    DbStateCopy copy(state);
    datum->CopyState(copy);
    return state;
}

// Not every way of cropping centres a page in the feeder.
bool FlatbedIsAtEdge(int window, EDBBIN bin)
{
    const auto mode = static_cast<EDBID_CROPPINGMODE>(DbValueInWindow(window, DB_ID_CROPPINGMODE, bin));
    return DbItems()->IsCroppingBoxAllow(mode) && !DbItems()->IsCroppingBoxAlignmentCenter(mode);
}

}  // namespace

void DbFlatbed::Forget()
{
    m_placed.clear();
    ForgetFeeder();
}

// Of a flatbed's profile nobody knows which sides a document in the feeder has: those of the model.
void DbFlatbed::ForgetFeeder()
{
    m_feeder.clear();
    m_chosen.clear();
    m_feederplaced.clear();
    m_on = DbIsFromFlatbed();
    if (CDbDatum* const sides = m_on ? DbFindSupported(0, DB_ID_INPUTDOCUMENT, DB_BIN_MACHINE) : nullptr)
        NoteReset(sides);
}

void DbFlatbed::BeforePass()
{
    if (m_on || DbIsProfileApplied() || !DbIsFromFlatbed())
        return;
    m_feeder.clear();
    for (CDbDatum* item = CDbDatum::DbDatumFindFirst(); item; item = CDbDatum::DbDatumFindNext(item))
        if (item->GetDataType() == DB_DATATYPE_LONG && item->GetId() != DB_ID_PAPERSOURCE && !item->IsToldByScanner() &&
            !DbItems()->EnumIsSelectionList(item))
            for (int window = 0; window < DbItems()->GetWindowMax(); ++window)
                if (CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[window][item->GetId()][item->GetBin()])
                    m_feeder.push_back({datum, datum->GetCurrentLongNoCallback(), FlatbedStateOf(datum)});
}

void DbFlatbed::AfterPass(CDbDatum* changed)
{
    const bool on = DbIsFromFlatbed();
    if (on == m_on)
        return ForgetReplaced(changed);
    m_on = on;
    if (on || DbIsProfileApplied())
        MovePages(on);
    if (DbIsProfileApplied())
        return ForgetFeeder();
    if (!on)
        return GoBack(changed);
    DbItems()->FixImagesDifferent(/*keepmark=*/true);  // its rule ran before that of the patch sheets
    m_feederplaced = m_placed;
    for (Former& former : m_feeder)
        if (former.state == FlatbedStateOf(former.datum))
            former.state.clear();
    DbItems()->SetCopyImages(0);  // an image that is off for as long as no patch sheet calls it keeps its settings
}

void DbFlatbed::NoteChoice(CDbDatum* datum, bool changed)
{
    // What stood there already counts where the flatbed has put it, not where an earlier choice has. A width that the user
    // has chosen is no longer the page's.
    if (datum->GetDataType() != DB_DATATYPE_LONG)
        return;
    const int value = datum->GetCurrentLongNoCallback();
    const auto former = FlatbedFind(m_feeder, datum);
    const auto noted = FlatbedFind(m_chosen, datum);
    const bool isown = former != m_feeder.end() && former->state.empty() && datum->GetId() != DB_ID_FRAMEWIDTH;
    const bool isnoted = noted != m_chosen.end() && noted->value == value;
    if (changed || datum->GetId() == DB_ID_SIDESDIFFERENT || datum->GetId() == DB_ID_FRAMEXOFFSET || !(isown || isnoted))
        Note(datum, value);
}

void DbFlatbed::Note(CDbDatum* datum, int value)
{
    if (datum->GetId() == DB_ID_FRAMEXOFFSET || datum->GetId() == DB_ID_FRAMEWIDTH)
        FlatbedNote(m_placed, datum, value);
    if (m_on && datum->GetId() != DB_ID_PAPERSOURCE && datum->GetDataType() == DB_DATATYPE_LONG && !datum->LivesInScanner())
        FlatbedNote(m_chosen, datum, value);
}

// In the feeder, a page that is chosen takes the place of the user's own frame, and so do rules. On the flatbed the feeder's
// frame waits for the way back, and a profile has said whose its frames are.
void DbFlatbed::ForgetReplaced(CDbDatum* changed)
{
    if (m_on || DbIsProfileApplied())
        return;
    const bool ispage = changed && (changed->GetId() == DB_ID_SUPPORTEDSIZES || changed->GetId() == DB_ID_WINDOWSIZE) &&
                        changed->GetCurrentLong() != DB_ID_SUPPORTEDSIZES_ENUM_NONE;
    std::erase_if(m_placed, [=](const Choice& placed) {
        return placed.datum->GetCurrentLongNoCallback() != placed.value ||
               (ispage && (changed->GetBin() == DB_BIN_MACHINE || changed->GetBin() == placed.datum->GetBin()));
    });
}

// The flatbed's images are those of the front. A feeder that scans rears only makes the same ones of these.
void DbFlatbed::MeanRears(std::vector<Choice>& choices)
{
    for (auto& [datum, value] : choices)
        if (datum->GetId() == DB_ID_CAMERAENABLE && DbIsFrontBin(datum->GetBin())) {
            datum->SetCurrentLong(kDbFalse);
            datum =
                CDbDatum::DbDatumFind(datum->GetWindow(), DB_ID_CAMERAENABLE, CDbDatum::GetBinOtherSide(datum->GetBin()));
        }
}

void DbFlatbed::GoBack(CDbDatum* changed)
{
    CDatabase* const db = DbItems();
    const std::vector<Former> formers = std::exchange(m_feeder, {});
    std::vector<Choice> choices = std::exchange(m_chosen, {});
    if (CDbDatum* const source = db->FindDirect(DB_BIN_MACHINE, DB_ID_PAPERSOURCE); changed && changed != source) {
        choices.push_back({changed, changed->GetCurrentLong()});
        db->FixCurrentAll(source);  // a rule has left the flatbed, and the others haven't heard of it
    }
    const auto sides = FlatbedFind(formers, db->FindDirect(DB_BIN_MACHINE, DB_ID_INPUTDOCUMENT));
    if (sides != formers.end() && sides->value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR &&
        FlatbedFind(choices, sides->datum) == choices.end())
        MeanRears(choices);
    std::vector<Choice> changes = choices;  // without those that the feeder had, too
    std::erase_if(changes, [&](const Choice& choice) {
        const auto former = FlatbedFind(formers, choice.datum);
        return former != formers.end() && former->value == choice.value && choice.datum->GetId() != DB_ID_SIDESDIFFERENT;
    });
    bool prevails = false;  // a choice over a former one that rules it out
    // A new way of cropping lays the feeder's page out anew, of which a frame may then be a part.
    const bool cropped =
        std::ranges::any_of(changes, [](const Choice& one) { return one.datum->GetId() == DB_ID_CROPPINGMODE; });
    for (const auto& [datum, value, state] : formers) {
        const bool chosen = FlatbedFind(changes, datum) != changes.end();  // anew, from where the feeder had it
        if (chosen || (cropped && (datum->GetId() == DB_ID_SUPPORTEDSIZES || datum->GetId() == DB_ID_WINDOWSIZE)))
            datum->SetCurrentLong(value);
        if (state.empty())
            continue;
        const EDBACCESS access = datum->GetAccess();
        DbStateCopy copy(state, /*withprofile=*/false);
        datum->CopyState(copy);
        datum->MarkCopied();
        if (access == DB_ACCESS_READWRITE && datum->GetAccess() != access && chosen) {
            datum->SetAccess(access);
            prevails = true;
        }
    }
    if (formers.empty()) {
        m_placed.clear();  // a flatbed's profile doesn't say it of the feeder
        MovePages(/*toflatbed=*/false);
        std::erase_if(m_placed, [&](const Choice& placed) { return FlatbedFind(choices, placed.datum) != choices.end(); });
    } else {
        m_placed = std::exchange(m_feederplaced, {});
    }
    for (const auto& [datum, value] : choices) {
        Note(datum, value);
        if (datum->GetCurrentLong() == value && FlatbedFind(changes, datum) == changes.end())
            continue;
        if (!datum->IsModifiable() || db->ForceCurrentLong(datum, value) != DB_STS_SUCCESS)
            continue;  // the feeder refuses it: its last image stays on, for example
        if (datum->GetId() == DB_ID_SIDESDIFFERENT)
            db->CopySidesDifferent();
        // A flatbed has no rears that could have followed.
        CDbDatum* const rear = DbIsFrontBin(datum->GetBin()) ? db->GetLinkedSide(datum) : nullptr;
        if (rear && !rear->HasOwnValue())
            db->CopySideToSide(rear, datum);
    }
    // An own frame begins where the feeder's pages do, not in the flatbed's corner, unless the user has placed it there.
    const auto isoffset = [](const auto& one) { return one.datum->GetId() == DB_ID_FRAMEXOFFSET; };
    const auto iscentred = [&](const CDbDatum* offset) {
        return db->IsCroppingBoxAlignmentCenter(
            static_cast<EDBID_CROPPINGMODE>(DbValueInWindow(offset->GetWindow(), DB_ID_CROPPINGMODE, offset->GetBin())));
    };
    if (std::ranges::none_of(changes, isoffset))
        for (const Former& former : formers | std::views::filter(isoffset)) {
            CDbDatum* const offset = former.datum;
            const int room =
                DbValue(DB_ID_PHYSICALWIDTH) - DbValueInWindow(offset->GetWindow(), DB_ID_FRAMEWIDTH, offset->GetBin());
            if (former.value != 0 && room > 0 && offset->GetCurrentLong() == 0 && iscentred(offset) &&
                !db->GetPageOffset(offset->GetWindow(), offset->GetBin(), /*flatbed=*/false))
                offset->SetCurrentLong(std::min(former.value, room));
        }
    if (prevails)
        db->FixAccessAll();
}

bool DbFlatbed::IsPlaced(CDbDatum* length) const
{
    const auto placed = FlatbedFind(m_placed, length);
    return placed != m_placed.end() && placed->value == length->GetCurrentLongNoCallback();
}

void DbFlatbed::SetPlaced(CDbDatum* length, bool isplaced)
{
    if (isplaced)
        FlatbedNote(m_placed, length, length->GetCurrentLongNoCallback());
    else
        std::erase_if(m_placed, [=](const Choice& placed) { return placed.datum == length; });
}

bool DbFlatbed::HasPlaced(EDBID length, int value) const
{
    return std::ranges::any_of(
        m_placed, [=](const Choice& placed) { return placed.datum->GetId() == length && placed.value == value; });
}

// The feeder centres a page, the flatbed has it in its corner. Where the user has placed a frame, it stays.
void DbFlatbed::MovePages(bool toflatbed)
{
    constexpr int kStep = 12;
    CDatabase* const db = DbItems();
    for (int window = 0; window < db->GetWindowMax(); ++window)
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            CDbDatum* const offset = DbFindSupported(window, DB_ID_FRAMEXOFFSET, bin);
            if (!offset)
                continue;
            const int now = offset->GetCurrentLong();
            const auto ofpage = [&](bool onflatbed) {
                return db->GetPageOffset(static_cast<EDBID_WINDOW>(window), static_cast<EDBBIN>(bin), onflatbed);
            };
            if (const auto own = ofpage(toflatbed)) {
                // A way of cropping without a frame has it where a former one left it.
                if (now == ofpage(!toflatbed) || (toflatbed && !IsPlaced(offset)))
                    offset->SetCurrentLong(*own);
            } else if (DbIsProfileApplied()) {
                continue;  // it says where the frame is
            } else if (toflatbed) {
                if (!IsPlaced(offset))
                    offset->SetCurrentLong(0);
            } else if (now != 0) {
                NoteChoice(offset, /*changed=*/true);  // no page has left it on the flatbed
            } else if (!FlatbedIsAtEdge(window, static_cast<EDBBIN>(bin))) {
                const int width = DbValueInWindow(window, DB_ID_FRAMEWIDTH, static_cast<EDBBIN>(bin));
                const int centred = std::max(DbValue(DB_ID_PHYSICALWIDTH) - width, 0) / 2;
                offset->SetCurrentLong(centred - centred % kStep);
            }
        }
}
