/*
 * Turns a record's stored JSON into one canonical text and takes its SHA-1, so that copies are
 * compared by content. Canonicalize and CanonicalizeObject call each other down the JSON and carry
 * the type of each value along, because only the type tells a set from a list. The classifier then
 * compares the hashes of the local and the remote record with the ancestorHash kept in the local
 * one.
 */
#include "backend/storage/StorageAncestorHash.h"

#include "backend/storage/StorageTrackers.h"
#include "backend/storage/SyncedStorageSerializer.h"
#include "engine/base/StoredJson.h"
#include "sdk/util/Extensions.h"
#include <algorithm>

namespace Nakama {

static JsonValue Canonicalize(const JsonValue& json, const ValueType* type);

// Null for a value that isn't a record or has no table; its members then take the element type
// that the caller passes along.
static const TypeInfo* ResolveRemoteContract(const ValueType* type) {
    if (!type || type->kind != ValueKind::Record) return nullptr;
    const TypeInfo* table = FindType(*type->type);
    if (!table)
        CloudStorageLogger::Service().WarnFormat(
            "Failed to resolve remote contract for {0}; array elements will not be canonicalized. Error: {1}",
            ReadableName(*type->type), "it has no table of fields");
    return table;
}

// The members of a record have the types of its table, those of a map all the same one.
static JsonValue CanonicalizeObject(const JsonValue& json, const TypeInfo* table, const ValueType* valueType) {
    JsonValue sorted = JsonValue::Object();
    for (const JsonMember& entry : json.Members()) {
        const MemberInfo* member = table ? FindStoredMember(*table, entry.key) : nullptr;
        const ValueType* type = !member ? valueType : member->type ? member->type : member->computedType;
        sorted.ChangeMembers().push_back({entry.key, Canonicalize(entry.value, type)});
    }
    // Sorting comes after the members are canonical and appended, so the order in which a device
    // or the server wrote them doesn't reach the hash.
    std::ranges::sort(sorted.ChangeMembers(), {}, &JsonMember::key);
    return sorted;
}

static JsonValue Canonicalize(const JsonValue& json, const ValueType* type) {
    while (type && (type->kind == ValueKind::Optional || type->kind == ValueKind::Shared)) type = type->element;
    const ValueType* element = type ? type->element : nullptr;
    if (json.IsObject()) return CanonicalizeObject(json, ResolveRemoteContract(type), element);
    // The server keeps 53 bits of a number; with more, a device wouldn't know its own record again.
    if (json.GetKind() == JsonValue::Kind::Integer && std::abs(json.AsDouble()) > 0x1p53)
        return JsonValue(json.AsDouble()).AsInt64(json.AsInt64());
    if (!json.IsList()) return json;
    std::vector<JsonValue> items;
    for (const JsonValue& item : json.Items()) items.push_back(Canonicalize(item, element));
    // The elements are canonical by now, so equal ones have equal text. The order is that of text,
    // not of value: 9 and 10 come out as 10, 9.
    if (StorageAncestorHash::IsSetShapedType(type))
        std::ranges::sort(items, {}, [](const JsonValue& item) { return item.ToText(); });
    return JsonValue::List(std::move(items));
}

bool StorageAncestorHash::IsSetShapedType(const ValueType* type) { return type && type->kind == ValueKind::Set; }

JsonValue StorageAncestorHash::CanonicalizeJson(const JsonValue& json, StorageType type) {
    return json.IsObject() ? CanonicalizeObject(json, type, nullptr) : Canonicalize(json, nullptr);
}

std::string StorageAncestorHash::ComputeJsonHash(std::string_view text) { return HashExtensions::ToSha1(text); }

std::string StorageAncestorHash::Compute(const JsonValue& json, StorageType type) {
    return ComputeJsonHash(CanonicalizeJson(json, type).ToText());
}

std::string StorageAncestorHash::Compute(const StorageObject& record) {
    return Compute(SyncedStorageSerializer::SerializeForRemote(record), StorageTypeOf(record));
}

bool StorageAncestorHash::LocalUnchanged(const StorageObject& record) {
    return record.ancestorHash && record.ancestorHash == Compute(record);
}

using enum StorageConflictClassification;

StorageConflictClassification StorageConflictClassifier::Classify(
    const StorageObject& localObject, const StorageObject& remoteObject) {
    const std::string local = StorageAncestorHash::Compute(localObject),
                      remote = StorageAncestorHash::Compute(remoteObject);
    // With ancestor A: local B and remote B are identical, though both have changed; local A and
    // remote B fast-forward; local B and remote A leave the server unchanged; local B and remote C
    // conflict. Equality must come first, or B and B would count as a conflict. Without an
    // ancestor, differing copies are a RealConflict.
    if (local == remote) return ContentIdentical;
    if (localObject.ancestorHash == local) return AncestorFastForward;
    return localObject.ancestorHash == remote ? RemoteUnchangedSinceAncestor : RealConflict;
}

bool StorageConflictClassifier::IsFastForwardable(StorageConflictClassification classification) {
    return classification == ContentIdentical || classification == AncestorFastForward;
}

std::optional<std::string> StorageConflictClassifier::TryGetTrackingReason(
    StorageConflictClassification classification) {
    if (classification == Unknown || classification == RealConflict) return std::nullopt;
    return EnumName(classification);
}

}
