// Adds and deletes scan windows. An add takes the lowest free number, selects that window,
// switches its camera on and frames it by the current paper preset, in that order, because the
// later steps write to whichever window is selected. A delete acts on the current window. Both set
// the cropping mode, and a change is answered with the windows followed by the values.
#define OS_UNIT "drv_cdrvguiimpl"
// The requests that add and remove scan windows. A window is cut out where it is said to be, so cropping becomes "fixed".

#include "db/core/database/db_cdatabase.h"
#include "db/core/settings/db_cdbdatum.h"
#include "drv/gui/drv_cdrvguiimpl.h"

namespace {

void WindowFixCropping(CDatabase* database)
{
    database->SetCurrentLongFromId(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT, /*force=*/false);
}

bool WindowIsInUse(int window)
{
    // One enabled camera in the range of bins is enough for the window to count as taken.
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
        if (DbSupportedValue(window, DB_ID_CAMERAENABLE, bin) == DB_ID_CAMERAENABLE_ENUM_TRUE)
            return true;
    return false;
}

// By way of a small frame in the corner: from there each single step is valid.
void WindowFrameByPreset(CDatabase* database)
{
    constexpr int kInch = 1200;
    const auto set = [database](EDBID id, int value) { database->SetCurrentLongFromId(id, value, /*force=*/false); };
    const bool centred = database->IsCroppingBoxAlignmentCenter(DB_ID_CROPPINGMODE_ENUM_TRANSPORT);
    const int width = database->GetCurrentLongFromId(DB_ID_PHYSICALWIDTH);
    const int height = database->GetCurrentLongFromId(DB_ID_PHYSICALHEIGHTADJUST);
    for (const EDBID id : {DB_ID_IMAGESKEWANGLE, DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET})
        set(id, 0);
    set(DB_ID_FRAMEWIDTH, kInch);
    set(DB_ID_FRAMEHEIGHT, kInch);
    const auto preset = static_cast<EDBID_SUPPORTEDSIZES>(database->GetCurrentLongFromId(DB_ID_SUPPORTEDSIZES));
    // Offsets go before sizes, so the small frame moves first and grows afterwards. With an offset
    // of 600 and a width of 9000 it goes from 0..1200 to 600..1800 and then to 600..9600.
    for (const EDBID id : {DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET, DB_ID_FRAMEWIDTH, DB_ID_FRAMEHEIGHT})
        set(id, database->Convert1200FromSupportedSizes(preset, centred, width, height, id));
}

}  // namespace

int CDrvGuiImpl::DispatcherWindowAdd(COsXml*, long long reply)
{
    int window = 1;
    // Window 0 is never tried and the maximum is exclusive: with a maximum of 4 the candidates are
    // 1, 2 and 3, and arriving at 4 means that none is free.
    while (window < m_database->GetWindowMax() && WindowIsInUse(window))
        ++window;
    if (window >= m_database->GetWindowMax())
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    WindowFixCropping(m_database);
    if (m_database->SetWindow(static_cast<EDBID_WINDOW>(window)) != DB_STS_SUCCESS)
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);  // else the frame of another window would be overwritten
    m_database->SetCurrentLongFromId(DB_ID_CAMERAENABLE, DB_ID_CAMERAENABLE_ENUM_TRUE, /*force=*/false);
    WindowFrameByPreset(m_database);
    return AnswerWindows(reply);
}

int CDrvGuiImpl::DispatcherWindowDelete(COsXml*, long long reply)
{
    const auto current = static_cast<EDBID_WINDOWBIN>(m_database->GetCurrentLongFromId(DB_ID_WINDOWBIN));
    if (m_database->DeleteCurrentWindow(current) != OS_STS_SUCCESS)
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    WindowFixCropping(m_database);
    return AnswerWindows(reply);
}

int CDrvGuiImpl::AnswerWindows(long long reply)
{
    return Answer(reply, DRV_STS_SUCCESS, [this] {
        CmdReportWindows();
        ReportAllValuesAndAccesses();
    });
}
