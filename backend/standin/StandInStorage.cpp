#include "backend/standin/StandInStorage.h"

#include "backend/core/ProtobufExtensions.h"
#include "engine/base/StoredJson.h"
#include "engine/platform/Crypto.h"
#include "synced_storage.pb.h"

RECORD_TABLE(Nakama::StandInStorage::Record, FIELD(sequence), FIELD(data), FIELD(updatedAtUnix));
RECORD_TABLE(Nakama::StandInStorage::Override, FIELD(token), FIELD(data));
RECORD_TABLE(Nakama::StandInStorage::User, FIELD(records), FIELD(overrides), FIELD(master), FIELD(syncing),
    FIELD(syncDeadlineUnix));

namespace wire = nakama::api;

namespace Nakama {

static StandInServiceOf<StandInStorage> entry("storage");

// One call of one user.
struct StandInStorage::Handlers {
    Handlers(StandInStorage& storage, const std::string& userId)
        : storage(storage), user(storage.users[userId]), now(storage.backend.Now().UnixSeconds()) {
        if (user.syncDeadlineUnix <= now) user.syncing.clear();
    }
    template <class Request, class Answer>
    static void Add(
        StandInStorage& storage, const std::string& method, void (Handlers::*handle)(const Request&, Answer&)) {
        storage.backend.On<Request, Answer>(
            method, [&storage, handle](const Request& request, Answer& answer, const ReceivedCall& call) {
                (Handlers(storage, call.userId).*handle)(request, answer);
            });
    }

    void Put(const wire::SyncedStoragePutObjectReq& request, wire::SyncedStoragePutObjectResp& answer) {
        Tell(request.installation_id(), *answer.mutable_sync_status());
        if (!MayWrite(request.installation_id())) answer.set_status(answer.SYNC_REQUIRED);
        else if (!IsInOrder(request.object())) answer.set_status(answer.SEQUENCE_OUT_OF_ORDER);
        else Store(request.object());
    }

    void PutAtomic(
        const wire::SyncedStoragePutObjectsAtomicReq& request, wire::SyncedStoragePutObjectsAtomicResp& answer) {
        Tell(request.installation_id(), *answer.mutable_sync_status());
        if (!MayWrite(request.installation_id())) return answer.set_status(answer.SYNC_REQUIRED);
        for (const wire::SyncedStorageObject& object : request.objects())
            if (!IsInOrder(object)) (*answer.mutable_sequence_mismatches())[object.key()] = SequenceOf(object.key());
        if (!answer.sequence_mismatches().empty()) return answer.set_status(answer.SEQUENCE_OUT_OF_ORDER);
        for (const wire::SyncedStorageObject& object : request.objects()) Store(object);
    }

    void Delete(const wire::SyncedStorageDeleteObjectsReq& request, wire::SyncedStorageDeleteObjectsResp& answer) {
        Tell(request.installation_id(), *answer.mutable_sync_status());
        answer.set_success(MayWrite(request.installation_id()));
        if (answer.success())
            for (const std::string& key : request.keys()) user.records.erase(key);
    }

    void Synchronize(const wire::SyncedStorageSynchronizeReq& request, wire::SyncedStorageSynchronizeResp& answer) {
        const std::string& device = request.installation_id();
        for (const auto& [key, record] : user.records) (*answer.mutable_metadata())[key].set_sequence(record.sequence);
        for (const auto& [key, change] : user.overrides) (*answer.mutable_metadata())[key].set_override(true);
        if (!user.syncing.empty() && user.syncing != device) {
            answer.set_sync_status(answer.OTHER_DEVICE_SYNCING);
            return Tell(*answer.mutable_other_device_syncing_data()->mutable_active_sync_data());
        }
        user.syncing.clear();
        if (MayWrite(device)) return;
        user.syncing = device;
        user.syncDeadlineUnix = now + storage.lockSeconds;
        if (user.master == device) {
            answer.set_sync_status(answer.ALREADY_MASTER_APPLY_OVERRIDES);
            return TellOverrides(*answer.mutable_already_master_apply_overrides_data());
        }
        answer.set_sync_status(answer.DEVICE_BECOMING_MASTER);
        wire::DeviceBecomingMasterData& data = *answer.mutable_device_becoming_master_data();
        for (const auto& [key, record] : user.records) TellRecord(key, (*data.mutable_objects())[key]);
        TellOverrides(data);
    }

    // A record that isn't newer than the stored one is passed over: the answer has no way to refuse it.
    void CompleteSync(const wire::SyncedStorageCompleteSyncReq& request, wire::SyncedStorageCompleteSyncResp& answer) {
        const auto isAcknowledged = [&](const auto& change) {
            const auto token = request.override_tokens().find(change.first);
            return token != request.override_tokens().end() && token->second == change.second.token;
        };
        if (user.syncing != request.installation_id()) answer.set_status(answer.FAILURE_NOT_SYNCING);
        else if (!std::ranges::all_of(user.overrides, isAcknowledged))
            answer.set_status(answer.FAILURE_OVERRIDE_TOKEN_MISMATCH);
        else {
            for (const wire::SyncedStorageObject& object : request.objects())
                if (!user.records.contains(object.key()) || object.sequence() > SequenceOf(object.key())) Store(object);
            user.overrides.clear();
            user.master = std::exchange(user.syncing, "");
        }
        Tell(request.installation_id(), *answer.mutable_sync_status());
    }

    void Get(const wire::SyncedStorageGetObjectsReq& request, wire::SyncedStorageGetObjectsResp& answer) {
        for (const std::string& key : request.keys())
            if (user.records.contains(key)) TellRecord(key, (*answer.mutable_objects())[key]);
    }

    void GetPublic(
        const wire::SyncedStorageGetObjectsPublicReq& request, wire::SyncedStorageGetObjectsPublicResp& answer) {
        for (const wire::UserObjectId& id : request.ids()) {
            const auto owner = storage.users.find(id.user_id());
            if (!storage.publicReadKeys.contains(id.key()) || owner == storage.users.end() ||
                !owner->second.records.contains(id.key()))
                continue;
            wire::UserObject& object = *answer.add_objects();
            *object.mutable_id() = id;
            TellData(owner->second.records[id.key()].data, object);
        }
    }

    bool MayWrite(const std::string& device) const {
        return user.master == device && user.syncing.empty() && user.overrides.empty();
    }
    int64_t SequenceOf(const std::string& key) const {
        return user.records.contains(key) ? user.records[key].sequence : 0;
    }
    bool IsInOrder(const wire::SyncedStorageObject& object) const {
        const int64_t next = SequenceOf(object.key()) + 1;
        return storage.wantsNextSequence ? object.sequence() == next : object.sequence() >= next;
    }
    void Store(const wire::SyncedStorageObject& object) {
        user.records[object.key()] = {object.sequence(),
            object.has_data() ? ProtobufExtensions::JObjectFromStruct(object.data()) : JsonValue(), now};
    }

    template <class Wire> static void TellData(const JsonValue& data, Wire& object) {
        if (!data.IsNull()) ProtobufExtensions::StructFromJObject(data, *object.mutable_data());
    }
    void TellRecord(const std::string& key, wire::SyncedStorageObject& object) const {
        const Record& record = user.records[key];
        object.set_key(key);
        object.set_sequence(record.sequence);
        object.set_updated_at_unix(record.updatedAtUnix);
        TellData(record.data, object);
    }
    template <class Wire> void TellOverrides(Wire& data) const {
        for (const auto& [key, change] : user.overrides) {
            wire::SyncedStorageOverrideObject& object = (*data.mutable_server_overrides())[key];
            object.set_key(key);
            object.set_token(change.token);
            TellData(change.data, object);
        }
    }
    void Tell(wire::ActiveSyncData& active) const {
        active.set_syncing_installation_id(user.syncing);
        active.set_deadline_unix(int(user.syncDeadlineUnix));
    }
    void Tell(const std::string& device, wire::SyncStatus& status) const {
        status.set_lock_status(!user.syncing.empty()   ? status.SYNCING
                               : user.master == device ? status.MASTER
                                                       : status.NOT_MASTER);
        status.set_master_installation_id(user.master);
        if (!user.syncing.empty()) Tell(*status.mutable_active_sync_data());
    }

    StandInStorage& storage;
    User& user;
    int64_t now;
};

StandInStorage::StandInStorage(StandInBackend& backend) : backend(backend) {
    Handlers::Add(*this, "SyncedStorage/SyncedStoragePutObject", &Handlers::Put);
    Handlers::Add(*this, put, &Handlers::PutAtomic);
    Handlers::Add(*this, "SyncedStorage/SyncedStorageDeleteObjects", &Handlers::Delete);
    Handlers::Add(*this, synchronize, &Handlers::Synchronize);
    Handlers::Add(*this, completeSync, &Handlers::CompleteSync);
    Handlers::Add(*this, get, &Handlers::Get);
    Handlers::Add(*this, "SyncedStorage/SyncedStorageGetObjectsPublic", &Handlers::GetPublic);
}

JsonValue StandInStorage::Save() const { return ToStoredJson(users); }
void StandInStorage::Load(const JsonValue& json) { users = FromStoredJson<decltype(users)>(json); }

void StandInStorage::AddOverride(const std::string& userId, const std::string& key, JsonValue data) {
    users[userId].overrides[key] = {Crypto::NewGuid(), std::move(data)};
}

void StandInStorage::WriteAsOtherDevice(const std::string& userId, const std::string& key, JsonValue data) {
    User& user = users[userId];
    user.master = "other-device";
    user.records[key] = {user.records[key].sequence + 1, std::move(data), backend.Now().UnixSeconds()};
}

}
