#pragma once
// The saved settings profiles: the model's default (slot 0), the installed ones and the user's. Texts that it returns
// stand until the next report or Free.

#include "db/core/db_types.h"

class CDbProfileListImpl;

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
    void Remember();
    const char* GetCurrentProfileDirectory();
    bool IsProfileReadOnly();
    bool GetSyncProfileFolder();
    void ClearSyncProfileFolder();
    const char* ReportProfileList();
    const char* ProfileItem(int depth);
    const char* ReportProfileItem(int depth);
    void Free();
    void Dump();

    EOSSTS SetCurrent(const char* name);  // null: the current one, after the default cycle
    EOSSTS SetCurrentNonScanner(const char* name);
    EOSSTS Restore();
    EOSSTS Reset(bool fix);
    EOSSTS SetCurrent(const char* group, const char* data, unsigned size);
    bool IsProfileModified();
    EOSSTS UpdateShare(EDBID id);

    EOSSTS Create(const char* name, const char* data);
    EOSSTS Save();
    EOSSTS Rename(const char* from, const char* to);
    EOSSTS Delete(const char* name);
    EOSSTS RestoreInstalledProfiles(bool force);
    const char* ReportDataFile(const char* group);
    EOSSTS Export(const char* file, const char* user);
    EOSSTS Import(const char* file, bool all, const char* user);

private:
    CDbProfileListImpl* m_pdbprofilelistimpl;
};
