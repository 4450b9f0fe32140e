#define OS_UNIT "db_cdbconfig"

#include "db/core/model/db_cdbconfig.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "db/core/model/db_cdbconfigimpl.h"
#include "os/core/os_habits.h"

// Keys

CDbConfigImpl::Key::Key(std::string_view id, EDBCONFIGTARGET target)
{
    constexpr std::string_view kSuffixes[] = {"", "", "_adf", "_flatbed", ""};
    *this += id;
    *this += kSuffixes[target >= DB_CONFIGTARGET_UNDEFINED && target <= DB_CONFIGTARGET_LAST ? target : 0];
}

CDbConfigImpl::Key& CDbConfigImpl::Key::operator+=(std::string_view part)
{
    const size_t length = std::min(part.size(), sizeof m_text - 1 - m_length);
    memcpy(m_text + m_length, part.data(), length);
    m_length += length;
    m_text[m_length] = '\0';
    return *this;
}

CDbConfigImpl::Key CDbConfigImpl::RangeKey(const char* id, EDBCONFIGTARGET target, const char* ending) const
{
    Key key(m_prefix.empty() ? std::string_view(id) : std::string_view(WithPrefix(id)), target);
    key += ending;
    return key;
}

std::string CDbConfigImpl::WithPrefix(const char* id) const
{
    return m_prefix.empty() ? id : m_prefix + "_" + id;
}

// The store

CDbConfigImpl::Entry& CDbConfigImpl::Add(std::string_view key)
{
    const std::lock_guard lock(m_lock);
    const auto found = m_entries.find(key);
    return found != m_entries.end() ? found->second : m_entries.emplace(key, Entry{}).first->second;
}

CDbConfigImpl::Entry* CDbConfigImpl::Find(std::string_view key)
{
    const std::lock_guard lock(m_lock);
    const auto found = m_entries.find(key);
    return found == m_entries.end() ? nullptr : &found->second;
}

void CDbConfigImpl::Delete(std::string_view key)
{
    const std::lock_guard lock(m_lock);
    const auto found = m_entries.find(key);
    if (found != m_entries.end())
        m_entries.erase(found);
}

const char* CDbConfigImpl::ValueFrom(std::string_view key, bool behind, std::string_view prefix) const
{
    const std::lock_guard lock(m_lock);
    const auto found = behind ? m_entries.upper_bound(key) : m_entries.lower_bound(key);
    return found != m_entries.end() && found->first.starts_with(prefix) ? found->first.c_str() + prefix.size() : nullptr;
}

void CDbConfigImpl::SetString(std::string_view key, const char* text)
{
    const std::lock_guard lock(m_lock);
    Entry& entry = Add(key);
    entry.text = text ? text : "";
    entry.hastext = text != nullptr;
    entry.number = text && text[0] >= '0' && text[0] <= '9' ? strtoll(text, nullptr, 10) : 0;
}

bool CDbConfigImpl::IsEmpty() const
{
    const std::lock_guard lock(m_lock);
    return m_entries.empty();
}

void CDbConfigImpl::SetNumber(std::string_view key, int64_t number)
{
    const std::lock_guard lock(m_lock);
    Add(key).number = number;
}

void CDbConfigImpl::Dump() const
{
    if (!OsLogIsDebug())
        return;
    OsLogDebug("cfg>>> Dumping CDbConfig...");
    int index = 0;
    for (const auto& [key, entry] : m_entries)
        OsLogDebug("cfg>>> %03d %-64s %12d %s", index++, key.c_str(), static_cast<int>(entry.number),
                   entry.hastext ? entry.text.c_str() : "(null)");
}

// The public face

namespace {

using Key = CDbConfigImpl::Key;

bool IsGiven(const char* text, const char* what = "a_szId")
{
    if (text && text[0])
        return true;
    OsLogSerious("cfg>>> %s is null or empty...", what);
    return false;
}

bool IsFilled(const CDbConfigImpl* config, const char* id, const char* value = nullptr)
{
    if (!config->IsEmpty())
        return IsGiven(id);
    if (value)
        OsLogSerious("cfg>>> attempting to get information from an empty list...%s %s", id ? id : "", value);
    else
        OsLogSerious("cfg>>> attempting to get information from an empty list...%s", id ? id : "");
    return false;
}

// One query of an entry with its traces.
const CDbConfigImpl::Entry* Query(CDbConfigImpl* config, const Key& key, const char* verb)
{
    const CDbConfigImpl::Entry* const entry = config->Find(key);
    if (!entry)
        OsLogSerious("cfg>>> %s %s", verb, key.c_str());
    else
        OsLogDebug("cfg>>> %s %-64s %12d %s", verb, key.c_str(), static_cast<int>(entry->number),
                   entry->hastext ? entry->text.c_str() : "(null)");
    return entry;
}

Key EnumKey(const char* id, EDBCONFIGTARGET target, const char* value)
{
    Key key(id, target);
    key += "_enum_";
    key += value;
    return key;
}

}  // namespace

#define CFG_FORWARD(...)                               \
    if (!m_pdbconfig) {                                \
        OsLogSerious("cfg>>> m_pdbconfig is null..."); \
        return __VA_ARGS__;                            \
    }

CDbConfig::CDbConfig(CDatabase* database) : m_pdbconfig(OsNew<CDbConfigImpl>(database)) {}

CDbConfig::~CDbConfig()
{
    OsDelete(m_pdbconfig);
}

void CDbConfig::Add(const char* id, EDBCONFIGTARGET target)
{
    CFG_FORWARD();
    if (!IsGiven(id))
        return;
    const Key key(id, target);
    OsLogDebug("cfg>>> add    %s", key.c_str());
    m_pdbconfig->Add(key);
}

void CDbConfig::Delete(const char* id, EDBCONFIGTARGET target)
{
    CFG_FORWARD();
    if (!IsFilled(m_pdbconfig, id))
        return;
    const Key key(id, target);
    OsLogDebug("cfg>>> del    %s", key.c_str());
    m_pdbconfig->Delete(key);
}

bool CDbConfig::Exists(const char* id, EDBCONFIGTARGET target)
{
    CFG_FORWARD(false);
    if (!IsFilled(m_pdbconfig, id))
        return false;
    const Key key(id, target);
    const bool exists = m_pdbconfig->Find(key) != nullptr;
    OsLogDebug("cfg>>> tst    %-64s %s", key.c_str(), exists ? "(found)" : "(not found)");
    return exists;
}

void CDbConfig::SetString(const char* id, const char* text, EDBCONFIGTARGET target)
{
    CFG_FORWARD();
    if (IsGiven(id))
        m_pdbconfig->SetString(Key(id, target), text);
}

const char* CDbConfig::GetString(const char* id, EDBCONFIGTARGET target)
{
    CFG_FORWARD(nullptr);
    if (!IsFilled(m_pdbconfig, id))
        return nullptr;
    const CDbConfigImpl::Entry* const entry = Query(m_pdbconfig, Key(id, target), "getstr");
    return entry && entry->hastext ? entry->text.c_str() : nullptr;
}

void CDbConfig::SetNumber(const char* id, int number, EDBCONFIGTARGET target)
{
    CFG_FORWARD();
    if (IsGiven(id))
        m_pdbconfig->SetNumber(Key(id, target), number);
}

int CDbConfig::GetNumber(const char* id, EDBCONFIGTARGET target)
{
    CFG_FORWARD(-1);
    if (!IsFilled(m_pdbconfig, id))
        return -1;
    const CDbConfigImpl::Entry* const entry = Query(m_pdbconfig, Key(id, target), "getnum");
    return entry ? static_cast<int>(entry->number) : -1;
}

void CDbConfig::RangeSetMin(const char* id, int number, EDBCONFIGTARGET target)
{
    CFG_FORWARD();
    if (IsGiven(id))
        m_pdbconfig->SetNumber(m_pdbconfig->RangeKey(id, target, "_rangemin"), number);
}

void CDbConfig::RangeSetMax(const char* id, int number, EDBCONFIGTARGET target)
{
    CFG_FORWARD();
    if (IsGiven(id))
        m_pdbconfig->SetNumber(m_pdbconfig->RangeKey(id, target, "_rangemax"), number);
}

int CDbConfig::RangeGetMin(const char* id, EDBCONFIGTARGET target)
{
    CFG_FORWARD(-1);
    if (!IsFilled(m_pdbconfig, id))
        return 0;
    const CDbConfigImpl::Entry* const entry = Query(m_pdbconfig, m_pdbconfig->RangeKey(id, target, "_rangemin"), "getmin");
    return entry ? static_cast<int>(entry->number) : 0;
}

int CDbConfig::RangeGetMax(const char* id, EDBCONFIGTARGET target)
{
    CFG_FORWARD(0);
    if (!IsFilled(m_pdbconfig, id))
        return 0;
    const CDbConfigImpl::Entry* const entry = Query(m_pdbconfig, m_pdbconfig->RangeKey(id, target, "_rangemax"), "getmax");
    return entry ? static_cast<int>(entry->number) : 0;
}

void CDbConfig::EnumAdd(const char* id, const char* value, EDBCONFIGTARGET target)
{
    CFG_FORWARD();
    if (!IsGiven(id) || !IsGiven(value, "a_szEnum"))
        return;
    const Key key = EnumKey(id, target, value);
    OsLogDebug("cfg>>> add    %s", key.c_str());
    m_pdbconfig->Add(key);
}

void CDbConfig::EnumDelete(const char* id, const char* value, EDBCONFIGTARGET target)
{
    CFG_FORWARD();
    if (!IsFilled(m_pdbconfig, id, value) || !IsGiven(value, "a_szEnum"))
        return;
    const Key key = EnumKey(id, target, value);
    OsLogDebug("cfg>>> del    %s", key.c_str());
    m_pdbconfig->Delete(key);
}

bool CDbConfig::EnumExists(const char* id, const char* value, EDBCONFIGTARGET target)
{
    CFG_FORWARD(false);
    if (!IsFilled(m_pdbconfig, id, value) || !IsGiven(value, "a_szEnum"))
        return false;
    const Key key = EnumKey(id, target, value);
    const bool exists = m_pdbconfig->Find(key) != nullptr;
    OsLogDebug("cfg>>> tst    %-64s %s", key.c_str(), exists ? "(found)" : "(not found)");
    return exists;
}

const char* CDbConfig::EnumGetFirst(const char* id, EDBCONFIGTARGET target)
{
    CFG_FORWARD(nullptr);
    if (!IsFilled(m_pdbconfig, id))
        return nullptr;
    const Key prefix = EnumKey(id, target, "");
    const char* const value = m_pdbconfig->ValueFrom(prefix, false, prefix);
    if (value)
        OsLogDebug("cfg>>> get1st %s%s", prefix.c_str(), value);
    else
        OsLogDebug("cfg>>> get1st %-64s (not found)", prefix.c_str());
    return value;
}

const char* CDbConfig::EnumGetNext(const char* id, const char* previous, EDBCONFIGTARGET target)
{
    CFG_FORWARD(nullptr);
    if (!IsFilled(m_pdbconfig, id, previous) || !IsGiven(previous, "a_szPrevEnum"))
        return nullptr;
    const Key key = EnumKey(id, target, previous);
    OsLogDebug("cfg>>> getnxt %s(%s)", id, previous);
    const char* const value = m_pdbconfig->Find(key) ? m_pdbconfig->ValueFrom(key, true, EnumKey(id, target, "")) : nullptr;
    if (value)
        OsLogDebug("cfg>>> getnxt %s", value);
    else
        OsLogDebug("cfg>>> getnxt %-64s (not found)", key.c_str());
    return value;
}

const char* CDbConfig::UseLanguage(bool scannermodule, EDBID_FIRMWARE firmware)
{
    CFG_FORWARD("en_usa");
    return m_pdbconfig->UseLanguage(scannermodule, firmware);
}

bool CDbConfig::LoadReportInquiry(const char* text, size_t length, bool interfaceopen, bool imageprocessing,
                                  EDBID_FIRMWARE firmware)
{
    CFG_FORWARD(false);
    return m_pdbconfig->LoadReportInquiry(text, length, interfaceopen, imageprocessing, firmware);
}

bool CDbConfig::ProcessReportInquiry(const char* model, CDev* dev)
{
    CFG_FORWARD(false);
    return m_pdbconfig->ProcessReportInquiry(model, dev);
}

bool CDbConfig::ProcessReportInquiryXml(const char* prefix, const char* xml, EDBID_FIRMWARE firmware)
{
    CFG_FORWARD(false);
    OsLogDebug("cfg>>> process report inquiry Xml begin...");
    if (!xml) {
        OsLogSerious("cfg>>> process report inquiry Xml - no XML string provided...");
        return false;
    }
    const char* const begin = strstr(xml, "<reportinquiry>");
    if (!begin) {
        OsLogSerious("cfg>>> No <reportinquiry> sub-string found...");
        return false;
    }
    constexpr char kEnd[] = "</reportinquiry>";
    const char* const end = strstr(begin, kEnd);
    if (!end) {
        OsLogSerious("cfg>>> No </reportinquiry> sub-string found...");
        return false;
    }
    const std::string inquiry(begin, end + strlen(kEnd));
    if (!m_pdbconfig->ProcessReportInquiryXml(prefix, inquiry.c_str(), firmware)) {
        OsLogError("process report inquiry Xml failed...");
        return false;
    }
    OsLogDebug("cfg>>> process report inquiry Xml done");
    return true;
}

const char* CDbConfig::GetModelDb()
{
    CFG_FORWARD(nullptr);
    return m_pdbconfig->GetModelDb();
}

void CDbConfig::Dump()
{
    CFG_FORWARD();
    m_pdbconfig->Dump();
}

#undef CFG_FORWARD
