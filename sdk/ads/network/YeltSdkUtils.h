#pragma once
#include <string>

class JsonValue;

// Reads the plug-in's events, whose values may come as texts. The default stands for what is missing or unreadable.
namespace Mavrin::YELT::YeltSdkUtils {
std::string GetStringFromDictionary(const JsonValue& map, const char* key, const std::string& defaultValue = "");
bool GetBoolFromDictionary(const JsonValue& map, const char* key, bool defaultValue = false);
double GetDoubleFromDictionary(const JsonValue& map, const char* key, double defaultValue = 0);
int GetIntFromDictionary(const JsonValue& map, const char* key, int defaultValue = 0);
}
