#pragma once
// The console in the user's language. Every text that it is given is first looked up as a label of prompts.tsv; one that is
// none is printed as it stands. A label's text is a printf format: what a user typed is only ever an argument.

#include <cstdarg>
#include <cstdio>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

class COsXml;

class CPrompt {
public:
    static std::vector<std::string> Languages();  // the columns of prompts.tsv: "de_deu", ...
    static bool IsLanguage(std::string_view tag);
    int Load(const std::string& tag);  // an empty tag: the language of LANG
    const char* GetLabel(const char* name) const;

    std::string Format(const char* format, ...) const;
    void StdOut(const char* format, ...) const;
    void StdErr(const char* format, ...) const;
    void PrintSeparation(const char* heading = "") const;

    // These ask with a finished text: use Format. At the end of the input the answer is the empty line, the default, and no.
    std::string GetResponseAny(const std::string& question) const;
    std::string GetResponseSpecific(const std::string& question, const char* standard,
                                    std::initializer_list<const char*> answers) const;
    bool GetYesNoIsYes(const std::string& question) const;

private:
    struct Label {
        std::string name;
        std::string text;
    };

    int GetLanguageAndLoad();
    int LabelsLoad(const std::string& tag);
    bool LoadNodeItem(COsXml& xml, const std::string& tag);
    std::string FormatList(const char* format, va_list values) const;

    std::vector<Label> m_labels;
};
