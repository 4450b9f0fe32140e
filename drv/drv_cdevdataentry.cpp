#define OS_UNIT "drv_cdevdataentry"

#include "drv/drv_cdevdataentry.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <memory>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_text.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/data/dev_cdevdata_files.h"
#include "dev/dev_cdev.h"
#include "dev/dev_configtext.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_entry.h"
#include "drv/drv_text.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_cosxml.h"

namespace {

// It becomes part of a path.
bool DataIsName(const std::string& name)
{
    const auto isplain = [](unsigned char letter) { return isalnum(letter) || strchr("-_.", letter); };
    return !name.empty() && name[0] != '.' && std::ranges::all_of(name, isplain);
}

// YYYYMMDDhhmmssmmm, as the history has it.
bool DataReadTime(const std::string& text, OsTimeRecord& time)
{
    constexpr size_t kDigits = 17;
    if (text.size() != kDigits || text.find_first_not_of("0123456789") != text.npos)
        return false;
    sscanf(text.c_str(), "%4hu%2hu%2hu%2hu%2hu%2hu%3hu", &time.year, &time.month, &time.day, &time.hour, &time.minute,
           &time.second, &time.millisecond);
    return (std::chrono::year(time.year) / time.month / time.day).ok() && time.hour < 24 && time.minute < 60 &&
           time.second < 60;
}

// Only an open session knows the folder of a flatbed accessory.
std::string DataModelFolder(bool flatbed)
{
    if (!flatbed)
        return OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL);
    const std::lock_guard lock(g_drvshared.sessionlock);
    return g_drvshared.session ? DevConfigText(g_drvshared.session->GetDatabase(), "modeldirectoryflatbed") : "";
}

// The element that a file holds; empty when it doesn't load.
std::string DataElement(const std::string& file, const std::string& name)
{
    const std::string text = DevDataRead(file).c_str();
    const std::string end = "</" + name + ">";
    const size_t from = text.find("<" + name + ">");
    const size_t to = text.find(end, from);
    if (to == text.npos)
        return "";
    const std::string element = text.substr(from, to + end.size() - from);
    return COsXml().DocumentLoad(element.c_str()) == OS_STS_SUCCESS ? element + "\n" : "";
}

}  // namespace

CDevDataEntry::CDevDataEntry(const char* interfaceopen) : m_interfaceopen(interfaceopen) {}

CDevDataEntry::~CDevDataEntry()
{
    if (!m_history.empty())
        COsFile::Delete(m_history.c_str(), OS_FILETYPE_FILE);
}

std::string CDevDataEntry::Answer(const char* task, const char* word, const std::string& report)
{
    COsXmlTask reply(nullptr, static_cast<uint32_t>(kDevTaskBytes + report.size()));
    reply.StartTask(++m_nextid, COsXmlTask::GetTaskId(task), word, nullptr);
    if (!report.empty())
        reply.AddPassThrough(report.c_str());
    reply.FinalizeTask();
    OsLogProgress("<DRV2APP>%s</DRV2APP>", reply.GetTaskBuffer());
    return reply.IsError(/*a_blReset=*/true) ? COsXmlTask::ReportStatusFail() : reply.GetTaskBuffer();
}

std::string CDevDataEntry::Process(const char* task)
{
    OsLogProgress("<APP2DRV>%s</APP2DRV>", task);
    const Arguments root = DrvElements(task);
    const Arguments commands = root.size() == 1 && root[0].name == "task" ? DrvElements(root[0].content) : Arguments(2);
    if (commands.size() > 1)
        return Answer(task, "fail");

    const std::string name = commands.empty() ? "" : commands[0].name;
    Result result = {name == "interfaceopen" ? "invalidstate" : "badcmd"};
    if (name == "get")
        result = Get(DrvElements(commands[0].content));
    else if (name == "export" || name == "import")
        result = Transfer(name == "export", DrvElements(commands[0].content));
    return Answer(task, result.word, result.report);
}

// Only reads files, so it answers while a command of the session waits.
CDevDataEntry::Result CDevDataEntry::Get(const Arguments& arguments)
{
    const std::string id = DrvContent(arguments, "id");
    if (id != "scanhistory" && id != "device" && id != "accumulators")
        return {"notavailable"};
    const std::string serialnumber = DrvContent(arguments, "serialnumber");
    const std::string type = DrvContent(arguments, "devicetype");
    const std::string since = DrvContent(arguments, "since");
    OsTimeRecord time{};
    if (!DataIsName(serialnumber) || (!type.empty() && type != "adf" && type != "flatbed") ||
        (!since.empty() && !DataReadTime(since, time)))
        return {"badvalue"};

    // Asking for the scanner's folder by its kind would create it.
    const std::string model = DataModelFolder(type == "flatbed");
    const std::string file =
        OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY) + "/" + model + "/data/" + serialnumber + "/" + id + ".xml";
    if (!DataIsName(model) || !COsFile::Exists(file.c_str()))
        return {"notavailable"};
    if (id == "scanhistory")
        return GetScanHistory(file, since.empty() ? nullptr : &time);
    std::string element = DataElement(file, id);
    return {element.empty() ? "fail" : "success", std::move(element)};
}

CDevDataEntry::Result CDevDataEntry::GetScanHistory(const std::string& file, const OsTimeRecord* since)
{
    const std::lock_guard lock(m_historylock);
    char folder[512] = "";
    char name[512] = "";
    if (m_history.empty() && COsFile::GetTempDir(folder, sizeof folder) == OS_STS_SUCCESS &&
        COsFile::GetTempName(folder, name, "scanhistory", sizeof name) == OS_STS_SUCCESS)
        m_history = name;
    OsFileInfo info;
    if (m_history.empty() ||
        CDevData(/*driver=*/nullptr, /*database=*/nullptr, /*dev=*/nullptr)
                .UnpackScanHistory(file.c_str(), m_history.c_str(), since) != OS_STS_SUCCESS ||
        COsFile::GetFileInfo(m_history.c_str(), &info) != OS_STS_SUCCESS)
        return {"fail"};

    COsXmlTask report(nullptr, kDevTaskBytes);
    report.StartNonTask("reportfile", 1);
    report.AddArgument("id", "scanhistory");
    DbAddCdata(report, "filename", m_history.c_str());
    report.AddArgument("datasize", info.u64Size);
    report.FinalizeNonTask("reportfile");
    return {"success", report.GetTaskBuffer()};
}

CDevDataEntry::Result CDevDataEntry::Transfer(bool exports, const Arguments& arguments)
{
    const std::string id = DrvContent(arguments, "id");
    const std::string file = DrvContent(arguments, "filename");
    const std::string user = DrvContent(arguments, "username");
    if (id != "profilelist" && !(exports && id == "qvlog"))
        return {"notavailable"};
    if (!user.empty() && !DataIsName(user))
        return {"badvalue"};

    return {WithDatabase([&](CDriver* session, CDatabase* database, CDev* dev) {
        if (id == "qvlog")
            return dev->GetLexiconStatus(dev->SaveLog(file.c_str(), DrvContent(arguments, "text").c_str(),
                                                      DrvContent(arguments, "saveimages") == "true"));
        if (exports)
            return DrvStatusWord(database->ProfileExport(file.c_str(), user.c_str()));
        // All users have the session's folder, which mustn't change under its list.
        if (session && session->GetState() != DRV_STATE_SESSION && session->GetState() != DRV_STATE_HELD)
            return "busy";
        return DrvStatusWord(database->ProfileImport(file.c_str(), /*noreload=*/!session, user.c_str()));
    })};
}

const char* CDevDataEntry::WithDatabase(const std::function<const char*(CDriver*, CDatabase*, CDev*)>& work)
{
    const DrvTurns::Turn turn = g_drvshared.turns.Take();
    if (CDriver* const session = g_drvshared.session) {
        const DrvInterfaceScope settingsprogram(session->GetGui(), "DataEntry");
        return work(session, session->GetDatabase(), session->GetDev());
    }
    // The first text that a database gets chooses the profiles folder for the whole process.
    const char* const interfaceopen =
        m_interfaceopen.find("<profilesdir>") != m_interfaceopen.npos ? m_interfaceopen.c_str() : nullptr;
    CDatabase database(interfaceopen);
    if (!database.IsWhole() ||
        database.Load(DB_API_DRIVER, DB_LOADMETHOD_RESOURCE, OS_RESOURCE_LOCAL, interfaceopen, false) != OS_STS_SUCCESS)
        return "fail";
    CDev dev(&database, /*driver=*/nullptr, /*statuscallback=*/nullptr, /*data=*/nullptr, /*dataout=*/nullptr);
    return work(nullptr, &database, &dev);
}
