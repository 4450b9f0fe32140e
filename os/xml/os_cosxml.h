#pragma once
// XML documents: a one-pass reader with navigation, the dispatch of elements to handlers along a template, and
// helpers that find a single value in a plain text without parsing it.
//
// The dialect is what the suite's own writers produce: attribute values in single quotes and never empty, no blank
// before '>' or '/>', no comments, no DOCTYPE, entities left as written, at most 64 levels.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

class COsXml;
class COsXmlImpl;

// What a handler is told. Texts point into the document and hold only during the call.
struct OsXmlCallback {
    void* pvObject;  // the object registered for this handler
    COsXml* posxml;  // the document, its current node being the element: read attributes from here
    int32_t lLevel;  // 0 for the element where the dispatch began
    const char* szTag;
    const char* szContent;  // as written; for an element with children the text between its tags
    void* pvUser;           // the template's user= value
    void* pvArg;            // what the caller gave to Dispatch
};
static_assert(sizeof(OsXmlCallback) == 56);

using OSXMLCALLBACKFUNCTION = EOSSTS (*)(OsXmlCallback*);

// Declares a handler and gives it the exported name by which a template finds it. One line per handler, inside the
// class, public or private:
//
//     class CDevDataXml {
//         OS_XML_HANDLER(CDevDataXml, EnterTask);
//         OS_XML_HANDLER(CDevDataXml, ExitName);
//     };
//     EOSSTS CDevDataXml::EnterTask(OsXmlCallback* a_posxmlcallback) { ... }
//
//     xml.DispatchAddObject("devdata", "CDevDataXml", this);
//     xml.DispatchLoad("<task enter='devdata.EnterTask'><name exit='devdata.ExitName'/></task>");
//
// A handler answers OS_STS_SUCCESS to let the walk go on; any other status ends it and becomes the result of the
// dispatch.
// The class name has no '_' and its class stands outside unnamed namespaces and functions: the look-up builds the
// symbol from the name. The attribute keeps the symbol although nothing refers to it.
#define OS_XML_HANDLER(Class, Function)                                                                         \
    EOSSTS Function(OsXmlCallback* a_posxmlcallback);                                                           \
    [[gnu::used, gnu::visibility("default")]] static EOSSTS Class##_##Function(OsXmlCallback* a_posxmlcallback) \
    {                                                                                                           \
        return static_cast<Class*>(a_posxmlcallback->pvObject)->Function(a_posxmlcallback);                     \
    }                                                                                                           \
    static_assert(true)

// An attribute, or a pair of a declaration ('<?...?>'). Longer texts are cut.
struct OsXmlProperty {
    char szName[64];
    char szValue[256];
};
static_assert(sizeof(OsXmlProperty) == 320);

enum EOSXMLDOCUMENTSTATE : int32_t {
    OS_XML_DOCUMENTSTATE_FREE = 1,
    OS_XML_DOCUMENTSTATE_LOADED = 2,
    OS_XML_DOCUMENTSTATE_SKIP = 3,
};

// One document at a time, used by one thread at a time; reading writes into the document's own text as well.
class COsXml {
public:
    COsXml();
    ~COsXml();
    COsXml(const COsXml&) = delete;
    COsXml& operator=(const COsXml&) = delete;

    // Documents under 7 bytes are refused. Ends at the first NUL or after the given length.
    EOSSTS DocumentLoad(const char* a_szDocument);
    EOSSTS DocumentLoad(const char* a_szDocument, int a_lDocumentLength);
    EOSSTS DocumentFree();
    int DocumentGetState();  // EOSXMLDOCUMENTSTATE
    EOSSTS DocumentSetStateSkip();

    int GetAtomsInuse();
    // By how many entries the tables grow; only counts above 255 are taken. Answers the former value.
    int SetAtomIncrement(int a_lIncrement);
    int SetDispatchAtomIncrement(int a_lIncrement);
    char* GetData();  // a copy of the text; the caller frees it
    void Dump();      // the table of elements and attributes, to standard output

    // Navigation: OS_STS_ENDOFLIST when there is no such node (the current one then stays).
    EOSSTS NodeRewind();
    EOSSTS NodeChild();
    EOSSTS NodeSibling();
    EOSSTS NodePush();
    EOSSTS NodePop();
    int NodeGetDepth();

    // OS_STS_LOWMEMORY when the result doesn't fit.
    EOSSTS NodeGetName(char* a_szName, int a_lName);
    EOSSTS NodeGetContent(char* a_szContent, int a_lContent, bool a_blKeepCdata = false);
    EOSSTS NodeGetContentLocation(int* a_plOffset, int* a_plSize);
    EOSSTS NodeGetProperty(const char* a_szProperty, char* a_szValue, int a_lValue);
    OsXmlProperty* NodeGetProperty();  // 64 records; the caller frees them
    EOSSTS DocumentGetProperty(const char* a_szProperty, char* a_szValue, int a_lValue);
    OsXmlProperty* DocumentGetProperty();  // one record for each pair of the declarations; the caller frees them

    // Dispatch. Register the objects, load the template once, then dispatch any number of documents. Names are kept
    // as pointers. Without a module the handlers are looked up in the file that holds this framework.
    EOSSTS DispatchAddObject(const char* a_szObjectName, const char* a_szClassName, void* a_pvDispatchObj);
    EOSSTS DispatchLoad(const char* a_szTemplate);
    EOSSTS DispatchLoad(const char* a_szTemplate, int a_lTemplateLength);
    EOSSTS DispatchLoad(const char* a_szTemplate, void* a_pvModule);
    EOSSTS DispatchLoad(const char* a_szTemplate, int a_lTemplateLength, void* a_pvModule);
    EOSSTS Dispatch(void* a_pvArg);
    // OS_STS_BADXML when the text doesn't load.
    EOSSTS DocumentLoadAndDispatch(const char* a_szDocument, void* a_pvArg);
    EOSSTS DocumentLoadAndDispatch(const char* a_szDocument, int a_lDocumentLength, void* a_pvArg);
    EOSSTS DispatchFree();

    // The attribute at an atom's index as a number (a task has bytes, id and reply at 1, 2 and 3); -1 when it isn't
    // one of exactly 20 digits.
    int GetTaskPropertyLong(const char* a_szProperty, int a_lIndex);

    // The attributes of a task text, without parsing it.
    static bool GetTaskPropertyId(const char* a_szXml, uint64_t* a_pu64Id);
    static bool GetTaskPropertyReply(const char* a_szXml, uint64_t* a_pu64Reply);
    static bool GetTaskPropertyBytes(const char* a_szXml, uint64_t* a_pu64Bytes);

    // Text helpers. Tags are complete texts such as "<status>" and "</status>". Sizes count the terminator; a size
    // of 0 means that the caller provides the room.

    // The text between the first start tag and the next end tag. The destination may be the text itself: then a
    // CDATA wrapper is always dropped, and an empty content answers false.
    static bool GetContent(const char* a_szXml, const char* a_szStartTag, const char* a_szEndTag, char* a_szContent,
                           size_t a_sizetContent, bool a_blStripCdata, bool a_blWithTags = false);
    // As above, but false only when the content doesn't fit.
    static bool GetContent(const wchar_t* a_szXml, const wchar_t* a_szStartTag, const wchar_t* a_szEndTag,
                           wchar_t* a_szContent, size_t a_sizetContent, bool a_blStripCdata);
    // Keeps the CDATA wrapper of the former content, unless plain is set. False, with the text unchanged, when the
    // element is missing or the new text doesn't fit.
    static bool ReplaceContent(char* a_szXml, size_t a_sizetXml, const char* a_szStartTag, const char* a_szEndTag,
                               const char* a_szContent, bool a_blPlain = false);
    // With trim the element's line goes too, when it stands alone on it.
    static bool RemoveTag(char* a_szXml, const char* a_szStartTag, const char* a_szEndTag, bool a_blTrim);

    // Whether the pattern lies within the first window characters (-1: anywhere).
    static bool CheckForCommand(const char* a_szXml, const char* a_szCommand, int a_lWindow = -1);
    static bool CheckForCommandAndArgument(const char* a_szXml, const char* a_szCommand, const char* a_szArgument,
                                           int a_lWindow = -1);
    static bool GetLexiconCommand(const char* a_szTask, char* a_szCommand, size_t a_sizetCommand);
    static bool GetLexiconStatus(const char* a_szReply, char* a_szStatus, size_t a_sizetStatus);

    // Finds the item of a list whose key element holds the value and that contains the required element; key and
    // required tag may be null. All tags are names, without brackets. The block reaches from the item's indentation to
    // the end of its line. OS_STS_ENDOFLIST when no item matches, OS_STS_FAIL when the list is incomplete.
    static EOSSTS FindBlock(const char** a_pszBlock, size_t* a_psizetBlock, const char* a_szXml, const char* a_szListTag,
                            const char* a_szItemTag, const char* a_szKeyTag, const char* a_szKeyValue,
                            const char* a_szRequiredTag);

    // Stamp a text with a checksum in its cacheversion element, and check the stamp. The caller frees the copy.
    static EOSSTS CacheVersionUpdate(const char* a_szXml, char** a_pszXml, uint32_t a_u32Seed);
    static EOSSTS CacheVersionCheck(const char* a_szXml, uint32_t a_u32Seed);

    // Write a document again with one element per line. Without a text: the loaded document from its current node.
    EOSSTS Dump(char* a_szDestination, size_t a_sizetDestination, const char* a_szXml, size_t a_sizetXml, bool a_blCompact,
                int a_lIndentation, bool a_blAttributes);
    EOSSTS Dump(const char* a_szFile, bool a_blCompact, const char* a_szXml, size_t a_sizetXml);
    // The destination may be the text itself.
    static EOSSTS Prettify(char* a_szDestination, size_t a_sizetDestination, const char* a_szXml, size_t a_sizetXml,
                           bool a_blCompact, int a_lIndentation, bool a_blAttributes);

    // Elements and leaf contents as bytes against a dictionary (texts with their NULs, ended by an empty one). A null
    // buffer afterwards means that packing failed. The caller frees both results.
    static int Pack(uint8_t** a_ppu8Packed, size_t* a_psizetPacked, const char* a_szXml, const char* a_szDictionary);
    static bool Unpack(char** a_pszXml, const uint8_t* a_pu8Packed, size_t a_sizetPacked, const char* a_szDictionary,
                       int a_lIndentation);

private:
    COsXmlImpl* m_posxmlimpl;
};
