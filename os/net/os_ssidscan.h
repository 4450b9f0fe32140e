#pragma once
// The Wi-Fi networks that an interface of the computer sees, by the system's wireless tools.

class COsXmlTask;

// Adds an "ssid" command for each network to the task; none when the tools are missing.
void LinuxIwlistSsidScan(const char* interface, COsXmlTask* task);
