#pragma once
// The texts that the driver shows, in one language. Loading a language also gives every capability and value of the lookup
// its label.

#include "db/core/db_types.h"

class CDbLabelImpl;

class CDbLabel {
public:
    CDbLabel();
    ~CDbLabel();
    CDbLabel(const CDbLabel&) = delete;
    CDbLabel& operator=(const CDbLabel&) = delete;

    // Loads the texts of the locale's current language, unless they are loaded already.
    void Open();
    void Close();

    // Index -1: the text of the key, or null. Else the label at that place in the order of the keys, as key and text with
    // a NUL after each, valid until the next such call; null past the end.
    const char* Get(const char* key, int index);

    // Writes all labels to a text file in the folder, or in the log folder.
    void Dump(const char* folder);

private:
    CDbLabelImpl* m_pdblabelimpl;
};
