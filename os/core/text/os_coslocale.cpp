#define OS_UNIT "os_coslocale"

#include "os/core/text/os_coslocale.h"

#include <strings.h>
#include <array>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/memory/os_cosmem.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"

namespace {

struct LocaleRow {
    int neutral;
    const char* lexicon;
    const char* locales;  // ';'-separated
    const char* documentation;
    const char* iso;
    int16_t twain;
    bool rtl;

    bool HasLexicon(const char* name) const { return strcasecmp(lexicon, name) == 0; }
};

constexpr LocaleRow kLocaleRows[] = {
#define OS_LANGUAGE_ROW(neutral, lexicon, locales, documentation, iso, twain, rtl) \
    {neutral, lexicon, locales, documentation, iso, twain, rtl != 0},
#include "os/built/os_coslocale_rows.inc"
#undef OS_LANGUAGE_ROW
};
static_assert(std::size(kLocaleRows) == OS_LANGUAGE_LAST + 1);

constexpr int kFirstLanguage = 2;
constexpr int kLastLanguage = OS_LANGUAGE_LAST - 1;

// Process-wide: the language is chosen and registered while a session is set up, by one thread at a time.
std::array<EOSLANGSTATE, OS_LANGUAGE_LAST + 1> s_aeoslangstate{};
bool s_blLanguageTableReady = false;
EOSLANGUAGE s_eoslanguageDefault = OS_LANGUAGE_NONE;

bool LocaleIsNeutral(int language)
{
    return kLocaleRows[language].neutral == language;
}

bool LocaleIsUsable(int language)
{
    return s_aeoslangstate[language] <= OS_LANGSTATE_REGISTERED;
}

// 0 when no language has the name.
EOSLANGUAGE LocaleFindLexicon(const char* name)
{
    for (int language = 1; name && language <= kLastLanguage; ++language)
        if (kLocaleRows[language].HasLexicon(name))
            return static_cast<EOSLANGUAGE>(language);
    return OS_LANGUAGE_NONE;
}

// The language of a locale's name such as "de_AT.UTF-8": by land, else by language alone.
EOSLANGUAGE LocaleFindIso(const char* locale)
{
    // The country is in the locale's name, the script in the table's.
    if (strncasecmp(locale, "zh_TW", 5) == 0)
        locale = "zh_Hant";
    const auto matches = [locale](const char* iso, size_t length) {
        for (size_t i = 0; i < length; ++i) {
            const char expected = iso[i] == '-' ? '_' : iso[i];
            if (!expected || strncasecmp(&expected, &locale[i], 1) != 0)
                return false;
        }
        return true;
    };
    for (int language = kLastLanguage; language >= kFirstLanguage; --language)
        if (matches(kLocaleRows[language].iso, 5))
            return static_cast<EOSLANGUAGE>(language);
    const size_t length = strcspn(locale, "_.@");
    for (int language = kFirstLanguage; length == 2 && language <= kLastLanguage; ++language)
        if (LocaleIsNeutral(language) && matches(kLocaleRows[language].iso, 2))
            return static_cast<EOSLANGUAGE>(language);
    return OS_LANGUAGE_NONE;
}

}  // namespace

COsLocale::COsLocale() : m_eoslanguage(OS_LANGUAGE_NONE), m_blLanguageSet(false), m_eoslanguageDetected(OS_LANGUAGE_NONE)
{
    g_poslocale = this;
    m_eoslanguage = DefaultLanguage();
}

COsLocale::~COsLocale()
{
    if (g_poslocale == this)
        g_poslocale = nullptr;
}

// ---- choice of the language ----

EOSLANGUAGE COsLocale::DefaultLanguage()
{
    if (s_eoslanguageDefault == OS_LANGUAGE_NONE)
        s_eoslanguageDefault = LocaleFindLexicon(OsCfgSetting(OS_CFGSECTION_BRAND, OS_CFGTAG_DEFAULTLANGUAGEONNOMATCH));
    if (s_eoslanguageDefault == OS_LANGUAGE_NONE)
        s_eoslanguageDefault = OS_LANGUAGE_ENGLISH;
    return s_eoslanguageDefault;
}

EOSLANGUAGE COsLocale::GetCurrentLanguage()
{
    if (m_eoslanguageDetected != OS_LANGUAGE_NONE)
        return m_eoslanguageDetected;

    const char* locale = setlocale(LC_ALL, nullptr);
    OsLogDebug("setlocale=<%s>", locale ? locale : "");
    // With different locales for different categories the text names them all: take that of the messages.
    if (locale && strchr(locale, '='))
        locale = setlocale(LC_MESSAGES, nullptr);
    if (!locale)
        locale = "";

    // Backwards, since the more specific entries of a family follow its neutral one.
    for (int language = kLastLanguage; language >= kFirstLanguage; --language) {
        if (SearchSemiColonString(kLocaleRows[language].locales, locale)) {
            m_eoslanguageDetected = static_cast<EOSLANGUAGE>(language);
            return m_eoslanguageDetected;
        }
    }
    m_eoslanguageDetected = LocaleFindIso(locale);
    if (m_eoslanguageDetected == OS_LANGUAGE_NONE)
        m_eoslanguageDetected = DefaultLanguage();
    return m_eoslanguageDetected;
}

EOSSTS COsLocale::SetLanguage(int a_iLanguage)
{
    if (m_blLanguageSet && a_iLanguage == m_eoslanguage) {
        OsLogDebug("SetLanguage already %d", a_iLanguage);
        return OS_STS_SUCCESS;
    }
    if (a_iLanguage < 0 || a_iLanguage > kLastLanguage) {
        OsLogError("SetLanguage bad arg...");
        return OS_STS_BADARG;
    }
    LanguageTableReset(OS_LANGSTATE_ALLOWED, false);
    if (a_iLanguage == OS_LANGUAGE_NONE || a_iLanguage == OS_LANGUAGE_AUTO)
        a_iLanguage = GetCurrentLanguage();
    EOSLANGUAGE language = CheckLanguage(a_iLanguage, true);
    if (language == OS_LANGUAGE_NONE) {
        OsLogDebug("SetLanguage: not supported, so use default");
        language = DefaultLanguage();
    }
    m_eoslanguage = language;
    m_blLanguageSet = true;
    return OS_STS_SUCCESS;
}

EOSSTS COsLocale::SetLanguage(uint16_t a_u16Twain)
{
    OsLogDebug("SetLanguageFromTwain(%d)", a_u16Twain);
    for (int language = 1; language <= kLastLanguage; ++language)
        if (kLocaleRows[language].twain == static_cast<int16_t>(a_u16Twain))
            return SetLanguage(language);
    OsLogError("SetLanguageFromTwain could not find TWAIN language %d", a_u16Twain);
    return OS_STS_FAIL;
}

EOSSTS COsLocale::SetLanguage(const char* a_szLexicon)
{
    if (const EOSLANGUAGE language = LocaleFindLexicon(a_szLexicon))
        return SetLanguage(static_cast<int>(language));
    OsLogError("SetLanguage could not find language %s", a_szLexicon ? a_szLexicon : "");
    return OS_STS_FAIL;
}

EOSLANGUAGE COsLocale::CheckLanguage(int a_iLanguage, bool a_blFallback)
{
    if (a_iLanguage < 0 || a_iLanguage > kLastLanguage) {
        OsLogError("SetLanguage overflow...");
        return OS_LANGUAGE_NONE;
    }
    if (LocaleIsUsable(a_iLanguage))
        return static_cast<EOSLANGUAGE>(a_iLanguage);
    if (a_blFallback && !LocaleIsNeutral(a_iLanguage))
        return CheckLanguage(kLocaleRows[a_iLanguage].neutral, true);
    return OS_LANGUAGE_NONE;
}

EOSLANGUAGE COsLocale::CheckLanguageAndNeutral(int a_iLanguage, bool a_blNeutral, const char** a_pszLexicon)
{
    if (a_iLanguage < 0 || a_iLanguage > kLastLanguage || (a_pszLexicon && !*a_pszLexicon)) {
        OsLogError("CheckLanguageAndNeutral bad arg (%d)...", a_iLanguage);
        return OS_LANGUAGE_NONE;
    }
    int language = a_iLanguage;
    if (!LocaleIsUsable(language) && a_blNeutral)
        language = kLocaleRows[language].neutral;
    if (!LocaleIsUsable(language))
        return OS_LANGUAGE_NONE;
    if (a_pszLexicon)
        *a_pszLexicon = kLocaleRows[language].lexicon;
    return static_cast<EOSLANGUAGE>(language);
}

EOSLANGUAGE COsLocale::CheckLanguageAndNeutral(const char* a_szLexicon, bool a_blNeutral, const char** a_pszLexicon)
{
    if (const EOSLANGUAGE language = LocaleFindLexicon(a_szLexicon))
        return CheckLanguageAndNeutral(static_cast<int>(language), a_blNeutral, a_pszLexicon);
    OsLogError("CheckLanguageAndNeutral not found (%s)...", a_szLexicon ? a_szLexicon : "");
    return OS_LANGUAGE_NONE;
}

EOSSTS COsLocale::RegisterLanguage(int a_iLanguage, int a_eoslangregister, bool a_blReset)
{
    if (a_iLanguage < 0 || a_iLanguage > OS_LANGUAGE_LAST) {
        OsLogError("RegisterLanguage bad arg (%d)...", a_iLanguage);
        return OS_STS_BADARG;
    }
    if (a_blReset)
        LanguageTableReset(OS_LANGSTATE_NOTREGISTERED, true);
    if (s_aeoslangstate[a_iLanguage] == OS_LANGSTATE_NOTALLOWED) {
        OsLogDebug("RegisterLanguage: not allowed");
        return OS_STS_SUCCESS;
    }
    const bool documented = a_eoslangregister & OS_LANGREGISTER_DOCUMENTATION;
    if (documented && !*kLocaleRows[a_iLanguage].documentation) {
        OsLogDebug("RegisterLanguage: documentation name is blank");
        return OS_STS_SUCCESS;
    }
    s_aeoslangstate[a_iLanguage] = OS_LANGSTATE_REGISTERED;

    if (!(a_eoslangregister & OS_LANGREGISTER_SUBLANGUAGES)) {
        OsLogDebug("RegisterLanguage: caller doesn't want sublangs");
        return OS_STS_SUCCESS;
    }
    if (!LocaleIsNeutral(a_iLanguage)) {
        OsLogDebug("RegisterLanguage: at sublangs, so we are done");
        return OS_STS_SUCCESS;
    }
    for (int sub = a_iLanguage + 1; sub <= kLastLanguage && kLocaleRows[sub].neutral == a_iLanguage; ++sub) {
        if (s_aeoslangstate[sub] == OS_LANGSTATE_REGISTERED)
            continue;
        if (documented && !*kLocaleRows[sub].documentation) {
            OsLogDebug("RegisterLanguage: sublang %d's documentation name is blank", sub);
            continue;
        }
        OsLogDebug("RegisterLanguage: include sublang at %d (%s)", sub, kLocaleRows[sub].lexicon);
        s_aeoslangstate[sub] = OS_LANGSTATE_SUBLANGUAGE;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsLocale::RegisterLanguage(const char* a_szName, int a_eoslangregister, bool a_blReset)
{
    const bool documented = a_eoslangregister & OS_LANGREGISTER_DOCUMENTATION;
    for (int language = 1; a_szName && *a_szName && language <= kLastLanguage; ++language) {
        const LocaleRow& row = kLocaleRows[language];
        if (strcasecmp(documented ? row.documentation : row.lexicon, a_szName) == 0)
            return RegisterLanguage(language, a_eoslangregister, a_blReset);
    }
    OsLogError("RegisterLanguage not found (%s)...", a_szName ? a_szName : "");
    return OS_STS_BADARG;
}

EOSLANGUAGE COsLocale::GetRegisteredLanguage(int a_iLanguage)
{
    if (a_iLanguage < 0 || a_iLanguage >= OS_LANGUAGE_LAST) {
        OsLogError("GetRegisteredLanguage bad arg (%d)...", a_iLanguage);
        return OS_LANGUAGE_NONE;
    }
    for (int language = a_iLanguage + 1; language <= kLastLanguage; ++language) {
        const EOSLANGSTATE state = s_aeoslangstate[language];
        // "auto" is always usable, but no language that a scanner has.
        if (language != OS_LANGUAGE_AUTO && (state == OS_LANGSTATE_SUBLANGUAGE || state == OS_LANGSTATE_REGISTERED))
            return static_cast<EOSLANGUAGE>(language);
    }
    OsLogDebug("GetRegisteredLanguage no more supported languages (%d)...", a_iLanguage);
    return OS_LANGUAGE_NONE;
}

void COsLocale::LanguageTableReset(EOSLANGSTATE a_eoslangstate, bool a_blForce)
{
    if (s_blLanguageTableReady && !a_blForce)
        return;
    s_blLanguageTableReady = true;

    std::string_view supported = OsCfgSetting(OS_CFGSECTION_BRAND, OS_CFGTAG_SUPPORTEDLANGUAGES);
    s_aeoslangstate.fill(supported.empty() ? a_eoslangstate : OS_LANGSTATE_NOTALLOWED);
    s_aeoslangstate[OS_LANGUAGE_AUTO] = OS_LANGSTATE_SUBLANGUAGE;

    while (!supported.empty()) {
        const std::string_view name = supported.substr(0, supported.find(','));
        supported.remove_prefix(std::min(supported.size(), name.size() + 1));
        int language = kFirstLanguage;
        while (language <= kLastLanguage && name != kLocaleRows[language].lexicon)
            ++language;
        if (language > kLastLanguage) {
            if (!name.empty())
                OsLogDebug("LanguageTableReset: no neutral langauge for %.*s", static_cast<int>(name.size()), name.data());
            continue;
        }
        do
            s_aeoslangstate[language] = a_eoslangstate;
        while (++language <= kLastLanguage && !LocaleIsNeutral(language));
    }
}

// ---- questions ----

const char* COsLocale::GetLanguageName()
{
    return kLocaleRows[m_eoslanguage].lexicon;
}

const char* COsLocale::GetLanguageLexicon(int a_iLanguage)
{
    if (a_iLanguage == OS_LANGUAGE_NONE)
        a_iLanguage = m_eoslanguage;
    if (a_iLanguage < 0 || a_iLanguage > kLastLanguage) {
        OsLogError("SetLanguage out of range...");
        return kLocaleRows[OS_LANGUAGE_ENGLISH].lexicon;
    }
    // Scanners know the languages that were registered by themselves. One that came along with its neutral language
    // goes by that one's name, else they would answer in English.
    for (int language = a_iLanguage;; language = kLocaleRows[language].neutral) {
        const EOSLANGSTATE state = s_aeoslangstate[language];
        if (state == OS_LANGSTATE_ALLOWED || state == OS_LANGSTATE_REGISTERED)
            return kLocaleRows[language].lexicon;
        if (LocaleIsNeutral(language))
            break;
    }
    OsLogError("GetLanguageLexicon: language not supported %d", a_iLanguage);
    return kLocaleRows[OS_LANGUAGE_ENGLISH].lexicon;
}

EOSLANGUAGE COsLocale::GetLanguageId(const char* a_szLexicon)
{
    if (!a_szLexicon)
        return m_eoslanguage;
    const EOSLANGUAGE language = LocaleFindLexicon(a_szLexicon);
    if (language == OS_LANGUAGE_NONE)
        OsLogError("GetLanguageId: not found (%s)...", a_szLexicon);
    return language;
}

int COsLocale::GetLanguageRtl(const char* a_szLexicon)
{
    const EOSLANGUAGE language = a_szLexicon ? LocaleFindLexicon(a_szLexicon) : m_eoslanguage;
    if (language == OS_LANGUAGE_NONE)
        OsLogError("GetLanguageRtl: language not found %s", a_szLexicon ? a_szLexicon : "");
    return kLocaleRows[language].rtl;
}

int COsLocale::GetLanguageLangId(bool, int)
{
    return 0;  // only another platform has them
}

int COsLocale::GetMeasurement()
{
    return 2;  // the rules of page sizes rely on it
}

EOSLANGUAGE COsLocale::FindLanguageId(int a_iIndex, EOSLANGFIND a_eoslangfind)
{
    if (a_iIndex <= 0)
        return m_eoslanguage;
    const int neutral = kLocaleRows[m_eoslanguage].neutral;
    int left = a_iIndex;
    if (neutral != m_eoslanguage) {
        const EOSLANGUAGE usable = CheckLanguage(neutral, true);
        if (usable == OS_LANGUAGE_NONE || --left == 0)
            return usable;
    }
    if (a_eoslangfind == OS_LANGFIND_NEUTRAL)
        return OS_LANGUAGE_NONE;
    for (int sub = neutral + 1; sub <= kLastLanguage && kLocaleRows[sub].neutral == neutral; ++sub)
        if (sub != m_eoslanguage && LocaleIsUsable(sub) && --left == 0)
            return static_cast<EOSLANGUAGE>(sub);
    if (a_eoslangfind == OS_LANGFIND_FAMILYANDDEFAULT && neutral != DefaultLanguage() && left == 1)
        return DefaultLanguage();
    return OS_LANGUAGE_NONE;
}

const char* COsLocale::FindLanguageName(int a_iIndex, EOSLANGFIND a_eoslangfind)
{
    const EOSLANGUAGE language = FindLanguageId(a_iIndex, a_eoslangfind);
    return language ? kLocaleRows[language].lexicon : nullptr;
}

const char* COsLocale::FindLanguageIso(int a_iIndex, EOSLANGFIND a_eoslangfind)
{
    const EOSLANGUAGE language = FindLanguageId(a_iIndex, a_eoslangfind);
    return language ? kLocaleRows[language].iso : nullptr;
}

const char* COsLocale::FindLanguageDocumentation(int a_iIndex, EOSLANGFIND a_eoslangfind)
{
    const EOSLANGUAGE language = FindLanguageId(a_iIndex, a_eoslangfind);
    return language ? kLocaleRows[language].documentation : nullptr;
}

const char* COsLocale::GetLangInfo()
{
    static EOSLANGUAGE s_eoslanguageDescribed = OS_LANGUAGE_NONE;
    static char s_szLangInfo[512];
    if (s_eoslanguageDescribed == m_eoslanguage)
        return s_szLangInfo;

    EOSLANGUAGE neutral = m_eoslanguage;
    for (int index = 1; const EOSLANGUAGE language = FindLanguageId(index, OS_LANGFIND_NEUTRAL); ++index)
        neutral = language;
    const LocaleRow& row = kLocaleRows[m_eoslanguage];
    snprintf(s_szLangInfo, sizeof s_szLangInfo,
             "\t\t<languageinfo>\n"
             "\t\t\t<language>%s</language>\n"
             "\t\t\t<languagefolder><![CDATA[%s]]></languagefolder>\n"
             "\t\t\t<languageiso>%s</languageiso>\n"
             "\t\t\t<languageneutral>%s</languageneutral>\n"
             "\t\t\t<languagertl>%s</languagertl>\n"
             "\t\t</languageinfo>\n",
             row.lexicon, row.documentation, row.iso, kLocaleRows[neutral].lexicon, row.rtl ? "true" : "false");
    s_eoslanguageDescribed = m_eoslanguage;
    return s_szLangInfo;
}

bool COsLocale::SearchSemiColonString(const char* a_szList, const char* a_szLocale)
{
    if (!a_szList || !a_szLocale)
        return false;
    while (*a_szList) {
        const size_t length = strcspn(a_szList, ";");
        if (length && strncasecmp(a_szList, a_szLocale, length) == 0)
            return true;
        a_szList += length + (a_szList[length] == ';');
    }
    return false;
}
