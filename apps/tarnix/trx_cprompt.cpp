#define OS_UNIT "trx_cprompt"

#include "apps/tarnix/trx_cprompt.h"

#include <iostream>
#include <map>

#include "apps/common/app_program.h"
#include "apps/tarnix/trx_document.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr char kPromptEnglish[] = "en_usa";

// Locales that begin otherwise than the tag of their language.
constexpr struct PromptLocale {
    const char* begin;
    const char* tag;
} kPromptLocales[] = {
    {"ja_", "jp_jpn"},   {"zh_CN", "ch_chn"}, {"zh_SG", "ch_chn"},
    {"zh_TW", "ch_twn"}, {"zh_HK", "ch_twn"}, {"zh_MO", "ch_twn"},
};

// Empty when no language of the texts has the locale.
std::string PromptLanguage(const std::string& locale)
{
    for (const auto& [begin, tag] : kPromptLocales)
        if (OsCfgStartsWith(locale, begin))
            return tag;
    for (const std::string& tag : CPrompt::Languages())
        if (OsCfgStartsWith(locale, tag.substr(0, tag.find('_') + 1)))
            return tag;
    return "";
}

void PromptPrint(FILE* stream, const std::string& text)
{
    fputs(text.c_str(), stream);
    fflush(stream);
}

}  // namespace

// ---- The texts ----

std::vector<std::string> CPrompt::Languages()
{
    std::vector<std::string> languages;
    COsXml xml;
    if (TrxLoadResource("LABELS", xml) == kAppSuccess && xml.NodeChild() == OS_STS_SUCCESS)
        TrxForEachChild(xml, [&](const std::string& name) {
            if (name != "label" && name != "comment")
                languages.push_back(name);
            return true;
        });
    return languages;
}

bool CPrompt::IsLanguage(std::string_view tag)
{
    return std::ranges::count(Languages(), tag) > 0;
}

int CPrompt::Load(const std::string& tag)
{
    if (tag.empty())
        return GetLanguageAndLoad();
    OsLogDebug("LANG forced to be <%s>", tag.c_str());
    return LabelsLoad(tag);
}

int CPrompt::GetLanguageAndLoad()
{
    char locale[64] = "";
    COsCfg::GetEnv("LANG", "", sizeof locale, locale);
    std::string tag = PromptLanguage(locale);
    if (!*locale)
        OsLogDebug("LANG is not set, so go with English");
    else if (tag.empty())
        OsLogDebug("not a language we support: %s", locale);
    if (tag.empty())
        tag = kPromptEnglish;
    OsLogDebug("LANG <%s>, using <%s>", locale, tag.c_str());
    return LabelsLoad(tag);
}

int CPrompt::LabelsLoad(const std::string& tag)
{
    m_labels.clear();
    COsXml xml;
    if (const int result = TrxLoadResource("LABELS", xml))
        return result;
    TrxForEachChild(xml, [&](const std::string& name) { return name != "item" || LoadNodeItem(xml, tag); });
    return kAppSuccess;
}

// A text that isn't translated is taken in English.
bool CPrompt::LoadNodeItem(COsXml& xml, const std::string& tag)
{
    std::map<std::string, std::string> texts;
    if (!TrxForEachChild(xml, [&](const std::string& name) { return texts.emplace(name, TrxContent(xml)), true; })) {
        OsLogError("no nodes found for 'item' section: %d", OS_STS_ENDOFLIST);
        return false;
    }
    for (const char* const needed : {"label", kPromptEnglish})
        if (!texts.contains(needed)) {
            OsLogError("no '%s' tag found for 'item': %d", needed, OS_STS_ENDOFLIST);
            return false;
        }
    std::string text = texts[tag];
    if (text.empty()) {
        OsLogError("'%s' is blank, so treat as not there", tag.c_str());
        if (tag == kPromptEnglish)
            return false;
        text = texts[kPromptEnglish];
    }
    m_labels.push_back({texts["label"], OsCfgReplaceAll(OsCfgReplaceAll(text, "\\n", "\n"), "@n", "\n")});
    return true;
}

const char* CPrompt::GetLabel(const char* name) const
{
    for (const Label& label : m_labels)
        if (OsCfgIsSame(label.name, name))
            return label.text.c_str();
    // What is said when the labels can't be loaded.
    if (name == std::string_view("Error_Fail"))
        return "An unexpected error has occurred (%d). Please check logs for more information.";
    return name;
}

// ---- Printing ----

std::string CPrompt::FormatList(const char* format, va_list values) const
{
    const char* const label = GetLabel(format);
    std::string text(static_cast<size_t>(std::max(0, COsString::StrVcprintf(label, values))), '\0');
    vsnprintf(text.data(), text.size() + 1, label, values);
    return text;
}

std::string CPrompt::Format(const char* format, ...) const
{
    va_list values;
    va_start(values, format);
    std::string text = FormatList(format, values);
    va_end(values);
    return text;
}

void CPrompt::StdOut(const char* format, ...) const
{
    va_list values;
    va_start(values, format);
    PromptPrint(stdout, FormatList(format, values));
    va_end(values);
}

void CPrompt::StdErr(const char* format, ...) const
{
    va_list values;
    va_start(values, format);
    PromptPrint(stderr, FormatList(format, values));
    va_end(values);
}

void CPrompt::PrintSeparation(const char* heading) const
{
    StdOut("\n\n\n\n\n%s------------------------------------------------\n", GetLabel(heading));
}

// ---- Asking ----

std::string CPrompt::GetResponseAny(const std::string& question) const
{
    constexpr size_t kLongest = 511;
    PromptPrint(stdout, question);
    std::string line;
    std::getline(std::cin, line);
    line.resize(std::min(line.size(), kLongest));
    OsLogDebug("response: <%s>", line.c_str());
    return line;
}

std::string CPrompt::GetResponseSpecific(const std::string& question, const char* standard,
                                         std::initializer_list<const char*> answers) const
{
    for (;;) {
        const std::string line = GetResponseAny(question);
        if (line.empty()) {
            OsLogDebug("%s - <default: %s>", question.c_str(), standard);
            return standard;
        }
        for (const char* const answer : answers)
            if (OsCfgIsSame(line, answer)) {
                OsLogDebug("%s - <%s>", question.c_str(), answer);
                return answer;
            }
        OsLogDebug("%s - <invalid: %s>", question.c_str(), line.c_str());
    }
}

bool CPrompt::GetYesNoIsYes(const std::string& question) const
{
    return GetResponseSpecific(question, "Y", {"Y", "N"}) == "Y" && !std::cin.fail();
}
