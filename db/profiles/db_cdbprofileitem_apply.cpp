#define OS_UNIT "db_cdbprofilelist"
// Puts the values of a profile document into the database. They are stored as they come; the rules run over everything
// once all are in.

#include <cstdlib>
#include <cstring>
#include <iterator>

#include "db/core/db_flatbed.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_profiles.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr int kApplyTextBytes = 1024;

// Another model's profile can ask for nothing but images that this scanner doesn't make: then the default ones stay on.
void ApplyKeepsACamera()
{
    const auto camera = [](int window, int bin) {
        return DbProfilePlace{window, static_cast<EDBBIN>(bin)}.Find(DB_ID_CAMERAENABLE);
    };
    for (int window = 0; window < DbProfileWindows(); ++window)
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
            if (CDbDatum* const datum = camera(window, bin); datum && datum->GetCurrentLong() == kDbTrue)
                return;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin)
        if (CDbDatum* const datum = camera(0, bin))
            DbStore(datum, datum->GetOwnDefaultLong());
}

// Visits each value that the document holds of a setting; it stands on the value then.
template <class Visit>
void ApplyVisit(CDatabase* database, COsXml& xml, EDBID id, const Visit& visit)
{
    for (DbXmlChildren part(xml); part.Next();)
        for (DbXmlChildren entry(xml); entry.Next();) {
            char keyword[64] = "";
            if (xml.NodeGetProperty("i", keyword, sizeof keyword) != OS_STS_SUCCESS)
                continue;
            DbLookup2* const lookup = database->LookupDriverLexicon(keyword);
            if (!lookup || static_cast<EDBID>(lookup->id) != id)
                continue;
            for (DbXmlChildren value(xml); value.Next();)
                visit(lookup);
        }
}

// Where the document says that paper comes from; 0 when it doesn't.
int ApplySource(CDatabase* database, COsXml& xml)
{
    int source = 0;
    ApplyVisit(database, xml, DB_ID_PAPERSOURCE, [&](DbLookup2* lookup) {
        char text[64] = "";
        xml.NodeGetContent(text, sizeof text);
        const DbLookup2Enum* const entry = database->LookupLexiconEnum(lookup, text);
        source = entry ? entry->value : 0;
    });
    return source;
}

// By the user's way, on which all comes back that the flatbed has put aside.
void ApplyGoToFeeder(CDatabase* database)
{
    CDbDatum* const source = database->Find(DB_ID_PAPERSOURCE);
    if (source && source->GetCurrentLong() == DB_ID_PAPERSOURCE_ENUM_PLATEN)
        database->SetCurrentLong(source, source->GetOwnDefaultLong(), false);
}

// For files of former versions, which don't say it: whether a page is likely to have left the offset or width there. It is a
// usual one, or has more in common with the frame.
bool ApplyIsOfPage(CDatabase* database, const CDbDatum* length)
{
    const auto value = [=](EDBID id) { return DbSupportedValue(length->GetWindow(), id, length->GetBin()); };
    const auto mode = static_cast<EDBID_CROPPINGMODE>(value(DB_ID_CROPPINGMODE));
    const bool iscentred = database->IsCroppingBoxAlignmentCenter(mode);
    const bool isatedge = !iscentred && database->IsCroppingBoxAllow(mode);
    const bool isoffset = length->GetId() == DB_ID_FRAMEXOFFSET;
    if (isoffset && length->GetCurrentLongNoCallback() == 0)
        return !iscentred;
    const int sheetwidth = database->GetCurrentLongFromId(DB_ID_PHYSICALWIDTH);
    const int sheetheight = database->GetCurrentLongFromId(DB_ID_PHYSICALHEIGHTADJUST);
    CDbEnum* const sizes = static_cast<CDbEnum*>(database->FindDirect(DB_BIN_MACHINE, DB_ID_SUPPORTEDSIZES));
    for (int i = 0; sizes && i < sizes->GetDefaultItemCount(); ++i) {
        const auto size = static_cast<EDBID_SUPPORTEDSIZES>(sizes->GetDefaultItem(i));
        const bool isusual = size == DB_ID_SUPPORTEDSIZES_ENUM_A4 || size == DB_ID_SUPPORTEDSIZES_ENUM_USLETTER;
        const auto ispages = [&](EDBID id) {
            return value(id) ==
                   database->Convert1200FromSupportedSizes(size, /*withoffset=*/true, sheetwidth, sheetheight, id);
        };
        if (ispages(length->GetId()) &&
            (isusual || ispages(DB_ID_FRAMEHEIGHT) || (isoffset ? ispages(DB_ID_FRAMEWIDTH) : !isatedge)))
            return true;
    }
    return false;
}

// A file that lasts as long as this does.
struct ApplyTemporary {
    char path[512] = "";

    ~ApplyTemporary() { Delete(); }
    void Delete()
    {
        if (path[0] && COsFile::Exists(path))
            COsFile::Delete(path, OS_FILETYPE_FILE);
        path[0] = '\0';
    }
};

}  // namespace

bool DbIsPartialGroup(const char* group)
{
    return group && (strcmp(group, "profileiaprinter") == 0 || strcmp(group, "profilenoiaprinter") == 0 ||
                     strcmp(group, "profilesortbarcode") == 0);
}

EOSSTS CDbProfileItem::SetCurrent(CDbProfileItem* base, const char* group, const char* filename, unsigned size, bool quiet)
{
    const bool isreset = !quiet && !DbIsPartialGroup(group);
    const bool isgiven = filename && filename[0];
    const bool hasdocument = isgiven || m_filename[0];
    m_isoffered.clear();
    DbProfileText file;
    COsXml xml;
    // One that can't be read leaves the settings as they are.
    if (hasdocument && ReadDocument(file, xml, isgiven ? filename : m_filename, isgiven ? size : 0) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    // The flatbed doesn't offer all sides that such a part can ask for. Any other one leaves the user's feeder as it is.
    if (const int source = hasdocument && DbIsPartialGroup(group) ? ApplySource(m_database, xml) : 0;
        source != 0 && source != DB_ID_PAPERSOURCE_ENUM_PLATEN)
        ApplyGoToFeeder(m_database);
    const DbProfileState applying(m_database);
    if (isreset) {
        const EOSSTS status = ResetToDatabaseResource(false);
        if (status != OS_STS_SUCCESS) {
            OsLogError("ResetToDatabaseResource failed...");
            return status;
        }
    }
    if (hasdocument) {
        const EOSSTS status = ApplyDocument(file, xml, group);
        if (status != OS_STS_SUCCESS)
            return status;
    }
    if (base)
        ApplyShared(*base);
    SetProfileContainer();
    if (!quiet) {
        FixCurrentAccessAll();
        m_database->CopySidesDifferent();  // what the user last changed may have been stored for the front alone
    }
    if (isreset)
        DbTakeAsProfile(m_database);
    return OS_STS_SUCCESS;
}

// Whose the offsets and widths of frames are, so that the rules know it. A flatbed's profile doesn't say it of the feeder,
// which takes the place of a flatbed that isn't there.
void CDbProfileItem::ApplyPlaced(COsXml& xml)
{
    constexpr int kFlatbed = DB_ID_PAPERSOURCE_ENUM_PLATEN;
    if (ApplySource(m_database, xml) == kFlatbed && DbSupportedValue(0, DB_ID_PAPERSOURCE, DB_BIN_MACHINE) != kFlatbed)
        return;
    for (const EDBID id : {DB_ID_FRAMEXOFFSET, DB_ID_FRAMEWIDTH})
        ApplyVisit(m_database, xml, id, [&](const DbLookup2*) {
            DbProfilePlace place;
            CDbDatum* const length = DbProfilePlace::Parse(DbXmlName(xml), place) ? place.Find(id) : nullptr;
            if (!length)
                return;
            char owner[8] = "";
            const bool istold = xml.NodeGetProperty("by", owner, sizeof owner) == OS_STS_SUCCESS;
            const bool isusers = istold ? strcmp(owner, "user") == 0 : !ApplyIsOfPage(m_database, length);
            m_database->GetFlatbed()->SetPlaced(length, isusers);
        });
}

// Another program may have deleted the current profile: then they stay whose they are.
void CDbProfileItem::TakePlaced()
{
    DbProfileText file;
    COsXml xml;
    if (m_filename[0] && ReadDocument(file, xml, m_filename, 0) != OS_STS_SUCCESS)
        return;
    m_database->GetFlatbed()->Forget();
    if (m_filename[0])
        ApplyPlaced(xml);
}

// Size 0: the whole file.
EOSSTS CDbProfileItem::ReadDocument(DbProfileText& file, COsXml& xml, const char* filename, unsigned size)
{
    if (file.Read(filename, size) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    if (OsLogIsDebug())
        DumpProfile("SetCurrent", file.text.data(), static_cast<unsigned>(file.text.size()));

    ApplyTemporary converted;
    if (!file.IsDocument()) {
        ApplyTemporary former;
        const char* const folder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
        if (COsFile::GetTempName(folder, former.path, "ini", sizeof former.path) != OS_STS_SUCCESS ||
            COsFile::WriteFile(former.path, file.text.data(), false, false, -1, file.text.size()) != OS_STS_SUCCESS ||
            ConvertIni2Xml(former.path, false, converted.path, sizeof converted.path) != OS_STS_SUCCESS ||
            file.Read(converted.path) != OS_STS_SUCCESS)
            return OS_STS_FAIL;
    }

    if (file.Parse(xml) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    for (DbXmlChildren part(xml); part.Next();)
        if (DbXmlName(xml) == "database")
            return OS_STS_SUCCESS;
    OsLogSerious("database tag not found...");
    return OS_STS_FAIL;
}

EOSSTS CDbProfileItem::ApplyDocument(const DbProfileText& file, COsXml& xml, const char* group)
{
    for (DbXmlChildren part(xml); part.Next();) {
        if (DbXmlName(xml) != "database")
            continue;
        const EOSSTS status = ApplyValues(xml);
        if (status != OS_STS_SUCCESS)
            return status;
        break;
    }
    ApplyPlaced(xml);
    ApplySorting(file, xml, group);
    return OS_STS_SUCCESS;
}

EOSSTS CDbProfileItem::ApplyValues(COsXml& xml)
{
    bool unsupportedresponse = false;
    // Two of these tell whether some other values are the profile's at all, and the sheet limits the lengths.
    const auto comesfirst = [](int id) {
        return id == DB_ID_ADFUNIQUE || id == DB_ID_LOWPOWERMODEUNIQUE || id == DB_ID_PHYSICALHEIGHTADJUST;
    };
    for (const bool first : {true, false}) {
        if (CDbDatum* const height = first ? nullptr : m_database->Find(DB_ID_PHYSICALHEIGHTADJUST))
            m_database->FixCurrentAll(height);
        for (DbXmlChildren entry(xml); entry.Next();) {
            if (DbXmlName(xml) != "d")
                continue;
            char keyword[64] = "";
            if (xml.NodeGetProperty("i", keyword, sizeof keyword) != OS_STS_SUCCESS) {
                if (first)
                    OsLogSerious("missing id...");
                continue;
            }
            DbLookup2* const lookup = m_database->LookupDriverLexicon(keyword);
            if (!lookup || comesfirst(lookup->id) != first)
                continue;
            const EDBID id = static_cast<EDBID>(lookup->id);
            const DbSharedValue* const shared = DbFindShared(id);
            for (DbXmlChildren child(xml); child.Next();) {
                const std::string element = DbXmlName(xml);
                if (element == "enum") {
                    CDbDatum* const list = CDbDatum::ms_pdatumcommon->slot[0][id][DB_BIN_MACHINE];
                    if (id == DB_ID_SNAPTOSIZE && SetCurrentEnumList(lookup, list, &xml) != OS_STS_SUCCESS)
                        OsLogSerious("SetCurrentEnumList failed...");
                    else if (id == DB_ID_WINDOWBIN)
                        SetCurrentWindowTag(&xml);
                    continue;
                }
                DbProfilePlace place;
                if (!DbProfilePlace::Parse(element, place)) {
                    OsLogSerious("unrecognized tag...<%s>", element.c_str());
                    continue;
                }
                CDbDatum* const datum = place.Find(id);
                if (!datum || (shared && DbIsOwnerSet(m_database, shared->owner, kDbFalse)))
                    continue;
                const EOSSTS status = ApplyValue(xml, lookup, datum, unsupportedresponse);
                if (status != OS_STS_SUCCESS)
                    return status;
            }
        }
    }
    if (unsupportedresponse)
        HandleUnsupportedAdfTimeoutResponse();
    ApplyKeepsACamera();
    return OS_STS_SUCCESS;
}

EOSSTS CDbProfileItem::ApplyValue(COsXml& xml, DbLookup2* lookup, CDbDatum* datum, bool& unsupportedresponse)
{
    char text[kApplyTextBytes] = "";
    if (xml.NodeGetContent(text, sizeof text) != OS_STS_SUCCESS)
        return OS_STS_SUCCESS;  // longer than any value
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        if (strstr(text, "<enum>"))
            SetCurrentEnumList(lookup, datum, &xml);
        else
            ApplyEnum(lookup, datum, text, unsupportedresponse);
        return OS_STS_SUCCESS;
    case DB_CONTAINERTYPE_STRING:
        // A sound is known by its name alone; the file lies with the user's sounds.
        if (datum->GetId() == DB_ID_MULTIFEEDSOUND && text[0])
            DbStore(datum, DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSOUNDS_USER, DbFileName(text)).c_str());
        else
            DbStore(datum, text);
        return OS_STS_SUCCESS;
    case DB_CONTAINERTYPE_RANGE:
        SetCurrentWithinRange(datum, static_cast<int>(strtol(text, nullptr, 10)));
        return OS_STS_SUCCESS;
    default: OsLogSerious("unrecognized container...%d", datum->GetContainerType()); return OS_STS_FAIL;
    }
}

// The scanner may not offer a value now: the setting then keeps its default.
void CDbProfileItem::ApplyEnum(DbLookup2* lookup, CDbDatum* datum, const char* text, bool& unsupportedresponse)
{
    const EDBID id = datum->GetId();
    const DbLookup2Enum* const entry = m_database->LookupLexiconEnum(lookup, text);
    if (!entry) {
        if (id == DB_ID_STAMPGRAPHICFILENAME) {
            if (!ValidateStampGraphicFile(datum, lookup, text))
                OsLogDebug("Not a valid stamp graphic (bad parameter?)... edbid=%d <%s>", id, text);
        } else if (!ValidateEcdo(datum, lookup, text)) {
            OsLogSerious("LookupLexiconEnum failed...edbid=%d <%s>", id, text);
        }
        return;
    }
    const bool isoffered = m_isoffered[datum->Base()] = m_database->EnumHasCurrentItem(datum, entry->value);
    // The profile's sides and frames are those of its source. One that isn't offered is changed afterwards, as by the user.
    if (isoffered || id == DB_ID_PAPERSOURCE)
        return DbStore(datum, entry->value);

    switch (id) {
    case DB_ID_MULTIFEEDRESPONSE:
        if (m_database->EnumHasCurrentItem(datum, DB_ID_MULTIFEEDRESPONSE_ENUM_STOPFEEDER)) {
            OsLogDebug("Discarding unsupported MULTIFEEDRESPONSE value from profile (using 'Pause')...%d %d <%s>", id,
                       entry->value, text);
            DbStore(datum, DB_ID_MULTIFEEDRESPONSE_ENUM_STOPFEEDER);
        } else {
            OsLogDebug("Discarding unsupported MULTIFEEDRESPONSE value from profile (using Default)...%d %d <%s>", id,
                       entry->value, text);
        }
        return;
    case DB_ID_TRANSPORTTIMEOUTRESPONSE:
        OsLogDebug("Discarding unsupported Transport Timeout Response value from profile...%d %d <%s>", id, entry->value,
                   text);
        unsupportedresponse = true;
        return;
    default: OsLogDebug("Discarding unsupported value from profile...%d %d <%s>", id, entry->value, text); return;
    }
}

bool CDbProfileItem::IsOverruled(const CDbEnum& list) const
{
    const auto said = m_isoffered.find(&list);
    return list.IsLimited() && (said == m_isoffered.end() ? list.LacksModelDefault() : !said->second);
}

void CDbProfileItem::ApplySorting(const DbProfileText& file, COsXml& xml, const char* group)
{
    if (DbIsPartialGroup(group) && strcmp(group, "profilesortbarcode") != 0)
        return;
    const int features = DbIsPartialGroup(group) ? DB_SORTER_FEATURES_BARCODE : DB_SORTER_FEATURES_ALL;
    m_database->SorterResetXml(features);
    for (DbXmlChildren part(xml); part.Next();) {
        if (DbXmlName(xml) != "sorter")
            continue;
        const std::string rules = file.Rules(xml);
        if (!rules.empty() && rules.size() < static_cast<size_t>(m_database->SorterGetMaxBufferSize()))
            m_database->SorterSetXml(features, rules.c_str(), true);
        return;
    }
    m_database->SorterSetXml(features, nullptr, true);
}

// The machine's own values stand above those of any profile.
void CDbProfileItem::ApplyShared(const CDbProfileItem& base)
{
    if (!base.m_shared)
        return;
    for (size_t i = 0; i < std::size(kDbSharedValues); ++i) {
        const DbSharedValue& shared = kDbSharedValues[i];
        CDbDatum* const datum = m_database->IsIdSupported(shared.id) && DbIsOwnerSet(m_database, shared.owner, kDbFalse)
                                    ? m_database->Find(shared.id)
                                    : nullptr;
        if (!datum)
            continue;
        const int value = (*base.m_shared)[i];
        if (shared.isrange) {
            SetCurrentWithinRange(datum, value);
        } else if (shared.id == DB_ID_TRANSPORTTIMEOUTRESPONSE && !m_database->EnumHasCurrentItem(datum, value)) {
            OsLogDebug("Discarding unsupported value from profile.share (using default)...%d %d", shared.id, value);
            DbStore(datum, m_database->GetDefaultLongFromId(shared.id));
        } else {
            DbStore(datum, value);
        }
    }
}
