#pragma once
// What the lookup knows of one capability: its names towards the user interface, the scanner and host applications, and
// the values of an enumeration. Filled by CDbLookup; the labels point into the texts of the loaded language.

#include <cstdint>

struct DbLookup2Enum {
    const char* symbol;  // "DB_ID_..._ENUM_..."
    int32_t value;
    const char* lexicon;
    const char* label;  // "???" without a translation
};

struct DbLookup2 {
    const char* symbol;  // "DB_ID_..."
    uint32_t id;
    const char* lexicon;        // keyword of the user interface, the scanner module and the labels
    uint32_t groups;            // EDBGROUP bits
    const char* driverlexicon;  // keyword of host tasks and profiles; empty: not reachable by them
    const char* label;
    int32_t enumcount;
    DbLookup2Enum* enums;  // the record's part of one array
    bool dynamic;          // enums and their keywords were built at run time and belong to the record
};
