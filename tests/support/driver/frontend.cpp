/*
 * Speaks to the driver through its one entry point, DriverEntry: a command is wrapped into a task
 * document, and the reply is taken apart by plain text search. Send and Element do that work, and
 * the other commands are built from them. Open must come first, since it opens the interface and
 * begins the session; RunScan then stores a script, begins the scan, takes every image and ends
 * the scan. ImageEnds reads the module's log instead of replies.
 */
#include "tests/support/driver/frontend.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "tests/support/common/command.h"

extern "C" const char* DriverEntry(const char* task);

OsTestFrontEnd::~OsTestFrontEnd()
{
    EXPECT_EQ(Status("interfaceclose"), "success");
}

void OsTestFrontEnd::Open(const std::string& script, const std::string& options)
{
    module.SetScript(script);
    ASSERT_EQ(Status("interfaceopen", "<callername>test</callername>" + options), "success");
    ASSERT_EQ(Status("sessionbegin"), "success");
}

std::string OsTestFrontEnd::Element(const std::string& xml, const std::string& name)
{
    // A tag with attributes isn't found. When the opening tag is missing, the second search starts
    // at npos and fails as well.
    const size_t begin = xml.find("<" + name + ">");
    const size_t end = xml.find("</" + name + ">", begin);
    if (begin == xml.npos || end == xml.npos)
        return "";
    // In "<status>success</status>" begin is 0 and end is 15, so 7 characters are taken from
    // position 8.
    const std::string text = xml.substr(begin + name.size() + 2, end - begin - name.size() - 2);
    // The opening mark has 9 characters and the closing one 3, hence 12 less.
    return text.starts_with("<![CDATA[") ? text.substr(9, text.size() - 12) : text;
}

std::string OsTestFrontEnd::Send(const std::string& command, const std::string& arguments)
{
    // The temporary task text lives until the returned pointer has been copied into the string.
    return DriverEntry(
        ("<task id='00000000000000000007' reply='0'>\n<" + command + ">" + arguments + "</" + command + ">\n</task>\n")
            .c_str());
}

std::string OsTestFrontEnd::Status(const std::string& command, const std::string& arguments)
{
    return Element(Send(command, arguments), "status");
}

std::string OsTestFrontEnd::Set(const std::string& id, const std::string& value)
{
    return Status("set", "<id>" + id + "</id><value>" + value + "</value>");
}

std::string OsTestFrontEnd::Current(const std::string& id)
{
    return Element(Send("get", "<id>" + id + "</id>"), "valuecurrent");
}

std::string OsTestFrontEnd::RunScan(const std::string& script)
{
    module.SetScript(script);
    EXPECT_EQ(Status("scanbegin"), "success");
    const std::string seen = TakeAll();
    EXPECT_EQ(Status("scanend"), "success");
    return seen;
}

std::string OsTestFrontEnd::Next()
{
    using Clock = std::chrono::steady_clock;
    // Past the deadline the last "noimageready" is handed on, so TakeAll ends with that word
    // instead of waiting forever.
    const Clock::time_point deadline = Clock::now() + std::chrono::milliseconds(kTestPatienceMs);
    for (;;) {
        const std::string reply = Send("getoutput");
        if (Element(reply, "status") != "noimageready" || Clock::now() >= deadline)
            return reply;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
}

std::string OsTestFrontEnd::TakeAll(const std::function<void(const std::string& reply)>& look)
{
    std::string seen;
    for (;;) {
        const std::string reply = Next();
        const std::string status = Element(reply, "status");
        if (status == "endofsheet")
            continue;
        if (status != "success")
            return seen + status;
        seen += Element(reply, "cameratype") + Element(reply, "sheetcount") + " ";
        if (look)
            look(reply);
        EndImage(reply);
    }
}

void OsTestFrontEnd::EndImage(const std::string& reply)
{
    EXPECT_EQ(Status("imageend", "<imagefilename>" + Element(reply, "imagefilename") + "</imagefilename>"), "success");
}

std::map<std::string, int> OsTestFrontEnd::ImageEnds(const std::string& who) const
{
    std::map<std::string, int> ends;
    const std::string log = module.Log();
    // The line break in front keeps a search for "imageend" from counting "ziriv.imageend".
    const std::string command = "\n" + who + "imageend ";
    for (size_t at = 0; (at = log.find(command, at)) != log.npos; ++at)
        ++ends[Element(log.substr(at + 1, log.find('\n', at + 1) - at), "imagefilename")];
    return ends;
}
