#pragma once
// JSON documents: load a text, read values by key path, turn it into XML or an editable list.
//
// A key path names members separated by '.', elements of arrays by [n]: "a.b[1].c". Values are handed out as they are
// written, escape sequences included.

#include <cstdint>

#include "os/core/os_def.h"

class COsJsonImpl;

enum EPROPERTYTYPE : int32_t {
    PROPERTYTYPE_NONE = 0,
    PROPERTYTYPE_ARRAY = 1,
    PROPERTYTYPE_OBJECT = 2,
    PROPERTYTYPE_STRING = 3,
    PROPERTYTYPE_BOOLEAN = 4,
    PROPERTYTYPE_NUMBER = 5,
    PROPERTYTYPE_NULL = 6,
};

// How GetXml writes a string that holds markup.
enum EOSJSONESCAPEMODE : int32_t {
    OS_JSONESCAPEMODE_NONE = 1,
    OS_JSONESCAPEMODE_CDATA = 2,
    OS_JSONESCAPEMODE_ENTITIES = 3,
};

inline constexpr uint32_t OS_JSON_NOTFOUND = 0xFFFFFFFF;

// One document. One thread at a time.
class COsJson {
public:
    COsJson();
    ~COsJson();
    COsJson(const COsJson&) = delete;
    COsJson& operator=(const COsJson&) = delete;

    // Replaces the document. On a fault the object is empty and the position is that of the character.
    bool Load(const char* a_szJson, uint32_t* a_pu32ErrorPosition = nullptr, bool a_blBuildEditList = false);

    // Without a buffer it only reports the type and the length that the value needs. An empty key is the whole text.
    bool Get(const char* a_szKey, char* a_szValue, uint32_t a_u32Value, EPROPERTYTYPE* a_pepropertytype = nullptr,
             bool a_blLogNotFound = false, uint32_t* a_pu32Length = nullptr);

    // With a key such as "list[].name": the first element from start, within count (0: all), that has the member.
    uint32_t FindKey(const char* a_szKey, uint32_t a_u32Start, uint32_t a_u32Count);
    uint32_t FindGet(const char* a_szKey, uint32_t a_u32Start, uint32_t a_u32Count, char* a_szValue, uint32_t a_u32Value,
                     EPROPERTYTYPE* a_pepropertytype = nullptr, bool a_blLogNotFound = false,
                     uint32_t* a_pu32Length = nullptr);

    // The caller frees the text. Tags carry their type ("n:count") unless it is stripped.
    bool GetXml(char** a_pszXml, const char* a_szRoot, const char* a_szElement, bool a_blStripTypes,
                EOSJSONESCAPEMODE a_eosjsonescapemode);

    // The edit list, written as indented text into a buffer of 65,536 characters: a new one when the pointer is null.
    bool EditMakeString(wchar_t** a_pszJson);
    bool EditAdd(const char* a_szPath, const char* a_szName, const char* a_szValue, EPROPERTYTYPE a_epropertytype);
    void EditClear();

    void Dump(bool a_blStdout);

private:
    COsJsonImpl* m_posjsonimpl;
};
