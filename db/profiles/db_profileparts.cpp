// Splits a profile document into header elements, settings, sorting rules and whatever else stands
// under the root, and joins these parts again. Take, called directly or through Read, fills them;
// the header setters, TakeSettings and KeepUnknown then change them in memory, and Save writes
// what Text builds. KeepUnknown compares the settings with those of a former document, so it
// belongs after they have been filled.
#define OS_UNIT "db_cdbprofilelist"

#include "db/profiles/db_profileparts.h"

#include <algorithm>

#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortfeature.h"
#include "db/sorting/db_sorttext.h"

namespace {

// The element on which the document stands, as it is written: with its tags.
std::string PartsElement(const DbProfileText& file, COsXml& xml, const std::string& name)
{
    // Parse hands the XML reader the same view without the mark, so the offset below counts from
    // its start.
    const std::string_view text = DbWithoutMark(file.text);
    int offset = 0;
    int size = 0;
    if (xml.NodeGetContentLocation(&offset, &size) != OS_STS_SUCCESS)
        return "";
    const size_t begin = text.rfind("<" + name, offset);
    // An element closed in its own tag ends at the offset. Otherwise the closing tag is included:
    // for an m element with the content 5, offset is 3 and size 1, begin is 0, the closing tag is
    // found at 4 and end is 8.
    const bool isempty = size == 0 && text.substr(0, offset).ends_with("/>");
    const std::string close = "</" + name + ">";
    const size_t end = isempty ? offset : text.find(close, offset + size) + close.size();
    return std::string(text.substr(begin, end - begin));
}

// Whether a save writes the setting when it has a value. The machine's own values aren't the profile's; where the scanner
// can't tell whose they are, the profile keeps what it says.
bool PartsIsKnown(CDatabase* database, EDBID id)
{
    const DbSharedValue* const shared = DbFindShared(id);
    return database->IsIdSupported(id) && (!shared || database->IsIdSupported(shared->owner));
}

bool PartsIsKnown(EDBID id, const std::string& element)
{
    DbProfilePlace place;
    // Parse doesn't limit the window, which must be in range before it is an index into slot. An
    // element without a usable place counts as known only when it is enum.
    if (!DbProfilePlace::Parse(element, place) || place.window < 0 || place.window >= kDbWindows)
        return element == "enum";
    const CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[place.window][id][place.bin];
    return datum && DbIsProfileAccess(datum->GetAccess());
}

}  // namespace

bool DbProfileParts::Read(const std::string& path)
{
    DbProfileText file;
    // Exists comes first because a failed Read logs an error; a missing file gives a quiet false.
    return COsFile::Exists(path.c_str()) && file.Read(path.c_str()) == OS_STS_SUCCESS && file.IsDocument() && Take(file);
}

bool DbProfileParts::Take(std::string_view document)
{
    DbProfileText file;
    return file.Take(document) == OS_STS_SUCCESS && Take(file);
}

// Clears all parts first, so a failed parse leaves nothing of an earlier document. A document
// without header elements gives false too, though its other parts have then been filled.
bool DbProfileParts::Take(const DbProfileText& file)
{
    *this = {};
    COsXml xml;
    if (file.Parse(xml) != OS_STS_SUCCESS)
        return false;
    for (DbXmlChildren part(xml); part.Next();) {
        const std::string name = DbXmlName(xml);
        if (name == "header") {
            for (DbXmlChildren child(xml); child.Next();)
                m_header.push_back({DbXmlName(xml), PartsElement(file, xml, DbXmlName(xml))});
        } else if (name == "database") {
            for (DbXmlChildren entry(xml); entry.Next();) {
                char keyword[64] = "";
                if (xml.NodeGetProperty("i", keyword, sizeof keyword) != OS_STS_SUCCESS)
                    continue;
                Setting& setting = m_settings.emplace_back(keyword);
                for (DbXmlChildren child(xml); child.Next();)
                    setting.values.push_back({DbXmlName(xml), PartsElement(file, xml, DbXmlName(xml))});
            }
        } else if (name == "sorter") {
            // Only the content, while the other parts keep their tags; Text puts the sorter tags
            // around it again.
            m_rules = file.Rules(xml);
        } else {
            m_others.push_back({name, PartsElement(file, xml, name)});
        }
    }
    return !m_header.empty();
}

void DbProfileParts::TakeSettings(const DbProfileParts& former)
{
    std::vector<Part> header = std::move(m_header);
    *this = former;
    m_header = std::move(header);
}

void DbProfileParts::KeepUnknown(const DbProfileParts& former, CDatabase* database)
{
    for (const Setting& kept : former.m_settings) {
        const DbLookup2* const lookup = database->LookupDriverLexicon(kept.keyword.c_str());
        const EDBID id = lookup ? static_cast<EDBID>(lookup->id) : EDBID{};
        const auto mine = std::ranges::find(m_settings, kept.keyword, &Setting::keyword);
        if (mine == m_settings.end()) {
            const auto isknown = [id](const Part& value) { return PartsIsKnown(id, value.name); };
            // A setting that this scanner knows and that is missing here stays missing. It is
            // copied only when its keyword, the setting or all of its value places are unknown.
            if (!lookup || !PartsIsKnown(database, id) || std::ranges::none_of(kept.values, isknown))
                m_settings.push_back(kept);
            continue;
        }
        // The own values win. If the former document has m and rb00 and this one only m, rb00 is
        // added when window 0 has no rear bitonal value here that a profile may hold.
        for (const Part& value : kept.values)
            if (std::ranges::find(mine->values, value.name, &Part::name) == mine->values.end() &&
                !PartsIsKnown(id, value.name))
                mine->values.push_back(value);
    }
    for (const DbSortNames& names : kDbSortNames)
        if (!database->GetDbSorter()->FeatureExists(names.feature))
            if (const std::string_view rules = DbSortBlock(former.m_rules, names.config); !rules.empty())
                m_rules.append(rules).append("\n");
    m_others = former.m_others;
}

void DbProfileParts::SetHeader(const std::string& element, const std::string& content)
{
    // The content goes in unescaped, so it must already be valid XML. Replacing an element in its
    // place keeps the order of the header.
    const std::string text = "<" + element + ">" + content + "</" + element + ">";
    const auto found = std::ranges::find(m_header, element, &Part::name);
    if (found == m_header.end())
        m_header.push_back({element, text});
    else
        found->text = text;
}

void DbProfileParts::SetText(const std::string& element, const std::string& text)
{
    SetHeader(element, "<![CDATA[" + DbForCdata(text) + "]]>");
}

void DbProfileParts::SetWord(const std::string& element, const std::string& word)
{
    SetHeader(element, word);
}

void DbProfileParts::DropNames()
{
    std::erase_if(m_header, [](const Part& part) { return part.name.starts_with("l_"); });
}

std::string DbProfileParts::Text() const
{
    std::string text = "<profile>\n\t<header>\n";
    for (const Part& part : m_header)
        text += "\t\t" + part.text + "\n";
    text += "\t</header>\n\t<database>\n";
    for (const Setting& setting : m_settings) {
        text += "\t\t<d i='" + setting.keyword + "'>\n";
        for (const Part& value : setting.values)
            text += "\t\t\t" + value.text + "\n";
        text += "\t\t</d>\n";
    }
    text += "\t</database>\n";
    if (!m_rules.empty())
        text += "\t<sorter>" + m_rules + "</sorter>\n";
    for (const Part& part : m_others)
        text += "\t" + part.text + "\n";
    // The zero byte counts in the size of the string, by which DbSaveDocument writes it.
    return text + "</profile>\n" + '\0';
}

EOSSTS DbProfileParts::Save(const char* filename) const
{
    return DbSaveDocument(filename, Text());
}
