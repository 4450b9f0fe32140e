#define OS_UNIT "dev_cdevimpl"
// The scanner's reset with its report, the firmware download, and what is handed on to a module as it is.

#include <cstring>
#include <utility>

#include "db/core/database/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/data/dev_devicelog.h"
#include "dev/dev_cdevimpl.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

// A log of the scanner with its blocks.
struct ServiceLog : DeviceLog {
    explicit ServiceLog(EDBID_FIRMWARE slot, EDBID_LOG type) : DeviceLog()
    {
        firmware = slot;
        log = type;
    }
    ~ServiceLog()
    {
        OsFree(names);
        OsFree(text);
    }
    ServiceLog(const ServiceLog&) = delete;
    ServiceLog& operator=(const ServiceLog&) = delete;
};

// The text of a log: in the shared block that the module left, else in the record. The block may end in zeros.
std::string ServiceLogText(const DeviceLog& log)
{
    const char* const name = log.sharedmemory[0] ? log.sharedmemory : log.filename;
    void* const block = name[0] ? g_posmem->SharedAlloc(OS_SHAREDALLOC_OPEN, name, 0, 0, 0, OS_SHAREDLOCK_NONE,
                                                        OS_SHAREDFLAG_READONLY | OS_SHAREDFLAG_QUIET, OS_UNIT, __LINE__)
                                : nullptr;
    if (!block)
        return log.text ? log.text : "";
    OsMemSettings settings = {};
    g_posmem->GetSettings(block, &settings, true);
    std::string text(static_cast<const char*>(block), strnlen(static_cast<const char*>(block), settings.size));
    OsFree(block);
    return text;
}

std::string ServiceSystem()
{
    const auto info = [](EOSCFGINFO item) {
        const char* const text = COsCfg::InfoGetString(item, 0, false);
        return std::string(text ? text : "");
    };
    OsTimeRecord now;
    COsTime::GetLocalTime(&now);
    char date[64];
    COsString::SStrPrintf(date, sizeof date, "%04d/%02d/%02d %02d:%02d", now.year, now.month, now.day, now.hour, now.minute);
    return "[System Information]\r\n"
           "OS:           Build: " +
           info(OS_CFGINFO_OS_BUILDSTRING) + "\r\n" + "              Platform:  " + info(OS_CFGINFO_OS_NAMESTRING) + " (" +
           info(OS_CFGINFO_OS_NAMERAWSTRING) + ")\r\n" + "              Version:  " + info(OS_CFGINFO_OS_VERSIONSTRING) +
           "\r\n" + "              Username:  " + info(OS_CFGINFO_OS_USERNAME) + "\r\n" + "              Date:  " + date +
           "\r\n\r\n";
}

std::string ServiceGeneral(CDevImpl* device, CDatabase* database)
{
    ServiceLog about(database->GetFirmware(), DB_ID_LOG_ENUM_ABOUT);
    std::string text = "[General]\r\n";
    if (device->GetVersionInfo(&about, false) != DEV_STS_SUCCESS)
        return text;
    text += about.information;
    if (about.version[0])
        text += std::string("\r\n\r\n") + database->LabelGet("about_version", "version: ", -1) + " " + about.version;
    return text + "\r\n\r\n" + (about.text ? about.text : "");
}

EDEVSTS ServiceAddModuleLogs(CDevDevice* device, EDBID_FIRMWARE firmware, std::string& report)
{
    constexpr struct {
        EDBID_LOG type;
        const char* heading;
    } kLogs[] = {{DB_ID_LOG_ENUM_VERSION, "\r\n\r\n[Version]\r\n"}, {DB_ID_LOG_ENUM_ACTIVITY, "\r\n[Log]\r\n"}};
    for (const auto& [type, heading] : kLogs) {
        ServiceLog log(firmware, type);
        if (const EDEVSTS status = device->GetLog(&log)) {
            OsLogError("GetLog failed...%d", status);
            return status;
        }
        report += heading + ServiceLogText(log);
    }
    return DEV_STS_SUCCESS;
}

// The scanner forgets all this when it is reset, so it counts only when it has reached the disk. Earlier reports stay: of a
// reset that was refused half-way, the first one has what the scanner has forgotten already.
EOSSTS ServiceAppend(COsFile& file, const std::string& text)
{
    uint64_t end = 0;
    size_t written = 0;
    EOSSTS status = file.SetFilePointer64(OS_FILEPOINTER_END, 0);
    if (status == OS_STS_SUCCESS)
        status = file.GetFilePointer64(&end);
    const std::string report = (end > 0 ? "\r\n\r\n" : "") + text;
    if (status == OS_STS_SUCCESS)
        status = file.Write(report.data(), report.size(), &written);
    if (status == OS_STS_SUCCESS)
        status = written == report.size() ? file.Flush() : OS_STS_FAIL;
    const EOSSTS closed = file.Close();
    return status != OS_STS_SUCCESS ? status : closed;
}

}  // namespace

// ---- Reset ----

EDEVSTS CDevImpl::ResetScanner()
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    CDatabase* const database = m_pod->database;
    CDevDevice* const device = m_pod->devdevice;
    const EDBID_FIRMWARE firmware = database->GetFirmware();

    const char* const number = database->GetCurrentStringFromId(DB_ID_SERIALNUMBER);
    char name[512] = "";
    COsFile::GetSafeFileName(name, sizeof name, number ? number : "");
    char path[512] = "";
    COsString::SStrPrintf(path, sizeof path, "%s%s.log",
                          g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ROOTMODELDIRECTORY), name);
    std::string report = ServiceSystem() + ServiceGeneral(this, database);
    if (const EDEVSTS status = ServiceAddModuleLogs(device, firmware, report))
        return status;
    COsFile file;
    if (file.Open(path, OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS) {
        OsLogError("Fail to open file %s", path);
        return DEV_STS_FAIL;
    }
    if (const EOSSTS status = ServiceAppend(file, report)) {
        OsLogError("Fail to write file %s...%d", path, status);
        return DEV_STS_FAIL;
    }

    if (database->ConfigExists("eolreset", DB_CONFIGTARGET_MODEL))
        return device->EolReset(firmware);
    if (const EDEVSTS status = ClearLog("activity")) {
        SetLastErrorText(database->LabelGet("messageclearlogfailed", "failed", -1));
        return status;
    }
    if (const EDEVSTS status = ClearMeters()) {
        SetLastErrorText(database->LabelGet("messageclearmetersfailed", "failed", -1));
        return status;
    }
    return DEV_STS_SUCCESS;
}

// ---- Firmware ----

EDEVSTS CDevImpl::DownloadBegin(const char* file, unsigned size)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    const EDBID_FIRMWARE firmware = m_pod->database->GetFirmware();
    const EDEVSTS status = m_pod->devdevice->DownloadBegin(firmware, const_cast<char*>(file ? file : ""), size);
    if (status == DEV_STS_SUCCESS)
        m_pod->download = firmware;
    return status;
}

EDEVSTS CDevImpl::DownloadRun()
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    MessageProc(DEV_DLG_FIRMWAREDOWNLOAD, DEV_MSG_DOWNLOADING, nullptr, 0, DEV_BUTTONS_NONE);
    const EDEVSTS status = m_pod->devdevice->DownloadRun(m_pod->download ? m_pod->download : m_pod->database->GetFirmware());
    MessageProc(DEV_DLG_FIRMWAREDOWNLOAD, status == DEV_STS_SUCCESS ? DEV_MSG_SUCCESS : DEV_MSG_FAILED, nullptr, 0,
                DEV_BUTTONS_NONE);
    return status;
}

EDEVSTS CDevImpl::DownloadEnd()
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    const EDBID_FIRMWARE begun = std::exchange(m_pod->download, kDevNoModule);
    return m_pod->devdevice->DownloadEnd(begun ? begun : m_pod->database->GetFirmware());
}

// ---- What a front end leaves open ----

void CDevImpl::EndMaintenance()
{
    if (m_pod->calibration.begun || m_pod->calibration.running) {
        CalibrateStopWaiting();
        CalibrateEnd();
    }
    while (m_pod->diagnostic.nesting > 0)
        DiagnosticEnd();
    if (m_pod->download)
        DownloadEnd();
}

// ---- Handed on ----

const char* CDevImpl::ScannerEntry(EDBID_FIRMWARE firmware, COsXmlTask* task)
{
    OS_FORWARD(m_pod->devdevice, nullptr);
    return m_pod->devdevice->ScannerEntry(firmware, task, 0);
}

const char* CDevImpl::ZuvOrare(EDBID_FIRMWARE firmware, COsXmlTask* task)
{
    CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_ACTIVE, firmware);
    return ziriv ? ziriv->ZuvOrare(task, /*text=*/nullptr, /*forwardall=*/false, /*lock=*/true) : nullptr;
}

const char* CDevImpl::PassThroughZiriv(const char* text)
{
    CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_ACTIVE, m_pod->database->GetFirmware());
    return ziriv ? ziriv->HipPassThrough(text) : nullptr;
}

EDEVSTS CDevImpl::Appinput(const char* text)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    return m_pod->devdevice->Appinput(text);
}

void CDevImpl::DevDataCommGetSocketInfo(const char** address, const char** port)
{
    if (m_pod->devdata)
        m_pod->devdata->DevDataCommGetSocketInfo(address, port);
}
