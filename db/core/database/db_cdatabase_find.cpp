#define OS_UNIT "db_cdatabase"
// Finding the setting that a command, a rule or a device call means: of the current window, the machine's own setting
// before the one of the current image.

#include <strings.h>

#include <cstring>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/settings/db_cdbdatum.h"
#include "db/core/settings/db_cdbenum.h"
#include "os/core/os_habits.h"

namespace {

constexpr int kWindowBins = 44;  // window * 4 + side bin - 2

bool IsSetting(int id)
{
    return id >= 1 && id < kDbLastId;
}

CDbDatum* Supported(CDbDatum* datum)
{
    return datum && datum->GetAccess() != DB_ACCESS_UNDEFINED ? datum : nullptr;
}

CDbDatum* NotFound(const char* place, int id, int number)
{
    if (g_poslog && g_poslog->GetDebugFind())
        OsLogAt(OS_LOG_NOTFOUND, "edbid not found...%d %s:%d", id, place, number);
    return nullptr;
}

// Relations of the bins, and the name of a camera.
struct BinRelation {
    EDBBIN otherside;
    EDBBIN sameside;
    EDBBIN opposite;
    const char* tag;
};
constexpr BinRelation kBinRelations[] = {
    {DB_BIN_SEARCH, DB_BIN_SEARCH, DB_BIN_SEARCH, nullptr},
    {DB_BIN_MACHINE, DB_BIN_MACHINE, DB_BIN_MACHINE, nullptr},
    {DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR, "bitonalfront"},
    {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_REAR, DB_BIN_COLOR_FRONT, "bitonalrear"},
    {DB_BIN_COLOR_REAR, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, "colorfront"},
    {DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_BITONAL_FRONT, "colorrear"},
};

const BinRelation* FindBinRelation(EDBBIN bin)
{
    if (bin >= DB_BIN_SEARCH && bin < DB_BIN_LAST)
        return &kBinRelations[bin];
    OsLogError("Unrecognized bin...%d", bin);
    return nullptr;
}

}  // namespace

// Windows and bins

EDBID_WINDOWBIN CDatabase::ComposeWindowBin(EDBID_WINDOW window, EDBBIN bin)
{
    constexpr int kNone = -1;
    if (window >= kDbWindows)
        return EDBID_WINDOWBIN{};
    if (DbIsImageBin(bin))
        return static_cast<EDBID_WINDOWBIN>(window * 4 + bin - 2);
    return static_cast<EDBID_WINDOWBIN>(bin == DB_BIN_LAST && window < kDbWindows - 1 ? 0 : kNone);
}

void CDatabase::DecomposeWindowBin(EDBID_WINDOWBIN windowbin, EDBID_WINDOW* window, EDBBIN* bin)
{
    const bool valid = windowbin >= 0 && windowbin < kWindowBins;
    *window = static_cast<EDBID_WINDOW>(valid ? windowbin / 4 : kDbWindows);
    *bin = valid ? static_cast<EDBBIN>(2 + windowbin % 4) : DB_BIN_LAST;
}

EDBBIN CDatabase::GetBinFromWindowBin(EDBID_WINDOWBIN windowbin)
{
    if (windowbin < 0 || windowbin >= kWindowBins) {
        OsLogSerious("bad a_edbidwindowbin...");
        return DB_BIN_SEARCH;
    }
    return static_cast<EDBBIN>(2 + windowbin % 4);
}

int CDatabase::GetCameraIndex()
{
    const EDBBIN bin = GetBinFromWindowBin(GetWindowBin());
    return DbIsImageBin(bin) ? bin - DB_BIN_BITONAL_FRONT : 0;
}

EDBBIN CDatabase::GetBinOtherSide(EDBBIN bin)
{
    const BinRelation* const relation = FindBinRelation(bin);
    return relation ? relation->otherside : bin;
}

EDBBIN CDatabase::GetBinSameSide(EDBBIN bin)
{
    const BinRelation* const relation = FindBinRelation(bin);
    return relation ? relation->sameside : bin;
}

EDBBIN CDatabase::GetBinOppositeImageSide(EDBBIN bin)
{
    const BinRelation* const relation = FindBinRelation(bin);
    return relation ? relation->opposite : bin;
}

const char* CDatabase::GetContextTag(EDBBIN bin)
{
    if (DbIsImageBin(bin))
        return kBinRelations[bin].tag;
    OsLogError("Unrecognized bin...%d", bin);
    return "badcamera";
}

const char* CDatabase::GetAccessTag(EDBACCESS access)
{
    constexpr const char* kTags[] = {"undefined", "disabled", "hidden", "readonly", "readwrite",
                                     "disabled",  "hidden",   "hidden", "enabled"};
    if (access >= 0 && access <= DB_ACCESS_ENABLED)
        return kTags[access];
    OsLogError("Unrecognized access...%d", access);
    return kTags[0];
}

// What a setting is

#define DB_ATTRIBUTE(Type, Name)             \
    Type CDatabase::Name(CDbDatum* datum)    \
    {                                        \
        if (!datum) {                        \
            OsLogError("Bad a_hdbdatum..."); \
            return Type{};                   \
        }                                    \
        return datum->Name();                \
    }
DB_ATTRIBUTE(EDBID, GetId)
DB_ATTRIBUTE(EDBBIN, GetBin)
DB_ATTRIBUTE(int, GetDataType)
DB_ATTRIBUTE(int, GetContainerType)
#undef DB_ATTRIBUTE

EDBID_WINDOW CDatabase::GetWindow(CDbDatum* datum)
{
    return datum ? datum->GetWindow() : GetWindow();
}

DbLookup2* CDatabase::LookupGet(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("a_hdbdatum is NULL...");
        return nullptr;
    }
    return datum->GetLookup();
}

// The current window and image

EDBID_WINDOW CDatabase::GetWindow()
{
    return static_cast<EDBID_WINDOW>(CDbDatum::ms_pdatumcommon->slot[0][DB_ID_WINDOW][DB_BIN_MACHINE]->GetCurrentLong());
}

EDBID_WINDOWBIN CDatabase::GetWindowBin()
{
    return static_cast<EDBID_WINDOWBIN>(
        CDbDatum::ms_pdatumcommon->slot[0][DB_ID_WINDOWBIN][DB_BIN_MACHINE]->GetCurrentLong());
}

EDBSTS CDatabase::SetWindow(EDBID_WINDOW window)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::SetWindow(%d)", window);
    CDbEnum* const datum = static_cast<CDbEnum*>(CDbDatum::DbDatumFind(0, DB_ID_WINDOW, DB_BIN_MACHINE));
    const EDBSTS verdict = datum->Validate(datum->GetWindow(), window);
    return verdict != DB_STS_SUCCESS ? verdict : SetCurrentLong(datum, window, false);
}

void CDatabase::SetCurrentWindowBin()
{
    CDbDatum* const datum = Find(DB_ID_WINDOWBIN);
    if (!datum) {
        OsLogSerious("a_hdbdatum is NULL for DB_ID_WINDOWBIN");
        return;
    }
    // Where both images of a side are on, the model's first choice decides between bitonal and colour.
    const EDBBIN first = GetBinFromWindowBin(static_cast<EDBID_WINDOWBIN>(EnumGetItem(datum, 0)));
    const bool prefersbitonal = DbIsBitonalBin(first);
    const auto choose = [&](EDBBIN bitonal, EDBBIN color) {
        const bool bitonalon = GetCameraEnable(bitonal);
        const bool coloron = GetCameraEnable(color);
        if (bitonalon && coloron)
            return prefersbitonal ? bitonal : color;
        return bitonalon ? bitonal : coloron ? color : DB_BIN_LAST;
    };
    EDBBIN bin = choose(DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT);
    if (bin == DB_BIN_LAST)
        bin = choose(DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR);
    SetCurrentLong(datum, ComposeWindowBin(GetWindow(), bin), false);
}

EDBSTS CDatabase::DeleteAllWindows()
{
    constexpr struct {
        EDBID id;
        int value;
    } kUnused[] = {{DB_ID_CAMERAENABLE, kDbFalse}, {DB_ID_IMAGESKEWANGLE, 0}, {DB_ID_FRAMEXOFFSET, 0},
                   {DB_ID_FRAMEYOFFSET, 0},        {DB_ID_FRAMEWIDTH, 1200},  {DB_ID_FRAMEHEIGHT, 1200}};
    for (int window = 1; window < kDbWindows; ++window)
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
            for (const auto& unused : kUnused)
                CDbDatum::DbDatumFindQuick(window, unused.id, bin)->SetCurrentLong(unused.value);
    return DB_STS_SUCCESS;
}

EOSSTS CDatabase::DeleteCurrentWindow(EDBID_WINDOWBIN windowbin)
{
    if (GetWindowBin() != windowbin)
        SetCurrentLongFromId(DB_ID_WINDOWBIN, windowbin, false);

    bool extra = false;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        CDbDatum* const camera = Supported(CDbDatum::DbDatumFindQuick(1, DB_ID_CAMERAENABLE, bin));
        extra = extra || (camera && camera->GetCurrentLong() == kDbTrue);
    }
    if (!extra)
        return OS_STS_NODATA;

    // The later windows move down by one over the current one; then the last is free.
    const int current = GetWindow();
    for (int id = 1; id < kDbLastId; ++id) {
        bool haswindows = false;
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const CDbDatum* const copy = Supported(CDbDatum::ms_pdatumcommon->slot[1][id][bin]);
            haswindows = haswindows || copy;
        }
        for (int window = current; haswindows && window < kDbWindows - 1; ++window)
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
                if (CDbDatum* const datum = Supported(CDbDatum::DbDatumFindQuick(window, id, bin)))
                    datum->SetCurrentLong(CDbDatum::DbDatumFindQuick(window + 1, id, bin)->GetCurrentLong());
    }
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
        if (CDbDatum* const camera = Supported(CDbDatum::DbDatumFindQuick(kDbWindows - 1, DB_ID_CAMERAENABLE, bin)))
            camera->SetCurrentLong(kDbFalse);
    if (current != 0)
        SetWindow(static_cast<EDBID_WINDOW>(current - 1));
    return OS_STS_SUCCESS;
}

// Finding

CDbDatum* CDatabase::Find(EDBID id)
{
    if (!IsSetting(id)) {
        OsLogError("Bad a_edbid...%d", id);
        return nullptr;
    }
    const EDBID_WINDOW window = GetWindow();
    if (CDbDatum* const machine = DbFindSupported(window, id, DB_BIN_MACHINE))
        return machine;
    const EDBBIN bin = GetBinFromWindowBin(GetWindowBin());
    CDbDatum* const camera = DbFindSupported(window, id, bin);
    return camera ? camera : NotFound("camera", id, bin);
}

CDbDatum* CDatabase::FindInBin(EDBBIN bin, EDBID id)
{
    if (bin < DB_BIN_MACHINE || bin >= DB_BIN_LAST) {
        OsLogError("Bad a_edbbin...%d %d", bin, id);
        return nullptr;
    }
    if (!IsSetting(id)) {
        OsLogError("Bad a_edbid...%d", id);
        return nullptr;
    }
    CDbDatum* const datum = DbFindSupported(GetWindow(), id, bin);
    return datum ? datum : NotFound("camera", id, bin);
}

CDbDatum* CDatabase::FindMachineOrBin(EDBBIN bin, EDBID id)
{
    if (!DbIsImageBin(bin)) {
        OsLogError("Bad a_edbbin...%d %d", bin, id);
        return nullptr;
    }
    if (!IsSetting(id)) {
        OsLogError("Bad a_edbid...%d", id);
        return nullptr;
    }
    const EDBID_WINDOW window = GetWindow();
    if (CDbDatum* const machine = DbFindSupported(window, id, DB_BIN_MACHINE))
        return machine;
    CDbDatum* const camera = DbFindSupported(window, id, bin);
    return camera ? camera : NotFound("camera", id, bin);
}

namespace {

bool IsWindowPlace(int window, int bin, int id)
{
    if (window < 0 || window >= kDbWindows)
        OsLogError("Bad a_edbidwindow...%d %d %d", window, bin, id);
    else if (bin < DB_BIN_MACHINE || bin >= DB_BIN_LAST)
        OsLogError("Bad a_edbbin...%d %d %d", window, bin, id);
    else if (!IsSetting(id))
        OsLogError("Bad a_edbid...%d %d %d", window, bin, id);
    else
        return true;
    return false;
}

}  // namespace

CDbDatum* CDatabase::FindInWindowBin(EDBID_WINDOWBIN windowbin, EDBID id)
{
    EDBID_WINDOW window;
    EDBBIN bin;
    DecomposeWindowBin(windowbin, &window, &bin);
    if (!IsWindowPlace(window, bin, id))
        return nullptr;
    if (CDbDatum* const camera = DbFindSupported(window, id, bin))
        return camera;
    CDbDatum* const machine = DbFindSupported(window, id, DB_BIN_MACHINE);
    return machine ? machine : NotFound("windowbin", id, windowbin);
}

CDbDatum* CDatabase::FindInWindowBin(EDBID_WINDOW window, EDBBIN bin, EDBID id)
{
    return IsWindowPlace(window, bin, id) ? CDbDatum::DbDatumFindQuick(window, id, bin) : nullptr;
}

CDbDatum* CDatabase::FindDirect(EDBBIN bin, EDBID id)
{
    if (bin < DB_BIN_MACHINE || bin >= DB_BIN_LAST) {
        OsLogError("Bad a_edbbin...%d", bin);
        return nullptr;
    }
    if (!IsSetting(id)) {
        OsLogError("Bad a_edbid...%d", id);
        return nullptr;
    }
    return CDbDatum::DbDatumFind(0, id, bin);
}

CDbDatum* CDatabase::FindFromName(EDBBIN bin, const char* name)
{
    if (!name) {
        OsLogError("a_szName is NULL...");
        return nullptr;
    }
    const EDBID_WINDOW window = GetWindow();
    for (int id = 1; id < kDbLastId; ++id) {
        CDbDatum* const search = CDbDatum::DbDatumFind(window, id, DB_BIN_SEARCH);
        if (!search || strcasecmp(GetName(search), name) != 0)
            continue;
        if (bin == DB_BIN_SEARCH)
            return search;
        if (CDbDatum* const machine = DbFindSupported(window, id, DB_BIN_MACHINE))
            return machine;
        CDbDatum* const camera = bin < DB_BIN_LAST ? DbFindSupported(window, id, bin) : nullptr;
        return camera ? camera : NotFound("bin", id, GetBinFromWindowBin(GetWindowBin()));
    }
    return nullptr;
}

// Support

bool CDatabase::IsIdSupported(EDBID id)
{
    for (int bin = DB_BIN_MACHINE; IsSetting(id) && bin < DB_BIN_LAST; ++bin)
        if (Supported(CDbDatum::ms_pdatumcommon->slot[0][id][bin]))
            return true;
    return false;
}

bool CDatabase::IsIdSupportedAndNotHidden(EDBID id)
{
    for (int bin = DB_BIN_MACHINE; IsSetting(id) && bin < DB_BIN_LAST; ++bin) {
        const CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[0][id][bin];
        if (datum && datum->GetAccess() > DB_ACCESS_HIDDEN)
            return true;
    }
    return false;
}

bool CDatabase::IsIdColor(EDBID id)
{
    return IsSetting(id) && (DbFindSupported(0, id, DB_BIN_COLOR_FRONT) || DbFindSupported(0, id, DB_BIN_COLOR_REAR));
}

bool CDatabase::IsIdBitonal(EDBID id)
{
    return IsSetting(id) && (DbFindSupported(0, id, DB_BIN_BITONAL_FRONT) || DbFindSupported(0, id, DB_BIN_BITONAL_REAR));
}
