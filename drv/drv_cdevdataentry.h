#pragma once
// The commands of DataEntry: what is kept on the disk about scanners, profiles and logs, without a scanner.

#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "drv/drv_text.h"

class CDatabase;
class CDev;
class CDriver;
struct OsTimeRecord;

// Every thread may call.
class CDevDataEntry {
public:
    explicit CDevDataEntry(const char* interfaceopen);
    ~CDevDataEntry();
    CDevDataEntry(const CDevDataEntry&) = delete;
    CDevDataEntry& operator=(const CDevDataEntry&) = delete;

    std::string Process(const char* task);
    // The report is ready-made XML.
    std::string Answer(const char* task, const char* word, const std::string& report = "");

private:
    struct Result {
        const char* word;
        std::string report;
    };
    using Arguments = std::vector<DrvElement>;

    Result Get(const Arguments& arguments);
    Result GetScanHistory(const std::string& file, const OsTimeRecord* since);
    Result Transfer(bool exports, const Arguments& arguments);
    // The session's database and device, else ones that live for this call; the session is then null.
    const char* WithDatabase(const std::function<const char*(CDriver*, CDatabase*, CDev*)>& work);

    const std::string m_interfaceopen;
    std::atomic<int> m_nextid{0};
    std::mutex m_historylock;
    std::string m_history;  // the file of the latest unpacked history
};
