#pragma once
// The state of a scan: what its beginning chose, and how far it has come.

#include <atomic>
#include <chrono>
#include <string>

#include "dev/dev_sharedtext.h"
#include "dev/dev_types.h"
#include "os/core/threads/os_cossync.h"
#include "os/core/threads/os_costhread.h"

class CDevPrimary;
class CDevSecondary;
class COsImage;

// Who made an image, and keeps it until its image end.
enum EDEVPRODUCER : int { DEV_PRODUCER_NONE = 0, DEV_PRODUCER_DEVICE = 1, DEV_PRODUCER_ZIRIV = 2, DEV_PRODUCER_DRVLET = 3 };

// Which images of one camera count as blank.
struct DevBlankPage {
    int size = 0;
    int content = 0;
    EDBID_BLANKPAGEMODE mode = DB_ID_BLANKPAGEMODE_ENUM_NONE;
};

// Where an image stands in the session. One set counts what the scanner delivers, one what image processing does.
struct DevCounters {
    std::atomic<int> image{1};  // number of the next image
    std::atomic<int> page{1};
    std::atomic<int> pageimage{1};  // number of the next image of its page
    std::atomic<int> pageside{0};

    void CountImage()
    {
        ++image;
        ++pageimage;
    }
};

struct DevStatistics {
    int lastimage = 0;
    std::atomic<int> delivered{0};  // since the scan began
    int remaining = 0;
    int seconds = 0;
    long long start = 0;  // seconds since 1970; 0: not started
    long long bytes = 0;
    long long bytespersecond = 0;
    unsigned long long smallest = 0;  // 0: none yet
    unsigned long long largest = 0;
    long long average = 0;
    DevSharedText<512> page;
    DevSharedText<512> sheet;
};

struct DevScan {
    // Both exist from scan begin to scan end. Use and take them under the lock.
    COsThread* thread = nullptr;
    COsSync* event = nullptr;
    OsSpinWord threadlock = nullptr;
    COsThread stopper;  // asks the module to feed no further sheet

    std::atomic<bool> threadstarted{false};
    std::atomic<bool> finalqueued{false};  // the scan thread has queued its last status
    std::atomic<bool> stoprequested{false};
    std::atomic<std::chrono::steady_clock::time_point> lastoutput{};  // or when the stop was requested
    std::atomic<EDEVSTS> stopstatus{DEV_STS_SUCCESS};
    std::atomic<EDEVSTS> processingfailure{DEV_STS_SUCCESS};  // with which a worker has ended the scan
    CDevPrimary* primary = nullptr;                           // made by the scan thread
    CDevSecondary* secondary = nullptr;

    // Chosen by the scan begin
    std::atomic<int> imagecachesize{1};
    EDBID_PAPERSOURCE papersource = DB_ID_PAPERSOURCE_ENUM_ADF;  // feeder or flatbed where that is sure, else the setting
    int useendofsheet = 0;                                       // not 0: the front end hears when a sheet's images are over
    bool lookahead = false;  // the scanner marks the last image of a sheet; does the flatbed?
    bool lookaheadflatbed = false;
    std::string sortrules;  // as the history keeps them; the scan thread must not ask the sorter
    bool preview = false;
    bool togglepatch = false;
    bool paperondemand = false;
    bool autosource = false;        // the flatbed follows an empty feeder
    bool multifeedcounted = false;  // a double feed ends the job with its image
    std::atomic<bool> paperondemandwait{false};
    DevBlankPage blankpage[kDbBins];  // by bin, 2 to 5
    int tray = 0;                     // a value of DB_ID_PAPERDESTINATION; 0: the scanner has one tray
    const char* labelsheet = nullptr;
    const char* labelpage = nullptr;
    const char* labelfront = nullptr;
    const char* labelrear = nullptr;

    // Marks of the scan in progress
    std::atomic<bool> imagequeued{false};
    std::atomic<bool> sheetimage{false};   // an image of this sheet was queued
    std::atomic<bool> sheetparked{false};  // a discarded blank image lies in the parking position
    std::atomic<bool> blankdiscarded{false};
    std::atomic<bool> adftoflatbed{false};  // the feeder had nothing: the flatbed's turn comes next

    // Copies of the images for the application
    bool imagestoapp = false;
    char imagestoappfolder[512] = {};
    COsImage* image = nullptr;

    std::atomic<int> imagesremaining{0};  // -1: the settings give no number
    std::atomic<bool> feederloaded{false};
    // Counted during the scan, settings again after it. -1: the scanner told no number.
    std::atomic<int> printerindex{0};
    std::atomic<int> stampcount{-1};
    DevCounters device;
    DevCounters ziriv;
    DevStatistics statistics;

    DevCallback firstimage = nullptr;
    void* firstimageuser = nullptr;
    std::atomic<DevCallback> imageavailable{nullptr};
    std::atomic<void*> imageavailableuser{nullptr};
};
