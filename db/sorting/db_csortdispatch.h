#pragma once
// Reads a feature's documents: the XML reader, with a template that names the feature's handler for each element.

#include <span>
#include <string>

#include "os/xml/os_cosxml.h"

// An element of a feature's document; a table of them is in document order. Its handlers are called "Enter" and "Exit"
// with the names on its path, each with a capital: EnterSortpatchconfigSortpatchruleSortmgrid.
struct DbSortElement {
    int depth;
    const char* name;
    enum { Enter, EnterExit } handlers = Enter;
};

struct DbSortTemplate {
    const char* object;     // "dbsortpatch"
    const char* classname;  // "CDbSortPatch"
    std::span<const DbSortElement> elements;
};

class CSortDispatch {
public:
    CSortDispatch(void* feature, const DbSortTemplate& form) : m_feature(feature), m_template(form) {}

    EOSSTS SetupDispatchTemplate();  // once
    EOSSTS Process(const char* xml);

private:
    COsXml m_xml;
    void* const m_feature;
    const DbSortTemplate& m_template;
};

// Defines a handler that OS_XML_HANDLER has declared: it leaves its name in the log and answers the expression, in which
// `content` is the element's.
#define DB_SORT_HANDLER(Class, Function, ...)                            \
    EOSSTS Class::Function(OsXmlCallback* element)                       \
    {                                                                    \
        OsLogDebugAt(OS_LOG_ENTRY, #Function);                           \
        [[maybe_unused]] const char* const content = element->szContent; \
        return __VA_ARGS__;                                              \
    }                                                                    \
    static_assert(true)
