/*
 * Builds the text of sorting requests by nesting elements, from the innermost rule outwards.
 * OsTestTag makes each element, and the other functions put its results into one another. Some
 * name a single group or patch rule by its id, others write a whole configuration that is switched
 * on. They keep no state and return plain text for a command's arguments.
 */
#pragma once
// Sorting rules for the simulated scanner "everything", as an application would write them.

#include <string>

// The content goes in as it is, without escaping, which is what lets one element hold others.
inline std::string OsTestTag(const std::string& name, const std::string& content)
{
    return "<" + name + ">" + content + "</" + name + ">";
}

// A rule or a group as a request names it; without an id when that is empty.
inline std::string OsTestSortItem(const char* element, const std::string& id, const std::string& content = "")
{
    return OsTestTag(element, (id.empty() ? "" : OsTestTag("sortmgrid", id)) + content);
}

// The group stands in its configuration element without an enabling one, so a request can name a
// group and leave the switch out.
inline std::string OsTestSortGroup(const std::string& id, const std::string& content = "")
{
    return OsTestTag("sortbarcodeconfig", OsTestSortItem("sortbarcoderulegroup", id, content));
}

inline std::string OsTestSortPatch(const std::string& id, const std::string& content = "")
{
    return OsTestTag("sortpatchconfig", OsTestSortItem("sortpatchrule", id, content));
}

// A group is known by its rules' compare strings: "g0r0" and so on.
inline std::string OsTestBarcodeRules(int groups, int rules)
{
    std::string text = OsTestTag("sortbarcodeenable", "true");
    // With 2 groups of 2 rules the strings are g0r0, g0r1, g1r0 and g1r1. With no groups just the
    // enabling element is left.
    for (int group = 0; group < groups; ++group) {
        std::string list = OsTestTag("sortbarcodepaperdestination", "uppertray");
        for (int rule = 0; rule < rules; ++rule)
            list += OsTestTag("sortbarcoderule", OsTestTag("sortbarcodecomparemode", "string") +
                                                     OsTestTag("sortbarcodecomparestring",
                                                               "g" + std::to_string(group) + "r" + std::to_string(rule)));
        text += OsTestTag("sortbarcoderulegroup", list);
    }
    return OsTestTag("sortbarcodeconfig", text);
}

// At most 13 rules, one for each entry of the table; a greater number would read past its end. Two
// rules get "patchtransfer" and "patchtype1".
inline std::string OsTestPatchRules(int rules)
{
    constexpr const char* kTypes[] = {"patchtransfer", "patchtype1",  "patchtype2",  "patchtype3",  "patchtype4",
                                      "patchtype6",    "patchtype10", "patchtype11", "patchtype12", "patchtype13",
                                      "patchtype14",   "patchtype15", "all"};
    std::string text = OsTestTag("sortpatchenable", "true");
    for (int rule = 0; rule < rules; ++rule)
        text += OsTestTag("sortpatchrule",
                          OsTestTag("sortpatchtype", kTypes[rule]) + OsTestTag("sortpatchpaperdestination", "rearexit"));
    return OsTestTag("sortpatchconfig", text);
}

inline std::string OsTestSizeRules()
{
    // The three rules differ in mode and length and share the upper tray.
    const auto rule = [](const char* mode, const char* length) {
        return OsTestTag("sortsizerule", OsTestTag("sortsizepaperdestination", "uppertray") +
                                             OsTestTag("sortsizelengthmode", mode) + OsTestTag("sortsizelength1", length));
    };
    return OsTestTag("sortsizeconfig", OsTestTag("sortsizeenable", "true") + rule("lessthan", "6000") +
                                           rule("greaterthan", "20000") + rule("between", "9000"));
}

// Here the destination stands directly in the configuration, with no rule element between.
inline std::string OsTestMultifeedRule()
{
    return OsTestTag("sortmultifeedconfig",
                     OsTestTag("sortmultifeedenable", "true") + OsTestTag("sortmultifeedpaperdestination", "rearexit"));
}
