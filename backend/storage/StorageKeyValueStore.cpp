/*
 * Keeps loose values in four maps, one for each type, and gives the caller's default for a key
 * that the map lacks. The getters and setters touch just the map of their type, while HasKey,
 * Remove and Clear go through the four together.
 */
#include "backend/storage/StorageKeyValueStore.h"

#include "engine/base/TypeTable.h"

// The short names are what stands in the stored JSON, so changing one would leave values saved
// under the old name unread.
TYPE_TABLE(Nakama::BaseStorageKeyValueStore, Nakama::StorageObject, FIELD_AS(stringValues, "s"),
    FIELD_AS(intValues, "i"), FIELD_AS(doubleValues, "d"), FIELD_AS(boolValues, "b"));
TYPE_TABLE(Nakama::StorageKeyValueStore, Nakama::BaseStorageKeyValueStore);

namespace Nakama {

// Looks the key up without adding it, which operator[] would do, and returns a copy.
template <class T>
static T Find(const std::map<std::string, T>& values, const std::string& key, const T& defaultValue) {
    const auto found = values.find(key);
    return found == values.end() ? defaultValue : found->second;
}

std::string BaseStorageKeyValueStore::GetString(const std::string& key, const std::string& defaultValue) const {
    return Find(stringValues, key, defaultValue);
}
int BaseStorageKeyValueStore::GetInt(const std::string& key, int defaultValue) const {
    return Find(intValues, key, defaultValue);
}
double BaseStorageKeyValueStore::GetDouble(const std::string& key, double defaultValue) const {
    return Find(doubleValues, key, defaultValue);
}
bool BaseStorageKeyValueStore::GetBool(const std::string& key, bool defaultValue) const {
    return Find(boolValues, key, defaultValue);
}

bool BaseStorageKeyValueStore::HasKey(const std::string& key) const {
    return stringValues.contains(key) || intValues.contains(key) || doubleValues.contains(key) ||
           boolValues.contains(key);
}

void BaseStorageKeyValueStore::Remove(const std::string& key) {
    stringValues.erase(key);
    intValues.erase(key);
    doubleValues.erase(key);
    boolValues.erase(key);
}

void BaseStorageKeyValueStore::Clear() {
    stringValues.clear();
    intValues.clear();
    doubleValues.clear();
    boolValues.clear();
}

}
