#pragma once
#include "backend/core/NakamaServer.h"
#include "engine/base/JsonValue.h"
#include <map>

namespace Nakama {

enum class PutObjectStatus { Success, SequenceOutOfOrder, SyncRequired };
enum class SynchronizeStatus { AlreadyMaster, AlreadyMasterApplyOverrides, DeviceBecomingMaster, OtherDeviceSyncing };
enum class CompleteSyncStatus { Success, FailureOverrideTokenMismatch, FailureNotSyncing };
enum class SyncLockStatus { Master, NotMaster, Syncing };

// A record as the server has it.
struct SyncedStorageObject {
    std::string key;
    int64_t sequence = 0;
    JsonValue data;                             // its remote form, or null
    int64_t updatedAtUnix = 0;
};
// A change that the server imposes, such as a gift of the support: its members replace those of the record.
struct OverrideObject {
    std::string key;
    std::string token;                          // goes back with the complete sync
    JsonValue data;
    int64_t recordSequence = 0;                 // of the record as the server has it; 0: unknown
};
using RemoteObjects = std::map<std::string, SyncedStorageObject>;       // both by key
using ServerOverrides = std::map<std::string, OverrideObject>;

struct ObjectMetadata {
    int64_t sequence = 0;
    bool override = false;
};
struct SyncStatus {
    SyncLockStatus lockStatus = SyncLockStatus::Master;
    std::string masterInstallationId;
};
struct ActiveSyncData {
    std::string syncingInstallationId;
    int deadlineUnix = 0;                       // when its lock ends
};

struct PutObjectResult {
    PutObjectStatus status = PutObjectStatus::Success;
    std::optional<SyncStatus> syncStatus;
};
struct PutObjectsAtomicResult : PutObjectResult {
    std::map<std::string, int64_t> sequenceMismatches;      // the server's sequence for each refused key
};
struct GetObjectsResult {
    RemoteObjects objects;
};
struct DeleteObjectsResult {
    bool success = false;
    std::optional<SyncStatus> syncStatus;
};
struct SynchronizeResult {
    SynchronizeStatus status = SynchronizeStatus::AlreadyMaster;
    std::map<std::string, ObjectMetadata> metadata;
    ServerOverrides serverOverrides;
    RemoteObjects objects;
    std::optional<ActiveSyncData> activeSyncData;
};
struct CompleteSyncResult {
    CompleteSyncStatus status = CompleteSyncStatus::Success;
    std::optional<SyncStatus> syncStatus;
};

// One record of one player.
struct UserObjectId {
    std::string userId, key;
    auto operator<=>(const UserObjectId&) const = default;
};
struct UserObject {
    std::optional<UserObjectId> id;
    JsonValue data;
};
using UserObjectsByUser = std::map<std::string, std::vector<UserObject>>;

// The server's storage. One call for each operation, without a second try; failures arrive as they are, and wrong
// arguments fail the task, unsent.
class ISyncedStorageClient : public INakamaClient {
public:
    using SessionToken = std::optional<std::string>;        // none: that of the present session

    virtual Task<PutObjectResult> PutObjectAsync(
        std::string installationId, SyncedStorageObject obj, CancellationToken token = {}) = 0;
    virtual Task<PutObjectsAtomicResult> PutObjectsAtomicAsync(
        std::string installationId, std::vector<SyncedStorageObject> objects, CancellationToken token = {}) = 0;
    virtual Task<std::optional<SyncedStorageObject>> GetObjectAsync(
        std::string key, CancellationToken token = {}, SessionToken sessionToken = {}) = 0;
    virtual Task<GetObjectsResult> GetObjectsAsync(
        std::vector<std::string> keys, CancellationToken token = {}, SessionToken sessionToken = {}) = 0;
    virtual Task<DeleteObjectsResult> DeleteObjectsAsync(
        std::string installationId, std::vector<std::string> keys, CancellationToken token = {}) = 0;
    virtual Task<std::optional<UserObject>> GetUserObjectAsync(
        std::string userId, std::string key, CancellationToken token = {}) = 0;
    virtual Task<UserObjectsByUser> GetUserObjectsAsync(
        std::vector<UserObjectId> ids, CancellationToken token = {}) = 0;
    virtual Task<SynchronizeResult> SynchronizeAsync(std::string installationId, CancellationToken token = {}) = 0;
    virtual Task<CompleteSyncResult> CompleteSyncAsync(std::string installationId,
        std::map<std::string, std::string> overrideTokens, std::vector<SyncedStorageObject> objects,
        CancellationToken token = {}) = 0;
};

std::shared_ptr<ISyncedStorageClient> MakeSyncedStorageClient();

}
