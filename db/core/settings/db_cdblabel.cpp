// Loads the label texts of one language from a resource form and hands them out by key or by
// position. Loading picks the column of the wanted language or of a fallback, copies keys and
// texts into one block, sorts the pairs and then points the lookup records of the settings at
// them. Those records and the sorted list share the block, so it may be released only after both
// have let go of it. Open loads again just when the language has changed.
#define OS_UNIT "db_cdblabel"
#include "db/core/settings/db_cdblabel.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "db/core/database/db_cdatabase.h"
#include "db/core/model/db_cdblookup.h"
#include "db/core/settings/db_cdbdatum.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr char kNoLabel[] = "???";
constexpr int kLabelAtomIncrement = 0x4000;

struct Label {
    const char* key;
    const char* text;
};

// The column that holds the language's texts, out of the index at the form's beginning:
// "<a>bytes=009c58,0</a><en_usa>bytes=003a25,1</en_usa>...". -1 when the language isn't there.
int LabelColumn(std::string_view index, std::string_view language)
{
    // For en_usa in the index above, the text between the comma and the following tag is "1", so
    // its column is 1. An entry without a usable comma gives 0, which ReadTexts treats like column
    // 1.
    constexpr std::string_view kBytes = ">bytes=";
    const size_t found = index.find(language);
    if (found == index.npos)
        return -1;
    const size_t bytes = index.find(kBytes, found);
    const size_t end = bytes == index.npos ? bytes : index.find('<', bytes);
    const size_t comma = bytes == index.npos ? bytes : index.find(',', bytes + kBytes.size());
    if (comma >= end) {
        OsLogSerious("Couldn't find the comma, using first language..");
        return 0;
    }
    return static_cast<int>(COsString::StrToFastHex(std::string(index.substr(comma + 1, end - comma - 1)).c_str()));
}

}  // namespace

class CDbLabelImpl {
public:
    ~CDbLabelImpl() { Close(); }

    void Open();
    EOSSTS Load(const char* language);
    void Close();
    const char* Get(const char* key) const;
    const char* GetPair(int index) const;
    void Dump(const char* folder) const;

private:
    bool ReadTexts(const char* form, size_t size, int column);
    void Attach() const;
    const char* GetOr(const char* key, const char* fallback) const
    {
        const char* const text = Get(key);
        return text ? text : fallback;
    }

    char* m_texts = nullptr;      // keys and texts of the language, each with its terminator
    // The pointers lead into m_texts, except for a missing text, which is an empty literal.
    std::vector<Label> m_labels;  // sorted by key
    char m_language[32] = "";
};

void CDbLabelImpl::Open()
{
    const char* const language = g_poslocale ? g_poslocale->GetLanguageName() : "en_usa";
    if (std::strcmp(language, m_language) == 0) {
        OsLogDebug("Language strings already loaded %s", language);
        return;
    }
    Load(language);
}

EOSSTS CDbLabelImpl::Load(const char* language)
{
    Close();
    COsResource resource;
    if (resource.Open(OS_RESOURCE_LOCAL, "LABELS") != OS_STS_SUCCESS) {
        OsLogSerious("Error finding LABELS resource...");
        return OS_STS_FAIL;
    }
    std::string_view form(static_cast<const char*>(resource.GetPointer()), resource.GetSize());
    form.remove_prefix(std::min(form.find('<'), form.size()));

    const size_t begin = form.find("<a>bytes=");
    const size_t end = form.find("<endlangs>");
    if (begin == form.npos || end == form.npos) {
        OsLogSerious("Load: Invalid file format");
        return OS_STS_FAIL;
    }
    // The language itself, the main one of its family, its other relatives, and the default language.
    int column = -1;
    for (int i = 0; column < 0; ++i) {
        const char* const name = g_poslocale ? g_poslocale->FindLanguageName(i, OS_LANGFIND_FAMILYANDDEFAULT) : nullptr;
        if (!name) {
            OsLogSerious("Load: English not found, so bail...");
            return OS_STS_FAIL;
        }
        OsLogDebug("Open: check for language %s", name);
        // Names are tried in order of preference until one has a column. The search covers the
        // form up to the index's end mark, so a match among the labels themselves can't count.
        column = LabelColumn(form.substr(0, end), name);
    }

    m_texts = static_cast<char*>(OS_HERE.Alloc(form.size(), OS_LOG_MEMORYVIRTUAL));
    if (!m_texts) {
        OsLogError("OsMemAlloc failed...");
        return OS_STS_LOWMEMORY;
    }
    if (!ReadTexts(form.data(), form.size(), column)) {
        Close();
        return OS_STS_FAIL;
    }
    Attach();
    g_posmem->SetAccess(m_texts, OS_MEMACCESS_READONLY);
    if (g_poslog && g_poslog->GetIsDump())
        Dump(nullptr);
    // The requested name is kept even when a fallback's column was read, so that Open recognises
    // the next request for it and doesn't load again. Storing it last leaves it empty after a
    // failure, and Open then tries afresh.
    COsString::SStrCpy(m_language, sizeof(m_language), language);
    return OS_STS_SUCCESS;
}

// Copies the keys and the texts of one column. A label is an <a> with its key, followed by an element for each language.
bool CDbLabelImpl::ReadTexts(const char* form, size_t size, int column)
{
    COsXml xml;
    xml.SetAtomIncrement(kLabelAtomIncrement);
    char records[64];
    if (xml.DocumentLoad(form, static_cast<int>(size)) != OS_STS_SUCCESS ||
        xml.NodeGetProperty("records", records, sizeof(records)) != OS_STS_SUCCESS) {
        OsLogSerious("Load: Invalid file format");
        return false;
    }
    const size_t most = COsString::StrToFastHex(records);

    char* free = m_texts;
    const auto keep = [&] {
        int offset = 0;
        int length = 0;
        xml.NodeGetContentLocation(&offset, &length);
        char* const text = free;
        std::memcpy(text, form + offset, length);
        free += length + 1;  // always fits: in the form each text stands between tags
        return text;
    };
    const auto next = [&] {
        char name[16];
        while (xml.NodeSibling() == OS_STS_SUCCESS)
            if (xml.NodeGetName(name, sizeof(name)) == OS_STS_SUCCESS && std::strcmp(name, "a") == 0)
                return true;
        return false;
    };

    // The language index begins with an <a> as well.
    m_labels.reserve(std::min(most, size / 16));
    // NodeChild lands on the index's own key element, and the first next steps past it to the
    // first label. The records number bounds how many labels are taken.
    for (bool more = xml.NodeChild() == OS_STS_SUCCESS && next(); more && m_labels.size() < most; more = next()) {
        // The key must be kept before the siblings are walked, as keep copies the node that the
        // reader stands on.
        Label label{keep(), ""};
        bool found = true;
        // Column 3 means three steps from the key to the text; column 0 takes one step, as column
        // 1 does. If the siblings run out, the label stays in the list with an empty text.
        for (int i = 0; found && i < std::max(column, 1); ++i)
            found = xml.NodeSibling() == OS_STS_SUCCESS;
        if (found)
            label.text = keep();
        m_labels.push_back(label);
    }
    // Get does a binary search that relies on this same strcmp order. Being stable, the sort
    // leaves equal keys in the form's order, and the first of them is the one found.
    std::stable_sort(m_labels.begin(), m_labels.end(),
                     [](const Label& a, const Label& b) { return std::strcmp(a.key, b.key) < 0; });
    return true;
}

// Gives every capability and value of the lookup its label; "???" where there is none, also when nothing is loaded.
void CDbLabelImpl::Attach() const
{
    if (!CDbDatum::ms_pdatumcommon)
        return;
    const DbLookupUnlock unlock;
    const auto lookup = [](int id) {
        const CDbDatum* const datum = CDbDatum::DbDatumFind(0, id, DB_BIN_SEARCH);
        return datum ? datum->GetLookup() : nullptr;
    };
    for (int id = 1; id <= kDbLastId; ++id) {
        DbLookup2* const record = lookup(id);
        if (!record)
            continue;
        record->label = GetOr(record->lexicon, kNoLabel);
        if (id == DB_ID_STAMPGRAPHICFILENAME && record->dynamic)
            continue;  // each graphic is called as its file
        for (int i = 0; i < record->enumcount; ++i) {
            char key[256];
            // A capability abc with a value xyz is looked up as enum_abc_xyz. A language without a
            // label shows its own lexicon instead of the question marks.
            COsString::SStrPrintf(key, sizeof(key), "enum_%s_%s", record->lexicon, record->enums[i].lexicon);
            record->enums[i].label = GetOr(key, id == DB_ID_LANGUAGE ? record->enums[i].lexicon : kNoLabel);
        }
    }

    // Color tables and dropouts are named by the scanner; the first values are our own.
    CDatabase* const database = CDbDatum::ms_pdatumcommon->database;
    // When Close calls this the label list is empty, so the device's names aren't set again and
    // the placeholders stay.
    if (m_labels.empty() || !database)
        return;
    constexpr int kLastOwnValue = 2;
    const auto name = [database](DbLookup2* record, int value, const char* text) {
        // Values up to 2 keep the label set by the loop above; from 3 on the device's own text
        // replaces it.
        if (DbLookup2Enum* const entry = value > kLastOwnValue ? database->LookupDbEnum(record, value) : nullptr)
            entry->label = text;
    };
    const DbColorTableHeader* const colortables = database->DeviceGetColorTableHeader();
    // The first table entry is passed over, and a value of 0 ends the list early.
    if (DbLookup2* const record = lookup(DB_ID_COLORTABLE); record && colortables)
        for (auto table = std::begin(colortables->table) + 1; table != std::end(colortables->table) && table->value; ++table)
            name(record, table->value, table->label);
    const auto namedropouts = [&](EDBID id, const auto* header) {
        if (DbLookup2* const record = lookup(id); record && header)
            for (auto ecdo = std::begin(header->ecdo); ecdo != std::end(header->ecdo) && ecdo->value; ++ecdo)
                name(record, ecdo->value, ecdo->text);
    };
    namedropouts(DB_ID_ECDO, database->DeviceGetEcdoHeader());
    namedropouts(DB_ID_ECDOCUSTOM, database->DeviceGetEcdoCustomHeader());
}

void CDbLabelImpl::Close()
{
    if (!m_texts)
        return;
    // The order matters: the label list has to be empty before Attach runs, so that it finds no
    // texts and writes placeholders, and the block is freed after that.
    m_labels.clear();
    *m_language = '\0';
    Attach();  // nothing may point into the texts any more
    OS_HERE.Free(m_texts, OS_LOG_MEMORYVIRTUAL);
    m_texts = nullptr;
}

const char* CDbLabelImpl::Get(const char* key) const
{
    if (!key)
        return nullptr;
    // lower_bound stops at the first key not less than the one sought, so equality must still be
    // checked. The text found stays valid until the next Load or Close.
    const auto found = std::lower_bound(m_labels.begin(), m_labels.end(), key,
                                        [](const Label& label, const char* k) { return std::strcmp(label.key, k) < 0; });
    return found != m_labels.end() && std::strcmp(found->key, key) == 0 ? found->text : nullptr;
}

const char* CDbLabelImpl::GetPair(int index) const
{
    static char s_szNameValue[8192];
    // The cast turns a negative index into a huge one, so this test covers both ends.
    if (static_cast<size_t>(index) >= m_labels.size())
        return nullptr;
    const Label& label = m_labels[index];
    // The result holds key and text one after the other, each ended by a zero: "ok" with "Fine"
    // puts the text at offset 3. The key may use one byte less than the buffer, so at least one
    // byte remains for the text's end. The buffer is static, so the next call overwrites the pair.
    const size_t used = std::strlen(label.key) + 1;
    std::memset(s_szNameValue, 0, sizeof(s_szNameValue));
    if (COsString::SStrCpy(s_szNameValue, sizeof(s_szNameValue) - 1, label.key))
        COsString::SStrCpy(s_szNameValue + used, sizeof(s_szNameValue) - used, label.text);
    return s_szNameValue;
}

void CDbLabelImpl::Dump(const char* folder) const
{
    if (m_labels.empty())
        return;
    std::string path = folder ? folder : OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    path += "/ZorLabel.txt";
    COsFile file;
    if (file.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READ) != OS_STS_SUCCESS) {
        OsLogError("Error creating...<%s>", path.c_str());
        return;
    }
    // The lines come in key order, with the key padded or cut to 40 characters; the number after
    // it is a constant 0.
    for (const Label& label : m_labels)
        file.Printf("%-40.40s %04lx <%s>\r\n", label.key, 0UL, label.text);
}

CDbLabel::CDbLabel() : m_pdblabelimpl(OsNew<CDbLabelImpl>())
{
    if (!m_pdblabelimpl)
        OsLogSerious("Nope nope nope...");
}

CDbLabel::~CDbLabel()
{
    OsDelete(m_pdblabelimpl);
}

void CDbLabel::Open()
{
    OS_FORWARD(m_pdblabelimpl);
    m_pdblabelimpl->Open();
}

void CDbLabel::Close()
{
    OS_FORWARD(m_pdblabelimpl);
    m_pdblabelimpl->Close();
}

const char* CDbLabel::Get(const char* key, int index)
{
    OS_FORWARD(m_pdblabelimpl, kNoLabel);
    // A negative index selects the lookup by key; any other index ignores key and returns the pair
    // at that position in sorted order.
    return index < 0 ? m_pdblabelimpl->Get(key) : m_pdblabelimpl->GetPair(index);
}

void CDbLabel::Dump(const char* folder)
{
    OS_FORWARD(m_pdblabelimpl);
    m_pdblabelimpl->Dump(folder);
}
