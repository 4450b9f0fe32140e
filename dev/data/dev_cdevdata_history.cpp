// Writes and reads back the history of scans. PackSortRules turns the sorting rules into Base64
// text, which a caller can pass to CreateScanHistory; that builds a record as one line and adds it
// to the scanner's file under the folder's lock. UnpackScanHistory takes the path of such a file,
// picks out the finished records from a given time on, and writes them as one document. Records
// are found by their tags rather than by line, so one that was cut short costs no other.
#define OS_UNIT "dev_cdevdata"
// The history of a scanner's scans: one line for each, appended when the scan has ended.

#include "db/core/db_cfg.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/data/dev_cdevdata_files.h"
#include "dev/scan/dev_cdevimpl_scan.h"
#include "os/core/os_habits.h"
#include "os/core/os_table.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr OsRow<EDEVSTS, const char*> kHistoryStatus[] = {
    {DEV_STS_SUCCESS, "SUCCESS"},
    {DEV_STS_FAIL, "FAIL"},
    {DEV_STS_BADARG, "BADARG"},
    {DEV_STS_BUSY, "BUSY"},
    {DEV_STS_CALIBRATIONREQUIRED, "CALIBRATIONREQUIRED"},
    {DEV_STS_CANCEL, "CANCEL"},
    {DEV_STS_CLEANGUIDES, "CLEANGUIDES"},
    {DEV_STS_COVEROPEN, "COVEROPEN"},
    {DEV_STS_CRITICALERROR, "CRITICALERROR"},
    {DEV_STS_DISCONNECTED, "DISCONNECTED"},
    {DEV_STS_DOUBLEDOCUMENT, "DOUBLEDOCUMENT"},
    {DEV_STS_ECDOCUSTOMLEARNFAIL, "ECDOCUSTOMLEARNFAIL"},
    {DEV_STS_ENDOFJOB, "ENDOFJOB"},
    {DEV_STS_ENDOFOUTPUT, "ENDOFOUTPUT"},
    {DEV_STS_LAMPSWARMINGUP, "LAMPSWARMINGUP"},
    {DEV_STS_LOWMEMORY, "LOWMEMORY"},
    {DEV_STS_NOFEEDERFOUND, "NOFEEDERFOUND"},
    {DEV_STS_NOIMAGEAVAILABLE, "NOIMAGEAVAILABLE"},
    {DEV_STS_NOPRINTHEADFOUND, "NOPRINTHEADFOUND"},
    {DEV_STS_NOTCOMPLETE, "NOTCOMPLETE"},
    {DEV_STS_NOTENOUGHCOLOR, "NOTENOUGHCOLOR"},
    {DEV_STS_NOTENOUGHPAGES, "NOTENOUGHPAGES"},
    {DEV_STS_NOWHITEPATCHFOUND, "NOWHITEPATCHFOUND"},
    {DEV_STS_PAPERJAM, "PAPERJAM"},
    {DEV_STS_PROCESSERROR, "PROCESSERROR"},
    {DEV_STS_NOMEDIA, "NOMEDIA"},
    {DEV_STS_ENDOFSHEET, "ENDOFSHEET"},
    {DEV_STS_ENDOFMESSAGES, "ENDOFMESSAGES"},
    {DEV_STS_BLANKIMAGE, "BLANKIMAGE"},
    {DEV_STS_USERACTION, "USERACTION"},
    {DEV_STS_USERINPUT, "USERINPUT"},
    {DEV_STS_NOTOWNER, "NOTOWNER"},
};
static_assert(OsNamesAll(kHistoryStatus, DEV_STS_LAST));

// Null gives an empty text. A record then has an empty time, and as the earliest time it lets
// every record through, since no text sorts before it.
std::string HistoryTime(const OsTimeRecord* time)
{
    char text[20] = "";
    if (time)
        COsTime::GetStringTime(time, text, sizeof text);
    return text;
}

}  // namespace

std::string CDevData::PackSortRules(CDatabase* database)
{
    CDbSorter* const sorter = database->GetDbSorter();
    const OsPtr<char> rules(sorter ? sorter->GetAll(DB_SORTER_DATATYPE_CURRENT, false) : nullptr);
    // No sorter, or no rules in force: the caller gets an empty text and the record has no sorter
    // element.
    if (!rules || !*rules.get())
        return "";
    // Only a text's first element is packed.
    const std::string document = std::string("<sorter>") + rules.get() + "</sorter>";
    uint8_t* bytes = nullptr;
    size_t size = 0;
    COsXml::Pack(&bytes, &size, document.c_str(), sorter->GetStringList());
    const OsPtr<uint8_t> packed(bytes);
    // Base64 makes 4 characters of each 3 bytes begun, and one more is for the closing zero: 10
    // bytes need 4 groups, so 16 + 1 = 17.
    std::string text((size + 2) / 3 * 4 + 1, '\0');
    int length = 0;
    if (!packed || COsMem::ConvertToBase64(text.data(), static_cast<int>(text.size()), &length, bytes,
                                           static_cast<int>(size), false) != OS_STS_SUCCESS) {
        OsLogError("The sorting rules can't be packed for the history...");
        return "";
    }
    // Through c_str() the text ends at its first zero; returning the string itself would carry the
    // spare zero at its end into the record.
    return text.c_str();
}

EOSSTS CDevData::CreateScanHistory(EDBID_FIRMWARE firmware, CDatabase* database, EDEVSTS outcome, const OsTimeRecord* start,
                                   int multifeeds, int images, int pages, const std::string& sortrules)
{
    // Switched off by configuration, which callers see as success.
    if (DbCfgNumber(DB_CFGTAG_FORCEHISTORYOFF) != 0)
        return OS_STS_SUCCESS;
    const bool flatbed = database->GetScanSource() == DB_SCANSOURCE_FLATBED;
    // An outcome without a row in the table is recorded as FAIL.
    const char* const status = OsValueOf(kHistoryStatus, outcome, "FAIL");
    char counts[512];
    COsString::SStrPrintf(counts, sizeof counts,
                          "<scan><time>%s</time><status>%s</status><devicetype>%s</devicetype><images>%d</images>"
                          "<pages>%d</pages><multifeeds>%d</multifeeds>",
                          HistoryTime(start).c_str(), status, flatbed ? "flatbed" : "adf", images, pages, multifeeds);
    // The rules are joined on here, not in the buffer above, because their length has no fixed
    // limit and would not fit its 512 bytes.
    const std::string line = counts + (sortrules.empty() ? "" : "<sorter>" + sortrules + "</sorter>") + "</scan>\n";

    // The line is complete before the lock is taken, so others wait only for the writing. If the
    // lock can't be had in time, the record is not written and the caller learns it from the
    // status.
    const DevDataLock lock(database, firmware);
    if (!lock)
        return OS_STS_LOCKED;
    return COsFile::WriteFile(DevDataPath(database, firmware, "scanhistory.xml").c_str(), line.c_str(), false, false, -1, 0,
                              true);
}

EOSSTS CDevData::UnpackScanHistory(const char* file, const char* out, const OsTimeRecord* since)
{
    // A null name is answered like a missing file.
    if (!file || !out || !COsFile::Exists(file))
        return OS_STS_FILE_NOTFOUND;
    constexpr std::string_view kStart = "<scan>";
    constexpr std::string_view kEnd = "</scan>";
    const std::string earliest = HistoryTime(since);
    char* read = nullptr;
    size_t length = 0;
    if (COsFile::ReadFile(file, &read, /*quiet=*/true, 0, &length) != OS_STS_SUCCESS) {
        OsLogError("the history can't be read...<%s>", file);
        return OS_STS_FAIL;
    }
    // The temporary owner frees the buffer at the end of this statement, when the string has its
    // copy.
    const std::string history(OsPtr<char>(read).get(), length);
    std::string text = "<scanhistory>\n";
    // A process that died may have left half a record; the next one then follows on the same line.
    for (size_t end = history.find(kEnd); end != std::string::npos; end = history.find(kEnd, end + kEnd.size())) {
        // Searching backwards from the end tag finds the nearest start. If a record broke off
        // after its time and a whole one follows, the cut starts at the second, and the half
        // record is dropped.
        const size_t start = history.rfind(kStart, end);
        if (start == std::string::npos)
            continue;
        const std::string scan = history.substr(start, end + kEnd.size() - start);
        // Times are compared as texts, which works only while GetStringTime writes them in a form
        // that sorts by time. A record of exactly the given time is kept.
        if (DevScanText(scan.c_str(), "time") >= earliest)
            text += "\t" + scan + "\n";
    }
    text += "</scanhistory>\n";
    // An earlier result is removed first, so after a failed write it can't be taken for the new
    // one.
    COsFile::Delete(out, OS_FILETYPE_FILE);
    return COsFile::WriteFile(out, text.c_str()) == OS_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAIL;
}
