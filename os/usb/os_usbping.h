#pragma once
// COsUsb::Ping for a caller who may have to call it off.

#include <cstddef>
#include <functional>

#include "os/net/os_cossocket.h"
#include "os/usb/os_usbfind.h"

// Runs one attempt and answers its status; meanwhile another thread may cancel the socket's waits.
using OsUsbPingRunner = std::function<EOSSTS(COsSocket& socket, const std::function<EOSSTS()>& attempt)>;

// Whether the scanner answers at its static address or name, and the address that did. As long as the name can't be looked
// up, the entry's own address counts.
bool OsUsbPingStatic(const OsUsbFind& scanner, int tries, int timeout, char* address, size_t size,
                     const OsUsbPingRunner& run);
