#pragma once
// The saved settings profiles: the model's default (slot 0), the installed ones and the user's. Texts that it returns
// stand until the next report or Free.

#include "db/core/db_types.h"

class CDbProfileListImpl;
struct DbChosenProfile;

// What an installation may forbid (configuration value ForceProfileConfig).
enum EDBPROFILECONFIG : int32_t {
    DB_PROFILECONFIG_HIDEDEFAULT = 1,
    DB_PROFILECONFIG_LOCKPROFILES = 8,
    DB_PROFILECONFIG_LOCKEXPORT = 16,
    DB_PROFILECONFIG_LOCKPROFILESRESET = 32,
    DB_PROFILECONFIG_LOCKIMPORT = 64,
    DB_PROFILECONFIG_SKIPSCANNERPROFILES = 256,
    DB_PROFILECONFIG_STARTNONSCANNER = 512,
    DB_PROFILECONFIG_READONLYRESET = 1024,
    DB_PROFILECONFIG_ALL = 0x7FF,
};

class CDbProfileList {
public:
    CDbProfileList(CDatabase* database, unsigned capacity);
    ~CDbProfileList();
    CDbProfileList(const CDbProfileList&) = delete;
    CDbProfileList& operator=(const CDbProfileList&) = delete;

    EOSSTS Load(const char* text);
    static int CheckConfig(EDBPROFILECONFIG mask);
    void FilterProfilesByType(const char* type);
    const char* GetCurrentProfileDirectory();
    bool IsProfileReadOnly();
    bool GetSyncProfileFolder();
    void ClearSyncProfileFolder();
    const char* ReportProfileList();
    const char* ProfileItem(int depth);
    const char* ReportProfileItem(int depth);
    void Free();
    void Dump();

    // By stored name. Null or empty: the current profile again; right after a load, which takes no name, the first choice.
    EOSSTS SetCurrent(const char* name);
    // What a session has when nobody names a profile: the default one, whatever the user calls his version of it. Where he
    // has deleted that, the first of the list.
    EOSSTS SetFirst();
    EOSSTS SetCurrentNonScanner(const char* name);  // a profile that wasn't made by the driver; 3 when there is none
    DbChosenProfile KeepChosen();
    // False when the profile has been saved since, or has gone: then the database says what the current one holds now.
    bool PutBackChosen(const DbChosenProfile& kept);
    EOSSTS Reset(bool toresource);
    // The first bytes of a profile document in a file; some groups only change the values that they hold.
    EOSSTS SetCurrent(const char* group, const char* filename, unsigned size);
    bool IsProfileModified();
    EOSSTS UpdateShare(EDBID id);
    void NoteCounted();  // numbers of the current profile have counted on

    // 4: a refused name, picture or profile; 14: read-only, unsaved changes or locked; 1: any other failure.
    EOSSTS Create(const char* name, const char* graphicfilename);
    EOSSTS Save();
    EOSSTS Rename(const char* name, const char* graphicfilename);  // null keeps; an empty picture clears
    EOSSTS Delete(const char* next);                               // the current one; next is chosen afterwards
    EOSSTS RestoreInstalledProfiles(bool resetshare);
    const char* ReportDataFile(const char* group);
    EOSSTS Export(const char* package, const char* user);
    EOSSTS Import(const char* package, bool noreload, const char* user);

private:
    CDbProfileListImpl* m_pdbprofilelistimpl;
};
