#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>

#include <filesystem>
#include <sstream>

#include "tests/support/sandbox/sandbox.h"

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

class Programs : public testing::Test, protected OsTestSandbox {
protected:
    using OsTestSandbox::Run;

    static inline const std::string kMessages = "/var/pilvo/common/velmond/desktop.xml";

    // The commands that a simulated library ("service", "event") has got, with a blank behind each.
    static std::string Commands(const std::string& library)
    {
        std::string commands;
        std::istringstream lines(Read(kTasks));
        for (std::string line; std::getline(lines, line);)
            if (line.starts_with(library + "."))
                commands += line.substr(library.size() + 1, line.find(' ') - library.size());
        return commands;
    }

    // A service starts afresh when it has written the first filter; this one has that behind it.
    static Running StartSettledService(const std::string& user = kUser)
    {
        if (!fs::exists(kFilter)) {
            EXPECT_EQ(StartService(user)->Stop(SIGTERM), 0);
        }
        fs::resize_file(kTasks, 0);
        return StartService(user);
    }

    // What an instance of velmond would write. Each message has a later time than the one before.
    static void Post(const std::string& body, const std::string& outer = "desktop")
    {
        static int s_count = 100;
        Write(kMessages,
              "<osipc><message><stale>1</stale><time>2025-01-01 10:00:00." + std::to_string(++s_count) +
                  "</time><data><![CDATA[<" + outer + ">" + body + "</" + outer + ">]]></data></message></osipc>",
              kRoot, 0666);
    }

    // As long as it runs, somebody keeps the file locked.
    static Running Lock(const std::string& path, const std::string& user)
    {
        Running holder = Start(user, {"python3", "-uc",
                                      "import fcntl, sys; file = open(sys.argv[1], 'r+')\n"
                                      "fcntl.lockf(file, fcntl.LOCK_EX)\nprint('holds'); sys.stdin.read()",
                                      path});
        EXPECT_TRUE(holder->WaitFor("holds")) << holder->Output();
        return holder;
    }

    static uid_t OwnerOf(const std::string& path)
    {
        struct stat status{};
        EXPECT_EQ(stat(path.c_str(), &status), 0) << path;
        return status.st_uid;
    }
};
