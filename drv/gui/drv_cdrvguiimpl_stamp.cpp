// Serves the stamp requests and answers each with a status. The two text requests share m_stamp,
// which holds the values taken by the last remember until a restore writes them back. The two
// graphic requests pass the request's content to the database; on success they share one answer
// that reports the graphics setting, and on failure they log the cause and answer with a bare
// fail.
#define OS_UNIT "drv_cdrvguiimpl"
// The requests about the digital stamp: its texts and its graphics.

#include "db/core/database/db_cdatabase.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"

static constexpr size_t kStampAddBytes = 1024;
static constexpr size_t kStampDeleteBytes = 512;

int CDrvGuiImpl::DispatcherStampTextRemember(COsXml*, long long reply)
{
    m_stamp.RememberText();
    return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
}

int CDrvGuiImpl::DispatcherStampTextRestore(COsXml*, long long reply)
{
    // The reset has to come first: after RestoreText it would fall between the restored values and
    // the report of what changed.
    m_database->NotifyResetAll();
    m_stamp.RestoreText();
    return Answer(reply, DRV_STS_SUCCESS, [this] {
        ReportChangedValuesAndAccesses();
        CmdReportProfileItem();
    });
}

int CDrvGuiImpl::AnswerStampGraphics(long long reply)
{
    CDbDatum* const graphics = m_database->Find(DB_ID_STAMPGRAPHICFILENAME);
    return Answer(reply, DRV_STS_SUCCESS, [&] {
        CmdReportContainers(DRV_REPORT_CHANGED, graphics);
        CmdReportValues(DRV_REPORT_CHANGED, graphics);
        CmdReportProfileItem();
    });
}

int CDrvGuiImpl::DispatcherStampGraphicAdd(COsXml* request, long long reply)
{
    const std::string graphic = DrvGuiContent(request);
    // The limit is exclusive: 1023 bytes pass, 1024 are refused before the database is asked.
    if (graphic.size() >= kStampAddBytes)
        OsLogError("NodeGetContent failed. Could not get XML string...");
    else if (m_database->StampGraphicAdd(graphic.c_str()) != DB_STS_SUCCESS)
        OsLogError("Error adding Stamp Graphic file...(XML=%s)", graphic.c_str());
    else
        return AnswerStampGraphics(reply);
    return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
}

int CDrvGuiImpl::DispatcherStampGraphicDelete(COsXml* request, long long reply)
{
    const std::string graphic = DrvGuiContent(request);
    if (graphic.size() >= kStampDeleteBytes)
        OsLogError("NodeGetContent failed. Couldn't get XML string...");
    else if (m_database->StampGraphicDelete(graphic.c_str()) != DB_STS_SUCCESS)
        OsLogError("Error deleting Stamp Graphic file...(XML=%s)", graphic.c_str());
    else
        return AnswerStampGraphics(reply);
    return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
}
