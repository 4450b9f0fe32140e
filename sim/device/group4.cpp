#include "sim/device/group4.h"

#include <tiffio.h>

#include <algorithm>
#include <cstring>

namespace {

// A TIFF file that exists in memory only.
struct MemoryFile {
    std::vector<uint8_t> data;
    size_t position = 0;

    static tmsize_t Read(thandle_t handle, void* buffer, tmsize_t size)
    {
        MemoryFile& file = *static_cast<MemoryFile*>(handle);
        const size_t count = std::min<size_t>(size, file.data.size() - std::min(file.position, file.data.size()));
        memcpy(buffer, file.data.data() + file.position, count);
        file.position += count;
        return static_cast<tmsize_t>(count);
    }
    static tmsize_t Write(thandle_t handle, void* buffer, tmsize_t size)
    {
        MemoryFile& file = *static_cast<MemoryFile*>(handle);
        file.data.resize(std::max(file.data.size(), file.position + size));
        memcpy(file.data.data() + file.position, buffer, size);
        file.position += size;
        return size;
    }
    static toff_t Seek(thandle_t handle, toff_t offset, int whence)
    {
        MemoryFile& file = *static_cast<MemoryFile*>(handle);
        file.position = offset + (whence == SEEK_CUR ? file.position : whence == SEEK_END ? file.data.size() : 0);
        return file.position;
    }
    static int Close(thandle_t) { return 0; }
    static toff_t Size(thandle_t handle) { return static_cast<MemoryFile*>(handle)->data.size(); }
};

TIFF* OpenMemoryFile(MemoryFile& file, const char* mode)
{
    return TIFFClientOpen("memory", mode, &file, MemoryFile::Read, MemoryFile::Write, MemoryFile::Seek, MemoryFile::Close,
                          MemoryFile::Size, nullptr, nullptr);
}

void SetFields(TIFF* tiff, int width, int height)
{
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, height);
}

// In these files 0 is white.
void InvertBits(std::vector<uint8_t>& pixels)
{
    for (uint8_t& bits : pixels)
        bits = static_cast<uint8_t>(~bits);
}

}  // namespace

std::vector<uint8_t> EncodeGroup4(std::vector<uint8_t> pixels, int width, int height)
{
    MemoryFile file;
    TIFF* const tiff = OpenMemoryFile(file, "wm");
    if (!tiff)
        return {};
    SetFields(tiff, width, height);
    InvertBits(pixels);
    TIFFWriteEncodedStrip(tiff, 0, pixels.data(), static_cast<tmsize_t>(pixels.size()));
    TIFFFlushData(tiff);
    std::vector<uint8_t> data;
    uint64_t* offsets = nullptr;
    uint64_t* counts = nullptr;
    if (TIFFGetField(tiff, TIFFTAG_STRIPOFFSETS, &offsets) && TIFFGetField(tiff, TIFFTAG_STRIPBYTECOUNTS, &counts))
        data.assign(file.data.begin() + static_cast<ptrdiff_t>(*offsets),
                    file.data.begin() + static_cast<ptrdiff_t>(*offsets + *counts));
    TIFFClose(tiff);
    return data;
}

std::vector<uint8_t> DecodeGroup4(const void* data, size_t size, int width, int height)
{
    MemoryFile file;
    TIFF* tiff = OpenMemoryFile(file, "wm");
    if (!tiff)
        return {};
    SetFields(tiff, width, height);
    TIFFWriteRawStrip(tiff, 0, const_cast<void*>(data), static_cast<tmsize_t>(size));
    TIFFClose(tiff);

    file.position = 0;
    tiff = OpenMemoryFile(file, "rm");
    if (!tiff)
        return {};
    std::vector<uint8_t> pixels(static_cast<size_t>(width + 7) / 8 * static_cast<size_t>(height));
    const auto whole = static_cast<tmsize_t>(pixels.size());
    const bool read = TIFFReadEncodedStrip(tiff, 0, pixels.data(), whole) == whole;
    TIFFClose(tiff);
    if (!read)
        return {};
    InvertBits(pixels);
    return pixels;
}
