// Takes XML text apart in two ways. DrvElements uses the framework's parser and yields names with
// contents, which DrvContent then searches. The command functions scan the raw text tag by tag
// with TextNextTag, each on its own copy of the view.
#define OS_UNIT "drv_text"

#include "drv/drv_text.h"

#include <algorithm>

#include "os/xml/os_cosxml.h"

std::vector<DrvElement> DrvElements(const std::string& xml)
{
    std::vector<DrvElement> elements;
    COsXml document;
    // Several elements may stand side by side, but a document has one root, so a list element goes
    // around them.
    if (xml.empty() || document.DocumentLoad(("<list>" + xml + "</list>").c_str()) != OS_STS_SUCCESS ||
        document.NodeChild() != OS_STS_SUCCESS)
        return elements;
    std::string content(xml.size() + 1, '\0');
    do {
        char name[128] = "";
        content[0] = '\0';
        document.NodeGetName(name, sizeof name);
        document.NodeGetContent(content.data(), static_cast<int>(content.size()));
        elements.push_back({name, content.c_str()});
    } while (document.NodeSibling() == OS_STS_SUCCESS);
    return elements;
}

std::string DrvContent(const std::vector<DrvElement>& elements, std::string_view name)
{
    const auto found = std::ranges::find(elements, name, &DrvElement::name);
    return found != elements.end() ? found->content : "";
}

const char* DrvStatusWord(EDBSTS status)
{
    switch (status) {
    case DB_STS_SUCCESS: return "success";
    case DB_STS_BADVALUE:
    case DB_STS_BADCONTAINER:
    case DB_STS_BADARG: return "badvalue";
    case DB_STS_NOTMODIFIABLE: return "notavailable";
    default: return "fail";
    }
}

// Takes the next tag off the text, and gives what stands between its brackets; empty at the end. Declarations, comments and
// CDATA sections may stand anywhere.
static std::string_view TextNextTag(std::string_view& text)
{
    // Stops in front of the mark, not behind it. Without a mark the text is used up, which ends
    // the loop.
    const auto pass = [&text](std::string_view end) { text.remove_prefix(std::min(text.find(end), text.size())); };
    for (pass("<"); !text.empty(); pass("<")) {
        text.remove_prefix(1);
        if (text.starts_with("!--"))
            pass("-->");
        else if (text.starts_with("![CDATA["))
            pass("]]>");
        else if (!text.starts_with('?'))
            return text.substr(0, text.find('>'));
    }
    return {};
}

std::string_view DrvCommandOf(std::string_view task)
{
    const auto next = [&task] {
        const std::string_view tag = TextNextTag(task);
        return tag.substr(0, tag.find_first_of("/ \t\r\n"));
    };
    // The first call must give task, the second gives the command. A closing tag begins with a
    // slash, so its name comes out empty.
    return next() == "task" ? next() : std::string_view();
}

int DrvCountCommands(std::string_view task)
{
    int commands = 0;
    int depth = 0;
    for (std::string_view tag; !(tag = TextNextTag(task)).empty();) {
        if (tag.starts_with('/')) {
            --depth;
            continue;
        }
        // Counts what opens at depth 1. In a task with a, which holds an empty b, and then an
        // empty c, a counts and leads to depth 2, b doesn't count, the end of a leads back to 1,
        // and c counts: 2.
        commands += depth == 1;
        depth += !tag.ends_with('/');
    }
    return commands;
}
