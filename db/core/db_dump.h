#pragma once
// Text files in the log folder that show what the database holds.

#include <string>

// The path of a file with that name, which gets the time before its ending.
std::string DbDumpPath(const char* name);
