// Reads a former INI profile and writes it as a profile document into the user's folder.
// ConvertIni2Xml decides whether there is anything to do, lets IniDocument build the whole text in
// memory from header and settings, and hands it to IniWrite, which puts it in place. IniRead
// fetches the single values; the readers built on it fill the slots for front and rear, bitonal
// and colour.
#define OS_UNIT "db_cdbprofilelist"
// Makes a profile document of a former version's INI file, in the user's folder.

#include <strings.h>

#include <cstdlib>
#include <cstring>

#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_profileini.h"
#include "db/profiles/db_profiles.h"
#include "os/core/os_lasting.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr size_t kIniSlotBytes = 256;

bool IniRead(const char* file, const char* section, const char* key, size_t room, std::string& value)
{
    // The room counts the terminating zero. As the string starts out full of zeros, cutting it at
    // the first one also works when nothing was read.
    value.assign(room, '\0');
    const EOSSTS status = g_poscfg->ProfileGet(file, section, key, value.data(), room, /*lock=*/true, /*shunt=*/false);
    value = DbSoundText(value.c_str());
    return status == OS_STS_SUCCESS;
}

// A rear side without a line of its own is as the front.
bool IniReadPair(const char* file, const char* section, DbIniSlots& slots, EDBINISLOT front)
{
    const bool present = IniReadLines(file, section, std::span(slots).subspan(front, 2), kIniSlotBytes);
    if (slots[front + 1].empty())
        slots[front + 1] = slots[front];
    return present;
}

struct IniHeader {
    std::string name;
    std::string family;
    std::string group;
    bool readonly;
    std::string id;
    std::string picture;
};

IniHeader IniReadHeader(const char* file)
{
    const auto key = [file](const char* name, size_t room = 64) {
        std::string value;
        IniRead(file, "Header", name, room, value);
        return value;
    };
    // A group that is missing or isn't a number gives 0, and with it a normal save.
    const long group = strtol(key("group").c_str(), nullptr, 10);
    DbIniSlots enabled;
    IniReadColorCamera(file, "CAP_CAMERAENABLE", enabled);
    const bool color = strcasecmp(enabled[DB_INISLOT_COLOR_FRONT].c_str(), "true") == 0 ||
                       strcasecmp(enabled[DB_INISLOT_COLOR_REAR].c_str(), "true") == 0;
    return {.name = key("l_en_usa", 128),
            .family = key("family"),
            .group = group == 1   ? "profileiaprinter"
                     : group == 2 ? "profilenoiaprinter"
                                  : "profilenormalsave",
            .readonly = strtol(key("readonly").c_str(), nullptr, 10) != 0,
            .id = key("id"),
            .picture = color ? "colordocument.png" : "bitonaldocument.png"};
}

// Only the first three letters are compared, in either case. Other models go by the digits they
// contain, and 20 is looked for first, so a model with both 20 and 30 counts as one with 20.
const char* IniFamilyOf(const char* model)
{
    for (const char* const family : {"xaqrel", "qomdar", "yoxter"})
        if (strncasecmp(model, family, 3) == 0)
            return family;
    return strstr(model, "20") ? "wendel_20" : strstr(model, "30") ? "wendel_30" : "???";
}

// For a file that has no name. The time is all that tells such profiles apart, so no two get the same.
IniHeader IniMakeUpHeader(CDatabase* database)
{
    // Remembers the last time given out across calls. Two conversions in quick succession would
    // get the same text, so the second sleeps until it changes.
    static OsLasting<std::string> s_latest;
    std::string time;
    while ((time = DbProfileTime()) == *s_latest)
        COsTime::Sleep(1, OS_UNIT, __LINE__);
    *s_latest = time;
    const char* const model = database->ConfigExists("model", DB_CONFIGTARGET_ADF)
                                  ? database->ConfigGetString("model", DB_CONFIGTARGET_ADF)
                                  : nullptr;
    return {"profileall-" + time, IniFamilyOf(model ? model : ""), "profileall", false, time, "default.png"};
}

std::string IniDocument(const char* file, CDatabase* database, const char* version)
{
    IniHeader header = IniReadHeader(file);
    // Replaces the whole header, so family, id and picture that the file may have are dropped
    // along with the missing name.
    if (header.name.empty())
        header = IniMakeUpHeader(database);
    return "<profile>\n\t<header>\n" + IniElement(2, "id", header.name, /*cdata=*/true) +
           IniElement(2, "driverversion", version) + IniElement(2, "family", header.family) +
           IniElement(2, "group", header.group) + IniElement(2, "readonly", header.readonly ? "true" : "false") +
           IniElement(2, "hidden", "false") + IniElement(2, "profileid", header.id) +
           IniElement(2, "graphicfilename", header.picture, /*cdata=*/true) + "\t</header>\n\t<database>\n" +
           IniConvertSettings(file) + "\t</database>\n</profile>";
}

// In the user's own folder the document takes the former file's name, and that one gets another. Else it gets its time.
EOSSTS IniWrite(const OsFileInfo& former, const std::string& target, bool inplace, const std::string& document)
{
    const std::string backup = target + ".bck";
    bool moved = false;
    const EOSSTS status = DbReplaceFile(target.c_str(), [&](const char* temporary) {
        if (const EOSSTS failed = COsFile::WriteFile(temporary, document.c_str(), /*quiet=*/false, /*flush=*/true))
            return failed;
        // With the former file's time the document counts as up to date: the next call with
        // onlyifchanged finds a difference of 0 and leaves it alone.
        if (!inplace)
            return COsFile::SetFileTimes(temporary, &former.ostimerecordModified, &former.ostimerecordModified);
        // The former file moves aside only after the new text has been written completely, so a
        // failed write leaves it untouched.
        moved = COsFile::Move(target.c_str(), backup.c_str()) == OS_STS_SUCCESS;
        return moved ? OS_STS_SUCCESS : OS_STS_FAIL;
    });
    // The former file was already renamed when the replacement failed, so it gets its name back.
    if (status != OS_STS_SUCCESS && moved)
        COsFile::Move(backup.c_str(), target.c_str());
    return status;
}

}  // namespace

bool IniReadLines(const char* file, const char* section, std::span<std::string> lines, size_t room)
{
    bool present = false;
    for (size_t line = 0; line < lines.size(); ++line)
        present |= IniRead(file, section, ("@" + std::to_string(line)).c_str(), room, lines[line]) && line == 0;
    return present;
}

// Without a third line, the first is for both bitonal images and the second for both colour ones.
bool IniReadCamera(const char* file, const char* section, DbIniSlots& slots)
{
    const bool present = IniReadLines(file, section, slots, kIniSlotBytes);
    // The new slots are complete before they are assigned, so the old first and second are still
    // intact. Lines a and b become a, a, b, b.
    if (slots[DB_INISLOT_COLOR_FRONT].empty())
        slots = DbIniSlots{slots[0], slots[0], slots[1], slots[1]};
    return present;
}

bool IniReadColorCamera(const char* file, const char* section, DbIniSlots& slots)
{
    return IniReadPair(file, section, slots, DB_INISLOT_COLOR_FRONT);
}

bool IniReadBitonalCamera(const char* file, const char* section, DbIniSlots& slots)
{
    return IniReadPair(file, section, slots, DB_INISLOT_BITONAL_FRONT);
}

std::string IniElement(int depth, const std::string& name, const std::string& text, bool cdata)
{
    // A text such as a<b is wrapped even if the caller didn't ask for it, since the bare sign
    // would begin an element.
    const std::string content = cdata || text.find('<') != text.npos ? "<![CDATA[" + DbForCdata(text) + "]]>" : text;
    return std::string(depth, '\t') + "<" + name + ">" + content + "</" + name + ">\n";
}

// The table holds pairs of former and new value and must end with a null pointer in place of a
// former value. Upper and lower case have to match.
const char* CDbProfileItem::LookupIni(const char* value, const char* const* table)
{
    for (; *table; table += 2)
        if (strcmp(table[0], value) == 0)
            return table[1];
    return "???";
}

// Success means either that the document was written or that an existing one was recent enough. A
// file that already lies in the user's folder is converted regardless of its age.
EOSSTS CDbProfileItem::ConvertIni2Xml(const char* filename, bool onlyifchanged, char* converted, unsigned convertedsize)
{
    OsFileInfo former;
    if (COsFile::GetFileInfo(filename, &former) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    const std::string target = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, DbFileName(filename));
    OsFileInfo existing;
    const bool exists = COsFile::GetFileInfo(target.c_str(), &existing) == OS_STS_SUCCESS;
    const bool inplace = exists && strcmp(existing.szPath, former.szPath) == 0;
    // One that is newer has been saved by the user since.
    if (onlyifchanged && exists && !inplace &&
        COsTime::GetDifference(&existing.ostimerecordModified, &former.ostimerecordModified) >= 0)
        return OS_STS_SUCCESS;

    // From here on an empty name tells the caller that no document was written. The return above
    // leaves the buffer as it was.
    if (converted)
        memset(converted, 0, convertedsize);
    DbProfileText text;
    if (text.Read(filename) != OS_STS_SUCCESS || !text.IsFormer()) {
        OsLogError("not a profile of a former version either...<%s>", filename);
        return OS_STS_FAIL;
    }
    // The document is complete before IniWrite starts. It has to be, since the settings are read
    // from the file that IniWrite may rename.
    const EOSSTS status = IniWrite(former, target, inplace, IniDocument(filename, m_database, GetDriverVersion()));
    if (status == OS_STS_SUCCESS && converted)
        COsString::SStrCpy(converted, convertedsize, target.c_str());
    return status;
}
