#pragma once
// Reading the lists, filters, settings and profiles that everybody can write.

#include <string>
#include <string_view>
#include <vector>

#include "os/files/os_cosfile.h"

inline constexpr size_t kOsSharedTextBytes = 4 << 20;  // more than any of them needs

// COsFile::ReadFile for them. One that somebody has made larger fails: it would fill the memory.
EOSSTS OsReadSharedText(const char* path, char** text, bool quiet, size_t length = 0, size_t* count = nullptr,
                        int locktimeout = -1, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);

// The whole of another kind of file, with a limit that fits it.
EOSSTS OsReadLimited(const char* path, size_t largest, std::string& bytes);

// The paths of a folder's files whose name ends so. Everybody can fill the folder, so there is a limit, and those of root
// and of the process's own user come first; else they are in the order of their names. The log tells how many are left out.
std::vector<std::string> OsListSharedFiles(const std::string& folder, std::string_view ending, size_t most);
