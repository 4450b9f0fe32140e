#define OS_UNIT "os_cosusb"
// What the services stop calls of the transport while that holds nothing to release.

void OsUsbCleanupStatic() {}
