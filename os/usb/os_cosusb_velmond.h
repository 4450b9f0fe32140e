#pragma once
// Whether this process is the service program. The questions about other processes are static members of COsUsb.

// The bits of COsUsb::IsInstallerRunning. With both it looks only for the uninstallers.
constexpr int OS_INSTALLER_CONNECTION = 1;  // tarnix
constexpr int OS_INSTALLER_UNINSTALL = 2;

// ZOR_TELLOXASVELMOND lets a test program stand in for the service.
bool IsTelloxAsVelmond();
// This process is velmond, or stands in for it.
bool OsIsServiceProgram();
