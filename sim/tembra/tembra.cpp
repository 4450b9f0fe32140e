// The image-function library: a framework asks for its functions once, then calls them by their addresses. Images come
// as files of rows, or of one compressed stream; results go to a file of that kind.

#include <cstdio>  // jpeglib.h needs it

#include <jpeglib.h>
#include <tiffio.h>

#include <algorithm>
#include <csetjmp>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

#include "os/image/os_cosimage.h"

namespace {

std::string ReadBytes(const char* name, size_t size)
{
    std::string bytes(size, '\0');
    std::ifstream file(name, std::ios::binary);
    file.read(bytes.data(), static_cast<std::streamsize>(size));
    return file.gcount() == static_cast<std::streamsize>(size) ? bytes : "";
}

EOSSTS WriteBytes(const char* name, const void* data, size_t size, uint32_t* length)
{
    std::ofstream file(name, std::ios::binary | std::ios::trunc);
    file.write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
    file.close();
    if (!file)
        return OS_STS_FAIL;
    *length = static_cast<uint32_t>(size);
    return OS_STS_SUCCESS;
}

// libjpeg reports a failure by a jump over plain C frames: nothing with a destructor may be created behind setjmp.
struct JpegFailure {
    jpeg_error_mgr manager;
    jmp_buf place;

    jpeg_error_mgr* Set()
    {
        jpeg_std_error(&manager);
        manager.error_exit = [](j_common_ptr info) { longjmp(reinterpret_cast<JpegFailure*>(info->err)->place, 1); };
        manager.output_message = [](j_common_ptr) {};
        return &manager;
    }
};

uint32_t PackedLength(EOSIMAGEFORMAT format, uint32_t width)
{
    return format == OS_IMAGEFORMAT_BW ? (width + 7) / 8 : format == OS_IMAGEFORMAT_RGB24 ? 3 * width : width;
}

EOSSTS OsImageCompress2(void*, const char* input, uint32_t imagesize, EOSIMAGECOMPRESSION compression,
                        EOSIMAGEFORMAT format, uint32_t width, uint32_t height, int, int quality, const char* output,
                        uint32_t* size)
{
    if (!input || !output || !size || !width || !height || compression != OS_IMAGECOMPRESSION_JPEG)
        return OS_STS_BADARG;
    const std::string rows = ReadBytes(input, imagesize);
    const uint32_t stored = imagesize / height;
    if (rows.empty() || stored < PackedLength(format, width))
        return OS_STS_FAIL;

    const bool colour = format == OS_IMAGEFORMAT_RGB24;
    std::vector<JSAMPLE> gray(width);
    jpeg_compress_struct jpeg;
    JpegFailure failure;
    unsigned char* stream = nullptr;
    unsigned long length = 0;
    jpeg.err = failure.Set();
    if (setjmp(failure.place)) {
        jpeg_destroy_compress(&jpeg);
        free(stream);
        return OS_STS_FAIL;
    }
    jpeg_create_compress(&jpeg);
    jpeg_mem_dest(&jpeg, &stream, &length);
    jpeg.image_width = width;
    jpeg.image_height = height;
    jpeg.input_components = colour ? 3 : 1;
    jpeg.in_color_space = colour ? JCS_RGB : JCS_GRAYSCALE;
    jpeg_set_defaults(&jpeg);  // an APP0 segment without a resolution, which nobody tells
    jpeg_set_quality(&jpeg, quality, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    for (uint32_t row = 0; row < height; ++row) {
        const auto* line = reinterpret_cast<const JSAMPLE*>(rows.data()) + size_t{row} * stored;
        JSAMPROW sample = const_cast<JSAMPROW>(line);
        if (format == OS_IMAGEFORMAT_BW) {
            for (uint32_t pixel = 0; pixel < width; ++pixel)
                gray[pixel] = line[pixel / 8] & (0x80 >> pixel % 8) ? 255 : 0;
            sample = gray.data();
        }
        jpeg_write_scanlines(&jpeg, &sample, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    const EOSSTS status = WriteBytes(output, stream, length, size);
    free(stream);
    return status;
}

EOSSTS DecompressJpeg(const std::string& stream, uint32_t width, uint32_t height, std::string& rows)
{
    jpeg_decompress_struct jpeg;
    JpegFailure failure;
    jpeg.err = failure.Set();
    if (setjmp(failure.place)) {
        jpeg_destroy_decompress(&jpeg);
        return OS_STS_FAIL;
    }
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(stream.data()), stream.size());
    jpeg_read_header(&jpeg, TRUE);
    const bool colour = jpeg.num_components == 3;
    jpeg.out_color_space = colour ? JCS_EXT_BGR : JCS_GRAYSCALE;
    jpeg_start_decompress(&jpeg);
    if (jpeg.output_width != width || jpeg.output_height != height) {
        jpeg_destroy_decompress(&jpeg);
        return OS_STS_FAIL;
    }
    const size_t length = size_t{width} * (colour ? 3 : 1);
    rows.resize(length * height);
    while (jpeg.output_scanline < height) {
        JSAMPROW row = reinterpret_cast<JSAMPROW>(rows.data()) + jpeg.output_scanline * length;
        jpeg_read_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_decompress(&jpeg);
    jpeg_destroy_decompress(&jpeg);
    return OS_STS_SUCCESS;
}

// A TIFF file in memory, as libtiff wants it.
struct MemoryFile {
    std::string bytes;
    toff_t at = 0;

    static MemoryFile* Of(thandle_t handle) { return static_cast<MemoryFile*>(handle); }
    static tmsize_t Read(thandle_t handle, void* data, tmsize_t size)
    {
        MemoryFile& file = *Of(handle);
        const size_t count = file.at < file.bytes.size() ? std::min<size_t>(size, file.bytes.size() - file.at) : 0;
        memcpy(data, file.bytes.data() + file.at, count);
        file.at += count;
        return static_cast<tmsize_t>(count);
    }
    static tmsize_t Write(thandle_t handle, void* data, tmsize_t size)
    {
        MemoryFile& file = *Of(handle);
        file.bytes.resize(std::max<size_t>(file.bytes.size(), file.at + size));
        memcpy(file.bytes.data() + file.at, data, size);
        file.at += size;
        return size;
    }
    static toff_t Seek(thandle_t handle, toff_t offset, int whence)
    {
        MemoryFile& file = *Of(handle);
        return file.at = whence == SEEK_SET ? offset : whence == SEEK_CUR ? file.at + offset : file.bytes.size() + offset;
    }
    static int Close(thandle_t) { return 0; }
    static toff_t Size(thandle_t handle) { return Of(handle)->bytes.size(); }

    std::unique_ptr<TIFF, void (*)(TIFF*)> Open(const char* mode)
    {
        at = 0;
        return {TIFFClientOpen("memory", mode, this, Read, Write, Seek, Close, Size, nullptr, nullptr), TIFFClose};
    }
};

EOSSTS DecompressGroup4(const std::string& stream, uint32_t width, uint32_t height, std::string& rows)
{
    MemoryFile file;
    if (const auto tiff = file.Open("w")) {
        TIFFSetField(tiff.get(), TIFFTAG_IMAGEWIDTH, width);
        TIFFSetField(tiff.get(), TIFFTAG_IMAGELENGTH, height);
        TIFFSetField(tiff.get(), TIFFTAG_ROWSPERSTRIP, height);
        TIFFSetField(tiff.get(), TIFFTAG_BITSPERSAMPLE, 1);
        TIFFSetField(tiff.get(), TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
        TIFFSetField(tiff.get(), TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
        TIFFWriteRawStrip(tiff.get(), 0, const_cast<char*>(stream.data()), static_cast<tmsize_t>(stream.size()));
    }
    rows.resize(size_t{(width + 7) / 8} * height);
    const auto tiff = file.Open("r");
    if (!tiff || TIFFReadEncodedStrip(tiff.get(), 0, rows.data(), static_cast<tmsize_t>(rows.size())) !=
                     static_cast<tmsize_t>(rows.size()))
        return OS_STS_FAIL;
    for (char& byte : rows)  // uncompressed rows have white as 1
        byte = static_cast<char>(~byte);
    return OS_STS_SUCCESS;
}

EOSSTS OsImageDecompress(void*, const char* input, uint32_t imagesize, EOSIMAGECOMPRESSION compression,
                         EOSIMAGEFORMAT format, uint32_t width, uint32_t height, const char* output, uint32_t* size)
{
    const bool bw = format == OS_IMAGEFORMAT_BW;
    if (!input || !output || !size || !width || !height || bw != (compression == OS_IMAGECOMPRESSION_GROUP4))
        return OS_STS_BADARG;
    const std::string stream = ReadBytes(input, imagesize);
    std::string rows;
    const EOSSTS status = stream.empty() ? OS_STS_FAIL
                          : bw           ? DecompressGroup4(stream, width, height, rows)
                                         : DecompressJpeg(stream, width, height, rows);
    return status == OS_STS_SUCCESS ? WriteBytes(output, rows.data(), rows.size(), size) : status;
}

}  // namespace

// Answers every task the same way; the addresses stay good until the library is unloaded.
extern "C" __attribute__((visibility("default"))) const char* TembraEntry(const char*)
{
    static char s_reply[1024];
    snprintf(s_reply, sizeof s_reply,
             "<task reply='1'>\n\t<reportstatus>\n\t\t<status>success</status>\n\t</reportstatus>\n"
             "\t<functionlist>\n"
             "\t\t<function>\n\t\t\t<functionname>OsImageCompress2</functionname>\n"
             "\t\t\t<functionptr>%016llx</functionptr>\n\t\t</function>\n"
             "\t\t<function>\n\t\t\t<functionname>OsImageDecompress</functionname>\n"
             "\t\t\t<functionptr>%016llx</functionptr>\n\t\t</function>\n"
             "\t</functionlist>\n</task>\n",
             static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(OsImageCompress2)),
             static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(OsImageDecompress)));
    return s_reply;
}
