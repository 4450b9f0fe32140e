#pragma once
// An application whose scanner hangs on a wire: "usb", "network", "both", "tls", "openusb" for USB through the other
// library, or "none" for the module's own.

#include <gtest/gtest.h>

#include <chrono>
#include <optional>

#include "tests/support/common/scanner.h"
#include "tests/support/driver/frontend.h"

using Clock = std::chrono::steady_clock;

// Apart, so that the scanner outlives the application.
struct WireTestScanner {
    std::optional<OsTestScanner> scanner;
};

class WireTest : public testing::TestWithParam<std::string>, protected WireTestScanner, protected OsTestFrontEnd {
public:
    static std::string Name(const testing::TestParamInfo<std::string>& info) { return info.param; }

protected:
    WireTest()
    {
        const std::string& wire = GetParam();
        if (wire == "none")
            return;
        OsTestScanner::Options options;
        options.usb = wire.ends_with("usb") || wire == "both";
        options.net = !wire.ends_with("usb");
        options.tls = wire == "tls";
        options.openusb = wire == "openusb";
        scanner.emplace(installation, options);
    }
};
