// An application that loads the driver, unloads it and loads it again, as scanning applications do between jobs.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>

#include "tests/support/common/installation.h"

namespace {

size_t Threads()
{
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return std::distance(begin(tasks), end(tasks));
}

TEST(Application, LoadsTheDriverAgain)
{
    const OsTestInstallation installation;
    installation.AddModel();
    OsTestInstallation::Write(installation.Var("/script"), "sheets 2\n");
    setenv("ZOR_SIMSCRIPT", installation.Var("/script").c_str(), 1);
    const size_t threads = Threads();

    for (int load = 1; load <= 2; ++load) {
        SCOPED_TRACE(load);
        void* const driver = dlopen(SUITE_BUILD_DIR "/model/zor_pilvo/lib/driver.so", RTLD_LAZY | RTLD_LOCAL);
        ASSERT_TRUE(driver) << dlerror();
        const auto entry = reinterpret_cast<const char* (*)(const char*)>(dlsym(driver, "DriverEntry"));
        std::string reply;
        const auto element = [&](const std::string& name) {
            const size_t begin = reply.find("<" + name + ">") + name.size() + 2;
            return reply.substr(begin, reply.find("</" + name, begin) - begin);
        };
        const auto status = [&](const std::string& command) {
            reply = entry(("<task id='00000000000000000001' reply='0'>\n" + command + "\n</task>\n").c_str());
            return element("status");
        };
        EXPECT_EQ(status("<interfaceopen></interfaceopen>"), "success");
        EXPECT_EQ(status("<sessionbegin></sessionbegin>"), "success");
        EXPECT_EQ(status("<scanbegin></scanbegin>"), "success");
        int images = 0;
        std::string word;
        while ((word = status("<getoutput></getoutput>")) == "success" || word == "noimageready" || word == "endofsheet") {
            if (word == "success") {
                ++images;
                const std::string name = element("imagefilename");
                EXPECT_EQ(status("<imageend><imagefilename>" + name + "</imagefilename></imageend>"), "success");
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        EXPECT_EQ(word, "endofoutput");
        EXPECT_EQ(images, 4);
        EXPECT_EQ(status("<interfaceclose></interfaceclose>"), "success");
        EXPECT_EQ(Threads(), threads);
        dlclose(driver);
        EXPECT_EQ(dlopen(SUITE_BUILD_DIR "/model/zor_pilvo/lib/driver.so", RTLD_LAZY | RTLD_NOLOAD), nullptr);
    }
}

}  // namespace
