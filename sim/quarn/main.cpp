// Takes one argument, XML in Base64, that names the library, its entry and the place where the
// driver listens. Serve loads the library and gives ServeDriver a function that passes tasks to
// the entry, except those marked for this process, which it answers itself. The exit code is 0
// after a served connection, 1 when Serve fails before that and 2 for a wrong command line.
#define OS_UNIT "quarn"
// Runs the image-processing library for the driver, in a process of its own.

#include <cstdio>
#include <cstring>

#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxmltask.h"
#include "sim/device/element.h"
#include "sim/device/script.h"
#include "sim/quarn/channel.h"

const char* g_szOsXml =
    "<arguments><uniquename>quarn</uniquename><entity>utility</entity><loglevel>0</loglevel></arguments>";

namespace {

using Entry = const char* (*)(const char* task);

// Each area in the list becomes one freememory element inside a single reportfreememory; an empty
// list still gives a reply marked as success.
std::string FreeMemory()
{
    OsMemList list = {};
    COsMem::GetFreeContiguousList(&list);
    std::string areas;
    for (int32_t i = 0; i < list.count; ++i)
        areas += Tag("freememory", static_cast<long>(list.size[i]));
    COsXmlTask reply(nullptr, 65536);
    reply.StartTask(0, 0, "success", nullptr);
    reply.AddPassThrough(Tag("reportfreememory", areas).c_str());
    reply.FinalizeTask();
    return reply.GetTaskBuffer();
}

int Serve(const char* argument)
{
    Element arguments;
    if (!arguments.Parse(DecodeArgument(argument).c_str()))
        return 1;
    const std::string& path = arguments.Get("dll");
    // Has to outlive entry, which points into the loaded library, so it stays in scope until
    // ServeDriver has returned.
    COsFile library;
    if (library.SharedLibraryLoad(path.c_str(), OS_FILEOPEN_CREATE, nullptr, 1) != OS_STS_SUCCESS) {
        OsLogError("can't load the library...<%s>", path.c_str());
        return 1;
    }
    const auto entry = reinterpret_cast<Entry>(library.SharedLibraryGetProc(arguments.Get("entry").c_str()));
    if (!entry)
        return 1;

    const ChannelPlace place = {arguments.Get("addr"), arguments.Get("port"), "QuarnZiriv",
                                static_cast<unsigned long>(COsString::StrToFastHex64(arguments.Get("pid").c_str()))};
    // The declared return type copies the text behind the entry's pointer at once, before the
    // entry can run again.
    const auto answer = [&](const std::string& task) -> std::string {
        if (task.find("<passthroughquarn>") == std::string::npos)
            return entry(task.c_str());
        ScriptLog("quarn.passthroughquarn", "");
        return task.find("<getfreememory>") == std::string::npos ? COsXmlTask::ReportStatusFail() : FreeMemory();
    };
    return ServeDriver(place, answer, [] { return Script::Read().pieces; }) ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv)
{
    // sizeof counts the closing zero, so 8 - 1 = 7 characters are compared and the Base64 begins
    // at argv[1] + 7.
    constexpr char kPrefix[] = "xmlb64:";
    if (argc != 2 || strncmp(argv[1], kPrefix, sizeof kPrefix - 1) != 0) {
        fprintf(stderr, "usage: quarn xmlb64:<what the driver says>\n");
        return 2;
    }
    g_OsCfgHinstance = g_szApplicationPath;
    OsServicesStart(nullptr, 0);
    // Held in a variable so that the services are stopped after Serve's early returns, too.
    const int result = Serve(argv[1] + sizeof kPrefix - 1);
    OsServicesStop();
    return result;
}
