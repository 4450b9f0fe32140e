// Packs the log, data and profile folders with texts of earlier runs into one file, and writes out
// the driver's versions. SaveLog packs in the caller's thread; SaveLogProgress starts a thread and
// is then asked again for the state. Both paths lead to SaveLogPackage, which reports through
// SaveLogWatchProgress into a DevSaveLog: the worker writes byte counts and the final state there,
// the caller sets cancel. GetVersionInfo fills a DeviceLog with the versions, and GetLog writes
// that to a file or hands other logs to the scanner's module.
#define OS_UNIT "dev_cdevimpl"
// Logs and versions for the user, and the package of everything that support asks for.

#include <fcntl.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "dev/data/dev_devicelog.h"
#include "dev/dev_cdevimpl.h"
#include "dev/dev_versions.h"
#include "dev/module/dev_cdevdevice.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// The values index kSaveLogWords, so both lists must keep the same order and length. kSaveLogNone
// must stay 0, the state with which a DevSaveLog starts.
enum SaveLogState : int { kSaveLogNone, kSaveLogRunning, kSaveLogDone, kSaveLogCanceled, kSaveLogFailed };
constexpr const char* kSaveLogWords[] = {"none", "running", "done", "canceled", "failed"};

struct SaveLogWatch {
    DevSaveLog* savelog;
    COsThread* thread;  // null when the caller waits
};

// Called as the package progresses; its answer is how a running package gets stopped. Either
// cancel was set, or the thread was told to end, which is asked only where there is a thread.
EOSSTS SaveLogWatchProgress(OsFilePackageProgress* progress)
{
    const auto* const watch = static_cast<const SaveLogWatch*>(progress->pvContext);
    watch->savelog->bytesdone = progress->u64BytesDone;
    watch->savelog->bytestotal = progress->u64TotalBytes;
    const bool stops = watch->savelog->cancel || (watch->thread && watch->thread->GetCommand() != OS_THREADCMD_RUN);
    return stops ? OS_STS_CANCEL : OS_STS_SUCCESS;
}

std::string SaveLogPath(EOSPATH kind)
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, kind);
    return path;
}

struct SaveLogEntry {
    std::string path;
    uint64_t size;
    bool folder;
    bool link;
};

// What a folder holds. Everybody can write there, so only the links of root and of the user himself are followed.
std::vector<SaveLogEntry> SaveLogList(const std::string& folder, bool onlyfolders = false)
{
    // Bounds the time and memory that a crowded folder can cost; entries past the 4096th are left
    // out without an error.
    constexpr size_t kMost = 4096;
    std::vector<SaveLogEntry> entries;
    const auto info = std::make_unique<OsFileInfo>();
    EOSSTS found = COsFile::FindFirst((folder + "/*").c_str(), info.get());
    for (; found == OS_STS_SUCCESS && entries.size() < kMost; found = COsFile::FindNext(info.get()))
        if (strcmp(info->szName, ".") != 0 && strcmp(info->szName, "..") != 0 &&
            (!onlyfolders || info->eosfiletype == OS_FILETYPE_FOLDER))
            entries.push_back(
                {info->szPath, info->u64Size, info->eosfiletype == OS_FILETYPE_FOLDER, static_cast<bool>(info->u8Link)});
    // Reached also when nothing was found or the limit ended the loop early, so the search is
    // closed on each path.
    COsFile::FindClose(info.get());
    return entries;
}

struct SaveLogRunTexts {
    std::vector<std::string> files;
    uint64_t bytes = 0;
    int folders = 0;
};

// What the user can read of a run, without its images and whatever else lies there.
void SaveLogFindTexts(const std::string& folder, SaveLogRunTexts& texts, int levels = 8)
{
    constexpr int kMostFolders = 256;
    // With levels at 8, the run's own folder and seven levels below it are read. The 256th folder
    // is still read, the 257th isn't. A folder cut off by its depth isn't counted, since the first
    // test already decides the condition.
    if (levels == 0 || ++texts.folders > kMostFolders)
        return;
    for (const SaveLogEntry& entry : SaveLogList(folder)) {
        // Skips linked folders and files alike, so that the search stays within the run and
        // doesn't go round in a circle.
        if (entry.link)
            continue;
        if (entry.folder) {
            SaveLogFindTexts(entry.path, texts, levels - 1);
        } else if ((entry.path.ends_with(".log") || entry.path.ends_with(".txt")) &&
                   !strpbrk(std::string(OsCfgNameOf(entry.path)).c_str(), "*?") &&  // it would stand for all others
                   OsPathOpen(entry.path.c_str(), O_RDONLY, 0, OS_PATHFLAG_QUIET)) {
            texts.files.push_back(entry.path);
            texts.bytes += entry.size;
        }
    }
}

// The run that failed is often an earlier one, or another program's. Each gets a folder of its own, the newest first.
void SaveLogAddRuns(COsFile& package, OsFilePackageDetails& details, const std::string& programs)
{
    // 64 << 20 is 67108864 bytes, counted anew in each call, so the two calls in SaveLogPackage
    // can add that much each.
    constexpr uint64_t kMostBytes = 64 << 20;
    const std::string own = SaveLogPath(OS_PATH_WRITEABLE_FOLDER_LOGDIRECTORYROOT);
    std::vector<std::filesystem::path> runs;
    for (const SaveLogEntry& program : SaveLogList(programs, /*onlyfolders=*/true))
        for (const SaveLogEntry& entry : SaveLogList(program.path, /*onlyfolders=*/true))
            if (const std::filesystem::path run = entry.path; run.filename().string().starts_with("log.") && run != own)
                runs.push_back(run);
    // Compares only the last part of each path, as text, so the runs of different programs are
    // mixed: log.b of one comes before log.a of another.
    std::ranges::sort(runs, std::greater(), [](const std::filesystem::path& run) { return run.filename(); });

    uint64_t bytes = 0;
    for (const std::filesystem::path& run : runs) {
        SaveLogRunTexts texts;
        SaveLogFindTexts(run, texts);
        // A run goes in whole or not at all, and one that is too large doesn't end the loop: with
        // 60 MB taken, a run of 10 MB is passed over and a later one of 3 MB still fits.
        if (bytes + texts.bytes > kMostBytes) {
            OsLogError("no room for the log of an earlier run...<%s>", run.c_str());
            continue;
        }
        bytes += texts.bytes;
        // The program's folder is part of the name, because two programs can have runs of the same
        // name: prog/log.5 becomes prog.log.5.
        const std::string name = run.parent_path().filename().string() + "." + run.filename().string();
        for (const std::string& file : texts.files) {
            // Keeps the run's subfolders: sub/a.log within prog/log.5 goes to prog.log.5/sub, a
            // file directly in the run to prog.log.5/ itself.
            const std::string folder = name / std::filesystem::path(file).lexically_relative(run).parent_path();
            package.PackageAdd(&details, file.c_str(), folder.c_str(), /*recurse=*/false, /*remove=*/false);
        }
    }
}

EOSSTS SaveLogPackage(const char* file, const char* text, bool saveimages, SaveLogWatch& watch)
{
    if (!file || !file[0] || !OsPathIsReplaceable(file))
        return OS_STS_FAIL;
    // Lines still held in memory must reach the log file before it is packed.
    if (g_poslog)
        g_poslog->Flush();
    char comments[512] = "";
    COsFile::PathSet(comments, sizeof comments, g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOGDIRECTORY));
    COsFile::PathAppend(comments, sizeof comments, "comments.txt");
    COsFile::WriteFile(comments, text ? text : "");

    COsFile package;
    OsFilePackageDetails details = {};
    details.u32Size = sizeof details;
    EOSSTS status = package.PackageBegin(&details, saveimages, SaveLogWatchProgress, &watch);
    for (const auto& [kind, folder] : {std::pair{OS_PATH_WRITEABLE_FOLDER_LOGDIRECTORYROOT, "log"},
                                       {OS_PATH_WRITEABLE_FOLDER_MODELDIR_DATA, "data"},
                                       {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, "profiles"}}) {
        const std::string path = SaveLogPath(kind);
        // A folder that doesn't exist is passed over and is no failure; the first real failure
        // keeps the later folders out.
        if (status == OS_STS_SUCCESS && COsFile::Exists(path.c_str()))
            status = package.PackageAddReadable(&details, path.c_str(), folder);
    }
    // Earlier runs are extras: what PackageAdd answers for them doesn't change status. PackageEnd
    // follows after success and failure alike.
    if (status == OS_STS_SUCCESS) {
        SaveLogAddRuns(package, details, OsCfgSetting(OS_CFGTAG_ROOTMODELDIRECTORY));
        SaveLogAddRuns(package, details, std::string(OsCfgSetting(OS_CFGTAG_ROOTPATH)) + "/velmond");
        status = package.PackageCreate(&details, file, true);
    }
    package.PackageEnd(&details);
    return status;
}

void* SaveLogRun(void* argument)
{
    auto* const thread = static_cast<COsThread*>(argument);
    DevSaveLog& savelog = *static_cast<DevSaveLog*>(thread->GetArg());
    SaveLogWatch watch = {&savelog, thread};
    const EOSSTS status = SaveLogPackage(savelog.file.c_str(), savelog.text.c_str(), savelog.saveimages, watch);
    // Set last, because a final state lets SaveLogBegin overwrite the file and text that this
    // thread was reading.
    savelog.state = status == OS_STS_SUCCESS ? kSaveLogDone : status == OS_STS_CANCEL ? kSaveLogCanceled : kSaveLogFailed;
    return nullptr;
}

bool SaveLogBegin(DevSaveLog& savelog, const char* file, const char* text, bool saveimages)
{
    if (savelog.state == kSaveLogRunning || !file || !file[0])
        return false;
    if (!savelog.thread)
        savelog.thread = OsNew<COsThread>();
    if (!savelog.thread)
        return false;
    savelog.thread->Stop(false, COsThread::kStopMs);  // the former one has ended
    savelog.file = file;
    savelog.text = text ? text : "";
    savelog.saveimages = saveimages;
    savelog.cancel = false;
    savelog.bytesdone = 0;
    savelog.bytestotal = 0;
    // Must come before Start, since the thread sets the final state itself. Set afterwards, it
    // could replace done with running, and each later begin would be refused.
    savelog.state = kSaveLogRunning;
    if (savelog.thread->Start("SaveLogProgress", SaveLogRun, &savelog) == OS_STS_SUCCESS)
        return true;
    savelog.state = kSaveLogFailed;
    return false;
}

// The driver's own logs come in a file, like those of a scanner.
EDEVSTS LogWriteOwn(CDatabase* database, DeviceLog* log)
{
    const DbLookup2Enum* const type = database->LookupDbEnum(database->LookupEdbid(DB_ID_LOG), log->log);
    const std::string text = std::string(log->information) + "\n" + log->text;
    COsString::SStrCpy(log->logtype, sizeof log->logtype, type->lexicon);
    log->datasize = static_cast<int32_t>(text.size());
    COsFile::GetTempDir(log->filename, sizeof log->filename);
    COsFile::PathAppend(log->filename, sizeof log->filename, (type->lexicon + std::string(".txt")).c_str());
    return COsFile::WriteFile(log->filename, text.c_str()) == OS_STS_SUCCESS ? DEV_STS_SUCCESS : DEV_STS_FAIL;
}

}  // namespace

EDEVSTS CDevImpl::GetVersionInfo(DeviceLog* log, bool)
{
    if (!log || (log->log != DB_ID_LOG_ENUM_GENERAL_XML && log->log != DB_ID_LOG_ENUM_ABOUT))
        return DEV_STS_FAIL;
    CDatabase* const database = m_pod->database;
    CDbVersion* const versions = database->GetDbVersion();
    const EDBID_FIRMWARE firmware = log->firmware ? log->firmware : DB_ID_FIRMWARE_ENUM_ADF;
    const char* const product = COsCfg::GetBrandValue(OS_CFGBRANDTAG_PRODUCTNAME);
    const char* const model = database->GetModelName(firmware);
    COsString::SStrPrintf(log->information, sizeof log->information, "%s %s", product ? product : "", model ? model : "");
    COsString::SStrPrintf(log->version, sizeof log->version, "%s", versions->GetVersionDriver());

    std::string text;
    // The getters come from a table of member pointers, and a part without a value gets no line. A
    // flatbed entry named x with the value 1.2 gives "x (flatbed): 1.2".
    for (const DevVersion& version : kDevVersions) {
        const char* const value = (versions->*version.get)();
        if (!value || !value[0])
            continue;
        const char* const part = version.firmware == DB_ID_FIRMWARE_ENUM_ADF       ? " (adf)"
                                 : version.firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? " (flatbed)"
                                                                                   : "";
        text += std::string(version.name) + part + ": " + value + "\n";
    }
    // Releases the text of a former call, which is why the record must be zeroed before its first
    // use.
    OsFree(log->text);
    log->text = static_cast<char*>(OsAlloc(text.size() + 1));
    // Leaves out the closing zero: ten characters take 11 bytes and give 10. After a failed
    // allocation the length is 0, to match the null text.
    log->textlength = log->text ? text.size() : 0;
    if (!log->text)
        return DEV_STS_LOWMEMORY;
    memcpy(log->text, text.c_str(), text.size() + 1);
    return DEV_STS_SUCCESS;
}

// The caller holds the scanner.
EDEVSTS CDevImpl::GetLog(DeviceLog* log, bool)
{
    if (!log)
        return DEV_STS_BADARG;
    if (log->log != DB_ID_LOG_ENUM_GENERAL_XML && log->log != DB_ID_LOG_ENUM_ABOUT)
        return m_pod->devdevice ? m_pod->devdevice->GetLog(log) : DEV_STS_FAIL;
    const EDEVSTS status = GetVersionInfo(log, false);
    return status != DEV_STS_SUCCESS ? status : LogWriteOwn(m_pod->database, log);
}

EDEVSTS CDevImpl::ClearLog(const char* name)
{
    return m_pod->devdevice ? m_pod->devdevice->ClearLog(name) : DEV_STS_FAIL;
}

EDEVSTS CDevImpl::SaveLog(const char* file, const char* text, bool saveimages)
{
    // A record of its own that nobody else sees, so nothing cancels this package and
    // SaveLogProgress doesn't report it.
    DevSaveLog own;
    SaveLogWatch watch = {&own, nullptr};
    return SaveLogPackage(file, text, saveimages, watch) == OS_STS_SUCCESS ? DEV_STS_SUCCESS : DEV_STS_FAIL;
}

bool CDevImpl::SaveLogProgress(const char* action, COsXmlTask* task, const char* file, const char* text, bool saveimages)
{
    DevSaveLog& savelog = m_pod->savelog;
    const std::string_view wanted = action ? action : "";
    // Tells whether the action was accepted, not how the package fares; a null or unknown action
    // stays false.
    bool done = wanted == "status";
    if (wanted == "begin") {
        done = SaveLogBegin(savelog, file, text, saveimages);
    } else if (wanted == "cancel") {
        // Only a request, accepted even when nothing runs: the worker sees it at its next progress
        // call, and the next begin clears it.
        savelog.cancel = true;
        done = true;
    }
    if (!task)
        return done;
    task->AddStatus(done ? "success" : "fail");
    task->StartCommand("reportqvlogprogress", 1);
    task->AddArgument("state", kSaveLogWords[savelog.state]);
    task->AddArgument("bytesdone", static_cast<unsigned long>(savelog.bytesdone));
    task->AddArgument("bytestotal", static_cast<unsigned long>(savelog.bytestotal));
    task->FinalizeCommand("reportqvlogprogress");
    return done;
}
