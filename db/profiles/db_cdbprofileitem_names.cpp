#define OS_UNIT "db_cdbprofilelist"
// The names under which a profile is shown, by language.

#include <strings.h>

#include <cstring>

#include "db/profiles/db_cdbprofileitem.h"
#include "os/core/os_coslocale.h"
#include "os/core/os_cosstring.h"
#include "os/core/os_habits.h"
#include "os/core/os_utf8.h"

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
    for (int i = 0; !m_names.empty() && g_poslocale; ++i) {
        const char* const fallback = g_poslocale->FindLanguageName(i, OS_LANGFIND_FAMILYANDDEFAULT);
        if (!fallback)
            break;
        if (const char* const text = find(fallback))
            return text;
    }
    return m_name;
}

EOSSTS CDbProfileItem::FixLocale(const CDbProfileItem* installed, bool force)
{
    if (!installed || !m_user || strcmp(m_id, installed->m_id) != 0) {
        OsLogSerious("FixLocale wasn't called properly...");
        return OS_STS_FAIL;
    }
    if (installed->m_names.empty()) {
        OsLogDebug("Installed profile doesn't have locale information...");
        m_names.clear();
        return OS_STS_SUCCESS;
    }
    if (force || strcmp(GetLocaleText(nullptr), installed->GetLocaleText(nullptr)) != 0) {
        m_names.clear();
        return OS_STS_SUCCESS;
    }
    if (m_names.empty()) {
        m_names = installed->m_names;
        SetName(GetLocaleText("l_en_usa"));
    }
    return OS_STS_SUCCESS;
}

void CDbProfileItem::SetOnlyName(std::string name, const std::string& addition)
{
    while (COsString::SUtf8Len((name + addition).c_str()) > kDbProfileNameCharacters ||
           name.size() + addition.size() > kDbProfileNameBytes)
        do
            name.pop_back();
        while (!OsIsUtf8(name));
    m_names.clear();
    SetName((name + addition).c_str());
}

void CDbProfileItem::CopyDbProfileLocale(const CDbProfileItem* source)
{
    m_names = source->m_names;
}
