#pragma once
// The rules that route sheets to the output trays by barcode, multifeed, patch code or length. The scanner sorts; the
// sorter holds the rules, checks every edit and writes them in two forms: the device form, for the scanner and the
// profiles, and the report form, for the settings program. It takes no locks: whoever holds the database calls it.

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "db/core/db_types.h"

class CDbConfig;
class CDbSortFeature;
class CDbSortRange;
class CDbSortString;
struct DbSortSetting;

enum EDB_SORTER_FEATURE : int32_t {
    DB_SORTER_FEATURE_BARCODE = 1,
    DB_SORTER_FEATURE_MULTIFEED = 2,
    DB_SORTER_FEATURE_PATCH = 3,
    DB_SORTER_FEATURE_SIZE = 4,
};

// Selections, where several features can be meant at once. They are no numbers of features.
inline constexpr int DB_SORTER_FEATURES_BARCODE = 0x10000000;
inline constexpr int DB_SORTER_FEATURES_ALL = 0x30000000;

enum EDB_SORTER_DATATYPE : int32_t {
    DB_SORTER_DATATYPE_INQUIRY = 1,
    DB_SORTER_DATATYPE_DEFAULT = 2,
    DB_SORTER_DATATYPE_CURRENT = 3,
    DB_SORTER_DATATYPE_BACKUP = 4,  // the copy that is kept with the current profile
    DB_SORTER_DATATYPE_IGNORED = 5,
};

enum E_SORTER_CMD_ACTION : int32_t {
    SORTER_CMD_NONE = 0,
    SORTER_CMD_GET = 1,
    SORTER_CMD_SET = 2,
    SORTER_CMD_ADDBEGIN = 3,
    SORTER_CMD_ADDEND = 4,
    SORTER_CMD_CHANGEBEGIN = 5,
    SORTER_CMD_CHANGEEND = 6,
    SORTER_CMD_DELETE = 7,
    SORTER_CMD_MOVEUP = 8,
    SORTER_CMD_MOVEDOWN = 9,
    SORTER_CMD_SETTINGCHANGED = 10,
};

enum E_SORTER_REPORTCONTEXT : int32_t {
    SORTER_REPORTCONTEXT_NONE = 0,
    SORTER_REPORTCONTEXT_GROUP = 1,
    SORTER_REPORTCONTEXT_RULE = 2,
};

enum E_SORTER_REPORTTYPE : int32_t {
    SORTER_REPORTTYPE_UNDEFINED = 0,
    SORTER_REPORTTYPE_COMPLETELIST = 1,
    SORTER_REPORTTYPE_COMPLETEITEM = 2,
    SORTER_REPORTTYPE_CHANGES = 3,
    SORTER_REPORTTYPE_EMPTY = 4,
};

// Reply statuses, with the numbers of the driver's own.
inline constexpr int DB_SORTER_REPLY_SUCCESS = 0;
inline constexpr int DB_SORTER_REPLY_BADVALUE = 7;

// No form and no reply is longer, its terminator included.
inline constexpr size_t kDbSorterMaxBytes = 393216;

// An add or a change, from its begin to its end.
struct DbSortEdit {
    E_SORTER_CMD_ACTION action = SORTER_CMD_NONE;  // the command that opened it
    EDB_SORTER_FEATURE feature = {};
    E_SORTER_REPORTCONTEXT level = SORTER_REPORTCONTEXT_NONE;
    std::string groupid = {};  // the items that its requests have named
    std::string ruleid = {};
};

// Whether another rule has this value already.
using DbSortTaken = std::function<bool(const char* value)>;

// Every char* that an operation answers is the caller's to free (OsPtr<char>); null is a failure.
class CDbSorter {
public:
    explicit CDbSorter(CDatabase* database);
    ~CDbSorter();
    CDbSorter(const CDbSorter&) = delete;
    CDbSorter& operator=(const CDbSorter&) = delete;

    // Features and their texts. A feature exists when the scanner's inquiry names it.
    bool FeatureExists(int feature);
    const char* GetFeatureName(int feature);
    const char* GetStringList();  // a dictionary for COsXml::Pack
    const char* Get(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind);
    char* Get(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind, bool report);
    char* GetAll(EDB_SORTER_DATATYPE kind, bool report);
    char* ReconstructXML(int feature, bool report);
    // Current rules that are refused leave the former ones in force, and the answer is success all the same.
    EOSSTS Set(int features, EDB_SORTER_DATATYPE kind, const char* xml);
    EOSSTS Reset(int features);
    EOSSTS Clear(int features);  // Reset, and the profile copy goes too
    EOSSTS SaveProfile(int features = DB_SORTER_FEATURES_ALL);
    bool IsProfileModified();
    // The way back to the rules of this moment, with an open edit. With the profile: to its copy, too.
    std::function<void(bool withprofile)> Keep();
    EOSSTS LoadSorterDbConfig();  // once
    EOSSTS UpdateReportInquiry(COsXmlTask* task);
    EOSSTS Dump(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind);
    EOSSTS DumpAll(EDB_SORTER_DATATYPE kind);

    // The sortmgr commands. Report type and reply status tell afterwards what the reply is; the caller resets the status.
    char* ProcessSortmgrSend(const char* request);
    char* ProcessSortmgrGet(const char* request, bool report);
    char* ProcessSortmgrSet(int features, const char* request);
    void CancelEdit();  // ends an open add or change as its cancel would
    E_SORTER_REPORTTYPE GetReportType() const { return m_eReportType; }
    const char* GetReportTypeWord() const;  // "completelist", ...
    int GetReplyStatus() const { return m_eReplyStatus; }
    void ResetReplyStatus() { m_eReplyStatus = DB_SORTER_REPLY_SUCCESS; }
    // Whether the option's element within the command's element holds this value.
    static bool CheckForCommandOption(std::string_view text, const char* command, const char* option, const char* value);

    // For the features and their rules: the command in progress.
    CDatabase* GetDatabase() const { return m_pDatabase; }
    E_SORTER_CMD_ACTION GetCmdAction() const { return m_eCmdAction; }
    E_SORTER_REPORTCONTEXT GetReportContext() const { return m_eReportContext; }
    void SetReportContext(E_SORTER_REPORTCONTEXT context) { m_eReportContext = context; }
    DbSortEdit& GetEdit() { return m_edit; }
    bool IsAdding() const { return m_edit.action == SORTER_CMD_ADDBEGIN && m_eCmdAction != SORTER_CMD_ADDEND; }
    // Stored rules are being read. The limits that guide an edit have changed since they were made, and don't apply.
    bool IsLoading() const { return m_loading; }

    // Storing and checking.
    static EOSSTS SetCommon(const char* text, const char* name, std::optional<std::string>& slot);  // that element of it
    static EOSSTS SetSortString(CDbSortString& value, const char* text, const char* id);            // refuses markup
    static EOSSTS SetSortRange(CDbSortRange& value, const char* text, int min, int max);            // with new limits
    static EOSSTS ValidateTrueFalse(const char* name, const CDbSortString& value);
    static bool ValidateRange(CDbSortRange& range, bool snap);
    bool ValidateEnum(const DbSortSetting& setting, const char* value);
    int RangeGetMin(const char* id);  // what the scanner allows for a sort setting; 0 where it doesn't say
    int RangeGetMax(const char* id);
    std::string GetDbConfigDefault(const char* name, const char* fallback, EDBCONFIGTARGET target);
    // What a new rule begins with: the usual value, or the first that the scanner lists; empty where it lists none.
    std::string FirstValue(const DbSortSetting& setting, const std::string& usual);
    std::string GetDefaultDestination(const DbSortSetting& setting);
    const char* FirstFree(const DbSortSetting& setting, const DbSortTaken& taken);  // null when all are taken

    // These append one item of the report form; in a report of changes, only for a modified value.
    bool IsReported(bool modified) const { return modified || m_eReportType != SORTER_REPORTTYPE_CHANGES; }
    void ReportRange(std::string& out, const char* id, const CDbSortRange& range, bool force = false);
    void ReportString(std::string& out, const char* id, const CDbSortString& value);
    void ReportEnum(std::string& out, const DbSortSetting& setting, const CDbSortString& value,
                    const DbSortTaken& taken = nullptr);  // what is taken isn't offered
    void ReportAccess(std::string& out, int depth, const char* name, EDBACCESS access);

private:
    struct Command;
    struct Request;
    using Reply = std::optional<std::string>;  // none: a failure
    static const Command kCommands[];

    CDbSortFeature* Find(int feature);
    CDbSortFeature* Need(int feature);  // logs a missing one
    std::vector<CDbSortFeature*> Existing(int features = DB_SORTER_FEATURES_ALL);
    CDbConfig* ConfigOf(const DbSortSetting& setting);
    static char* HandOut(const Reply& reply);

    // Handed on to a feature. A missing one fails; a failure is logged.
    template <class... Parameters, class... Arguments>
    EOSSTS Forward(EDB_SORTER_FEATURE feature, const char* name, EOSSTS (CDbSortFeature::*operation)(Parameters...),
                   Arguments... arguments);
    EOSSTS Validate(EDB_SORTER_FEATURE feature, const char* xml, bool parsed);
    EOSSTS SaveBackupCopy(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind);
    EOSSTS RestoreBackupCopy(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind);
    EOSSTS BackupRule(EDB_SORTER_FEATURE feature, const char* request);
    EOSSTS RestoreBackupRule(EDB_SORTER_FEATURE feature, const char* request);
    EOSSTS ClearBackupRule(EDB_SORTER_FEATURE feature, const char* request);
    EOSSTS DeleteRuleOrGroup(const char* request, EDB_SORTER_FEATURE feature);
    EOSSTS MoveRuleGroup(const char* request, EDB_SORTER_FEATURE feature, E_SORTER_CMD_ACTION action);
    void ClearAllModifiedFlags();

    Reply Run(E_SORTER_CMD_ACTION action, Request request);
    bool Prepare(const Command& command, Request& request);
    Reply RunGet(const Request& request);
    Reply RunSet(const Request& request);
    Reply ProcessSortmgrAddBegin(const Request& request);
    Reply ProcessSortmgrAddEnd(const Request& request);
    Reply ProcessSortmgrChangeBegin(const Request& request);
    Reply ProcessSortmgrChangeEnd(const Request& request);
    Reply ProcessSortmgrDelete(const Request& request);
    Reply ProcessSortmgrMove(const Request& request);
    Reply ProcessSortmgrSettingChanged(const Request& request);
    bool SetRules(int features, const char* xml);  // a set without its report
    bool ProcessSortmgrSetCommon(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind, const char* block);
    EOSSTS Transact(EDB_SORTER_FEATURE feature, const std::function<EOSSTS()>& change);
    void PutBack(EDB_SORTER_FEATURE feature);
    Reply ReadItem(const Request& request);
    Reply ReportEnded(const Request& request);
    Reply ReportCancelled(const Request& request);
    EOSSTS ChangeSettings(EDB_SORTER_FEATURE feature, const Request& request);

    CDatabase* const m_pDatabase;
    CDbConfig* m_pDbConfig = nullptr;         // only for a scanner that sorts
    std::vector<CDbSortFeature*> m_features;  // one for each kind; null where the scanner has none
    E_SORTER_CMD_ACTION m_eCmdAction = SORTER_CMD_NONE;
    E_SORTER_REPORTTYPE m_eReportType = SORTER_REPORTTYPE_UNDEFINED;
    E_SORTER_REPORTCONTEXT m_eReportContext = SORTER_REPORTCONTEXT_NONE;
    DbSortEdit m_edit;
    bool m_loading = false;
    int m_eReplyStatus = DB_SORTER_REPLY_SUCCESS;
};
