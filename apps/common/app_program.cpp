#include "apps/common/app_program.h"

#include <cstdio>

#include "os/config/os_coscfg.h"
#include "os/config/os_services.h"
#include "os/xml/os_cosresource.h"

// Neither program has settings of its own.
static constexpr OsCfgLookup s_oscfglookuplocalSection[] = {{nullptr, OS_CFG_LOCAL}};
static constexpr OsCfgLookup s_oscfglookuplocalTag[] = {{nullptr, OS_CFG_LOCAL}};
static OsCfgCell s_oscfglookupLocal[1];

AppServices::AppServices()
{
    char arguments[512];
    snprintf(arguments, sizeof arguments,
             "<arguments>\n\t<cfgsectionptr>%p</cfgsectionptr>\n\t<cfgtagptr>%p</cfgtagptr>\n\t<cfgdataptr>%p</cfgdataptr>\n"
             "</arguments>",
             static_cast<const void*>(s_oscfglookuplocalSection), static_cast<const void*>(s_oscfglookuplocalTag),
             static_cast<void*>(s_oscfglookupLocal));
    OsServicesStart(arguments, /*logcollector=*/1);
}

AppServices::~AppServices()
{
    OsServicesStop();
}

std::string AppQuoteArguments(int argc, const char** argv)
{
    constexpr size_t kLongest = 1023;
    std::string text;
    for (int index = 0; index < argc; ++index)
        text += std::string("\"") + argv[index] + "\" ";
    return text.substr(0, kLongest);
}

bool AppIsHelpOption(std::string_view argument)
{
    constexpr std::string_view kOptions[] = {"-h", "/h", "-help", "/help", "--help", "-?", "/?"};
    return std::ranges::any_of(kOptions, [argument](std::string_view option) { return OsCfgIsSame(option, argument); });
}

bool AppReadResource(const char* name, std::string& text)
{
    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    COsResource resource;
    if (resource.Open(OS_RESOURCE_LOCAL, name) != OS_STS_SUCCESS)
        return false;
    text.assign(static_cast<const char*>(resource.GetPointer()), resource.GetSize());
    if (text.starts_with(kByteOrderMark))
        text.erase(0, kByteOrderMark.size());
    return true;
}
