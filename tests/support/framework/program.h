#pragma once
// The test program as one of the suite's programs, with the services running as long as this lives. Without a debug
// level most messages aren't written, and the log stays off for good after the stop.

#include <string>

#include "os/config/os_services.h"

class OsTestServices {
public:
    explicit OsTestServices(int debug = 1);
    ~OsTestServices();
    OsTestServices(const OsTestServices&) = delete;
    OsTestServices& operator=(const OsTestServices&) = delete;
};
