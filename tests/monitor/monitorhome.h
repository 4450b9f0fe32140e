#pragma once
// An installation with the demonstration model, in which the test program is a part of that model and builds monitors
// itself.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <optional>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfgimpl.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/os_monitorhabits.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

class MonitorHome : public testing::Test {
protected:
    MonitorHome()
    {
        g_szOsXml =
            "<arguments><uniquename>zor_pilvo</uniquename><entity>application</entity><loglevel>0</loglevel></arguments>";
        m_installation.AddModel();
        m_services.emplace();
        strcpy(s_osservicesdrvletinfo.szModelDirectoryReal, "zor_pilvo");
        Set(OS_CFGTAG_FORCERECONENCTIONSTART, "0");  // no buttons are watched
        m_lists = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS) + "/";
        m_filters = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_FILTERS) + "/";
    }

    static void Set(EOSCFGTAG tag, const char* value) { g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, tag, value, false); }
    static void Write(const std::string& path, const std::string& text) { OsTestInstallation::Write(path, text); }
    static std::string Read(const std::string& path) { return OsTestInstallation::Read(path); }
    static bool Exists(const std::string& path) { return std::filesystem::exists(path); }

    // A Demo 1000, as a watcher reports it.
    static OsUsbFind Scanner(EOSUSBWIRE wire, const char* serialnumber = "10000001", const char* folder = "zor_pilvo")
    {
        OsUsbFind entry = {
            .eosusbwire = wire, .szGroup = "models", .szModelName = "Demo 1000", .lVid = 0xfeed, .lPid = 0x1000};
        strcpy(entry.szSerialNumber, serialnumber);
        strcpy(entry.szFolder, folder);
        strcpy(entry.szDeviceType, "adf");
        strcpy(entry.szIpDns, wire == OS_USBWIRE_STATICIP ? "127.0.0.9" : "");
        entry.blValid = true;
        return entry;
    }

    static std::string ListOf(const std::vector<OsUsbFind>& scanners)
    {
        COsDeviceList list;
        for (const OsUsbFind& scanner : scanners)
            list.LinkCreate(&scanner);
        return OsPtr<char>(COsDeviceList::CreateDeviceList(&list, false, nullptr, nullptr, 0)).get();
    }

    OsTestInstallation m_installation;
    std::optional<OsTestServices> m_services;
    std::string m_lists;
    std::string m_filters;
};
