// Several programs have the list of profiles open, and each sees what the others have saved.

#include <memory>
#include <vector>

#include "tests/profiles/profiles_fixture.h"
#include "tests/support/common/process.h"

namespace {

using Names = std::set<std::string>;

// Stands for one running program. It is created as an object, not run as a test, so that one can
// stay open in the test while others open and end in processes of their own.
class FollowProgram : public ProfilesTest {
public:
    using ProfilesTest::Database;
    using ProfilesTest::Get;
    using ProfilesTest::GetImage;
    using ProfilesTest::Restart;
    using ProfilesTest::Set;
    using ProfilesTest::SetImage;
    using ProfilesTest::Shown;

    void Save(const char* profile, int contrast)
    {
        // The profile has to be chosen before the contrast is set, because choosing loads the
        // saved settings and would overwrite it. The null name then saves to the chosen profile. A
        // failed assertion leaves only this function, not its caller.
        ASSERT_EQ(Database()->ProfileSetCurrent(profile), 0);
        SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, contrast);
        ASSERT_EQ(Database()->ProfileCreate(nullptr, nullptr), 0);
    }
    int Contrast() { return GetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT); }

private:
    void TestBody() override {}
};

// What a second program does, one step after the other, while the first one stays open.
TEST(ProfileFollow, EachProgramGetsWhatWasSavedLast)
{
    const OsTestInstallation between;
    std::filesystem::create_directories(between.Opt("/shared/profiles"));
    // Must precede the first program, here and in the processes, so that all of them use the one
    // folder.
    setenv("ZOR_PROFILESDIR", between.Opt("/shared/profiles").c_str(), 1);
    std::vector<std::unique_ptr<OsTestProcess>> steps;
    const auto add = [&](const std::function<void(FollowProgram&)>& step) {
        // Takes a copy of the step, since the reference ends with the call of add while the
        // process runs later. The program is opened inside the process and so sees the folder as
        // it is at that moment.
        steps.push_back(std::make_unique<OsTestProcess>([step] {
            FollowProgram program;
            step(program);
        }));
    };
    add([](FollowProgram& other) {
        other.Save("Letters", 7);
        other.Save("Color", 5);
        // Set after Letters was saved, yet the first program reads 30 once it has chosen Letters.
        // The value therefore doesn't come from that profile.
        other.Set(DB_ID_ENERGYSTAR, 30);
        ASSERT_EQ(other.Database()->ProfileCreate("Theirs", nullptr), 0);
    });
    add([](FollowProgram& other) {
        EXPECT_EQ(other.Get(DB_ID_ENERGYSTAR), 30) << "another program has saved something else";
        ASSERT_EQ(other.Database()->ProfileSetCurrent("Letters"), 0);
        ASSERT_EQ(other.Database()->ProfileRename("Briefe", nullptr), 0);
        ASSERT_EQ(other.Database()->ProfileSetCurrent("Theirs"), 0);
        // The name is the profile to go to, not the one to delete. The first call deletes Theirs
        // and goes to Color, the second deletes Color and goes to Default. That is why the first
        // program then misses Theirs and Color but still has Default.
        ASSERT_EQ(other.Database()->ProfileDelete("Color"), 0);
        ASSERT_EQ(other.Database()->ProfileDelete("Default"), 0);
    });
    add([](FollowProgram& other) {
        // Color is back because the first program restored the installed profiles. The star is at
        // Default, as this program has only just opened.
        EXPECT_EQ(other.Shown(), (Names{"Black and white", "Briefe", "Color", "Default*", "Grayscale", "Mine"}));
        ASSERT_EQ(other.Database()->ProfileSetCurrent("Briefe"), 0);
        EXPECT_EQ(other.Contrast(), 3);
    });
    add([](FollowProgram& other) {
        ASSERT_EQ(other.Database()->ProfileSetCurrent("Ours"), 0);
        // Deletes Ours, which the first program is using, and goes to Default. The Ours created
        // below is a different profile with the same name.
        ASSERT_EQ(other.Database()->ProfileDelete("Default"), 0);
        other.SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 4);
        ASSERT_EQ(other.Database()->ProfileCreate("Ours", nullptr), 0);
    });
    add([](FollowProgram& other) {
        // The new profile keeps the plain name and its contrast of 4. The first program's own,
        // saved again with 2, stays beside it under the numbered name.
        ASSERT_EQ(other.Database()->ProfileSetCurrent("Ours"), 0);
        EXPECT_EQ(other.Contrast(), 4);
        ASSERT_EQ(other.Database()->ProfileSetCurrent("Ours (2)"), 0);
        EXPECT_EQ(other.Contrast(), 2);
    });
    size_t next = 0;
    // Runs the next step to its end before it returns. The programs take turns and never save at
    // the same moment, so each expected value is certain.
    const auto other = [&] {
        steps[next]->Go();
        ASSERT_EQ(steps[next++]->Wait(), 0);
    };

    FollowProgram program;
    ASSERT_EQ(program.Database()->ProfileCreate("Letters", nullptr), 0);
    other();
    EXPECT_EQ(program.Contrast(), 0) << "the settings stay until a profile is chosen";
    EXPECT_TRUE(program.Shown().contains("Letters*"));
    // Creating a profile also makes it the current one. Choosing Letters afterwards is thus a real
    // change, and loads the 7 that the other program saved.
    EXPECT_EQ(program.Database()->ProfileCreate("Mine", nullptr), 0);
    EXPECT_EQ(program.Database()->ProfileSetCurrent("Letters"), 0);
    EXPECT_EQ(program.Contrast(), 7);
    EXPECT_EQ(program.Get(DB_ID_ENERGYSTAR), 30);
    // The name was taken by the other program, and this one must notice without a restart.
    EXPECT_EQ(program.Database()->ProfileCreate("Theirs", nullptr), 4);
    program.Save("Color", 6);
    // Letters has to be the current profile here, so that the next step renames one that is in
    // use.
    EXPECT_EQ(program.Database()->ProfileSetCurrent("Letters"), 0);

    other();
    EXPECT_EQ(program.Shown(), (Names{"Black and white", "Briefe*", "Default", "Grayscale", "Mine"}));
    program.SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 3);
    EXPECT_EQ(program.Database()->ProfileCreate(nullptr, nullptr), 0) << "under its new name";
    EXPECT_EQ(program.Database()->ProfileRestoreInstalledProfiles(/*force=*/false), 0);
    other();

    // Color becomes Ours with a contrast of 6, which is the value to recognise after the other
    // program has deleted it.
    program.Save("Color", 6);
    EXPECT_EQ(program.Database()->ProfileRename("Ours", nullptr), 0);
    other();
    EXPECT_TRUE(program.Shown().contains("Ours (2)*")) << "the deleted one is still in use";
    EXPECT_EQ(program.Database()->ProfileSetCurrent("Ours (2)"), 0);
    EXPECT_EQ(program.Contrast(), 6);
    // Saving writes the deleted profile to the folder again, where the last step finds it.
    program.SetImage(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, 2);
    EXPECT_EQ(program.Database()->ProfileCreate(nullptr, nullptr), 0);
    other();
}

}  // namespace
