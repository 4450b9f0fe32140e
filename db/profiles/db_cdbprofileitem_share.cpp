// Keeps the machine's own values in step between the database, the array m_shared and one XML
// document. LoadShare starts from the defaults and lays the document's values over them; SaveShare
// reads the document again, adds this session's changes and then writes or deletes it. A value has
// the same index in m_shared as in kDbSharedValues, and the methods rely on that. UpdateShare puts
// a kept value into the database later, once the rebuilt list offers it.
#define OS_UNIT "db_cdbprofilelist"
// The values of power saving and of the feeder's time-out that can belong to the machine instead of to each profile. The
// default profile keeps them, and the file "profile.share" exists while one of them isn't at its default.

#include <strings.h>

#include <cstdlib>
#include <iterator>

#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_cdbprofilelistimpl.h"
#include "db/profiles/db_profileparts.h"
#include "db/profiles/db_profiles.h"
#include "os/xml/os_cosxmltask.h"

// An id that the model doesn't support keeps 0 in its place, so the places still match the table.
CDbProfileItem::Shared CDbProfileItem::DefaultShare() const
{
    // An entry added to the table alone stops the build here instead of running past the end of
    // the array.
    static_assert(std::size(kDbSharedValues) == kShared);
    Shared values = {};
    for (int i = 0; i < kShared; ++i)
        if (m_database->IsIdSupported(kDbSharedValues[i].id))
            values[i] = m_database->GetDefaultLongFromId(kDbSharedValues[i].id);
    return values;
}

// Of the machine's values a save writes those that this program's user has changed. The values of a group that belongs to
// each profile stay for the day when it is the machine's again.
EOSSTS CDbProfileItem::SaveShare()
{
    if (!m_shared)
        return OS_STS_SUCCESS;
    const auto ischanged = [](const CDbDatum* datum) {
        return datum && datum->GetCurrentLongNoCallback() != datum->GetProfileLong();
    };
    // The file may have changed since it was read, so its state comes first and only this
    // session's changes go over it. If it now says 10 where m_shared had 5, and the user changed
    // another value, the 10 survives.
    RefreshShare();
    // Taken after the refresh, so the comparison below tells whether this save adds anything to
    // what was read.
    const Shared former = *m_shared;
    for (int i = 0; i < kShared; ++i) {
        const DbSharedValue& shared = kDbSharedValues[i];
        if (!m_database->IsIdSupported(shared.id))
            continue;
        // A false owner setting means that the group is the machine's. A change of the owner alone
        // is enough: when a group passes to the machine, its present values are taken over even if
        // none was edited.
        if (DbIsOwnerSet(m_database, shared.owner, kDbFalse) &&
            (ischanged(m_database->Find(shared.id)) || ischanged(m_database->Find(shared.owner))))
            (*m_shared)[i] = m_database->GetCurrentLongFromId(shared.id);
    }

    const std::string file = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, kDbProfileShareFile);
    std::string legacy = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_LEGACY, kDbProfileShareFile);
    // When both folders lead to the same path, the empty name keeps the steps below from deleting
    // or writing that file twice.
    if (strcasecmp(file.c_str(), legacy.c_str()) == 0)
        legacy.clear();
    COsXmlTask task(nullptr, kDbProfileBytes);
    DbProfileParts document;
    DbProfileParts stored;
    if (Generate("profileshare", &task) != OS_STS_SUCCESS || !document.Take({task.GetTaskBuffer(), task.Size()})) {
        OsLogError("Generate failed...");
        return OS_STS_FAIL;
    }
    // Comes before the test for settings, so that what is carried over from the stored file counts
    // there too.
    if (stored.Read(file)) {
        document.TakeHeader(stored);
        document.KeepUnknown(stored, m_database);
    }
    // Only the main file decides the result, because ReadShare doesn't look at the legacy copy. A
    // main file that doesn't exist is a success.
    if (!document.HasSettings()) {
        if (!legacy.empty() && COsFile::Exists(legacy.c_str()))
            COsFile::Delete(legacy.c_str(), OS_FILETYPE_FILE);
        if (!COsFile::Exists(file.c_str()) || COsFile::Delete(file.c_str(), OS_FILETYPE_FILE) == OS_STS_SUCCESS)
            return OS_STS_SUCCESS;
        OsLogError("OsFileDelete failed...<%s>", file.c_str());  // the old values would be back in the next session
        return OS_STS_FAIL;
    }

    // Stands after the deletion, so that a file without settings goes away even when no value has
    // changed.
    if (m_shared == former)
        return OS_STS_SUCCESS;
    const std::string text = document.Text();
    EOSSTS status = DbSaveDocument(file.c_str(), text);
    if (status != OS_STS_SUCCESS) {
        OsLogError("OsFileWriteFile failed...%d <%s>", status, file.c_str());
        return OS_STS_FAIL;
    }
    // A failed legacy copy is only logged, as the main file is already written.
    if (!legacy.empty()) {
        status = DbSaveDocument(legacy.c_str(), text);
        if (status != OS_STS_SUCCESS)
            OsLogError("OsFileWriteFile failed...%d <%s>", status, legacy.c_str());
    }
    return OS_STS_SUCCESS;
}

// With read false the database isn't touched. A read that fails halfway can leave some of the
// file's values in m_shared, but they aren't applied.
EOSSTS CDbProfileItem::LoadShare(bool read)
{
    m_shared = DefaultShare();
    if (!read)
        return OS_STS_SUCCESS;
    const EOSSTS status = ReadShare(*m_shared);
    if (status == OS_STS_SUCCESS)
        ApplyShared();
    return status;
}

bool CDbProfileItem::RefreshShare()
{
    Shared values = DefaultShare();
    // A failed read may have filled some places already, so all of them go back to the defaults.
    if (ReadShare(values) != OS_STS_SUCCESS)
        values = DefaultShare();
    if (values == m_shared)
        return false;
    m_shared = values;
    NoteSaved();
    return true;
}

// What the file doesn't say stays as it is.
EOSSTS CDbProfileItem::ReadShare(Shared& values)
{
    const std::string path = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, kDbProfileShareFile);
    if (!COsFile::Exists(path.c_str()))
        return OS_STS_SUCCESS;
    DbProfileText file;
    // A file that gives no text counts like a missing one; a failure after some text was read is
    // an error.
    if (file.Read(path.c_str()) != OS_STS_SUCCESS)
        return file.text.empty() ? OS_STS_SUCCESS : OS_STS_FAIL;
    COsXml xml;
    if (file.Parse(xml) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    const char* problem = nullptr;
    if (xml.NodeChild() != OS_STS_SUCCESS)
        problem = "empty profile";
    else if (DbXmlName(xml) != "header")
        problem = "header tag not found";
    // Ends with the document on the database element, whose children ReadShared goes through.
    while (!problem && DbXmlName(xml) != "database")
        if (xml.NodeSibling() != OS_STS_SUCCESS)
            problem = "database tag not found";
    if (problem) {
        OsLogSerious("%s...", problem);
        return OS_STS_FAIL;
    }
    return ReadShared(xml, values);
}

EOSSTS CDbProfileItem::ReadShared(COsXml& xml, Shared& values)
{
    for (DbXmlChildren entry(xml); entry.Next();) {
        if (DbXmlName(xml) != "d")
            continue;
        char keyword[64] = "";
        if (xml.NodeGetProperty("i", keyword, sizeof keyword) != OS_STS_SUCCESS) {
            OsLogSerious("missing id...");
            continue;
        }
        const DbLookup2* const lookup = m_database->LookupDriverLexicon(keyword);
        if (!lookup)
            continue;
        for (DbXmlChildren child(xml); child.Next();) {
            const std::string element = DbXmlName(xml);
            DbProfilePlace place;
            if (!DbProfilePlace::Parse(element, place)) {
                OsLogSerious("unrecognized tag...<%s>", element.c_str());
                continue;
            }
            // Asked before the shared table, so that a setting without a place in this database is
            // passed over instead of failing the read.
            if (!place.Find(static_cast<EDBID>(lookup->id)))
                continue;
            const DbSharedValue* const shared = DbFindShared(static_cast<EDBID>(lookup->id));
            if (!shared) {
                OsLogSerious("unrecognized id...%d", static_cast<int>(lookup->id));
                return OS_STS_FAIL;
            }
            char text[64] = "";
            if (xml.NodeGetContent(text, sizeof text) != OS_STS_SUCCESS)
                continue;
            // The distance from the start of the table is the index: the third entry leads to
            // values[2].
            int32_t& value = values[shared - kDbSharedValues];
            // A range is stored as a decimal number, so "15" gives 15. Other values are stored by
            // name, and an unknown name leaves the value as it was.
            if (shared->isrange)
                value = static_cast<int32_t>(strtol(text, nullptr, 10));
            else if (const DbLookup2Enum* const named = m_database->LookupLexiconEnum(lookup, text))
                value = named->value;
        }
    }
    return OS_STS_SUCCESS;
}

// After the scanner's list of responses was built anew, the machine's own one may be possible again.
EOSSTS CDbProfileItem::UpdateShare(EDBID id)
{
    if (id != DB_ID_TRANSPORTTIMEOUTRESPONSE) {
        OsLogSerious("UpdateShare - unsupported Database type...%d", id);
        return OS_STS_SUCCESS;
    }
    CDbDatum* const datum = m_database->Find(id);
    if (!m_shared || !datum || !DbIsOwnerSet(m_database, DB_ID_ADFUNIQUE, kDbFalse))
        return OS_STS_SUCCESS;
    // The subtraction needs the id to be in kDbSharedValues.
    const int value = (*m_shared)[DbFindShared(id) - kDbSharedValues];
    // If the new list doesn't offer the value, the setting stays as it is and m_shared keeps the
    // value for the next call.
    if (m_database->EnumHasCurrentItem(datum, value))
        DbStore(datum, value);
    return OS_STS_SUCCESS;
}

EOSSTS CDbProfileListImpl::UpdateShare(EDBID id)
{
    // The machine's values are in slot 0, so the call goes there whichever profile is current.
    const EOSSTS status = m_items[0] ? m_items[0]->UpdateShare(id) : OS_STS_FAIL;
    if (status != OS_STS_SUCCESS)
        OsLogSerious("UpdateShare failed...");
    return status;
}
