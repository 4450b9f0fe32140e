/*
 * Loads the driver library at run time, sends it tasks as text and picks single elements out of
 * its latest reply. The fixture comes first: it sets up an installation and points the environment
 * to a script in it. Then a test makes a Driver, starts a scan with BeginScan and collects with
 * TakeImages.
 */
#pragma once
// An application that loads the driver itself, as users have them.

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "tests/support/common/installation.h"

constexpr char kDriver[] = SUITE_BUILD_DIR "/model/zor_pilvo/lib/driver.so";

inline size_t Threads()
{
    // Linux has one entry here for each thread of the process, the calling one included.
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return std::distance(begin(tasks), end(tasks));
}

class Driver {
public:
    // RTLD_LOCAL keeps the driver's symbols away from libraries loaded later; they are reached
    // through dlsym.
    explicit Driver(const std::string& path = kDriver) : m_library(dlopen(path.c_str(), RTLD_LAZY | RTLD_LOCAL))
    {
        EXPECT_TRUE(m_library) << dlerror();
    }
    ~Driver() { dlclose(m_library); }
    Driver(const Driver&) = delete;
    Driver& operator=(const Driver&) = delete;

    std::string Status(const std::string& command, const char* entrypoint = "DriverEntry")
    {
        const auto entry = reinterpret_cast<const char* (*)(const char*)>(dlsym(m_library, entrypoint));
        // Copied, so Element doesn't depend on how long the driver keeps its buffer. Each call
        // replaces the reply before.
        m_reply = entry(("<task id='00000000000000000001' reply='0'>\n" + command + "\n</task>\n").c_str());
        return Element("status");
    }
    std::string Element(const std::string& name) const
    {
        // The first element of that name, which must be in the reply; the 2 stands for the angle
        // brackets. Markup inside comes along, so a file name in CDATA can be sent back just as it
        // came.
        const size_t begin = m_reply.find("<" + name + ">") + name.size() + 2;
        return m_reply.substr(begin, m_reply.find("</" + name, begin) - begin);
    }

private:
    void* m_library;
    std::string m_reply;
};

inline void BeginScan(Driver& driver)
{
    for (const char* const command : {"interfaceopen", "sessionbegin", "scanbegin"})
        EXPECT_EQ(driver.Status("<" + std::string(command) + "></" + command + ">"), "success") << command;
}

// Takes images, each of which is given back, until something else comes.
inline std::string TakeImages(Driver& driver, int most)
{
    std::string word;
    // Only images count towards most; "noimageready" and "endofsheet" just ask again, without a
    // limit. The result is "success" if most was reached, otherwise the word that ended the loop,
    // and empty if most is 0.
    for (int images = 0; images < most;) {
        word = driver.Status("<getoutput></getoutput>");
        if (word == "success") {
            ++images;
            const std::string name = driver.Element("imagefilename");
            driver.Status("<imageend><imagefilename>" + name + "</imagefilename></imageend>");
        } else if (word != "noimageready" && word != "endofsheet") {
            break;
        }
    }
    return word;
}

class Application : public testing::Test {
protected:
    Application()
    {
        m_installation.AddModel();
        // A default of two sheets, which a test can replace with SetScript; the path in the
        // environment stays the same.
        SetScript("sheets 2\n");
        setenv("ZOR_SIMSCRIPT", m_installation.Var("/script").c_str(), 1);
    }
    void SetScript(const std::string& script) { OsTestInstallation::Write(m_installation.Var("/script"), script); }

    OsTestInstallation m_installation;
};
