#include "sim/device/compress.h"

#include <cstdio>  // jpeglib.h needs it

#include <jpeglib.h>

#include <cstdlib>

#include "sim/device/group4.h"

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
    return EncodeGroup4(pixels, view.PixelWidth(), view.PixelHeight());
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
    return DecodeGroup4(data.data(), data.size(), view.PixelWidth(), view.PixelHeight());
}
