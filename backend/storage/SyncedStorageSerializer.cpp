/*
 * Converts records between objects, the text of the local file and the JSON for the server.
 * Writing goes through the stored members of the record's type, with a scope that picks the form;
 * reading creates a record of the given type and fills it. The text variants parse first and then
 * join the path of the JSON ones.
 */
#include "backend/storage/SyncedStorageSerializer.h"

#include "engine/base/StoredJson.h"

namespace Nakama {

// Arrays, numbers and also the text null are refused, which is why reading from text can't end in
// an empty pointer.
static JsonValue ParseObject(std::string_view text) {
    JsonValue json = JsonValue::Parse(text);
    if (!json.IsObject()) throw JsonSerializationException("A stored record must be a JSON object.");
    return json;
}

// The members that the base type StorageObject declares are the local ones, so a new member there
// becomes local-only without a change here.
static bool IsLocalOnlyKey(std::string_view name) {
    return FindStoredMember(*StorageTypeOf<StorageObject>(), name) != nullptr;
}

std::string SyncedStorageSerializer::SerializeForLocal(const StorageObject& record) {
    return WriteStoredJson(*StorageTypeOf(record), &record, StoredScope::Local).ToText();
}

JsonValue SyncedStorageSerializer::SerializeForRemote(const StorageObject& record) {
    return WriteStoredJson(*StorageTypeOf(record), &record, StoredScope::Remote);
}

// The target is filled in place by way of JSON, so whoever holds a pointer to it sees the new
// values.
void SyncedStorageSerializer::RefreshCachedInstance(StorageObject& target, const StorageObject& source) {
    ReadStoredJson(
        WriteStoredJson(*StorageTypeOf(source), &source), *StorageTypeOf(target), &target, StoredCollections::Replace);
}

StorageObjectPtr SyncedStorageSerializer::Deserialize(StorageType type, const JsonValue& json) {
    if (json.IsNull()) return nullptr;
    StorageObjectPtr record = CreateStorageObject(type);
    ReadStoredJson(json, *type, record.get());
    return record;
}

StorageObjectPtr SyncedStorageSerializer::DeserializeText(StorageType type, std::string_view json) {
    return Deserialize(type, ParseObject(json));
}

// Merges members at the top level. Local a=1, b=2 and remote a=5 give a=5, b=2; a nested object is
// replaced as a whole.
StorageObjectPtr SyncedStorageSerializer::DeserializeAndMerge(
    StorageType type, std::string_view localJson, const JsonValue& remote) {
    JsonValue merged = localJson.empty() ? JsonValue::Object() : ParseObject(localJson);
    for (const JsonMember& member : remote.Members())
        if (!IsLocalOnlyKey(member.key)) merged.Set(member.key, member.value);
    return Deserialize(type, merged);
}

StorageObjectPtr SyncedStorageSerializer::DeserializeAndMergeText(
    StorageType type, std::string_view localJson, std::string_view remoteJson) {
    // An empty remote text becomes null, which brings no members, so the local ones stand.
    return DeserializeAndMerge(type, localJson, remoteJson.empty() ? JsonValue() : ParseObject(remoteJson));
}

}
