// Finds elements in XML text by their literal tags, without building a tree, and writes indented
// lines of XML. DbSortFind does the searching, and blocks and contents are cut out at the places
// it finds. The views that are returned point into the caller's text and are valid only as long as
// it is.
#define OS_UNIT "db_sorttext"

#include "db/sorting/db_sorttext.h"

#include <charconv>
#include <climits>
#include <cstring>

#include "db/core/db_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr std::string_view kSortCdataStart = "<![CDATA[";
constexpr std::string_view kSortCdataEnd = "]]>";
constexpr int kSortIdRadix = 16;

std::string& SortStartTag(std::string& out, int depth, std::string_view name)
{
    return out.append(static_cast<size_t>(depth), '\t').append("<").append(name).append(">");
}

// Where an element begins, and whether its start tag is all of it.
struct SortStart {
    size_t at;
    bool isempty;
};

SortStart SortFindStart(std::string_view text, const std::string& name)
{
    const size_t full = DbSortFind(text, "<" + name + ">");
    // Searched only ahead of the full tag, so the earlier of the two forms wins; without a full
    // tag the whole text is searched.
    const size_t empty = DbSortFind(text.substr(0, full), "<" + name + "/>");
    return empty == text.npos ? SortStart{full, false} : SortStart{empty, true};
}

}  // namespace

size_t DbSortFind(std::string_view text, std::string_view tag, size_t from)
{
    for (size_t at = text.find('<', from); at != text.npos; at = text.find('<', at)) {
        if (text.substr(at).starts_with(tag))
            return at;
        // Goes on from the section's end mark. A section that never ends gives npos, which ends
        // the loop.
        at = text.substr(at).starts_with(kSortCdataStart) ? text.find(kSortCdataEnd, at) : at + 1;
    }
    return text.npos;
}

bool DbSortHolds(std::string_view text, const std::string& name)
{
    return SortFindStart(text, name).at != text.npos;
}

std::string_view DbSortBlock(std::string_view text, const std::string& name)
{
    const auto [begin, isempty] = SortFindStart(text, name);
    const std::string close = isempty ? "<" + name + "/>" : "</" + name + ">";
    // Without a start tag begin is npos, and this search fails too. The first end tag of that name
    // closes the block, so an element must not hold another of its own name.
    const size_t end = DbSortFind(text, close, begin);
    return end == text.npos ? "" : text.substr(begin, end + close.size() - begin);
}

std::optional<std::string_view> DbSortContent(std::string_view text, const std::string& name)
{
    text = DbSortBlock(text, name);
    if (text.empty())
        return std::nullopt;
    if (text.ends_with("/>"))
        return "";
    text = text.substr(0, text.rfind('<')).substr(text.find('>') + 1);
    if (text.starts_with(kSortCdataStart) && text.ends_with(kSortCdataEnd))
        return text.substr(0, text.size() - kSortCdataEnd.size()).substr(kSortCdataStart.size());
    return text;
}

std::optional<int> DbSortDigits(const char* text)
{
    if (!COsString::IsNum(text))
        return std::nullopt;
    int number = 0;
    return std::from_chars(text, text + strlen(text), number).ec == std::errc::result_out_of_range ? INT_MAX : number;
}

std::optional<int> DbSortNumber(const char* text)
{
    const std::optional<int> number = DbSortDigits(text);
    if (!number)
        OsLogError("Values for this field must be numeric...<%s>", text);
    return number;
}

std::string DbSortId(int position)
{
    // Two digits for each byte and a place for a minus sign. No closing zero is needed, as the
    // string is built from both ends. Position 26 becomes "1a".
    char text[2 * sizeof position + 1];
    return {text, std::to_chars(text, text + sizeof text, position, kSortIdRadix).ptr};
}

int DbSortPosition(std::string_view id)
{
    int position = -1;
    // from_chars alone would also take capitals, a minus sign, or digits with other text behind
    // them. An empty or too large id passes this test but fails there, which leaves -1.
    if (id.find_first_not_of("0123456789abcdef") == id.npos)
        std::from_chars(id.data(), id.data() + id.size(), position, kSortIdRadix);
    return position;
}

std::string DbSortFirstId(std::string_view text)
{
    return std::string(DbSortContent(text, "sortmgrid").value_or(""));
}

void DbSortOpen(std::string& out, int depth, std::string_view name)
{
    SortStartTag(out, depth, name).append("\n");
}

void DbSortClose(std::string& out, int depth, std::string_view name)
{
    out.append(static_cast<size_t>(depth), '\t').append("</").append(name).append(">\n");
}

void DbSortWrite(std::string& out, int depth, std::string_view name, std::string_view text)
{
    if (text.find('<') != text.npos)
        return DbSortWriteCdata(out, depth, name, text);
    // Depth 0 puts no tabs before the end tag, so it stays on the line of the text.
    DbSortClose(SortStartTag(out, depth, name).append(text), 0, name);
}

void DbSortWriteCdata(std::string& out, int depth, std::string_view name, std::string_view text)
{
    SortStartTag(out, depth, name).append(kSortCdataStart).append(DbForCdata(std::string(text))).append(kSortCdataEnd);
    DbSortClose(out, 0, name);
}
