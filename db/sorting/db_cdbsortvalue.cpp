#define OS_UNIT "db_cdbsortvalue"

#include "db/sorting/db_cdbsortvalue.h"

#include <charconv>
#include <climits>
#include <cstring>

#include "db/profiles/db_profiles.h"
#include "os/core/os_cosstring.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr int kSortDeepest = 5;  // feature, group, rule, barcode, region, value

void SortReadElement(COsXml& xml, DbSortElement& element, int depth)
{
    element.name = DbXmlName(xml);
    for (DbXmlChildren child(xml); depth < kSortDeepest && child.Next();)
        SortReadElement(xml, element.children.emplace_back(), depth + 1);
    // A value that holds elements is a text with markup, which its setter refuses. The long ones are lists.
    int offset = 0;
    int size = 0;
    xml.NodeGetContentLocation(&offset, &size);
    if (element.name.ends_with("config") || element.name.ends_with("rule") || element.name.ends_with("group"))
        return;
    element.text.resize(static_cast<size_t>(size) + 1);
    xml.NodeGetContent(element.text.data(), size + 1);
    element.text.resize(strlen(element.text.c_str()));
}

// A compare string may hold any tag.
size_t SortFindTag(std::string_view text, const std::string& tag, size_t from)
{
    for (size_t at = text.find('<', from); at != text.npos; at = text.find('<', at)) {
        if (text.substr(at).starts_with(tag))
            return at;
        at = text.substr(at).starts_with("<![CDATA[") ? text.find("]]>", at) : at + 1;
    }
    return text.npos;
}

}  // namespace

void CDbSortString::SetCurrentString(std::string text)
{
    m_text = std::move(text);
    modified = true;
}

void CDbSortRange::SetLimits(int min, int max)
{
    m_iMin = min;
    m_iMax = max;
}

void CDbSortRange::SetCurrent(int value)
{
    // Another rule can leave limits that hold nothing.
    m_iCurrent = value < m_iMin ? m_iMin : value > m_iMax ? m_iMax : value;
    modified = true;
}

void CDbSortRange::Snap()
{
    if (!Holds(m_iCurrent))
        SetCurrent(m_iCurrent);
}

bool CDbSortRange::SetCurrentConstraints(int current, int min, int max)
{
    if (current < min || current > max) {
        OsLogError("%s", min > max       ? "min is greater than max..."
                         : current < min ? "current is less than minimum..."
                                         : "current is greater than maximum...");
        OsLogError("SetCurrentConstraints() failed...<%d>", 13);
        return false;
    }
    m_iCurrent = current;
    SetLimits(min, max);
    m_iStep = min == max ? 0 : 1;
    return true;
}

EOSSTS DbSortElement::Parse(const std::string& xml)
{
    COsXml document;
    if (const EOSSTS status = document.DocumentLoad(xml.c_str()); status != OS_STS_SUCCESS)
        return status;
    SortReadElement(document, *this, 0);
    return OS_STS_SUCCESS;
}

const DbSortElement* DbSortElement::Find(std::string_view child) const
{
    for (const DbSortElement& element : children)
        if (element.name == child)
            return &element;
    return nullptr;
}

std::string DbSortElement::Id() const
{
    const DbSortElement* const id = Find("sortmgrid");
    return id ? id->text : "";
}

std::string DbSortBlock(std::string_view text, const std::string& name)
{
    const size_t begin = SortFindTag(text, "<" + name + ">", 0);
    const size_t end = SortFindTag(text, "</" + name + ">", begin);
    return end == text.npos ? "" : std::string(text.substr(begin, end + name.size() + 3 - begin));
}

std::string DbSortContent(std::string_view text, const std::string& name)
{
    const std::string block = DbSortBlock(text, name);
    return block.empty() ? "" : block.substr(name.size() + 2, block.size() - 2 * name.size() - 5);
}

std::optional<int> DbSortNumber(const std::string& text)
{
    if (!COsString::IsNum(text.c_str())) {
        OsLogError("Values for this field must be numeric...<%s>", text.c_str());
        return std::nullopt;
    }
    int number = 0;
    return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc::result_out_of_range ? INT_MAX
                                                                                                                : number;
}

std::string DbSortId(size_t position)
{
    char text[16];
    return {text, std::to_chars(text, text + sizeof text, position, 16).ptr};
}

std::optional<size_t> DbSortPosition(const std::string& id)
{
    size_t position = 0;
    const auto [end, error] = std::from_chars(id.data(), id.data() + id.size(), position, 16);
    return error == std::errc() && end == id.data() + id.size() ? std::optional(position) : std::nullopt;
}

void DbSortOpen(std::string& out, int depth, std::string_view name)
{
    out.append(static_cast<size_t>(depth), '\t').append("<").append(name).append(">\n");
}

void DbSortClose(std::string& out, int depth, std::string_view name)
{
    out.append(static_cast<size_t>(depth), '\t').append("</").append(name).append(">\n");
}

void DbSortWrite(std::string& out, int depth, std::string_view name, std::string_view text)
{
    out.append(static_cast<size_t>(depth), '\t').append("<").append(name).append(">");
    out.append(text).append("</").append(name).append(">\n");
}

void DbSortWrite(std::string& out, int depth, std::string_view name, const CDbSortString& value)
{
    const std::string& text = value.GetCurrentString();
    DbSortWrite(out, depth, name, text.find('<') == text.npos ? text : "<![CDATA[" + text + "]]>");
}

void DbSortWrite(std::string& out, int depth, std::string_view name, const CDbSortRange& value)
{
    DbSortWrite(out, depth, name, std::to_string(value.GetCurrent()));
}
