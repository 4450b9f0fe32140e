#define OS_UNIT "dev_cdevdata"
// The history of a scanner's scans: one line for each, appended when the scan has ended.

#include <iterator>

#include "db/core/db_cfg.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/data/dev_cdevdata_files.h"
#include "dev/scan/dev_cdevimpl_scan.h"
#include "os/core/os_habits.h"

namespace {

constexpr const char* kHistoryStatus[] = {
    "SUCCESS",          "FAIL",        "BADARG",         "BUSY",           "CALIBRATIONREQUIRED", "CANCEL",
    "CLEANGUIDES",      "COVEROPEN",   "CRITICALERROR",  "DISCONNECTED",   "DOUBLEDOCUMENT",      "ECDOCUSTOMLEARNFAIL",
    "ENDOFJOB",         "ENDOFOUTPUT", "LAMPSWARMINGUP", "LOWMEMORY",      "NOFEEDERFOUND",       "NOIMAGEAVAILABLE",
    "NOPRINTHEADFOUND", "NOTCOMPLETE", "NOTENOUGHCOLOR", "NOTENOUGHPAGES", "NOWHITEPATCHFOUND",   "PAPERJAM",
    "PROCESSERROR",     "NOMEDIA",     "ENDOFSHEET",     "ENDOFMESSAGES",  "BLANKIMAGE",          "USERACTION",
    "USERINPUT",        "NOTOWNER",
};
static_assert(std::size(kHistoryStatus) == DEV_STS_LAST);

std::string HistoryTime(const OsTimeRecord* time)
{
    char text[20] = "";
    if (time)
        COsTime::GetStringTime(time, text, sizeof text);
    return text;
}

}  // namespace

EOSSTS CDevData::CreateScanHistory(EDBID_FIRMWARE firmware, CDatabase* database, EDEVSTS outcome, const OsTimeRecord* start,
                                   int multifeeds, int images, int pages)
{
    if (DbCfgNumber(DB_CFGTAG_FORCEHISTORYOFF) != 0)
        return OS_STS_SUCCESS;
    const bool flatbed = database->GetScanSource() == DB_SCANSOURCE_FLATBED;
    const char* const status = outcome >= 0 && outcome < DEV_STS_LAST ? kHistoryStatus[outcome] : "FAIL";
    char line[512];
    COsString::SStrPrintf(line, sizeof line,
                          "<scan><time>%s</time><status>%s</status><devicetype>%s</devicetype><images>%d</images>"
                          "<pages>%d</pages><multifeeds>%d</multifeeds></scan>\n",
                          HistoryTime(start).c_str(), status, flatbed ? "flatbed" : "adf", images, pages, multifeeds);

    const DevDataLock lock(database, firmware);
    if (!lock)
        return OS_STS_LOCKED;
    return COsFile::WriteFile(DevDataPath(database, firmware, "scanhistory.xml").c_str(), line, false, false, -1, 0, true);
}

EOSSTS CDevData::UnpackScanHistory(const char* file, const char* out, const OsTimeRecord* since)
{
    if (!file || !out || !COsFile::Exists(file))
        return OS_STS_FILE_NOTFOUND;
    constexpr std::string_view kStart = "<scan>";
    constexpr std::string_view kEnd = "</scan>";
    const std::string earliest = HistoryTime(since);
    const std::string history = DevDataRead(file);
    std::string text = "<scanhistory>\n";
    // A process that died may have left half a record; the next one then follows on the same line.
    for (size_t end = history.find(kEnd); end != std::string::npos; end = history.find(kEnd, end + kEnd.size())) {
        const size_t start = history.rfind(kStart, end);
        if (start == std::string::npos)
            continue;
        const std::string scan = history.substr(start, end + kEnd.size() - start);
        if (DevScanText(scan.c_str(), "time") >= earliest)
            text += "\t" + scan + "\n";
    }
    text += "</scanhistory>\n";
    COsFile::Delete(out, OS_FILETYPE_FILE);
    return COsFile::WriteFile(out, text.c_str()) == OS_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAIL;
}
