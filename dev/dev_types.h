#pragma once
// Numbers and records that the whole device session shares.

#include <cstdint>

#include "db/core/db_types.h"

// The status of every device operation. GetLexiconStatus gives the word that replies carry.
enum EDEVSTS : int32_t {
    DEV_STS_SUCCESS = 0,
    DEV_STS_FAIL = 1,
    DEV_STS_BADARG = 2,
    DEV_STS_BUSY = 3,
    DEV_STS_CALIBRATIONREQUIRED = 4,
    DEV_STS_CANCEL = 5,
    DEV_STS_CLEANGUIDES = 6,
    DEV_STS_COVEROPEN = 7,
    DEV_STS_CRITICALERROR = 8,
    DEV_STS_DISCONNECTED = 9,
    DEV_STS_DOUBLEDOCUMENT = 10,
    DEV_STS_ECDOCUSTOMLEARNFAIL = 11,
    DEV_STS_ENDOFJOB = 12,
    DEV_STS_ENDOFOUTPUT = 13,
    DEV_STS_LAMPSWARMINGUP = 14,
    DEV_STS_LOWMEMORY = 15,
    DEV_STS_NOFEEDERFOUND = 16,
    DEV_STS_NOIMAGEAVAILABLE = 17,
    DEV_STS_NOPRINTHEADFOUND = 18,
    DEV_STS_NOTCOMPLETE = 19,
    DEV_STS_NOTENOUGHCOLOR = 20,
    DEV_STS_NOTENOUGHPAGES = 21,
    DEV_STS_NOWHITEPATCHFOUND = 22,
    DEV_STS_PAPERJAM = 23,
    DEV_STS_PROCESSERROR = 24,
    DEV_STS_NOMEDIA = 25,
    DEV_STS_ENDOFSHEET = 26,
    DEV_STS_ENDOFMESSAGES = 27,
    DEV_STS_BLANKIMAGE = 28,
    DEV_STS_USERACTION = 29,
    DEV_STS_USERINPUT = 30,
    DEV_STS_NOTOWNER = 31,
    DEV_STS_LAST = 32,
};

// The front end that opens the device.
enum EDEVDRIVER : int32_t { DEV_DRIVER_APPLICATION = 1, DEV_DRIVER_WIA = 2, DEV_DRIVER_STI = 3 };

// The role of the image-processing host that is asked for, and how it is set up.
enum EDEVZIRIV : int32_t { DEV_ZIRIV_ACTIVE = 0, DEV_ZIRIV_PROCESSING = 1, DEV_ZIRIV_DRVLET = 2 };
enum EDEVZIRIVCONFIG : int32_t {
    DEV_ZIRIVCONFIG_NONE = 0,
    DEV_ZIRIVCONFIG_PROCESSING = 1,
    DEV_ZIRIVCONFIG_DRVLET = 2,
    DEV_ZIRIVCONFIG_CHAINED = 3,  // image processing, then the drvlet
};

enum EDEVWIAMODE : int32_t { DEV_WIAMODE_NONE = 0, DEV_WIAMODE_STI = 2 };

enum EDEVDLG : int32_t;         // which dialogue of the settings program a message belongs to
enum EDEVMSG : int32_t;         // the message
enum EDEVBUTTONS : int32_t;
enum EDEVEVENT : int32_t;       // what the front end is told through the driver event
enum EDEVSTOPACTION : int32_t;  // how a running scan ends
enum EDEVCMDTYPE : int32_t;

using DevMessageProc = void (*)(EDEVDLG dialog, EDEVMSG message, char* text, int number, EDEVBUTTONS buttons);
using DevCallback = EOSSTS (*)(void* data);

struct DevCallBackData {
    void* user;
    const char* text;
};
