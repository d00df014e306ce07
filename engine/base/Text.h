// Everyday work on UTF-8 texts. Comparing is ordinal; "ignoring case" means the letters a to z.
#pragma once
#include <string>
#include <string_view>
#include <vector>

std::string_view Trim(std::string_view text);                                   // without white space at both ends
bool IsBlank(std::string_view text);                                            // empty, or nothing but white space
std::vector<std::string> Split(std::string_view text, std::string_view separator, bool dropEmpty = false);
std::string Join(const std::vector<std::string>& parts, std::string_view separator);
std::string Replace(std::string_view text, std::string_view old, std::string_view replacement);     // all of them
std::string ToLower(std::string_view text);
std::string ToUpper(std::string_view text);

int CompareIgnoringCase(std::string_view a, std::string_view b);                // below, at or above 0
bool EqualsIgnoringCase(std::string_view a, std::string_view b);
bool StartsWithIgnoringCase(std::string_view text, std::string_view start);
bool EndsWithIgnoringCase(std::string_view text, std::string_view end);
bool Contains(std::string_view text, std::string_view part);
bool ContainsIgnoringCase(std::string_view text, std::string_view part);

int LengthInUtf16(std::string_view text);                                       // as other sides count letters
std::string CutToUtf16(std::string_view text, int length);  // the first letters, none of them halved
int CountLetters(std::string_view text);

// A whole number and nothing else, white space around it allowed; false leaves the result alone.
bool TryParseInt(std::string_view text, int& result);
bool TryParseInt(std::string_view text, int64_t& result);
bool TryParseNumber(std::string_view text, double& result);
bool TryParseNumber(std::string_view text, float& result);
