// Fills the settings from the DATABASE resource and later brings them back to those defaults.
// LoadDatabaseResource walks the document once; the first letter of each child picks the header or
// a record, whose bins are read into DefaultValues and applied to setting objects that must
// already exist in window 0. ResetToDatabaseResource doesn't parse anything itself: it resets the
// settings in a first pass, lets the flatbed and the access rules follow, and takes the outcome as
// the profile's values in a second. DbIsReset decides in both passes which settings take part.
#define OS_UNIT "db_cdbprofilelist"
// The default profile: the DATABASE resource gives every capability its kind, access, values and limits. And what is done
// with the settings of all profiles at once.

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>
#include <vector>

#include "db/core/db_cfg.h"
#include "db/core/db_flatbed.h"
#include "db/core/db_text.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbnotify.h"
#include "db/core/settings/db_cdbrange.h"
#include "db/core/settings/db_cdbstring.h"
#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_profiles.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosresource.h"

// Reading the resource

namespace {

// A front image speaks for the rear one too, until a bin of its own follows.
struct DefaultBin {
    const char* name;
    EDBBIN bin;
    // DB_BIN_LAST means that there is no second bin to fill. Bins are applied in document order,
    // so a BR has to stand behind its BF: in front of it, its values would be overwritten by those
    // of BF.
    EDBBIN mirror;
};
constexpr DefaultBin kDefaultBins[] = {
    {"M", DB_BIN_MACHINE, DB_BIN_LAST},       {"BF", DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR},
    {"BR", DB_BIN_BITONAL_REAR, DB_BIN_LAST}, {"CF", DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR},
    {"CR", DB_BIN_COLOR_REAR, DB_BIN_LAST},
};

// One bin of a record. Access, value and limits are known by their place, the items of a list by their letter.
struct DefaultField {
    char letter;
    int32_t number;
};
struct DefaultValues {
    EDBID id;
    EDBDEVICEDATA devicedata;
    // Place 0 is the access and place 1 the value. From place 2 on come the items of an
    // enumeration, or the minimum, maximum and step of a range.
    std::vector<DefaultField> fields;
    std::string text;  // of the last field, for a string

    // A place that the record lacks counts as 0, so a short record never reads behind the vector:
    // a range with only four fields gets the step 0.
    int32_t Number(size_t place) const { return place < fields.size() ? fields[place].number : 0; }
    EDBACCESS Access() const { return static_cast<EDBACCESS>(Number(0)); }
};

constexpr size_t kFirstItem = 2;  // behind access and value

// Numbers in the resource are hexadecimal, so the text 10 stands for 16.
int32_t DefaultNumber(COsXml& xml)
{
    char digits[32] = "";
    xml.NodeGetContent(digits, sizeof digits);
    return static_cast<int32_t>(COsString::StrToFastHex(digits));
}

// Sounds and the like are installed at a place that only the configuration knows.
void DefaultReplaceFolder(char* text, size_t size)
{
    // The replacement happens within the buffer, so the folder has to fit into the given size
    // together with the rest of the text.
    const char* const folder = OsCfgSetting(OS_CFGTAG_MULTIMEDIADIRECTORY);
    COsString::SStrReplace(text, size, "@MULTIMEDIA@", folder, false);
}

// The cursor stands on a bin, and its children are taken in document order. That order is what
// gives access, value and limits their meaning.
DefaultValues DefaultRead(COsXml& xml, EDBID id, EDBDEVICEDATA devicedata, bool istext)
{
    constexpr size_t kTextPlace = 2;
    DefaultValues values{id, devicedata, {}, {}};
    for (DbXmlChildren child(xml); child.Next();) {
        // The number of fields stored so far is the place of the one being read: with access and
        // value stored, this is the third, the string's text. It is pushed as a number too, which
        // the string's DefaultApply doesn't look at.
        if (istext && values.fields.size() == kTextPlace) {
            char text[CDbString::kBytes] = "";
            xml.NodeGetContent(text, sizeof text);
            DefaultReplaceFolder(text, sizeof text);
            values.text = text;
        }
        values.fields.push_back({DbXmlName(xml).front(), DefaultNumber(xml)});
    }
    return values;
}

void DefaultApply(CDbEnum* datum, EDBBIN bin, const DefaultValues& values)
{
    const int32_t value = values.Number(1);
    datum->InitEnumLong(values.id, bin, values.Access(), values.devicedata, value, value);
    // Items are only ever appended, and a rear bin can come here twice, first through its front
    // and then through a bin of its own. Starting with empty lists lets the second replace the
    // first.
    datum->DeleteAllDefaultItems();
    datum->DeleteAllCurrentItems();
    // The values allowed at all, then those allowed now where these differ.
    bool differs = false;
    for (size_t i = kFirstItem; i < values.fields.size(); ++i) {
        const auto [letter, item] = values.fields[i];
        // The first g drops the current items that the f fields have collected; from then on only
        // the current list grows. With f 0, f 1, f 2, g 1, g 2 the default items are 0, 1, 2 and
        // the current ones 1, 2. Without any g both lists are 0, 1, 2.
        if (letter == 'g' && !differs) {
            datum->DeleteAllCurrentItems();
            differs = true;
        }
        // Before a g, any letter other than f ends the list. Behind a g the letter no longer
        // matters.
        if (!differs && letter != 'f')
            break;
        if (!differs)
            datum->AddDefaultItem(item);
        datum->AddCurrentItem(item);
    }
}

void DefaultApply(CDbRange* datum, EDBBIN bin, const DefaultValues& values)
{
    const int32_t value = values.Number(1), min = values.Number(2), max = values.Number(3), step = values.Number(4);
    // The same four numbers go in twice, so both sets of value and limits that a range is given
    // start out alike.
    datum->InitRangeLong(values.id, bin, values.Access(), values.devicedata, value, min, max, step, value, min, max, step);
}

void DefaultApply(CDbString* datum, EDBBIN bin, const DefaultValues& values)
{
    datum->InitString(values.id, bin, values.Access(), values.devicedata, static_cast<uint32_t>(values.Number(1)),
                      values.text.c_str(), values.text.c_str(), "", "");
}

// The document stands on a record: an enumeration, a range or a string, with its bins behind three fields.
template <class Kind>
bool DefaultReadRecord(COsXml& xml, EDBCONTAINERTYPE kind)
{
    // The id stands at place 0 and the device data at place 2. From place 3 on, every child is a
    // bin.
    constexpr int kFields = 3;
    int32_t fields[kFields] = {};
    int place = 0;
    for (DbXmlChildren child(xml); child.Next(); ++place) {
        if (place < kFields) {
            fields[place] = DefaultNumber(xml);
            continue;
        }
        const std::string name = DbXmlName(xml);
        const DefaultBin* const bin = std::find_if(std::begin(kDefaultBins), std::end(kDefaultBins),
                                                   [&](const DefaultBin& one) { return name == one.name; });
        if (bin == std::end(kDefaultBins)) {
            OsLogError("Unrecognized container...<%s>", name.c_str());
            return false;
        }
        const EDBID id = static_cast<EDBID>(fields[0]);
        const DefaultValues values =
            DefaultRead(xml, id, static_cast<EDBDEVICEDATA>(fields[2]), kind == DB_CONTAINERTYPE_STRING);
        for (const EDBBIN target : {bin->bin, bin->mirror}) {
            if (target == DB_BIN_LAST)
                continue;
            // The id comes from the document and is an index here, so its range is tested first.
            // For a BF both the front and the rear setting have to exist with the record's kind,
            // else the record fails.
            CDbDatum* const datum = id > 0 && id < kDbLastId ? CDbDatum::ms_pdatumcommon->slot[0][id][target] : nullptr;
            if (!datum || datum->GetContainerType() != kind) {
                OsLogError("NULL...%d %d", id, target);
                return false;
            }
            // The container type has just been compared with the record's, which is what makes
            // this cast valid. Kind then picks the overload of DefaultApply.
            DefaultApply(static_cast<Kind*>(datum), target, values);
        }
    }
    return true;
}

}  // namespace

// With headeronly, the first child whose name begins with H is loaded and no setting is touched.
// Otherwise a record that can't be applied ends the load with a failure, while the records before
// it stay applied.
EOSSTS CDbProfileItem::LoadDatabaseResource(bool headeronly)
{
    constexpr int kAtoms = 4096;
    OsLogDebugAt(OS_LOG_ENTRY, ">>> LoadDatabaseResource()");
    COsXml xml;
    xml.SetAtomIncrement(kAtoms);
    {
        // The resource is held only while its text is parsed; the block releases it before the
        // walk over the document begins.
        COsResource resource;
        if (resource.Open(OS_RESOURCE_LOCAL, "DATABASE") != OS_STS_SUCCESS) {
            OsLogSerious("DATABASE resource not found...");
            return OS_STS_FAIL;
        }
        const std::string_view text = DbWithoutMark({static_cast<const char*>(resource.GetPointer()), resource.GetSize()});
        xml.DocumentLoad(text.data(), static_cast<int>(text.size()));
    }
    if (headeronly) {
        for (DbXmlChildren child(xml); child.Next();)
            if (DbXmlName(xml).starts_with('H'))
                return LoadHeader(&xml);
        OsLogSerious("header not found...");
        return OS_STS_FAIL;
    }

    // Lives until the function returns, and so spans all records applied below. The header alone
    // is loaded without it.
    const DbProfileState applying(m_database);
    for (DbXmlChildren child(xml); child.Next();) {
        const std::string name = DbXmlName(xml);
        bool read = true;
        switch (name.front()) {
        case 'H': LoadHeader(&xml); break;
        case 'E': read = DefaultReadRecord<CDbEnum>(xml, DB_CONTAINERTYPE_ENUM); break;
        case 'R': read = DefaultReadRecord<CDbRange>(xml, DB_CONTAINERTYPE_RANGE); break;
        case 'S': read = DefaultReadRecord<CDbString>(xml, DB_CONTAINERTYPE_STRING); break;
        default:
            OsLogSerious("Unrecognized container...<%s>", name.c_str());
            read = false;
            break;
        }
        if (!read)
            return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

// All settings of profiles at once

namespace {

// Counters, the scanner's lamps and the chosen stamp outlive a change of profile.
constexpr EDBID kKeptValues[] = {
    DB_ID_INDICATORS,   DB_ID_INDICATORSMODE, DB_ID_INDICATORSWARMUP,     DB_ID_PAGECOUNT,
    DB_ID_PRINTERINDEX, DB_ID_STAMPCOUNT,     DB_ID_STAMPGRAPHICFILENAME, DB_ID_XFERCOUNT,
};

// The setting's default. The copies of the further windows are plain values without a kind of their own.
bool DefaultReset(CDbDatum* datum)
{
    // The default comes from the base setting, not from its current value, so it doesn't matter
    // which of the two is reset first.
    if (datum->GetWindow() != 0) {
        datum->SetCurrentLong(datum->Base()->GetOwnDefaultLong());
        return true;
    }
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM: static_cast<CDbEnum*>(datum)->Reset(); return true;
    case DB_CONTAINERTYPE_RANGE: static_cast<CDbRange*>(datum)->Reset(); return true;
    case DB_CONTAINERTYPE_STRING: static_cast<CDbString*>(datum)->Reset(); return true;
    default: OsLogSerious("Bad container..."); return false;
    }
}

// What the profile counts as its own value from now on.
bool DefaultTakeAsProfile(CDbDatum* datum, const char* complaint)
{
    // Goes by the data type rather than the container, so the copies of further windows, which
    // have no kind, are taken as well.
    switch (datum->GetDataType()) {
    case DB_DATATYPE_LONG: datum->SetProfileLong(datum->GetCurrentLong()); return true;
    case DB_DATATYPE_STRING: datum->UpdateProfilesString(); return true;
    default: OsLogSerious("%s...", complaint); return false;
    }
}

}  // namespace

// Makes the items allowed now the ones of each enumeration's profile container, so the current
// lists have to be settled before the call. Ranges and strings have no items and are passed over.
void CDbProfileItem::SetProfileContainer()
{
    DbVisitSettings([](CDbDatum* datum) {
        const DbLookup2* const lookup = datum->GetLookup();
        if (datum->GetWindow() != 0 || !lookup || !(lookup->groups & kDbProfileGroups))
            return DbVisit::Skipped;
        if (datum->GetContainerType() != DB_CONTAINERTYPE_ENUM)
            return DbVisit::Handled;
        CDbEnum* const chosen = static_cast<CDbEnum*>(datum);
        CDbEnum* const container = chosen->GetProfileContainer();
        if (!container)
            return DbVisit::Handled;
        // Without this the items of an earlier call would remain beside the new ones.
        container->DeleteAllCurrentItems();
        for (int i = 0; i < chosen->GetCurrentItemCount(); ++i)
            container->AddCurrentItem(chosen->GetCurrentItem(i));
        return DbVisit::Handled;
    });
}

// A setting has to pass three tests: it isn't one of the kept values, its access belongs to a
// profile, and it is in a profile or runtime group. The kept values lose their exemption through
// all or through the configuration. A page count, for instance, survives a plain reset but not one
// with all set.
bool DbIsReset(const CDbDatum* datum, bool all)
{
    if (!all && !DbCfgNumber(DB_CFGTAG_FORCEPROFILERESETALL) &&
        std::find(std::begin(kKeptValues), std::end(kKeptValues), datum->GetId()) != std::end(kKeptValues))
        return false;
    if (!DbIsProfileAccess(datum->GetAccess()))
        return false;
    // Without a lookup entry the groups can't be tested, so the setting stays as it is.
    if (!datum->GetLookup()) {
        OsLogSerious("edbid missing its lookup.dez entry...%d", datum->GetId());
        return false;
    }
    return (datum->GetLookup()->groups & (kDbProfileGroups | DB_GROUP_RUNTIME)) != 0;
}

EOSSTS CDbProfileItem::ResetToDatabaseResource(bool all)
{
    m_database->SorterResetXml(DB_SORTER_FEATURES_ALL);
    const bool reset = DbVisitSettings([all](CDbDatum* datum) {
        // Cleared before the test, so also for settings that are then skipped.
        datum->SetHasOwnValue(false);
        return !DbIsReset(datum, all) ? DbVisit::Skipped : DefaultReset(datum) ? DbVisit::Handled : DbVisit::Failed;
    });
    if (!reset)
        return OS_STS_FAIL;
    // Both steps need the values to be at their defaults already, and both stand before the second
    // pass, so that whatever they change is taken into the profile too.
    m_database->GetFlatbed()->Forget();
    FixCurrentAccessAll();

    // Kept values take part here although the first pass may have left them alone: a page count of
    // 120 stays 120, and 120 becomes the profile's value. Access is tested anew, after it was
    // fixed above.
    const bool taken = DbVisitSettings([&](CDbDatum* datum) {
        return !DbIsReset(datum, /*all=*/true)                ? DbVisit::Skipped
               : DefaultTakeAsProfile(datum, "Bad data type") ? DbVisit::Handled
                                                              : DbVisit::Failed;
    });
    if (!taken)
        return OS_STS_FAIL;
    if (CDbDatum* const patch = DbFindSupported(0, DB_ID_PATCHCODEDETECTIONENABLED, DB_BIN_MACHINE))
        static_cast<CDbEnum*>(patch)->FixDefault();
    return OS_STS_SUCCESS;
}

// The current settings count as the saved ones from now on.
EOSSTS CDbProfileItem::ResetAllProfileNotifications()
{
    const bool taken = DbVisitSettings([this](CDbDatum* datum) {
        // Only a setting whose sole group is the device is left out; one that belongs to a further
        // group as well is taken. Unlike in DbIsReset, a missing lookup entry doesn't exclude a
        // setting.
        if (!DbIsProfileAccess(datum->GetAccess()) || (datum->GetLookup() && datum->GetLookup()->groups == DB_GROUP_DEVICE))
            return DbVisit::Skipped;
        if (!DefaultTakeAsProfile(datum, "Bad container"))
            return DbVisit::Failed;
        // Reset only once the profile value has been taken, so a setting that fails above keeps
        // its notification.
        m_database->NotifyReset(DB_NOTIFY_PROFILES, datum);
        return DbVisit::Handled;
    });
    return taken ? OS_STS_SUCCESS : OS_STS_FAIL;
}
