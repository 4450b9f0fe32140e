#pragma once
// Reads what the host program answers itself: its free memory.

#include "os/core/memory/os_cosmem.h"
#include "os/xml/os_cosxml.h"

class CDatabase;

class CPassthroughQuarn {
public:
    explicit CPassthroughQuarn(CDatabase* database);
    ~CPassthroughQuarn();
    CPassthroughQuarn(const CPassthroughQuarn&) = delete;
    CPassthroughQuarn& operator=(const CPassthroughQuarn&) = delete;

    // 0, or why the reply counts as failed. What the list has no room for is passed over.
    int Process(const char* reply, OsMemList* list);

private:
    OS_XML_HANDLER(CPassthroughQuarn, EnterTask);
    OS_XML_HANDLER(CPassthroughQuarn, ExitTask);
    OS_XML_HANDLER(CPassthroughQuarn, EnterTaskReportstatus);
    OS_XML_HANDLER(CPassthroughQuarn, ExitTaskReportstatus);
    OS_XML_HANDLER(CPassthroughQuarn, EnterTaskReportstatusStatus);
    OS_XML_HANDLER(CPassthroughQuarn, EnterTaskReportstatusStatusinfo);
    OS_XML_HANDLER(CPassthroughQuarn, EnterTaskReportfreememory);
    OS_XML_HANDLER(CPassthroughQuarn, ExitTaskReportfreememory);
    OS_XML_HANDLER(CPassthroughQuarn, EnterTaskReportfreememoryFreememory);

    bool m_failed = false;
    COsXml* m_dispatch = nullptr;
    CDatabase* m_database;
};
