/*
 * Collects the settings that the open session answers for, and makes reports and random values
 * from them. The constructor asks for the window list, walks the ids once for the machine and once
 * for each window, and keeps the lookup entries whose "get" succeeds. Report and DrawValue later
 * ask the driver anew, so they show the state at that moment. The random numbers come from one
 * generator, so the order of the draws decides the series.
 */
#include "tests/support/driver/settings.h"

#include <algorithm>
#include <cstdlib>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "db/core/settings/db_cdbdatum.h"
#include "tests/support/driver/frontend.h"

namespace {

std::string SettingsAsk(const std::string& request)
{
    const std::string reply = OsTestFrontEnd::Send("get", request);
    return reply.substr(reply.find("<reportstatus>"));  // each task has a number of its own
}

std::vector<std::string> SettingsElements(const std::string& text, const std::string& name)
{
    std::vector<std::string> found;
    // An element that doesn't close within 1024 characters comes back empty.
    for (size_t at = 0; (at = text.find("<" + name + ">", at)) != text.npos; ++at)
        found.push_back(OsTestFrontEnd::Element(text.substr(at, 1024), name));
    return found;
}

std::string SettingsTag(const std::string& tag)
{
    return tag.empty() ? "" : "<windowtag>" + tag + "</windowtag>";
}

}  // namespace

std::string OsTestSettings::Setting::Name() const
{
    return "<id>" + id + "</id>" + SettingsTag(tag);
}

OsTestSettings::OsTestSettings()
{
    if (const char* const seed = getenv("WALK_SEED"))
        m_random.seed(static_cast<unsigned>(atoi(seed)));
    constexpr size_t kImagesOfTwoWindows = 8;
    std::vector<std::string> tags = SettingsElements(SettingsAsk("<id>windowlist</id>"), "windowid");
    tags.resize(std::min(tags.size(), kImagesOfTwoWindows));
    // The empty tag stands for the machine and goes first, so there are at most nine rounds.
    // Settings of one tag end up side by side, which Report needs.
    tags.insert(tags.begin(), "");
    CDatabase* const database = CDbDatum::ms_pdatumcommon->database;
    for (const std::string& tag : tags) {
        for (int id = 1; id < kDbLastId; ++id) {
            const DbLookup2* const lookup = database->LookupEdbid(static_cast<EDBID>(id));
            const CDbDatum* const machine = CDbDatum::DbDatumFind(0, id, DB_BIN_MACHINE);
            // The scanner keeps what it took of its own; a language is the process's; previews and scans set the last two.
            if (!lookup || !lookup->driverlexicon[0] || (machine != nullptr) != tag.empty() ||
                (machine && machine->IsToldByScanner()) || id == DB_ID_LANGUAGE || id == DB_ID_PREVIEWIMAGEACQUIRE ||
                id == DB_ID_PREVIEWMODE)
                continue;
            const Setting setting = {lookup->driverlexicon, tag, lookup};
            // What the session refuses to report is left out.
            if (OsTestFrontEnd::Status("get", setting.Name()) == "success")
                m_settings.push_back(setting);
        }
    }
}

std::string OsTestSettings::Report() const
{
    std::string report = SettingsAsk("<id>profileitem</id>");
    std::string request;
    for (size_t i = 0; i < m_settings.size(); ++i) {
        // Ids gather until the tag changes, then go out as one request. With the tags "", "" and
        // "a" there are two: one with two ids and no window tag, one with a single id and the tag.
        request += "<id>" + m_settings[i].id + "</id>";
        if (i + 1 < m_settings.size() && m_settings[i + 1].tag == m_settings[i].tag)
            continue;
        report += SettingsAsk(request + SettingsTag(m_settings[i].tag));
        request.clear();
    }
    return report;
}

std::string OsTestSettings::Difference(const std::string& before, const std::string& after)
{
    if (before == after)
        return "";
    constexpr size_t kShown = 700;
    const size_t at = static_cast<size_t>(std::ranges::mismatch(before, after).in1 - before.begin());
    // Goes back to the start of the setting that differs, so that its name is shown; without an
    // "<id>" before it, the text starts at the difference itself.
    const size_t setting = std::min(before.rfind("<id>", at), at);
    return "--- before\n" + before.substr(setting, kShown) + "\n--- after\n" + after.substr(setting, kShown);
}

size_t OsTestSettings::Draw(size_t count)
{
    // The count must be at least 1, since 0 - 1 wraps to the greatest size_t.
    return std::uniform_int_distribution<size_t>(0, count - 1)(m_random);
}

std::string OsTestSettings::DrawValue(const Setting& setting)
{
    if (Draw(20) == 0)
        return "nonsense";
    const std::string report = SettingsAsk(setting.Name());
    if (setting.lookup->enumcount > 0) {
        const std::vector<std::string> offered = SettingsElements(report, "value");
        // Four times in five it is a value offered now; otherwise one of the whole table, which
        // may not be allowed at the moment.
        if (!offered.empty() && Draw(5) != 0)
            return offered[Draw(offered.size())];
        return setting.lookup->enums[Draw(static_cast<size_t>(setting.lookup->enumcount))].lexicon;
    }
    if (report.find("<reportrange>") == report.npos)
        return std::string(Draw(40), 'a');
    const auto number = [&](const char* name) { return atoi(OsTestFrontEnd::Element(report, name).c_str()); };
    const int min = number("rangemin"), max = number("rangemax"), step = std::max(number("rangestep"), 1);
    switch (Draw(8)) {
    case 0: return std::to_string(max + 1);
    case 1: return std::to_string(max);
    case 2: return std::to_string(min);
    // With 100 to 600 in steps of 200, 500 / 200 + 1 gives 3 choices: 100, 300 and 500. The step
    // was raised to at least 1, so nothing is divided by zero.
    default: return std::to_string(min + static_cast<int>(Draw(static_cast<size_t>((max - min) / step) + 1)) * step);
    }
}
