#define OS_UNIT "db_cdbsorter"
// The sortmgr commands. One that is refused leaves the rules as they were.

#include <utility>

#include "db/sorting/db_cdbsortbarcode.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"
#include "os/core/os_table.h"
#include "os/xml/os_cosxml.h"

struct CDbSorter::Request {
    enum Form { DeviceForm, ReportForm, NoForm };

    const char* text;
    Form form = ReportForm;  // of the reply
    int selection = DB_SORTER_FEATURES_ALL;
    std::vector<EDB_SORTER_FEATURE> named = {};
    std::string work = {};  // the content of the command's element
    bool cancel = false;

    EDB_SORTER_FEATURE Feature() const { return named.front(); }  // of a command for one

    std::string_view Content(const char* name) const
    {
        const std::optional<std::string_view> inside = DbSortContent(work, name);
        return inside ? *inside : DbSortContent(text, name).value_or("");
    }

    // Empty for an element without content.
    std::string GetFeatureBlock(EDB_SORTER_FEATURE feature) const
    {
        const std::string name = DbSortNamesOf(feature).config;
        const std::string content(Content(name.c_str()));
        return content.empty() ? "" : "<" + name + ">" + content + "</" + name + ">";
    }

    // A reader takes only the first element of its text.
    std::string Document(EDB_SORTER_FEATURE feature) const
    {
        const std::string_view block = DbSortBlock(work, DbSortNamesOf(feature).config);
        return block.empty() ? work : std::string(block);
    }
};

struct CDbSorter::Command {
    const char* element;
    E_SORTER_CMD_ACTION action;
    E_SORTER_REPORTTYPE type;
    enum { Many, One } features;
    enum { Final, Cancellable } cancel;
    Reply (CDbSorter::*run)(const Request& request);
};

// clang-format off
const CDbSorter::Command CDbSorter::kCommands[] = {
    {"sortmgrget",            SORTER_CMD_GET,            SORTER_REPORTTYPE_COMPLETELIST, Command::Many, Command::Final,       &CDbSorter::RunGet},
    {"sortmgrset",            SORTER_CMD_SET,            SORTER_REPORTTYPE_COMPLETELIST, Command::Many, Command::Final,       &CDbSorter::RunSet},
    {"sortmgraddbegin",       SORTER_CMD_ADDBEGIN,       SORTER_REPORTTYPE_COMPLETEITEM, Command::One,  Command::Final,       &CDbSorter::ProcessSortmgrAddBegin},
    {"sortmgraddend",         SORTER_CMD_ADDEND,         SORTER_REPORTTYPE_COMPLETELIST, Command::One,  Command::Cancellable, &CDbSorter::ProcessSortmgrAddEnd},
    {"sortmgrchangebegin",    SORTER_CMD_CHANGEBEGIN,    SORTER_REPORTTYPE_COMPLETEITEM, Command::One,  Command::Final,       &CDbSorter::ProcessSortmgrChangeBegin},
    {"sortmgrchangeend",      SORTER_CMD_CHANGEEND,      SORTER_REPORTTYPE_COMPLETELIST, Command::One,  Command::Cancellable, &CDbSorter::ProcessSortmgrChangeEnd},
    {"sortmgrdelete",         SORTER_CMD_DELETE,         SORTER_REPORTTYPE_COMPLETELIST, Command::One,  Command::Cancellable, &CDbSorter::ProcessSortmgrDelete},
    {"sortmgrmoveup",         SORTER_CMD_MOVEUP,         SORTER_REPORTTYPE_COMPLETELIST, Command::One,  Command::Cancellable, &CDbSorter::ProcessSortmgrMove},
    {"sortmgrmovedown",       SORTER_CMD_MOVEDOWN,       SORTER_REPORTTYPE_COMPLETELIST, Command::One,  Command::Cancellable, &CDbSorter::ProcessSortmgrMove},
    {"sortmgrsettingchanged", SORTER_CMD_SETTINGCHANGED, SORTER_REPORTTYPE_CHANGES,      Command::Many, Command::Final,       &CDbSorter::ProcessSortmgrSettingChanged},
};
// clang-format on

namespace {

constexpr OsRow<E_SORTER_REPORTTYPE, const char*> kSortmgrReportTypes[] = {
    {SORTER_REPORTTYPE_UNDEFINED, "undefined"},
    {SORTER_REPORTTYPE_COMPLETELIST, "completelist"},
    {SORTER_REPORTTYPE_COMPLETEITEM, "completeitem"},
    {SORTER_REPORTTYPE_CHANGES, "changes"},
    {SORTER_REPORTTYPE_EMPTY, "empty"},
};

bool SortmgrIsValid(EOSSTS status, const char* feature)
{
    if (status != OS_STS_SUCCESS)
        OsLogError("Error parsing/validating 'current' Sort by %s XML string...%d", feature, status);
    return status == OS_STS_SUCCESS;
}

}  // namespace

const char* CDbSorter::GetReportTypeWord() const
{
    return OsValueOf(kSortmgrReportTypes, m_eReportType, "undefined");
}

bool CDbSorter::CheckForCommandOption(std::string_view text, const char* command, const char* option, const char* value)
{
    return *value && DbSortContent(DbSortContent(text, command).value_or(""), option) == value;
}

char* CDbSorter::ProcessSortmgrSend(const char* request)
{
    for (const Command& command : kCommands)
        if (request && DbSortHolds(request, command.element))
            return HandOut(Run(command.action, {request}));
    OsLogSerious("Command not recognized...<%s>", request ? request : "");
    return nullptr;
}

char* CDbSorter::ProcessSortmgrGet(const char* request, bool report)
{
    return HandOut(Run(SORTER_CMD_GET, {request, report ? Request::ReportForm : Request::DeviceForm}));
}

char* CDbSorter::ProcessSortmgrSet(int features, const char* request)
{
    return HandOut(Run(SORTER_CMD_SET, {request, Request::ReportForm, features}));
}

bool CDbSorter::SetRules(int features, const char* xml)
{
    return Run(SORTER_CMD_SET, {xml, Request::NoForm, features}).has_value();
}

// The frame around every command

CDbSorter::Reply CDbSorter::Run(E_SORTER_CMD_ACTION action, Request request)
{
    const Command& command = *std::ranges::find(kCommands, action, &Command::action);
    m_eCmdAction = action;
    m_eReportType = command.type;
    m_loading = request.form == Request::NoForm;
    Reply reply = request.text && Prepare(command, request) ? (this->*command.run)(request) : std::nullopt;
    if (action == SORTER_CMD_ADDEND || action == SORTER_CMD_CHANGEEND)
        m_edit = {};
    m_eCmdAction = SORTER_CMD_NONE;
    return reply;
}

bool CDbSorter::Prepare(const Command& command, Request& request)
{
    for (const DbSortNames& names : DbSortSelection(request.selection))
        if (COsXml::CheckForCommand(request.text, names.config))
            request.named.push_back(names.feature);
    if (command.action == SORTER_CMD_GET)
        return true;
    request.work = DbSortHolds(request.text, command.element) ? DbSortContent(request.text, command.element).value_or("")
                                                              : request.text;
    if (request.work.empty()) {
        OsLogSerious("OsXmlGetContent failed...");
        return false;
    }
    if (command.features == Command::Many)
        return true;

    const bool move = command.run == &CDbSorter::ProcessSortmgrMove;
    if (request.named.size() != 1) {
        OsLogError("Illegal XML encountered for <%s>. Only 1 feature allowed...", move ? "sortmgrmovexxx" : command.element);
        return false;
    }
    SetReportContext(request.Feature() == DB_SORTER_FEATURE_BARCODE ? CDbSortBarcode::SetReportContext(request.work)
                                                                    : SORTER_REPORTCONTEXT_NONE);
    request.cancel = command.cancel == Command::Cancellable && request.Content("cancel") == "true";
    if (request.cancel)
        m_eReportType = SORTER_REPORTTYPE_EMPTY;
    else if (m_eReportContext == SORTER_REPORTCONTEXT_RULE && !move)
        m_eReportType = SORTER_REPORTTYPE_COMPLETEITEM;
    return Need(request.Feature()) != nullptr;
}

EOSSTS CDbSorter::Transact(EDB_SORTER_FEATURE feature, const std::function<EOSSTS()>& change)
{
    if (SaveBackupCopy(feature, DB_SORTER_DATATYPE_CURRENT) != OS_STS_SUCCESS) {
        OsLogSerious("SaveBackupCopy() failed...");
        return OS_STS_FAIL;
    }
    const EOSSTS status = change();
    if (status != OS_STS_SUCCESS)
        PutBack(feature);
    return status;
}

void CDbSorter::PutBack(EDB_SORTER_FEATURE feature)
{
    if (RestoreBackupCopy(feature, DB_SORTER_DATATYPE_CURRENT) != OS_STS_SUCCESS)
        OsLogSerious("RestoreBackupCopy() failed...");
}

// Getting and setting everything

CDbSorter::Reply CDbSorter::RunGet(const Request& request)
{
    std::string reply;
    for (const EDB_SORTER_FEATURE feature : request.named) {
        if (!FeatureExists(feature) || request.form == Request::NoForm)
            continue;
        const Reply form = Find(feature)->ReconstructXML(request.form == Request::ReportForm);
        if (!form)
            return std::nullopt;
        reply += *form;
    }
    return reply;
}

CDbSorter::Reply CDbSorter::RunSet(const Request& request)
{
    const bool stored = request.form == Request::NoForm;  // of these, what is sound is taken
    const auto putback = stored ? nullptr : Keep();
    CancelEdit();
    Request taken = {request.text, request.form};
    for (const EDB_SORTER_FEATURE feature : request.named) {
        if (!FeatureExists(feature))
            continue;
        const std::string block = request.GetFeatureBlock(feature);
        if (block.empty()) {
            OsLogSerious("GetFeatureBlock() failed...<%s>", GetFeatureName(feature));
            if (putback)
                putback(/*withprofile=*/true);
            return std::nullopt;
        }
        if (ProcessSortmgrSetCommon(feature, DB_SORTER_DATATYPE_CURRENT, block.c_str())) {
            taken.named.push_back(feature);
            continue;
        }
        m_eReplyStatus = DB_SORTER_REPLY_BADVALUE;
        if (putback) {
            putback(/*withprofile=*/true);
            return "";
        }
    }
    return RunGet(taken);
}

bool CDbSorter::ProcessSortmgrSetCommon(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind, const char* block)
{
    CDbSortFeature* const found = Find(feature);
    if (!found) {
        OsLogError("Feature does not exist...<%s>", GetFeatureName(feature));
        return false;
    }
    const auto replace = [&] {
        found->Cleanup();
        return Validate(feature, block, /*parsed=*/false);
    };
    if (Transact(feature, replace) != OS_STS_SUCCESS)
        return false;
    if (const Reply form = found->ReconstructXML(/*report=*/false))
        found->Set(kind, form->c_str());
    return true;
}

// Adding and changing. After a begin that fails the edit is open all the same: its cancel follows.

CDbSorter::Reply CDbSorter::ProcessSortmgrAddBegin(const Request& request)
{
    Find(request.Feature())->EndAdd(m_eReportContext, /*cancel=*/false);  // what an add without an end appended stays
    m_edit = {m_eCmdAction, request.Feature(), m_eReportContext};
    return ReadItem(request);
}

CDbSorter::Reply CDbSorter::ProcessSortmgrChangeBegin(const Request& request)
{
    m_edit = {m_eCmdAction, request.Feature(), m_eReportContext};
    if (BackupRule(request.Feature(), request.work.c_str()) == OS_STS_SUCCESS)
        return ReadItem(request);
    OsLogSerious("Backup Rule failed...");
    return std::nullopt;
}

CDbSorter::Reply CDbSorter::ReadItem(const Request& request)
{
    const EDB_SORTER_FEATURE feature = request.Feature();
    const auto read = [&] { return Validate(feature, request.Document(feature).c_str(), /*parsed=*/false); };
    return SortmgrIsValid(Transact(feature, read), GetFeatureName(feature)) ? RunGet(request) : std::nullopt;
}

CDbSorter::Reply CDbSorter::ProcessSortmgrAddEnd(const Request& request)
{
    const EDB_SORTER_FEATURE feature = request.Feature();
    Find(feature)->EndAdd(m_eReportContext, request.cancel);
    if (request.cancel)
        return ReportCancelled(request);
    const auto check = [&] { return Validate(feature, request.Document(feature).c_str(), /*parsed=*/true); };
    if (const EOSSTS status = Transact(feature, check)) {
        OsLogError("Error (addend) validating 'current' Sort by %s XML string...%d", GetFeatureName(feature), status);
        return std::nullopt;
    }
    return ReportEnded(request);
}

CDbSorter::Reply CDbSorter::ProcessSortmgrChangeEnd(const Request& request)
{
    if (!request.cancel) {
        ClearBackupRule(request.Feature(), request.work.c_str());
        return ReportEnded(request);
    }
    const EOSSTS status = RestoreBackupRule(request.Feature(), request.work.c_str());
    if (status == OS_STS_SUCCESS)
        return ReportCancelled(request);
    OsLogError("Error restoring saved Rule - Sort by %s XML string...%d", GetFeatureName(request.Feature()), status);
    return std::nullopt;
}

CDbSorter::Reply CDbSorter::ReportEnded(const Request& request)
{
    Find(request.Feature())->PutInOrder();
    return RunGet(request);
}

// The values in a cancelled request are not read.
CDbSorter::Reply CDbSorter::ReportCancelled(const Request& request)
{
    const EOSSTS status = Validate(request.Feature(), nullptr, /*parsed=*/true);
    return SortmgrIsValid(status, GetFeatureName(request.Feature())) ? Reply("") : std::nullopt;
}

void CDbSorter::CancelEdit()
{
    if (m_edit.action == SORTER_CMD_NONE)
        return;
    CDbSortFeature* const feature = Find(m_edit.feature);
    if (m_edit.action == SORTER_CMD_ADDBEGIN)
        feature->EndAdd(m_edit.level, /*cancel=*/true);
    else
        feature->EndChange(m_edit.level, /*cancel=*/true);
    m_edit = {};
    feature->Validate(nullptr, /*parsed=*/true);
}

// Deleting and moving

CDbSorter::Reply CDbSorter::ProcessSortmgrDelete(const Request& request)
{
    if (request.cancel)
        return ReportCancelled(request);
    const EOSSTS status = DeleteRuleOrGroup(request.work.c_str(), request.Feature());
    if (status == OS_STS_SUCCESS)
        return RunGet(request);
    OsLogError("Error deleting Rule/Group ('Sort by %s')...%d", GetFeatureName(request.Feature()), status);
    return std::nullopt;
}

CDbSorter::Reply CDbSorter::ProcessSortmgrMove(const Request& request)
{
    if (request.cancel)
        return ReportCancelled(request);
    const EOSSTS status = MoveRuleGroup(request.work.c_str(), request.Feature(), m_eCmdAction);
    if (status == OS_STS_SUCCESS)
        return RunGet(request);
    OsLogError("Error Moving Rule Group ('Sort by %s')...%d", GetFeatureName(request.Feature()), status);
    return std::nullopt;
}

// Single values, of all named features or of none

CDbSorter::Reply CDbSorter::ProcessSortmgrSettingChanged(const Request& request)
{
    ClearAllModifiedFlags();
    const DbSortEdit before = m_edit;
    DbSortEdit open = m_edit;
    Reply reply = "";
    for (auto feature = request.named.begin(); feature != request.named.end(); ++feature) {
        // The ids of an open edit mean nothing in another feature's list.
        const bool edited = *feature == open.feature;
        m_edit = edited ? open : DbSortEdit();
        if (!SortmgrIsValid(ChangeSettings(*feature, request), DbSortNamesOf(*feature).title)) {
            std::for_each(request.named.begin(), feature, [this](EDB_SORTER_FEATURE done) { PutBack(done); });
            m_edit = before;
            return std::nullopt;
        }
        const Reply changes = Find(*feature)->ReconstructXML(/*report=*/true);
        reply = reply && changes ? Reply(*reply + *changes) : std::nullopt;
        if (edited)
            open = m_edit;
    }
    m_edit = open;
    ClearAllModifiedFlags();
    return reply;
}

// A text or length that the user mistyped ends the reading but not the command: the report sends the former one back.
EOSSTS CDbSorter::ChangeSettings(EDB_SORTER_FEATURE feature, const Request& request)
{
    return Transact(feature, [&] {
        const EOSSTS status = Validate(feature, request.Document(feature).c_str(), /*parsed=*/false);
        if (status != OS_STS_BADARG)
            return status;
        m_eReplyStatus = DB_SORTER_REPLY_BADVALUE;
        return Validate(feature, nullptr, /*parsed=*/true);
    });
}
