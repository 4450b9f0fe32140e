#define OS_UNIT "db_id_stamptexttemplate"
// What the stamp's lines consist of, one letter for each part: 1 to 6 a message, Y the date, T the time, S the counter, N
// the next line and Z nothing.

#include <cctype>
#include <string>

#include "db/items/stamp/db_stamp.h"

// In capitals, with no more than three lines. It keeps its length.
static std::string Normalized(const char* text)
{
    constexpr int kLineBreaks = 2;
    std::string normalized;
    size_t length = 0;
    for (int breaks = 0; text[length]; ++length) {
        const char letter = static_cast<char>(toupper(static_cast<unsigned char>(text[length])));
        if (letter != 'N' || ++breaks <= kLineBreaks)
            normalized += letter;
    }
    normalized.resize(length, 'Z');
    return normalized;
}

EDBSTS CSTAMPTEXTTEMPLATE::FixDefault()
{
    return DbStampSupported(this);
}

EDBSTS CSTAMPTEXTTEMPLATE::FixCurrent()
{
    if (DbWasModified({DB_ID_STAMPTEXTTEMPLATE}))
        SetCurrentString(Normalized(GetCurrentString()).c_str());
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTTEMPLATE::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTTEMPLATE::Validate(EDBID_WINDOW, const char* text)
{
    return DbCheckStampText({DB_ID_STAMPTEXTTEMPLATE, 0, text});
}
