#pragma once
#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"

EXCEPTION_TYPE(InvalidCastException, Exception)

// Named values that modules of the SDK publish for others: identifiers, consents, session counters.
// Session values last for the run, persisted ones survive it. Main thread only.
// Use: Blackboard::Get<int>("sessionCount", 0)
class Blackboard {
public:
    // Throws InvalidCastException for a value of another type.
    template <class T> static T Get(std::string_view key, const T& defaultValue);
    static JsonValue Find(std::string_view key);  // null when there is none
    static void Set(std::string_view key, JsonValue value);  // for this run
    static void SetLive(std::string_view key, JsonValue (*read)());  // for this run; asked anew each time
    static void SetPersisted(std::string_view key, JsonValue value);  // for good; null removes it

private:
    [[noreturn]] static void ThrowInvalidCast(std::string_view key);
};

template <class T> T Blackboard::Get(std::string_view key, const T& defaultValue) {
    const JsonValue value = Find(key);
    if (value.IsNull()) return defaultValue;
    if constexpr (std::is_same_v<T, bool>) {
        if (value.GetKind() == JsonValue::Kind::Bool) return value.AsBool();
    } else if constexpr (std::is_same_v<T, std::string>) {
        if (value.IsText()) return value.AsText();
    } else if constexpr (std::is_integral_v<T>) {
        if (value.GetKind() == JsonValue::Kind::Integer) return T(value.AsInt64());
    } else {
        if (value.IsNumber()) return T(value.AsDouble());
    }
    ThrowInvalidCast(key);
}
