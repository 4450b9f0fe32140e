#define OS_UNIT "drv_cdrvprocesscommands"
// What outlives the session: profiles and packages of them, graphics of stamps, and the log that support asks for.

#include <algorithm>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "dev/dev_cdev.h"
#include "drv/drv_cdrvprocesscommands.h"
#include "drv/drv_text.h"

// create, rename, destroy, import and export
const char* CDrvProcessCommands::Keep()
{
    CDev* const dev = m_driver->GetDev();
    CDatabase* const database = m_driver->GetDatabase();
    const auto given = [this](std::string_view name) {
        const Argument* const argument = Find(name);
        return argument ? argument->value.c_str() : nullptr;
    };
    const char* const text = given("text");
    const char* const file = given("filename");
    const std::string what = m_command->name + (" " + Text("id"));

    // A name in a mistaken element would count as none, and that means the current profile.
    const auto isknown = [](const Argument& one) {
        return one.name == "id" || one.name == "text" || one.name == "filename";
    };
    const auto endscdata = [](const char* one) { return one && strstr(one, "]]>"); };
    if (what.ends_with(" profile") && (!std::ranges::all_of(m_arguments, isknown) || endscdata(text) || endscdata(file)))
        return Answer("badvalue");

    // Without a name the current profile takes the current settings. The settings window asks for the same, and goes on when
    // nothing can be saved.
    if (what == "create profile" && !(text && *text) && CDbProfileList::CheckConfig(DB_PROFILECONFIG_LOCKPROFILES))
        return Answer("notavailable");
    if (what == "create profile")
        return AnswerProfiles(database->ProfileCreate(text, file));
    if (what == "rename profile")
        return AnswerProfiles(database->ProfileRename(text, file));
    // The current profile goes; the text names the next one.
    if (what == "destroy profile")
        return AnswerProfiles(database->ProfileDelete(text));
    if (what == "import profilelist")
        return AnswerProfiles(database->ProfileImport(file, /*noreload=*/false, nullptr));
    if (what == "export profilelist")
        return Answer(DrvStatusWord(database->ProfileExport(file, nullptr)));
    if (what == "export qvlog")
        return Answer(dev->SaveLog(file, text, Text("saveimages") == "true"));
    return Answer("notavailable");
}

const char* CDrvProcessCommands::StampGraphic()
{
    CDatabase* const database = m_driver->GetDatabase();
    const bool adds = std::string_view(m_command->name) == "stampgraphicadd";
    const char* const xml = m_content.c_str();
    const char* const word = DrvStatusWord(adds ? database->StampGraphicAdd(xml) : database->StampGraphicDelete(xml));
    if (std::string_view(word) != "success")
        return Answer(word);
    return AnswerChanges();  // the list of graphics, and the chosen one
}
