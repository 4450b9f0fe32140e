// Each command fetches the sorter from the driver's database, lets it work on tagged text and
// wraps the text it returns in a reply. A plain read goes straight to SortWriteReply. The two
// changing commands clear the sorter's reply status, hand their text over and let AnswerSorter
// read that status back, so these three steps must stay in this order.
#define OS_UNIT "drv_cdrvprocesscommands"
// The commands that read, replace and edit the rules that send sheets to the trays.

#include "db/core/database/db_cdatabase.h"
#include "db/sorting/db_cdbsortfeature.h"
#include "drv/drv_cdrvprocesscommands.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// Type: null where the reply doesn't say it.
void SortWriteReply(COsXmlTask* reply, const char* type, const char* report)
{
    reply->StartCommand("sortmgrreply", 1);
    reply->StartCommand("sortmgrreport", 2);
    if (type)
        reply->AddArgument("sortmgrreporttype", type);
    if (report && *report)
        reply->AddPassThrough(report);
    reply->FinalizeCommand("sortmgrreport");
    reply->FinalizeCommand("sortmgrreply");
}

}  // namespace

// Compares the id with the config spelling of each table entry. An id that isn't there gives
// nullopt, so a caller can tell it from a sorting setting.
std::optional<EDB_SORTER_FEATURE> CDrvProcessCommands::FindSortFeature(const std::string& id)
{
    for (const DbSortNames& names : kDbSortNames)
        if (id == names.config)
            return names.feature;
    return std::nullopt;
}

const char* CDrvProcessCommands::CreateTaskReportSorting(EDB_SORTER_FEATURE feature)
{
    if (m_driver->GetState() >= DRV_STATE_SCANNING)
        return Answer("invalidstate");
    CDbSorter* const sorter = m_driver->GetDatabase()->GetDbSorter();
    if (!sorter) {
        OsLogError("No Sorter data defined...");
        return Answer("fail");
    }
    // A feature that doesn't exist becomes a null report and ends in the same fail as a Get that
    // returns nothing.
    const OsPtr<char> report(sorter->FeatureExists(feature) ? sorter->Get(feature, DB_SORTER_DATATYPE_CURRENT, true)
                                                            : nullptr);
    if (!report) {
        OsLogError("Sorter data pointer is NULL for <%s>", sorter->GetFeatureName(feature));
        return Answer("fail");
    }
    SortWriteReply(BeginReply("success"), nullptr, report.get());
    return EndReply();
}

const char* CDrvProcessCommands::SetSorting(EDB_SORTER_FEATURE feature, const Setting& setting)
{
    CDbSorter* const sorter = m_driver->GetDatabase()->GetDbSorter();
    if (!sorter || !sorter->FeatureExists(feature))
        return Answer("notavailable");
    const std::string value = setting.Value();
    // The value must hold the bare opening tag of its own setting: for the id x, "<x>" is found,
    // but "<x a='1'>" is not and gives badvalue. The call below names all features, so this check
    // is what ties the value to the setting.
    if (value.find("<" + setting.id + ">") == std::string::npos)
        return Answer("badvalue");
    // AnswerSorter would otherwise report a bad value left over from an earlier command.
    sorter->ResetReplyStatus();
    return AnswerSorter(sorter, sorter->ProcessSortmgrSet(DB_SORTER_FEATURES_ALL, value.c_str()));
}

const char* CDrvProcessCommands::SortmgrSend()
{
    CDbSorter* const sorter = m_driver->GetDatabase()->GetDbSorter();
    if (!sorter)
        return Answer("notavailable");
    sorter->ResetReplyStatus();
    return AnswerSorter(sorter, sorter->ProcessSortmgrSend(m_content.c_str()));
}

// Takes over the text and frees it on return. The report goes out with badvalue too; only a null
// text gives a bare fail.
const char* CDrvProcessCommands::AnswerSorter(CDbSorter* sorter, char* text)
{
    const OsPtr<char> report(text);
    if (!report)
        return Answer("fail");
    const char* const type = sorter->GetReportType() == SORTER_REPORTTYPE_EMPTY ? nullptr : sorter->GetReportTypeWord();
    SortWriteReply(BeginReply(sorter->GetReplyStatus() == DB_SORTER_REPLY_BADVALUE ? "badvalue" : "success"), type,
                   report.get());
    return EndReply();
}
