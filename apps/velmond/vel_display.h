#pragma once
// Whether the programs that buttons start can open a window.

#include <sys/types.h>

// For this user's process. It can't without a display, nor when the desktop has ended that its display or its authority file
// belonged to.
bool VelHasDisplay(pid_t process);

// When a desktop of the calling process has ended, the next one of that name may be a stranger's: nothing opens a window
// there, also where another desktop of the user lives on. The name is emptied where /proc shows it: so the service of the
// user's own next desktop takes over, and an upgrade doesn't bring it back.
void VelForgetLostDisplay();

// At the start: a terminal that outlives its desktop, as tmux does, hands on a name where a stranger's server may answer by
// now. Where nobody does, the name stays, as ours may be starting.
void VelForgetStrangersDisplay();
