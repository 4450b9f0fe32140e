// Holds the scanner's settings in one table indexed by window, id and bin, and changes their
// values. The table must exist before a setting is entered; the first one constructed then creates
// the shared helper objects, and Shutdown frees them with the table. A forced change is marked
// with the notifier, moves the current value to the former one, stores the new one and runs the
// setter callback, then compares the other images. The Simple and Copy setters skip the marks and
// the callback, so their callers must add what they need. MakeXml turns a value into an argument
// of a device-settings document.
#define OS_UNIT "db_cdbdatum"

#include "db/core/settings/db_cdbdatum.h"

#include <cstring>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_snapshot.h"
#include "db/core/db_text.h"
#include "db/core/model/db_cdblookup.h"
#include "db/core/settings/db_cdbnotify.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

// Null until the table is allocated and again after Shutdown. Only some of the functions below
// test for that; the rest need a live table.
DbDatumCommon* CDbDatum::ms_pdatumcommon = nullptr;

namespace {

// Whether the next setting that is constructed sets the table's shared objects up.
bool s_datumFirstPass = true;

constexpr uint32_t kMakeXmlBytes = 397312;  // holds a feature's sorting rules besides the settings
// Copies into the default, former, profile and current texts use this as their limit, whatever the
// setting's own length is. Each buffer given to InitDatumString must therefore hold this many
// bytes, terminator included.
constexpr size_t kTextBytes = 1024;
// The walks include this id, so kDbLastId itself is never visited.
constexpr int kLastSetting = kDbLastId - 1;
constexpr EDBNOTIFY kAllMarks = static_cast<EDBNOTIFY>(255);

// Without a notifier, that is before the setup or after Shutdown, the mark is dropped silently, so
// settings can be changed at those times without a test in each caller.
void Notify(EDBNOTIFY kinds, CDbDatum* datum, bool on)
{
    CDbNotify* const notify = CDbDatum::GetDbNotify();
    if (!notify)
        return;
    if (on)
        notify->Set(kinds, datum);
    else
        notify->Reset(kinds, datum);
}

// Only the first occurrence of the part is looked at, and it must be the end of the text. With
// "ptr", "dataptr" matches, but "ptrdataptr" doesn't, because the first hit is followed by "d".
bool EndsWithFirst(const char* text, const char* part)
{
    const char* const found = strstr(text, part);
    return found && found[strlen(part)] == '\0';
}

// The first setting at or after (id, bin) in the order of the walk: ascending id, bins 1 to 5.
CDbDatum* Walk(int id, int bin, bool ignoreaccess)
{
    if (!CDbDatum::ms_pdatumcommon)
        return nullptr;
    // The start bin holds for the first id only; each later id begins again at the machine bin.
    for (; id <= kLastSetting; ++id, bin = DB_BIN_MACHINE) {
        for (; bin < DB_BIN_LAST; ++bin) {
            CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[0][id][bin];
            if (datum && (ignoreaccess || datum->GetAccess() != DB_ACCESS_UNDEFINED))
                return datum;
        }
    }
    return nullptr;
}

// Window copies end the walk at once, because it runs over window 0 only. The bin after the last
// one is a valid start: from id 7, bin 5, Walk gets (7, 6), finds no bin left there and goes on
// with (8, 1).
CDbDatum* WalkOn(CDbDatum* datum, bool ignoreaccess)
{
    if (!datum || datum->GetWindow() != 0)
        return nullptr;
    return Walk(datum->GetId(), datum->GetBin() + 1, ignoreaccess);
}

}  // namespace

// Enters no slot, so a setting made this way is found only by whoever holds its pointer, as with
// the fallback.
CDbDatum::CDbDatum()
{
    Clear();
    InitStatic(false);
}

CDbDatum::CDbDatum(EDBID id, EDBBIN bin) : CDbDatum(id, bin, nullptr) {}

CDbDatum::CDbDatum(EDBID id, EDBBIN bin, CDbDatum* datum)
{
    Clear();
    InitCDbDatum(id, bin, datum);
}

// The copy takes its name, types and device data from window 0, but not its access, lookup, values
// or callbacks. Its access stays undefined, which makes GetAccess follow the item of window 0
// until the copy gets one of its own.
CDbDatum::CDbDatum(EDBID_WINDOW window, EDBID id, EDBBIN bin)
{
    Clear();
    InitStatic(false);
    m_window = window;
    m_id = id;
    m_bin = bin;
    ms_pdatumcommon->slot[window][id][bin] = this;
    // Base looks the item up by m_id and m_bin, so both must be set before this.
    if (const CDbDatum* const base = Base()) {
        m_name = base->m_name;
        m_datatype = base->m_datatype;
        m_containertype = base->m_containertype;
        m_devicedata = base->m_devicedata;
    }
}

CDbDatum::~CDbDatum() = default;

// Runs in the constructors before anything else, since the members it sets have no initializers of
// their own.
void CDbDatum::Clear()
{
    m_containertype = EDBCONTAINERTYPE{};
    m_window = EDBID_WINDOW{};
    m_id = EDBID{};
    m_bin = DB_BIN_SEARCH;
    m_name = nullptr;
    m_datatype = EDBDATATYPE{};
    m_devicedata = DB_DEVICEDATA_NONE;
    m_access = DB_ACCESS_UNDEFINED;
    m_lookup = nullptr;
    // The text half is the larger part of the union, so emptying it also zeroes the four long
    // values.
    m_string = {};
    for (int kind = 0; kind < DB_CALLBACK_LOAD; ++kind) {
        m_callback[kind] = nullptr;
        m_user[kind] = nullptr;
    }
}

// Stands in for settings without a kind. It answers "equal", so a comparison that lands here by
// mistake sets no mark; DiffersInTwin avoids it by asking the item of window 0.
int CDbDatum::Compare(long, long)
{
    OsLogError("Should never called this virtual function in dbdatum...");
    return 0;
}

// The table

void CDbDatum::InitStatic(bool rearm)
{
    if (rearm) {
        s_datumFirstPass = true;
        return;
    }
    if (!s_datumFirstPass || !ms_pdatumcommon)
        return;
    // Constructing the fallback calls this function again; with the flag still up, that would
    // recurse without end.
    s_datumFirstPass = false;  // before the fallback, which is a setting too

    DbDatumCommon& common = *ms_pdatumcommon;
    common.state = 0;
    common.modified = nullptr;
    common.windows = kDbWindows;
    common.notify = OsNew<CDbNotify>();
    // Each object is created only if the one before it was, so a missing fallback at the end
    // stands for a failure at any step and one message is enough.
    if (common.notify)
        common.makexml = OsNew<DbMakeXml>();
    if (common.makexml)
        common.makexml->task = OsNew<COsXmlTask>(nullptr, kMakeXmlBytes);
    if (common.makexml && common.makexml->task)
        common.fallback = OsNew<CDbDatum>();
    if (!common.fallback)
        OsLogSerious("OsMemNew failed...");
}

// The id and bin only choose the slot here. m_id and m_bin stay cleared until SetIdentity or an
// InitDatum call sets them, and Base gives the wrong slot before that. An entry already in the
// slot is replaced.
void CDbDatum::InitCDbDatum(EDBID id, EDBBIN bin, CDbDatum* datum)
{
    InitStatic(false);
    ms_pdatumcommon->slot[0][id][bin] = datum ? datum : this;
}

// The settings in the slots aren't deleted, only the shared objects and the table. The setup flag
// stays down, so a new table gets its shared objects only after InitStatic(true). A second call
// does nothing.
void CDbDatum::Shutdown()
{
    if (!ms_pdatumcommon)
        return;
    OsDelete(ms_pdatumcommon->notify);
    if (ms_pdatumcommon->makexml) {
        OsDelete(ms_pdatumcommon->makexml->task);
        OsDelete(ms_pdatumcommon->makexml);
    }
    OsDelete(ms_pdatumcommon->fallback);
    OsFree(ms_pdatumcommon);
    ms_pdatumcommon = nullptr;
}

void CDbDatum::SetDatabase(CDatabase* database)
{
    ms_pdatumcommon->database = database;
}

CDbNotify* CDbDatum::GetDbNotify()
{
    return ms_pdatumcommon ? ms_pdatumcommon->notify : nullptr;
}

// A window without a copy of its own answers with the item of window 0. The arguments index the
// table directly, so they must be in range. The result is null when both slots are empty.
CDbDatum* CDbDatum::DbDatumFind(int window, int id, int bin)
{
    if (!ms_pdatumcommon)
        return nullptr;
    CDbDatum* const datum = ms_pdatumcommon->slot[window][id][bin];
    return datum ? datum : ms_pdatumcommon->slot[0][id][bin];
}

// Unlike DbDatumFind, an empty slot isn't looked up in window 0 but gives the fallback, whose
// access is undefined unless somebody sets it. Needs a live table.
CDbDatum* CDbDatum::DbDatumFindQuick(int window, int id, int bin)
{
    CDbDatum* const datum = ms_pdatumcommon->slot[window][id][bin];
    return datum ? datum : ms_pdatumcommon->fallback;
}

CDbDatum* DbFindSupported(int window, int id, int bin)
{
    CDbDatum* const datum = CDbDatum::DbDatumFind(window, id, bin);
    return datum && datum->GetAccess() != DB_ACCESS_UNDEFINED ? datum : nullptr;
}

int DbSupportedValue(int window, int id, int bin, int otherwise)
{
    CDbDatum* const datum = DbFindSupported(window, id, bin);
    return datum ? datum->GetCurrentLong() : otherwise;
}

// A bitonal bin needs the image format "bw", any other bin "rgb_24", and a bin that isn't a front
// one also needs "duplex". So the color rear exists only with both "rgb_24" and "duplex".
// SetDatabase must have come first.
bool DbHasImage(int bin)
{
    CDatabase* const database = CDbDatum::ms_pdatumcommon->database;
    return database->ConfigEnumExists("imageformat", DbIsBitonalBin(bin) ? "bw" : "rgb_24", DB_CONFIGTARGET_MODEL) &&
           (DbIsFrontBin(bin) || database->ConfigExists("duplex", DB_CONFIGTARGET_MODEL));
}

CDbDatum* CDbDatum::DbDatumFindFirst()
{
    return Walk(1, DB_BIN_MACHINE, false);
}

CDbDatum* CDbDatum::DbDatumFindNext(CDbDatum* datum)
{
    return WalkOn(datum, false);
}

CDbDatum* CDbDatum::DbDatumFindFirstIgnoreAccess()
{
    return Walk(1, DB_BIN_MACHINE, true);
}

CDbDatum* CDbDatum::DbDatumFindNextIgnoreAccess(CDbDatum* datum)
{
    return WalkOn(datum, true);
}

// Looks at window 0 only and passes over unsupported settings, as DbDatumFindNextInBin does when
// it goes on from the result.
CDbDatum* CDbDatum::DbDatumFindFirstInBin(EDBBIN bin)
{
    for (int id = 1; ms_pdatumcommon && id <= kLastSetting; ++id) {
        CDbDatum* const datum = ms_pdatumcommon->slot[0][id][bin];
        if (datum && datum->GetAccess() != DB_ACCESS_UNDEFINED)
            return datum;
    }
    return nullptr;
}

CDbDatum* CDbDatum::DbDatumFindNextInBin(CDbDatum* datum)
{
    if (!datum || datum->m_window != 0)
        return nullptr;
    for (int id = datum->m_id + 1; id <= kLastSetting; ++id) {
        CDbDatum* const next = ms_pdatumcommon->slot[0][id][datum->m_bin];
        if (next && next->GetAccess() != DB_ACCESS_UNDEFINED)
            return next;
    }
    return nullptr;
}

void CDbDatum::SetDbState(EDBSTATE state)
{
    if (state < DB_STATE_DEVICEEXCHANGE || state > DB_STATE_SET) {
        OsLogError("Unrecognized a_edbstate...%d", state);
        return;
    }
    // Each state is one bit: state 3 sets the value 8. The atomic update keeps the other bits
    // intact when threads change different states at once.
    State().fetch_or(1u << state, std::memory_order_relaxed);
}

void CDbDatum::ClearDbState(EDBSTATE state)
{
    if (state < DB_STATE_DEVICEEXCHANGE || state > DB_STATE_SET) {
        OsLogError("Unrecognized a_edbstate...%d", state);
        return;
    }
    State().fetch_and(~(1u << state), std::memory_order_relaxed);
}

CDbDatum* CDbDatum::GetModified()
{
    return ms_pdatumcommon->modified;
}

void CDbDatum::ClearModified()
{
    ms_pdatumcommon->modified = nullptr;
}

// What it is

void CDbDatum::SetIdentity(EDBID id, EDBBIN bin, const char* name)
{
    m_id = id;
    m_bin = bin;
    m_name = name;
}

// The former value and the profile's both start as the current one: current 5 with default 3 gives
// 5, 3, 5, 5. A new setting thus shows no difference from its profile.
EDBSTS CDbDatum::InitDatumLong(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, int current, int value)
{
    m_datatype = DB_DATATYPE_LONG;
    m_id = id;
    m_bin = bin;
    m_access = access;
    m_devicedata = devicedata;
    m_long = {current, value, current, current};
    return DB_STS_SUCCESS;
}

// Keeps the four pointers and doesn't copy the texts, so the buffers must outlive the setting and
// stay separate from each other. All checks come before the first assignment; a refused call
// leaves the setting as it was.
EDBSTS CDbDatum::InitDatumString(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, size_t length,
                                 char* current, char* value, char* previous, char* profile)
{
    const struct {
        bool bad;
        const char* message;
    } checks[] = {
        {length == 0, "a_sizetMaxString too small"}, {!current, "a_szCurrent is NULL"}, {!value, "a_szDefault is NULL"},
        {!previous, "a_szPrevious is NULL"},         {!profile, "a_szProfile is NULL"},
    };
    for (const auto& check : checks) {
        if (check.bad) {
            OsLogError("%s...%d", check.message, id);
            return DB_STS_BADARG;
        }
    }
    for (const char* text : {current, value, profile}) {
        if (static_cast<size_t>(COsString::SUtf8Len(text)) >= length) {
            OsLogError("a_lMaxString too small...%d", id);
            return DB_STS_BADARG;
        }
    }
    m_datatype = DB_DATATYPE_STRING;
    m_id = id;
    m_bin = bin;
    m_access = access;
    m_devicedata = devicedata;
    m_string = {length, current, value, previous, profile};
    return DB_STS_SUCCESS;
}

// A window copy without an access of its own takes that of window 0, so giving it
// DB_ACCESS_UNDEFINED doesn't switch it off but makes it follow window 0 again.
EDBACCESS CDbDatum::GetAccess() const
{
    const EDBACCESS own = Access().load(std::memory_order_relaxed);
    if (m_window == 0 || own != DB_ACCESS_UNDEFINED)
        return own;
    const CDbDatum* const base = Base();
    return base ? base->GetAccess() : DB_ACCESS_UNDEFINED;
}

// Compares and returns the setting's own access, not the inherited one that GetAccess may report
// for a window copy. Losing support clears all marks, so that no change is reported for a setting
// that no longer counts.
EDBACCESS CDbDatum::SetAccess(EDBACCESS access)
{
    const EDBACCESS former = m_access;
    if (access == former)
        return former;
    // Marks come before the new value is stored: a setting that was unsupported records none.
    if (access != DB_ACCESS_UNDEFINED)
        Notify(DB_NOTIFY_ACCESS, this, true);
    else
        Notify(kAllMarks, this, false);
    Access().store(access, std::memory_order_relaxed);
    return former;
}

bool CDbDatum::IsModifiable() const
{
    switch (GetAccess()) {
    case DB_ACCESS_READWRITE:
    case DB_ACCESS_DISABLEDRW:
    case DB_ACCESS_HIDDENRW:
    case DB_ACCESS_ENABLED: return true;
    case DB_ACCESS_DISABLED:
    case DB_ACCESS_READONLY:
    // Settings closed to the user still take values while a profile is being handled; without the
    // profile state they refuse.
    case DB_ACCESS_HIDDENRO: return TestDbState(DB_STATE_PROFILE);
    default: return false;
    }
}

// The item of window 0 decides, also for its copies; the own field counts only when that slot is
// empty.
EDBDEVICEDATA CDbDatum::GetDeviceData() const
{
    const CDbDatum* const base = Base();
    return base ? base->m_devicedata : m_devicedata;
}

// Changes the side and keeps the color mode; GetBinSameSide does the reverse. Bins that aren't
// images come back unchanged with an error logged, so callers test the bin first.
EDBBIN CDbDatum::GetBinOtherSide(EDBBIN bin)
{
    switch (bin) {
    case DB_BIN_BITONAL_FRONT: return DB_BIN_BITONAL_REAR;
    case DB_BIN_BITONAL_REAR: return DB_BIN_BITONAL_FRONT;
    case DB_BIN_COLOR_FRONT: return DB_BIN_COLOR_REAR;
    case DB_BIN_COLOR_REAR: return DB_BIN_COLOR_FRONT;
    default: OsLogError("Unrecognized bin...%d", bin); return bin;
    }
}

EDBBIN CDbDatum::GetBinSameSide(EDBBIN bin)
{
    switch (bin) {
    case DB_BIN_BITONAL_FRONT: return DB_BIN_COLOR_FRONT;
    case DB_BIN_BITONAL_REAR: return DB_BIN_COLOR_REAR;
    case DB_BIN_COLOR_FRONT: return DB_BIN_BITONAL_FRONT;
    case DB_BIN_COLOR_REAR: return DB_BIN_BITONAL_REAR;
    default: OsLogError("Unrecognized bin...%d", bin); return bin;
    }
}

// Callbacks

EDBSTS CDbDatum::RegisterCallback(EDBCALLBACK kind, DbCallback callback, void* user)
{
    if (kind < DB_CALLBACK_GETLONG || kind > DB_CALLBACK_LOAD) {
        OsLogError("bad a_edbcallback...%d", kind);
        return DB_STS_BADARG;
    }
    m_callback[kind - 1] = callback;
    m_user[kind - 1] = user;
    return DB_STS_SUCCESS;
}

void CDbDatum::Call(EDBCALLBACK kind)
{
    if (!m_callback[kind - 1])
        return;
    // The block lives on the stack and is gone after the call, so a callback mustn't keep its
    // address.
    DbCallbackBlock block{this, ms_pdatumcommon->database, m_user[kind - 1]};
    m_callback[kind - 1](&block);
}

void CDbDatum::Load()
{
    Call(DB_CALLBACK_LOAD);
}

// Sends the current value again without marking or changing it. Unsupported settings and the paper
// source are left out.
void CDbDatum::DeviceUpdate()
{
    if (GetAccess() != DB_ACCESS_UNDEFINED && m_id != DB_ID_PAPERSOURCE)
        SendToScanner();
}

bool CDbDatum::LivesInScanner() const
{
    return m_callback[DB_CALLBACK_SETLONG - 1] || m_callback[DB_CALLBACK_SETSTRING - 1];
}

// The groups must equal the meter or device group exactly, not just contain it. A device setting
// needs at least one get or set callback; in other groups only a getter without a setter counts. A
// setting with both, outside those two groups, is therefore the user's.
bool CDbDatum::IsToldByScanner() const
{
    const bool asked = m_callback[DB_CALLBACK_GETLONG - 1] || m_callback[DB_CALLBACK_GETSTRING - 1];
    const uint32_t groups = m_lookup ? m_lookup->groups : 0;
    return groups == DB_GROUP_METER || (groups == DB_GROUP_DEVICE && (asked || LivesInScanner())) ||
           (asked && !LivesInScanner());
}

// Puts the former value back without a mark or a callback, for instance after a new one was
// refused. The former value itself stays, so a second call changes nothing.
void CDbDatum::TakeBack()
{
    if (m_datatype == DB_DATATYPE_STRING)
        SetCurrentStringSimple(m_string.previous);
    else
        SetCurrentLongSimple(m_long.previous);
}

void CDbDatum::SendToScanner()
{
    switch (m_datatype) {
    case DB_DATATYPE_LONG: Call(DB_CALLBACK_SETLONG); break;
    case DB_DATATYPE_STRING: Call(DB_CALLBACK_SETSTRING); break;
    default: OsLogError("Unrecognized datatype"); break;
    }
}

// Marks

long CDbDatum::CurrentAsLong() const
{
    return m_datatype == DB_DATATYPE_STRING ? reinterpret_cast<long>(m_string.current) : m_long.current;
}

// Which image is the current one isn't a profile's, only their order (CompareProfileContainer).
void CDbDatum::MarkProfileDifference(bool differs)
{
    if (m_id != DB_ID_WINDOWBIN && m_lookup && (m_lookup->groups & kDbProfileGroups))
        Notify(DB_NOTIFY_PROFILES, this, differs);
}

// Whether some window holds another value in this bin or in its twin.
bool CDbDatum::DiffersInTwin(EDBBIN twin, long value) const
{
    const auto differs = [&](int window, EDBBIN bin) {
        const CDbDatum* const other = ms_pdatumcommon->slot[window][m_id][bin];
        // Copies have no kind and so no comparison of their own; the item of window 0 compares for
        // them.
        CDbDatum* const rules = ms_pdatumcommon->slot[0][m_id][bin];
        return other && rules && other->GetAccess() != DB_ACCESS_UNDEFINED &&
               rules->Compare(other->CurrentAsLong(), value) != 0;
    };
    for (int window = 0; window < ms_pdatumcommon->windows; ++window)
        if ((window != m_window && differs(window, m_bin)) || differs(window, twin))
            return true;
    return false;
}

void CDbDatum::MarkTwinDifferences(long value)
{
    // Only image bins have another side and another color mode; for the rest the bin functions
    // would log errors.
    if (!DbIsImageBin(m_bin))
        return;
    Notify(DB_NOTIFY_SIDES, this, DiffersInTwin(GetBinOtherSide(m_bin), value));
    Notify(DB_NOTIFY_IMAGES, this, DiffersInTwin(GetBinSameSide(m_bin), value));
}

// Long values

int CDbDatum::GetCurrentLong()
{
    if (m_datatype != DB_DATATYPE_LONG)
        OsLogError("%d is not a DB_DATATYPE_LONG...", m_id);
    if (!TestDbState(DB_STATE_FIXCURRENT))
        Call(DB_CALLBACK_GETLONG);
    return GetCurrentLongNoCallback();
}

EDBSTS CDbDatum::SetCurrentLong(int value)
{
    // An equal value is skipped without mark or callback, except during a command or from the GUI,
    // where setting the same value again still counts.
    if (value == m_long.current && !TestDbState(DB_STATE_COMMAND) && !TestDbState(DB_STATE_GUI))
        return DB_STS_SUCCESS;
    return ForceCurrentLong(value);
}

// From 200 with profile 200, a call with 300 leaves former 200 and current 300 and sets the
// profile mark; a later call with 200 clears it again.
EDBSTS CDbDatum::ForceCurrentLong(int value)
{
    if (m_datatype != DB_DATATYPE_LONG) {
        OsLogError("%d is not a DB_DATATYPE_LONG...", m_id);
        return DB_STS_BADARG;
    }
    Notify(DB_NOTIFY_VALUE, this, true);
    MarkProfileDifference(value != m_long.profile);
    m_long.previous = m_long.current;
    SetCurrentLongSimple(value);
    // Both values are in place by now, so the callback can read the new one and return to the
    // former with TakeBack.
    Call(DB_CALLBACK_SETLONG);
    MarkTwinDifferences(value);

    if (value == m_long.previous)
        OsLogDebug("=== %s(%d,%d):%d (unchanged)", m_name ? m_name : "", m_window, m_bin, value);
    else
        OsLogDebug("=== %s(%d,%d):%d was:%d", m_name ? m_name : "", m_window, m_bin, value, m_long.previous);
    return DB_STS_SUCCESS;
}

// Sets no marks and doesn't tell the scanner; MarkCopied adds the marks afterwards.
void CDbDatum::CopyCurrentLong(int value)
{
    m_long.previous = m_long.current;
    SetCurrentLongSimple(value);
}

// Must follow the copy, because it compares the value now current with the profile's and with the
// other images.
void CDbDatum::MarkCopied()
{
    Notify(DB_NOTIFY_VALUE, this, true);
    MarkProfileDifference(m_datatype == DB_DATATYPE_STRING ? strcmp(m_string.current, m_string.profile) != 0
                                                           : m_long.current != m_long.profile);
    MarkTwinDifferences(CurrentAsLong());
}

// The scanner gets the value, but no mark is set: a reset by the rules isn't recorded as a change
// here.
void CDbDatum::FixDefaultResetLong(int value)
{
    CopyCurrentLong(value);
    Call(DB_CALLBACK_SETLONG);
}

// Texts

const char* CDbDatum::TextOf(char* text) const
{
    if (m_datatype == DB_DATATYPE_STRING)
        return text;
    OsLogError("%d is not a DB_DATATYPE_STRING...", m_id);
    return nullptr;
}

const char* CDbDatum::GetCurrentString()
{
    if (!TestDbState(DB_STATE_FIXCURRENT))
        Call(DB_CALLBACK_GETSTRING);
    return TextOf(m_string.current);
}

const char* CDbDatum::GetCurrentStringNoCallback() const
{
    return TextOf(m_string.current);
}

const char* CDbDatum::GetDefaultString() const
{
    return TextOf(m_string.value);
}

const char* CDbDatum::GetPreviousString() const
{
    return TextOf(m_string.previous);
}

const char* CDbDatum::GetProfilesString() const
{
    return TextOf(m_string.profile);
}

// The length counts characters and kTextBytes counts bytes. With a length of 500, a text of 400
// letters of three bytes each is refused, as its 1200 bytes don't fit.
EDBSTS CDbDatum::CheckText(const char* text) const
{
    if (!TextOf(m_string.current))
        return DB_STS_BADARG;
    if (!text) {
        OsLogError("a_szCurrent is NULL...%d", m_id);
        return DB_STS_BADARG;
    }
    // Both limits count: letters of several bytes can fill the buffer before the characters run out.
    if (static_cast<size_t>(COsString::SUtf8Len(text)) > m_string.length || strlen(text) >= kTextBytes) {
        OsLogError("a_szCurrent is too large...%d <%s>", m_id, text);
        return DB_STS_BADVALUE;
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDbDatum::SetCurrentString(const char* text)
{
    if (TestDbState(DB_STATE_COMMAND) || TestDbState(DB_STATE_GUI))
        return ForceCurrentString(text);
    const EDBSTS status = CheckText(text);
    // The status is tested first because a null text must not reach strcmp.
    if (status != DB_STS_SUCCESS || strcmp(text, m_string.current) == 0)
        return status;
    // Checks the text a second time, which is needed for callers that come to the forced setter
    // directly.
    return ForceCurrentString(text);
}

EDBSTS CDbDatum::ForceCurrentString(const char* text)
{
    const EDBSTS status = CheckText(text);
    if (status != DB_STS_SUCCESS)
        return status;
    Notify(DB_NOTIFY_VALUE, this, true);
    // Has to compare the new text itself, since the current buffer still holds the old one until
    // the next step.
    MarkProfileDifference(strcmp(text, m_string.profile) != 0);
    CopyCurrentString(text);
    Call(DB_CALLBACK_SETSTRING);
    MarkTwinDifferences(reinterpret_cast<long>(m_string.current));
    return DB_STS_SUCCESS;
}

// Leaves the former text alone, which TakeBack relies on when it passes that very buffer in.
void CDbDatum::SetCurrentStringSimple(const char* text)
{
    COsString::SStrCpy(m_string.current, std::min(m_string.length + 1, kTextBytes), text);
}

// With current "A" and former "B", passing the former text swaps them. Without the local copy, "A"
// would overwrite "B" first and the current text would stay "A". The text must not be null.
void CDbDatum::CopyCurrentString(const char* text)
{
    const std::string copy = text;  // the caller may hand in the current or previous text itself
    COsString::SStrCpy(m_string.previous, kTextBytes, m_string.current);
    COsString::SStrCpy(m_string.current, kTextBytes, copy.c_str());
}

void CDbDatum::FixDefaultResetString(const char* text)
{
    CopyCurrentString(text);
    Call(DB_CALLBACK_SETSTRING);
}

EDBSTS CDbDatum::SetDefaultString(const char* text)
{
    if (!TextOf(m_string.value))
        return DB_STS_BADARG;
    if (!text) {
        OsLogError("a_szDefault is NULL...%d", m_id);
        return DB_STS_BADARG;
    }
    if (strlen(text) > m_string.length || strlen(text) >= kTextBytes) {
        OsLogError("a_szDefault is too large...%d <%s>", m_id, text);
        return DB_STS_BADVALUE;
    }
    COsString::SStrCpy(m_string.value, kTextBytes, text);
    return DB_STS_SUCCESS;
}

// Makes the current text the profile's, so later changes are measured against it. A profile mark
// already set stays until the next comparison.
void CDbDatum::UpdateProfilesString()
{
    if (TextOf(m_string.profile))
        COsString::SStrCpy(m_string.profile, kTextBytes, m_string.current);
}

// Only the limit changes: the buffers and the texts in them stay. For text settings only, because
// the length shares its storage with the long values.
EDBSTS CDbDatum::SetSizetMaxString(size_t length)
{
    m_string.length = length;
    return DB_STS_SUCCESS;
}

// The state, and the running cycle

void CDbDatum::CopyState(DbStateCopy& copy)
{
    copy.Number(m_access);
    copy.Number(m_ownvalue);
    if (m_datatype == DB_DATATYPE_STRING) {
        // The length goes through a 32-bit variable and is stored back afterwards, so the copy may
        // either read or write it.
        int32_t length = static_cast<int32_t>(m_string.length);
        copy.Number(length);
        m_string.length = static_cast<size_t>(length);
        for (char* const text : {m_string.current, m_string.value, m_string.previous})
            copy.Text(text);
        copy.Text(m_string.profile, DbStateCopy::Profiles);
        return;
    }
    copy.Number(m_long.current);
    copy.Number(m_long.value);
    copy.Number(m_long.previous);
    copy.Number(m_long.profile, DbStateCopy::Profiles);
}

void CDbDatum::SetModified()
{
    ms_pdatumcommon->modified = this;
}

bool CDbDatum::WasModified() const
{
    return ms_pdatumcommon->modified == this;
}

bool CDbDatum::WasModifiedWindow() const
{
    // The window setting names the window now in use; without one, window 0 is taken. Reading it
    // may ask the scanner.
    CDbDatum* const window = ms_pdatumcommon->slot[0][DB_ID_WINDOW][DB_BIN_MACHINE];
    const int current = window ? window->GetCurrentLong() : 0;
    const CDbDatum* const slot = DbDatumFind(current, m_id, m_bin);
    // The null test matters: with no running cycle and an empty slot, two null pointers would
    // otherwise count as a match.
    return slot && slot == ms_pdatumcommon->modified;
}

// Rules and device settings

EDBSTS CDbDatum::FixDefault()
{
    if (DbIsImageBin(m_bin) && !DbHasImage(m_bin)) {
        m_access = DB_ACCESS_UNDEFINED;
        Notify(kAllMarks, this, false);
    }
    return DB_STS_SUCCESS;
}

// Setting and mask must each have a bit within the same group, but not the same bit. Data 0x08 and
// mask 0x20 meet in 0x78, so the setting is wanted; 0x08 and 0x01 share neither group, so it
// isn't.
bool CDbDatum::IsWanted(EDBDEVICEDATA mask) const
{
    constexpr int kForImageProcessing = 0x78;
    constexpr int kForScanner = 0x55;
    const auto both = [&](int bits) { return (GetDeviceData() & bits) && (mask & bits); };
    return both(kForImageProcessing) || both(kForScanner);
}

// Texts that users choose may hold markup: they go as CDATA.
void CDbDatum::AddToDocument(const char* name, const char* value, bool cdata)
{
    // Either pointer is null when the setup ran out of memory; the argument is then left out
    // without an error.
    COsXmlTask* const task = ms_pdatumcommon->makexml ? ms_pdatumcommon->makexml->task : nullptr;
    if (!task)
        return;
    (cdata ? DbAddCdata : DbAddPlain)(*task, name, value);
}

// With a name, the value must be the address of a text. Without one, the lookup gives the keyword
// and the datatype decides the form: long values as hexadecimal, enum word or decimal, texts as
// they are.
void CDbDatum::MakeXml(long value, EDBDEVICEDATA mask, const char* name)
{
    if (!IsWanted(mask))
        return;
    if (name) {
        AddToDocument(name, reinterpret_cast<const char*>(value), false);
        return;
    }
    if (!m_lookup) {
        OsLogError("pdblookup2 is NULL...");
        return;
    }

    const char* const lexicon = m_lookup->lexicon;
    // Stays empty unless a number is written into it; the text case below relies on that to tell
    // an address from a text.
    char number[32] = "";
    switch (m_datatype) {
    case DB_DATATYPE_LONG:
        if (EndsWithFirst(lexicon, "ptr") || EndsWithFirst(lexicon, "hex")) {
            COsString::SStrFromNum(static_cast<int>(value), number, sizeof number, 16);
        } else if (m_containertype == DB_CONTAINERTYPE_ENUM) {
            // The first entry with the value gives the word. A value missing from the table is
            // logged and leaves no argument, rather than a bare number.
            for (int i = 0; i < m_lookup->enumcount; ++i)
                if (m_lookup->enums[i].value == value)
                    return AddToDocument(lexicon, m_lookup->enums[i].lexicon, false);
            OsLogError("Can't find %d in %s", static_cast<int>(value), lexicon);
            return;
        } else {
            COsString::SStrFromNum(static_cast<int>(value), number, sizeof number, 10);
        }
        AddToDocument(lexicon, number, false);
        return;
    case DB_DATATYPE_STRING:
        if (EndsWithFirst(lexicon, "ptr"))
            COsString::SStrFromNum64(value, number, sizeof number, 16);
        // For a keyword ending in "ptr" the address itself is written as a hexadecimal number;
        // otherwise the text it points to.
        AddToDocument(lexicon, number[0] ? number : reinterpret_cast<const char*>(value), false);
        return;
    default: OsLogError("Unrecognized datatype...%d", m_datatype); return;
    }
}

void CDbDatum::FreeDynamicLookup2EnumTable()
{
    // Only tables marked dynamic own their memory; others must not be freed.
    if (!m_lookup || !m_lookup->dynamic || !g_posmem)
        return;
    // Lives to the end of the function, so it covers the changes to the lookup's fields too.
    const DbLookupUnlock unlock;
    for (int i = 0; i < m_lookup->enumcount; ++i)
        OsFree(const_cast<char*>(m_lookup->enums[i].lexicon));
    OsFree(m_lookup->enums);
    // Without the reset, the lookup would point to freed memory, and a second call would free it
    // again.
    m_lookup->enums = nullptr;
    m_lookup->enumcount = 0;
    m_lookup->dynamic = false;
}
