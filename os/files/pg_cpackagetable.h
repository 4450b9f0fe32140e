#pragma once
// The table at the begin of a package file, behind its version byte. The files' data follow it, back to back.

#include <cstdint>
#include <cstring>
#include <string>

#include "os/files/pg_cpackage.h"

enum EPGTYPE : uint32_t {
    PG_TYPE_COLORTABLE = 1,
    PG_TYPE_FIRMWARE = 2,
    PG_TYPE_GAMMATABLE = 3,
    PG_TYPE_INFO = 4,
    PG_TYPE_LANGUAGE = 5,
    PG_TYPE_MISCELLANEOUS = 6,
    PG_TYPE_REBOOT = 7,
    PG_TYPE_GAMMA = 8,
    PG_TYPE_COLOR_YCC = 9,
    PG_TYPE_COLOR_CC = 10,
    PG_TYPE_ECDO = 11,
    PG_TYPE_MCDO = 12,
};

struct PgPackageRecord {
    uint32_t model;
    uint32_t type;  // EPGTYPE
    char description[64];
    char version[32];
    uint8_t reserved[152];
};
static_assert(sizeof(PgPackageRecord) == 256);

struct PgFileRecord {
    char name[64];         // empty behind the last file
    uint32_t type;         // EPGTYPE
    uint32_t destination;  // EPGDESTINATION
    uint32_t offset;
    uint32_t size;
    char description[64];
    char version[32];
    uint8_t contentsversion[16];
    uint8_t reserved[64];
};
static_assert(sizeof(PgFileRecord) == 256);

constexpr int kPgMaxFiles = 127;

struct PgTable {
    PgPackageRecord package;
    PgFileRecord files[kPgMaxFiles];
};
static_assert(sizeof(PgTable) == 32768);

constexpr uint8_t kPgVersion = 1;
constexpr uint32_t kPgFirstData = sizeof(kPgVersion) + sizeof(PgTable);

// One package at a time is open in a process.
extern PgTable s_apgfileheader;

// A text of a record, which may fill its field to the last byte.
template <size_t Size>
std::string PgText(const char (&field)[Size])
{
    return {field, strnlen(field, Size)};
}
