#pragma once
// Documents need the memory manager, and what they complain about stands in the log.

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

#include "os/core/log/os_coslog.h"
#include "os/core/memory/os_cosmem.h"
#include "tests/support/common/installation.h"

class XmlTest : public testing::Test {
protected:
    void SetUp() override
    {
        std::filesystem::create_directories(m_installation.Var());
        g_poslog = new COsLog("test", nullptr, 0, nullptr);
        g_poslog->Setup(m_log.c_str(), 1, nullptr, nullptr);
    }

    void TearDown() override
    {
        delete g_poslog;
        g_poslog = nullptr;
    }

    // The errors that were logged since the last call.
    std::vector<std::string> Errors()
    {
        g_poslog->Flush();
        std::vector<std::string> errors;
        size_t seen = 0;
        for (const OsTestLogLine& line : OsTestInstallation::ReadLog(m_log))
            if ((line.kind == 'A' || line.kind == 'E') && ++seen > m_seen)
                errors.push_back(line.text);
        m_seen += errors.size();
        return errors;
    }

    // Takes over a block that was handed out.
    static std::string Take(char* text)
    {
        if (!text)
            return "(null)";
        const std::string copy(text);
        g_posmem->Free(text, "xml_test", __LINE__, OS_LOG_MEMORY, true);
        return copy;
    }

private:
    const OsTestInstallation m_installation;
    const std::string m_log = m_installation.Var("/xml.log");
    const COsMem m_memory{OS_MEMMETHOD_GLOBALALLOC, 1};
    size_t m_seen = 0;
};
