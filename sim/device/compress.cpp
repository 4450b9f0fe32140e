#include "sim/device/compress.h"

#include <jpeglib.h>
#include <tiffio.h>

#include <algorithm>
#include <cstdlib>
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

void SetGroup4Fields(TIFF* tiff, const ChartView& view)
{
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, view.PixelWidth());
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, view.PixelHeight());
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, view.PixelHeight());
}

// In these files 0 is white.
std::vector<uint8_t> InvertBits(const std::vector<uint8_t>& pixels)
{
    std::vector<uint8_t> inverted(pixels.size());
    std::transform(pixels.begin(), pixels.end(), inverted.begin(), [](uint8_t bits) { return static_cast<uint8_t>(~bits); });
    return inverted;
}

}  // namespace

std::vector<uint8_t> CompressJpeg(const std::vector<uint8_t>& pixels, const ChartView& view, int quality)
{
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* buffer = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&jpeg, &buffer, &size);
    jpeg.image_width = static_cast<JDIMENSION>(view.PixelWidth());
    jpeg.image_height = static_cast<JDIMENSION>(view.PixelHeight());
    jpeg.input_components = view.format == "rgb_24" ? 3 : 1;
    jpeg.in_color_space = view.format == "rgb_24" ? JCS_RGB : JCS_GRAYSCALE;
    jpeg_set_defaults(&jpeg);
    jpeg.density_unit = 1;
    jpeg.X_density = jpeg.Y_density = static_cast<UINT16>(view.resolution);
    jpeg_set_quality(&jpeg, quality, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    while (jpeg.next_scanline < jpeg.image_height) {
        JSAMPROW row = const_cast<JSAMPROW>(&pixels[jpeg.next_scanline * view.RowBytes()]);
        jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    std::vector<uint8_t> compressed(buffer, buffer + size);
    free(buffer);
    return compressed;
}

std::vector<uint8_t> CompressGroup4(const std::vector<uint8_t>& pixels, const ChartView& view)
{
    MemoryFile file;
    TIFF* const tiff = OpenMemoryFile(file, "wm");
    if (!tiff)
        return {};
    SetGroup4Fields(tiff, view);
    std::vector<uint8_t> inverted = InvertBits(pixels);
    TIFFWriteEncodedStrip(tiff, 0, inverted.data(), static_cast<tmsize_t>(inverted.size()));
    TIFFFlushData(tiff);
    std::vector<uint8_t> compressed;
    uint64_t* offsets = nullptr;
    uint64_t* counts = nullptr;
    if (TIFFGetField(tiff, TIFFTAG_STRIPOFFSETS, &offsets) && TIFFGetField(tiff, TIFFTAG_STRIPBYTECOUNTS, &counts))
        compressed.assign(file.data.begin() + static_cast<ptrdiff_t>(*offsets),
                          file.data.begin() + static_cast<ptrdiff_t>(*offsets + *counts));
    TIFFClose(tiff);
    return compressed;
}

std::vector<uint8_t> DecompressJpeg(const std::vector<uint8_t>& data, const ChartView& view)
{
    jpeg_decompress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, data.data(), data.size());
    std::vector<uint8_t> pixels;
    if (jpeg_read_header(&jpeg, TRUE) == JPEG_HEADER_OK && static_cast<int>(jpeg.image_width) == view.PixelWidth() &&
        static_cast<int>(jpeg.image_height) == view.PixelHeight()) {
        jpeg.out_color_space = view.format == "rgb_24" ? JCS_RGB : JCS_GRAYSCALE;
        jpeg_start_decompress(&jpeg);
        pixels.resize(view.RowBytes() * jpeg.output_height);
        while (jpeg.output_scanline < jpeg.output_height) {
            JSAMPROW row = &pixels[jpeg.output_scanline * view.RowBytes()];
            jpeg_read_scanlines(&jpeg, &row, 1);
        }
        jpeg_finish_decompress(&jpeg);
    }
    jpeg_destroy_decompress(&jpeg);
    return pixels;
}

std::vector<uint8_t> DecompressGroup4(const std::vector<uint8_t>& data, const ChartView& view)
{
    MemoryFile file;
    TIFF* tiff = OpenMemoryFile(file, "wm");
    if (!tiff)
        return {};
    SetGroup4Fields(tiff, view);
    TIFFWriteRawStrip(tiff, 0, const_cast<uint8_t*>(data.data()), static_cast<tmsize_t>(data.size()));
    TIFFClose(tiff);

    file.position = 0;
    tiff = OpenMemoryFile(file, "rm");
    if (!tiff)
        return {};
    std::vector<uint8_t> pixels(view.RowBytes() * static_cast<size_t>(view.PixelHeight()));
    const auto size = static_cast<tmsize_t>(pixels.size());
    const bool read = TIFFReadEncodedStrip(tiff, 0, pixels.data(), size) == size;
    TIFFClose(tiff);
    return read ? InvertBits(pixels) : std::vector<uint8_t>();
}
