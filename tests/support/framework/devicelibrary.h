#pragma once

#include <string>

// A library file that can't be loaded but describes its model's devices.
void OsTestWriteDeviceLibrary(const std::string& path, const std::string& config);
