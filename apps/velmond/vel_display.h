#pragma once
// Whether the programs that buttons start can open a window.

#include <string>
#include <vector>

// For a process that was started with these variables ("NAME=value"). It can't without a display, nor when the desktop has
// ended that its display or its authority file belonged to.
bool VelHasDisplay(const std::vector<std::string>& variables);
