// Tells from three hashes who changed a record since device and server last agreed.
#pragma once
#include "backend/storage/StorageObject.h"
#include "engine/base/JsonValue.h"

struct ValueType;

namespace Nakama {

// Equal content gives equal hashes, whatever the order of members or of a set's elements.
struct StorageAncestorHash {
    static std::string ComputeJsonHash(std::string_view text);
    static std::string Compute(const StorageObject& record);
    // For a remote form as a record wrote it. One from the wire has only fractions: read it into a record first.
    static std::string Compute(const JsonValue& json, StorageType type);
    static bool LocalUnchanged(const StorageObject& record);            // false without an ancestor
    // Without a type, sets keep their order.
    static JsonValue CanonicalizeJson(const JsonValue& json, StorageType type);
    static bool IsSetShapedType(const ValueType* type);
};

enum class StorageConflictClassification {
    Unknown,
    ContentIdentical,
    AncestorFastForward,                        // only the server's copy has changed
    RemoteUnchangedSinceAncestor,               // only the local one
    RealConflict
};

struct StorageConflictClassifier {
    static StorageConflictClassification Classify(const StorageObject& localObject, const StorageObject& remoteObject);
    static bool IsFastForwardable(StorageConflictClassification classification);
    static std::optional<std::string> TryGetTrackingReason(StorageConflictClassification classification);
};

}
