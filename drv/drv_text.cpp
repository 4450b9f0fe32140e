#define OS_UNIT "drv_text"

#include "drv/drv_text.h"

#include <algorithm>

#include "os/xml/os_cosxml.h"

std::vector<DrvElement> DrvElements(const std::string& xml)
{
    std::vector<DrvElement> elements;
    COsXml document;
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

std::string_view DrvCommandOf(std::string_view task)
{
    // Takes the name of the next element off the text. Declarations and comments may stand anywhere.
    const auto next = [&task]() -> std::string_view {
        for (size_t start; (start = task.find('<')) != task.npos;) {
            task.remove_prefix(start + 1);
            if (task.starts_with("!--"))
                task.remove_prefix(std::min(task.find("-->"), task.size()));
            else if (!task.starts_with('?'))
                return task.substr(0, task.find_first_of("/> \t\r\n"));
        }
        return {};
    };
    return next() == "task" ? next() : std::string_view();
}
