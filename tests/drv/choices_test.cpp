// Sides, kinds of image, sources and page sizes: what was chosen is what the pages are.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <numeric>
#include <regex>
#include <string>
#include <vector>

#include "tests/support/driver/frontend.h"

namespace {

// Applies lists of settings with Choose, scans with Pages, and compares a short description of the
// images with what the settings should give. The tests send the same choices in different orders,
// go to the flatbed and back, or save them in a profile or data file and load them again, as the
// outcome may not depend on the road taken. A second line of checks reads imageoffsetx, which
// shows whether a frame was placed by the user or laid out by the driver. The cases of a test
// share one session, so a case that needs a fresh start chooses the profile Default first.
class Choices : public testing::Test, protected OsTestFrontEnd {
protected:
    // "id=value" or "id@image=value", one after the other; "profile+name" saves them.
    static void Choose(const std::vector<std::string>& changes)
    {
        // Sends one request for each change, in the order given, since the order is what many
        // cases are about. Each has to succeed by itself.
        for (const std::string& change : changes) {
            if (change.starts_with("profile+")) {
                EXPECT_EQ(Status("create", "<id>profile</id><text>" + change.substr(8) + "</text>"), "success");
                continue;
            }
            // A missing @ gives npos, which is larger than the position of the equals sign, so the
            // id ends at the latter. "imageresolutionx@rearcolor=300_dpi" becomes the id
            // imageresolutionx, the tag rearcolor_00 and the value 300_dpi.
            const size_t equals = change.find('='), at = change.find('@');
            const std::string id = change.substr(0, std::min(equals, at));
            // An @ behind the equals sign is part of the value. Without a tag, the image is the
            // one that the setting windowtag names.
            const std::string tag =
                at < equals ? "<windowtag>" + change.substr(at + 1, equals - at - 1) + "_00</windowtag>" : "";
            EXPECT_EQ(Status("set", "<id>" + id + "</id>" + tag + "<value>" + change.substr(equals + 1) + "</value>"),
                      "success")
                << change;
        }
    }

    // Of each image what the elements say, and with pixels a number that stands for what can be seen.
    std::string Pages(const std::vector<std::string>& elements, bool pixels = false)
    {
        std::string pages;
        EXPECT_EQ(Status("scanbegin"), "success");
        // The pages are put together while the images come in, so their order is part of what is
        // compared.
        const std::string end = TakeAll([&](const std::string& image) {
            for (const std::string& element : elements)
                pages += Element(image, element) + " ";
            // The hash is compared with others of the same run alone, as std::hash promises no
            // equal numbers beyond that.
            if (pixels)
                pages +=
                    std::to_string(std::hash<std::string>()(OsTestInstallation::Read(Element(image, "imagefilename")))) +
                    " ";
        });
        EXPECT_TRUE(end.ends_with("endofoutput")) << end;
        EXPECT_EQ(Status("scanend"), "success");
        return pages;
    }
    std::string Pages() { return Pages({"cameratype", "imageformat", "imageresolutionx"}); }
};

// Sides that aren't different go together, the images of a side don't.
TEST_F(Choices, AreWhatIsScanned)
{
    Open("inquiry everything\nsheet\n");
    // Names the image first, so that windowenabled without a tag goes to it. The color image is
    // switched off last, which leaves one kind in use at any time.
    const std::vector<std::string> bitonal = {"windowtag=frontbitonal_00", "windowenabled=true",
                                              "windowenabled@frontcolor=false"};
    const std::vector<std::string> color = {"windowtag=frontcolor_00", "windowenabled=true",
                                            "windowenabled@frontbitonal=false"};
    Choose({"imageresolutionx=300_dpi", "imageformat=gray_8", "inputdocument=onesidedrear"});
    EXPECT_EQ(Pages(), "rear gray_8 300_dpi ");

    Choose({"profile=Default"});
    Choose(bitonal);
    Choose({"inputdocument=onesidedrear"});
    EXPECT_EQ(Pages(), "rear bw 200_dpi ");

    Choose({"profile=Default", "imageresolutionx=400_dpi"});
    Choose(bitonal);
    Choose({"invertcolor=true"});
    // Set for the front's bitonal image, the value has to be at the rear's as well, as the sides
    // aren't different here.
    EXPECT_EQ(Element(Send("get", "<id>invertcolor</id><windowtag>rearbitonal_00</windowtag>"), "valuecurrent"), "true");
    EXPECT_EQ(Pages(), "front bw 200_dpi rear bw 200_dpi ");
    // The 400_dpi was chosen before the bitonal images were, which therefore stayed at 200_dpi.
    // Back in color it has to be there again.
    Choose(color);
    EXPECT_EQ(Pages(), "front rgb_24 400_dpi rear rgb_24 400_dpi ");

    // All images first, that they differ last.
    for (const std::vector<std::string>& order : {std::vector<std::string>{"front", "rear"}, {"rear", "front"}}) {
        Choose({"profile=Default"});
        for (const std::string& side : order)
            Choose({"imageresolutionx@" + side + "color=" + (side == "front" ? "300_dpi" : "200_dpi")});
        // The rear's 200_dpi must come through also in the second order, where the front's 300_dpi
        // was sent after it.
        Choose({"sidesdifferent=true"});
        EXPECT_EQ(Pages(), "front rgb_24 300_dpi rear rgb_24 200_dpi ");

        Choose({"profile=Default"});
        for (const std::string& side : order)
            Choose({"windowtag=" + side + "color_00",
                    side == "front" ? "imageresolutionx=300_dpi" : "imageresolutionx=200_dpi"});
        Choose({"sidesdifferent=true"});
        EXPECT_EQ(Pages(), "front rgb_24 300_dpi rear rgb_24 200_dpi ") << "named by the setting";
    }
    // The reply tells what the sides have in common again.
    const std::string reply = Send("set", "<id>sidesdifferent</id><value>false</value>");
    // The rear gives up its own resolution for the front's, so the reply to the set has to report
    // it to the application.
    EXPECT_NE(reply.find("<id>imageresolutionx</id>\n\t\t<windowtag>rearcolor_00</windowtag>"), reply.npos);
    EXPECT_EQ(Pages(), "front rgb_24 300_dpi rear rgb_24 300_dpi ");

    // After a reset no image has a value of its own.
    Choose({"imageresolutionx@rearcolor=100_dpi"});
    EXPECT_EQ(Status("reset", "<id>profile</id>"), "success");
    // Had the reset left the rear its 100_dpi, this choice for the front wouldn't reach both
    // sides.
    Choose({"imageresolutionx@frontcolor=400_dpi"});
    EXPECT_EQ(Pages(), "front rgb_24 400_dpi rear rgb_24 400_dpi ");
}

TEST_F(Choices, InAnyOrderGiveTheSamePages)
{
    Open("inquiry everything\nsheet\n");
    // Stays together as one group, because the page is chosen for a frame that is fixed already.
    // Only the groups change places, not what is within them.
    const std::vector<std::string> fixed = {"imagecroppingmode=fixed", "imagepreset=a5"};
    const std::vector<std::vector<std::string>> cases[] = {
        {{"inputdocument=onesidedrear"}, {"imageformat=gray_8"}, fixed, {"imageresolutionx@frontcolor=300_dpi"}},
        {{"inputdocument=onesidedfront"},
         {"imageformat=gray_8"},
         {"papersource=flatbed"},
         fixed,
         {"imageresolutionx@frontcolor=100_dpi"}},
        {{"windowtag=frontbitonal_00", "windowenabled=true", "windowenabled@frontcolor=false"},
         {"inputdocument=onesidedfront"},
         {"papersource=flatbed", "papersource=adf"},
         {"imageresolutionx@frontbitonal=100_dpi"}},
    };
    for (const auto& groups : cases) {
        std::vector<size_t> order(groups.size());
        // Starts with the sorted order, from which next_permutation goes through all the others.
        // Four, five and four groups make 24, 120 and 24 orders, with a scan for each.
        std::iota(order.begin(), order.end(), 0);
        std::string first;
        do {
            Choose({"profile=Default"});
            std::string road;
            for (const size_t group : order) {
                Choose(groups[group]);
                road += groups[group].front() + " ";
            }
            const std::string pages =
                Pages({"cameratype", "imageformat", "imageresolutionx", "imagewidth", "imageheight"}, true);
            // The first order sets the measure for the rest. The pixels are included, so a page
            // that has the right size but lies elsewhere is noticed.
            first = first.empty() ? pages : first;
            EXPECT_EQ(pages, first) << road;
        } while (std::next_permutation(order.begin(), order.end()));
    }
}

// What was chosen for one side, or on the way, is there when it is scanned.
TEST_F(Choices, OfOneSideReachTheOther)
{
    Open("inquiry everything\nsheet\n");
    constexpr char kGray[] = "front gray_8 300_dpi rear gray_8 300_dpi ";
    // In the third case the rear gets 150_dpi while the sides differ. Then sidesdifferent is taken
    // back and the front gets gray_8 and 300_dpi, which now go to both, so the 150_dpi doesn't
    // return.
    const struct {
        std::vector<std::string> choices;
        const char* pages;
    } cases[] = {
        {{"windowenabled@frontbitonal=true", "inputdocument=onesidedfront", "inputdocument=onesidedrear"},
         "rear bw 200_dpi rear rgb_24 200_dpi "},
        {{"inputdocument=onesidedrear", "imageformat@rearcolor=gray_8", "imageresolutionx@rearcolor=300_dpi",
          "inputdocument=twosided"},
         kGray},
        {{"sidesdifferent=true", "imageresolutionx@rearcolor=150_dpi", "inputdocument=onesidedrear", "sidesdifferent=false",
          "inputdocument=twosided", "imageformat@frontcolor=gray_8", "imageresolutionx@frontcolor=300_dpi"},
         kGray},
        // An application that sets up all images by name begins with either side, also where only one is scanned yet.
        {{"inputdocument=onesidedrear", "imageresolutionx@rearcolor=300_dpi", "imageresolutionx@frontcolor=150_dpi",
          "inputdocument=twosided", "imageformat@frontcolor=gray_8", "sidesdifferent=true"},
         "front gray_8 150_dpi rear gray_8 300_dpi "},
        {{"inputdocument=onesidedrear", "imageresolutionx@frontcolor=150_dpi", "imageresolutionx@rearcolor=300_dpi",
          "inputdocument=twosided", "sidesdifferent=true"},
         "front rgb_24 150_dpi rear rgb_24 300_dpi "},
        {{"inputdocument=onesidedrear", "sidesdifferent=true", "papersource=flatbed", "imageformat=gray_8",
          "imageresolutionx=300_dpi"},
         "flatbed gray_8 300_dpi "},
        // What the front gets later is for both again.
        {{"inputdocument=onesidedrear", "imageresolutionx@rearcolor=300_dpi", "inputdocument=twosided",
          "imageresolutionx@frontcolor=100_dpi"},
         "front rgb_24 100_dpi rear rgb_24 100_dpi "},
        {{"papersource=flatbed", "inputdocument=onesidedfront", "papersource=adf"}, "front rgb_24 200_dpi "},
        {{"sidesdifferent=true", "windowenabled@frontbitonal=true", "windowenabled@frontcolor=false", "papersource=flatbed",
          "sidesdifferent=false", "papersource=adf"},
         "front bw 200_dpi rear bw 200_dpi "},
    };
    for (const auto& one : cases) {
        Choose({"profile=Default"});
        Choose(one.choices);
        EXPECT_EQ(Pages(), one.pages) << one.choices.front() << " ... " << one.choices.back();
    }

    Choose({"profile=Black and white"});
    // Leads back to the color images of the default and not to the profile's own choice.
    EXPECT_EQ(Status("reset", "<id>windowenabled</id>"), "success");
    EXPECT_EQ(Pages(), "front rgb_24 200_dpi rear rgb_24 200_dpi ");

    Choose({"profile=Default"});
    EXPECT_EQ(Status("reset", "<id>imagecroppingmode</id>"), "success");
    const auto straightened = [](const std::string& image) {
        return Element(Send("get", "<id>imagedeskew</id><windowtag>" + image + "_00</windowtag>"), "valuecurrent");
    };
    // A reset of the way of cropping also touches settings that hang on it, and it has to do so
    // for both sides alike.
    EXPECT_EQ(straightened("rearcolor"), straightened("frontcolor"));

    // Saved with the settings, too; and a flatbed's profile leaves the feeder its sides.
    Choose({"profile=Default", "imageresolutionx@rearcolor=300_dpi"});
    // Five profiles are saved before the first is chosen again, so each must hold its sides by
    // itself and not borrow them from the settings in use.
    EXPECT_EQ(Status("create", "<id>profile</id><text>Rears</text>"), "success");
    Choose({"profile=Default", "sleevedocument=folded", "imageresolutionx@rearcolor=300_dpi"});
    EXPECT_EQ(Status("create", "<id>profile</id><text>Folded</text>"), "success");
    Choose({"profile=Default", "windowenabled@rearcolor=true", "inputdocument=onesidedfront"});
    EXPECT_EQ(Status("create", "<id>profile</id><text>Fronts</text>"), "success");
    Choose({"profile=Default", "inputdocument=onesidedrear", "windowenabled@frontbitonal=true"});
    EXPECT_EQ(Status("create", "<id>profile</id><text>Kinds</text>"), "success");
    // Saved on the flatbed without a choice of sides. When the feeder is chosen later on, it scans
    // both sides, as Default does.
    Choose({"profile=Default", "papersource=flatbed"});
    EXPECT_EQ(Status("create", "<id>profile</id><text>Flatbed</text>"), "success");
    Choose({"profile=Rears"});
    EXPECT_EQ(Pages(), "front rgb_24 200_dpi rear rgb_24 300_dpi ");
    Choose({"profile=Folded"});
    EXPECT_EQ(Current("sleevedocument"), "folded") << "one image of both halves";
    Choose({"profile=Fronts", "inputdocument=twosided", "imageresolutionx=300_dpi"});
    // The profile scanned the front alone. With both sides chosen, the new resolution has to reach
    // the rear too.
    EXPECT_EQ(Pages(), "front rgb_24 300_dpi rear rgb_24 300_dpi ");
    Choose({"profile=Kinds"});
    // Chosen with the rear as the only side, the front's bitonal image brings the front back in,
    // and the rear stays in color.
    EXPECT_EQ(Pages(), "front bw 200_dpi rear rgb_24 200_dpi ");
    Choose({"profile=Flatbed", "papersource=adf"});
    EXPECT_EQ(Pages(), "front rgb_24 200_dpi rear rgb_24 200_dpi ");

    Choose({"profile=Default", "papersource=adfflatbed", "inputdocument=onesidedrear"});
    EXPECT_EQ(Status("create", "<id>profile</id><text>Either source</text>"), "success");
    Choose({"profile=Default", "profile=Either source"});
    EXPECT_EQ(Current("papersource"), "adfflatbed") << "it waits for the fronts";
}

// And back: what only the flatbed asked for doesn't stay.
TEST_F(Choices, OfTheFeederComeBackFromTheFlatbed)
{
    Open("inquiry everything\nsheet\n");
    const std::vector<std::string> whole = {"cameratype", "imageformat", "imagewidth"};
    Choose({"imagecroppingmode=fixed", "imagepreset=a5"});
    // The full description with pixels, taken in the feeder before the flatbed is chosen for the
    // first time.
    const std::string before = Pages(whole, true);
    EXPECT_EQ(before.substr(0, 6), "front ");
    // There are two ways off the flatbed: choosing the feeder, or choosing a setting that needs
    // both sides. The pages are compared after the first alone, as the second leaves
    // patchtogglemode on.
    for (const std::string leave : {"papersource=adf", "patchtogglemode=bothsides"}) {
        Choose({"papersource=flatbed"});
        // The page was laid out for the feeder, and on the flatbed it moves into the corner.
        EXPECT_EQ(Current("imageoffsetx"), "0");
        Choose({leave});
        EXPECT_EQ(Current("inputdocument"), "twosided") << leave;
        if (leave == "papersource=adf") {
            EXPECT_EQ(Pages(whole, true), before);
        }
    }
    Choose({"patchtogglemode=none", "papersource=flatbed", "inputdocument=onesidedfront", "papersource=adf"});
    EXPECT_EQ(Current("inputdocument"), "onesidedfront") << "the user's own choice";
    Choose({"inputdocument=onesidedrear", "papersource=flatbed", "windowenabled@rearcolor=false", "papersource=adf"});
    // The rear's color image was switched off while the flatbed was in use. The feeder still has
    // to have an image to scan, so this one is on again.
    EXPECT_EQ(Pages(), "rear rgb_24 200_dpi ") << "one image is left";
    Choose({"papersource=flatbed", "windowenabled@frontbitonal=true", "windowenabled@frontcolor=false", "papersource=adf"});
    EXPECT_EQ(Pages(), "rear bw 200_dpi ") << "the flatbed's kind of image";

    Choose({"profile=Default", "imagecroppingmode=longpaper", "papersource=flatbed"});
    // The second value is bad, so the whole request is refused. The change of source in it may not
    // have used up what the feeder gets back: the next choice of adf still finds longpaper and
    // both sides.
    EXPECT_EQ(Status("setmany", "<id>papersource</id><value>adf</value><id>imageformat</id><value>none</value>"),
              "badvalue");
    Choose({"papersource=adf"});
    EXPECT_EQ(Current("imagecroppingmode") + " " + Current("inputdocument"), "longpaper twosided");

    Choose({"profile=Default", "windowtag=rearcolor_00", "papersource=flatbed", "papersource=adf"});
    // Going to the flatbed and back is no change of the profile, also when the image named by
    // windowtag is a rear, which the flatbed doesn't have.
    EXPECT_EQ(Element(Send("get", "<id>profileitem</id>"), "profilestate"), "current");

    Choose({"profile=Default", "imagecroppingmode=fixed", "imagepreset=a5", "windowenabled@rearbitonal=true",
            "papersource=flatbed", "papersource=adf"});
    EXPECT_EQ(Pages({"cameratype", "imageformat"}), "front rgb_24 rear bw rear rgb_24 ") << "one image more of the rear";

    // Unlike the offset that the driver works out for a page, one set by the user isn't moved to
    // the corner.
    Choose({"imageoffsetx=1200", "papersource=flatbed"});
    EXPECT_EQ(Current("imageoffsetx"), "1200") << "the user has placed it";
    // Zero is a value like any other when the user sets it. It must not be mistaken for an offset
    // that nobody has chosen.
    Choose({"profile=Default", "imageoffsetx=0", "imageheight=5004", "imagecroppingmode=fixed"});
    EXPECT_EQ(Current("imageoffsetx"), "0") << "also at the paper path's edge, and before the way of cropping";
    EXPECT_EQ(Status("create", "<id>profile</id><text>Edge</text>"), "success");
    Choose({"profile=Default", "profile=Edge", "imagecroppingmode=automatic", "imagecroppingmode=fixed"});
    EXPECT_EQ(Current("imageoffsetx"), "0") << "or in a profile";
    Choose({"profile=Default", "imagewidth=5004", "imagecroppingmode=fixed", "imagewidth=10200"});
    EXPECT_EQ(Current("imageoffsetx"), "0") << "not in the middle of a former width";

    // Until a page takes that place, or the profile is chosen again. A profile keeps whose a frame is.
    const struct {
        std::vector<std::string> choices;
        const char* offset;
    } later[] = {
        {{"imageoffsetx=0", "imagewidth=6984", "imagepreset=a5", "imageheight=5004", "imagecroppingmode=fixed"}, "3708"},
        {{"imageoffsetx=0", "imagecroppingmode=fixed", "imageheight=5004", "imagecroppingmode=relative",
          "imagecroppingmode=fixed"},
         "2100"},
        {{"imageoffsetx=0", "profile=Default", "imageheight=5004", "imagecroppingmode=fixed"}, "2100"},
        {{"imagecroppingmode=fixed", "imagewidth=4800", "imageoffsetx=4800", "imageheight=5004", "profile+Middle",
          "profile=Default", "profile=Middle", "imagecroppingmode=relative"},
         "4800"},
        {{"imagewidth=5004", "profile+Narrow", "profile=Default", "profile=Narrow", "imagecroppingmode=fixed"}, "0"},
        {{"imageoffsetx=0", "imagewidth=4800", "profile+Card", "profile=Default", "profile=Card", "imagecroppingmode=fixed"},
         "0"},
        {{"imagecroppingmode=fixed", "imagepreset=a5", "imageheight=5004", "profile+Half", "profile=Default", "profile=Half",
          "imagecroppingmode=relative"},
         "0"},
        {{"imageoffsetx=0", "imageheight=5004", "profile+Strip", "profile=Strip", "imagecroppingmode=fixed"}, "0"},
        {{"imagepreset=a5", "imageheight=5004", "profile+Cut", "profile=Default", "profile=Cut", "imagecroppingmode=fixed"},
         "3708"},
        {{"imagecroppingmode=relative", "imagepreset=a5", "profile+A5", "profile=Default", "profile=A5", "imageheight=5004",
          "imagecroppingmode=fixed"},
         "3708"},
        {{"papersource=flatbed", "imagewidth=10200", "imageheight=5004", "papersource=adf", "imagecroppingmode=fixed"}, "0"},
        {{"imagewidth=5004", "papersource=flatbed", "imagecroppingmode=fixed", "imagewidth=7404", "papersource=adf"}, "0"},
        {{"imagecroppingmode=fixed", "imagecroppingmode=automatic", "papersource=flatbed", "imageheight=5004",
          "imagecroppingmode=fixed"},
         "0"},
        {{"papersource=flatbed", "imagecroppingmode=relative", "imageheight=5004", "profile+Flat", "profile=Default",
          "profile=Flat", "papersource=adf"},
         "0"},
        {{"papersource=flatbed", "imagecroppingmode=fixed", "imageheight=5004", "profile+Flat fixed", "profile=Default",
          "profile=Flat fixed", "papersource=adf", "imagecroppingmode=relative", "imagecroppingmode=fixed"},
         "2100"},
    };
    for (const auto& [choices, offset] : later) {
        Choose({"profile=Default"});
        Choose(choices);
        EXPECT_EQ(Current("imageoffsetx"), offset) << choices[0] << " " << choices[1];
    }

    // Of two settings that rule out each other, the same one is in use.
    Choose({"profile=Default", "imagemerge=frontonright", "splitdocumentcount=intothreeimages", "papersource=flatbed",
            "papersource=adf"});
    // After the way to the flatbed and back, imagemerge can still be set, so it is still the one
    // of the two in use. Choosing the other on the flatbed turns this round.
    EXPECT_EQ(Element(Send("get", "<id>imagemerge</id>"), "access"), "readwrite");
    Choose({"papersource=flatbed", "splitdocumentcount=intotwoimages", "papersource=adf"});
    EXPECT_NE(Element(Send("get", "<id>imagemerge</id>"), "access"), "readwrite") << "the other one was chosen last";

    Choose({"profile=Default", "imageoffsetx=0", "imagecroppingmode=fixed", "imagewidth=7200", "papersource=flatbed"});
    EXPECT_EQ(Current("imageoffsetx"), "0") << "only left over from a page in the feeder";
    Choose({"papersource=adf"});
    // The same frame has two offsets, one for each source. The 0 on the flatbed isn't taken along
    // to the feeder.
    EXPECT_EQ(Current("imageoffsetx"), "2100");
    Choose({"profile=Default", "imagecroppingmode=fixed", "papersource=flatbed", "imagepreset=none", "papersource=adf"});
    EXPECT_EQ(Current("imageoffsetx"), "0") << "the whole sheet";
    Choose({"profile=Default", "imagecroppingmode=fixed", "papersource=flatbed", "imagepreset=none", "imagewidth=4800",
            "papersource=adf"});
    // With the width cut to 4800 after the whole sheet was chosen, the frame lies where the page
    // does, unlike in the case above.
    EXPECT_EQ(Current("imageoffsetx"), "2100") << "a part of the page";

    // The frame is the one that the same choices give in the feeder.
    const std::vector<std::string> frames[] = {
        {"imagecroppingmode=fixed", "imagewidth=4800", "imagepreset=usletter"},
        {"imagecroppingmode=fixed", "imageheight=6000", "imagepreset=none"},
        {"imagecroppingmode=fixed", "imageheight=6000", "imagecroppingmode=fixed"},
        {"imagecroppingmode=fixed", "imagecroppingmode=relative", "imagewidth=4800"},
    };
    const auto frame = [] { return Current("imageoffsetx") + " " + Current("imagewidth") + " " + Current("imageheight"); };
    // Makes the same choices twice, first in the feeder and then on the flatbed with a change to
    // the feeder at the end. Offset, width and height have to agree.
    for (const std::vector<std::string>& choices : frames) {
        Choose({"profile=Default"});
        Choose(choices);
        const std::string infeeder = frame();
        Choose({"profile=Default", "papersource=flatbed"});
        Choose(choices);
        Choose({"papersource=adf"});
        EXPECT_EQ(frame(), infeeder) << choices[1] << " " << choices[2];
    }

    // A profile tells whose the offset is.
    const struct {
        std::vector<std::string> choices;
        std::string offset;
    } cases[] = {{{"imagewidth=4800", "imageoffsetx=2400"}, "2400"}, {{"imagepreset=a5", "imagewidth=4800"}, "0"}};
    // Each profile is named after the offset expected from it. The first has one set by the user,
    // which stays 2400 on the flatbed. In the second the offset came with the page a5, so it
    // becomes 0 there.
    for (const auto& [choices, offset] : cases) {
        Choose({"profile=Default", "imagecroppingmode=fixed"});
        Choose(choices);
        EXPECT_EQ(Status("create", "<id>profile</id><text>" + offset + "</text>"), "success");
        Choose({"profile=Default", "profile=" + offset, "papersource=flatbed"});
        EXPECT_EQ(Current("imageoffsetx"), offset);
    }

    // So does a file in which an application keeps its settings. In one of a former version, a page's width is the page's.
    const struct {
        std::vector<std::string> choices;
        std::string change, offset;
    } files[] = {
        {{"imagecroppingmode=fixed", "imagewidth=3600", "imageoffsetx=1200"}, "papersource=flatbed", "1200"},
        {{"imagecroppingmode=fixed", "imagepreset=a5", "imageheight=5004"}, "imagecroppingmode=relative", "0"},
        {{"imagewidth=5004"}, "imagecroppingmode=fixed", "0"},
    };
    for (const auto& [choices, change, offset] : files)
        for (const bool isformer : {false, true}) {
            Choose({"profile=Default"});
            Choose(choices);
            const std::string file = Element(Send("get", "<id>datafile</id><value>profileall</value>"), "filename");
            std::string text = OsTestInstallation::Read(file);
            // Takes the marks out that tell who has set a value. Without them the driver has to
            // come to the same offset from the numbers alone.
            if (isformer)
                text = std::regex_replace(text, std::regex(" by='[a-z]+'"), "");
            OsTestInstallation::Write(file, text);
            // Puts other settings in place, so that what is checked afterwards can only come from
            // the file.
            Choose({"profile=Default"});
            // The size is that of the rewritten text, which is shorter than the reported one when
            // the marks are gone.
            EXPECT_EQ(Status("set", "<id>datafile</id><value>profileall</value><filename>" + file + "</filename><datasize>" +
                                        std::to_string(text.size()) + "</datasize>"),
                      "success");
            Choose({change});
            EXPECT_EQ(Current("imageoffsetx"), offset) << choices.back() << (isformer ? " of a former version" : "");
        }

    // It stays so when another program deletes the current profile, which is chosen again before each job.
    Choose({"profile=Default", "imagewidth=5004", "profile+Gone"});
    for (const auto& file : std::filesystem::recursive_directory_iterator(installation.Var("")))
        if (file.path().extension() == ".profile")
            std::filesystem::remove(file.path());
    // Choosing the profile must succeed although its file is gone, and the width of 5004 must
    // still count as the user's, which gives 0.
    Choose({"profile=Gone", "imagecroppingmode=fixed"});
    EXPECT_EQ(Current("imageoffsetx"), "0");
}

// The feeder takes the place of a flatbed that isn't there, and lays out the page anew.
TEST_F(Choices, OfAProfileAreTheSameWhenItIsChosenAgain)
{
    // Written before the interface is opened. Both sides carry a width marked as the user's, and
    // the source is a flatbed that this scanner doesn't report.
    OsTestInstallation::Write(installation.Var("/zor_pilvo/profiles/book.profile"),
                              "<profile><header><id>Book</id></header><database><d i='papersource'><m>flatbed</m></d>"
                              "<d i='imagewidth'><fc00 by='user'>6996</fc00><rc00 by='user'>6996</rc00></d>"
                              "</database></profile>");
    Open("inquiry feeder\n");
    // Choosing the profile a second time finds it in use already, with the feeder in the flatbed's
    // place. It must not take the offset worked out for the feeder as the profile's own.
    for (const std::vector<std::string>& chosen :
         {std::vector<std::string>{"profile=Book"}, {"profile=Book", "profile=Book"}}) {
        Choose({"profile=Default"});
        Choose(chosen);
        EXPECT_EQ(Current("imageoffsetx"), "3696");
        Choose({"imagecroppingmode=relative"});
        // The 3696 came from the layout in the feeder and not from the profile, so another way of
        // cropping gives it up.
        EXPECT_EQ(Current("imageoffsetx"), "0") << chosen.size();
    }
}

// An application puts in a part of its settings while the user is on the flatbed, which has no rears to merge.
TEST_F(Choices, OfAPartBelongToItsPaperSource)
{
    Open("inquiry everything\n");
    const auto keep = [] { return Element(Send("get", "<id>datafile</id><value>profilenoiaprinter</value>"), "filename"); };
    // Sends no size with the path, so the text of the file may change its length, as it does at
    // the end of this test.
    const auto putin = [](const std::string& part) {
        EXPECT_EQ(Status("set", "<id>datafile</id><value>profilenoiaprinter</value><filename>" + part + "</filename>"),
                  "success");
    };
    Choose({"imagemerge=frontonright"});
    const std::string merged = keep();
    Choose({"profile=Default", "patchtogglemode=bothsides", "papersource=flatbed"});
    putin(merged);
    // The merge needs two sides, which the flatbed can't give. So the part brings its own source
    // along, and the feeder's sides with it.
    EXPECT_EQ(Current("papersource") + " " + Current("inputdocument"), "adf twosided");
    EXPECT_EQ(Current("patchtogglemode"), "bothsides") << "which isn't in that part";

    // One of the flatbed leaves the feeder as its user had it.
    Choose({"profile=Default", "inputdocument=onesidedfront", "papersource=flatbed"});
    // Saves what is in use on the flatbed and puts it straight back. This may not overwrite the
    // single side that was chosen for the feeder before.
    putin(keep());
    EXPECT_EQ(Current("papersource"), "flatbed");
    Choose({"papersource=adf"});
    EXPECT_EQ(Current("inputdocument"), "onesidedfront");

    // One that says nothing of the source leaves it.
    std::string text = OsTestInstallation::Read(merged);
    // The name with its quotes has 13 characters. Under another name the entry no longer says
    // anything about the source, while the merge stays in the file.
    text.replace(text.find("'papersource'"), 13, "'unknown'");
    OsTestInstallation::Write(merged, text);
    Choose({"profile=Default", "papersource=flatbed"});
    putin(merged);
    EXPECT_EQ(Current("papersource"), "flatbed");
}

// With either source one frame serves both. The flatbed is the scanner's own, or an accessory.
class ChoicesOfEitherSource : public Choices, public testing::WithParamInterface<const char*> {};

TEST_P(ChoicesOfEitherSource, LayThePageInTheFlatbedsCornerWhenTheFeederIsEmpty)
{
    // The flatbed has to be there before the interface is opened. The parameter then decides
    // whether the scanner reports it as its own or as an accessory.
    module.AddFlatbed("zor_platen");
    Open(std::string(GetParam()) + "\nsheets 0\n");
    Choose({"imagecroppingmode=fixed", "imagepreset=a5", "papersource=flatbed"});
    // The page as the flatbed alone delivers it, with its pixels, is the measure for the choice of
    // either source.
    const std::string page = Pages({"cameratype", "imagewidth"}, true);
    Choose({"papersource=adfflatbed"});
    EXPECT_NE(Current("imageoffsetx"), "0") << "the feeder's";
    // The frame in use has the feeder's offset, but with no sheet in the feeder the page comes
    // from the flatbed. It has to be cut at the corner nevertheless, which the pixels show.
    EXPECT_EQ(Pages({"cameratype", "imagewidth"}, true), page);
    Choose({"inputdocument=onesidedrear"});
    // No image is delivered, yet Pages still demands that the scan ends with endofoutput and not
    // with an error.
    EXPECT_EQ(Pages(), "") << "a flatbed has no rears";
}

INSTANTIATE_TEST_SUITE_P(, ChoicesOfEitherSource, testing::Values("inquiry everything", "accessory zor_platen"));

}  // namespace
