#define OS_UNIT "db_cdbsorter"
// The sortmgr commands. One that fails leaves the rules as they were.

#include <cstring>
#include <utility>

#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortfeature.h"
#include "os/core/os_habits.h"

struct CDbSorter::Request {
    std::string_view text;
    int selection = DB_SORTER_FEATURES_ALL;
    std::optional<bool> report = true;  // the form of the reply; none: nobody reads it
    std::vector<int> named = {};
    // Of a command for one feature:
    Feature* feature = nullptr;
    std::string block = {};
    DbSortElement item = {};
    bool cancel = false;
};

struct CDbSorter::Command {
    const char* element;
    E_SORTER_CMD_ACTION action;
    E_SORTER_REPORTTYPE type;
    bool single;
    bool cancellable;
    Reply (CDbSorter::*run)(const Request& request);
};

const CDbSorter::Command CDbSorter::kCommands[] = {
    {"sortmgrget", SORTER_CMD_GET, SORTER_REPORTTYPE_COMPLETELIST, false, false, &CDbSorter::RunGet},
    {"sortmgrset", SORTER_CMD_SET, SORTER_REPORTTYPE_COMPLETELIST, false, false, &CDbSorter::RunSet},
    {"sortmgraddbegin", SORTER_CMD_ADDBEGIN, SORTER_REPORTTYPE_COMPLETEITEM, true, false, &CDbSorter::RunBegin},
    {"sortmgraddend", SORTER_CMD_ADDEND, SORTER_REPORTTYPE_COMPLETELIST, true, true, &CDbSorter::RunEnd},
    {"sortmgrchangebegin", SORTER_CMD_CHANGEBEGIN, SORTER_REPORTTYPE_COMPLETEITEM, true, false, &CDbSorter::RunBegin},
    {"sortmgrchangeend", SORTER_CMD_CHANGEEND, SORTER_REPORTTYPE_COMPLETELIST, true, true, &CDbSorter::RunEnd},
    {"sortmgrdelete", SORTER_CMD_DELETE, SORTER_REPORTTYPE_COMPLETELIST, true, true, &CDbSorter::RunDelete},
    {"sortmgrmoveup", SORTER_CMD_MOVEUP, SORTER_REPORTTYPE_COMPLETELIST, true, true, &CDbSorter::RunMove},
    {"sortmgrmovedown", SORTER_CMD_MOVEDOWN, SORTER_REPORTTYPE_COMPLETELIST, true, true, &CDbSorter::RunMove},
    {"sortmgrsettingchanged", SORTER_CMD_SETTINGCHANGED, SORTER_REPORTTYPE_CHANGES, false, false,
     &CDbSorter::RunSettingChanged},
};

const char* CDbSorter::GetReportTypeWord() const
{
    constexpr const char* kWords[] = {"undefined", "completelist", "completeitem", "changes", "empty"};
    return kWords[m_eReportType];
}

char* CDbSorter::ProcessSortmgrSend(const char* request)
{
    for (const Command& command : kCommands)
        if (request && strstr(request, (std::string("<") + command.element + ">").c_str()))
            return Run(command, {request});
    OsLogSerious("Command not recognized...<%s>", request ? request : "");
    return nullptr;
}

char* CDbSorter::ProcessSortmgrGet(const char* request, bool report)
{
    return Run(kCommands[SORTER_CMD_GET - 1], {.text = request, .report = report});
}

char* CDbSorter::ProcessSortmgrSet(int features, const char* request)
{
    return Run(kCommands[SORTER_CMD_SET - 1], {request ? request : "", features});
}

void CDbSorter::SetRules(int features, const char* xml)
{
    const int status = m_eReplyStatus;
    if (xml && *xml)
        OsPtr<char>(Run(kCommands[SORTER_CMD_SET - 1], {xml, features, std::nullopt}));
    m_eReplyStatus = status;
}

// The frame around every command

std::vector<int> CDbSorter::Named(std::string_view request)
{
    std::vector<int> named;
    for (int feature = DB_SORTER_FEATURE_BARCODE; feature <= DB_SORTER_FEATURE_SIZE; ++feature)
        if (request.find(kDbSortNames[feature - 1].config) != request.npos)
            named.push_back(feature);
    return named;
}

char* CDbSorter::Run(const Command& command, Request request)
{
    m_eCmdAction = command.action;
    m_eReportType = command.type;
    const Reply reply = Prepare(command, request) ? (this->*command.run)(request) : std::nullopt;
    if (command.action == SORTER_CMD_ADDEND || command.action == SORTER_CMD_CHANGEEND)
        m_edit.action = SORTER_CMD_NONE;
    m_eCmdAction = SORTER_CMD_NONE;
    return HandOut(reply);
}

bool CDbSorter::Prepare(const Command& command, Request& request)
{
    request.named = Named(request.text);
    if (request.selection == DB_SORTER_FEATURES_BARCODE)
        std::erase_if(request.named, [](int feature) { return feature != DB_SORTER_FEATURE_BARCODE; });
    if (command.action == SORTER_CMD_GET)
        return true;
    if (request.text.empty() ||
        request.text.find(std::string("<") + command.element + "></" + command.element + ">") != request.text.npos) {
        OsLogSerious("OsXmlGetContent failed...");
        return false;
    }
    const bool rule = request.text.find("<sortbarcoderule>") != request.text.npos;
    m_eReportContext = rule ? SORTER_REPORTCONTEXT_RULE : SORTER_REPORTCONTEXT_GROUP;
    if (!command.single)
        return true;

    if (request.named.size() != 1) {
        OsLogError("Illegal XML encountered for <%s>. Only 1 feature allowed...",
                   command.run == &CDbSorter::RunMove ? "sortmgrmovexxx" : command.element);
        return false;
    }
    const DbSortNames& names = kDbSortNames[request.named.front() - 1];
    request.feature = &m_features[request.named.front() - 1];
    if (!*request.feature) {
        OsLogError("Sorter %s class not initialized...", names.title);
        return false;
    }
    request.cancel = command.cancellable && DbSortContent(request.text, "cancel") == "true";
    if (request.cancel)
        m_eReportType = SORTER_REPORTTYPE_EMPTY;
    else if (rule && command.run != &CDbSorter::RunMove)
        m_eReportType = SORTER_REPORTTYPE_COMPLETEITEM;
    request.block = DbSortBlock(request.text, names.config);
    // Without its element a request names no item.
    return request.block.empty() || request.item.Parse(request.block) == OS_STS_SUCCESS;
}

// The reply of a command for one feature.
CDbSorter::Reply CDbSorter::Report(const Request& request, EOSSTS status, const char* failure)
{
    if (status == OS_STS_SUCCESS)
        return request.cancel ? "" : (*request.feature)->ReconstructXML(true);
    OsLogError("%s Sort by %s XML string...%d", failure, (*request.feature)->GetNames().name, status);
    return std::nullopt;
}

// The commands

CDbSorter::Reply CDbSorter::RunGet(const Request& request)
{
    std::string reply;
    for (const int number : request.named) {
        const Reply form = Find(number) && request.report ? Find(number)->ReconstructXML(*request.report) : "";
        if (!form)
            return std::nullopt;
        reply += *form;
    }
    return reply;
}

CDbSorter::Reply CDbSorter::RunSet(const Request& request)
{
    CancelEdit();
    Request taken = {.text = request.text, .report = request.report};
    for (const int number : request.named) {
        Feature& feature = m_features[number - 1];
        if (!feature)
            continue;
        if (DbSortContent(request.text, feature->GetNames().config).empty()) {
            OsLogSerious("GetFeatureBlock() failed...<%s>", feature->GetNames().name);
            return std::nullopt;
        }
        if (ProcessSortmgrSetCommon(feature, DbSortBlock(request.text, feature->GetNames().config)))
            taken.named.push_back(number);
        else
            m_eReplyStatus = DB_SORTER_REPLY_BADVALUE;
    }
    return RunGet(taken);
}

bool CDbSorter::ProcessSortmgrSetCommon(Feature& feature, const std::string& block)
{
    Feature fresh = feature->Cleanup();
    if (fresh->Validate(block) != OS_STS_SUCCESS)
        return false;
    if (const Reply form = fresh->ReconstructXML(false))
        fresh->Set(DB_SORTER_DATATYPE_CURRENT, form->c_str());
    feature = std::move(fresh);
    return true;
}

// After a failure the edit is open all the same: its cancel follows.
CDbSorter::Reply CDbSorter::RunBegin(const Request& request)
{
    Feature& feature = *request.feature;
    m_edit = {m_eCmdAction, feature->GetNumber(), "", ""};
    if (m_eCmdAction == SORTER_CMD_ADDBEGIN) {
        feature->EndAdd(m_eReportContext, /*cancel=*/false);  // what a former add appended is the user's own now
    } else if (feature->BackupRule(request.item) != OS_STS_SUCCESS) {
        OsLogSerious("Backup Rule failed...");
        return std::nullopt;
    }
    Feature saved = feature->Copy();
    const EOSSTS status = feature->Validate(request.block);
    if (status != OS_STS_SUCCESS)
        feature = std::move(saved);
    return Report(request, status, "Error parsing/validating 'current'");
}

CDbSorter::Reply CDbSorter::RunEnd(const Request& request)
{
    CDbSortFeature& feature = **request.feature;
    if (m_eCmdAction == SORTER_CMD_ADDEND)
        feature.EndAdd(m_eReportContext, request.cancel);
    else if (const EOSSTS status = feature.EndChange(m_eReportContext, request.cancel))
        return Report(request, status, "Error restoring saved Rule -");
    return Report(request, feature.Validate(), "Error parsing/validating 'current'");
}

CDbSorter::Reply CDbSorter::RunDelete(const Request& request)
{
    return Report(request, request.cancel ? OS_STS_SUCCESS : (*request.feature)->DeleteRuleOrGroup(request.item),
                  "Error deleting Rule/Group -");
}

CDbSorter::Reply CDbSorter::RunMove(const Request& request)
{
    return Report(request, request.cancel ? OS_STS_SUCCESS : (*request.feature)->MoveRuleGroup(request.item, m_eCmdAction),
                  "Error Moving Rule Group -");
}

CDbSorter::Reply CDbSorter::RunSettingChanged(const Request& request)
{
    ClearAllModifiedFlags();
    if (m_edit.action == SORTER_CMD_NONE)
        m_edit = {};
    const DbSortEdit edit = m_edit;
    std::vector<Feature> saved;
    for (const int number : request.named) {
        const DbSortNames& names = kDbSortNames[number - 1];
        EOSSTS status = OS_STS_FAIL;
        if (CDbSortFeature* const feature = Find(number)) {
            saved.push_back(feature->Copy());
            status = feature->Validate(DbSortBlock(request.text, names.config));
        }
        if (status == OS_STS_SUCCESS)
            continue;
        OsLogError("Error parsing/validating 'current' Sort by %s XML string...%d", names.title, status);
        if (status == OS_STS_BADARG) {
            m_eReplyStatus = DB_SORTER_REPLY_BADVALUE;
            continue;
        }
        for (Feature& former : saved) {
            Feature& place = m_features[former->GetNumber() - 1];
            place = std::move(former);
        }
        m_edit = edit;
        return std::nullopt;
    }
    const Reply reply = RunGet(request);
    ClearAllModifiedFlags();
    return reply;
}

void CDbSorter::CancelEdit()
{
    const DbSortEdit edit = std::exchange(m_edit, {});
    if (edit.action == SORTER_CMD_NONE)
        return;
    Find(edit.feature)->CancelEdit();
    Find(edit.feature)->Validate();
}

void CDbSorter::ClearAllModifiedFlags()
{
    for (const Feature& feature : m_features)
        if (feature)
            feature->ClearModifiedFlags();
}
