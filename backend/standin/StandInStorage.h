#pragma once
#include "backend/standin/StandInBackend.h"

namespace Nakama {

// The stand-in server's synced storage: each user's records, master lock and overrides.
class StandInStorage final : public StandInService {
public:
    // For Refuse, Hold and Calls.
    static constexpr const char* put = "SyncedStorage/SyncedStoragePutObjectsAtomic";
    static constexpr const char* get = "SyncedStorage/SyncedStorageGetObjects";
    static constexpr const char* synchronize = "SyncedStorage/SyncedStorageSynchronize";
    static constexpr const char* completeSync = "SyncedStorage/SyncedStorageCompleteSync";

    struct Record {
        int64_t sequence = 0;
        JsonValue data;
        int64_t updatedAtUnix = 0;
    };
    struct Override {
        std::string token;
        JsonValue data;
    };
    struct User {
        std::map<std::string, Record> records;  // both by key
        std::map<std::string, Override> overrides;
        std::string master, syncing;            // installation ids; none: nobody
        int64_t syncDeadlineUnix = 0;
    };

    explicit StandInStorage(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;
    void OnAccountDeleted(const std::string& userId) override { users.erase(userId); }

    void AddOverride(const std::string& userId, const std::string& key, JsonValue data);  // as the support does
    void WriteAsOtherDevice(const std::string& userId, const std::string& key, JsonValue data);  // which is master then

    std::map<std::string, User> users;
    std::set<std::string> publicReadKeys;  // that other players may read
    bool wantsNextSequence = false;  // a put needs exactly the stored sequence + 1, not just a greater one
    int lockSeconds = 30;  // that a device has to complete its sync

private:
    struct Handlers;
    StandInBackend& backend;
};

}
