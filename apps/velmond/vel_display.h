#pragma once
// Whether the programs that buttons start can open a window.

#include <sys/types.h>

// For this user's process. It can't without a display, nor when the desktop has ended that its display or its authority file
// belonged to.
bool VelHasDisplay(pid_t process);
