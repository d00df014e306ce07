/*
 * Carries the storage operations to the gRPC service nakama.api.SyncedStorage and turns its
 * answers into the plain structs of the header. An operation first checks its arguments and gives
 * back a refused task if they don't do; otherwise it fills a request message and hands it to the
 * base class together with a mapping function, which makes the result once the answer is there.
 * The Map functions read messages and the ToWire overloads write them, so protobuf types stay
 * inside this file. Nothing is kept between calls: the order of synchronize, writes and complete
 * sync is up to the caller.
 */
#include "backend/storage/SyncedStorageClient.h"

#include "backend/core/GrpcClient.h"
#include "backend/core/ProtobufExtensions.h"
#include "synced_storage.pb.h"
#include <algorithm>
#include <limits>

namespace Nakama {

// Turns a number from the wire into an enum whose values run from 0 to last without gaps. With
// last at SyncRequired, which is 2, the numbers 0 to 2 pass, while 3 or -1 throws. An enumerator
// added at the end of an enum therefore also needs a new last at the call, or it is refused as
// unknown.
template <class Status> static Status MapStatus(int value, Status last, const char* unknown) {
    if (value < 0 || value > int(last)) throw ArgumentOutOfRangeException("status", unknown);
    return Status(value);
}

// Works for any answer that has a sync_status field. If the server sent none, the result is empty,
// which callers can tell from a status of Master, the value 0.
template <class Answer> static std::optional<SyncStatus> MapSyncStatus(const Answer& answer) {
    if (!answer.has_sync_status()) return std::nullopt;
    return SyncStatus{MapStatus(answer.sync_status().lock_status(), SyncLockStatus::Syncing, "Unknown lock status"),
        answer.sync_status().master_installation_id()};
}

// Shared by the single and the atomic put, whose answers have the same two fields.
template <class Answer> static PutObjectResult MapPut(const Answer& answer) {
    return {
        MapStatus(answer.status(), PutObjectStatus::SyncRequired, "Unknown put object status"), MapSyncStatus(answer)};
}

// A record without data becomes a null value rather than an empty object, so the two stay
// distinct. ToWire does the reverse and leaves the field out for null.
template <class Wire> static JsonValue MapData(const Wire& object) {
    return object.has_data() ? ProtobufExtensions::JObjectFromStruct(object.data()) : JsonValue();
}

// Far enough from the last number that counting on can't overflow, whatever the server sends. Once a record was written
// from there, its numbers go on above that.
static int64_t MapSequence(int64_t sequence) {
    // The margin keeps a lowered record countable. The largest int64 is lowered to
    // 4611686018427387903; the next write, numbered one higher, lies within the margin and comes
    // back unchanged. Without the margin it would be lowered to the same number again, and the
    // record would seem to stand still.
    constexpr int64_t highest = std::numeric_limits<int64_t>::max() / 2, writesToCome = 1'000'000'000'000;
    return sequence < highest + writesToCome ? sequence : highest;
}

// Entries go by the key of the message's map, not by the key inside the object. The latter is
// copied as it is, and the two are not compared.
static RemoteObjects MapObjects(const google::protobuf::Map<std::string, wire::SyncedStorageObject>& objects) {
    RemoteObjects mapped;
    for (const auto& [key, object] : objects)
        mapped[key] = {object.key(), MapSequence(object.sequence()), MapData(object), object.updated_at_unix()};
    return mapped;
}

// Leaves recordSequence at 0, for unknown, as an override message is not asked for a sequence
// here; MapSynchronize fills it in from the metadata.
static ServerOverrides MapOverrides(
    const google::protobuf::Map<std::string, wire::SyncedStorageOverrideObject>& overrides) {
    ServerOverrides mapped;
    for (const auto& [key, object] : overrides) mapped[key] = {object.key(), object.token(), MapData(object)};
    return mapped;
}

// Unlike MapData this doesn't look whether data was sent: protobuf gives an empty struct for an
// absent one. The id stays empty if the answer has none, so that it can't be taken for one with
// empty strings.
static UserObject MapUserObject(const wire::UserObject& object) {
    UserObject mapped{.data = ProtobufExtensions::JObjectFromStruct(object.data())};
    if (object.has_id()) mapped.id = {object.id().user_id(), object.id().key()};
    return mapped;
}

// The status decides which part of the answer is read; what belongs to another status is left out,
// and its fields in the result stay empty. Metadata is taken whatever the status is.
static SynchronizeResult MapSynchronize(const wire::SyncedStorageSynchronizeResp& answer) {
    SynchronizeResult result{
        MapStatus(answer.sync_status(), SynchronizeStatus::OtherDeviceSyncing, "Unknown synchronize status")};
    // Has to come before the overrides get their sequences, since those are looked up in the
    // result's metadata.
    for (const auto& [key, metadata] : answer.metadata())
        result.metadata[key] = {MapSequence(metadata.sequence()), metadata.override()};
    if (result.status == SynchronizeStatus::AlreadyMasterApplyOverrides)
        result.serverOverrides = MapOverrides(answer.already_master_apply_overrides_data().server_overrides());
    // The one status with which whole records arrive: they come along with the overrides in the
    // same message.
    if (result.status == SynchronizeStatus::DeviceBecomingMaster) {
        result.objects = MapObjects(answer.device_becoming_master_data().objects());
        result.serverOverrides = MapOverrides(answer.device_becoming_master_data().server_overrides());
    }
    // If the metadata has sequence 7 for a key, the override of that key gets recordSequence 7. An
    // override whose key has no metadata keeps 0. The number was already limited by MapSequence,
    // so it agrees with the one in the metadata.
    for (auto& [key, change] : result.serverOverrides)
        if (const auto record = result.metadata.find(key); record != result.metadata.end())
            change.recordSequence = record->second.sequence;
    // If the server left out other_device_syncing_data altogether, protobuf reads it as an empty
    // message, so this one test covers both levels. The result then has the status but no active
    // sync data.
    if (result.status == SynchronizeStatus::OtherDeviceSyncing &&
        answer.other_device_syncing_data().has_active_sync_data()) {
        const wire::ActiveSyncData& active = answer.other_device_syncing_data().active_sync_data();
        result.activeSyncData = {active.syncing_installation_id(), active.deadline_unix()};
    }
    return result;
}

// The time of the last update isn't sent: updatedAtUnix is filled from answers only.
static void ToWire(const SyncedStorageObject& object, wire::SyncedStorageObject& message) {
    message.set_key(object.key);
    message.set_sequence(object.sequence);
    // Calling mutable_data would already mark the field as present, so for null it must not be
    // called at all; otherwise the record would read back as an empty object.
    if (!object.data.IsNull()) ProtobufExtensions::StructFromJObject(object.data, *message.mutable_data());
}

static void ToWire(const UserObjectId& id, wire::UserObjectId& message) {
    message.set_user_id(id.userId);
    message.set_key(id.key);
}

// Gives a task of the result type that the calling method needs, so the wrong argument shows up in
// the task and not as an exception from the call.
template <class Result> static Task<Result> RefuseInstallation() {
    return Refuse<Result>("Installation ID cannot be null or empty", "installationId");
}

namespace {
class GrpcSyncedStorageClient final : public GrpcClient<ISyncedStorageClient> {
public:
    // All records wait while one is written, so a server that never answers must not hold them for good.
    static constexpr double answerWithinSeconds = 60;
    GrpcSyncedStorageClient() : GrpcClient("nakama.api.SyncedStorage", answerWithinSeconds) {}

    Task<PutObjectResult> PutObjectAsync(
        std::string installationId, SyncedStorageObject obj, CancellationToken token) override {
        if (installationId.empty()) return RefuseInstallation<PutObjectResult>();
        wire::SyncedStoragePutObjectReq request;
        request.set_installation_id(installationId);
        ToWire(obj, *request.mutable_object());
        using Answer = wire::SyncedStoragePutObjectResp;
        // The answer's type is named for MapPut, too, since a template's address can't be passed
        // on without it.
        return SendAsUser<Answer>("SyncedStoragePutObject", request, std::move(token), &MapPut<Answer>);
    }

    Task<PutObjectsAtomicResult> PutObjectsAtomicAsync(
        std::string installationId, std::vector<SyncedStorageObject> objects, CancellationToken token) override {
        if (installationId.empty()) return RefuseInstallation<PutObjectsAtomicResult>();
        if (objects.empty()) return Refuse<PutObjectsAtomicResult>("Objects can not be empty", "Objects");
        wire::SyncedStoragePutObjectsAtomicReq request;
        request.set_installation_id(installationId);
        for (const SyncedStorageObject& object : objects) ToWire(object, *request.add_objects());
        return SendAsUser<wire::SyncedStoragePutObjectsAtomicResp>(
            "SyncedStoragePutObjectsAtomic", request, std::move(token), [](const auto& answer) {
                // MapPut fills the base part of the result; the mismatches are added to it and
                // stay empty if the server named none.
                PutObjectsAtomicResult result{MapPut(answer)};
                // Limited in the same way as the sequences of records, so that a caller may
                // compare the two or go on counting from here.
                for (const auto& [key, sequence] : answer.sequence_mismatches())
                    result.sequenceMismatches[key] = MapSequence(sequence);
                return result;
            });
    }

    Task<std::optional<SyncedStorageObject>> GetObjectAsync(
        std::string key, CancellationToken token, SessionToken sessionToken) override {
        using Found = std::optional<SyncedStorageObject>;
        if (key.empty()) return Refuse<Found>("Key cannot be null or empty", "key");
        // The key is copied into the function because the answer may come after this method has
        // returned. A record that the server doesn't have gives an empty optional, not a failure.
        return Get({key}, std::move(token), sessionToken, [key](const auto& answer) {
            RemoteObjects objects = MapObjects(answer.objects());
            return objects.contains(key) ? Found(std::move(objects[key])) : Found();
        });
    }

    Task<GetObjectsResult> GetObjectsAsync(
        std::vector<std::string> keys, CancellationToken token, SessionToken sessionToken) override {
        if (keys.empty()) return Refuse<GetObjectsResult>("Keys can not be empty", "keys");
        return Get(keys, std::move(token), sessionToken,
            [](const auto& answer) { return GetObjectsResult{MapObjects(answer.objects())}; });
    }

    Task<DeleteObjectsResult> DeleteObjectsAsync(
        std::string installationId, std::vector<std::string> keys, CancellationToken token) override {
        if (installationId.empty()) return RefuseInstallation<DeleteObjectsResult>();
        if (keys.empty()) return Refuse<DeleteObjectsResult>("Keys can not be empty", "keys");
        // Only keys are sent, no sequences, so unlike a put this request doesn't tell the server
        // which state of the records the caller knew.
        wire::SyncedStorageDeleteObjectsReq request;
        request.set_installation_id(installationId);
        for (const std::string& key : keys) request.add_keys(key);
        return SendAsUser<wire::SyncedStorageDeleteObjectsResp>("SyncedStorageDeleteObjects", request, std::move(token),
            [](const auto& answer) { return DeleteObjectsResult{answer.success(), MapSyncStatus(answer)}; });
    }

    Task<std::optional<UserObject>> GetUserObjectAsync(
        std::string userId, std::string key, CancellationToken token) override {
        using Found = std::optional<UserObject>;
        if (userId.empty()) return Refuse<Found>("User ID cannot be null or empty", "userId");
        if (key.empty()) return Refuse<Found>("Key cannot be null or empty", "key");
        wire::SyncedStorageGetObjectsPublicReq request;
        ToWire({userId, key}, *request.add_ids());
        return SendAsUser<wire::SyncedStorageGetObjectsPublicResp>(
            "SyncedStorageGetObjectsPublic", request, std::move(token), [](const auto& answer) {
                // One id was asked for, so the first object is the answer; none means that there
                // is no such record.
                return answer.objects().empty() ? Found() : Found(MapUserObject(answer.objects(0)));
            });
    }

    Task<UserObjectsByUser> GetUserObjectsAsync(std::vector<UserObjectId> ids, CancellationToken token) override {
        wire::SyncedStorageGetObjectsPublicReq request;
        // Incomplete ids are dropped here without failing the call, whereas GetUserObjectAsync
        // refuses them. Of the ids u1/a and an empty user/b, just the first is sent.
        for (const UserObjectId& id : ids)
            if (!id.userId.empty() && !id.key.empty()) ToWire(id, *request.add_ids());
        // Covers an empty list as well as one in which no id was complete: the result is an empty
        // map, and no request goes out.
        if (request.ids().empty()) return Task<UserObjectsByUser>::FromResult();
        return SendAsUser<wire::SyncedStorageGetObjectsPublicResp>(
            "SyncedStorageGetObjectsPublic", request, std::move(token), [](const auto& answer) {
                UserObjectsByUser found;
                // Objects are grouped by their owner and keep the order of the answer. One without
                // an id reads as an empty user id and is skipped, as there is no user to put it
                // under.
                for (const wire::UserObject& object : answer.objects())
                    if (!object.id().user_id().empty()) found[object.id().user_id()].push_back(MapUserObject(object));
                return found;
            });
    }

    Task<SynchronizeResult> SynchronizeAsync(std::string installationId, CancellationToken token) override {
        if (installationId.empty()) return RefuseInstallation<SynchronizeResult>();
        wire::SyncedStorageSynchronizeReq request;
        request.set_installation_id(installationId);
        return SendAsUser<wire::SyncedStorageSynchronizeResp>(
            "SyncedStorageSynchronize", request, std::move(token), &MapSynchronize);
    }

    Task<CompleteSyncResult> CompleteSyncAsync(std::string installationId,
        std::map<std::string, std::string> overrideTokens, std::vector<SyncedStorageObject> objects,
        CancellationToken token) override {
        // Just the installation is checked: a sync without overrides or without records to write
        // is valid, so both collections may be empty.
        if (installationId.empty()) return RefuseInstallation<CompleteSyncResult>();
        wire::SyncedStorageCompleteSyncReq request;
        request.set_installation_id(installationId);
        for (const auto& [key, overrideToken] : overrideTokens)
            (*request.mutable_override_tokens())[key] = overrideToken;
        for (const SyncedStorageObject& object : objects) ToWire(object, *request.add_objects());
        return SendAsUser<wire::SyncedStorageCompleteSyncResp>(
            "SyncedStorageCompleteSync", request, std::move(token), [](const auto& answer) {
                return CompleteSyncResult{
                    MapStatus(answer.status(), CompleteSyncStatus::FailureNotSyncing, "Unknown complete sync status"),
                    MapSyncStatus(answer)};
            });
    }

private:
    using GetAnswer = wire::SyncedStorageGetObjectsResp;

    // Common to reading one record and reading several; the map function decides the result's
    // type. The keys may come by reference because they are copied into the request before this
    // returns. Unlike the other calls, the headers are built here from the caller's session token.
    template <class Map>
    Task<std::invoke_result_t<Map, const GetAnswer&>> Get(const std::vector<std::string>& keys, CancellationToken token,
        const SessionToken& sessionToken, Map map) const {
        wire::SyncedStorageGetObjectsReq request;
        for (const std::string& key : keys) request.add_keys(key);
        return Send<GetAnswer>("SyncedStorageGetObjects", request, UserHeaders(sessionToken), std::move(token), map);
    }
};
}

std::shared_ptr<ISyncedStorageClient> MakeSyncedStorageClient() { return std::make_shared<GrpcSyncedStorageClient>(); }

}
