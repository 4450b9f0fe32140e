// Runs a helper process that trims the pictures it is given. main checks the two arguments and
// keeps the services running around Serve, which decodes the identity to learn where the driver is
// and then answers tasks through a Processor until ServeDriver returns.
#define OS_UNIT "drvlet"
// A program of somebody else that gets each image behind the image-processing library.

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "sim/quarn/channel.h"
#include "sim/ziriv/processor.h"

const char* g_szOsXml =
    "<arguments><uniquename>drvlet</uniquename><entity>utility</entity><loglevel>0</loglevel></arguments>";

static int Serve(const char* argument)
{
    constexpr int kMargin = 150;
    Element identity;
    if (!identity.Parse(DecodeArgument(argument).c_str()))
        return 1;
    Processor processor("drvlet", [](Picture& picture) { picture.Trim(kMargin); });
    const ChannelPlace place = {identity.Get("addr"), identity.Get("port"), "DrvletQuarn",
                                strtoul(identity.Get("pidapp").c_str(), nullptr, 10)};
    // Refers to the local processor, which lives until ServeDriver has returned.
    const auto answer = [&](const std::string& task) { return processor.Answer(task); };
    return ServeDriver(place, answer, [&] { return processor.Pieces(); }) ? 0 : 1;
}

int main(int argc, char** argv)
{
    constexpr char kIdentity[] = "--identityb64=";
    // The size of kIdentity counts its terminating zero, so 15 - 1 = 14 characters are compared
    // here, and as many skipped below to reach the encoded identity.
    if (argc != 3 || strcmp(argv[1], "--mode=quarn") != 0 || strncmp(argv[2], kIdentity, sizeof kIdentity - 1) != 0) {
        fprintf(stderr, "usage: drvlet --mode=quarn --identityb64=<what the driver says>\n");
        return 2;
    }
    g_OsCfgHinstance = g_szApplicationPath;
    OsServicesStart(nullptr, 0);
    const int result = Serve(argv[2] + sizeof kIdentity - 1);
    OsServicesStop();
    return result;
}
