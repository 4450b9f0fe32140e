#define OS_UNIT "dp_creportstatus"

#include <cstring>

#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

namespace {

// In the order of EDPSTS.
// clang-format off
constexpr const char* kStatusWords[] = {
    "success",           "fail",             "busy",           "calibrationrequired", "cleanguides",
    "coveropen",         "criticalerror",    "disconnected",   "ecdocustomlearnfail", "endofmessages",
    "endofinput",        "endofoutput",      "endofsheet",     "invalidstate",        "lampswarming",
    "multifeed",         "nofeederfound",    "noimageready",   "noprintheadfound",    "notcomplete",
    "notenoughcolor",    "notenoughpages",   "nowhitepatchfound", "paperjam",         "useraction",
    "notowner",
};
// clang-format on
static_assert(std::size(kStatusWords) == DP_STS_LAST);

}  // namespace

int DpStatusCode(const char* word)
{
    int code = 0;
    while (code < DP_STS_LAST && strcmp(kStatusWords[code], word) != 0)
        ++code;
    return code;
}

EOSSTS CReportStatus::EnterReportstatus(OsXmlCallback*)
{
    Clear();
    return OS_STS_SUCCESS;
}

EOSSTS CReportStatus::EnterReportstatusStatus(OsXmlCallback* element)
{
    m_code = DpStatusCode(element->szContent);
    if (m_code == DP_STS_LAST) {
        OsLogSerious("Unrecognized status %s", element->szContent);
        m_code = DP_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}
