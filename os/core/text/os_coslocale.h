#pragma once
// The process's user-interface language, the table of languages behind it, and text conversion between UTF-8,
// wide characters, 16-bit Unicode and the C library's multibyte encoding.
//
// A language is a row of the table: OS_LANGUAGE_..., 0 none, 1 "auto", 2 to 130 real ones.

#include <cstddef>
#include <cstdint>

#include "os/built/os_coslocale.h"
#include "os/core/os_def.h"

enum EOSLANGSTATE : int32_t {
    OS_LANGSTATE_ALLOWED = 0,
    OS_LANGSTATE_SUBLANGUAGE = 1,  // registered with its neutral language
    OS_LANGSTATE_REGISTERED = 2,
    OS_LANGSTATE_NOTREGISTERED = 3,
    OS_LANGSTATE_NOTALLOWED = 4,  // not among the brand's languages
};

// Bits of RegisterLanguage.
enum EOSLANGREGISTER : int32_t {
    OS_LANGREGISTER_REGISTER = 1,
    OS_LANGREGISTER_SUBLANGUAGES = 2,
    OS_LANGREGISTER_DOCUMENTATION = 4,  // only languages with a documentation name
};

// How far FindLanguageId looks behind the neutral language.
enum EOSLANGFIND : int32_t {
    OS_LANGFIND_NEUTRAL = 0,
    OS_LANGFIND_FAMILY = 1,
    OS_LANGFIND_FAMILYANDDEFAULT = 2,
};

// The languages' states belong to the process: they are chosen and registered while a session is set up, by one thread.
class COsLocale {
public:
    COsLocale();  // publishes itself as g_poslocale
    ~COsLocale();
    COsLocale(const COsLocale&) = delete;
    COsLocale& operator=(const COsLocale&) = delete;

    // ---- Choice of the language ----

    static EOSLANGUAGE DefaultLanguage();
    EOSLANGUAGE GetCurrentLanguage();  // that of the operating system's locale
    EOSSTS SetLanguage(int a_iLanguage);
    EOSSTS SetLanguage(uint16_t a_u16Twain);
    EOSSTS SetLanguage(const char* a_szLexicon);

    static EOSLANGUAGE CheckLanguage(int a_iLanguage, bool a_blFallback);
    // The out pointer, if any, must hold a text on entry; it receives the neutral language's lexicon name.
    static EOSLANGUAGE CheckLanguageAndNeutral(int a_iLanguage, bool a_blNeutral, const char** a_pszLexicon = nullptr);
    static EOSLANGUAGE CheckLanguageAndNeutral(const char* a_szLexicon, bool a_blNeutral,
                                               const char** a_pszLexicon = nullptr);
    static EOSSTS RegisterLanguage(int a_iLanguage, int a_eoslangregister, bool a_blReset);
    static EOSSTS RegisterLanguage(const char* a_szName, int a_eoslangregister, bool a_blReset);
    static EOSLANGUAGE GetRegisteredLanguage(int a_iLanguage);  // the next one after it, 0 at the end
    static void LanguageTableReset(EOSLANGSTATE a_eoslangstate, bool a_blForce);

    // ---- Questions; language 0 is the current one ----

    const char* GetLanguageName();
    const char* GetLanguageLexicon(int a_iLanguage);
    EOSLANGUAGE GetLanguageId(const char* a_szLexicon);
    int GetLanguageRtl(const char* a_szLexicon);
    int GetLanguageLangId(bool a_blNeutral, int a_iLanguage);
    static int GetMeasurement();

    // The n-th fallback of the current language; 0 is the language itself. Null or 0 past the end.
    EOSLANGUAGE FindLanguageId(int a_iIndex, EOSLANGFIND a_eoslangfind);
    const char* FindLanguageName(int a_iIndex, EOSLANGFIND a_eoslangfind);
    const char* FindLanguageIso(int a_iIndex, EOSLANGFIND a_eoslangfind);
    const char* FindLanguageDocumentation(int a_iIndex, EOSLANGFIND a_eoslangfind);

    // The <languageinfo> element; valid until the language changes.
    const char* GetLangInfo();
    static bool SearchSemiColonString(const char* a_szList, const char* a_szLocale);

    // ---- Text conversion: destination, its size in elements, source; always terminated ----

    static size_t CopyUnicodeFromUtf8(wchar_t* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static size_t CopyUnicode2FromUtf8(uint16_t* a_pu16Dst, size_t a_sizetDst, const char* a_szSrc);
    // The count is that of the source's characters; -1 for a terminated source.
    static size_t CopyUtf8FromUnicode(char* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc, int a_iCount = -1);
    static size_t CopyUtf8FromUnicode2(char* a_szDst, size_t a_sizetDst, const uint16_t* a_pu16Src, int a_iCount = -1);
    static size_t GetUtf8LengthFromUnicode(const wchar_t* a_szSrc, int a_iCount = -1);
    static size_t GetUtf8LengthFromUnicode2(const uint16_t* a_pu16Src, int a_iCount = -1);

    static size_t CopyUnicodeFromMultibyte(wchar_t* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static size_t CopyUnicodeFromString(wchar_t* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static size_t CopyMultibyteFromUnicode(char* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc);
    static size_t CopyStringFromUnicode(char* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc);

    static size_t CopyStringFromUtf8(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static size_t CopyUtf8FromString(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static size_t CopyStringFromMultibyte(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);
    static size_t CopyMultibyteFromString(char* a_szDst, size_t a_sizetDst, const char* a_szSrc);

    // Shows a message box through the helper program; its exit code, or -1. The argument texts end with a null.
    static int ShowMessage(const char* a_szCaption, const char* a_szLabel, const char* a_szButtons,
                           const char* a_szDefaultButton, const char* a_szIcon, ...) __attribute__((sentinel));

private:
    EOSLANGUAGE m_eoslanguage;  // current
    bool m_blLanguageSet;
    EOSLANGUAGE m_eoslanguageDetected;  // from the operating system's locale; 0 until asked for
};
