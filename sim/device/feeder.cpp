#include "sim/device/feeder.h"

#include <algorithm>
#include <ctime>

#include "sim/device/compress.h"
#include "sim/device/element.h"

namespace {

std::string Now()
{
    const time_t now = time(nullptr);
    tm local = {};
    char text[32];
    strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", localtime_r(&now, &local));
    return text;
}

// Which part of the sheet a window shows. A fixed one lies in the paper's path, whatever the sheet's size.
void Crop(ChartView& view, const std::string& mode, int pathwidth)
{
    if (mode == "fixed") {
        view.x -= std::max(pathwidth - view.sheetwidth, 0) / 2;
    } else if (mode != "relative") {
        view.x = view.y = 0;
        view.width = view.sheetwidth;
        view.height = view.sheetheight;
    }
    view.width = std::max(view.width, 12);
    view.height = std::max(view.height, 12);
}

}  // namespace

Feeder::Feeder(const Script& script, ScanOrder order, Images& images, std::function<void()> ready)
    : m_script(script), m_order(std::move(order)), m_images(images), m_ready(std::move(ready)),
      m_charts(m_order.windows.size()), m_thread(&Feeder::Run, this)
{
}

Feeder::~Feeder()
{
    {
        const std::lock_guard lock(m_lock);
        m_abandoned = true;
        m_wake.notify_all();
    }
    m_thread.join();
}

void Feeder::RequestStop()
{
    const std::lock_guard lock(m_lock);
    m_stoprequested = true;
    m_wake.notify_all();
}

std::string Feeder::Fetch(std::string& report)
{
    const std::lock_guard lock(m_lock);
    if (m_outputs.empty()) {
        m_starving = true;
        return "noimageready";
    }
    const Output output = m_outputs.front();
    // What ends the scan is answered again and again.
    if (output.status == "success" || output.status == "endofsheet") {
        m_outputs.pop_front();
        m_wake.notify_all();
    }
    report = output.report;
    return output.status;
}

// False when nobody waits for it any more.
bool Feeder::Put(Output output)
{
    bool starving;
    {
        std::unique_lock lock(m_lock);
        const auto hasroom = [this] {
            const auto waiting =
                std::count_if(m_outputs.begin(), m_outputs.end(), [](const Output& one) { return one.status == "success"; });
            return m_abandoned || waiting < std::max(m_order.buffers, 1);
        };
        if (output.status == "success")
            m_wake.wait(lock, hasroom);
        if (m_abandoned)
            return false;
        m_outputs.push_back(std::move(output));
        starving = std::exchange(m_starving, false);
    }
    if (starving)
        m_ready();
    return true;
}

Feeder::Output Feeder::MakeImage(const ScriptStep& sheet, const ScanWindow& window, size_t index, int number)
{
    ChartView view = window.view;
    view.sheetwidth = sheet.width;
    view.sheetheight = sheet.height;
    Crop(view, window.cropping, m_order.pathwidth);
    Chart& chart = m_charts[index];
    const std::vector<uint8_t>& pixels = chart.Draw(view, number);
    size_t size = pixels.size();
    std::string file;
    if (window.compression == "none") {
        file = m_images.Keep(pixels, chart.Page(), chart.NumberBegin(), chart.NumberEnd());
    } else {
        const std::vector<uint8_t> compressed =
            window.compression == "jpeg" ? CompressJpeg(pixels, view, window.quality) : CompressGroup4(pixels, view);
        size = compressed.size();
        file = m_images.Keep(compressed);
    }
    if (file.empty())
        return {"criticalerror", ""};

    std::string report;
    for (const auto& [name, value] : sheet.fields) {  // whoever reads it takes the first of a name
        constexpr std::string_view kRear = "rear.";
        if (!name.starts_with(kRear))
            report += Tag(name, value);
        else if (view.camera == "rear")
            report += Tag(name.substr(kRear.size()), value);
    }
    report += CdataTag("imagefilename", file);
    report += Tag("imageid", number * 100L + static_cast<long>(index));
    report += Tag("windowid", window.id);
    report += Tag("cameratype", view.camera);
    report += Tag("imagetype", "image");
    report += Tag("imageformat", view.format);
    report += Tag("imagewidth", view.width);
    report += Tag("imageheight", view.height);
    report += Tag("imagesize", static_cast<long>(size));
    const std::string resolution = std::to_string(view.resolution) + "_dpi";
    report += Tag("imageresolutionx", resolution) + Tag("imageresolutiony", resolution);
    report += Tag("compressionmode", window.compression);
    report += Tag("imagedatetime", Now());
    report += Tag("sheetcount", number);
    report += Tag("endofsheet", index + 1 == m_order.windows.size() ? "true" : "false");
    return {"success", Tag("reportimage", report)};
}

bool Feeder::ScanSheet(const ScriptStep& sheet, int number)
{
    for (size_t index = 0; index < m_order.windows.size(); ++index) {
        if (m_order.images && m_imagecount == m_order.images)
            break;
        ++m_imagecount;
        if (!Put(MakeImage(sheet, m_order.windows[index], index, number)))
            return false;
    }
    return Put({"endofsheet", ""});
}

void Feeder::Run()
{
    int sheets = 0;
    for (const ScriptStep& step : m_script.steps) {
        {
            std::unique_lock lock(m_lock);
            if (step.kind == ScriptStep::Pause)
                m_wake.wait_for(lock, std::chrono::milliseconds(step.milliseconds),
                                [this] { return m_abandoned || m_stoprequested; });
            if (m_abandoned)
                return;
            if (m_stoprequested)
                break;
        }
        if (step.kind == ScriptStep::Status) {
            Put({step.status, ""});
            return;
        }
        if (step.kind != ScriptStep::Sheet)
            continue;
        if ((m_order.sheets && sheets == m_order.sheets) || (m_order.images && m_imagecount == m_order.images))
            break;
        if (!ScanSheet(step, ++sheets))
            return;
    }
    Put({"endofoutput", ""});
}
