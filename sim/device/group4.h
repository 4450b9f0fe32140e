#pragma once
// The compression of bitonal images that fax machines and TIFF files use. In the pixels 1 is white, and each row begins with
// a byte of its own.

#include <cstddef>
#include <cstdint>
#include <vector>

std::vector<uint8_t> EncodeGroup4(std::vector<uint8_t> pixels, int width, int height);
// Empty when the data isn't such an image.
std::vector<uint8_t> DecodeGroup4(const void* data, size_t size, int width, int height);
