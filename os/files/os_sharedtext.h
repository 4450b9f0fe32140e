#pragma once
// Reading the lists, filters and settings that everybody can write.

#include <string>

#include "os/files/os_cosfile.h"

// COsFile::ReadFile for them. One that somebody has made larger than any of them is, 4 MiB, fails: it would fill the memory.
EOSSTS OsReadSharedText(const char* path, char** text, bool quiet, size_t length = 0, size_t* count = nullptr,
                        int locktimeout = -1, EOSFILEREDIRECTION redirection = OS_FILEREDIRECTION_KEEP);

// The whole of another kind of file, with a limit that fits it.
EOSSTS OsReadLimited(const char* path, size_t largest, std::string& bytes);
