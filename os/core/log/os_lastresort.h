#pragma once

#include <string>

// One line into the log of last resort, /tmp/zor.log: for what keeps a process from having a log of its own.
void OsLogLastResort(const std::string& text);
