// Turns the texts of a profile into database values where they need checking or translating:
// lists, image order, ranges, stamp pictures and old colour numbers. Each is measured against what
// the scanner offers, and what doesn't fit is dropped, snapped to a limit or replaced. Further
// methods run the database's rules over the result and decide whether the profile counts as
// modified. The list's SetCurrent shows the order: snapshot, values, limits, sheet height, and
// last the profile's former values again.
#define OS_UNIT "db_cdbprofilelist"
// The values of profiles that need more than being stored, and what follows when all are in.

#include <cstring>

#include "db/core/db_snapshot.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_cdbprofilelistimpl.h"
#include "db/profiles/db_profiles.h"

// Makes the values of a list the allowed ones. The document stands on the list, or on the element that holds it.
EOSSTS CDbProfileItem::SetCurrentEnumList(DbLookup2* lookup, CDbDatum* datum, COsXml* xml)
{
    if (!datum)
        return OS_STS_SUCCESS;
    CDbEnum* const list = static_cast<CDbEnum*>(datum->Base());
    // Becomes true with the first usable value. Until then the list isn't touched, so a profile
    // with nothing but unknown or unsupported values leaves the former list in place.
    bool accepted = false;
    const auto take = [&] {
        char text[256] = "";
        if (!DbXmlName(*xml).starts_with('v') || xml->NodeGetContent(text, sizeof text) != OS_STS_SUCCESS)
            return;
        const DbLookup2Enum* const entry = m_database->LookupLexiconEnum(lookup, text);
        if (!entry) {
            OsLogSerious("LookupLexiconEnum failed...edbid=%d <%s>", datum->GetId(), text);
            return;
        }
        // The default items are asked because the current ones are deleted at the first hit and
        // couldn't vouch for the second value.
        if (!m_database->EnumHasDefaultItem(datum, entry->value)) {
            OsLogDebug("Discarding unsupported value from profile...%d %d <%s>", datum->GetId(), entry->value, text);
            return;
        }
        // The first usable value also becomes the current one. From a, b and c with a unsupported,
        // b becomes current and the list is filled with b and c.
        if (!accepted) {
            list->DeleteAllCurrentItems();
            DbStore(datum, entry->value);
            m_isoffered[list] = true;
            accepted = true;
        }
        list->AddCurrentItem(entry->value);
    };

    EOSSTS status = OS_STS_SUCCESS;
    // The matching pop puts the document back where the caller had it, on failure too.
    xml->NodePush();
    // The operands run in order and move the document: to the first child and, if that is an enum
    // element, on to its first child. An enum element without children is the one case that fails.
    if (xml->NodeChild() == OS_STS_SUCCESS && DbXmlName(*xml) == "enum" && xml->NodeChild() != OS_STS_SUCCESS) {
        OsLogSerious("CDbProfileItem::SetCurrentEnumList() - looking for Enum List data failed...");
        status = OS_STS_FAIL;
    } else {
        do
            take();
        while (xml->NodeSibling() == OS_STS_SUCCESS);
    }
    xml->NodePop();
    return status;
}

// Of the order of images a profile only keeps whether the colour ones come first.
EOSSTS CDbProfileItem::SetCurrentWindowTag(COsXml* xml)
{
    constexpr char kColorFirst[] = "frontcolor";
    // The order of images is looked up once, in window 0 for the whole machine; without it there
    // is nothing to set.
    CDbEnum* const tags = static_cast<CDbEnum*>(CDbDatum::ms_pdatumcommon->slot[0][DB_ID_WINDOWBIN][DB_BIN_MACHINE]);
    if (!tags)
        return OS_STS_SUCCESS;
    // Adds the images of one kind, colour or bitonal, in the order in which the default list has
    // them.
    const auto add = [&](bool color) {
        for (int i = 0; i < tags->GetDefaultItemCount(); ++i) {
            EDBID_WINDOW window;
            EDBBIN bin;
            m_database->DecomposeWindowBin(static_cast<EDBID_WINDOWBIN>(tags->GetDefaultItem(i)), &window, &bin);
            if (color ? DbIsColorBin(bin) : DbIsBitonalBin(bin))
                tags->AddCurrentItem(tags->GetDefaultItem(i));
        }
    };
    for (DbXmlChildren child(*xml); child.Next();) {
        if (!DbXmlName(*xml).starts_with('v'))
            continue;
        char text[64] = "";
        xml->NodeGetContent(text, sizeof text);
        // Only the beginning of the text is compared, so whatever follows "frontcolor" makes no
        // difference.
        const bool colorfirst = strncmp(text, kColorFirst, strlen(kColorFirst)) == 0;
        if (colorfirst)
            tags->DeleteAllCurrentItems();
        // For colour first, the emptied list gets the colour images and then the bitonal ones. The
        // loop ends after the first element whose name starts with v.
        add(colorfirst);
        add(!colorfirst);
        break;
    }
    return OS_STS_SUCCESS;
}

// Returns true whether or not the value had to move. With limits of 10 and 200, 250 becomes 200
// and 5 becomes 10. The minimum is applied last, so it would win if the limits ever crossed.
bool CDbProfileItem::SetCurrentWithinRange(CDbDatum* datum, int value)
{
    if (const int max = m_database->RangeGetCurrentMax(datum); value > max) {
        value = max;
        OsLogDebug("SetCurrentWithinRange - '%s' - Snapped Range value down to Maximum: %ld...", m_database->GetName(datum),
                   static_cast<long>(value));
    }
    if (const int min = m_database->RangeGetCurrentMin(datum); value < min) {
        value = min;
        OsLogDebug("SetCurrentWithinRange - '%s' - Snapped Range value up to Minimum: %ld...", m_database->GetName(datum),
                   static_cast<long>(value));
    }
    DbStore(datum, value);
    return true;
}

// A stamp's picture is known by its path, which differs from folder to folder.
bool CDbProfileItem::ValidateStampGraphicFile(CDbDatum* datum, DbLookup2* lookup, const char* text)
{
    // False means that nothing was stored. Past this test a value is stored in every case and the
    // result is true.
    if (!datum || !lookup || !text || lookup->id != DB_ID_STAMPGRAPHICFILENAME)
        return false;
    const std::string name = DbFileName(text);
    // Only the file's name is taken from the text. The user's folder is searched first, so his
    // picture wins over an installed one of the same name.
    for (const std::string& path :
         {DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSTAMPS_USER, name.c_str()),
          DbProfilePath(OS_PATH_READABLE_FOLDER_MODELDIR_PROFILES_INSTALLED, ("stamps/" + name).c_str())}) {
        if (name.empty() || !COsFile::Exists(path.c_str()))
            continue;
        if (const DbLookup2Enum* const entry = m_database->LookupLexiconEnum(lookup, path.c_str())) {
            DbStore(datum, entry->value);
            return true;
        }
        // The first file found decides. If the lexicon doesn't know its path, the second folder
        // isn't tried and the stamp becomes undefined.
        break;
    }
    DbStore(datum, 0);
    OsLogDebug("Changed STAMPGRAPHICFILENAME from %s to 'undefined'", text);
    return true;
}

// Former profiles name the colour to drop by number.
bool CDbProfileItem::ValidateEcdo(CDbDatum* datum, DbLookup2* lookup, const char* text)
{
    constexpr struct {
        const char* number;
        const char* name;
    } kFormer[] = {
        {"128", "McdoPilvoSingleColor"}, {"129", "McdoPilvoMultiColor"}, {"0", "RedDefault"},
        {"1", "GreenDefault"},           {"2", "BlueDefault"},
    };
    if (!datum || !lookup || !text || lookup->id != DB_ID_ECDO)
        return false;
    // The whole text has to match: "1" becomes GreenDefault, while "128" goes to its own entry. A
    // text that is in no entry gives false and changes nothing.
    for (const auto& former : kFormer) {
        if (strcmp(text, former.number) != 0)
            continue;
        const DbLookup2Enum* const entry = m_database->LookupLexiconEnum(lookup, former.name);
        // The value must be in the current list, not just in the lexicon; otherwise the setting
        // stays as it was.
        if (!entry || !m_database->EnumHasCurrentItem(datum, entry->value)) {
            OsLogDebug("ECDO %s not found, so not changing %s", former.name, text);
            return false;
        }
        DbStore(datum, entry->value);
        OsLogDebug("Changed ECDO from %s to %s", text, former.name);
        return true;
    }
    return false;
}

// Both steps depend on what is there: the response is reset only if the model supports it, and a
// user's own profile keeps its hold on the feeder's values.
EOSSTS CDbProfileItem::HandleUnsupportedAdfTimeoutResponse()
{
    if (CDbDatum* const response = m_database->IsIdSupported(DB_ID_TRANSPORTTIMEOUTRESPONSE)
                                       ? m_database->Find(DB_ID_TRANSPORTTIMEOUTRESPONSE)
                                       : nullptr)
        DbStore(response, m_database->GetDefaultLong(response));
    // An installed profile then leaves the feeder's values to the machine.
    if (!m_user && DbIsOwnerSet(m_database, DB_ID_ADFUNIQUE, kDbTrue))
        DbStore(m_database->Find(DB_ID_ADFUNIQUE), kDbFalse);
    return OS_STS_SUCCESS;
}

// Runs the rules as if every setting had just been changed, one after the other.
void CDbProfileItem::FixCurrentAccessAll()
{
    DbVisitSettings([this](CDbDatum* datum) {
        if (DbIsProfileAccess(datum->GetAccess()))
            m_database->FixCurrentAll(datum);
        return DbVisit::Skipped;
    });
    // Access is worked out once, after the rules have settled the values.
    m_database->FixAccessAll();
}

// Changes

bool CDbProfileItem::IsProfileModified()
{
    if (m_hidden)
        return false;
    // True if the cropping mode of this image works with a frame. An image without a cropping mode
    // has none.
    const auto hasbox = [this](EDBBIN bin) {
        CDbDatum* const mode = m_database->FindInBin(bin, DB_ID_CROPPINGMODE);
        return mode && m_database->IsCroppingBoxAllow(static_cast<EDBID_CROPPINGMODE>(m_database->GetCurrentLong(mode)));
    };
    // The settings program moves frames that aren't in use, and counts sheets.
    const auto counts = [&](const CDbDatum* datum) {
        // A changed frame width counts only if its own image uses a frame, while the supported
        // sizes count as soon as one of the four images does.
        switch (datum->GetId()) {
        case DB_ID_PAGECOUNT: return false;
        case DB_ID_FRAMEHEIGHT:
        case DB_ID_FRAMEWIDTH:
        case DB_ID_FRAMEXOFFSET:
        case DB_ID_FRAMEYOFFSET:
        case DB_ID_IMAGESKEWANGLE:
        case DB_ID_WINDOWSIZE: return hasbox(datum->GetBin());
        case DB_ID_SUPPORTEDSIZES:
            return hasbox(DB_BIN_BITONAL_FRONT) || hasbox(DB_BIN_BITONAL_REAR) || hasbox(DB_BIN_COLOR_FRONT) ||
                   hasbox(DB_BIN_COLOR_REAR);
        default: return true;
        }
    };
    const bool settingsprogram = m_database->TestDbState(DB_STATE_GUI) != 0;
    for (CDbDatum* datum = m_database->NotifyGetFirst(DB_NOTIFY_PROFILES); datum;
         datum = m_database->NotifyGetNext(DB_NOTIFY_PROFILES, datum)) {
        // The exceptions above are for the settings program alone; elsewhere the first
        // notification is enough.
        if (!settingsprogram)
            return true;
        if (counts(datum)) {
            OsLogDebug("Modified ID = %d...", datum->GetId());
            return true;
        }
    }
    return m_database->SorterIsProfileModified();
}

void CDbProfileListImpl::FixCurrentValueRange(EDBID id)
{
    const int window = m_database->GetWindow();
    // Both numbers index the slot table below, so they are checked before it is touched.
    if (window >= kDbWindows || id >= kDbLastId)
        return;
    for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
        CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[window][id][bin];
        if (!datum)
            continue;
        // Ends the whole walk, not just this step: an id that isn't a range has nothing to limit.
        if (datum->GetContainerType() != DB_CONTAINERTYPE_RANGE)
            return;
        const int max = m_database->RangeGetCurrentMax(datum);
        // Only values above the maximum are moved: with a maximum of 300, 350 becomes 300 and 120
        // stays. The minimum isn't looked at.
        if (DbIsProfileAccess(datum->GetAccess()) && m_database->GetCurrentLong(datum) > max)
            m_database->SetCurrentLong(datum, max, false);
    }
}

EOSSTS CDbProfileListImpl::SetCurrent(const char* group, const char* filename, unsigned size)
{
    // Has to be taken before the document's values go in, as it holds what the profile says now.
    const DbSnapshot before = m_database->Keep();
    const EOSSTS status = Current() ? Current()->SetCurrent(m_items[0], group, filename, size, false) : OS_STS_FAIL;
    if (status != OS_STS_SUCCESS) {
        OsLogSerious("SetCurrent failed...");
        return status;
    }
    // For a partial group FollowLimits acts only on values outside the limits and leaves overruled
    // settings alone.
    FollowLimits(/*whole=*/!DbIsPartialGroup(group));
    FixSheetHeight();
    // Comes last because FollowLimits may have taken the present values as the profile's; this
    // puts back what the profile said before.
    m_database->PutBackProfile(before);
    return status;
}
