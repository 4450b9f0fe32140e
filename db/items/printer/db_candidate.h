#pragma once
// A printed or stamped text is made of many settings. To check one of them, the text is built with its new value among the
// current ones of the others.

#include "db/items/db_rules.h"

struct DbCandidate {
    int id;
    int number;
    const char* text = nullptr;

    int Number(EDBID which, int otherwise = 0) const { return which == id ? number : DbValue(which, otherwise); }
    // Null for an unsupported setting.
    const char* Text(int which) const
    {
        if (which == id)
            return text;
        CDbDatum* const datum = DbItems()->Find(static_cast<EDBID>(which));
        return datum ? datum->GetCurrentString() : nullptr;
    }
};
