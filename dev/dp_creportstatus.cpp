#define OS_UNIT "dp_creportstatus"

#include <cstring>

#include "dev/dp_reports.h"
#include "os/core/os_cosstring.h"
#include "os/core/os_habits.h"

namespace {

// In the order of EDPSTS.
constexpr const char* kStatusWords[] = {
    "success",           "fail",             "busy",           "calibrationrequired", "cleanguides",
    "coveropen",         "criticalerror",    "disconnected",   "ecdocustomlearnfail", "endofmessages",
    "endofinput",        "endofoutput",      "endofsheet",     "invalidstate",        "lampswarming",
    "multifeed",         "nofeederfound",    "noimageready",   "noprintheadfound",    "notcomplete",
    "notenoughcolor",    "notenoughpages",   "nowhitepatchfound", "paperjam",         "useraction",
    "notowner",
};
static_assert(std::size(kStatusWords) == DP_STS_LAST);

}  // namespace

EOSSTS CReportStatus::EnterReportstatus(OsXmlCallback*)
{
    Clear();
    return OS_STS_SUCCESS;
}

EOSSTS CReportStatus::EnterReportstatusStatus(OsXmlCallback* element)
{
    m_status[0] = 0;
    COsString::SStrCpy(m_status, sizeof m_status, element->szContent);
    for (int code = 0; code < DP_STS_LAST; ++code) {
        if (strcmp(kStatusWords[code], m_status) == 0) {
            m_code = code;
            return OS_STS_SUCCESS;
        }
    }
    OsLogSerious("Unrecognized status %s", element->szContent);
    m_code = DP_STS_FAIL;
    return OS_STS_SUCCESS;
}

EOSSTS CReportStatus::EnterReportstatusStatusinfo(OsXmlCallback* element)
{
    COsString::SStrCpy(m_statusinfo, sizeof m_statusinfo, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CReportStatus::EnterReportstatusOrigin(OsXmlCallback* element)
{
    COsString::SStrCpy(m_origin, sizeof m_origin, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CReportStatus::EnterReportstatusText(OsXmlCallback* element)
{
    COsString::SStrCpy(m_text, sizeof m_text, element->szContent);
    return OS_STS_SUCCESS;
}
