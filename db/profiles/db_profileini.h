#pragma once
// Profiles of former versions are INI files with a section for each capability. Its lines count by their position.

#include <array>
#include <span>
#include <string>

// What a section holds for the four images; a setting of the machine has the first place.
enum EDBINISLOT { DB_INISLOT_BITONAL_FRONT, DB_INISLOT_BITONAL_REAR, DB_INISLOT_COLOR_FRONT, DB_INISLOT_COLOR_REAR };
using DbIniSlots = std::array<std::string, 4>;

// Each tells whether the section is there, and leaves the slots alone that aren't its own.
bool IniReadCamera(const char* file, const char* section, DbIniSlots& slots);
bool IniReadColorCamera(const char* file, const char* section, DbIniSlots& slots);
bool IniReadBitonalCamera(const char* file, const char* section, DbIniSlots& slots);
// The first lines of a section. One that doesn't fit its room, with the end, reads as empty.
bool IniReadLines(const char* file, const char* section, std::span<std::string> lines, size_t room);

// A line of a profile document. The text goes into CDATA when that is asked for, or when it holds markup.
std::string IniElement(int depth, const std::string& name, const std::string& text, bool cdata = false);

// The content of the element "database".
std::string IniConvertSettings(const char* file);
