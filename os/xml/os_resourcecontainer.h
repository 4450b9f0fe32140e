#pragma once
// Where a container lies in its file: for the reader and the writer of resources.

#include <fcntl.h>

#include <cstring>
#include <string>

#include "os/files/os_sharedpath.h"
#include "os/xml/os_cosresource.h"

inline constexpr int kResourceSlots = 63;
inline constexpr uint64_t kResourceRelative = 1;  // flag of the trailer: offsets count from the container's start

std::string ResourceTrailerName();
std::string ResourceSectionName();
std::string ResourceFullFilename(const char* file);

struct ResourceFile {
    explicit ResourceFile(const char* path) : descriptor(OsPathOpen(path, O_RDONLY | O_NONBLOCK).descriptor)
    {
        struct stat status;
        if (descriptor && fstat(descriptor.Get(), &status) == 0 && S_ISREG(status.st_mode))
            size = status.st_size;
    }

    bool Read(void* buffer, uint64_t length, uint64_t offset) const
    {
        return length <= size && offset <= size - length &&
               pread(descriptor.Get(), buffer, length, static_cast<off_t>(offset)) == static_cast<ssize_t>(length);
    }

    OsDescriptor descriptor;
    uint64_t size = 0;
};

// A container as it lies in its file.
struct ResourceContainer {
    OsResourceFooter footer;  // its slots' offsets count from the start of the file
    uint64_t start;
    uint64_t end;

    const OsResourceEntry& Trailer() const { return footer.aentry[kResourceSlots]; }

    // Reads the directory that ends there. False when there is none.
    bool ReadFooter(const ResourceFile& file, uint64_t footerEnd)
    {
        return footerEnd >= sizeof footer && file.Read(&footer, sizeof footer, footerEnd - sizeof footer) &&
               strncmp(Trailer().szName, ResourceTrailerName().c_str(), sizeof Trailer().szName) == 0;
    }

    // Takes the start from the trailer's size. False when the container doesn't fit.
    bool Place(uint64_t lowest, uint64_t containerEnd)
    {
        const uint64_t size = Trailer().u64Size;
        if (size < sizeof footer || size > containerEnd - lowest)
            return false;
        start = containerEnd - size;
        end = containerEnd;
        for (int slot = 0; slot < kResourceSlots; ++slot) {
            OsResourceEntry& entry = footer.aentry[slot];
            if (entry.szName[0])
                entry.u64Offset = entry.u64Offset < size ? entry.u64Offset + start : UINT64_MAX;  // fits no file
        }
        return true;
    }
};

// OS_STS_NODATA when the file has no container.
EOSSTS ResourceLoadFooter(const char* path, const ResourceFile& file, ResourceContainer& container);
