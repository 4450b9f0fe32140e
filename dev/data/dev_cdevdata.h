#pragma once
// What is kept on disk about a scanner, by its serial number: its last known state, the counts of its troubles, the
// history of its scans, and a file that tells other programs that it is open here. Other processes and threads may write the
// same files: each is read and changed under a lock, or replaced as a whole.

#include "dev/data/dev_devicelog.h"
#include "dev/dev_types.h"

class CDatabase;
class CDev;
class CDriver;
class COsFile;
class COsSocket;
struct OsTimeRecord;

class CDevData {
public:
    // Each may be null, and stays its owner's.
    CDevData(CDriver* driver, CDatabase* database, CDev* dev);
    ~CDevData();
    CDevData(const CDevData&) = delete;
    CDevData& operator=(const CDevData&) = delete;

    // The online file is held open and locked until it is destroyed.
    EOSSTS CreateOnlineFile(EDBID_FIRMWARE firmware, CDatabase* database);
    void DestroyOnlineFile(EDBID_FIRMWARE firmware);
    EOSSTS UpdateDeviceXml(EDBID_FIRMWARE firmware, CDatabase* database, CDev* dev);
    EOSSTS IncrementAccumulators(EDBID_FIRMWARE firmware, bool addmultifeeds, int multifeeds, bool addpaperjams,
                                 int paperjams, bool addothererrors, int othererrors, CDatabase* database);
    EOSSTS CreateScanHistory(EDBID_FIRMWARE firmware, CDatabase* database, EDEVSTS outcome, const OsTimeRecord* start,
                             int multifeeds, int images, int pages, const std::string& sortrules = "");
    // The sorting rules in force, as a record of the history holds them; empty for a scanner that doesn't sort.
    static std::string PackSortRules(CDatabase* database);
    // 0 done, 257 no such file, 1 out can't be written. since: null for all records.
    EOSSTS UnpackScanHistory(const char* file, const char* out, const OsTimeRecord* since);

    // The bridge to an application that reads the data itself.
    void DevDataCommSetSocket(COsSocket* socket);
    static void* DevDataCommThreadLaunchpad(void* thread);
    void DevDataCommGetSocketInfo(const char** address, const char** port);

private:
    CDriver* m_driver = nullptr;
    CDatabase* m_database = nullptr;
    CDev* m_dev = nullptr;
    COsSocket* m_socket = nullptr;
    COsFile* m_online[kDevModuleSlots] = {};
};
