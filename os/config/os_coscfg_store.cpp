#define OS_UNIT "os_coscfg"
// The store: settings as texts in cells, addressed by section and tag, by number or by name.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <vector>

#include <strings.h>

#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"

const OsCfgLookup s_oscfgsectionlookup[] = {
    {"dsIdentity", OS_CFGSECTION_DSIDENTITY},
    {"Brand", OS_CFGSECTION_BRAND},
    {"SupportedSizes", OS_CFGSECTION_SUPPORTEDSIZES},
    {"ZOR_ALL.DS", OS_CFGSECTION_ZOR_ALL_DS},
    {nullptr, 0},
};

const OsCfgLookup s_oscfgtaglookup[] = {
#define OS_CFG_TAG(number, symbol, name, value) {name, number},
#include "os/config/os_coscfg_tags.inc"
#undef OS_CFG_TAG
    {nullptr, 0},
};

namespace {

// The number of a name in a table that ends with a null name; 0 when it isn't there.
uint32_t StoreFind(const OsCfgLookup* table, const char* name)
{
    if (!table || !name)
        return 0;
    for (; table->szName; ++table)
        if (strcasecmp(table->szName, name) == 0)
            return static_cast<uint32_t>(table->i64Id);
    return 0;
}

// The number of entries with the closing one.
uint32_t StoreCount(const OsCfgLookup* table)
{
    uint32_t count = 1;
    for (; table->szName; ++table)
        ++count;
    return count;
}

bool StoreIsFramework(uint32_t section, uint32_t tag)
{
    return section > 0 && section < OS_CFGSECTION_LAST && tag > 0 && tag < OS_CFGTAG_LAST;
}

// Null when the caller has no tables or the numbers lie outside them.
OsCfgCell* StoreCallerCell(const OsCfgValues& values, uint32_t section, uint32_t tag)
{
    if (!values.m_poscfgcell || section < OS_CFG_LOCAL || tag < OS_CFG_LOCAL)
        return nullptr;
    section -= OS_CFG_LOCAL;
    tag -= OS_CFG_LOCAL;
    if (section >= values.m_u32Sections || tag >= values.m_u32Tags)
        return nullptr;
    return &values.m_poscfgcell[tag + size_t{values.m_u32Tags} * section];
}

void StoreFreeOwned(OsCfgCell& cell)
{
    if (!cell.blOwned)
        return;
    free(const_cast<char*>(cell.szValue));
    cell = {};
}

std::mutex s_mutexLocalLog;
OsCfgLocalLog s_alocallogflag[kLocalLogs];

std::vector<OsCfgLocalLog> StoreLocalLogs()
{
    std::lock_guard lock(s_mutexLocalLog);
    auto* const end = std::find_if(std::begin(s_alocallogflag), std::end(s_alocallogflag),
                                   [](const OsCfgLocalLog& model) { return !model.szName[0]; });
    return {std::begin(s_alocallogflag), end};
}

}  // namespace

COsCfgImpl::COsCfgImpl(const char* name, EOSCFGENTITY entity) : m_pvalues(new OsCfgValues{})
{
    m_pvalues->m_eoscfgentity = entity;
    m_pvalues->m_eosstsCreateLogDirectory = OsCfgValues::kCreateNotTried;
    if (name)
        COsString::SStrCpy(m_pvalues->m_szFudge, sizeof(m_pvalues->m_szFudge), name);
}

COsCfgImpl::~COsCfgImpl()
{
    StopManageLogDirectories(false);
    OsCfgValues& values = *m_pvalues;
    if (values.m_posfileTembra) {
        if (values.m_pfnTembraEntry)
            values.m_pfnTembraEntry("<task><interfaceclose></interfaceclose></task>");
        values.m_posfileTembra->SharedLibraryFree();
        OsDelete(values.m_posfileTembra);
    }
    OsFree(values.m_szTembraFunctions);
    OsCfgFreeEnvList();
    ReleaseLogLocks();
    FreeOwnedValues();
}

void COsCfgImpl::FreeOwnedValues()
{
    for (uint32_t cell = 0; m_pvalues->m_poscfgcell && cell < m_pvalues->m_u32Sections * m_pvalues->m_u32Tags; ++cell)
        StoreFreeOwned(m_pvalues->m_poscfgcell[cell]);
    for (auto& section : m_pvalues->m_aoscfgcell)
        for (OsCfgCell& cell : section)
            StoreFreeOwned(cell);
}

// The tables are taken only when all three are there and both name something.
void COsCfgImpl::BindCallerTables(const char* arguments)
{
    auto address = [arguments](const char* element) {
        return reinterpret_cast<void*>(COsString::StrToFastHexIntPtr(OsCfgElement(arguments, element).c_str()));
    };
    auto* const sections = static_cast<const OsCfgLookup*>(address("cfgsectionptr"));
    auto* const tags = static_cast<const OsCfgLookup*>(address("cfgtagptr"));
    auto* const cells = static_cast<OsCfgCell*>(address("cfgdataptr"));
    if (!sections || !tags || !cells || !sections->szName || !tags->szName)
        return;

    m_pvalues->m_poscfglookupSection = sections;
    m_pvalues->m_poscfglookupTag = tags;
    m_pvalues->m_poscfgcell = cells;
    m_pvalues->m_u32Sections = StoreCount(sections);
    m_pvalues->m_u32Tags = StoreCount(tags);
}

const char* COsCfgImpl::Get(uint32_t section, uint32_t tag) const
{
    const OsCfgCell* cell = nullptr;
    if (section >= OS_CFG_LOCAL && tag >= OS_CFG_LOCAL)
        cell = StoreCallerCell(*m_pvalues, section, tag);
    else if (StoreIsFramework(section, tag))
        cell = &m_pvalues->m_aoscfgcell[section][tag];
    return cell && cell->szValue ? cell->szValue : "";
}

EOSSTS COsCfgImpl::Set(uint32_t section, uint32_t tag, const char* value, bool owned)
{
    OsCfgCell* cell = nullptr;
    if (section >= OS_CFG_LOCAL && tag >= OS_CFG_LOCAL)
        cell = StoreCallerCell(*m_pvalues, section, tag);
    else if (StoreIsFramework(section, tag))
        cell = &m_pvalues->m_aoscfgcell[section][tag];
    if (!cell)
        return OS_STS_BADARG;

    StoreFreeOwned(*cell);
    *cell = {owned, value};
    return OS_STS_SUCCESS;
}

// A name pair is looked up in one family of tables as a whole: the caller's, else the framework's.
bool COsCfgImpl::FindNames(const char* section, const char* tag, uint32_t& sectionid, uint32_t& tagid) const
{
    sectionid = StoreFind(m_pvalues->m_poscfglookupSection, section);
    tagid = StoreFind(m_pvalues->m_poscfglookupTag, tag);
    if (sectionid && tagid)
        return true;
    sectionid = StoreFind(s_oscfgsectionlookup, section);
    tagid = StoreFind(s_oscfgtaglookup, tag);
    return sectionid && tagid;
}

const char* COsCfgImpl::Get(const char* section, const char* tag) const
{
    uint32_t sectionid, tagid;
    return FindNames(section, tag, sectionid, tagid) ? Get(sectionid, tagid) : "";
}

EOSSTS COsCfgImpl::Set(const char* section, const char* tag, const char* value, bool owned)
{
    uint32_t sectionid, tagid;
    return FindNames(section, tag, sectionid, tagid) ? Set(sectionid, tagid, value, owned) : OS_STS_FILE_NOTFOUND;
}

// A value from an ini file goes to every table that knows its section and key.
void COsCfgImpl::SetFromFile(const char* section, const char* tag, const char* value)
{
    const uint32_t own = StoreFind(s_oscfgsectionlookup, section);
    if (const uint32_t id = own ? StoreFind(s_oscfgtaglookup, tag) : 0)
        Set(own, id, value, false);
    const uint32_t callers = StoreFind(m_pvalues->m_poscfglookupSection, section);
    if (const uint32_t id = callers ? StoreFind(m_pvalues->m_poscfglookupTag, tag) : 0)
        Set(callers, id, value, false);
}

bool COsCfgImpl::IsSection(const char* section) const
{
    return StoreFind(s_oscfgsectionlookup, section) || StoreFind(m_pvalues->m_poscfglookupSection, section);
}

void OsCfgSetLocalLogTable(const OsCfgLocalLog (&entries)[kLocalLogs])
{
    std::lock_guard lock(s_mutexLocalLog);
    memcpy(s_alocallogflag, entries, sizeof(s_alocallogflag));
}

// By index: whether there is such an entry. By name: that model's flag. By neither: whether all models log locally.
bool COsCfg::GetLocalLogFlag(const char* name, int index, char* entry, size_t size, bool* local)
{
    const std::vector<OsCfgLocalLog> models = StoreLocalLogs();
    if (index >= 0) {
        if (static_cast<size_t>(index) >= models.size())
            return false;
        if (entry)
            COsString::SStrCpy(entry, size, models[index].szName);
        if (local)
            *local = models[index].blLocal;
        return true;
    }
    if (name && name[0])
        return std::any_of(models.begin(), models.end(),
                           [&](const OsCfgLocalLog& model) { return strcasecmp(model.szName, name) == 0 && model.blLocal; });
    return std::all_of(models.begin(), models.end(), [](const OsCfgLocalLog& model) { return model.blLocal; });
}

int COsCfg::NeedLocalAndRoaming()
{
    int need = 0;
    for (const OsCfgLocalLog& model : StoreLocalLogs())
        need |= model.blLocal ? 1 : 2;
    return need;
}
