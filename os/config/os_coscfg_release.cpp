#define OS_UNIT "os_coscfg"
// Which Linux distribution this is, from the files by which distributions tell.

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"

namespace {

// Numbers that reports and rules know the distributions by.
enum : int {
    RELEASE_OTHER = 1,
    RELEASE_CENTOS,
    RELEASE_DEBIAN,
    RELEASE_FEDORA,
    RELEASE_GENTOO,
    RELEASE_KYLIN,
    RELEASE_MANDRAKE,
    RELEASE_NEOKYLIN,
    RELEASE_REDHAT,
    RELEASE_SLACKWARE,
    RELEASE_SUSE,
    RELEASE_UBUNTU,
    RELEASE_UOS,
    RELEASE_YELLOWDOG,
};

// "22.04.3" gives 2204.
std::string ReleaseDigits(const char* version)
{
    char* end = nullptr;
    const long major = strtol(version, &end, 10);
    const long minor = *end == '.' ? strtol(end + 1, nullptr, 10) : 0;
    char digits[48];
    snprintf(digits, sizeof digits, "%02ld%02ld", major, minor);
    return digits;
}

constexpr struct {
    std::string_view name;
    int distribution;
} kReleaseNames[] = {
    {"debian", RELEASE_DEBIAN}, {"fedora", RELEASE_FEDORA},       {"gentoo", RELEASE_GENTOO},
    {"kylin", RELEASE_KYLIN},   {"mandrake", RELEASE_MANDRAKE},   {"neokylin", RELEASE_NEOKYLIN},
    {"redhat", RELEASE_REDHAT}, {"slackware", RELEASE_SLACKWARE}, {"ubuntu", RELEASE_UBUNTU},
    {"uos", RELEASE_UOS},       {"yellowdog", RELEASE_YELLOWDOG},
};

int ReleaseDistributionOf(const std::string& name)
{
    if (name.find("suse") != std::string::npos)
        return RELEASE_SUSE;
    for (const auto& known : kReleaseNames)
        if (known.name == name)
            return known.distribution;
    return RELEASE_OTHER;
}

// Files of systems that are older than os-release. Looked for in this order.
enum class ReleaseForm { kExists, kVersionLine, kAfterRelease, kNeoKylin };
constexpr struct {
    const char* path;
    int distribution;
    ReleaseForm form;
    const char* name;
} kReleaseFiles[] = {
    {"/etc/SuSE-release", RELEASE_SUSE, ReleaseForm::kVersionLine, "suse"},
    {"/etc/mandrake-release", RELEASE_MANDRAKE, ReleaseForm::kAfterRelease, "mandrake"},
    {"/etc/centos-release", RELEASE_CENTOS, ReleaseForm::kAfterRelease, "centos"},
    {"/etc/fedora-release", RELEASE_FEDORA, ReleaseForm::kAfterRelease, "fedora"},
    {"/etc/redhat-release", RELEASE_REDHAT, ReleaseForm::kAfterRelease, "redhat"},
    {"/etc/slackware-release", RELEASE_SLACKWARE, ReleaseForm::kExists, nullptr},
    {"/etc/debian-release", RELEASE_DEBIAN, ReleaseForm::kExists, nullptr},
    {"/etc/system-release", RELEASE_NEOKYLIN, ReleaseForm::kNeoKylin, "neokylin"},
    {"/etc/yellowdog-release", RELEASE_YELLOWDOG, ReleaseForm::kExists, nullptr},
    {"/etc/gentoo-release", RELEASE_GENTOO, ReleaseForm::kExists, nullptr},
};

// Where the version begins in an old release file; null when the file has none.
const char* ReleaseFindOldVersion(ReleaseForm form, const char* text)
{
    const auto firstDigit = [](const char* from) { return from + strcspn(from, "0123456789\r\n"); };
    if (form == ReleaseForm::kVersionLine) {
        const char* const line = strstr(text, "VERSION");
        return line ? firstDigit(line) : nullptr;
    }
    if (form == ReleaseForm::kAfterRelease) {
        const char* const word = strstr(text, "release");
        return word ? firstDigit(word) : nullptr;
    }
    for (const char* word = text; *word; word += strcspn(word, " \t\r\n")) {
        word += strspn(word, " \t\r\n");
        if (isdigit(static_cast<unsigned char>(*word)))
            return word;
    }
    return nullptr;
}

void ReleaseLoadOld(OsCfgRelease& info)
{
    for (const auto& file : kReleaseFiles) {
        char text[sizeof(OsCfgRelease::szText)];
        if (OsCfgReadText(file.path, text, sizeof text) < 0)
            continue;
        if (file.form == ReleaseForm::kNeoKylin && *text && !strcasestr(text, "NeoKylin"))
            continue;
        info.iDistribution = file.distribution;
        if (const char* const version = file.name ? ReleaseFindOldVersion(file.form, text) : nullptr;
            version && isdigit(static_cast<unsigned char>(*version)))
            snprintf(info.szName, sizeof info.szName, "%s%s", file.name, ReleaseDigits(version).c_str());
        return;
    }
}

}  // namespace

bool OsCfgParseRelease(std::string_view text, std::string_view nameKey, std::string_view versionKey, char* name, size_t size,
                       int& distribution)
{
    std::string found = OsCfgLower(OsCfgTrim(OsCfgLineValue(text, nameKey)));
    std::erase_if(found, [](char c) { return c == '"' || c == '\''; });
    std::string version = OsCfgLower(OsCfgLineValue(text, versionKey));
    version.resize(std::min(version.size(), version.find_first_of(" _")));
    std::erase_if(version, [](char c) { return c == '"' || c == '\'' || c == 'v'; });
    if (found.empty() || version.empty())
        return false;
    snprintf(name, size, "%s%s", found.c_str(), ReleaseDigits(version.c_str()).c_str());
    distribution = ReleaseDistributionOf(found);
    return true;
}

void OsCfgFindRelease(OsCfgRelease& info)
{
    constexpr struct {
        const char* path;
        std::string_view nameKey;
        std::string_view versionKey;
    } kFiles[] = {{"/etc/os-release", "NAME=", "VERSION="}, {"/etc/lsb-release", "DISTRIB_ID=", "DISTRIB_RELEASE="}};
    for (const auto& file : kFiles) {
        char text[sizeof(OsCfgRelease::szText)];
        if (OsCfgReadText(file.path, text, sizeof text) <= 0)
            continue;
        std::replace_if(text, text + strlen(text), [](char c) { return c == '\r' || c == '\n'; }, '\t');
        strcpy(info.szText, text);
        if (OsCfgParseRelease(text, file.nameKey, file.versionKey, info.szName, sizeof info.szName, info.iDistribution))
            return;
    }
    ReleaseLoadOld(info);
}
