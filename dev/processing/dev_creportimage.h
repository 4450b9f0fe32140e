#pragma once
// Reads the replies of image processing: their status, and what they have for the session.

#include "dev/dev_types.h"
#include "os/xml/os_cosxml.h"

class CDatabase;

class CReportImage {
public:
    explicit CReportImage(CDatabase* database);
    ~CReportImage();
    CReportImage(const CReportImage&) = delete;
    CReportImage& operator=(const CReportImage&) = delete;

    // 0, or why the reply counts as failed: 1 its status, 2 no memory, 6 end of output, 15 colour learning, 18 no XML.
    // With the database as user, messages for the scanner's module are kept there. scanning: on a thread of the scan,
    // which leaves the settings alone.
    int Process(const char* reply, EDBID_FIRMWARE firmware, CDatabase* user, bool scanning = false);
    // The status of the latest reply, success when it had none.
    EDEVSTS GetStatus() const { return m_status; }
    // Only looks for the status.
    EDEVSTS ProcessStatus(const char* reply);

private:
    OS_XML_HANDLER(CReportImage, EnterTask);
    OS_XML_HANDLER(CReportImage, ExitTask);
    OS_XML_HANDLER(CReportImage, EnterTaskReportstatus);
    OS_XML_HANDLER(CReportImage, ExitTaskReportstatus);
    OS_XML_HANDLER(CReportImage, EnterTaskReportstatusStatus);
    OS_XML_HANDLER(CReportImage, EnterTaskReportstatusStatusinfo);
    OS_XML_HANDLER(CReportImage, EnterTaskReportmessage);
    OS_XML_HANDLER(CReportImage, EnterTaskReportsetupend);
    OS_XML_HANDLER(CReportImage, EnterTaskReportinquiry);

    CDatabase* m_database;
    COsXml* m_dispatch = nullptr;
    EDBID_FIRMWARE m_firmware = DB_ID_FIRMWARE_ENUM_ADF;
    EDEVSTS m_status = DEV_STS_SUCCESS;
    bool m_scanning = false;
};

// The first statusinfo of a scan stays until the driver has reported it.
void DevZirivKeepStatusinfo(CDatabase* database, const char* text);
