#define OS_UNIT "os_cosxml"
// Walks the table of elements and attributes, and reads names, attributes and contents.

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "os/xml/os_cosxmlimpl.h"

// Without a document there is nothing to navigate.
#define XML_NEEDS_DOCUMENT(log, ...)                    \
    do {                                                \
        if (!m_blLoaded) {                              \
            log("Must call COsXmlImpl::Load first..."); \
            return __VA_ARGS__;                         \
        }                                               \
    } while (0)

namespace {

constexpr int kXmlTaskDigits = 20;

// Copies with a terminator; false, with the destination untouched, when it doesn't fit.
bool XmlCopy(std::string_view text, char* destination, int size)
{
    if (text.size() >= static_cast<size_t>(size))
        return false;
    memcpy(destination, text.data(), text.size());
    destination[text.size()] = 0;
    return true;
}

// An attribute's name is compared over its own length only: a longer name that begins with it finds it too.
bool XmlNameMatches(std::string_view attribute, const char* wanted)
{
    return strncmp(attribute.data(), wanted, attribute.size()) == 0;
}

void XmlFillProperty(OsXmlProperty& property, std::string_view name, std::string_view value)
{
    name.copy(property.szName, sizeof(property.szName) - 1);
    value.copy(property.szValue, sizeof(property.szValue) - 1);
}

}  // namespace

bool COsXmlImpl::IsAttributeOf(int32_t a_lAttribute, int32_t a_lElement) const
{
    const OsXmlAtom& atom = m_table.atoms[a_lAttribute];
    return atom.eosxmltype == OS_XML_TYPE_PROPERTY && atom.lDepth == m_table.atoms[a_lElement].lDepth;
}

int32_t COsXmlImpl::ChildOf(int32_t a_lIndex) const
{
    int32_t index = a_lIndex + 1;
    while (IsAttributeOf(index, a_lIndex))
        ++index;
    const OsXmlAtom& atom = m_table.atoms[index];
    return atom.eosxmltype == OS_XML_TYPE_TAG && atom.lDepth == m_table.atoms[a_lIndex].lDepth + 1 ? index : -1;
}

int32_t COsXmlImpl::SiblingOf(int32_t a_lIndex, int32_t& a_lReached) const
{
    const int32_t depth = m_table.atoms[a_lIndex].lDepth;
    for (a_lReached = std::max(a_lReached, a_lIndex + 1); a_lReached < m_table.lInUse; ++a_lReached) {
        const OsXmlAtom& atom = m_table.atoms[a_lReached];
        if (atom.lDepth < depth)
            return -1;
        if (atom.lDepth == depth && atom.eosxmltype == OS_XML_TYPE_TAG)
            return a_lReached;
    }
    return -1;
}

const OsXmlAtom* COsXmlImpl::FindProperty(int32_t a_lElement, const char* a_szProperty) const
{
    for (int32_t index = a_lElement + 1; IsAttributeOf(index, a_lElement); ++index)
        if (XmlNameMatches(NameOf(index), a_szProperty))
            return &m_table.atoms[index];
    return nullptr;
}

std::string_view COsXmlImpl::WrappedContentOf(int32_t a_lIndex) const
{
    const std::string_view content = ContentOf(a_lIndex);
    const size_t before = m_table.atoms[a_lIndex].szData;
    if (before < kXmlCdataStart.size() ||
        memcmp(content.data() - kXmlCdataStart.size(), kXmlCdataStart.data(), kXmlCdataStart.size()) != 0)
        return content;
    return {content.data() - kXmlCdataStart.size(), kXmlCdataStart.size() + content.size() + kXmlCdataEnd.size()};
}

EOSSTS COsXmlImpl::NodeRewind()
{
    XML_NEEDS_DOCUMENT(OsLogSerious, OS_STS_FAIL);
    m_lCurrentNode = 0;
    m_alNode[0] = 0;
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::NodeChild()
{
    XML_NEEDS_DOCUMENT(OsLogSerious, OS_STS_FAIL);
    const int32_t child = Current() < 0 ? -1 : ChildOf(Current());
    if (child < 0)
        return OS_STS_ENDOFLIST;
    m_alNode[m_lCurrentNode] = child;
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::NodeSibling()
{
    XML_NEEDS_DOCUMENT(OsLogSerious, OS_STS_FAIL);
    const int32_t sibling = Current() < 0 ? -1 : SiblingOf(Current());
    if (sibling < 0)
        return OS_STS_ENDOFLIST;
    m_alNode[m_lCurrentNode] = sibling;
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::NodePush()
{
    XML_NEEDS_DOCUMENT(OsLogSerious, OS_STS_FAIL);
    if (Current() < 0)
        return OS_STS_ENDOFLIST;
    if (m_lCurrentNode >= kXmlMaxDepth - 1) {
        OsLogSerious("pod.m_lCurrentNode is in trouble...%d", m_lCurrentNode);
        return OS_STS_LOWMEMORY;
    }
    m_alNode[m_lCurrentNode + 1] = m_alNode[m_lCurrentNode];
    ++m_lCurrentNode;
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::NodePop()
{
    XML_NEEDS_DOCUMENT(OsLogSerious, OS_STS_FAIL);
    if (m_lCurrentNode > 0)
        --m_lCurrentNode;
    return OS_STS_SUCCESS;
}

int COsXmlImpl::NodeGetDepth()
{
    XML_NEEDS_DOCUMENT(OsLogSerious, -1);
    return Current() < 0 ? -1 : m_table.atoms[Current()].lDepth;
}

EOSSTS COsXmlImpl::NodeGetName(char* a_szName, int a_lName)
{
    if (!a_szName) {
        OsLogSerious("a_szName is null...");
        return OS_STS_FAIL;
    }
    if (a_lName <= 0) {
        OsLogSerious("a_lName is too small...%d", a_lName);
        return OS_STS_FAIL;
    }
    if (!m_blLoaded || Current() < 0)
        return OS_STS_ENDOFLIST;
    return XmlCopy(NameOf(Current()), a_szName, a_lName) ? OS_STS_SUCCESS : OS_STS_LOWMEMORY;
}

EOSSTS COsXmlImpl::NodeGetContent(char* a_szContent, int a_lContent, bool a_blKeepCdata)
{
    XML_NEEDS_DOCUMENT(OsLogSerious, OS_STS_FAIL);
    if (!a_szContent) {
        OsLogSerious("a_szContent is null...");
        return OS_STS_FAIL;
    }
    if (a_lContent <= 0) {
        OsLogSerious("a_lContent is too small...%d", a_lContent);
        return OS_STS_FAIL;
    }
    if (Current() < 0)
        return OS_STS_ENDOFLIST;
    const std::string_view content = a_blKeepCdata ? WrappedContentOf(Current()) : ContentOf(Current());
    return XmlCopy(content, a_szContent, a_lContent) ? OS_STS_SUCCESS : OS_STS_LOWMEMORY;
}

EOSSTS COsXmlImpl::NodeGetContentLocation(int* a_plOffset, int* a_plSize)
{
    XML_NEEDS_DOCUMENT(OsLogSerious, OS_STS_FAIL);
    if (!a_plOffset) {
        OsLogSerious("a_plOffset is null...");
        return OS_STS_FAIL;
    }
    if (!a_plSize) {
        OsLogSerious("a_plSize is null...");
        return OS_STS_FAIL;
    }
    if (Current() < 0)
        return OS_STS_ENDOFLIST;
    *a_plOffset = m_table.atoms[Current()].szData;
    *a_plSize = m_table.atoms[Current()].lData;
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::NodeGetProperty(const char* a_szProperty, char* a_szValue, int a_lValue)
{
    XML_NEEDS_DOCUMENT(OsLogError, OS_STS_FAIL);
    if (!a_szProperty || !a_szValue || a_lValue <= 0)
        return OS_STS_FAIL;
    *a_szValue = 0;
    if (Current() < 0)
        return OS_STS_ENDOFLIST;
    const OsXmlAtom* const attribute = FindProperty(Current(), a_szProperty);
    if (!attribute)
        return OS_STS_FAIL;
    return XmlCopy(DataOf(*attribute), a_szValue, a_lValue) ? OS_STS_SUCCESS : OS_STS_LOWMEMORY;
}

// An element with more attributes than records shows its first ones.
OsXmlProperty* COsXmlImpl::NodeGetProperty()
{
    constexpr int kRecords = 64;
    XML_NEEDS_DOCUMENT(OsLogSerious, nullptr);
    const int32_t element = Current();
    auto* const properties = static_cast<OsXmlProperty*>(OsAlloc((element < 0 ? 1 : kRecords) * sizeof(OsXmlProperty)));
    if (!properties || element < 0)
        return properties;
    for (int i = 0; i < kRecords && IsAttributeOf(element + 1 + i, element); ++i)
        XmlFillProperty(properties[i], NameOf(element + 1 + i), ContentOf(element + 1 + i));
    return properties;
}

EOSSTS COsXmlImpl::DocumentGetProperty(const char* a_szProperty, char* a_szValue, int a_lValue)
{
    XML_NEEDS_DOCUMENT(OsLogSerious, OS_STS_FAIL);
    if (!a_szProperty) {
        OsLogSerious("a_szProperty is null...");
        return OS_STS_FAIL;
    }
    if (!a_szValue) {
        OsLogSerious("a_szValue is null...");
        return OS_STS_FAIL;
    }
    if (a_lValue <= 0) {
        OsLogSerious("a_lValue is too small...%ld", static_cast<long>(a_lValue));
        return OS_STS_FAIL;
    }
    *a_szValue = 0;
    if (!m_declarations.atoms)
        return OS_STS_ENDOFLIST;
    for (int32_t i = 0; i < m_declarations.lInUse; ++i) {
        const OsXmlAtom& pair = m_declarations.atoms[i];
        if (XmlNameMatches(NameOf(pair), a_szProperty))
            return XmlCopy(DataOf(pair), a_szValue, a_lValue) ? OS_STS_SUCCESS : OS_STS_LOWMEMORY;
    }
    return OS_STS_FAIL;
}

OsXmlProperty* COsXmlImpl::DocumentGetProperty()
{
    XML_NEEDS_DOCUMENT(OsLogSerious, nullptr);
    const int32_t count = m_declarations.lInUse;
    auto* const properties = static_cast<OsXmlProperty*>(OsAlloc((count ? count : 1) * sizeof(OsXmlProperty)));
    for (int32_t i = 0; properties && i < count; ++i)
        XmlFillProperty(properties[i], NameOf(m_declarations.atoms[i]), DataOf(m_declarations.atoms[i]));
    return properties;
}

int COsXmlImpl::GetTaskPropertyLong(const char* a_szProperty, int a_lIndex)
{
    const auto invalid = [&] {
        OsLogDebug("***INVALID XML TASK - '%s' attrib missing, invalid or not element %d", a_szProperty, a_lIndex);
        return -1;
    };
    if (!a_szProperty || a_lIndex < 0 || !m_blLoaded || a_lIndex >= m_table.lInUse)
        return invalid();
    const OsXmlAtom& atom = m_table.atoms[a_lIndex];
    const std::string_view value = DataOf(atom);
    if (atom.eosxmltype != OS_XML_TYPE_PROPERTY || atom.lDepth != 0 || NameOf(atom) != a_szProperty ||
        value.size() != kXmlTaskDigits)
        return invalid();

    uint64_t number = 0;
    for (int digits = 0; digits < kXmlTaskDigits; ++digits) {
        if (value[digits] < '0' || value[digits] > '9') {
            OsLogDebug("***INVALID XML TASK - '%s' must contain only digits (%d)", a_szProperty, digits);
            return -1;
        }
        number = number * 10 + (value[digits] - '0');
    }
    return static_cast<int>(number);
}

char* COsXmlImpl::GetData()
{
    char* const copy = static_cast<char*>(OsAlloc(m_sizetText + 1));
    if (copy && m_sizetText)
        memcpy(copy, Text(), m_sizetText);
    return copy;
}

void COsXmlImpl::Dump()
{
    static constexpr const char* kTypes[] = {"OS_XML_TYPE_UNDEFINED", "OS_XML_TYPE_TAG", "OS_XML_TYPE_PROPERTY",
                                             "OS_XML_TYPE_TEXT", "OS_XML_TYPE_LAST"};
    static constexpr char kLine[] = "-------------------------------------------------------";
    static_assert(sizeof(kLine) == 56);

    printf("pod.m_lAllocatedAtoms=%d\n", m_table.lAllocated);
    printf("pod.m_lAtomsInUse=%d\n", m_table.lInUse);
    for (int32_t i = 0; i < m_table.lInUse; ++i) {
        const OsXmlAtom& atom = m_table.atoms[i];
        printf("\nAtom %d:\n%s\n", i, kLine);
        printf("OsXmlAtom : this=%p\n", static_cast<const void*>(&atom));
        printf("eosxmltype=%s\n",
               atom.eosxmltype >= 0 && atom.eosxmltype <= OS_XML_TYPE_LAST ? kTypes[atom.eosxmltype] : "<<invalid>>");
        printf("lDepth=%d lIndex=%d\n", atom.lDepth, i);
        if (m_text) {
            printf("szName,lName=%d,%d \"%.*s\"\n", atom.szName, atom.lName, atom.lName, Text() + atom.szName);
            printf("szData,lData=%d,%d \"%.*s\"\n", atom.szData, atom.lData, atom.lData, Text() + atom.szData);
        } else {
            printf("szName,lName=%d (szData=null)\n", atom.lName);
            printf("szData,lData=%d (szData=null)\n", atom.lData);
        }
        printf("pCallbacks=null\n");  // only templates have them, and those are never shown
        printf("%s\n\n", kLine);
    }
}

#undef XML_NEEDS_DOCUMENT
