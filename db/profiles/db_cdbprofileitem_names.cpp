// Finds the name under which a profile is shown and keeps its forms in step. The names by
// language, the plain name and the numbered name are shared by everything here: GetLocaleText
// searches them, and the other methods replace or clear them. Since SetNumber builds on the
// current name, it has to be called after the names are set.
#define OS_UNIT "db_cdbprofilelist"
// The names under which a profile is shown, by language.

#include <strings.h>

#include <cstring>

#include "db/profiles/db_cdbprofileitem.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/text/os_utf8.h"

const char* CDbProfileItem::GetLocaleText(const char* language) const
{
    constexpr size_t kPrefix = 2;  // "l_"
    const auto find = [&](const char* wanted) -> const char* {
        for (const DbProfileName& name : m_names)
            if (strcasecmp(name.language + kPrefix, wanted) == 0)
                return name.text;
        return nullptr;
    };
    if (language)
        if (const char* const text = find(strncmp(language, "l_", kPrefix) == 0 ? language + kPrefix : language))
            return text;
    // Only callers that ask for no particular language see the number.
    if (!language && !m_numbered.empty())
        return m_numbered.c_str();
    for (int i = 0; !m_names.empty() && g_poslocale; ++i) {
        const char* const fallback = g_poslocale->FindLanguageName(i, OS_LANGFIND_FAMILYANDDEFAULT);
        if (!fallback)
            break;
        if (const char* const text = find(fallback))
            return text;
    }
    return m_name;
}

bool CDbProfileItem::IsNamed(const char* name) const
{
    return strcmp(GetLocaleText(nullptr), name) == 0 || strcmp(GetName(), name) == 0;
}

EOSSTS CDbProfileItem::FixLocale(const CDbProfileItem* installed)
{
    if (!installed || !m_user || strcmp(m_id, installed->m_id) != 0) {
        OsLogSerious("FixLocale wasn't called properly...");
        return OS_STS_FAIL;
    }
    if (installed->m_names.empty()) {
        OsLogDebug("Installed profile doesn't have locale information...");
        m_names.clear();
    } else if (strcmp(GetLocaleText(nullptr), installed->GetLocaleText(nullptr)) != 0 ||
               (m_names.empty() && strcmp(m_name, installed->m_name) != 0)) {  // a new name, the same in every language
        // A name the user chose must not be replaced by the installed translations.
        m_names.clear();
    } else {
        m_former = m_name;
        TakeNames(*installed);
    }
    return OS_STS_SUCCESS;
}

void CDbProfileItem::TakeNames(const CDbProfileItem& source)
{
    m_names = source.m_names;
    SetName(source.m_name);
}

void CDbProfileItem::SetOnlyName(const char* name)
{
    m_names.clear();
    SetName(name);
}

void CDbProfileItem::SetNumber(int number, bool isstored)
{
    // Cleared before the name is fetched below, as GetLocaleText(nullptr) would otherwise return
    // the old numbered name and "A (2)" would become "A (2) (3)".
    m_numbered.clear();
    m_isnumberstored = isstored;
    if (!number)
        return;
    const std::string addition = " (" + std::to_string(number) + ")";
    std::string name = isstored ? m_name : GetLocaleText(nullptr);
    // Shortens the name, never the number, until both limits hold. The inner loop removes bytes
    // until the rest is valid UTF-8 again, so a two-byte letter at the end goes as a whole.
    while (COsString::SUtf8Len((name + addition).c_str()) > kDbProfileNameCharacters ||
           name.size() + addition.size() > kDbProfileNameBytes)
        do
            name.pop_back();
        while (!OsIsUtf8(name));
    m_numbered = name + addition;
}
