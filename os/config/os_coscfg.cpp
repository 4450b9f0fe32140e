// Forwards calls on the configuration object to COsCfgImpl, which the constructor creates. The
// constructor publishes the object as g_poscfg, fills the values with the caller's data and a few
// defaults, and then loads. If the implementation could not be allocated the object still exists,
// and its methods log that and return null, a failure or nothing, so callers have to look at the
// result.
#define OS_UNIT "os_coscfg"
// The public class: every operation on the configuration object goes to its implementation.

#include "os/config/os_coscfg.h"

#include <cerrno>
#include <cstring>

#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

// The argument is what the method returns; left empty, it gives the plain return that a void
// method needs. The loop that runs once makes the macro a single statement.
#define OS_CFG_NEEDS_IMPL(...)            \
    do {                                  \
        if (!m_poscfgimpl) {              \
            OsLogSerious("null impl..."); \
            return __VA_ARGS__;           \
        }                                 \
    } while (0)

// Reaches the values behind the private pointer as a friend of the class. The result is null
// before the configuration exists and when its allocation failed.
OsCfgValues* OsCfgCurrentValues()
{
    return g_poscfg && g_poscfg->m_poscfgimpl ? g_poscfg->m_poscfgimpl->m_pvalues.get() : nullptr;
}

COsCfg::COsCfg(const char* uniquename, EOSCFGENTITY entity, const char* arguments, const OsCfgVersion& version,
               bool forcesetaccess, const char* drvletapp)
{
    // Has to stay ahead of the allocation and of Load, since code that runs during either may
    // already ask for g_poscfg.
    g_poscfg = this;  // what the loading calls reads through it
    m_poscfgimpl = OsNew<COsCfgImpl>(uniquename, entity);
    if (!m_poscfgimpl) {
        OsLogSerious("allocation failed...");
        return;
    }

    OsCfgValues& values = *m_poscfgimpl->m_pvalues;
    values.m_blForceSetAccess = forcesetaccess;
    values.m_oscfgversion = version;
    if (drvletapp)
        COsString::SStrCpy(values.m_szApplication, sizeof(values.m_szApplication), drvletapp);
    // The caller's tables are bound before Load; null and empty arguments both mean that there are
    // none.
    if (arguments && arguments[0])
        m_poscfgimpl->BindCallerTables(arguments);
    // These defaults are in place before Load runs; set after it, they would overwrite whatever it
    // put there.
    strcpy(values.m_szLogDebug, "0");
    strcpy(values.m_szDebugDisplayLength, "512");
    strcpy(values.m_szForceUsbMonitorTimeout, "10");
    strcpy(values.m_szUiTimeout, "0");

    g_poscfg->Load();
    // Keeps an error number left over from loading from being taken for a failure of the caller's
    // next step.
    errno = 0;
}

COsCfg::~COsCfg()
{
    OsDelete(m_poscfgimpl);
    // This buffer is not part of the implementation, so deleting that does not clear it.
    s_szInterfaceOpenUsername[0] = '\0';
}

// Null comes back only without an implementation; OsCfgSetting turns it into the empty text for
// its callers.
const char* COsCfg::Get(uint32_t section, uint32_t tag) const
{
    OS_CFG_NEEDS_IMPL(nullptr);
    return m_poscfgimpl->Get(section, tag);
}

const char* COsCfg::Get(const char* section, const char* tag) const
{
    OS_CFG_NEEDS_IMPL(nullptr);
    return m_poscfgimpl->Get(section, tag);
}

// Without an implementation it returns before looking at the value, so an owned text has not
// changed hands.
EOSSTS COsCfg::Set(uint32_t section, uint32_t tag, const char* value, bool owned)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->Set(section, tag, value, owned);
}

EOSSTS COsCfg::Set(const char* section, const char* tag, const char* value, bool owned)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->Set(section, tag, value, owned);
}

void COsCfg::Load()
{
    OS_CFG_NEEDS_IMPL();
    m_poscfgimpl->Load();
}

// Writes straight into the values and loads nothing again; SStrCpy gets the size of the target
// field.
void COsCfg::SetModelName(const char* name)
{
    OS_CFG_NEEDS_IMPL();
    COsString::SStrCpy(m_poscfgimpl->m_pvalues->m_szModelDirectory, sizeof(m_poscfgimpl->m_pvalues->m_szModelDirectory),
                       name);
}

EOSSTS COsCfg::Dump(const char* folder)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->Dump(folder);
}

// Checks the pointer itself instead of using the macro, so a missing implementation gives null
// without a log entry.
const char* COsCfg::TembraGetReportFunctions()
{
    return m_poscfgimpl ? m_poscfgimpl->TembraGetReportFunctions() : nullptr;
}

// When the implementation is missing, value is left untouched, so the caller must check the status
// before reading it; ConstIniGet and GetRegistry behave the same way.
EOSSTS COsCfg::ProfileGet(const char* file, const char* section, const char* key, char* value, size_t size, bool lock,
                          bool shunt)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->ProfileGet(file, section, key, value, size, lock, shunt);
}

EOSSTS COsCfg::ProfileSet(const char* file, const char* section, const char* key, const char* value, bool shunt)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->ProfileSet(file, section, key, value, shunt);
}

EOSSTS COsCfg::ProfileDelete(const char* file, const char* section, const char* key)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->ProfileDelete(file, section, key);
}

EOSSTS COsCfg::ProfileFlush(const char* file, bool lock, bool debug)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->ProfileFlush(file, lock, debug);
}

EOSSTS COsCfg::ProfileConvertFilename(char* out, size_t size, const char* path, bool debug)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->ProfileConvertFilename(out, size, path, debug);
}

EOSSTS COsCfg::ConstIniGet(const char* section, const char* key, char* value, size_t size)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->ConstIniGet(section, key, value, size);
}

EOSSTS COsCfg::ConstIniSet(const char* section, const char* key, const char* value)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->ConstIniSet(section, key, value);
}

EOSSTS COsCfg::ConstIniFlush(bool all)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->ConstIniFlush(all);
}

EOSSTS COsCfg::GetRegistry(EOSCFGREGISTRY kind, const char* name, char* value, size_t size, uint8_t unused)
{
    OS_CFG_NEEDS_IMPL(OS_STS_FAIL);
    return m_poscfgimpl->GetRegistry(kind, name, value, size, unused);
}

// The implementation takes a second argument that this class does not offer; it is null for calls
// made here.
void COsCfg::ManageLogDirectories(const char* folder)
{
    OS_CFG_NEEDS_IMPL();
    m_poscfgimpl->ManageLogDirectories(folder, nullptr);
}

void COsCfg::StopManageLogDirectories(bool wait)
{
    OS_CFG_NEEDS_IMPL();
    m_poscfgimpl->StopManageLogDirectories(wait);
}

#undef OS_CFG_NEEDS_IMPL
