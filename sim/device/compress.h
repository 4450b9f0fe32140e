#pragma once
// The compressed forms in which a scanner can deliver its images.

#include <cstdint>
#include <vector>

#include "sim/device/chart.h"

std::vector<uint8_t> CompressJpeg(const std::vector<uint8_t>& pixels, const ChartView& view, int quality);
std::vector<uint8_t> CompressGroup4(const std::vector<uint8_t>& pixels, const ChartView& view);

// The pixels again; empty when the data isn't what the view says.
std::vector<uint8_t> DecompressJpeg(const std::vector<uint8_t>& data, const ChartView& view);
std::vector<uint8_t> DecompressGroup4(const std::vector<uint8_t>& data, const ChartView& view);
