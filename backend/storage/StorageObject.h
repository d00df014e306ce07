#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <typeinfo>
#include <vector>

struct TypeInfo;

namespace Nakama {

// Base of every record that the storage keeps; main thread only. A record type derives from it first, has a row in
// StorageTypeRegistry.cpp, and lists its members under their names in JSON (see engine/base/StoredJson.h):
//     TYPE_TABLE(LavaQuestDataCache, Nakama::StorageObject, FIELD_AS(quests, "Quests"));
// A text that may be null is a std::optional: null and empty give different hashes.
class StorageObject {
public:
    virtual ~StorageObject() = default;
    bool IsDefault() const { return sequence == 1; }        // made because nothing was stored
    bool IsDeleted() const { return isDeleted; }            // its data were wiped: drop it and load again
    void SetAsDeleted() { isDeleted = true; }

    // Both run inside the storage's lock and can't call the storage.
    virtual void OnLoaded() {}                  // after it was read, or made as a default
    virtual void OnBeforeSave() {}

    // In the file, never sent.
    int64_t sequence = 0;                       // that its next put carries
    std::optional<std::string> installationId;  // of the device that last wrote it
    std::optional<std::string> ancestorHash;    // of the last content that device and server agreed on

private:
    friend class StorageService;
    bool isDeleted = false;
    std::vector<std::string> unconfirmedHashes; // of contents that were sent without an answer
};
using StorageObjectPtr = std::shared_ptr<StorageObject>;

// A record type is known by its table of fields.
using StorageType = const TypeInfo*;
StorageType StorageTypeOf(const std::type_info& type);      // throws InvalidOperationException when it has no table
template <class T> StorageType StorageTypeOf() { return StorageTypeOf(typeid(T)); }
inline StorageType StorageTypeOf(const StorageObject& record) { return StorageTypeOf(typeid(record)); }
bool IsStorageRecord(StorageType type);
StorageObjectPtr CreateStorageObject(StorageType type);     // as its constructor leaves it

struct StorageObjectDefinition {
    std::string key;
    StorageType type = nullptr;
    bool encryption = false;                    // of its file
    bool localOnly = false;                     // never leaves the device
};
// A type that is read from other players' storage.
struct UserObjectDefinition {
    std::string key;
    StorageType type = nullptr;
};

}
