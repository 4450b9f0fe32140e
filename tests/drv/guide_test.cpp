// The guide for authors of applications stays true.

#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "tests/support/driver/frontend.h"

extern "C" const char* DriverEntry(const char* task);

TEST(Guide, ExamplesGetTheAnswersThatItShows)
{
    OsTestFrontEnd application;
    application.module.SetScript("inquiry everything\nsheet\n");
    std::istringstream guide(OsTestInstallation::Read(SUITE_SOURCE_DIR "/docs/applications.md"));
    std::string image;
    bool inexample = false;
    for (std::string line; std::getline(guide, line);) {
        if (line.starts_with("```"))
            inexample = line == "```tasks";
        if (!inexample || line.starts_with("```"))
            continue;
        const size_t arrow = line.rfind("→ ");
        ASSERT_NE(arrow, line.npos) << line;
        std::string command = line.substr(0, arrow);
        for (const auto& [shown, real] :
             {std::pair<std::string, std::string>{"IMAGE", image}, {"/tmp", application.installation.Var()}})
            if (const size_t at = command.find(shown); at != command.npos)
                command.replace(at, shown.size(), real);

        const std::string reply =
            command.starts_with("<getoutput/>")
                ? application.Next()
                : DriverEntry(("<task id='00000000000000000001' reply='0'>" + command + "</task>").c_str());
        EXPECT_EQ("→ " + application.Element(reply, "status"), line.substr(arrow)) << command;
        if (reply.find("<reportimage>") != reply.npos)
            image = application.Element(reply, "imagefilename");
    }
    EXPECT_FALSE(image.empty());
}
