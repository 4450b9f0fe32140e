#pragma once
// The texts of sorting: finding an element in a request, numbers and ids, and the lines of a form.

#include <optional>
#include <string>
#include <string_view>

// Searches that pass over CDATA sections, as those of COsXml don't: a barcode rule may compare with a text that is a tag.
size_t DbSortFind(std::string_view text, std::string_view tag, size_t from = 0);
bool DbSortHolds(std::string_view text, const std::string& name);              // its start tag
std::string_view DbSortBlock(std::string_view text, const std::string& name);  // with its tags; empty without one
std::optional<std::string_view> DbSortContent(std::string_view text, const std::string& name);  // CDATA unwrapped

// Decimal digits; none are 0, too many the largest number. The second logs any other text.
std::optional<int> DbSortDigits(const char* text);
std::optional<int> DbSortNumber(const char* text);

// An id is a position in a list, in lowercase hexadecimal. Any other text is position -1.
std::string DbSortId(int position);
int DbSortPosition(std::string_view id);
std::string DbSortFirstId(std::string_view text);  // empty without one

// Lines of a form, indented by tabs.
void DbSortOpen(std::string& out, int depth, std::string_view name);
void DbSortClose(std::string& out, int depth, std::string_view name);
void DbSortWrite(std::string& out, int depth, std::string_view name, std::string_view text);  // in CDATA if it holds '<'
void DbSortWriteCdata(std::string& out, int depth, std::string_view name, std::string_view text);
