#pragma once
// What stands behind COsXml: the document's text, a flat table of its elements and attributes, a stack of positions,
// and the dispatch template. For the files of this unit only.

#include <memory>
#include <string_view>
#include <vector>

#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"

class COsFile;

// First line of a public operation.
#define XML_FORWARD(...)                                    \
    do {                                                    \
        if (!m_posxmlimpl) {                                \
            OsLogSerious("xml>>> m_posxmlimpl is null..."); \
            return __VA_ARGS__;                             \
        }                                                   \
    } while (0)

enum EOSXMLTYPE : int32_t {
    OS_XML_TYPE_UNDEFINED = 0,
    OS_XML_TYPE_TAG = 1,
    OS_XML_TYPE_PROPERTY = 2,
    OS_XML_TYPE_TEXT = 3,
    OS_XML_TYPE_LAST = 4,
};

struct OsXmlHandler {
    void* pvObject;  // the handler is called only with an object
    OSXMLCALLBACKFUNCTION osxmlcallbackfunction;
};

// What an element of a template asks for.
struct OsXmlCallbacks {
    OsXmlHandler enter;
    OsXmlHandler exit;
    OsXmlHandler unknown;
    OsXmlHandler unordered;
    void* pvNameArg;

    // The element's name and its neighbours among the records; -1 for none.
    std::string_view name;
    int32_t lParent;
    int32_t lChild;
    int32_t lSibling;
};

// An element or an attribute, in document order: an element's attributes follow it at its own depth, then come its
// descendants. Texts are offsets and lengths in the document.
struct OsXmlAtom {
    int32_t eosxmltype;
    int32_t lDepth;
    int32_t szName;
    int32_t lName;
    int32_t szData;
    int32_t lData;
};

// A table of atoms that keeps its memory from one document to the next. The entry behind the last one in use is always
// an unused one, so a walk may look ahead.
struct OsXmlAtomTable {
    OsPtr<OsXmlAtom> atoms;
    int32_t lAllocated = 0;
    int32_t lInUse = 0;

    int32_t lFormer = 0;  // entries that the document before left behind

    bool Grow(int32_t a_lIncrement);
    // Around a load: entries are written over, and only what the new document left over is cleared.
    void Begin() { lFormer = lInUse, lInUse = 0; }
    void End();
    void Clear();
};

inline constexpr int kXmlMaxDepth = 64;   // elements in each other
inline constexpr int kXmlTextSlack = 64;  // bytes behind the text that may be read in blocks
inline constexpr std::string_view kXmlCdataStart = "<![CDATA[";
inline constexpr std::string_view kXmlCdataEnd = "]]>";

class COsXmlImpl {
public:
    explicit COsXmlImpl(COsXml* a_posxml) : m_posxml(a_posxml) {}
    ~COsXmlImpl();

    EOSSTS DocumentLoad(const char* a_szDocument, size_t a_sizetLength);
    void DocumentFree();
    char* GetData();
    void Dump();

    EOSSTS NodeRewind();
    EOSSTS NodeChild();
    EOSSTS NodeSibling();
    EOSSTS NodePush();
    EOSSTS NodePop();
    int NodeGetDepth();
    EOSSTS NodeGetName(char* a_szName, int a_lName);
    EOSSTS NodeGetContent(char* a_szContent, int a_lContent, bool a_blKeepCdata);
    EOSSTS NodeGetContentLocation(int* a_plOffset, int* a_plSize);
    EOSSTS NodeGetProperty(const char* a_szProperty, char* a_szValue, int a_lValue);
    OsXmlProperty* NodeGetProperty();
    EOSSTS DocumentGetProperty(const char* a_szProperty, char* a_szValue, int a_lValue);
    OsXmlProperty* DocumentGetProperty();
    int GetTaskPropertyLong(const char* a_szProperty, int a_lIndex);

    EOSSTS DispatchAddObject(const char* a_szObjectName, const char* a_szClassName, void* a_pvDispatchObj);
    EOSSTS DispatchLoad(const char* a_szTemplate, size_t a_sizetLength, void* a_pvModule);
    EOSSTS Dispatch(void* a_pvArg);
    EOSSTS DocumentLoadAndDispatch(const char* a_szDocument, size_t a_sizetLength, void* a_pvArg);
    void DispatchFree();

    // Reading without copies, for the files of this unit. Indexes of atoms; -1 for none.
    const char* Text() const { return m_text.get(); }
    int32_t Current() const { return m_table.lInUse ? m_alNode[m_lCurrentNode] : -1; }
    int32_t ChildOf(int32_t a_lIndex) const;
    // The next element with the same parent. Reached is where the search got to; a walk keeps it, so that no part of
    // the table is searched twice.
    int32_t SiblingOf(int32_t a_lIndex, int32_t& a_lReached) const;
    int32_t SiblingOf(int32_t a_lIndex) const
    {
        int32_t reached = 0;
        return SiblingOf(a_lIndex, reached);
    }
    std::string_view NameOf(const OsXmlAtom& atom) const { return {Text() + atom.szName, static_cast<size_t>(atom.lName)}; }
    std::string_view DataOf(const OsXmlAtom& atom) const { return {Text() + atom.szData, static_cast<size_t>(atom.lData)}; }
    std::string_view NameOf(int32_t a_lIndex) const { return NameOf(m_table.atoms[a_lIndex]); }
    std::string_view ContentOf(int32_t a_lIndex) const { return DataOf(m_table.atoms[a_lIndex]); }
    // With the wrapper, when the content is a CDATA section.
    std::string_view WrappedContentOf(int32_t a_lIndex) const;
    bool IsAttributeOf(int32_t a_lAttribute, int32_t a_lElement) const;
    // Null without the attribute.
    const OsXmlAtom* FindProperty(int32_t a_lElement, const char* a_szProperty) const;

    OsXmlAtomTable m_table;
    OsXmlAtomTable m_declarations;
    int32_t m_eState = OS_XML_DOCUMENTSTATE_FREE;
    int32_t m_lIncrement = 256;
    int32_t m_lDispatchIncrement = 256;

private:
    bool CopyText(const char* a_szDocument, size_t a_sizetLength);
    void Discard();

    struct DispatchObject {
        const char* szObjectName;  // the caller's texts
        const char* szClassName;
        void* pvObject;
    };
    class Walk;

    EOSSTS BuildCallbacks(const COsXmlImpl& document);
    EOSSTS ReadCallbacks(const COsXmlImpl& document, int32_t a_lElement, OsXmlCallbacks& callbacks);
    EOSSTS Resolve(std::string_view value, OsXmlHandler& handler);
    void* FindHandler(const char* a_szName);

    COsXml* const m_posxml;
    OsPtr<char> m_text;
    size_t m_sizetTextCapacity = 0;
    size_t m_sizetText = 0;

    // The node stack; its top is the current node.
    bool m_blLoaded = false;
    int32_t m_alNode[kXmlMaxDepth] = {};
    int32_t m_lCurrentNode = 0;

    std::vector<DispatchObject> m_objects;
    COsXmlImpl* m_posxmlimplTemplate = nullptr;
    std::vector<OsXmlCallbacks> m_callbacks;  // of the template's elements, in document order
    void* m_pvModule = nullptr;
    COsFile* m_posfile = nullptr;  // for the look-up of handlers
};
