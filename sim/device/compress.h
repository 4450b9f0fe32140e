#pragma once
// The compressed forms in which a scanner can deliver its images.

#include <cstdint>
#include <vector>

#include "sim/device/chart.h"

std::vector<uint8_t> CompressJpeg(const std::vector<uint8_t>& pixels, const ChartView& view, int quality);
std::vector<uint8_t> CompressGroup4(const std::vector<uint8_t>& pixels, const ChartView& view);
