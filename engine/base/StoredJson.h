// JSON of records that are stored for long or travel to the server. It differs from the plain form of Json.h:
// enumerations go by name, names of members match in any case, and a value that doesn't fit is an error.
//     JsonValue json = ToStoredJson(record);      Record again = FromStoredJson<Record>(json);
#pragma once
#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"
#include "engine/base/TypeTable.h"

EXCEPTION_TYPE(JsonSerializationException, FormatException)

enum class StoredScope { Local, Remote };       // the remote form leaves out what a table lists as LOCAL_FIELD
enum class StoredCollections { Fill, Replace }; // whether what is read joins what a list, set or map holds already

JsonValue WriteStoredJson(const ValueType& type, const void* value, StoredScope scope = StoredScope::Local);
JsonValue WriteStoredJson(const TypeInfo& table, const void* record, StoredScope scope = StoredScope::Local);

// Absent members stay as they are, unknown ones are ignored. After a JsonSerializationException the value is half read.
void ReadStoredJson(
    const JsonValue& json, const ValueType& type, void* value, StoredCollections collections = StoredCollections::Fill);
void ReadStoredJson(const JsonValue& json, const TypeInfo& table, void* record,
    StoredCollections collections = StoredCollections::Fill);

const MemberInfo* FindStoredMember(const TypeInfo& table, std::string_view name);  // exactly, else in any case

template <class T> JsonValue ToStoredJson(const T& value, StoredScope scope = StoredScope::Local) {
    return WriteStoredJson(ValueTypeOf<T>(), &value, scope);
}
template <class T> T FromStoredJson(const JsonValue& json) {
    T value{};
    ReadStoredJson(json, ValueTypeOf<T>(), &value);
    return value;
}
