#define OS_UNIT "dev_cdevdevice"
// Set-up, scan and images.

#include <fcntl.h>
#include <sys/stat.h>

#include <cstring>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "dev/dev_configtext.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/module/dev_cdevdevice_command.h"
#include "dev/module/replies/dp_reports.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_coszip.h"
#include "os/files/os_sharedpath.h"

int CDevDevice::GetLampWarmupTimeout()
{
    OS_FORWARD(m_database, -1000);
    return m_database->ConfigGetNumber("lampwarmuptime", DB_CONFIGTARGET_MODEL) * 1000;
}

EDEVSTS CDevDevice::SetupBegin(EDBID_FIRMWARE firmware, bool setupscan)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetupBegin()");
    const DbLookup2* const lookup = m_database->LookupEdbid(DB_ID_PAPERSOURCE);
    if (!lookup) {
        OsLogSerious("pdblookup2 is NULL");
        return DEV_STS_FAIL;
    }
    const DbLookup2Enum* const source =
        m_database->LookupDbEnum(lookup, m_database->GetCurrentLongFromId(DB_ID_PAPERSOURCE));
    if (!source) {
        OsLogSerious("pdblookupenum is NULL");
        return DEV_STS_FAIL;
    }
    DevCommand command(this, "setupbegin");
    if (!command)
        return DEV_STS_FAIL;
    m_database->ConfigDelete("skipimageprocessing", DevTargetOf(firmware));  // the set-up's end may ask for it anew
    command->AddArgument("setupscan", DevBool(setupscan));
    command->AddArgument("previewmode", DevBool(m_database->GetCurrentLongFromId(DB_ID_PREVIEWMODE) == kDbTrue));
    command->AddArgument("papersource", source->lexicon);
    return command.Send(firmware, m_database);
}

EDEVSTS CDevDevice::SetupEnd(EDBID_FIRMWARE firmware, bool cancel)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetupEnd()");
    DevCommand command(this, "setupend");
    if (!command)
        return DEV_STS_FAIL;
    command->AddArgument("cancel", DevBool(cancel));
    return command.Send(firmware, m_database);
}

EDEVSTS CDevDevice::ScanBegin(EDBID_FIRMWARE firmware, int imagebuffercount, bool notificationonly)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::ScanBegin()");
    const char* const relay = m_database->GetData(true);
    DevCommand command(this, "scanbegin", nullptr, relay ? strlen(relay) : 0);
    if (!command)
        return DEV_STS_FAIL;
    // The scanner tells when paper comes; what it answers doesn't matter.
    if (notificationonly) {
        command->AddArgument("imagebuffercount", 1);
        command->AddArgument("notificationonly", "true");
        command.Exchange(firmware);
        m_scanning = true;
        m_scanstopped = false;
        return DEV_STS_SUCCESS;
    }
    command->AddArgument("imagebuffercount", imagebuffercount);
    if (relay && relay[0])
        command->AddPassThrough(relay);
    const EDEVSTS status = command.Send(firmware, DpContext(m_database, kDevSettingsStay));
    if (status == DEV_STS_SUCCESS || status == DEV_STS_LAMPSWARMINGUP) {
        m_scanning = true;
        m_scanstopped = false;
        m_scanbegun = true;
    }
    return status;
}

EDEVSTS CDevDevice::ScanRequestStop(EDBID_FIRMWARE firmware)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::ScanRequestStop()");
    DevCommand command(this, "scanrequeststop");
    return command ? command.Send(firmware, DpContext(m_database, kDevSettingsStay)) : DEV_STS_FAIL;
}

EDEVSTS CDevDevice::ScanEnd(EDBID_FIRMWARE firmware, bool force, bool ignorereply)
{
    OS_FORWARD(m_database, DEV_STS_FAIL);
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::ScanEnd()");
    if (firmware == kDevBothModules) {
        firmware = DB_ID_FIRMWARE_ENUM_ADF;
        force = true;
    }
    m_scanning = false;
    m_scanstopped = false;
    if (!ignorereply) {
        if (!m_scanbegun && !force)
            return DEV_STS_SUCCESS;
        m_scanbegun = false;
        m_database->SetData(nullptr, false);
    }
    DevCommand command(this, "scanend");
    if (!command)
        return DEV_STS_FAIL;
    const char* const reply = command.Exchange(firmware);
    if (ignorereply)
        return DEV_STS_SUCCESS;
    UnpackScannerTrace();
    return Dispatch(reply, m_database, false, firmware);
}

// The scanner leaves its own trace beside the logs as an archive. Everybody could put one there, and a small one may hold
// more than the disk.
void CDevDevice::UnpackScannerTrace()
{
    static constexpr uint64_t kMostBytes = 256 << 20;
    constexpr OsFilePackageCallback kStopAtLimit = [](OsFilePackageProgress* progress) {
        return progress->u64BytesDone > kMostBytes ? OS_STS_CANCEL : OS_STS_SUCCESS;
    };
    char path[512] = "";
    char folder[512] = "";
    COsFile::PathSet(path, sizeof path, g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOGDIRECTORY));
    COsFile::PathAppend(path, sizeof path, "..");
    COsFile::PathAppend(path, sizeof path, "devicemanager");
    if (COsFile::PathAbsolute(folder, sizeof folder, path) != OS_STS_SUCCESS)
        return;
    const std::string archive = std::string(folder) + "/scannertrace.qvlog.zip";
    const OsOpenedFile opened = OsPathOpen(archive.c_str(), O_RDONLY, 0, OS_PATHFLAG_QUIET);
    struct stat status;
    if (!opened || fstat(opened.Get(), &status) != 0)
        return;
    if (!OsIsOwnAccount(status.st_uid)) {
        OsLogError("a stranger's trace isn't unpacked...<%s>", archive.c_str());
        return;
    }
    // By now somebody else's may have the name.
    const std::string same = "/proc/self/fd/" + std::to_string(opened.Get());
    OsFilePackageProgress progress = {};
    COsZip* zip = OsNew<COsZip>();
    if (!zip)
        return;
    if (zip->Decompress(same.c_str(), COsZip::GetPassword("trace"), folder, kStopAtLimit, &progress,
                        /*moveup=*/false) == OS_STS_SUCCESS)
        COsFile::Delete(archive.c_str(), OS_FILETYPE_FILE);
    else if (progress.u64BytesDone > kMostBytes)
        COsFile::Move(archive.c_str(), (archive + ".large").c_str());  // else the next scan would take as long to end
    OsDelete(zip);
}

// Scan thread, workers and front end release images at the same time, and there is one task for it.
EDEVSTS CDevDevice::ImageEnd(EDBID_FIRMWARE firmware, const char* filename)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::ImageEnd(%s)", filename ? filename : "");
    if (!filename || !filename[0])
        return DEV_STS_SUCCESS;
    if (!m_imageendtask)
        return DEV_STS_FAIL;
    const std::lock_guard lock(m_imageendlock);
    StartCommand(m_imageendtask, "imageend");
    m_imageendtask->AddArgumentSafe("imagefilename", filename);
    return Dispatch(SendCommand(m_imageendtask, "imageend", firmware), nullptr, false, firmware);
}

EDEVSTS CDevDevice::ImageEnd(EDBID_FIRMWARE firmware, unsigned char* image)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::ImageEnd()");
    if (!image)
        return DEV_STS_SUCCESS;
    OsMemSettings settings = {};
    if (g_posmem->GetSettings(static_cast<const void*>(image), &settings, false) != OS_STS_SUCCESS)
        return DEV_STS_FAIL;
    return ImageEnd(firmware, settings.name);
}

int CDevDevice::IsFeederLoaded()
{
    OS_FORWARD(m_database, DB_ID_FEEDERLOADED_ENUM_TRUE);
    constexpr int kPaper = DB_ID_FEEDERLOADED_ENUM_TRUE;
    constexpr int kNone = DB_ID_FEEDERLOADED_ENUM_FALSE;
    if (!m_database->ConfigExists("paperdetectable", DB_CONFIGTARGET_MODEL)) {
        OsLogDebug("IsFeederLoaded (nosensor): 1");
        return kPaper;
    }
    if (m_scanning) {
        const bool loaded = !m_scanstopped;
        OsLogDebug("IsFeederLoaded (scanning): %d", loaded);
        return loaded ? kPaper : kNone;
    }
    if (const EDEVSTS status = GetConfig(DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FEEDERLOADED); status != DEV_STS_SUCCESS) {
        OsLogDebug("CDevDevice::GetConfig failed...%d", status);
        OsLogDebug("IsFeederLoaded (nodata): 1");
        return kPaper;
    }
    // The answer has just been stored: reading it must not ask again.
    const DpDeviceExchange exchange(m_database);
    const int loaded = m_database->GetCurrentLongFromId(DB_ID_FEEDERLOADED);
    OsLogDebug("IsFeederLoaded (fromscanner): %d", loaded == kPaper);
    return loaded;
}

bool CDevDevice::IsPaperDetected()
{
    DevCommand command(this, "getconfig");
    if (!command)
        return true;
    command->AddArgument("id", "paperdetected");
    const char* const reply = command.Exchange(DB_ID_FIRMWARE_ENUM_ADF);
    const bool paper = reply && strstr(reply, "<paperdetected>true</paperdetected>");
    return paper || Dispatch(reply, nullptr, false, DB_ID_FIRMWARE_ENUM_ADF) != DEV_STS_SUCCESS;
}
