// What counts as the user's change of a profile, and what an application leaves him to choose from.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <sstream>
#include <string>

#include "tests/support/common/process.h"
#include "tests/support/driver/frontend.h"
#include "tests/support/driver/settings.h"

namespace {

// Sends requests to the driver through OsTestFrontEnd and checks when the profile in use counts as
// modified, what a saved profile or data file brings back, and how the values an application
// offers limit both. The usual path is to change settings, save them with create, choose another
// profile, and return to the saved one to compare. Tests that pass their own setsupport open the
// interface and begin the session by hand, in that order, and the others leave this to Open.
// Profiles outlast a session and also a process, which some tests use to hand settings on to the
// next.
class Changes : public testing::Test, protected OsTestFrontEnd {
protected:
    static std::string ProfileState() { return Element(Send("get", "<id>profileitem</id>"), "profilestate"); }

    // Takes the reply to a get of a datafile and sends its id, path and size back as a set. The
    // contents aren't in the request, so a test may rewrite the file in between, but the size
    // stays the one reported and the new text must be equally long.
    static std::string LoadDataFile(const std::string& report)
    {
        return Status("set", "<id>datafile</id><value>" + Element(report, "id") + "</value><filename>" +
                                 Element(report, "filename") + "</filename><datasize>" + Element(report, "datasize") +
                                 "</datasize>");
    }

    // The choices of a setting, one after the other.
    static std::string Choices(const std::string& id)
    {
        std::string list = Element(Send("get", "<id>" + id + "</id>"), "enumitemlist");
        std::string values;
        // Erasing up to and including the < of the closing tag leaves "/value>" in front, so that
        // the same tag isn't found again and Element meets the next value. Each value gets a space
        // after it, also the last, and an empty list gives an empty string.
        for (size_t at; (at = list.find("</value>")) != list.npos; list.erase(0, at + 1))
            values += Element(list, "value") + " ";
        return values;
    }
};

TEST_F(Changes, OfTheUserCountNotWhatAScanCounts)
{
    Open("inquiry everything\n");
    EXPECT_EQ(Status("create", "<id>profile</id><text>Mine</text>"), "success");
    // Taken right after the profile is saved, so this is the number the profile holds. The scan
    // below moves the counter on, and choosing the profile again has to bring this number back.
    const std::string index = Current("printerindex");
    EXPECT_EQ(RunScan("sheets 2\n"), "front1 rear1 front2 rear2 endofoutput");
    EXPECT_NE(Current("printerindex"), index);
    EXPECT_EQ(ProfileState(), "current");
    EXPECT_EQ(Set("profile", "Mine"), "success");
    EXPECT_EQ(Current("printerindex"), index) << "the profile's own";

    // The same setting as the one the scan has moved, but now set by request. That does count as a
    // change, and a later scan doesn't take the mark away.
    EXPECT_EQ(Set("printerindex", "77"), "success");
    EXPECT_EQ(ProfileState(), "modified");
    RunScan("sheets 1\n");
    EXPECT_EQ(ProfileState(), "modified");
}

TEST_F(Changes, OfADataFileAreThoseOfTheProfile)
{
    Open("inquiry everything\n");
    // The value of this setting is a path. A file is put there, with its directories, before the
    // settings are reported and loaded.
    const std::string sound = Current("multifeedsound");
    std::filesystem::create_directories(std::filesystem::path(sound).parent_path());
    OsTestInstallation::Write(sound, "RIFF");
    const std::string same = Send("get", "<id>datafile</id><value>profileall</value>");
    EXPECT_EQ(LoadDataFile(same), "success");
    // Loading what is already set changes nothing, so the profile stays as it was. The file with
    // 300_dpi further down differs from Default and makes it modified.
    EXPECT_EQ(ProfileState(), "current");

    EXPECT_EQ(Set("imageresolutionx", "300_dpi"), "success");
    const std::string other = Send("get", "<id>datafile</id><value>profileall</value>");
    EXPECT_EQ(Set("profile", "Default"), "success");
    EXPECT_EQ(LoadDataFile(other), "success");
    EXPECT_EQ(ProfileState(), "modified");
    // Choosing the profile that is already in use drops the loaded settings: the resolution goes
    // from 300_dpi back to 200_dpi.
    EXPECT_EQ(Set("profile", "Default"), "success");
    EXPECT_EQ(Current("imageresolutionx"), "200_dpi");
    EXPECT_EQ(ProfileState(), "current");
}

// A frame that is longer lifts the limit of sheets, for as long as it is there.
TEST_F(Changes, OfALengthStayTheUsersWhenAFrameHasLiftedIt)
{
    Open("inquiry everything\n");
    const auto set = [](std::initializer_list<std::pair<const char*, const char*>> settings) {
        for (const auto& [id, value] : settings)
            EXPECT_EQ(Set(id, value), "success") << id;
    };
    set({{"sheetheight", "40800"}, {"multifeedlengthenabled", "true"}, {"imagecroppingmode", "fixed"}});
    set({{"imageheight", "12000"}, {"multifeedlength", "19200"}});
    // Here the limit of 19200 is the user's own value, as the frame is only 12000 long. In the
    // profile Lifted he has chosen 14400, and the frame of 19200 raises it to the same number.
    EXPECT_EQ(Status("create", "<id>profile</id><text>Wanted</text>"), "success");
    set({{"multifeedlength", "14400"}, {"imageheight", "19200"}});
    EXPECT_EQ(Status("create", "<id>profile</id><text>Lifted</text>"), "success");
    // Goes to and fro twice, since a value left over from one profile would show in the other.
    // Both read 19200, but for different reasons.
    for (const char* const profile : {"Wanted", "Lifted", "Wanted", "Lifted"}) {
        set({{"profile", profile}});
        EXPECT_EQ(ProfileState(), "current");
        EXPECT_EQ(Current("multifeedlength"), "19200");
    }
    // The profile Lifted is in use at this point. The reset takes the user's value away, yet the
    // frame of 19200 is still there and holds the limit up.
    EXPECT_EQ(Status("reset", "<id>multifeedlength</id>"), "success");
    EXPECT_EQ(Current("multifeedlength"), "19200");
    set({{"profile", "Wanted"}, {"profile", "Lifted"}});

    std::string file;
    // The variable file keeps the report of the last round, profileall, which the part after the
    // loop rewrites.
    for (const std::string group : {"profilenoiaprinter", "profileall"}) {
        file = Send("get", "<id>datafile</id><value>" + group + "</value>");
        EXPECT_EQ(LoadDataFile(file), "success");
        EXPECT_EQ(ProfileState(), "current");
        EXPECT_EQ(Current("multifeedlength"), "19200");
        set({{"imageheight", "12000"}});
        // With the frame back at 12000 the user's 14400 shows again, so the data file has kept his
        // number and not the lifted one.
        EXPECT_EQ(Current("multifeedlength"), "14400");
        set({{"profile", "Default"}});  // its sheet is shorter
        EXPECT_EQ(LoadDataFile(file), "success");
        // Loaded over Default, whose sheet is shorter, the frame must still arrive uncut. That
        // needs the sheet's length from the same file to be in force as well.
        EXPECT_EQ(Current("imageheight") + " " + Current("multifeedlength"), "19200 19200") << group;
        set({{"profile", "Lifted"}});
    }

    // As from a scanner that takes longer sheets.
    std::string text = OsTestInstallation::Read(Element(file, "filename"));
    const std::string sheet = "<m>40800</m>";
    // The search starts at the setting's name, as the same number may stand elsewhere in the file.
    // Both texts have the same length, so the reported size still fits. If nothing is found,
    // replace throws and the test fails.
    text.replace(text.find(sheet, text.find("'sheetheight'")), sheet.size(), "<m>16800</m>");
    OsTestInstallation::Write(Element(file, "filename"), text);
    EXPECT_EQ(LoadDataFile(file), "success");
    // The frame of 19200 is longer than the new sheet of 16800 and is cut to it.
    EXPECT_EQ(Current("sheetheight") + " " + Current("imageheight"), "16800 16800");
}

// A reset and the default profile lead back to where a session starts.
TEST_F(Changes, AllGoBackToTheStart)
{
    Open("inquiry everything\n");
    OsTestSettings settings;
    const std::string start = settings.Report();
    // The first round goes back by choosing the profile Default, the second by a reset. Both are
    // compared with the same report from the start, so the second also needs the first to have
    // left nothing behind.
    for (const bool reset : {false, true}) {
        EXPECT_EQ(Set("imagecroppingmode", "photo"), "success");
        EXPECT_EQ(Set("multifeedlengthenabled", "true"), "success");
        EXPECT_EQ(Set("inputdocument", "onesidedrear"), "success");
        // Makes sure that the three changes show in the report, as otherwise finding no difference
        // below would prove nothing.
        EXPECT_NE(settings.Report(), start);
        EXPECT_EQ(reset ? Status("reset", "<id>profile</id>") : Set("profile", "Default"), "success");
        EXPECT_EQ(settings.Difference(start, settings.Report()), "") << reset;
    }
}

// Also when the user has renamed the default profile, and then deleted it.
TEST_F(Changes, OfTheProfilesLeaveASessionOneToBeginWith)
{
    Open("inquiry feeder\n");
    EXPECT_EQ(Status("rename", "<id>profile</id><text>Mine</text>"), "success");
    // Of the others, the first is the one that the file system lists first.
    for (const bool isrenamed : {true, false}) {
        EXPECT_EQ(Set("profile", "Color"), "success");
        EXPECT_EQ(Status("sessionend"), "success");
        EXPECT_EQ(Status("sessionbegin"), "success");
        const std::string first = Element(Send("get", "<id>profileitem</id>"), "value");
        // In the first round the renamed profile is there and the session begins with it, although
        // Color was chosen last. It is then destroyed, so the second round has to begin with
        // another one.
        EXPECT_EQ(first == "Mine", isrenamed) << first;
        EXPECT_EQ(Status("destroy", "<id>profile</id>"), "success");
    }

    // Another program has damaged the file of the one in use.
    EXPECT_EQ(Set("contrast", "5"), "success");
    // Without a text the request gives no new name. The profile in use stays one of the three
    // below, or the lookup by its name would throw.
    EXPECT_EQ(Status("create", "<id>profile</id>"), "success");
    const std::map<std::string, std::string> files = {
        {"Black and white", "20260101080000001"}, {"Color", "20260101080000002"}, {"Grayscale", "20260101080000003"}};
    const std::string used = files.at(Element(Send("get", "<id>profileitem</id>"), "value"));
    const std::string file = installation.Var("/zor_pilvo/profiles/" + used + ".profile");
    // Written beside the profile and then renamed over it, so that the damaged file takes the
    // place of the old one in a single step.
    OsTestInstallation::Write(file + ".new", "damaged");
    std::filesystem::rename(file + ".new", file);
    EXPECT_EQ(Set("contrast", "6"), "success");
    EXPECT_EQ(Status("sessionend"), "success");
    EXPECT_EQ(Status("sessionbegin"), "success");
    // Neither the saved 5 nor the 6 that was set after the damage comes back. The new session
    // starts with 0.
    EXPECT_EQ(Current("contrast"), "0");
}

// An application may begin each job with a reset, and then choose its profile.
TEST_F(Changes, OfAResetAreNotTheProfiles)
{
    Open("inquiry everything\n");
    OsTestInstallation::Write(Current("multifeedsound"), "RIFF");
    EXPECT_EQ(Set("imageresolutionx", "300_dpi"), "success");
    EXPECT_EQ(Status("create", "<id>profile</id><text>Letters</text>"), "success");
    OsTestSettings settings;
    // One profile comes with the driver and one was saved here with 300_dpi, so the way back is
    // tried for both origins.
    for (const std::string profile : {"Black and white", "Letters"}) {
        EXPECT_EQ(Set("profile", profile), "success");
        const std::string chosen = settings.Report();
        // After the reset the profile is chosen within the session at first, and the second time
        // by name at the start of a new one. Both have to give the report taken before the reset.
        for (const bool anew : {false, true}) {
            EXPECT_EQ(Status("reset", "<id>profile</id>"), "success");
            EXPECT_EQ(ProfileState(), "modified");
            // The reset must really have left the profile's settings, or choosing it again would
            // have nothing to restore.
            EXPECT_NE(settings.Difference(chosen, settings.Report()), "");
            if (anew) {
                EXPECT_EQ(Status("sessionend"), "success");
                EXPECT_EQ(Status("sessionbegin", "<profileitem>" + profile + "</profileitem>"), "success");
            } else {
                EXPECT_EQ(Set("profile", profile), "success");
            }
            EXPECT_EQ(settings.Difference(chosen, settings.Report()), "") << profile;
            EXPECT_EQ(ProfileState(), "current");
        }
    }
}

TEST_F(Changes, StayWithinWhatTheApplicationOffers)
{
    module.SetScript("inquiry everything\nsheets 1\nanswer resourcelock busy 1\n");
    ASSERT_EQ(Status("interfaceopen", "<callername>test</callername>"), "success");
    const auto limit = [](const std::string& id, const std::string& action, const std::string& values) {
        return "<enum><id>" + id + "</id>" + values + "<action>" + action + "</action></enum>";
    };
    // The script answers the first request for the lock with busy, so this session doesn't begin.
    // Its offer of usletter must leave no trace: the next one offers a4 and a5, and just these are
    // listed below.
    EXPECT_EQ(Status("sessionbegin",
                     "<setsupport>" + limit("imagepreset", "constrain", "<value>usletter</value>") + "</setsupport>"),
              "busy");
    ASSERT_EQ(Status("sessionbegin", "<setsupport>" + limit("inputdocument", "constrain", "<value>onesidedfront</value>") +
                                         limit("imagepreset", "constrain", "<value>a4</value><value>a5</value>") +
                                         limit("papersource", "remove", "<value>adfflatbed</value>") + "</setsupport>"),
              "success");
    EXPECT_EQ(Choices("inputdocument"), "onesidedfront ");
    // The list comes in the driver's order and not in that of the request, which named a4 first.
    EXPECT_EQ(Choices("imagepreset"), "a5 a4 ");
    EXPECT_THAT(Choices("papersource"), testing::Not(testing::HasSubstr("adfflatbed")));
    // The empty name stands for the state in which the session began, before a profile was chosen.
    // Limiting the values is the application's doing, so no profile counts as modified by it.
    for (const char* const profile : {"", "Color", "Default"}) {
        EXPECT_EQ(profile[0] ? Set("profile", profile) : "success", "success");
        EXPECT_EQ(Current("inputdocument"), "onesidedfront");
        EXPECT_EQ(Current("imagepreset"), "a5");
        EXPECT_EQ(ProfileState(), "current") << profile;
        EXPECT_EQ(RunScan("sheets 1\n"), "front1 endofoutput") << profile;
    }
    EXPECT_EQ(Set("inputdocument", "twosided"), "badvalue");

    const std::string file = installation.Var("/both");
    // A data file written by hand that asks for a side the application has left out. Loading it
    // succeeds, unlike the set above, but the scan still delivers the front alone.
    const std::string both =
        "<profile><header><id>x</id></header><database><d i='inputdocument'><m>twosided</m></d>"
        "</database></profile>";
    OsTestInstallation::Write(file, both);
    EXPECT_EQ(Status("set", "<id>datafile</id><value>profileall</value><filename>" + file + "</filename><datasize>" +
                                std::to_string(both.size()) + "</datasize>"),
              "success");
    EXPECT_EQ(RunScan("sheets 1\n"), "front1 endofoutput");
}

// Where the model's default is left out, another value takes its place, but not that of a profile.
TEST_F(Changes, OfAProfileStayWithinTheOffer)
{
    module.SetScript("inquiry everything\nsheets 1\n");
    ASSERT_EQ(Status("interfaceopen", "<callername>test</callername>"), "success");
    ASSERT_EQ(Status("sessionbegin",
                     "<setsupport><enum><id>imagepreset</id><value>a4</value><value>a5</value>"
                     "<value>none</value><action>constrain</action></enum></setsupport>"),
              "success");
    // Splits each text at its equals sign: the characters before it are the id, those after it the
    // value.
    for (const char* const setting : {"imagecroppingmode=fixed", "imagewidth=7200", "imageheight=6000"})
        EXPECT_EQ(Set(std::string(setting, strchr(setting, '=')), strchr(setting, '=') + 1), "success");
    EXPECT_EQ(Status("create", "<id>profile</id><text>Slip</text>"), "success");
    // Color in between replaces the frame, so the 7200 by 6000 read afterwards must come from the
    // saved profile.
    for (const char* const profile : {"Slip", "Color", "Slip"})
        EXPECT_EQ(Set("profile", profile), "success");
    EXPECT_EQ(Current("imagewidth") + " " + Current("imageheight"), "7200 6000");
    EXPECT_EQ(ProfileState(), "current");
}

// Rears with settings of their own don't end that. They keep these where both sides can't become one image.
TEST_F(Changes, OfAProfileMakeOneImageOfBothSidesAlsoWhenItWasSavedOnTheFlatbed)
{
    Open("inquiry everything\n");
    const auto set = [&](const char* id, const char* image, const char* value) {
        const std::string tag = std::string("<windowtag>") + image + "_00</windowtag>";
        EXPECT_EQ(Status("set", std::string("<id>") + id + "</id>" + tag + "<value>" + value + "</value>"), "success");
    };
    const struct {
        const char* id;
        const char* value;
        // Whether the front's bitonal image is switched on beside the others. With it and a rear
        // that has its own resolution, the folded sleeve falls back to none, while the merge stays
        // in both cases.
        bool bothkinds;
        const char* seen;
    } kCases[] = {
        {"imagemerge", "frontonright", false, "frontonright false"},
        {"imagemerge", "frontonright", true, "frontonright true"},
        {"sleevedocument", "folded", false, "folded false"},
        {"sleevedocument", "folded", true, "none true"},
    };
    for (const auto& [id, value, bothkinds, seen] : kCases) {
        // The two cases of a value need names of their own, or the second would be saved under the
        // name of the first.
        const std::string name = std::string(value) + (bothkinds ? " of both kinds" : "");
        EXPECT_EQ(Set("profile", "Default"), "success");
        EXPECT_EQ(Set(id, value), "success");
        set("windowenabled", "frontbitonal", bothkinds ? "true" : "false");
        set("imageresolutionx", "rearcolor", "300_dpi");
        // Saved while the flatbed is the source. The sides and their differences have to survive
        // in the profile until the feeder is chosen again further down.
        EXPECT_EQ(Set("papersource", "flatbed"), "success");
        EXPECT_EQ(Status("create", "<id>profile</id><text>" + name + "</text>"), "success");
        EXPECT_EQ(Set("profile", "Default"), "success");
        EXPECT_EQ(Set("profile", name), "success");
        EXPECT_EQ(Set("papersource", "adf"), "success");
        EXPECT_EQ(Current(id) + " " + Current("sidesdifferent"), seen) << name;
    }
}

// The feeder centres a page, the flatbed has it in its corner. The sides are those of the profile, as far as there are any.
TEST_F(Changes, OfAProfileFollowTheSourceThatTheApplicationOffers)
{
    module.SetScript("inquiry everything\n");
    const auto program = [](const std::string& support, const std::function<void()>& work) {
        // Copies the support text and the work, since the process runs them at Go, when the
        // arguments of this call are gone.
        return std::make_unique<OsTestProcess>([=] {
            ASSERT_EQ(Status("interfaceopen", "<callername>test</callername>"), "success");
            ASSERT_EQ(Status("sessionbegin", support), "success");
            work();
            EXPECT_EQ(Status("interfaceclose"), "success");
        });
    };
    const auto offering = [](const std::string& source) {
        return "<setsupport><enum><id>papersource</id><value>" + source +
               "</value><action>constrain</action></enum></setsupport>";
    };
    const auto chosen = [](const std::string& source, const std::string& offset) {
        return [=] {
            for (const std::string profile : {"adf", "flatbed"}) {
                EXPECT_EQ(Set("profile", profile), "success");
                // Two sides need both a feeder and a profile saved on it. With adf offered, the
                // profile adf gives twosided and the profile flatbed onesidedfront, and on the
                // flatbed both give onesidedfront.
                const std::string sides = source == "adf" && profile == "adf" ? " twosided " : " onesidedfront ";
                EXPECT_EQ(Current("papersource") + " " + Current("inputdocument") + " " + Current("imageoffsetx"),
                          source + sides + offset)
                    << profile;
                EXPECT_EQ(ProfileState(), "current");
            }
        };
    };
    const auto save = [] {
        for (const std::string source : {"adf", "flatbed"}) {
            EXPECT_EQ(Set("profile", "Default"), "success");
            EXPECT_EQ(Set("papersource", source), "success");
            EXPECT_EQ(Set("imagecroppingmode", "fixed"), "success");
            EXPECT_EQ(Set("imagepreset", "a5"), "success");
            EXPECT_EQ(Status("create", "<id>profile</id><text>" + source + "</text>"), "success");
        }
    };
    // The order matters: the first program saves the two profiles that the other three choose.
    const std::unique_ptr<OsTestProcess> programs[] = {
        program("", save),
        program(offering("adf"), chosen("adf", "3708")),
        program(offering("flatbed"), chosen("flatbed", "0")),
        program("", chosen("adf", "3708")),
    };
    for (const auto& one : programs) {
        // Only the last program meets a scanner without a flatbed. It offers everything, so it is
        // the scanner and not the application that turns the flatbed's profile over to the feeder.
        if (&one == std::end(programs) - 1)
            module.SetScript("inquiry feeder\n");  // the flatbed is an accessory
        one->Go();
        // Waits for each program before the next one starts, as they share the saved profiles and
        // the script.
        EXPECT_EQ(one->Wait(), 0);
    }
}

// Nothing that the scanner reports gets lost among them, and an application may begin each job alike.
TEST_F(Changes, StayTheSameWhenAnApplicationNamesAllItKnows)
{
    module.SetScript("inquiry everything\nsheets 1\n");
    ASSERT_EQ(Status("interfaceopen", "<callername>test</callername>"), "success");
    std::string all;
    std::istringstream guide(OsTestInstallation::Read(SUITE_SOURCE_DIR "/docs/settings.md"));
    for (std::string row; std::getline(guide, row);) {
        if (!row.starts_with("| `") || row.find("| choice |") == row.npos)
            continue;
        // Returns the next word between backticks and cuts the row behind it. When there is none
        // left, or its closing backtick is missing, it empties the row and returns an empty
        // string, which ends the loop over the values.
        const auto next = [&] {
            const size_t begin = row.find('`'), end = row.find('`', begin + 1);
            const std::string word = end == row.npos ? "" : row.substr(begin + 1, end - begin - 1);
            row.erase(0, end == row.npos ? end : end + 1);
            return word;
        };
        all += "<enum><id>" + next() + "</id>";
        // Drops the last column, as words in backticks there would otherwise be taken for values
        // of the setting.
        row.resize(row.rfind(" | "));
        for (std::string value; !(value = next()).empty();)
            all += "<value>" + value + "</value>";
        all += "<action>constrain</action></enum>";
    }
    // Naming everything twice shows that one session's offer doesn't narrow the next, and the
    // empty text that a session without an offer still works after them.
    for (const std::string& support : {all, all, std::string()}) {
        const std::string begin = support.empty() ? "" : "<setsupport>" + support + "</setsupport>";
        ASSERT_EQ(Status("sessionbegin", begin), "success");
        // Each session starts with en_usa again, although the one before it has set auto.
        EXPECT_EQ(Current("language"), "en_usa");
        EXPECT_EQ(Set("language", "auto"), "success");
        EXPECT_EQ(RunScan("sheets 1\n"), "front1 rear1 endofoutput");
        EXPECT_EQ(Status("sessionend"), "success");
    }
    // This offer has no action, so it is refused.
    EXPECT_EQ(Status("sessionbegin", "<setsupport><enum><id>printer</id><value>none</value></enum></setsupport>"), "fail");
}

}  // namespace
