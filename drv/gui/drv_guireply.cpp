// Writes the XML tasks for the settings program and takes requests apart. A task runs from Begin
// through its elements to End, and the element writers all go through Line, which alone checks the
// size limit. The start tag carries placeholders for length and id, which Stamp fills in once the
// text is finished. The reading functions return an empty result when there is nothing to read.
#define OS_UNIT "drv_guireply"

#include "drv/gui/drv_guireply.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "db/core/db_text.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr std::string_view kGuiStartTag = "<task bytes='@2222222222222222222' id='@1111111111111111111' reply='";
// Twenty digits hold the largest 64-bit number, and each placeholder is just as wide.
constexpr size_t kGuiDigits = 20;

std::string GuiDigits(unsigned long long number)
{
    char digits[kGuiDigits + 1];
    snprintf(digits, sizeof digits, "%020llu", number);
    return digits;
}

}  // namespace

void DrvGuiReply::Begin(long long reply)
{
    m_reply = reply;
    m_full = false;
    m_text = kGuiStartTag;
    // Only the low 32 bits are written, unsigned: -1 becomes 00000000004294967295.
    m_text += GuiDigits(static_cast<uint32_t>(reply)) + "'>\n";
}

void DrvGuiReply::Status(EDRVSTS status)
{
    Open("reportstatus");
    Plain("status", status == DRV_STS_SUCCESS    ? "success"
                    : status == DRV_STS_BADVALUE ? "badvalue"
                    : status == DRV_STS_BADCMD   ? "badcmd"
                                                 : "fail");
    Close("reportstatus");
}

void DrvGuiReply::Add(std::string_view xml)
{
    Line(0, {xml});
}

// Adds a line whole or not at all. The end is worked out first, so a part never lands without the
// rest, and once m_full is set later lines are dropped too, even short ones.
void DrvGuiReply::Line(int depth, std::initializer_list<std::string_view> parts)
{
    size_t at = m_text.size();
    size_t end = at + depth;
    for (const std::string_view part : parts)
        end += part.size();
    m_full = m_full || end >= kDrvGuiDocumentBytes;
    if (m_full)
        return;
    // The new space is filled with tabs; the parts then overwrite all but the first depth
    // characters, which remain as the indent.
    m_text.resize(end, '\t');
    at += depth;
    for (const std::string_view part : parts)
        at += part.copy(&m_text[at], part.size());
}

void DrvGuiReply::Plain(const char* name, std::string_view text, int depth)
{
    if (std::ranges::any_of(text, [](char c) { return c == '<' || c == '&'; }) || text.find("]]>") != text.npos)
        Cdata(name, text, depth);
    else
        Line(depth, {"<", name, ">", text, "</", name, ">\n"});
}

void DrvGuiReply::Cdata(const char* name, std::string_view text, int depth)
{
    Line(depth, {"<", name, "><![CDATA[", DbForCdata(std::string(text)), "]]></", name, ">\n"});
}

void DrvGuiReply::Number(const char* name, long long number, int depth)
{
    Plain(name, std::to_string(number), depth);
}

void DrvGuiReply::Open(const char* name, int depth)
{
    Line(depth, {"<", name, ">\n"});
}

void DrvGuiReply::Close(const char* name, int depth)
{
    Line(depth, {"</", name, ">\n"});
}

void DrvGuiReply::End()
{
    Add("</task>");
    if (!m_full)
        return;
    OsLogError("The reply doesn't fit...");
    // Begin clears m_full and the text, and the short fail task fits, so End calls itself only
    // once more.
    Begin(m_reply);
    Status(DRV_STS_FAIL);
    End();
}

void DrvGuiReply::Stamp(std::string& text, unsigned long long id)
{
    // Replacing 20 characters by 20 digits keeps the size, so the length written here stays true.
    // The positions come from the template, which means the text must still begin with it.
    text.replace(kGuiStartTag.find("@2"), kGuiDigits, GuiDigits(text.size()));
    text.replace(kGuiStartTag.find("@1"), kGuiDigits, GuiDigits(id));
}

std::string DrvGuiContent(COsXml* request)
{
    constexpr size_t kUsualBytes = 1024;
    // Tries a small buffer before the large one. The length must stay below the size: 1023 bytes
    // fit the first, 1024 need the second. A null request skips both and gives the empty text.
    for (const size_t size : {kUsualBytes, kDrvGuiDocumentBytes}) {
        int offset = 0;
        int length = 0;
        if (!request ||
            (request->NodeGetContentLocation(&offset, &length) == OS_STS_SUCCESS && length >= static_cast<int>(size)))
            continue;
        std::string content(size, '\0');
        // Going through c_str() cuts the unused zero bytes off the buffer.
        if (request->NodeGetContent(content.data(), static_cast<int>(size)) == OS_STS_SUCCESS)
            return content.c_str();
    }
    return "";
}

std::vector<DrvElement> DrvGuiChildren(COsXml* request)
{
    std::vector<DrvElement> children;
    if (!request)
        return children;
    // The push and pop bracket the walk, which moves the current element; every path after the
    // push must reach the pop.
    request->NodePush();
    for (EOSSTS found = request->NodeChild(); found == OS_STS_SUCCESS; found = request->NodeSibling()) {
        char name[255] = "";
        request->NodeGetName(name, sizeof name);
        children.push_back({name, DrvGuiContent(request)});
    }
    request->NodePop();
    return children;
}

std::optional<long long> DrvGuiAttribute(std::string_view document, std::string_view name)
{
    const size_t root = std::min(document.find("<task"), document.size());
    // A copy, because strtoll needs a terminated text. It stops at the first zero byte or at the
    // end of the start tag, so the body is not searched.
    const std::string tag(document.substr(0, document.find('\0')).substr(0, document.find('>', root)));
    for (size_t at = tag.find(name, root); at != tag.npos; at = tag.find(name, at + 1)) {
        const std::string_view rest = std::string_view(tag).substr(at + name.size());
        // The space before the name keeps "id" from matching inside "pid='7'". For
        // bytes='00000000000000000120' the result is 120, as base 10 ignores leading zeros; a
        // value without digits gives 0, not nullopt.
        if (isspace(static_cast<unsigned char>(tag[at - 1])) && (rest.starts_with("='") || rest.starts_with("=\"")))
            return strtoll(rest.data() + 2, nullptr, 10);
    }
    return std::nullopt;
}
