// Writes a profile as XML into the task that the caller hands over. Generate finds the group by
// its name, and the group decides how long the header is, which settings are written and whether
// sorting rules follow. DocumentValues then writes one element for each setting, holding either a
// machine value or a value for each window and image bin. A share document takes its values from
// m_shared instead of the current settings. Settings of unknown kind and missing sorting rules end
// the work at once, while a document that was cut shows only in the task's error state at the end.
#define OS_UNIT "db_cdbprofilelist"
// Writes the current settings as a profile document:
//
//     <profile>
//         <header> name, id, picture, ... </header>
//         <database>
//             <d i='papersource'><m>adf</m></d>
//             <d i='imageresolutionx'><fb00>200_dpi</fb00><rb00>200_dpi</rb00>...</d>
//             <d i='imageoffsetx'><fb00 by='page'>0</fb00>...</d>
//         </database>
//         <sorter> rules of document sorting </sorter>
//     </profile>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "db/core/db_flatbed.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_profiles.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr char kDriverVersion[] = "01000000";

// What a group of settings is for decides which capabilities it holds, and how much its header tells.
struct DocumentGroup {
    const char* name;
    // A setting is written when it shares at least one bit with these. With 0 none does, and the
    // database element stays empty unless the header is Shared, which has a source of its own.
    uint32_t capabilities;  // EDBGROUP bits
    // Whole adds the flags, the picture and the type. Shared leaves them out as Brief does, but
    // also makes Generate write the shared values under the profile's own id.
    enum Header { Whole, Shared, Brief } header;
    int sorting;  // 0: none
};
// Splits the settings between the two iaprinter documents. One shared bit is enough, so a setting
// that is in the printer group and also in a remaining profile group goes into both.
constexpr uint32_t kAddressGroups = DB_GROUP_PRINTER | DB_GROUP_IMAGEADDRESS | DB_GROUP_BATCH | DB_GROUP_PATCH;
constexpr DocumentGroup kDocumentGroups[] = {
    {"profilenormalsave", kDbProfileGroups, DocumentGroup::Whole, DB_SORTER_FEATURES_ALL},
    {"profileshare", 0, DocumentGroup::Shared, DB_SORTER_FEATURES_ALL},
    {"profileall", kDbProfileGroups, DocumentGroup::Whole, DB_SORTER_FEATURES_ALL},
    {"profileiaprinter", kAddressGroups, DocumentGroup::Brief, 0},
    {"profilenoiaprinter", kDbProfileGroups & ~kAddressGroups, DocumentGroup::Brief, 0},
    {"profilesortbarcode", 0, DocumentGroup::Brief, DB_SORTER_FEATURES_BARCODE},
};
// For a name that isn't in the table. It gets everything that a normal save holds, but not the
// profile's own name and id, since Generate compares the group's name for these.
constexpr DocumentGroup kOtherDocument = {nullptr, kDbProfileGroups, DocumentGroup::Whole, DB_SORTER_FEATURES_ALL};

const DocumentGroup& FindDocumentGroup(const char* name)
{
    for (const DocumentGroup& group : kDocumentGroups)
        if (strcmp(group.name, name) == 0)
            return group;
    OsLogSerious("unrecognized group...<%s>", name);
    return kOtherDocument;
}

class DocumentValues {
public:
    DocumentValues(CDatabase* database, COsXmlTask& task) : m_database(database), m_task(task) {}

    // False for a setting without a kind.
    bool AddCapability(const DbLookup2& lookup);
    void AddShared(const DbLookup2& lookup, const DbSharedValue& shared, int value);

private:
    void Start(const DbLookup2& lookup)
    {
        // The attribute is passed as part of the element's name, which is why End closes a bare d.
        m_task.StartCommand(("d i='" + std::string(lookup.driverlexicon) + "'").c_str(), 2);
    }
    void End() { m_task.FinalizeCommand("d"); }

    bool AreSidesToldApart();
    bool AddMachine(const DbLookup2& lookup, CDbDatum* datum);
    bool AddImages(const DbLookup2& lookup);
    bool AddValue(const char* element, const DbLookup2& lookup, CDbDatum* datum);
    void AddPlaced(const std::string& element, CDbDatum* length);
    void AddList(const DbLookup2& lookup, CDbDatum* datum, uint32_t depth);
    void AddName(const char* element, const DbLookup2& lookup, int value, bool cdata = false);

    CDatabase* const m_database;
    COsXmlTask& m_task;
};

// More of a side, or a choice between images, rules out that both sides become one, also on the flatbed.
bool HasOneImageOfEachSide()
{
    constexpr int kNone = DB_ID_AUTOCOLORCONTENT_ENUM_NONE;
    int fronts = 0;
    int rears = 0;  // the flatbed has none
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
        // A bin that doesn't support the choice answers with the fallback kNone, and so doesn't
        // rule anything out.
        if (DbSupportedValue(0, DB_ID_AUTOCOLORCONTENT, bin, kNone) != kNone)
            return false;
        (DbIsFrontBin(bin) ? fronts : rears) += DbSupportedValue(0, DB_ID_CAMERAENABLE, bin) == kDbTrue;
    }
    // Bitonal front and bitonal rear enabled give 1 and 1, which passes. Bitonal front and colour
    // front give two fronts, which doesn't. No rear at all passes too.
    return fronts == 1 && rears <= 1;
}

// A profile's linked rears get the front's values and cameras. Those that have their own keep them when the file says that
// the sides are different. What makes one image of both sides rules that out: merging, and a folded sleeve. On the flatbed
// both are disabled, and wait for the feeder.
bool DocumentValues::AreSidesToldApart()
{
    CDbDatum* const source = DbFindSupported(0, DB_ID_PAPERSOURCE, DB_BIN_MACHINE);
    const bool isonflatbed = source && source->GetCurrentLong() == DB_ID_PAPERSOURCE_ENUM_PLATEN;
    // Away from the flatbed, a choice that isn't writable counts as 0, whatever value it still
    // holds. On the flatbed the value counts regardless of its access.
    const auto choice = [=](EDBID id) {
        CDbDatum* const datum = DbFindSupported(0, id, DB_BIN_MACHINE);
        return datum && (isonflatbed || datum->GetAccess() == DB_ACCESS_READWRITE) ? datum->GetCurrentLong() : 0;
    };
    const bool isoneimage = choice(DB_ID_IMAGEMERGE) > DB_ID_IMAGEMERGE_ENUM_NONE ||
                            choice(DB_ID_SLEEVEDOCUMENT) == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED;
    // With merging on and one camera for each side the answer is no, even if the rears have values
    // of their own. With two front cameras merging doesn't matter, and only those own values
    // decide.
    return !(isoneimage && HasOneImageOfEachSide()) && m_database->HasOwnValues();
}

// A value that has no name can't be read back: it is left out.
void DocumentValues::AddName(const char* element, const DbLookup2& lookup, int value, bool cdata)
{
    // Nothing is written then, so the caller's element can stay empty and a list can come out
    // shorter than the setting's own.
    const DbLookup2Enum* const entry = m_database->LookupDbEnum(&lookup, value);
    if (!entry || !entry->lexicon)
        return;
    if (cdata)
        DbAddCdata(m_task, element, entry->lexicon);
    else
        DbAddPlain(m_task, element, entry->lexicon);
}

void DocumentValues::AddList(const DbLookup2& lookup, CDbDatum* datum, uint32_t depth)
{
    // Holds the items allowed now instead of the current value. Without items an empty enum
    // element is still written, so an empty list differs from a setting that is absent.
    m_task.StartCommand("enum", depth);
    for (int i = 0; i < m_database->EnumGetCurrentItemCount(datum); ++i)
        AddName("v", lookup, m_database->EnumGetCurrentItem(datum, i));
    m_task.FinalizeCommand("enum");
}

// The value alone doesn't tell whether the user has chosen it.
void DocumentValues::AddPlaced(const std::string& element, CDbDatum* length)
{
    const std::string owner = m_database->GetFlatbed()->IsPlaced(length) ? "user" : "page";
    const std::string value = std::to_string(length->GetCurrentLong());
    // Passed through as raw text, so the line brings its own tabs, one more than the enclosing d
    // has. The attribute stands only in the opening tag, and the closing one takes the bare name.
    m_task.AddPassThrough(("\t\t\t<" + element + " by='" + owner + "'>" + value + "</" + element + ">\n").c_str());
}

bool DocumentValues::AddValue(const char* element, const DbLookup2& lookup, CDbDatum* datum)
{
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        AddName(element, lookup, m_database->GetCurrentLong(datum), lookup.id == DB_ID_STAMPGRAPHICFILENAME);
        return true;
    case DB_CONTAINERTYPE_RANGE:
        // These two are written with their current value and with whom they come from; the other
        // ranges give what GetUsersLong returns.
        if (lookup.id == DB_ID_FRAMEXOFFSET || lookup.id == DB_ID_FRAMEWIDTH)
            AddPlaced(element, datum);
        else
            m_task.AddArgument(element, datum->GetUsersLong());
        return true;
    case DB_CONTAINERTYPE_STRING:
        // No text means no element, but isn't a failure. Of the multifeed sound only the file's
        // name is kept, because its folder depends on the configuration.
        if (const char* const text = m_database->GetCurrentString(datum))
            DbAddCdata(m_task, element, lookup.id == DB_ID_MULTIFEEDSOUND ? DbFileName(text) : text);
        return true;
    default: OsLogSerious("unrecognized container..."); return false;
    }
}

bool DocumentValues::AddMachine(const DbLookup2& lookup, CDbDatum* datum)
{
    // Skipping isn't failing: false would make Generate give up the whole document.
    if (!DbIsProfileAccess(m_database->GetAccess(datum)))
        return true;
    // A shared value is part of this profile only while the setting that owns it is set. Otherwise
    // it is left out here.
    const DbSharedValue* const shared = DbFindShared(datum->GetId());
    if (shared && !DbIsOwnerSet(m_database, shared->owner, kDbTrue))
        return true;
    Start(lookup);
    bool added = true;
    // The first two settings are sets of items, so a single value wouldn't describe them. When the
    // sides are told apart, the true value is written for DB_ID_SIDESDIFFERENT whatever its
    // current value is, so that a reader keeps the rears' own values.
    if (lookup.id == DB_ID_SNAPTOSIZE || lookup.id == DB_ID_WINDOWBIN)
        AddList(lookup, datum, 3);
    else if (lookup.id == DB_ID_SIDESDIFFERENT && AreSidesToldApart())
        AddName("m", lookup, kDbTrue);
    else
        added = AddValue("m", lookup, datum);
    // Reached after a failed value as well, so the element is closed in either case.
    End();
    return added;
}

bool DocumentValues::AddImages(const DbLookup2& lookup)
{
    // The bin's number is the index, so the entries have to keep the order of EDBBIN. The loop
    // starts at the bitonal front and doesn't use the first two.
    constexpr const char* kBins[] = {"search", "machine", "fb%02d", "rb%02d", "fc%02d", "rc%02d"};
    const bool islist = lookup.id == DB_ID_BARCODETYPE || lookup.id == DB_ID_IMAGEROTATEORTHOGONALCHARSET;
    bool started = false;
    for (int window = 0; window < DbProfileWindows(); ++window) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[window][lookup.id][bin];
            if (!datum || !DbIsProfileAccess(m_database->GetAccess(datum)))
                continue;
            // Opened at the first image that can be written, so a setting without any leaves no
            // empty element behind.
            if (!started)
                Start(lookup);
            started = true;
            std::string element = kBins[bin];
            // Replaces everything behind the first two letters by the window in two digits: the
            // entry for bitonal front becomes fb03 for window 3 and fb12 for window 12.
            element.replace(2, std::string::npos, window < 10 ? "0" + std::to_string(window) : std::to_string(window));
            if (islist) {
                m_task.StartCommand(element.c_str(), 3);
                AddList(lookup, datum, 4);
                m_task.FinalizeCommand(element.c_str());
            } else if (!AddValue(element.c_str(), lookup, datum)) {
                // Leaves d open, which is of no consequence since Generate returns a failure on
                // false.
                return false;
            }
        }
    }
    if (started)
        End();
    return true;
}

bool DocumentValues::AddCapability(const DbLookup2& lookup)
{
    // The machine slot of window 0 decides: where it exists, image bins aren't looked at.
    CDbDatum* const machine = CDbDatum::ms_pdatumcommon->slot[0][lookup.id][DB_BIN_MACHINE];
    return machine ? AddMachine(lookup, machine) : AddImages(lookup);
}

void DocumentValues::AddShared(const DbLookup2& lookup, const DbSharedValue& shared, int value)
{
    Start(lookup);
    if (shared.isrange)
        m_task.AddArgument("m", value);
    else
        AddName("m", lookup, value);
    End();
}

}  // namespace

EOSSTS CDbProfileItem::Generate(const char* groupname, COsXmlTask* task)
{
    const DocumentGroup& group = FindDocumentGroup(groupname);
    // Only this group carries the profile's name and its translations. Other documents, except the
    // shared one, are named after group and time.
    const bool isown = strcmp(groupname, "profilenormalsave") == 0;
    const bool isshare = group.header == DocumentGroup::Shared;
    // Taken once, so that the id and the profileid of one document hold the same time.
    const std::string now = DbProfileTime();
    const char* const family = OsCfgSetting(OS_CFGTAG_MODELDIRECTORY);

    task->StartNonTask("profile", 0);
    task->StartCommand("header", 1);
    DbAddCdata(*task, "id",
               isown     ? m_name
               : isshare ? "-*- profile share -*-"
                         : (std::string(groupname) + "-" + now).c_str());
    task->AddArgument("driverversion", kDriverVersion);
    DbAddPlain(*task, "family", family);
    DbAddPlain(*task, "group", groupname);
    if (group.header == DocumentGroup::Whole) {
        task->AddArgument("readonly", m_readonly ? "true" : "false");
        task->AddArgument("hidden", m_hidden ? "true" : "false");
    }
    DbAddPlain(*task, "profileid", isown || isshare ? m_id : now.c_str());
    if (group.header == DocumentGroup::Whole) {
        DbAddCdata(*task, "graphicfilename", DbFileName(m_graphicfilename));
        if (m_type[0])
            DbAddPlain(*task, "type", m_type);
    }
    if (isown)
        for (const DbProfileName& name : m_names)
            DbAddCdata(*task, name.language, name.text);
    task->FinalizeCommand("header");

    task->StartCommand("database", 1);
    DocumentValues values(m_database, *task);
    if (isshare) {
        // The same index is used for kDbSharedValues and m_shared, so both have to keep one order.
        // Without shared values the loop doesn't run and the database element stays empty.
        for (size_t i = 0; m_shared && i < std::size(kDbSharedValues); ++i) {
            const DbSharedValue& shared = kDbSharedValues[i];
            const int value = (*m_shared)[i];
            // A value that equals the default isn't written, so its absence from the document
            // stands for the default.
            if (m_database->IsIdSupported(shared.id) && value != m_database->GetDefaultLongFromId(shared.id))
                if (const DbLookup2* const lookup = m_database->LookupGet(m_database->Find(shared.id)))
                    values.AddShared(*lookup, shared, value);
        }
    } else {
        // Ids start at 1, and the document lists settings in the order of their ids. One without a
        // lexicon name is passed over, as its element couldn't be identified.
        for (int id = 1; id < kDbLastId; ++id) {
            const DbLookup2* const lookup = m_database->LookupEdbid(static_cast<EDBID>(id));
            if (!lookup || !lookup->driverlexicon || !lookup->driverlexicon[0] || !(lookup->groups & group.capabilities) ||
                !m_database->IsIdSupported(static_cast<EDBID>(id)))
                continue;
            if (!values.AddCapability(*lookup))
                return OS_STS_FAIL;
        }
    }
    task->FinalizeCommand("database");

    if (group.sorting) {
        // No result is a failure, while an empty text only means that there are no rules, and then
        // the sorter element is left out. The pointer frees the text on each way out.
        const OsPtr<char> rules(m_database->SorterGetXml(group.sorting, false));
        if (!rules)
            return OS_STS_FAIL;
        if (rules[0]) {
            task->StartCommand("sorter", 1);
            task->AddPassThrough(rules.get());
            task->FinalizeCommand("sorter");
        }
    }
    task->FinalizeNonTask("profile");
    // Stands before the error test, so a document that was cut is dumped as well.
    if (OsLogIsDebug())
        DumpProfile("Generate", task->GetTaskBuffer(), static_cast<unsigned>(task->Size()));
    // A document that was cut must not take the place of a whole one.
    return task->IsError(false) ? OS_STS_FAIL : OS_STS_SUCCESS;
}
