#pragma once
// Numbers and records that the whole capability database shares. The capabilities, their values, bins and access kinds
// come from the catalogue (db/data) through the generated db_def.h.

#include <cstddef>
#include <cstdint>
#include <iterator>

#include "db/built/db_def.h"
#include "os/core/os_def.h"

class CDatabase;
class CDbDatum;
class COsXmlTask;
class CDev;

// What the database's operations answer: the numbers of EOSSTS, some with a meaning of their own.
using EDBSTS = int32_t;
inline constexpr EDBSTS DB_STS_SUCCESS = 0;
inline constexpr EDBSTS DB_STS_FAIL = 1;
inline constexpr EDBSTS DB_STS_BADVALUE = 4;
inline constexpr EDBSTS DB_STS_BADCONTAINER = 6;
inline constexpr EDBSTS DB_STS_BADARG = 13;
inline constexpr EDBSTS DB_STS_NOTMODIFIABLE = 14;

inline constexpr int kDbWindows = 11;  // window 0 holds every setting, 1 to 10 copies of the window-level ones
inline constexpr int kDbLastId = DB_ID_LAST;
inline constexpr int kDbIds = kDbLastId + 1;  // the capabilities between two sentinels
inline constexpr int kDbBins = DB_BIN_LAST;

inline constexpr const char* kDbBinNames[] = {"DB_BIN_SEARCH",       "DB_BIN_MACHINE",     "DB_BIN_BITONAL_FRONT",
                                              "DB_BIN_BITONAL_REAR", "DB_BIN_COLOR_FRONT", "DB_BIN_COLOR_REAR"};
static_assert(std::size(kDbBinNames) == kDbBins);

// A sheet can give four images, each with a bin of its own: bitonal and colour, of each side.
// clang-format off
inline bool DbIsBitonalBin(int bin) { return bin == DB_BIN_BITONAL_FRONT || bin == DB_BIN_BITONAL_REAR; }
inline bool DbIsColorBin(int bin) { return bin == DB_BIN_COLOR_FRONT || bin == DB_BIN_COLOR_REAR; }
inline bool DbIsImageBin(int bin) { return DbIsBitonalBin(bin) || DbIsColorBin(bin); }
inline bool DbIsFrontBin(int bin) { return bin == DB_BIN_BITONAL_FRONT || bin == DB_BIN_COLOR_FRONT; }
inline bool DbIsRearBin(int bin) { return bin == DB_BIN_BITONAL_REAR || bin == DB_BIN_COLOR_REAR; }
// clang-format on

// The values of a capability that is either off or on.
inline constexpr int kDbFalse = 1;
inline constexpr int kDbTrue = 2;

// Settings that belong to a profile have one of these group bits.
inline constexpr uint32_t kDbProfileGroups = 0x7021FFFF;

// Flags of the database's state word; number n is bit 1 << n.
enum EDBSTATE : int32_t {
    DB_STATE_DEVICEEXCHANGE = 1,  // an exchange with the scanner runs: value callbacks do nothing
    DB_STATE_FIXCURRENT = 2,      // the current-value cycle runs
    DB_STATE_PROFILE = 3,         // profile values are applied: read-only settings may change
    DB_STATE_COMMAND = 4,         // get, set, setmany or reset runs: unchanged values are stored too
    DB_STATE_GUI = 5,             // the user-interface dispatcher works
    DB_STATE_PREVIEW = 6,
    DB_STATE_DIAGNOSTIC = 7,
    DB_STATE_ATTRIBUTES = 8,
    DB_STATE_SCANLEARN = 9,
    DB_STATE_GUISET = 11,
    DB_STATE_CUSTOMLEARN = 12,
    DB_STATE_PREVIEWRESCAN = 13,
    DB_STATE_GUIREPORT = 14,
    DB_STATE_ASSISTANT = 15,
    DB_STATE_SET = 16,
};

enum EDBCALLBACK : int32_t {
    DB_CALLBACK_GETLONG = 1,
    DB_CALLBACK_GETSTRING = 2,
    DB_CALLBACK_SETLONG = 3,
    DB_CALLBACK_SETSTRING = 4,
    DB_CALLBACK_LOAD = 5,
};

struct DbCallbackBlock {
    CDbDatum* datum;
    CDatabase* database;
    void* user;
};
using DbCallback = EOSSTS (*)(DbCallbackBlock*);

// Kinds of change marks; combinable.
enum EDBNOTIFY : int32_t {
    DB_NOTIFY_VALUE = 1,
    DB_NOTIFY_ACCESS = 2,
    DB_NOTIFY_CONSTRAINT = 4,
    DB_NOTIFY_PROFILES = 8,
    DB_NOTIFY_SIDES = 16,
    DB_NOTIFY_IMAGES = 32,
};

// Which part of the scanner a key of the model configuration speaks of.
enum EDBCONFIGTARGET : int32_t {
    DB_CONFIGTARGET_UNDEFINED = 0,
    DB_CONFIGTARGET_MODEL = 1,
    DB_CONFIGTARGET_ADF = 2,      // keys ending "_adf"
    DB_CONFIGTARGET_FLATBED = 3,  // keys ending "_flatbed"
    DB_CONFIGTARGET_LAST = 4,
};

enum EDBSCANSOURCE : int32_t {
    DB_SCANSOURCE_NONE = 1,
    DB_SCANSOURCE_ADF = 3,
    DB_SCANSOURCE_FLATBED = 4,
};

enum EDBAPI : int32_t { DB_API_UNDEFINED = 0, DB_API_DRIVER = 1 };
enum EDBLOADMETHOD : int32_t { DB_LOADMETHOD_UNDEFINED = 0, DB_LOADMETHOD_RESOURCE = 1 };

// Choices of the session's override commands; 0 is none.
struct DbOverride {
    int32_t documenttype;
    int32_t ecdo;
    int32_t ecdocustom;
};

// What learning a dropout takes over from the settings of the image, and the colour's name.
struct DbEcdoCustomSettings {
    int32_t imageformat;
    int32_t documenttype;
    int32_t mediatype;
    int32_t xresolution;
    int32_t halftones;
    int32_t contrast;
    int32_t threshold;
    int32_t brightness;
    char name[512];
};

// One colour table of the scanner. Entry 0 is the head; an entry with value 0 ends the list.
struct DbColorTable {
    char text[512];
    char name[64];
    int32_t value;
    int32_t number;  // in the head: the default value
    uint64_t reserved;
    char kind[16];
    char label[64];
};
struct DbColorTableHeader {
    DbColorTable table[64];
};

// One dropout colour of the scanner. Entry 0 is "(none)"; an entry with an empty name ends the list.
struct DbEcdo {
    int32_t value;
    char name[255];  // as the feeder calls it
    char nameflatbed[255];
    char text[1024];     // shown to the user
    char algorithm[64];  // "pmcdo": several colours
    char pad[2];
};
static_assert(sizeof(DbEcdo) == 1604);

// One entry more than a scanner can fill, so that a full list still ends.
struct DbEcdoHeader {
    DbEcdo ecdo[64];
};
struct DbEcdoCustomHeader {
    DbEcdo ecdo[11];
};
