/*
 * Finds a record type's field table and makes records through it, refusing with an exception a
 * type that has no table or isn't a storage record.
 */
#include "backend/storage/StorageObject.h"

#include "engine/base/Exceptions.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(Nakama::StorageObject, LOCAL_FIELD(sequence, "sequence"), LOCAL_FIELD(installationId, "_installationId"),
    LOCAL_FIELD(ancestorHash, "_ancestorHash"));

namespace Nakama {

StorageType StorageTypeOf(const std::type_info& type) {
    if (const TypeInfo* table = FindType(type)) return table;
    throw InvalidOperationException("No key registered for type " + ReadableName(type));
}

// False for null and for a table without create, so CreateStorageObject can call it unchecked.
bool IsStorageRecord(StorageType type) { return type && type->create && type->IsA(TypeTableOf<StorageObject>::Get()); }

StorageObjectPtr CreateStorageObject(StorageType type) {
    if (!IsStorageRecord(type)) throw ArgumentException("Type must implement ICloudStorageObject", "type");
    return StorageObjectPtr(static_cast<StorageObject*>(type->create()));       // a table's base comes first
}

}
