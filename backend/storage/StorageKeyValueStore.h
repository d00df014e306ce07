#pragma once
#include "backend/storage/StorageObject.h"
#include <map>

namespace Nakama {

// Base of records that hold loose values by name. Each kind has its own map, so one key may stand in several.
class BaseStorageKeyValueStore : public StorageObject {
public:
    std::string GetString(const std::string& key, const std::string& defaultValue = "") const;
    int GetInt(const std::string& key, int defaultValue = 0) const;
    double GetDouble(const std::string& key, double defaultValue = 0) const;
    bool GetBool(const std::string& key, bool defaultValue = false) const;
    void SetString(const std::string& key, std::string value) { stringValues[key] = std::move(value); }
    void SetInt(const std::string& key, int value) { intValues[key] = value; }
    void SetDouble(const std::string& key, double value) { doubleValues[key] = value; }
    void SetBool(const std::string& key, bool value) { boolValues[key] = value; }
    bool HasKey(const std::string& key) const;
    void Remove(const std::string& key);
    void Clear();

    std::map<std::string, std::string> stringValues;
    std::map<std::string, int> intValues;
    std::map<std::string, double> doubleValues;
    std::map<std::string, bool> boolValues;
};

// The one that every account has.
class StorageKeyValueStore final : public BaseStorageKeyValueStore {
public:
    static constexpr const char* Key = "kvstore";
};

}
