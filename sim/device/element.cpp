#include "sim/device/element.h"

#include "os/core/os_lasting.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

void ReadNode(COsXml& xml, Element& element)
{
    char name[256] = "";
    xml.NodeGetName(name, sizeof name);
    element.name = name;
    int offset = 0;
    int size = 0;
    xml.NodeGetContentLocation(&offset, &size);
    element.text.resize(static_cast<size_t>(size) + 1);
    if (xml.NodeGetContent(element.text.data(), size + 1) != OS_STS_SUCCESS)
        element.text.clear();
    element.text.resize(element.text.find_last_not_of('\0') + 1);

    xml.NodePush();
    if (xml.NodeChild() == OS_STS_SUCCESS) {
        do
            ReadNode(xml, element.children.emplace_back());
        while (xml.NodeSibling() == OS_STS_SUCCESS);
    }
    xml.NodePop();
}

}  // namespace

bool Element::Parse(const char* document)
{
    COsXml xml;
    if (xml.DocumentLoad(document) != OS_STS_SUCCESS)
        return false;
    ReadNode(xml, *this);
    return true;
}

const Element* Element::Find(const char* child) const
{
    for (const Element& element : children)
        if (element.name == child)
            return &element;
    return nullptr;
}

const std::string& Element::Get(const char* child) const
{
    static OsLasting<const std::string> s_none;
    const Element* const element = Find(child);
    return element ? element->text : *s_none;
}

std::string Tag(const std::string& name, const std::string& content)
{
    return "<" + name + ">" + content + "</" + name + ">\n";
}

std::string Tag(const std::string& name, long number)
{
    return Tag(name, std::to_string(number));
}

std::string CdataTag(const std::string& name, const std::string& text)
{
    return Tag(name, "<![CDATA[" + text + "]]>");
}

std::string Reply(const char* task, const std::string& status, const std::string& reports)
{
    COsXmlTask reply(nullptr, static_cast<uint32_t>(65536 + reports.size()));
    const int id = COsXmlTask::GetTaskId(task);
    reply.StartTask(id, id, status.c_str(), nullptr);
    if (!reports.empty())
        reply.AddPassThrough(reports.c_str());
    reply.FinalizeTask();
    return reply.GetTaskBuffer();
}

std::string Between(std::string_view text, std::string_view before, std::string_view after)
{
    const size_t at = text.find(before);
    if (at == text.npos)
        return "";
    text.remove_prefix(at + before.size());
    return std::string(text.substr(0, text.find(after)));
}
