#define OS_UNIT "db_cdbprofilelist"

#include "db/profiles/db_profiles.h"

#include <cstdlib>
#include <cstring>

#include "db/core/db_cdbenum.h"

namespace {

constexpr size_t kProfileSmallest = 15;  // no document is as short as that
constexpr unsigned char kProfileByteOrderMark = 0xEF;

}  // namespace

int DbDriverSetting(uint32_t tag)
{
    constexpr uint32_t kDriverIdentity = 1001;
    const char* const value = g_poscfg ? g_poscfg->Get(kDriverIdentity, tag) : nullptr;
    return value ? static_cast<int>(strtol(value, nullptr, 0)) : 0;
}

std::string DbProfilePath(EOSPATH kind, const char* name)
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, kind);
    if (name)
        COsFile::PathAppend(path, sizeof path, name);
    return path;
}

const char* DbFileName(const char* path)
{
    const char* const slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

bool DbFiles::Next()
{
    do {
        const EOSSTS found = m_started ? COsFile::FindNext(&m_info) : COsFile::FindFirst(m_pattern.c_str(), &m_info);
        m_started = true;
        if (found != OS_STS_SUCCESS)
            return false;
    } while (strcmp(m_info.szName, ".") == 0 || strcmp(m_info.szName, "..") == 0);
    return true;
}

EOSSTS DbProfileText::Read(const char* path)
{
    char* read = nullptr;
    const EOSSTS status = COsFile::ReadFile(path, &read, true, 0, &size);
    text = OsPtr<char>(read);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Failed to open profile...<%s>", path);
        return OS_STS_FAIL;
    }
    if (size <= kProfileSmallest) {
        OsLogSerious("OsMemGetSettings failed...%d", static_cast<int>(size));
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

bool DbProfileText::IsDocument() const
{
    return memchr(text.get(), '<', std::min<size_t>(size, 4)) != nullptr;
}

EOSSTS DbProfileText::Parse(COsXml& xml) const
{
    const size_t mark = static_cast<unsigned char>(text[0]) == kProfileByteOrderMark ? 3 : 0;
    return xml.DocumentLoad(text.get() + mark, static_cast<int>(size - mark));
}

std::string DbXmlName(COsXml& xml)
{
    char name[256] = "";
    xml.NodeGetName(name, sizeof name);
    return name;
}

int DbProfileWindows()
{
    CDbDatum* const window = CDbDatum::ms_pdatumcommon->slot[0][DB_ID_WINDOW][DB_BIN_MACHINE];
    return window ? std::min(static_cast<CDbEnum*>(window)->GetDefaultItemCount(), kDbWindows) : 0;
}
