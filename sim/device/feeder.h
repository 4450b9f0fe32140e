#pragma once
// One scan: a thread takes sheet by sheet, makes the images that were asked for, and keeps them until they are fetched.

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "sim/device/chart.h"
#include "sim/device/images.h"
#include "sim/device/script.h"

// An image of each sheet, as the driver ordered it.
struct ScanWindow {
    std::string id;
    ChartView view;        // the sheet's size comes with the sheet
    std::string cropping;  // automatic, fixed, relative, ...
    std::string compression = "none";
    int quality = 75;
};

struct ScanOrder {
    std::vector<ScanWindow> windows;
    int buffers = 1;  // images that may wait
    int sheets = 0;   // 0: all
    int images = 0;
    int pathwidth = 0;  // of the feeder, which has the paper in its middle; on the glass 0: it lies in the corner
};

class Feeder {
public:
    // ready: called when something can be fetched after Fetch had nothing.
    Feeder(const Script& script, ScanOrder order, Images& images, std::function<void()> ready);
    ~Feeder();
    Feeder(const Feeder&) = delete;
    Feeder& operator=(const Feeder&) = delete;

    // The next answer to getoutput: a status word, and the report of an image with "success". The last one stays.
    std::string Fetch(std::string& report);
    void RequestStop();  // the sheet under way is finished

private:
    struct Output {
        std::string status;
        std::string report;
    };

    void Run();
    bool ScanSheet(const ScriptStep& sheet, int number);
    Output MakeImage(const ScriptStep& sheet, const ScanWindow& window, size_t index, int number);
    bool Put(Output output);

    const Script m_script;
    const ScanOrder m_order;
    Images& m_images;
    const std::function<void()> m_ready;
    int m_imagecount = 0;
    std::vector<Chart> m_charts;  // one for each window, which then only draws the number anew

    std::mutex m_lock;
    std::condition_variable m_wake;
    std::deque<Output> m_outputs;
    bool m_starving = false;
    bool m_stoprequested = false;
    bool m_abandoned = false;
    std::thread m_thread;
};
