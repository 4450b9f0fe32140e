#pragma once
// A front end with its settings window, for the tests of the channel between the two.

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "tests/support/common/command.h"
#include "tests/support/driver/frontend.h"
#include "tests/support/driver/window.h"

class Channel : public testing::Test, protected OsTestFrontEnd {
protected:
    using Clock = std::chrono::steady_clock;

    static constexpr char kSheet[] = "paper 2400 2400\nsheet\n";  // a small one
    static constexpr char kScanned[] = "front1 rear1 endofoutput";

    void Show(const std::string& script = kSheet)
    {
        Open(script);
        ShowAgain();
    }
    void ShowAgain()
    {
        ASSERT_EQ(window.Begin(), "success");
        window.RegisterAll();
    }
    // Before the open: a line of the driver's constants.
    void Configure(const std::string& line)
    {
        OsTestInstallation::Write(installation.Opt("/common/const/zor_pilvo_const.ini"), "[driver.dsidentity]\n" + line);
    }

    static bool Soon(const std::function<bool()>& holds) { return OsTestWaitUntil(holds); }
    // Whether a promised time was kept, with room for a machine that runs other tests, and for the sanitizers.
    static testing::AssertionResult Within(int seconds, Clock::time_point since)
    {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
        constexpr int kRoom = 4;
#else
        constexpr int kRoom = 2;
#endif
        const std::chrono::duration<double> took = Clock::now() - since;
        return testing::AssertionResult(took.count() < seconds * kRoom) << "took " << took.count() << " s";
    }
    static void EndWindow()
    {
        const auto since = Clock::now();
        EXPECT_EQ(Status("uiend"), "success");
        EXPECT_TRUE(Within(3, since));
    }

    static std::string Events() { return Send("get", "<id>eventlist</id>"); }
    // The value of the next event of that name.
    static std::string Event(const std::string& name)
    {
        std::string list;
        size_t at = 0;
        const bool came = Soon([&] { return (at = (list = Events()).find("<event>" + name + "</event>")) != list.npos; });
        return came ? Element(list.substr(at), "value") : "no event";
    }
    static bool Has(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }
    bool WasTold(const std::string& command) const { return std::ranges::count(module.Tasks(), command) > 0; }
    // What the images of the next scan say about themselves.
    std::string ScannedResolution()
    {
        std::string resolution;
        module.SetScript(kSheet);
        EXPECT_EQ(Status("scanbegin"), "success");
        EXPECT_EQ(TakeAll([&](const std::string& image) { resolution = Element(image, "imageresolutionx"); }), kScanned);
        EXPECT_EQ(Status("scanend"), "success");
        return resolution;
    }

    std::string Change(const std::string& id, const std::string& value) { return Element(window.Set(id, value), "status"); }
    std::string Preview()
    {
        return window.Ask("<requestpreview><previewimageacquire>true</previewimageacquire></requestpreview>");
    }

    OsTestWindow window{installation};
};
