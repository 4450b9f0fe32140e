// Carries out the settings program's requests to create, rename, delete, import and export
// profiles, to save logs, and to read or edit sorting rules. DispatchProfile turns the request's
// XML into a ProfileRequest, the handler checks its id, calls the database or the device, and
// answers with a status or with fresh reports. Changes to the profiles set m_wholelist, which
// CmdReportProfiles uses up to send the full list once. Sorting requests go through the database's
// CDbSorter, and their result is wrapped by AddSorterDataToDispatcher.
#define OS_UNIT "drv_cdrvguiimpl"
// The requests about profiles, packages and sorting rules.

#include <strings.h>

#include <utility>

#include "db/core/database/db_cdatabase.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_cdev.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// What the profile list means by these.
constexpr EOSSTS kProfileNameRefused = OS_STS_BUSY;
// Only DispatcherRename tests for this one; AnswerNaming would report it as a plain failure.
constexpr EOSSTS kProfileReadOnly = OS_STS_NODATA;

constexpr uint32_t kProfileProgressBytes = 65536;

// Pairs the XML element that reports a folder with the path to look up; below is a subfolder to
// append, or null for none.
struct ProfileFolder {
    const char* element;
    EOSPATH kind;
    const char* below;
};
constexpr ProfileFolder kProfileFolders[] = {
    {"directory", OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, "ui"},
    {"directoryinstalledgraphics", OS_PATH_READABLE_FOLDER_MODELDIR_PROFILES_INSTALLED, nullptr},
    {"directoryusergraphics", OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER, nullptr},
    {"directoryuserstamps", OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSTAMPS_SHARED, nullptr},
};

// A log package is a zip file.
std::string ProfileFileName(const std::string& name)
{
    // Only the last extension counts, in any case: "scan.QVLOG" becomes "scan.QVLOG.zip", while
    // "scan.qvlog.zip" and a name without a dot stay as they are.
    const size_t dot = name.rfind('.');
    return dot != name.npos && strcasecmp(name.c_str() + dot, ".qvlog") == 0 ? name + ".zip" : name;
}

}  // namespace

CDrvGuiImpl::ProfileRequest CDrvGuiImpl::DispatchProfile(COsXml* request)
{
    // Fields that the request lacks keep their initial values, and elements with other names are
    // ignored.
    ProfileRequest wanted;
    // A later element overwrites an earlier one, and the text and graphicfilename inside a
    // profileitem land in the same two fields as the top-level ones. The saveimages flag is
    // different: once either of its two elements says "true", a later "false" does not reset it.
    for (const auto& [name, content] : DrvGuiChildren(request)) {
        if (name == "id")
            wanted.id = content;
        else if (name == "filename")
            wanted.filename = ProfileFileName(content);
        else if (name == "text")
            wanted.text = content;
        else if (name == "action")
            wanted.action = content;
        else if (name == "saveimages" || name == "sharedsettings")
            wanted.saveimages = wanted.saveimages || content == "true";
        else if (name == "profileitem")
            for (const DrvElement& part : DrvElements(content))
                if (part.name == "text" || part.name == "graphicfilename")
                    (part.name == "text" ? wanted.text : wanted.filename) = part.content;
    }
    return wanted;
}

int CDrvGuiImpl::RefuseId(const char* complaint, const ProfileRequest& wanted, long long reply)
{
    // The complaint is used as the format, so it must hold exactly one %s, for the id.
    OsLogSerious(complaint, wanted.id.c_str());
    return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
}

// ---- Reports ----

void CDrvGuiImpl::CmdReportProfileItem()
{
    Reply().Add(m_database->ProfileReportProfileItem(1));
    // Freed only after the report has been added to the reply; CmdReportProfiles keeps the same
    // order for the list.
    m_database->ProfileFree();
}

void CDrvGuiImpl::CmdReportProfiles()
{
    Reply().Open("reportprofilesdirectory");
    for (const ProfileFolder& folder : kProfileFolders) {
        // Declared inside the loop so that each folder starts from an empty string and cannot show
        // the path of the one before.
        char path[512] = "";
        COsCfg::GetPath(path, sizeof path, folder.kind);
        if (folder.below)
            COsFile::PathAppend(path, sizeof path, folder.below);
        Reply().Cdata(folder.element, path);
    }
    Reply().Close("reportprofilesdirectory");
    // Reads and resets the flag in one step: the first report after a change carries the whole
    // list, later ones only the profile item until something sets the flag again.
    if (!std::exchange(m_wholelist, false))
        return CmdReportProfileItem();
    Reply().Add(m_database->ProfileReportProfileList());
    m_database->ProfileFree();
}

int CDrvGuiImpl::AnswerWholeList(long long reply)
{
    // The flag must be set before the call, since the full report reads it through
    // CmdReportProfiles. The null request is fine because DispatcherGetRegistered does not use it.
    m_wholelist = true;
    return DispatcherGetRegistered(nullptr, reply);
}

// ---- Profiles ----

int CDrvGuiImpl::AnswerNaming(const char* complaint, EOSSTS status, const std::string& name, long long reply)
{
    // Success sends back just the folders and the whole profile list, not the full set of
    // registered values that AnswerWholeList sends.
    if (status == OS_STS_SUCCESS) {
        m_wholelist = true;
        return Answer(reply, DRV_STS_SUCCESS, [this] { CmdReportProfiles(); });
    }
    // Both texts take the status and then the name, so a complaint passed in needs %d followed by
    // %s.
    OsLogError(status == kProfileNameRefused ? "The name is already used %d <%s>..." : complaint, status, name.c_str());
    // A name already in use is reported as a bad value, which sets it apart from other failures.
    return CreateUiTaskReportStatus(reply, status == kProfileNameRefused ? DRV_STS_BADVALUE : DRV_STS_FAIL);
}

int CDrvGuiImpl::DispatcherCreate(COsXml* request, long long reply)
{
    const ProfileRequest wanted = DispatchProfile(request);
    if (wanted.id != "profile")
        return RefuseId("Unsupported Id for create command (%s)...", wanted, reply);
    // Checked before the database call, so a refused request changes no profile.
    if (wanted.EndsCdata())
        return CreateUiTaskReportStatus(reply, DRV_STS_BADVALUE);
    return AnswerNaming("Fail to create profile %d <%s>...",
                        m_database->ProfileCreate(wanted.text.c_str(), wanted.filename.c_str()), wanted.text, reply);
}

int CDrvGuiImpl::DispatcherRename(COsXml* request, long long reply)
{
    const ProfileRequest wanted = DispatchProfile(request);
    if (wanted.id != "profile")
        return RefuseId("Unsupported Id for rename command (%s)...", wanted, reply);
    if (wanted.EndsCdata())
        return CreateUiTaskReportStatus(reply, DRV_STS_BADVALUE);
    const EOSSTS status = m_database->ProfileRename(wanted.text.c_str(), wanted.filename.c_str());
    // The read-only case has to be split off here, because AnswerNaming would answer DRV_STS_FAIL
    // where this handler answers DRV_STS_BADVALUE.
    if (status != kProfileReadOnly)
        return AnswerNaming("Fail to rename profile %d <%s>...", status, wanted.text, reply);
    OsLogError("The profile is readonly %d <%s>...", status, wanted.text.c_str());
    return CreateUiTaskReportStatus(reply, DRV_STS_BADVALUE);
}

int CDrvGuiImpl::DispatcherDestroy(COsXml* request, long long reply)
{
    const ProfileRequest wanted = DispatchProfile(request);
    if (wanted.id != "profile")
        return RefuseId("Unsupported Id for destroy command (%s)...", wanted, reply);
    // Any nonzero status is a failure; the name must not be needed from the profile afterwards, so
    // the log takes it from the request.
    if (const EOSSTS status = m_database->ProfileDelete(wanted.text.c_str())) {
        OsLogError("Fail to delete profile %d <%s>...", status, wanted.text.c_str());
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    return AnswerWholeList(reply);
}

// ---- Packages ----

int CDrvGuiImpl::DispatcherImport(COsXml* request, long long reply)
{
    const ProfileRequest wanted = DispatchProfile(request);
    if (wanted.id != "profilelist")
        return RefuseId("Unsupported Id for import command (%s)...", wanted, reply);
    if (const EOSSTS status = m_database->ProfileImport(wanted.filename.c_str(), /*all=*/false, nullptr)) {
        OsLogError("Fail to import profilelist %d <%s>...", status, wanted.filename.c_str());
        CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    return AnswerWholeList(reply);
}

int CDrvGuiImpl::DispatcherExport(COsXml* request, long long reply)
{
    const ProfileRequest wanted = DispatchProfile(request);
    // Points into wanted, and is valid only as long as wanted lives and its filename is unchanged.
    const char* const file = wanted.filename.c_str();
    // A plain int, because it takes a device status in one branch and an OS status in the other;
    // the last line treats zero as success for both.
    int status;
    // Leaves early because this variant builds its own reply, status included.
    if (wanted.id == "qvlogprogress")
        return AnswerLogProgress(wanted, reply);
    if (wanted.id == "qvlog") {
        status = m_dev->SaveLog(file, wanted.text.c_str(), wanted.saveimages);
        if (status != DEV_STS_SUCCESS)
            OsLogError("Fail to save qvlog %d <%s>...", status, file);
    } else if (wanted.id == "profilelist") {
        status = m_database->ProfileExport(file, nullptr);
        if (status != OS_STS_SUCCESS)
            OsLogError("Fail to export profilelist %d <%s>...", status, file);
    } else {
        return RefuseId("Unsupported Id for export command (%s)...", wanted, reply);
    }
    return CreateUiTaskReportStatus(reply, status == 0 ? DRV_STS_SUCCESS : DRV_STS_FAIL);
}

// The device writes status and report.
int CDrvGuiImpl::AnswerLogProgress(const ProfileRequest& wanted, long long reply)
{
    // SaveLogProgress writes to a COsXmlTask, so the reply is built in one here and not in the
    // shared Reply().
    COsXmlTask task(nullptr, kProfileProgressBytes);
    task.StartTask(-1, static_cast<int>(reply), nullptr, nullptr);
    m_dev->SaveLogProgress(wanted.action.c_str(), &task, wanted.filename.c_str(), wanted.text.c_str(), wanted.saveimages);
    // The task has to be finalized before its buffer is handed on, and it must still be in scope
    // while HandOn reads that buffer.
    task.FinalizeTask();
    return HandOn(task.GetTaskBuffer(), reply);
}

// ---- Sorting rules ----

void CDrvGuiImpl::AddSorterDataToDispatcher(const char* data, const char* type)
{
    // Without data the whole sortmgrreply element is left out, not sent empty.
    if (!data)
        return;
    DrvGuiReply& out = Reply();
    out.Open("sortmgrreply");
    out.Open("sortmgrreport", 2);
    out.Plain("sortmgrreporttype", type, 3);
    out.Add(data);
    out.Close("sortmgrreport", 2);
    out.Close("sortmgrreply");
}

void CDrvGuiImpl::CmdReportSorter()
{
    // The OsPtr holds the rules until they have been added to the reply.
    const OsPtr<char> rules(m_database->SorterGetXml(DB_SORTER_FEATURES_ALL, true));
    AddSorterDataToDispatcher(rules.get(), "completelist");
}

void CDrvGuiImpl::TaskGetSorter(long long reply)
{
    TaskReports(reply, DRV_STS_SUCCESS, [this] {
        CmdReportSorter();
        CmdReportProfileItem();
    });
}

int CDrvGuiImpl::DispatcherGetSorter(COsXml*, long long reply)
{
    // While the interface is stopping, the request still gets a success status, but no reports are
    // gathered.
    if (m_blGuiStopping) {
        OsLogDebug("gui>>> m_blGuiStopping detected, aborting DispatcherGetSorter...");
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    }
    TaskGetSorter(reply);
    return SendToGui();
}

int CDrvGuiImpl::DispatcherSortmgrSend(COsXml* request, long long reply)
{
    CDbSorter* const sorter = m_database->GetDbSorter();
    // Zero-filled to its full size so that NodeGetContent can write into it; c_str() below then
    // ends at the first zero byte.
    std::string content(kDbSorterMaxBytes, '\0');
    if (!sorter || request->NodeGetContent(content.data(), static_cast<int>(content.size())) != OS_STS_SUCCESS)
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    // Clears what an earlier edit may have left, or its refusal could be taken for this one's.
    sorter->ResetReplyStatus();
    const OsPtr<char> report(sorter->ProcessSortmgrSend(content.c_str()));
    // The verdict and the report type must be read before the second reset below.
    const bool refused = sorter->GetReplyStatus() == DB_SORTER_REPLY_BADVALUE;
    const char* const type = sorter->GetReportTypeWord();
    sorter->ResetReplyStatus();
    if (!report)
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    // A refused edit still sends its report, under a bad-value status. The lambda holds report and
    // type by reference, so it has to run before this method returns.
    return Answer(reply, refused ? DRV_STS_BADVALUE : DRV_STS_SUCCESS, [&] {
        CmdReportProfileItem();
        AddSorterDataToDispatcher(report.get(), type);
    });
}

void CDrvGuiImpl::CancelSorterEdit()
{
    if (CDbSorter* const sorter = m_database->GetDbSorter())
        sorter->CancelEdit();
}
