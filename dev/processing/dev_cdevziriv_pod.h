#pragma once
// What a CDevZiriv holds. Only its own files include this.

#include <atomic>
#include <chrono>
#include <mutex>
#include <string>

#include "dev/processing/dev_cdevziriv.h"

class COsFile;
class COsSocket;
class COsThread;
class CPassthroughQuarn;
class CReportImage;

struct DevZirivPod {
    std::string name;
    CDatabase* database = nullptr;  // not owned
    EDEVZIRIV role = DEV_ZIRIV_PROCESSING;
    EDBID_FIRMWARE firmware = DB_ID_FIRMWARE_ENUM_ADF;

    // What the scanner has; empty: none.
    std::string zirivadf;
    std::string drvletadf;
    std::string zirivflatbed;
    std::string drvletflatbed;

    EDEVZIRIVCONFIG config = DEV_ZIRIVCONFIG_NONE;
    bool inuse = false;               // the host in use of its slot
    CDevZiriv* drvlethost = nullptr;  // gets what this host has got and answered; not owned
    const char* tagto = "";
    const char* tagfrom = "";

    // The partner, and one exchange with it at a time. Locks are taken from top to bottom: the one of the process (see
    // ZuvOrare), this one, that of the linked host.
    std::mutex exchangelock;
    EDEVZIRIVCALL call = DEV_ZIRIVCALL_DEFAULT;
    std::atomic<EDEVZIRIVCALL> loaded{DEV_ZIRIVCALL_NONE};
    const char* (*zuvorare)(const char*) = nullptr;
    COsFile* library = nullptr;
    int taskid = 0;
    bool owed = false;                  // a reply is still to come, for a task that nobody waits for any more
    std::string owedend;                // the last characters that have come of it
    std::atomic<bool> gone{false};      // it runs, but can't be talked to any more
    std::atomic<long long> awaited{0};  // since when it has owed an answer, in milliseconds; 0: it doesn't

    // Other threads look whether the process runs, and end a wait for it.
    std::mutex partnerlock;
    COsThread* thread = nullptr;
    COsSocket* socket = nullptr;

    // The readers of replies, used by one thread at a time.
    std::mutex replylock;
    CReportImage* reportimage = nullptr;
    CPassthroughQuarn* passthroughquarn = nullptr;

    // What has been begun and not ended
    std::atomic<bool> sessionbegun{false};
    std::atomic<bool> resourcebegun{false};
    std::atomic<bool> setupbegun{false};
    std::atomic<bool> scanbegun{false};
    std::atomic<bool> scanendpending{false};

    std::atomic<bool> skipimageprocessing{false};  // of the current scan
    std::atomic<bool> useimageprocessing{false};
};

// Lasts as long as the partner owes an answer.
class DevZirivWait {
public:
    explicit DevZirivWait(DevZirivPod& pod) : m_pod(pod) { pod.awaited = Now(); }
    ~DevZirivWait() { m_pod.awaited = 0; }
    DevZirivWait(const DevZirivWait&) = delete;
    DevZirivWait& operator=(const DevZirivWait&) = delete;

    static long long Now()
    {
        using namespace std::chrono;
        return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    }

private:
    DevZirivPod& m_pod;
};

// The record of one thread that starts a partner. It lives as long as the load.
struct DevZirivLoadHelperData {
    const char* name;
    COsThread* thread;
    CDevZiriv* host;
    EDEVSTS result;
    bool longwait;
    std::string quarn;
    std::string drvlet;
    std::string library;
};

// Functions of the application that may change what is sent and answered. They are told with the session's configuration
// data, by their addresses, and stay for the life of the process.
enum EDEVZIRIVMODIFIER : int {
    DEV_ZIRIVMODIFIER_ZIRIVTASK = 0,
    DEV_ZIRIVMODIFIER_ZIRIVREPLY = 1,
    DEV_ZIRIVMODIFIER_DRVLETTASK = 2,
    DEV_ZIRIVMODIFIER_DRVLETREPLY = 3,
    DEV_ZIRIVMODIFIER_LAST = 4,
};
void DevZirivReadModifiers(const char* configuration);
// The changed text; null when it stays as it is. A task has no reply.
const char* DevZirivModify(EDEVZIRIVMODIFIER modifier, EDBID_FIRMWARE firmware, const char* task, const char* reply);
