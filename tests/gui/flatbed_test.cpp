// What is chosen on the flatbed counts in the feeder as though it had been chosen there: by the application, or in the
// settings window.

#include <cstdlib>
#include <optional>
#include <utility>

#include "tests/gui/channel.h"
#include "tests/support/driver/settings.h"

namespace {

struct FlatbedChoice {
    bool inwindow;
    std::string id, value;
};

class Flatbed : public Channel {
protected:
    std::vector<FlatbedChoice> Draw()
    {
        const std::pair<const char*, std::vector<const char*>> offered[] = {
            {"imagecroppingmode", {"fixed", "relative"}},
            {"imageformat", {"gray_8", "rgb_24"}},
            {"imageheight", {"6000", "9000"}},
            {"imagepreset", {"a5", "usstatement"}},
            {"imageresolutionx", {"100_dpi", "300_dpi"}},
            {"sheetheight", {"12000"}},
        };
        // One to five choices; the same setting may be drawn more than once.
        std::vector<FlatbedChoice> choices(settings->Draw(5) + 1);
        for (FlatbedChoice& choice : choices) {
            const auto& [id, values] = offered[settings->Draw(std::size(offered))];
            choice = {settings->Draw(2) == 0, id, values[settings->Draw(values.size())]};
        }
        return choices;
    }

    std::string After(const std::vector<FlatbedChoice>& choices, const char* source)
    {
        // Each run starts from the same profile, so that two runs differ only in the source.
        std::string answers = Set("profile", "Default");
        answers += Set("papersource", source);
        for (const auto& [inwindow, id, value] : choices)
            answers += " " + (inwindow ? Change(id, value) : Set(id, value));
        answers += Set("papersource", "adf");
        // The answers are part of the result: a value accepted on one source and refused on the
        // other counts as a difference, even if the final settings agree.
        return answers + settings->Report();
    }
    // Empty if the choices have the same effect made in the feeder and on the flatbed.
    std::string Difference(const std::vector<FlatbedChoice>& choices)
    {
        const std::string infeeder = After(choices, "adf");
        return OsTestSettings::Difference(infeeder, After(choices, "flatbed"));
    }

    std::optional<OsTestSettings> settings;
};

// WALK_STEPS makes a longer walk, WALK_SEED another one.
TEST_F(Flatbed, LeavesTheFeederWhatWasChosen)
{
    Show("inquiry everything\nsheet\n");
    // Created only now, once Show has opened the driver.
    settings.emplace();
    const char* const wanted = getenv("WALK_STEPS");
    for (int steps = wanted ? atoi(wanted) : 100; steps > 0 && !HasFailure(); --steps) {
        std::vector<FlatbedChoice> choices = Draw();
        if (Difference(choices).empty())
            continue;
        // Shortens a failing walk by leaving out one choice at a time, from the last to the first,
        // and keeps each shorter walk that still fails.
        for (size_t i = choices.size(); i-- > 0;) {
            std::vector<FlatbedChoice> fewer = choices;
            fewer.erase(fewer.begin() + static_cast<ptrdiff_t>(i));
            if (Difference(fewer).empty())
                continue;
            choices = fewer;
            // Starts over at the end. If the last of three choices was needless, i becomes 2 and
            // the loop next tries index 1 of the two that remain.
            i = choices.size();  // what was needed before may not be now
        }
        std::string road;
        for (const auto& [inwindow, id, value] : choices)
            road += (inwindow ? " in the window " : " ") + id + "=" + value;
        ADD_FAILURE() << "in the feeder, and on the flatbed:" << road << "\n" << Difference(choices);
    }
}

}  // namespace
