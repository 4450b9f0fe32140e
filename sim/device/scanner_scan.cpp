// Builds up a scan and runs it. CreateCamera records camera ids, WindowAdd turns a command into a
// window of such a camera, and SetWindowOrder picks the windows to scan and their order. ScanBegin
// hands copies of them to a Feeder, GetOutput fetches from it, ImageEnd gives back single files,
// and ScanEnd drops the feeder and the files that are left. The handlers rely on m_lock being held
// by their caller.
#define OS_UNIT "scanner"
// The set-up for a scan, and the scan.

#include <algorithm>
#include <cstdlib>

#include "os/core/os_habits.h"
#include "sim/device/scanner.h"

// A number, or one of the words that stand for some.
static int JpegQuality(const std::string& quality)
{
    constexpr std::pair<const char*, int> kWords[] = {
        {"draft", 40}, {"good", 50}, {"better", 80}, {"best", 90}, {"superior", 100}};
    for (const auto& [word, number] : kWords)
        if (quality == word)
            return number;
    // The word "better" gives 80 and "85" gives 85. Text that doesn't begin with a number makes
    // atoi return 0, and that becomes 75, as a negative number does.
    const int number = atoi(quality.c_str());
    return number > 0 ? number : 75;
}

// ---- Set-up ----

std::string Scanner::SetupBegin(const Element& command, std::string&)
{
    // Stored even when setupscan isn't true, as ScanBegin needs it to choose between feeder and
    // glass. The cameras and windows of the last set-up then stay.
    m_papersource = command.Get("papersource");
    if (command.Get("setupscan") == "true") {
        m_cameras.clear();
        m_windows.clear();
        m_order.clear();
    }
    return "success";
}

std::string Scanner::SetupEnd(const Element& command, std::string& reports)
{
    if (command.Get("cancel") == "true")
        m_windows.clear();
    std::string fields;
    for (const auto& [name, value] : Script::Read().setupend)
        fields += Tag(name, value);
    reports += Tag("reportsetupend", fields);
    return "success";
}

std::string Scanner::CreateCamera(const Element& command, std::string& reports)
{
    const std::set<std::string> own = {"cameratype", "cameraid", "illumination"};
    const std::string& type = command.Get("cameratype");
    if (type != "flatbed" && !m_settings.HasValue("cameratype", type))
        return "fail";
    if (!Check(command, own, reports))
        return "fail";
    m_cameras.insert(command.Get("cameraid"));
    return "success";
}

std::string Scanner::WindowAdd(const Element& command, std::string& reports)
{
    const std::set<std::string> own = {"cameraid", "windowtype", "windowid", "findregions", "patchtogglestate"};
    const std::string& camera = command.Get("cameraid");
    if (!m_cameras.contains(camera) || !Check(command, own, reports))
        return "fail";

    ScanWindow window = {.id = command.Get("windowid"), .view = {}, .cropping = command.Get("imagecroppingmode")};
    const auto number = [&](const char* name) { return atoi(command.Get(name).c_str()); };
    window.view.camera = camera;
    window.view.format = command.Get("imageformat");
    window.view.resolution = number("imageresolutionx");
    window.view.x = number("imageoffsetx");
    window.view.y = number("imageoffsety");
    window.view.width = number("imagewidth");
    window.view.height = number("imageheight");
    window.view.invert = command.Get("invertcolor") == "true";
    if (const std::string& compression = command.Get("compressionmode"); !compression.empty())
        window.compression = compression;
    window.quality = JpegQuality(command.Get("compressionjpegquality"));
    const bool bitonal = window.view.format == "bw";
    // Group 4 codes bitonal images only and JPEG is for grey and colour, so each is refused for
    // the other kind. A resolution that isn't a number comes out of atoi as 0 and is refused too.
    if (window.view.resolution <= 0 || window.view.format.empty() || window.compression == (bitonal ? "jpeg" : "group4")) {
        OsLogError("this window can't be scanned...<%s>", window.id.c_str());
        return "fail";
    }
    m_windows[window.id] = window;
    m_order.push_back(window.id);
    return "success";
}

std::string Scanner::SetWindowOrder(const Element& command, std::string&)
{
    m_order.clear();
    for (const Element& id : command.children) {
        // A window left out of the order isn't scanned, though it stays set up. With only
        // window_001 set up, an order of window_001 and window_002 is accepted and scans just the
        // first.
        if (m_windows.contains(id.text))
            m_order.push_back(id.text);
        else if (id.text != "window_002")  // while colours are learned, the bitonal front is named but not set up
            return "fail";
    }
    return "success";
}

// ---- Scan ----

// True while the lamps aren't ready, with a report of how long that takes.
bool Scanner::WarmUp(std::string& reports)
{
    using namespace std::chrono;
    const auto now = steady_clock::now();
    // The clock starts at the first call and isn't started again. With 5 lampseconds that call
    // reports 5; 3.2 seconds later 1.8 are left and ceil makes them 2, so 0 is never reported
    // while the lamps are still warming. With 0 lampseconds the first call already returns false.
    if (m_lampson == steady_clock::time_point())
        m_lampson = now;
    const auto left = m_lampson + seconds(m_script.lampseconds) - now;
    if (left <= steady_clock::duration::zero())
        return false;
    reports += Tag("reportlampstatus", Tag("lampwarmuptime", static_cast<long>(ceil<seconds>(left).count())));
    return true;
}

std::string Scanner::ScanBegin(const Element& command, std::string& reports)
{
    if (command.Get("notificationonly") == "true")
        return "success";
    // A feeder lives from scanbegin to scanend, so a second scan has to wait for the scanend of
    // the first.
    if (m_feeder || m_order.empty())
        return "invalidstate";
    m_script.ReadAgain();
    if (WarmUp(reports))
        return "lampswarming";

    // A source such as "adfflatbed" means the glass when the feeder is empty, if it has one of its own.
    const bool either = m_papersource.ends_with("flatbed") && m_settings.HasValue("papersource", m_papersource);
    // If the settings list adfflatbed, it means the glass when the script has no steps and the
    // feeder when it has one.
    const bool glass = m_flatbed || m_papersource == "flatbed" || (either && m_script.steps.empty());
    if (glass)
        m_script.steps = {Script::Page()};

    ScanOrder order;
    for (const std::string& id : m_order) {
        if (glass && m_windows[id].view.camera == "rear")
            continue;  // nothing looks at that side
        // A copy goes into the order, so the change of its camera to flatbed leaves the window in
        // m_windows as it was set up.
        order.windows.push_back(m_windows[id]);
        if (glass)
            order.windows.back().view.camera = "flatbed";
    }
    order.buffers = atoi(command.Get("imagebuffercount").c_str());
    order.images = NumberOf("imagecount");
    order.sheets = glass ? 1 : NumberOf("sheetcount");
    order.pathwidth = glass ? 0 : m_settings.Largest("sheetwidth");
    if (const int enough = std::max(order.sheets, order.images); m_script.refills && enough > 0)
        m_script.steps.resize(enough, m_script.steps.front());
    m_feeder = std::make_unique<Feeder>(m_script, order, m_images, m_ready);
    return "success";
}

std::string Scanner::ScanRequestStop(const Element&, std::string&)
{
    if (m_feeder)
        m_feeder->RequestStop();
    return "success";
}

std::string Scanner::GetOutput(const Element&, std::string& reports)
{
    if (!IsOnline())
        return "disconnected";
    if (!m_feeder)
        return "invalidstate";
    const std::string status = m_feeder->Fetch(reports);
    if (status == "disconnected") {
        // Set at once, so that the next command that needs the scanner is already refused. The
        // change that Connect makes comes only with its callback to the driver.
        m_online = false;
        Connect(false, 0);
    }
    return status;
}

std::string Scanner::ImageEnd(const Element& command, std::string&)
{
    return m_images.Release(command.Get("imagefilename")) ? "success" : "fail";
}

std::string Scanner::ScanEnd(const Element&, std::string& reports)
{
    // The feeder was given m_images to work with, so it has to be gone before the files are
    // deleted. Without a feeder reset does nothing, and the report is made all the same.
    m_feeder.reset();
    m_images.ReleaseAll();
    std::string counts = Tag("multifeedcount", 0) + Tag("patchcountfront", 0) + Tag("patchcountrear", 0);
    for (const auto& [name, value] : m_script.scanend)
        counts += Tag(name, value);
    reports += Tag("reportscanend", counts);
    return "success";
}

// Doesn't come through Do, so it takes the lock that ScanEnd needs. The report is dropped, as
// there is no driver left to read it.
void Scanner::GiveUpScan()
{
    const std::lock_guard lock(m_lock);
    std::string reports;
    ScanEnd({}, reports);
}
