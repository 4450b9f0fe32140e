#pragma once
// Whether this process is the service program, and a request to that one. The questions about other processes are static
// members of COsUsb.

// The bits of COsUsb::IsInstallerRunning. With both it looks only for the uninstallers.
constexpr int OS_INSTALLER_CONNECTION = 1;  // tarnix
constexpr int OS_INSTALLER_UNINSTALL = 2;

// ZOR_TELLOXASVELMOND lets a test program stand in for the service.
bool IsTelloxAsVelmond();
// This process is velmond, or stands in for it.
bool OsIsServiceProgram();

// For whoever finds the scanner taken: the service forgets that it has given it to this process (StartVelmondDesktop) when
// the scanner leaves, and when it starts anew itself. Doesn't wait for the answer.
void OsUsbAskServiceAgain();
