#pragma once
// The document of a profile in its parts. A command changes the part that it is about; all else stays in the file as it
// stands there, also what only another scanner of the family has.

#include <string>
#include <string_view>
#include <vector>

#include "db/profiles/db_profiles.h"

class DbProfileParts {
public:
    // False when there is no document that can be read.
    bool Read(const std::string& path);
    bool Take(std::string_view document);

    EOSSTS Save(const char* filename) const;
    std::string Text() const;  // with the zero byte that belongs to it

    // Of the header. A text is written as CDATA, a word as it is.
    void SetText(const std::string& element, const std::string& text);
    void SetWord(const std::string& element, const std::string& word);
    void DropNames();  // those by language

    void TakeHeader(const DbProfileParts& former) { m_header = former.m_header; }
    void TakeSettings(const DbProfileParts& former);  // with all but the header
    // Takes over the settings and the kinds of sorting rules that this scanner doesn't have.
    void KeepUnknown(const DbProfileParts& former, CDatabase* database);

    bool HasSettings() const { return !m_settings.empty(); }

private:
    struct Part {
        std::string name;  // of the element; of a setting its keyword
        std::string text;  // with its tags
    };
    struct Setting {
        std::string keyword;
        std::vector<Part> values;  // the machine's, or one for each image
    };

    bool Take(const DbProfileText& file);
    void SetHeader(const std::string& element, const std::string& content);

    std::vector<Part> m_header;
    std::vector<Setting> m_settings;
    std::string m_rules;         // of sorting
    std::vector<Part> m_others;  // what a later driver may have added
};
