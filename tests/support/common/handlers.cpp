/*
 * Checks that the handlers named in the XML templates inside a binary file are among the functions
 * the same file exports. One side comes from the symbol table as sets of functions by class, the
 * other from the file's texts as sets by object. Each object is then compared with all the
 * classes, and what the closest one lacks is reported.
 */
#include "tests/support/common/handlers.h"

#include <cstdio>
#include <map>
#include <regex>
#include <set>

#include "tests/support/common/installation.h"

namespace {

using OsTestFunctions = std::map<std::string, std::set<std::string>>;  // by object or class

// The static members Class::Class_Function(OsXmlCallback*) that a file exports.
OsTestFunctions OsTestExported(const std::string& file)
{
    OsTestFunctions classes;
    FILE* const symbols = popen(("nm -D --defined-only '" + file + "'").c_str(), "r");
    if (!symbols)
        return classes;
    // _ZN4CApp8CApp_RunEP13OsXmlCallback gives class CApp and function Run. The back reference
    // demands that the function's name begins with its class's.
    const std::regex handler("_ZN\\d+(C\\w+?)\\d+\\1_(\\w+)EP13OsXmlCallback");
    char line[1024];
    while (fgets(line, sizeof line, symbols))
        if (std::cmatch match; std::regex_search(line, match, handler))
            classes[match[1]].insert(match[2]);
    pclose(symbols);
    return classes;
}

}  // namespace

OsTestHandlers OsTestFindHandlers(const std::string& file)
{
    OsTestHandlers result;
    const OsTestFunctions classes = OsTestExported(file);
    const std::string bytes = OsTestInstallation::Read(file);
    const std::regex attribute("(?:enter|exit|unknown|unordered)='([A-Za-z]\\w*)\\.([A-Za-z]\\w*)'");

    // A template is a text of its own in the file.
    for (size_t start = 0, end; start < bytes.size(); start = end + 1) {
        // The last text may lack a closing zero byte and then ends with the file.
        end = std::min(bytes.find('\0', start), bytes.size());
        const std::string text = end - start > 16 ? bytes.substr(start, end - start) : "";
        if (text.find("='") == text.npos || text.find('.') == text.npos)
            continue;
        OsTestFunctions objects;
        for (std::sregex_iterator match(text.begin(), text.end(), attribute), none; match != none; ++match)
            objects[(*match)[1]].insert((*match)[2]);
        // Adds one for a text with at least one handler, however many it names.
        result.templates += !objects.empty();

        // The names don't tell an object's class, but the class is one that has them all.
        for (const auto& [object, functions] : objects) {
            std::vector<std::string> fewest(functions.begin(), functions.end());
            std::string closest = "none";
            for (const auto& [name, exported] : classes) {
                std::vector<std::string> missing;
                for (const std::string& function : functions)
                    if (!exported.contains(function))
                        missing.push_back(function);
                // A class must have at least one of the functions to replace "none", and on a tie
                // the first by name stays. If an object uses Run and Stop and the best class
                // exports only Run, Stop is reported; a class with both leaves nothing to report.
                if (missing.size() < fewest.size())
                    fewest = missing, closest = name;
            }
            for (const std::string& function : fewest)
                result.missing.push_back(text.substr(0, 40) + "...: " + object + "." + function + " (class " + closest +
                                         ")");
        }
    }
    return result;
}
