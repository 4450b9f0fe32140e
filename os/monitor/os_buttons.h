#pragma once
// The two files of a button, as texts: the buttons file, in which the user binds programs, and the events file, which holds
// the last press as one JSON object.

#include <string>
#include <string_view>

#include "os/core/os_def.h"

class COsJson;

// From its first '<'. A file that isn't trusted counts as missing.
EOSSTS OsButtonsRead(const std::string& path, int lockms, std::string& text);

// The content of the first <button> whose number is written just so; empty without one.
std::string OsButtonsFind(std::string_view text, std::string_view number);
// An entry's <program> or <owner>, with '/' between the components.
std::string OsButtonsPath(const std::string& entry, const char* element);

bool OsButtonsAreWhole(std::string_view text);     // else somebody may be writing them, piece by piece
bool OsButtonsHaveProgram(std::string_view text);  // one that this process finds
// An entry whose program this process doesn't find, or its owner unless that is "any", keeps only its number. The file stays
// as its author wrote it: another user's service may find more, and a wrong path can be mended.
std::string OsButtonsWithoutStale(std::string_view text);
// Logs the programs that aren't found, once for each such list of them.
void OsButtonsTellMissing(std::string_view text, std::string& told);

// "key":"value", with JSON's escapes.
std::string OsJsonMember(std::string_view key, std::string_view value);
// The text that a member stands for, its escapes undone. Empty when it is missing, has size bytes or more, or is no text.
std::string OsJsonText(COsJson& json, const char* key, uint32_t size);
// The members that every event record begins with: the time and the user.
std::string OsEventStamp(std::string_view username);
