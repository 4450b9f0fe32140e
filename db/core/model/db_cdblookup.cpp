#define OS_UNIT "db_cdblookup"
#include "db/core/model/db_cdblookup.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "db/core/db_dump.h"
#include "db/core/db_text.h"
#include "db/core/settings/db_cdbdatum.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr int kLookupMostRecords = 512;
constexpr size_t kLookupSpareBytes = 65536;
constexpr int kLookupAtomIncrement = 0x4000;

// One record starts with <a>, one of its values with the <l> in <Z>; the other fields may follow in any order.
constexpr char kLookupTemplate[] =
    "<lookup enter='this.EnterLookup'>"
    "<a enter='this.EnterSetSzDbId'/>"
    "<b enter='this.EnterSetDbId'/>"
    "<c enter='this.EnterSetLexicon'/>"
    "<k enter='this.EnterSetTwainGroup'/>"
    "<l enter='this.EnterSetTwainLexicon'/>"
    "<Z>"
    "<l enter='this.EnterSetSzDbIdEnum'/>"
    "<m enter='this.EnterSetDbIdEnum'/>"
    "<n enter='this.EnterSetLexiconEnum'/>"
    "</Z>"
    "</lookup>";

// Pages of their own, so that they can be write-protected.
void* LookupAllocPages(size_t size)
{
    return OS_HERE.Alloc(size, OS_LOG_MEMORYVIRTUAL);
}

template <class T>
void LookupFreePages(T*& block)
{
    OS_HERE.Free(block, OS_LOG_MEMORYVIRTUAL);
    block = nullptr;
}

void LookupProtect(void* block, EOSMEMACCESS access)
{
    if (g_posmem && block)
        g_posmem->SetAccess(block, access);
}

}  // namespace

DbLookupUnlock::DbLookupUnlock() : m_records(nullptr)
{
    if (!CDbDatum::ms_pdatumcommon)
        return;
    // The setting of id 0 points to the first record, which is the address of their memory.
    const CDbDatum* const first = CDbDatum::DbDatumFindQuick(0, DB_ID_UNDEFINED, DB_BIN_SEARCH);
    m_records = first ? first->GetLookup() : nullptr;
    LookupProtect(m_records, OS_MEMACCESS_READWRITE);
}

DbLookupUnlock::~DbLookupUnlock()
{
    LookupProtect(m_records, OS_MEMACCESS_READONLY);
}

class CDbLookupImpl {
public:
    CDbLookupImpl()
    {
        for (auto* const index : {&m_byid, &m_bylexicon, &m_bydriverlexicon})
            index->reserve(kLookupMostRecords);
    }
    ~CDbLookupImpl() { Release(); }

    EOSSTS Open2(EDBAPI api, const char* file, const void* text, size_t length, bool bind);
    void Dump(const char* name);

    std::vector<DbLookup2*> m_byid;
    std::vector<DbLookup2*> m_bylexicon;
    std::vector<DbLookup2*> m_bydriverlexicon;

private:
    OS_XML_HANDLER(CDbLookupImpl, EnterLookup);
    OS_XML_HANDLER(CDbLookupImpl, EnterSetSzDbId);
    OS_XML_HANDLER(CDbLookupImpl, EnterSetDbId);
    OS_XML_HANDLER(CDbLookupImpl, EnterSetLexicon);
    OS_XML_HANDLER(CDbLookupImpl, EnterSetTwainGroup);
    OS_XML_HANDLER(CDbLookupImpl, EnterSetTwainLexicon);
    OS_XML_HANDLER(CDbLookupImpl, EnterSetSzDbIdEnum);
    OS_XML_HANDLER(CDbLookupImpl, EnterSetDbIdEnum);
    OS_XML_HANDLER(CDbLookupImpl, EnterSetLexiconEnum);

    EOSSTS ReadText(const char* file, const void* text, size_t length);
    EOSSTS Parse();
    const char* KeepContent(const OsXmlCallback* callback);
    DbLookup2* Record();
    DbLookup2Enum* Value();
    void Bind();
    void Unbind();
    void BuildIndexes();
    void Release();

    char* m_text = nullptr;    // the form; every text of every record points into it
    char* m_parsed = nullptr;  // its first character behind byte-order mark and blanks: offsets count from here
    size_t m_length = 0;
    DbLookup2* m_records = nullptr;
    DbLookup2Enum* m_enums = nullptr;
    int m_room = 0;  // records and values that the form's root announced
    int m_enumroom = 0;
    int m_count = 0;
    int m_enumcount = 0;
    bool m_bound = false;
};

EOSSTS CDbLookupImpl::Open2(EDBAPI api, const char* file, const void* text, size_t length, bool bind)
{
    Release();
    if (api != DB_API_DRIVER) {
        OsLogError("Unrecognized API...%d", api);
        return static_cast<EOSSTS>(DB_STS_BADARG);
    }
    if (const EOSSTS status = ReadText(file, text, length))
        return status;
    if (Parse() != OS_STS_SUCCESS) {
        Release();
        return OS_STS_FAIL;
    }

    if (bind)
        Bind();
    BuildIndexes();
    LookupProtect(m_text, OS_MEMACCESS_READONLY);
    LookupProtect(m_records, OS_MEMACCESS_READONLY);
    if (g_poslog && g_poslog->GetIsDump())
        Dump(nullptr);
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::ReadText(const char* file, const void* text, size_t length)
{
    COsResource resource;
    if (!text) {
        if (resource.Open(file, "LOOKUP") != OS_STS_SUCCESS) {
            OsLogError("Error finding API...%s", "LOOKUP");
            return static_cast<EOSSTS>(DB_STS_BADARG);
        }
        text = resource.GetPointer();
        length = resource.GetSize();
    }
    m_text = static_cast<char*>(LookupAllocPages(length + kLookupSpareBytes));
    if (!m_text) {
        OsLogSerious("OsMemAlloc failed...");
        return static_cast<EOSSTS>(DB_STS_BADARG);
    }
    std::memcpy(m_text, text, length);

    m_parsed = m_text + length - DbWithoutMark({m_text, length}).size();
    m_parsed += std::strspn(m_parsed, " \t\r\n");
    m_length = m_text + length - m_parsed;
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::Parse()
{
    COsXml xml;
    xml.SetAtomIncrement(kLookupAtomIncrement);
    if (xml.DocumentLoad(m_parsed, static_cast<int>(m_length)) != OS_STS_SUCCESS) {
        OsLogSerious("DocumentLoad failed...");
        return OS_STS_FAIL;
    }
    if (xml.DispatchAddObject("this", "CDbLookupImpl", this) != OS_STS_SUCCESS ||
        xml.DispatchLoad(kLookupTemplate) != OS_STS_SUCCESS) {
        OsLogSerious("ParseLoad failed...");
        return OS_STS_FAIL;
    }
    if (xml.Dispatch(nullptr) != OS_STS_SUCCESS || !m_records) {
        OsLogSerious("Parse failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::EnterLookup(OsXmlCallback* callback)
{
    char records[64];
    char enums[64];
    if (callback->posxml->NodeGetProperty("records", records, sizeof(records)) != OS_STS_SUCCESS ||
        callback->posxml->NodeGetProperty("enums", enums, sizeof(enums)) != OS_STS_SUCCESS) {
        OsLogSerious("NodeGetProperty failed...");
        return OS_STS_FAIL;
    }
    // The form states one less than there are.
    const size_t recordroom = COsString::StrToFastHex(records) + size_t{1};
    const size_t enumroom = (COsString::StrToFastHex(enums) + size_t{1}) & 0xFFFFFFFF;
    if (recordroom > kLookupMostRecords || enumroom > m_length) {
        OsLogSerious("too many records...%zu %zu", recordroom, enumroom);
        return OS_STS_FAIL;
    }

    LookupFreePages(m_records);
    LookupFreePages(m_enums);
    m_count = m_enumcount = 0;
    m_records = static_cast<DbLookup2*>(LookupAllocPages(recordroom * sizeof(DbLookup2)));
    m_enums = static_cast<DbLookup2Enum*>(LookupAllocPages((enumroom + 1) * sizeof(DbLookup2Enum)));
    if (!m_records || !m_enums) {
        OsLogSerious("OsMemAlloc failed...");
        return OS_STS_FAIL;
    }
    m_room = static_cast<int>(recordroom);
    m_enumroom = static_cast<int>(enumroom);
    return OS_STS_SUCCESS;
}

// The record or value that is being read; null before the first one.
DbLookup2* CDbLookupImpl::Record()
{
    return m_count ? &m_records[m_count - 1] : nullptr;
}

DbLookup2Enum* CDbLookupImpl::Value()
{
    return m_enumcount ? &m_enums[m_enumcount - 1] : nullptr;
}

// Ends the element's content in our own text and answers where it starts there.
const char* CDbLookupImpl::KeepContent(const OsXmlCallback* callback)
{
    int offset = 0;
    int size = 0;
    if (callback->posxml->NodeGetContentLocation(&offset, &size) != OS_STS_SUCCESS)
        return "";
    m_parsed[offset + size] = '\0';
    return m_parsed + offset;
}

EOSSTS CDbLookupImpl::EnterSetSzDbId(OsXmlCallback* callback)
{
    if (m_count >= m_room) {
        OsLogSerious("more records than announced...%d", m_room);
        return OS_STS_FAIL;
    }
    DbLookup2& record = m_records[m_count++];
    record.symbol = KeepContent(callback);
    record.lexicon = record.driverlexicon = "";
    record.label = "???";
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::EnterSetDbId(OsXmlCallback* callback)
{
    DbLookup2* const record = Record();
    if (!record)
        return OS_STS_FAIL;
    record->id = COsString::StrToFastHex(callback->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::EnterSetLexicon(OsXmlCallback* callback)
{
    DbLookup2* const record = Record();
    if (!record)
        return OS_STS_FAIL;
    record->lexicon = KeepContent(callback);
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::EnterSetTwainGroup(OsXmlCallback* callback)
{
    DbLookup2* const record = Record();
    if (!record)
        return OS_STS_FAIL;
    record->groups |= COsString::StrToFastHex(callback->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::EnterSetTwainLexicon(OsXmlCallback* callback)
{
    DbLookup2* const record = Record();
    if (!record)
        return OS_STS_FAIL;
    record->driverlexicon = KeepContent(callback);
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::EnterSetSzDbIdEnum(OsXmlCallback* callback)
{
    DbLookup2* const record = Record();
    if (!record || m_enumcount >= m_enumroom) {
        OsLogSerious("a value without room or record...%d", m_enumroom);
        return OS_STS_FAIL;
    }
    DbLookup2Enum* const value = &m_enums[m_enumcount++];
    if (record->enumcount++ == 0)
        record->enums = value;
    value->symbol = KeepContent(callback);
    value->lexicon = "";
    value->label = "???";
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::EnterSetDbIdEnum(OsXmlCallback* callback)
{
    DbLookup2Enum* const value = Value();
    if (!value)
        return OS_STS_FAIL;
    value->value = static_cast<int32_t>(COsString::StrToFastHex(callback->szContent));
    return OS_STS_SUCCESS;
}

EOSSTS CDbLookupImpl::EnterSetLexiconEnum(OsXmlCallback* callback)
{
    DbLookup2Enum* const value = Value();
    if (!value)
        return OS_STS_FAIL;
    value->lexicon = KeepContent(callback);
    return OS_STS_SUCCESS;
}

// Gives every setting of the process's table its record.
void CDbLookupImpl::Bind()
{
    if (!CDbDatum::ms_pdatumcommon)
        return;
    m_bound = true;
    if (CDbDatum* const first = CDbDatum::DbDatumFindQuick(0, DB_ID_UNDEFINED, DB_BIN_SEARCH))
        first->SetLookup(m_records);
    for (DbLookup2* record = m_records; record < m_records + m_count; ++record) {
        if (record->id == 0 || record->id >= kDbLastId)
            continue;
        for (int window = 0; window < kDbWindows; ++window) {
            for (int bin = 0; bin < kDbBins; ++bin) {
                CDbDatum* const datum = CDbDatum::DbDatumFind(window, record->id, bin);
                if (datum && datum->GetWindow() == window)
                    datum->SetLookup(record);
            }
        }
    }
}

// Frees the value lists that were built at run time, and leaves no setting with a record that is gone.
void CDbLookupImpl::Unbind()
{
    if (!m_bound || !CDbDatum::ms_pdatumcommon)
        return;
    m_bound = false;
    for (int id = 1; id < kDbLastId; ++id) {
        CDbDatum* const datum = CDbDatum::DbDatumFind(0, id, DB_BIN_SEARCH);
        if (datum)
            datum->FreeDynamicLookup2EnumTable();
    }
    for (auto& window : CDbDatum::ms_pdatumcommon->slot)
        for (auto& id : window)
            for (CDbDatum* const datum : id)
                if (datum)
                    datum->SetLookup(nullptr);
    if (CDbDatum* const first = CDbDatum::DbDatumFindQuick(0, DB_ID_UNDEFINED, DB_BIN_SEARCH))
        first->SetLookup(nullptr);
}

void CDbLookupImpl::BuildIndexes()
{
    for (DbLookup2* record = m_records; record < m_records + m_count; ++record) {
        if (record->id)
            m_byid.push_back(record);
        if (*record->lexicon)
            m_bylexicon.push_back(record);
        if (*record->driverlexicon)
            m_bydriverlexicon.push_back(record);
    }
    const auto sort = [](std::vector<DbLookup2*>& index, auto less) { std::stable_sort(index.begin(), index.end(), less); };
    sort(m_byid, [](const DbLookup2* a, const DbLookup2* b) { return a->id < b->id; });
    sort(m_bylexicon, [](const DbLookup2* a, const DbLookup2* b) { return std::strcmp(a->lexicon, b->lexicon) < 0; });
    sort(m_bydriverlexicon,
         [](const DbLookup2* a, const DbLookup2* b) { return std::strcmp(a->driverlexicon, b->driverlexicon) < 0; });
}

void CDbLookupImpl::Release()
{
    Unbind();
    m_byid.clear();
    m_bylexicon.clear();
    m_bydriverlexicon.clear();
    LookupFreePages(m_text);
    LookupFreePages(m_records);
    LookupFreePages(m_enums);
    m_room = m_enumroom = m_count = m_enumcount = 0;
}

void CDbLookupImpl::Dump(const char* name)
{
    if (!m_count)
        return;
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDbLookupImpl::Dump(%s)", name ? name : "");
    const std::string path = DbDumpPath(name ? name : "ZorDbLookup.txt");
    COsFile file;
    if (file.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READ) != OS_STS_SUCCESS) {
        OsLogError("Error creating...<%s>", path.c_str());
        return;
    }
    for (const DbLookup2* record = m_records; record < m_records + m_count; ++record) {
        file.Printf("%-40.40s(%4ld) %-40.40s %-40.40s 0x%04lx %-40.40s %4d\r\n", record->symbol,
                    static_cast<long>(record->id), record->lexicon, record->driverlexicon,
                    static_cast<unsigned long>(record->groups), record->label, record->enumcount);
        for (int i = 0; i < record->enumcount; ++i)
            file.Printf("\t%-40.40s %-40.40s %-40.40s\r\n", record->enums[i].symbol, record->enums[i].lexicon,
                        record->enums[i].label);
    }
}

CDbLookup::CDbLookup() : m_pdblookupimpl(OsNew<CDbLookupImpl>())
{
    if (!m_pdblookupimpl)
        OsLogSerious("Nope nope nope...");
}

CDbLookup::~CDbLookup()
{
    OsDelete(m_pdblookupimpl);
}

EOSSTS CDbLookup::Open2(EDBAPI api, const char* file, const void* text, unsigned long length, bool bind)
{
    OS_FORWARD(m_pdblookupimpl, OS_STS_FAIL);
    return m_pdblookupimpl->Open2(api, file, text, length, bind);
}

DbLookup2* CDbLookup::FindEdbid(EDBID id)
{
    OS_FORWARD(m_pdblookupimpl, nullptr);
    const auto& index = m_pdblookupimpl->m_byid;
    const uint32_t wanted = static_cast<uint32_t>(id);
    const auto found = std::lower_bound(index.begin(), index.end(), wanted,
                                        [](const DbLookup2* record, uint32_t key) { return record->id < key; });
    return found != index.end() && (*found)->id == wanted ? *found : nullptr;
}

// The record whose text equals the keyword, out of an index sorted by that text.
static DbLookup2* LookupFindText(const std::vector<DbLookup2*>& index, const char* DbLookup2::* text, const char* keyword)
{
    if (!keyword)
        return nullptr;
    const auto found =
        std::lower_bound(index.begin(), index.end(), keyword,
                         [text](const DbLookup2* record, const char* key) { return std::strcmp(record->*text, key) < 0; });
    return found != index.end() && std::strcmp((*found)->*text, keyword) == 0 ? *found : nullptr;
}

DbLookup2* CDbLookup::FindLexicon(const char* lexicon)
{
    OS_FORWARD(m_pdblookupimpl, nullptr);
    return LookupFindText(m_pdblookupimpl->m_bylexicon, &DbLookup2::lexicon, lexicon);
}

DbLookup2* CDbLookup::FindDriverLexicon(const char* lexicon)
{
    OS_FORWARD(m_pdblookupimpl, nullptr);
    return LookupFindText(m_pdblookupimpl->m_bydriverlexicon, &DbLookup2::driverlexicon, lexicon);
}

template <class Matches>
static DbLookup2Enum* LookupFindValue(const DbLookup2* lookup, Matches matches)
{
    if (!lookup) {
        OsLogError("a_pdblookup2 is NULL...");
        return nullptr;
    }
    DbLookup2Enum* const end = lookup->enums + lookup->enumcount;
    DbLookup2Enum* const found = std::find_if(lookup->enums, end, matches);
    return found != end ? found : nullptr;
}

DbLookup2Enum* CDbLookup::FindDbEnum(const DbLookup2* lookup, int value)
{
    OS_FORWARD(m_pdblookupimpl, nullptr);
    return LookupFindValue(lookup, [value](const DbLookup2Enum& entry) { return entry.value == value; });
}

DbLookup2Enum* CDbLookup::FindDbEnumIndex(const DbLookup2* lookup, int index)
{
    OS_FORWARD(m_pdblookupimpl, nullptr);
    if (!lookup) {
        OsLogError("a_pdblookup2 is NULL...");
        return nullptr;
    }
    return index >= 0 && index < lookup->enumcount ? &lookup->enums[index] : nullptr;
}

DbLookup2Enum* CDbLookup::FindLexiconEnum(const DbLookup2* lookup, const char* lexicon)
{
    OS_FORWARD(m_pdblookupimpl, nullptr);
    return LookupFindValue(
        lookup, [lexicon](const DbLookup2Enum& entry) { return lexicon && std::strcmp(entry.lexicon, lexicon) == 0; });
}

DbLookup2Enum* CDbLookup::FindLabelEnum(const DbLookup2* lookup, const char* label)
{
    OS_FORWARD(m_pdblookupimpl, nullptr);
    return LookupFindValue(lookup,
                           [label](const DbLookup2Enum& entry) { return label && std::strcmp(entry.label, label) == 0; });
}

void CDbLookup::Dump(const char* name)
{
    OS_FORWARD(m_pdblookupimpl);
    m_pdblookupimpl->Dump(name);
}
