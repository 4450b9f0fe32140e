// Runs one kind of rule at a time over the supported settings, choosing the method by container
// type. FixDefaultAll builds the defaults, copies them into the profile values and ends with an
// access walk. A later change of a value is followed by FixCurrentAll, which holds
// DB_STATE_FIXCURRENT so that sets made by its own rules start no cycle inside it, and which walks
// the access rules again when a decisive value has moved. The state word is shared through
// CDbDatum; the last functions pass it on and register callbacks.
#define OS_UNIT "db_cdatabase"
// The cycles that keep the settings consistent: each walks all supported settings once, in ascending id and bin. That
// order is behaviour: a rule that changes a setting behind the walk starts no second pass.

#include <algorithm>
#include <array>
#include <iterator>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/db_cdbia.h"
#include "db/core/db_flatbed.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbrange.h"
#include "db/core/settings/db_cdbstring.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "os/core/os_habits.h"

namespace {

enum class FixRule { Default, Current, Access, Reset };

template <class Kind>
void RunFixRule(Kind* item, FixRule rule)
{
    switch (rule) {
    case FixRule::Default: item->FixDefault(); break;
    case FixRule::Current: item->FixCurrent(); break;
    case FixRule::Access: item->FixAccess(); break;
    case FixRule::Reset: item->FixDefaultReset(); break;
    }
}

// Returns false for a container type it doesn't know and leaves the datum alone, so the caller
// decides how to report it. The casts also steer the overload: a pointer to the concrete class
// matches the template exactly, so the call goes there and not back into this function.
bool RunFixRule(CDbDatum* datum, FixRule rule)
{
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM: RunFixRule(static_cast<CDbEnum*>(datum), rule); return true;
    case DB_CONTAINERTYPE_RANGE: RunFixRule(static_cast<CDbRange*>(datum), rule); return true;
    case DB_CONTAINERTYPE_STRING: RunFixRule(static_cast<CDbString*>(datum), rule); return true;
    default: return false;
    }
}

void FixDefaultOf(CDbDatum* datum)
{
    if (!RunFixRule(datum, FixRule::Default)) {
        OsLogSerious("Unrecognized container type...");
        return;
    }
    if (datum->GetContainerType() == DB_CONTAINERTYPE_ENUM)
        static_cast<CDbEnum*>(datum)->LimitToApplication();
    // Comes last, so that the profile value is taken from the current value after the default rule
    // and the application's limit have worked on the setting.
    if (datum->GetDataType() == DB_DATATYPE_LONG)
        datum->SetProfileLong(datum->GetCurrentLong());
    else
        datum->UpdateProfilesString();
}

// Many settings depend on these, but look at them only when they are what the user changes.
constexpr EDBID kDecisive[] = {DB_ID_AUTOCOLORCONTENT, DB_ID_CROPPINGMODE, DB_ID_IMAGEFORMAT, DB_ID_INDEXINGFORMAT,
                               DB_ID_INPUTDOCUMENT,    DB_ID_PAPERSOURCE,  DB_ID_WINDOWBIN};
// These rule out each other, but only while they can be set.
constexpr EDBID kExclusive[] = {DB_ID_FLATBEDMULTIDOCLOCATE, DB_ID_IMAGEMERGE,         DB_ID_SLEEVEDOCUMENT,
                                DB_ID_SLEEVEMULTIDOCLOCATE,  DB_ID_SPLITDOCUMENTCOUNT, DB_ID_TOGGLEPATCH};

// Each id and bin has a fixed place: the pointer moves on even when a setting is missing, and its
// place stays 0. The exclusive settings take one place each rather than one per bin, so with 5
// bins 41 of 65 places are filled. The rest are 0 in both copies that get compared.
auto DecisiveValues()
{
    constexpr int kNone = 1;  // of all of these
    std::array<int, (std::size(kDecisive) + std::size(kExclusive)) * kDbBins> values{};
    int* value = values.data();
    for (const EDBID id : kDecisive)
        for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin, ++value)
            if (CDbDatum* const datum = CDbDatum::DbDatumFind(0, id, bin))
                *value = datum->GetCurrentLong();
    for (const EDBID id : kExclusive) {
        // A setting that can't be set counts as none, so losing access makes a difference only
        // when another value than none was lost with it.
        CDbDatum* const datum = CDbDatum::DbDatumFind(0, id, DB_BIN_MACHINE);
        *value++ = datum && datum->GetAccess() == DB_ACCESS_READWRITE ? datum->GetCurrentLong() : kNone;
    }
    return values;
}

}  // namespace

EDBSTS CDatabase::FixDefaultAll()
{
    OsLogDebug("db>>> fixdefaultall starting...");
    FixDefaultUsingModelDb();
    // Made once and kept by later calls. If it can't be made, the function ends before any setting
    // has been walked.
    if (!m_state->ia && ConfigEnumExists("indexingformat", "none", DB_CONFIGTARGET_MODEL)) {
        m_state->ia = OsNew<CDbIa>(this);
        if (!m_state->ia) {
            OsLogSerious("OsMemNew failed...");
            return DB_STS_FAIL;
        }
    }

    // The flatbed's least height counts only for a model that has a flatbed and no feeder.
    const EDBCONFIGTARGET target =
        !ConfigExists("model", DB_CONFIGTARGET_ADF) && ConfigExists("model", DB_CONFIGTARGET_FLATBED)
            ? DB_CONFIGTARGET_FLATBED
            : DB_CONFIGTARGET_ADF;
    if (CDbDatum* const height = Find(DB_ID_PHYSICALHEIGHTADJUST)) {
        const int max = ConfigRangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL);
        const int min = ConfigRangeGetMin("sheetheight", target);
        // The minimum is applied last and so wins over the maximum. With limits of 1200 and 16800,
        // a default of 20000 becomes 16800 and one of 600 becomes 1200.
        const int value = std::max(std::min(GetDefaultLong(height), max), min);
        RangeSetDefault(height, value, min, max, RangeGetDefaultStep(height));
        FixDefaultReset(height);
    }

    // The current window decides where all the others are looked up.
    if (CDbDatum* const window = FindDirect(DB_BIN_MACHINE, DB_ID_WINDOW))
        FixDefaultOf(window);
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum))
        if (datum->GetId() != DB_ID_WINDOW)
            FixDefaultOf(datum);

    const bool dump = g_poslog && g_poslog->GetIsDump();
    if (dump)
        Dump("ZorDbFactoryDefaults.txt");
    // A failure here is only logged: the notifications and the access walk still follow.
    if (m_state->profiles->SetCurrent(nullptr) != OS_STS_SUCCESS)
        OsLogSerious("db>>> fixdefaultall had an error...");
    NotifyResetProfiles();
    FixAccessAll();
    if (dump)
        Dump("ZorDbInitial.txt");
    OsLogDebug("db>>> fixdefaultall completed...");
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::FixCurrentAll(CDbDatum* changed)
{
    if (CDbDatum::TestDbState(DB_STATE_FIXCURRENT))
        return DB_STS_SUCCESS;  // a set made by a rule: the running cycle sees it
    m_state->flatbed->BeforePass();
    // Set after BeforePass and cleared before AfterPass, so only the walks between them run with
    // nested cycles held off.
    CDbDatum::SetDbState(DB_STATE_FIXCURRENT);
    CDbDatum::ms_pdatumcommon->modified = changed;
    // Taken with the caller's own change already in place, so that only what the rules alter
    // during the walk shows up as a difference.
    const auto decisive = DecisiveValues();
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum))
        if (!RunFixRule(datum, FixRule::Current))
            OsLogError("Unrecognized container type...");
    CDbDatum::ClearModified();
    // When a rule changed one, what depends on it would else stay disabled, or enabled, until the user's next change of it.
    if (DecisiveValues() != decisive && !CDbDatum::TestDbState(DB_STATE_PROFILE))
        FixAccessAll();
    // Stays set through the access walk too, so a set made by an access rule can't start another
    // cycle.
    CDbDatum::ClearDbState(DB_STATE_FIXCURRENT);
    m_state->flatbed->AfterPass(changed);
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::FixAccessAll()
{
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum))
        if (!RunFixRule(datum, FixRule::Access))
            OsLogError("Unrecognized container type...");
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::FixDefaultReset(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("a_hdbdatum is NULL");
        return DB_STS_FAIL;
    }
    RunFixRule(datum->Base(), FixRule::Reset);
    return DB_STS_SUCCESS;
}

// State word and callbacks

void CDatabase::SetDbState(EDBSTATE state)
{
    CDbDatum::SetDbState(state);
}
void CDatabase::ClearDbState(EDBSTATE state)
{
    CDbDatum::ClearDbState(state);
}

// Gives the bit's mask, not 1: a state of 35 is bit 3 and returns 8 when set. Bit 31 makes the
// result negative, so compare it with zero rather than testing for a positive number.
int CDatabase::TestDbState(EDBSTATE state)
{
    const auto bit = static_cast<EDBSTATE>(state % 32);
    return CDbDatum::TestDbState(bit) ? static_cast<int>(1u << bit) : 0;
}

// An id the model doesn't support, or a rear bin on a simplex model, is reported as success though
// nothing gets registered. These checks come first, so a bad kind is noticed only for a setting
// that passes them.
EDBSTS CDatabase::RegisterCallback(EDBCALLBACK kind, EDBID id, EDBBIN bin, DbCallback callback, void* user)
{
    if (!IsIdSupported(id)) {
        OsLogDebug("Skipping RegisterCallback, %d not supported...", id);
        return DB_STS_SUCCESS;
    }
    if (DbIsRearBin(bin) && !ConfigExists("duplex", DB_CONFIGTARGET_MODEL)) {
        OsLogDebug("Skipping RegisterCallback, %d asked for a rear on a simplex device", id);
        return DB_STS_SUCCESS;
    }
    if (kind < DB_CALLBACK_GETLONG || kind > DB_CALLBACK_LOAD) {
        OsLogError("bad a_edbcallback...%d", kind);
        return DB_STS_BADARG;
    }
    CDbDatum* const datum = FindInBin(bin, id);
    if (!datum) {
        OsLogError("bad a_edbbin or a_edbid...%d %d", bin, id);
        return DB_STS_BADARG;
    }
    return datum->RegisterCallback(kind, callback, user);
}
