// The image-function library: a framework asks for its functions once, then calls them by their addresses. Images come
// as files of rows, or of one compressed stream; results go to a file of that kind.

#include <cstdio>  // jpeglib.h needs it

#include <jpeglib.h>

#include <csetjmp>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include "os/image/os_cosimage.h"
#include "sim/device/group4.h"

namespace {

// Takes exactly size bytes from the start of the file. A missing or shorter file gives an empty
// string, and so does a size of 0, so callers take empty for failure; bytes beyond size are
// ignored.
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
    // Closing writes out what is still buffered, so a full disk may show only now; the check has
    // to come after it.
    file.close();
    if (!file)
        return OS_STS_FAIL;
    *length = static_cast<uint32_t>(size);
    return OS_STS_SUCCESS;
}

// libjpeg reports a failure by a jump over plain C frames: nothing with a destructor may be created behind setjmp.
struct JpegFailure {
    // Must stay the first member: error_exit gets only a pointer to this manager and casts it back
    // to the JpegFailure around it.
    jpeg_error_mgr manager;
    // Has to be filled by setjmp before the first libjpeg call that can fail, and the function
    // that filled it must still be running at the jump.
    jmp_buf place;

    // The defaults come first, as jpeg_std_error would overwrite the two handlers. The default
    // error_exit ends the process, and the default output_message prints to stderr.
    jpeg_error_mgr* Set()
    {
        jpeg_std_error(&manager);
        manager.error_exit = [](j_common_ptr info) { longjmp(reinterpret_cast<JpegFailure*>(info->err)->place, 1); };
        manager.output_message = [](j_common_ptr) {};
        return &manager;
    }
};

// Bytes that the pixels of one row need, without padding. A width of 1001 takes 126 bytes in black
// and white, 3003 in RGB and 1001 in gray.
uint32_t PackedLength(EOSIMAGEFORMAT format, uint32_t width)
{
    return format == OS_IMAGEFORMAT_BW ? (width + 7) / 8 : format == OS_IMAGEFORMAT_RGB24 ? 3 * width : width;
}

// Turns a file of raw rows into a JPEG file. Black and white is widened to gray on the way,
// because JPEG has no one-bit samples. The size is set only on success.
EOSSTS OsImageCompress2(void*, const char* input, uint32_t imagesize, EOSIMAGECOMPRESSION compression, EOSIMAGEFORMAT format,
                        uint32_t width, uint32_t height, int, int quality, const char* output, uint32_t* size)
{
    if (!input || !output || !size || !width || !height || compression != OS_IMAGECOMPRESSION_JPEG)
        return OS_STS_BADARG;
    const std::string rows = ReadBytes(input, imagesize);
    // Rows may be padded, so their distance comes from the file size: 12800 bytes for 100 rows
    // make 128 a row, of which a black and white image 1000 pixels wide uses 125. Below that need,
    // the loop would read past a row.
    const uint32_t stored = imagesize / height;
    if (rows.empty() || stored < PackedLength(format, width))
        return OS_STS_FAIL;

    const bool colour = format == OS_IMAGEFORMAT_RGB24;
    // One widened row, used for black and white only. It is created here because its destructor
    // must not be skipped by a jump.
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
    // Has to be set before jpeg_set_defaults, which picks the colour space of the file by it.
    jpeg.in_color_space = colour ? JCS_RGB : JCS_GRAYSCALE;
    jpeg_set_defaults(&jpeg);  // an APP0 segment without a resolution, which nobody tells
    // After the defaults, which would put their own quality back. TRUE keeps the quantization
    // values within the 8 bits of baseline JPEG.
    jpeg_set_quality(&jpeg, quality, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    for (uint32_t row = 0; row < height; ++row) {
        const auto* line = reinterpret_cast<const JSAMPLE*>(rows.data()) + size_t{row} * stored;
        // The row type of libjpeg isn't const, but the compressor only reads the samples.
        JSAMPROW sample = const_cast<JSAMPROW>(line);
        if (format == OS_IMAGEFORMAT_BW) {
            // The leftmost pixel is the highest bit, and a set bit becomes white. Pixel 10 is in
            // byte 1 under the mask 0x80 >> 2, which is 0x20.
            for (uint32_t pixel = 0; pixel < width; ++pixel)
                gray[pixel] = line[pixel / 8] & (0x80 >> pixel % 8) ? 255 : 0;
            sample = gray.data();
        }
        jpeg_write_scanlines(&jpeg, &sample, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    // Address and length are final only after jpeg_finish_compress, since the buffer may have
    // moved while it grew.
    const EOSSTS status = WriteBytes(output, stream, length, size);
    // The memory destination leaves its buffer to the caller; jpeg_destroy_compress doesn't free
    // it.
    free(stream);
    return status;
}

// Fills rows with unpadded pixels, three bytes each for colour and one for gray. The string
// belongs to the caller, so a jump passes no destructor; after a failure it may hold part of an
// image and is not to be used.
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
    // The stream decides between colour and gray, not the format that the caller of the library
    // named. The component count is known only after the header, and the output colour space must
    // be chosen before the start.
    const bool colour = jpeg.num_components == 3;
    // Colour comes out as blue, green, red, while OsImageCompress2 takes red, green, blue.
    jpeg.out_color_space = colour ? JCS_EXT_BGR : JCS_GRAYSCALE;
    jpeg_start_decompress(&jpeg);
    // The buffer is sized by the caller's numbers, so a wider image would be written past its end.
    if (jpeg.output_width != width || jpeg.output_height != height) {
        jpeg_destroy_decompress(&jpeg);
        return OS_STS_FAIL;
    }
    const size_t length = size_t{width} * (colour ? 3 : 1);
    rows.resize(length * height);
    // jpeg_read_scanlines moves output_scanline on itself. With 1000 colour pixels a row, scanline
    // 3 starts at byte 9000. All rows must be read before jpeg_finish_decompress, which otherwise
    // reports an error.
    while (jpeg.output_scanline < height) {
        JSAMPROW row = reinterpret_cast<JSAMPROW>(rows.data()) + jpeg.output_scanline * length;
        jpeg_read_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_decompress(&jpeg);
    jpeg_destroy_decompress(&jpeg);
    return OS_STS_SUCCESS;
}

EOSSTS OsImageDecompress(void*, const char* input, uint32_t imagesize, EOSIMAGECOMPRESSION compression,
                         EOSIMAGEFORMAT format, uint32_t width, uint32_t height, const char* output, uint32_t* size)
{
    // Black and white goes with Group 4 and nothing else: either one without the other is a bad
    // argument.
    const bool bw = format == OS_IMAGEFORMAT_BW;
    if (!input || !output || !size || !width || !height || bw != (compression == OS_IMAGECOMPRESSION_GROUP4))
        return OS_STS_BADARG;
    const std::string stream = ReadBytes(input, imagesize);
    if (stream.empty())
        return OS_STS_FAIL;
    if (bw) {
        const std::vector<uint8_t> rows =
            DecodeGroup4(stream.data(), stream.size(), static_cast<int>(width), static_cast<int>(height));
        return rows.empty() ? OS_STS_FAIL : WriteBytes(output, rows.data(), rows.size(), size);
    }
    std::string rows;
    const EOSSTS status = DecompressJpeg(stream, width, height, rows);
    return status == OS_STS_SUCCESS ? WriteBytes(output, rows.data(), rows.size(), size) : status;
}

}  // namespace

// Answers every task the same way; the addresses stay good until the library is unloaded.
extern "C" __attribute__((visibility("default"))) const char* TembraEntry(const char*)
{
    // Static, so that the pointer outlives the call. Each call writes the same text again, so
    // replies handed out earlier stay right.
    static char s_reply[1024];
    // The two functions have no exported names, so these addresses, as 16 hexadecimal digits with
    // leading zeros, are the way to reach them.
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
