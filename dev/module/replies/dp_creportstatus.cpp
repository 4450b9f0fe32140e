#define OS_UNIT "dp_creportstatus"

#include <cstring>

#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"
#include "os/core/os_table.h"

namespace {

constexpr OsRow<EDPSTS, const char*> kStatusWords[] = {
    {DP_STS_SUCCESS, "success"},
    {DP_STS_FAIL, "fail"},
    {DP_STS_BUSY, "busy"},
    {DP_STS_CALIBRATIONREQUIRED, "calibrationrequired"},
    {DP_STS_CLEANGUIDES, "cleanguides"},
    {DP_STS_COVEROPEN, "coveropen"},
    {DP_STS_CRITICALERROR, "criticalerror"},
    {DP_STS_DISCONNECTED, "disconnected"},
    {DP_STS_ECDOCUSTOMLEARNFAIL, "ecdocustomlearnfail"},
    {DP_STS_ENDOFMESSAGES, "endofmessages"},
    {DP_STS_ENDOFINPUT, "endofinput"},
    {DP_STS_ENDOFOUTPUT, "endofoutput"},
    {DP_STS_ENDOFSHEET, "endofsheet"},
    {DP_STS_INVALIDSTATE, "invalidstate"},
    {DP_STS_LAMPSWARMING, "lampswarming"},
    {DP_STS_MULTIFEED, "multifeed"},
    {DP_STS_NOFEEDERFOUND, "nofeederfound"},
    {DP_STS_NOIMAGEREADY, "noimageready"},
    {DP_STS_NOPRINTHEADFOUND, "noprintheadfound"},
    {DP_STS_NOTCOMPLETE, "notcomplete"},
    {DP_STS_NOTENOUGHCOLOR, "notenoughcolor"},
    {DP_STS_NOTENOUGHPAGES, "notenoughpages"},
    {DP_STS_NOWHITEPATCHFOUND, "nowhitepatchfound"},
    {DP_STS_PAPERJAM, "paperjam"},
    {DP_STS_USERACTION, "useraction"},
    {DP_STS_NOTOWNER, "notowner"},
};
static_assert(OsNamesAll(kStatusWords, DP_STS_LAST));

}  // namespace

int DpStatusCode(const char* word)
{
    int code = 0;
    while (code < DP_STS_LAST && strcmp(kStatusWords[code].value, word) != 0)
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
