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

// What the driver does for its front end. It tells the log, where the device session reads it.
enum EDRVSTATE : int32_t {
    DRV_STATE_CLOSED = 1,
    DRV_STATE_OPEN = 3,
    DRV_STATE_SESSION = 4,  // other processes may use the scanner
    DRV_STATE_HELD = 5,
    DRV_STATE_SCANNING = 6,
    DRV_STATE_IMAGEOUT = 7,  // the front end holds an image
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

// Where the partner of such a host runs.
enum EDEVZIRIVCALL : int32_t {
    DEV_ZIRIVCALL_NONE = 0,
    DEV_ZIRIVCALL_INPROCESS = 1,
    DEV_ZIRIVCALL_QUARN = 2,    // in a process of its own
    DEV_ZIRIVCALL_DEFAULT = 3,  // the same
};

enum EDEVWIAMODE : int32_t { DEV_WIAMODE_NONE = 0, DEV_WIAMODE_STI = 2 };

// Which dialogue of the settings program a message belongs to.
enum EDEVDLG : int32_t {
    DEV_DLG_UNDEFINED = 0,
    DEV_DLG_CALIBRATE = 1,
    DEV_DLG_DIAGNOSTIC = 2,
    DEV_DLG_FIRMWAREDOWNLOAD = 3,
    DEV_DLG_MESSAGE = 4,
    DEV_DLG_POWERUP = 5,
    DEV_DLG_SCANNING = 6,
    DEV_DLG_DEVICESELECTION = 7,
};

// What a dialogue shows.
enum EDEVMSG : int32_t {
    DEV_MSG_UNDEFINED = 0,
    DEV_MSG_CANCELING = 1,
    DEV_MSG_CALIBRATING = 2,
    DEV_MSG_DONE = 3,  // closes the dialogue
    DEV_MSG_CLEAR = 4,
    DEV_MSG_DEVICEONLINE = 5,
    DEV_MSG_DEVICEOFFLINE = 6,
    DEV_MSG_DOWNLOADING = 7,
    DEV_MSG_FAILED = 8,
    DEV_MSG_INFORMATION = 9,
    DEV_MSG_MULTIFEED = 11,
    DEV_MSG_NOPAPER = 12,
    DEV_MSG_PAPERJAM = 13,
    DEV_MSG_SCANNING = 15,
    DEV_MSG_PROGRESS = 16,  // number: milliseconds
    DEV_MSG_SUCCESS = 17,
    DEV_MSG_WAITFORPAPER = 18,  // number: seconds
    DEV_MSG_LAMPSWARMING = 19,  // number: seconds
    DEV_MSG_WARNING = 20,
    DEV_MSG_ERROR = 21,
    DEV_MSG_TESTING = 35,
};

enum EDEVBUTTONS : int32_t {
    DEV_BUTTONS_NONE = 0,
    DEV_BUTTONS_OK = 1,
    DEV_BUTTONS_OKCANCEL = 3,
    DEV_BUTTONS_YESNO = 4,
};

// What the front end is told through the driver event.
enum EDEVEVENT : int32_t {
    DEV_EVENT_UNDEFINED = 0,
    DEV_EVENT_DEVICEBUTTON = 1,
    DEV_EVENT_DEVICEOFFLINE = 2,
    DEV_EVENT_DEVICEONLINE = 3,
    DEV_EVENT_IMAGEAVAILABLE = 4,
    DEV_EVENT_LAMPSWARMING = 5,
    DEV_EVENT_MULTIFEED = 6,
    DEV_EVENT_OPENCOMPLETE = 7,
    DEV_EVENT_PAPERJAM = 8,
    DEV_EVENT_UIBUTTON = 9,
    DEV_EVENT_IDMODIFIED = 10,
    DEV_EVENT_PNPCHANGE = 11,
    DEV_EVENT_LAST = 12,
};

// How a running scan ends.
enum EDEVSTOPACTION : int32_t {
    DEV_STOPACTION_STOPFEEDING = 1,  // images that are on their way still come
    DEV_STOPACTION_CANCEL = 2,
    DEV_STOPACTION_DISCONNECTED = 3,
};

// The answers of GetDeviceStatus.
inline constexpr int kDevAllOnline = 2;
inline constexpr int kDevNotAllOnline = 3;

enum EDEVCMDTYPE : int32_t { DEV_CMDTYPE_SET = 0, DEV_CMDTYPE_GET = 1 };

// The slots of the scanner's modules are those of EDBID_FIRMWARE; some operations also take none or both.
inline constexpr EDBID_FIRMWARE kDevNoModule = static_cast<EDBID_FIRMWARE>(0);
inline constexpr EDBID_FIRMWARE kDevAdf = DB_ID_FIRMWARE_ENUM_ADF;
inline constexpr EDBID_FIRMWARE kDevFlatbed = DB_ID_FIRMWARE_ENUM_FLATBED;
inline constexpr EDBID_FIRMWARE kDevBothModules = static_cast<EDBID_FIRMWARE>(3);
inline constexpr int kDevModuleSlots = 4;

// Room for a command to a scanner's module or to image processing, and for the reports that the session writes.
inline constexpr uint32_t kDevTaskBytes = 65536;

using DevMessageProc = void (*)(EDEVDLG dialog, EDEVMSG message, char* text, int number, EDEVBUTTONS buttons);
using DevCallback = EOSSTS (*)(void* data);

struct DevCallBackData {
    void* user;
    const char* text;
};
