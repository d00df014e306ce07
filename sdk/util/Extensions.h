// Small operations that the SDK's packages use everywhere.
#pragma once
#include "engine/base/Callback.h"
#include "engine/base/JsonValue.h"
#include "engine/base/TypeTable.h"
#include "engine/fwd.h"
#include <optional>

namespace HashExtensions {
std::string ToSha1(std::string_view text);                  // 40 upper-case hexadecimal digits
std::string ToHexString(std::string_view value);            // of bytes, upper case
}

namespace StringExtensions {
std::string TruncateToBytes(const std::string& text, int maxBytes);  // a character cut in the middle is dropped
}
namespace StringExtension {
void CopyToClipboard(const std::string& text);
}

namespace DictionaryExtension {
void AddIfNotNull(JsonValue& map, std::string_view key, const std::string& value);  // an empty text isn't added either
std::string ToJson(const JsonValue& map);  // without members that are null
}

// Between records and maps by name, through JSON; they say how with the text, which is empty on failure.
namespace SerializationExtensions {
JsonValue ToDictionary(const ValueType& type, const void* value, std::string& json);
bool FromDictionary(const JsonValue& dictionary, const ValueType& type, void* value, std::string& json);
template <class T> JsonValue ToDictionary(const T& value, std::string& json) {
    return ToDictionary(ValueTypeOf<T>(), &value, json);
}
template <class T> std::optional<T> FromDictionary(const JsonValue& dictionary, std::string& json) {
    std::optional<T> value(std::in_place);
    if (!FromDictionary(dictionary, ValueTypeOf<T>(), &*value, json)) value.reset();
    return value;
}
}

namespace TimeUtils {
int64_t NowAsTimeStamp();  // Unix seconds
}
namespace DateTimeExtension {
std::string ToIsoFormat(const DateTime& time);  // 2026-12-26T08:00:00.000Z
}

// Work that must touch the game from wherever it is: at once on the main thread, else in its next turn.
class DravikMainThreadExecutor {
public:
    static void Execute(Callback<void()> action);
};
