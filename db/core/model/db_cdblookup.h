#pragma once
// The names of every capability and of its values: found by id, by keyword (<c>: user interface, scanner module, labels)
// and by driver keyword (<l>: host tasks, profiles). Read once from the driver's LOOKUP resource, or from a text.

#include "db/core/db_lookup2.h"
#include "db/core/db_types.h"

class CDbLookupImpl;

// The records of the open database are write-protected. They can be changed for as long as this stands.
class DbLookupUnlock {
public:
    DbLookupUnlock();
    ~DbLookupUnlock();
    DbLookupUnlock(const DbLookupUnlock&) = delete;
    DbLookupUnlock& operator=(const DbLookupUnlock&) = delete;

private:
    DbLookup2* m_records;
};

class CDbLookup {
public:
    CDbLookup();
    ~CDbLookup();
    CDbLookup(const CDbLookup&) = delete;
    CDbLookup& operator=(const CDbLookup&) = delete;

    // From the text, when one is given, else from the resource "LOOKUP" of the file. With bind every setting of the
    // process's table gets its record.
    EOSSTS Open2(EDBAPI api, const char* file, const void* text, unsigned long length, bool bind);

    // Null when there is none. Keywords are compared exactly.
    DbLookup2* FindEdbid(EDBID id);
    DbLookup2* FindLexicon(const char* lexicon);
    DbLookup2* FindDriverLexicon(const char* lexicon);

    // The first value of a record that matches, or null.
    DbLookup2Enum* FindDbEnum(const DbLookup2* lookup, int value);
    DbLookup2Enum* FindDbEnumIndex(const DbLookup2* lookup, int index);
    DbLookup2Enum* FindLexiconEnum(const DbLookup2* lookup, const char* lexicon);
    DbLookup2Enum* FindLabelEnum(const DbLookup2* lookup, const char* label);

    // Writes everything to a text file in the log folder.
    void Dump(const char* name);

private:
    CDbLookupImpl* m_pdblookupimpl;
};
