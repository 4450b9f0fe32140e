#pragma once
// What one open database holds. Only the files of CDatabase include this.

#include <vector>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_simulate.h"

// A value that only the scanner holds, as it was before a change.
struct DbToldValue {
    CDbDatum* datum;
    int32_t former;
};

struct DbModelText {
    char text[32];
};

struct DbDatabaseState {
    CDbLookup* lookup;
    CDbLabel* labels;
    CDbFrame* frame;
    CDbNotify* notify;  // belongs to the table of settings
    CDbVersion* version;
    CDbProfileList* profiles;
    CDbStamps* stamps;
    CDbConfig* config;
    CDbIa* ia;  // created by the default cycle for models that have image addresses
    CDbSorter* sorter;
    DbFlatbed* flatbed;
    std::vector<DbToldValue>* told;  // all such changes, the latest last
    COsXmlTask* reply;
    int32_t taskid;
    int32_t replyid;
    char imageaddresserror[1024];
    char printererror[1024];
    EDBSCANSOURCE scansource;
    bool feederempty;    // and the flatbed scans in its place
    int32_t copyimages;  // the next CopyImagesDifferent(false) copies settings between the images
    bool setalways;      // an unchanged value is set all the same
    DbOverride override;
    EDBID_FIRMWARE firmware;  // the module for which the next device settings are built
    DbEcdoCustomSettings ecdocustomsettings;
    struct {
        char* text;
        size_t size;
    } data[2];
    DbModelText modelname[5];
    DbModelText wire[5];
    char encryptionprofile[2048];
    char* interfaceopen;
    DbDebug debug;
    DbSimulate simulate[2];  // asked for, and offered by the scanner module
    DbColorTableHeader colortables;
    DbEcdoHeader ecdo;
    DbEcdoCustomHeader ecdocustom;
};
