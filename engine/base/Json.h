// JSON of plain records, driven by their type tables: keys in order of declaration, enumerations as
// integers, vectors as objects, the same text in every build.
//     std::string text = ToJson(missions);
//     std::optional<Missions> missions = FromJson<Missions>(text);
#pragma once
#include "engine/base/Callback.h"
#include "engine/base/JsonValue.h"
#include "engine/base/TypeTable.h"
#include <optional>

// What a reader of JSON does beyond plain values; by default both are passed over in silence.
struct JsonReading {
    Callback<void(const JsonValue& value, const ValueType& type, void* field)> readOther;  // references, assets, events
    Callback<void(std::string_view where, std::string_view problem)> onProblem;  // where: "pins[2].row"
};

// Colours that hand-written files may name, such as "ink"; set by who knows them.
extern bool (*findNamedColor)(std::string_view name, Color& color);

// The same for a type that is known only when the program runs. What a value doesn't hold stays as it is.
void ReadJson(const JsonValue& value, const ValueType& type, void* field, const JsonReading& reading = {});
void ReadJson(const JsonValue& object, const TypeInfo& type, void* record, const JsonReading& reading = {});
bool ReadJsonText(std::string_view text, const ValueType& type, void* value);
std::string WriteJson(const ValueType& type, const void* value, bool indented = false);
std::string WriteJsonChanges(const ValueType& type, const void* record, const void* original);

template <class T> std::string ToJson(const T& record, bool indented = false) {
    return WriteJson(ValueTypeOf<T>(), &record, indented);
}

// Only what differs from the original; records in lists only what differs from a new record.
template <class T> std::string ToJsonChanges(const T& record, const T& original) {
    return WriteJsonChanges(ValueTypeOf<T>(), &record, &original);
}

// None for an empty text; bad text throws FormatException. Absent keys keep the constructor's value,
// unknown ones are ignored.
template <class T> std::optional<T> FromJson(std::string_view text) {
    std::optional<T> record(std::in_place);
    if (!ReadJsonText(text, ValueTypeOf<T>(), &*record)) record.reset();
    return record;
}

// Absent keys keep what the record has, lists are replaced, records within it are overwritten in
// place. A bad text throws and changes nothing, an empty one changes nothing.
template <class T> void FromJsonOverwrite(std::string_view text, T& record) {
    ReadJsonText(text, ValueTypeOf<T>(), &record);
}
