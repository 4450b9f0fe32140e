// Turns a table of a document's elements into the template for the XML reader, and runs documents
// through that reader. SetupDispatchTemplate registers the feature under a name, then loads a
// template whose handlers refer to that name. Process hands a document to the same reader, so the
// setup has to come first.
#define OS_UNIT "db_csortdispatch"

#include "db/sorting/db_csortdispatch.h"

#include "db/sorting/db_sorttext.h"
#include "os/core/os_habits.h"

namespace {

// Takes the first element, and all inside it, off the table.
void DispatchWriteElement(std::string& out, std::span<const DbSortElement>& elements, const std::string& object,
                          std::string path)
{
    const DbSortElement& element = elements.front();
    // The path is a copy, so this name reaches the elements inside but not the neighbours.
    path.append(1, static_cast<char>(element.name[0] - 'a' + 'A')).append(element.name + 1);
    std::string tag = element.name + (" enter='" + object + ".Enter" + path + "'");
    if (element.handlers == DbSortElement::EnterExit)
        tag += " exit='" + object + ".Exit" + path + "'";
    DbSortOpen(out, element.depth, tag);
    // Deeper elements that follow belong inside: depths 0, 1, 2, 1 give an element with two
    // children, the first with one of its own.
    for (elements = elements.subspan(1); !elements.empty() && elements.front().depth > element.depth;)
        DispatchWriteElement(out, elements, object, path);
    DbSortClose(out, element.depth, element.name);
}

}  // namespace

EOSSTS CSortDispatch::SetupDispatchTemplate()
{
    if (const EOSSTS status = m_xml.DispatchAddObject(m_template.object, m_template.classname, m_feature)) {
        OsLogError("DispatchAddObject failed...<%d>", status);
        return status;
    }
    std::string text;
    std::span<const DbSortElement> elements = m_template.elements;
    DispatchWriteElement(text, elements, m_template.object, "");
    const EOSSTS status = m_xml.DispatchLoad(text.c_str());
    if (status != OS_STS_SUCCESS)
        OsLogError("DispatchLoad failed...<%d>", status);
    return status;
}

EOSSTS CSortDispatch::Process(const char* xml)
{
    const EOSSTS status = m_xml.DocumentLoadAndDispatch(xml, this);
    if (status != OS_STS_SUCCESS)
        OsLogError("DocumentLoadAndDispatch failed...<%d>", status);
    return status;
}
