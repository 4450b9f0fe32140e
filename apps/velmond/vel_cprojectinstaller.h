#pragma once
// The service installs itself: it copies its folder into the installation, and writes a login script and a desktop
// entry that start it for every user. There is no system service; to start it is to run that script.

#include <string>

class CProjectInstaller {
public:
    static bool Install(bool withloginscript);
    static bool Uninstall(bool deletefiles);
    static bool UninstallWithin();  // by an instance that finds itself no longer needed: its files stay
    static bool Start(int waitseconds);
    static bool Stop(int waitseconds);

    static std::string GetScannerServiceName();

private:
    static bool RemoveFiles();

    static std::string DesktopScriptLinux();
    static std::string DesktopEntryLinux();
    static bool DesktopExistsLinux();
    static bool DesktopAddLinux();
    static bool DesktopRemoveLinux();
    static bool DesktopRunLinux();
    static bool DesktopStopLinux(bool removescript, int waitseconds);
};
