#define OS_UNIT "os_cosxml"
// Writes a loaded document again, one element per line.

#include <algorithm>
#include <cstring>
#include <string>

#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxmlimpl.h"

namespace {

constexpr int kXmlFileMaxTabs = 10;
constexpr int kXmlFileMaxDepth = 15;

// How the elements are laid out.
struct XmlLayout {
    bool compact;
    int indentation;
    bool attributes;
    int maxTabs = INT32_MAX;
    int maxDepth = INT32_MAX;
};

class XmlWriter {
public:
    XmlWriter(const COsXmlImpl& document, const XmlLayout& layout) : m_document(document), m_layout(layout) {}

    // False when an element lies too deep for the layout.
    bool Write(std::string& out)
    {
        const bool whole = Element(out, m_document.Current(), 0);
        if (!m_layout.compact && out.ends_with("\r\n"))
            out.resize(out.size() - 2);
        return whole;
    }

private:
    bool Element(std::string& out, int32_t element, int depth)
    {
        if (depth > m_layout.maxDepth) {
            OsLogError("depth exceeded...");
            return false;
        }
        Indent(out, depth);
        out += '<';
        out += m_document.NameOf(element);
        if (m_layout.attributes) {
            for (int32_t i = element + 1; m_document.IsAttributeOf(i, element); ++i)
                out.append(" ").append(m_document.NameOf(i)).append("='").append(m_document.ContentOf(i)).append("'");
        }
        out += '>';

        int32_t child = m_document.ChildOf(element);
        if (child < 0) {
            out += m_document.WrappedContentOf(element);
        } else {
            Break(out);
            for (; child >= 0; child = m_document.SiblingOf(child, m_reached))
                if (!Element(out, child, depth + 1))
                    return false;
            Indent(out, depth);
        }
        out.append("</").append(m_document.NameOf(element)).append(">");
        Break(out);
        return true;
    }

    void Indent(std::string& out, int depth) const
    {
        if (!m_layout.compact)
            out.append(std::clamp(m_layout.indentation + depth, 0, m_layout.maxTabs), '\t');
    }

    void Break(std::string& out) const
    {
        if (!m_layout.compact)
            out += "\r\n";
    }

    const COsXmlImpl& m_document;
    const XmlLayout m_layout;
    int32_t m_reached = 0;
};

// A text is loaded into the document for this call only; without one the loaded document is written.
EOSSTS XmlSerialize(COsXmlImpl& document, const char* xml, size_t length, const XmlLayout& layout, std::string& out)
{
    if (xml) {
        const EOSSTS eossts = document.DocumentLoad(xml, length);
        if (eossts != OS_STS_SUCCESS) {
            OsLogError("DocumentLoad failed...");
            return eossts;
        }
    }
    EOSSTS eossts = OS_STS_ENDOFLIST;
    if (document.Current() >= 0) {
        try {
            eossts = XmlWriter(document, layout).Write(out) ? OS_STS_SUCCESS : OS_STS_FAIL;
        } catch (const std::bad_alloc&) {
            OsLogError("OsMemAlloc failed...");
            eossts = OS_STS_FAIL;
        }
    }
    if (xml)
        document.DocumentFree();
    return eossts;
}

}  // namespace

EOSSTS COsXml::Dump(char* a_szDestination, size_t a_sizetDestination, const char* a_szXml, size_t a_sizetXml,
                    bool a_blCompact, int a_lIndentation, bool a_blAttributes)
{
    XML_FORWARD(OS_STS_FAIL);
    if (!a_szDestination || !a_sizetDestination)
        return OS_STS_FAIL;
    std::string out;
    EOSSTS eossts = XmlSerialize(*m_posxmlimpl, a_szXml, a_sizetXml, {a_blCompact, a_lIndentation, a_blAttributes}, out);
    if (eossts == OS_STS_SUCCESS && out.size() >= a_sizetDestination) {
        OsLogError("buffer overflow...%d", static_cast<int>(out.size()));
        eossts = OS_STS_FAIL;
    }
    if (eossts != OS_STS_SUCCESS) {
        // A text that can't be written anew in its own place stays as it was.
        if (a_szDestination != a_szXml)
            *a_szDestination = 0;
        return eossts;
    }
    memcpy(a_szDestination, out.data(), out.size());
    memset(a_szDestination + out.size(), 0, a_sizetDestination - out.size());
    return OS_STS_SUCCESS;
}

EOSSTS COsXml::Dump(const char* a_szFile, bool a_blCompact, const char* a_szXml, size_t a_sizetXml)
{
    XML_FORWARD(OS_STS_FAIL);
    std::string out;
    const XmlLayout layout = {a_blCompact, 0, true, kXmlFileMaxTabs, kXmlFileMaxDepth};
    EOSSTS eossts = XmlSerialize(*m_posxmlimpl, a_szXml, a_sizetXml, layout, out);
    if (eossts != OS_STS_SUCCESS)
        return eossts;

    COsFile osfile;
    eossts = osfile.Open(a_szFile, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE);
    if (eossts != OS_STS_SUCCESS) {
        OsLogError("Open failed...");
        return eossts;
    }
    size_t written = 0;
    eossts = osfile.Write(out.data(), out.size(), &written);
    const EOSSTS closed = osfile.Close();
    return eossts != OS_STS_SUCCESS ? eossts : closed;
}

EOSSTS COsXml::Prettify(char* a_szDestination, size_t a_sizetDestination, const char* a_szXml, size_t a_sizetXml,
                        bool a_blCompact, int a_lIndentation, bool a_blAttributes)
{
    if (!a_szDestination || !a_szXml || !a_sizetXml) {
        OsLogError("OsMemNew failed...");
        return OS_STS_FAIL;
    }
    if (!*a_szXml) {
        memset(a_szDestination, 0, a_sizetDestination);
        return OS_STS_SUCCESS;
    }
    COsXml osxml;
    if (osxml.Dump(a_szDestination, a_sizetDestination, a_szXml, a_sizetXml, a_blCompact, a_lIndentation, a_blAttributes) !=
        OS_STS_SUCCESS) {
        OsLogError("Dump failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}
