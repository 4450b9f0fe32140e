#pragma once
// Reads a command of the front end, checks it against the session's state, takes the scanner for it and does it.

#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_types.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_links.h"
#include "os/xml/os_cosxml.h"

class CDbDatum;
struct DbSnapshot;

class CDrvProcessCommands {
public:
    explicit CDrvProcessCommands(CDriver* driver);
    CDrvProcessCommands(const CDrvProcessCommands&) = delete;
    CDrvProcessCommands& operator=(const CDrvProcessCommands&) = delete;

    const char* Process(const char* task);
    static bool IsAllowed(std::string_view command, EDRVSTATE state);

    OS_XML_HANDLER(CDrvProcessCommands, EnterCommand);
    OS_XML_HANDLER(CDrvProcessCommands, UnknownCommand);
    OS_XML_HANDLER(CDrvProcessCommands, EnterArgument);
    OS_XML_HANDLER(CDrvProcessCommands, ExitSetmany);

private:
    enum ScannerUse {
        kLeavesScanner,
        kTakesScanner,      // nobody else may use it meanwhile
        kTakesIdleScanner,  // nor may a calibration run
    };
    struct Command {
        const char* name;
        unsigned states;  // bits 1 << EDRVSTATE
        const char* (CDrvProcessCommands::*handler)();
        ScannerUse scanner = kLeavesScanner;
    };
    static const Command kCommands[];
    static const Command* FindCommand(std::string_view name);

    struct Argument {
        std::string name;
        std::string value;  // of an argument with elements the text between its tags
    };
    // One setting that a command names.
    struct Setting {
        std::string id;
        std::string windowtag;
        std::vector<std::string> values;  // several only for one that holds a selection

        std::string Value() const { return values.empty() ? "" : values.front(); }
    };

    const Argument* Find(std::string_view name) const;
    std::string Text(std::string_view name) const;  // empty without the argument
    Setting ReadSetting() const;

    // Replies. The status alone, or begun with the status, filled with reports and ended.
    const char* Answer(const char* word);
    const char* Answer(EDEVSTS status);
    COsXmlTask* BeginReply(const char* word);
    const char* EndReply();

    const char* InterfaceOpen();
    const char* SessionBegin();
    const char* SessionBeginAgain();
    const char* SessionEnd();
    const char* ResourceBegin();
    const char* ResourceEnd();
    const char* Get();
    const char* Set();
    const char* Setmany();
    const char* Reset();
    const char* UiBegin();
    const char* UiEnd();
    void StopUi();
    const char* ScanBegin();
    const char* GetOutput();
    const char* ImageEnd();
    const char* ScanEnd();
    void EndScan();
    bool HearsOfCancel();

    // What outlives the session: drv_cdrvprocesscommands_profiles.cpp
    const char* Keep();
    const char* StampGraphic();

    // The rules that send sheets to the trays: drv_cdrvprocesscommands_sorting.cpp
    static std::optional<EDB_SORTER_FEATURE> FindSortFeature(const std::string& id);
    const char* CreateTaskReportSorting(EDB_SORTER_FEATURE feature);
    const char* SetSorting(EDB_SORTER_FEATURE feature, const Setting& setting);
    const char* SortmgrSend();
    const char* AnswerSorter(CDbSorter* sorter, char* text);  // takes the text over

    // The scanner's services: drv_cdrvprocesscommands_services.cpp
    const char* Serve();
    const char* GetConsumableMeters();
    const char* PassThroughDeviceManager();
    const char* PassThroughZiriv();
    const char* UserInput();
    const char* HandOn(const char* reply);

    // Status words; "success" is kSuccess.
    const char* SetOne(const Setting& setting);
    const char* SetValue(CDbDatum* datum, const std::string& value);
    const char* SetSelection(CDbDatum* datum, const std::vector<std::string>& values);
    const char* ResetValue(const DrvLinks& links);
    DrvLinks LinksOf(const Setting& setting, CDbDatum* datum) const;
    CDbDatum* FindDatum(const Setting& setting) const;
    const char* GetReport(const std::string& id);  // a report that get names like a setting; null when it isn't one
    const char* Refuse(const DbSnapshot& before, const char* word);
    const char* SetProfile(const std::string& name, const DbSnapshot& before);
    const char* SetDataFile(const std::string& group, const DbSnapshot& before);
    void ReportValue(CDbDatum* datum);
    void ReportChanges();
    const char* AnswerChanges();
    const char* AnswerProfiles(EOSSTS status);
    std::vector<std::string> SetSupport() const;  // what the command says of the values to offer
    using ChangeList = void (CDatabase::*)(const char* id, const char* value, EDBCONFIGTARGET target);
    void RestrictValues(ChangeList change);
    void ReadSimulation();

    CDriver* m_driver;
    COsXml m_xml;
    const char* m_task = nullptr;
    const Command* m_command = nullptr;
    const char* m_refusal = nullptr;  // why the task isn't one known command
    std::string m_content;            // what stands between the command's tags
    std::vector<Argument> m_arguments;
    std::vector<Setting> m_settings;  // of setmany
    std::vector<std::string> m_setsupport;
    bool m_sessionopened = false;   // the modules' sessions begin once
    bool m_uibegun = false;         // until uiend
    bool m_uiholds = false;         // uibegin took the lasting lock
    bool m_scanholds = false;       // scanbegin took the lasting lock
    std::string m_finalword;        // what ended the scan's output, until scanend
    std::thread::id m_cancelledby;  // who ended a scan before that, until the one who takes images hears of it
    std::vector<char> m_report;     // an image's report
};
