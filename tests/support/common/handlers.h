#pragma once
// Finds the handlers that a built file's XML templates name and that the file doesn't export. A reader whose handler is
// missing fails only when it is first used; this looks at all of them without using any.

#include <string>
#include <vector>

// How many templates a file holds, and a line for each missing handler: the template's beginning, 'object.Function',
// and the class that has most of the object's handlers.
struct OsTestHandlers {
    int templates = 0;
    std::vector<std::string> missing;
};

OsTestHandlers OsTestFindHandlers(const std::string& file);
