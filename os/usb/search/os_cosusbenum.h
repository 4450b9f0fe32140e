#pragma once
// The USB devices that are attached to the machine.

#include "os/core/os_def.h"
#include "os/usb/os_usbfind.h"

class COsUsbEnumImpl;

// Update the list, walk it from GetFirst to its end, then delete the object, which releases the list.
class COsUsbEnum {
public:
    COsUsbEnum();
    ~COsUsbEnum();
    COsUsbEnum(const COsUsbEnum&) = delete;
    COsUsbEnum& operator=(const COsUsbEnum&) = delete;

    void UpdateList();
    OsUsbFind* GetFirst(const char* a_szLockName, const char* a_szFile, int a_iLine);  // null: none; locks the list
    OsUsbFind* GetNext();
    static void CleanStatic();

private:
    COsUsbEnumImpl* m_posusbenumimpl;
};
