#pragma once
// Reads the replies of the scanner's modules: hands each report to the object that knows it, and turns the reply's status
// word into a code. Used by one thread at a time; the host of the modules holds the lock.

#include "db/core/db_types.h"

class CDispatchReports;
class COsXml;
struct DeviceLog;

// Where a reply's reports go: into the capability database, into a log record, or nowhere.
struct DpContext {
    DpContext() = default;
    DpContext(std::nullptr_t) {}
    DpContext(CDatabase* target, bool settingsstay = false) : database(target), keepssettings(settingsstay) {}
    DpContext(DeviceLog* target) : log(target) {}

    CDatabase* database = nullptr;
    DeviceLog* log = nullptr;
    bool keepssettings = false;  // read beside the thread that changes them: only the model configuration learns

    // Set by CDispatch::Process
    EDBID_FIRMWARE firmware = {};  // the device that answers, whichever one the user has chosen
    bool interfaceopen = false;    // it answers to the opening
};

// The code of each status word of a reply.
enum EDPSTS : int32_t {
    DP_STS_SUCCESS = 0,
    DP_STS_FAIL = 1,
    DP_STS_BUSY = 2,
    DP_STS_CALIBRATIONREQUIRED = 3,
    DP_STS_CLEANGUIDES = 4,
    DP_STS_COVEROPEN = 5,
    DP_STS_CRITICALERROR = 6,
    DP_STS_DISCONNECTED = 7,
    DP_STS_ECDOCUSTOMLEARNFAIL = 8,
    DP_STS_ENDOFMESSAGES = 9,
    DP_STS_ENDOFINPUT = 10,
    DP_STS_ENDOFOUTPUT = 11,
    DP_STS_ENDOFSHEET = 12,
    DP_STS_INVALIDSTATE = 13,
    DP_STS_LAMPSWARMING = 14,
    DP_STS_MULTIFEED = 15,
    DP_STS_NOFEEDERFOUND = 16,
    DP_STS_NOIMAGEREADY = 17,
    DP_STS_NOPRINTHEADFOUND = 18,
    DP_STS_NOTCOMPLETE = 19,
    DP_STS_NOTENOUGHCOLOR = 20,
    DP_STS_NOTENOUGHPAGES = 21,
    DP_STS_NOWHITEPATCHFOUND = 22,
    DP_STS_PAPERJAM = 23,
    DP_STS_USERACTION = 24,
    DP_STS_NOTOWNER = 25,
    DP_STS_LAST = 26,
};
int DpStatusCode(const char* word);  // DP_STS_LAST for a word that nobody knows

class CDispatch {
public:
    CDispatch();
    ~CDispatch();
    CDispatch(const CDispatch&) = delete;
    CDispatch& operator=(const CDispatch&) = delete;

    // Bind the full reader, and the one that looks at the status only.
    EOSSTS SetupDispatchTemplate();
    EOSSTS SetupDispatchOutput();
    void FreeDispatchTemplate();
    void FreeDispatchOutput();

    // The reply's status code; a reply without a status gives 0, one that can't be read or is refused 1.
    int Process(const char* reply, const DpContext& context, bool interfaceopen, EDBID_FIRMWARE firmware);
    int ProcessOutput(const char* reply, const DpContext& context);
    int GetStatus();
    int GetOutputStatus();

private:
    COsXml* m_full = nullptr;
    COsXml* m_output = nullptr;
    CDispatchReports* m_reports = nullptr;
};
