#define OS_UNIT "dev_cdevimpl_scan"
// Blank pages, and sheets that the scanner holds until it is told where they go.

#include <strings.h>
#include <cstring>

#include "db/core/db_lookup2.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/scan/dev_cdevimpl_scan.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

bool DevScanSendText(CDevDevice& module, const char* text, const char* command)
{
    OsLogDebug("ScanThread: message to device manager <\n%s>...", text);
    COsXmlTask task(nullptr, static_cast<uint32_t>(kDevTaskBytes + strlen(text)));
    task.StartTask(0, 0, nullptr, nullptr);
    if (command)
        task.StartCommand(command, 1);
    task.AddPassThrough(text);
    if (command)
        task.FinalizeCommand(command);
    task.FinalizeTask();
    const char* const reply = module.ScannerEntry(kDevAdf, &task);
    return reply && strstr(reply, "<status>success</status>");
}

bool CDevImpl::DiscardBlankImage(const char* report)
{
    if (m_pod->scan.preview)
        return false;
    const bool rear = DevScanText(report, "cameratype") == "rear";
    const bool bitonal = DevScanText(report, "imageformat") == "bw";
    const EDBBIN bin =
        bitonal ? (rear ? DB_BIN_BITONAL_REAR : DB_BIN_BITONAL_FRONT) : (rear ? DB_BIN_COLOR_REAR : DB_BIN_COLOR_FRONT);
    const DevBlankPage& limits = m_pod->scan.blankpage[bin];

    // The scanner may say what it has looked at; else the setting counts.
    EDBID_BLANKPAGEMODE mode = limits.mode;
    if (strstr(report, "<blankimagemode>")) {
        const std::string told = DevScanText(report, "blankimagemode");
        if (strcasecmp(told.c_str(), "content") == 0)
            mode = DB_ID_BLANKPAGEMODE_ENUM_CONTENT;
        else if (strcasecmp(told.c_str(), "none") != 0 || mode != DB_ID_BLANKPAGEMODE_ENUM_COMPSIZE)
            return false;
    }
    const bool bysize = mode == DB_ID_BLANKPAGEMODE_ENUM_COMPSIZE;
    if (!bysize && mode != DB_ID_BLANKPAGEMODE_ENUM_CONTENT)
        return false;
    const std::string measured = DevScanText(report, bysize ? "imagesize" : "blankimagecontent");
    const int value = atoi(measured.c_str());
    const int limit = bysize ? limits.size : limits.content;
    if (measured.empty() || value < 0 || value > limit)
        return false;
    OsLogDebug("imgqueue: discarding image based on %s...%u <= %u", bysize ? "size" : "content",
               static_cast<unsigned>(value), static_cast<unsigned>(limit));
    return true;
}

EDEVSTS CDevImpl::EjectParkedSheet()
{
    CDatabase* const database = m_pod->database;
    if (m_pod->scan.tray == 0)
        return DEV_STS_SUCCESS;
    const DbLookup2* const lookup = database->LookupEdbid(DB_ID_PAPERDESTINATION);
    if (!lookup) {
        OsLogSerious("pdblookup2 is NULL (%d)", DB_ID_PAPERDESTINATION);
        return DEV_STS_FAIL;
    }
    const DbLookup2Enum* const tray = database->LookupDbEnum(lookup, m_pod->scan.tray);
    if (!tray) {
        OsLogSerious("pdblookupenumPaperDestination is NULL");
        return DEV_STS_FAIL;
    }

    const std::string text =
        std::string("<appinput>\n\t<sortapppaperdestination>") + tray->lexicon + "</sortapppaperdestination>\n</appinput>\n";
    if (DevScanSendText(*m_pod->devdevice, text.c_str(), "passthroughdevicemanager"))
        return DEV_STS_SUCCESS;
    OsLogError("<appinput> command failed...");
    return DEV_STS_FAIL;
}
