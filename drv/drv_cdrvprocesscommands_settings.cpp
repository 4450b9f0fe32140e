#define OS_UNIT "drv_cdrvprocesscommands"
// The commands that read and change settings. A front end names a setting by its driver keyword, and a value as replies
// give it: the keyword of an enumeration's value, a decimal number, or the text.

#include <cstdlib>
#include <cstring>
#include <set>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_flatbed.h"
#include "db/core/db_snapshot.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/dev_cdev.h"
#include "drv/drv_arguments.h"
#include "drv/drv_cdrvprocesscommands.h"
#include "drv/drv_scopes.h"
#include "drv/drv_text.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_utf8.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr char kSuccess[] = "success";

// The word of a change, unless the database took a value that lives in the scanner, and the scanner refused it.
const char* OrRefusal(CDev* dev, const char* word)
{
    const EDEVSTS refusal = dev->GetDeviceStatusCallback();
    return refusal == DEV_STS_SUCCESS || strcmp(word, kSuccess) != 0 ? word : dev->GetLexiconStatus(refusal);
}

}  // namespace

CDbDatum* CDrvProcessCommands::FindDatum(const Setting& setting) const
{
    CDatabase* const database = m_driver->GetDatabase();
    const DbLookup2* const lookup = setting.id.empty() ? nullptr : database->LookupDriverLexicon(setting.id.c_str());
    if (!lookup)
        return nullptr;
    const EDBID id = static_cast<EDBID>(lookup->id);
    if (setting.windowtag.empty())
        return database->Find(id);
    const DbLookup2Enum* const tag =
        database->LookupLexiconEnum(database->LookupEdbid(DB_ID_WINDOWBIN), setting.windowtag.c_str());
    return tag ? database->FindInWindowBin(static_cast<EDBID_WINDOWBIN>(tag->value), id) : nullptr;
}

DrvLinks CDrvProcessCommands::LinksOf(const Setting& setting, CDbDatum* datum) const
{
    CDatabase* const database = m_driver->GetDatabase();
    // The setting "windowtag" names an image as the argument does, unless the rear is there for being the only side.
    const bool named = !setting.windowtag.empty() ||
                       (database->FindDirect(DB_BIN_MACHINE, DB_ID_WINDOWBIN)->HasOwnValue() &&
                        database->GetCurrentLongFromId(DB_ID_INPUTDOCUMENT) != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    return {database, datum, named ? DrvLinks::By::ApplicationsImage : DrvLinks::By::Application};
}

// Reports

void CDrvProcessCommands::ReportValue(CDbDatum* datum)
{
    CDatabase* const database = m_driver->GetDatabase();
    COsXmlTask* const reply = database->GetXmlTask();
    const DbLookup2* const lookup = datum->GetLookup();
    if (!lookup || !lookup->driverlexicon[0])
        return;
    // A value callback would ask the module beside the scan thread.
    const bool scanning = m_driver->GetState() >= DRV_STATE_SCANNING;
    const auto number = [&] { return scanning ? datum->GetCurrentLongNoCallback() : datum->GetCurrentLong(); };

    const EDBCONTAINERTYPE kind = datum->GetContainerType();
    const char* const element = kind == DB_CONTAINERTYPE_ENUM    ? "reportenum"
                                : kind == DB_CONTAINERTYPE_RANGE ? "reportrange"
                                                                 : "reportstring";
    reply->StartCommand(element, 1);
    reply->AddArgument("id", lookup->driverlexicon);
    if (datum->GetBin() >= DB_BIN_BITONAL_FRONT) {
        const EDBID_WINDOWBIN tag = database->ComposeWindowBin(datum->GetWindow(), datum->GetBin());
        if (const DbLookup2Enum* const entry = database->LookupDbEnum(database->LookupEdbid(DB_ID_WINDOWBIN), tag))
            reply->AddArgument("windowtag", entry->lexicon);
    }
    reply->AddArgument("access", database->GetAccessTag(datum->GetAccess()));

    if (kind == DB_CONTAINERTYPE_ENUM) {
        // Of some settings several values are chosen: then these are its current items, and all that can be are the default
        // ones.
        const bool selection = database->EnumIsSelectionList(datum);
        for (const int value : selection ? DrvCurrentItems(database, datum) : std::vector<int>{number()}) {
            const DbLookup2Enum* const current = database->LookupDbEnum(lookup, value);
            reply->AddArgumentCheck("valuecurrent", current ? current->lexicon : "");
        }
        reply->StartCommand("enumitemlist", 2);
        const int count = selection ? database->EnumGetDefaultItemCount(datum) : database->EnumGetCurrentItemCount(datum);
        for (int i = 0; i < count; ++i) {
            const DbLookup2Enum* const entry = database->LookupDbEnum(
                lookup, selection ? database->EnumGetDefaultItem(datum, i) : database->EnumGetCurrentItem(datum, i));
            if (!entry)
                continue;
            reply->StartCommand("enumitem", 3);
            reply->AddArgumentCheck("value", entry->lexicon);
            const bool isnamed = entry->label && strcmp(entry->label, "???") != 0;
            reply->AddArgumentSafe("text", isnamed ? entry->label : entry->lexicon);
            reply->FinalizeCommand("enumitem");
        }
        reply->FinalizeCommand("enumitemlist");
    } else if (kind == DB_CONTAINERTYPE_RANGE) {
        reply->AddArgument("valuecurrent", number());
        reply->StartCommand("range", 2);
        reply->AddArgument("rangemin", database->RangeGetCurrentMin(datum));
        reply->AddArgument("rangemax", database->RangeGetCurrentMax(datum));
        reply->AddArgument("rangestep", database->RangeGetCurrentStep(datum));
        reply->FinalizeCommand("range");
    } else {
        reply->AddArgumentSafe("valuecurrent", scanning ? datum->GetCurrentStringNoCallback() : datum->GetCurrentString());
    }
    reply->FinalizeCommand(element);
}

// Every setting that the command changed in value, access or allowed values, each once.
void CDrvProcessCommands::ReportChanges()
{
    CDatabase* const database = m_driver->GetDatabase();
    std::set<CDbDatum*> reported;
    for (const EDBNOTIFY kind : {DB_NOTIFY_VALUE, DB_NOTIFY_ACCESS, DB_NOTIFY_CONSTRAINT})
        for (CDbDatum* datum = database->NotifyGetFirst(kind); datum; datum = database->NotifyGetNext(kind, datum))
            if (reported.insert(datum).second)
                ReportValue(datum);
}

const char* CDrvProcessCommands::AnswerChanges()
{
    BeginReply(kSuccess);
    ReportChanges();
    return EndReply();
}

// get

const char* CDrvProcessCommands::GetReport(const std::string& id)
{
    if (const auto feature = FindSortFeature(id))
        return CreateTaskReportSorting(*feature);
    if (id != "profilelist" && id != "profileitem" && id != "datafile" && id != "reportinquiry" && id != "windowlist")
        return nullptr;
    if (m_driver->GetState() >= DRV_STATE_SCANNING)
        return Answer("invalidstate");

    CDatabase* const database = m_driver->GetDatabase();
    const char* report;
    if (id == "profilelist") {
        report = database->ProfileReportProfileList();
    } else if (id == "profileitem") {
        report = database->ProfileReportProfileItem(1);
    } else if (id == "datafile") {
        report = database->ProfileReportDataFile(Text("value").c_str());
    } else if (id == "reportinquiry") {
        report = m_driver->GetDev()->GetReportInquiry();
    } else {
        m_driver->CmdReportWindowList(false, m_driver->m_reply);
        report = m_driver->m_reply->GetTaskBuffer();
    }
    if (!report)
        return Answer("fail");
    BeginReply(kSuccess)->AddPassThrough(report);
    database->ProfileFree();
    return EndReply();
}

const char* CDrvProcessCommands::Get()
{
    if (const char* const report = GetReport(Text("id")))
        return report;
    const DevResourceScope scanner(m_driver->GetDev());
    if (scanner.status != DEV_STS_SUCCESS)
        return Answer(scanner.status);
    const DbStateScope command(m_driver->GetDatabase(), DB_STATE_COMMAND);

    const std::string windowtag = Text("windowtag");
    std::vector<CDbDatum*> found;
    for (const Argument& argument : m_arguments) {
        if (argument.name != "id")
            continue;
        CDbDatum* const datum = FindDatum({argument.value, windowtag, {}});
        if (!datum)
            return Answer("notavailable");
        found.push_back(datum);
    }
    if (found.empty())
        return Answer("fail");
    CDev* const dev = m_driver->GetDev();
    dev->SetDeviceStatusCallback(DEV_STS_SUCCESS);
    BeginReply(kSuccess);
    for (CDbDatum* const datum : found) {
        ReportValue(datum);
        // The scanner was asked for a value that lives there, and didn't tell it.
        if (const EDEVSTS refusal = dev->GetDeviceStatusCallback())
            return Answer(refusal);
        // Each line that doesn't fit costs one in the log.
        if (m_driver->GetDatabase()->GetXmlTask()->IsError(/*a_blReset=*/false))
            break;
    }
    return EndReply();
}

// set, setmany, reset

const char* CDrvProcessCommands::SetOne(const Setting& setting)
{
    CDbDatum* const datum = FindDatum(setting);
    if (!datum)
        return "notavailable";
    if (datum->GetAccess() == DB_ACCESS_READONLY)
        return "readonly";
    CDev* const dev = m_driver->GetDev();
    dev->SetDeviceStatusCallback(DEV_STS_SUCCESS);
    const DrvLinks links = LinksOf(setting, datum);
    const char* word = "badvalue";
    if (links.database->EnumIsSelectionList(datum))
        word = SetSelection(links.leader, setting.values);
    else if (setting.values.size() <= 1)
        word = SetValue(links.leader, setting.Value());
    word = OrRefusal(dev, word);
    if (strcmp(word, kSuccess) == 0) {
        links.Follow();
        if (datum->GetId() == DB_ID_WINDOWBIN)
            datum->SetHasOwnValue(true);
    }
    return word;
}

// The values take the place of all former ones.
const char* CDrvProcessCommands::SetSelection(CDbDatum* datum, const std::vector<std::string>& values)
{
    CDatabase* const database = m_driver->GetDatabase();
    std::vector<int> chosen;
    for (const std::string& value : values) {
        const DbLookup2Enum* const entry = database->LookupLexiconEnum(datum->GetLookup(), value.c_str());
        if (!entry || !database->EnumHasDefaultItem(datum, entry->value))
            return "badvalue";
        chosen.push_back(entry->value);
    }
    if (chosen.empty())
        return "badvalue";
    const std::vector<int> former = DrvCurrentItems(database, datum);
    DrvChooseItems(database, datum, chosen);
    const EDBSTS status = database->SetCurrentLong(datum, chosen.front(), false);
    if (status == DB_STS_SUCCESS)
        DrvMarkItems(database, datum, former);
    return DrvStatusWord(status);
}

const char* CDrvProcessCommands::ResetValue(const DrvLinks& links)
{
    CDatabase* const database = links.database;
    CDbDatum* const datum = links.leader;
    if (datum->GetAccess() == DB_ACCESS_READONLY)
        return "readonly";
    const bool selection = database->EnumIsSelectionList(datum);
    const std::vector<int> former = selection ? DrvCurrentItems(database, datum) : std::vector<int>();
    const EDBSTS status = database->ResetCurrent(datum);
    if (selection)
        DrvMarkItems(database, datum, former);
    if (status == DB_STS_SUCCESS) {
        // The reset of a value that is the default already runs its rules, too: then on both sides.
        const bool same = links.side && database->IsValueMatch(links.side, datum);
        links.Follow();
        if (same)
            database->FixCurrentAll(links.side);
        database->GetFlatbed()->NoteReset(datum);
    }
    return DrvStatusWord(status);
}

const char* CDrvProcessCommands::SetValue(CDbDatum* datum, const std::string& value)
{
    CDatabase* const database = m_driver->GetDatabase();
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM: {
        const DbLookup2Enum* const entry = database->LookupLexiconEnum(datum->GetLookup(), value.c_str());
        return entry ? DrvStatusWord(database->SetCurrentLong(datum, entry->value, false)) : "badvalue";
    }
    case DB_CONTAINERTYPE_RANGE: {
        const std::optional<int> number = DrvWholeNumber(value);
        return number ? DrvStatusWord(database->SetCurrentLong(datum, *number, false)) : "badvalue";
    }
    default:
        if (!OsIsDocumentText(value) || value.find("]]>") != std::string::npos)
            return "badvalue";  // no document could hold it
        // The database keeps a text that can't be changed now, and calls that a success.
        if (!datum->IsModifiable() && value != datum->GetCurrentStringNoCallback())
            return "notavailable";
        return DrvStatusWord(database->SetCurrentString(datum, value.c_str()));
    }
}

// The settings window shows what came of it.
const char* CDrvProcessCommands::AnswerProfiles(EOSSTS status)
{
    if (status == OS_STS_SUCCESS)
        m_driver->m_gui->Action(DRV_GUIACTION_UPDATEALL, nullptr);
    return Answer(DrvStatusWord(status));
}

// Nothing of the command stays.
const char* CDrvProcessCommands::Refuse(const DbSnapshot& before, const char* word)
{
    m_driver->GetDatabase()->PutBack(before);
    return Answer(word);
}

const char* CDrvProcessCommands::SetProfile(const std::string& name, const DbSnapshot& before)
{
    CDatabase* const database = m_driver->GetDatabase();
    if (database->ProfileSetCurrent(name.c_str()) != OS_STS_SUCCESS)
        return Refuse(before, "fail");
    m_driver->m_gui->Action(DRV_GUIACTION_UPDATEALL, nullptr);
    BeginReply(kSuccess)->AddPassThrough(database->ProfileItem(1));
    database->ProfileFree();
    return EndReply();
}

// The values of a group, or all, from a profile document.
const char* CDrvProcessCommands::SetDataFile(const std::string& group, const DbSnapshot& before)
{
    CDatabase* const database = m_driver->GetDatabase();
    const unsigned size = static_cast<unsigned>(strtoul(Text("datasize").c_str(), nullptr, 10));
    const EOSSTS status = database->ProfileSetCurrent(group.c_str(), Text("filename").c_str(), size);
    return status == OS_STS_SUCCESS ? AnswerProfiles(status) : Refuse(before, DrvStatusWord(status));
}

const char* CDrvProcessCommands::Set()
{
    const Setting setting = ReadSetting();
    CDatabase* const database = m_driver->GetDatabase();
    const DbStateScope command(database, DB_STATE_COMMAND);
    const DbStateScope set(database, DB_STATE_SET);
    if (const auto feature = FindSortFeature(setting.id))
        return SetSorting(*feature, setting);
    const DbSnapshot before = database->Keep();
    if (setting.id == "profile")
        return SetProfile(setting.Value(), before);
    if (setting.id == "datafile")
        return SetDataFile(setting.Value(), before);

    database->NotifyResetAll();
    const char* const word = SetOne(setting);
    if (strcmp(word, kSuccess) != 0)
        return Refuse(before, word);
    m_driver->m_gui->Action(DRV_GUIACTION_UPDATEVALUES, nullptr);
    return AnswerChanges();
}

// All of them, or none.
const char* CDrvProcessCommands::Setmany()
{
    if (m_settings.empty())
        return Answer("fail");
    const DevResourceScope scanner(m_driver->GetDev());
    if (scanner.status != DEV_STS_SUCCESS)
        return Answer(scanner.status);
    CDatabase* const database = m_driver->GetDatabase();
    const DbStateScope command(database, DB_STATE_COMMAND);
    const DbStateScope set(database, DB_STATE_SET);
    const DbSnapshot before = database->Keep();
    database->NotifyResetAll();
    for (const Setting& setting : m_settings) {
        const char* const word = SetOne(setting);
        if (strcmp(word, kSuccess) != 0)
            return Refuse(before, word);
    }
    m_driver->m_gui->Action(DRV_GUIACTION_UPDATEVALUES, nullptr);
    return AnswerChanges();
}

const char* CDrvProcessCommands::Reset()
{
    const Setting setting = ReadSetting();
    CDatabase* const database = m_driver->GetDatabase();
    const DbStateScope command(database, DB_STATE_COMMAND);
    const DbSnapshot before = database->Keep();
    database->NotifyResetAll();
    m_driver->GetDev()->SetDeviceStatusCallback(DEV_STS_SUCCESS);
    const char* word = "notavailable";
    if (setting.id == "profile")
        word = database->ProfileReset(true) == OS_STS_SUCCESS ? kSuccess : "fail";
    else if (CDbDatum* const datum = FindDatum(setting))
        word = ResetValue(LinksOf(setting, datum));
    word = OrRefusal(m_driver->GetDev(), word);
    if (strcmp(word, kSuccess) != 0)
        return Refuse(before, word);
    m_driver->m_gui->Action(setting.id == "profile" ? DRV_GUIACTION_UPDATEALL : DRV_GUIACTION_UPDATEVALUES, nullptr);
    return AnswerChanges();
}
