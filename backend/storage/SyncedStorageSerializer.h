#pragma once
#include "backend/storage/StorageObject.h"
#include "engine/base/JsonValue.h"

namespace Nakama {

// The two forms of a record: the local one, which is its file, and the remote one, which lacks sequence, installation
// id and ancestor hash. JSON that can't be read, or doesn't fit the type, throws FormatException.
struct SyncedStorageSerializer {
    static std::string SerializeForLocal(const StorageObject& record);
    static JsonValue SerializeForRemote(const StorageObject& record);
    static void RefreshCachedInstance(StorageObject& target, const StorageObject& source);  // collections are replaced

    static StorageObjectPtr Deserialize(StorageType type, const JsonValue& json);  // none for null
    static StorageObjectPtr DeserializeText(StorageType type, std::string_view json);  // never none
    template <class T> static std::shared_ptr<T> Deserialize(const JsonValue& json) {
        return std::static_pointer_cast<T>(Deserialize(StorageTypeOf<T>(), json));
    }
    template <class T> static std::shared_ptr<T> DeserializeText(std::string_view json) {
        return std::static_pointer_cast<T>(DeserializeText(StorageTypeOf<T>(), json));
    }

    // The remote members in place of the local ones, but for the three that are never sent. Either side may be empty.
    static StorageObjectPtr DeserializeAndMerge(StorageType type, std::string_view localJson, const JsonValue& remote);
    static StorageObjectPtr DeserializeAndMergeText(
        StorageType type, std::string_view localJson, std::string_view remoteJson);
    template <class T>
    static std::shared_ptr<T> DeserializeAndMerge(std::string_view localJson, const JsonValue& remote) {
        return std::static_pointer_cast<T>(DeserializeAndMerge(StorageTypeOf<T>(), localJson, remote));
    }
};

}
