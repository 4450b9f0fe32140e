#define OS_UNIT "os_cosusb"

#include "os/usb/search/os_cosusbenum.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/memory/os_coslnk.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr uint32_t kEnumPool = 32;
constexpr size_t kEnumLsusbOutput = 65535;
constexpr int kEnumReadMs = 100;
constexpr size_t kEnumIdLength = 15;
constexpr size_t kEnumSerialLength = 63;

// The first line of one of the kernel's attribute files; empty when it can't be read.
std::string EnumAttribute(const std::string& path, size_t most)
{
    std::string line;
    std::getline(std::ifstream(path), line);
    return line.substr(0, most);
}

int32_t EnumId(const std::string& text)
{
    return static_cast<int32_t>(COsString::StrToFastHex(text.c_str()));
}

}  // namespace

class COsUsbEnumImpl {
public:
    ~COsUsbEnumImpl() { EndWalk(); }

    void UpdateList();
    OsUsbFind* GetFirst(const char* name, const char* file, int line);
    OsUsbFind* GetNext();

private:
    void EndWalk();
    void ReadLsusb();
    void ReadAttributes();
    void AddFolder(const std::string& folder);

    COsLnk m_list{sizeof(OsUsbFind), kEnumPool};
    OsUsbFind* m_current = nullptr;
    bool m_walking = false;  // the list is locked
};

void COsUsbEnumImpl::UpdateList()
{
    EndWalk();
    m_list.Remove(nullptr, /*a_blAll=*/true, /*a_blLock=*/true);
    if (OsCfgNumber(OS_CFGTAG_FORCEUSELSUSB) && COsFile::Exists("/usr/bin/lsusb"))
        ReadLsusb();
    else
        ReadAttributes();
}

// Its lines hold the ids as "1a2b:0123".
void COsUsbEnumImpl::ReadLsusb()
{
    const char* const command[] = {"/usr/bin/lsusb", nullptr};
    std::string output(kEnumLsusbOutput, '\0');
    output.resize(std::max<ssize_t>(OsCfgReadProgram(command, output.data(), output.size(), /*errors=*/true), 0));

    constexpr size_t kColon = 4;
    std::istringstream words(output);
    for (std::string word; words >> word;) {
        if (word.size() <= 2 * kColon || word[kColon] != ':')
            continue;
        OsUsbFind entry{};
        entry.lVid = EnumId(word);
        entry.lPid = EnumId(word.substr(kColon + 1));
        m_list.Add(&entry);
    }
}

void COsUsbEnumImpl::ReadAttributes()
{
    const char* const root = COsFile::Exists("/sys/devices") ? "/sys/devices" : "/sys/bus/usb/devices";
    COsThread search;
    EOSSTS status = search.Spawn(OS_SPAWNFLAGS_STDIO, "/usr/bin/stdbuf", "/usr/bin/stdbuf", "-oL", "-eL", "/usr/bin/find",
                                 root, "-name", "idProduct", nullptr);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Spawn failed...%d", status);
        return;
    }
    // A silence is no end: the search may take long between two devices.
    while (status == OS_STS_SUCCESS || status == OS_STS_TIMEOUT) {
        unsigned char line[1024] = "";
        unsigned long count = 0;
        status = search.SpawnReadLine(line, sizeof(line), &count, kEnumReadMs);
        std::string path = reinterpret_cast<char*>(line);
        path = path.substr(0, path.find('\n'));
        if (status == OS_STS_SUCCESS && path.ends_with("/idProduct"))
            AddFolder(path.substr(0, path.rfind('/')));
    }
    search.SpawnWait(COsThread::kStopMs);
}

void COsUsbEnumImpl::AddFolder(const std::string& folder)
{
    OsUsbFind entry{};
    entry.lPid = EnumId(EnumAttribute(folder + "/idProduct", kEnumIdLength));
    entry.lVid = EnumId(EnumAttribute(folder + "/idVendor", kEnumIdLength));
    OsUsbSetText(entry.szSerialNumber, EnumAttribute(folder + "/serial", kEnumSerialLength).c_str());
    if (!entry.lVid || !entry.lPid || !*entry.szSerialNumber)
        return;
    for (const OsUsbFind& known : OsLnkItems<OsUsbFind>(m_list, __func__, OS_UNIT, __LINE__))
        if (known.lVid == entry.lVid && known.lPid == entry.lPid && strcmp(known.szSerialNumber, entry.szSerialNumber) == 0)
            return;
    m_list.Add(&entry);
}

OsUsbFind* COsUsbEnumImpl::GetFirst(const char* name, const char* file, int line)
{
    EndWalk();
    m_walking = true;
    m_current = static_cast<OsUsbFind*>(m_list.GetFirstAndLock(name, file, line, /*a_blLock=*/true, /*a_blWarn=*/true));
    return m_current;
}

OsUsbFind* COsUsbEnumImpl::GetNext()
{
    if (m_current)
        m_current = static_cast<OsUsbFind*>(m_list.GetNext(m_current));
    return m_current;
}

void COsUsbEnumImpl::EndWalk()
{
    m_current = nullptr;
    if (std::exchange(m_walking, false))
        m_list.Unlock();
}

COsUsbEnum::COsUsbEnum() : m_posusbenumimpl(OsNew<COsUsbEnumImpl>()) {}

COsUsbEnum::~COsUsbEnum()
{
    OsDelete(m_posusbenumimpl);
}

void COsUsbEnum::UpdateList()
{
    OS_FORWARD(m_posusbenumimpl, );
    m_posusbenumimpl->UpdateList();
}

OsUsbFind* COsUsbEnum::GetFirst(const char* a_szLockName, const char* a_szFile, int a_iLine)
{
    OS_FORWARD(m_posusbenumimpl, nullptr);
    return m_posusbenumimpl->GetFirst(a_szLockName, a_szFile, a_iLine);
}

OsUsbFind* COsUsbEnum::GetNext()
{
    OS_FORWARD(m_posusbenumimpl, nullptr);
    return m_posusbenumimpl->GetNext();
}

void COsUsbEnum::CleanStatic() {}
