#define OS_UNIT "os_cosxml"
// Walks a document along a template and calls the handlers that the template names.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxmlimpl.h"

namespace {

constexpr size_t kXmlObjectIncrement = 256;
constexpr size_t kXmlMaxAttribute = 128;  // a longer attribute of a template counts as absent
constexpr size_t kXmlMaxHandlerName = 512;

bool XmlIsAddress(std::string_view text)
{
    return text.size() > 2 && text[0] == '0' && (text[1] == 'x' || text[1] == 'X');
}

void* XmlReadAddress(std::string_view text)
{
    return reinterpret_cast<void*>(strtoull(std::string(text).c_str(), nullptr, 16));
}

}  // namespace

COsXmlImpl::~COsXmlImpl()
{
    DispatchFree();
    OsDelete(m_posfile);
}

void COsXmlImpl::DispatchFree()
{
    m_callbacks.clear();
    OsDelete(m_posxmlimplTemplate);
    m_objects.clear();
}

EOSSTS COsXmlImpl::DispatchAddObject(const char* a_szObjectName, const char* a_szClassName, void* a_pvDispatchObj)
{
    if (!a_szObjectName || !*a_szObjectName) {
        OsLogSerious("a_szObjectName is null or empty...");
        return OS_STS_FAIL;
    }
    if (!a_szClassName || !*a_szClassName) {
        OsLogSerious("a_szClassName is null or empty...");
        return OS_STS_FAIL;
    }
    if (!a_pvDispatchObj) {
        OsLogSerious("a_pvDispatchObj is null...");
        return OS_STS_FAIL;
    }
    try {
        if (m_objects.size() == m_objects.capacity()) {
            const size_t larger = m_objects.size() + kXmlObjectIncrement;
            OsLogDebug("xml>>> growing the dispatch object map...%d -> %d", static_cast<int>(m_objects.size()),
                       static_cast<int>(larger));
            m_objects.reserve(larger);
        }
    } catch (const std::bad_alloc&) {
        OsLogSerious("OsMemAlloc failed...");
        OsLogSerious("xml>>> DispatchAddObject failed...");
        return OS_STS_FAIL;
    }
    m_objects.push_back({a_szObjectName, a_szClassName, a_pvDispatchObj});
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::DispatchLoad(const char* a_szTemplate, size_t a_sizetLength, void* a_pvModule)
{
    m_callbacks.clear();
    m_pvModule = a_pvModule;
    if (!m_posxmlimplTemplate) {
        m_posxmlimplTemplate = OsNew<COsXmlImpl>(nullptr);
        if (!m_posxmlimplTemplate) {
            OsLogSerious("new failed...");
            return OS_STS_FAIL;
        }
    }
    m_posxmlimplTemplate->m_lIncrement = m_lDispatchIncrement;
    if (m_posxmlimplTemplate->DocumentLoad(a_szTemplate, a_sizetLength) != OS_STS_SUCCESS) {
        OsLogSerious("DocumentLoad failed...");
        return OS_STS_FAIL;
    }
    const EOSSTS eossts = BuildCallbacks(*m_posxmlimplTemplate);
    if (eossts != OS_STS_SUCCESS)
        m_callbacks.clear();
    return eossts;
}

// One record for each element of the template's first top-level element, in document order.
EOSSTS COsXmlImpl::BuildCallbacks(const COsXmlImpl& document)
{
    try {
        m_callbacks.reserve(document.m_table.lInUse);
    } catch (const std::bad_alloc&) {
        OsLogSerious("OsMemAlloc failed...");
        return OS_STS_FAIL;
    }
    int32_t last[kXmlMaxDepth];  // the record made last at each depth
    for (int32_t index = 0; index < document.m_table.lInUse; ++index) {
        const OsXmlAtom& atom = document.m_table.atoms[index];
        if (atom.eosxmltype != OS_XML_TYPE_TAG)
            continue;
        if (atom.lDepth == 0 && index > 0)
            break;

        const int32_t record = static_cast<int32_t>(m_callbacks.size());
        OsXmlCallbacks callbacks = {};
        callbacks.name = document.NameOf(atom);
        callbacks.lParent = callbacks.lChild = callbacks.lSibling = -1;
        if (atom.lDepth > 0) {
            callbacks.lParent = last[atom.lDepth - 1];
            OsXmlCallbacks& parent = m_callbacks[callbacks.lParent];
            (parent.lChild < 0 ? parent.lChild : m_callbacks[last[atom.lDepth]].lSibling) = record;
            callbacks.unknown = parent.unknown;
            callbacks.unordered = parent.unordered;
        }
        last[atom.lDepth] = record;
        if (EOSSTS eossts = ReadCallbacks(document, index, callbacks); eossts != OS_STS_SUCCESS)
            return eossts;
        m_callbacks.push_back(callbacks);
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::ReadCallbacks(const COsXmlImpl& document, int32_t a_lElement, OsXmlCallbacks& callbacks)
{
    const struct {
        const char* name;
        OsXmlHandler& handler;
    } kinds[] = {
        {"enter", callbacks.enter},
        {"exit", callbacks.exit},
        {"unknown", callbacks.unknown},
        {"unordered", callbacks.unordered},
    };
    const auto read = [&](const char* name) -> std::string_view {
        const OsXmlAtom* const attribute = document.FindProperty(a_lElement, name);
        return attribute && attribute->lData < static_cast<int32_t>(kXmlMaxAttribute) ? document.DataOf(*attribute)
                                                                                      : std::string_view();
    };
    for (const auto& kind : kinds) {
        const std::string_view value = read(kind.name);
        if (!value.empty())
            if (EOSSTS eossts = Resolve(value, kind.handler); eossts != OS_STS_SUCCESS)
                return eossts;
    }
    if (const std::string_view value = read("user"); !value.empty())
        callbacks.pvNameArg = XmlIsAddress(value) ? XmlReadAddress(value) : FindHandler(std::string(value).c_str());
    return OS_STS_SUCCESS;
}

// 'object.Function': the first registered object whose name begins with the object part, and the exported handler of
// its class. Either part may be an address instead.
EOSSTS COsXmlImpl::Resolve(std::string_view value, OsXmlHandler& handler)
{
    const size_t dot = value.find('.');
    if (dot == std::string_view::npos) {
        OsLogSerious("callback property must be 'object.function'...");
        return OS_STS_FAIL;
    }
    const std::string_view objectPart = value.substr(0, dot);
    const std::string_view functionPart = value.substr(dot + 1);
    const int objectLength = static_cast<int>(objectPart.size());

    const char* className = nullptr;
    if (XmlIsAddress(objectPart)) {
        handler.pvObject = XmlReadAddress(objectPart);
    } else {
        if (m_objects.empty()) {
            OsLogSerious("Must call DispatchAddObject first (null list)...");
            return OS_STS_FAIL;
        }
        const DispatchObject* found = nullptr;
        for (const DispatchObject& object : m_objects)
            if (!found && strncmp(object.szObjectName, objectPart.data(), objectPart.size()) == 0)
                found = &object;
        if (!found) {
            OsLogSerious(
                "could not find <%.*s> in object list. Declare objects in DispatchAddObject() before calling "
                "DispatchLoad()",
                objectLength, objectPart.data());
            return OS_STS_FAIL;
        }
        handler.pvObject = found->pvObject;
        className = found->szClassName;
    }
    if (!handler.pvObject) {
        OsLogSerious("object <%.*s> evaluates to NULL ", objectLength, objectPart.data());
        return OS_STS_FAIL;
    }

    std::string name(functionPart);
    void* function = nullptr;
    if (XmlIsAddress(functionPart)) {
        function = XmlReadAddress(functionPart);
    } else {
        if (className)
            name = std::string(className) + "_" + name;
        if (name.size() < kXmlMaxHandlerName)
            function = FindHandler(name.c_str());
    }
    if (!function) {
        OsLogSerious("callback function <%s> evaluates to NULL", name.c_str());
        return OS_STS_FAIL;
    }
    handler.osxmlcallbackfunction = reinterpret_cast<OSXMLCALLBACKFUNCTION>(function);
    return OS_STS_SUCCESS;
}

void* COsXmlImpl::FindHandler(const char* a_szName)
{
    if (!m_posfile)
        m_posfile = OsNew<COsFile>();
    return m_posfile ? m_posfile->SharedLibraryGetProc(a_szName, m_pvModule, OS_FILEMANGLE_XMLCALLBACK) : nullptr;
}

namespace {

// Makes a text in the document end where it ends, for as long as a handler reads it.
class XmlTerminator {
public:
    explicit XmlTerminator(char* end) : m_end(end), m_former(std::exchange(*end, 0)) {}
    ~XmlTerminator() { *m_end = m_former; }
    XmlTerminator(const XmlTerminator&) = delete;
    XmlTerminator& operator=(const XmlTerminator&) = delete;

private:
    char* const m_end;
    const char m_former;
};

}  // namespace

class COsXmlImpl::Walk {
public:
    Walk(COsXmlImpl& document, void* context)
        : m_document(document), m_records(document.m_callbacks), m_context(context), m_stack(document.m_lCurrentNode)
    {
    }

    // Expected is the template's element that this one should be. An element that comes out of order is looked for
    // once round among its neighbours; one that isn't there is unknown, with everything inside it.
    EOSSTS Visit(int32_t element, int32_t& expected, int level)
    {
        const int32_t found = FindRecord(m_document.NameOf(element), expected);
        const int32_t parent = m_records[expected].lParent;
        const OsXmlCallbacks& around = m_records[parent < 0 ? expected : parent];
        if (found < 0)
            return Call(around, around.unknown, element, level);
        if (found != expected)
            if (EOSSTS eossts = Call(around, around.unordered, element, level); eossts != OS_STS_SUCCESS)
                return eossts;
        expected = found;

        const OsXmlCallbacks& record = m_records[found];
        EOSSTS eossts = Call(record, record.enter, element, level);
        if (eossts == OS_STS_SUCCESS)
            eossts = VisitChildren(element, record, level + 1);
        if (eossts == OS_STS_SUCCESS)
            eossts = Call(record, record.exit, element, level);
        return eossts;
    }

private:
    // After each element, whatever it was, the one behind the last match is expected.
    EOSSTS VisitChildren(int32_t element, const OsXmlCallbacks& record, int level)
    {
        int32_t expected = record.lChild;
        for (int32_t child = m_document.ChildOf(element); child >= 0; child = m_document.SiblingOf(child, m_reached)) {
            const EOSSTS eossts = expected < 0 ? Call(record, record.unknown, child, level) : Visit(child, expected, level);
            if (eossts != OS_STS_SUCCESS)
                return eossts;
            if (expected >= 0)
                expected = NextRecord(expected);
        }
        return OS_STS_SUCCESS;
    }

    int32_t NextRecord(int32_t record) const
    {
        const OsXmlCallbacks& callbacks = m_records[record];
        if (callbacks.lSibling >= 0)
            return callbacks.lSibling;
        return callbacks.lParent < 0 ? record : m_records[callbacks.lParent].lChild;
    }

    int32_t FindRecord(std::string_view name, int32_t expected) const
    {
        int32_t record = expected;
        do {
            if (m_records[record].name == name)
                return record;
            record = NextRecord(record);
        } while (record != expected);
        return -1;
    }

    // The handler finds its element as the document's current node, wherever the one before has moved.
    EOSSTS Call(const OsXmlCallbacks& record, const OsXmlHandler& handler, int32_t element, int level)
    {
        if (!handler.pvObject)
            return OS_STS_SUCCESS;
        m_document.m_lCurrentNode = m_stack;
        m_document.m_alNode[m_stack] = element;

        const OsXmlAtom& atom = m_document.m_table.atoms[element];
        char* const text = m_document.m_text.get();
        const XmlTerminator name(text + atom.szName + atom.lName);
        const XmlTerminator content(text + atom.szData + atom.lData);
        OsXmlCallback osxmlcallback = {handler.pvObject,   m_document.m_posxml, level,    text + atom.szName,
                                       text + atom.szData, record.pvNameArg,    m_context};
        return handler.osxmlcallbackfunction(&osxmlcallback);
    }

    COsXmlImpl& m_document;
    const std::vector<OsXmlCallbacks>& m_records;
    void* const m_context;
    const int32_t m_stack;  // the walk's entry of the node stack
    int32_t m_reached = 0;
};

EOSSTS COsXmlImpl::Dispatch(void* a_pvArg)
{
    if (m_callbacks.empty() || m_eState != OS_XML_DOCUMENTSTATE_LOADED) {
        OsLogSerious("Must call DispatchLoad first...");
        return OS_STS_FAIL;
    }
    if (!m_blLoaded) {
        OsLogSerious("Must call COsXmlImpl::DocumentLoad first...");
        return OS_STS_FAIL;
    }
    if (EOSSTS eossts = NodePush(); eossts != OS_STS_SUCCESS)
        return eossts;
    const int32_t stack = m_lCurrentNode;
    int32_t expected = 0;
    const EOSSTS eossts = Walk(*this, a_pvArg).Visit(Current(), expected, 0);
    m_lCurrentNode = stack - 1;
    return eossts;
}

EOSSTS COsXmlImpl::DocumentLoadAndDispatch(const char* a_szDocument, size_t a_sizetLength, void* a_pvArg)
{
    if (DocumentLoad(a_szDocument, a_sizetLength) != OS_STS_SUCCESS)
        return OS_STS_BADXML;
    if (OsLogIsDebug() && m_table.lInUse && NameOf(0) == "task") {
        const int bytes = GetTaskPropertyLong("bytes", 1);
        GetTaskPropertyLong("id", 2);
        GetTaskPropertyLong("reply", 3);
        if (bytes >= 0 && static_cast<size_t>(bytes) != a_sizetLength)
            OsLogDebug("***INVALID XML TASK - 'bytes' does not match length %ld", static_cast<long>(a_sizetLength));
    }
    return Dispatch(a_pvArg);
}
