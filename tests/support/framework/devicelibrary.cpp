#include "tests/support/framework/devicelibrary.h"

#include <cstring>

#include "os/xml/os_cosresource.h"
#include "tests/support/common/installation.h"

void OsTestWriteDeviceLibrary(const std::string& path, const std::string& config)
{
    OsResourceFooter footer{};
    OsResourceEntry& entry = footer.aentry[62];
    strcpy(entry.szName, "DEVICECONFIG");
    entry.u64Size = config.size();
    OsResourceEntry& trailer = footer.aentry[63];
    // In two pieces: no program may hold the mark itself, because its own container is found by it.
    strcpy(trailer.szName, "@!@");
    strcat(trailer.szName, "zor@!@");
    trailer.u64Size = config.size() + sizeof footer;
    trailer.u64Flags = 1;  // offsets count from the container's start
    std::string elf("\177ELF\2\1\1", 7);
    elf.resize(64);
    elf[18] = 62;
    OsTestInstallation::Write(path, elf + config + std::string(reinterpret_cast<const char*>(&footer), sizeof footer));
}
